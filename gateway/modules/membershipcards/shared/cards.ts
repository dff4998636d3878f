/** The membership cards of the company's customers. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { CARD, isValid, photoOf } from "../../../../src/modules/membershipcards/shared/cards.ts";
import type { Context } from "../../../core/context.ts";
import { renew, type Renewal } from "../../contracts/shared/renewal.ts";
import { copyFile } from "../../files/shared/contents.ts";
import { filesOf } from "../../files/shared/ownerFiles.ts";
import { entryOf } from "../../orders/shared/files.ts";
import { changeOrder, orders } from "../../orders/shared/orders.ts";

/** All cycles of a holder, the newest first. */
export const cardsOf = (context: Context, personId: string): PedidoJson[] =>
  personId
    ? orders(context).list({
        match: { tipo: CARD, "pessoa.id": personId, situacao: ["PENDENTE", "FECHADO", "CANCELADO"] },
        orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
        limit: 100,
      })
    : [];

/** The holder's latest valid card. */
export const lastCardOf = (context: Context, personId: string, except = ""): PedidoJson | undefined =>
  cardsOf(context, personId).find(({ id, situacao }) => id !== except && situacao !== "CANCELADO");

/** Whether the person has a card that is valid today. */
export const hasValidCard = (context: Context, personId: string): boolean =>
  cardsOf(context, personId).some((card) => isValid(card));

/** Renews a card: answers the existing next cycle, or a new one with the holder's photo and its approval. */
export function renewCard(context: Context, id: string, renewal: Renewal = {}): PedidoJson {
  return context.transaction(() => {
    const next = renew(context, id, renewal);
    const photo = photoOf(orders(context).get(id));
    const file = photo && !photoOf(next) ? filesOf(context, id).find((one) => one.id === photo.id) : undefined;
    if (!photo || !file) return next;
    const copy = copyFile(context, file, next.id!);
    const { approvalStatus, approvalNote, approvalUserName, approvalAt } = photo;
    return changeOrder(
      context,
      next.id!,
      (stored) => ({
        ...stored,
        files: [
          ...(stored.files ?? []),
          { ...entryOf(copy), approvalStatus, approvalNote, approvalUserName, approvalAt },
        ],
      }),
      { right: null },
    );
  });
}
