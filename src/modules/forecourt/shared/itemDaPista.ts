/*
 * Tells whether an order item came from a fuel nozzle and describes that origin in one Portuguese
 * line. descricaoDoBico returns an empty text as soon as ehItemDaPista says no; otherwise it
 * formats both readings with formataEncerrante, whose empty result means there is no reading to
 * show.
 */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { toNumber } from "../../../core/format/numbers.ts";

/**
 * The literal text "undefined" counts as no nozzle, just as an empty or missing number does.
 */
export const ehItemDaPista = ({ postoNumBico }: PedidoProdutoJson): boolean =>
  Boolean(postoNumBico) && postoNumBico !== "undefined";

/**
 * 1234.5 becomes "1.234,500"; zero and negative values become an empty text.
 */
export const formataEncerrante = (value: unknown): string =>
  toNumber(value) > 0
    ? toNumber(value).toLocaleString("pt-BR", { minimumFractionDigits: 3, maximumFractionDigits: 3 })
    : "";

/** From which nozzle an item came, with its readings and who served. */
export function descricaoDoBico(item: PedidoProdutoJson): string {
  if (!ehItemDaPista(item)) return "";
  const [from, to] = [formataEncerrante(item.postoEncerranteInicial), formataEncerrante(item.postoEncerranteFinal)];
  // One reading is enough: with only a final one of 1234.5 the text says "? a 1.234,500".
  const readings = from || to ? ` · Encerrante ${from || "?"} a ${to || "?"}` : "";
  const attendant = item.postoFrentistaNome ? ` · Frentista ${item.postoFrentistaNome}` : "";
  return `Bico ${item.postoNumBico} Bomba ${item.postoNumBomba ?? ""} Tanque ${item.postoNumTanque ?? ""}${readings}${attendant}`;
}
