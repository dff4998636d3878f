import { escapeHtml } from "@/core/format/html";

/** Banks with a mark of their own: its letters and colours. */
const banks: Record<string, [letters: string, ground: string, ink: string]> = {
  "001": ["BB", "#f9dd16", "#1c3f94"],
  "033": ["S", "#cc0000", "#ffffff"],
  "104": ["CX", "#005ca9", "#ffffff"],
  "237": ["B", "#cc092f", "#ffffff"],
  "341": ["I", "#ec7000", "#ffffff"],
  "748": ["SI", "#3fa110", "#ffffff"],
  "756": ["SC", "#003641", "#ffffff"],
};

/** A grid cell that shows a bank by its code, with a text beside it. */
export function bancoIcone(code: unknown, text: unknown = "", tooltip: unknown = ""): string {
  const key = String(code ?? "").padStart(3, "0");
  const mark = Object.hasOwn(banks, key) ? banks[key] : undefined;
  const words = escapeHtml(text);
  if (!mark) return words ? `<span>${words}</span>` : "<span></span>";
  const [letters, ground, ink] = mark;
  const box = `display:inline-grid;place-items:center;flex:none;width:20px;height:20px;border:1px solid rgb(0 0 0 / 12%);border-radius:4px;background:${ground};color:${ink};font:700 9px/1 system-ui`;
  return `<span title="${escapeHtml(tooltip)}" style="display:inline-flex;gap:6px;align-items:center;max-width:100%"><span style="${box}" aria-hidden="true">${letters}</span><span style="overflow:hidden;text-overflow:ellipsis;white-space:nowrap">${words}</span></span>`;
}
