/** The payment methods of a sale as the dialog shows them: those it remembers at once, then those of the server. */
import { nextTick, ref, type Ref } from "vue";
import { CashbackService as cashbackCalls } from "#schema/contacashback/conta_cashback_calls.js";
import type { CorvaneService } from "@/core/connector/CorvaneService";
import { useLoad } from "@/core/dialogs/useLoad";
import { tell } from "@/core/dialogs/useWork";
import { filterService } from "@/core/filters/FilterService";
import { useConfigStore } from "@/core/stores/config";
import { customerCredit } from "@/modules/titles/shared/customerCredit";
import type { PagamentoProps } from "./pagamentoProps";
import { formOf, type PaymentForm, readForms, renewForms } from "./paymentForms";
import { FormaPagamentoService } from "./shared/FormaPagamentoService";

export const FORMS_KEY = "formasPagamentoVenda";
/** A scanner is faster; whoever types has looked up by then. */
const QUIET_MS = 300;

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

/** Preloads the payment methods into the cache, for the first payment. */
export async function fetchForms(): Promise<void> {
  if (remembered()) return;
  const methods = await new FormaPagamentoService().formasPagamentoDisponivelVenda().catch(() => []);
  if (methods.length && !remembered())
    remember(methods.map((method) => formOf(method, "pos", useConfigStore().config.geral)));
}

interface Host {
  props: Readonly<PagamentoProps>;
  corvane: CorvaneService;
  focusForm: (index: number) => void;
}

export function usePaymentForms({ props, corvane, focusForm }: Host) {
  const methods = new FormaPagamentoService();
  const load = useLoad("", "inPlace");
  const formasPagamentos = ref<PaymentForm[]>([]);
  const semFormas = ref(false);
  /** The payment methods are loading; keys are ignored until then. */
  const isWaiting = ref(false);
  let lastKeyAt = -Infinity;
  const noteKey = () => void (lastKeyAt = performance.now());
  const tefOuPosPadrao = () => (corvane.online ? "tef" : "pos");

  /** The method by which the customer's agreement pays; it comes first, until somebody types another amount. */
  const combinada = ref("");
  const isTyped = () =>
    formasPagamentos.value.some(({ valor, valorAutoPreenchido }) => Number(valor) > 0 && valor !== valorAutoPreenchido);
  const focusFirst = () =>
    focusForm(
      Math.max(
        0,
        formasPagamentos.value.findIndex(({ id }) => id === combinada.value),
      ),
    );
  async function findAgreement(): Promise<void> {
    combinada.value = "";
    const { pessoaId } = props;
    if (!pessoaId) return;
    const { ConvenioService } = await import("@/modules/titles/shared/ConvenioService");
    const { ativo, formaPagamentoId = "" } = (await new ConvenioService().doCliente(pessoaId)) ?? {};
    if (!ativo || !formaPagamentoId || pessoaId !== props.pessoaId) return;
    combinada.value = formaPagamentoId;
    if (!isWaiting.value && !isTyped()) void nextTick(focusFirst);
  }

  /** What the customer has here already, for the one who is chosen when the answer comes. */
  async function findBalance(balance: Ref<number>, read: (pessoaId: string) => Promise<number>): Promise<void> {
    balance.value = 0;
    const { pessoaId } = props;
    const found = pessoaId ? await read(pessoaId) : 0;
    if (pessoaId === props.pessoaId) balance.value = found;
  }
  const credito = ref(0);
  /** Customers ask for what they have earned, also after the promotion, and only the till can give it to them. */
  const cashback = ref(0);
  async function readCashback(pessoaId: string): Promise<number> {
    const filter = { conditions: [{ fieldName: "personId", value: pessoaId }] };
    const { cashbackList: [account] = [] } = await filterService.call(cashbackCalls.list, { filter });
    return account?.balance ?? 0;
  }

  /** A charge belongs to one stored sale, and is money at once. */
  const mayCharge = () => props.pedidoIds?.length === 1 && !props.skipFinancialPostings;
  async function read(): Promise<PaymentForm[]> {
    const listed = (await methods.formasPagamentoDisponivelVenda()).map((method) =>
      formOf(method, tefOuPosPadrao(), useConfigStore().config.geral),
    );
    return mayCharge() ? listed : listed.filter(({ cobrancaPresencial }) => !cobrancaPresencial);
  }

  async function take(fresh: PaymentForm[]): Promise<void> {
    const first = formasPagamentos.value[0]?.id;
    const wasTyped = isTyped();
    formasPagamentos.value = renewForms(formasPagamentos.value, fresh);
    remember(fresh);
    semFormas.value = !fresh.length;
    if (isWaiting.value) return letIn();
    // Another method may come first by now.
    if (formasPagamentos.value[0]?.id !== first && !wasTyped) void nextTick(focusFirst);
  }

  async function getFormasPagamentoDisponiveis(): Promise<void> {
    formasPagamentos.value = readForms(remembered(), tefOuPosPadrao());
    isWaiting.value = !formasPagamentos.value.length;
    if (!isWaiting.value) void nextTick(focusFirst);
    // Without an answer the usual method comes first.
    void findAgreement().catch(() => undefined);
    void findBalance(credito, customerCredit).catch(() => undefined);
    void findBalance(cashback, readCashback).catch(() => undefined);
    // With cached methods the dialog works even if this call fails.
    await load.run(read, take, {
      lost: (failure) => formasPagamentos.value.length || tell("alert", "Pagamento", failure),
    });
  }

  /** Moves the focus to the first method, once nobody is typing. */
  async function letIn(): Promise<void> {
    for (let quiet = 0; (quiet = performance.now() - lastKeyAt) < QUIET_MS;)
      await new Promise((resolve) => setTimeout(resolve, QUIET_MS - quiet));
    isWaiting.value = false;
    await nextTick();
    if (props.modelValue !== false) focusFirst();
  }

  return {
    formasPagamentos,
    combinada,
    credito,
    cashback,
    semFormas,
    isWaiting,
    noteKey,
    getFormasPagamentoDisponiveis,
  };
}
