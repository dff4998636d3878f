import { inject, type InjectionKey, provide, type Ref } from "vue";
import type { ValidationError, ValidationResult } from "./validation";

/** A field as its form sees it. */
export interface FormField {
  readonly caption?: string;
  /** What a field in a table is called, whose caption is the column's. */
  readonly label?: string;
  /** Validates the field; answers the error messages. */
  validate: () => string[];
  reset?: () => void;
  settle?: () => void | Promise<void>;
  /** False once the field has been unmounted. */
  __formAlive?: boolean;
}

export type RegisterInput = (field: FormField) => void;
export const REGISTER_INPUT = "registerInput";
export const UNREGISTER_INPUT = "unregisterInput";
/** Longest time that a save waits for a field's lookup. */
const PATIENCE_MS = 4000;
export const whenAnswered = (answer: Promise<unknown> | undefined): Promise<void> =>
  Promise.race([answer?.catch(() => {}), new Promise((resolve) => setTimeout(resolve, answer ? PATIENCE_MS : 0))]).then(
    () => {},
  );

/** Whether the form around a field is disabled, and all its fields with it. */
export const FORM_DISABLED: InjectionKey<Readonly<Ref<boolean>>> = Symbol("formDisabled");

/** Whether the dialog around a field is open. */
export const DIALOG_OPEN: InjectionKey<Readonly<Ref<boolean>>> = Symbol("dialogOpen");

/**
 * Collects the fields inside a container. With `forward`, the enclosing form gets them too; with `onceByCaption`, only the first of several
 * fields with the same caption is validated.
 */
export function useFormFields({ forward = false, onceByCaption = false } = {}) {
  const fields = new Set<FormField>();
  const outer = forward ? inject<RegisterInput>(REGISTER_INPUT, null!) : undefined;
  const outerRemove = forward ? inject<RegisterInput>(UNREGISTER_INPUT, null!) : undefined;

  function registerInput(field: FormField) {
    fields.add(field);
    outer?.(field);
  }
  function unregisterInput(field: FormField) {
    fields.delete(field);
    outerRemove?.(field);
  }
  provide(REGISTER_INPUT, registerInput);
  provide(UNREGISTER_INPUT, unregisterInput);

  function validateWithErrors(): ValidationResult {
    const errors: ValidationError[] = [];
    const seen = new Set<string>();
    for (const field of fields) {
      if (field.__formAlive === false) {
        fields.delete(field);
        continue;
      }
      if (onceByCaption && field.caption) {
        if (seen.has(field.caption)) continue;
        seen.add(field.caption);
      }
      const mensagens = field.validate();
      if (mensagens.length > 0) errors.push({ campo: field.caption || field.label || "Campo", mensagens });
    }
    return { isValid: errors.length === 0, errors };
  }

  function reset() {
    for (const field of fields) field.reset?.();
  }

  /** Makes all fields commit their typed text before a save, if necessary after a lookup. */
  async function settle() {
    await Promise.all([...fields].map((field) => field.__formAlive !== false && field.settle?.()));
  }

  return { settle, fields, registerInput, unregisterInput, validateWithErrors, reset };
}
