import { ref, watch } from "vue";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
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
  const work = useWork("", "notice");

  function renew() {
    entry.value = { ...empty(), id: newUuid() };
    isEditing.value = false;
  }

  // What was typed for one rental is not for the next; a new one only gets its id.
  watch(rentalId, (_now, before) => before && renew());

  async function save() {
    const sent = { ...entry.value } as Entry;
    const missing = problem(sent);
    if (missing) return $showMessage({ title: "Falta um dado", type: "warning", message: missing });
    if (await work.run(() => form.stored(() => add(sent)), { title: "Não foi incluído" })) renew();
  }

  function edit(row: Entry) {
    entry.value = { ...row };
    isEditing.value = true;
  }

  async function drop({ id = "", name = "" }: Entry) {
    const buttons = { confirmButtonText: "Excluir", cancelButtonText: "Voltar", type: "warning" } as const;
    if (!(await agrees($confirm(`Excluir "${name}"?`, "Excluir", buttons)))) return;
    const isGone = await work.run(() => form.stored(() => remove(id)), { title: "Não foi excluído" });
    if (isGone && entry.value.id === id) renew();
  }

  return { entry, isEditing, work, save, edit, drop, renew };
}

export const rowActions = [
  { id: "edit", text: "Alterar", icon: "edit" },
  { id: "remove", text: "Excluir", icon: "ri-delete-bin-line" },
];
