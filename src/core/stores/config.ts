import { ConfigService } from "#schema/config/config_calls.js";
import { defineStore } from "pinia";
import { ref } from "vue";
import type { ConfigJson } from "#schema/config/config_pb.js";
import { completeConfig } from "@/core/config/model";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { cloneDeep } from "@/core/services/records";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import { useAppStore } from "./app";

const RETRY_MS = 10_000;

/** The current organisation's configuration. Empty until it is loaded; callers take no default from an empty one. */
export const useConfigStore = defineStore("config", () => {
  const config = ref<ConfigJson>({});
  let retry: ReturnType<typeof setTimeout> | undefined;

  /**
   * Replaces the whole record; every screen that saves the configuration calls it with the saved one. The store keeps
   * a copy: the screen goes on editing its own.
   */
  function setConfig(record: ConfigJson | null | undefined) {
    clearTimeout(retry);
    const next = record ? completeConfig(cloneDeep(record)) : {};
    // Screens restart when the settings change, so ignore equal ones.
    if (JSON.stringify(next) !== JSON.stringify(config.value)) config.value = next;
  }

  /** Loads the configuration of the organisation that has just become the current one. */
  async function load(orgId: string): Promise<void> {
    setConfig({});
    const isCurrent = () => useAppStore().currentOrg.id === orgId;
    try {
      const { config: read } = await new ServiceTransport().call(ConfigService.get, {});
      if (isCurrent()) setConfig(read);
    } catch (error) {
      console.warn("Configuração da empresa não carregada:", getErrorMessage(error));
      // Retry after a lost connection: screens need the settings as long as the company is open.
      if (hasErrorCode(error, "NO_RESPONSE")) retry = setTimeout(() => isCurrent() && load(orgId), RETRY_MS);
    }
  }

  /** Loads changes that others have saved; on failure the known settings stay. */
  async function refresh(orgId: string): Promise<void> {
    const { config: read } = await new ServiceTransport()
      .call(ConfigService.get, {})
      .catch((): { config?: ConfigJson } => ({}));
    if (read && useAppStore().currentOrg.id === orgId) setConfig(read);
  }

  return { config, setConfig, load, refresh };
});
