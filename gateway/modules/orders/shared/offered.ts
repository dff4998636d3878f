/** The parts of a quote to which the customer agrees. */
import { createHash } from "node:crypto";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ItemDocumentoPublicoJson } from "#schema/pedido/public_pb.js";
import { measuresText } from "../../../../src/modules/products/shared/measures.ts";

export const offeredItems = ({ produtos = [], servicos = [] }: PedidoJson): ItemDocumentoPublicoJson[] => [
  // Include the measures: signs of the same area may differ in their sides.
  ...produtos.map(({ nome, quantidade, un, valorUnitario, valorTotal, ...line }) => ({
    descricao: [nome, measuresText(line)].filter(Boolean).join(" · "),
    quantidade,
    unidade: un,
    valorUnitario,
    valorTotal,
    servico: false,
  })),
  ...servicos.map(({ servicoNome, quantidade, un, valorUnitario, total }) => ({
    descricao: servicoNome,
    quantidade,
    unidade: un,
    valorUnitario,
    valorTotal: total,
    servico: true,
  })),
];

/** A hash that changes whenever the offer does. */
export function versionOf(order: PedidoJson): string {
  const { valorTotal, validade, obs } = order;
  return createHash("sha256")
    .update(JSON.stringify([offeredItems(order), valorTotal, validade, obs]))
    .digest("base64url")
    .slice(0, 16);
}
