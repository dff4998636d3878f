import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { toCents, type Cents, type Decimal } from "../../../src/core/money/money.ts";

/** What an item adds to the total of its note, by which the fiscal books sum up each CFOP. */
export function bookValue({
  subtotal,
  valorFrete,
  valorSeguro,
  valorOutrasDespesas,
  impostos: { icms, ipi } = {},
}: NfeProdutoJson): Cents {
  const parts = [subtotal, valorFrete, valorSeguro, valorOutrasDespesas, icms?.stValor, icms?.stFcpValor, ipi?.valor];
  return parts.reduce<Cents>((total, value) => total + toCents(value as Decimal), -toCents(icms?.desoneracaoValor));
}
