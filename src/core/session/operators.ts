/** Users who have signed in on this device and not signed out. At a till they continue with a short code. The stored data alone opens nothing. */
import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";

export interface Operator {
  userId: string;
  name: string;
  email: string;
  avatarLink: string;
  sessionId: string;
  loginAt: string;
}

const KEY = "operadores";

export function readOperators(): Operator[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEY) ?? "[]");
    return Array.isArray(kept) ? kept : [];
  } catch {
    return [];
  }
}

export function keepOperators(operators: readonly Operator[]): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(operators));
  } catch {
    // Storage is not available: nobody is offered, and everybody signs in with the password.
  }
}

export const forgetOperator = (userId: string): void =>
  keepOperators(readOperators().filter((operator) => operator.userId !== userId));

export function noteOperator({ user = {}, sessionId = "" }: AuthLoginResponseJson): void {
  if (!user.id || !sessionId) return;
  const { id: userId, name = "", email = "", avatarLink = "" } = user;
  const others = readOperators().filter((operator) => operator.userId !== userId);
  keepOperators([...others, { userId, name, email, avatarLink, sessionId, loginAt: new Date().toISOString() }]);
}
