import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { formataDinheiro } from "@/core/format/numbers";
import { fromCents, lineTotal, toCents } from "@/core/money/money";
import type { OrderLine } from "./orderCalls";
import type { PedidoService } from "./PedidoService";

/** Items follow the price tables of their customer: whoever has just read out the total has to know. */
export function tellNewPrices(
  { record: { produtos = [], valorSubtotal } }: PedidoService,
  before: number | undefined,
): void {
  if (!produtos.length || toCents(before) === toCents(valorSubtotal)) return;
  $showMessage({
    title: "Preços atualizados",
    type: "info",
    message: "Os itens passaram aos preços deste cliente. Confira o total.",
  });
}

/**
 * A copy has the prices of the first document, and weekly orders are copies of copies: without this question they would keep the
 * prices of the first week for ever. Answers the lines that shall follow the list; prices that somebody had agreed stay.
 */
export async function linesToFollowList(first: PedidoJson, copy: PedidoJson): Promise<OrderLine[]> {
  const changed = (before: readonly OrderLine[] = [], lines: readonly OrderLine[] = []) =>
    lines.filter((line, place) => {
      const { valorUnitario, valorUnitarioOriginal } = before[place] ?? {};
      const wasListed = valorUnitario && valorUnitario === valorUnitarioOriginal;
      return wasListed && line.valorUnitarioOriginal && line.valorUnitario !== line.valorUnitarioOriginal;
    });
  const lines = [...changed(first.produtos, copy.produtos), ...changed(first.servicos, copy.servicos)];
  const at = (member: "valorUnitario" | "valorUnitarioOriginal") =>
    lines.reduce((total, line) => total + lineTotal(line.quantidade, line[member]), 0);
  const more = at("valorUnitarioOriginal") - at("valorUnitario");
  if (!more) return [];
  const text = `Os preços mudaram desde então. Pelos de hoje são ${formataDinheiro(fromCents(Math.abs(more)))} a ${more > 0 ? "mais" : "menos"}.`;
  const buttons = {
    confirmButtonText: "Usar os de hoje",
    cancelButtonText: "Manter os antigos",
    type: "info" as const,
  };
  return (await agrees($confirm(text, "Preços da cópia", buttons))) ? lines : [];
}

/** A copy has all that the first sale had, also what only replaced broken goods there. Whether that was meant for once. */
export function areGiftsOfOnce(
  { descontoValor, acrescimoValor, produtos = [], servicos = [] }: PedidoJson,
  gifts: readonly string[],
): Promise<boolean> {
  const lines = [...produtos, ...servicos].filter((line) => gifts.includes(line.id!));
  const [priced, free] = [true, false].map((is) => lines.filter(({ valorUnitario }) => Boolean(valorUnitario) === is));
  const whole = (name: string, amount: number | undefined) => (gifts.includes(name) ? toCents(amount) : 0);
  const off = priced!.reduce((all, line) => all + toCents(line.descontoValor), whole("descontoValor", descontoValor));
  const worth = free!.reduce((all, line) => all + lineTotal(line.quantidade, line.valorUnitarioOriginal), 0);
  const had = [
    [off, "de desconto"],
    [worth, "em itens de graça"],
    [whole("acrescimoValor", acrescimoValor), "de acréscimo"],
  ] as const;
  const parts = had.flatMap(([cents, what]) => (cents ? [`${formataDinheiro(fromCents(cents))} ${what}`] : []));
  const text = `A venda copiada teve ${new Intl.ListFormat("pt-BR").format(parts)}. Repetir nesta?`;
  const buttons = { confirmButtonText: "Só daquela vez", cancelButtonText: "Repetir", type: "info" as const };
  return agrees($confirm(text, "Valores da cópia", buttons));
}
