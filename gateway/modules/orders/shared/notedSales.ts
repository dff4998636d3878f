/** Open sales with a valid note: what is open of them was earned on the note's day, not on that of the payment. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { notesOn, type NoteOn } from "../../../../src/modules/orders/shared/notes.ts";
import { chargedOf, payableCents } from "../../../../src/modules/orders/shared/totals.ts";

/** What the lines cost that no valid note names: the coming stages of a work are earned with their own notes. */
function unnotedCents(order: PedidoJson): Cents {
  const { produtos = [], servicos = [], linhasComNota = [], valorDevolvido = {} } = order;
  if (!linhasComNota.length) return 0;
  const charged = chargedOf(order);
  return [...produtos, ...servicos].reduce((sum, { id = "" }, index) => {
    const left = Math.max(0, charged[index]! - toCents(valorDevolvido[id]));
    return linhasComNota.includes(id) ? sum : sum + left;
  }, 0);
}

/** What the sale asks for by its notes: nothing once it is cancelled, or if it is a courtesy. */
export const notedCents = (order: PedidoJson): Cents =>
  ["PENDENTE", "FECHADO"].includes(order.situacao ?? "") && !order.contract?.courtesy
    ? payableCents(order) - unnotedCents(order)
    : 0;

/** Whether all that was paid, or put on credit, are stages that have their notes: those that come are nobody's yet. */
export const isPaidByStages = (order: PedidoJson): boolean =>
  Boolean(order.linhasComNota?.length) && toCents(order.valorTotalPago) <= notedCents(order);

const forgotten = { notaEm: undefined, mudancas: [] } satisfies PedidoJson;

export const validNotesOn = (order: PedidoJson): NoteOn[] =>
  notesOn(order).filter(({ situacao }) => situacao === "AUTORIZADA" || situacao === "SITUACAO_AUTORIZADA");

/** Whether a valid note says that something was sold: goods on consignment have a note, too, and are nobody's purchase yet. */
const isEarned = (order: PedidoJson): boolean =>
  validNotesOn(order).some(({ kind }) => kind !== "nfe" || !order.dfe?.nfe?.semVenda);

/** The open sale, with the day from which it has a valid note. A cancelled note counts as if it had never been. */
export function withNoteDay(order: PedidoJson, day?: string): PedidoJson {
  if (order.situacao !== "PENDENTE" || isEarned(order) === Boolean(order.notaEm)) return order;
  return { ...order, ...(order.notaEm ? forgotten : { notaEm: day ?? new Date().toISOString() }) };
}

export const isPastMonth = (moment = new Date().toISOString()): boolean =>
  dayOf(moment).slice(0, 7) < today().slice(0, 7);

/** Notes what changes after the month of the note. A sale that closes on the note's day counts with its payments alone. */
export function withNoteChanges(order: PedidoJson, before?: PedidoJson): PedidoJson {
  if (!order.notaEm || !before) return order;
  const day = dayOf(order.notaEm);
  if (order.situacao === "FECHADO" && before.situacao === "PENDENTE" && day === today())
    return { ...order, ...forgotten };
  const change = notedCents(order) - notedCents(before);
  if (!change || !isPastMonth(order.notaEm)) return order;
  const entry = { em: new Date().toISOString(), valor: fromCents(change) };
  return { ...order, mudancas: [...(order.mudancas ?? []), entry] };
}

/** What a note has changed counts on its own day, also if that lies in a month that is over. */
export function changedOn(order: PedidoJson, before: PedidoJson, day = ""): PedidoJson {
  const { notaEm = "", mudancas = [] } = order;
  const known = before.mudancas?.length ?? 0;
  if (!day || mudancas.length <= known) return order;
  const em = day > notaEm ? day : notaEm;
  return { ...order, mudancas: mudancas.map((change, index) => (index < known ? change : { ...change, em })) };
}
