/** Label models for ordinary printers: an HTML page that is written from a list of fields. */

export interface LabelField {
  /** Key of the label row. */
  src: string;
  tipo: "texto" | "barra" | "preco";
  align?: string;
  size?: string;
  bold?: boolean;
}

interface LabelPage {
  fields: readonly LabelField[];
  /** Labels side by side. */
  colunas?: unknown;
  /** Width of the sheet, in millimetres. */
  width: number;
  height: number;
}

/** Font sizes by name. */
export const labelSizes: Record<string, string> = {
  xs: "8px",
  sm: "10px",
  md: "12px",
  lg: "16px",
  xl: "22px",
  xxl: "30px",
};

const MARK = "<!--ETQ-CONFIG:";

const columnCount = (columns: unknown): number => {
  const count = Math.trunc(Number(columns));
  return count >= 1 ? count : 1;
};

const labelWidth = ({ width, colunas }: Pick<LabelPage, "width" | "colunas">): string =>
  (width / columnCount(colunas)).toFixed(1);

/** The members in one order, so that the same fields always give the same text. */
const ordered = ({ src, tipo, align, size, bold }: LabelField) => ({ src, tipo, align, size, bold });

function snippet({ src, tipo, align, size = "", bold }: LabelField): string {
  if (tipo === "barra") {
    return `<svg class="barcode" jsbarcode-format="ean13" jsbarcode-value="{{ $etq.${src} }}" jsbarcode-textmargin="0" jsbarcode-fontoptions="bold"></svg>`;
  }
  const style = `text-align:${align || "center"};font-size:${labelSizes[size] ?? labelSizes.md};font-weight:${bold ? 700 : 400}`;
  return `<div class="campo" style="${style}">{{ ${tipo === "preco" ? "formatDinheiro " : ""}$etq.${src} }}</div>`;
}

export function writeTemplate(page: LabelPage): string {
  const { fields, width, height } = page;
  // A comment ends at the first "--".
  const config = JSON.stringify({ v: 1, fields: fields.map(ordered) }).replaceAll("--", "-\\u002d");
  return `<!DOCTYPE html>
<html lang="pt-br">
<head>
${MARK}${config}-->
<meta charset="UTF-8">
<link rel="stylesheet" href="https://fonts.googleapis.com/css2?family=Libre+Barcode+39&display=swap">
<script src="https://cdn.jsdelivr.net/npm/jsbarcode@3.12.3/dist/barcodes/JsBarcode.ean-upc.min.js" integrity="sha512-EVL8g3wwU7wlO/xexwS/VpkJm6GyvpguZ4g/2cSgMnGdeA4q5iNzeoJItu80MNqzuMMcT1RctDEdWzyNXdWHHQ==" crossorigin="anonymous" referrerpolicy="no-referrer"></script>
</head>
<style>
@page { margin: 0; size: ${width}mm ${height}mm; }
body { margin: 0; font-family: Arial, Helvetica, sans-serif; }
.linha { display: flex; }
.etiqueta { width: ${labelWidth(page)}mm; height: ${height}mm; box-sizing: border-box; padding: 2mm; text-align: center; overflow: hidden; }
.campo { overflow-wrap: break-word; line-height: 1.15; }
.barcode { width: 90%; height: 60px; }
</style>
<body class="argox">
<div class="container">
{{ range $idx, $linha := . }}
<section class="sheet"><div class="linha">
{{ range $idx2, $etq := $linha }}
<div class="etiqueta">
${fields.map(snippet).join("\n")}
</div>
{{ end }}
</div></section>
{{ end }}
</div>
<script>window.addEventListener("load", function () { JsBarcode(".barcode").init(); });</script>
</body>
</html>
`;
}

/** The fields that wrote a template; nothing for one that was written by hand. */
export function readConfig(template = ""): LabelField[] | undefined {
  const start = template.indexOf(MARK);
  const end = template.indexOf("-->", start);
  if (start < 0 || end < 0) return undefined;
  try {
    const { fields } = JSON.parse(template.slice(start + MARK.length, end)) as { fields?: LabelField[] };
    return Array.isArray(fields) ? fields : undefined;
  } catch {
    return undefined;
  }
}

/** The sheet's size as the template's style says it. */
export function readPageSize(template = ""): { width: number; height: number } | undefined {
  const size = /@page\s*\{[^}]*size:\s*([\d.]+)mm\s+([\d.]+)mm/.exec(template);
  return size ? { width: Number(size[1]), height: Number(size[2]) } : undefined;
}

export const isHtmlTemplate = (template = ""): boolean => /^\s*(<!--|<!doctype|<html|<[a-z])/i.test(template);

/** What the visual editor starts with, from the data that the label should show. */
export function fieldsFor(keys: readonly string[]): LabelField[] {
  const known: Record<string, LabelField> = {
    nome: { src: "Nome", tipo: "texto", align: "center", size: "md", bold: true },
    codigo: { src: "Codigo", tipo: "barra", align: "center", size: "md", bold: false },
    preco: { src: "Preco", tipo: "preco", align: "center", size: "xl", bold: true },
  };
  const fields = keys.flatMap((key) => known[key] ?? []);
  return fields.length ? fields : [known.nome];
}
