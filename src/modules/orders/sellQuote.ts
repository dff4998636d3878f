/** A quote becomes a sale or a service order. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoService } from "#schema/produto/service_calls.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { formatDatetime } from "@/core/format/dates";
import { formataDinheiro, quantityText } from "@/core/format/numbers";
import { toCents } from "@/core/money/money";
import type { TrackedItem, TrackedResult } from "@/modules/stock/shared/TrackedChoice.vue";
import { coletaSeriaisConversao } from "./quoteSerials";
import { documentType } from "./shared/documentTypes";
import type { PedidoService } from "./shared/PedidoService";
import { isPastValidity } from "./shared/quoteReminders";

type Sale = "ped" | "os";
const nameOf = (tipo: Sale) => (tipo === "os" ? "Ordem de Serviço" : "Pedido");

/** What is left of a sold quote, and the warning before an expired one is sold, whose prices may have risen. */
async function newsOf(service: PedidoService, id: string, tipo: Sale): Promise<{ left: string; expired: string }> {
  const [quote = {}] = await service.getRecordsByIds([id]).catch(() => []);
  const made = () => service.orders.priceToday(id, documentType(tipo).movimentacao);
  const left = quote.convertidoParaId ? `Ainda não vendido: ${itemsOf(await made())}. ` : "";
  if (!isPastValidity(quote)) return { left, expired: "" };
  const end = `Este orçamento venceu em ${formatDatetime(quote.validade, "DD/MM/YYYY")}. `;
  // Ignore failures here: the conversion reports them itself.
  const today = left ? undefined : await made().catch(() => undefined);
  if (!today || toCents(today.valorTotal) === toCents(quote.valorTotal)) return { left, expired: end };
  const prices = `Pelos preços de hoje ele custaria ${formataDinheiro(today.valorTotal)}, e não ${formataDinheiro(quote.valorTotal)}. `;
  return { left, expired: end + prices };
}

const MOST_NAMED = 5;

/** "2 × Café da casa, 1 × Entrega" */
function itemsOf({ produtos = [], servicos = [] }: PedidoJson): string {
  const names = [
    ...produtos.map(({ quantidade, nome }) => `${quantityText(quantidade)} × ${nome}`),
    ...servicos.map(({ quantidade, servicoNome }) => `${quantityText(quantidade)} × ${servicoNome}`),
  ];
  const more = names.length - MOST_NAMED;
  return names.slice(0, MOST_NAMED).join(", ") + (more > 0 ? ` e mais ${more}` : "");
}

export async function agreesToSell(service: PedidoService, id: string, tipo: Sale): Promise<boolean> {
  const { left, expired } = await newsOf(service, id, tipo);
  const question = `${left}${expired}Deseja mesmo criar ${nameOf(tipo)} a partir deste Orçamento?`;
  const options = {
    confirmButtonText: "Sim",
    cancelButtonText: "Não",
    type: expired ? ("warning" as const) : ("info" as const),
  };
  return agrees($confirm(question, `Conversão de Orçamento para ${nameOf(tipo)}`, options));
}

/** Nothing, where the user did not say which units are sold. */
export async function sellQuote(
  service: PedidoService,
  id: string,
  tipo: Sale,
  choose: (item: TrackedItem) => Promise<TrackedResult | undefined>,
): Promise<{ id: string; tipo: Sale } | undefined> {
  const [quote = {}] = await service.getRecordsByIds([id]);
  const products = async (ids: string[]) => (await service.call(ProdutoService.list, { ids })).produtoList ?? [];
  // The rest of a sold one gets its units in the sale.
  const serials = quote.convertidoParaId ? [] : await coletaSeriaisConversao(quote, { products, choose });
  if (!serials) return undefined;
  const { record } = await service.criarRegistroByOrcamento(id, tipo, serials);
  const message = `${nameOf(tipo)} criado com sucesso a partir do Orçamento!`;
  $showMessage({ title: "ORÇAMENTO", type: "success", message });
  return { id: record.id!, tipo };
}
