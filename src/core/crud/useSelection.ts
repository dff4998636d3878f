import { nextTick, type Ref, shallowRef, toRaw, watch } from "vue";
import type { GridHandle } from "@/core/kit/grid/types";
import { idOf } from "@/core/services/records";
import type { AnyRecord } from "./service";

interface SelectionOptions {
  rows: Readonly<Ref<AnyRecord[]>>;
  grid: Readonly<Ref<GridHandle<AnyRecord> | null | undefined>>;
  onSelected: (records: AnyRecord[]) => void;
  /** Keeps the selection when another search replaces the rows, for lists in which several records are picked. */
  keeps?: () => boolean;
}

/** The selected records of a list. Both the grid and the screen can change the selection. */
export function useSelection({ rows, grid, onSelected, keeps = () => false }: SelectionOptions) {
  const selectedRecords = shallowRef<AnyRecord[]>([]);

  function takeSelection(records: AnyRecord[]) {
    selectedRecords.value = records;
    onSelected(records);
  }

  // The grid selects only rows that it shows; select the others again once they are back.
  const idsOf = (records: readonly AnyRecord[]) => new Set(records.map((record) => String(idOf(record) ?? "")));
  let known = new Set<string>();
  watch(
    rows,
    async (next) => {
      // Whoever works with the selection must get the amounts that the list shows.
      const shown = new Map(next.map((row) => [String(idOf(row) ?? ""), row]));
      const renewed = selectedRecords.value.map((record) => shown.get(String(idOf(record) ?? "")) ?? record);
      if (renewed.some((record, place) => toRaw(record) !== toRaw(selectedRecords.value[place])))
        takeSelection(renewed);
      if (!keeps()) return;
      await nextTick();
      if (rows.value !== next) return;
      known = idsOf(next);
      const chosen = [...idsOf(selectedRecords.value)].filter((id) => known.has(id));
      if (chosen.length) grid.value?.selectRowsByKeys(chosen);
    },
    { immediate: true },
  );
  /** Takes over the grid's selection. */
  function takeGridSelection(records: AnyRecord[]) {
    if (!keeps()) return takeSelection(records);
    const shown = idsOf(rows.value);
    const told = idsOf(records);
    const isElsewhere = (id: string) => !told.has(id) && !(shown.has(id) && known.has(id));
    takeSelection([...selectedRecords.value.filter((record) => isElsewhere(String(idOf(record) ?? ""))), ...records]);
  }

  /** Selects records, or the rows with these identifiers. A record that is not shown stays selected as it is. */
  async function setSelectedRecords(entries: (AnyRecord | string | number)[]): Promise<void> {
    await nextTick();
    const chosen = new Map<string, AnyRecord>();
    for (const entry of entries) {
      const id = String((typeof entry === "object" ? idOf(entry) : entry) ?? "");
      const record = rows.value.find((row) => id && String(idOf(row)) === id) ?? entry;
      if (id && typeof record === "object") chosen.set(id, record);
    }
    takeSelection([...chosen.values()]);
    grid.value?.selectRowsByKeys([...chosen.keys()]);
  }

  return {
    selectedRecords,
    takeSelection,
    takeGridSelection,
    setSelectedRecords,
    unSelectRows: () => setSelectedRecords([]),
  };
}
