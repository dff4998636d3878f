/** Counters with consecutive numbers, which can restart each day or month. */
import { SequencialSchema, SequencialService, type SequencialJson } from "#schema/sequencial/sequencial_pb.js";
import { rule } from "../../core/rules.ts";

/** The last used number; 0 if the counter has restarted. */
export function countedSoFar(
  { currentSequence = 0, dailyReset, monthlyReset, lastUsedAt }: SequencialJson,
  now: Date,
): number {
  // A counter never used keeps its starting number, even if it restarts daily or monthly.
  if (!lastUsedAt) return currentSequence;
  const last = new Date(lastUsedAt);
  // The year is compared too, so March of one year is not taken for March of the next. All parts
  // follow the local clock.
  const sameMonth = last.getFullYear() === now.getFullYear() && last.getMonth() === now.getMonth();
  const sameDay = sameMonth && last.getDate() === now.getDate();
  return (dailyReset && !sameDay) || (monthlyReset && !sameMonth) ? 0 : currentSequence;
}

rule(SequencialService.method.getNext, ({ id = "", quantity = 1 }, context) => {
  const now = new Date();
  const records = context.records(SequencialSchema);
  const sequence = records.get(id);
  const first = countedSoFar(sequence, now) + 1;
  // Reserves a whole block: after 41, a quantity of 3 stores 44 and answers 42, the first of the
  // three. A restart is saved only here, with the next number taken.
  records.update(id, { ...sequence, currentSequence: first + quantity - 1, lastUsedAt: now.toISOString() });
  // Padding never shortens: with 3 digits, 58 becomes "058" and 1284 stays as it is.
  return { number: first, formatted: `${sequence.prefix ?? ""}${String(first).padStart(sequence.digits ?? 0, "0")}` };
});
