/** What is missing in the tanks, or too much, by the figures of a sheet. For client and gateway. */
import type { LmcJson } from "#schema/lmc/lmc_pb.js";
import { formataNumero } from "../../../core/format/numbers.ts";

/** Beyond this share of the book stock a loss or gain has to be explained. */
const TOLERANCE = 0.006;

export function lossWarnings({
  produtoNome = "",
  semMedicao,
  perdaSobra,
  estoqueEscritural,
}: Pick<LmcJson, "produtoNome" | "semMedicao" | "perdaSobra" | "estoqueEscritural">): string[] {
  const difference = Number(perdaSobra ?? 0);
  if (semMedicao || Math.abs(difference) <= Math.abs(Number(estoqueEscritural ?? 0)) * TOLERANCE) return [];
  return [
    `${produtoNome}: ${difference < 0 ? "perda" : "sobra"} de ${formataNumero(Math.abs(difference), 3)} L, acima de 0,6% do estoque. Explique nas observações.`,
  ];
}
