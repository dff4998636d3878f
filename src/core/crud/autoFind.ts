import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";

/** Who has decided that lists don't search while somebody types; nothing when they do. */
export function autoFindOff(): "company" | "user" | undefined {
  if (useConfigStore().config.geral?.desligaBuscaAutomatica) return "company";
  const { userSettings, settings } = useAppStore().infoLogin;
  return (userSettings ?? settings)?.disableAutoFind ? "user" : undefined;
}
