import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";

/** Whether the company or the user has switched off searching while typing; nothing if it is on. */
export function autoFindOff(): "company" | "user" | undefined {
  if (useConfigStore().config.geral?.desligaBuscaAutomatica) return "company";
  const { userSettings, settings } = useAppStore().infoLogin;
  return (userSettings ?? settings)?.disableAutoFind ? "user" : undefined;
}
