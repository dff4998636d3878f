/*
 * Carries out the work on several titles at once between the service and the screen. The screen
 * supplies the chosen ids, the load panel and the ways to refresh, and the functions here add the
 * questions, messages and once keys. Renegotiation takes two steps: renegociar checks the titles
 * and has the screen offer them, then executaRenegociacao sends the agreement. What is reloaded
 * after a failure differs from one function to the next.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { $alert, $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork, type WorkOptions } from "@/core/dialogs/useWork";
import { countText } from "@/core/format/numbers";
import { failingAs } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import type { ContaService, JointChange, JointSettlement, Renegotiation } from "@/modules/titles/shared/ContaService";
import { personProblem } from "./receiptOfTitles";

interface Screen {
  selectedIds: () => string[];
  /** The chosen titles, or the open one. */
  titlesOfAction: () => string[];
  reload: () => unknown;
  refreshForm: () => unknown;
  /** Works behind the load panel. */
  wait: <Answer>(message: string, step: () => Answer, options?: WorkOptions<Awaited<Answer>>) => Promise<boolean>;
  tellPaid: (title: string, message: string, paymentId: string | null, ids: string[]) => void;
  offerRenegotiation: (titles: ContasJson[]) => void;
}

/** What is done with several titles at once: merged, renegotiated, changed or settled. */
export function useJointWork(service: ContaService, screen: Screen) {
  const { selectedIds, titlesOfAction, reload, wait } = screen;
  const work = useWork("Renegociação");
  // One store serves the whole composable. Keys are asked for by action and ids, so a merge and a
  // renegotiation of the same titles use different names although both go through
  // service.mesclaContas.
  const once = new OnceKeys();
  const warn = (text: string) => void $alert({ title: "Renegociação", text, icon: "warning" });

  async function mesclaContas() {
    const ids = selectedIds();
    // A merge needs at least two titles; with fewer it ends without a word.
    if (ids.length < 2) return;
    const title = "Mesclagem de contas";
    const options = { confirmButtonText: "Sim", cancelButtonText: "Não", type: "info" as const };
    if (!(await agrees($confirm("Deseja mesmo mesclar as contas selecionadas?", title, options)))) return;
    const merge = () => service.mesclaContas(ids, once.of("merge", ...ids));
    // The list is reloaded only after a merge that went through.
    if (await wait("Mesclando contas...", merge, { title, done: "Contas mescladas com sucesso!" })) void reload();
  }

  const renegociar = () =>
    work.run(async () => {
      // The list may be hours old, and part of the debt paid meanwhile.
      const titles = await service.getRecordsByIds(titlesOfAction());
      // Titles in any other state are left out silently: of three chosen with one already settled,
      // the other two are offered.
      const open = titles.filter(({ situacao }) => situacao === "PENDENTE");
      if (!open.length) return warn("Selecione as contas em aberto que serão renegociadas.");
      // The person is checked only among several titles. A single one may have no person at all,
      // which personProblem would refuse.
      if (open.length > 1 && personProblem(open)) return warn("Selecione só contas da mesma pessoa.");
      screen.offerRenegotiation(open);
    });

  async function executaRenegociacao(ids: string[], agreement: Renegotiation): Promise<boolean> {
    const { parcelas } = agreement;
    // A single instalment merely moves the date, so the text speaks of a division only from two
    // on.
    const done = parcelas > 1 ? `A dívida foi dividida em ${parcelas} parcelas.` : "A dívida tem nova data.";
    const renegotiate = () => service.mesclaContas(ids, once.of("renegotiate", ...ids), agreement);
    const isDone = await work.run(renegotiate, { done });
    // The form is awaited and refreshed only on success, while the list is reloaded in either
    // case.
    if (isDone) await screen.refreshForm();
    void reload();
    return isDone;
  }

  async function executaAlteracaoConjunta(payload: JointChange) {
    const change = () => service.executaAlteracaoConjunta(payload);
    await wait("Alterando contas...", () => failingAs("Erro ao executar alterações conjuntas: ", change), {
      title: "Alterações conjuntas",
      // An answer with a count of 0 is no error: it says that nothing matched the choice.
      // Otherwise the server's notices follow the number of changed titles.
      done: ({ count = 0, avisos = [] }) =>
        count
          ? [`${countText(count, "conta ajustada", "contas ajustadas")}.`, ...avisos].join(" ")
          : "Nenhuma conta corresponde à escolha.",
    });
    // Reload also after a failure: most of the titles may have been changed.
    void reload();
  }

  /** True when the titles were settled: the dialog keeps what was typed until then. */
  async function executaFaturamentoConjunto(payload: JointSettlement): Promise<boolean> {
    const { ids } = payload.filtro;
    const title = "Faturamento conjunto de contas";
    // The key is built from the ids and not from the amounts in the payload.
    const settle = () => service.executaFaturamentoConjunto(payload, once.of("settle", ...ids)) as Promise<unknown>;
    const explained = () => failingAs("Erro ao executar faturamento conjunto: ", settle);
    const isDone = await wait("Faturando contas...", explained, { title });
    // With a partial amount only the first title is reported as settled: ids a and b with 50 give
    // just a. The test is for null or undefined, so an amount of 0 counts as partial too.
    const settled = payload.faturamento.valorParcial == null ? ids : ids.slice(0, 1);
    // After success tellPaid takes over, and nothing is reloaded from here; after a failure the
    // list is, as some titles may have changed.
    if (isDone) screen.tellPaid(title, "Contas faturadas com sucesso!", null, settled);
    else void reload();
    return isDone;
  }

  return { mesclaContas, renegociar, executaRenegociacao, executaAlteracaoConjunta, executaFaturamentoConjunto };
}
