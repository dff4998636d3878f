/** The short code with which a user shows who he is at a shared terminal. Only what can check it is kept. */
import { isCredential, type Credential } from "./passwords.ts";
import type { Store } from "./store.ts";

const ACCESS_CODE = "gateway.AccessCode";

const find = (store: Store, userId: string) => store.get(ACCESS_CODE, "", userId)?.data as Credential | undefined;

export const hasAccessCode = (store: Store, userId: string): boolean => find(store, userId) !== undefined;

export function saveAccessCode(store: Store, userId: string, credential?: Credential): void {
  if (credential) store.put(ACCESS_CODE, "", { id: userId, data: credential });
  else if (find(store, userId)) store.remove(ACCESS_CODE, "", userId);
}

export const isAccessCode = (store: Store, userId: string | undefined, code: string): Promise<boolean> =>
  isCredential(find(store, userId ?? ""), code);
