/** The payment dialog's working copy of the payment methods, and how amounts move between them. */
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { fromCents, percentOf, toCents, type Cents } from "@/core/money/money";
import type { PaymentEntry } from "@/modules/orders/shared/PedidoService";
import { discountsOfForms } from "@/modules/orders/shared/payments";

export interface PaymentForm extends PaymentEntry {
  id: string;
  nome: string;
  tipoPagamento: string;
  /** "credito", "debito", "pix" or nothing. */
  ref: string;
  cartao: boolean;
  valor: number | null;
  /** What the dialog placed itself: it moves to the next form; what was typed stays. */
  valorAutoPreenchido: number | null;
  quantidadeParcelas: number;
  quantidadeParcelasFormaPagamento: number;
  parcelasDias: number[];
  valorVendaMaiorQue: number;
  lancarContasReceber: boolean;
  tabelaPreco: string;
  descontoPercentual: number;
  cobrancaPresencial: boolean;
}

const refs: Record<string, string> = { "CARTAO CREDITO": "credito", "CARTAO DEBITO": "debito", PIX: "pix" };
const capitalized = (name: string) => name.charAt(0).toUpperCase() + name.slice(1).toLowerCase();

export function formOf(method: PaymentMethodJson): PaymentForm {
  const { id = "", nome = "", tipoPagamento = "", parcelas = [], integration } = method;
  return {
    id, nome: capitalized(nome), tipoPagamento,
    ref: refs[tipoPagamento] ?? "",
    cartao: tipoPagamento.startsWith("CARTAO"),
    valor: null, valorAutoPreenchido: null,
    codigoTransacao: "", cartaCreditoId: "", transacaoTef: "",
    quantidadeParcelas: parcelas.length || 1,
    quantidadeParcelasFormaPagamento: parcelas.length || 1,
    parcelasDias: parcelas.map(({ dias }) => Number(dias ?? 0)),
    vencimentos: [],
    valorVendaMaiorQue: Number(method.valorVendaMaiorQue ?? 0),
    lancarContasReceber: method.lancarContasReceber === true,
    tabelaPreco: method.tabelaPreco ?? "",
    descontoPercentual: Number(method.descontoPercentual ?? 0),
    cobrancaPresencial: integration?.gatewayPix?.cobrancaPresencial === true,
  };
}

const isTyped = ({ valor, valorAutoPreenchido }: PaymentForm) => valor !== null && valor !== valorAutoPreenchido;

/** Puts what is still open into a form; an amount that the dialog placed elsewhere moves along. */
export function placeRest(forms: PaymentForm[], form: PaymentForm, open: Cents, withDiscount: boolean): void {
  for (const other of forms) {
    if (other === form || isTyped(other)) continue;
    other.valor = other.valorAutoPreenchido = null;
  }
  const others = forms.filter((other) => other !== form);
  const covered = discountsOfForms(open, withDiscount ? others : others.map((other) => ({ ...other, descontoPercentual: 0 })));
  const rest = open - covered.reduce((sum, { discount, paid }) => sum + discount + paid, 0);
  const percent = withDiscount ? form.descontoPercentual : 0;
  form.valor = form.valorAutoPreenchido = rest > 0 ? fromCents(rest - percentOf(rest, percent)) : 0;
}

export interface PaymentSummary {
  discount: Cents;
  paid: Cents;
  missing: Cents;
  change: Cents;
}

export function summarize(forms: readonly PaymentForm[], open: Cents, withDiscount: boolean): PaymentSummary {
  const shares = discountsOfForms(open, withDiscount ? forms : forms.map((form) => ({ ...form, descontoPercentual: 0 })));
  const discount = shares.reduce((sum, share) => sum + share.discount, 0);
  const paid = forms.reduce((sum, { valor }) => sum + toCents(valor), 0);
  const rest = open - discount - paid;
  return { discount, paid, missing: Math.max(0, rest), change: Math.max(0, -rest) };
}
