import { FinancialService, type DreEntryJson } from "#schema/financial/financial_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { addUp, statementHtml, type Posting } from "../../../src/modules/cash/shared/incomeStatement.ts";
import { Context, enterOrg } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { titles } from "../titles/shared/titles.ts";
import { during } from "./shared/balances.ts";
import { findMovement, neutralSources } from "./shared/movements.ts";

interface Wanted {
  start: Date;
  end: Date;
  isCash: boolean;
  currency: string;
  centroCustoId?: string;
}

function readFilter({ conditions = [] }: FilterJson): Wanted {
  const valueOf = (name: string, operator?: string) => conditions.find((condition) => condition.fieldName === name && (!operator || condition.operator === operator))?.value ?? "";
  const bound = (operator: string) => {
    const value = valueOf("periodo", operator);
    return daySpan(value.length === 10 || !value ? value : dayOf(value));
  };
  const [first, last] = [bound("GTE"), bound("LTE")];
  if (!first || !last || first.start > last.end) throw invalid("Informe o início e o fim do período.", "periodo");
  return {
    start: new Date(first.start), end: new Date(last.end), isCash: valueOf("regime") === "CAIXA",
    currency: valueOf("tipoMoeda") || "BRL", centroCustoId: valueOf("centroCustoId") || undefined,
  };
}

/** "PEDIDO:order:payment-2" stands for an instalment of that payment. */
const paymentOf = (key = "") => key.split(":")[2]?.replace(/-\d+$/, "") ?? "";

/**
 * What was earned and spent. By competence a sale counts on its day and a title on its own, or when due if it recurs; what
 * pays them counts no more. By cash only what was paid counts, so a sale on credit does with its titles.
 */
function* postings(context: Context, { start, end, isCash, currency, centroCustoId }: Wanted): Generator<Posting & DreEntryJson> {
  const within = (fieldName: string) => during(["GTE", start], ["LTE", end]).map((condition) => ({ ...condition, fieldName }));
  const matchCentre = centroCustoId ? { centroCustoId } : {};
  const place = isCash ? "createdAt" : "competence";
  for (const movement of context.records(MovimentoCaixaSchema).iterate({ match: matchCentre, conditions: within(place) })) {
    const { source = "", sourceKey = "", valor, tipoMoeda, planoContaId = "", descricao, pessoaNome, tipoPagamento } = movement;
    // A sale that turned out to be paid by card was no cash: what the acquirer pays counts.
    const wasNoCash = isCash && source === "CARTAO" && tipoPagamento === "DINHEIRO";
    if ((neutralSources.includes(source) && !wasNoCash) || (tipoMoeda || "BRL") !== currency) continue;
    if (!isCash && source === "TITULO") continue;
    if (isCash && source === "PEDIDO" && titles(context).exists({ match: { origem: source, origemId: `${sourceKey.split(":")[1]}-1` } })) continue;
    yield { accountId: planoContaId, amount: toCents(valor), date: movement[place], description: descricao, person: pessoaNome, value: valor };
  }
  if (isCash) return;
  for (const isRecurring of [false, true]) {
    for (const title of titles(context).iterate({ match: { ...matchCentre, situacao: ["PENDENTE", "QUITADO"] }, conditions: within(isRecurring ? "vencimento" : "createdAt") })) {
      const { tipo, valor, tipoMoeda, planoContaId = "", descricao, pessoaNome, periodicidade, origem, origemChave, vencimento, createdAt } = title;
      const recurs = Boolean(periodicidade) && periodicidade !== "PERIODICIDADE_UNSPECIFIED";
      // An invoice stands for the titles that it gathers.
      if (recurs !== isRecurring || (tipoMoeda || "BRL") !== currency) continue;
      if (origem !== "PEDIDO" && titles(context).exists({ match: { faturaId: title.id } })) continue;
      // The till has the sale already.
      if (origem === "CARTAO") continue;
      if (origem === "PEDIDO" && findMovement(context, "PEDIDO", paymentOf(origemChave))) continue;
      const amount = toCents(valor) * (tipo === "pag" ? -1 : 1);
      yield { accountId: planoContaId, amount, date: isRecurring ? vencimento : createdAt, description: descricao, person: pessoaNome, value: fromCents(amount) };
    }
  }
}

/** The other company's books, for those who may read them there too. */
function contextOf(context: Context, orgId: string): Context {
  if (orgId === context.orgId) return context;
  enterOrg(context.store, context.user, orgId, context.caller.session?.deviceId);
  const other = new Context(context.store, { ...context.caller, orgId });
  other.demand("financeiro.dre.consulta");
  return other;
}

rule(FinancialService.method.report, ({ filter = {}, reportType, orgIds = [], chartOfAccountId }, context) => {
  if (reportType !== "REPORT_TYPE_DRE") throw invalid("Este relatório não existe.", "reportType");
  const wanted = readFilter(filter);
  if (chartOfAccountId) {
    const below = new Set([chartOfAccountId]);
    const chart = context.records(PlanoContaSchema).list();
    for (let size = 0; size !== below.size; ) {
      size = below.size;
      for (const { id, parentId = "" } of chart) if (below.has(parentId)) below.add(id!);
    }
    const known = new Set(chart.map(({ id }) => id));
    const isMeant = (accountId: string) => (chartOfAccountId === "none" ? !known.has(accountId) : below.has(accountId));
    const entries = [...postings(context, wanted)].filter(({ accountId }) => isMeant(accountId));
    return { entries: entries.map(({ date, description, person, value }) => ({ date, description, person, value })).toSorted((a, b) => (a.date! < b.date! ? -1 : 1)) };
  }
  const orgs = [...new Set(orgIds)].map((orgId) => contextOf(context, orgId));
  const statementOf = (own: Context) => addUp(postings(own, wanted), own.records(PlanoContaSchema).list());
  const nameOf = (orgId: string) => context.orgs.get(orgId).orgCodinome || context.orgs.get(orgId).name;
  const empresas = orgs.length > 1 ? orgs.map((own) => ({ orgId: own.orgId, orgNome: nameOf(own.orgId), dre: statementOf(own) })) : [];
  const dre = empresas.length ? together(orgs, wanted) : statementOf(orgs[0] ?? context);
  const period = `${dayText(dayOf(wanted.start))} a ${dayText(dayOf(wanted.end))}, regime de ${wanted.isCash ? "caixa" : "competência"}`;
  return { dre, empresas, response: { htmlContent: dre.items?.length ? statementHtml(dre, nameOf(context.orgId) ?? "", period) : "" } };
});

/** Companies keep charts of their own: accounts of one code and name are one line of the group. */
function together(orgs: readonly Context[], wanted: Wanted) {
  const chart = orgs.flatMap((own) => own.records(PlanoContaSchema).list());
  const keyOf = ({ codigo, nome }: { codigo?: string; nome?: string }) => `${codigo} ${nome}`;
  const first = new Map<string, string>();
  for (const account of chart) if (!first.has(keyOf(account))) first.set(keyOf(account), account.id!);
  const shared = new Map(chart.map((account) => [account.id!, first.get(keyOf(account))!]));
  const lines = chart.filter(({ id }) => shared.get(id!) === id).map((account) => ({ ...account, parentId: shared.get(account.parentId ?? "") ?? "" }));
  const all = orgs.flatMap((own) => [...postings(own, wanted)]).map((posting) => ({ ...posting, accountId: shared.get(posting.accountId) ?? "" }));
  return addUp(all, lines);
}
