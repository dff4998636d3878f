/*
 * Turns each domain action into a service call and brings the answer back into the open record.
 * `runDomainAction` turns away an unsaved record or a second run, sends the call through
 * `useWork`, then sets the banner and merges the returned domain through `takeIn`. Banner and
 * record are shared by all runs, so an answer touches them only while the record that started the
 * action is still open.
 */
import { computed, reactive, watch } from "vue";
import type { DomainJson } from "#schema/domain/domain_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import { getErrorMessage } from "@/core/services/errors";
import { isSameData } from "@/core/services/records";
import type { DomainAnswer, DomainService } from "./DomainService";
import type { DomainAction } from "./domainStates";

const calls: Record<DomainAction, (service: DomainService) => Promise<DomainAnswer>> = {
  validate: (service) => service.validateDomain(),
  check: (service) => service.checkStatus(),
  activate: (service) => service.activateDomain(),
  deactivate: (service) => service.deactivateDomain(),
};

/** Runs the actions of the open domain, one at a time, and tells how the last one went. */
export function useDomainActions(service: DomainService, onChanged: (domain: DomainJson) => unknown = () => {}) {
  const work = useWork("", "inPlace");
  const running = computed(() => work.doing);
  const banner = reactive({ type: "" as "" | "success" | "error", message: "" });
  const show = (type: "" | "success" | "error", message: string) => Object.assign(banner, { type, message });

  // The banner speaks of one record, so a change of id clears it.
  watch(
    () => service.record.id,
    () => show("", ""),
  );

  /** The state that the server tells of; what the user has typed meanwhile stays. */
  function takeIn(domain: DomainJson) {
    const { record, oldRecord } = service;
    // Edits must be gathered before `setRecord` brings in the answer: a name typed but not saved
    // differs from `oldRecord`, so it is laid back over the server's domain, while untouched
    // fields take the new values.
    const typed = Object.entries(record).filter(
      ([name, value]) => !isSameData(value, oldRecord[name as keyof DomainJson]),
    );
    service.setRecord(domain);
    Object.assign(service.record, Object.fromEntries(typed));
    onChanged(domain);
  }

  async function runDomainAction(action: DomainAction): Promise<void> {
    const { id } = service.record;
    if (!id) return $showMessage({ message: "Salve o domínio antes de executar esta ação.", type: "warning" });
    if (work.isBusy) return;
    show("", "");
    // Another record may be open by the time of the answer.
    const isOpen = () => service.record.id === id;
    const run = async () => {
      const { domain, success, message } = await calls[action](service);
      if (!isOpen()) return;
      // An answer without `success` counts as done; only an explicit false is a failure.
      const isDone = success !== false;
      const text = message || (isDone ? "Operação executada com sucesso." : "Não foi possível concluir a operação.");
      show(isDone ? "success" : "error", text);
      // A successful check reports in the banner alone.
      if (isDone && action !== "check") $showMessage({ message: text, type: "success" });
      if (domain) takeIn(domain);
    };
    const fail = (failure: unknown) => {
      if (isOpen()) show("error", getErrorMessage(failure, "Erro ao executar ação no domínio."));
    };
    await work.run(run, { as: action, lost: fail });
  }

  return { running, banner, runDomainAction };
}
