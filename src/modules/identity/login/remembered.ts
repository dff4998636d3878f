const FLAG = "rememberMe";
const EMAIL = "rememberedEmail";

/** The e-mail that this device keeps for the next visit, or the empty text. */
export const readRememberedEmail = (): string =>
  localStorage.getItem(FLAG) === "true" ? (localStorage.getItem(EMAIL) ?? "") : "";

export function rememberEmail(email: string): void {
  if (email) {
    localStorage.setItem(FLAG, "true");
    localStorage.setItem(EMAIL, email);
  } else {
    localStorage.removeItem(FLAG);
    localStorage.removeItem(EMAIL);
  }
}
