/** The day of an acceptance, by which a purchase counts in stock, debts and books. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { dayOf, today } from "../../../core/money/days.ts";

/** Code of the events that tell of an acceptance that was undone. Their moment is that of the acceptance. */
export const UNDONE = "ACEITE_DESFEITO";

/** When a note is accepted, unless somebody says otherwise: who has undone it today corrects it, and the purchase stays in its month. */
export function acceptedOn({ eventos = [] }: NfeJson): string {
  const undone = eventos.findLast(({ codigo }) => codigo === UNDONE);
  const isCorrected = undone?.createdAt && dayOf(undone.createdAt) === today();
  return (isCorrected && undone.dataHoraEvento) || new Date().toISOString();
}
