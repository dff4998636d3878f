import { defineStore } from "pinia";
import { ref } from "vue";
import { getErrorMessage } from "@/core/services/errors";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import { useAppStore } from "./app";

/** The configuration record of an organisation; its sections belong to the modules. */
// eslint-disable-next-line @typescript-eslint/no-explicit-any -- the modules bring the types of their sections
export type OrgConfig = Record<string, any>;

/** The current organisation's configuration. Empty until it is loaded; callers take no default from an empty one. */
export const useConfigStore = defineStore("config", () => {
  const config = ref<OrgConfig>({});

  /** Replaces the whole record; every screen that saves the configuration calls it with the saved one. */
  function setConfig(record: OrgConfig | null | undefined) {
    config.value = record ?? {};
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
