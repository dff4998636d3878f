import { $showMessage } from "@/core/dialogs";
import { isValidCnpj, isValidCpf, onlyCpfCnpj } from "@/core/format/text";
import { errorRecord } from "@/core/services/errors";
import { idOf } from "@/core/services/records";
import type { AnyRecord } from "../service";
import type { DetailOptions, Emit, NestedSelection } from "./options";
import type { RecordState } from "./useRecordState";

/** Puts the text that was searched for into the new record: as its document, code or name. */
function nameNewRecord(record: AnyRecord, text: string): void {
  if ("cpfCnpj" in record && (isValidCnpj(text) || isValidCpf(text))) {
    record.cpfCnpj = onlyCpfCnpj(text);
    return;
  }
  // Tables such as NCM are searched by their codes.
  const code = /^\d[\d.]*$/.test(text) ? ["codigo"] : [];
  const member = ["nome", "name", ...code, "descricao"].find((candidate) => candidate in record);
  if (member) record[member] = member === "codigo" ? text.replaceAll(".", "") : text;
}

/** Loads a record into the form: a stored one, a nested row, a new one, or a copy. */
export function useRecordLoading(form: DetailOptions, state: RecordState, emit: Emit) {
  const { status, hasRecord, reading, isOther, isChanging, settle, settleBaselineSoon, hasUnsavedChanges } = state;
  let loadedIds: string[] = [];

  function newRecord(): void {
    const { schema, crudForm } = form;
    const text = crudForm.lookupMode === "new" && crudForm.lookupText?.()?.trim();
    reading.drop();
    schema.newRecord();
    if (text) nameNewRecord(schema.record, text);
    settle("new");
    hasRecord.value = true;
    emit("newRecord", schema.record);
    void settleBaselineSoon();
  }

  function clone(): void {
    const { schema, crudForm } = form;
    if (isChanging.value) return;
    if (crudForm.cloneFunction) {
      crudForm.cloneFunction("detail");
      return;
    }
    reading.drop();
    schema.cloneRecord();
    settle("new");
    emit("clone", schema);
    $showMessage({ message: "Registro clonado, altere o que deseja!", type: "success", time: 4500 });
  }

  function showNested({ list, currentRecord }: NestedSelection): void {
    const { schema } = form;
    reading.drop();
    // Use the parent's own array: rows in a copy of it would not be saved with the parent.
    if (list !== schema.list) schema.setList(list);
    schema.select(Math.max(schema.getIndexByRecord(currentRecord), 0));
    settle("view");
    hasRecord.value = true;
    emit("loadRecord", schema.record);
  }

  async function fetchRecords(): Promise<AnyRecord[]> {
    const answer = (await form.schema.getRecordsByIds(loadedIds)) as AnyRecord[] | { result?: AnyRecord[] };
    return Array.isArray(answer) ? answer : (answer.result ?? []);
  }

  /** Shows these records; without any, reloads the shown ones. */
  async function loadRecords(records?: AnyRecord[] | NestedSelection): Promise<void> {
    const { schema } = form;
    if (records && !Array.isArray(records)) return showNested(records);

    const currentId = idOf(schema.record);
    if (!records && status.value === "new") return reading.drop();
    if (records) loadedIds = records.map(idOf).filter((id) => id !== undefined);
    else if (currentId && !loadedIds.includes(currentId)) loadedIds = [currentId];
    if (loadedIds.length === 0) return reading.drop();

    if (records) status.value = "view";
    isOther.value = Boolean(records) && !(hasRecord.value && loadedIds[0] === currentId);
    const take = (list: AnyRecord[]) => {
      const position = records ? 0 : list.findIndex((record) => idOf(record) === currentId);
      const isTyped = !isChanging.value && hasUnsavedChanges();
      if (list.length === 0 || (isTyped && position < 0)) {
        emit("gone", isTyped ? [currentId!] : loadedIds);
        throw errorRecord("Este registro não existe mais. Ele pode ter sido excluído por outra pessoa.");
      }
      schema.setList(list);
      if (isTyped) renew(position);
      else show(position < 0 ? Math.min(schema.currentIndex, list.length - 1) : position);
    };
    await reading.run(fetchRecords, take, { lost: () => records && emit("selectTab", "0") });
  }

  /** Takes over the reloaded record without losing what is being typed. */
  function renew(index: number): void {
    const { schema } = form;
    schema.currentIndex = index;
    schema.mergeRecord(schema.list[index]!);
    schema.onAfterLoad?.(schema.record);
    emit("loadRecord", schema.record);
  }

  /** Shows one of the loaded records. */
  function show(index: number): void {
    const { schema } = form;
    schema.select(index);
    settle("view");
    hasRecord.value = true;
    schema.onAfterLoad?.(schema.record);
    emit("loadRecord", schema.record);
    void settleBaselineSoon();
  }

  /** The record in the form has been stored, perhaps for the first time: reload this one from now on. */
  function noteStored(): void {
    const id = idOf(form.schema.record);
    if (id && !loadedIds.includes(id)) loadedIds = [id];
  }

  /** Clears the form. */
  function resetForm(): void {
    reading.drop();
    loadedIds = [];
    form.schema.isNewRecord = false;
    form.schema.setRecord();
    state.resetForms();
    settle("view");
    hasRecord.value = false;
  }

  return { newRecord, clone, loadRecords, show, noteStored, resetForm };
}
