/** How much stands on the tabs of a sales document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { noteKinds } from "@/modules/nfe/shared/noteKinds";
import { documentType } from "./shared/documentTypes";
import { type NoteOn, notesOn } from "./shared/notes";

export interface IssuedNote extends NoteOn {
  label: string;
}

/**
 * Adds to each note of the document the display name of its kind.
 */
export const notasEmitidas = (order: PedidoJson): IssuedNote[] =>
  notesOn(order).map((note) => ({ ...note, label: noteKinds[note.kind].nome }));

/**
 * The caption shown on the tab is the key, so renaming a tab without changing its key here makes
 * its count 0. Two keys are computed: the files tab, which the caller may name, and the linked
 * documents tab, which carries the plural of the document type.
 */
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
  // Object.hasOwn keeps a caption such as "constructor" from finding an inherited member. Unknown
  // captions and absent lists count as 0.
  return Object.hasOwn(lists, caption) ? (lists[caption]?.length ?? 0) : 0;
}
