import { computed, onBeforeUnmount, onMounted, ref } from "vue";

/** Browsers fill in saved sign-ins within this time after a page appears. */
const FILL_TIME = 1000;

/**
 * Keeps the browser and password managers from filling a field with saved data, or offering to save it. The field is
 * read-only while the page appears, until the user enters it.
 */
export function useAutofillGuard(autocomplete: () => boolean | string | undefined) {
  const guarded = ref(!autocomplete());
  const lift = () => {
    guarded.value = false;
  };
  let timer: ReturnType<typeof setTimeout>;
  onMounted(() => {
    timer = setTimeout(lift, FILL_TIME);
  });
  onBeforeUnmount(() => clearTimeout(timer));

  const guardAttrs = computed(() => {
    const wanted = autocomplete();
    if (wanted) return { autocomplete: typeof wanted === "string" ? wanted : "on" };
    return {
      autocomplete: "new-password",
      "data-form-type": "other",
      "data-lpignore": "true",
      "data-1p-ignore": "true",
    };
  });
  return { guarded, guardAttrs, lift };
}
