/** A record as one line of a table: what imports read and exports write, under the same captions. */
import type { Cell } from "../format/csv.ts";
import { toDayTimestamp, toTimestamp } from "../format/dates.ts";
import { readNumber } from "../format/numbers.ts";
import { readDate } from "../format/typedDate.ts";
import { type Chosen, chosenFields, type Field, type FieldTable, labelOf, showField, valueAt } from "./fields.ts";

export interface TableColumn<Row extends object> {
  key: string;
  caption: string;
  /** Other captions under which files bring it. */
  aliases?: readonly string[];
  /** Captions that are preferred to the field's own, if a file has both: the counted quantity, not the expected one. */
  rather?: readonly string[];
  /** Lines without this value are refused. */
  required?: boolean;
  /** Columns that can replace a required one: a product with a known code needs no name. */
  unless?: readonly string[];
  /** The column holds numbers, whose points are read as `points.ts` finds out for the whole file. */
  isNumber?: boolean;
  /** The column holds amounts of money: a caption with "%" is not meant for it. */
  isMoney?: boolean;
  /** Example value in the template file. */
  example?: string;
  /** Only exported files have this column, not the template file. */
  isOwn?: boolean;
  read: (record: Row) => Cell;
  /** Writes a text of the file into the record, and answers why it is invalid. Missing: the column is only exported. */
  write?: (record: Row, text: string) => string | void;
}

/** Captions and words without case, accents and signs. */
export const plainWord = (text: string): string =>
  text
    .normalize("NFD")
    .toLowerCase()
    .replace(/[^a-z0-9]/g, "");

const yes = ["sim", "s", "x", "1", "true", "verdadeiro", "ativo"];
const no = ["nao", "n", "0", "false", "falso", "inativo"];

/** The value that a text stands for; nothing if it does not fit the field's type. */
export function readField({ type, decimals, options }: Field, text: string): unknown {
  const word = plainWord(text);
  if (options) return options.find(({ value, label }) => plainWord(label) === word || plainWord(value) === word)?.value;
  switch (type) {
    case "boolean":
      return yes.includes(word) ? true : no.includes(word) ? false : undefined;
    case "date":
    case "datetime":
      return type === "date" ? toDayTimestamp(readDate(text)) : toTimestamp(readDate(text, true));
    case "number":
    case "currency":
    case "unit-price":
    case "%": {
      const most = decimals ?? { number: 0, "unit-price": 4, currency: 2, "%": 2 }[type];
      const number = readNumber(text);
      return number === null || (type === "number" && !most && !Number.isInteger(number))
        ? undefined
        : Number(number.toFixed(most));
    }
    default:
      return text;
  }
}

/** Writes a value at a path; for a list, into its first row. */
function putAt(record: object, path: string, value: unknown): void {
  const parts = path.split(".");
  const last = parts.pop()!;
  const owner = parts.reduce<Record<string, unknown>>(
    (inside, part) => {
      if (!part.endsWith("[*]")) return (inside[part] ??= {}) as Record<string, unknown>;
      const rows = (inside[part.slice(0, -3)] ??= []) as Record<string, unknown>[];
      return (rows[0] ??= {});
    },
    record as Record<string, unknown>,
  );
  owner[last] = value;
}

const isNumeric = ({ type }: Field) => ["number", "currency", "unit-price", "%"].includes(type ?? "");

function cellOf(field: Field, value: unknown): Cell {
  if (value == null || value === "") return undefined;
  if (field.options) return Array.isArray(value) ? showField(field, value) : labelOf(field, value);
  if (isNumeric(field)) return Number(value);
  // Codes are written without punctuation, so that an import finds a CPF again.
  return field.type ? showField(field, value) : String(value);
}

const kinds: Partial<Record<NonNullable<Field["type"]>, string>> = {
  boolean: "sim ou não",
  date: "uma data",
  datetime: "uma data",
};

/**
 * Columns of a file: `tableColumns(productFields, { nome: { required: true }, preco: { aliases: ["Valor"] } })`. `read` and `write` replace the
 * usual conversion; with `write: undefined` the column is only exported.
 */
export const tableColumns = <Row extends object, Table extends FieldTable>(
  fields: Table,
  chosen: Chosen<Table, Partial<TableColumn<Row>>>,
): TableColumn<Row>[] =>
  chosenFields(fields, chosen).map(([path, field, own]) => ({
    key: path,
    caption: field.caption,
    isNumber: !field.options && isNumeric(field),
    isMoney: field.type === "currency" || field.type === "unit-price",
    read: (record) => cellOf(field, valueAt(record, path)),
    write: (record, text) => {
      const value = readField(field, text);
      if (value !== undefined) return putAt(record, path, value);
      const { options } = field;
      const few = options && options.length <= 8 ? ` (${options.map(({ label }) => label).join(", ")})` : "";
      return `${own.caption ?? field.caption}: "${text}" não é ${options ? `uma das opções${few}` : ((field.type && kinds[field.type]) ?? "um número")}`;
    },
    ...own,
  }));

/** Common abbreviations in headings, with the whole words. */
const longWords: Readonly<Record<string, string>> = {
  cod: "codigo",
  cdg: "codigo",
  cd: "codigo",
  num: "numero",
  nr: "numero",
  no: "numero",
  n: "numero",
  dt: "data",
  vl: "valor",
  vlr: "valor",
  pr: "preco",
  prc: "preco",
  qtd: "quantidade",
  qtde: "quantidade",
  qt: "quantidade",
  un: "unidade",
  und: "unidade",
  unid: "unidade",
  desc: "descricao",
  descr: "descricao",
  insc: "inscricao",
  end: "endereco",
  tel: "telefone",
  fone: "telefone",
  cel: "celular",
  doc: "documento",
  docto: "documento",
  venc: "vencimento",
  vencto: "vencimento",
  vcto: "vencimento",
  pagto: "pagamento",
  pgto: "pagamento",
  parc: "parcela",
  min: "minimo",
  minima: "minimo",
  max: "maximo",
  maxima: "maximo",
  lim: "limite",
  ref: "referencia",
  compl: "complemento",
  bar: "barras",
  barra: "barras",
  liq: "liquido",
  forn: "fornecedor",
  cli: "cliente",
};
const FILLERS = /^(de|do|da|dos|das|em|e|r|s)$/;

/** Normalises a heading, so that "Pr. Venda (R$)" equals "Preço de venda", and "CNPJ/CPF" equals "CPF/CNPJ". */
const headingKey = (caption: string): string =>
  caption
    .normalize("NFKD")
    .replace(/\p{M}/gu, "")
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter((word) => word && !FILLERS.test(word))
    .map((word) => longWords[word] ?? word)
    .sort()
    .join(" ");

const MOST_CAPTIONS = 1000;
const LONGEST_CAPTION = 200;

/**
 * Assigns each caption of a file to a column: exact matches first, then similar ones. Each column is filled once, so that a second phone number
 * does not overwrite the first.
 */
export function matchColumns<Row extends object>(
  given: readonly string[],
  columns: readonly TableColumn<Row>[],
): (TableColumn<Row> | undefined)[] {
  // Limit number and length of the captions: a file that is no table may have all its text in the first line.
  const captions = given.slice(0, MOST_CAPTIONS).map((caption) => caption.slice(0, LONGEST_CAPTION));
  const writable = columns.filter(({ write }) => write);
  const found: (TableColumn<Row> | undefined)[] = captions.map(() => undefined);
  for (const keyOf of [plainWord, headingKey]) {
    const byKey = new Map<string, TableColumn<Row>>();
    const name = (column: TableColumn<Row>, names: readonly string[] = []) =>
      names.forEach((one) => byKey.has(keyOf(one)) || byKey.set(keyOf(one), column));
    for (const column of writable) name(column, [column.caption, column.key]);
    // Aliases of required columns come last: these columns can still take over a caption below.
    for (const column of [
      ...writable.filter(({ required }) => !required),
      ...writable.filter(({ required }) => required),
    ])
      name(column, column.aliases);
    captions.forEach((caption, at) => {
      const column = found[at] || !keyOf(caption) ? undefined : byKey.get(keyOf(caption));
      if (column && !found.includes(column) && !(column.isMoney && caption.includes("%"))) found[at] = column;
    });
  }
  const placeOf = (names: readonly string[] = []) =>
    captions.findIndex((caption) => names.some((name) => headingKey(name) === headingKey(caption)));
  for (const column of writable) {
    const at = placeOf(column.rather);
    if (at < 0 || found[at] || !found.includes(column)) continue;
    found[found.indexOf(column)] = undefined;
    found[at] = column;
  }
  // Required columns choose first: without a "Nome", the description becomes the name.
  for (const column of writable) {
    if (!column.required || found.includes(column)) continue;
    const at = placeOf(column.aliases);
    if (at >= 0 && !found[at]?.required) found[at] = column;
  }
  return found;
}

/** The required columns, for a file with these captions. */
export const neededColumns = <Row extends object>(
  columns: readonly TableColumn<Row>[],
  found: readonly (TableColumn<Row> | undefined)[],
): TableColumn<Row>[] =>
  columns.filter(
    ({ required, unless = [] }) => required && !found.some((column) => column && unless.includes(column.key)),
  );

export interface TableLine<Row> {
  /** Line number in the file; the captions are line 1. */
  line: number;
  record: Row;
  problems: string[];
}

const isFilled = (cells: readonly string[]) => cells.some((cell) => cell.trim());
/** Many sheets end with a line that adds up the others. */
const isSum = (cells: readonly string[]) =>
  /^(sub)?tota(l|is)( geral| d[aeo]s? (itens|produtos|mercadorias|estoque|clientes|registros))?\s*:?$/i.test(
    cells.find((cell) => cell.trim())?.trim() ?? "",
  );

/** Spreadsheets write a dash for nothing, "R$ -", and older programs an empty mask: "(  )    -", "  /  /    ". */
const isNothing = (text: string) => /^(R\$)?[\s\-–—/.()_:]*$/.test(text);

/** The lines below the captions as records, each with its errors. Empty lines are left out, but counted. */
export function readLines<Row extends object>(
  rows: readonly (readonly string[])[],
  found: readonly (TableColumn<Row> | undefined)[],
  firstLine = 2,
): TableLine<Row>[] {
  const needed = neededColumns(
    found.filter((column) => column !== undefined),
    found,
  );
  const last = rows.findLastIndex(isFilled);
  return rows.flatMap((cells, index): TableLine<Row>[] => {
    if (!isFilled(cells)) return [];
    const record = {} as Row;
    const problems = index === last && isSum(cells) ? ["parece a soma das outras linhas, e não um registro"] : [];
    const filled = new Set<unknown>();
    cells.forEach((cell, position) => {
      const column = found[position];
      // Remove the quote that protects spreadsheets from running a text as a formula.
      const text = cell.trim().replace(/^'(?=[=+\-@])/, "");
      if (isNothing(text) || !column) return;
      filled.add(column);
      const problem = column.write!(record, text);
      if (problem) problems.push(problem);
    });
    for (const column of needed) if (!filled.has(column)) problems.push(`falta preencher ${column.caption}`);
    return [{ line: index + firstLine, record, problems }];
  });
}

/** Joins problems into one sentence: "o CPF …; a UF …". */
export const problemText = (problems: readonly string[]): string =>
  `${problems.join("; ").replace(/^./, (letter) => letter.toUpperCase())}.`;
