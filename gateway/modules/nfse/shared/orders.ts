/** Sales know how their notes of services stand. */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import { ordersOf, storeInOrders } from "../../nfe/shared/orders.ts";
import type { Context } from "../../../core/context.ts";

/** An authorised note keeps its key in the sale after it was cancelled, so that people find it. */
const withKey = new Set<string>(["AUTORIZADA", "CANCELADA", "SUBSTITUIDA"]);

/** One that is to take the place of another stands aside until it does. */
const isAside = ({ notaSubstituta, situacao }: NfseJson): boolean =>
  Boolean(notaSubstituta?.eSubstituidora) && !withKey.has((situacao ?? "").replace("SITUACAO_", ""));

/** Writes the note's state into the sales that it was made from. Without an id the note is gone. */
export function tellOrders(context: Context, note: NfseJson): void {
  if (isAside(note)) return;
  const { id = "", numero = "", codigoVerificacao = "", urlPdf: urlDanfse = "" } = note;
  const situacao = id ? (note.situacao ?? "").replace("SITUACAO_", "") : "";
  const chave = withKey.has(situacao) ? note.chaveAcesso : "";
  storeInOrders(
    context,
    ordersOf(note),
    (order) => ({
      ...order,
      nfseId: id,
      nfseNumero: numero,
      nfseChave: chave,
      nfseSituacao: situacao,
      nfseUrlDanfe: urlDanfse,
      dfe: { ...order.dfe, nfse: { ...order.dfe?.nfse, id, situacao, numero, chave, codigoVerificacao, urlDanfse } },
    }),
    (order) =>
      situacao === "AUTORIZADA" && (order.nfseSituacao !== situacao || order.nfseId !== id)
        ? `NFS-e ${numero} autorizada`
        : undefined,
  );
}
