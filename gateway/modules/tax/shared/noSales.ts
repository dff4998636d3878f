/**
 * Which own notes are not sales: entries, returns, adjustments, notes that replace consumer notes on paper, and those whose
 * goods only move.
 */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { Context } from "../../../core/context.ts";
import { cfopTable } from "./tables.ts";

const beside = ["dev", "aju", "cred", "deb"];

const moving = new Set(["remessa", "retorno", "transferencia"]);
/** Whether all of its goods are given away, lent, repaired or transferred. */
export function onlyMoves(context: Context, { produtos = [] }: NfeJson): boolean {
  const table = cfopTable(context);
  const codes = [...new Set(produtos.map(({ cfop = "" }) => cfop))];
  return codes.length > 0 && codes.every((code) => moving.has(table.find(code)?.tipoOperacao ?? ""));
}

/** Whether its taxes are owed for goods that leave. */
export const isOutgoing = ({ tipoOperacao, finalidadeEmissao = "nor", reimpressao }: NfeJson): boolean =>
  tipoOperacao !== "e" && !reimpressao && !beside.includes(finalidadeEmissao);

/** Queries for the notes that are no sales. No note matches two of them. */
export const noSales: { match: Record<string, unknown>; conditions: FilterConditionJson[] }[] = [
  { match: { finalidadeEmissao: beside }, conditions: [] },
  {
    match: { tipoOperacao: "e" },
    conditions: beside.map((value) => ({ fieldName: "finalidadeEmissao", value, not: true })),
  },
  { match: { reimpressao: true }, conditions: [] },
  {
    match: { semVenda: true, reimpressao: undefined },
    conditions: [
      { fieldName: "tipoOperacao", value: "e", not: true },
      ...beside.map((value) => ({ fieldName: "finalidadeEmissao", value, not: true })),
    ],
  },
];
