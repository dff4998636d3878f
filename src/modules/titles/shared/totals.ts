/** What titles add up to, whatever currencies they are in. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { formataDinheiro } from "../../../core/format/numbers.ts";
import { exchange, isForeign } from "../../../core/money/currencies.ts";
import { fromCents, toCents } from "../../../core/money/money.ts";

type Owed = Pick<ContasJson, "divida" | "tipoMoeda" | "cotacaoMoeda">;

/** In reais; what has no rate yet stands behind them in its own currency: "R$ 350,90 + $ 10,00". */
export function totalText(titles: readonly Owed[]): string {
  const cents = new Map([["BRL", 0]]);
  for (const { divida, tipoMoeda = "", cotacaoMoeda } of titles) {
    const rate = isForeign(tipoMoeda) ? Number(cotacaoMoeda) : 1;
    const currency = rate ? "BRL" : tipoMoeda;
    cents.set(currency, (cents.get(currency) ?? 0) + exchange(toCents(divida), rate || 1, 1));
  }
  return [...cents]
    .filter(([, amount]) => amount || cents.size === 1)
    .map(([currency, amount]) => formataDinheiro(fromCents(amount), currency))
    .join(" + ");
}
