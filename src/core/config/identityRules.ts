import { documentKind } from "@/core/kit/company/document";

/** Rules for what somebody changes. A value that still is the stored one was taken under other rules, and stands. */
export const unlessStored = <Rule>(rules: Rule[], value: string | undefined, stored: string | undefined): Rule[] =>
  value && value === stored ? [] : rules;

export const documentRules = [
  { onValidate: (text: string) => !text || Boolean(documentKind(text)), message: "Confira os números do CNPJ ou CPF" },
];
