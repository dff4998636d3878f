/** Notifies users when suppliers cancel or change accepted notes, so that they are not paid by mistake. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { Context } from "../../../core/context.ts";
import { defineEvent, notify } from "../../../core/notifications.ts";
import { keepTitle, titlesOf } from "../../titles/shared/titles.ts";
import { keepNote, labelOf, noteEvent, notes } from "./notes.ts";

export const toBeChecked = defineEvent({
  key: "fiscal.nota_fornecedor",
  name: "Nota de fornecedor a conferir",
  description:
    "O fornecedor cancelou uma nota já aceita, a nota dele tem outros valores, ou ela vence e ninguém a aceitou",
  group: "fiscal",
  permission: ["fiscal.nfe_entrada.consulta", "financeiro.contas_pagar.consulta"],
});
const EVENT = "FORNECEDOR";
const CANCELLED = "Cancelada pelo emitente";

/** Adds a remark to the note, and notifies the users responsible for notes and payables. */
export function tellOfNote(context: Context, note: NfeJson, title: string, text: string): NfeJson {
  const eventos = [...(note.eventos ?? []), noteEvent(context, EVENT, text)];
  notify(context, { event: toBeChecked, title, body: text, actionUrl: `/nfe-entrada?id=${note.id}`, tag: note.id });
  return keepNote(context, { ...note, eventos }, { version: true });
}

export const isCancelledByIssuer = ({ motivoCancelamento, entradaMotivoRejeicao }: NfeJson): boolean =>
  motivoCancelamento === CANCELLED || entradaMotivoRejeicao === CANCELLED;

export const asCancelled = (note: NfeJson): NfeJson => ({
  ...note,
  situacao: "REJEITADA",
  entradaMotivoRejeicao: CANCELLED,
  entradaDataHoraAceiteRejeicao: new Date().toISOString(),
});

/** Stores that the supplier has cancelled the note. Goods and payables of an accepted one stay until a user has checked them. */
export function cancelledByIssuer(context: Context, id: string): NfeJson {
  return context.transaction(() => {
    const note = notes(context).get(id);
    if (isCancelledByIssuer(note)) return note;
    const marked = { ...note, motivoCancelamento: CANCELLED, dataHoraCancelamento: new Date().toISOString() };
    if (note.situacao !== "ACEITA") return keepNote(context, asCancelled(marked), { version: true });
    for (const title of titlesOf(context, "NFE_ENTRADA", id))
      keepTitle(context, { ...title, descricao: `NOTA CANCELADA. ${title.descricao ?? ""}`.slice(0, 120) }, title);
    return tellOfNote(
      context,
      marked,
      `${note.pessoa?.nome} cancelou a ${labelOf(note)}`,
      "O fornecedor cancelou esta nota depois do aceite. Não a pague. Aceite a que vem no lugar dela, e esta sai sozinha. Se aquela já foi aceita, ou não vem, desfaça o aceite desta.",
    );
  });
}
