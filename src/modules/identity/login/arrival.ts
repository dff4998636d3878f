import type { LocationQuery, LocationQueryValue } from "vue-router";

export const pendingInvitation = (addressee: string): string =>
  `Seu acesso à organização está pendente de confirmação. Um e-mail de confirmação foi enviado para ${addressee}. ` +
  "Verifique sua caixa de entrada e spam e clique no link de confirmação para ativar seu acesso.";

/** Why the visitor stands on the sign-in page, in words; empty when he came by himself. */
export function arrivalMessage(query: LocationQuery): string {
  if (query.pendingInvitation === "true") return pendingInvitation("você");
  if (query.sessionSuperseded === "true") return "";
  if (query.sessionExpired === "true") return "Sua sessão expirou. Faça login novamente.";
  return typeof query.accessBlocked === "string" ? query.accessBlocked : "";
}

/** Where to go after signing in. Only addresses of this page count: a link must not lead the user elsewhere. */
export const ownAddress = (redirect?: LocationQueryValue | LocationQueryValue[]): string =>
  typeof redirect === "string" && /^\/(?![/\\])/.test(redirect) ? redirect : "/";
