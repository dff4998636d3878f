/**
 * Codes of refusals that screens handle specially, for client and gateway. Screens can check only for codes of this list, never for the wording
 * of messages.
 */
export const refusalCodes = [
  "AI_NOT_CONFIGURED",
  "ALREADY_DONE",
  "ALREADY_SENT",
  "APPROVAL_REQUIRED",
  "BOLETO_SEM_FORMA",
  "CAPTCHA_REQUIRED",
  "CHANGED_MEANWHILE",
  "CODE_EXPIRED",
  "CUSTOMER_WROTE",
  "DEVOLUCAO_EXISTENTE",
  "DOCUMENTO_DE_OUTRA",
  "DOCUMENTO_FECHADO",
  "DONE_BY_OTHER",
  "EVENT_PAID",
  "HORAS_COMBINADAS",
  "HOURS_BOOKED",
  "INCONSISTENT",
  "IN_USE",
  "JA_CONTADO",
  "JA_MOVIDO",
  "JA_PEDIDO",
  "LOJA_DESATIVADA",
  "MATERIAL_ENVIADO",
  "MESA_OCUPADA",
  "MESMO_DINHEIRO",
  "MISSING_CONFIRMATION",
  "NOTA_DO_CLIENTE",
  "NOTA_IGUAL",
  "NOT_FOUND",
  "ORCAMENTO_ENCERRADO",
  "ORCAMENTO_MUDOU",
  "OTHER_PARTIES",
  "PASSKEY_NOT_FOUND",
  "PASSWORD_CHANGE_REQUIRED",
  "PENDING_INVITATION",
  "PERMISSION_DENIED",
  "PRECO_ALTERADO",
  "PRECO_DE_CUSTO",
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

/** Codes set by the client itself: no answer, cancelled, or the session has ended. */
export type CallFailure = "CANCELED" | "NO_RESPONSE" | "SESSION_ENDED";

/** Wordings by which other servers, without codes, give the same refusals. */
export const wordsOf: { readonly [Code in RefusalCode]?: RegExp } = {
  ALREADY_SENT: /já foi enviado/i,
  BOLETO_SEM_FORMA: /informe qual usar/,
  DEVOLUCAO_EXISTENTE: /já tem uma devolução/,
  LOJA_DESATIVADA: /desativad/i,
};
