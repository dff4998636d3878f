/** Two people may issue a note for the same work: one of its sale, and one that he types. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { periodOf } from "../../../../src/modules/contracts/shared/cycles.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { ordersOf } from "../../nfe/shared/noteSales.ts";
import { orders } from "../../orders/shared/orders.ts";
import { labelOf, mayChange, notes } from "./notes.ts";

export const SAME_NOTE = "NOTA_IGUAL";

/** Whoever types the same note each week isn't asked. */
const DAYS = 6;
/** So far back it is looked how often the customer gets such notes. */
const USUAL_DAYS = 35;

/** Whether two notes may be about the same work: one of both was typed without a sale. */
const mayBeSame = (one: NfseJson, other: NfseJson): boolean => !(one.origens?.length && other.origens?.length);

const isSoonAfter = (note: NfseJson, earlier: NfseJson): boolean =>
  mayBeSame(note, earlier) && earlier.dataHoraEmissao! >= startOf(addDays(dayOf(note.dataHoraEmissao!), -DAYS));

/** Whether the earlier note came within the month of a contract to which one of both belongs: its customer may have asked for it by phone. */
function isOfSameMonth(context: Context, note: NfseJson, earlier: NfseJson): boolean {
  const monthsOf = (own: NfseJson) => ordersOf(own).flatMap((id) => periodOf(orders(context).find(id) ?? {}) ?? []);
  return (
    monthsOf(note).some(({ start }) => dayOf(earlier.dataHoraEmissao!) >= start) ||
    monthsOf(earlier).some(({ end }) => today() < end)
  );
}

/** Refuses a note if the customer has just got its twin, unless he gets such notes every few days, as for sessions or day rates. */
export function demandNoTwin(context: Context, note: NfseJson): void {
  const { id, total, tomador, notaSubstituta } = note;
  if (!mayChange(note) || !tomador?.cpfCnpj || notaSubstituta?.eSubstituidora) return;
  const known = notes(context)
    .list({
      match: { total, "tomador.cpfCnpj": tomador.cpfCnpj, situacao: ["SITUACAO_AUTORIZADA", "SITUACAO_PROCESSANDO"] },
      conditions: [{ fieldName: "dataHoraEmissao", operator: "GTE", value: startOf(addDays(today(), -USUAL_DAYS)) }],
      limit: 0,
    })
    .filter((other) => other.id !== id)
    .toSorted((one, other) => one.dataHoraEmissao!.localeCompare(other.dataHoraEmissao!));
  const now = { ...note, dataHoraEmissao: new Date().toISOString() };
  const twin = known.findLast(
    (other) => isSoonAfter(now, other) || (mayBeSame(note, other) && isOfSameMonth(context, note, other)),
  );
  const isUsual = known.some((one, index) => index > 0 && isSoonAfter(one, known[index - 1]!));
  if (twin && !isUsual)
    throw new Refusal(
      409,
      SAME_NOTE,
      `A ${labelOf(twin)}, de ${dayText(dayOf(twin.dataHoraEmissao!))}, já é de ${formataDinheiro(total)} para ${tomador.nome}. Emitir mais uma?`,
    );
}
