import { PersonSchema } from "#schema/person/person_pb.js";
import type { PedidoVendedorJson } from "#schema/pedido/pedido_pb.js";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../core/context.ts";

/** A link names its seller; who is none of this company earns nothing, and keeps nobody from buying. */
export function sellerOf(context: Context, id = ""): PedidoVendedorJson {
  const person = id ? context.records(PersonSchema).find(id) : undefined;
  return person && person.status !== "PERSON_STATUS_INACTIVE" && hasRole(person, "salesman")
    ? { id, nome: person.name }
    : {};
}
