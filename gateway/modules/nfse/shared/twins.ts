/** Two people may issue a note for the same work: one of its sale, and one that he types. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import { periodOf } from "../../../../src/modules/contracts/shared/cycles.ts";
import { isEffective } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { hasSales, ordersOf } from "../../nfe/shared/noteSales.ts";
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

/** Treatments and works are paid in up to so many days. */
const PAID_WITHIN = 731;

/** What the customer pays at a time of the sales that a note bears whole. */
function instalmentsOf(context: Context, note: NfseJson): Set<Cents> {
  const payments = ordersOf(note).flatMap((id) => orders(context).find(id)?.pagamentos?.filter(isEffective) ?? []);
  const parts = payments.flatMap(({ valorPago, parcelas = [] }) => [valorPago, ...parcelas.map(({ valor }) => valor)]);
  return new Set(parts.map((part) => toCents(part)).filter((part) => part < toCents(note.total)));
}

/** Refuses a sale's note where one was typed for an instalment of it, and the other way round: all of it would be taxed twice. */
function demandNoInstalment(context: Context, note: NfseJson): void {
  const { id, total, tomador } = note;
  const others = notes(context)
    .list({
      match: { "tomador.cpfCnpj": tomador!.cpfCnpj, situacao: ["SITUACAO_AUTORIZADA", "SITUACAO_PROCESSANDO"] },
      conditions: [{ fieldName: "dataHoraEmissao", operator: "GTE", value: startOf(addDays(today(), -PAID_WITHIN)) }],
      limit: 0,
    })
    .filter((other) => other.id !== id)
    .toSorted((one, other) => one.dataHoraEmissao!.localeCompare(other.dataHoraEmissao!));
  const [sold, typed] = [others.filter(hasSales), others.filter((other) => !hasSales(other))];
  const tell = (other: NfseJson, what: string, question: string) =>
    new Refusal(
      409,
      SAME_NOTE,
      `A ${labelOf(other)}, de ${dayText(dayOf(other.dataHoraEmissao!))}, já é ${what} para ${tomador!.nome}, de ${formataDinheiro(other.total)}. ${question}`,
    );
  if (hasSales(note)) {
    const parts = typed.length ? instalmentsOf(context, note) : new Set();
    const since =
      ordersOf(note)
        .flatMap((one) => orders(context).find(one)?.createdAt ?? [])
        .toSorted()[0] ?? "";
    const part = typed.findLast((other) => other.dataHoraEmissao! >= since && parts.has(toCents(other.total)));
    if (part) throw tell(part, "de uma parcela desta venda", "Emitir mais uma, da venda inteira?");
  } else {
    // Whoever has said so once is not asked about each month's note.
    const answered = typed.findLast((other) => other.total === total)?.dataHoraEmissao ?? "";
    const whole = sold.findLast(
      (other) => other.dataHoraEmissao! > answered && instalmentsOf(context, other).has(toCents(total)),
    );
    if (whole) throw tell(whole, "da venda inteira", "Esta é de uma parcela dela? Emitir mais uma?");
  }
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
  demandNoInstalment(context, note);
}
