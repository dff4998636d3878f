/** Products from files, and files of products: tables, and what label scales load. */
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
import type { TableColumn } from "../../../src/core/fields/table.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { countText, quantityText } from "../../../src/core/format/numbers.ts";
import { withoutZeros } from "../../../src/core/format/text.ts";
import {
  checkTwins,
  exportedStock,
  productColumns,
  productImportColumns,
  type ImportedProduct,
} from "../../../src/modules/products/shared/columns.ts";
import { precoDeVenda } from "../../../src/modules/products/shared/prices.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { exportTable } from "../../core/exports.ts";
import { fold } from "../../core/filter.ts";
import { oneByOne, readTable, takeManyLines } from "../../core/imports.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { countBatch, openBatch } from "../stock/shared/openingBatches.ts";
import { stockLocation } from "../stock/shared/locations.ts";
import { bookCounted, COUNT_STOCK } from "../stock/shared/openCounts.ts";
import { createProduct, listProducts } from "./products.rules.ts";
import { scaleFault, scaleLine } from "./scaleFile.ts";
import { shelves } from "./settle.ts";
import { findByOwnCode } from "./shared/find.ts";
import { parentOf } from "./shared/prices.ts";
import { storeProduct } from "./storing.ts";

// --- Import

const plain = (text: string) => fold(text).replace(/[^a-z0-9]/g, "");

/** What the file calls by name; categories and makers that are missing are made, where the user wants that. */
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
      known.set(`${kind} ${plain(record.nome!)}`, record);
  }
  return (product: ProdutoJson, problems: string[]) => {
    for (const kind of kinds) {
      const nome = product[`${kind}Nome`];
      if (!nome) continue;
      const { schema, mayCreate, what } = registers[kind];
      const key = `${kind} ${plain(nome)}`;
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

/** An empty member and one that is not there are the same. */
const isSame = (one: unknown, other: unknown) => (isEmpty(one) && isEmpty(other)) || isDeepStrictEqual(one, other);

/** The stored product with what the file brings: all of it, or only what was missing. */
function completed(stored: ProdutoJson, brought: ProdutoJson, overwrites: boolean): ProdutoJson {
  const missing = Object.entries(brought).filter(([member]) => isEmpty(stored[member as keyof ProdutoJson]));
  return { ...stored, ...(overwrites ? brought : Object.fromEntries(missing)) };
}

/** A product's places in each stock location with those of the file: "A-12" is in the standard one, "Loja 2: B-3" in the other. */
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

/** A code as it may have been written before a spreadsheet took the zeros in front away. */
function withZeros(code = ""): string[] {
  const short = withoutZeros(code);
  return /^\d{1,14}$/.test(short)
    ? Array.from({ length: 15 - short.length }, (_, zeros) => "0".repeat(zeros) + short)
    : [];
}

/** The one that is meant: products that are not used any more count only where there is no other. */
function theOnly(found: readonly ProdutoJson[], refusal: string): ProdutoJson | undefined {
  const inUse = found.filter(({ situacao }) => situacao !== "INATIVO");
  const [one, other] = inUse.length ? inUse : found;
  if (other) throw invalid(refusal, "codigoProduto");
  return one;
}

/** The product that a line speaks of: by its codes as they stand, else the one of its name whose codes don't say otherwise. */
function findKnown(context: Context, product: ProdutoJson): ProdutoJson | undefined {
  const records = context.records(ProdutoSchema);
  const isNamesake = ({ nome = "" }: ProdutoJson) => fold(nome) === fold(product.nome ?? "");
  for (const member of codeMembers) {
    const code = product[member]?.trim();
    if (!code) continue;
    const found = findByOwnCode(context, code);
    const same = found.filter((other) => fold(other[member]?.trim() ?? "") === fold(code));
    // Who scans into the column of codes means a barcode. A line that has both says which is which.
    const isAlone = codeMembers.every((other) => other === member || !product[other]);
    const bearers = same.length || !isAlone ? same : found;
    const named = bearers.filter(isNamesake);
    const known = theOnly(
      named.length ? named : bearers,
      `Há mais de um produto com o código ${code}: informe também o nome dele`,
    );
    if (known) return known;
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

/** By its number; where the file knows none, by its last day. */
function findBatch(
  context: Context,
  { id: productId }: ProdutoJson,
  { batchNumber, expirationDate = "" }: BatchInfoJson,
): BatchJson | undefined {
  const known = context.records(BatchSchema).list({ match: { productId, ...(batchNumber && { batchNumber }) } });
  const sameDay = known.find((batch) => Date.parse(batch.expirationDate ?? "") === Date.parse(expirationDate));
  return sameDay ?? (batchNumber ? known[0] : undefined);
}

const hasMoved = (context: Context, produtoId: string) =>
  context.records(MovimentoEstoqueSchema).exists({ match: { produtoId } });

async function importProducts(context: Context, request: ImportRequestJson) {
  const { fileString = "", fileName = "", updateIfExists, overwriteIfExists, validateOnly } = request;
  if (updateIfExists || overwriteIfExists) context.demand("estoque.produto.altera");
  const lines = readTable(fileString, productImportColumns);
  if (!lines.length) throw invalid("O arquivo não tem linhas para importar.", "fileString");
  checkTwins(lines);
  const document = {
    origem: "AJUSTE" as const,
    origemId: newId(),
    referencia: `Importação ${fileName}`.trim(),
    motivo: "Estoque do arquivo importado",
  };
  const name = makeNamer(context, request);
  const place = makePlacer(context);

  const mayCount = context.can(COUNT_STOCK);
  const uncounted: { line: number; name?: string; reason: string }[] = [];

  const take = (record: ImportedProduct, stored: ProdutoJson | undefined, line = 0) => {
    const { quantidadeEstoqueTotal, estoqueExportado, batch, ...brought } = record;
    const wanted = stored && quantidadeEstoqueTotal === estoqueExportado ? undefined : quantidadeEstoqueTotal;
    const isKept = stored && !updateIfExists && !overwriteIfExists;
    const known = stored && batch && findBatch(context, stored, batch);
    if (isKept && (!batch || known)) return "unchanged";
    if (batch) brought.hasBatchControl = true;
    if (brought.localizacoes) brought.localizacoes = place(stored, brought.localizacoes);
    // Zeros that a spreadsheet took away stay in the register.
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
    // Stock that was sold out is not missing.
    const isNewCount =
      wanted !== undefined &&
      wanted !== before &&
      (!stored || overwriteIfExists || (!batch && !hasMoved(context, kept.id!)));
    // Batches are refused with their lines: without its quantity one would be nothing.
    const isCounted = isNewCount && (mayCount || Boolean(batch));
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
    return !stored ? "created" : isNews || isCounted || (batch && !known) ? "updated" : "unchanged";
  };

  // A product may bring several batches, each in a line. When the next one is checked, what the first has made is gone.
  const openers = new Map<string, ImportedProduct>();
  const markOf = ({ codigoProduto, codigoBarra, nome = "" }: ImportedProduct) =>
    codigoProduto || codigoBarra || fold(nome);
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
    // A product whose stock is refused is not kept without it.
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
  // The whole selection, whatever page of it a list shows.
  const products = listProducts(context, { filter: { ...filter, limit: 0, page: 0, skip: 0 } });
  const columns = [...productColumns, exportedStock, ...(includeMetadata ? metadataColumns : [])];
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
