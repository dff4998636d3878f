import { computed, type Ref, ref } from "vue";
import { usePhone } from "@/core/kit/phone";
import type { CrudViewMode } from "@/core/stores/app";

export const FIND = 0;
export const DETAIL = 1;
export const DASHBOARD = 2;
export const REPORT = 3;

/** How long the list stays visible while a record loads, so that a quick answer causes no flicker. */
const PATIENCE = 250;

interface ScreenTabsOptions {
  viewMode: Readonly<Ref<CrudViewMode>>;
  /** Records always open in a window. */
  hasOwnWindow: boolean;
  isPicker: boolean;
  /** There is room for a record beside the list. */
  hasRoom: Readonly<Ref<boolean>>;
}

/** Which tab of a register screen is shown, and where its record is. */
export function useScreenTabs({ viewMode, hasOwnWindow, isPicker, hasRoom }: ScreenTabsOptions) {
  const isPhone = usePhone();
  /** The view mode that fits: a phone has no room for windows or a record beside the list, a small screen not for the latter. */
  const view = computed<CrudViewMode>(() => {
    const isTight = isPhone.value ? viewMode.value !== "tabs" : viewMode.value === "side" && !hasRoom.value;
    return isTight ? "overlay" : viewMode.value;
  });
  const isWindow = computed(() => hasOwnWindow || view.value === "modal");
  const isSide = computed(() => !isWindow.value && view.value === "side");
  const isTabs = computed(() => !isWindow.value && !isPicker && view.value === "tabs");

  const tab = ref(FIND);
  const isDetailOpen = ref(false);
  /** The form is drawn before it is needed, or for the first record, and kept from then on. */
  const isDetailUsed = ref(false);
  /** The form is drawn, but no record was opened yet: it waits outside the page. */
  const isDetailAhead = ref(false);
  const isListUsed = ref(true);
  /** False while the list stays visible because the record is still loading. */
  const isRevealed = ref(true);

  const isListShown = computed(() => {
    if (isWindow.value || tab.value === FIND) return true;
    return tab.value === DETAIL && (isSide.value || !isRevealed.value);
  });
  const isDetailShown = computed(
    () => isDetailOpen.value && isRevealed.value && (isWindow.value || isSide.value || tab.value === DETAIL),
  );

  function drawAhead() {
    isDetailAhead.value ||= !isDetailUsed.value;
    isDetailUsed.value = true;
  }
  /** Forgets a form that nobody needed. */
  function dropAhead() {
    if (isDetailAhead.value) isDetailUsed.value = isDetailAhead.value = false;
  }

  function showDetail() {
    isDetailAhead.value = false;
    isDetailUsed.value = isDetailOpen.value = true;
    tab.value = DETAIL;
  }

  function select(next: number) {
    if (next === DETAIL) {
      isRevealed.value = true;
      return showDetail();
    }
    tab.value = next;
    if (next !== FIND) return;
    isListUsed.value = true;
    // In tab mode the record stays open behind the list.
    if (!isTabs.value) isDetailOpen.value = false;
  }

  /** Shows the record once it is loaded, or the loading state if that takes longer than `PATIENCE`. */
  async function reveal(load: () => Promise<unknown>): Promise<void> {
    isRevealed.value = isDetailShown.value || !isListUsed.value;
    const loading = load();
    await Promise.race([loading, new Promise((resolve) => setTimeout(resolve, PATIENCE))]);
    isRevealed.value = true;
    await loading;
  }

  return {
    isPhone,
    view,
    isWindow,
    isSide,
    isTabs,
    tab,
    isDetailOpen,
    isDetailUsed,
    isDetailAhead,
    isListUsed,
    isRevealed,
    isListShown,
    isDetailShown,
    drawAhead,
    dropAhead,
    showDetail,
    select,
    reveal,
  };
}
