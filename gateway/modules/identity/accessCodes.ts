/** Short codes (PIN) by which users identify themselves at a shared terminal. Only digests are stored. */
import type { UserJson } from "#schema/user/user_pb.js";
import { demandPatience, forgetAttempts, noteFailure } from "../../core/access/attempts.ts";
import { isTrusted } from "../../core/access/devices.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { findUser, isCredential, oneAttempt, type Credential } from "../../core/access/passwords.ts";
import type { Context } from "../../core/context.ts";
import type { Store } from "../../core/store.ts";

const ACCESS_CODE = "gateway.AccessCode";

const find = (store: Store, userId: string) => store.get(ACCESS_CODE, "", userId)?.data as Credential | undefined;

export const hasAccessCode = (store: Store, userId: string): boolean => find(store, userId) !== undefined;

export function saveAccessCode(store: Store, userId: string, credential?: Credential): void {
  if (credential) store.put(ACCESS_CODE, "", { id: userId, data: credential });
  else if (find(store, userId)) store.remove(ACCESS_CODE, "", userId);
}

/**
 * Finds a colleague by e-mail and code; a refusal does not tell which one was wrong. Failures are counted by company, and on a
 * device that he has used before by themselves: nobody keeps him out from elsewhere.
 */
export function identify(
  { store, orgId, caller }: Context,
  email: string,
  code: string,
  wrong = "E-mail ou código de acesso incorretos.",
): Promise<UserJson> {
  const found = findUser(store, email);
  const user = found?.orgs?.[orgId] ? found : undefined;
  const deviceId = caller.session?.deviceId ?? "";
  const place = user && isTrusted(store, user.id!, deviceId) ? deviceId : orgId;
  const name = `${ACCESS_CODE} ${place} ${fold(email.trim())}`;
  return oneAttempt(async () => {
    demandPatience(name);
    if (!(await isCredential(find(store, user?.id ?? ""), code, caller.user?.id)) || !user) {
      noteFailure(name);
      throw invalid(wrong);
    }
    forgetAttempts(name);
    return user;
  }, name);
}
