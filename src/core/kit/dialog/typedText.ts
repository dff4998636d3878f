import { successCount } from "@/core/stores/notice";

type Field = HTMLElement & { value?: string };
const textOf = (field: Field) => (field.value ?? field.textContent).trim();

/** Notices what is typed into a window, by listening to its fields. */
export function useTypedText() {
  const before = new Map<Field, string>();
  /** Fields with typed text, each with the number of steps finished by then. */
  const typed = new Map<Field, number>();
  return {
    begin({ target }: Event) {
      const field = target as Field;
      if (!before.has(field)) before.set(field, textOf(field));
    },
    note({ target }: Event) {
      const field = target as Field;
      // Ignore searches and lists, which store nothing, and records, which ask about changes themselves.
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
