import { defineStore } from "pinia";
import { ref } from "vue";
import type { ConfigJson } from "#schema/config/config_pb.js";
import { completeConfig } from "@/core/config/model";
import { getErrorMessage } from "@/core/services/errors";
import { cloneDeep } from "@/core/services/records";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import { useAppStore } from "./app";

/** The current organisation's configuration. Empty until it is loaded; callers take no default from an empty one. */
export const useConfigStore = defineStore("config", () => {
  const config = ref<ConfigJson>({});

  /**
   * Replaces the whole record; every screen that saves the configuration calls it with the saved one. The store keeps
   * a copy: the screen goes on editing its own.
   */
  function setConfig(record: ConfigJson | null | undefined) {
    config.value = record ? completeConfig(cloneDeep(record)) : {};
  }

  /** Reads the configuration of the organisation that has just become the current one. */
  async function load(orgId: string): Promise<void> {
    setConfig({});
    try {
      const { data } = await new ServiceTransport().GET("/config");
      if (useAppStore().currentOrg.id === orgId) setConfig(data?.config);
    } catch (error) {
      console.warn("Configuração da empresa não carregada:", getErrorMessage(error));
    }
  }

  return { config, setConfig, load };
});
