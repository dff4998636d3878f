import { CaixaSchema, CaixaService, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { isForeign, isSameCurrency } from "../../../src/core/money/currencies.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { budgetProblem } from "../../../src/modules/cash/shared/budgets.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { between } from "../../core/filter.ts";
import { rule } from "../../core/rules.ts";
import { LEAST_CHANGE, MISCOUNTED } from "./stayedCash.ts";
import { accountOf, SALES_ACCOUNT } from "./shared/accounts.ts";
import { balanceOf, bounded } from "./shared/balances.ts";
import { firstCounts } from "./shared/drawer.ts";
import { openDifference } from "./shared/fit.ts";
import { postMovement } from "./shared/movements.ts";
import { tellPaidOut } from "./shared/paidOut.ts";
import { hasOwnTills, SHARED_DRAWER, turns } from "./shared/turns.ts";
import { followOpening } from "./statement/importing.ts";

const withBalance = (context: Context, account: CaixaJson): CaixaJson => ({
  ...account,
  saldo: fromCents(balanceOf(context, account.id!)),
});

rule(CaixaService.method.list, (request, context, generic) => {
  // Make the account of sales if it is missing.
  accountOf(context);
  return { caixaList: generic(request).caixaList?.map((account) => withBalance(context, account)) };
});

rule(CaixaService.method.get, ({ id = "" }, context) => {
  const account = id === SALES_ACCOUNT ? accountOf(context) : context.records(CaixaSchema).get(id);
  return { caixa: withBalance(context, account) };
});

const OPENED_WITH = "Saldo inicial, com que o caixa foi aberto";

/** Who opened the first tills since that day with change from nowhere had this very money in hand: so much of it counts once. */
function takeAsChange(context: Context, since: Day, opening: Cents): void {
  const orderBy = [{ fieldName: "inicio" }];
  const first = turns(context).first({ conditions: bounded("inicio", ["GTE", startOf(since)]), orderBy });
  if (!first) return;
  const day = dayOf(first.inicio!);
  const conditions = between("inicio", startOf(day), startOf(addDays(day, 1)));
  let left = opening;
  for (const turn of turns(context).list({ conditions, orderBy })) {
    const before = { source: "ABERTURA", sourceId: turn.id, descricao: OPENED_WITH };
    const taken = -toCents(context.records(MovimentoCaixaSchema).sum("valor", { match: before }));
    const brought = taken + toCents(turn.trocoNovo);
    const part = Math.min(left, brought);
    left -= part;
    if (part === taken) continue;
    turns(context).update(turn.id!, { ...turn, trocoNovo: fromCents(brought - part) });
    postMovement(context, {
      amount: taken - part,
      source: "ABERTURA",
      sourceId: turn.id!,
      key: newId(),
      turnoId: "",
      gaveta: SHARED_DRAWER,
      tipoPagamento: "DINHEIRO",
      descricao: OPENED_WITH,
    });
  }
}

/** The first counts of several drawers may each have found a part of the opening balance; a few coins more or less belong to one of them. */
function partsOf(context: Context, since: Day, opening: Cents): Cents[] {
  const first = hasOwnTills(context) ? firstCounts(context, startOf(since)) : [];
  const found = first
    .map((closing) => addCents(openDifference(closing).values()))
    .filter((cents) => cents >= LEAST_CHANGE);
  const rest = opening - addCents(found);
  if (!found.length || rest < -MISCOUNTED * found.length) return [opening];
  return rest >= LEAST_CHANGE ? [...found, rest] : [found[0] + rest, ...found.slice(1)];
}

/** Books the opening balance of an account, which is neither income nor expense. */
function keepOpening(
  context: Context,
  { id = "", nome, saldoInicial, dataSaldoInicial }: CaixaJson,
  before: CaixaJson = {},
): void {
  const [day, dayBefore] = [dataSaldoInicial, before.dataSaldoInicial].map((moment) => dayOf(moment ?? new Date()));
  if (day > today()) throw invalid("A data do saldo inicial não pode estar no futuro.", "caixa.dataSaldoInicial");
  const [amount, known] = [toCents(saldoInicial), toCents(before.saldoInicial)];
  if (day === dayBefore && amount === known) return;
  const changes: [Day, Cents, Cents][] =
    day === dayBefore
      ? [[day, amount - known, amount]]
      : [
          [dayBefore, -known, 0],
          [day, amount, amount],
        ];
  for (const [start, change, opening] of changes) {
    if (!change) continue;
    for (const part of nome === SALES_ACCOUNT ? partsOf(context, start, change) : [change]) {
      const count = context.records(MovimentoCaixaSchema).count({ match: { source: "ABERTURA", sourceId: id } });
      postMovement(context, {
        account: id,
        amount: part,
        source: "ABERTURA",
        sourceId: id,
        key: `${id}:${count}`,
        // One minute before the day begins, so that all movements of the day come after it.
        createdAt: new Date(Date.parse(startOf(start)) - 60_000).toISOString(),
        descricao: known ? "Correção do saldo inicial" : "Saldo inicial",
      });
    }
    if (nome === SALES_ACCOUNT) takeAsChange(context, start, Math.max(0, opening));
  }
  if (before.id) followOpening(context, { id, saldoInicial, dataSaldoInicial });
}

rule(CaixaService.method.create, ({ caixa = {} }, context, generic) =>
  context.transaction(() => {
    const answer = generic({ caixa: ready(withDay(caixa)) });
    keepOpening(context, answer.caixa!);
    return { caixa: withBalance(context, answer.caixa!) };
  }),
);

/** Fills in today as the day of the opening balance. */
const withDay = (account: CaixaJson): CaixaJson =>
  toCents(account.saldoInicial) && !account.dataSaldoInicial
    ? { ...account, dataSaldoInicial: startOf(today()) }
    : account;

rule(CaixaService.method.update, ({ caixa = {}, ...request }, context, generic) => {
  const stored = context.records(CaixaSchema).get(request.id || caixa.id || "");
  const paths = request.updateMask?.paths ?? [];
  const changes = (member: "nome" | "tipoMoeda") =>
    (!paths.length || paths.includes(member)) && caixa[member] !== stored[member];
  if (stored.nome === SALES_ACCOUNT && changes("nome"))
    throw invalid(`A conta "${SALES_ACCOUNT}" recebe as vendas e mantém o nome.`, "caixa.nome");
  if (stored.nome === SALES_ACCOUNT && changes("tipoMoeda") && isForeign(caixa.tipoMoeda))
    throw invalid(`A conta "${SALES_ACCOUNT}" recebe as vendas e fica em reais.`, "caixa.tipoMoeda");
  const isOther = changes("tipoMoeda") && !isSameCurrency(caixa.tipoMoeda, stored.tipoMoeda);
  if (isOther && context.records(MovimentoCaixaSchema).exists({ match: { caixa: stored.id } }))
    throw invalid(`A conta "${stored.nome}" tem lançamentos e mantém a moeda.`, "caixa.tipoMoeda");
  const { saldoInicial = stored.saldoInicial, dataSaldoInicial = stored.dataSaldoInicial } = caixa;
  const next = withDay({ ...caixa, saldoInicial, dataSaldoInicial });
  return context.transaction(() => {
    const answer = generic({ ...request, caixa: ready(next) });
    keepOpening(context, answer.caixa!, stored);
    tellPaidOut(context, {
      what: `Saldo inicial de ${stored.nome} diminuído`,
      amount: toCents(stored.saldoInicial) - toCents(answer.caixa!.saldoInicial),
      to: `Saldo inicial de ${stored.nome}`,
      actionUrl: "/movimento-caixa",
    });
    return { caixa: withBalance(context, answer.caixa!) };
  });
});

rule(CaixaService.method.delete, ({ id = "", ...request }, context, generic) => {
  const { nome } = context.records(CaixaSchema).get(id);
  if (nome === SALES_ACCOUNT) throw invalid(`A conta "${SALES_ACCOUNT}" recebe as vendas e não pode ser excluída.`);
  if (balanceOf(context, id) !== 0)
    throw invalid(`A conta "${nome}" ainda tem saldo. Transfira o dinheiro antes de excluir.`);
  return generic({ ...request, id });
});

/** Removes from a card all data with which somebody could pay. */
function ready(account: CaixaJson): CaixaJson {
  const { card, nome, monthlyBudgetOverrides } = account;
  const problem = budgetProblem(monthlyBudgetOverrides);
  if (problem) throw invalid(problem, "caixa.monthlyBudgetOverrides");
  const named = nome === undefined ? account : { ...account, nome: nome.trim() };
  if (!card) return named;
  const digits = onlyNumber(card.cardNumber).slice(-4);
  return { ...named, card: { ...card, cardNumber: digits && `**** ${digits}`, cardCvv: "" } };
}
