/** Which notes of one's own are no sales: goods that come in or go back, corrections, and paper in the place of consumer notes. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";

const beside = ["dev", "aju", "cred", "deb"];

export const isSale = ({ tipoOperacao, finalidadeEmissao = "nor", reimpressao }: NfeJson): boolean =>
  tipoOperacao !== "e" && !reimpressao && !beside.includes(finalidadeEmissao);

/** The same as queries, none of which finds what another one has found. */
export const noSales: { match: Record<string, unknown>; conditions: FilterConditionJson[] }[] = [
  { match: { finalidadeEmissao: beside }, conditions: [] },
  {
    match: { tipoOperacao: "e" },
    conditions: beside.map((value) => ({ fieldName: "finalidadeEmissao", value, not: true })),
  },
  { match: { reimpressao: true }, conditions: [] },
];
