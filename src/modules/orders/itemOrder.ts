/*
 * Works out a new order for a document's product or service ids and sends the complete list to the
 * service. The success message of a move carries an undo, which sends the list as it stood before.
 */
import { $showMessage } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import type { PedidoService } from "./shared/PedidoService";

/** The ids with one of them at another place, counted from 1. */
export function movedTo(ids: readonly string[], id: string, position: number): string[] {
  const others = ids.filter((other) => other !== id);
  // Unreadable numbers and 0 count as 1, fractions are cut off, and the result stays inside the
  // list: with three ids, position 9 gives index 2 and position -4 gives index 0.
  const place = Math.min(Math.max(Math.trunc(position) || 1, 1), ids.length) - 1;
  return [...others.slice(0, place), id, ...others.slice(place)];
}

/** Moves a line and offers the way back, once. */
export async function moveItem(
  service: PedidoService,
  list: "produtoIds" | "servicoIds",
  ids: string[],
  id: string,
  position: number,
  stored: <R>(step: () => Promise<R>) => Promise<R>,
) {
  // A copy, so the undo still knows the old order if the caller's array changes after the move.
  const before = [...ids];
  const send = (order: string[], message: string, action?: { text: string; run: () => unknown }) =>
    useWork("", "notice").run(
      async () => {
        await stored(() => service.reordenarItens({ [list]: order }));
        $showMessage({ message, type: "success", action });
      },
      { failed: "Não foi possível reordenar os itens." },
    );
  const next = movedTo(ids, id, position);
  // The undo passes no action of its own, so its message offers no further step back.
  const undo = { text: "Desfazer", run: () => send(before, "Ordem anterior restaurada.") };
  await send(next, `Item movido para a posição ${next.indexOf(id) + 1}.`, undo);
}
