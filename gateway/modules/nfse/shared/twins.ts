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

/** Refuses a note if the customer has just got one of the same amount, and one of both was typed without a sale. */
export function demandNoTwin(context: Context, note: NfseJson): void {
  const { id, total, tomador, origens = [], notaSubstituta } = note;
  if (!mayChange(note) || !tomador?.cpfCnpj || notaSubstituta?.eSubstituidora) return;
  const twin = notes(context)
    .list({
      match: { total, "tomador.cpfCnpj": tomador.cpfCnpj, situacao: ["SITUACAO_AUTORIZADA", "SITUACAO_PROCESSANDO"] },
    })
    .find(
      (other) =>
        other.id !== id &&
        !(origens.length && other.origens?.length) &&
        (other.dataHoraEmissao ?? "") >= startOf(addDays(today(), -DAYS)),
    );
  if (twin)
    throw new Refusal(
      409,
      "NOTA_IGUAL",
      `A ${labelOf(twin)}, de ${dayText(dayOf(twin.dataHoraEmissao!))}, já é de ${formataDinheiro(total)} para ${tomador.nome}. Emitir mais uma?`,
    );
}
