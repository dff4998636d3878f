/** Open sales with a valid note: what is open of them was earned on the note's day, not on that of the payment. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { fromCents, type Cents } from "../../../../src/core/money/money.ts";
import { notesOn } from "../../../../src/modules/orders/shared/notes.ts";
import { payableCents } from "../../../../src/modules/orders/shared/totals.ts";

/** What the sale asks for: nothing once it is cancelled, or if it is a courtesy. */
export const askedCents = (order: PedidoJson): Cents =>
  ["PENDENTE", "FECHADO"].includes(order.situacao ?? "") && !order.contract?.courtesy ? payableCents(order) : 0;

const forgotten = { notaEm: undefined, mudancas: [] } satisfies PedidoJson;

const hasValidNote = (order: PedidoJson): boolean =>
  notesOn(order).some(({ situacao }) => situacao === "AUTORIZADA" || situacao === "SITUACAO_AUTORIZADA");

/** The open sale, with the day from which it has a valid note. A cancelled note counts as if it had never been. */
export function withNoteDay(order: PedidoJson, day?: string): PedidoJson {
  if (order.situacao !== "PENDENTE" || hasValidNote(order) === Boolean(order.notaEm)) return order;
  return { ...order, ...(order.notaEm ? forgotten : { notaEm: day ?? new Date().toISOString() }) };
}

/** Notes what changes after the month of the note. A sale that closes on the note's day counts with its payments alone. */
export function withNoteChanges(order: PedidoJson, before?: PedidoJson): PedidoJson {
  if (!order.notaEm || !before) return order;
  const day = dayOf(order.notaEm);
  if (order.situacao === "FECHADO" && before.situacao === "PENDENTE" && day === today())
    return { ...order, ...forgotten };
  const change = askedCents(order) - askedCents(before);
  if (!change || day.slice(0, 7) >= today().slice(0, 7)) return order;
  const entry = { em: new Date().toISOString(), valor: fromCents(change) };
  return { ...order, mudancas: [...(order.mudancas ?? []), entry] };
}
