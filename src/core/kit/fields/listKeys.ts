import { computed, ref, type Ref } from "vue";

interface ListOwner {
  /** Id of the list's element. */
  id: string;
  open: () => void;
  close: () => void;
  pick: (index: number) => void;
}

/** The keys with which a field drives its open list: arrows mark, Enter and Tab take the marked entry, Escape closes. */
export function useListKeys(isOpen: Ref<boolean>, count: () => number, { id, open, close, pick }: ListOwner) {
  const marked = ref(-1);

  function move(event: KeyboardEvent, to: number) {
    event.preventDefault();
    if (!isOpen.value) open();
    else marked.value = Math.max(0, Math.min(count() - 1, to));
  }

  function onKeydown(event: KeyboardEvent) {
    if (event.ctrlKey || event.metaKey) return;
    const { key } = event;
    if (key === "ArrowDown") move(event, marked.value + 1);
    else if (key === "ArrowUp") move(event, marked.value - 1);
    else if (!isOpen.value) return;
    else if (key === "PageDown") move(event, marked.value + 8);
    else if (key === "PageUp") move(event, marked.value - 8);
    else if (key === "Escape") {
      // Keep Escape from closing the dialog as well.
      event.preventDefault();
      event.stopPropagation();
      close();
    } else if (key === "Enter") {
      event.preventDefault();
      if (marked.value >= 0) pick(marked.value);
      else close();
    }
  }

  /** ARIA attributes that connect the input with the list and its marked entry. */
  const inputAttrs = computed(() => ({
    role: "combobox",
    autocomplete: "off",
    "aria-autocomplete": "list" as const,
    "aria-expanded": isOpen.value,
    "aria-controls": id,
    "aria-activedescendant": isOpen.value && marked.value >= 0 ? `${id}-${marked.value}` : undefined,
  }));

  return { marked, onKeydown, inputAttrs };
}
