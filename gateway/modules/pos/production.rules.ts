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
import { round } from "../../../src/core/money/money.ts";
import { toldQuantity, untoldQuantity } from "../../../src/modules/pos/shared/kitchen.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { changeOrder, completeOrders, readOrder } from "../orders/shared/orders.ts";

const same = (a = "", b = "") => a.trim().toLowerCase() === b.trim().toLowerCase();

/**
 * The product's own printer, then its category's, then the one that serves its group; nothing for what is not prepared.
 * A group that no printer serves comes back without a connection: nobody may believe that the kitchen knows.
 */
function printerOf(context: Context, line: PedidoProdutoJson, printers: readonly ImpressoraJson[]): ImpressoraJson | undefined {
  const product = line.produtoId ? context.records(ProdutoSchema).find(line.produtoId) : undefined;
  if (!product || product.naoImprimirProducao) return undefined;
  const category = product.categoriaId ? context.records(CategoriaSchema).find(product.categoriaId) : undefined;
  const byId = (id?: string) => (id ? printers.find((printer) => printer.id === id) : undefined);
  const group = product.grupoProducao || category?.grupoProducao;
  const missing = group || product.impressoraId || category?.impressoraId ? { nome: group || "Impressora de produção", grupo: group } : undefined;
  return byId(product.impressoraId) ?? byId(category?.impressoraId) ?? (group ? printers.find(({ grupo }) => same(grupo, group)) : undefined) ?? missing;
}

interface Ticket {
  printer: ImpressoraJson;
  item: ProducaoItemJson;
}

/** A combo goes to its own printer with what is in it, and what others prepare of it goes to theirs. */
function ticketsOf(context: Context, line: PedidoProdutoJson, quantidade: number, printers: readonly ImpressoraJson[]): Ticket[] {
  const printer = printerOf(context, line, printers);
  const parts = (line.composicao ?? []).flatMap((part) => {
    const own = printerOf(context, { produtoId: part.produtoId }, printers);
    return own ? [{ part, own, amount: round(Number(part.quantidade ?? 0) * quantidade, 4) }] : [];
  });
  const inside = parts.map(({ part, amount }) => `${amount.toLocaleString("pt-BR")} ${part.nome}`).join(", ");
  const obs = [inside, line.obs, line.observacao].filter(Boolean).join(" · ");
  const whole = printer ? [{ printer, item: { itemId: line.id, nome: line.nome, quantidade, un: line.un, obs } }] : [];
  const elsewhere = parts.filter(({ own }) => (own.id ?? own.nome) !== (printer?.id ?? printer?.nome));
  return [...whole, ...elsewhere.map(({ part, own, amount }) => ({ printer: own, item: { itemId: line.id, nome: part.nome, quantidade: amount, un: part.un, obs: [line.nome, line.obs, line.observacao].filter(Boolean).join(" · ") } }))];
}

// What is taken back after the kitchen had it stays with the order until the kitchen knows.
completeOrders((_context, order, before) => {
  if (before?.situacao !== "PENDENTE" || order.situacao === "USADO EM MESCLAGEM") return order;
  const left = new Map((order.situacao === "CANCELADO" ? [] : order.produtos)?.map((line) => [line.id, toldQuantity(line)]));
  const withdrawn = (before.produtos ?? []).flatMap((line) => {
    const less = round(toldQuantity(line) - (left.get(line.id) ?? 0), 4);
    return less > 0 && !line.entregue ? [{ ...line, id: newId(), quantidade: less }] : [];
  });
  if (!withdrawn.length) return order;
  // Whoever orders it once more means another one.
  const produtos = order.produtos?.map((line) => (line.producaoEnviada ? { ...line, producaoQuantidade: toldQuantity(line) } : line));
  return { ...order, produtos, producaoRetirada: [...(order.producaoRetirada ?? []), ...withdrawn] };
});

const place = (order: PedidoJson) => order.consumptionControl?.displayName || documentLabel(order);

// --- Items whose tickets are being printed

const PRINTING = "gateway.ProductionPrint";
/** Longer than a printer is waited for; whoever went away meanwhile holds nothing back. */
const PRINT_MS = 70_000;

interface Printing {
  until?: number;
  name?: string;
  /** How much of the line the kitchen has once the ticket is out. */
  quantity?: number;
}
const printingOf = ({ store, orgId }: Context, line = ""): Printing => (store.get(PRINTING, orgId, line)?.data ?? {}) as Printing;

function printingBy(context: Context, line = ""): string {
  const { until = 0, name = "" } = printingOf(context, line);
  return until > Date.now() ? name : "";
}
const hold = ({ store, orgId, caller }: Context, { id = "", quantidade }: PedidoProdutoJson) =>
  store.put(PRINTING, orgId, { id, data: { until: Date.now() + PRINT_MS, name: caller.user?.name || "Outra pessoa", quantity: Number(quantidade) } });

rule(ProducaoService.method.enviar, ({ pedidoId = "", reimprimir = false, itemIds = [] }, context) => {
  const order = readOrder(context, pedidoId, "altera");
  const printers = context.records(ImpressoraSchema).list({ match: { ativo: true } });
  const now = new Date().toLocaleString("pt-BR", { dateStyle: "short", timeStyle: "short" });
  const jobs = new Map<string, ProducaoJobJson & { itens: ProducaoItemJson[] }>();
  const sent: PedidoProdutoJson[] = [];
  let busy = "";
  const withdrawn = reimprimir ? [] : (order.producaoRetirada ?? []);
  for (const line of [...withdrawn, ...(order.situacao === "CANCELADO" ? [] : (order.produtos ?? []))]) {
    if (itemIds.length && !itemIds.includes(line.id!)) continue;
    const cancelado = withdrawn.includes(line);
    // Of a dish that was ordered once more, the kitchen hears the difference.
    const quantidade = Number(cancelado ? line.quantidade : reimprimir ? toldQuantity(line) || line.quantidade : untoldQuantity(line));
    if (!(quantidade > 0)) continue;
    const tickets = ticketsOf(context, line, quantidade, printers);
    if (!tickets.length) continue;
    const other = reimprimir ? "" : printingBy(context, line.id);
    if (other) {
      busy = other;
      continue;
    }
    for (const { printer, item } of tickets) {
      const { id, nome, tipoConexao, host, porta, modelo, grupo, setorNome } = printer;
      const key = id ?? nome!;
      const job = jobs.get(key) ?? { impressora: { id, nome, tipoConexao, host, porta, modelo, grupo }, mesaCartao: place(order), setor: setorNome || grupo || nome, dataHora: now, itens: [] };
      job.itens.push({ ...item, ...(cancelado && { cancelado }) });
      jobs.set(key, job);
    }
    sent.push(line);
  }
  if (busy && !jobs.size) throw new Refusal(409, "PRODUCAO_EM_ENVIO", `${busy} está enviando estes itens agora. Confira em um minuto se saíram.`);
  if (!reimprimir) context.transaction(() => sent.forEach((line) => hold(context, line)));
  return { jobs: [...jobs.values()] };
});

function changeLines(context: Context, pedidoId: string, change: (line: PedidoProdutoJson) => PedidoProdutoJson): void {
  changeOrder(context, pedidoId, (order) => {
    const produtos = order.produtos?.map(change);
    return produtos?.some((line, index) => line !== order.produtos![index]) ? { ...order, produtos } : order;
  });
}

/** The kitchen has it on paper that these are not wanted any more. */
const dropWithdrawn = (context: Context, pedidoId: string, ids: ReadonlySet<string>): void =>
  void changeOrder(context, pedidoId, (order) => {
    const producaoRetirada = order.producaoRetirada?.filter(({ id }) => !ids.has(id!));
    return producaoRetirada?.length === order.producaoRetirada?.length ? order : { ...order, producaoRetirada };
  });

rule(ProducaoService.method.confirmar, ({ pedidoId = "", itens = [] }, context) => {
  context.transaction(() => {
    // A combo is known once all who prepare a part of it have their tickets.
    const failed = new Set(itens.flatMap(({ impresso, itemId }) => (impresso ? [] : itemId)));
    const printed = new Map(itens.flatMap(({ itemId = "" }) => (failed.has(itemId) ? [] : [[itemId, printingOf(context, itemId).quantity]])));
    dropWithdrawn(context, pedidoId, new Set(printed.keys()));
    for (const { itemId = "" } of itens) context.store.remove(PRINTING, context.orgId, itemId);
    changeLines(context, pedidoId, (line) => {
      const quantity = printed.get(line.id!);
      // A second copy, or a confirmation that comes again, tells nothing new.
      if (!printed.has(line.id!) || (line.producaoEnviada && !quantity)) return line;
      return { ...line, producaoEnviada: true, producaoQuantidade: quantity ?? line.quantidade, entregue: false };
    });
  });
  return {};
});

rule(ProducaoService.method.marcarEntregue, ({ pedidoId = "", itemIds = [], entregue = false }, context) => {
  changeLines(context, pedidoId, (line) => (itemIds.includes(line.id!) && Boolean(line.entregue) !== entregue ? { ...line, entregue } : line));
  return {};
});
