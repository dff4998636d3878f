import { ref, toRef, watch } from "vue";
import { useRoute, useRouter } from "vue-router";
import { useLoad } from "@/core/dialogs/useLoad";
import type { Failed } from "@/core/dialogs/useWork";
import { askToLeave, useLeaveGuard } from "@/core/pages/leaveGuard";
import { onReturn } from "@/core/pages/onReturn";

/**
 * A form whose record stands in the address of its page. Another address brings another record; before it replaces one with
 * changes, it asks. `snapshot` is what the user can change, as a text; `read` answers whether there is a record.
 */
export function useAddressedForm(
  keys: readonly string[],
  snapshot: () => string,
  read: () => Promise<boolean>,
  loading = useLoad("Canal"),
  { failed, lost }: { failed?: Failed; lost?: (failure: unknown) => unknown } = {},
) {
  const route = useRoute();
  const router = useRouter();
  /** Until a load has succeeded there is nothing that may be saved. */
  const isLoaded = ref(false);
  let saved = "";
  const baseline = () => void (saved = snapshot());
  const hasChanges = () => isLoaded.value && snapshot() !== saved;
  const address = () => JSON.stringify(keys.map((key) => route.query[key] ?? ""));

  const question = "As alterações deste canal ainda não foram salvas.";
  const title = "Sair sem salvar?";
  useLeaveGuard(hasChanges, question, title, "Sair sem salvar");

  async function reload(): Promise<void> {
    isLoaded.value = false;
    await loading.run(
      read,
      (isGood) => {
        isLoaded.value = isGood;
        baseline();
      },
      { failed, lost },
    );
  }

  let shown = address();
  let query = { ...route.query };
  watch(address, async (now) => {
    if (now === shown) return;
    if (hasChanges() && !(await askToLeave(question, title, "Descartar")))
      return void router.replace({ path: route.path, query });
    shown = now;
    query = { ...route.query };
    void reload();
  });
  onReturn(() => void (isLoaded.value && !hasChanges() && reload()));

  /** Puts the new record's id into the address, so that a reload opens it again. */
  async function settle(next: Record<string, string>) {
    query = { ...next };
    shown = JSON.stringify(keys.map((key) => next[key] ?? ""));
    await router.replace({ path: route.path, query: next });
  }

  return { route, router, isLoading: toRef(loading, "isBusy"), isLoaded, baseline, hasChanges, reload, settle };
}
