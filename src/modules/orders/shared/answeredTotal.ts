import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../core/format/numbers.ts";
import { toCents } from "../../../core/money/money.ts";

/** Warns where an open quote comes to another amount than the one that its customer has approved. */
export function approvedOther({ situacao, valorTotal, respostaCliente, respostaClienteInfo }: PedidoJson): string {
  const agreed = respostaClienteInfo?.valorTotal;
  const isOpen = situacao === "PENDENTE" && respostaCliente === "RESPOSTA_CLIENTE_APROVADO";
  if (!isOpen || !agreed || toCents(agreed) === toCents(valorTotal)) return "";
  return `Ele aprovou ${formataDinheiro(agreed)}, e o orçamento mudou depois. Envie de novo para ele aprovar.`;
}
