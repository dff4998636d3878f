/** How much stands on the tabs of a sales document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { noteKinds, type SaleNote } from "@/modules/nfe/shared/noteKinds";
import { documentType } from "./shared/documentTypes";

export interface IssuedNote {
  kind: SaleNote;
  label: string;
  id: string;
  numero: string;
  situacao: string;
  chave: string;
}

/** The fiscal notes of a document; an NFS-e stands on the document itself or among its notes. */
export function notasEmitidas({
  nfeId,
  nfeNumero,
  nfeSituacao,
  nfeChave,
  nfceId,
  nfceNumero,
  nfceSituacao,
  nfceChave,
  nfseId,
  nfseNumero,
  nfseSituacao,
  nfseChave,
  dfe,
}: PedidoJson): IssuedNote[] {
  const nfse = dfe?.nfse;
  const notes = [
    { kind: "nfe", id: nfeId, numero: nfeNumero, situacao: nfeSituacao, chave: nfeChave },
    { kind: "nfce", id: nfceId, numero: nfceNumero, situacao: nfceSituacao, chave: nfceChave },
    {
      kind: "nfse",
      id: nfse?.id || nfseId,
      numero: nfse?.numero || nfseNumero,
      situacao: nfse?.situacao || nfseSituacao,
      chave: nfse?.chave || nfseChave,
    },
  ] as const;
  return notes
    .filter(({ id }) => id)
    .map((note) => ({
      ...note,
      label: noteKinds[note.kind].nome,
      id: note.id!,
      numero: String(note.numero || ""),
      situacao: note.situacao ?? "",
      chave: note.chave ?? "",
    }));
}

export function contadorAba(caption: string, order: PedidoJson, captionTabArquivos = "Arquivos"): number {
  const linked = `${documentType(order.tipo).plural} Vinculados`;
  const lists: Record<string, readonly unknown[] | undefined> = {
    Produtos: order.produtos,
    Serviços: order.servicos,
    Pagamentos: order.pagamentos,
    "Transações Online": order.transactionsOnline?.links,
    "Pagamentos Online": order.transactionsOnline?.links,
    Recorrências: order.recorrencias,
    Cobranças: order.billing?.history,
    Adicionais: order.rentCar?.extras,
    "Cobranças extras": order.rentCar?.charges,
    Histórico: order.events,
    "Notas emitidas": notasEmitidas(order),
    "Vendas Geradas": order.pedidosVinculados,
    [captionTabArquivos]: order.files,
    [linked]: order.pedidosVinculados,
  };
  return Object.hasOwn(lists, caption) ? (lists[caption]?.length ?? 0) : 0;
}
