/** Sales ask for what their notes add or withhold, also once they open again, end or are merged. */
import { joinSales } from "../orders/shared/joining.ts";
import { endNoteDebts, passNoteDebts, returnNoteDebts, settleNoteDebts } from "./shared/noteDebts.ts";

joinSales("noteDebts", {
  // Payments are taken back first, with their titles, and the parts of a merged sale get back what is theirs.
  after: ["payments", "merges"],
  changed: (context, order, before) => {
    if (order.situacao === "PENDENTE" && before?.situacao === "FECHADO") settleNoteDebts(context, order.id!);
  },
  // What a note had taken off the debt of a payment comes off the open sale again.
  paid: (context, order, { situacao }) => {
    if (order.situacao === "PENDENTE" && situacao === "CANCELADO") settleNoteDebts(context, order.id!);
  },
  cancel: (context, order, reason) => {
    endNoteDebts(context, order, reason);
    return { ...order, valorNotas: 0 };
  },
  remove: (context, order) => endNoteDebts(context, order, "Documento excluído"),
  merged: (context, sources, merged) => sources.forEach((source) => passNoteDebts(context, source, merged)),
  separated: returnNoteDebts,
});
