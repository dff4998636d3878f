import { onlyNumber } from "../../../src/core/format/text.ts";

/** Of a CPF only the middle: enough to recognise one's own. */
export const masked = (cpf = ""): string => {
  const digits = onlyNumber(cpf);
  return digits.length === 11 ? `***.${digits.slice(3, 6)}.${digits.slice(6, 9)}-**` : digits ? "***" : "";
};
