import type { ValidationError, ValidationResult } from "@/core/kit/form/validation";

/** A form for validation: it reports its errors, or only whether it is valid. */
interface ValidatingForm {
  validateWithErrors?: () => ValidationResult | Promise<ValidationResult>;
  validate?: () => ValidationResult | boolean | Promise<ValidationResult | boolean>;
  reset?: () => void;
  /** Resolves once lookups have finished searching for what was typed. */
  settle?: () => Promise<void>;
}

/** One form or a list of them; forms that are not drawn yet are missing. */
export type ValidatingForms = ValidatingForm | (ValidatingForm | null | undefined)[] | null;

const unnamed: ValidationError = { campo: "Campo", mensagens: ["Valor inválido"] };

export const formsOf = (forms: ValidatingForms | undefined): ValidatingForm[] =>
  [forms].flat().filter((form) => form != null);

async function errorsOf(form: ValidatingForm): Promise<ValidationError[]> {
  await form.settle?.();
  const result = await (form.validateWithErrors?.() ?? form.validate?.());
  if (result === false) return [unnamed];
  if (typeof result !== "object" || result.isValid) return [];
  return result.errors?.length ? result.errors : [unnamed];
}

/** The errors of all forms, without duplicates. */
export async function validateForms(forms: ValidatingForms | undefined): Promise<ValidationError[]> {
  const errors = new Map<string, ValidationError>();
  for (const form of formsOf(forms)) {
    for (const error of await errorsOf(form)) errors.set(`${error.campo}|${error.mensagens.join("|")}`, error);
  }
  return [...errors.values()];
}

/** One line for each error, with the field's name unless the message has it already. */
export const errorLines = (errors: readonly ValidationError[]): string[] =>
  errors.map(({ campo, mensagens }) => {
    const text = mensagens.join(" ");
    return text.includes(campo) ? text : `${campo}: ${text}`;
  });
