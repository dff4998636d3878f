/** What was read from a customer's document enters the new one on screen. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $alert } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import type { OrderForm } from "./shared/useOrderForm";
import type { PedidoService } from "./shared/PedidoService";

interface Host extends Pick<OrderForm, "stored" | "aplicaDesconto"> {
  service: PedidoService;
}

const valuesOf = ({
  quantidade,
  valorUnitario,
  descontoValor,
  un,
}: Pick<PedidoProdutoJson & PedidoServicoJson, "quantidade" | "valorUnitario" | "descontoValor" | "un">) => ({
  un,
  quantidade: Number(quantidade),
  valorUnitario: Number(valorUnitario),
  descontoValor: Number(descontoValor ?? 0),
});

/** Items enter one by one, so that one that is refused keeps none out. */
export async function enterProposal(proposal: PedidoJson, { service, stored, aplicaDesconto }: Host): Promise<void> {
  const { pessoa, vendedor, os, obs, descontoValor, acrescimoValor, valorFrete } = proposal;
  Object.assign(service.record, {
    pessoa: { ...pessoa },
    vendedor: { ...vendedor },
    os: { ...os },
    obs,
    acrescimoValor,
    valorFrete,
  });
  const refused: string[] = [];
  const enter = (nome = "", step: () => Promise<unknown>) =>
    stored(step).catch((failure: unknown) => void refused.push(`${nome}: ${getErrorMessage(failure)}`));
  for (const line of proposal.produtos ?? [])
    await enter(line.nome, () => service.addProduto({ id: line.produtoId, nome: line.nome, ...valuesOf(line) }));
  for (const line of proposal.servicos ?? [])
    await enter(line.servicoNome, () =>
      service.addServico({ id: line.servicoId, nome: line.servicoNome, ...valuesOf(line) }),
    );
  // The discount is on what has entered.
  if (descontoValor && service.record.id && !refused.length)
    await aplicaDesconto(Number(descontoValor)).catch(() => undefined);
  if (refused.length)
    void $alert({ title: "Nem tudo entrou no documento", text: `Inclua à mão: ${refused.join(" ")}`, icon: "warning" });
}
