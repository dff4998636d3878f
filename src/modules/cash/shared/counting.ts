/** What is counted when a till is closed, and how it compares with what the turn's movements add up to. */
import type { ApuracaoJson, FechamentoCaixaRapidoRequestJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { fromCents, toCents, type Cents } from "../../../core/money/money.ts";
import {
  isCard,
  paymentTypeFacts,
  paymentTypeText,
  type CountedAs,
  type PaymentType,
} from "../../titles/shared/paymentTypes.ts";

interface CountedKind {
  field: Exclude<keyof FechamentoCaixaRapidoRequestJson, "turnoId" | "deAntes">;
  modalidade: CountedAs;
  caption: string;
  /** The payment type under which a difference is booked. */
  type: PaymentType;
}

const kinds: Record<CountedAs, Omit<CountedKind, "modalidade">> = {
  DINHEIRO: { field: "dinheiro", caption: "Dinheiro", type: "DINHEIRO" },
  PIX: { field: "pix", caption: "Pix", type: "PIX" },
  "CARTAO CREDITO": { field: "cartaoCredito", caption: "Cartão de crédito", type: "CARTAO CREDITO" },
  "CARTAO DEBITO": { field: "cartaoDebito", caption: "Cartão de débito", type: "CARTAO DEBITO" },
  DUPLICATA: { field: "duplicata", caption: "Duplicata (fiado, crediário e boleto)", type: "CREDIARIO" },
  CHEQUE: { field: "cheque", caption: "Cheque", type: "CHEQUE" },
};
export const countedKinds: readonly CountedKind[] = Object.entries(kinds).map(([modalidade, kind]) => ({
  modalidade: modalidade as CountedAs,
  ...kind,
}));

const kindOf = (modalidade: string) => countedKinds.find((kind) => kind.modalidade === modalidade);

export const modalityText = (modalidade = ""): string => kindOf(modalidade)?.caption ?? paymentTypeText(modalidade);

/** The payment type under which a difference is booked. */
export const typeOfModality = (modalidade = ""): string => kindOf(modalidade)?.type ?? modalidade;

/** One line for each kind that moved or was counted; kinds that nobody counts are taken as found. */
export function compareCounted(
  found: ReadonlyMap<string, Cents>,
  counted: FechamentoCaixaRapidoRequestJson,
): ApuracaoJson[] {
  const sums = new Map<string, Cents>();
  for (const [type, cents] of found) {
    const modalidade = paymentTypeFacts(type).countedAs || type;
    sums.set(modalidade, (sums.get(modalidade) ?? 0) + cents);
  }
  const fixed = countedKinds.flatMap(({ field, modalidade }) => {
    const [sum, told] = [sums.get(modalidade) ?? 0, toCents(counted[field])];
    // Pix and cards that went back after their own turn was counted: nobody has less than nothing of them in his hands.
    return modalidade !== "DINHEIRO" && sum < 0 && !told ? [] : line(modalidade, sum, told);
  });
  const others = [...sums].filter(([modalidade]) => !kindOf(modalidade));
  return [...fixed, ...others.map(([modalidade, cents]) => line(modalidade, cents, cents))].filter(
    ({ modalidade, apurado, informado }) => modalidade === "DINHEIRO" || apurado || informado,
  );
}

/** Slips of sales on credit and missing cards are no difference in money: what they stand for is still owed. */
export const isInMoney = (modalidade: string, amount: Cents): boolean =>
  modalidade !== "DUPLICATA" && !(amount < 0 && isCard(modalidade));

export const differencesInMoney = (apuracoes: readonly ApuracaoJson[] = []): { modalidade: string; amount: Cents }[] =>
  apuracoes
    .map(({ modalidade = "", diferenca }) => ({ modalidade, amount: toCents(diferenca) }))
    .filter(({ modalidade, amount }) => isInMoney(modalidade, amount));

/** Pix lies in no drawer: where the count names none, nobody has looked, and only the bank knows whether it came. */
export const isLeftToBank = ({ modalidade, informado }: ApuracaoJson): boolean =>
  modalidade === "PIX" && !toCents(informado);

/** What is missing once a surplus of another kind has made up for it: the shortage that may be posted. */
export function missingMoney(apuracoes?: readonly ApuracaoJson[]): number {
  const open = differencesInMoney(apuracoes).reduce((total, { amount }) => total + amount, 0);
  return fromCents(Math.max(0, -open - toCents(apuracoes?.find(isLeftToBank)?.apurado)));
}

export const line = (modalidade: string, found: Cents, counted: Cents): ApuracaoJson => ({
  id: modalidade,
  modalidade,
  apurado: fromCents(found),
  informado: fromCents(counted),
  diferenca: fromCents(counted - found),
});
