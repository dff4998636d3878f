/**
 * Reads PDF files in the browser: their text, their first page as a picture, and their photos. The library is large, so it is loaded with the
 * first file.
 */
import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";
import { $showMessage } from "@/core/dialogs";

/** Least number of characters, without blanks, with which a PDF counts as text and not as a scan. */
const LEAST_TEXT = 40;
const MOST_PAGES = 30;
/** Length of the picture's longer side, in pixels. */
const SIDE = 1600;
const LEAST_PHOTO = 200;
const MOST_PHOTOS = 30;
const QUALITY = 0.85;
const JPEG = "image/jpeg";

type PdfReading = { texto: string; imagem?: undefined } | { imagem: string; mimeType: "image/jpeg"; texto?: undefined };

interface PdfPhoto {
  nome: string;
  base64: string;
  mimeType: "image/jpeg";
}

/** An image as it stands in a PDF: ready to be drawn, or as plain pixels. */
interface PdfImage {
  width: number;
  height: number;
  bitmap?: CanvasImageSource | null;
  data?: ArrayLike<number> | null;
}

export async function openPdf(file: Blob) {
  const [pdf, { default: worker }] = await Promise.all([
    import("pdfjs-dist"),
    import("pdfjs-dist/build/pdf.worker.min.mjs?url"),
  ]);
  pdf.GlobalWorkerOptions.workerSrc = worker;
  const task = pdf.getDocument({ data: new Uint8Array(await file.arrayBuffer()) });
  return { renderer: pdf, document: await task.promise, close: () => task.destroy() };
}

async function pageText(page: PDFPageProxy): Promise<string> {
  const { items } = await page.getTextContent();
  // Keep the line breaks: without them a table of goods could not be read.
  return items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : " ") : "")).join("");
}

export async function pdfText(document: PDFDocumentProxy): Promise<string> {
  const pages: string[] = [];
  for (let number = 1; number <= Math.min(document.numPages, MOST_PAGES); number++)
    pages.push(await pageText(await document.getPage(number)));
  return pages.join("\n").trim();
}

const base64Of = (canvas: HTMLCanvasElement): string => {
  const [, content = ""] = canvas.toDataURL(JPEG, QUALITY).split("data:image/jpeg;base64,");
  return content;
};

const newCanvas = (width: number, height: number) => Object.assign(document.createElement("canvas"), { width, height });

async function drawFirstPage(pdf: PDFDocumentProxy): Promise<string> {
  const page = await pdf.getPage(1);
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: SIDE / Math.max(width, height) });
  const canvas = newCanvas(Math.floor(viewport.width), Math.floor(viewport.height));
  await page.render({ canvas, viewport }).promise;
  return base64Of(canvas);
}

/** Prepares a PDF for an AI: its text or, if it is a scan, a picture of its first page. */
export async function readPdfForAi(file: Blob): Promise<PdfReading> {
  const { document, close } = await openPdf(file);
  try {
    const texto = await pdfText(document);
    const isScan = texto.replace(/\s/g, "").length < LEAST_TEXT;
    if (document.numPages > (isScan ? 1 : MOST_PAGES))
      $showMessage({
        title: isScan ? "Arquivo digitalizado" : "Arquivo longo",
        type: "warning",
        message: `O arquivo tem ${document.numPages} páginas. A IA lê ${isScan ? "só a primeira: envie as outras uma a uma" : `as primeiras ${MOST_PAGES}`}.`,
      });
    if (!isScan) return { texto };
    return { imagem: await drawFirstPage(document), mimeType: JPEG };
  } finally {
    await close();
  }
}

/** Converts the image to RGBA pixels; nothing for unknown formats. */
function pixelsOf({ width, height, data }: PdfImage): ImageData | undefined {
  const bytes = data ? data.length / (width * height) : 0;
  if (!data || (bytes !== 3 && bytes !== 4)) return undefined;
  const pixels = new ImageData(width, height);
  for (let pixel = 0; pixel < width * height; pixel++) {
    for (let part = 0; part < 4; part++)
      pixels.data[pixel * 4 + part] = part < bytes ? data[pixel * bytes + part] : 255;
  }
  return pixels;
}

/** The image as a JPEG in base64; empty if it cannot be drawn. */
export function pdfImageToJpeg(image: PdfImage): string {
  const { width, height, bitmap } = image;
  let source = bitmap;
  if (!source) {
    const pixels = pixelsOf(image);
    if (!pixels) return "";
    const whole = newCanvas(width, height);
    whole.getContext("2d")!.putImageData(pixels, 0, 0);
    source = whole;
  }
  const scale = Math.min(1, SIDE / Math.max(width, height));
  const canvas = newCanvas(Math.round(width * scale), Math.round(height * scale));
  const surface = canvas.getContext("2d")!;
  surface.fillStyle = "#fff";
  surface.fillRect(0, 0, canvas.width, canvas.height);
  surface.drawImage(source, 0, 0, canvas.width, canvas.height);
  return base64Of(canvas);
}

/** The library keeps images that several pages use in a common store, under names that begin with "g_". */
const imageNamed = (page: PDFPageProxy, name: string) =>
  new Promise<PdfImage | undefined>((resolve) =>
    (name.startsWith("g_") ? page.commonObjs : page.objs).get(name, (image: unknown) =>
      resolve((image as PdfImage | null) ?? undefined),
    ),
  );

/** The images that only one page shows, in the order of the pages. */
const ownPhotos = (pages: string[][]): string[] => {
  const counts = new Map<string, number>();
  for (const photos of pages) for (const photo of new Set(photos)) counts.set(photo, (counts.get(photo) ?? 0) + 1);
  return [...counts]
    .filter(([, count]) => count === 1)
    .map(([photo]) => photo)
    .slice(0, MOST_PHOTOS);
};

/** The photos in a PDF; images that several pages show, such as logos, are left out. */
export async function extractPdfPhotos(file: File): Promise<PdfPhoto[]> {
  const { renderer, document, close } = await openPdf(file);
  try {
    const pages: string[][] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number);
      const { fnArray, argsArray } = await page.getOperatorList();
      const photos: string[] = [];
      for (const [index, operation] of fnArray.entries()) {
        if (operation !== renderer.OPS.paintImageXObject) continue;
        const image = await imageNamed(page, (argsArray as string[][])[index][0]);
        const jpeg = image && Math.min(image.width, image.height) >= LEAST_PHOTO ? pdfImageToJpeg(image) : "";
        if (jpeg) photos.push(jpeg);
      }
      pages.push(photos);
    }
    const base = file.name?.replace(/\.pdf$/i, "") || "documento";
    return ownPhotos(pages).map((base64, index) => ({ nome: `${base}-foto-${index + 1}.jpg`, base64, mimeType: JPEG }));
  } finally {
    await close();
  }
}
