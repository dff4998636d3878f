/** What is to be shown or printed, told apart by its content: a finished page, or a layout with its data. */
import { buildDocument, openData, type PrintDocument } from "../document.ts";
import { type Brand, brandLayout } from "./brand.ts";
import { escapeXml } from "./escape.ts";
import { LayoutError, readLayout } from "./layout.ts";
import { fill, inMeasure, isEmpty, readValue, type Scope } from "./values.ts";

export type Print = { kind: "page"; html: string } | { kind: "document"; document: PrintDocument };

const isMarkup = (text: unknown): text is string =>
  typeof text === "string" && /^\s*<(!doctype|!--|\??[a-z])/i.test(text);

const MARK = /\{([#^/])([\p{L}\d_.$-]+)\}/gu;
const DEEPEST = 50;

type Piece = string | { path: string; isElse: boolean; inner: Piece[] };

/** Reads a page once, from its beginning to its end. A section ends at the first mark that names its end. */
function readPage(template: string): Piece[] {
  const marks = [...template.matchAll(MARK)].map(({ 0: whole, 1: kind, 2: path = "", index }) => ({
    kind,
    path,
    index,
    end: index + whole.length,
  }));
  const next = new Map<string, number>();
  // For each opening mark the place of its closing one, searched backwards.
  const ends = marks.map(() => -1);
  for (let place = marks.length - 1; place >= 0; place--) {
    const { kind, path } = marks[place]!;
    if (kind === "/") next.set(path, place);
    else ends[place] = next.get(path) ?? -1;
  }
  const read = (first: number, last: number, start: number, end: number, depth: number): Piece[] => {
    if (depth > DEEPEST) throw new LayoutError(`O modelo tem mais de ${DEEPEST} listas uma dentro da outra.`);
    const pieces: Piece[] = [];
    let text = start;
    for (let place = first; place < last; place++) {
      const close = ends[place]!;
      if (close < 0 || close >= last) continue;
      const { kind, path, index, end: inside } = marks[place]!;
      pieces.push(template.slice(text, index), {
        path,
        isElse: kind === "^",
        inner: read(place + 1, close, inside, marks[close]!.index, depth + 1),
      });
      text = marks[close]!.end;
      place = close;
    }
    pieces.push(template.slice(text, end));
    return pieces;
  };
  return read(0, marks.length, 0, template.length, 0);
}

function writePage(pieces: readonly Piece[], scope: Scope): string {
  let page = "";
  for (const piece of pieces) {
    if (typeof piece === "string") {
      page += fill(piece, scope, escapeXml);
      continue;
    }
    const { path, isElse, inner } = piece;
    const value = readValue(path, scope);
    const entries = isEmpty(value) ? [] : Array.isArray(value) ? value : [value];
    if (isElse) page += entries.length ? "" : writePage(inner, scope);
    else entries.forEach((entry, i) => (page += writePage(inner, { value: entry, outer: scope, position: i + 1 })));
  }
  return page;
}

/** A page with places: "{#itens}…{/itens}" repeats for each entry, "{^itens}…{/itens}" stands there without any. */
const fillPage = (template: string, scope: Scope): string => writePage(readPage(template), scope);

export function parseData(data: unknown): unknown {
  if (typeof data !== "string") return data;
  return data.trim() ? JSON.parse(data) : {};
}

interface PrintInput {
  /** The layout, as blocks or as a page. */
  template?: string;
  /** JSON text, an object, or a finished page. */
  data?: unknown;
  title?: string;
  /** What the data leave open: the company, the title and the filter. */
  defaults?: Record<string, unknown>;
  /** The system's name, as layouts show it in their footer. */
  brand?: Brand;
}

/** Nothing when there is no layout, neither given nor in the data. */
export function openPrint({
  template = "",
  data,
  title = "",
  defaults = {},
  brand = {},
}: PrintInput): Print | undefined {
  if (isMarkup(data)) return { kind: "page", html: data };
  const given = parseData(data);
  const values = Array.isArray(given) ? { ...defaults, data: given } : { ...defaults, ...(given as object) };
  // Print data without a report key bring their layout along.
  const own = (values as { template?: unknown }).template;
  const bare = template || (typeof own === "object" && own ? JSON.stringify(own) : typeof own === "string" ? own : "");
  if (!bare) return undefined;
  const layout = brandLayout(bare, brand);
  return inMeasure(values, () =>
    isMarkup(layout)
      ? { kind: "page", html: fillPage(layout, openData(values)) }
      : { kind: "document", document: buildDocument(readLayout(layout), values, title) },
  );
}
