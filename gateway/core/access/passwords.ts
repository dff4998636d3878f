/** Passwords. Only salted hashes are stored. */
import { randomBytes, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import type { UserJson } from "#schema/user/user_pb.js";
import { makeMutex } from "../../../src/core/mutex.ts";
import { passwordFault } from "../../../src/core/session/passwordRules.ts";
import { demandPatience, failuresOf, forgetAttempts, isHeldUp, noteFailure } from "./attempts.ts";
import { devicesOf, isTrusted } from "./devices.ts";
import { Context } from "../context.ts";
import { invalid, Refusal } from "../errors.ts";
import { fold } from "../filter.ts";
import { dropOtherPasskeys } from "./passkeys.ts";
import { dropTokens } from "./proofs.ts";
import { endSessions, sessionsOf } from "./session.ts";
import { makeTurns } from "./turns.ts";
import type { Store } from "../store.ts";
import { whileRunning } from "../starting.ts";

const derive = promisify<string, Buffer, number, { N: number; r: number; p: number; maxmem: number }, Buffer>(scrypt);
const cost = { N: 2 ** 15, r: 8, p: 1, maxmem: 64 * 1024 * 1024 };

/** Node has four threads for such work, and for reading files. */
const inTurn = makeTurns(3);
/** `sender`: whoever asks for it. Nobody's guesses keep others from signing in. */
const hashPassword = (password: string, salt: Buffer, sender = "") =>
  inTurn(sender, () => derive(password.normalize("NFC"), salt, 32, cost));

const CREDENTIAL = "gateway.Credential";
/** Purpose of the tokens that let a user choose a new password without the old one. */
export const NEW_PASSWORD = "new-password";

/** Salt and hash of a password. Make them before a transaction, because hashing is slow. */
export async function makeCredential(password: string): Promise<{ salt: string; hash: string }> {
  const salt = randomBytes(16);
  const hash = await hashPassword(password, salt);
  return { salt: salt.toString("base64"), hash: hash.toString("base64") };
}

/** Salt and hash of a newly chosen password; refuses one that breaks the password rules. */
export function newCredential(password: string, repeated = password): Promise<Credential> {
  const fault = passwordFault(password);
  if (fault) throw invalid(fault, "newPassword");
  if (password !== repeated) throw invalid("As senhas não conferem.", "repeatedNewPassword");
  return makeCredential(password);
}

export type Credential = Awaited<ReturnType<typeof makeCredential>>;

export const saveCredential = (store: Store, userId: string, credential: Credential) =>
  store.put(CREDENTIAL, "", { id: userId, data: credential });

/** Whether the user has a password; one who was invited may not have chosen his yet. */
export const hasPassword = (store: Store, userId: string): boolean => store.get(CREDENTIAL, "", userId) !== undefined;

/**
 * Gives a user a new password, ends his sessions and his links for a new password. Whoever knew the old one may have set up a
 * passkey with it, so only the device where the user himself changes it keeps its own. A password that somebody else knows serves
 * for a single sign-in: `passwordChangeRequired`.
 */
export function replacePassword(
  context: Context,
  userId: string,
  credential: Credential,
  passwordChangeRequired = false,
): void {
  const { store, users, caller } = context;
  context.transaction(() => {
    dropOtherPasskeys(store, userId, caller.user?.id === userId ? caller.session?.deviceId : undefined);
    saveCredential(store, userId, credential);
    // Read the user again: he may have changed while the password was hashed.
    users.update(userId, { ...users.get(userId), passwordChangeRequired });
    endSessions(store, sessionsOf(store, userId));
    dropTokens(store, NEW_PASSWORD, userId);
  });
}

const isPassword = (store: Store, userId: string | undefined, password: string, sender: string): Promise<boolean> =>
  isCredential(store.get(CREDENTIAL, "", userId ?? "")?.data as Credential | undefined, password, sender);

/** Whether the text is the password. */
export async function isCredential(
  { salt = "", hash = "" }: Partial<Credential> = {},
  password: string,
  sender?: string,
): Promise<boolean> {
  // Hash also where there is no such user, so that the response time does not tell whether there is one.
  const given = await hashPassword(password, Buffer.from(salt, "base64"), sender);
  const wanted = Buffer.from(hash, "base64");
  return wanted.length === given.length && timingSafeEqual(given, wanted);
}

export function findUser(store: Store, username: string): UserJson | undefined {
  const name = fold(username.trim());
  if (!name) return undefined;
  const { users } = new Context(store);
  return users.first({ match: { email: name } }) ?? users.first({ match: { username: name } });
}

/** Wrong passwords after which a person has to show that he is human. */
const FREE_ATTEMPTS = 3;

/** Mutex for each name, so that parallel attempts do not get around the wait. */
export const oneAttempt = makeMutex(whileRunning(new Map()));

interface Guessing {
  /** Id of the browser. One that its owner has used before is not slowed down by failures from elsewhere. */
  deviceId?: string;
  /** Who is trying, if he names another person: his failures slow down himself, not the one whose name he types. */
  by?: string;
  /** Where a stranger's call comes from. */
  ip?: string;
  /** Whether this user may sign in here; if not, the answer is the same as for a wrong password. */
  mayBe?: (user: UserJson) => boolean;
}

const atDevice = ({ id }: UserJson, deviceId = "") => `${id} at ${deviceId}`;

/** Finds the user by name and password; a refusal does not tell which one was wrong. `isHuman` is asked once guessing is likely. */
export function authenticate(
  store: Store,
  username: string,
  password: string,
  isHuman: () => boolean,
  { deviceId = "", by = "", ip = "", mayBe = () => true }: Guessing = {},
): Promise<UserJson> {
  const owner = deviceId ? findUser(store, username) : undefined;
  const isOwn = owner && isTrusted(store, owner.id!, deviceId);
  const name = isOwn ? atDevice(owner, deviceId) : `${by}${fold(username.trim())}`;
  const sender = isOwn ? name : by || ip;
  return oneAttempt(async () => {
    demandPatience(name);
    if (failuresOf(name) >= FREE_ATTEMPTS && !isHuman()) {
      throw new Refusal(403, "CAPTCHA_REQUIRED", "Por segurança, complete a verificação abaixo e tente novamente.");
    }
    const found = findUser(store, username);
    const user = found && mayBe(found) ? found : undefined;
    if (!(await isPassword(store, user?.id, password, sender)) || !user) {
      noteFailure(name);
      throw new Refusal(401, "INVALID_CREDENTIALS", "E-mail ou senha incorretos.");
    }
    forgetAttempts(name);
    return user;
  }, name);
}

/** Asks a signed-in user for his password again, before something that a passer-by must not change. */
export async function confirmPassword(store: Store, user: UserJson, password: string): Promise<void> {
  try {
    // Count failures separately, so that strangers who try the name do not slow down the signed-in user.
    await authenticate(store, user.username || user.email!, password, () => true, { by: `${user.id} himself ` });
  } catch (error) {
    throw error instanceof Refusal && error.status === 401 ? invalid("Senha incorreta.", "currentPassword") : error;
  }
}

/** Resets the failed attempts, so that the user can try again at once; true when he had to wait. */
export function forgetFailures(store: Store, user: UserJson): boolean {
  const names = [
    ...[user.email, user.username].map((name) => fold(name ?? "")),
    ...devicesOf(store, user.id!).map(({ id }) => atDevice(user, id)),
  ];
  const wasLocked = names.some(isHeldUp);
  names.forEach(forgetAttempts);
  return wasLocked;
}
