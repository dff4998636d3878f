import { onlyNumber } from "../../../src/core/format/text.ts";

/** Shows only the middle of a CPF, by which the owner recognises it. */
export const masked = (cpf = ""): string => {
  const digits = onlyNumber(cpf);
  return digits.length === 11 ? `***.${digits.slice(3, 6)}.${digits.slice(6, 9)}-**` : digits ? "***" : "";
};
