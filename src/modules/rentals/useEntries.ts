import { ref, shallowRef, watch } from "vue";
import { $confirm, $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import { newUuid } from "@/core/services/records";
import type { OrderForm } from "@/modules/orders/shared/useOrderForm";

interface Options<Entry extends { id?: string; name?: string }> {
  form: OrderForm;
  /** The open rental. */
  rentalId: () => string | undefined;
  empty: () => Entry;
  /** What is still missing, or nothing. */
  problem: (entry: Entry) => string;
  add: (entry: Entry) => Promise<unknown>;
  remove: (id: string) => Promise<unknown>;
}

/** Entries that are stored one by one. What was typed stays until it has arrived, under the id of its first try. */
export function useEntries<Entry extends { id?: string; name?: string }>({
  form,
  rentalId,
  empty,
  problem,
  add,
  remove,
}: Options<Entry>) {
  const entry = ref<Entry>({ ...empty(), id: newUuid() });
  const isEditing = ref(false);
  const isBusy = shallowRef(false);
  const told = (title: string, failure: unknown) =>
    $showMessage({ title, type: "error", message: getErrorMessage(failure) });

  function renew() {
    entry.value = { ...empty(), id: newUuid() };
    isEditing.value = false;
  }

  // What was typed for one rental is not for the next; a new one only gets its id.
  watch(rentalId, (_now, before) => before && renew());

  async function save() {
    if (isBusy.value) return;
    const sent = { ...entry.value } as Entry;
    const missing = problem(sent);
    if (missing) return $showMessage({ title: "Falta um dado", type: "warning", message: missing });
    isBusy.value = true;
    try {
      await form.stored(() => add(sent));
      renew();
    } catch (failure) {
      told("Não foi incluído", failure);
    } finally {
      isBusy.value = false;
    }
  }

  function edit(row: Entry) {
    entry.value = { ...row };
    isEditing.value = true;
  }

  async function drop({ id = "", name = "" }: Entry) {
    if (
      isBusy.value ||
      (await $confirm(`Excluir "${name}"?`, "Excluir", {
        confirmButtonText: "Excluir",
        cancelButtonText: "Voltar",
        type: "warning",
      }).catch(() => "cancel")) !== "confirm"
    )
      return;
    isBusy.value = true;
    try {
      await form.stored(() => remove(id));
      if (entry.value.id === id) renew();
    } catch (failure) {
      told("Não foi excluído", failure);
    } finally {
      isBusy.value = false;
    }
  }

  return { entry, isEditing, isBusy, save, edit, drop, renew };
}

export const rowActions = [
  { id: "edit", text: "Alterar", icon: "edit" },
  { id: "remove", text: "Excluir", icon: "ri-delete-bin-line" },
];
