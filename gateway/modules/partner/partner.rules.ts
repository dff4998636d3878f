/** Monthly files of an accountant's clients. */
import { ParceiroService } from "#schema/parceiro/parceiro_pb.js";
import { SpedFiscalSchema } from "#schema/spedfiscal/spedfiscal_pb.js";
import { sum } from "../../../src/core/money/money.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { readContent, signedAddress } from "../files/shared/contents.ts";
import { periodXmls } from "../nfse/shared/periodXmls.ts";
import { readPeriod } from "./periods.ts";
import { deliverXmls, wholeMonths } from "./shared/deliveries.ts";
import { clientOf, followedOrgs } from "./shared/followed.ts";
import { newestSped } from "./shared/sped.ts";

/**
 * Registers three handlers through which an accountant fetches the monthly files of the companies
 * they follow. The listing walks over followedOrgs, while both downloads begin with clientOf,
 * whose context the rest of the handler works in. Both downloads answer with base64 content beside
 * a name, a type and a count. They also leave a trace: the SPED download stamps its record, and
 * the XML download goes through deliverXmls, which notes the months delivered.
 */
const { method } = ParceiroService;

rule(method.listSped, ({ competencia = "" }, context) => ({
  clientes: followedOrgs(context)
    .map(({ id: orgId = "", name: nome, cpfCnpj }) => {
      // A company without a file stays in the list, with id and both times undefined.
      const file = newestSped(new Context(context.store, { partner: context.partner, orgId }), competencia);
      return {
        orgId,
        nome,
        cpfCnpj,
        id: file?.id,
        geradoEm: file?.geradoEm,
        enviadoContadorEm: file?.enviadoContadorEm,
      };
    })
    .toSorted((a, b) => (a.nome ?? "").localeCompare(b.nome ?? "", "pt-BR")),
}));

rule(method.baixaSped, ({ orgId, id = "" }, context) => {
  const client = clientOf(context, orgId);
  const files = client.records(SpedFiscalSchema);
  const record = files.get(id);
  const { arquivoFilePath, arquivoNome, quantidadeNotas } = record;
  if (!arquivoFilePath) throw invalid("A empresa ainda não gerou o arquivo deste mês.");
  // The base only lets URL parse an address without a host, and nothing is requested from it. The
  // token is cut out because readContent wants it beside the path.
  const token = new URL(signedAddress(client, arquivoFilePath), "http://localhost").searchParams.get("token") ?? "";
  const { bytes, type } = readContent(context.store, arquivoFilePath, token);
  // He has it now, as if it had been mailed to him: when the month changes, the company hears that he needs another one.
  const enviadoEm = new Date().toISOString();
  const sent = { enviadoEm, enviadoContadorEm: enviadoEm, enviadoPara: context.partner.email };
  // Only the first download stamps the record, so a repeated one keeps the earlier time and
  // address.
  if (!record.enviadoContadorEm) files.update(id, { ...record, ...sent }, { version: false });
  return {
    nome: arquivoNome,
    conteudo: Buffer.from(bytes).toString("base64"),
    contentType: type,
    quantidade: quantidadeNotas,
  };
});

rule(method.baixaXmls, async ({ orgId = "", ...period }, context) => {
  const client = clientOf(context, orgId);
  const { first, last } = readPeriod(period);
  const pack = async () => {
    // If the second check throws, pack rejects and deliverXmls records no delivery.
    const packed = await periodXmls(client, first, last);
    // Check the access again, since packing took a while.
    clientOf(context, orgId);
    return packed;
  };
  // A period from 2026-01-10 to 2026-03-31 can mark only 2026-02 and 2026-03 as delivered, since
  // wholeMonths drops the partial January. Everything left in counts is added to quantidade, so a
  // numeric field added to the result of periodXmls changes that total.
  const {
    content,
    name,
    cancelled: _,
    ...counts
  } = await deliverXmls(context.store, orgId, wholeMonths(first, last), pack, (packed) => packed);
  return {
    nome: name,
    conteudo: Buffer.from(content).toString("base64"),
    contentType: "application/zip",
    quantidade: sum(Object.values(counts)),
  };
});
