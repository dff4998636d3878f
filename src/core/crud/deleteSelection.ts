import { toRaw } from "vue";
import { $showMessage } from "@/core/dialogs";
import { idOf } from "@/core/services/records";
import type { AnyRecord, CrudService } from "./service";
import { askToDelete } from "./record/questions";
import type { CrudDetail } from "./useCrudDetail";

export interface SelectionToDelete {
  schema: CrudService;
  selected: AnyRecord[];
  isChild: boolean;
  /** Whether the form of a nested row is open. */
  isDetailOpen: boolean;
  detail: Pick<CrudDetail, "deleteRecord" | "confirmLeaveIfPending">;
  onDeleted: (rows: AnyRecord[]) => void;
  clearSelection: () => void;
}

/** The list without these rows, which are compared by id, or as objects if they have none. */
function withoutRows(list: readonly AnyRecord[], rows: readonly AnyRecord[]): AnyRecord[] {
  const ids = new Set(rows.map(idOf));
  const objects = new Set(rows.map(toRaw));
  return toRaw(list).filter((row) => (idOf(row) === undefined ? !objects.has(toRaw(row)) : !ids.has(idOf(row))));
}

const questionFor = (count: number) =>
  count === 1 ? "Excluir registro selecionado?" : `Excluir ${count} registros selecionados?`;

/** The delete command of a list. */
export async function deleteSelection(request: SelectionToDelete): Promise<void> {
  const { schema, selected, isChild, isDetailOpen, detail, onDeleted, clearSelection } = request;
  const count = selected.length;
  if (count === 0) return;
  if (isChild && isDetailOpen && count === 1) return detail.deleteRecord();
  const isLocal = isChild && !schema.crudDelete;
  // Warn before the question is asked.
  if (count > 1 && !isLocal) {
    return $showMessage({
      title: "Exclusão",
      message: "Exclusão em lote não disponível para este cadastro.",
      type: "warning",
      time: 4000,
    });
  }
  if (!(await askToDelete(questionFor(count), schema.deleteWarning?.(selected)))) return;

  if (isLocal) {
    schema.list = withoutRows(schema.list, selected);
    schema.setParentField();
    const message = count === 1 ? "Excluído com sucesso!" : `${count} registros excluídos com sucesso!`;
    $showMessage({ message, type: "success", time: 3000 });
    onDeleted(selected);
    clearSelection();
  } else {
    const isOpen = idOf(selected[0]) === idOf(schema.record);
    if (isOpen && !(await detail.confirmLeaveIfPending())) return;
    await detail.deleteRecord(undefined, true, selected[0]);
  }
}
