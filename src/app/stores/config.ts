import { defineStore } from "pinia";
import { ref } from "vue";

/** The configuration record of an organisation; its sections belong to the modules. */
// eslint-disable-next-line @typescript-eslint/no-explicit-any -- replaced by the schema's type with the configuration package
export type OrgConfig = Record<string, any>;

/** The current organisation's configuration. Empty until it is loaded; callers take no default from an empty one. */
export const useConfigStore = defineStore("config", () => {
  const config = ref<OrgConfig>({});

  /** Replaces the whole record; every screen that saves the configuration calls it with the saved one. */
  function setConfig(record: OrgConfig | null | undefined) {
    config.value = record ?? {};
  }

  return { config, setConfig };
});
