/*
 * Joins the parts that handle an open record into one object for the form. The state is created
 * first and handed to loading, saving and deletion, so all of them work on the same status and
 * flags. Loading also yields `noteStored`, which goes to saving and is kept out of the result.
 */
import { computed } from "vue";
import type { DetailOptions, Emit } from "./record/options";
import { useRecordDeletion } from "./record/useRecordDeletion";
import { useRecordLoading } from "./record/useRecordLoading";
import { useRecordSaving } from "./record/useRecordSaving";
import { useRecordState } from "./record/useRecordState";

/** Handles the record in the form: loading, editing, saving, copying, deleting and leaving it. */
export function useCrudDetail(form: DetailOptions, emit: Emit) {
  const state = useRecordState(form, emit);
  const { noteStored, ...loading } = useRecordLoading(form, state, emit);
  const saving = useRecordSaving(form, state, noteStored, emit);
  const deleteRecord = useRecordDeletion(form, state, emit);

  /** Back to the list, or to the lookup that opened the screen. */
  async function cancel(): Promise<void> {
    // False means that the user stays or that the offered save failed; the screen then remains as
    // it is. A `lookupMode` of "consulta" and a child form both take the way to tab "0".
    if (!(await saving.confirmLeaveIfPending())) return;
    const { lookupMode, closeLookup, isChild } = form.crudForm;
    if (lookupMode && lookupMode !== "consulta" && closeLookup && !isChild) closeLookup();
    else emit("selectTab", "0");
  }

  // While a save runs, the fields are locked unless `isTypedOn` is set, as in a background save.
  const { status, isStoring, isTypedOn, reading } = state;
  return {
    status,
    validationSummary: state.validationSummary,
    hasRecord: state.hasRecord,
    isLoading: computed(() => reading.isBusy),
    isChanging: state.isChanging,
    /** Whether the fields are editable. */
    isEditing: computed(() => status.value !== "view" && (!isStoring.value || isTypedOn.value)),
    hasUnsavedChanges: state.hasUnsavedChanges,
    mayWrite: state.mayWrite,
    settleBaseline: state.settleBaseline,
    edit: state.edit,
    startEditing: state.startEditing,
    markChanged: state.markChanged,
    noteInput: state.noteInput,
    absorb: state.absorb,
    setRecordStatus: state.setRecordStatus,
    ...loading,
    ...saving,
    deleteRecord,
    cancel,
  };
}

export type CrudDetail = ReturnType<typeof useCrudDetail>;
