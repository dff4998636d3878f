/** Who may issue fiscal notes of sales documents, and of which ones. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { useAppStore } from "@/core/stores/app";
import { noteKinds, type SaleNote } from "@/modules/nfe/shared/noteKinds";
import { documentType } from "./documentTypes";
import { goodsNoteOn, noteName, noteOn, serviceNotesOn } from "./notes";

const ofSales = Object.values(noteKinds).filter(({ isOfSales }) => isOfSales);
const mayOn = (action: "cria" | "consulta", kinds = ofSales) =>
  kinds.some(({ permission }) => useAppStore().hasPermission(`${permission}.${action}`));
export const mayOnNotes = (action: "cria" | "consulta"): boolean => mayOn(action);

const replaceable = ["CANCELADA", "INUTILIZADA"];

/** Some of the services, or a part of one, have no note yet. City halls take it without a municipal registration too. */
function isServiceNoteDue(order: PedidoJson): boolean {
  const notes = serviceNotesOn(order);
  const isSent = notes.length > 0 && notes.every(({ situacao }) => ["AUTORIZADA", "PROCESSANDO"].includes(situacao));
  const { servicos = [], linhasComNota = [] } = order;
  const isLeft =
    Number(order.servicosSemNota) > 0 ||
    (linhasComNota.length > 0 && servicos.some(({ id = "", total }) => total && !linhasComNota.includes(id)));
  return servicos.length > 0 && (!isSent || isLeft);
}

/** Why the document gets no note of this kind any more. Who still owes the one of its bath must not press the one of its shampoo again. */
export function whyNoNote(order: PedidoJson, kind: SaleNote): string {
  if (kind === "nfse") return isServiceNoteDue(order) ? "" : `O pedido já tem a ${noteName(noteOn(order, kind))}`;
  const note = goodsNoteOn(order);
  const isWaiting = note?.situacao === "PENDENTE";
  if (!note || (isWaiting && note.kind === kind)) return "";
  if (isWaiting && note.kind === "nfe") return `A ${noteName(note)} espera a resposta da SEFAZ: não emita outra nota`;
  const reprint = note.kind === "nfce" && kind === "nfe" ? ': nela, use "NF-e de reimpressão"' : "";
  return `O pedido já tem a ${noteName(note)}${reprint}`;
}

/** Whether the user can make a fiscal note of the document now; a cancelled or voided note can be replaced. */
export function mostraEmissaoNf(order: PedidoJson): boolean {
  const { id, tipo, situacao, produtos } = order;
  const ofGoods = [noteOn(order, "nfe"), noteOn(order, "nfce")];
  if (ofGoods.some((note) => replaceable.includes(note.situacao))) return true;
  if (!id || documentType(tipo).isOffer || (situacao !== "PENDENTE" && situacao !== "FECHADO")) return false;
  const isGoodsNoteDue = Boolean(produtos?.length) && !ofGoods.some(({ chave }) => chave);
  return (
    (isGoodsNoteDue && mayOn("cria", [noteKinds.nfe, noteKinds.nfce])) ||
    (isServiceNoteDue(order) && mayOn("cria", [noteKinds.nfse]))
  );
}
