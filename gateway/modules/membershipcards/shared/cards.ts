/** The membership cards of the company's customers. */
import type { PedidoFileJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { CARD, hasPlan, photoOf } from "../../../../src/modules/membershipcards/shared/cards.ts";
import type { Context } from "../../../core/context.ts";
import { renew, type Renewal } from "../../contracts/shared/renewal.ts";
import { copyFile } from "../../files/shared/contents.ts";
import { filesOf } from "../../files/shared/ownerFiles.ts";
import { entryOf } from "../../orders/shared/files.ts";
import { changeOrder, orders } from "../../orders/shared/orders.ts";
import { samePlan } from "./plans.ts";

/** All cycles of a holder, the newest first. What was begun without a plan is no card yet. */
export const cardsOf = (context: Context, personId: string): PedidoJson[] =>
  personId
    ? orders(context)
        .list({
          match: { tipo: CARD, "pessoa.id": personId, situacao: ["PENDENTE", "FECHADO", "CANCELADO"] },
          orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
          limit: 100,
        })
        .filter(hasPlan)
    : [];

/** The holder's other cards of the same plan; as long as the card has none, those of any plan. */
export function otherCards(context: Context, card: PedidoJson): PedidoJson[] {
  const others = cardsOf(context, card.pessoa?.id ?? "").filter(({ id }) => id !== card.id);
  return hasPlan(card) ? others.filter(samePlan(context, card)) : others;
}

const verdictOf = ({ approvalStatus, approvalNote, approvalUserName, approvalAt }: PedidoFileJson) => ({
  approvalStatus,
  approvalNote,
  approvalUserName,
  approvalAt,
});

/** Gives the renewal the holder's photo with the verdict about it, unless it has a newer one. */
export function passPhoto(context: Context, card: PedidoJson, renewal: PedidoJson): PedidoJson {
  const [photo, known] = [photoOf(card), photoOf(renewal)];
  if (!photo?.createdAt || (known?.createdAt ?? "") > photo.createdAt) return renewal;
  // A copy keeps the date of its original.
  const isCopied = known?.createdAt === photo.createdAt;
  const file = isCopied ? undefined : filesOf(context, card.id!).find(({ id }) => id === photo.id);
  if (!isCopied && !file) return renewal;
  const copy = file ? { ...entryOf(copyFile(context, file, renewal.id!)), createdAt: photo.createdAt } : known!;
  const taken = { ...copy, ...verdictOf(photo) };
  const take = ({ files = [], ...stored }: PedidoJson): PedidoJson => ({
    ...stored,
    files: [...files.filter(({ id }) => id !== taken.id), taken],
  });
  return changeOrder(context, renewal.id!, take, { right: null });
}

/** Renews a card: answers the existing next cycle, or a new one with the holder's photo and its approval. */
export const renewCard = (context: Context, id: string, renewal: Renewal = {}): PedidoJson =>
  context.transaction(() => {
    const next = renew(context, id, renewal);
    return photoOf(next) ? next : passPhoto(context, orders(context).get(id), next);
  });
