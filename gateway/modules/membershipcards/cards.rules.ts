/** Membership cards as sales documents: their numbers, validity and renewal. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import { PedidoSchema, type PedidoFileJson, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import {
  CARD,
  cardPeriod,
  cycleOf,
  daysOf,
  isPaid,
  lastPaid,
  nextPeriod,
  PHOTO_FOLDER,
  photoOf,
} from "../../../src/modules/membershipcards/shared/cards.ts";
import { paidCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { firstIdOf, withoutNext } from "../contracts/shared/cycles.ts";
import { renewAlso } from "../contracts/shared/renewal.ts";
import { cancelOrder } from "../orders/shared/cancel.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { changeOrder, demandRight, orders } from "../orders/shared/orders.ts";
import { isOtherCustomer } from "../people/shared/otherCustomer.ts";
import { cardsOf, otherCards, passPhoto, renewCard } from "./shared/cards.ts";

/** Members of a card that users can change; all others follow from its cycles. */
const typed = ["number", "recurrenceType", "recurrenceIncrement", "dueDate"] as const satisfies (keyof ContractJson)[];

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

const isSamePhoto = (order: PedidoJson, before: PedidoJson): boolean => {
  const [photo, known] = [photoOf(order), photoOf(before)];
  return (
    photo?.id === known?.id &&
    photo?.approvalStatus === known?.approvalStatus &&
    photo?.approvalNote === known?.approvalNote
  );
};

const takenBy = (number: string) => invalid(`A carteirinha nº ${number} é de outro titular.`, "pedido.contract.number");

function freeNumber(context: Context, order: PedidoJson): string {
  const number = String(order.numero);
  for (let turn = 1; ; turn++) {
    const wanted = turn === 1 ? number : `${number}-${turn}`;
    if (!isTaken(context, order, wanted)) return wanted;
  }
}

renewAlso(CARD);

/** Holder, plan and length: with others, an open card is a new one. */
const agreed = ({ pessoa, servicos = [], contract = {} }: PedidoJson): string =>
  JSON.stringify([pessoa?.id, servicos.map(({ servicoId }) => servicoId).toSorted(), cycleOf(contract)]);

/** The contract with the days of the card, which follow from its payment and from the holder's other cards. */
function withDays(context: Context, order: PedidoJson, before: PedidoJson | undefined): ContractJson {
  const { openSince, ...sent } = order.contract ?? {};
  const isSame = before && (order.situacao === "FECHADO" || agreed(order) === agreed(before));
  const wasPaid = isSame && isPaid(before);
  const isCorrected = isSame && !wasPaid && Boolean(openSince);
  // A paid card keeps its days. While its payment is corrected, they wait for the new one.
  const kept = wasPaid || (isCorrected && !isPaid(order)) ? daysOf(before!) : undefined;
  if (kept) {
    const recurrenceDueDate = sent.recurrenceDueDate ?? startOf(nextPeriod(sent, "", kept.begin).end);
    return { ...sent, recurrenceDueDate, ...(!isPaid(order) && { openSince: openSince ?? startOf(today()) }) };
  }
  const open = isCorrected ? order : { ...order, contract: sent };
  const { begin, end } = cardPeriod(open, otherCards(context, order), today());
  return {
    ...sent,
    [sent.renewalNumber ? "previousDueDate" : "startDate"]: startOf(begin),
    recurrenceDueDate: startOf(end),
    endTyped: Boolean(sent.endTyped) && dayOf(sent.recurrenceDueDate!) === end,
    ...(!before && sent.renewalNumber && { dueDate: startOf(begin) }),
  };
}

/** The card's number: the typed one, else that of the holder's last card, else that of the document. */
function numberOf(context: Context, order: PedidoJson, before: PedidoJson | undefined): string {
  const [typed = "", known] = [order.contract?.number?.trim(), before?.contract?.number];
  const isSameHolder = before && before.pessoa?.id === order.pessoa?.id;
  if (typed && typed === known && isSameHolder) return typed;
  const isFree = (number = "") => Boolean(number) && !isTaken(context, order, number);
  if (isFree(typed)) return typed;
  if (typed && typed !== known) throw takenBy(typed);
  const own = cardsOf(context, order.pessoa?.id ?? "").filter(({ id }) => id !== order.id);
  return own.map(({ contract }) => contract?.number).find(isFree) ?? freeNumber(context, order);
}

/** Refuses to cancel a card while a paid one that goes on from it has not begun: it would stay good by itself. */
function demandLast(context: Context, order: PedidoJson): PedidoJson {
  const own = isPaid(order) ? daysOf(order) : undefined;
  if (!own || own.end <= today()) return order;
  const ahead = lastPaid(otherCards(context, order));
  const { begin, end } = (ahead && daysOf(ahead)) ?? own;
  if (begin > today() && begin >= own.end)
    throw invalid(
      `A carteirinha já está paga também até ${dayText(end)}. Cancele antes a Carteirinha nº ${ahead!.numero}.`,
    );
  return order;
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
    const endTyped = Boolean(contract.endTyped && contract.recurrenceDueDate);
    return {
      ...known,
      ...Object.fromEntries(typed.map((name) => [name, contract[name]])),
      endTyped,
      // What a page sends without having been asked is only its proposal.
      recurrenceDueDate: endTyped ? contract.recurrenceDueDate : known.endTyped ? undefined : known.recurrenceDueDate,
    };
  },
  complete: (context, order, before) => {
    if (order.situacao === "CANCELADO") return order;
    const contract = withDays(context, order, before);
    return {
      ...order,
      contract: {
        ...contract,
        ...cycleOf(contract),
        number: numberOf(context, order, before),
        status: contract.status ?? "CONTRACT_STATUS_ACTIVE",
        firstId: contract.firstId || order.id,
      },
      ...(isOtherCustomer(before?.pessoa, order.pessoa) && { files: order.files?.map(withoutFace) }),
    };
  },
  cancel: demandLast,
  /** A photo that is sent or judged goes to the renewal too. */
  stored: (context, order, before) => {
    const next = order.contract?.recurrenceCreatedId;
    const renewal = next && before && !isSamePhoto(order, before) ? orders(context).find(next) : undefined;
    if (renewal && renewal.situacao !== "CANCELADO") passPhoto(context, order, renewal);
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
