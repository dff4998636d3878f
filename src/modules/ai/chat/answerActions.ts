/*
 * Carries out what the user can do with an answer: saving a table as a CSV file and printing the
 * document a reference points to. The CSV is read from the rendered table, so it holds the text of
 * the cells and not their Markdown. Printing loads its modules only when it is asked for.
 */
import { useWork } from "@/core/dialogs/useWork";
import { harmless } from "@/core/format/csv";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import type { DocumentReference } from "./markdown";

/** Numbers stay numbers in the spreadsheet; nothing else may run there as a formula. */
const cell = (text: string) => `"${(/^-?[\d.,]+$/.test(text) ? text : harmless(text)).replace(/"/g, '""')}"`;

/**
 * A row with `Nome "x"` and `-5,00` becomes `"Nome ""x""";"-5,00"`: inner quotes are doubled, and
 * a number keeps its minus sign.
 */
export const tableCsv = (table: HTMLTableElement): string =>
  [...table.rows]
    .map((row) => [...row.cells].map(({ textContent }) => cell((textContent ?? "").trim())).join(";"))
    .join("\r\n");

export function exportTableToCsv(table: HTMLTableElement): void {
  // The byte order mark in front tells spreadsheet programs to read UTF-8, which accented letters
  // need.
  const address = URL.createObjectURL(new Blob(["\uFEFF", tableCsv(table)], { type: "text/csv;charset=utf-8" }));
  Object.assign(document.createElement("a"), { href: address, download: "tabela.csv" }).click();
  // Until it is revoked, the address keeps the blob in memory.
  URL.revokeObjectURL(address);
}

export async function printDanfeFromAnswer({
  document_type: type,
  id,
  access_key: key,
}: DocumentReference): Promise<void> {
  const kind = type.toLowerCase().includes("nfce") ? "nfce" : "nfe";
  const print = async () => {
    const [{ noteCalls }, { $showReport }, { nomeArquivoPorChave }] = await Promise.all([
      import("@/modules/nfe/shared/noteCalls"),
      import("@/core/dialogs"),
      import("@/modules/reports/shared/fileNames"),
    ]);
    const { danfeResponseList = [] } = await noteCalls(new ServiceTransport(), kind).print(id);
    const [first] = danfeResponseList;
    if (first)
      $showReport(
        kind === "nfce" ? "nfce_impressao_danfe" : "nfe_impressao_danfe",
        first.danfeData,
        null,
        null,
        undefined,
        nomeArquivoPorChave(key, kind),
      );
  };
  await useWork("Impressão do DANFE").run(print);
}
