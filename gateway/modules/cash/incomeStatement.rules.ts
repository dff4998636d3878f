/*
 * Answers the financial report call with an income statement, or with the postings behind one of
 * its lines. The request's filter becomes one Wanted that the later steps share: earnings yields
 * postings, addUp turns them into lines, and notices about what the result leaves out are added
 * last. Several companies are joined by giving accounts of the same code and name one id, and the
 * drill-down uses the same mapping, so that a line of the joined statement opens in all of them.
 */
import { FinancialService, type DreEntryJson, type DreJson } from "#schema/financial/financial_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { addCents, fromCents, type Cents } from "../../../src/core/money/money.ts";
import { addUp, statementHtml } from "../../../src/modules/cash/shared/incomeStatement.ts";
import { Context, enterOrg } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { drawerCash, earnings, entriesOf, type Wanted } from "./earnings.ts";

/**
 * The period arrives as two conditions on the same member, told apart by their operator; the other
 * members are looked up by name alone.
 */
function readFilter({ conditions = [] }: FilterJson): Wanted {
  const valueOf = (name: string, operator?: string) =>
    conditions.find((condition) => condition.fieldName === name && (!operator || condition.operator === operator))
      ?.value ?? "";
  const bound = (operator: string) => {
    const value = valueOf("periodo", operator);
    // Ten characters are taken as a day as they stand; a longer value is a moment and is first
    // reduced to its day.
    return daySpan(value.length === 10 || !value ? value : dayOf(value));
  };
  const [first, last] = [bound("GTE"), bound("LTE")];
  // The start of the first day is compared with the end of the last, so a period of a single day
  // passes.
  if (!first || !last || first.start > last.end) throw invalid("Informe o início e o fim do período.", "periodo");
  return {
    start: new Date(first.start),
    end: new Date(last.end),
    isCash: valueOf("regime") === "CAIXA",
    currency: valueOf("tipoMoeda") || "BRL",
    centroCustoId: valueOf("centroCustoId") || undefined,
  };
}

/** A context for another company, if the user may read its books there. */
function contextOf(context: Context, orgId: string): Context {
  // The company of the call needs no new context. For another one, both steps below come before
  // any of its records are read.
  if (orgId === context.orgId) return context;
  enterOrg(context.store, context.user, orgId, context.caller.session?.deviceId);
  const other = new Context(context.store, { ...context.caller, orgId });
  other.demand("financeiro.dre.consulta");
  return other;
}

rule(FinancialService.method.report, ({ filter = {}, reportType, orgIds = [], chartOfAccountId }, context) => {
  if (reportType !== "REPORT_TYPE_DRE") throw invalid("Este relatório não existe.", "reportType");
  const wanted = readFilter(filter);
  // The set drops repeated ids, since a company named twice would be added up twice.
  const orgs = [...new Set(orgIds)].map((orgId) => contextOf(context, orgId));
  if (chartOfAccountId) return { entries: entriesUnder(orgs.length ? orgs : [context], wanted, chartOfAccountId) };
  const statementOf = (own: Context) => {
    const dre = addUp(earnings(own, wanted), own.records(PlanoContaSchema).list());
    return withNotices(dre, [own], wanted);
  };
  const nameOf = (orgId: string) => companyName(context.orgs.get(orgId));
  // With a single company this stays empty, and its own statement becomes the total below.
  const empresas =
    orgs.length > 1 ? orgs.map((own) => ({ orgId: own.orgId, orgNome: nameOf(own.orgId), dre: statementOf(own) })) : [];
  const dre = empresas.length ? withNotices(together(orgs, wanted), orgs, wanted) : statementOf(orgs[0] ?? context);
  const names = (orgs.length ? orgs : [context]).map(({ orgId }) => nameOf(orgId)).join(", ");
  const period = `${dayText(dayOf(wanted.start))} a ${dayText(dayOf(wanted.end))}, regime de ${wanted.isCash ? "caixa" : "competência"}`;
  return {
    dre,
    empresas,
    response: { htmlContent: dre.items?.length ? statementHtml(dre, names, period) : "" },
  };
});

/** What nobody has named of the cash that left a drawer. Where as much came into one on the same day, it was that one's change. */
function goneUnnamed(context: Context, wanted: Wanted): Cents {
  // With 12 and 50 taken out and 50 put in on one day, the 50 cancel each other and 12 remain.
  const unnamed = [...drawerCash(context, wanted)].filter(({ planoContaId }) => !planoContaId);
  const placeOf = (cash = "", cents: Cents) => `${dayOf(cash)} ${cents}`;
  const came = unnamed.filter(({ cents }) => cents > 0).map(({ cash, cents }) => placeOf(cash, cents));
  // Each match uses up one incoming amount: if 50 came in once but left twice, one of the two
  // still counts as gone.
  const isChange = (place: string) => came.includes(place) && came.splice(came.indexOf(place), 1).length > 0;
  return addCents(unnamed.map(({ cash, cents }) => (cents < 0 && !isChange(placeOf(cash, -cents)) ? -cents : 0)));
}

/** Who sells goods reads the result as his profit, and has to know when their cost counts; and what of the till's cash is not in it. */
function withNotices(dre: DreJson, orgs: readonly Context[], wanted: Wanted): DreJson {
  if (!dre.items?.length) return dre;
  // Nobody knows yet which cost centre they are for.
  const asked = wanted.centroCustoId ? [] : orgs;
  // Each company's drawers are matched on their own, so cash put into one company never explains
  // what left another.
  const gone = fromCents(addCents(asked.map((own) => goneUnnamed(own, wanted))));
  const when = wanted.isCash ? "são pagas" : "são lançadas";
  const notices = [
    gone > 0 &&
      `${formataDinheiro(gone, wanted.currency)} saíram da empresa por sangrias e não estão no resultado. Se foram despesas, informe o plano de contas delas em Movimento de caixa.`,
    orgs.some((own) => own.records(ProdutoSchema).exists()) &&
      `As compras contam quando ${when}, e não quando a mercadoria é vendida. O custo do estoque inicial não está no resultado.`,
  ].filter((notice) => typeof notice === "string");
  return notices.length ? { ...dre, warnings: [...(dre.warnings ?? []), ...notices] } : dre;
}

/** Joins the charts of several companies: accounts with the same code and name are one line. */
function sharedChart(orgs: readonly Context[]) {
  const chart = orgs.flatMap((own) => own.records(PlanoContaSchema).list());
  const keyOf = ({ codigo, nome }: { codigo?: string; nome?: string }) => `${codigo} ${nome}`;
  const first = new Map<string, string>();
  // The first account with a code and name gives the line its id, so the order of the companies
  // decides which id that is.
  for (const account of chart) if (!first.has(keyOf(account))) first.set(keyOf(account), account.id!);
  const shared = new Map(chart.map((account) => [account.id!, first.get(keyOf(account))!]));
  // Only the account that gave its id stays as a line. Its parent is translated too, or it could
  // hang below an account that was merged away.
  const lines = chart
    .filter(({ id }) => shared.get(id!) === id)
    .map((account) => ({ ...account, parentId: shared.get(account.parentId ?? "") ?? "" }));
  return { shared, lines };
}

function together(orgs: readonly Context[], wanted: Wanted) {
  const { shared, lines } = sharedChart(orgs);
  // A posting whose account is in no chart gets an empty account id instead of being dropped, so
  // the total keeps it.
  const all = orgs
    .flatMap((own) => [...earnings(own, wanted)])
    .map((posting) => ({ ...posting, accountId: shared.get(posting.accountId) ?? "" }));
  return addUp(all, lines);
}

/** The postings behind a line of the statement, in all of its companies. */
function entriesUnder(orgs: readonly Context[], wanted: Wanted, accountId: string): DreEntryJson[] {
  const { shared, lines } = sharedChart(orgs);
  // The id asked for may belong to an account that was merged into another company's line, so it
  // is translated first.
  const below = new Set([shared.get(accountId) ?? accountId]);
  // Lines may list a child before its parent, so the pass is repeated until it adds nothing more.
  for (let size = 0; size !== below.size;) {
    size = below.size;
    for (const { id, parentId = "" } of lines) if (below.has(parentId)) below.add(id!);
  }
  // The line without a category has no account to look for; its postings are those outside every
  // known one.
  const accounts =
    accountId === "none"
      ? { outside: [...shared.keys()] }
      : { within: [...shared].flatMap(([id, line]) => (below.has(line) ? id : [])) };
  // Each company's list is sorted and cut to its newest postings on its own, so the joined one
  // needs sorting again and may be longer than a single list.
  return orgs.flatMap((own) => entriesOf(own, wanted, accounts)).toSorted((a, b) => a.date!.localeCompare(b.date!));
}
