/** Payment methods may charge by another price table than the sale: one table a sale, and the new total is looked at first. */
import { nextTick, type Ref } from "vue";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import type { PagamentoProps } from "./pagamentoProps";
import { type PaymentForm, placeRest } from "./paymentForms";

interface Host {
  props: Readonly<PagamentoProps>;
  formasPagamentos: Ref<PaymentForm[]>;
  /** Payments that count. */
  done: Readonly<Ref<PedidoPagamentoJson[]>>;
  open: Readonly<Ref<number>>;
  withDiscount: Readonly<Ref<boolean>>;
  money: (cents: number) => string;
}

export function usePriceSwitch({ props, formasPagamentos, done, open, withDiscount, money }: Host) {
  /** The table that the sale had before a method brought its own. One that was chosen by hand since then stays. */
  const tableBefore = (): string | undefined => {
    const { anterior = "", atual: to } = props.tabelaDaForma ?? {};
    if (!to || to !== props.tabelaPreco) return undefined;
    const asks = ({ formaPagamentoId }: PedidoPagamentoJson) =>
      (formasPagamentos.value.find(({ id }) => id === formaPagamentoId)?.tabelaPreco ?? to) === to;
    return done.value.some(asks) ? undefined : anterior;
  };

  /** One price table a sale; true when the operator has to look at a new total first. */
  async function trocaTabelaPelaForma(): Promise<boolean> {
    // A table that was chosen by hand holds for every method.
    const isFree = ["", "avista", "aprazo"].includes(props.tabelaPreco ?? "");
    if (!props.aplicaTabelaCallback || !withDiscount.value || !isFree) return false;
    const used = formasPagamentos.value.filter(({ valor }) => Number(valor) > 0);
    const tables = [...new Set(used.map(({ tabelaPreco }) => tabelaPreco).filter(Boolean))];
    if (tables.length > 1) {
      $showMessage({
        title: "Formas de tabelas diferentes",
        type: "warning",
        message: "Numa mesma venda só entram formas da mesma tabela de preço (à vista ou a prazo).",
      });
      return true;
    }
    // No payment method sets a price table any more: go back to the former one.
    const isBack = !tables.length;
    const table = isBack ? tableBefore() : tables[0];
    if (table === undefined || (table || "avista") === (props.tabelaPreco || "avista")) return false;
    const name = table === "aprazo" ? "a prazo" : "à vista";
    const before = open.value;
    if (!(await useWork("Tabela de preço", "notice").run(() => props.aplicaTabelaCallback!(table)))) return true;
    await nextTick();
    if (open.value === before) return false;
    // Money down that was typed for another method stays: the one that brought the price takes the difference.
    const bearer = used.findLast(({ tabelaPreco }) => !isBack && tabelaPreco === table) ?? used.at(-1);
    for (const form of formasPagamentos.value)
      if (form === bearer || !used.includes(form)) form.valor = form.valorAutoPreenchido = null;
    if (bearer) {
      placeRest(formasPagamentos.value, bearer, open.value, withDiscount.value);
      if (used.length > 1) bearer.valorAutoPreenchido = null;
    }
    const reason = isBack ? `A venda voltou à tabela ${name}` : `A forma escolhida cobra pela tabela ${name}`;
    $showMessage({
      title: `Preço ${name}`,
      type: "info",
      message: `${reason}: o total passou de ${money(before)} para ${money(open.value)}. Confira e finalize de novo.`,
    });
    return true;
  }

  /** Who leaves without paying by the method leaves its price as well: the sale is asked for elsewhere too, such as by link. */
  async function devolveTabela(): Promise<void> {
    const table = tableBefore();
    if (table === undefined || !props.aplicaTabelaCallback || !withDiscount.value) return;
    await useWork("Tabela de preço", "notice").run(() => props.aplicaTabelaCallback!(table));
  }

  return { trocaTabelaPelaForma, devolveTabela };
}
