import { reactive, ref, type Ref } from "vue";
import { useRouter } from "vue-router";
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import type { ReciboJson } from "#schema/recibo/recibo_pb.js";
import { ReciboService as receiptCalls } from "#schema/recibo/recibo_calls.js";
import type CrudScreen from "@/core/crud/CrudScreen.vue";
import { $alert, $confirm, $showMessage, $showReport } from "@/core/dialogs";
import type { NoticeType } from "@/core/stores/notice";
import { type ErrorRecord, errorRecord, getErrorMessage, isRefusal } from "@/core/services/errors";
import { OnceKey, OnceKeys } from "@/core/services/once";
import type { ContaService, JointChange, JointSettlement, Renegotiation } from "@/modules/titles/shared/ContaService";
import { importaContasIa } from "./importaContasIa";
import { montaRecibo, personProblem, referenteDasContas } from "./receiptOfTitles";

type Screen = InstanceType<typeof CrudScreen>;

/** The payment to take back, with the reason that was given. */
export interface PaymentCancellation {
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

const messageOf = (error: unknown) => getErrorMessage(error, String(error));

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
    showMessage?.(title, "error", messageOf(error));
    throw error;
  }
}

/** What the screens of payables and receivables do with their titles. */
export function useContasMixing(service: ContaService, screen: Ref<Screen | null>) {
  const router = useRouter();
  const selectedRecords = ref<ContasJson[]>([]);
  const state = reactive({
    loading: false,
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
    gerandoBoleto: false,
    cobrancaIds: [] as string[],
    renegociadas: [] as ContasJson[],
  });
  const once = new OnceKeys();
  const selectedIds = () => selectedRecords.value.flatMap(({ id }) => id || []);
  const reload = () => screen.value?.reloadList();

  const reading = importaContasIa(service, reload);

  function tell(title: string, type: "success" | "warning" | "error" | "info", text: string, error?: unknown) {
    const entries = (error as Partial<ErrorRecord> | undefined)?.messageList ?? [];
    const list = entries
      .map((entry) => (typeof entry === "string" ? entry : entry.Message))
      .filter((message) => message && !text.endsWith(message));
    if (type === "success") $showMessage(text, title, type);
    else void $alert({ title, text: [text, ...list].join("\n"), icon: type });
  }

  async function busy<T>(message: string, work: () => Promise<T>): Promise<T> {
    Object.assign(state, { loading: true, loadingMessage: message });
    try {
      return await work();
    } finally {
      state.loading = false;
    }
  }

  const isOnList = () => screen.value?.currentMode === "search";

  async function clonar() {
    const id = isOnList() ? selectedIds()[0] : service.record.id;
    if (!id) return;
    try {
      const title = await service.clonarConta(id, once.of("clone", id));
      tell("Clonar conta", "success", `Conta clonada com o número ${title.numero}. Ajuste o que precisar e salve.`);
      await screen.value?.openRecord([{ id: title.id }]);
    } catch (error) {
      tell("Erro ao clonar conta", "error", messageOf(error));
    }
  }

  async function gerarBoleto(formaPagamentoId = "") {
    if (state.gerandoBoleto) return;
    state.gerandoBoleto = true;
    try {
      await service.gerarBoleto(service.record.id!, formaPagamentoId);
      state.mostraFormasBoleto = false;
      tell("Boleto", "success", "Boleto registrado. O link já está na conta.");
    } catch (error) {
      if (isRefusal(error, "BOLETO_SEM_FORMA")) state.mostraFormasBoleto = true;
      else tell("Boleto", "error", messageOf(error));
    } finally {
      state.gerandoBoleto = false;
    }
  }

  function enviarCobranca() {
    const pending = selectedRecords.value.filter(({ situacao }) => situacao === "PENDENTE");
    const { id, situacao } = service.record;
    const ids = pending.length ? pending.map((title) => title.id!) : id && situacao === "PENDENTE" ? [id] : [];
    if (!ids.length)
      return tell("Envio de cobrança", "warning", "Selecione ao menos uma conta pendente para enviar a cobrança.");
    state.cobrancaIds = ids;
    state.mostraCobranca = true;
  }

  async function mesclaContas() {
    const ids = selectedIds();
    if (ids.length < 2) return;
    const options = { confirmButtonText: "Sim", cancelButtonText: "Não", type: "info" as const };
    const answer = await $confirm("Deseja mesmo mesclar as contas selecionadas?", "Mesclagem de contas", options).catch(
      () => "",
    );
    if (answer !== "confirm") return;
    try {
      await busy("Mesclando contas...", () => service.mesclaContas(ids, once.of("merge", ...ids)));
      tell("Mesclagem de contas", "success", "Contas mescladas com sucesso!");
      void reload();
    } catch (error) {
      tell("Mesclagem de contas", "error", messageOf(error), error);
    }
  }

  async function renegociar() {
    let open: ContasJson[];
    try {
      // The list may be hours old, and part of the debt paid meanwhile.
      open = (await service.getRecordsByIds(titlesOfAction())).filter(({ situacao }) => situacao === "PENDENTE");
    } catch (error) {
      return tell("Renegociação", "error", messageOf(error), error);
    }
    if (!open.length) return tell("Renegociação", "warning", "Selecione as contas em aberto que serão renegociadas.");
    const problem = open.length > 1 && personProblem(open);
    if (problem) return tell("Renegociação", "warning", "Selecione só contas da mesma pessoa.");
    state.renegociadas = open;
  }

  async function executaRenegociacao(ids: string[], agreement: Renegotiation): Promise<boolean> {
    try {
      await service.mesclaContas(ids, once.of("renegotiate", ...ids), agreement);
      tell(
        "Renegociação",
        "success",
        agreement.parcelas > 1 ? `A dívida foi dividida em ${agreement.parcelas} parcelas.` : "A dívida tem nova data.",
      );
      await screen.value?.loadRecords();
      void reload();
      return true;
    } catch (error) {
      tell("Renegociação", "error", messageOf(error), error);
      void reload();
      return false;
    }
  }

  async function executaAlteracaoConjunta(payload: JointChange) {
    try {
      await busy("Alterando contas...", () =>
        service.executaAlteracaoConjunta(payload, once.of("change", JSON.stringify(payload))),
      );
      tell("Alterações conjuntas", "success", "Contas ajustadas com sucesso!");
      void reload();
    } catch (error) {
      tell("Alterações conjuntas", "error", `Erro ao executar alterações conjuntas: ${messageOf(error)}`, error);
      // Of thousands, most may have been changed.
      void reload();
    }
  }

  /** True when the titles were settled: the dialog keeps what was typed until then. */
  async function executaFaturamentoConjunto(payload: JointSettlement): Promise<boolean> {
    try {
      await busy<unknown>("Faturando contas...", () =>
        service.executaFaturamentoConjunto(payload, once.of("settle", ...payload.filtro.ids)),
      );
      const { ids } = payload.filtro;
      tellPaid(
        "Faturamento conjunto de contas",
        "Contas faturadas com sucesso!",
        null,
        payload.faturamento.valorParcial == null ? ids : ids.slice(0, 1),
      );
      return true;
    } catch (error) {
      tell(
        "Faturamento conjunto de contas",
        "error",
        `Erro ao executar faturamento conjunto: ${messageOf(error)}`,
        error,
      );
      void reload();
      return false;
    }
  }

  async function cancelar(motivo: string) {
    service.record.motivoCancelamento = motivo;
    try {
      await service.cancelar();
      state.mostraCancelamento = false;
      tell("Cancelamento de conta", "success", "Conta cancelado com sucesso!");
      void reload();
    } catch (error) {
      tell("Cancelamento de conta", "error", messageOf(error));
      throw error;
    }
  }

  // --- Receipts

  const titlesOfAction = () =>
    selectedRecords.value.length ? selectedIds() : service.record.id ? [service.record.id] : [];

  /** Several titles make one receipt only when they belong to one person. */
  function isOnePerson(ids: string[]): boolean {
    const problem = ids.length > 1 && personProblem(selectedRecords.value.filter(({ id }) => ids.includes(id!)));
    if (problem) tell(problem.title, "warning", problem.text);
    return !problem;
  }

  async function print(paymentId: string | null, ids: string[]) {
    try {
      const { dados } = await service.imprimirRecibo(paymentId, ids);
      $showReport("contas_recibo", dados);
    } catch (error) {
      tell("Recibo", "error", `Falha ao gerar recibo: ${messageOf(error)}`);
    }
  }

  /** Whoever pays waits for the receipt. */
  function tellPaid(title: string, message: string, paymentId: string | null, ids: string[]): void {
    const action = service.tipo === "rec" ? { text: "Imprimir recibo", run: () => print(paymentId, ids) } : undefined;
    $showMessage({ title, message, type: "success", action });
    void reload();
  }

  const paid = ({ id = "", pagamentos = [] }: ContasJson) =>
    tellPaid(
      "Pagamento",
      service.tipo === "rec" ? "Recebimento lançado." : "Pagamento lançado.",
      pagamentos.at(-1)?.id ?? null,
      [id],
    );

  async function imprimeRecibo(pagamentoId: string | null = null) {
    if (selectedRecords.value.length > 1) return imprimeReciboConsolidado();
    const ids = titlesOfAction();
    if (!ids.length) return tell("Recibo", "warning", "Selecione ou abra uma conta para imprimir o recibo.");
    await print(pagamentoId, ids);
  }

  async function imprimeReciboConsolidado() {
    const ids = selectedIds();
    if (!ids.length)
      return tell("Recibo", "warning", "Selecione ao menos uma conta na listagem para imprimir o recibo.");
    if (isOnePerson(ids)) await print(null, ids);
  }

  function validaContasDoRecibo(ids: string[]): boolean {
    if (ids.length) return isOnePerson(ids);
    tell("Recibo", "warning", "Selecione ou abra uma conta para o recibo.");
    return false;
  }

  async function criaReciboDasContas(pagamentoId: string | null = null) {
    const ids = titlesOfAction();
    if (!validaContasDoRecibo(ids)) return;
    const once = new OnceKey();
    try {
      const id = await busy("Criando recibo...", async () => {
        const { dados } = await service.imprimirRecibo(pagamentoId, ids);
        const recibo = montaRecibo(dados, service.tipo);
        const titles = ids.map((own) => selectedRecords.value.find((title) => title.id === own) ?? service.record);
        recibo.referente ||= referenteDasContas(titles, service.tipo);
        if (recibo.referente.trim().length < 2) recibo.referente = "CONTAS";
        const { recibo: made } = (await service.call(receiptCalls.create, { recibo }, { once })) as {
          recibo?: ReciboJson;
        };
        if (!made?.id) throw errorRecord("Recibo criado sem id na resposta");
        return made.id;
      });
      tell("Recibo", "success", "Recibo criado. Você pode editar e imprimir no módulo Recibos.");
      await router.push({ path: "/recibo", query: { id } }).catch(() => undefined);
    } catch (error) {
      tell("Recibo", "error", `Falha ao criar recibo: ${messageOf(error)}`);
    }
  }

  async function imprimirDuplicata() {
    const ids = titlesOfAction();
    if (!ids.length) return tell("Duplicata", "warning", "Selecione ou abra uma conta para imprimir a duplicata.");
    try {
      $showReport("contas_duplicata", (await service.imprimirDuplicata(ids)).dados);
    } catch (error) {
      tell("Duplicata", "error", messageOf(error));
    }
  }

  return {
    state,
    selectedRecords,
    selectedIds,
    reload,
    tell,
    reading,
    clonar,
    gerarBoleto,
    enviarCobranca,
    mesclaContas,
    renegociar,
    executaRenegociacao,
    executaAlteracaoConjunta,
    executaFaturamentoConjunto,
    cancelar,
    paid,
    imprimeRecibo,
    imprimeReciboConsolidado,
    criaReciboDasContas,
    imprimirDuplicata,
  };
}

export type TitleActions = ReturnType<typeof useContasMixing>;
