/** Two people may issue a note for the same work: one of its sale, and one that he types. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { labelOf, mayChange, notes } from "./notes.ts";

/** Whoever types the same note each week isn't asked. */
const DAYS = 6;
/** So far back it is looked how often the customer gets such notes. */
const USUAL_DAYS = 35;

/** Whether a note soon follows another one of the same amount, and one of both was typed without a sale. */
const isTwin = (note: NfseJson, earlier: NfseJson): boolean =>
  !(note.origens?.length && earlier.origens?.length) &&
  earlier.dataHoraEmissao! >= startOf(addDays(dayOf(note.dataHoraEmissao!), -DAYS));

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
  const twin = known.findLast((other) => isTwin({ ...note, dataHoraEmissao: new Date().toISOString() }, other));
  const isUsual = known.some((one, index) => index > 0 && isTwin(one, known[index - 1]!));
  if (twin && !isUsual)
    throw new Refusal(
      409,
      "NOTA_IGUAL",
      `A ${labelOf(twin)}, de ${dayText(dayOf(twin.dataHoraEmissao!))}, já é de ${formataDinheiro(total)} para ${tomador.nome}. Emitir mais uma?`,
    );
}
