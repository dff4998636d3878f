/** Documents keep their customer as he was. One that is made from an earlier document takes him as he is by now. */
import type { PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { customerOf } from "../../../../src/modules/orders/shared/customer.ts";
import type { Context } from "../../../core/context.ts";

/** What is typed together: where a part of an address was typed for the document, the whole of it was. */
const groups = [
  ["nome", "nome2"],
  ["cpfCnpj"],
  ["ie"],
  ["email"],
  ["telefone"],
  ["endCep", "endEndereco", "endNumero", "endComplemento", "endBairro", "endCidade", "endCidadeCodigo", "endUf"],
] as const satisfies (keyof PedidoPessoaJson)[][];

/**
 * What the document had from the register follows it, such as the address of somebody who has moved. What was typed for the
 * document, and never stood in the register, stays.
 */
export function customerNow(context: Context, pessoa: PedidoPessoaJson | undefined): PedidoPessoaJson | undefined {
  const people = context.records(PersonSchema);
  const person = pessoa?.id ? people.find(pessoa.id) : undefined;
  if (!pessoa || !person) return pessoa;
  const now = customerOf(person, pessoa.endId);
  const isSame = (other: PedidoPessoaJson, group: readonly (keyof PedidoPessoaJson)[]) =>
    group.every((name) => (other[name] ?? "") === (pessoa[name] ?? ""));
  const other = groups.filter((group) => !isSame(now, group));
  if (!other.length) return pessoa;
  const earlier = people.versions(person.id!).map(({ data }) => customerOf(data as PersonJson, pessoa.endId));
  const changed = other.filter((group) => earlier.some((version) => isSame(version, group)));
  return { ...pessoa, ...Object.fromEntries(changed.flat().map((name) => [name, now[name]])) };
}
