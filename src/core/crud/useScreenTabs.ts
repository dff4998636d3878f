import { computed, type Ref, ref } from "vue";
import { usePhone } from "@/core/kit/phone";
import type { CrudViewMode } from "@/core/stores/app";

export const FIND = 0;
export const DETAIL = 1;
export const DASHBOARD = 2;
export const REPORT = 3;

/** For so long the list stays in sight while the record that was asked for is on its way: nothing flickers. */
const PATIENCE = 250;

interface ScreenTabsOptions {
  viewMode: Readonly<Ref<CrudViewMode>>;
  /** The record always has a window of its own. */
  hasOwnWindow: boolean;
  isPicker: boolean;
  /** The screen has room for a record beside its list. */
  hasRoom: Readonly<Ref<boolean>>;
}

/** Which part of a register screen is in sight, and where its record is shown. */
export function useScreenTabs({ viewMode, hasOwnWindow, isPicker, hasRoom }: ScreenTabsOptions) {
  const isPhone = usePhone();
  /** A phone has no room beside a list or around a window, and a small screen has none beside it. */
  const view = computed<CrudViewMode>(() => {
    const isTight = isPhone.value ? viewMode.value !== "tabs" : viewMode.value === "side" && !hasRoom.value;
    return isTight ? "overlay" : viewMode.value;
  });
  const isWindow = computed(() => hasOwnWindow || view.value === "modal");
  const isSide = computed(() => !isWindow.value && view.value === "side");
  const isTabs = computed(() => !isWindow.value && !isPicker && view.value === "tabs");

  const tab = ref(FIND);
  const isDetailOpen = ref(false);
  /** Parts are drawn when they are first needed, and stay. */
  const isDetailUsed = ref(false);
  const isListUsed = ref(true);
  /** The record is in the form, or it takes so long that the wait has to show. */
  const isRevealed = ref(true);

  const isListShown = computed(() => {
    if (isWindow.value || tab.value === FIND) return true;
    return tab.value === DETAIL && (isSide.value || !isRevealed.value);
  });
  const isDetailShown = computed(
    () => isDetailOpen.value && isRevealed.value && (isWindow.value || isSide.value || tab.value === DETAIL),
  );

  function showDetail() {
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
    // In tabs the record waits beside the list.
    if (!isTabs.value) isDetailOpen.value = false;
  }

  /** Keeps the list in sight until the record is there, or until the wait is long enough to be seen. */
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
    isListUsed,
    isRevealed,
    isListShown,
    isDetailShown,
    showDetail,
    select,
    reveal,
  };
}
