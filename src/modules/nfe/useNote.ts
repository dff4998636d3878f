/** What is done with the open note: its questions, messages and the order of its steps. */
import { computed, reactive, toRefs } from "vue";
import type { NfeJson, NfePagamentoJson } from "#schema/nfe/nfe_pb.js";
import type CrudScreen from "@/core/crud/CrudScreen.vue";
import { $alert, $confirm, $showMessage, $showReport } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { tell, useWork } from "@/core/dialogs/useWork";
import type { ConfirmOptions } from "@/core/stores/confirm";
import { formataDinheiro } from "@/core/format/numbers";
import { toCents } from "@/core/money/money";
import { useConfigStore } from "@/core/stores/config";
import { hasErrorCode, isRefusal, isRejection } from "@/core/services/errors";
import { during } from "@/core/services/waitText";
import { fileLabel, noteKinds } from "@/modules/nfe/shared/noteKinds";
import { nomeArquivoPorChave } from "@/modules/reports/shared/fileNames";
import { itensSeraoRefeitos } from "./notices";
import type { NfeService } from "./shared/NfeService";
import { useIncoming } from "./useIncoming";
import { useRecipient } from "./useRecipient";
import { debtNews } from "@/modules/nfe/shared/debtNews";
import { tellDebts } from "@/modules/nfe/shared/tellDebts";

/**
 * Null as long as the screen is not mounted, which is why every use goes through optional
 * chaining.
 */
type Frame = InstanceType<typeof CrudScreen> | null;

/**
 * The screen and its selection come as functions, because both change after this call: each
 * command reads the current ones when it runs. A result of false from settled stops the
 * authorising.
 */
export function useNote(
  service: NfeService,
  frame: () => Frame,
  selected: () => NfeJson[],
  settled: () => Promise<boolean | undefined>,
) {
  const page = reactive({ currentTab: "0" as string | number, mostraPagamento: false });
  // The callback moves the user to the tab of the person when the chosen one has an incomplete
  // address on a full note. The remaining functions of useRecipient are passed on in the result.
  const { recipient, ...person } = useRecipient(service, () => (page.currentTab = "pessoa"));
  // Built from refs of both objects, so state shares their values instead of copying them: setting
  // state.mostraPagamento changes page, and the callback's change of page.currentTab shows up in
  // state.
  const state = reactive({ ...toRefs(page), ...toRefs(recipient) });
  const work = useWork("", "notice");
  const printing = useWork("", "notice");
  // The document type is read once, here and in the next line, so it must be set on the service
  // before useNote is called.
  const isNfe = service.tipoDocumento === "nfe";
  const { isConsumerNote: isNfce, isIncoming: isEntrada, report } = noteKinds[service.tipoDocumento];
  // Computed, so that it follows service.record when another note is loaded or taken in.
  const note = computed(() => service.record);
  const refresh = () => frame()?.find();
  const reload = () => frame()?.loadRecords();

  /** Commands of the list are for the chosen row, those of the form for the open note. */
  async function ensureOpen(): Promise<boolean> {
    // The open form wins over the list: a row that is still selected there is ignored while a
    // stored note is shown in detail. A new note without an id falls through to the selection.
    if (frame()?.currentMode === "detail" && note.value.id) return true;
    const [row] = selected();
    if (!row?.id) {
      $showMessage({ message: "Escolha uma nota na lista.", type: "warning" });
      return false;
    }
    // A note that is already held is not loaded again. With record "a" and row "b" chosen, "b" is
    // loaded; with row "a" the record stays as it is.
    if (service.record.id !== row.id) await service.loadRecord(row.id);
    return true;
  }

  // Turns the answer of the dialog into a boolean, so callers can test it without catching
  // anything themselves.
  const asked = (question: string, title: string, options: ConfirmOptions) =>
    agrees($confirm(question, title, options));

  /** The server already holds what came back, so it is no unsaved change. */
  const absorb = async (step: () => unknown) => void (await (frame()?.formDetail?.absorb(step) ?? step()));

  // --- Authorising

  const agreesToTotal = () =>
    asked(`A nota agora soma ${formataDinheiro(note.value.total)}. Autorizar assim?`, "Autorizar", {
      confirmButtonText: "Autorizar",
      cancelButtonText: "Conferir antes",
      type: "warning",
    });

  // Opens, settles, saves, checks the total and the payment, and only then sends. Each check
  // returns quietly when the user has to act first, so ending without an error doesn't mean that
  // the note was sent.
  async function issue(): Promise<void> {
    if (!(await ensureOpen())) return;
    const detail = frame()?.formDetail;
    // Save what was typed last before the note is sent.
    if ((await settled()) === false) return;
    // The total is noted before saving, as the user saw it, and compared in cents so that rounding
    // in fractions makes no difference. If 100.00 becomes 102.50 by saving, 10000 differs from
    // 10250 and the user is asked. A total of zero before saving skips the question.
    const seen = toCents(note.value.total);
    // Without unsaved changes nothing is saved; a save that did not go through ends the attempt.
    if (detail?.hasUnsavedChanges() && !(await detail.guardedSave())) return;
    // Saving brings in what colleagues have changed as well.
    if (seen && toCents(note.value.total) !== seen && !(await agreesToTotal())) return;
    // A consumer note must be paid in full first. With 50 paid of 80 the payment dialog opens and
    // this attempt ends; onPago starts a new one once the sum is reached.
    if (isNfce && Number(note.value.totalPago ?? 0) < Number(note.value.total ?? 0)) {
      state.mostraPagamento = true;
      return;
    }
    // There is no catch here: a failure passes on to work.run, while the list is still searched
    // again in either case.
    try {
      const { data } = await during(service, "Enviando Nota Fiscal, aguarde...", () =>
        service.envia(service.tipoDocumento),
      );
      // Must come before tellOutcome, which reads debts and prints from service.record and would
      // otherwise work with the note as it was before sending.
      await absorb(() => service.take(data.nfe));
      detail?.setRecordStatus("view");
      await tellOutcome(data.nfe);
    } finally {
      // Not awaited, so a slow search of the list doesn't hold back the end of the command.
      void refresh();
    }
  }
  const autoriza = () =>
    work.run(issue, {
      title: "Nota não enviada!",
      // Only these three kinds of failure load the records again, since the note held here may
      // then differ from the one on the server. After other failures the form keeps what it shows.
      lost: (failure) =>
        (isRejection(failure) || hasErrorCode(failure, "INCONSISTENT") || isRefusal(failure, "CHANGED_MEANWHILE")) &&
        void reload(),
    });

  // The cases go from special to general: a consumer note in contingency is also PENDENTE, so it
  // must be tested before the plain PENDENTE. What matches none of them is shown as an error.
  async function tellOutcome({ situacao, numero, rejeicoes, formaEmissao }: NfeJson): Promise<unknown> {
    if (situacao === "AUTORIZADA") {
      $showMessage({ title: "NF Autorizada!", type: "success", message: "NF emitida com sucesso!" });
      tellDebts(debtNews(service.record));
      return imprimir();
    }
    // Such a note has been issued although the authority didn't answer, so it is printed like an
    // authorised one.
    if (situacao === "PENDENTE" && isNfce && formaEmissao === "9") {
      $showMessage({
        title: "NFC-e em contingência",
        type: "warning",
        message: "A SEFAZ não respondeu. A nota foi emitida em contingência e será enviada automaticamente.",
      });
      return imprimir();
    }
    if (situacao === "PENDENTE") {
      const text = `A SEFAZ não respondeu ao envio da NF-e ${numero}. A nota ficou pendente e o sistema consulta a SEFAZ automaticamente. Não emita outra nota para esta venda.`;
      return $alert({ title: "Nota não enviada!", text, icon: "warning" });
    }
    // Shows the first rejection's message. An empty message, like a missing one, is replaced by a
    // sentence that names the situation.
    return $alert({
      title: `Nota ${situacao}`,
      text: rejeicoes?.[0]?.mensagem || `A nota ficou na situação ${situacao}.`,
      icon: "error",
    });
  }

  async function addPagamento(
    payments: { id?: string; nome?: string; valor?: number | null; paymentId?: string }[],
  ): Promise<void> {
    // The two ids are easily mixed up: id is the form of payment, while paymentId is the payment's
    // own id and becomes the id of the row. A missing value counts as 0.
    const rows = payments.map(({ id, nome, valor, paymentId }): NfePagamentoJson => ({
      id: paymentId,
      formaPagamentoId: id,
      formaPagamentoNome: nome,
      valor: Number(valor ?? 0),
    }));
    try {
      await absorb(async () => service.take((await service.pagamentosSchema.addPagamentos(rows)).record));
    } catch (failure) {
      // The user is told here, and the failure is thrown again so that the caller doesn't go on as
      // if the payments were stored.
      tell("notice", "Pagamento", failure, (reason) => `Falha ao adicionar pagamentos : ${reason}`);
      throw failure;
    }
  }

  /** The dialog is done; a paid note goes on by itself. */
  function onPago(): void {
    state.mostraPagamento = false;
    // With 80 paid of 80 the note is sent; with 50 of 80 only the dialog closes. A missing amount
    // becomes NaN, the comparison is false and nothing is sent.
    if (Number(note.value.totalPago) >= Number(note.value.total)) void autoriza();
  }

  // --- Printing

  const danfe = async () => {
    // Only the first entry of the answer is shown; an empty or missing list opens no report.
    const [first] = (await service.imprimir()).danfeResponseList ?? [];
    const name = nomeArquivoPorChave(note.value.chave, fileLabel(service.tipoDocumento));
    if (first) $showReport(report, first.danfeData, null, null, undefined, name);
  };
  async function imprimir(): Promise<void> {
    if (!(await ensureOpen())) return;
    $showMessage({ title: "Imprimindo...", message: "Imprimindo...", type: "info", time: 1500 });
    // Printing has its own work object, because tellOutcome prints while the authorising still
    // runs in work.
    await printing.run(danfe, { title: "Impressão do DANFE!" });
  }

  const priceChanges = async () => {
    const { result } = await service.imprimirAlteracoesPreco();
    $showReport("nfe_relatorio", result.data, "NfeAlteracaoPreco", "Alterações de Preços");
  };
  async function imprimirAlteracaoPreco(): Promise<void> {
    if (!(await ensureOpen())) return;
    $showMessage({ message: "Imprimindo...", type: "info", time: 1500 });
    await printing.run(priceChanges, { title: "Alterações de Preços" });
  }

  // --- Copies

  async function clonarNf(): Promise<void> {
    const buttons = { confirmButtonText: "Sim", cancelButtonText: "Não", type: "info" as const };
    if (!(await ensureOpen()) || !(await asked("Deseja mesmo clonar esta NF-e?", "Clonagem de NF-e", buttons))) return;
    const copy = async () => {
      // This id belongs to the copy, not to the open note, and is the one opened below after the
      // list has been searched again.
      const { id } = await during(service, "Clonando NF, aguarde...", () => service.clona());
      $showMessage({ title: "NF-e Clonada!", type: "success", message: "NF-e clonada com sucesso!" });
      await refresh();
      await frame()?.openRecord([{ id }]);
    };
    await work.run(copy, { title: "Falha ao clonar NF-e!", failed: (reason) => `NF-e não foi clonada: ${reason}` });
  }

  // Resolves to true when the change may go on, which includes the case where no items would be
  // redone and no question is needed.
  async function confirmaRefazerItens(): Promise<boolean> {
    // A copy with the document type set, so the comparison with oldRecord has it without the
    // record itself being changed.
    const changed = { ...note.value, tipo: service.tipoDocumento };
    if (!itensSeraoRefeitos(changed, service.oldRecord, useConfigStore().config?.endUf)) return true;
    const count = note.value.produtos!.length;
    // One item gives "do item", three give "dos 3 itens".
    const which = count === 1 ? "do item" : `dos ${count} itens`;
    const question = `Esta alteração refaz o CFOP e os impostos ${which} pelo cadastro do produto. O que foi ajustado à mão nos itens será perdido. Deseja continuar?`;
    return asked(question, "Tributação dos itens", {
      confirmButtonText: "Continuar",
      cancelButtonText: "Cancelar",
      type: "warning",
    });
  }

  /** Brought in by its key or by a photo, the note is shown. */
  async function finalizaImportacaoPelaChave(nfe?: NfeJson): Promise<void> {
    // The list is searched even when no note came back; only a note with an id is opened.
    await refresh();
    if (nfe?.id) await frame()?.openRecord([{ id: nfe.id }]);
  }

  return {
    state,
    isNfe,
    isNfce,
    isEntrada,
    ensureOpen,
    absorb,
    refresh,
    reload,
    autoriza,
    addPagamento,
    onPago,
    imprimir,
    imprimirAlteracaoPreco,
    clonarNf,
    confirmaRefazerItens,
    finalizaImportacaoPelaChave,
    ...person,
    ...useIncoming(service, { ensureOpen, absorb, refresh, asked }),
  };
}

/**
 * Derived from the returned object, so a command added there is known to the users of this type
 * without a second declaration.
 */
export type NoteForm = ReturnType<typeof useNote>;
