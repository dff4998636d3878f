/** This device as it waits for an administrator: who wants to enter, and the token that asks for the decision. */
export interface Waiting {
  email: string;
  token: string;
}

const KEY = "deviceAuthorization";

export function readWaiting(): Waiting | undefined {
  try {
    return JSON.parse(localStorage.getItem(KEY) ?? "null") ?? undefined;
  } catch {
    return undefined;
  }
}

export const keepWaiting = (waiting: Waiting): void => localStorage.setItem(KEY, JSON.stringify(waiting));
export const forgetWaiting = (): void => localStorage.removeItem(KEY);

export const authorizationMessages = {
  aguardando: "Este dispositivo ainda não foi autorizado. Avisamos o administrador da empresa.",
  autorizado: "Dispositivo autorizado. Entre com sua senha.",
  recusado: "O administrador não permite o acesso por este dispositivo. Fale com ele ou use outro.",
};
