/** Cards at the terminal of this machine: each amount is charged once, and given back where its payment is refused. */
import { toRaw } from "vue";
import type { CorvaneService, TefResult } from "@/core/connector/CorvaneService";
import { $alert, $showMessage } from "@/core/dialogs";
import { formataDinheiro } from "@/core/format/numbers";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { newUuid } from "@/core/services/records";
import { type Charge, confirmCharge, forgetCharge, holdCharge, noteCharge, releaseCharge, undoCharge } from "./charges";
import { type PagamentoProps, Told } from "./pagamentoProps";
import { type PaymentForm, receiptOf } from "./paymentForms";

interface Host {
  props: Readonly<PagamentoProps>;
  corvane: CorvaneService;
  org: string;
  /** What the dialog says while the customer has his card in the terminal. */
  wait: (text: string) => void;
  /** Throws what recording the payment would be refused for. */
  check: (form: PaymentForm) => Promise<unknown>;
  record: (forms: readonly PaymentForm[]) => Promise<boolean>;
}

export function useCardPayment({ props, corvane, org, wait, check, record }: Host) {
  /** The operator reads it beside the terminal. */
  const tellLong = (title: string, message?: string) => $showMessage({ title, type: "error", message, time: 10_000 });

  async function charge(form: PaymentForm, paid: number): Promise<TefResult> {
    form.paymentId ??= newUuid();
    form.valorCobrado ??= paid;
    holdCharge(form.paymentId);
    noteCharge({ id: form.paymentId, pedidoIds: props.pedidoIds ?? [], valor: form.valorCobrado, org });
    wait("Siga as instruções do terminal de cartão");
    const type = form.ref === "debito" ? "debito" : "credito";
    return corvane.crt(form.valorCobrado, "", type, "estabelecimento", form.quantidadeParcelas, form.paymentId);
  }

  /** Nothing was charged, or it was undone: the amount may change again. */
  function release(form: PaymentForm) {
    if (form.paymentId) releaseCharge(form.paymentId);
    Object.assign(form, {
      aprovacao: undefined,
      valorCobrado: undefined,
      paymentId: undefined,
      transacaoTef: "",
      codigoTransacao: "",
    });
  }

  function forget(form: PaymentForm) {
    forgetCharge(form.paymentId!);
    release(form);
  }

  /** True once the terminal has charged the card; it may have done so in an earlier try. */
  async function isApproved(form: PaymentForm, paid: number): Promise<boolean> {
    if (form.aprovacao) return true;
    // Check the payment first, unless the card may have been charged by an earlier try.
    if (form.valorCobrado === undefined) await check(form);
    let answer: TefResult;
    try {
      answer = await charge(form, paid);
    } catch (failure) {
      const isUnknown = hasErrorCode(failure, "NO_RESPONSE");
      const hint = isUnknown
        ? " Finalize de novo para saber se o cartão foi cobrado: ele não é cobrado duas vezes."
        : "";
      tellLong("Transação TEF", `${getErrorMessage(failure)}${hint}`);
      if (!isUnknown) forget(form);
      throw new Told("", { cause: failure });
    }
    if (answer.statusTransacao !== "APROVADA") {
      forget(form);
      tellLong("Transação TEF", answer.mensagemOperador);
      return false;
    }
    $showMessage({ type: "success", message: `Transação TEF: ${answer.mensagemOperador}` });
    Object.assign(form, {
      aprovacao: answer,
      transacaoTef: receiptOf(answer),
      codigoTransacao: answer.codigoAutorizacao,
      redeAdquirente: answer.redeAdquirente,
    });
    return true;
  }

  /** Charges the card and records its payment; a host that closed the sale meanwhile ends everything. */
  async function tefRealizaVenda(form: PaymentForm, paid: number): Promise<"recorded" | "closed" | "refused"> {
    if (!(await isApproved(form, paid))) return "refused";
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
      tellLong("Gravação do Pagamento", getErrorMessage(failure));
      // If the answer was lost, the payment may be stored: keep the approval, so that a retry only records it.
      if (!hasErrorCode(failure, "NO_RESPONSE")) await giveBack(form, own);
      throw new Told("", { cause: failure });
    }
    releaseCharge(own.id);
    // A confirmation that fails is repeated when the till is opened next.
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

  return { tefRealizaVenda };
}
