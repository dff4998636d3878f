import { computed, nextTick, ref, shallowRef, watch } from "vue";
import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import { isValidCnpj, isValidCpf, onlyCpfCnpj } from "@/core/format/text";
import type { ValidationError } from "@/core/kit/form/validation";
import type { DeleteWarning } from "@/core/services/BaseService";
import { type ErrorRecord, errorRecord, getErrorMessage } from "@/core/services/errors";
import { isOffline, OFFLINE } from "@/core/services/health";
import { cloneDeep, idOf, isSameData } from "@/core/services/records";
import { errorLines, formsOf, validateForms, type ValidatingForms } from "./detailValidation";
import type { AnyRecord, CrudService } from "./service";

/** "view": shown; "edit" and "new": being written. */
export type RecordStatus = "view" | "edit" | "new";

/** What the form of a record asks of the screen around it. */
export interface CrudFormHost {
  /** The list lives inside the record of another screen. */
  isChild: boolean;
  /** Set when a lookup opened the screen: to create a record, or to look for one. */
  lookupMode?: "new" | "consulta" | "";
  hasPermission: (action: string) => boolean;
  /** The screen's own way to copy a record. */
  cloneFunction?: (place: "detail") => unknown;
  /** Asked before saving; false keeps the record as it is. */
  confirmSave?: (record: AnyRecord) => unknown;
  /** What was typed into the lookup; the new record takes it as its name. */
  lookupText?: () => string | undefined;
  closeLookup?: () => void;
  lookupRecordCreated?: (record: AnyRecord) => void;
}

/** The form of the record that owns a nested list. */
export interface ParentDetail {
  save: (options?: SaveOptions) => Promise<unknown>;
  absorb: (step: () => unknown) => Promise<void>;
  /** Whether the user may change the record as it stands. */
  mayWrite: () => boolean;
}

export interface DetailOptions {
  schema: CrudService;
  formsValidation?: ValidatingForms;
  parentDetail?: ParentDetail;
  readonly?: boolean;
  successMessage?: string;
  crudForm: CrudFormHost;
}

export interface SaveOptions {
  /** A record that was never stored and is not filled in yet stays as it is, without a word. */
  onlyIfComplete?: boolean;
  /** Nobody asked for it, and somebody may be typing: the fields stay open, and keep what comes in meanwhile. */
  inBackground?: boolean;
}

export interface DetailEvents {
  beforeSave: [record: AnyRecord];
  save: [record: AnyRecord];
  clone: [service: CrudService];
  deleted: [record: AnyRecord];
  loadRecord: [record: AnyRecord];
  newRecord: [record: AnyRecord];
  selectTab: [tab: "0"];
  /** The server holds changes that came in by other ways than a save. */
  absorbed: [record: AnyRecord];
  /** The server does not have these records any more. */
  gone: [ids: string[]];
}
type Emit = <Name extends keyof DetailEvents>(event: Name, ...payload: DetailEvents[Name]) => void;

/** Rows of a nested list, and the one to show. */
export interface NestedSelection {
  list: AnyRecord[];
  currentRecord: AnyRecord;
}

// Failures that the user has read about already, or that need no words.
const told = new WeakSet<object>();

function silent(message: string, members?: Partial<ErrorRecord>): ErrorRecord {
  const error = errorRecord(message, members);
  told.add(error);
  return error;
}

/** Ends when the user has read what he must have read before anything else. */
async function tellSaveFailure(failure: unknown, wasOffline: boolean): Promise<void> {
  if (typeof failure === "object" && failure !== null) {
    if (told.has(failure)) return;
    told.add(failure);
  }
  const { code, messageList } = (failure ?? {}) as Partial<ErrorRecord>;
  if (code === "NO_RESPONSE" && wasOffline) {
    await $alert({ title: "Sem conexão", text: OFFLINE, icon: "warning" });
    return;
  }
  if (code === "NO_RESPONSE") {
    await $alert({
      title: "Sem resposta do servidor",
      text: "A gravação pode ter sido concluída. Confira na listagem antes de salvar de novo.",
      icon: "warning",
    });
    return;
  }
  if (code === "CHANGED_MEANWHILE") {
    await $alert({ title: "Outra pessoa mudou este registro", text: getErrorMessage(failure), icon: "warning" });
    return;
  }
  $showMessage({
    title: "Documento não foi salvo",
    type: "error",
    message: (failure as Error | undefined)?.message ?? getErrorMessage(failure),
    messageList,
    time: 4500,
  });
}

async function askAboutChanges(): Promise<"save" | "discard" | "stay"> {
  try {
    const answer = await $confirm("Existem alterações não salvas. O que deseja fazer?", {
      title: "Atenção",
      type: "warning",
      confirmButtonText: "Salvar e sair",
      confirmButtonIcon: "save",
      extraButtonText: "Sair sem salvar",
      extraButtonType: "danger",
      cancelButtonText: "Continuar editando",
    });
    return answer === "confirm" ? "save" : "discard";
  } catch {
    return "stay";
  }
}

let isAsking = false;
/** Asks before a deletion; closing the question is a no, and so is a second click while its warning is on the way. */
export async function askToDelete(
  question: string,
  warning?: DeleteWarning | Promise<DeleteWarning>,
): Promise<boolean> {
  if (isAsking) return false;
  isAsking = true;
  const told = await Promise.resolve(warning).finally(() => (isAsking = false));
  const more = typeof told === "object" ? told : undefined;
  const text = [question, more?.text ?? told].filter(Boolean).join(" ");
  const answer = await $confirm(text, "Exclusão de Registro", {
    confirmButtonText: "Sim",
    cancelButtonText: "Não",
    extraButtonText: more?.look,
    type: "error",
  }).catch(() => "cancel");
  // Whoever looks first has not said yes.
  if (answer === "extra") window.open(more!.to, "_blank", "noopener");
  return answer === "confirm";
}

/** The life of the record in the form: loading, editing, saving, copying, deleting, leaving. */
export function useCrudDetail(form: DetailOptions, emit: Emit) {
  const status = ref<RecordStatus>("view");
  const validationSummary = shallowRef<ValidationError[]>([]);
  /** True once a record is in the form. */
  const hasRecord = ref(false);
  const isLoading = ref(false);
  /** Another record than the one in the form is on its way: nothing may be done with the one that still stands there. */
  const isChanging = ref(false);
  const isSaving = ref(false);
  /** The save under way; it never rejects. */
  let running: Promise<unknown> | undefined;
  let loadedIds: string[] = [];
  let loadCounter = 0;
  /** Somebody said that the record changed; a comparison does not see it in lists that old and new record share. */
  let isMarked = false;
  /** The record is on its way to the server: what was typed now would be lost with the answer. */
  const isStoring = ref(false);
  const isTypedOn = ref(false);

  const isNested = () => form.crudForm.isChild;
  const mayWrite = () => !form.readonly && form.crudForm.hasPermission(status.value === "new" ? "cria" : "altera");
  /** Rows without calls of their own travel in the record of the parent. */
  const isLocal = (operation: "crudUpdate" | "crudDelete") => isNested() && !form.schema[operation];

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
    const counter = loadCounter;
    await nextTick();
    if (counter === loadCounter) settleBaseline();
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

  function discard() {
    const { schema } = form;
    if (status.value !== "new") schema.setRecord(schema.oldRecord);
    else if (isNested() && schema.list.length > 0) schema.select(Math.min(schema.currentIndex, schema.list.length - 1));
    else {
      schema.isNewRecord = false;
      schema.setRecord();
    }
    for (const validated of formsOf(form.formsValidation)) validated.reset?.();
    settle("view");
  }

  /** A step on the server that changes rows of a nested list. The parent's record takes them along when it is saved. */
  async function withParent<Result>(step: () => Promise<Result>): Promise<Result> {
    let result!: Result;
    const run = async () => {
      result = await step();
      if (isNested()) form.schema.setParentField();
    };
    await (form.parentDetail ? form.parentDetail.absorb(run) : run());
    return result;
  }

  /** A row with calls of its own needs the identifier of its parent. */
  async function saveParentFirst(): Promise<void> {
    const { schema, parentDetail } = form;
    if (!schema.parent || idOf(schema.parent.record)) return;
    const { record, isNewRecord, currentIndex } = schema;
    await parentDetail?.save();
    Object.assign(schema, { record, isNewRecord, currentIndex });
    schema.selectChildrenData();
  }

  async function storeRow(): Promise<void> {
    const { schema, parentDetail } = form;
    if (!isLocal("crudUpdate")) {
      await saveParentFirst();
      await withParent(() => schema.save());
      return;
    }
    const target = idOf(schema.record) ? schema.getIndexByRecord(schema.record) : schema.list.length;
    await schema.save();
    // The row got its identifier in the list; without it a second save would add the row again.
    schema.select(target);
    await parentDetail?.save({ onlyIfComplete: true });
    if (schema.list[target]) schema.select(target);
  }

  async function plainSave(inBackground: boolean): Promise<AnyRecord> {
    const { schema, crudForm } = form;
    const isUnchanged = !hasUnsavedChanges();
    const { record: written } = schema;
    const sent = inBackground ? cloneDeep(written) : undefined;
    const wasOffline = isOffline();
    isStoring.value = true;
    isTypedOn.value = inBackground;
    try {
      await (isNested() ? storeRow() : schema.save({ isUnchanged, isTypedOn: inBackground }));
    } catch (failure) {
      void holdUp(tellSaveFailure(failure, wasOffline));
      throw failure;
    } finally {
      isStoring.value = false;
    }
    if (!isNested()) {
      $showMessage({ message: form.successMessage || "Registro salvo com sucesso!", type: "success", time: 2000 });
    }
    const isTyped = sent !== undefined && !isSameData(written, sent);
    settle(isTyped ? "edit" : "view");
    const id = idOf(schema.record);
    if (id && !loadedIds.includes(id)) loadedIds = [id];
    emit("save", schema.record);
    if (!isTyped) void settleBaselineSoon();
    if (crudForm.lookupMode === "new" && !isNested()) crudForm.lookupRecordCreated?.(schema.record);
    return schema.record;
  }

  /** Whoever wants to leave the record waits for the end of this step. */
  function holdUp<Result>(step: Promise<Result>): Promise<Result> {
    const ended = Promise.allSettled([running, step]).then(() => {
      if (running === ended) running = undefined;
    });
    running = ended;
    return step;
  }

  /** Validates, asks and saves. Rejects when the record was not stored; the user knows why by then. */
  const save = (options?: SaveOptions) => holdUp(validatedSave(options));

  async function validatedSave({ onlyIfComplete = false, inBackground = false }: SaveOptions = {}): Promise<
    AnyRecord | undefined
  > {
    const { schema, crudForm } = form;
    validationSummary.value = [];
    // Fields that only show their value are not checked.
    edit();
    const errors = await validateForms(form.formsValidation);
    if (errors.length > 0) {
      if (onlyIfComplete && !idOf(schema.record)) {
        for (const validated of formsOf(form.formsValidation)) validated.reset?.();
        return undefined;
      }
      validationSummary.value = errors;
      throw errorRecord("Campos obrigatórios não preenchidos", { messageList: errorLines(errors) });
    }
    if (crudForm.confirmSave && (await crudForm.confirmSave(schema.record)) === false) {
      throw silent("Salvamento cancelado pelo usuário");
    }
    return plainSave(inBackground);
  }

  /** The service may still be reading, such as the row that was saved just now. */
  async function untilIdle(): Promise<void> {
    const { schema } = form;
    if (!schema.loading) return;
    await new Promise<void>((resolve) => {
      const stop = watch(
        () => schema.loading,
        () => (stop(), resolve()),
      );
    });
  }

  /** The save of the button and of Ctrl+S: one at a time, and never an unhandled failure. True when it was stored. */
  async function guardedSave(options?: SaveOptions): Promise<boolean> {
    if (isChanging.value) return false;
    if (isSaving.value) {
      $showMessage({
        title: "Aguarde",
        message: "Já existe um salvamento em andamento. Tente novamente em instantes.",
        type: "warning",
        time: 3000,
      });
      return false;
    }
    const { schema } = form;
    isSaving.value = true;
    try {
      await holdUp(untilIdle());
      emit("beforeSave", schema.record);
      await save(options);
      return true;
    } catch (failure) {
      console.error("[crudform.save]", failure);
      if (schema.loading) schema.setLoading(false);
      return false;
    } finally {
      isSaving.value = false;
    }
  }

  const saved = () =>
    save().then(
      () => true,
      () => false,
    );

  /** True when the form may be left: nothing to lose, or the user has decided. */
  async function confirmLeaveIfPending(): Promise<boolean> {
    while (running) await running;
    if (!hasUnsavedChanges()) {
      if (status.value !== "view") discard();
      return true;
    }
    const answer = await askAboutChanges();
    if (answer === "save") return saved();
    if (answer === "discard") discard();
    return answer === "discard";
  }

  /** Back to the list, or to the lookup that opened the screen. */
  async function cancel(): Promise<void> {
    if (!(await confirmLeaveIfPending())) return;
    const { lookupMode, closeLookup } = form.crudForm;
    if (lookupMode && lookupMode !== "consulta" && closeLookup && !isNested()) closeLookup();
    else emit("selectTab", "0");
  }

  /** What was typed to find the record is its document, its code or its name. */
  function nameNewRecord(text: string): void {
    const { record } = form.schema;
    if ("cpfCnpj" in record && (isValidCnpj(text) || isValidCpf(text))) {
      record.cpfCnpj = onlyCpfCnpj(text);
      return;
    }
    // Tables such as NCM are searched by their codes.
    const code = /^\d[\d.]*$/.test(text) ? ["codigo"] : [];
    const member = ["nome", "name", ...code, "descricao"].find((candidate) => candidate in record);
    if (member) record[member] = member === "codigo" ? text.replaceAll(".", "") : text;
  }

  function newRecord(): void {
    const { schema, crudForm } = form;
    const text = crudForm.lookupMode === "new" && crudForm.lookupText?.()?.trim();
    loadCounter++;
    isLoading.value = isChanging.value = false;
    schema.newRecord();
    if (text) nameNewRecord(text);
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
    loadCounter++;
    schema.cloneRecord();
    settle("new");
    emit("clone", schema);
    $showMessage({ message: "Registro clonado, altere o que deseja!", type: "success", time: 4500 });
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

    /** By the time of the answer, the user may be at work in another record. */
    const isOpen = () => hasRecord.value && !isChanging.value && idOf(schema.record) === idOf(record);
    let isGone = isOpen();
    let warnings: string[] = [];
    if (isLocal("crudDelete")) {
      schema.remove(record);
      schema.setParentField();
    } else {
      const index = schema.currentIndex;
      try {
        const answer = await withParent(async () => {
          const result = await schema.delete(idOf(record));
          isGone = isOpen();
          if (schema.getIndexByRecord(record) >= 0) schema.remove(record);
          return result;
        });
        if (typeof answer === "object") warnings = answer.avisos ?? [];
      } catch (failure) {
        const { messageList } = (failure ?? {}) as Partial<ErrorRecord>;
        $showMessage({
          title: "Documento não excluído",
          type: "error",
          message: getErrorMessage(failure),
          messageList,
        });
        return;
      }
      if (isNested() && isGone && schema.list.length > 0) schema.select(Math.max(index - 1, 0));
    }
    if (isGone) {
      settle("view");
      hasRecord.value = false;
    }
    $showMessage({ message: "Excluído com sucesso!", type: "success", time: 3000 });
    emit("deleted", record);
    if (warnings.length > 0) {
      $showMessage({ title: "Grupo de empresas", message: warnings.join("\n"), type: "warning", time: 10_000 });
    }
    await followUp?.();
  }

  function showNested({ list, currentRecord }: NestedSelection): void {
    const { schema } = form;
    // The rows belong to the parent's record; a copy of them would no longer be saved with it.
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

  /** Shows these records, or the ones shown as the server has them now. */
  async function loadRecords(records?: AnyRecord[] | NestedSelection): Promise<void> {
    const { schema } = form;
    const counter = ++loadCounter;
    if (records && !Array.isArray(records)) return showNested(records);

    const currentId = idOf(schema.record);
    if (!records && status.value === "new") return;
    if (records) loadedIds = records.map(idOf).filter((id) => id !== undefined);
    else if (currentId && !loadedIds.includes(currentId)) loadedIds = [currentId];
    if (loadedIds.length === 0) return;

    if (records) status.value = "view";
    isChanging.value = Boolean(records) && !(hasRecord.value && loadedIds[0] === currentId);
    isLoading.value = true;
    try {
      const list = await fetchRecords();
      if (counter !== loadCounter) return;
      const position = records ? 0 : list.findIndex((record) => idOf(record) === currentId);
      const isTyped = !isChanging.value && hasUnsavedChanges();
      if (list.length === 0 || (isTyped && position < 0)) {
        emit("gone", isTyped ? [currentId!] : loadedIds);
        throw errorRecord("Este registro não existe mais. Ele pode ter sido excluído por outra pessoa.");
      }
      schema.setList(list);
      if (isTyped) renew(position);
      else show(position < 0 ? Math.min(schema.currentIndex, list.length - 1) : position);
    } catch (failure) {
      if (counter !== loadCounter) return;
      $showMessage({ title: "Registro não carregado", message: getErrorMessage(failure), type: "error" });
      if (records) emit("selectTab", "0");
    } finally {
      if (counter === loadCounter) isLoading.value = isChanging.value = false;
    }
  }

  /** The record in the form was read again while somebody writes in it. */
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

  function setRecordStatus(next: RecordStatus): void {
    status.value = next;
    if (next === "view") isMarked = false;
  }

  /** Clears the form. */
  function resetForm(): void {
    loadCounter++;
    loadedIds = [];
    isLoading.value = isChanging.value = false;
    form.schema.isNewRecord = false;
    form.schema.setRecord();
    for (const validated of formsOf(form.formsValidation)) validated.reset?.();
    settle("view");
    hasRecord.value = false;
  }

  return {
    status,
    validationSummary,
    hasRecord,
    isLoading,
    isChanging,
    isSaving,
    /** The fields take input. */
    isEditing: computed(() => status.value !== "view" && (!isStoring.value || isTypedOn.value)),
    hasUnsavedChanges,
    mayWrite,
    settleBaseline,
    edit,
    startEditing,
    markChanged,
    noteInput,
    absorb,
    save,
    guardedSave,
    cancel,
    confirmLeaveIfPending,
    clone,
    deleteRecord,
    newRecord,
    loadRecords,
    show,
    setRecordStatus,
    resetForm,
  };
}

export type CrudDetail = ReturnType<typeof useCrudDetail>;
