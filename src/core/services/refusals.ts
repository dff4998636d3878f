/**
 * The codes of refusals that screens answer in a way of their own, for client and gateway. A code that is missing here is
 * none that a screen can ask for; sentences can change without breaking one.
 */
export const refusalCodes = [
  "AI_NOT_CONFIGURED",
  "ALREADY_DONE",
  "ALREADY_SENT",
  "BOLETO_SEM_FORMA",
  "CAPTCHA_REQUIRED",
  "CHANGED_MEANWHILE",
  "CODE_EXPIRED",
  "DEVOLUCAO_EXISTENTE",
  "DONE_BY_OTHER",
  "EVENT_PAID",
  "HOURS_BOOKED",
  "INCONSISTENT",
  "LOJA_DESATIVADA",
  "MESA_OCUPADA",
  "MESMO_DINHEIRO",
  "MISSING_CONFIRMATION",
  "NOT_FOUND",
  "ORCAMENTO_MUDOU",
  "PASSKEY_NOT_FOUND",
  "PASSWORD_CHANGE_REQUIRED",
  "PENDING_INVITATION",
  "PERMISSION_DENIED",
  "PRODUCAO_EM_ENVIO",
  "PRODUTO_INATIVO",
  "PROPOSAL_MEANWHILE",
  "RELATORIO_TRAVADO",
  "SESSION_EXPIRED",
  "TERMINAL_AWAITING_AUTHORIZATION",
  "TERMINAL_CHOOSE_COMPANY",
  "TERMINAL_REFUSED",
  "TWOFA_REQUIRED",
  "TWOFA_REQUIRED_TOTP",
  "UNAVAILABLE",
  "VALOR_MUDOU",
] as const;

export type RefusalCode = (typeof refusalCodes)[number];

/** What the client itself says of a call: nobody answered, it was called off, or the session ended before it. */
export type CallFailure = "CANCELED" | "NO_RESPONSE" | "SESSION_ENDED";

/** Other servers say the same without a code, in these words. */
export const wordsOf: { readonly [Code in RefusalCode]?: RegExp } = {
  ALREADY_SENT: /já foi enviado/i,
  BOLETO_SEM_FORMA: /informe qual usar/,
  DEVOLUCAO_EXISTENTE: /já tem uma devolução/,
  LOJA_DESATIVADA: /desativad/i,
};
