/*
 * Carries out the actions on stored connections and mirrors each result in the state that the host
 * hands in. Apart from `verify`, they run through the shared `attempt`, so a second one started
 * meanwhile does nothing and a failure ends up in `error`. The service is called first and the
 * list and events follow its answer; only the activation switch moves ahead and is set back on
 * failure. `retest` and `setActive` work on the current connection, the others on the account
 * passed to them.
 */
import { reactive, type Ref } from "vue";
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { deletionText } from "../shared/deletion";
import type { IntegrationsService } from "../shared/IntegrationsService";
import type { ConnectedEvent } from "../shared/providerEntry";
import type { Account, RuntimeState } from "./accounts";
import type { useAttempts } from "./useAttempts";
import { activationOf } from "./useConnectionForm";

interface Host {
  service: IntegrationsService;
  emit: (event: ConnectedEvent) => void;
  attempts: ReturnType<typeof useAttempts>;
  connections: Ref<IntegrationJson[]>;
  current: Ref<IntegrationJson | undefined>;
  runtime: Record<string, RuntimeState>;
  activation: Ref<IntegrationJson["activationStatus"]>;
  keep: (stored: IntegrationJson) => void;
  showList: () => void;
}

/** What is done with a connection that is stored: tested, switched, renamed, preferred, taken away. */
export function useAccountActions({
  service,
  emit,
  attempts,
  connections,
  current,
  runtime,
  activation,
  keep,
  showList,
}: Host) {
  const { attempt, error, fail } = attempts;
  // Ids with a visible check under way. They are kept apart from `busy`, so several accounts can
  // be checked at once.
  const verifying = reactive(new Set<string>());

  const retest = () =>
    attempt("retest", "Erro ao retestar conexão da integração.", async () => {
      const { id } = current.value ?? {};
      if (!id) return;
      const result = await service.testConnection(id);
      runtime[id] = { status: result.success ? 1 : 3 };
      emit({ action: "retest", result, integrationId: id });
    });

  const setActive = (active: boolean) =>
    attempt("activation", "Erro ao atualizar ativação da integração.", async () => {
      const connection = current.value;
      if (!connection?.id) return;
      // The switch shows the new position at once. This older value is put back if the service
      // fails, and the error is thrown on so that `attempt` can show it.
      const before = activation.value;
      activation.value = active ? "INTEGRATION_ACTIVATION_STATUS_ACTIVE" : "INTEGRATION_ACTIVATION_STATUS_INACTIVE";
      try {
        const stored = await service.updateIntegrationActivation(connection, active);
        // What the service stored wins over what was asked for.
        activation.value = activationOf(stored);
        keep(stored);
      } catch (failure) {
        activation.value = before;
        throw failure;
      }
    });

  // Assigns a new array, with `change` applied to each connection.
  const replace = (change: (one: IntegrationJson) => IntegrationJson) =>
    (connections.value = connections.value.map(change));

  const rename = ({ id }: Account, name: string) =>
    attempt("rename", "Erro ao renomear a conexão.", async () => {
      if (!name.trim()) return;
      const stored = await service.updateIntegrationName(id, name.trim());
      // The answer is laid over the known fields, so those it leaves out survive. An empty name in
      // it gives way to the trimmed input: " Loja " becomes "Loja".
      replace((one) => (one.id === id ? { ...one, ...stored, name: stored.name || name.trim() } : one));
      emit({ action: "renamed", integrationId: id });
    });

  const makeDefault = ({ id, integration }: Account) =>
    attempt("default", "Erro ao definir a conta padrão.", async () => {
      await service.setDefaultIntegration(integration);
      // Every entry is rewritten, so the former default loses its mark in the same step as the new
      // one gains it.
      replace((one) => ({ ...one, isDefault: one.id === id }));
      emit({ action: "default-changed", integrationId: id });
    });

  // Runs outside `attempt`, so it neither waits for another action nor blocks one. A silent check
  // only updates `runtime`: no message, no error text, no mark in `verifying`.
  async function verify({ id }: Account, { silent = false } = {}): Promise<void> {
    if (!silent) {
      if (verifying.has(id)) return;
      verifying.add(id);
      error.value = "";
    }
    try {
      const { success, message } = await service.testConnection(id);
      runtime[id] = { status: success ? 1 : 3 };
      const text = message || "Conexão verificada com sucesso.";
      if (!silent) $showMessage({ title: "Integrações", message: text, type: success ? "success" : "error" });
    } catch (failure) {
      // Other fields of the runtime state are kept here, while an answered check replaces the
      // whole entry.
      runtime[id] = { ...runtime[id], status: 3 };
      if (!silent) fail(failure, "Erro ao verificar status da conexão.");
    } finally {
      verifying.delete(id);
    }
  }

  const remove = ({ id, alias }: Account) =>
    attempt("delete", "Erro ao excluir a conexão.", async () => {
      const text = await deletionText(id, alias);
      const options = {
        title: "Excluir conexão",
        confirmButtonText: "Excluir",
        cancelButtonText: "Cancelar",
        type: "warning" as const,
      };
      // Declining is no failure: the work simply ends, with nothing deleted and no event sent.
      // `busy` stays "delete" while the question is open.
      if (!(await agrees($confirm(text, options)))) return;
      await service.crudDelete(id);
      connections.value = connections.value.filter((one) => one.id !== id);
      showList();
      emit({ action: "disconnected", integrationId: id });
    });

  return { verifying, retest, setActive, rename, makeDefault, verify, remove };
}
