import { luminance, type Rgb } from "@/core/brand/accent";
import { quantityText } from "@/core/format/numbers";
import { escapeHtml } from "@/core/format/html";
import { isColor } from "@/core/tags/entries";

const DIMMED = "var(--app-color-text-dimmed)";
const NOTHING = `<span style="color:${DIMMED}">-</span>`;

type Item = Record<string, unknown> & { quantidade?: unknown };

/** The items of a record in one cell: three lines, then how many more there are. */
export function renderItemLinesHtml<Entry extends object>(
  items: readonly Entry[] | null | undefined,
  nameOf: (item: Entry) => unknown = (item) => (item as Item).nome,
): string {
  if (!items?.length) return NOTHING;
  const lines = items.slice(0, 3).map((item) => {
    const quantity = Number((item as Item).quantidade ?? 0);
    const count = quantity > 1 ? `${quantityText(quantity)}x ` : "";
    return `<span style="overflow:hidden;font-size:11px;color:var(--app-color-text);text-overflow:ellipsis">${count}${escapeHtml(nameOf(item))}</span>`;
  });
  const others = items.length - lines.length;
  if (others > 0)
    lines.push(`<span style="font-size:10px;color:${DIMMED}">+${others} ${others === 1 ? "item" : "itens"}</span>`);
  return `<span style="display:inline-flex;flex-direction:column;gap:2px;max-width:100%;line-height:1.2;vertical-align:middle">${lines.join("")}</span>`;
}

/** Text colour that can be read on a colour ("#rgb" or "#rrggbb"): dark on light ones, light on dark ones. */
function readableColor(background: string): string {
  const digits = background.replace(/^#([\da-f])([\da-f])([\da-f])[\da-f]?$/i, "#$1$1$2$2$3$3").slice(1, 7);
  const rgb = [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16)) as Rgb;
  return luminance(rgb) > 0.26 ? "#1b2631" : "#ffffff";
}

interface ChipOptions {
  /** Number of chips before "+n". */
  max?: number;
  mono?: boolean;
  /** Changes the shown text at the end. */
  wrap?: (text: string) => string;
}

interface Chip {
  text: string;
  color: string;
}

function toChip(entry: unknown): Chip {
  if (!entry || typeof entry !== "object") return { text: String(entry ?? "").trim(), color: "" };
  const { value, name, color } = entry as Record<string, unknown>;
  const tone = String(color ?? "").trim();
  // Accept only a valid colour, since it is put into a style attribute.
  return { text: String(value || name || "").trim(), color: isColor(tone) ? tone : "" };
}

/** A list of texts or coloured entries as pills, in one cell. */
export function renderChipsHtml(
  entries: readonly unknown[] | null | undefined,
  { max = 4, mono = false, wrap = (text) => text }: ChipOptions = {},
): string {
  const chips = (entries ?? []).map(toChip).filter(({ text }) => text);
  if (!chips.length) return NOTHING;
  const pill = "padding:1px 8px;border-radius:10px;font-size:11px;font-weight:600;line-height:16px;white-space:nowrap";
  const font = mono ? ";font-family:var(--app-font-mono, ui-monospace, monospace)" : "";
  const shown = chips.slice(0, max).map(({ text, color }) => {
    const colors = color
      ? `border:1px solid ${color};background:${color};color:${readableColor(color)}`
      : "border:1px solid var(--app-color-primary-border);background:var(--app-color-primary-bg);color:var(--app-color-primary-text)";
    return `<span style="${pill}${font};${colors}">${escapeHtml(wrap(text))}</span>`;
  });
  const others = chips.slice(max);
  if (others.length) {
    const names = escapeHtml(others.map(({ text }) => text).join(", "));
    shown.push(
      `<span title="${names}" style="${pill};border:1px dashed var(--app-color-border);color:var(--app-color-text-secondary)">+${others.length}</span>`,
    );
  }
  return `<span style="display:inline-flex;flex-wrap:wrap;gap:4px">${shown.join("")}</span>`;
}
