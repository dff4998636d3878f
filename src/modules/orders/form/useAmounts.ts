/** Discount, surcharge, freight and coupon on the whole document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, round, toCents } from "@/core/money/money";
import { orTell } from "../shared/orTell";
import { DECIMALS, type OrderBase } from "./base";

/** `finishes` ends a sale that was closed outside the frame, at the point of sale. */
export function useAmounts(
  { service, frame, state, announceClosed, stored, onLoadRecord }: OrderBase,
  finishes?: () => unknown,
) {
  async function applyAmounts(changes: PedidoJson, failed: string) {
    const before = Object.fromEntries(
      Object.keys(changes).map((name) => [name, service.record[name as keyof PedidoJson]]),
    );
    Object.assign(service.record, changes);
    const step = () => stored(() => service.save() as Promise<unknown>);
    await orTell(failed, step, (reason) => `${failed}: ${reason}`)
      .catch((failure: unknown) => {
        Object.assign(service.record, before);
        throw failure;
      })
      .finally(onLoadRecord);
    if (service.record.situacao !== "FECHADO") return;
    state.mostraPagamento = false;
    announceClosed();
    if (!frame()) await finishes?.();
  }

  const aplicaDesconto = (value: number) =>
    applyAmounts({ descontoValor: fromCents(toCents(value)) }, "Erro ao aplicar desconto");

  /** Applies a surcharge. In percent it grows with the items; an amount stays the same. */
  function aplicaAcrescimo(value: number, isPercent = false) {
    const subtotal = Number(service.record.valorSubtotal ?? 0);
    const percent = subtotal > 0 ? { acrescimoPercentual: round((value / subtotal) * 100, DECIMALS) } : {};
    const changes = { acrescimoValor: fromCents(toCents(value)), acrescimoFixo: !isPercent, ...percent };
    return applyAmounts(changes, "Erro ao aplicar acréscimo");
  }

  const aplicaFrete = (value: number) =>
    applyAmounts({ valorFrete: fromCents(toCents(value)) }, "Erro ao aplicar frete");

  /** The code that the customer brings; an empty one takes the coupon away. */
  const aplicaCupom = (code: string) =>
    applyAmounts({ cupomCodigo: code.trim().toUpperCase() }, "Erro ao aplicar cupom");

  return { aplicaDesconto, aplicaAcrescimo, aplicaFrete, aplicaCupom };
}
