/** The sale before this one, for as long as its customer may still ask about it. */
import { computed, ref } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "@/core/format/numbers";
import { sum } from "@/core/money/money";
import { goodsNoteOn } from "@/modules/orders/shared/notes";
import { changeText, isEffective } from "@/modules/orders/shared/totals";
import { isOnCredit } from "@/modules/titles/shared/paymentTypes";
import { keepLastSale, readLastSale } from "./devicePrefs";

/** "recebido R$ 50,00 · a receber R$ 30,00": what was sold on credit is not in the drawer. */
function paidText({ pagamentos }: PedidoJson): string {
  const paid = pagamentos?.filter(isEffective) ?? [];
  const [later, now] = [true, false].map((isLater) =>
    sum(paid.filter(({ tipoPagamento }) => isOnCredit(tipoPagamento) === isLater).map(({ valorPago }) => valorPago)),
  );
  return [(now || !later) && `recebido ${formataDinheiro(now)}`, later && `a receber ${formataDinheiro(later)}`]
    .filter(Boolean)
    .join(" · ");
}

/** "NFC-e 120 autorizada" */
function noteText(sale: PedidoJson): string {
  const { nfceNumero, nfceSituacao = "" } = sale;
  const note = goodsNoteOn(sale);
  if (note?.kind === "nfe")
    return `NF-e ${note.numero} ${note.situacao === "PENDENTE" ? "espera a resposta da SEFAZ: não emita outra nota" : "autorizada"}`;
  return nfceNumero
    ? `NFC-e ${nfceNumero} ${nfceSituacao === "PENDENTE" ? "emitida em contingência: pode ser impressa" : nfceSituacao.toLowerCase()}`
    : "";
}

export function useLastSale(orgId: string) {
  const ultimaVenda = ref<PedidoJson>();
  const ultimaVendaId = ref(readLastSale(orgId));
  const textOf = (write: (sale: PedidoJson) => string) =>
    computed(() => (ultimaVenda.value ? write(ultimaVenda.value) : ""));

  return {
    ultimaVenda,
    /** Known after a reload as well. */
    ultimaVendaId,
    troco: textOf(changeText),
    ultimaPaga: textOf(paidText),
    notaDaUltima: textOf(noteText),
    /** Remembers the last closed sale. */
    remember(order: PedidoJson): void {
      if (order.situacao !== "FECHADO" || !order.id) return;
      ultimaVenda.value = order;
      ultimaVendaId.value = order.id;
      keepLastSale(orgId, order.id);
    },
  };
}
