/*
 * Checks that a selected record follows its row when the list's rows are replaced, and that the
 * listener is told when this changes the selection.
 */
import { expect, it } from "vitest";
import { nextTick, shallowRef } from "vue";
import type { AnyRecord } from "./service";
import { useSelection } from "./useSelection";

it("takes the newer state of a chosen record with the list's", async () => {
  const rows = shallowRef<AnyRecord[]>([
    { id: "rent", open: 100 },
    { id: "power", open: 50 },
  ]);
  const told: AnyRecord[][] = [];
  const { selectedRecords, takeGridSelection } = useSelection({
    rows,
    grid: shallowRef(null),
    onSelected: (records) => told.push(records),
  });
  takeGridSelection([rows.value[0]!]);
  rows.value = [{ id: "rent", open: 40 }, rows.value[1]!];
  await nextTick();
  expect(selectedRecords.value).toEqual([{ id: "rent", open: 40 }]);
  expect(told).toHaveLength(2);
  // The chosen record is no longer among the rows, so it stays selected as it was and nothing is
  // reported.
  rows.value = [{ id: "power", open: 10 }];
  await nextTick();
  expect(told).toHaveLength(2);
});
