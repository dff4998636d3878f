import { PersonSchema } from "#schema/person/person_pb.js";
import type { PedidoVendedorJson } from "#schema/pedido/pedido_pb.js";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../core/context.ts";

/** The seller named by a referral link. An unknown one is ignored, and does not prevent the purchase. */
export function sellerOf(context: Context, id = ""): PedidoVendedorJson {
  const person = id ? context.records(PersonSchema).find(id) : undefined;
  return person && person.status !== "PERSON_STATUS_INACTIVE" && hasRole(person, "salesman")
    ? { id, nome: person.name }
    : {};
}
