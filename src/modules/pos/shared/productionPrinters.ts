/** The printers of kitchen and bar, as forms of other areas need them. */
import { shallowRef } from "vue";
import type { ImpressoraJson } from "#schema/impressora/impressora_pb.js";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { useAppStore } from "@/core/stores/app";
import { ImpressoraService } from "../ImpressoraService";

export const printers = shallowRef<ImpressoraJson[]>([]);
let owner = "";

/** Loads the company's printers; those of another company are dropped first. */
export async function loadPrinters(): Promise<void> {
  const { id = "" } = useAppStore().currentOrg;
  if (owner !== id) printers.value = [];
  owner = id;
  await loadOrTell(
    "impressoras de produção",
    () => new ImpressoraService().crudList({}),
    (found) => owner === id && (printers.value = found),
  );
}
