/** Gives a paid charge back in part, such as for returned goods. */
import { TransactionSchema, type TransactionJson } from "#schema/checkout/checkout_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";

/** What is left of a charge that was given back in part. */
const leftOfCharge = ({ value, valorEstornado }: TransactionJson): Cents => toCents(value) - toCents(valorEstornado);

/**
 * The amounts are compared and added in cents. For a charge of 100.00 with 30.00 already given
 * back, 7000 cents are left: a refund of 7000 makes it whole, one of 2000 brings valorEstornado to
 * 50.00.
 */
export function refundCharge(context: Context, id: string, amount: Cents, reason: string): TransactionJson {
  const records = context.records(TransactionSchema);
  const charge = records.get(id);
  // A charge in another status is refused with the same message as too high an amount. An amount
  // equal to the rest passes.
  if (charge.status !== "TRANSACTION_STATUS_AUTHORIZED" || amount > leftOfCharge(charge))
    throw invalid(`Da cobrança nº ${charge.number} restam ${formataDinheiro(fromCents(leftOfCharge(charge)))}.`);
  const valorEstornado = fromCents(toCents(charge.valorEstornado) + amount);
  // A charge returned in part stays authorized, which the check above needs to accept a further
  // refund.
  const isWhole = valorEstornado === charge.value;
  const status = isWhole ? ("TRANSACTION_STATUS_REFUNDED" as const) : charge.status;
  const description = `Devolvidos ${formataDinheiro(fromCents(amount))}: ${reason}`;
  return records.update(id, {
    ...charge,
    status,
    valorEstornado,
    history: [...(charge.history ?? []), { dateTime: new Date().toISOString(), status, description }],
  });
}
