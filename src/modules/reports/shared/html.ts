/** A document as a page: for the screen in one long sheet, for paper with header and footer on every page. */
import type { Column, Line, Node, PrintDocument } from "../document.ts";
import { escapeXml } from "./escape.ts";
import { drawBarcode, drawChart, drawQrcode, type Drawing } from "./graphics.ts";
import { isRoll, type Page, type Style } from "./layout.ts";

/** Sizes of paper, in millimetres. */
export const paper: Record<string, { width: number; height?: number; margin: number }> = {
  A4: { width: 210, height: 297, margin: 10 },
  A5: { width: 148, height: 210, margin: 8 },
  "80mm": { width: 80, margin: 4 },
  "58mm": { width: 58, margin: 3 },
};

/**
 * An unknown size falls back to A4. A roll has no height, so `landscape` leaves it as it is; A4
 * turned gives 297 by 210.
 */
export function sheetOf({ size = "A4", landscape }: Page) {
  const { width, height, margin } = paper[size] ?? paper.A4!;
  return landscape && height ? { width: height, height: width, margin } : { width, height, margin };
}

/**
 * Keyed by the node object itself, so the nodes written later must be the very ones that were
 * visited; a copy would find no drawing.
 */
type Drawings = Map<Node, Drawing>;

/** Draws the codes and charts; their libraries come when a document has one. */
export async function drawAll(document: PrintDocument): Promise<Drawings> {
  const drawings: Drawings = new Map();
  const visit = async (nodes: Node[]): Promise<void> => {
    for (const node of nodes) {
      if (node.kind === "code")
        drawings.set(node, await (node.type === "qrcode" ? drawQrcode : drawBarcode)(node.value));
      else if (node.kind === "chart") drawings.set(node, drawChart(node.chart));
      else if (node.kind === "group") await visit(node.nodes);
      else if (node.kind === "columns") for (const { nodes: inner } of node.cells) await visit(inner);
    }
  };
  for (const part of [document.header, document.content, document.footer]) await visit(part);
  return drawings;
}

/**
 * Escapes first, since the other order would turn the inserted line breaks into visible text.
 */
const textOf = (text: string) => escapeXml(text).replaceAll("\n", "<br>");

/**
 * Builds the attributes with a leading space, ready to follow a tag name. Unset, zero and false
 * members leave no rule: bold with size 12 gives `font-weight:700;font-size:12pt`.
 */
function attributes({ bold, italic, size, align, color, space, box }: Style, name: string, more = ""): string {
  const rules = [
    bold && "font-weight:700",
    italic && "font-style:italic",
    size && `font-size:${size}pt`,
    align && align !== "left" && `text-align:${align}`,
    color && `color:${color}`,
    space && `margin-top:${space}mm`,
    more,
  ].filter(Boolean);
  return ` class="${name}${box ? " box" : ""}"${rules.length ? ` style="${rules.join(";")}"` : ""}`;
}

/** Each cell says it itself: a rule by position would be tried on every cell of thousands of rows. */
const sideOf = ({ align }: Column) => (align === "right" ? ' class="r"' : align === "center" ? ' class="m"' : "");

/**
 * A line becomes one table row, a total sometimes two. `sides` is worked out once per table and
 * looked up by column index. Levels stop at 3, the deepest that the style sheet indents.
 */
function writeLine(line: Line, columns: Column[], sides: string[]): string {
  if (line.kind === "group") {
    return `<tr class="g l${Math.min(line.level, 3)}"><th colspan="${columns.length}">${textOf(line.text)}</th></tr>`;
  }
  if (line.kind === "row")
    return `<tr>${line.cells.map(({ text }, index) => `<td${sides[index]}>${textOf(text)}</td>`).join("")}</tr>`;
  // A total's caption spans the columns before its first sum: with sums in the third and fourth of
  // four columns, `first` is 2, so a caption of two columns is followed by two cells. A gap
  // between sums becomes an empty cell, which keeps the later ones under their columns.
  const first = line.cells.findIndex(Boolean);
  const head = first > 0 ? `<th colspan="${first}">${textOf(line.text)}</th>` : "";
  const cells = line.cells.slice(Math.max(first, 0)).map((cell) => `<td>${cell ? textOf(cell.text) : ""}</td>`);
  // If the first column holds the sum, its caption gets a line of its own.
  const words = first === 0 ? `<tr class="t"><th colspan="${columns.length}">${textOf(line.text)}</th></tr>` : "";
  return `${words}<tr class="t">${head}${cells.join("")}</tr>`;
}

/** Rows per block; the browser does not render blocks that are out of sight. */
const CHUNK = 100;

/**
 * For paper, or up to 300 rows, the result is a single table, whose head the browser can repeat on
 * each page. A longer one on screen is cut into tables of 100 rows: 301 rows give four, the last
 * with one row.
 */
function writeTable(node: Node & { kind: "table" }, forPaper: boolean): string {
  const { columns, lines, ruled, style } = node;
  // Widths are shares of 1, so 0.25 becomes 25.00%. The parts of a split table all get the same
  // ones; with the fixed table layout this keeps their columns in line.
  const widths = columns.map(({ width }) => `<col style="width:${(width * 100).toFixed(2)}%">`).join("");
  const sides = columns.map(sideOf);
  const hasHead = columns.some(({ title }) => title);
  const head = hasHead
    ? `<thead><tr>${columns.map(({ title }, index) => `<th${sides[index]}>${textOf(title)}</th>`).join("")}</tr></thead>`
    : "";
  const name = `t${ruled ? " ruled" : ""}`;
  const body = lines.map((line) => writeLine(line, columns, sides));
  if (forPaper || body.length <= 3 * CHUNK) {
    return `<table${attributes(style, name)}><colgroup>${widths}</colgroup>${head}<tbody>${body.join("")}</tbody></table>`;
  }
  const chunks: string[] = [];
  for (let start = 0; start < body.length; start += CHUNK) {
    const rows = body.slice(start, start + CHUNK);
    chunks.push(
      `<div class="chunk"><table class="${name}"><colgroup>${widths}</colgroup><tbody>${rows.join("")}</tbody></table></div>`,
    );
  }
  // The captions stand in a table of their own, so that they can stay at the top while the blocks
  // scroll by.
  const caption = head && `<table class="${name} captions"><colgroup>${widths}</colgroup>${head}</table>`;
  return `<div${attributes(style, "long")}>${caption}${chunks.join("")}</div>`;
}

interface Writer {
  drawings: Drawings;
  forPaper: boolean;
}

/**
 * Calls itself for what groups and columns hold, handing the same `writer` down. It is
 * synchronous, so codes and charts must have been drawn beforehand and are only looked up here.
 */
function writeNode(node: Node, writer: Writer): string {
  const { style } = node;
  const inside = (nodes: Node[]) => nodes.map((inner) => writeNode(inner, writer)).join("");
  switch (node.kind) {
    case "text": {
      const label = node.label ? `<small>${textOf(node.label)}</small>` : "";
      // An empty line keeps its height.
      return `<p${attributes(style, "p")}>${label}${textOf(node.text) || "&nbsp;"}</p>`;
    }
    case "group":
      return `<div${attributes(style, "d")}>${inside(node.nodes)}</div>`;
    case "columns": {
      // Widths act as shares on a basis of zero: 2 beside 1 grows twice as much, whatever the
      // contents.
      const cells = node.cells.map(({ width, nodes }) => `<div style="flex:${width} 1 0">${inside(nodes)}</div>`);
      return `<div${attributes(style, "c")}>${cells.join("")}</div>`;
    }
    case "table":
      return writeTable(node, writer.forPaper);
    case "image": {
      const size = [node.width && `width:${Number(node.width)}mm`, node.height && `height:${Number(node.height)}mm`]
        .filter(Boolean)
        .join(";");
      return `<div${attributes(style, "i")}><img src="${escapeXml(node.source)}" alt="" style="${size}"></div>`;
    }
    case "code": {
      // Without a usable size a QR code is 30 mm wide and a bar code 60 by 12; a QR code gets no
      // height rule.
      const width = Number(node.width) || (node.type === "qrcode" ? 30 : 60);
      const height = node.type === "barcode" ? `;height:${Number(node.height) || 12}mm` : "";
      return `<div${attributes(style, "i code")}><span style="width:${width}mm${height}">${writer.drawings.get(node)?.svg ?? ""}</span></div>`;
    }
    case "chart": {
      const title = node.chart.title ? `<h2>${textOf(node.chart.title)}</h2>` : "";
      return `<div${attributes(style, "chart")}>${title}${writer.drawings.get(node)?.svg ?? ""}</div>`;
    }
    case "card":
      return `<div${attributes(style, "card")}><small>${textOf(node.title)}</small><b>${textOf(node.value)}</b></div>`;
    case "line":
      return `<hr${attributes(style, node.dashed ? "dashed" : "line")}>`;
    case "pageBreak":
      return '<div class="break"></div>';
  }
}

/**
 * Shared by screen and paper. Class `t` marks a table and, on a row inside it, a total, hence the
 * selectors `.t .t`. Framed column rows that follow each other drop the upper border, which would
 * otherwise be doubled. The last rule asks the browser not to split rows, texts and pictures
 * between pages.
 */
const base = `
*{box-sizing:border-box}html{-webkit-print-color-adjust:exact;print-color-adjust:exact}
body{margin:0;color:#111;background:#fff;font-family:Roboto,"Helvetica Neue",Arial,sans-serif;line-height:1.3}
p{margin:0;overflow-wrap:anywhere}p small,.card small{display:block;font-size:.72em;font-weight:400;color:#555}
.box{border:.25mm solid #444;padding:1mm 1.5mm}
.c{display:flex;gap:2mm}.c>div{min-width:0}
.c.box{padding:0;gap:0}.c.box>div{padding:1mm 1.5mm}.c.box>div+div{border-left:.25mm solid #444}.c.box+.c.box{border-top:0}
table.t{width:100%;border-collapse:collapse;table-layout:fixed;margin-top:1.5mm}
.t th,.t td{padding:.7mm 1mm;vertical-align:top;text-align:left;overflow-wrap:anywhere}
.t thead th{border-bottom:.3mm solid #444;font-weight:700;vertical-align:bottom}
.ruled tbody tr{border-bottom:.1mm solid #ddd}
.t .g th{padding-top:2mm;font-weight:700}.t .l2 th{padding-left:4mm}.t .l3 th{padding-left:7mm}
.t .t th,.t .t td{font-weight:700;border-top:.2mm solid #444}
.t .t td{text-align:right}
img{max-width:100%;object-fit:contain}.i span{display:inline-block;max-width:100%}.i svg{display:block;width:100%;height:100%}
.chart{margin-top:4mm}.chart svg{display:block;width:100%;max-width:150mm;height:auto}.chart h2{margin:0 0 2mm;font-size:1.1em}
.card{border:.25mm solid #ccc;border-radius:1.5mm;padding:2mm 3mm}.card b{display:block;font-size:1.6em}
hr{border:0;border-top:.25mm solid #444;margin:1.2mm 0}hr.dashed{border-top-style:dashed}
.t .r{text-align:right}.t .m{text-align:center}
tr,.p,.c,.i,.card,.chart{break-inside:avoid}`;

const onPaper = `thead{display:table-header-group}.break{break-after:page}
.sheet{width:100%;border-collapse:collapse}.sheet>*>tr>td{padding:0}
.sheet>thead{display:table-header-group}.sheet>tfoot{display:table-footer-group}`;

const onSheet = `html{background:#e5e7eb}body{margin:12px auto;box-shadow:0 1px 4px #0003}`;

/**
 * Blocks out of sight count as 520 pixels high until they have been rendered once; after that the
 * browser uses the height it remembers.
 */
const onScreen = `.break{border-top:1px dashed #999;margin:6mm 0}
.long{margin-top:1.5mm}.long table.t{margin:0}.captions{position:sticky;top:0;z-index:1;background:#fff}
.chunk{content-visibility:auto;contain-intrinsic-size:auto 520px}`;

interface PageOptions {
  /** Header and footer on every page; else one long sheet. */
  forPaper?: boolean;
  /** Length of a roll in millimetres, once it is known. */
  length?: number;
  /** Takes the room that there is, instead of a sheet's. */
  fluid?: boolean;
}

/**
 * `fluid` is tested before the other options, so it leaves out sheet sizes and page rules.
 */
function pageRules(page: Page, { forPaper, length, fluid }: PageOptions): string {
  const { width, height, margin } = sheetOf(page);
  const fontSize = Number(page.fontSize) || (isRoll(page) ? 8.5 : 9);
  const font = `body{font-size:${fontSize}pt}`;
  if (fluid)
    return `${font}body{padding:12px}@media(max-width:700px){.c{flex-wrap:wrap}.c>div{flex-basis:220px!important}}`;
  if (!forPaper) return `${font}${onSheet}body{width:${width}mm;min-height:${height ?? 0}mm;padding:${margin}mm}`;
  if (isRoll(page)) {
    // Without a length of its own a roll would be cut at the printer's page.
    const size = length ? `size:${width}mm ${Math.ceil(length)}mm;` : "";
    // The page has no margin; the body's padding takes its place. A length of 141.2 on the 80 mm
    // roll gives a page of 80 by 142, rounded up so that the end still fits.
    return `${font}@page{${size}margin:0}body{width:${width}mm;padding:${margin}mm}`;
  }
  const numbers = '@bottom-right{content:"Página " counter(page) " de " counter(pages);font:7pt Arial;color:#666}';
  // The foot margin is 4 mm larger than the others, 14 mm on A4, where the page number stands.
  return `${font}@page{size:${width}mm ${height}mm;margin:${margin}mm ${margin}mm ${margin + 4}mm;${numbers}}`;
}

/**
 * Draws codes and charts first, then writes header, content and footer, and joins them with the
 * styles into one complete HTML document.
 */
export async function writeHtml(document: PrintDocument, options: PageOptions = {}): Promise<string> {
  const { page, title } = document;
  const forPaper = options.forPaper === true;
  const writer: Writer = { drawings: await drawAll(document), forPaper };
  const [header, content, footer] = [document.header, document.content, document.footer].map((nodes) =>
    nodes.map((node) => writeNode(node, writer)).join(""),
  );
  // Wrap everything in a table: the browser repeats its head and foot on each page.
  const repeats = forPaper && !isRoll(page) && (header || footer);
  // On screen, and on a roll, which is one long page, nothing repeats and the parts simply follow
  // each other.
  const body = repeats
    ? `<table class="sheet"><thead><tr><td>${header}</td></tr></thead><tfoot><tr><td>${footer}</td></tr></tfoot><tbody><tr><td>${content}</td></tr></tbody></table>`
    : `${header}${content}${footer}`;
  // Tells the viewer that it may make the page as large as its room.
  const sheet = forPaper || options.fluid ? "" : '<meta name="orbiva-sheet" content="1">';
  // The order matters: of equally specific rules the later one wins, as where the sheet's `body`
  // margin replaces the zero of the base.
  const style = base + (forPaper ? onPaper : onScreen) + pageRules(page, options);
  return `<!doctype html><html lang="pt-BR"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width">${sheet}<title>${escapeXml(title)}</title><style>${style}</style></head><body>${body}</body></html>`;
}
