/** Discount, surcharge, freight and coupon on the whole document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, round, toCents } from "@/core/money/money";
import { openCharges, sellersDiscount, withSellersDiscount } from "../shared/totals";
import { orTell } from "../shared/orTell";
import { DECIMALS, type OrderBase } from "./base";
import { forThisCycle } from "./thisCycle";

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

  const discounted = (value: number): PedidoJson => ({ descontoValor: withSellersDiscount(service.record, value) });

  /** In percent a surcharge grows with the items; an amount stays the same. */
  function surcharged(value: number, isPercent = false): PedidoJson {
    const subtotal = Number(service.record.valorSubtotal ?? 0);
    const percent = subtotal > 0 ? { acrescimoPercentual: round((value / subtotal) * 100, DECIMALS) } : {};
    return { acrescimoValor: fromCents(toCents(value)), acrescimoFixo: !isPercent, ...percent };
  }

  /** What somebody takes off or adds while he receives a month of a contract is for this month. What the contract had already goes on. */
  const forThisMonth = (): PedidoJson => (service.record.contract ? { contract: forThisCycle(service.record) } : {});

  /** A discount first gives up fine and interest, so that the month keeps its price, and so does its note. */
  function forgiven(value: number): PedidoJson {
    const { record } = service;
    const more = toCents(value) - sellersDiscount(record);
    const charges = Math.min(Math.max(0, more), openCharges(record));
    if (!charges) return { ...discounted(value), ...forThisMonth() };
    const isMore = more > charges;
    const { contract = record.contract } = isMore ? forThisMonth() : {};
    const encargosDispensados = fromCents(toCents(contract?.encargosDispensados) + charges);
    return {
      ...(isMore && discounted(fromCents(toCents(value) - charges))),
      contract: { ...contract, encargosDispensados },
    };
  }

  const [noDiscount, noSurcharge] = ["Erro ao aplicar desconto", "Erro ao aplicar acréscimo"] as const;
  /** For how long discount and surcharge of a contract hold, where somebody has said it. */
  function holding(what: "desconto" | "acrescimo", value: number, isOnce?: boolean): PedidoJson {
    if (isOnce === undefined) return {};
    const { record } = service;
    return {
      contract: isOnce ? forThisCycle(record, what, value) : { ...record.contract, adjustmentsThisCycleOnly: false },
    };
  }
  const aplicaDesconto = (value: number, _isPercent = false, isOnce?: boolean) =>
    applyAmounts({ ...discounted(value), ...holding("desconto", value, isOnce) }, noDiscount);
  const aplicaAcrescimo = (value: number, isPercent = false, isOnce?: boolean) =>
    applyAmounts({ ...surcharged(value, isPercent), ...holding("acrescimo", value, isOnce) }, noSurcharge);
  const descontaAoReceber = (value: number) => applyAmounts(forgiven(value), noDiscount);
  const acrescentaAoReceber = (value: number, isPercent = false) =>
    applyAmounts({ ...surcharged(value, isPercent), ...forThisMonth() }, noSurcharge);

  const aplicaFrete = (value: number) =>
    applyAmounts({ valorFrete: fromCents(toCents(value)) }, "Erro ao aplicar frete");

  /** The code that the customer brings; an empty one takes the coupon away. */
  const aplicaCupom = (code: string) =>
    applyAmounts({ cupomCodigo: code.trim().toUpperCase() }, "Erro ao aplicar cupom");

  return { aplicaDesconto, aplicaAcrescimo, descontaAoReceber, acrescentaAoReceber, aplicaFrete, aplicaCupom };
}
