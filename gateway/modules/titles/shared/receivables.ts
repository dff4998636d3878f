/**
 * Receivables of sales on credit. Their amount stands in the sale's account until it is paid, and then leaves it: otherwise it would be counted
 * twice.
 */
import { ContasSchema, type ContasJson, type PagamentoJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { VendaCartaoSchema } from "#schema/vendacartao/venda_cartao_pb.js";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { addCents, fromCents, proportion, share, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isPassedOn } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import { isOperators, titleSourceFacts } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { newId } from "../../../core/records.ts";
import { currentTurn, stillOpen, turnIds } from "../../cash/shared/turns.ts";
import { findMovement, isStanding, postMovement, reverseMovement, type Posting } from "../../cash/shared/movements.ts";
import { CARD_FEES } from "../../cash/shared/standardChart.ts";
import { accountCalled, placesOf, usualPlaces } from "../../cash/shared/usualPlaces.ts";
import { principalLeft, principalOf } from "./debt.ts";

const SOURCE = "RECEBIVEL";
/** The acquirer's fee, which leaves the account as an expense. */
const FEE = "TAXA";

/** The payment (or settled card sale) from which the title comes, with its instalment: "5f…-2". */
const lineOf = ({ origemChave = "" }: ContasJson) => origemChave.split(":")[2] ?? "";
const paymentOf = (title: ContasJson) => lineOf(title).replace(/-\d+$/, "");

/**
 * The gross amount that was sold with this title. Older titles don't have it: the shares of all instalments are stored, so that their sum stays
 * right.
 */
function grossOf(context: Context, title: ContasJson, sold: Cents): Cents {
  const { origem, parcelas = 1, valorVendido } = title;
  if (valorVendido) return toCents(valorVendido);
  const origemId = Array.from({ length: parcelas }, (_, index) => `${paymentOf(title)}-${index + 1}`);
  const all = context.records(ContasSchema).list({ match: { origem, origemId } });
  // Cancelled titles have left the account already; the others share the rest.
  const [parts, others] = [true, false].map((counts) =>
    all.filter(({ id, situacao }) => (situacao !== "CANCELADO" || id === title.id) === counts),
  );
  const gone = others.reduce((sum, other) => sum + released(context, other, [SOURCE, FEE]), 0);
  const shares = share(
    sold - gone,
    parts.map(({ valor }) => valor),
  );
  for (const [index, part] of parts.entries()) {
    const data = { ...part, valorVendido: fromCents(shares[index]) } as JsonObject;
    context.store.put(ContasSchema.typeName, context.orgId, { id: part.id!, data });
  }
  return shares[parts.findIndex(({ id }) => id === title.id)] ?? 0;
}

/** The movement with which the sale was booked, and the title's sale amount in it. */
function soldBy(context: Context, title: ContasJson): { sale?: MovimentoCaixaJson; sold: Cents } {
  const { heldBy } = titleSourceFacts(title.origem);
  if (heldBy === "movement") {
    const sale = findMovement(context, title.origem!, paymentOf(title));
    return { sale, sold: toCents(sale?.valor) };
  }
  const settled = heldBy === "cardSale" ? context.records(VendaCartaoSchema).find(paymentOf(title)) : undefined;
  const sale = settled?.movimentoCaixaId
    ? context.records(MovimentoCaixaSchema).find(settled.movimentoCaixaId)
    : undefined;
  return { sale, sold: toCents(settled?.valorBruto) };
}

const released = (context: Context, { id }: ContasJson, source: string | string[]): Cents =>
  -toCents(context.records(MovimentoCaixaSchema).sum("valor", { match: { source, sourceId: id } }));

/**
 * The turn whose till count changes: the customer gets his paper (promissory note, cheque) back, and the till has the money, if both belong to
 * the same turn (`turnoId`). Card slips stay in the till.
 */
function drawerOf(context: Context, { turnoId: sold, tipoPagamento }: MovimentoCaixaJson, turnoId: string): string {
  const turn = turnoId && !isPassedOn(tipoPagamento) ? stillOpen(context, sold) : undefined;
  return turn && turnIds(turn).includes(turnoId) ? turn.id! : "";
}

const detailsOf = ({
  caixa,
  tipoPagamento,
  formaPagamentoId,
  formaPagamentoNome,
  pessoaId,
  pessoaNome,
  docNumber,
}: MovimentoCaixaJson) => ({
  account: caixa,
  tipoPagamento,
  formaPagamentoId,
  formaPagamentoNome,
  pessoaId,
  pessoaNome,
  docNumber,
});

/** Takes a paid receivable out of the account. `short` is what the acquirer kept beyond the expected fees. */
function release(
  context: Context,
  title: ContasJson,
  payment: PagamentoJson,
  isSettled: boolean,
  turnoId: string,
  short: Cents = 0,
): void {
  const { sale, sold } = soldBy(context, title);
  if (!sale || sale.reversedById) return;
  const paid = principalOf(payment);
  const gross = grossOf(context, title, sold);
  const gone = (source: string | string[]) => released(context, title, source);
  const left = gross - gone([SOURCE, FEE]);
  const amount = isSettled
    ? left
    : Math.min(left, isOperators(title) ? proportion(gross, paid / 100, title.valor) : paid);
  if (amount <= 0) return;
  const fees = isOperators(title) ? Math.max(0, gross - toCents(title.valor) + short) : 0;
  // Of a title that was raised since, more has gone as a fee than it bears.
  const fee = Math.min(amount, isSettled ? Math.max(0, fees - gone(FEE)) : proportion(amount, fees / 100, gross / 100));
  const posting = {
    ...detailsOf(sale),
    turnoId: drawerOf(context, sale, turnoId),
    sourceId: title.id!,
    key: `${payment.id}:${title.id}`,
    // The date of the payment.
    createdAt: payment.dataHora,
    competence: payment.dataHora,
  };
  if (amount > fee)
    postMovement(context, {
      ...posting,
      amount: fee - amount,
      source: SOURCE,
      descricao: `A receber que foi recebido: ${sale.descricao}`.slice(0, 200),
    });
  if (fee > 0) postFee(context, sale, fee, posting);
}

function postFee(
  context: Context,
  sale: MovimentoCaixaJson,
  fee: Cents,
  posting: Pick<Posting, "turnoId" | "sourceId" | "key" | "createdAt" | "competence">,
): void {
  postMovement(context, {
    ...detailsOf(sale),
    ...posting,
    ...placesOf(accountCalled(context, CARD_FEES), usualPlaces(context, false)),
    amount: -fee,
    source: FEE,
    descricao: `Taxa da adquirente: ${sale.descricao}`.slice(0, 200),
  });
}

const REST = "resto-";

/** Books as a fee what the acquirer paid less than expected; reverses it if the title is open again. */
function settleRest(context: Context, title: ContasJson, isSettled: boolean): void {
  const { sale, sold } = soldBy(context, title);
  if (!sale || sale.reversedById) return;
  if (!isSettled) {
    const kept = context.records(MovimentoCaixaSchema).list({ match: { source: FEE, sourceId: title.id } });
    for (const one of kept)
      if (isStanding(one) && one.sourceKey?.includes(REST))
        reverseMovement(context, one.id!, "A conta está em aberto de novo", { turnoId: "" });
    return;
  }
  const rest = grossOf(context, title, sold) - released(context, title, [SOURCE, FEE]);
  if (rest > 0) postFee(context, sale, rest, { turnoId: "", sourceId: title.id!, key: REST + newId() });
}

/** Adjusts the sale's account so that it contains `owed` for this title. */
function stand(context: Context, title: ContasJson, owed: Cents, turnoId: string): void {
  const { sale, sold } = soldBy(context, title);
  if (!sale) return;
  const amount = released(context, title, SOURCE) + (sale.reversedById ? 0 : owed - grossOf(context, title, sold));
  move(context, title, sale, amount, turnoId);
}

/** Undoes what `stand` has taken out for a title whose sale is taken back: its whole amount leaves the account with the sale. */
export function forgetSale(context: Context, title: ContasJson): void {
  const { sale } = soldBy(context, title);
  if (sale) move(context, title, sale, released(context, title, SOURCE));
}

function move(context: Context, title: ContasJson, sale: MovimentoCaixaJson, amount: Cents, turnoId = ""): void {
  if (!amount) return;
  const what = amount < 0 ? "A receber que foi baixado" : "A receber de novo";
  postMovement(context, {
    ...detailsOf(sale),
    turnoId: drawerOf(context, sale, turnoId),
    sourceId: title.id!,
    key: newId(),
    amount,
    source: SOURCE,
    descricao: `${what}: ${sale.descricao}`.slice(0, 200),
  });
}

/**
 * Adjusts the accounts of the sales after a discount, cancellation, partial payment or reopening, so that they contain what is still owed. For
 * cards, only the fee changes, unless the acquirer owes nothing any more. `turnoId` is the turn that got or returned the money.
 */
export function followSale(context: Context, title: ContasJson, turnoId = ""): void {
  if (title.baixadoSistema) return;
  const all = soldWith(context, title);
  const isSettled = title.situacao === "QUITADO";
  for (const part of all.filter(isOperators)) {
    settleRest(context, part, isSettled);
    if (part.situacao === "CANCELADO") stand(context, part, 0, turnoId);
  }
  const parts = all.filter((part) => part.origem === "PEDIDO" && !isOperators(part));
  const owed = title.situacao === "PENDENTE" ? toCents(title.valorAberto) : 0;
  if (parts[0] === title) return stand(context, title, owed, turnoId);
  const open = parts.map(principalLeft);
  const shares = share(Math.min(owed, addCents(open)), open);
  for (const [index, part] of parts.entries()) stand(context, part, shares[index], turnoId);
}

/** The title itself, or all titles that it has replaced, even over several renegotiations. */
function soldWith(context: Context, title: ContasJson): ContasJson[] {
  const parts = titleSourceFacts(title.origem).heldBy
    ? []
    : context.records(ContasSchema).list({ match: { faturaId: title.id } });
  return parts.length ? parts.flatMap((part) => soldWith(context, part)) : [title];
}

/** The till turn in which a payment was taken. A credit letter moves no money, but belongs to the current turn. */
function turnOfPayment(context: Context, { movimentoCaixaId, dataHora }: PagamentoJson): string {
  if (movimentoCaixaId) return context.records(MovimentoCaixaSchema).find(movimentoCaixaId)?.turnoId ?? "";
  return (context.caller.user && dataHora && dayOf(dataHora) === today() && currentTurn(context)?.id) || "";
}

/** The turn whose count a payment has changed. For a return, that of whoever gave the customer's paper back, and has it again if it is cancelled. */
export function turnToUndo(context: Context, { id }: ContasJson, payment: PagamentoJson): string {
  if (!payment.id?.startsWith("devolucao-")) return turnOfPayment(context, payment);
  const off = context.records(MovimentoCaixaSchema).list({ match: { source: SOURCE, sourceId: id } });
  return off.findLast(({ valor }) => toCents(valor) === -toCents(payment.valorDesconto))?.turnoId ?? "";
}

/** Takes the receivables that a payment settles out of the sales' accounts. `title` already has the payment. */
export function releaseSales(context: Context, title: ContasJson, payment: PagamentoJson): void {
  const isSettled = title.situacao === "QUITADO";
  const turnoId = turnOfPayment(context, payment);
  const parts = soldWith(context, title);
  // The discount for receivables that were paid in advance.
  const open = parts.map(principalLeft);
  const short = Math.max(0, addCents(open) - toCents(title.valor));
  const shorts = share(short, open);
  for (const [index, part] of parts.entries()) {
    if (part === title || isSettled) release(context, part, payment, isSettled, turnoId, shorts[index]);
  }
  if (!isSettled && parts[0] !== title) followSale(context, title, turnoId);
}

export function holdSales(context: Context, title: ContasJson, paymentId: string, reason: string): void {
  for (const part of soldWith(context, title)) {
    for (const source of [SOURCE, FEE]) {
      const movement = findMovement(context, source, `${paymentId}:${part.id}`);
      if (movement) reverseMovement(context, movement.id!, reason);
    }
  }
}
