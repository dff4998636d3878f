import { inject, provide, type Ref, unref } from "vue";
import type { AnyRecord } from "./service";

/** The lookup that opened this screen, if there is one. */
export function useLookupHost(isChild: boolean) {
  // Nested lists ignore the lookup that opened the screen around them.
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
    /** Filters of the lookup, used if the screen passes none itself. */
    filters: () => unref(filters),
    close: find<() => void>("closeLookupDialogFromLookup"),
    takeRecord: find<(record: AnyRecord) => void>("lookupRecordCreated"),
    openNew: find<() => void>("openLookupNewRecord"),
  };
}
