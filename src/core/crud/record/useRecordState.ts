import { computed, nextTick, ref, shallowRef } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import type { ValidationError } from "@/core/kit/form/validation";
import { formsOf } from "../detailValidation";
import type { DetailOptions, Emit, RecordStatus } from "./options";

/** Whether the record in the form is shown or written, and whether it holds what the server does not have yet. */
export function useRecordState(form: DetailOptions, emit: Emit) {
  const status = ref<RecordStatus>("view");
  const validationSummary = shallowRef<ValidationError[]>([]);
  /** True once a record is in the form. */
  const hasRecord = ref(false);
  const reading = useLoad("Registro não carregado", "notice");
  const isOther = ref(false);
  /** Another record than the one in the form is on its way: nothing may be done with the one that still stands there. */
  const isChanging = computed(() => reading.isBusy && isOther.value);
  /** The record is on its way to the server: what was typed now would be lost with the answer. */
  const isStoring = ref(false);
  const isTypedOn = ref(false);
  /** Somebody said that the record changed; a comparison does not see it in lists that old and new record share. */
  let isMarked = false;

  const mayWrite = () => !form.readonly && form.crudForm.hasPermission(status.value === "new" ? "cria" : "altera");

  const settle = (next: RecordStatus) => {
    status.value = next;
    isMarked = false;
    validationSummary.value = [];
  };

  /** Fields and services go on completing a record after it is in place; that is no change of the user's. */
  function settleBaseline() {
    if (!isMarked) form.schema.syncBaseline();
  }
  async function settleBaselineSoon() {
    const { record } = form.schema;
    await nextTick();
    if (form.schema.record === record) settleBaseline();
  }

  const hasUnsavedChanges = () => status.value !== "view" && (isMarked || form.schema.recordChanged());

  function edit() {
    if (status.value === "view") status.value = "edit";
  }

  /** The user begins to write: the record as it is now is what "not changed" means. */
  function startEditing() {
    if (status.value !== "view" || isChanging.value) return;
    settleBaseline();
    status.value = "edit";
  }

  /** Services announce changes of their own too; they open no fields to somebody who may only read. */
  function markChanged() {
    if (isStoring.value || isChanging.value || !mayWrite()) return;
    isMarked = true;
    edit();
  }

  let inputs = 0;
  /** Somebody types into the record's own fields. */
  const noteInput = () => void inputs++;

  /** Runs a step after which the server holds what it changed in the record, as it does with rows saved on their own. */
  async function absorb(step: () => unknown): Promise<void> {
    const before = status.value;
    const wasClean = !hasUnsavedChanges();
    const inputsBefore = inputs;
    await (form.parentDetail ? form.parentDetail.absorb(step) : step());
    if (!form.parentDetail) emit("absorbed", form.schema.record);
    // What was typed while a slow step ran is known to nobody but this page.
    if (!wasClean || inputs !== inputsBefore) return;
    form.schema.syncBaseline();
    isMarked = false;
    status.value = before;
  }

  const resetForms = () => {
    for (const validated of formsOf(form.formsValidation)) validated.reset?.();
  };

  /** Back to the record as it was before the user wrote in it. */
  function discard() {
    const { schema } = form;
    if (status.value !== "new") schema.setRecord(schema.oldRecord);
    else if (form.crudForm.isChild && schema.list.length > 0)
      schema.select(Math.min(schema.currentIndex, schema.list.length - 1));
    else {
      schema.isNewRecord = false;
      schema.setRecord();
    }
    resetForms();
    settle("view");
  }

  function setRecordStatus(next: RecordStatus): void {
    status.value = next;
    if (next === "view") isMarked = false;
  }

  return {
    status,
    validationSummary,
    hasRecord,
    reading,
    isOther,
    isChanging,
    isStoring,
    isTypedOn,
    mayWrite,
    settle,
    settleBaseline,
    settleBaselineSoon,
    hasUnsavedChanges,
    edit,
    startEditing,
    markChanged,
    noteInput,
    absorb,
    resetForms,
    discard,
    setRecordStatus,
  };
}

export type RecordState = ReturnType<typeof useRecordState>;
