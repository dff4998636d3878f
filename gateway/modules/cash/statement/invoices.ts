/** What is open with whom a bank line names. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { storedAs } from "../../../../src/core/money/currencies.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { addCents, fromCents, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { openCharges, owedCents } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import type { Query } from "../../../core/filter.ts";
import { lateChargesOf } from "../../contracts/shared/late.ts";
import { returnedOff } from "../../nfe/shared/supplierCredits.ts";
import { orders } from "../../orders/shared/orders.ts";
import { isBooked } from "../../titles/shared/debt.ts";
import { ownDebt, titles, toPay } from "../../titles/shared/titles.ts";
import { accountOf } from "../shared/accounts.ts";
import { around } from "../shared/balances.ts";
import { paidOn } from "../shared/statementLines.ts";
import { maybeIn } from "./people.ts";
import { dayNumber, NEAR } from "./reach.ts";

/** What a line may pay for somebody: a title, or a sale that waits for its money, such as a month of a contract. */
export interface Invoice {
  title?: ContasJson;
  sale?: PedidoJson;
  /** What was entered already, and waits in the account for its line. */
  booked?: MovimentoCaixaJson;
  label: string;
  person?: string;
  name?: string;
  /** Missing for a sale that nobody has charged yet. */
  due?: string;
  owed: Cents;
  /** Nobody asks for more once that is paid. */
  isWhole?: boolean;
}

export function invoiceOf(title: ContasJson, day: Day): Invoice {
  const { numero, pessoaId: person, pessoaNome: name, vencimento: due } = title;
  return { title, label: `conta nº ${numero}`, person, name, due, owed: toPay(title, day) };
}

/** The earliest due first, and after all others what nobody has charged yet, as it was sold. */
const dueOf = ({ due, sale }: Invoice): string => due || `9${sale?.createdAt}`;
export const byDue = (one: Invoice, other: Invoice): number => dueOf(one).localeCompare(dueOf(other));

/**
 * Open titles in the currency of the line's account, the earliest due first, with what was owed for them on its day. `due`: only those due so many
 * days before and after it.
 */
export const openInvoices = (
  context: Context,
  line: ExtratoLancamentoJson,
  match: Query<ContasJson>["match"],
  due?: readonly [before: number, after: number],
  conditions: readonly FilterConditionJson[] = [ownDebt],
  limit?: number,
): Invoice[] =>
  titles(context)
    .list({
      limit,
      match: { ...match, situacao: "PENDENTE", tipoMoeda: storedAs(accountOf(context, line.caixaId).tipoMoeda) },
      conditions: [...conditions, ...(due ? around([line.data!], ...due, "vencimento") : [])],
    })
    .filter(({ faturaId }) => !faturaId)
    .map((title) => invoiceOf(title, paidOn(line)))
    .toSorted(byDue);

/** Who pays early may leave his discount where it is. */
export const inFull = (one: Invoice): Invoice =>
  one.title?.descontoDiaPercentual || one.title?.descontoDiaValor
    ? { ...one, owed: Math.max(one.owed, toCents(one.title.valorAberto)) }
    : one;

/** Who pays late often leaves out fine and interest, or has paid before his payment is read here. */
export function withoutFine(one: Invoice): Invoice {
  const { title, sale, owed } = one;
  if (title) return { ...one, owed: Math.min(owed, toCents(title.valorAberto)) };
  return sale ? { ...one, owed: owedCents(sale) - openCharges(sale) } : one;
}

/** What was owed on another day. */
export function owedOn(context: Context, { title, sale, owed }: Invoice, day: Day): Cents {
  if (title) return toPay(title, day);
  return sale?.contract ? owed - openCharges(sale) + lateChargesOf(context, sale, day) : owed;
}

export const idOf = ({ title, sale, booked }: Invoice): string => (title ?? sale ?? booked)!.id!;

export const owedOf = ({ owed }: Invoice): Cents => owed;

export const owedIn = (invoices: readonly Invoice[]): Cents => addCents(invoices.map(owedOf));

/** These invoices, but for each the one of the same amount that was due first. `all` are in the order in which they are due. */
export function earliestOf(chosen: readonly Invoice[], all: readonly Invoice[]): Invoice[] {
  const isSame = (one: Invoice, other: Invoice) => one.label === other.label;
  const others = all.filter((one) => !chosen.some((own) => isSame(own, one))).map(withoutFine);
  return chosen
    .toReversed()
    .map((own) => {
      const place = others.findIndex((one) => one.owed === own.owed && dueOf(one) < dueOf(own));
      return place < 0 ? own : others.splice(place, 1)[0]!;
    })
    .toSorted(byDue);
}

export function invoiceOfSale(context: Context, order: PedidoJson, day: Day): Invoice {
  const { pessoa = {}, contract } = order;
  const due = contract?.dueDate;
  // With the fine of the day on which he paid, however late that is read here.
  const sale = due
    ? { ...order, contract: { ...contract, encargos: fromCents(lateChargesOf(context, order, day)) } }
    : order;
  return { sale, label: documentLabel(sale), person: pessoa.id, name: pessoa.nome, due, owed: owedCents(sale) };
}

/** What is open with each of these people, the earliest due first. */
export function accountsWith(
  context: Context,
  line: ExtratoLancamentoJson,
  people: { ids: string[] } | { names: string[] },
): Invoice[][] {
  const { valor = 0 } = line;
  if (!Object.values(people).flat().length) return [];
  const [debtor, buyer] =
    "ids" in people
      ? [{ pessoaId: people.ids }, { "pessoa.id": people.ids }]
      : [{ pessoaNome: people.names }, { "pessoa.nome": people.names }];
  const debts = openInvoices(context, line, { tipo: valor > 0 ? "rec" : "pag", ...debtor });
  const sales = (valor > 0 ? orders(context).list({ match: { situacao: "PENDENTE", ...buyer } }) : [])
    .filter(({ tipo, pessoa }) => pessoa?.id && !documentType(tipo).isOffer)
    .map((sale) => invoiceOfSale(context, sale, paidOn(line)));
  return byPerson([...debts, ...sales]);
}

/** Two people may have the same name. */
export const byPerson = (open: readonly Invoice[]): Invoice[][] => [
  ...Map.groupBy(
    open.filter(({ owed }) => owed > 0).toSorted(byDue),
    (one) => one.person || one.name || idOf(one),
  ).values(),
];

/** What is open with each of whom the line may name, or with whom the user does. */
export function accountsOf(context: Context, line: ExtratoLancamentoJson, pessoaId?: string): Invoice[][] {
  if (pessoaId) return accountsWith(context, line, { ids: [pessoaId] });
  // Sought by the names that the line may tell: very many may owe something.
  return accountsWith(context, line, { names: maybeIn(context, line.descricao) });
}

/** What is open with the only one of them. */
export const onlyAccount = ([own = [], ...others]: readonly Invoice[][]): Invoice[] => (others.length ? [] : own);

/** That of the only one whom it names. */
export const invoicesOf = (...asked: Parameters<typeof accountsOf>): Invoice[] => onlyAccount(accountsOf(...asked));

/** What goods that went back have taken off a debt. */
function broughtBack(context: Context, title: ContasJson): Cents {
  if (title.tipo === "pag") return returnedOff(context, title);
  const returns = title.pagamentos?.filter((one) => isBooked(one) && one.id?.startsWith("devolucao-")) ?? [];
  return toCents(sum(returns.map(({ valorDesconto }) => valorDesconto)));
}

/**
 * The instalment that the line has paid whole, though goods of it went back: its boleto and the customer's papers still bear the old amount. The next
 * one is of that amount too. `theirs` are in the order in which they are due.
 */
export function paidInFull(
  context: Context,
  { valor, data }: ExtratoLancamentoJson,
  theirs: readonly Invoice[],
): Invoice | undefined {
  const paid = Math.abs(toCents(valor));
  const fitting = theirs.filter(
    ({ title }) => title && [0, broughtBack(context, title)].includes(paid - toCents(title.valorAberto)),
  );
  const likely = fitting.findLast(({ due }) => due && dayOf(due) <= dayOf(data!)) ?? fitting[0];
  return likely && toCents(likely.title!.valorAberto) < paid ? likely : undefined;
}

/** Whether this title is only the next one after an instalment that the line has paid whole. */
export function isNextInstalment(context: Context, line: ExtratoLancamentoJson, contaId = ""): boolean {
  const { tipo, pessoaId, vencimento } = titles(context).find(contaId) ?? {};
  if (!pessoaId || dayOf(vencimento!) <= dayOf(line.data!)) return false;
  return paidInFull(context, line, openInvoices(context, line, { tipo, pessoaId })) !== undefined;
}

/** Who pays his bills late pays so much more at most, in percent. */
export const MOST_INTEREST = 10;

/** Who buys on credit pays so many days later at most. */
const CREDIT_DAYS = 60;

/** A larger company has more open than that: there the line's amount alone tells anything. */
const MOST_OPEN = 300;

/** How many days lie between the line and the nearest on which something was sold to them, is due or was paid in part. */
export const daysFrom = ({ data }: ExtratoLancamentoJson, account: readonly Invoice[]): number =>
  Math.min(
    ...account
      .flatMap(({ title, sale, due }) => [
        due,
        title?.createdAt,
        sale?.contract ? "" : sale?.createdAt,
        sale?.pagamentos?.at(-1)?.createdAt,
      ])
      .flatMap((moment) => (moment ? Math.abs(dayNumber(moment) - dayNumber(data)) : [])),
  );

/** What is open with each customer of whom something was sold, is due or was paid in part some weeks around the line's day. */
export function accountsAround(context: Context, line: ExtratoLancamentoJson): Invoice[][] {
  const { data = "", valor = 0 } = line;
  const lately = around([data], CREDIT_DAYS, NEAR.title);
  const sales = [{ match: { divida: valor } }, { conditions: lately }].flatMap((query) =>
    orders(context)
      .list({ ...query, match: { situacao: "PENDENTE", ...query.match }, limit: MOST_OPEN })
      .filter(({ tipo }) => !documentType(tipo).isOffer)
      .map((sale) => invoiceOfSale(context, sale, paidOn(line))),
  );
  const debts = [{ divida: valor }, { valorAberto: valor }, {}].flatMap((amount) =>
    openInvoices(context, line, { tipo: "rec", ...amount }, [CREDIT_DAYS, 2 * CREDIT_DAYS], [ownDebt], MOST_OPEN),
  );
  const all = new Map([...debts, ...sales].map((one) => [idOf(one), one]));
  return byPerson([...all.values()]).filter((account) => daysFrom(line, account) <= CREDIT_DAYS);
}
