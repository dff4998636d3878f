/** Fills label templates: HTML with a few allowed actions. No other code in a template is run. */
import { inLists } from "../../../src/core/format/lists.ts";
import { unitPriceText } from "../../../src/core/format/numbers.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { escapeHtml } from "../../core/pages.ts";

type Row = JsonObject;
/** Variables of a template: "." and the names given by ranges. */
type Scope = Record<string, unknown>;
/**
 * A compiled piece of a template. It is parsed once and then run with the variables of each
 * repetition.
 */
type Part = (scope: Scope) => string;

/** Splits the rows into lines of so many labels. */
const inLines = <T>(rows: readonly T[], columns: number): T[][] => inLists(rows, Math.max(1, Math.trunc(columns) || 1));

/**
 * An unknown variable or field gives an empty text instead of an error, so a label with a missing
 * value still prints.
 */
function valueOf(scope: Scope, name: string, key: string): unknown {
  const row = scope[name];
  // Only own members, so that "constructor" and the like are not accessible.
  return typeof row === "object" && row !== null && Object.hasOwn(row, key) ? (row as Row)[key] : "";
}

/**
 * Text that is no plain decimal number, such as "R$ 32,90", passes unchanged, since it is already
 * formatted. Numbers and texts such as "32.9" are formatted.
 */
const money = (value: unknown) =>
  typeof value === "string" && !/^-?\d+(\.\d+)?$/.test(value) ? value : unitPriceText(value);

/** Splits a template into texts and "{{ … }}" actions. */
function tokensOf(template: string): { text: string; action?: string }[] {
  const tokens: { text: string; action?: string }[] = [];
  for (let place = 0; place < template.length;) {
    const start = template.indexOf("{{", place);
    // A "{{" that is never closed is no action: the rest of the template, braces included, becomes
    // text.
    const end = start < 0 ? -1 : template.indexOf("}}", start + 2);
    tokens.push({ text: template.slice(place, end < 0 ? undefined : start) });
    if (end < 0) break;
    const text = template.slice(start + 2, end);
    // Hyphens at the edges are dropped, so "{{- end -}}" reads as "end". The blanks around the
    // action stay in the text.
    tokens.push({ text, action: text.replace(/^-/, "").replace(/-$/, "").trim() });
    place = end + 2;
  }
  return tokens;
}

/**
 * Accepts "range .", "range $linha := ." and "range $i, $etq := $linha". The name of the index is
 * allowed but not captured, so it gets no value.
 */
const RANGE = /^range\s+(?:(?:\$\w+\s*,\s*)?(\$\w+)\s*:=\s*)?(\.|\$\w+)$/;
const VALUE = /^(formatDinheiro\s+)?(\$\w+)\.(\w+)$/;
const LONGEST = 200;
const DEEPEST = 20;

const tooMuch = () =>
  invalid("O modelo repete demais as etiquetas. Confira os comandos range dentro de outros.", "template");

/** Limit of parts on a page, plus some for each label. */
const MOST = 100_000;
const MOST_OF_EACH = 500;

export function fillTemplate(template: string, rows: readonly Row[], columns: number): string {
  const tokens = tokensOf(template);
  // Budget shared by the whole page: ten labels give 100,000 + 10 × 500 = 105,000. Nested ranges
  // multiply their repetitions, and this stops them.
  let left = MOST + MOST_OF_EACH * rows.length;
  let place = 0;
  const write = (parts: readonly Part[], scope: Scope): string => {
    // Charged before the parts run, so that a runaway template stops early. Long text costs extra
    // below, one unit for each 1000 characters.
    left -= 1 + parts.length;
    if (left < 0) throw tooMuch();
    let text = "";
    for (const part of parts) text += part(scope);
    left -= text.length / 1000;
    return text;
  };
  /** Parses up to the end of the current range. */
  const compile = (depth: number): Part[] => {
    if (depth > DEEPEST) throw tooMuch();
    const parts: Part[] = [];
    while (place < tokens.length) {
      // The position is shared by all levels. An inner call reads up to and including its "end",
      // and the outer one goes on right behind it.
      const { text, action } = tokens[place++]!;
      // Compares with undefined because an empty "{{}}" has an empty action, which must be refused
      // and not printed.
      if (action === undefined) {
        parts.push(() => text);
        continue;
      }
      if (action === "end") {
        if (!depth) throw invalid('O modelo tem um "end" a mais.', "template");
        return parts;
      }
      const isShort = action.length <= LONGEST;
      const range = isShort && RANGE.exec(action);
      const value = isShort && VALUE.exec(action);
      if (range) {
        const [, name = ".", list] = range;
        const body = compile(depth + 1);
        parts.push((scope) => {
          // Anything but a list prints nothing. Each item is reachable as "." and by its name,
          // while outer variables stay visible.
          const items = scope[list];
          return Array.isArray(items)
            ? items.map((item) => write(body, { ...scope, ".": item, [name]: item })).join("")
            : "";
        });
      } else if (value) {
        const [, isMoney, name, key] = value;
        parts.push((scope) => {
          const found = valueOf(scope, name, key);
          // Escaping comes last, after formatting, so that no value can add markup to the page.
          return escapeHtml(String((isMoney ? money(found) : found) ?? ""));
        });
      } else
        throw invalid(
          `O modelo usa "${action.slice(0, LONGEST)}", que não existe. Ele conhece range, end, $etq.Campo e formatDinheiro.`,
          "template",
        );
    }
    if (depth) throw invalid('Falta um "end" no modelo.', "template");
    return parts;
  };
  // At the start "." holds lines, not labels: 7 rows in 3 columns give lines of 3, 3 and 1. A
  // template therefore needs one range over the lines and another over the labels of each line.
  return write(compile(0), { ".": inLines(rows, columns) });
}
