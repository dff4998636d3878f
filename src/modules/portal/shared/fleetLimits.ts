/** What a vehicle may take, in words. For client and gateway. */
import { formataDinheiro, quantityText, toNumber } from "../../../core/format/numbers.ts";

interface Limits {
  limiteLitrosAbastecimento?: unknown;
  limiteValorAbastecimento?: unknown;
  limiteLitrosDia?: unknown;
  limiteLitrosMes?: unknown;
}

/** "50 L por abastecimento · 600 L por mês"; 0 is no limit. */
export function limitsText({
  limiteLitrosAbastecimento,
  limiteValorAbastecimento,
  limiteLitrosDia,
  limiteLitrosMes,
}: Limits): string {
  const litres = (value: unknown, when: string) =>
    toNumber(value as number) > 0 ? `${quantityText(Math.round(toNumber(value as number)))} L ${when}` : "";
  const money = toNumber(limiteValorAbastecimento as number);
  const parts = [
    litres(limiteLitrosAbastecimento, "por abastecimento"),
    money > 0 ? `${formataDinheiro(money)} por abastecimento` : "",
    litres(limiteLitrosDia, "por dia"),
    litres(limiteLitrosMes, "por mês"),
  ];
  return parts.filter(Boolean).join(" · ") || "Sem limite";
}
