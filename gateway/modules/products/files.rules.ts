/** Import and export of products: tables, and files for label scales. */
import { BatchSchema, type BatchJson } from "#schema/batch/batch_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import {
  ProdutoSchema,
  type BatchInfoJson,
  type ProdutoJson,
  type ProdutoLocalizacaoJson,
} from "#schema/produto/produto_pb.js";
import { ProdutoService, type ImportRequestJson } from "#schema/produto/service_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { isDeepStrictEqual } from "node:util";
import type { TableColumn, TableLine } from "../../../src/core/fields/table.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { countText, quantityText } from "../../../src/core/format/numbers.ts";
import { plainName, withoutZeros, withZeros } from "../../../src/core/format/text.ts";
import {
  checkTwins,
  completeNames,
  exportedVersion,
  exportedStock,
  productColumns,
  productImportColumns,
  type ImportedProduct,
} from "../../../src/modules/products/shared/columns.ts";
import { precoDeVenda, precosComAVista } from "../../../src/modules/products/shared/prices.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { exportTable } from "../../core/exports.ts";
import { fold } from "../../core/filter.ts";
import { oneByOne, readTable, takeManyLines } from "../../core/imports.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { settled } from "../stock/shared/batches.ts";
import { checkDays, countBatch, openBatch } from "../stock/shared/openingBatches.ts";
import { stockLocation } from "../stock/shared/locations.ts";
import { bookCounted, COUNT_STOCK } from "../stock/shared/openCounts.ts";
import { createProduct, listProducts } from "./products.rules.ts";
import { scaleFault, scaleLine } from "./scaleFile.ts";
import { shelves } from "./settle.ts";
import { findByOwnCode } from "./shared/find.ts";
import { parentOf } from "./shared/prices.ts";
import { storeProduct } from "./storing.ts";

// --- Import

/** Finds categories and makers by name; missing ones are created if the user wants that. */
function makeNamer(context: Context, { importCategoria, importFabricante }: ImportRequestJson) {
  const registers = {
    categoria: { schema: CategoriaSchema, mayCreate: importCategoria, what: "a categoria" },
    fabricante: { schema: FabricanteSchema, mayCreate: importFabricante, what: "o fabricante" },
    tributacao: { schema: TributacaoSchema, mayCreate: false, what: "a tributação" },
  } as const;
  const kinds = Object.keys(registers) as (keyof typeof registers)[];
  const known = new Map<string, { id?: string; nome?: string }>();
  for (const kind of kinds) {
    for (const record of context.records(registers[kind].schema).list())
      known.set(`${kind} ${plainName(record.nome!)}`, record);
  }
  return (product: ProdutoJson, problems: string[]) => {
    for (const kind of kinds) {
      const nome = product[`${kind}Nome`];
      if (!nome) continue;
      const { schema, mayCreate, what } = registers[kind];
      const key = `${kind} ${plainName(nome)}`;
      const found = known.get(key) ?? (mayCreate ? context.records(schema).create({ nome }) : undefined);
      if (!found) {
        problems.push(`${what} "${nome}" não está no cadastro`);
        continue;
      }
      known.set(key, found);
      Object.assign(product, { [`${kind}Id`]: found.id, [`${kind}Nome`]: found.nome });
    }
  };
}

const isEmpty = (value: unknown) =>
  value == null || value === "" || value === 0 || (Array.isArray(value) && !value.length);

/** Compares values; missing and empty ones are equal. */
const isSame = (one: unknown, other: unknown) => (isEmpty(one) && isEmpty(other)) || isDeepStrictEqual(one, other);

/** Completes a stored product with the file: all values, or only missing ones. */
function completed(stored: ProdutoJson, brought: ProdutoJson, overwrites: boolean): ProdutoJson {
  const missing = Object.entries(brought).filter(([member]) => isEmpty(stored[member as keyof ProdutoJson]));
  if (!overwrites) return { ...stored, ...Object.fromEntries(missing) };
  const { valorUnitario } = brought;
  return { ...stored, ...(valorUnitario && precosComAVista(valorUnitario, stored)), ...brought };
}

/** What the file has changed: the other values are those that its line had when it was exported, and colleagues may have gone on. */
function changedInFile(context: Context, stored: ProdutoJson, brought: ProdutoJson, version = ""): ProdutoJson {
  const isFrom = ({ fields }: ProdutoJson) => (fields?.updatedAt ?? "") <= version;
  const versions = () =>
    context
      .records(ProdutoSchema)
      .versions(stored.id!)
      .map(({ data }) => data as ProdutoJson);
  const then = version && (isFrom(stored) ? stored : versions().find(isFrom));
  if (!then) return brought;
  const changed = Object.entries(brought).filter(
    ([member, value]) => !isSame(value, then[member as keyof ProdutoJson]),
  );
  return Object.fromEntries(changed);
}

/** What each size copies from its product: a line that brings it under a size's barcode means all of them. */
const ofFamily = [
  "ncm",
  "cest",
  "tributacaoId",
  "tributacaoNome",
  "categoriaId",
  "categoriaNome",
  "fabricanteId",
  "fabricanteNome",
] as const satisfies (keyof ProdutoJson)[];

/** Stores what a line says of a size's product, and answers whether that is new. */
function completeFamily(context: Context, size: ProdutoJson, brought: ProdutoJson, overwrites: boolean): boolean {
  const parent = parentOf(context, size);
  const shared = Object.fromEntries(ofFamily.flatMap((name) => (brought[name] ? [[name, brought[name]]] : [])));
  const next = parent && completed(parent, shared, overwrites);
  if (!next || ofFamily.every((name) => isSame(next[name], parent[name]))) return false;
  storeProduct(context, parent, next);
  return true;
}

/** Joins shelf positions by stock location with those of the file: "A-12" is in the standard location, "Loja 2: B-3" in the other. */
function makePlacer(context: Context) {
  const locations = context.records(EstoqueSchema).list();
  return (stored: ProdutoJson | undefined, places: ProdutoLocalizacaoJson[]) => {
    const brought = places.map(({ localizacao = "" }) => {
      const [named = "", place] = localizacao.split(/:\s*(.*)/);
      const location = place ? locations.find(({ nome = "" }) => fold(nome) === fold(named.trim())) : undefined;
      return { estoqueNome: (location ?? stockLocation(context)).nome, localizacao: location ? place : localizacao };
    });
    return shelves([...(stored?.localizacoes ?? []), ...brought]);
  };
}

const codeMembers = ["codigoBarra", "codigoProduto"] as const;

/** The only match. Inactive products count only if there is no active one; refuses if there are several. */
function theOnly(found: readonly ProdutoJson[], refusal: string): ProdutoJson | undefined {
  const inUse = found.filter(({ situacao }) => situacao !== "INATIVO");
  const [one, other] = inUse.length ? inUse : found;
  if (other) throw invalid(refusal, "codigoProduto");
  return one;
}

const COMMON_WORDS = new Set(["com", "para", "sem", "por", "dos", "das"]);
/** The words of a name by which people know a product, without sizes and numbers. */
const wordsOf = (name = "") =>
  new Set(
    fold(name)
      .split(/[^\p{L}]+/u)
      .filter((word) => word.length > 2 && !COMMON_WORDS.has(word)),
  );

/**
 * Whether the bearer of a product code is what the line means. Suppliers count their goods from 1 on, as shops do: another barcode
 * makes it another product, and quite another name needs somebody who decides.
 */
function isMeant(product: ProdutoJson, known: ProdutoJson): boolean {
  const [brought, own] = [withoutZeros(product.codigoBarra), withoutZeros(known.codigoBarra)];
  const words = wordsOf(known.nome);
  const isAlike = !words.size || !product.nome || [...wordsOf(product.nome)].some((word) => words.has(word));
  if (isAlike || (brought && brought === own)) return true;
  if (brought && own) return false;
  throw invalid(
    `O código ${product.codigoProduto || product.codigoBarra} é de "${known.nome}" no cadastro. Se a linha é outro produto, dê a ela outro código; se é o mesmo, use o nome do cadastro`,
    "codigoProduto",
  );
}

/** Finds the product of a line: by its codes, else by its name, unless the codes contradict. */
function findKnown(context: Context, product: ProdutoJson): ProdutoJson | undefined {
  const records = context.records(ProdutoSchema);
  const isNamesake = ({ nome = "" }: ProdutoJson) => fold(nome) === fold(product.nome ?? "");
  for (const member of codeMembers) {
    const code = product[member]?.trim();
    if (!code) continue;
    const found = findByOwnCode(context, code);
    const same = found.filter((other) => fold(other[member]?.trim() ?? "") === fold(code));
    // If a line has only one code, it may be the barcode or the product code; with both, each is taken as such.
    const isAlone = codeMembers.every((other) => other === member || !product[other]);
    const bearers = same.length || !isAlone ? same : found;
    const named = bearers.filter(isNamesake);
    const known = theOnly(
      named.length ? named : bearers,
      `Há mais de um produto com o código ${code}: informe também o nome dele`,
    );
    const isBarcode = fold(known?.codigoBarra?.trim() ?? "") === fold(code);
    if (known && (isBarcode || isMeant(product, known))) return known;
  }
  if (!product.nome) {
    const [member, codes] = product.codigoBarra
      ? (["codigoBarra", withZeros(product.codigoBarra)] as const)
      : (["codigoProduto", withZeros(product.codigoProduto)] as const);
    const alike = codes.length ? records.list({ match: { [member]: codes }, orderBy: [{ fieldName: member }] }) : [];
    return theOnly(
      alike,
      `Há mais de um produto com este código, a não ser pelos zeros: ${alike.map((other) => other[member]).join(", ")}`,
    );
  }
  const namesakes = records.list({ match: { nome: product.nome } }).filter((other) =>
    codeMembers.every((member) => {
      const [code, own] = [withoutZeros(product[member]), withoutZeros(other[member])];
      return !code || !own || code === own;
    }),
  );
  const coded = namesakes.filter((other) => codeMembers.some((member) => product[member] && other[member]));
  return theOnly(
    coded.length ? coded : namesakes,
    `Há mais de um produto com o nome "${product.nome}": informe o código dele`,
  );
}

/** Finds a batch by number; without one, by its expiry date. */
function findBatch(
  context: Context,
  { id: productId }: ProdutoJson,
  { batchNumber, expirationDate = "" }: BatchInfoJson,
): BatchJson | undefined {
  const known = context.records(BatchSchema).list({ match: { productId, ...(batchNumber && { batchNumber }) } });
  const sameDay = known.find((batch) => Date.parse(batch.expirationDate ?? "") === Date.parse(expirationDate));
  return sameDay ?? (batchNumber ? known[0] : undefined);
}

/** A day that the file has corrected: goods would be blocked on a wrong one, or sold after the right one. */
function correctDays(context: Context, known: BatchJson, brought: BatchInfoJson, overwrites: boolean): boolean {
  const news = (["manufacturingDate", "expirationDate"] as const).filter(
    (day) => brought[day] && Date.parse(brought[day]) !== Date.parse(known[day] ?? "") && (overwrites || !known[day]),
  );
  if (!news.length) return false;
  const batch = { ...known, ...Object.fromEntries(news.map((day) => [day, brought[day]])) };
  checkDays(batch);
  context.records(BatchSchema).update(known.id!, settled(batch));
  return true;
}

/** Without its number, a batch with a corrected day can't be told from another one of the same size, and the stock would double. */
function demandNumber(context: Context, { id: productId }: ProdutoJson, quantity = 0, days: ReadonlySet<number>): void {
  const other = context
    .records(BatchSchema)
    .list({ match: { productId, quantity } })
    .find(({ expirationDate = "" }) => quantity > 0 && !days.has(Date.parse(expirationDate)));
  if (other)
    throw invalid(
      `O lote ${other.batchNumber} deste produto tem a mesma quantidade, e não está no arquivo: informe o número do lote, o dele se só a validade mudou`,
      "batch.batchNumber",
    );
}

const hasMoved = (context: Context, produtoId: string) =>
  context.records(MovimentoEstoqueSchema).exists({ match: { produtoId } });

/** So many lines tell whose prices a file has; and with so much less than is earned now, on so little above the cost, nobody sells. */
const [MANY_LINES, LESS, ABOVE_COST] = [200, 0.5, 1.2];

/** A supplier's list has what the shop pays: with its prices the shop would sell most of its products at about their cost. */
function demandOwnPrices(context: Context, lines: readonly TableLine<ImportedProduct>[]): void {
  const priced = lines.filter(({ record }) => record.valorUnitario && record.precoCusto === undefined);
  const changed = priced.slice(0, MANY_LINES).flatMap(({ record }) => {
    const known = codeMembers.some((member) => record[member])
      ? findByOwnCode(context, record.codigoBarra || record.codigoProduto!)
      : context.records(ProdutoSchema).list({ match: { nome: record.nome } });
    const { precoCusto: cost = 0, valorUnitario: price = 0 } = known.length === 1 ? known[0]! : {};
    const next = record.valorUnitario!;
    return cost > 0 && price > cost && price !== next
      ? { isAtCost: next <= cost * ABOVE_COST && next - cost < (price - cost) * LESS }
      : [];
  });
  const atCost = changed.filter((one) => one.isAtCost).length;
  if (atCost <= changed.length / 2) return;
  throw new Refusal(
    409,
    "PRECO_DE_CUSTO",
    `${countText(atCost, "produto passaria a ser vendido pelo que custa", "produtos passariam a ser vendidos pelo que custam")}, ou quase. Se a lista é de um fornecedor, volte, e em "Ajustar colunas" escolha "Preço de custo" para a coluna do preço.`,
  );
}

async function importProducts(context: Context, request: ImportRequestJson) {
  const { fileString = "", fileName = "", updateIfExists, overwriteIfExists, validateOnly } = request;
  if (updateIfExists || overwriteIfExists) context.demand("estoque.produto.altera");
  const lines = readTable(fileString, productImportColumns);
  if (!lines.length) throw invalid("O arquivo não tem linhas para importar.", "fileString");
  completeNames(lines);
  checkTwins(lines);
  if (overwriteIfExists && !request.vendePeloCusto) demandOwnPrices(context, lines);
  const document = {
    origem: "AJUSTE" as const,
    origemId: newId(),
    referencia: `Importação ${fileName}`.trim(),
    motivo: "Estoque do arquivo importado",
  };
  const name = makeNamer(context, request);
  const place = makePlacer(context);

  const markOf = ({ codigoProduto, codigoBarra, nome = "" }: ImportedProduct) =>
    codigoProduto || codigoBarra || fold(nome);
  const linesOf = Map.groupBy(lines, ({ record }) => markOf(record));
  const daysOf = (record: ImportedProduct) =>
    new Set(linesOf.get(markOf(record))?.map((line) => Date.parse(line.record.batch?.expirationDate ?? "")));

  const mayCount = context.can(COUNT_STOCK);
  const uncounted: { line: number; name?: string; reason: string }[] = [];

  const take = (record: ImportedProduct, found: ProdutoJson | undefined, line = 0) => {
    const { quantidadeEstoqueTotal, estoqueExportado, versaoExportada, batch, ...whole } = record;
    const brought = found ? changedInFile(context, found, whole, versaoExportada) : whole;
    const isKept = found && !updateIfExists && !overwriteIfExists;
    const isFamilyNews = !!found && !isKept && completeFamily(context, found, brought, Boolean(overwriteIfExists));
    const stored = isFamilyNews ? context.records(ProdutoSchema).get(found.id!) : found;
    const wanted = stored && quantidadeEstoqueTotal === estoqueExportado ? undefined : quantidadeEstoqueTotal;
    const known = stored && batch && findBatch(context, stored, batch);
    if (isKept && (!batch || known)) return "unchanged";
    if (stored && batch && !known && !batch.batchNumber) demandNumber(context, stored, wanted, daysOf(record));
    const isDated = Boolean(known && batch && correctDays(context, known, batch, Boolean(overwriteIfExists)));
    if (batch) brought.hasBatchControl = true;
    if (brought.localizacoes) brought.localizacoes = place(stored, brought.localizacoes);
    // Keep leading zeros that only the spreadsheet has removed.
    for (const member of codeMembers) {
      const [code = "", own = ""] = [brought[member], stored?.[member]];
      if (own.length > code.length && withZeros(code).includes(own)) delete brought[member];
    }
    const next =
      stored &&
      (isKept ? { ...stored, hasBatchControl: true } : completed(stored, brought, Boolean(overwriteIfExists)));
    const isNews =
      !next || Object.entries(next).some(([member, value]) => !isSame(value, stored[member as keyof ProdutoJson]));
    const kept = !next ? createProduct(context, brought) : isNews ? storeProduct(context, stored, next) : stored;
    const before = (known ? known.quantity : kept.quantidadeEstoqueTotal) ?? 0;
    // A stock of 0 counts as a value, and is not filled in.
    const isNewCount =
      wanted !== undefined &&
      wanted !== before &&
      (!stored || overwriteIfExists || (!batch && !hasMoved(context, kept.id!)));
    // A batch without a quantity would be empty, so refuse its line if stock cannot be changed.
    const isCounted = isNewCount && (mayCount || Boolean(batch));
    if (isCounted && !batch && stored && (kept.hasBatchControl || kept.hasSerialControl))
      throw invalid(
        `O estoque deste produto é controlado por ${kept.hasSerialControl ? "número de série" : "lote"}. Conte-o em um ajuste de estoque`,
        "quantidadeEstoqueTotal",
      );
    if (isNewCount && !isCounted) {
      uncounted.push({
        line,
        name: kept.nome,
        reason: `O estoque ficou em ${quantityText(before)}: você não tem a permissão para ajustá-lo. O resto da linha está certo.`,
      });
    }
    if (batch && !known) openBatch(context, kept, { ...batch, quantity: wanted });
    else if (known && isCounted) countBatch(context, known, wanted);
    else if (isCounted)
      bookCounted(context, document, "arquivo importado", [
        { lineId: kept.id!, produtoId: kept.id!, quantidade: wanted - before, custoUnitario: kept.precoCusto },
      ]);
    const isChanged = isNews || isFamilyNews || isCounted || isDated || (batch && !known);
    return !stored ? "created" : isChanged ? "updated" : "unchanged";
  };

  // Several lines may bring batches of one product. A dry run undoes each line, so remember the products that earlier ones would create.
  const openers = new Map<string, ImportedProduct>();
  const find = (record: ImportedProduct): ProdutoJson | undefined => {
    const stored = findKnown(context, record);
    if (stored || !validateOnly || !record.batch) return stored;
    const opener = openers.get(markOf(record));
    if (!opener) openers.set(markOf(record), record);
    else take(opener, undefined);
    return opener && findKnown(context, record);
  };

  const takeLine = (record: ImportedProduct, problems: string[], line: number) => {
    if (record.batch && record.quantidadeEstoqueTotal === undefined) problems.push("falta a quantidade do lote");
    const stored = problems.length ? undefined : find(record);
    if (!stored && !record.nome && !problems.length)
      problems.push("falta preencher Nome: nenhum produto tem este código");
    if (!problems.length && (!stored || updateIfExists || overwriteIfExists)) name(record, problems);
    // One transaction: if the stock is refused, the product is not stored either.
    return problems.length ? undefined : context.transaction(() => take(record, stored, line));
  };
  const { created, updated, unchanged, refused } = await takeManyLines(context, lines, takeLine, { validateOnly });

  const parts = [
    countText(created, "produto incluído", "produtos incluídos"),
    ...(updated ? [countText(updated, "atualizado", "atualizados")] : []),
    ...(unchanged ? [countText(unchanged, "já estava no cadastro", "já estavam no cadastro")] : []),
    ...(refused.length ? [countText(refused.length, "linha com erro", "linhas com erro")] : []),
    ...(uncounted.length
      ? [countText(uncounted.length, "ficou com o estoque de antes", "ficaram com o estoque de antes")]
      : []),
  ];
  const named = [
    ...refused.map(({ line, record, message }) => ({ line, name: record.nome, reason: message })),
    ...uncounted,
  ];
  const errors = named
    .sort((a, b) => a.line - b.line)
    .map(({ line, name, reason }) => ({ product: `Linha ${line}${name ? ` (${name})` : ""}`, reason }));
  return {
    result: `${parts.join(", ")}.`,
    created,
    updated,
    unchanged,
    failed: refused.length,
    errorGroup: { errors },
  };
}

rule(ProdutoService.method.import, async (request, context) =>
  oneByOne(context, "products", () => importProducts(context, request)),
);

// --- Export

const metadataColumns: TableColumn<ProdutoJson>[] = [
  {
    key: "createdAt",
    caption: "Cadastrado em",
    read: ({ fields }) => formatDatetime(fields?.createdAt, "DD/MM/YYYY HH:mm"),
  },
  { key: "userName", caption: "Cadastrado por", read: ({ fields }) => fields?.userName },
  {
    key: "updatedAt",
    caption: "Alterado em",
    read: ({ fields }) => formatDatetime(fields?.updatedAt, "DD/MM/YYYY HH:mm"),
  },
];

rule(ProdutoService.method.export, ({ format, filter = {}, includeMetadata }, context) => {
  // All matching products, not only the page that the list shows.
  const products = listProducts(context, { filter: { ...filter, limit: 0, page: 0, skip: 0 } });
  const columns = [...productColumns, exportedStock, exportedVersion, ...(includeMetadata ? metadataColumns : [])];
  return {
    export: exportTable(format, {
      name: "Produtos",
      columns,
      records: products,
      whole: includeMetadata ? products : products.map(({ fields: _fields, ...product }) => product),
    }),
  };
});

// --- Scales

rule(ProdutoService.method.gerarArquivoBalanca, ({ filter = {}, ...options }, context) => {
  const products = listProducts(context, {
    filter: { ...filter, limit: 0, page: 0, skip: 0 },
    includeVariationChildren: true,
  });
  const ignored: string[] = [];
  const lines = products.flatMap((one) => {
    const product = { ...one, valorUnitario: precoDeVenda(one, "avista", parentOf(context, one)) };
    const fault = scaleFault(product, options);
    if (fault) ignored.push(`${product.nome}: ${fault}`);
    return fault ? [] : [scaleLine(product, options)];
  });
  return {
    conteudoArquivo: lines.map((line) => `${line}\r\n`).join(""),
    quantidadeProdutos: lines.length,
    produtosIgnorados: ignored,
  };
});
