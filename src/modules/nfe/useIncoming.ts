/** What is done with suppliers' notes at the authority. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import { type ErrorRecord, getErrorMessage } from "@/core/services/errors";
import { during } from "@/core/services/waitText";
import type { ConfirmOptions } from "@/core/stores/confirm";
import type { NfeService } from "./shared/NfeService";

/** The screen around the open note. */
interface NoteFrame {
  /**
   * Resolves to false when no note could be opened, and the caller must stop then. It may load
   * another record, so service.record is read after it, not before.
   */
  ensureOpen: () => Promise<boolean>;
  /** Takes changes from the server into the form, without counting them as unsaved. */
  absorb: (step: () => unknown) => Promise<void>;
  /**
   * Gives undefined when there is no screen to search with; awaiting that simply goes on.
   */
  refresh: () => Promise<unknown> | undefined;
  /**
   * Resolves to true only when the user agrees, so each caller returns on false before anything is
   * sent.
   */
  asked: (question: string, title: string, options: ConfirmOptions) => Promise<boolean>;
}

/**
 * Each command follows the same path: make sure a note is open, ask where needed, call the service
 * inside work.run, put the answer into the form with absorb, then tell the user.
 */
export function useIncoming(service: NfeService, { ensureOpen, absorb, refresh, asked }: NoteFrame) {
  const work = useWork("", "notice");

  async function fetchNotes(): Promise<void> {
    const title = "Consulta de Notas";
    try {
      await during(service, "Aguarde, consultando notas no SEFAZ...", () => service.consultaNotas());
    } catch (failure) {
      // A timeout counts as a search that still goes on at the server, so the user is asked to
      // wait and the list is not searched again. Any other failure is thrown on to work.run, which
      // shows it under its title.
      if (!(failure as ErrorRecord).timeout) throw failure;
      const message = "O sistema esta buscando por novas notas de entrada. Aguarde!!!";
      return $showMessage({ title, type: "success", message });
    }
    $showMessage({ title, type: "success", message: "Consulta concluída!" });
    // Reached only when the query finished in time, so the list is searched when there may be new
    // notes to show.
    await refresh();
  }
  const importaSefaz = () => work.run(fetchNotes, { title: "Consulta de Notas" });

  // With manual set, a waiting text is shown during the call and a plain result is told. Without
  // it the call is silent unless the note turns out to be cancelled.
  async function lookAt(id: string, manual: boolean): Promise<void> {
    const ask = () => service.consultaSituacaoNotaEntrada(id, manual);
    const answer = await (manual ? during(service, "Consultando a nota no SEFAZ, aguarde...", ask) : ask());
    const { consultado, cancelada, mensagem = "" } = answer;
    // A cancellation is told in both modes, because it changes what can be done with the note; the
    // list is searched again once the alert is closed. An answer without consultado shows nothing
    // at all.
    if (consultado && cancelada) {
      await $alert({ title: "Nota cancelada pelo emitente", text: mensagem, icon: "warning" });
      await refresh();
    } else if (consultado && manual) $showMessage({ title: "Consulta no SEFAZ", type: "success", message: mensagem });
  }
  /** Asks the authority about the open note. Failures show only where the user asked himself (`manual`). */
  async function consultaSituacaoSefaz(manual: boolean): Promise<void> {
    // The id goes to the server, and a note without an access key cannot be looked up at the
    // authority, so either one missing ends the call without a message.
    const { id, chave } = service.record;
    if (!id || !chave) return;
    // Failures of a manual query go to work.run. Those of an automatic one end in the console, so
    // this promise doesn't reject and a caller that merely opened a note is not disturbed.
    if (manual) await work.run(() => lookAt(id, true), { title: "Consulta no SEFAZ" });
    else
      await lookAt(id, false).catch((failure: unknown) =>
        console.warn("Falha ao consultar a situação da nota no SEFAZ:", getErrorMessage(failure)),
      );
  }

  async function desfazAceite(): Promise<void> {
    const question =
      "A nota volta para PENDENTE, a entrada no estoque é estornada e as contas a pagar geradas por ela são excluídas. Os produtos cadastrados " +
      "e os custos continuam como estão; os preços de venda voltam aos de antes. Deseja continuar?";
    const buttons = { confirmButtonText: "Sim, desfazer", cancelButtonText: "Não", type: "warning" as const };
    // The note is opened before the question is asked, so the user answers about the note that
    // will really be changed. A no leaves everything as it was.
    if (!(await ensureOpen()) || !(await asked(question, "Desfazer aceite", buttons))) return;
    const undo = async () => {
      // Read inside the step, after ensureOpen, because a row chosen in the list may have replaced
      // the record by then.
      const { id } = service.record;
      const undone = await during(service, "Desfazendo o aceite, aguarde...", () =>
        service.desfazAceiteNotaEntrada(id!),
      );
      // The form takes the returned note before the message appears, so it already shows the new
      // state; the list follows last.
      await absorb(() => service.take(undone));
      const message = "A nota voltou para PENDENTE e os lançamentos foram estornados.";
      $showMessage({ title: "Aceite desfeito!", type: "success", message });
      await refresh();
    };
    await work.run(undo, { title: "Não foi possível desfazer" });
  }

  /** For a note that was refused by mistake: accepting it later replaces the refusal at the authority. */
  async function desfazRecusa(): Promise<void> {
    // Uses the same service call as desfazAceite, but without a question beforehand; only the
    // message about the result differs.
    if (!(await ensureOpen())) return;
    const undo = async () => {
      const undone = await service.desfazAceiteNotaEntrada(service.record.id!);
      await absorb(() => service.take(undone));
      const message =
        "A nota espera o aceite de novo. Ao aceitar, a Confirmação da Operação substitui a recusa na SEFAZ.";
      $showMessage({ title: "Nota PENDENTE", type: "success", message });
      await refresh();
    };
    await work.run(undo, { title: "Não foi possível desfazer" });
  }

  // The three events differ only in the title of the question, the name inside it and the service
  // call passed as send. The id is handed to send once the note is open.
  async function emitirEvento(
    title: string,
    name: string,
    send: (id: string) => Promise<{ nfe?: NfeJson }>,
  ): Promise<void> {
    const question = `Deseja realmente emitir o evento de ${name} da Operação?`;
    const buttons = { confirmButtonText: "Sim", cancelButtonText: "Não", type: "warning" as const };
    if (!(await ensureOpen()) || !(await asked(question, title, buttons))) return;
    const issue = async () => {
      // Only the note in the answer is used; it replaces the one in the form through absorb, so it
      // does not count as unsaved.
      const { nfe } = await during(service, "Emitindo evento...", () => send(service.record.id!));
      await absorb(() => service.take(nfe));
      $showMessage({ title: "Sucesso", type: "success", message: "Evento emitido com sucesso!" });
    };
    await work.run(issue, { title: "Erro" });
  }

  return {
    importaSefaz,
    consultaSituacaoSefaz,
    desfazAceite,
    desfazRecusa,
    // The arrow function calls the method on service itself, so that its `this` is kept; passing
    // the bare method would lose it.
    emitirEventoConfirmacao: () => emitirEvento("Confirmação", "Confirmação", (id) => service.confirmarOperacao(id)),
    emitirEventoCiencia: () => emitirEvento("Ciência", "Ciência", (id) => service.cienciaOperacao(id)),
    emitirEventoDesconhecimento: () =>
      emitirEvento("Desconhecimento", "Desconhecimento", (id) => service.desconhecimentoOperacao(id)),
  };
}
