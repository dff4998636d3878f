/** Who may issue fiscal notes of sales documents, and of which ones. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { useAppStore } from "@/core/stores/app";
import { noteKinds, ownNotes } from "@/modules/nfe/shared/noteKinds";
import { documentType } from "./documentTypes";

export const mayOnNotes = (action: "cria" | "consulta"): boolean => ownNotes.some((kind) => useAppStore().hasPermission(`${noteKinds[kind].permission}.${action}`));

const replaceable = ["CANCELADA", "INUTILIZADA"];

/** Whether the document can become a fiscal note now; a cancelled or voided note can be replaced. */
export function mostraEmissaoNf({ id, tipo, situacao, produtos, servicos, nfeChave, nfceChave, nfeSituacao = "", nfceSituacao = "" }: PedidoJson): boolean {
  if (replaceable.includes(nfeSituacao) || replaceable.includes(nfceSituacao)) return true;
  const podeFaturar = Boolean(id) && !documentType(tipo).isOffer && (situacao === "PENDENTE" || situacao === "FECHADO") && Boolean(produtos?.length || servicos?.length);
  return podeFaturar && !nfeChave && !nfceChave;
}
