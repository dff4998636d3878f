/** What is counted when a till is closed, and how it compares with what the turn's movements add up to. */
import type { ApuracaoJson, FechamentoCaixaRapidoRequestJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { fromCents, toCents, type Cents } from "../../../core/money/money.ts";

export interface CountedKind {
  field: keyof FechamentoCaixaRapidoRequestJson;
  modalidade: string;
  caption: string;
  /** Payment types that belong to it; differences are booked under the first. */
  types: readonly string[];
}

export const countedKinds: readonly CountedKind[] = [
  { field: "dinheiro", modalidade: "DINHEIRO", caption: "Dinheiro", types: ["DINHEIRO"] },
  { field: "pix", modalidade: "PIX", caption: "Pix", types: ["PIX"] },
  { field: "cartaoCredito", modalidade: "CARTAO CREDITO", caption: "Cartão de crédito", types: ["CARTAO CREDITO"] },
  { field: "cartaoDebito", modalidade: "CARTAO DEBITO", caption: "Cartão de débito", types: ["CARTAO DEBITO"] },
  { field: "duplicata", modalidade: "DUPLICATA", caption: "Duplicata (crediário e boleto)", types: ["CREDIARIO", "BOLETO"] },
  { field: "cheque", modalidade: "CHEQUE", caption: "Cheque", types: ["CHEQUE"] },
];

const kindOf = (tipoPagamento: string) => countedKinds.find(({ types }) => types.includes(tipoPagamento));

export const modalityText = (modalidade = ""): string =>
  countedKinds.find((kind) => kind.modalidade === modalidade)?.caption ?? modalidade.charAt(0) + modalidade.slice(1).toLowerCase();

/** The payment type under which a difference is booked. */
export const typeOfModality = (modalidade = ""): string => countedKinds.find((kind) => kind.modalidade === modalidade)?.types[0] ?? modalidade;

/** One line for each kind that moved or was counted; kinds that nobody counts are taken as found. */
export function compareCounted(found: ReadonlyMap<string, Cents>, counted: FechamentoCaixaRapidoRequestJson): ApuracaoJson[] {
  const sums = new Map<string, Cents>();
  for (const [type, cents] of found) {
    const modalidade = kindOf(type)?.modalidade ?? type;
    sums.set(modalidade, (sums.get(modalidade) ?? 0) + cents);
  }
  const fixed = countedKinds.map(({ field, modalidade }) => line(modalidade, sums.get(modalidade) ?? 0, toCents(counted[field])));
  const others = [...sums].filter(([modalidade]) => !countedKinds.some((kind) => kind.modalidade === modalidade));
  return [...fixed, ...others.map(([modalidade, cents]) => line(modalidade, cents, cents))].filter(
    ({ modalidade, apurado, informado }) => modalidade === "DINHEIRO" || apurado || informado,
  );
}

export const line = (modalidade: string, found: Cents, counted: Cents): ApuracaoJson => ({
  id: modalidade,
  modalidade,
  apurado: fromCents(found),
  informado: fromCents(counted),
  diferenca: fromCents(counted - found),
});
