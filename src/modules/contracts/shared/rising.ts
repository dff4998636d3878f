/** What a readjustment makes of a contract's prices. */
import type { ContractRiseJson } from "#schema/pedido/contract_facts_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import {
  fromCents,
  lineTotal,
  priceDecimals,
  proportion,
  round,
  share,
  toCents,
  type Cents,
} from "../../../core/money/money.ts";

export type Line = PedidoProdutoJson | PedidoServicoJson;
export type Rise = Pick<ContractRiseJson, "percentual" | "valorFixo" | "itens" | "alvo" | "arredondamento">;

export const isProduct = (line: Line): line is PedidoProdutoJson => "produtoId" in line || "nome" in line;

function rounded(price: number, way: Rise["arredondamento"]): number {
  const cents = toCents(price);
  if (way === "ARREDONDAMENTO_REAL_ACIMA") return Math.ceil(cents / 100);
  if (way === "ARREDONDAMENTO_FINAL_90") return fromCents(Math.ceil((cents - 90) / 100) * 100 + 90);
  return price;
}

/** Whether a readjustment changes the line; free and lent items stay free. */
function isTarget(line: Line, { alvo = "ITENS_ALVO_TODOS" }: Rise): boolean {
  if (!(Number(line.valorUnitario) > 0) || ("comodato" in line && line.comodato)) return false;
  return alvo === "ITENS_ALVO_UNSPECIFIED" || alvo === "ITENS_ALVO_TODOS"
    ? true
    : alvo === (isProduct(line) ? "ITENS_ALVO_PRODUTOS" : "ITENS_ALVO_SERVICOS");
}

/** Splits a fixed amount for the whole contract among its lines. */
export function partsOf(lines: readonly Line[], rise: Rise): Cents[] {
  const worth = lines.map((line) =>
    isTarget(line, rise) ? fromCents(lineTotal(line.valorUnitario, line.quantidade ?? 1)) : 0,
  );
  const isShared = rise.valorFixo && worth.some((value) => value > 0);
  return isShared ? share(toCents(rise.valorFixo), worth) : lines.map(() => 0);
}

/** The line at its new price. `part` is what it bears of a fixed amount. */
export function risen<L extends Line>(line: L, rise: Rise, part: Cents): L {
  if (!isTarget(line, rise)) return line;
  const price = Number(line.valorUnitario);
  const item = (isProduct(line) ? line.produtoId : (line as PedidoServicoJson).servicoId) ?? "";
  const more = rise.valorFixo
    ? fromCents(part) / Number(line.quantidade || 1)
    : (price * Number(rise.itens?.[item] ?? rise.percentual ?? 0)) / 100;
  const raised = round(price + more, priceDecimals(price));
  if (raised <= price) return line;
  const valorUnitario = Math.max(price, rounded(raised, rise.arredondamento));
  if (rise.valorFixo || !line.descontoValor) return { ...line, valorUnitario };
  // The discount is a part of the price: whoever pays a tenth less goes on doing so, and pays no higher percentage.
  const descontoValor = fromCents(proportion(toCents(line.descontoValor), valorUnitario, price));
  return { ...line, valorUnitario, descontoValor };
}
