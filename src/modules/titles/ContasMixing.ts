import { reactive, ref, toRef, type Ref } from "vue";
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import type CrudScreen from "@/core/crud/CrudScreen.vue";
import { $alert, $showMessage } from "@/core/dialogs";
import { useWork, type WorkOptions } from "@/core/dialogs/useWork";
import { errorRecord, getErrorMessage, isRefusal, saying } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import type { NoticeType } from "@/core/stores/notice";
import type { ContaService } from "@/modules/titles/shared/ContaService";
import { importaContasIa } from "./importaContasIa";
import { useJointWork } from "./jointWork";
import { useTitleReceipts } from "./titleReceipts";

type Screen = InstanceType<typeof CrudScreen>;

/** The payment to take back, with the reason that was given. */
interface PaymentCancellation {
  transacao?: PagamentoJson;
  motivo?: string;
}

interface PaymentOwner {
  pagamentosSchema?: {
    setRecord: (record: PagamentoJson) => void;
    deletarPagamento: () => Promise<unknown>;
    cancelarPagamento: (motivo: string) => Promise<unknown>;
  };
}

/** Deletes a payment that was typed here, and cancels any other. */
export async function cancelarPagamentoItem({
  service,
  showMessage,
  response,
}: {
  service: PaymentOwner;
  showMessage?: (title: string, type: NoticeType, text: string) => void;
  response?: PaymentCancellation;
}): Promise<void> {
  const { transacao, motivo = "" } = response ?? {};
  const payments = service.pagamentosSchema;
  if (!transacao || !payments) throw errorRecord("Pagamento inválido para cancelamento");
  payments.setRecord(transacao);
  const isTyped = transacao.situacao === "LANCADO";
  const title = isTyped ? "Exclusão de pagamento" : "Cancelamento de pagamento";
  try {
    await (isTyped ? payments.deletarPagamento() : payments.cancelarPagamento(motivo));
    showMessage?.(title, "success", isTyped ? "Pagamento excluído com sucesso!" : "Pagamento cancelado com sucesso!");
  } catch (error) {
    showMessage?.(title, "error", getErrorMessage(error, String(error)));
    throw error;
  }
}

/** What the screens of payables and receivables do with their titles. */
export function useContasMixing(service: ContaService, screen: Ref<Screen | null>) {
  const selectedRecords = ref<ContasJson[]>([]);
  const work = useWork("");
  const boleto = useWork("Boleto");
  /** What takes longer, behind the load panel. */
  const panel = useWork("");
  const state = reactive({
    loading: toRef(panel, "isBusy"),
    loadingMessage: "",
    mostrarAlteracaoConjunta: false,
    mostrarFaturamentoConjunto: false,
    mostraImportacao: false,
    mostraExportacao: false,
    mostraSugestoes: false,
    mostraCancelamento: false,
    mostraPagamento: false,
    mostraCobranca: false,
    mostraFormasBoleto: false,
    gerandoBoleto: toRef(boleto, "isBusy"),
    cobrancaIds: [] as string[],
    renegociadas: [] as ContasJson[],
  });
  const once = new OnceKeys();
  const selectedIds = () => selectedRecords.value.flatMap(({ id }) => id || []);
  const titlesOfAction = () =>
    selectedRecords.value.length ? selectedIds() : service.record.id ? [service.record.id] : [];
  /** What is paid together: the chosen titles, else those of the one person whose titles the list shows. */
  const titlesToSettle = (): ContasJson[] => {
    const { rows = [], isComplete = false } = screen.value?.formFind ?? {};
    const shown: ContasJson[] = isComplete ? rows : [];
    const isOfOne = new Set(shown.map(({ pessoaId }) => pessoaId)).size === 1 && Boolean(shown[0]?.pessoaId);
    return selectedRecords.value.length || !isOfOne ? selectedRecords.value : shown;
  };
  const reload = () => screen.value?.reloadList();
  const warn = (title: string, text: string) => void $alert({ title, text, icon: "warning" });

  function wait<Answer>(message: string, step: () => Answer, options?: WorkOptions<Awaited<Answer>>): Promise<boolean> {
    state.loadingMessage = message;
    return panel.run(step, options);
  }

  const reading = importaContasIa(service, reload);
  const receipts = useTitleReceipts(service, { selectedRecords, titlesOfAction, reload, wait });
  const joint = useJointWork(service, {
    selectedIds,
    titlesOfAction,
    reload,
    wait,
    tellPaid: receipts.tellPaid,
    offerRenegotiation: (titles) => (state.renegociadas = titles),
    refreshForm: () => screen.value?.loadRecords(),
  });

  async function clonar() {
    const id = screen.value?.currentMode === "search" ? selectedIds()[0] : service.record.id;
    if (!id) return;
    const clone = async () => {
      const title = await service.clonarConta(id, once.of("clone", id));
      $showMessage(
        `Conta clonada com o número ${title.numero}. Ajuste o que precisar e salve.`,
        "Clonar conta",
        "success",
      );
      await screen.value?.openRecord([{ id: title.id }]);
    };
    await work.run(clone, { title: "Erro ao clonar conta" });
  }

  const gerarBoleto = (formaPagamentoId = "") => {
    const asksWhich = (failure: unknown) => {
      if (isRefusal(failure, "BOLETO_SEM_FORMA")) return true;
      throw failure;
    };
    const register = async () => {
      const registered = service.gerarBoleto(service.record.id!, formaPagamentoId);
      state.mostraFormasBoleto = await registered.then(() => false, asksWhich);
      return !state.mostraFormasBoleto;
    };
    return boleto.run(register, { done: "Boleto registrado. O link já está na conta." });
  };

  function enviarCobranca() {
    const pending = selectedRecords.value.filter(({ situacao }) => situacao === "PENDENTE");
    const { id, situacao } = service.record;
    const ids = pending.length ? pending.map((title) => title.id!) : id && situacao === "PENDENTE" ? [id] : [];
    if (!ids.length) return warn("Envio de cobrança", "Selecione ao menos uma conta pendente para enviar a cobrança.");
    state.cobrancaIds = ids;
    state.mostraCobranca = true;
  }

  /** The dialog that asks for the reason stays open after a failure, and tells it. */
  async function cancelar(motivo: string, seguintes = false) {
    await saying(service.record, { motivoCancelamento: motivo }, () => service.cancelar(seguintes));
    state.mostraCancelamento = false;
    $showMessage("Conta cancelada com sucesso!", "Cancelamento de conta", "success");
    void reload();
  }

  return {
    state,
    selectedRecords,
    selectedIds,
    titlesToSettle,
    reload,
    reading,
    clonar,
    gerarBoleto,
    enviarCobranca,
    cancelar,
    ...joint,
    ...receipts,
  };
}

export type TitleActions = ReturnType<typeof useContasMixing>;
