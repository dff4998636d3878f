/** Goods that go to the customer's own address go along when it is put right. Those for somebody else stay where they are. */
import type { DeliveryAddressJson, PedidoJson, PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { foldWords, onlyNumber } from "../../../../src/core/format/text.ts";

/** The address of a document's customer, as deliveries and the register name its parts. */
export const placeOf = (pessoa: PedidoPessoaJson = {}) => ({
  zipCode: pessoa.endCep,
  address: pessoa.endEndereco,
  number: pessoa.endNumero,
  complement: pessoa.endComplemento,
  neighborhood: pessoa.endBairro,
  city: pessoa.endCidade,
  cityCode: pessoa.endCidadeCodigo,
  state: pessoa.endUf,
});

const keyOf = ({ zipCode, address, number, city, state }: DeliveryAddressJson): string =>
  [onlyNumber(zipCode), address, number, city, state].map((text) => foldWords(text ?? "")).join("|");

/** The document with its customer's new address, and what it was before. */
export function withOwnPlace(order: PedidoJson, before: PedidoJson): PedidoJson {
  const { pessoa, delivery } = order;
  const was = before.delivery?.address;
  if (!was?.address || !pessoa?.endEndereco || pessoa.id !== before.pessoa?.id) return order;
  const own = placeOf(pessoa);
  const isOwn = keyOf(was) === keyOf(placeOf(before.pessoa));
  if (!isOwn || keyOf(own) === keyOf(was) || keyOf(delivery?.address ?? {}) !== keyOf(was)) return order;
  return { ...order, delivery: { ...delivery, address: { ...own, zipCode: onlyNumber(own.zipCode) } } };
}
