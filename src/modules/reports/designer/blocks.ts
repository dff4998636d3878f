/** What the designer knows of blocks: their names, what they hold, and how new ones begin. */
import type { Block, Layout } from "../shared/layout";
import { openData } from "../document";

export type BlockKind =
  | "text"
  | "columns"
  | "table"
  | "each"
  | "content"
  | "image"
  | "qrcode"
  | "barcode"
  | "line"
  | "pageBreak"
  | "card"
  | "chart";

/**
 * make is a function so that each new block is an object of its own; a shared one would be edited
 * in several places at once.
 */
interface KindInfo {
  text: string;
  icon: string;
  make: () => Block;
}

/**
 * Typed as a full record: a kind added to BlockKind does not compile until it has an entry here.
 * It still needs its place in the order below, which the compiler does not ask for.
 */
export const kinds: Record<BlockKind, KindInfo> = {
  text: { text: "Texto", icon: "ri-text", make: () => ({ text: "Novo texto" }) },
  columns: {
    text: "Colunas",
    icon: "ri-layout-column-line",
    make: () => ({ columns: [{ text: "Esquerda" }, { text: "Direita", align: "right" }] }),
  },
  table: {
    text: "Tabela",
    icon: "ri-table-line",
    make: () => ({ table: { rows: "data", columns: [{ title: "Nome", value: "{nome}" }] } }),
  },
  each: { text: "Repetição", icon: "ri-repeat-line", make: () => ({ each: "itens", content: [{ text: "{nome}" }] }) },
  content: { text: "Grupo", icon: "ri-folder-line", make: () => ({ content: [{ text: "Novo texto" }] }) },
  image: { text: "Imagem", icon: "ri-image-line", make: () => ({ image: "{org.logo}", height: 14 }) },
  qrcode: { text: "QR Code", icon: "ri-qr-code-line", make: () => ({ qrcode: "{id}", width: 30 }) },
  barcode: {
    text: "Código de barras",
    icon: "ri-barcode-line",
    make: () => ({ barcode: "{codigo}", width: 60, height: 12 }),
  },
  line: { text: "Linha", icon: "ri-separator", make: () => ({ line: true }) },
  pageBreak: { text: "Quebra de página", icon: "ri-file-transfer-line", make: () => ({ pageBreak: true }) },
  card: {
    text: "Indicador",
    icon: "ri-number-1",
    make: () => ({ card: { title: "Registros", value: "{data.length|numero:0}" } }),
  },
  chart: {
    text: "Gráfico",
    icon: "ri-bar-chart-line",
    make: () => ({ chart: { type: "bar", title: "Novo gráfico", rows: "data", label: "nome", value: "#" } }),
  },
};

// "content" comes last: repetitions have one too.
const order: BlockKind[] = [
  "each",
  "table",
  "columns",
  "image",
  "qrcode",
  "barcode",
  "line",
  "pageBreak",
  "card",
  "chart",
  "content",
  "text",
];

/**
 * The first member present in that order decides, by being defined and not by being truthy: an
 * image with an empty source is still an image. A block with none of them counts as text.
 */
export const kindOf = (block: Block): BlockKind => order.find((kind) => block[kind] !== undefined) ?? "text";

/** The blocks inside a block. */
export const childrenOf = (block: Block): Block[] | undefined => block.columns ?? block.content;

/** What a block says of itself in the list. */
export function summaryOf(block: Block): string {
  // Text blocks show their own words, then their label, then the name of the kind.
  const kind = kindOf(block);
  if (kind === "text") return block.text || block.label || kinds.text.text;
  const detail =
    block.table?.columns.map(({ title, value }) => title || value).join(", ") ??
    block.chart?.title ??
    block.card?.title ??
    block.each ??
    block.image ??
    block.qrcode ??
    block.barcode;
  // An empty detail, as from a table without columns, leaves just the name of the kind.
  return detail ? `${kinds[kind].text}: ${detail}` : kinds[kind].text;
}

/** Moves an entry of a list by one place; at its end it stays. */
export function move<T>(list: T[], index: number, by: 1 | -1): void {
  // Swaps in place, so the caller's own array changes. With three entries, index 2 moved by 1
  // would land on 3 and is ignored.
  const target = index + by;
  if (target < 0 || target >= list.length) return;
  [list[index], list[target]] = [list[target]!, list[index]!];
}

export const sections = [
  { key: "header", text: "Cabeçalho" },
  { key: "content", text: "Conteúdo" },
  { key: "footer", text: "Rodapé" },
] as const satisfies { key: keyof Layout; text: string }[];

interface FieldOption {
  value: string;
  text: string;
}

/**
 * Suggests a format from name and value. Money needs a number as well as a fitting name:
 * valorTotal with 2 gives "moeda", with "2" nothing. Document and telephone numbers go by the name
 * alone, dates by an ISO text that includes a time.
 */
const guess = (name: string, value: unknown): string => {
  if (typeof value === "number" && /valor|total|preco|saldo|limite|troco|desconto|custo/i.test(name)) return "moeda";
  if (/cpf|cnpj/i.test(name)) return "cpfCnpj";
  if (/phone|telefone|celular/i.test(name)) return "telefone";
  return typeof value === "string" && /^\d{4}-\d\d-\d\dT/.test(value) ? "dataHora" : "";
};

/** The values that the data offer, as places to choose from: "{pessoa.nome}", "{valorTotal|moeda}". */
export function fieldsOf(value: unknown, prefix = "", depth = 0): FieldOption[] {
  // A list is described by its first entry that is not null, so a field that only later entries
  // have is not offered.
  const entry = Array.isArray(value) ? value.find((item) => item !== null) : value;
  // Ends the walk at four names, as in "a.b.c.d", which also stops data that contain themselves. A
  // list of plain values or an empty one offers nothing.
  if (typeof entry !== "object" || entry === null || depth > 3) return [];
  return Object.entries(entry).flatMap(([name, inner]): FieldOption[] => {
    const path = prefix + name;
    if (typeof inner === "object" && inner !== null) return fieldsOf(inner, `${path}.`, depth + 1);
    const format = guess(name, inner);
    // Without a suggested format the bar is left out too: "{nome}", but "{valorTotal|moeda}".
    return [{ value: `{${path}${format && `|${format}`}}`, text: path }];
  });
}

/** The lists in the data, from which tables and repetitions take their rows. */
export function listsOf(value: unknown, prefix = "", depth = 0): string[] {
  // Paths have at most three names, and lists inside lists are not looked for. A list at the root
  // has no name and gives nothing.
  if (typeof value !== "object" || value === null || Array.isArray(value) || depth > 2) return [];
  return Object.entries(value).flatMap(([name, inner]) =>
    Array.isArray(inner) ? [prefix + name] : listsOf(inner, `${prefix}${name}.`, depth + 1),
  );
}

/** The entries of a list by its path, as a layout finds it. */
export function entriesAt(data: unknown, path: string): unknown {
  // Uses the same opening as the finished document, so the designer resolves a path against the
  // same two levels.
  const { value, outer } = openData(data);
  // A name that is missing on the way gives undefined instead of an error.
  const read = (root: unknown) =>
    path.split(".").reduce<unknown>((place, name) => (place as Record<string, unknown> | undefined)?.[name], root);
  // The inner record comes first. What it lacks is sought beside it: with { data: { id: 1 },
  // itens: [...] }, "itens" is found in the outer object.
  return read(value) ?? read(outer?.value);
}
