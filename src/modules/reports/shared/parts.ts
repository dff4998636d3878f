/** What most layouts begin and end with. */
import type { Block, Layout, TableBlock } from "./layout.ts";

/**
 * Widths are shares, not millimetres: in the PDF each cell is divided by the sum of its row, so
 * 0.7, 3 and 2 fill about 12, 53 and 35 percent. A row holding just the last two would split 60 to
 * 40.
 */
export const sheetHead: Block[] = [
  {
    columns: [
      { when: "org.logo", width: 0.7, content: [{ image: "{org.logo}", height: 14 }] },
      {
        width: 3,
        content: [
          { text: "{org.name}", bold: true, size: 12 },
          { when: "org.cpfCnpj", text: "{org.cpfCnpj|cpfCnpj}  {org.phone|telefone}", size: 8 },
          { when: "org.address", text: "{org.address}", size: 8 },
        ],
      },
      {
        width: 2,
        content: [
          { text: "{title}", bold: true, size: 12, align: "right" },
          { when: "filter", text: "{filter}", size: 8, align: "right" },
          { text: "{emitidoEm|dataHora}", size: 7, align: "right", color: "#666666" },
        ],
      },
    ],
  },
  { line: true },
];

/**
 * Holds no page number, because writePdf adds that line itself under these blocks on paper of a
 * fixed height.
 */
export const sheetFoot: Block[] = [{ text: "Gerado por Orbiva", size: 7, color: "#666666", space: 2 }];

/**
 * Stacked and centred instead of set in columns. On paper without a fixed height writePdf writes
 * it once, straight before the content.
 */
export const rollHead: Block[] = [
  { when: "org.logo", image: "{org.logo}", height: 14, align: "center" },
  { text: "{org.name}", bold: true, size: 10, align: "center" },
  { when: "org.cpfCnpj", text: "CNPJ {org.cpfCnpj|cpfCnpj}", size: 7.5, align: "center" },
  { when: "org.address", text: "{org.address}", size: 7.5, align: "center" },
  { when: "org.phone", text: "{org.phone|telefone}", size: 7.5, align: "center" },
  { line: "dashed" },
];

/**
 * The dashed line comes first to part the foot from the content that runs directly into it.
 */
export const rollFoot: Block[] = [{ line: "dashed" }, { text: "Gerado por Orbiva", size: 7, align: "center" }];

/** An A4 page with the usual head and foot: `{ ...sheet, content }`. */
export const sheet = { page: { size: "A4" as const }, header: sheetHead, footer: sheetFoot };

/** A list on A4 with the usual head and foot: most registers need no more. */
export const listLayout = (columns: TableBlock["columns"], groups?: string[]): Layout => ({
  ...sheet,
  content: [{ table: { rows: "data", columns, ...(groups && { groups }) } }],
});
