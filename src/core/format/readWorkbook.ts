/** Rows of the first sheet of a workbook (.xlsx), each cell as the text that people see there. */
import { strFromU8, unzipSync } from "fflate";

/** Larger workbooks are refused: no list of records unpacks to so much. */
const MAX_BYTES = 300_000_000;

interface Element {
  attributes: string;
  content: string;
  from: number;
  to: number;
}

const tags = new Map<string, { opening: RegExp; closing: RegExp }>();

/** Creates the patterns once: a sheet has hundreds of thousands of cells. */
function tagsOf(name: string) {
  let known = tags.get(name);
  if (!known) {
    const [opening, closing] = [`<(?:\\w+:)?${name}\\b([^<>]*)>`, `</(?:\\w+:)?${name}>`];
    tags.set(name, (known = { opening: new RegExp(opening, "g"), closing: new RegExp(closing, "g") }));
  }
  return known;
}

/** Finds all elements of a name in linear time: each search for a closing tag goes on from the last one, and ends for good if one is missing. */
function* eachElement(xml: string, name: string): Generator<Element> {
  const { opening, closing } = tagsOf(name);
  let at = 0;
  const next = (pattern: RegExp) => {
    pattern.lastIndex = at;
    return pattern.exec(xml);
  };
  for (let found = next(opening); found; found = next(opening)) {
    const [whole, attributes = ""] = found;
    const from = found.index;
    const start = (at = from + whole.length);
    if (attributes.endsWith("/")) {
      yield { attributes: attributes.slice(0, -1), content: "", from, to: start };
      continue;
    }
    const end = next(closing);
    if (!end) return;
    at = end.index + end[0].length;
    yield { attributes, content: xml.slice(start, end.index), from, to: at };
  }
}
const elements = (xml: string, name: string) => [...eachElement(xml, name)];
const firstElement = (xml: string, name: string): Element | undefined =>
  eachElement(xml, name).next().value ?? undefined;

function without(xml: string, name: string): string {
  let rest = "";
  let at = 0;
  for (const { from, to } of eachElement(xml, name)) {
    rest += xml.slice(at, from);
    at = to;
  }
  return at ? rest + xml.slice(at) : xml;
}

const attribute = (attributes: string, name: string) => new RegExp(`(?:^|\\s)${name}="([^"]*)"`).exec(attributes)?.[1];

const names: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };
const decode = (text: string) =>
  text.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (whole, hex?: string, digits?: string, name?: string) =>
    name ? (names[name] ?? whole) : String.fromCodePoint(hex ? parseInt(hex, 16) : Number(digits)),
  );

/** The text of a string item, whose parts may be formatted differently. */
const textOf = (xml: string) =>
  elements(without(xml, "rPh"), "t")
    .map(({ content }) => decode(content))
    .join("");

/** How a cell's style formats its number. A number is the length of a code with leading zeros: 7 under "000" is 007. */
type Kind = "date" | "percent" | number | undefined;

function kindOfFormat(id: number, code?: string): Kind {
  if (code === undefined)
    return (id >= 14 && id <= 22) || (id >= 45 && id <= 47) ? "date" : id === 9 || id === 10 ? "percent" : undefined;
  const bare = code.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, "").split(";")[0]!;
  if (/^0{2,}$/.test(bare)) return bare.length;
  return /[dmyhs]/i.test(bare) && !/[0#]/.test(bare) ? "date" : bare.includes("%") ? "percent" : undefined;
}

function stylesOf(xml: string): Kind[] {
  const codes = new Map(
    elements(xml, "numFmt").map(({ attributes }) => [
      attribute(attributes, "numFmtId"),
      decode(attribute(attributes, "formatCode") ?? ""),
    ]),
  );
  const formats = firstElement(xml, "cellXfs")?.content ?? "";
  return elements(formats, "xf").map(({ attributes }) => {
    const id = attribute(attributes, "numFmtId") ?? "0";
    return kindOfFormat(Number(id), codes.get(id));
  });
}

const two = (number: number) => String(number).padStart(2, "0");

function numberText(text: string, kind: Kind, is1904: boolean): string {
  const number = Number(text);
  if (!Number.isFinite(number)) return text;
  if (kind === "date") {
    // Days since 30.12.1899, or since 1904 in books that began on a Mac.
    const date = new Date(Math.round((number + (is1904 ? 1462 : 0) - 25_569) * 86_400) * 1000);
    const time = `${two(date.getUTCHours())}:${two(date.getUTCMinutes())}`;
    if (number < 1) return time;
    const day = `${two(date.getUTCDate())}/${two(date.getUTCMonth() + 1)}/${date.getUTCFullYear()}`;
    return time === "00:00" ? day : `${day} ${time}`;
  }
  if (typeof kind === "number" && Number.isInteger(number) && number >= 0) return String(number).padStart(kind, "0");
  // Sheets show fifteen digits: 0.1 + 0.2 appears as 0,3.
  const shown = Number((kind === "percent" ? number * 100 : number).toPrecision(15));
  const plain =
    Math.abs(shown) >= 1e21 || (shown !== 0 && Math.abs(shown) < 1e-6)
      ? shown.toFixed(15).replace(/0+$/, "")
      : String(shown);
  return plain.replace(".", ",") + (kind === "percent" ? "%" : "");
}

/** Highest possible column: a malformed cell reference must not fill the memory. */
const MAX_COLUMNS = 16_384;
const MAX_ROWS = 1_048_576;

/** Column index of a cell reference: "AB12" is in column 27. */
const columnOf = (place: string) =>
  [.../^[A-Z]{0,3}/.exec(place)![0]].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1;

export class TooLong extends Error {}

/** `bytes` limits the unpacked size, `characters` the amount of text. */
export function readWorkbook(
  file: Uint8Array,
  { bytes = MAX_BYTES, characters = Infinity }: { bytes?: number; characters?: number } = {},
): string[][] {
  let total = 0;
  const files = unzipSync(file, {
    filter: ({ name, originalSize }) => {
      if (!/\.(xml|rels)$/.test(name) || /\/(theme|drawings|charts)\//.test(name)) return false;
      total += originalSize;
      if (total > bytes) throw new TooLong("A planilha é grande demais. Salve só a lista, como CSV.");
      return true;
    },
  });
  const read = (name: string) => (files[name] ? strFromU8(files[name]) : "");
  const book = read("xl/workbook.xml");
  const sheets = elements(book, "sheet").map(({ attributes }) => attributes);
  const first = sheets.find((sheet) => !/hidden/i.test(attribute(sheet, "state") ?? "")) ?? sheets[0];
  if (!first) throw new Error("O arquivo não é uma planilha do Excel.");
  const relation = elements(read("xl/_rels/workbook.xml.rels"), "Relationship").find(
    ({ attributes }) => attribute(attributes, "Id") === attribute(first, "(?:\\w+:)?id"),
  );
  const target = attribute(relation?.attributes ?? "", "Target") ?? "worksheets/sheet1.xml";
  const sheet = read(target.startsWith("/") ? target.slice(1) : `xl/${target}`);
  // Read the texts only as far as cells use them: the file holds those of all sheets.
  const texts = eachElement(read("xl/sharedStrings.xml"), "si");
  const shared: string[] = [];
  const sharedText = (place: number) => {
    while (shared.length <= place) {
      const { value, done } = texts.next();
      if (done) break;
      shared.push(value.content);
    }
    return textOf(shared[place] ?? "");
  };
  const styles = stylesOf(read("xl/styles.xml"));
  const is1904 = /date1904="(1|true)"/.test(book);

  const rows: string[][] = [];
  let length = 0;
  for (const { attributes, content } of eachElement(sheet, "row")) {
    const row: string[] = [];
    for (const cell of eachElement(content, "c")) {
      const place = attribute(cell.attributes, "r");
      const at = place ? columnOf(place) : row.length;
      if (at >= MAX_COLUMNS) continue;
      while (row.length < at) row.push("");
      const type = attribute(cell.attributes, "t") ?? "n";
      const value = decode(firstElement(cell.content, "v")?.content ?? "");
      if (type === "inlineStr") row[at] = textOf(cell.content);
      else if (type === "s") row[at] = sharedText(Number(value));
      else if (type === "b") row[at] = value === "1" ? "Sim" : "Não";
      else if (type === "n")
        row[at] = value && numberText(value, styles[Number(attribute(cell.attributes, "s") ?? 0)], is1904);
      else row[at] = type === "e" ? "" : value;
      length += row[at]!.length;
      if (length + row.length > characters) throw new TooLong("A planilha é grande demais. Envie uma parte dela.");
    }
    // Keep empty rows, so that errors name the line that the sheet shows.
    const line = Math.min(Number(attribute(attributes, "r")) || rows.length + 1, MAX_ROWS);
    while (rows.length < line - 1) rows.push([]);
    rows.push(row);
    length += row.length + 1;
    if (length > characters) throw new TooLong("A planilha é grande demais. Envie uma parte dela.");
  }
  return rows;
}
