import { usesModule } from "@/core/config/modulesInUse";
import { isModuleEnabled, type OrgRecord } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";

/** Whether the company sells fuel. */
export const isStation = (org: OrgRecord): boolean =>
  isModuleEnabled(org, "posto") && usesModule(useConfigStore().config, "posto");
