/** A document as the description of a PDF file. Client and gateway each bring the library in their own way. */
import type { Alignment, Content, createPdf, TableCell, TableLayout } from "pdfmake";
import type { Column, Line, Node, PrintDocument } from "../document.ts";
import type { Drawing } from "./graphics.ts";
import { drawAll, sheetOf } from "./html.ts";
import { isRoll, type Style } from "./layout.ts";

export type PdfDefinition = Parameters<typeof createPdf>[0];

/** Makes the file of a description. */
type PdfMaker = (definition: PdfDefinition) => Promise<Uint8Array>;

interface PdfOptions {
  /**
   * On paper of a fixed height writePdf calls this up to three times: once each to measure a
   * header and a footer that are not empty, then for the file itself.
   */
  make: PdfMaker;
  /** The picture at an address as a data address of a PNG or JPEG; nothing when it cannot be had. */
  readImage: (source: string) => Promise<string | undefined>;
}

/** So many table rows are the most that a file is made of; more are left to the browser's print dialog. */
export const MAX_PDF_ROWS = 2000;

/**
 * Goes down into groups and columns, and counts group and total lines as rows too. Tables of 10
 * and 5 lines side by side give 15. Comparing the sum with MAX_PDF_ROWS is left to the caller.
 */
export function countRows(nodes: readonly Node[]): number {
  return nodes.reduce((sum, node) => {
    if (node.kind === "table") return sum + node.lines.length;
    if (node.kind === "group") return sum + countRows(node.nodes);
    return node.kind === "columns"
      ? sum + node.cells.reduce((inner, { nodes: own }) => inner + countRows(own), 0)
      : sum;
  }, 0);
}

/**
 * An inch is 25.4 millimetres or 72 points, so 210 millimetres become about 595.3 points.
 */
const points = (millimetres: number) => (millimetres * 72) / 25.4;

/**
 * Gathered before any node is written, since writeNode is synchronous and cannot wait for a
 * picture.
 */
interface Pictures {
  /** The width between the margins, in millimetres. */
  room: number;
  /**
   * The key is the node object itself: writeNode must get the same objects that drawAll saw, as a
   * copy would find no drawing.
   */
  drawings: Map<Node, Drawing>;
  images: Map<string, string>;
}

/**
 * Values that are unset, empty or 0 are left out, so the surrounding style applies. Space is a top
 * margin in millimetres: 2 gives about 5.7 points.
 */
const textStyle = ({ bold, italic, size, align, color, space }: Style) => ({
  ...(bold && { bold }),
  ...(italic && { italics: true }),
  ...(size && { fontSize: size }),
  ...(align && { alignment: align as Alignment }),
  ...(color && { color }),
  ...(space && { margin: [0, points(space), 0, 0] as [number, number, number, number] }),
});

/**
 * The pattern in flowing repeats this number, so both must change together.
 */
const PIECE = 2000;

/** For each line the library goes through what is left of its text: long ones are handed over in pieces. */
function flowing(text: string): { text: string } | { stack: Content[] } {
  // A piece takes up to 2000 characters and ends before white space or at the end of the text.
  // Where no such place is in reach, the second half of the pattern cuts inside the word: 4500
  // characters without a space give 2000, 2000 and 500. Blanks that would open a piece are
  // dropped, line breaks are kept.
  if (text.length <= PIECE) return { text };
  return {
    stack: (text.match(/[^]{1,2000}(?=\s|$)|[^]{1,2000}/g) ?? []).map((piece) => ({
      text: piece.replace(/^[^\S\n]+/, ""),
    })),
  };
}

/** A frame is a table of one row. */
function boxed(cells: { width: number; content: Content }[]): Content {
  const sum = cells.reduce((whole, { width }) => whole + width, 0);
  const layout: TableLayout = {
    hLineWidth: () => 0.7,
    vLineWidth: () => 0.7,
    hLineColor: () => "#444444",
    vLineColor: () => "#444444",
    paddingLeft: () => 3,
    paddingRight: () => 3,
    paddingTop: () => 2,
    paddingBottom: () => 2,
  };
  return {
    table: {
      widths: cells.map(({ width }) => `${(100 * width) / sum}%`),
      body: [cells.map(({ content }) => content as TableCell)],
    },
    layout,
  };
}

function tableRow(line: Line, columns: Column[]): TableCell[] {
  // The library expects a cell for each column even under a colSpan, so empty ones fill the
  // covered places.
  const rest = (count: number): TableCell[] => Array.from({ length: count }, () => ({}));
  if (line.kind === "row")
    return line.cells.map(({ text }, index) => ({ ...flowing(text), alignment: columns[index]!.align }));
  if (line.kind === "group") {
    const indent = (line.level - 1) * 8;
    return [
      { text: line.text, bold: true, colSpan: columns.length, margin: [indent, 4, 0, 0] },
      ...rest(columns.length - 1),
    ];
  }
  // The label spans the columns before the first filled cell: if only the third of three is
  // filled, first is 2, and the label, one filler and one cell make up the row. With no filled
  // cell findIndex gives -1, which must be lifted to 0, or slice would keep the last cell only.
  const first = Math.max(line.cells.findIndex(Boolean), 0);
  const label: TableCell[] = first ? [{ text: line.text, bold: true, colSpan: first }, ...rest(first - 1)] : [];
  return [
    ...label,
    ...line.cells.slice(first).map((cell): TableCell => ({ text: cell?.text ?? "", bold: true, alignment: "right" })),
  ];
}

function writeTable({ columns, lines, ruled, style }: Node & { kind: "table" }): Content {
  const hasHead = columns.some(({ title }) => title);
  const head = columns.map(({ title, align }): TableCell => ({ text: title, bold: true, alignment: align }));
  const body = [...(hasHead ? [head] : []), ...lines.map((line) => tableRow(line, columns))];
  // Row numbers count the head, lines do not: with a head, row 1 is lines[0]. The library also
  // asks for the edge below the last row, where there is no line, hence the optional access.
  const isTotal = (row: number) => lines[row - (hasHead ? 1 : 0)]?.kind === "total";
  return {
    ...textStyle(style),
    table: {
      headerRows: hasHead ? 1 : 0,
      dontBreakRows: true,
      widths: columns.map(({ width }) => `${100 * width}%`),
      body,
    },
    layout: {
      // Row n means the edge above row n. In a ruled table with a head, edge 0 is bare, edge 1 is
      // strong, and the later ones are thin except above a total.
      hLineWidth: (row) => ((hasHead && row === 1) || isTotal(row) ? 0.7 : ruled && row > 1 ? 0.25 : 0),
      vLineWidth: () => 0,
      hLineColor: (row) => ((hasHead && row === 1) || isTotal(row) ? "#444444" : "#dddddd"),
      paddingLeft: () => 2,
      paddingRight: () => 2,
      paddingTop: () => 1.5,
      paddingBottom: () => 1.5,
    },
  };
}

/**
 * Returns a list because a node may yield nothing, such as a picture that could not be read, or
 * two pieces, such as a chart with its title.
 */
function writeNode(node: Node, pictures: Pictures): Content[] {
  const style = textStyle(node.style);
  const inside = (nodes: Node[]): Content[] => nodes.flatMap((inner) => writeNode(inner, pictures));
  const framed = (content: Content) => (node.style.box ? boxed([{ width: 1, content }]) : content);
  const drawing = (width: number, height?: number): Content[] => {
    const { svg = "", ratio = 1 } = pictures.drawings.get(node) ?? {};
    if (!svg) return [];
    // The height follows from the width after this cut, so proportions hold: 120 wide at ratio 2
    // in a room of 72 becomes 72 by 36.
    const shown = Math.min(width, pictures.room);
    // With a height of its own the drawing must fill the box exactly; otherwise SVG would keep its
    // proportions and leave part of the box blank.
    const stretched = height ? svg.replace("<svg ", '<svg preserveAspectRatio="none" ') : svg;
    return [{ ...style, svg: stretched, width: points(shown), height: points(height ?? shown / ratio) }];
  };
  switch (node.kind) {
    case "text": {
      const label = node.label ? [{ text: `${node.label}\n`, fontSize: 6, bold: false, color: "#555555" }] : [];
      const text = node.text || " ";
      // Long text comes back from flowing as a stack, which cannot stand inside a text, so label
      // and pieces become blocks of one outer stack.
      if (text.length > PIECE) return [framed({ ...style, stack: [...label, flowing(text)] })];
      return [framed({ ...style, text: [...label, text] })];
    }
    case "group":
      return [framed({ ...style, stack: inside(node.nodes) })];
    case "columns": {
      if (node.style.box)
        return [boxed(node.cells.map(({ width, nodes }) => ({ width, content: { stack: inside(nodes) } })))];
      const sum = node.cells.reduce((whole, { width }) => whole + width, 0);
      const columns = node.cells.map(({ width, nodes }) => ({
        width: `${(100 * width) / sum}%`,
        stack: inside(nodes),
      }));
      return [{ ...style, columns }];
    }
    case "table":
      return [writeTable(node)];
    case "image": {
      const image = pictures.images.get(node.source);
      // These are limits to fit into, not exact sizes. A width of 50 millimetres alone still
      // leaves the height capped at 25.
      const size = {
        width: node.width ? points(node.width) : undefined,
        height: node.height ? points(node.height) : undefined,
      };
      // A picture without a size takes a modest one, not that of its pixels.
      return image ? [{ ...style, image, fit: [size.width ?? 400, size.height ?? points(25)] }] : [];
    }
    case "code":
      return node.type === "qrcode"
        ? drawing(Number(node.width) || 30)
        : drawing(Number(node.width) || 60, Number(node.height) || 12);
    case "chart":
      return [
        ...(node.chart.title ? [{ text: node.chart.title, bold: true, margin: [0, 6, 0, 4] } as Content] : []),
        ...drawing(node.width ?? 120),
      ];
    case "card":
      return [
        boxed([
          {
            width: 1,
            content: {
              text: [
                { text: `${node.title}\n`, fontSize: 7, color: "#555555" },
                { text: node.value, fontSize: 14, bold: true },
              ],
            },
          },
        ]),
      ];
    // Drawn as the top edge of an empty one-cell table, whose "*" width fills whatever room the
    // surroundings give.
    case "line":
      return [
        {
          table: { widths: ["*"], body: [[""]] },
          layout: {
            hLineWidth: (row) => (row ? 0 : 0.7),
            vLineWidth: () => 0,
            hLineStyle: () => (node.dashed ? { dash: { length: 2, space: 2 } } : null),
            paddingTop: () => 0,
            paddingBottom: () => 0,
          },
          fontSize: 2,
          margin: [0, 3, 0, 1],
        },
      ];
    case "pageBreak":
      return [{ text: "", pageBreak: "after" }];
  }
}

function sources(nodes: readonly Node[]): string[] {
  return nodes.flatMap((node) => {
    if (node.kind === "image") return [node.source];
    if (node.kind === "group") return sources(node.nodes);
    return node.kind === "columns" ? node.cells.flatMap((cell) => sources(cell.nodes)) : [];
  });
}

async function readPictures(document: PrintDocument, { readImage }: PdfOptions): Promise<Pictures> {
  const images = new Map<string, string>();
  // The set has an address that occurs several times, such as a logo, read just once.
  for (const source of new Set(sources([...document.header, ...document.content, ...document.footer]))) {
    const image = /^data:image\/(png|jpeg);/.test(source) ? source : await readImage(source);
    if (image) images.set(source, image);
  }
  const { width, margin } = sheetOf(document.page);
  return { room: width - 2 * margin, drawings: await drawAll(document), images };
}

/**
 * Captures the page height in points: "/MediaBox [0 0 595.28 48.5]" yields 48.5.
 */
const FIRST_PAGE = /\/MediaBox \[0 0 [\d.]+ ([\d.]+)\]/;

export async function writePdf(document: PrintDocument, options: PdfOptions): Promise<Uint8Array> {
  const { page, title } = document;
  const { width, height, margin } = sheetOf(page);
  const side = points(margin);
  const pictures = await readPictures(document, options);
  const write = (nodes: Node[]) => nodes.flatMap((node) => writeNode(node, pictures));
  const common = {
    info: { title },
    defaultStyle: { fontSize: Number(page.fontSize) || (isRoll(page) ? 8.5 : 9), lineHeight: 1.1 },
  };
  // Without a height there is one page as long as its content, so head and foot join the flow and
  // no page number is written.
  if (!height) {
    const content = [...write(document.header), ...write(document.content), ...write(document.footer)];
    return options.make({ ...common, pageSize: { width: points(width), height: "auto" }, pageMargins: side, content });
  }
  /** How much room blocks take: as high as a page of their own that is cut to fit. */
  const heightOf = async (nodes: Node[]) => {
    if (!nodes.length) return 0;
    // Uses the real width and side margins, so lines wrap as they will in the file, and no margin
    // above or below, so the page height is that of the blocks alone.
    const file = await options.make({
      ...common,
      pageSize: { width: points(width), height: "auto" },
      pageMargins: [side, 0],
      content: write(nodes),
    });
    // Latin-1 turns each byte into one character, so binary parts of the file cannot make the
    // decoding fail. Without a match 60 points are assumed.
    return Number(FIRST_PAGE.exec(new TextDecoder("latin1").decode(file))?.[1] ?? 60);
  };
  const [above, below] = [await heightOf(document.header), await heightOf(document.footer)];
  // Points added to the bottom margin for the page number. With side 28, above 40 and below 20,
  // the margins are 72 at the top and 60 at the bottom.
  const numbers = 12;
  return options.make({
    ...common,
    pageSize: { width: points(width), height: points(height) },
    pageMargins: [side, side + above + 4, side, side + below + numbers],
    header: () => ({ margin: [side, side, side, 0], stack: write(document.header) }),
    footer: (current, count) => ({
      margin: [side, 4, side, 0],
      stack: [
        ...write(document.footer),
        { text: `Página ${current} de ${count}`, alignment: "right", fontSize: 7, color: "#666666" },
      ],
    }),
    content: write(document.content),
  });
}
