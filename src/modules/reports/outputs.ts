/** Printed things as files, and on the printer. */
import { apiRoot } from "@/core/services/BaseService";
import { toBase64 } from "@/core/format/files";
import type { ReportFormatJson } from "#schema/report/report_pb.js";
import { isRoll } from "./shared/layout";
import { sheetOf, writeHtml } from "./shared/html";
import { countRows, MAX_PDF_ROWS, type PdfDefinition, writePdf } from "./shared/pdf";
import type { Print } from "./shared/print";
import { runInSandbox } from "./shared/runInSandbox";
import { writeTables, writeWorkbook } from "./shared/sheet";

export const formatNames = {
  REPORT_FORMAT_PDF: { text: "PDF", ending: "pdf", icon: "ri-file-pdf-2-line" },
  REPORT_FORMAT_XLSX: { text: "Planilha (Excel)", ending: "xlsx", icon: "ri-file-excel-2-line" },
  REPORT_FORMAT_CSV: { text: "CSV", ending: "csv", icon: "ri-file-text-line" },
  REPORT_FORMAT_HTML: { text: "Página (HTML)", ending: "html", icon: "ri-html5-line" },
} satisfies Partial<Record<ReportFormatJson, unknown>>;

export type FileFormat = keyof typeof formatNames;

/** A finished page is one already; only blocks can become everything. */
export const formatsOf = (print: Print): FileFormat[] =>
  print.kind === "page" ? ["REPORT_FORMAT_HTML"] : (Object.keys(formatNames) as FileFormat[]);

async function makePdf(definition: PdfDefinition): Promise<Uint8Array> {
  const [maker, fonts] = await Promise.all([import("pdfmake/build/pdfmake"), import("pdfmake/build/vfs_fonts")]);
  const pdfmake = ("default" in maker ? maker.default : maker) as typeof import("pdfmake");
  pdfmake.addVirtualFileSystem(fonts.default);
  return pdfmake.createPdf(definition).getBuffer();
}

/** Any picture that the browser can draw, as PNG. A missing logo must not keep an invoice from being printed. */
async function readImage(source: string): Promise<string | undefined> {
  try {
    const answer = await fetch(new URL(source, apiRoot() || location.href));
    if (!answer.ok) return undefined;
    const blob = await answer.blob();
    if (blob.type === "image/png" || blob.type === "image/jpeg") return await toBase64(blob);
    const picture = await createImageBitmap(blob);
    const canvas = Object.assign(document.createElement("canvas"), { width: picture.width, height: picture.height });
    canvas.getContext("2d")!.drawImage(picture, 0, 0);
    return canvas.toDataURL("image/png");
  } catch (error) {
    console.warn("Imagem do relatório não lida:", source, error);
    return undefined;
  }
}

/** The file of a print. Long lists refuse to become a PDF here: the print dialog saves them as one in seconds. */
export async function makeFile(print: Print, format: FileFormat): Promise<Blob> {
  if (print.kind === "page") return new Blob([print.html], { type: "text/html" });
  const { document } = print;
  switch (format) {
    case "REPORT_FORMAT_PDF":
      if (countRows(document.content) > MAX_PDF_ROWS) {
        throw new Error('Este relatório é longo demais para o PDF direto. Use "Imprimir" e escolha "Salvar como PDF".');
      }
      return new Blob([(await writePdf(document, { make: makePdf, readImage })) as Uint8Array<ArrayBuffer>], {
        type: "application/pdf",
      });
    case "REPORT_FORMAT_XLSX":
      return new Blob([writeWorkbook(document)], {
        type: "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
      });
    case "REPORT_FORMAT_CSV":
      return new Blob([writeTables(document)], { type: "text/csv" });
    default:
      return new Blob([await writeHtml(document, { forPaper: true })], { type: "text/html" });
  }
}

/** How long a roll must be for this page, in millimetres: only the browser knows, once it has drawn it. */
function measure(html: string, width: number): Promise<number> {
  return new Promise((resolve) => {
    const frame = document.createElement("iframe");
    frame.setAttribute("aria-hidden", "true");
    frame.setAttribute("sandbox", "allow-same-origin");
    frame.setAttribute("style", `position:fixed;left:-9999px;width:${width}mm;height:10px;border:0`);
    frame.srcdoc = html;
    frame.addEventListener(
      "load",
      () => {
        resolve((frame.contentDocument!.body.offsetHeight * 25.4) / 96);
        frame.remove();
      },
      { once: true },
    );
    document.body.append(frame);
  });
}

/** Opens the browser's print dialog; `name` is what it offers for a saved file. */
export async function printOut(print: Print, name: string): Promise<void> {
  if (print.kind === "page") return runInSandbox(print.html, name);
  const { page } = print.document;
  // A little more than the content, so that rounding never cuts off the last line onto a second page.
  const length = isRoll(page)
    ? (await measure(await writeHtml(print.document, { forPaper: true }), sheetOf(page).width)) + 2
    : undefined;
  return runInSandbox(await writeHtml(print.document, { forPaper: true, length }), name);
}
