import { countText } from "../../../core/format/numbers.ts";
/** What became of an imported table, as the text that imports answer: one line with the counts, one for each refusal. */
interface ImportReport {
  created: number;
  updated: number;
  unchanged: number;
  refused: readonly { line?: number; message: string }[];
}

export function writeReport({ created, updated, unchanged, refused }: ImportReport): string {
  const counts = `Incluídas: ${created}; alteradas: ${updated}; iguais: ${unchanged}; recusadas: ${refused.length}`;
  return [counts, ...refused.map(({ line, message }) => `Linha ${line}: ${message}`)].join("\n");
}

export function readReport(text: string): ImportReport {
  const [counts = "", ...rest] = text.split("\n");
  const [created = 0, updated = 0, unchanged = 0] = (counts.match(/\d+/g) ?? []).map(Number);
  const refused = rest.map((row) => {
    const [, line, message = row] = /^Linha (\d+): (.*)$/.exec(row) ?? [];
    return { line: line ? Number(line) : undefined, message };
  });
  return { created, updated, unchanged, refused };
}

/** The report as the user reads it. */
export function reportText({ created, updated, unchanged, refused }: ImportReport): string {
  const counts = [
    countText(created + updated, "linha importada", "linhas importadas"),
    ...(unchanged
      ? [countText(unchanged, "já estava na tabela e ficou como era", "já estavam na tabela e ficaram como eram")]
      : []),
    ...(refused.length ? [countText(refused.length, "linha recusada", "linhas recusadas")] : []),
  ];
  const shown = refused.slice(0, 20).map(({ line, message }) => `Linha ${line}: ${message}`);
  return [`${counts.join(", ")}.`, ...shown, ...(refused.length > 20 ? ["…"] : [])].join("\n");
}
