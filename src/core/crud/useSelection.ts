import { nextTick, type Ref, shallowRef } from "vue";
import type { GridHandle } from "@/core/kit/grid/types";
import { idOf } from "@/core/services/records";
import type { AnyRecord } from "./service";

interface SelectionOptions {
  rows: Readonly<Ref<AnyRecord[]>>;
  grid: Readonly<Ref<GridHandle<AnyRecord> | null | undefined>>;
  onSelected: (records: AnyRecord[]) => void;
}

/** The chosen records of a list. The grid reports what the user does; a screen may choose too. */
export function useSelection({ rows, grid, onSelected }: SelectionOptions) {
  const selectedRecords = shallowRef<AnyRecord[]>([]);

  function takeSelection(records: AnyRecord[]) {
    selectedRecords.value = records;
    onSelected(records);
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

  return { selectedRecords, takeSelection, setSelectedRecords, unSelectRows: () => setSelectedRecords([]) };
}
