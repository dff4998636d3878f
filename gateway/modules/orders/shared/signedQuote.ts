/** A quote that its customer has signed counts as one that he has approved by its link. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { tellCustomer } from "../../people/shared/customerNews.ts";
import { versionOf } from "./offered.ts";
import { answeredStage } from "./stages.ts";

export function signedQuote(context: Context, order: PedidoJson, nome: string, respondidoEm?: string): PedidoJson {
  if (order.tipo !== "orc" || order.situacao !== "PENDENTE") return order;
  // Whoever has the link can sign in his name, also the staff.
  tellCustomer(context, order.pessoa?.id, (company) => ({
    subject: `Sua resposta a ${company}`,
    text: `${documentLabel(order)} foi assinado por ${nome}.`,
  }));
  const resposta = "RESPOSTA_CLIENTE_APROVADO";
  const { valorTotal } = order;
  const answer = { resposta, nome, opcao: "Assinado", respondidoEm, versao: versionOf(order) } as const;
  const respostaClienteInfo = { ...answer, valorTotal };
  return answeredStage(context, { ...order, respostaCliente: resposta, respostaClienteInfo }, "APROVADO");
}
