/** Products from files, and files of products: tables, and what label scales load. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { ProdutoService, type ImportErrorJson, type ImportRequestJson } from "#schema/produto/service_pb.js";
import { createHash } from "node:crypto";
import { parseCsvText } from "../../../src/core/format/csv.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { countText } from "../../../src/core/format/numbers.ts";
import { importColumns, productColumns, type ProductColumn } from "../../../src/modules/products/shared/columns.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { exportTable } from "../../core/exports.ts";
import { fold } from "../../core/filter.ts";
import { rule } from "../../core/rules.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { storeProduct } from "./family.ts";
import { createProduct, listProducts } from "./products.rules.ts";
import { scaleFault, scaleLine } from "./scaleFile.ts";
import { findByOwnCode } from "./shared/find.ts";

// --- Import

const plain = (text: string) => fold(text).replace(/[^a-z0-9]/g, "");

interface Line {
  /** Where the user finds it: "Linha 12". */
  place: string;
  product: ProdutoJson;
  /** The columns that are filled in this line. */
  filled: ProductColumn[];
  problems: string[];
}

function columnsOf(captions: readonly string[]): (ProductColumn | undefined)[] {
  const used = new Set<ProductColumn>();
  return captions.map((caption) => {
    const wanted = plain(caption);
    const column = importColumns.find((one) => !used.has(one) && [one.caption, one.key, ...(one.aliases ?? [])].some((name) => plain(name) === wanted));
    if (wanted && column) used.add(column);
    return wanted ? column : undefined;
  });
}

function readLines(text: string): Line[] {
  const [captions = [], ...rows] = parseCsvText(text);
  const columns = columnsOf(captions);
  if (!columns.some((column) => column?.key === "nome")) {
    throw invalid('A primeira linha do arquivo precisa dizer o que há em cada coluna, e uma delas deve ser "Nome".', "fileString");
  }
  return rows.flatMap((cells, index): Line[] => {
    if (cells.every((cell) => !cell.trim())) return [];
    const line: Line = { place: `Linha ${index + 2}`, product: {}, filled: [], problems: [] };
    cells.forEach((cell, position) => {
      // The quote that keeps a spreadsheet from running a text is no part of it.
      const value = cell.trim().replace(/^'(?=[=+\-@])/, "");
      const column = columns[position];
      if (!value || !column) return;
      line.filled.push(column);
      const problem = column.write!(line.product, value);
      if (problem) line.problems.push(problem);
    });
    return [line];
  });
}

/** A code that stands twice in the file would make one product of two, or two of one. */
function checkTwins(lines: readonly Line[]): void {
  const places = new Map<string, string>();
  for (const { place, product, problems } of lines) {
    for (const [member, name] of [["codigoBarra", "código de barras"], ["codigoProduto", "código"]] as const) {
      const code = product[member];
      if (!code) continue;
      const first = places.get(`${member} ${code}`);
      if (first) problems.push(`o ${name} ${code} já está na ${first.toLowerCase()}`);
      else places.set(`${member} ${code}`, place);
    }
  }
}

/** Categories and makers by name; those that are missing are made, where the user wants that. */
function makeNamer(context: Context, { importCategoria, importFabricante }: ImportRequestJson) {
  const registers = {
    categoria: { schema: CategoriaSchema, mayCreate: importCategoria, what: "a categoria" },
    fabricante: { schema: FabricanteSchema, mayCreate: importFabricante, what: "o fabricante" },
  } as const;
  const known = new Map<string, { id?: string; nome?: string }>();
  for (const [kind, { schema }] of Object.entries(registers)) {
    for (const record of context.records(schema).list()) known.set(`${kind} ${plain(record.nome!)}`, record);
  }
  return (product: ProdutoJson, problems: string[]) => {
    for (const kind of ["categoria", "fabricante"] as const) {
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

const isEmpty = (value: unknown) => value == null || value === "" || value === 0 || (Array.isArray(value) && !value.length);

/** The stored product with what the file brings: all that it has columns for, or only what was missing. */
function completed(stored: ProdutoJson, { product, filled }: Line, overwrites: boolean): ProdutoJson {
  const members = filled.flatMap(({ key }) => (/^(categoria|fabricante)Nome$/.test(key) ? [key, key.replace("Nome", "Id")] : [key]));
  const brought = Object.entries(product).filter(
    ([member]) => members.includes(member) && (overwrites || isEmpty(stored[member as keyof ProdutoJson])),
  );
  return { ...stored, ...Object.fromEntries(brought) };
}

const sentence = (text: string) => `${text.replace(/^./, (letter) => letter.toUpperCase())}.`;

class DryRun extends Error {}

rule(ProdutoService.method.import, (request, context) => {
  const { fileString = "", fileName = "", updateIfExists, overwriteIfExists, validateOnly } = request;
  const lines = readLines(fileString);
  if (!lines.length) throw invalid("O arquivo não tem linhas para importar.", "fileString");
  checkTwins(lines);
  const errors: ImportErrorJson[] = [];
  let [created, updated, unchanged] = [0, 0, 0];
  // The same file, brought in twice, moves its stock once.
  const origemId = createHash("sha256").update(fileString).digest("hex").slice(0, 24);
  const document = { origem: "AJUSTE", origemId, referencia: `Importação ${fileName}`.trim(), motivo: "Estoque do arquivo importado" };

  const run = () =>
    context.transaction(() => {
      const name = makeNamer(context, request);
      // Without a code, the name tells whether a product is known.
      const byName = new Map(listProducts(context, { ignoreSituacaoPadrao: true }).map((product) => [plain(product.nome!), product]));
      for (const line of lines) {
        const { place, product, problems } = line;
        if (!product.nome && !problems.length) problems.push("falta o nome");
        const coded = [product.codigoBarra, product.codigoProduto].filter(Boolean) as string[];
        const stored = coded.length ? coded.flatMap((code) => findByOwnCode(context, code))[0] : byName.get(plain(product.nome ?? ""));
        if (!problems.length) name(product, problems);
        if (!problems.length) {
          const { quantidadeEstoqueTotal: wanted, ...brought } = product;
          try {
            if (stored && !updateIfExists && !overwriteIfExists) {
              unchanged++;
              continue;
            }
            const kept = stored
              ? storeProduct(context, stored, completed(stored, { ...line, product: brought }, Boolean(overwriteIfExists)))
              : createProduct(context, brought);
            const before = kept.quantidadeEstoqueTotal ?? 0;
            if (wanted !== undefined && wanted !== before && (!stored || overwriteIfExists || !before)) {
              moveStock(context, document, [{ lineId: kept.id!, produtoId: kept.id!, quantidade: wanted - before, custoUnitario: kept.precoCusto }]);
            }
            if (stored) updated++;
            else created++;
            continue;
          } catch (error) {
            // The register's own limits, such as the longest name.
            if (!(error instanceof Refusal)) throw error;
            problems.push(error.message.replace(/\.$/, ""));
          }
        }
        const [reason, ...details] = problems.map(sentence);
        errors.push({ product: product.nome ? `${place} (${product.nome})` : place, reason, details });
      }
      if (validateOnly) throw new DryRun();
    });
  try {
    run();
  } catch (error) {
    // Everything was tried as it would be stored, and is taken back.
    if (!(error instanceof DryRun)) throw error;
  }
  const parts = [
    countText(created, "produto incluído", "produtos incluídos"),
    ...(updated ? [countText(updated, "atualizado", "atualizados")] : []),
    ...(unchanged ? [countText(unchanged, "já estava no cadastro", "já estavam no cadastro")] : []),
    ...(errors.length ? [countText(errors.length, "linha com erro", "linhas com erro")] : []),
  ];
  return { result: `${parts.join(", ")}.`, created, updated, unchanged, failed: errors.length, errorGroup: { errors } };
});

// --- Export

const metadataColumns: ProductColumn[] = [
  { key: "createdAt", caption: "Cadastrado em", read: ({ fields }) => formatDatetime(fields?.createdAt, "DD/MM/YYYY HH:mm") },
  { key: "userName", caption: "Cadastrado por", read: ({ fields }) => fields?.userName },
  { key: "updatedAt", caption: "Alterado em", read: ({ fields }) => formatDatetime(fields?.updatedAt, "DD/MM/YYYY HH:mm") },
];

rule(ProdutoService.method.export, ({ format, filter = {}, includeMetadata }, context) => {
  // The whole selection, whatever page of it a list shows.
  const products = listProducts(context, { filter: { ...filter, limit: 0, page: 0, skip: 0 } });
  const columns = [...productColumns, ...(includeMetadata ? metadataColumns : [])];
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
  const products = listProducts(context, { filter: { ...filter, limit: 0, page: 0, skip: 0 }, includeVariationChildren: true });
  const ignored: string[] = [];
  const lines = products.flatMap((product) => {
    const fault = scaleFault(product, options);
    if (fault) ignored.push(`${product.nome}: ${fault}`);
    return fault ? [] : [scaleLine(product, options)];
  });
  return { conteudoArquivo: lines.map((line) => `${line}\r\n`).join(""), quantidadeProdutos: lines.length, produtosIgnorados: ignored };
});
