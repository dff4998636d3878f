import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { type Cents, percentOf, toCents } from "../../../core/money/money.ts";

/** What an item of a note costs after its own discount and surcharge; its share of the note's own stands below the items. */
export function chargedFor(item: NfeProdutoJson): { discount: Cents; surcharge: Cents; charged: Cents } {
  const total = toCents(item.total);
  const discount = Math.min(total, toCents(item.descontoValor) + percentOf(total, item.descontoPercentual));
  const surcharge = item.outrasDespesasManual ? toCents(item.valorOutrasDespesas) : 0;
  return { discount, surcharge, charged: total - discount + surcharge };
}
