import { hasErrorCode } from "@/core/services/errors";

/** What an accountant who accepts an invitation has to fill in. */
const WEAK = "A senha precisa ter pelo menos 8 caracteres, com letra maiúscula, minúscula e número.";

/** What is wrong with a new password; empty: nothing. */
export const weakPassword = (senha: string): string =>
  senha.length >= 8 && [/[A-Z]/, /[a-z]/, /\d/].every((wanted) => wanted.test(senha)) ? "" : WEAK;

export const registrationFault = ({ nome, senha }: { nome: string; senha: string }): string =>
  nome.trim() ? weakPassword(senha) : "Informe seu nome.";

export const loginFault = ({ email, senha }: { email: string; senha: string }): string =>
  email.trim() && senha ? "" : "Informe seu e-mail e sua senha.";

/** Whether the server asks for a code, because the accountant has not used this browser before. */
export const wantsCode = (failure: unknown): boolean =>
  hasErrorCode(failure, "TWOFA_REQUIRED") || hasErrorCode(failure, "TWOFA_REQUIRED_TOTP");
