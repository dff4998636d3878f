import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { TabelaDaFormaJson } from "#schema/pedido/pedido_pb.js";
import type { PaymentForm } from "./paymentForms";

export interface PagamentoProps {
  modelValue?: boolean;
  subtotal: number;
  descontoValor?: number;
  acrescimoValor?: number;
  totalPago?: number;
  /** The customer, who may have an agreement with a payment method of its own. */
  pessoaId?: string;
  /** Of the sale: "avista" or "aprazo"; empty counts as "avista". */
  tabelaPreco?: string;
  /** The table that a payment method brought, and the one before. */
  tabelaDaForma?: TabelaDaFormaJson;
  /** Several documents at once: no discounts of methods, no price tables. */
  multiplos?: boolean;
  /** The sale's note that was sent: it has said the total, which stays as it is. */
  notaEmitida?: string;
  /** Fine and interest that are open, and stand on no note. */
  encargos?: number;
  skipFinancialPostings?: boolean;
  /** The day on which the document itself is due, such as a contract's cycle. */
  venceEm?: string;
  pagamentos?: PedidoPagamentoJson[];
  /** The documents that are paid, by which a charge is settled after a break. */
  pedidoIds?: string[];
  /** Records payments. What it throws is a failure; false ends the dialog's own work, since the sale is closed. */
  inserePagamentosCallback: (forms: PaymentForm[], skipFinancialPostings: boolean) => Promise<unknown>;
  /** Refuses what recording them would refuse, before the terminal charges a card. */
  conferePagamentosCallback?: (forms: PaymentForm[], skipFinancialPostings: boolean) => Promise<unknown>;
  aplicaTabelaCallback?: (table: string) => Promise<unknown>;
  /**
   * Put the seller's discount, or the surcharge, of the whole sale on the sale; without them, they cannot be typed here.
   */
  aplicaDescontoCallback?: (value: number) => Promise<unknown>;
  aplicaAcrescimoCallback?: (value: number, isPercent?: boolean) => Promise<unknown>;
  /** Reads the sale again, after the server has recorded a payment itself. */
  atualizaVendaCallback?: () => Promise<unknown>;
  effectuatePaymentsCallback?: () => Promise<unknown>;
  funcCancelamento?: (payment: { transacao: PedidoPagamentoJson; motivo: string }) => Promise<unknown>;
}

/** The host shows its own failure; this one was told here. */
export class Told extends Error {}
