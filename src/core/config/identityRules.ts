import { documentKind } from "@/core/kit/company/document";

/** The rules for a changed value only: a stored one may have been accepted under other rules. */
export const unlessStored = <Rule>(rules: Rule[], value: string | undefined, stored: string | undefined): Rule[] =>
  value && value === stored ? [] : rules;

export const documentRules = [
  { onValidate: (text: string) => !text || Boolean(documentKind(text)), message: "Confira os números do CNPJ ou CPF" },
];
