import { computed, nextTick, ref, shallowRef } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import type { ValidationError } from "@/core/kit/form/validation";
import { formsOf } from "../detailValidation";
import type { DetailOptions, Emit, RecordStatus } from "./options";

/** Whether the record in the form is being edited, and whether it has unsaved changes. */
export function useRecordState(form: DetailOptions, emit: Emit) {
  const status = ref<RecordStatus>("view");
  const validationSummary = shallowRef<ValidationError[]>([]);
  /** True once a record is in the form. */
  const hasRecord = ref(false);
  const reading = useLoad("Registro não carregado", "notice");
  const isOther = ref(false);
  /** Another record is loading: no command may act on the old one, which is still shown. */
  const isChanging = computed(() => reading.isBusy && isOther.value);
  /** The record is being saved: its answer would overwrite what is typed meanwhile. */
  const isStoring = ref(false);
  const isTypedOn = ref(false);
  /** A change was reported by a call, because comparing does not find it in lists that both versions share. */
  let isMarked = false;

  const mayWrite = () => !form.readonly && form.crudForm.hasPermission(status.value === "new" ? "cria" : "altera");

  const settle = (next: RecordStatus) => {
    status.value = next;
    isMarked = false;
    validationSummary.value = [];
  };

  /** Takes the current record as unchanged: fields and services may have completed it after it was loaded. */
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

  /** Starts editing; the current record counts as the unchanged one. */
  function startEditing() {
    if (status.value !== "view" || isChanging.value) return;
    settleBaseline();
    status.value = "edit";
  }

  /** Marks the record as changed. Services call this too, so it must not open the fields for users who may only read. */
  function markChanged() {
    if (isStoring.value || isChanging.value || !mayWrite()) return;
    isMarked = true;
    edit();
  }

  let inputs = 0;
  /** Counts inputs into the record's own fields. */
  const noteInput = () => void inputs++;

  /** Runs a step that stores its changes on the server itself, such as saving a nested row, so that they do not count as unsaved. */
  async function absorb(step: () => unknown): Promise<void> {
    const before = status.value;
    const wasClean = !hasUnsavedChanges();
    const inputsBefore = inputs;
    await (form.parentDetail ? form.parentDetail.absorb(step) : step());
    if (!form.parentDetail) emit("absorbed", form.schema.record);
    // Keep what was typed during a slow step as an unsaved change.
    if (!wasClean || inputs !== inputsBefore) return;
    form.schema.syncBaseline();
    isMarked = false;
    status.value = before;
  }

  const resetForms = () => {
    for (const validated of formsOf(form.formsValidation)) validated.reset?.();
  };

  /** Discards the changes since editing began. */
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
