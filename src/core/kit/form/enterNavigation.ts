import { onBeforeUnmount, onMounted, onUpdated, toValue, type Directive, type MaybeRefOrGetter } from "vue";
import { isShown } from "@/core/kit/dialog/focus";

/** Elements that use Enter themselves: new lines, clicks, and the choice in an open list. */
const KEEPS_ENTER =
  "textarea, button, a[href], [contenteditable]:not([contenteditable=false]), [data-enter-action], [popover]";
/** Elements at which Enter stops. A button that most people need, such as the one for the lines of a note, is marked `data-enter-stop`. */
const FIELDS = "input:not([type=hidden], [type=file]), textarea, select, [data-enter-stop]";

export function keepsEnter(event: KeyboardEvent): boolean {
  const target = event.target as Element;
  return target.closest(KEEPS_ENTER) !== null || target.closest("[aria-expanded=true]") !== null;
}

const canFocus = (element: HTMLElement) => !element.matches(":disabled") && element.tabIndex >= 0 && isShown(element);

function focusAndSelect(element: HTMLElement) {
  element.focus();
  if (element instanceof HTMLInputElement) element.select();
}

/** Enter events of forms without a submit handler: the enclosing and inner fields still use them to go on. */
export const unusedEnter = new WeakSet<Event>();

/** Listener of a container: Enter moves to its next field. */
export function goToNext(event: KeyboardEvent) {
  if (event.key !== "Enter" || event.shiftKey || event.ctrlKey || event.altKey || event.metaKey) return;
  if ((event.defaultPrevented && !unusedEnter.has(event)) || keepsEnter(event)) return;
  const fields = [...(event.currentTarget as HTMLElement).querySelectorAll<HTMLElement>(FIELDS)].filter(canFocus);
  const at = fields.indexOf(event.target as HTMLElement);
  if (at < 0) return;
  const next = fields[at + 1];
  if (!next) return;
  event.preventDefault();
  focusAndSelect(next);
}

/** Enter moves from field to field inside the container; on the last one it does nothing. */
export function useEnterNavigation(container: MaybeRefOrGetter<HTMLElement | null | undefined>) {
  let attached: HTMLElement | null | undefined;
  const attach = (element: HTMLElement | null | undefined) => {
    if (element === attached) return;
    attached?.removeEventListener("keydown", goToNext);
    element?.addEventListener("keydown", goToNext);
    attached = element;
  };
  const follow = () => attach(toValue(container));
  onMounted(follow);
  onUpdated(follow);
  onBeforeUnmount(() => attach(null));
}

const STOPS = "input, button, select, textarea, a[href]";

function goToNextInPage(event: KeyboardEvent) {
  if (event.key !== "Enter") return;
  const stops = [...document.querySelectorAll<HTMLElement>(STOPS)].filter((element) => element.tabIndex >= 0);
  stops[(stops.indexOf(event.target as HTMLElement) + 1) % stops.length]?.focus();
}

/** `v-enter-as-tab`: Enter inside the element goes on to the next stop of the whole page. */
export const enterAsTab: Directive<HTMLElement> = {
  mounted: (element) => element.addEventListener("keyup", goToNextInPage),
  unmounted: (element) => element.removeEventListener("keyup", goToNextInPage),
};
