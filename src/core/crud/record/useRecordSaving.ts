/*
 * Runs a save from validation to the stored record and decides whether the form may be left.
 * `guardedSave` waits for an idle service and then calls `save`, which validates, asks for
 * confirmation and hands over to `store`; `send` makes the request and reports its failure. Each
 * of these waits is registered in `running`, which `confirmLeaveIfPending` waits out before it
 * looks for unsaved changes.
 */
import { computed, watch } from "vue";
import { $showMessage } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import { useArriving } from "@/core/kit/form/arriving";
import { errorRecord, hasErrorCode } from "@/core/services/errors";
import { isOffline } from "@/core/services/health";
import { cloneDeep, idOf, isSameData } from "@/core/services/records";
import { errorLines, validateForms } from "../detailValidation";
import type { AnyRecord } from "../service";
import { storeRow } from "./nestedRows";
import type { DetailOptions, Emit, SaveOptions } from "./options";
import { askAboutChanges } from "./questions";
import { silent, takeBackLost, tellSaveFailure } from "./saveFailure";
import type { RecordState } from "./useRecordState";

/**
 * Takes the place of the form errors when `arrived()` yields false, so it reaches the summary and
 * the message list in the same way.
 */
const notArrived = { campo: "Imagem", mensagens: ["Não foi enviada. Escolha-a de novo, ou salve sem ela."] };

/** Validates and saves the record in the form. Leaving the record waits for a running save. */
export function useRecordSaving(form: DetailOptions, state: RecordState, noteStored: () => void, emit: Emit) {
  const { status, validationSummary, isChanging, isStoring, isTypedOn, hasUnsavedChanges } = state;
  const work = useWork("", "inPlace");
  const arrived = useArriving();
  /** The running save; it never rejects. */
  let running: Promise<unknown> | undefined;

  /** Registers a running step, so that leaving the record waits for its end. */
  function holdUp<Result>(step: Promise<Result>): Promise<Result> {
    // Chains the earlier step with this one, so steps may overlap. Only the newest chain clears
    // `running`; an older one that ends later must not wipe it.
    const ended = Promise.allSettled([running, step]).then(() => {
      if (running === ended) running = undefined;
    });
    running = ended;
    return step;
  }

  // Outlives a single call: set when a save got no answer, so that the next successful one closes
  // the message that may still be open.
  let isLost = false;
  async function send(inBackground: boolean): Promise<void> {
    const isUnchanged = !hasUnsavedChanges();
    // Read before the request, because the connection may change while it runs.
    const wasOffline = isOffline();
    isStoring.value = true;
    isTypedOn.value = inBackground;
    try {
      await (form.crudForm.isChild ? storeRow(form) : form.schema.save({ isUnchanged, isTypedOn: inBackground }));
      if (isLost) takeBackLost();
      isLost = false;
    } catch (failure) {
      isLost = hasErrorCode(failure, "NO_RESPONSE");
      // Not awaited: the caller gets the failure at once, while leaving the record still waits
      // until the message is closed.
      void holdUp(tellSaveFailure(failure, wasOffline));
      throw failure;
    } finally {
      isStoring.value = false;
    }
  }

  async function store({ inBackground = false, quietly }: SaveOptions): Promise<AnyRecord> {
    const { schema, crudForm } = form;
    const { record: written } = schema;
    // A copy of what is sent, since the user can go on typing into `written` during a background
    // save.
    const sent = inBackground ? cloneDeep(written) : undefined;
    await send(inBackground);
    if (!crudForm.isChild && !quietly) {
      $showMessage({ message: form.successMessage || "Registro salvo com sucesso!", type: "success", time: 2000 });
    }
    // If "Ana" was sent and the field now holds "Ana Maria", the record stays in "edit" and the
    // baseline is not renewed, so the rest still counts as unsaved.
    const isTyped = sent !== undefined && !isSameData(written, sent);
    state.settle(isTyped ? "edit" : "view");
    noteStored();
    emit("save", schema.record);
    if (!isTyped) void state.settleBaselineSoon();
    if (crudForm.lookupMode === "new" && !crudForm.isChild) crudForm.lookupRecordCreated?.(schema.record);
    return schema.record;
  }

  async function validatedSave(options: SaveOptions = {}): Promise<AnyRecord | undefined> {
    const { schema, crudForm } = form;
    validationSummary.value = [];
    // Start editing first: read-only fields are not validated.
    state.edit();
    const errors = (await arrived()) ? await validateForms(form.formsValidation) : [notArrived];
    if (errors.length > 0) {
      // An incomplete record without an id is no failure here: the result is undefined and nothing
      // is sent.
      if (options.onlyIfComplete && !idOf(schema.record)) {
        state.resetForms();
        return undefined;
      }
      validationSummary.value = errors;
      throw errorRecord("Campos obrigatórios não preenchidos", { messageList: errorLines(errors) });
    }
    // Only an exact false cancels; a callback that returns nothing lets the save go on.
    if (crudForm.confirmSave && (await crudForm.confirmSave(schema.record)) === false) {
      throw silent("Salvamento cancelado pelo usuário");
    }
    return store(options);
  }

  /** Validates, asks and saves. Rejects if the record was not stored; the user has been told why. */
  const save = (options?: SaveOptions) => holdUp(validatedSave(options));

  /** Waits until the service is idle: it may still be reloading the last saved row. */
  async function untilIdle(): Promise<void> {
    const { schema } = form;
    if (!schema.loading) return;
    await new Promise<void>((resolve) => {
      // The first change of `loading` ends the wait, and the watcher stops itself.
      const stop = watch(
        () => schema.loading,
        () => (stop(), resolve()),
      );
    });
  }

  /** Saves for the button and Ctrl+S: one at a time, without unhandled rejections. True if the record was stored. */
  async function guardedSave(options?: SaveOptions): Promise<boolean> {
    if (isChanging.value) return false;
    if (work.isBusy) {
      const message = "Já existe um salvamento em andamento. Tente novamente em instantes.";
      $showMessage({ title: "Aguarde", message, type: "warning", time: 3000 });
      return false;
    }
    const { schema } = form;
    const step = async () => {
      await holdUp(untilIdle());
      emit("beforeSave", schema.record);
      await save(options);
    };
    const lost = (failure: unknown) => {
      console.error("[crudform.save]", failure);
      // A flag left on would keep the next save waiting in `untilIdle`.
      if (schema.loading) schema.setLoading(false);
    };
    return work.run(step, { lost });
  }

  const saved = () =>
    save().then(
      () => true,
      () => false,
    );

  /** Asks about unsaved changes. True if the form may be left. */
  async function confirmLeaveIfPending(): Promise<boolean> {
    await arrived();
    // A loop, because another step may have been registered during the wait.
    while (running) await running;
    if (!hasUnsavedChanges()) {
      // Editing was opened but nothing changed: go back to "view" without asking.
      if (status.value !== "view") state.discard();
      return true;
    }
    const answer = await askAboutChanges();
    // A failed save gives false, so the form stays open with its entries.
    if (answer === "save") return saved();
    if (answer === "discard") state.discard();
    return answer === "discard";
  }

  return { isSaving: computed(() => work.isBusy), save, guardedSave, confirmLeaveIfPending };
}
