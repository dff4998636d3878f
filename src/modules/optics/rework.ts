/** A pair that has to be made again. */
import type { OticaOcorrenciaJson, OticaParJson } from "#schema/pedido/optics_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

const blank = null as unknown as undefined;

/** Back to whoever made the lenses. */
export const etapaRetrabalho = ({ laboratorio }: OticaParJson = {}): "NO_LABORATORIO" | "MONTAGEM" =>
  laboratorio?.pessoaId || laboratorio?.pessoaNome ? "NO_LABORATORIO" : "MONTAGEM";

/** The old check says nothing about the new lenses, and glasses that come back were not delivered. */
export function aplicaRetrabalho(order: PedidoJson, ocorrencia: OticaOcorrenciaJson): void {
  order.otica!.ocorrencias = [...(order.otica!.ocorrencias ?? []), ocorrencia];
  const par = order.otica!.pares?.find(({ id }) => id === ocorrencia.parId);
  if (par) {
    par.conferencia = { od: {}, oe: {} };
    par.laboratorio = { ...par.laboratorio, enviadoEm: blank, previsao: blank };
  }
  if (ocorrencia.novaEntrega) order.previsaoEntrega = ocorrencia.novaEntrega;
  order.dataHoraEntrega = blank;
}
