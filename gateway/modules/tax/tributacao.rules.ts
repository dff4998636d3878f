/** Tax profiles: they are shown with today's rates, and cannot be deleted while something refers to them. */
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
import { livesOn } from "../../core/uses.ts";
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

for (const [by, at, one, many] of [
  [ProdutoSchema, "tributacaoId", "o produto", "produtos"],
  [CategoriaSchema, "tributacaoId", "a categoria", "categorias"],
  [CategoriaSchema, "tributacaoRevendaId", "a categoria", "categorias"],
  [ServicoSchema, "tributacao.tributacaoId", "o serviço", "serviços"],
  [EmitenteSchema, "tributacaoId", "o emitente", "emitentes"],
] as const)
  livesOn({ of: TributacaoSchema, by, at, words: [one, many] });

rule(method.delete, (request, context, generic) => {
  if (context.records(ConfigSchema).find(context.orgId)?.dfe?.tributacaoId === request.id)
    throw invalid("Esta tributação é a padrão da empresa. Escolha outra nas configurações antes de excluir.");
  return generic(request);
});
