/** What a supplier owes the company, for returned goods or a bill that was paid twice: mostly it comes off his next bill. */
import { ContasSchema, type ContasJson, type PagamentoJson } from "#schema/contas/contas_pb.js";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { newId } from "../../../core/records.ts";
import { isBooked } from "./debt.ts";
import { PAID_TWICE } from "./paidTwice.ts";
import { cancelPayment, lowerPayable, titles } from "./titles.ts";

/** Origin of credits for goods returned to suppliers. */
export const CREDIT = "DEVOLUCAO_COMPRA";

export const owedBack = (context: Context, pessoaId?: string): ContasJson[] =>
  titles(context).list({
    match: { tipo: "rec", situacao: "PENDENTE", origem: [CREDIT, PAID_TWICE], ...(pessoaId && { pessoaId }) },
  });

const SET_OFF = "encontro-";
export const isSetOff = ({ id = "" }: PagamentoJson): boolean => id.startsWith(SET_OFF);

/** Whether it has lowered two titles at once: what each of them stands for was earned and has cost all the same. */
export const settlesBoth = (payment: PagamentoJson): boolean => isSetOff(payment) && !payment.id!.includes(":");

/** Takes what a supplier owes off a bill of his. Both titles fall, by a payment with the same id: no money moves, and no income or expense arises. */
export function setOff(context: Context, billId: string, creditId: string, amount: Cents, at?: string): void {
  const id = `${SET_OFF}${newId()}`;
  const known = titles(context);
  const [bill, credit] = [known.get(billId), known.get(creditId)];
  lowerPayable(context, creditId, { id, amount, at, reason: `Descontado da conta nº ${bill.numero}` });
  lowerPayable(context, billId, { id, amount, at, reason: `Crédito da conta nº ${credit.numero}` });
}

/** Both are owed again. */
export function takeBackSetOff(context: Context, { id = "" }: PagamentoJson, reason: string): void {
  const both = context.records(ContasSchema).list({ conditions: [{ fieldName: "pagamentos[*].id", value: id }] });
  for (const title of both) cancelPayment(context, title.id!, id, reason);
}

interface SupplierNote {
  noteId: string;
  label: string;
  pessoaId?: string;
  /** By how much it asks for less than its goods cost. */
  less: Cents;
  /** Whether it brings anew what the supplier owes for: that may be worth more by now. */
  isAnew: (credit: ContasJson) => boolean;
}

/** A supplier's note asks for less than its goods cost, by just what he owes, or brings it anew: that is settled. Answers these titles. */
export function setOffByNote(context: Context, { noteId, label, pessoaId, less, isAnew }: SupplierNote): ContasJson[] {
  const owed = less > 0 && pessoaId ? owedBack(context, pessoaId) : [];
  const open = (list: readonly ContasJson[]) => list.reduce((cents, one) => cents + toCents(one.valorAberto), 0);
  const anew = owed.find(isAnew);
  const settled = anew
    ? [anew]
    : ([...owed.map((one) => [one]), owed].find((list) => list.length && open(list) === less) ?? []);
  for (const { id = "", valorAberto } of settled)
    lowerPayable(context, id, {
      id: `${SET_OFF}${noteId}:${newId()}`,
      amount: toCents(valorAberto),
      reason: `Descontado na ${label}`,
    });
  return settled;
}

/** The note is not accepted any more: what it, or its bills, had settled is owed again. */
export function takeBackNotesSetOff(
  context: Context,
  bills: readonly ContasJson[],
  noteId: string,
  reason: string,
): void {
  for (const payment of bills.flatMap(({ pagamentos = [] }) => pagamentos))
    if (isSetOff(payment) && isBooked(payment)) takeBackSetOff(context, payment, reason);
  const own = `${SET_OFF}${noteId}:`;
  const settled = titles(context).list({
    match: { tipo: "rec" },
    conditions: [{ fieldName: "pagamentos[*].id", operator: "CONTAINS", value: own }],
  });
  for (const { id: titleId = "", pagamentos = [] } of settled)
    for (const { id = "" } of pagamentos) if (id.startsWith(own)) cancelPayment(context, titleId, id, reason);
}
