/** Label pages: HTML with a few actions, filled with label rows. Nothing else of a template is run here. */
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { escapeHtml } from "../../core/pages.ts";

type Row = JsonObject;
/** "." and the names that ranges give. */
type Scope = Record<string, unknown>;
type Part = (scope: Scope) => string;

/** The rows in lines of so many labels. */
export function inLines<T>(rows: readonly T[], columns: number): T[][] {
  const size = Math.max(1, Math.trunc(columns) || 1);
  return Array.from({ length: Math.ceil(rows.length / size) }, (_, line) => rows.slice(line * size, (line + 1) * size));
}

function valueOf(scope: Scope, name: string, key: string): unknown {
  const row = scope[name];
  // Only what the row holds itself: "constructor" is no key of a label.
  return typeof row === "object" && row !== null && Object.hasOwn(row, key) ? (row as Row)[key] : "";
}

const money = (value: unknown) => (typeof value === "string" && !/^-?\d+(\.\d+)?$/.test(value) ? value : formataDinheiro(value));

/** Reads "{{ … }}" up to the end of the range it stands in. */
function compile(tokens: string[], isInside: boolean): Part {
  const parts: Part[] = [];
  for (let token = tokens.shift(); token !== undefined; token = tokens.shift()) {
    const text = token;
    const action = /^\{\{-?\s*([^]*?)\s*-?\}\}$/.exec(text)?.[1];
    if (action === undefined) {
      parts.push(() => text);
      continue;
    }
    if (action === "end") {
      if (!isInside) throw invalid('O modelo tem um "end" a mais.', "template");
      return (scope) => parts.map((part) => part(scope)).join("");
    }
    const range = /^range\s+(?:(?:\$\w+\s*,\s*)?(\$\w+)\s*:=\s*)?(\.|\$\w+)$/.exec(action);
    const value = /^(formatDinheiro\s+)?(\$\w+)\.(\w+)$/.exec(action);
    if (range) {
      const [, name = ".", list] = range;
      const body = compile(tokens, true);
      parts.push((scope) => {
        const items = scope[list];
        return Array.isArray(items) ? items.map((item) => body({ ...scope, ".": item, [name]: item })).join("") : "";
      });
    } else if (value) {
      const [, isMoney, name, key] = value;
      parts.push((scope) => {
        const found = valueOf(scope, name, key);
        return escapeHtml(String((isMoney ? money(found) : found) ?? ""));
      });
    } else throw invalid(`O modelo usa "${action}", que não existe. Ele conhece range, end, $etq.Campo e formatDinheiro.`, "template");
  }
  if (isInside) throw invalid('Falta um "end" no modelo.', "template");
  return (scope) => parts.map((part) => part(scope)).join("");
}

export const fillTemplate = (template: string, rows: readonly Row[], columns: number): string =>
  compile(template.split(/(\{\{[^]*?\}\})/), false)({ ".": inLines(rows, columns) });
