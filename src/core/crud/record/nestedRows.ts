import { idOf } from "@/core/services/records";
import type { DetailOptions } from "./options";

/** Whether rows have no such call of their own, and are saved with the parent's record. */
export const isLocal = ({ crudForm, schema }: DetailOptions, operation: "crudUpdate" | "crudDelete"): boolean =>
  crudForm.isChild && !schema[operation];

/** Runs a request that changes nested rows. They are part of the parent's record from its next save on. */
export async function withParent<Result>(form: DetailOptions, step: () => Promise<Result>): Promise<Result> {
  let result!: Result;
  const run = async () => {
    result = await step();
    if (form.crudForm.isChild) form.schema.setParentField();
  };
  await (form.parentDetail ? form.parentDetail.absorb(run) : run());
  return result;
}

/** Saves a new parent first: rows with calls of their own need its id. */
async function saveParentFirst({ schema, parentDetail }: DetailOptions): Promise<void> {
  if (!schema.parent || idOf(schema.parent.record)) return;
  const { record, isNewRecord, currentIndex } = schema;
  await parentDetail?.save();
  Object.assign(schema, { record, isNewRecord, currentIndex });
  schema.selectChildrenData();
}

/** Saves the row in the form: by itself, or with the record around it. */
export async function storeRow(form: DetailOptions): Promise<void> {
  const { schema, parentDetail } = form;
  if (!isLocal(form, "crudUpdate")) {
    await saveParentFirst(form);
    await withParent(form, () => schema.save());
    return;
  }
  const target = idOf(schema.record) ? schema.getIndexByRecord(schema.record) : schema.list.length;
  await schema.save();
  // Select the stored row, which has its id by now; otherwise a second save would add it again.
  schema.select(target);
  await parentDetail?.save({ onlyIfComplete: true });
  if (schema.list[target]) schema.select(target);
}
