/** The companies of an accountant, and their monthly files. */
import { ParceiroService } from "#schema/parceiro/parceiro_pb.js";
import { SpedFiscalSchema } from "#schema/spedfiscal/spedfiscal_pb.js";
import { invalid, notFound } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { Context } from "../../core/context.ts";
import { readContent, signedAddress } from "../files/shared/contents.ts";
import { followedOrgs, follows } from "./shared/followed.ts";

const { method } = ParceiroService;

rule(method.listSped, ({ competencia = "" }, context) => ({
  clientes: followedOrgs(context)
    .map(({ id: orgId = "", name: nome, cpfCnpj }) => {
      // A corrected file takes the place of the first one.
      const [file] = context.records(SpedFiscalSchema, orgId).list({ match: { competencia }, conditions: [{ fieldName: "geradoEm", operator: "NOT_NULL" }], orderBy: [{ fieldName: "geradoEm", direction: "DESC" }], limit: 1 });
      return { orgId, nome, cpfCnpj, id: file?.id, geradoEm: file?.geradoEm, enviadoContadorEm: file?.enviadoContadorEm };
    })
    .toSorted((a, b) => (a.nome ?? "").localeCompare(b.nome ?? "", "pt-BR")),
}));

rule(method.baixaSped, ({ orgId = "", id = "" }, context) => {
  if (!follows(context, orgId)) throw notFound("Você não acompanha esta empresa.");
  const { arquivoFilePath, arquivoNome, quantidadeNotas } = context.records(SpedFiscalSchema, orgId).get(id);
  if (!arquivoFilePath) throw invalid("A empresa ainda não gerou o arquivo deste mês.");
  const token = new URL(signedAddress(new Context(context.store, { orgId }), arquivoFilePath), "http://localhost").searchParams.get("token") ?? "";
  const { bytes, type } = readContent(context.store, arquivoFilePath, token);
  return { nome: arquivoNome, conteudo: Buffer.from(bytes).toString("base64"), contentType: type, quantidade: quantidadeNotas };
});
