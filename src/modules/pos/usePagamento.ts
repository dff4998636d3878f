/** The payment of a sale: amounts, discounts, the card terminal, and the order in which everything is recorded. */
import { computed, nextTick, reactive, toRaw, watch } from "vue";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { CorvaneService } from "@/core/connector/CorvaneService";
import { dayRate } from "@/core/config/rates";
import { $showMessage } from "@/core/dialogs";
import { formataDinheiro } from "@/core/format/numbers";
import { asPercent, fromCents, percentOf, toCents } from "@/core/money/money";
import { hasErrorCode } from "@/core/services/errors";
import { newUuid } from "@/core/services/records";
import { useAppStore } from "@/core/stores/app";
import { releaseCharge, settleCharges } from "./charges";
import { methodsDiscount, sellersDiscount } from "@/modules/orders/shared/totals";
import { type PagamentoProps, Told } from "./pagamentoProps";
import {
  countForms,
  emptyForm,
  inItsCurrency,
  keepAmount,
  LARGEST_NOTE,
  type PaymentForm,
  placeRest,
  summarize,
} from "./paymentForms";
import { useCardPayment } from "./useCardPayment";
import { usePaymentForms } from "./usePaymentForms";
import { usePriceSwitch } from "./usePriceSwitch";

export type { PagamentoProps } from "./pagamentoProps";

const ECHO_MS = 1000;
const pairs = ["desconto", "acrescimo"] as const;
type ChangeField = `${(typeof pairs)[number]}${"R" | "P"}`;

interface Options {
  props: Readonly<PagamentoProps>;
  concluido: () => void;
  focusForm: (index: number) => void;
  /** Charges a Pix in person; resolves once it is paid. */
  pixPresencial: (form: PaymentForm) => void;
  /** All was paid elsewhere while the dialog was open. `isTold`: a refused payment has told the user so. */
  pagoFora?: (isTold: boolean) => void;
}

export function usePagamento({ props, concluido, focusForm, pixPresencial, pagoFora }: Options) {
  const corvane = new CorvaneService();
  const org = useAppStore().currentOrg.id;
  const forms = usePaymentForms({ props, corvane, focusForm });
  const { formasPagamentos, isWaiting, getFormasPagamentoDisponiveis } = forms;
  const state = reactive({
    loading: false,
    msgAguarde: "Aguarde...",
    descontoR: 0 as number | null,
    descontoP: 0 as number | null,
    acrescimoR: 0 as number | null,
    acrescimoP: 0 as number | null,
  });
  const money = (cents: number) => formataDinheiro(fromCents(cents));

  const subtotal = computed(() => toCents(props.subtotal));
  /** What earlier payments have taken off stays, whatever discount is typed. */
  const byMethods = computed(() => methodsDiscount(props));
  const total = computed(() =>
    Math.max(0, subtotal.value - byMethods.value - toCents(state.descontoR) + toCents(state.acrescimoR)),
  );
  const done = computed(() =>
    (props.pagamentos ?? []).filter(({ situacao }) => situacao !== "CANCELADO" && situacao !== "FALHA"),
  );
  const entered = computed(() =>
    done.value
      .filter(({ situacao }) => situacao === "LANCADO")
      .reduce((sum, { valorPago }) => sum + toCents(valorPago), 0),
  );
  const notReceived = computed(() => Math.max(0, total.value - toCents(props.totalPago)));
  /** Payments entered earlier cover the sale, and only have to be settled. */
  const isPlanned = computed(() => entered.value > 0 && entered.value >= notReceived.value);
  const pagamentosLancadosSuficientes = computed(() => !props.skipFinancialPostings && isPlanned.value);
  /** What was planned for a part of the sale; only the rest is paid now. */
  const lancado = computed(() => (isPlanned.value ? 0 : entered.value));
  const open = computed(() => notReceived.value - lancado.value);
  const withDiscount = computed(() => !props.multiplos && !props.notaEmitida);
  const descontoFormasInfo = computed(() => countForms(formasPagamentos.value, open.value, withDiscount.value));
  const summary = computed(() => summarize(formasPagamentos.value, open.value, withDiscount.value));
  /** Whether the sale is below the minimum that the payment method asks for. */
  const isTooSmall = ({ valorVendaMaiorQue }: PaymentForm) => total.value < toCents(valorVendaMaiorQue);
  const isScanned = computed(() => summary.value.change >= LARGEST_NOTE);
  const hasAmount = computed(() => formasPagamentos.value.some(({ valor }) => Number(valor) > 0) || open.value === 0);
  const habilitarBotaoFinalizar = computed(
    () => pagamentosLancadosSuficientes.value || (hasAmount.value && !isScanned.value),
  );

  // --- Opening

  /** Which field of a pair was typed here; without any, the sale says both. */
  const typed: { desconto?: ChangeField; acrescimo?: ChangeField } = {};
  function takeAmount(name: "desconto" | "acrescimo") {
    const amount = name === "desconto" ? sellersDiscount(props) : toCents(props.acrescimoValor);
    state[`${name}R`] = fromCents(amount);
    state[`${name}P`] = asPercent(amount, subtotal.value);
    typed[name] = undefined;
  }
  const takeAmounts = () => pairs.forEach(takeAmount);

  /** The payment forms as typed before a refusal, restored when the dialog is opened again. */
  let refused: { sale: string; forms: PaymentForm[] } | undefined;
  const unpaidSale = () => [...(props.pedidoIds ?? []), open.value].join();
  function keepRefused() {
    const typed = formasPagamentos.value.filter(({ valor, valorCobrado }) => valor && valorCobrado === undefined);
    refused = props.pedidoIds?.length ? { sale: unpaidSale(), forms: typed.map((form) => ({ ...form })) } : undefined;
  }
  function putBackRefused() {
    if (refused?.sale !== unpaidSale()) return;
    for (const form of formasPagamentos.value)
      Object.assign(
        form,
        refused.forms.find(({ id }) => id === form.id),
      );
  }

  function start() {
    hasLeft = false;
    proposedAt = -Infinity;
    takeAmounts();
    void corvane.verificaConexao();
    void settleCharges(corvane, org);
    void getFormasPagamentoDisponiveis();
    putBackRefused();
  }

  // --- Amounts

  function onFocusFormaPagamento(form: PaymentForm) {
    const isEmpty = !Number(form.valor) || form.valor === form.valorAutoPreenchido;
    if (isEmpty && form.valorCobrado === undefined)
      placeRest(formasPagamentos.value, form, open.value, withDiscount.value);
  }

  /** One of the four fields was typed; its partner and the placed amount follow. */
  function processaTecla(field: ChangeField) {
    const name = field.startsWith("desconto") ? "desconto" : "acrescimo";
    typed[name] = field;
    if (field.endsWith("P")) state[`${name}R`] = fromCents(percentOf(subtotal.value, state[`${name}P`]));
    else state[`${name}P`] = asPercent(toCents(state[`${name}R`]), subtotal.value);
    placeAgain();
  }

  function placeAgain() {
    const placed = formasPagamentos.value.find(({ valorAutoPreenchido }) => valorAutoPreenchido !== null);
    if (placed && placed.valorCobrado === undefined)
      placeRest(formasPagamentos.value, placed, open.value, withDiscount.value);
  }

  /** What somebody types stays; an amount that was placed elsewhere is only what is left beside it. */
  function typeAmount(form: PaymentForm) {
    keepAmount(form);
    placeAgain();
  }

  // A waiter may bring another round, and its service fee, while the guests are paying.
  const sale = () => [props.subtotal, props.descontoValor, props.acrescimoValor, props.totalPago].map(toCents).join();
  watch([sale, () => state.loading, () => props.modelValue], ([, isLoading, isOpen], [, wasLoading, wasOpen]) => {
    if (isLoading || !isOpen || !wasOpen) return;
    for (const name of pairs) {
      if (typed[name]) processaTecla(typed[name]);
      else takeAmount(name);
    }
    placeAgain();
    // Changes made while the dialog was working are its own: no message.
    if (wasLoading || !open.value) return;
    proposedAt = performance.now();
    $showMessage({ title: "A conta mudou", type: "info", message: `Agora são ${money(open.value)} a pagar.` });
  });

  /** What was typed for the whole sale has to be on the sale before anything is charged. */
  async function aplicaValoresDaVenda(): Promise<void> {
    const [discount, surcharge] = [toCents(state.descontoR), toCents(state.acrescimoR)];
    try {
      if (discount !== sellersDiscount(props)) await props.aplicaDescontoCallback?.(fromCents(discount));
      if (surcharge !== toCents(props.acrescimoValor))
        await props.aplicaAcrescimoCallback?.(fromCents(surcharge), typed.acrescimo === "acrescimoP");
    } catch (failure) {
      throw new Told("", { cause: failure });
    }
    await nextTick();
    // A discount may have lowered the fine of a late month instead of its price.
    if (toCents(state.descontoR) === sellersDiscount(props)) return;
    takeAmount("desconto");
    placeAgain();
  }

  const { trocaTabelaPelaForma, devolveTabela } = usePriceSwitch({
    props,
    formasPagamentos,
    done,
    open,
    withDiscount,
    money,
  });

  // --- Recording

  /** When the dialog last proposed another amount: Enter is ignored shortly after, so that nobody pays it unseen. */
  let proposedAt = -Infinity;
  const isEcho = () =>
    performance.now() - proposedAt < ECHO_MS &&
    formasPagamentos.value.every(({ valor, valorAutoPreenchido }) => !Number(valor) || valor === valorAutoPreenchido);

  /** Copies with the counted amounts. */
  function counted(forms: readonly PaymentForm[]): PaymentForm[] {
    const amounts = new Map(descontoFormasInfo.value.map(({ form, paid }) => [toRaw(form), fromCents(paid)]));
    return forms.map((form) => {
      form.paymentId ??= newUuid();
      const sent = { ...form, valor: form.valorCobrado ?? amounts.get(toRaw(form)) ?? 0 };
      return form.moeda ? { ...sent, cotacao: dayRate(form.moeda), valorMoeda: inItsCurrency(sent) } : sent;
    });
  }

  /** A recorded form is empty at once, so that no later try repeats it. */
  async function record(forms: readonly PaymentForm[]): Promise<boolean> {
    const answer = await props.inserePagamentosCallback(counted(forms), Boolean(props.skipFinancialPostings));
    forms.forEach(emptyForm);
    proposedAt = performance.now();
    await nextTick();
    takeAmounts();
    return answer !== false;
  }

  let isToldPaid = false;
  // A payment whose answer was lost comes back with the sale: nobody pays it again, or gets change for it.
  watch([done, () => state.loading], ([recorded, isLoading], [before, wasLoading]) => {
    if (isLoading) return;
    // Planned and shared payments have the id of their document behind the one that was sent.
    const isThere = (sent: string) => recorded.some(({ id = "" }) => id === sent || id.startsWith(`${sent}-`));
    const arrived = formasPagamentos.value.filter(
      ({ paymentId, aprovacao }) => paymentId && !aprovacao && isThere(paymentId),
    );
    arrived.forEach(emptyForm);
    if (open.value > 0) return;
    if (arrived.length) return concluido();
    // Somebody else has taken the money, at another till or from afar.
    const isNews = ({ id, situacao }: PedidoPagamentoJson) =>
      situacao !== "LANCADO" && !before.some((payment) => payment.id === id);
    if (props.modelValue && !wasLoading && recorded.some(isNews)) pagoFora?.(isToldPaid);
  });

  const { tefRealizaVenda } = useCardPayment({
    props,
    corvane,
    org,
    wait: (text) => (state.msgAguarde = text),
    check: async (form) => props.conferePagamentosCallback?.(counted([form]), Boolean(props.skipFinancialPostings)),
    record,
  });

  /** False where the dialog has nothing more to do: a card was refused, or the sale is closed. */
  async function realizaTransacaoTef(): Promise<boolean> {
    for (;;) {
      const next = descontoFormasInfo.value.find(
        ({ form, paid }) => form.tefOuPos === "tef" && (paid > 0 || form.valorCobrado !== undefined),
      );
      if (!next) return true;
      const result = await tefRealizaVenda(next.form, fromCents(next.paid));
      if (result !== "recorded") return false;
    }
  }

  async function gravaOutrosPagamentos(): Promise<boolean> {
    let others = descontoFormasInfo.value
      .filter(({ form, paid }) => form.tefOuPos !== "tef" && !form.cobrancaPresencial && paid > 0)
      .map(({ form }) => form);
    // Nothing is due, as after a discount of 100 %: close the sale with an empty cash payment.
    if (!others.length && open.value === 0 && !props.totalPago)
      others = formasPagamentos.value.filter(({ tipoPagamento }) => tipoPagamento === "DINHEIRO").slice(0, 1);
    if (!others.length) return true;
    for (const form of others) {
      if (form.tipoPagamento !== "CARTA CREDITO") continue;
      form.cartaCreditoId = String(form.cartaCreditoId || form.codigoTransacao || "").trim();
      form.codigoTransacao = form.cartaCreditoId || form.codigoTransacao;
    }
    // The sale stays open for what was planned, so nobody else names the change.
    const change = lancado.value && summary.value.change;
    const isRecorded = await record(others);
    if (change) $showMessage({ title: "Troco", type: "info", message: `Devolva ${money(change)} de troco.` });
    return isRecorded;
  }

  /** A discount may have come after the amount. */
  function recusaVendaPequena(): boolean {
    const refused = formasPagamentos.value.find(
      (form) => Number(form.valor) > 0 && form.valorCobrado === undefined && isTooSmall(form),
    );
    if (refused)
      $showMessage({
        title: refused.nome,
        type: "warning",
        message: `Esta forma vale só em vendas a partir de ${formataDinheiro(refused.valorVendaMaiorQue)}.`,
      });
    return Boolean(refused);
  }

  async function finish(): Promise<void> {
    if (pagamentosLancadosSuficientes.value && props.effectuatePaymentsCallback) {
      await props.effectuatePaymentsCallback();
      return concluido();
    }
    if (!habilitarBotaoFinalizar.value || recusaVendaPequena()) return;
    await aplicaValoresDaVenda();
    // A discount down to what was paid already has closed the sale.
    if (!props.modelValue || (await trocaTabelaPelaForma())) return;
    if (!(await realizaTransacaoTef())) return;
    if (!(await gravaOutrosPagamentos())) return;
    const pix = descontoFormasInfo.value.find(({ form, paid }) => form.cobrancaPresencial && paid > 0)?.form;
    if (pix) return pixPresencial(pix);
    void nextTick(() => focusForm(0));
    concluido();
  }

  async function finalizaPagamento(): Promise<void> {
    if (state.loading || isWaiting.value || isEcho()) return;
    state.loading = true;
    state.msgAguarde = "Aguarde...";
    refused = undefined;
    isToldPaid = false;
    try {
      await finish();
    } catch (failure) {
      keepRefused();
      isToldPaid = hasErrorCode(failure, "DOCUMENTO_FECHADO");
      // The host has shown its own failures (`Told`); what was typed stays.
      if (!(failure instanceof Told)) console.warn("Pagamento não registrado:", failure);
    } finally {
      state.loading = false;
      if (hasLeft) leave();
    }
  }

  let hasLeft = false;
  /** Leaves the dialog; a charge whose payment never arrived is put right in the background. */
  function leave() {
    hasLeft = true;
    // The work that closed the dialog ends first.
    if (state.loading) return;
    for (const { paymentId } of formasPagamentos.value) if (paymentId) releaseCharge(paymentId);
    void settleCharges(corvane, org);
  }

  return {
    ...forms,
    state,
    open,
    lancado,
    withDiscount,
    byMethods,
    total,
    summary,
    done,
    descontoFormasInfo,
    pagamentosLancadosSuficientes,
    isScanned,
    isTooSmall,
    habilitarBotaoFinalizar,
    money,
    corvane,
    start,
    leave,
    takeAmounts,
    onFocusFormaPagamento,
    processaTecla,
    typeAmount,
    finalizaPagamento,
    tefRealizaVenda,
    gravaOutrosPagamentos,
    trocaTabelaPelaForma,
    devolveTabela,
    record,
  };
}
