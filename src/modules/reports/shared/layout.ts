/** How a printed page is described: blocks as plain data, without any code in them. */

type PageSize = "A4" | "A5" | "80mm" | "58mm";

export interface Page {
  size?: PageSize;
  landscape?: boolean;
  /** Size of plain text in points. */
  fontSize?: number;
}

export interface TableColumn {
  title?: string;
  /** Text with places for values: "{pessoa.nome}". */
  value: string;
  /** Share of the table's width; missing: as wide as its texts. */
  width?: number;
  align?: Align;
  /** Adds the column up, under each group and at the end. */
  total?: boolean;
}

export interface TableBlock {
  /** Path of the list. */
  rows: string;
  columns: TableColumn[];
  /** Paths by whose values the rows are put together. */
  groups?: string[];
  /** Text for a table without rows. */
  empty?: string;
  /** Rules between the rows; missing: yes. */
  lines?: boolean;
}

interface ChartBlock {
  type?: "bar" | "line" | "pie";
  title?: string;
  rows: string;
  label: string;
  /** Path of a number, with its format: "valorTotal|moeda". Entries with the same label are added up; "#" counts them. */
  value: string;
  /** Only the largest ones; the others stand together. */
  limit?: number;
}

export type Align = "left" | "center" | "right";

export interface Style {
  bold?: boolean;
  italic?: boolean;
  /** Font size in points. */
  size?: number;
  align?: Align;
  /** "#c00" or "#cc0000". */
  color?: string;
  /** Free room above, in millimetres. */
  space?: number;
  /** A frame around the block. */
  box?: boolean;
}

/** One of `text`, `columns`, `table`, `each`, `image`, `qrcode`, `barcode`, `line`, `pageBreak`, `card`, `chart`. */
export interface Block extends Style {
  /** Path of a value; when it is empty, the block is left out. */
  when?: string;
  /** For a column its share of the width, for a picture or a code millimetres. */
  width?: number;
  /** Of a picture or a bar code, in millimetres. */
  height?: number;
  text?: string;
  /** A small caption above the text, as on forms. */
  label?: string;
  columns?: Block[];
  table?: TableBlock;
  /** Path of a list; `content` is written for each entry. */
  each?: string;
  /** The blocks of `each`, or simply of a group. */
  content?: Block[];
  /** Address of a picture. */
  image?: string;
  qrcode?: string;
  barcode?: string;
  line?: boolean | "dashed";
  pageBreak?: boolean;
  card?: { title: string; value: string };
  chart?: ChartBlock;
}

export interface Layout {
  page?: Page;
  /** At the top of every page. */
  header?: Block[];
  content: Block[];
  /** At the foot of every page. */
  footer?: Block[];
}

const blockKinds = [
  "text",
  "columns",
  "table",
  "each",
  "content",
  "image",
  "qrcode",
  "barcode",
  "line",
  "pageBreak",
  "card",
  "chart",
] as const;

export const isRoll = (page: Page = {}): boolean => page.size === "80mm" || page.size === "58mm";

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** What is wrong with a block, in words for whoever writes the layout. */
function faultOf(block: unknown, place: string): string | undefined {
  if (!isObject(block)) return `${place} deve ser um bloco entre chaves.`;
  const kind = blockKinds.find((name) => name in block);
  if (!kind) return `${place} não diz o que é: use ${blockKinds.join(", ")}.`;
  if ("each" in block && !Array.isArray(block.content)) return `${place} repete uma lista, mas não traz "content".`;
  if (isObject(block.table)) {
    const { rows, columns } = block.table;
    if (typeof rows !== "string") return `A tabela em ${place} não diz de que lista vêm as linhas ("rows").`;
    const isWhole =
      Array.isArray(columns) &&
      columns.length > 0 &&
      columns.every((column) => isObject(column) && typeof column.value === "string");
    if (!isWhole) return `A tabela em ${place} precisa de "columns", cada uma com "value".`;
  } else if ("table" in block) return `A tabela em ${place} deve ser um objeto.`;
  return faultIn(block.columns, `${place}.columns`) ?? faultIn(block.content, `${place}.content`);
}

function faultIn(blocks: unknown, place: string): string | undefined {
  if (blocks === undefined) return undefined;
  if (!Array.isArray(blocks)) return `"${place}" deve ser uma lista de blocos.`;
  for (const [index, block] of blocks.entries()) {
    const fault = faultOf(block, `${place}[${index + 1}]`);
    if (fault) return fault;
  }
  return undefined;
}

/**
 * A layout as text, without the members that somebody has emptied. An empty text may be all that a block is, such as the room
 * beside a total, and an empty column is there to be written in by hand.
 */
export const layoutText = (layout: Layout): string =>
  JSON.stringify(
    layout,
    function (this: Record<string, unknown>, name, value: unknown) {
      const isNeeded = name === "value" || (name === "text" && !blockKinds.some((kind) => kind !== name && this[kind]));
      return value === null || (value === "" && !isNeeded) ? undefined : value;
    },
    2,
  );

export class LayoutError extends Error {}

/** The layout in a text. Refuses what could not be drawn, and says where. */
export function readLayout(template: string): Layout {
  let layout: unknown;
  try {
    layout = JSON.parse(template);
  } catch (error) {
    throw new LayoutError(`O modelo não é um JSON válido: ${(error as Error).message}`);
  }
  if (!isObject(layout)) throw new LayoutError("O modelo deve ser um objeto JSON.");
  if (!Array.isArray(layout.content)) throw new LayoutError('O modelo não tem "content", a lista de blocos da página.');
  const fault =
    faultIn(layout.header, "header") ?? faultIn(layout.content, "content") ?? faultIn(layout.footer, "footer");
  if (fault) throw new LayoutError(fault);
  return layout as unknown as Layout;
}
