/** Membership cards as sales documents: their numbers, validity and renewal. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import { PedidoSchema, type PedidoFileJson, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import {
  CARD,
  cycleOf,
  isPaid,
  isSpent,
  nextPeriod,
  PHOTO_FOLDER,
} from "../../../src/modules/membershipcards/shared/cards.ts";
import { paidCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { firstIdOf, withoutNext } from "../contracts/shared/cycles.ts";
import { renewBy } from "../contracts/shared/renewal.ts";
import { cancelOrder } from "../orders/shared/cancel.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { changeOrder, demandRight, orders } from "../orders/shared/orders.ts";
import { isOtherCustomer } from "../people/shared/otherCustomer.ts";
import { lastCardOf, renewCard } from "./shared/cards.ts";

/** Members of a card that users can change; all others follow from its cycles. */
const typed = [
  "number",
  "recurrenceType",
  "recurrenceIncrement",
  "recurrenceDueDate",
  "dueDate",
] as const satisfies (keyof ContractJson)[];

/** Whether another holder has this card number; the card's own cycles may share it. */
const isTaken = (context: Context, order: PedidoJson, number: string): boolean =>
  orders(context)
    .list({ match: { tipo: CARD, "contract.number": number } })
    .some(
      (other) =>
        other.pessoa?.id !== order.pessoa?.id &&
        other.situacao !== "CANCELADO" &&
        firstIdOf(other) !== firstIdOf(order),
    );

/** Marks a copied photo as rejected, since the new holder is another person. */
const withoutFace = (file: PedidoFileJson): PedidoFileJson =>
  file.pathTable === PHOTO_FOLDER
    ? {
        ...file,
        approvalStatus: "FILE_APPROVAL_STATUS_REJECTED",
        approvalNote: "A carteirinha passou para outro titular.",
      }
    : file;

const takenBy = (number: string) => invalid(`A carteirinha nº ${number} é de outro titular.`, "pedido.contract.number");

function freeNumber(context: Context, order: PedidoJson): string {
  const number = String(order.numero);
  for (let turn = 1; ; turn++) {
    const wanted = turn === 1 ? number : `${number}-${turn}`;
    if (!isTaken(context, order, wanted)) return wanted;
  }
}

/** Period and due date of a renewal: due at its start, or today if that is over. */
renewBy(CARD, (contract) => {
  const { begin, end } = nextPeriod(contract, contract.recurrenceDueDate);
  return { begin, end, due: begin > today() ? begin : today() };
});

/** Whether the period begins with the payment, as for cards from the portal, and for renewals paid after their period. */
function beginsWithPayment({ origem, contract = {}, createdAt }: PedidoJson): boolean {
  const { renewalNumber, startDate, previousDueDate, recurrenceDueDate } = contract;
  if (!renewalNumber) return origem === "portal" && dayOf(startDate ?? createdAt!) < today();
  return Boolean(
    previousDueDate && recurrenceDueDate && isSpent({ begin: dayOf(previousDueDate), end: dayOf(recurrenceDueDate) }),
  );
}

beforeRestoring(PedidoSchema, (context, order) => {
  const { number = "" } = order.contract ?? {};
  if (order.tipo === CARD && order.situacao !== "CANCELADO" && number && isTaken(context, order, number))
    throw takenBy(number);
});

joinSales("membershipCards", {
  of: [CARD],
  terms: ({ contract = {} }, { id, situacao, contract: known = {} }) => {
    // A paid card cannot change.
    if (id && situacao !== "PENDENTE") return known;
    return { ...known, ...Object.fromEntries(typed.map((name) => [name, contract[name]])) };
  },
  complete: (context, order, before) => {
    if (order.tipo !== CARD || order.situacao === "CANCELADO") return order;
    const isLate = Boolean(before) && !isPaid(before!) && isPaid(order) && beginsWithPayment(order);
    const begun = startOf(today());
    const sent: ContractJson = isLate
      ? {
          ...order.contract,
          ...(order.contract?.renewalNumber ? { previousDueDate: begun } : { startDate: begun }),
          recurrenceDueDate: undefined,
        }
      : (order.contract ?? {});
    const personId = order.pessoa?.id ?? "";
    const isOther = !before || before.pessoa?.id !== personId;
    const last =
      (isOther || isLate) && (!sent.number || !sent.recurrenceDueDate)
        ? lastCardOf(context, personId, order.id)
        : undefined;
    const number =
      sent.number?.trim() || last?.contract?.number || before?.contract?.number || freeNumber(context, order);
    if ((isOther || number !== before?.contract?.number) && isTaken(context, order, number)) throw takenBy(number);
    const period = sent.recurrenceDueDate ? undefined : nextPeriod(sent, last?.contract?.recurrenceDueDate);
    const contract: ContractJson = {
      ...sent,
      ...cycleOf(sent),
      number,
      recurrenceDueDate: sent.recurrenceDueDate ?? startOf(period!.end),
      startDate: sent.startDate ?? order.createdAt,
      status: sent.status ?? "CONTRACT_STATUS_ACTIVE",
      firstId: sent.firstId || order.id,
    };
    return {
      ...order,
      contract,
      ...(isOtherCustomer(before?.pessoa, order.pessoa) && { files: order.files?.map(withoutFace) }),
    };
  },
  clone: (context, order, useCurrentPrices) => {
    demandRight(context, order, "cria");
    if (order.situacao === "CANCELADO") throw invalid("Esta carteirinha foi cancelada. Faça uma nova para o titular.");
    return renewCard(context, order.id!, { useCurrentPrices });
  },
  /** If a renewal is cancelled, the card before it can be renewed again; if a card is cancelled, so is its unpaid renewal. */
  changed: (context, { id, tipo, situacao, origemId = "", contract }, formerly) => {
    const next = contract?.recurrenceCreatedId;
    if (tipo === CARD && situacao === "CANCELADO" && formerly?.situacao !== "CANCELADO" && next) {
      const renewal = orders(context).find(next);
      if (renewal?.situacao === "PENDENTE" && !isPaid(renewal) && !paidCents(renewal))
        cancelOrder(context, next, "A carteirinha foi cancelada", null);
    }
    const before =
      tipo === CARD && situacao === "CANCELADO" && contract?.renewalNumber ? orders(context).find(origemId) : undefined;
    if (before?.contract?.recurrenceCreatedId !== id) return;
    changeOrder(context, origemId, withoutNext, { right: null });
  },
});
