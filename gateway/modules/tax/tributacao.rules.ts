/** Taxation profiles: today's rates when they are read, and no profile goes while something points to it. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { EmitenteSchema } from "#schema/dfe/emitente_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TributacaoSchema, TributacaoService, type TributacaoJson } from "#schema/tributacao/tributacao_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { classificationsOn, withRatesOf, withRegimes } from "../../../src/modules/tax/shared/profile.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { saleIcms } from "./shared/profiles.ts";
import { ratesOn } from "./shared/rates.ts";

function shower(context: Context): (profile: TributacaoJson | undefined) => TributacaoJson {
  const icmsOf = saleIcms(context);
  const day = today();
  return (stored = {}) => {
    const profile = withRatesOf(withRegimes(stored), day, ratesOn(day));
    return { ...profile, icmsAliquota: icmsOf(profile) };
  };
}

const { method } = TributacaoService;

rule(method.list, (request, context, generic) => {
  const answer = generic(request);
  return { ...answer, tributacaoList: answer.tributacaoList?.map(shower(context)) };
});
rule(method.get, (request, context, generic) => ({ tributacao: shower(context)(generic(request).tributacao) }));
rule(method.create, (request, context, generic) => ({ tributacao: shower(context)(generic(request).tributacao) }));
rule(method.update, (request, context, generic) => ({ tributacao: shower(context)(generic(request).tributacao) }));

rule(method.clone, ({ id }, context) => {
  const profiles = context.records(TributacaoSchema);
  const { fields: _, ...profile } = profiles.get(id!);
  const name = `${profile.nome!.slice(0, 190)} (cópia)`;
  return { tributacao: shower(context)(profiles.create({ ...profile, nome: name })) };
});

rule(method.listClassificacaoTributaria, () => classificationsOn(today(), ratesOn(today())));

/** What points to the profile, in words. */
function usesOf(context: Context, id: string): string[] {
  const product = context.records(ProdutoSchema);
  const categories = context.records(CategoriaSchema);
  const count = product.count({ match: { tributacaoId: id } });
  const service = context.records(ServicoSchema).first({ match: { "tributacao.tributacaoId": id } });
  const issuer = context.records(EmitenteSchema).first({ match: { tributacaoId: id } });
  const first = count ? product.first({ match: { tributacaoId: id } })!.nome : "";
  const names = [
    ...categories.list({ match: { tributacaoId: id } }),
    ...categories.list({ match: { tributacaoRevendaId: id } }),
  ].map(({ nome }) => nome);
  return [
    ...(count === 1 ? [`o produto "${first}"`] : count ? [`${count} produtos, como "${first}"`] : []),
    ...[...new Set(names)].map((name) => `a categoria "${name}"`),
    ...(service ? [`o serviço "${service.nome}"`] : []),
    ...(issuer ? [`o emitente "${issuer.razaoSocial}"`] : []),
    ...(context.records(ConfigSchema).find(context.orgId)?.dfe?.tributacaoId === id
      ? ["a configuração da empresa, como tributação padrão"]
      : []),
  ];
}

rule(method.delete, (request, context, generic) => {
  const uses = usesOf(context, request.id!);
  if (uses.length) throw invalid(`Esta tributação está em uso: ${uses.join("; ")}. Troque-a ali antes de excluir.`);
  return generic(request);
});
