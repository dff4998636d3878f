import { onScopeDispose, ref, type Ref } from "vue";

/** True while the window is as narrow as a phone's, or as the width given. */
export function usePhone(width = 640): Readonly<Ref<boolean>> {
  const query = globalThis.matchMedia?.(`(max-width: ${width}px)`);
  const isPhone = ref(query?.matches ?? false);
  const update = () => {
    isPhone.value = query.matches;
  };
  query?.addEventListener("change", update);
  onScopeDispose(() => query?.removeEventListener("change", update));
  return isPhone;
}
