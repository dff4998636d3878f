import { isValidNcm } from "@brazilian-utils/brazilian-utils/is-valid-ncm";

/** Whether the official table has this code of eight digits. It holds no descriptions. */
export const isKnownNcm = (code: string): boolean => /^\d{8}$/.test(code.replace(/\./g, "")) && isValidNcm(code);
