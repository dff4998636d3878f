import { inject, provide, type Ref, unref } from "vue";
import type { AnyRecord } from "./service";

/** The lookup that opened this screen, if one did. */
export function useLookupHost(isChild: boolean) {
  // Lists inside a record have nothing to do with the lookup that opened the screen around them.
  const find = <Value>(name: string) => (isChild ? undefined : inject<Value | undefined>(name, undefined));
  const mode = find<Ref<"" | "new" | "consulta">>("lookupModeFromLookup");
  const text = find<Ref<string>>("lookupNewRecordText");
  const filters = find<Ref<AnyRecord | undefined>>("lookupFilters");
  provide("lookupModeFromLookup", undefined);
  return {
    isOpener: mode !== undefined,
    /** "new": to create a record; "consulta": to pick one; empty: to look at one, or no lookup at all. */
    mode: unref(mode) ?? "",
    typedText: () => unref(text),
    /** What the lookup offers; a screen of several parts does not pass on what it gets itself. */
    filters: () => unref(filters),
    close: find<() => void>("closeLookupDialogFromLookup"),
    takeRecord: find<(record: AnyRecord) => void>("lookupRecordCreated"),
    openNew: find<() => void>("openLookupNewRecord"),
  };
}
