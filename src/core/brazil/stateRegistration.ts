import { isValidIe } from "@brazilian-utils/brazilian-utils/is-valid-ie";

/** Whether a state registration has the form and check digits of its state; who is exempt writes "ISENTO". */
export const isValidStateRegistration = (uf: string, registration: string): boolean =>
  /^isento$/i.test(registration.trim()) || isValidIe(uf.toUpperCase() as Parameters<typeof isValidIe>[0], registration);
