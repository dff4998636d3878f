/** Where a buyer hears where his goods are: whoever fetches them in his name could otherwise read "delivered" in his place. */
import type { PedidoJson, PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { isFromStore } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { addressKey } from "../../messages/shared/lastWord.ts";
import { addressNow, hasAddress, isProvenBy, provenAddress } from "../../people/shared/contacts.ts";
import { orders } from "./orders.ts";

/** What the buyer has given of himself in the online store, whatever stands in the order by now. */
export const typedInStore = (context: Context, order: PedidoJson): PedidoPessoaJson =>
  (isFromStore(order) && (orders(context).versions(order.id!).at(-1)?.data as PedidoJson | undefined)?.pessoa) || {};

/** The document's address, and the buyer's own if that one is not surely his. */
export function newsAddresses(context: Context, order: PedidoJson, member: "email" | "phone"): string[] {
  const { id = "", ...pessoa } = order.pessoa ?? {};
  const name = member === "email" ? "email" : "telefone";
  const address = addressNow(context, id, member, pessoa[name]).trim();
  const person = id ? context.records(PersonSchema).find(id) : undefined;
  const isHis = !person || (address && isProvenBy(context, person, member, (one) => one === address));
  const proven = isHis ? "" : provenAddress(context, person, member);
  // One that he gave up may be somebody else's by now.
  const own = proven && hasAddress(person!, member, proven) ? proven : "";
  const known = new Set([""]);
  return [address, own, (typedInStore(context, order)[name] ?? "").trim()].filter((one) => {
    const key = addressKey(one);
    return !known.has(key) && known.add(key);
  });
}
