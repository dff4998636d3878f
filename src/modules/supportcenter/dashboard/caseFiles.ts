/** Files of cases on the browser's side. */
import type { ExportResultJson } from "#schema/exports/exports_pb.js";
import { downloadFile, fromBase64 } from "@/core/format/files";

export const baixaArquivoExportado = (
  { fileContent = "", contentType, fileName }: ExportResultJson,
  defaultName = "atendimentos.json",
): void =>
  downloadFile(
    new Blob([fromBase64(fileContent)], { type: contentType || "application/octet-stream" }),
    fileName || defaultName,
  );

/** So many cases go in one request, and so many letters: pictures and recordings are long. */
export const PORTION = 200;
const MOST_LETTERS = 24_000_000;

/** The file in pieces, each a file of its own. What is no such file goes as it is: the server says what is wrong with it. */
export function portionsOf(text: string): string[] {
  try {
    const { version, cases } = JSON.parse(text.replace(/^\uFEFF/, "")) as { version: string; cases: unknown[] };
    if (!Array.isArray(cases) || (cases.length <= PORTION && text.length <= MOST_LETTERS)) return [text];
    const portions: string[][] = [];
    let letters = Infinity;
    for (const one of cases) {
      const written = JSON.stringify(one);
      letters += written.length;
      if (letters > MOST_LETTERS || portions.at(-1)!.length === PORTION) {
        portions.push([]);
        letters = written.length;
      }
      portions.at(-1)!.push(written);
    }
    return portions.map((portion) => `{"version":${JSON.stringify(version)},"cases":[${portion.join(",")}]}`);
  } catch {
    return [text];
  }
}

export interface Outcome {
  success: number;
  failed: number;
  skipped: number;
  total: number;
  errors: string[];
  result: string;
}

/** What became of all portions together. */
export function joined(parts: readonly Outcome[]): Outcome {
  const sum = (name: "success" | "failed" | "skipped" | "total") =>
    parts.reduce((total, part) => total + part[name], 0);
  return {
    success: sum("success"),
    failed: sum("failed"),
    skipped: sum("skipped"),
    total: sum("total"),
    errors: parts.flatMap(({ errors }) => errors),
    result: parts.length === 1 ? parts[0]!.result : "",
  };
}
