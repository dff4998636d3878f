/*
 * Carries out changes to stored layouts through the service and then patches the caller's refs to
 * match, without loading the list again. The list and the open report are separate refs, so a
 * change that touches both has to be written to both. Service calls go through `whileBusy` inside
 * a work's `run`. Local state changes only after the call has answered, so a failed call leaves
 * the list and the open report as they were.
 */
import type { Ref } from "vue";
import type { ReportJson } from "#schema/report/report_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { useWork, useWorks } from "@/core/dialogs/useWork";
import type { ReportService } from "./shared/ReportService";
import type { ReportEmail } from "./shared/SendReportEmailDialog.vue";

/**
 * The refs belong to the caller and are written here: replacing `reports.value` or `report.value`
 * changes what the caller shows.
 */
interface OpenList {
  reports: Ref<ReportJson[]>;
  report: Ref<ReportJson | undefined>;
  data: Ref<string>;
  open: (entry: ReportJson) => unknown;
  /** Fetches the data anew for a changed layout. */
  refresh: () => unknown;
  /**
   * Must hand back the result of `work`, since saving and duplicating go on with the stored
   * report.
   */
  whileBusy: <T>(work: () => Promise<T>) => Promise<T>;
}

/** What is done to the layouts of a list: saved, copied, deleted, made the default one, or sent. */
export function useLayoutChanges(service: ReportService, list: OpenList) {
  const { reports, report, whileBusy } = list;
  const saving = useWork("Salvando relatório");
  const copying = useWork("Não foi possível duplicar");
  const mailing = useWork("Erro ao enviar email", "notice");
  // Deleting and marking look up their work by report id, whereas saving, copying and mailing have
  // one work each for the whole list.
  const removingOf = useWorks("Erro ao excluir relatório", "notice");
  const markingOf = useWorks("Erro ao definir padrão", "notice");

  /** Adds a report to the list, or replaces it: joined calls answer the same copy several times. */
  const addToList = (stored: ReportJson) =>
    void (reports.value = [...reports.value.filter(({ id }) => id !== stored.id), stored]);

  // Merges the answer over the known entry, so fields that the answer leaves out keep their old
  // values. An id that isn't in the list adds nothing.
  function replace(stored: ReportJson) {
    reports.value = reports.value.map((entry) => (entry.id === stored.id ? { ...entry, ...stored } : entry));
    if (report.value?.id === stored.id) report.value = { ...report.value, ...stored };
  }

  /** Changing one of the system's models makes a copy, which is opened in its place. */
  function takeCopy(stored: ReportJson, current: ReportJson) {
    addToList(stored);
    // The next save must start from the copy, or it would make one more without the earlier changes.
    if (report.value?.id === current.id) report.value = stored;
    $showMessage({
      title: "Salvando relatório",
      type: "success",
      message: `O modelo do sistema não muda: salvo como "${stored.descricao}" (nome ${stored.nome}).`,
    });
  }

  /** What the designer hands back. */
  async function saveLayout(designed: ReportJson): Promise<boolean> {
    // Held from before the save, because another report may be opened while it runs; `takeCopy`
    // compares ids with this one and leaves a newly opened report alone.
    const current = report.value;
    if (!current?.id) return false;
    const isModel = designed.padraoSistema === true;
    // A model saved under its old description gets a suffix to tell the two apart: "Vendas"
    // becomes "Vendas (cópia)", while a model renamed to "Vendas 2" keeps that text.
    const descricao =
      isModel && designed.descricao === current.descricao ? `${designed.descricao} (cópia)` : designed.descricao;
    // The copy of a model doesn't take over the default mark. For other reports the spread of
    // `false` adds nothing, and `padrao` stays as designed.
    const changed = { ...designed, descricao, ...(isModel && { padrao: false }) };
    const save = async () => {
      const stored = await whileBusy(() => service.saveLayout(current.id!, changed));
      if (isModel) takeCopy(stored, current);
      else replace(stored);
      // Not awaited: the save is finished without waiting for the new data.
      void list.refresh();
    };
    return saving.run(save, { failed: "Erro desconhecido" });
  }

  async function remove(entry: ReportJson, text = entry.descricao || entry.nome || ""): Promise<void> {
    const step = () => whileBusy(() => service.deleteReport(entry.id!));
    // Without success the entry stays in the list and no message of success appears.
    if (!(await removingOf(entry.id!).run(step, { failed: "Erro desconhecido ao excluir o relatório." }))) return;
    reports.value = reports.value.filter(({ id }) => id !== entry.id);
    // If the deleted report was open, the first one left takes its place, or `undefined` when none
    // is left. The list must be filtered before this, or `reports.value[0]` could be the deleted
    // report itself. The data is emptied because it belonged to the old one.
    if (report.value?.id === entry.id) [report.value, list.data.value] = [reports.value[0], ""];
    $showMessage({
      title: "Relatório excluído",
      type: "success",
      message: `O relatório "${text}" foi excluído com sucesso.`,
    });
  }

  async function duplicate(entry: ReportJson, nome: string, descricao: string): Promise<boolean> {
    // Names of blanks only count as missing, and nothing is sent.
    if (!nome.trim() || !descricao.trim()) {
      void $alert({ title: "Duplicar", text: "Informe o nome e a descrição da cópia.", icon: "warning" });
      return false;
    }
    // With `padraoSistema` false, a later save changes this copy in place instead of making
    // another; with `padrao` false, the original keeps its default mark.
    const copy = { ...entry, nome: nome.trim(), descricao: descricao.trim(), padraoSistema: false, padrao: false };
    const step = async () => {
      const stored = await whileBusy(() => service.createReport(copy));
      // An empty answer ends the step before the list changes or success is announced.
      if (!stored) return false;
      addToList(stored);
      $showMessage({
        title: "Relatório duplicado",
        type: "success",
        message: `A cópia "${stored.descricao}" foi criada e já está aberta.`,
      });
      void list.open(stored);
    };
    return copying.run(step, { failed: "Erro desconhecido" });
  }

  async function setDefault(chosen: ReportJson): Promise<void> {
    const step = () => whileBusy(() => service.setDefaultReport(chosen.id!, chosen.modulo ?? ""));
    const failed = "Erro desconhecido ao definir o relatório padrão.";
    if (!(await markingOf(chosen.id!).run(step, { failed }))) return;
    // Moves the mark within one module: choosing A in "vendas" unmarks B there, while C in
    // "estoque" keeps its mark. Entries that share the chosen name are marked too.
    const marked = (entry: ReportJson) =>
      entry.modulo === chosen.modulo
        ? { ...entry, padrao: entry.id === chosen.id || entry.nome === chosen.nome }
        : entry;
    reports.value = reports.value.map(marked);
    // Mapping the list made new objects, so the open report needs the same change or it would show
    // its old mark.
    if (report.value) report.value = marked(report.value);
    $showMessage({
      title: "Relatório padrão",
      type: "success",
      message: `O relatório "${chosen.descricao}" foi definido como padrão.`,
      time: 5000,
    });
  }

  async function sendByEmail(mail: ReportEmail & { data: string }): Promise<boolean> {
    // Read before the work starts, so opening another report meanwhile doesn't change which one is
    // sent.
    const reportName = report.value?.nome ?? "";
    const step = () => whileBusy(() => service.sendByEmail({ ...mail, reportName }));
    if (!(await mailing.run(step, { failed: "Erro desconhecido ao enviar o email." }))) return false;
    $showMessage({
      title: "Email enviado",
      type: "success",
      message: `O relatório foi enviado para ${mail.email} com sucesso.`,
    });
    return true;
  }

  return { saveLayout, replace, remove, duplicate, setDefault, sendByEmail };
}
