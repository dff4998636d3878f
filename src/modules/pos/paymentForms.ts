/** The payment dialog's working copy of the payment methods, and how amounts move between them. */
import type { ConfigJson } from "#schema/config/config_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { TefResult } from "@/core/connector/CorvaneService";
import { dayRate } from "@/core/config/rates";
import { today } from "@/core/money/days";
import { addDays, addMonths, type Day } from "@/core/money/dueDates";
import { exchange } from "@/core/money/currencies";
import { fromCents, percentOf, toCents, type Cents } from "@/core/money/money";
import type { PaymentEntry } from "@/modules/orders/shared/PedidoService";
import { discountsOfForms, inOrderOfCounting, receivedIn } from "@/modules/orders/shared/payments";
import { givesChange, isChargedAtCounter } from "@/modules/titles/shared/paymentTypes";

export interface PaymentForm extends PaymentEntry {
  id: string;
  nome: string;
  tipoPagamento: string;
  /** "credito", "debito", "pix" or nothing. */
  ref: string;
  pix: boolean;
  cartao: boolean;
  /** How a card is charged: by the terminal at this machine, or at a machine of its own, whose code is typed. */
  tefOuPos: "tef" | "pos" | "";
  valor: number | null;
  /** Amount that the dialog filled in itself: it moves to the form chosen next, a typed amount stays. */
  valorAutoPreenchido: number | null;
  quantidadeParcelas: number;
  quantidadeParcelasFormaPagamento: number;
  parcelasDias: number[];
  /** Due dates, if they were chosen by hand; else the method's plan sets them. */
  vencimentos: string[];
  valorVendaMaiorQue: number;
  lancarContasReceber: boolean;
  tabelaPreco: string;
  descontoPercentual: number;
  cobrancaPresencial: boolean;
  /** The currency in which it receives; empty: reais. */
  moeda: string;
  /** The card was charged, and the payment is not recorded yet. */
  aprovacao?: TefResult;
  /** What was asked of the terminal, once it was asked: another amount would be another charge. */
  valorCobrado?: number;
}

const refs: Record<string, string> = { "CARTAO CREDITO": "credito", "CARTAO DEBITO": "debito", PIX: "pix" };
/** Many companies type these names in capitals; any other way of writing is meant. */
const capitalized = (name: string) =>
  name.charAt(0).toUpperCase() + (name === name.toUpperCase() ? name.slice(1).toLowerCase() : name.slice(1));

/** The state of a payment form without an amount, also after its payment is recorded. */
const untouched = () => ({
  valor: null,
  valorAutoPreenchido: null,
  codigoTransacao: "",
  cartaCreditoId: "",
  transacaoTef: "",
  redeAdquirente: "",
  quantidadeParcelas: 1,
  vencimentos: [],
  paymentId: undefined,
  aprovacao: undefined,
  valorCobrado: undefined,
  cotacao: undefined,
  valorMoeda: null,
});

/** Marks the proposed amount as typed, so that it does not move to the next form. */
export const keepAmount = (form: PaymentForm): void => void (form.valorAutoPreenchido = null);

const atNoon = (day: Day) => `${day}T12:00:00.000Z`;

/** The customer's own first due date; the others follow on the same day of the next months, or as far apart as the method's plan says. */
export function payFrom(form: PaymentForm, first: Day | null | undefined): void {
  const [start = 0] = form.parcelasDias;
  const days = Array.from(
    { length: form.quantidadeParcelas },
    (_, index) => (form.parcelasDias[index] ?? start) - start,
  );
  keepAmount(form);
  form.vencimentos = first
    ? days.map((gap) => atNoon(gap % 30 ? addDays(first, gap) : addMonths(first, gap / 30)))
    : [];
}

/** One instalment on a day of its own; the others keep theirs. */
export function payOn(form: PaymentForm, index: number, day: Day | null | undefined): void {
  keepAmount(form);
  if (day) form.vencimentos[index] = atNoon(day);
}

/** When the first instalment falls due: not before the day on which the document itself is due. */
export function firstDue({ vencimentos: [first], parcelasDias }: PaymentForm, documentDue: Day = ""): Day {
  const usual = addDays(today(), parcelasDias[0] ?? 0);
  return first?.slice(0, 10) ?? (usual > documentDue ? usual : documentDue);
}

export const emptyForm = (form: PaymentForm): void => void Object.assign(form, untouched());

export function formOf(
  method: PaymentMethodJson,
  tefOuPosPadrao: "tef" | "pos" = "pos",
  general: ConfigJson["geral"] = {},
): PaymentForm {
  const { id = "", nome = "", tipoPagamento = "", parcelas = [] } = method;
  const cartao = tipoPagamento === "CARTAO CREDITO" || tipoPagamento === "CARTAO DEBITO";
  return {
    ...untouched(),
    id,
    nome: capitalized(nome),
    tipoPagamento,
    cartao,
    ref: refs[tipoPagamento] ?? "",
    pix: tipoPagamento === "PIX",
    tefOuPos: cartao ? tefOuPosPadrao : "",
    quantidadeParcelasFormaPagamento: parcelas.length || 1,
    parcelasDias: parcelas.map(({ dias }) => Number(dias ?? 0)),
    valorVendaMaiorQue: Number(method.valorVendaMaiorQue ?? 0),
    lancarContasReceber: method.lancarContasReceber === true,
    tabelaPreco: method.tabelaPreco ?? "",
    descontoPercentual: Number(method.descontoPercentual ?? 0),
    cobrancaPresencial: isChargedAtCounter(method),
    moeda: receivedIn(method, general),
  };
}

/** What a form's amount is in the currency that it receives; typed there, the amount in reais follows. */
export const inItsCurrency = ({ valor, moeda }: PaymentForm): number =>
  fromCents(exchange(toCents(valor), 1, dayRate(moeda)));

export function typeForeign(form: PaymentForm, amount: number | null): void {
  keepAmount(form);
  form.valor = amount ? fromCents(exchange(toCents(amount), dayRate(form.moeda), 1)) : null;
}

/** What the tab remembers of an earlier opening; a text that is no list remembers nothing. */
export function readForms(text: string | null, tefOuPosPadrao: "tef" | "pos"): PaymentForm[] {
  try {
    const stored: unknown = JSON.parse(text ?? "");
    if (!Array.isArray(stored)) return [];
    return (stored as PaymentForm[]).map((form) => ({
      ...form,
      ...untouched(),
      tefOuPos: form.cartao ? tefOuPosPadrao : "",
      cobrancaPresencial: form.cobrancaPresencial === true,
      descontoPercentual: Number(form.descontoPercentual) || 0,
    }));
  } catch {
    return [];
  }
}

/** The methods as they are now, with what was typed meanwhile. */
export const renewForms = (forms: readonly PaymentForm[], fresh: readonly PaymentForm[]): PaymentForm[] =>
  fresh.map((form) => {
    const known = forms.find(({ id }) => id === form.id);
    if (!known) return form;
    const {
      descontoPercentual,
      tabelaPreco,
      nome,
      quantidadeParcelasFormaPagamento,
      parcelasDias,
      cobrancaPresencial,
      lancarContasReceber,
      valorVendaMaiorQue,
      moeda,
    } = form;
    return Object.assign(known, {
      descontoPercentual,
      tabelaPreco,
      nome,
      quantidadeParcelasFormaPagamento,
      parcelasDias,
      cobrancaPresencial,
      lancarContasReceber,
      valorVendaMaiorQue,
      moeda,
    });
  });

export const isTyped = ({ valor, valorAutoPreenchido }: PaymentForm) =>
  Number(valor) > 0 && valor !== valorAutoPreenchido;

/** At the terminal first, Pix in person last, all others as listed. */
function inOrderOfRecording(forms: readonly PaymentForm[]): PaymentForm[] {
  const rank = ({ tefOuPos, cobrancaPresencial }: PaymentForm) => (tefOuPos === "tef" ? 0 : cobrancaPresencial ? 2 : 1);
  return forms.filter(({ valor }) => Number(valor) > 0).sort((a, b) => rank(a) - rank(b));
}

export interface Counted {
  form: PaymentForm;
  discount: Cents;
  /** What is charged and recorded: of cash what was handed over, of others never more than there is to pay. */
  paid: Cents;
}

export function countForms(forms: readonly PaymentForm[], open: Cents, withDiscount: boolean): Counted[] {
  const ordered = inOrderOfRecording(forms);
  const counting = inOrderOfCounting(ordered, open);
  const shares = discountsOfForms(
    open,
    withDiscount ? counting : counting.map((form) => ({ ...form, descontoPercentual: 0 })),
  );
  let rest = open;
  const counted = shares.map(({ discount, paid }, index) => {
    const form = counting[index]!;
    const most = givesChange(form.tipoPagamento) ? paid : Math.min(paid, Math.max(0, rest - discount));
    rest -= discount + paid;
    return { form, discount, paid: most };
  });
  return ordered.map((form) => counted.find((one) => one.form === form)!);
}

/** Puts what is still open into a form; an amount that the dialog placed elsewhere moves along. */
export function placeRest(forms: PaymentForm[], form: PaymentForm, open: Cents, withDiscount: boolean): void {
  for (const other of forms) {
    if (other === form || isTyped(other) || other.aprovacao) continue;
    other.valor = other.valorAutoPreenchido = null;
  }
  const others = forms.filter((other) => other !== form);
  const rest =
    open - countForms(others, open, withDiscount).reduce((sum, { discount, paid }) => sum + discount + paid, 0);
  const percent = withDiscount ? form.descontoPercentual : 0;
  form.valor = form.valorAutoPreenchido = rest > 0 ? fromCents(rest - percentOf(rest, percent)) : null;
}

interface PaymentSummary {
  discount: Cents;
  paid: Cents;
  missing: Cents;
  change: Cents;
}

export function summarize(forms: readonly PaymentForm[], open: Cents, withDiscount: boolean): PaymentSummary {
  const counted = countForms(forms, open, withDiscount);
  const discount = counted.reduce((sum, entry) => sum + entry.discount, 0);
  const paid = counted.reduce((sum, entry) => sum + entry.paid, 0);
  const rest = open - discount - paid;
  return { discount, paid, missing: Math.max(0, rest), change: Math.max(0, -rest) };
}

/** More than any banknote: a code was scanned into the cash field. */
export const LARGEST_NOTE = 200_00;

/** One receipt alone, else both copies with an empty line between them. */
export function receiptOf({
  comprovanteViaUnica,
  comprovanteViaCliente,
  comprovanteViaEstabelecimento,
}: TefResult): string {
  if (comprovanteViaUnica) return comprovanteViaUnica;
  return comprovanteViaCliente ? `${comprovanteViaCliente}\n\n${comprovanteViaEstabelecimento ?? ""}` : "";
}
