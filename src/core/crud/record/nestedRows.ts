import { idOf } from "@/core/services/records";
import type { DetailOptions } from "./options";

/** Rows without calls of their own travel in the record of the parent. */
export const isLocal = ({ crudForm, schema }: DetailOptions, operation: "crudUpdate" | "crudDelete"): boolean =>
  crudForm.isChild && !schema[operation];

/** A step on the server that changes rows of a nested list. The parent's record takes them along when it is saved. */
export async function withParent<Result>(form: DetailOptions, step: () => Promise<Result>): Promise<Result> {
  let result!: Result;
  const run = async () => {
    result = await step();
    if (form.crudForm.isChild) form.schema.setParentField();
  };
  await (form.parentDetail ? form.parentDetail.absorb(run) : run());
  return result;
}

/** A row with calls of its own needs the identifier of its parent. */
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
  // The row got its identifier in the list; without it a second save would add the row again.
  schema.select(target);
  await parentDetail?.save({ onlyIfComplete: true });
  if (schema.list[target]) schema.select(target);
}
