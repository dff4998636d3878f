/** What is done with the open note: its questions, messages and the order of its steps. */
import { computed, reactive } from "vue";
import type { NfeJson, NfePagamentoJson } from "#schema/nfe/nfe_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import type CrudScreen from "@/core/crud/CrudScreen.vue";
import { $alert, $confirm, $showMessage, $showReport } from "@/core/dialogs";
import type { PersonAddress } from "@/core/kit/records/GetEndereco.vue";
import type { ConfirmOptions } from "@/core/stores/confirm";
import { useConfigStore } from "@/core/stores/config";
import type { ErrorRecord } from "@/core/services/errors";
import { getErrorMessage, hasErrorCode, isRejection, messageListOf } from "@/core/services/errors";
import { fileLabel, noteKinds } from "@/modules/nfe/shared/noteKinds";
import { PersonService } from "@/modules/people/shared/PersonService";
import { resolveIe } from "@/modules/people/shared/stateRegistration";
import { nomeArquivoPorChave } from "@/modules/reports/shared/fileNames";
import { itensSeraoRefeitos } from "./notices";
import type { NfeService } from "./shared/NfeService";
import { recipientFrom } from "./shared/recipient";

type Frame = InstanceType<typeof CrudScreen> | null;

export function useNote(
  service: NfeService,
  frame: () => Frame,
  selected: () => NfeJson[],
  settled: () => Promise<boolean | undefined>,
) {
  const state = reactive({
    currentTab: "0" as string | number,
    mostraPagamento: false,
    /** The register of the person chosen last, for his state registrations. */
    pessoa: undefined as PersonJson | undefined,
    /** What the user said about the state registration, whether its number is typed yet or not. */
    ieSituacaoOverride: "",
    /** Where the person can be found; shown while one of them is being chosen. */
    enderecosList: [] as PersonAddress[],
    mostraSelectEndereco: false,
  });
  const isNfe = service.tipoDocumento === "nfe";
  const { isConsumerNote: isNfce, isIncoming: isEntrada, report } = noteKinds[service.tipoDocumento];
  const note = computed(() => service.record);
  const refresh = () => frame()?.find();
  const reload = () => frame()?.loadRecords();

  /** Commands of the list are for the chosen row, those of the form for the open note. */
  async function ensureOpen(): Promise<boolean> {
    if (frame()?.currentMode === "detail" && note.value.id) return true;
    const [row] = selected();
    if (!row?.id) {
      $showMessage({ message: "Escolha uma nota na lista.", type: "warning" });
      return false;
    }
    if (service.record.id !== row.id) await service.loadRecord(row.id);
    return true;
  }

  /** Runs a long step with its text over the screen, whatever comes of it. */
  async function during<Result>(text: string, step: () => Promise<Result>): Promise<Result> {
    service.loadingMessage = text;
    try {
      return await step();
    } finally {
      service.loadingMessage = "";
    }
  }

  const asked = (question: string, title: string, options: ConfirmOptions) =>
    $confirm(question, title, options).then(
      (answer) => answer === "confirm",
      () => false,
    );

  /** The server already holds what came back, so it is no unsaved change. */
  const absorb = async (step: () => unknown) => void (await (frame()?.formDetail?.absorb(step) ?? step()));

  // --- Authorising

  async function autoriza(): Promise<void> {
    if (!(await ensureOpen())) return;
    const detail = frame()?.formDetail;
    // What was typed last must be on the note that leaves.
    if ((await settled()) === false) return;
    if (detail?.hasUnsavedChanges() && !(await detail.guardedSave())) return;
    if (isNfce && Number(note.value.totalPago ?? 0) < Number(note.value.total ?? 0)) {
      state.mostraPagamento = true;
      return;
    }
    try {
      const { data } = await during("Enviando Nota Fiscal, aguarde...", () => service.envia(service.tipoDocumento));
      await absorb(() => service.take(data.nfe));
      detail?.setRecordStatus("view");
      await tellOutcome(data.nfe);
    } catch (failure) {
      $showMessage({
        title: "Nota não enviada!",
        type: "error",
        message: getErrorMessage(failure),
        messageList: messageListOf(failure),
      });
      if (isRejection(failure) || hasErrorCode(failure, "INCONSISTENT")) await reload();
    } finally {
      void refresh();
    }
  }

  async function tellOutcome({ situacao, numero, rejeicoes, formaEmissao }: NfeJson): Promise<void> {
    if (situacao === "AUTORIZADA") {
      $showMessage({ title: "NF Autorizada!", type: "success", message: "NF emitida com sucesso!" });
      return imprimir();
    }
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
    return $alert({
      title: `Nota ${situacao}`,
      text: rejeicoes?.[0]?.mensagem || `A nota ficou na situação ${situacao}.`,
      icon: "error",
    });
  }

  async function addPagamento(
    payments: { id?: string; nome?: string; valor?: number | null; paymentId?: string }[],
  ): Promise<void> {
    const rows = payments.map(({ id, nome, valor, paymentId }): NfePagamentoJson => ({
      id: paymentId,
      formaPagamentoId: id,
      formaPagamentoNome: nome,
      valor: Number(valor ?? 0),
    }));
    try {
      await absorb(async () => service.take((await service.pagamentosSchema.addPagamentos(rows)).record));
    } catch (failure) {
      $showMessage({
        title: "Pagamento",
        type: "error",
        message: `Falha ao adicionar pagamentos : ${getErrorMessage(failure)}`,
        messageList: messageListOf(failure),
      });
      throw failure;
    }
  }

  /** The dialog is done; a paid note goes on by itself. */
  function onPago(): void {
    state.mostraPagamento = false;
    if (Number(note.value.totalPago) >= Number(note.value.total)) void autoriza();
  }

  // --- Printing

  async function imprimir(): Promise<void> {
    if (!(await ensureOpen())) return;
    $showMessage({ title: "Imprimindo...", message: "Imprimindo...", type: "info", time: 1500 });
    try {
      const [first] = (await service.imprimir()).danfeResponseList ?? [];
      if (!first) return;
      $showReport(
        report,
        first.danfeData,
        null,
        null,
        undefined,
        nomeArquivoPorChave(note.value.chave, fileLabel(service.tipoDocumento)),
      );
    } catch (failure) {
      $showMessage({ title: "Impressão do DANFE!", type: "error", message: getErrorMessage(failure) });
    }
  }

  async function imprimirAlteracaoPreco(): Promise<void> {
    if (!(await ensureOpen())) return;
    $showMessage({ message: "Imprimindo...", type: "info", time: 1500 });
    try {
      const { result } = await service.imprimirAlteracoesPreco();
      $showReport("nfe_relatorio", result.data, "NfeAlteracaoPreco", "Alterações de Preços");
    } catch (failure) {
      $showMessage({ title: "Alterações de Preços", type: "error", message: getErrorMessage(failure) });
    }
  }

  // --- Copies

  async function clonarNf(): Promise<void> {
    if (!(await ensureOpen())) return;
    if (
      !(await asked("Deseja mesmo clonar esta NF-e?", "Clonagem de NF-e", {
        confirmButtonText: "Sim",
        cancelButtonText: "Não",
        type: "info",
      }))
    )
      return;
    try {
      const copy = await during("Clonando NF, aguarde...", () => service.clona());
      $showMessage({ title: "NF-e Clonada!", type: "success", message: "NF-e clonada com sucesso!" });
      await refresh();
      await frame()?.openRecord([{ id: copy.id }]);
    } catch (failure) {
      $showMessage({
        title: "Falha ao clonar NF-e!",
        type: "error",
        message: `NF-e não foi clonada: ${getErrorMessage(failure)}`,
      });
    }
  }

  // --- The recipient

  /** Who contributes to ICMS usually buys to sell again. */
  function sugerirConsumidorFinal(): void {
    const pessoa = note.value.pessoa!;
    const hasIe = Boolean(pessoa.ie?.trim()) && !/^isento$/i.test(pessoa.ie!.trim());
    pessoa.contribuinte = pessoa.isentoIe ? "2" : hasIe ? "1" : "9";
    pessoa.revenda = hasIe;
  }

  const isPessoaComplete = computed(() => {
    const { endCep, endEndereco, endNumero, endBairro, endCidade, endUf } = note.value.pessoa ?? {};
    return Boolean(endCep && endEndereco && endNumero && endBairro && endCidade && endUf);
  });
  const mostraDadosDestinatario = () => void (state.currentTab = "pessoa");
  const esquecePessoa = () => void Object.assign(state, { pessoa: undefined, ieSituacaoOverride: "" });

  /** Starts from nothing: an address left over from somebody else would send the goods to a stranger. */
  function setPessoa(person: PersonJson | null): void {
    Object.assign(state, { pessoa: person ?? undefined, ieSituacaoOverride: "" });
    note.value.localEntrega = {};
    if (!person) {
      note.value.pessoa = {};
      return;
    }
    note.value.pessoa = { ...recipientFrom(person), isentoIe: Boolean(person.identFree) };
    sugerirConsumidorFinal();
    // A full note needs his address, one at the counter doesn't.
    if (isNfe && !isPessoaComplete.value) mostraDadosDestinatario();
  }

  async function escolheEndereco(): Promise<void> {
    const { id } = note.value.pessoa!;
    try {
      if (state.pessoa?.id !== id) [state.pessoa] = id ? await new PersonService().getRecordsByIds([id]) : [];
    } catch (failure) {
      return $showMessage({ title: "Endereços", type: "error", message: getErrorMessage(failure) });
    }
    state.enderecosList = (state.pessoa?.address ?? []).map(
      ({ zipCode, address, number, neighborhood, city, cityCode, state: uf, stateIdent }) => ({
        cep: zipCode,
        endereco: address,
        numero: number,
        bairro: neighborhood,
        cidade: city,
        cidadeCodigo: cityCode,
        uf,
        ie: stateIdent,
      }),
    );
    state.mostraSelectEndereco = true;
  }

  function setEndereco({ cep, endereco, numero, bairro, cidade, cidadeCodigo, uf = "", ie }: PersonAddress): void {
    const pessoa = note.value.pessoa!;
    Object.assign(pessoa, {
      endCep: cep,
      endEndereco: endereco,
      endNumero: numero,
      endBairro: bairro,
      endCidade: cidade,
      endCidadeCod: cidadeCodigo,
      endUf: uf,
      ie: resolveIe(state.pessoa && { ...state.pessoa, address: [{ state: uf, stateIdent: ie }] }, uf),
    });
    state.enderecosList = [];
    state.mostraSelectEndereco = false;
    sugerirConsumidorFinal();
  }

  function onEndUfChange(uf: string): void {
    const pessoa = note.value.pessoa!;
    pessoa.endUf = uf;
    const ie = resolveIe(state.pessoa, uf);
    if (state.pessoa) {
      state.ieSituacaoOverride = "";
      pessoa.isentoIe = Boolean(state.pessoa.identFree);
    }
    if (ie) pessoa.ie = ie;
    sugerirConsumidorFinal();
  }

  function setIeSituacao(choice: string): void {
    const pessoa = note.value.pessoa!;
    state.ieSituacaoOverride = choice || "sem";
    pessoa.isentoIe = choice === "isento";
    if (choice === "isento") pessoa.ie = "ISENTO";
    else if (choice === "sem" || /^isento$/i.test(pessoa.ie?.trim() ?? "")) pessoa.ie = "";
    sugerirConsumidorFinal();
    if (choice === "com") pessoa.contribuinte = "1";
  }

  async function confirmaRefazerItens(): Promise<boolean> {
    const changed = { ...note.value, tipo: service.tipoDocumento };
    if (!itensSeraoRefeitos(changed, service.oldRecord, useConfigStore().config?.endUf)) return true;
    const count = note.value.produtos!.length;
    const which = count === 1 ? "do item" : `dos ${count} itens`;
    const question = `Esta alteração refaz o CFOP e os impostos ${which} pelo cadastro do produto. O que foi ajustado à mão nos itens será perdido. Deseja continuar?`;
    return asked(question, "Tributação dos itens", {
      confirmButtonText: "Continuar",
      cancelButtonText: "Cancelar",
      type: "warning",
    });
  }

  // --- Incoming notes

  async function importaSefaz(): Promise<void> {
    try {
      await during("Aguarde, consultando notas no SEFAZ...", () => service.consultaNotas());
      $showMessage({ title: "Consulta de Notas", type: "success", message: "Consulta concluida!" });
      await refresh();
    } catch (failure) {
      if ((failure as ErrorRecord).timeout) {
        $showMessage({
          title: "Consulta de Notas",
          type: "success",
          message: "O sistema esta buscando por novas notas de entrada. Aguarde!!!",
        });
      } else
        $showMessage({
          title: "Consulta de Notas",
          type: "error",
          message: getErrorMessage(failure),
          messageList: messageListOf(failure),
          time: 15_000,
        });
    }
  }

  /** Brought in by its key or by a photo, the note is shown. */
  async function finalizaImportacaoPelaChave(nfe?: NfeJson): Promise<void> {
    await refresh();
    if (nfe?.id) await frame()?.openRecord([{ id: nfe.id }]);
  }

  async function consultaSituacaoSefaz(manual: boolean): Promise<void> {
    const { id, chave } = note.value;
    if (!id || !chave) return;
    const ask = () => service.consultaSituacaoNotaEntrada(id, manual);
    try {
      const {
        consultado,
        cancelada,
        mensagem = "",
      } = await (manual ? during("Consultando a nota no SEFAZ, aguarde...", ask) : ask());
      if (consultado && cancelada) {
        await $alert({ title: "Nota cancelada pelo emitente", text: mensagem, icon: "warning" });
        await refresh();
      } else if (consultado && manual) $showMessage({ title: "Consulta no SEFAZ", type: "success", message: mensagem });
    } catch (failure) {
      if (manual) $showMessage({ title: "Consulta no SEFAZ", type: "error", message: getErrorMessage(failure) });
      else console.warn("Falha ao consultar a situação da nota no SEFAZ:", getErrorMessage(failure));
    }
  }

  async function desfazAceite(): Promise<void> {
    if (!(await ensureOpen())) return;
    const question =
      "A nota volta para PENDENTE, a entrada no estoque é estornada e as contas a pagar geradas por ela são excluídas. Os produtos cadastrados " +
      "e os custos continuam como estão; os preços de venda voltam aos de antes. Deseja continuar?";
    if (
      !(await asked(question, "Desfazer aceite", {
        confirmButtonText: "Sim, desfazer",
        cancelButtonText: "Não",
        type: "warning",
      }))
    )
      return;
    try {
      const undone = await during("Desfazendo o aceite, aguarde...", () =>
        service.desfazAceiteNotaEntrada(note.value.id!),
      );
      await absorb(() => service.take(undone));
      $showMessage({
        title: "Aceite desfeito!",
        type: "success",
        message: "A nota voltou para PENDENTE e os lançamentos foram estornados.",
      });
      await refresh();
    } catch (failure) {
      $showMessage({ title: "Não foi possível desfazer", type: "error", message: getErrorMessage(failure) });
    }
  }

  async function emitirEvento(
    title: string,
    name: string,
    send: (id: string) => Promise<{ nfe?: NfeJson }>,
  ): Promise<void> {
    if (!(await ensureOpen())) return;
    if (
      !(await asked(`Deseja realmente emitir o evento de ${name} da Operação?`, title, {
        confirmButtonText: "Sim",
        cancelButtonText: "Não",
        type: "warning",
      }))
    )
      return;
    try {
      const { nfe } = await during("Emitindo evento...", () => send(note.value.id!));
      await absorb(() => service.take(nfe));
      $showMessage({ title: "Sucesso", type: "success", message: "Evento emitido com sucesso!" });
    } catch (failure) {
      $showMessage({ title: "Erro", type: "error", message: getErrorMessage(failure) });
    }
  }

  return {
    state,
    isNfe,
    isNfce,
    isEntrada,
    ensureOpen,
    during,
    absorb,
    refresh,
    reload,
    autoriza,
    addPagamento,
    onPago,
    imprimir,
    imprimirAlteracaoPreco,
    clonarNf,
    setPessoa,
    escolheEndereco,
    setEndereco,
    onEndUfChange,
    setIeSituacao,
    sugerirConsumidorFinal,
    confirmaRefazerItens,
    isPessoaComplete,
    esquecePessoa,
    importaSefaz,
    finalizaImportacaoPelaChave,
    consultaSituacaoSefaz,
    desfazAceite,
    emitirEventoConfirmacao: () => emitirEvento("Confirmação", "Confirmação", (id) => service.confirmarOperacao(id)),
    emitirEventoCiencia: () => emitirEvento("Ciência", "Ciência", (id) => service.cienciaOperacao(id)),
    emitirEventoDesconhecimento: () =>
      emitirEvento("Desconhecimento", "Desconhecimento", (id) => service.desconhecimentoOperacao(id)),
  };
}

export type NoteForm = ReturnType<typeof useNote>;
