/** A quote becomes a sale or a service order. */
import { ProdutoService } from "#schema/produto/service_calls.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { formatDatetime } from "@/core/format/dates";
import { formataDinheiro } from "@/core/format/numbers";
import { toCents } from "@/core/money/money";
import type { TrackedItem, TrackedResult } from "@/modules/stock/shared/TrackedChoice.vue";
import { coletaSeriaisConversao } from "./quoteSerials";
import { documentType } from "./shared/documentTypes";
import type { PedidoService } from "./shared/PedidoService";
import { isPastValidity } from "./shared/quoteReminders";

type Sale = "ped" | "os";
const nameOf = (tipo: Sale) => (tipo === "os" ? "Ordem de Serviço" : "Pedido");

/** The warning before an expired quote is sold, whose prices may have risen. */
async function expiryOf(service: PedidoService, id: string, tipo: Sale): Promise<string> {
  const [quote = {}] = await service.getRecordsByIds([id]).catch(() => []);
  if (!isPastValidity(quote)) return "";
  const end = `Este orçamento venceu em ${formatDatetime(quote.validade, "DD/MM/YYYY")}. `;
  // Ignore failures here: the conversion reports them itself.
  const today = await service.orders.priceToday(id, documentType(tipo).movimentacao).catch(() => undefined);
  if (!today || toCents(today.valorTotal) === toCents(quote.valorTotal)) return end;
  return `${end}Pelos preços de hoje ele custaria ${formataDinheiro(today.valorTotal)}, e não ${formataDinheiro(quote.valorTotal)}. `;
}

export async function agreesToSell(service: PedidoService, id: string, tipo: Sale): Promise<boolean> {
  const expired = await expiryOf(service, id, tipo);
  const question = `${expired}Deseja mesmo criar ${nameOf(tipo)} a partir deste Orçamento?`;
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
  const serials = await coletaSeriaisConversao(quote, { products, choose });
  if (!serials) return undefined;
  const { record } = await service.criarRegistroByOrcamento(id, tipo, serials);
  const message = `${nameOf(tipo)} criado com sucesso a partir do Orçamento!`;
  $showMessage({ title: "ORÇAMENTO", type: "success", message });
  return { id: record.id!, tipo };
}
