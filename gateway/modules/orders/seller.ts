/** Who in the company hears of a document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { Context } from "../../core/context.ts";
import { members } from "../../core/notifications.ts";
import { personOf } from "./shared/orders.ts";

/** The user who sells as this person, else whoever wrote the document. */
export function sellerOf(context: Context, { vendedor, userId }: PedidoJson): string | undefined {
  const mails = new Set(
    personOf(context, vendedor?.id)
      ?.contacts?.map(({ email }) => email?.toLowerCase())
      .filter(Boolean),
  );
  return members(context).find(({ email }) => mails.has(email?.toLowerCase()))?.id ?? userId;
}

/** Who writes the document sells it, if exactly one seller is registered under the user's name. */
export function ownSeller(context: Context): PedidoJson["vendedor"] {
  const { name = "" } = context.user;
  if (!name) return undefined;
  const conditions = [{ fieldName: "tags[*].value", value: "salesman" }];
  const [person, other] = context
    .records(PersonSchema)
    .list({ match: { name, status: "PERSON_STATUS_ACTIVE" }, conditions, limit: 2 });
  return person && !other ? { id: person.id, nome: person.name } : undefined;
}
