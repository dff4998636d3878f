/** Inventory lists: what was there at the end of a day, at today's prices. */
import { zstdCompressSync, zstdDecompressSync } from "node:zlib";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { InventarioLinhasSchema, InventarioSchema, InventarioService, type InventarioItemJson, type InventarioJson } from "#schema/inventario/inventario_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { fromCents, lineTotal, round } from "../../../src/core/money/money.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { precoDeVenda } from "../../../src/modules/products/shared/prices.ts";
import { answerOf, beside } from "../../core/beside.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { localDay } from "../../core/zone.ts";
import { makeReportFile, mailReport, reportAnswer } from "../reports/shared/files.ts";
import { findReport } from "../reports/shared/store.ts";

const REPORT = "inventario_impressao";
const inventories = (context: Context) => context.records(InventarioSchema);

function linesOf(context: Context, id = ""): InventarioItemJson[] {
  const { itens = [], conteudo } = context.records(InventarioLinhasSchema).find(id) ?? {};
  return conteudo ? (JSON.parse(zstdDecompressSync(Buffer.from(conteudo, "base64")).toString()) as InventarioItemJson[]) : itens;
}

function complete(context: Context, inventory: InventarioJson): InventarioJson {
  context.store.spend(inventory.totalItens);
  return { ...inventory, itens: linesOf(context, inventory.id) };
}

/** By what the lines are made. */
function settled(context: Context, { data, estoqueId, categoriaId, ...inventory }: InventarioJson): InventarioJson {
  const moment = data ?? new Date().toISOString();
  if (dayOf(moment) > dayOf(new Date())) throw invalid("A data não pode estar no futuro: ninguém sabe o que haverá em estoque.", "inventario.data");
  return {
    ...inventory,
    data: moment,
    estoqueId,
    estoqueNome: estoqueId ? context.records(EstoqueSchema).get(estoqueId).nome : "",
    categoriaId,
    categoriaNome: categoriaId ? context.records(CategoriaSchema).get(categoriaId).nome : "",
  };
}

const none = { totalItens: 0, totalCusto: 0, totalAtacado: 0, total: 0, totalAprazo: 0, geradoEm: undefined } satisfies InventarioJson;

const isSameList = (one: InventarioJson, other: InventarioJson) =>
  one.estoqueId === other.estoqueId && one.categoriaId === other.categoriaId && dayOf(one.data!) === dayOf(other.data!);

rule(InventarioService.method.create, ({ inventario = {} }, context) => {
  const { data, descricao, estoqueId, categoriaId } = inventario;
  return { inventario: inventories(context).create({ ...settled(context, { data, descricao, estoqueId, categoriaId }), usuarioNome: context.caller.user?.name }) };
});

rule(InventarioService.method.update, ({ id = "", inventario = {}, updateMask }, context) =>
  context.transaction(() => {
    const stored = inventories(context).get(id || inventario.id || "");
    const next = settled(context, changed(InventarioSchema, stored, inventario, updateMask));
    const isSame = isSameList(next, stored);
    // Lines of another day or place would be wrong under this head.
    if (!isSame && stored.geradoEm) context.records(InventarioLinhasSchema).update(stored.id!, {}, { version: false });
    return { inventario: complete(context, inventories(context).update(stored.id!, isSame ? next : { ...next, ...none })) };
  }),
);

rule(InventarioService.method.get, ({ id = "" }, context) => ({ inventario: complete(context, inventories(context).get(id)) }));

/** What has moved since, by product; for a variation, not for its parent. */
function movedSince(context: Context, moment: number, estoqueId = ""): (product: ProdutoJson) => number {
  if (moment >= Date.now()) return () => 0;
  const conditions = [{ fieldName: "createdAt", operator: "GT" as const, value: new Date(moment).toISOString() }];
  const [came, went] = ["ENTRADA", "SAIDA"].map((tipo) =>
    context.records(MovimentoEstoqueSchema).sumBy("quantidade", "produtoId", { match: { tipo, ...(estoqueId && { estoqueId }) }, conditions }),
  );
  return ({ id = "" }) => (came.get(fold(id)) ?? 0) - (went.get(fold(id)) ?? 0);
}

const held = ({ estoques = {}, quantidadeEstoqueTotal = 0 }: ProdutoJson, estoqueId = "") => (estoqueId ? (estoques[estoqueId]?.quantidade ?? 0) : quantidadeEstoqueTotal);

function lineOf(product: ProdutoJson, quantidade: number, parent?: ProdutoJson): InventarioItemJson {
  const prices = {
    precoCusto: product.custoMedio || product.precoCusto || parent?.precoCusto || 0,
    precoVendaAtacado: precoDeVenda(product, "atacado", parent),
    valorUnitario: precoDeVenda(product, "avista", parent),
    precoVendaAprazo: precoDeVenda(product, "aprazo", parent),
  };
  const total = (price: number) => fromCents(lineTotal(price, quantidade));
  return {
    id: product.id, produtoId: product.id, produtoNome: product.nome, codigo: product.codigoProduto || parent?.codigoProduto, un: product.un, quantidade, ...prices,
    totalCusto: total(prices.precoCusto), totalAtacado: total(prices.precoVendaAtacado), total: total(prices.valorUnitario), totalAprazo: total(prices.precoVendaAprazo),
  };
}

function makeLines(context: Context, { data, estoqueId, categoriaId }: InventarioJson): InventarioItemJson[] {
  const moved = movedSince(context, localDay(Date.parse(data!)).end, estoqueId);
  const quantityOf = (product: ProdutoJson) => round(held(product, estoqueId) - moved(product), 6);
  const family = new Map<string, ProdutoJson>();
  const children: [ProdutoJson, number][] = [];
  const lines: InventarioItemJson[] = [];
  for (const product of context.records(ProdutoSchema).iterate(categoriaId ? { match: { categoriaId } } : {})) {
    const quantity = quantityOf(product);
    if (product.variation?.parentId) children.push([product, quantity]);
    else if (Object.keys(product.variations ?? {}).length) family.set(product.id!, product);
    else if (quantity) lines.push(lineOf(product, quantity));
  }
  // A parent's balance holds those of its variations; what is left lies on none of them.
  const rest = new Map([...family].map(([id, parent]) => [id, quantityOf(parent)]));
  for (const [product, quantity] of children) {
    const parentId = product.variation!.parentId!;
    if (rest.has(parentId)) rest.set(parentId, round(rest.get(parentId)! - held(product, estoqueId), 6));
    if (quantity) lines.push(lineOf(product, quantity, family.get(parentId)));
  }
  for (const [id, quantity] of rest) if (quantity) lines.push(lineOf(family.get(id)!, quantity));
  const order = new Intl.Collator("pt-BR");
  return lines.sort((a, b) => order.compare(a.produtoNome!, b.produtoNome!));
}

/** The lines as they are stored, and what the list says of them. */
const generate = beside("inventory", (context, inventory: InventarioJson) => {
  const itens = makeLines(context, inventory);
  const sum = (member: "totalCusto" | "totalAtacado" | "total" | "totalAprazo") => fromCents(itens.reduce((cents, line) => cents + Math.round(line[member]! * 100), 0));
  return {
    conteudo: zstdCompressSync(JSON.stringify(itens)).toString("base64"),
    head: { totalItens: itens.length, totalCusto: sum("totalCusto"), totalAtacado: sum("totalAtacado"), total: sum("total"), totalAprazo: sum("totalAprazo") },
  };
});

rule(InventarioService.method.gerar, async ({ id = "" }, context) => {
  const inventory = inventories(context).get(id);
  const { conteudo, head } = await generate(context, inventory);
  context.transaction(() => {
    const stored = inventories(context).get(id);
    // Whoever has changed day or place meanwhile would find wrong lines under it.
    if (!isSameList(stored, inventory)) throw invalid("O inventário mudou enquanto a lista era gerada. Gere de novo.");
    const lines = context.records(InventarioLinhasSchema);
    if (!lines.find(id)) lines.create({}, id);
    lines.update(id, { conteudo }, { version: false });
    inventories(context).update(id, { ...stored, ...head, geradoEm: new Date().toISOString() });
  });
  return answerOf(InventarioService.method.get, { id }, context);
});

// --- On paper

function printed(context: Context, id: string) {
  const inventory = complete(context, inventories(context).get(id));
  if (!inventory.geradoEm) throw invalid("Gere a lista antes de imprimir.");
  const filter = [`Estoque em ${dayText(dayOf(inventory.data!))}`, inventory.estoqueNome || "todos os locais", inventory.categoriaNome].filter(Boolean).join(", ");
  return { ...inventory, filter };
}

rule(InventarioService.method.imprimir, async ({ id = "" }, context) => ({ response: await reportAnswer(context, { modulo: REPORT, data: printed(context, id) }) }));

rule(InventarioService.method.enviaPorEmail, async ({ id = "", email = "", format, subject, recipientName }, context) => {
  const data = printed(context, id);
  const report = findReport(context, { modulo: REPORT });
  const title = subject || `Inventário de ${dayText(dayOf(data.data!))}`;
  const file = await makeReportFile(context, { report, data, format: format && format !== "REPORT_FORMAT_UNSPECIFIED" ? format : "REPORT_FORMAT_PDF", name: `Inventario ${dayOf(data.data!)}` });
  mailReport(context, { to: email, subject: title, text: `${recipientName ? `${recipientName}, segue` : "Segue"} o inventário de estoque de ${dayText(dayOf(data.data!))}.`, file });
  return { inventario: inventories(context).get(id) };
});
