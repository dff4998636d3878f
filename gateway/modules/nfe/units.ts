/** Serial numbers named in notes. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { ProdutoSchema, type SerialInfoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema, type SerialJson } from "#schema/serial/serial_pb.js";
import { unitsIn } from "../../../src/modules/nfe/shared/units.ts";
import type { Context } from "../../core/context.ts";
import { isAvailable } from "../stock/shared/serials.ts";

/**
 * `unit` is missing when no serial record matches both the product and the number.
 */
interface Named {
  serialNumber: string;
  unit?: SerialJson;
}

function named(context: Context, { obs, produtoId = "", variationProductId }: NfeProdutoJson): Named[] {
  const productId = variationProductId || produtoId;
  // An empty list means that there is nothing to check: unitFault then reports no fault and
  // unitsOf names no units.
  if (!context.records(ProdutoSchema).find(productId)?.hasSerialControl) return [];
  const serials = context.records(SerialSchema);
  // A number named twice counts once, so two mentions of the same one do not cover a quantity of
  // 2.
  return [...new Set(unitsIn(obs))].map((serialNumber) => ({
    serialNumber,
    unit: serials.first({ match: { productId, serialNumber } }),
  }));
}

const isThere = ({ unit }: Named) => Boolean(unit && isAvailable(unit));

/** Why the named serial numbers cannot leave stock with the item. */
export function unitFault(context: Context, item: NfeProdutoJson, quantity: number): string {
  const list = named(context, item);
  const missing = list.flatMap((one) => (isThere(one) ? [] : one.serialNumber));
  if (missing.length) return `a série ${missing.join(", ")} não está no estoque`;
  // The quantity is compared with its sign, unlike in unitsOf, so it has to be positive here.
  return list.length && list.length !== quantity
    ? `há ${list.length} ${list.length === 1 ? "número" : "números"} de série para a quantidade ${quantity.toLocaleString("pt-BR")}`
    : "";
}

/** Serial numbers to move for an item; the quantity's sign gives the direction. If the text does not match the goods, they move without. */
export function unitsOf(context: Context, item: NfeProdutoJson, quantity: number): SerialInfoJson | undefined {
  const list = named(context, item);
  if (!list.length || list.length !== Math.abs(quantity)) return undefined;
  const serialNumbers = list.map(({ serialNumber }) => serialNumber);
  // Goods that come in must not be in stock yet: one number that is already there drops the whole
  // list.
  if (quantity > 0) return list.some(isThere) ? undefined : { serialNumbers };
  // Units without a record all give `undefined` and would pass as one place. The isThere check
  // below rules them out, which also makes `unit!` hold.
  const isOnePlace = new Set(list.map(({ unit }) => unit?.stockId)).size === 1;
  return list.every(isThere) && isOnePlace ? { ids: list.map(({ unit }) => unit!.id!), serialNumbers } : undefined;
}
