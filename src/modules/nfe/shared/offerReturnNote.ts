import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useAppStore } from "@/core/stores/app";

/**
 * A sale's note says all that was sold. What had come back before needs a note of its own now, or the company pays tax on
 * goods that lie in the shop.
 */
export async function offerReturnNote({ devolucaoId, devolucaoNumero, valorDevolvido = {} }: PedidoJson) {
  const hasCome = Object.values(valorDevolvido).some((value) => Number(value) > 0);
  if (!devolucaoId || !hasCome || !useAppStore().hasPermission("vendas.devolucao.consulta")) return;
  const text = `Parte da mercadoria já tinha voltado, na devolução nº ${devolucaoNumero}, e a nota saiu por tudo. Gere também a nota da devolução: sem ela, a empresa paga imposto sobre o que está na loja.`;
  const options = { confirmButtonText: "Abrir devolução", cancelButtonText: "Depois", type: "warning" as const };
  if (!(await agrees($confirm(text, "Falta a nota da devolução", options)))) return;
  const { NfeService } = await import("./NfeService");
  await new NfeService().router?.push({ path: "/devolucoes", query: { id: devolucaoId } });
}
