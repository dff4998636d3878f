import { onScopeDispose, ref, type Ref } from "vue";

/** True while the window is as narrow as a phone's. */
export function usePhone(): Readonly<Ref<boolean>> {
  const query = globalThis.matchMedia?.("(max-width: 640px)");
  const isPhone = ref(query?.matches ?? false);
  const update = () => {
    isPhone.value = query.matches;
  };
  query?.addEventListener("change", update);
  onScopeDispose(() => query?.removeEventListener("change", update));
  return isPhone;
}
