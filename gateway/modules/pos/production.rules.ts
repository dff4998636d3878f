/**
 * Which new items of an order go to which printer. An item counts as sent once its ticket is confirmed; until then it
 * belongs to whoever asked first, so that two waiters do not have it cooked twice.
 */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { ImpressoraSchema, type ImpressoraJson } from "#schema/impressora/impressora_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProducaoService, type ProducaoItemJson, type ProducaoJobJson } from "#schema/pedido/production_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { changeOrder, readOrder } from "../orders/shared/orders.ts";

const same = (a = "", b = "") => a.trim().toLowerCase() === b.trim().toLowerCase();

/** The product's own printer, then its category's, then the one that serves its group; nothing for what is not prepared. */
function printerOf(context: Context, line: PedidoProdutoJson, printers: readonly ImpressoraJson[]): ImpressoraJson | undefined {
  const product = line.produtoId ? context.records(ProdutoSchema).find(line.produtoId) : undefined;
  if (!product || product.naoImprimirProducao) return undefined;
  const category = product.categoriaId ? context.records(CategoriaSchema).find(product.categoriaId) : undefined;
  const byId = (id?: string) => (id ? printers.find((printer) => printer.id === id) : undefined);
  const group = product.grupoProducao || category?.grupoProducao;
  return byId(product.impressoraId) ?? byId(category?.impressoraId) ?? (group ? printers.find(({ grupo }) => same(grupo, group)) : undefined);
}

const place = (order: PedidoJson) => order.consumptionControl?.displayName || documentLabel(order);

// --- Items whose tickets are being printed

const PRINTING = "gateway.ProductionPrint";
/** Longer than a printer is waited for; whoever went away meanwhile holds nothing back. */
const PRINT_MS = 70_000;

function printingBy({ store, orgId }: Context, line = ""): string {
  const { until = 0, name = "" } = (store.get(PRINTING, orgId, line)?.data ?? {}) as { until?: number; name?: string };
  return until > Date.now() ? name : "";
}
const hold = ({ store, orgId, caller }: Context, line: string) =>
  store.put(PRINTING, orgId, { id: line, data: { until: Date.now() + PRINT_MS, name: caller.user?.name || "Outra pessoa" } });

rule(ProducaoService.method.enviar, ({ pedidoId = "", reimprimir = false, itemIds = [] }, context) => {
  const order = readOrder(context, pedidoId, "altera");
  const printers = context.records(ImpressoraSchema).list({ match: { ativo: true } });
  const now = new Date().toLocaleString("pt-BR", { dateStyle: "short", timeStyle: "short" });
  const jobs = new Map<string, ProducaoJobJson & { itens: ProducaoItemJson[] }>();
  let busy = "";
  for (const line of order.produtos ?? []) {
    if (itemIds.length && !itemIds.includes(line.id!)) continue;
    if (line.producaoEnviada && !reimprimir) continue;
    const printer = printerOf(context, line, printers);
    if (!printer) continue;
    const other = reimprimir ? "" : printingBy(context, line.id);
    if (other) {
      busy = other;
      continue;
    }
    const { id, nome, tipoConexao, host, porta, modelo, grupo, setorNome } = printer;
    const job = jobs.get(id!) ?? { impressora: { id, nome, tipoConexao, host, porta, modelo, grupo }, mesaCartao: place(order), setor: setorNome || grupo || nome, dataHora: now, itens: [] };
    job.itens.push({ itemId: line.id, nome: line.nome, quantidade: line.quantidade, un: line.un, obs: [line.obs, line.observacao].filter(Boolean).join(" · ") });
    jobs.set(id!, job);
  }
  if (busy && !jobs.size) throw new Refusal(409, "PRODUCAO_EM_ENVIO", `${busy} está enviando estes itens agora. Confira em um minuto se saíram.`);
  if (!reimprimir) context.transaction(() => [...jobs.values()].forEach(({ itens }) => itens.forEach(({ itemId = "" }) => hold(context, itemId))));
  return { jobs: [...jobs.values()] };
});

function mark(context: Context, pedidoId: string, ids: readonly (string | undefined)[], change: PedidoProdutoJson): void {
  const wanted = new Set(ids);
  changeOrder(context, pedidoId, (order) => {
    const isNews = order.produtos?.some((line) => wanted.has(line.id) && Object.entries(change).some(([name, value]) => Boolean(line[name as keyof PedidoProdutoJson]) !== value));
    return isNews ? { ...order, produtos: order.produtos!.map((line) => (wanted.has(line.id) ? { ...line, ...change } : line)) } : order;
  });
}

rule(ProducaoService.method.confirmar, ({ pedidoId = "", itens = [] }, context) => {
  for (const { itemId = "" } of itens) context.store.remove(PRINTING, context.orgId, itemId);
  mark(context, pedidoId, itens.flatMap(({ impresso, itemId }) => (impresso ? itemId : [])), { producaoEnviada: true });
  return {};
});

rule(ProducaoService.method.marcarEntregue, ({ pedidoId = "", itemIds = [], entregue = false }, context) => {
  mark(context, pedidoId, itemIds, { entregue });
  return {};
});
