/** What is to be shown or printed, told apart by its content: a finished page, or a layout with its data. */
import { buildDocument, openData, type PrintDocument } from "../document.ts";
import { escapeXml } from "./escape.ts";
import { readLayout } from "./layout.ts";
import { fill, isEmpty, readValue, type Scope } from "./values.ts";

export type Print = { kind: "page"; html: string } | { kind: "document"; document: PrintDocument };

const isMarkup = (text: unknown): text is string => typeof text === "string" && /^\s*<(!doctype|!--|\??[a-z])/i.test(text);

const SECTION = /\{([#^])([\p{L}\d_.$-]+)\}([\s\S]*?)\{\/\2\}/gu;

/** A page with places: "{#itens}…{/itens}" repeats for each entry, "{^itens}…{/itens}" stands there without any. */
export function fillPage(template: string, scope: Scope): string {
  let page = "";
  let end = 0;
  for (const { 0: whole, 1: kind, 2: path = "", 3: inner = "", index } of template.matchAll(SECTION)) {
    const value = readValue(path, scope);
    const entries = isEmpty(value) ? [] : Array.isArray(value) ? value : [value];
    page += fill(template.slice(end, index), scope, escapeXml);
    if (kind === "^") page += entries.length ? "" : fillPage(inner, scope);
    else page += entries.map((entry, i) => fillPage(inner, { value: entry, outer: scope, position: i + 1 })).join("");
    end = index + whole.length;
  }
  return page + fill(template.slice(end), scope, escapeXml);
}

export function parseData(data: unknown): unknown {
  if (typeof data !== "string") return data;
  return data.trim() ? JSON.parse(data) : {};
}

export interface PrintInput {
  /** The layout, as blocks or as a page. */
  template?: string;
  /** JSON text, an object, or a finished page. */
  data?: unknown;
  title?: string;
  /** What the data leave open: the company, the title and the filter. */
  defaults?: Record<string, unknown>;
}

/** Nothing when there is no layout, neither given nor in the data. */
export function openPrint({ template = "", data, title = "", defaults = {} }: PrintInput): Print | undefined {
  if (isMarkup(data)) return { kind: "page", html: data };
  const given = parseData(data);
  const values = Array.isArray(given) ? { ...defaults, data: given } : { ...defaults, ...(given as object) };
  // Print data without a report key bring their layout along.
  const own = (values as { template?: unknown }).template;
  const layout = template || (typeof own === "object" && own ? JSON.stringify(own) : typeof own === "string" ? own : "");
  if (!layout) return undefined;
  if (isMarkup(layout)) return { kind: "page", html: fillPage(layout, openData(values)) };
  return { kind: "document", document: buildDocument(readLayout(layout), values, title) };
}

/** The name under which a printed fiscal document is offered: its kind and its access key; nothing without a key. */
export const nomeArquivoPorChave = (key: string | null | undefined, label: string): string => {
  const chave = (key ?? "").replace(/[^\dA-Za-z]/g, "");
  return chave && `${label}-${chave}`;
};
