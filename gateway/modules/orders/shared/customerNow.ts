/** A document keeps its customer's data as they were. New documents made from it use the current ones, by this function. */
import type { PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { customerOf } from "../../../../src/modules/orders/shared/customer.ts";
import type { Context } from "../../../core/context.ts";
import { putRight } from "../../people/shared/corrections.ts";

const address = [
  "endCep",
  "endEndereco",
  "endNumero",
  "endComplemento",
  "endBairro",
  "endCidade",
  "endCidadeCodigo",
  "endUf",
] as const satisfies (keyof PedidoPessoaJson)[];

/** The customer's current data, with his new address if he has moved. An address that was typed for the document only is kept. */
export function customerNow(context: Context, pessoa: PedidoPessoaJson | undefined): PedidoPessoaJson | undefined {
  const people = context.records(PersonSchema);
  const person = pessoa?.id ? people.find(pessoa.id) : undefined;
  if (!pessoa || !person) return pessoa;
  const isThere = (one: PersonJson) => {
    const known = customerOf(one, pessoa.endId);
    return address.every((name) => (known[name] ?? "") === (pessoa[name] ?? ""));
  };
  // His first address is his own. Another one, such as his mother's, says nothing of a move once it is removed.
  const isOwn = (one: PersonJson) =>
    !pessoa.endId || [...(person.address ?? []), one.address?.[0]].some((known) => known?.id === pessoa.endId);
  const hasMoved =
    !isThere(person) &&
    people.versions(person.id!).some(({ data }) => isThere(data as PersonJson) && isOwn(data as PersonJson));
  const now = customerOf(person, pessoa.endId);
  const next = hasMoved ? { ...pessoa, ...Object.fromEntries(address.map((name) => [name, now[name]])) } : pessoa;
  return putRight(context, person.id, next, next.endUf);
}
