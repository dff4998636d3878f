import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

/** The same customer with the same thing. Its defect, mileage and accessories are those of one visit. */
export function nextServiceOrder({ pessoa, os = {} }: PedidoJson): Pick<PedidoJson, "pessoa" | "os"> {
  const { numeroSerie, chassi, tipoObjetoId, tipoObjetoNome, marcaId, marcaNome, modelo } = os;
  return {
    pessoa: { ...pessoa },
    os: { numeroSerie, chassi, tipoObjetoId, tipoObjetoNome, marcaId, marcaNome, modelo },
  };
}
