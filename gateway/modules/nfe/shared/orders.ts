/** Orders know how their notes stand. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";

const ORDER = "pedido:";
export const orderOrigin = (id: string): string => `${ORDER}${id}`;
export const ordersOf = ({ origens = [] }: NfeJson): string[] => origens.filter((origin) => origin.startsWith(ORDER)).map((origin) => origin.slice(ORDER.length));

/** An authorised note keeps its key in the order after it was cancelled, so that people find it. */
const hasKey = ({ situacao }: NfeJson) => situacao === "AUTORIZADA" || situacao === "CANCELADA";

function membersOf(note: NfeJson): PedidoJson {
  const chave = hasKey(note) ? note.chave : "";
  const { id, situacao, numero, serie, urlDanfe, formaEmissao } = note;
  return note.tipo === "nfce"
    ? { nfceId: id, nfceSituacao: situacao, nfceNumero: numero, nfceSerie: serie, nfceChave: chave, nfceUrlDanfe: urlDanfe, nfceFormaEmissao: formaEmissao }
    : { nfeId: id, nfeSituacao: situacao, nfeNumero: numero, nfeSerie: serie, nfeChave: chave, nfeUrlDanfe: urlDanfe, nfeFormaEmissao: formaEmissao };
}

/** Writes the note's state into the orders that it was made from. */
export function tellOrders(context: Context, note: NfeJson): void {
  const records = context.records(PedidoSchema);
  const members = membersOf(note);
  for (const id of ordersOf(note)) {
    const order = records.find(id);
    if (!order) continue;
    const dfe = { ...order.dfe, [note.tipo === "nfce" ? "nfce" : "nfe"]: { id: note.id, situacao: note.situacao, numero: note.numero, serie: note.serie, chave: hasKey(note) ? note.chave : "", urlDanfe: note.urlDanfe } };
    records.update(id, { ...order, ...members, dfe, revisao: Number(order.revisao ?? 0) + 1 }, { version: false });
  }
}
