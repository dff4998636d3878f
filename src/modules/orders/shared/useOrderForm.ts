/**
 * What is done with the open document, with its questions and messages: for the order form and for the point of sale,
 * which brings its own ways of finishing a sale.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { type OrderFrame, useOrderBase } from "../form/base";
import { useAmounts } from "../form/useAmounts";
import { useCancelling } from "../form/useCancelling";
import { useReceiving } from "../form/useReceiving";
import { areGiftsOfOnce, linesToFollowList, tellNewPrices } from "./newPrices";
import type { PedidoService } from "./PedidoService";

interface OrderFormOptions {
  service: PedidoService;
  frame: () => OrderFrame | null | undefined;
  /** Rows chosen in the list. */
  selected?: () => PedidoJson[];
  /** Whether all that was entered has arrived; false: the user was told what has not. */
  settled?: () => Promise<boolean>;
  /** Prints the open document. */
  imprimir?: () => unknown;
  /** Opens the return of the document's goods; missing: there is no place for it. */
  devolve?: () => unknown;
  /** Ends a sale that was closed outside the frame, at the point of sale. */
  finalizaPedidoComNfce?: () => unknown;
}

export function useOrderForm({
  service,
  frame,
  selected = () => [],
  settled,
  imprimir,
  devolve,
  finalizaPedidoComNfce,
}: OrderFormOptions) {
  const base = useOrderBase(service, frame);
  const { state, names, reload, stored, onLoadRecord } = base;

  // --- Customer

  async function setPessoa(person: PersonJson) {
    const before = service.record.valorSubtotal;
    const isStored = await useWork("Erro ao informar cliente.", "notice").run(
      () => stored(() => service.setPessoa(person)),
      { failed: (reason) => `ERRO: ${reason}` },
    );
    if (isStored) tellNewPrices(service, before);
    else if (service.record.id) await reload();
    else service.record.pessoa = service.getModel().pessoa;
  }

  const syncing = useWork("Sincronizar pessoa", "notice");
  const sincronizaPessoa = () =>
    syncing.run(() => stored(() => service.sincronizaPessoa()), {
      done: "Dados da pessoa atualizados a partir do cadastro.",
    });

  // --- Copies

  const copying = useWork("Clonando pedido", "notice");
  /** True when the copy was made. */
  async function clonaPedido(place: "find" | "detail" = "detail"): Promise<boolean> {
    const { nomeDocumento: nome, documentoArtigo: artigo } = names.value;
    const question = `Clonar ${artigo === "a" ? "esta" : "este"} ${nome.toLowerCase()}?`;
    const options = { confirmButtonText: "Sim", cancelButtonText: "Não", type: "info" as const };
    if (!(await agrees($confirm(question, `Clonagem de ${nome}`, options)))) return false;
    const [row] = place === "find" ? selected() : [];
    const first = row ?? { ...service.record };
    let copy: PedidoJson = {};
    let gifts: string[] = [];
    const isMade = await copying.run(
      async () => {
        const answer = await (row?.id ? service.orders.copy(row.id) : stored(() => service.clonaPedido()));
        copy = answer.pedido!;
        gifts = answer.gifts ?? [];
      },
      {
        done: `${nome} clonad${artigo} com sucesso!`,
        failed: (reason) => `${nome} não clonad${artigo} : ${reason}`,
      },
    );
    const lines = isMade ? await linesToFollowList(first, copy) : [];
    if (lines.length)
      await useWork("Preços da cópia", "notice").run(async () =>
        service.take(await service.orders.sellAsListed(copy.id!, lines)),
      );
    if (gifts.length && (await areGiftsOfOnce(copy, gifts)))
      await useWork("Valores da cópia", "notice").run(async () =>
        service.take(await service.orders.takeGifts(copy.id!, gifts)),
      );
    if (isMade && place === "find") await frame()?.find?.();
    else if (isMade) onLoadRecord();
    return isMade;
  }

  return {
    state,
    names,
    stored,
    onLoadRecord,
    setPessoa,
    sincronizaPessoa,
    ...useReceiving(base, { selected, settled, imprimir }),
    ...useAmounts(base, finalizaPedidoComNfce),
    ...useCancelling(base, devolve),
    clonaPedido,
    enviarLembrete: async () => (await import("../sendReminder")).enviarLembrete(service, stored),
  };
}

export type OrderForm = ReturnType<typeof useOrderForm>;
