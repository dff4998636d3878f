/** Cheques: the till takes those of customers, the bank gets several at once, and some come back. The company's own are cleared weeks later. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { addCents, fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { fold, type Query } from "../../../core/filter.ts";
import { around, balanceOf } from "../shared/balances.ts";
import { isStanding } from "../shared/movements.ts";
import { withoutLines } from "../shared/statementLines.ts";
import { labelOf, listed, paysAll, type Recogniser } from "./asked.ts";
import { bringHere, mayBeHere, standsFor } from "./booked.ts";
import { fewestTo } from "../shared/sums.ts";
import { idOf, openInvoices } from "./invoices.ts";
import { carryCash, cashBehind, isOfCash } from "./moved.ts";
import { payWhole } from "./paying.ts";
import { billsIn, CHEQUE, SENT_BACK } from "./names.ts";
import { AGAIN_DAYS, NEAR } from "./reach.ts";

/** Cheques are dated so many days ahead at most. */
export const DATED_AHEAD = 120;

/** Whether the line is a cheque's money, and not what came back or what cheques cost. */
const isCheque = ({ descricao = "" }: ExtratoLancamentoJson): boolean =>
  CHEQUE.test(fold(descricao)) && !SENT_BACK.test(fold(descricao)) && !billsIn(descricao).length;

/** What was entered as paid by cheque, in whatever account, long before the line or just after it. */
const entered = (
  context: Context,
  { data = "" }: ExtratoLancamentoJson,
  match: Query<MovimentoCaixaJson>["match"],
): MovimentoCaixaJson[] =>
  context
    .records(MovimentoCaixaSchema)
    .list({
      match: { ...match, tipoPagamento: "CHEQUE" },
      conditions: around([data], DATED_AHEAD, 1),
      orderBy: [{ fieldName: "createdAt" }],
    })
    .filter(isStanding);

/** What customers have paid by cheque, mostly into another account than the line's, such as the till's. */
const takenIn = (context: Context, line: ExtratoLancamentoJson, match: { valor?: number } = {}): MovimentoCaixaJson[] =>
  entered(context, line, { ...match, source: ["TITULO", "PEDIDO"] }).filter(
    ({ valor, aReceber }) => valor! > 0 && !aReceber,
  );

/** Cheques of just this amount that were taken in a till, and come back from the bank now. */
export const depositedFromTill = (context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] =>
  takenIn(context, line, { valor: -line.valor! }).filter(({ caixa }) => caixa !== line.caixaId);

/** As much as the line's money that was paid from a till with a cheque, such as a customer's that was passed on. */
export const passedOn = (context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] =>
  entered(context, line, { valor: line.valor, source: "TITULO" }).filter(({ caixa }) => caixa !== line.caixaId);

interface Cheque {
  id: string;
  cents: Cents;
  label: string;
  /** The movements of its money in the line's account, which may be booked now. */
  paid: () => readonly MovimentoCaixaJson[];
}

/** Those that nobody has brought to the bank yet: the ones in a till, and those for which customers still owe. */
function undeposited(context: Context, line: ExtratoLancamentoJson, currency?: string): Cheque[] {
  const lying = Map.groupBy(withoutLines(context, takenIn(context, line)), ({ caixa }) => caixa!);
  const taken = [...lying].flatMap(([caixa, own]) => {
    let left = balanceOf(context, caixa, undefined, { tipoPagamento: "CHEQUE" });
    // Somebody may have transferred the first ones himself.
    return own
      .filter((one) => mayBeHere(context, one, currency))
      .toReversed()
      .filter(({ valor }) => (left -= toCents(valor)) >= 0)
      .toReversed();
  });
  const owed = openInvoices(context, line, { tipo: "rec", tipoPagamento: "CHEQUE" }, [AGAIN_DAYS, NEAR.title]);
  return [
    ...taken.map((one) => ({
      id: one.id!,
      cents: toCents(one.valor),
      label: `${one.descricao}${one.pessoaNome ? ` (${one.pessoaNome})` : ""}`,
      // A cheque that waits for its day may stand at the bank already.
      paid: () => [one.caixa === line.caixaId ? one : bringHere(context, { ...line, valor: one.valor }, one)],
    })),
    ...owed.map((one) => ({
      id: idOf(one),
      cents: one.owed,
      label: labelOf(one),
      paid: () => payWhole(context, line, [one]),
    })),
  ];
}

/** Customers' cheques that were deposited, one or several together. */
export const ofCheques: Recogniser = (asked) => {
  const { context, line, account, paid } = asked;
  if (!isCheque(line)) return undefined;
  const own = fewestTo(paid, undeposited(context, line, account.tipoMoeda), ({ cents }) => cents);
  if (!own.length) return undefined;
  return {
    question: `${asked.money()} são ${own.length > 1 ? "os cheques" : "o cheque"} de ${listed(own.map(({ label }) => label))}.`,
    about: own.map(({ id }) => id),
    agree: () => asked.match({ movimentoCaixaIds: own.flatMap((one) => one.paid()).map(({ id }) => id!) }),
  };
};

/** Cheques that were paid in with the cash, or alone, of which the bank only says that it was a deposit. */
export const ofCashAndCheques: Recogniser = (asked) => {
  const { context, line, account, paid } = asked;
  const cheques = isOfCash(line) ? undeposited(context, line, account.tipoMoeda) : [];
  if (!cheques.length) return undefined;
  const centsOf = ({ cents }: Cheque) => cents;
  const lacking = paid - (cashBehind(context, line)?.holds ?? 0);
  const alone = fewestTo(paid, cheques, centsOf);
  const all = addCents(cheques.map(centsOf)) < paid ? cheques : [];
  // Where there is enough cash for the deposit, it was hardly a part of it.
  const beside = lacking > 0 ? [fewestTo(lacking, cheques, centsOf), all] : [];
  const own = [alone, ...beside].find((some) => some.length);
  if (!own) return undefined;
  const cents = paid - addCents(own.map(centsOf));
  const inCash = { ...line, valor: fromCents(cents) };
  const cash = cents ? cashBehind(context, inCash) : undefined;
  if (cents && (cash?.holds ?? 0) < cents) return undefined;
  const which = `${own.length > 1 ? "os cheques" : "o cheque"} de ${listed(own.map(({ label }) => label))}`;
  return {
    question: cash
      ? `${asked.money(cents)} em dinheiro parecem vir de "${cash.nome}", e ${asked.money(paid - cents)} são ${which}.`
      : `${asked.money()} parecem ser ${which}.`,
    about: own.map(({ id }) => id),
    agree() {
      const arrived = [...own.flatMap((one) => one.paid()), ...(cash ? [carryCash(context, inCash, cash)] : [])];
      asked.match({ movimentoCaixaIds: arrived.map(({ id }) => id!) });
    },
  };
};

/** A cheque of the company: entered when it was given, or still owed. */
export const ofOwnCheques: Recogniser = (asked) => {
  const { context, line, account, paid } = asked;
  if (!isCheque(line)) return undefined;
  const given = withoutLines(
    context,
    entered(context, line, { valor: line.valor }).filter((one) => mayBeHere(context, one, account.tipoMoeda)),
  );
  if (given.length) return given.map((one) => standsFor(asked, one, one.pessoaNome));
  const owed = openInvoices(context, line, { tipo: "pag", valorAberto: fromCents(paid) }, [DATED_AHEAD, AGAIN_DAYS]);
  return owed.flatMap((one) => paysAll(asked, [one]) ?? []);
};
