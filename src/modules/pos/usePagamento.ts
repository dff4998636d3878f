/** The payment of a sale: amounts, discounts, the card terminal, and the order in which everything is recorded. */
import { computed, nextTick, reactive, ref, toRaw, watch } from "vue";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { CorvaneService, type TefResult } from "@/core/connector/CorvaneService";
import { dayRate } from "@/core/config/rates";
import { $alert, $showMessage } from "@/core/dialogs";
import { formataDinheiro } from "@/core/format/numbers";
import { asPercent, fromCents, percentOf, toCents } from "@/core/money/money";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { newUuid } from "@/core/services/records";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import {
  busyCharges,
  type Charge,
  confirmCharge,
  forgetCharge,
  noteCharge,
  settleCharges,
  undoCharge,
} from "./charges";
import { FormaPagamentoService } from "./shared/FormaPagamentoService";
import {
  countForms,
  emptyForm,
  formOf,
  inItsCurrency,
  LARGEST_NOTE,
  type PaymentForm,
  placeRest,
  readForms,
  receiptOf,
  renewForms,
  summarize,
} from "./paymentForms";

export interface PagamentoProps {
  modelValue?: boolean;
  subtotal: number;
  descontoValor?: number;
  acrescimoValor?: number;
  totalPago?: number;
  /** Of the sale: "avista" or "aprazo"; empty counts as "avista". */
  tabelaPreco?: string;
  /** Several documents at once: no discounts of methods, no price tables. */
  multiplos?: boolean;
  skipFinancialPostings?: boolean;
  pagamentos?: PedidoPagamentoJson[];
  /** The documents that are paid, by which a charge is settled after a break. */
  pedidoIds?: string[];
  /** Records payments. What it throws is a failure; false ends the dialog's own work, since the sale is closed. */
  inserePagamentosCallback: (forms: PaymentForm[], skipFinancialPostings: boolean) => Promise<unknown>;
  aplicaTabelaCallback?: (table: string) => Promise<unknown>;
  /** Put the discount or surcharge of the whole sale on the sale; without them, they cannot be typed here. */
  aplicaDescontoCallback?: (value: number) => Promise<unknown>;
  aplicaAcrescimoCallback?: (value: number) => Promise<unknown>;
  /** Reads the sale again, after the server has recorded a payment itself. */
  atualizaVendaCallback?: () => Promise<unknown>;
  effectuatePaymentsCallback?: () => Promise<unknown>;
  funcCancelamento?: (payment: { transacao: PedidoPagamentoJson; motivo: string }) => Promise<unknown>;
}

export const FORMS_KEY = "formasPagamentoVenda";
const ECHO_MS = 1000;
/** A scanner is faster; whoever types has looked up by then. */
const QUIET_MS = 300;

const pairs = ["desconto", "acrescimo"] as const;
type ChangeField = `${(typeof pairs)[number]}${"R" | "P"}`;

function remembered(): string | null {
  try {
    return sessionStorage.getItem(FORMS_KEY);
  } catch {
    return null;
  }
}

function remember(forms: readonly PaymentForm[]): void {
  try {
    sessionStorage.setItem(FORMS_KEY, JSON.stringify(forms));
  } catch {
    // Without storage the next opening waits for the server.
  }
}

/** Ahead of the first payment, which then finds its methods there. */
export async function fetchForms(): Promise<void> {
  if (remembered()) return;
  const methods = await new FormaPagamentoService().formasPagamentoDisponivelVenda().catch(() => []);
  if (methods.length && !remembered())
    remember(methods.map((method) => formOf(method, "pos", useConfigStore().config.geral)));
}

/** The host shows its own failure; this one was told here. */
class Told extends Error {}

interface Options {
  props: Readonly<PagamentoProps>;
  concluido: () => void;
  focusForm: (index: number) => void;
  /** Charges a Pix in person; resolves once it is paid. */
  pixPresencial: (form: PaymentForm) => void;
  /** All was paid elsewhere while the dialog was open. */
  pagoFora?: () => void;
}

export function usePagamento({ props, concluido, focusForm, pixPresencial, pagoFora }: Options) {
  const corvane = new CorvaneService();
  const methods = new FormaPagamentoService();
  const org = useAppStore().currentOrg.id;
  const formasPagamentos = ref<PaymentForm[]>([]);
  const semFormas = ref(false);
  /** No key counts before the methods are there; what is typed or scanned meanwhile would only reach them in part. */
  const isWaiting = ref(false);
  let lastKeyAt = -Infinity;
  const noteKey = () => void (lastKeyAt = performance.now());
  const state = reactive({
    loading: false,
    msgAguarde: "Aguarde...",
    descontoR: 0 as number | null,
    descontoP: 0 as number | null,
    acrescimoR: 0 as number | null,
    acrescimoP: 0 as number | null,
  });
  const tefOuPosPadrao = () => (corvane.online ? "tef" : "pos");
  const money = (cents: number) => formataDinheiro(fromCents(cents));

  const subtotal = computed(() => toCents(props.subtotal));
  const total = computed(() => Math.max(0, subtotal.value - toCents(state.descontoR) + toCents(state.acrescimoR)));
  const open = computed(() => Math.max(0, total.value - toCents(props.totalPago)));
  const withDiscount = computed(() => !props.multiplos);
  const descontoFormasInfo = computed(() => countForms(formasPagamentos.value, open.value, withDiscount.value));
  const summary = computed(() => summarize(formasPagamentos.value, open.value, withDiscount.value));
  const done = computed(() =>
    (props.pagamentos ?? []).filter(({ situacao }) => situacao !== "CANCELADO" && situacao !== "FALHA"),
  );
  const entered = computed(() =>
    done.value
      .filter(({ situacao }) => situacao === "LANCADO")
      .reduce((sum, { valorPago }) => sum + toCents(valorPago), 0),
  );
  /** What was entered before covers the sale: it only has to become effective. */
  const pagamentosLancadosSuficientes = computed(
    () => !props.skipFinancialPostings && entered.value > 0 && entered.value >= open.value,
  );
  /** Some methods are worth their fee in larger sales only. */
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
    const amount = toCents(props[`${name}Valor`]);
    state[`${name}R`] = fromCents(amount);
    state[`${name}P`] = asPercent(amount, subtotal.value);
    typed[name] = undefined;
  }
  const takeAmounts = () => pairs.forEach(takeAmount);

  async function getFormasPagamentoDisponiveis() {
    formasPagamentos.value = readForms(remembered(), tefOuPosPadrao());
    isWaiting.value = !formasPagamentos.value.length;
    if (!isWaiting.value) void nextTick(() => focusForm(0));
    try {
      const listed = (await methods.formasPagamentoDisponivelVenda()).map((method) =>
        formOf(method, tefOuPosPadrao(), useConfigStore().config.geral),
      );
      // A charge belongs to one stored sale, and is money at once.
      const mayCharge = props.pedidoIds?.length === 1 && !props.skipFinancialPostings;
      const fresh = mayCharge ? listed : listed.filter(({ cobrancaPresencial }) => !cobrancaPresencial);
      const first = formasPagamentos.value[0]?.id;
      const isTyped = formasPagamentos.value.some(
        ({ valor, valorAutoPreenchido }) => Number(valor) > 0 && valor !== valorAutoPreenchido,
      );
      formasPagamentos.value = renewForms(formasPagamentos.value, fresh);
      remember(fresh);
      semFormas.value = !fresh.length;
      if (isWaiting.value) return letIn();
      // Another method may come first by now.
      if (formasPagamentos.value[0]?.id !== first && !isTyped) void nextTick(() => focusForm(0));
    } catch (failure) {
      if (!formasPagamentos.value.length)
        void $alert({ title: "Pagamento", text: getErrorMessage(failure), icon: "error" });
    }
  }

  /** Once nobody is in the middle of a number, the first method gets the cursor. */
  async function letIn(): Promise<void> {
    for (let quiet = 0; (quiet = performance.now() - lastKeyAt) < QUIET_MS;)
      await new Promise((resolve) => setTimeout(resolve, QUIET_MS - quiet));
    isWaiting.value = false;
    await nextTick();
    if (props.modelValue !== false) focusForm(0);
  }

  function start() {
    hasLeft = false;
    proposedAt = -Infinity;
    takeAmounts();
    void corvane.verificaConexao();
    void settleCharges(corvane, org);
    void getFormasPagamentoDisponiveis();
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

  // A waiter may bring another round, and its service fee, while the guests are paying.
  const sale = () => [props.subtotal, props.descontoValor, props.acrescimoValor, props.totalPago].map(toCents).join();
  watch([sale, () => state.loading, () => props.modelValue], ([, isLoading, isOpen], [, wasLoading, wasOpen]) => {
    if (isLoading || !isOpen || !wasOpen) return;
    for (const name of pairs) {
      if (typed[name]) processaTecla(typed[name]);
      else takeAmount(name);
    }
    placeAgain();
    // What changed while the dialog worked was changed by it.
    if (wasLoading || !open.value) return;
    proposedAt = performance.now();
    $showMessage({ title: "A conta mudou", type: "info", message: `Agora são ${money(open.value)} a pagar.` });
  });

  /** What was typed for the whole sale has to be on the sale before anything is charged. */
  async function aplicaValoresDaVenda(): Promise<void> {
    const [discount, surcharge] = [toCents(state.descontoR), toCents(state.acrescimoR)];
    try {
      if (discount !== toCents(props.descontoValor)) await props.aplicaDescontoCallback?.(fromCents(discount));
      if (surcharge !== toCents(props.acrescimoValor)) await props.aplicaAcrescimoCallback?.(fromCents(surcharge));
    } catch (failure) {
      throw new Told("", { cause: failure });
    }
    await nextTick();
  }

  /** The table that the sale had before the dialog switched it. */
  let switched: { sale?: string; from: string; to: string } | undefined;
  // One that was chosen by hand since then stays.
  watch(
    () => props.tabelaPreco ?? "",
    (table) => void (switched && table !== switched.to && table !== switched.from && (switched = undefined)),
  );
  const tableBefore = (): string | undefined => {
    if (!switched || switched.sale !== props.pedidoIds?.[0] || switched.to !== props.tabelaPreco) return undefined;
    const { to } = switched;
    const asks = ({ formaPagamentoId }: PedidoPagamentoJson) =>
      (formasPagamentos.value.find(({ id }) => id === formaPagamentoId)?.tabelaPreco ?? to) === to;
    return done.value.some(asks) ? undefined : switched.from;
  };

  /** One price table a sale; true when the operator has to look at a new total first. */
  async function trocaTabelaPelaForma(): Promise<boolean> {
    // A table that was chosen by hand holds for every method.
    if (!props.aplicaTabelaCallback || props.multiplos || !["", "avista", "aprazo"].includes(props.tabelaPreco ?? ""))
      return false;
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
    // Whoever pays otherwise after all gets the price back that he had.
    const isBack = !tables.length;
    const table = isBack ? tableBefore() : tables[0];
    if (table === undefined || (table || "avista") === (props.tabelaPreco || "avista")) return false;
    const name = table === "aprazo" ? "a prazo" : "à vista";
    const [before, from] = [open.value, props.tabelaPreco ?? ""];
    const last = switched;
    switched = isBack ? undefined : { sale: props.pedidoIds?.[0], from, to: table };
    try {
      await props.aplicaTabelaCallback(table);
    } catch (failure) {
      switched = last;
      $showMessage({ title: "Tabela de preço", type: "error", message: getErrorMessage(failure) });
      return true;
    }
    await nextTick();
    if (open.value === before) return false;
    for (const form of formasPagamentos.value) form.valor = form.valorAutoPreenchido = null;
    if (used.length === 1) placeRest(formasPagamentos.value, used[0]!, open.value, withDiscount.value);
    const reason = isBack ? `A venda voltou à tabela ${name}` : `A forma escolhida cobra pela tabela ${name}`;
    $showMessage({
      title: `Preço ${name}`,
      type: "info",
      message: `${reason}: o total passou de ${money(before)} para ${money(open.value)}. Confira e finalize de novo.`,
    });
    return true;
  }

  // --- Recording

  /** When the dialog proposed another amount: the rest of a part payment, or a bill that grew. A hurried hand must not pay it unseen. */
  let proposedAt = -Infinity;
  const isEcho = () =>
    performance.now() - proposedAt < ECHO_MS &&
    formasPagamentos.value.every(({ valor, valorAutoPreenchido }) => !Number(valor) || valor === valorAutoPreenchido);

  /** Records copies with the counted amounts; a recorded form is empty at once, so that no later try repeats it. */
  async function record(forms: readonly PaymentForm[]): Promise<boolean> {
    const counted = new Map(descontoFormasInfo.value.map(({ form, paid }) => [toRaw(form), fromCents(paid)]));
    const sent = forms.map((form) => {
      form.paymentId ??= newUuid();
      const sent = { ...form, valor: form.valorCobrado ?? counted.get(toRaw(form)) ?? 0 };
      return form.moeda ? { ...sent, cotacao: dayRate(form.moeda), valorMoeda: inItsCurrency(sent) } : sent;
    });
    const answer = await props.inserePagamentosCallback(sent, Boolean(props.skipFinancialPostings));
    forms.forEach(emptyForm);
    proposedAt = performance.now();
    await nextTick();
    takeAmounts();
    return answer !== false;
  }

  // A payment whose answer was lost comes back with the sale: nobody pays it again, or gets change for it.
  watch([done, () => state.loading], ([recorded, isLoading], [before, wasLoading]) => {
    if (isLoading) return;
    const ids = new Set(recorded.map(({ id }) => id));
    const arrived = formasPagamentos.value.filter(
      ({ paymentId, aprovacao }) => paymentId && !aprovacao && ids.has(paymentId),
    );
    arrived.forEach(emptyForm);
    if (open.value > 0) return;
    if (arrived.length) return concluido();
    // Somebody else has taken the money, at another till or from afar.
    const isNews = ({ id, situacao }: PedidoPagamentoJson) =>
      situacao !== "LANCADO" && !before.some((payment) => payment.id === id);
    if (props.modelValue && !wasLoading && recorded.some(isNews)) pagoFora?.();
  });

  const tell = (title: string, failure: unknown) =>
    $showMessage({ title, type: "error", message: getErrorMessage(failure), time: 8000 });

  async function charge(form: PaymentForm, paid: number): Promise<TefResult> {
    form.paymentId ??= newUuid();
    form.valorCobrado ??= paid;
    busyCharges.add(form.paymentId);
    noteCharge({ id: form.paymentId, pedidoIds: props.pedidoIds ?? [], valor: form.valorCobrado, org });
    state.msgAguarde = "Siga as instruções do terminal de cartão";
    const type = form.ref === "debito" ? "debito" : "credito";
    return corvane.crt(form.valorCobrado, "", type, "estabelecimento", form.quantidadeParcelas, form.paymentId);
  }

  /** Nothing was charged, or it was undone: the amount may change again. */
  function release(form: PaymentForm) {
    if (form.paymentId) busyCharges.delete(form.paymentId);
    Object.assign(form, {
      aprovacao: undefined,
      valorCobrado: undefined,
      paymentId: undefined,
      transacaoTef: "",
      codigoTransacao: "",
    });
  }

  /** True once the card is charged and its payment recorded; a host that closed the sale meanwhile ends everything. */
  async function tefRealizaVenda(form: PaymentForm, paid: number): Promise<"recorded" | "closed" | "refused"> {
    if (!form.aprovacao) {
      let answer: TefResult;
      try {
        answer = await charge(form, paid);
      } catch (failure) {
        const isUnknown = hasErrorCode(failure, "NO_RESPONSE");
        const hint = isUnknown
          ? " Finalize de novo para saber se o cartão foi cobrado: ele não é cobrado duas vezes."
          : "";
        $showMessage({
          title: "Transação TEF",
          type: "error",
          message: `${getErrorMessage(failure)}${hint}`,
          time: 10_000,
        });
        if (!isUnknown) {
          forgetCharge(form.paymentId!);
          release(form);
        }
        throw new Told("", { cause: failure });
      }
      if (answer.statusTransacao !== "APROVADA") {
        forgetCharge(form.paymentId!);
        release(form);
        $showMessage({ title: "Transação TEF", type: "error", message: answer.mensagemOperador, time: 8000 });
        return "refused";
      }
      $showMessage({ type: "success", message: `Transação TEF: ${answer.mensagemOperador}` });
      Object.assign(form, {
        aprovacao: answer,
        transacaoTef: receiptOf(answer),
        codigoTransacao: answer.codigoAutorizacao,
        redeAdquirente: answer.redeAdquirente,
      });
    }
    const own: Charge = {
      id: form.paymentId!,
      pedidoIds: props.pedidoIds ?? [],
      valor: form.valorCobrado!,
      org,
      transaction: toRaw(form.aprovacao),
    };
    noteCharge(own);
    let isOpen: boolean;
    try {
      isOpen = await record([form]);
    } catch (failure) {
      tell("Gravação do Pagamento", failure);
      // Without an answer it may be stored: the approval stays, and the next try only records.
      if (!hasErrorCode(failure, "NO_RESPONSE")) await giveBack(form, own);
      throw new Told("", { cause: failure });
    }
    busyCharges.delete(own.id);
    // What the terminal does not hear now, it hears at the next opening.
    await confirmCharge(corvane, own).catch((failure: unknown) =>
      console.warn("Confirmação no terminal adiada:", failure),
    );
    return isOpen ? "recorded" : "closed";
  }

  async function giveBack(form: PaymentForm, own: Charge) {
    try {
      await undoCharge(corvane, own);
      release(form);
      $showMessage({
        title: "Cartão",
        type: "warning",
        message: `A cobrança de ${formataDinheiro(own.valor)} no cartão foi desfeita no terminal.`,
        time: 10_000,
      });
    } catch (failure) {
      void $alert({
        title: "Cartão",
        icon: "error",
        text: `O cartão foi cobrado em ${formataDinheiro(own.valor)}, o pagamento foi recusado e o terminal não desfez a cobrança: ${getErrorMessage(failure)}`,
      });
    }
  }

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
    // What was given away wholly still has to be closed by somebody.
    if (!others.length && open.value === 0 && !props.totalPago)
      others = formasPagamentos.value.filter(({ tipoPagamento }) => tipoPagamento === "DINHEIRO").slice(0, 1);
    if (!others.length) return true;
    for (const form of others) {
      if (form.tipoPagamento !== "CARTA CREDITO") continue;
      form.cartaCreditoId = String(form.cartaCreditoId || form.codigoTransacao || "").trim();
      form.codigoTransacao = form.cartaCreditoId || form.codigoTransacao;
    }
    return record(others);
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
    try {
      await finish();
    } catch (failure) {
      // The host has told its own; what was typed stays.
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
    for (const { paymentId } of formasPagamentos.value) if (paymentId) busyCharges.delete(paymentId);
    void settleCharges(corvane, org);
  }

  return {
    state,
    isWaiting,
    noteKey,
    formasPagamentos,
    semFormas,
    open,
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
    finalizaPagamento,
    tefRealizaVenda,
    gravaOutrosPagamentos,
    trocaTabelaPelaForma,
    getFormasPagamentoDisponiveis,
    record,
  };
}
