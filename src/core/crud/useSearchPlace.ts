import { computed, onBeforeUnmount, onMounted, type Ref, ref } from "vue";
import { isSearchBeside, type ToolbarSituation } from "./toolbar";

const ONE_LINE = 48;

/**
 * Where the search is in the head of a list, as a class: beside the commands, with its filters on the next line, or as a whole below them. It
 * depends on the list's width.
 */
export function useSearchPlace(
  list: Readonly<Ref<HTMLElement | null>>,
  situation: () => Omit<ToolbarSituation, "room">,
) {
  const room = ref(Number.POSITIVE_INFINITY);
  /** The filters do not fit into one line beside the commands, so they go below them. */
  const isTooLong = ref(false);

  let observer: ResizeObserver | undefined;
  onMounted(() => {
    const search = list.value!.querySelector(".crud-list__filter");
    observer = new ResizeObserver((entries) => {
      for (const { target, contentRect } of entries) {
        if (target === search) isTooLong.value ||= contentRect.height > ONE_LINE;
        else if (contentRect.width !== room.value) [room.value, isTooLong.value] = [contentRect.width, false];
      }
    });
    observer.observe(list.value!);
    if (search) observer.observe(search);
  });
  onBeforeUnmount(() => observer?.disconnect());

  return computed(() => {
    const now = situation();
    if (!isTooLong.value && isSearchBeside({ ...now, room: room.value })) return "is-beside";
    return now.position === "above" && !now.isMobile ? "" : "is-split";
  });
}
