import { $showMessage } from "@/core/dialogs";
import { tell } from "@/core/dialogs/useWork";
import { idOf } from "@/core/services/records";
import type { AnyRecord } from "../service";
import { isLocal, withParent } from "./nestedRows";
import type { DetailOptions, Emit } from "./options";
import { askToDelete } from "./questions";
import type { RecordState } from "./useRecordState";

/** Deletes the record in the form, or a row of the list. */
export function useRecordDeletion(form: DetailOptions, state: RecordState, emit: Emit) {
  const { hasRecord, isChanging } = state;

  /** Whether the record is still open: the user may have gone on to another one before the answer came. */
  const isOpen = (record: AnyRecord) =>
    hasRecord.value && !isChanging.value && idOf(form.schema.record) === idOf(record);

  /** Removes the record from the list and the form. True if the form is empty now. */
  function removeRow(record: AnyRecord): boolean {
    const isGone = isOpen(record);
    form.schema.remove(record);
    form.schema.setParentField();
    return isGone;
  }

  /** Deletes the record on the server and answers its warnings; rejects if the record still exists. */
  async function removeStored(record: AnyRecord): Promise<{ isGone: boolean; warnings: string[] }> {
    const { schema, crudForm } = form;
    const index = schema.currentIndex;
    let isGone = false;
    const answer = await withParent(form, async () => {
      const result = await schema.delete(idOf(record));
      isGone = isOpen(record);
      if (schema.getIndexByRecord(record) >= 0) schema.remove(record);
      return result;
    });
    if (crudForm.isChild && isGone && schema.list.length > 0) schema.select(Math.max(index - 1, 0));
    return { isGone, warnings: (typeof answer === "object" && answer.avisos) || [] };
  }

  /**
   * Deletes the record in the form, or a row of the list, which never comes into the form for it. `isConfirmed` when
   * the user has agreed already.
   */
  async function deleteRecord(followUp?: () => unknown, isConfirmed = false, row?: AnyRecord): Promise<void> {
    const { schema, crudForm } = form;
    if (!crudForm.hasPermission("exclui") || (!row && isChanging.value)) return;
    const record = row ?? schema.record;
    if (!isConfirmed && !(await askToDelete("Excluir Registro?", schema.deleteWarning?.([record])))) return;

    let removed: { isGone: boolean; warnings: string[] };
    try {
      removed = isLocal(form, "crudDelete") ? { isGone: removeRow(record), warnings: [] } : await removeStored(record);
    } catch (failure) {
      return tell("notice", "Documento não excluído", failure);
    }
    if (removed.isGone) {
      state.settle("view");
      hasRecord.value = false;
    }
    $showMessage({ message: "Excluído com sucesso!", type: "success", time: 3000 });
    emit("deleted", record);
    if (removed.warnings.length > 0) {
      const message = removed.warnings.join("\n");
      $showMessage({ title: "Grupo de empresas", message, type: "warning", time: 10_000 });
    }
    await followUp?.();
  }

  return deleteRecord;
}
