/** Which own notes are not sales: entries, returns, adjustments, and notes that replace consumer notes on paper. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";

const beside = ["dev", "aju", "cred", "deb"];

export const isSale = ({ tipoOperacao, finalidadeEmissao = "nor", reimpressao }: NfeJson): boolean =>
  tipoOperacao !== "e" && !reimpressao && !beside.includes(finalidadeEmissao);

/** Queries for the notes that are no sales. No note matches two of them. */
export const noSales: { match: Record<string, unknown>; conditions: FilterConditionJson[] }[] = [
  { match: { finalidadeEmissao: beside }, conditions: [] },
  {
    match: { tipoOperacao: "e" },
    conditions: beside.map((value) => ({ fieldName: "finalidadeEmissao", value, not: true })),
  },
  { match: { reimpressao: true }, conditions: [] },
];
