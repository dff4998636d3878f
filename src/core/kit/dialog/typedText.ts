import { successCount } from "@/core/stores/notice";

type Field = HTMLElement & { value?: string };
const textOf = (field: Field) => (field.value ?? field.textContent).trim();

/** What somebody types into a window: told by the fields themselves, whatever the screen does with it. */
export function useTypedText() {
  const before = new Map<Field, string>();
  /** Fields with a text of the user's, and how much was reported as done by then. */
  const typed = new Map<Field, number>();
  return {
    begin({ target }: Event) {
      const field = target as Field;
      if (!before.has(field)) before.set(field, textOf(field));
    },
    note({ target }: Event) {
      const field = target as Field;
      // Searches and lists keep nothing, and records ask by themselves.
      if (before.has(field) && !field.closest("[type=search], [data-crud-screen]")) typed.set(field, successCount());
    },
    isThere: () =>
      [...typed].some(
        ([field, done]) => done === successCount() && textOf(field) && textOf(field) !== before.get(field),
      ),
    forget() {
      before.clear();
      typed.clear();
    },
  };
}
