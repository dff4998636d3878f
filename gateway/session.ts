/** Passwords and sessions. Neither a password nor a token is kept: only what can check one. */
import { createHash, randomBytes, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { UserSchema, type UserJson } from "#schema/user/user_pb.js";
import { Refusal, sessionEnded } from "./errors.ts";
import { fold } from "./filter.ts";
import type { Store } from "./store.ts";

const derive = promisify<string, Buffer, number, { N: number; r: number; p: number; maxmem: number }, Buffer>(scrypt);
const cost = { N: 2 ** 15, r: 8, p: 1, maxmem: 64 * 1024 * 1024 };

const hashPassword = (password: string, salt: Buffer) => derive(password.normalize("NFC"), salt, 32, cost);

const CREDENTIAL = "gateway.Credential";
const SESSION = "gateway.Session";
const DAY = 24 * 60 * 60 * 1000;
const IDLE = 7 * DAY;

/** What is kept of a password. Made before a transaction, because it takes its time. */
export async function makeCredential(password: string): Promise<{ salt: string; hash: string }> {
  const salt = randomBytes(16);
  const hash = await hashPassword(password, salt);
  return { salt: salt.toString("base64"), hash: hash.toString("base64") };
}

export type Credential = Awaited<ReturnType<typeof makeCredential>>;

export const saveCredential = (store: Store, userId: string, credential: Credential) =>
  store.put(CREDENTIAL, "", { id: userId, data: credential });

async function isPassword(store: Store, userId: string | undefined, password: string): Promise<boolean> {
  const { salt = "", hash = "" } = (store.get(CREDENTIAL, "", userId ?? "")?.data ?? {}) as Partial<Credential>;
  // Without a user the work is done all the same, so that the time tells nothing.
  const given = await hashPassword(password, Buffer.from(salt, "base64"));
  const wanted = Buffer.from(hash, "base64");
  return wanted.length === given.length && timingSafeEqual(given, wanted);
}

export function findUser(store: Store, username: string): UserJson | undefined {
  const name = fold(username.trim());
  const users = store.live(UserSchema.typeName, "") as readonly UserJson[];
  return name ? users.find((user) => fold(user.email ?? "") === name || fold(user.username ?? "") === name) : undefined;
}

const FREE_ATTEMPTS = 3;
const attempts = new Map<string, { count: number; until: number }>();

/** After some failures each further one doubles the wait before the next attempt counts. */
function noteFailure(name: string): void {
  const count = (attempts.get(name)?.count ?? 0) + 1;
  const seconds = count < FREE_ATTEMPTS ? 0 : Math.min(2 ** (count - FREE_ATTEMPTS), 300);
  attempts.set(name, { count, until: Date.now() + seconds * 1000 });
  if (attempts.size > 10_000) attempts.delete(attempts.keys().next().value!);
}

const turns = new Map<string, Promise<unknown>>();

/** One after the other for the same name, so that attempts side by side do not get around the wait. */
function inTurn<T>(name: string, work: () => Promise<T>): Promise<T> {
  const turn = (turns.get(name) ?? Promise.resolve()).then(work, work);
  turns.set(name, turn);
  const leave = () => void (turns.get(name) === turn && turns.delete(name));
  turn.then(leave, leave);
  return turn;
}

/** The user behind name and password. What was wrong is not told. */
export function authenticate(store: Store, username: string, password: string): Promise<UserJson> {
  const name = fold(username.trim());
  return inTurn(name, async () => {
    const wait = Math.ceil(((attempts.get(name)?.until ?? 0) - Date.now()) / 1000);
    if (wait > 0) throw new Refusal(429, "TOO_MANY_ATTEMPTS", `Muitas tentativas seguidas. Aguarde ${wait} s e tente de novo.`);
    const user = findUser(store, username);
    if (!(await isPassword(store, user?.id, password)) || !user) {
      noteFailure(name);
      throw new Refusal(401, "INVALID_CREDENTIALS", "E-mail ou senha incorretos.");
    }
    attempts.delete(name);
    return user;
  });
}

/** Lets a user try again at once; true when there was a wait. */
export function forgetFailures(user: UserJson): boolean {
  const names = [user.email, user.username].map((name) => fold(name ?? ""));
  return names.map((name) => attempts.delete(name)).includes(true);
}

const sessionId = (token: string) => createHash("sha256").update(token).digest("hex");

interface Session {
  userId: string;
  /** The browser that signed in; empty when it did not say. */
  deviceId: string;
  createdAt: number;
  lastSeen: number;
}

export interface OpenSession extends Session {
  id: string;
}

export function openSession(store: Store, userId: string, deviceId = ""): string {
  const token = randomBytes(32).toString("base64url");
  const now = Date.now();
  const session: Session = { userId, deviceId, createdAt: now, lastSeen: now };
  store.put(SESSION, "", { id: sessionId(token), data: { ...session } });
  return token;
}

/** The sessions of a user that still count, newest first. */
export const sessionsOf = (store: Store, userId: string): OpenSession[] =>
  store
    .list(SESSION, "")
    .map(({ id, data }) => ({ ...(data as unknown as Session), id }))
    .filter((session) => session.userId === userId && Date.now() - session.lastSeen <= IDLE)
    .sort((a, b) => b.createdAt - a.createdAt);

/** Ended sessions are out at their next call. */
export function endSessions(store: Store, sessions: OpenSession[]): void {
  for (const { id } of sessions) store.remove(SESSION, "", id);
}

/** The session of a token and its user, or the refusal that sends the page back to the sign-in. */
export function readSession(store: Store, token: string): { user: UserJson; session: OpenSession } {
  const id = sessionId(token);
  const session = store.get(SESSION, "", id)?.data as Session | undefined;
  const now = Date.now();
  if (!session) throw sessionEnded();
  const user = store.get(UserSchema.typeName, "", session.userId);
  if (!user || user.deletedAt || now - session.lastSeen > IDLE) {
    store.remove(SESSION, "", id);
    throw sessionEnded();
  }
  if (now - session.lastSeen > DAY) store.put(SESSION, "", { id, data: { ...session, lastSeen: now } });
  return { user: user.data as UserJson, session: { ...session, id } };
}

export function closeSession(store: Store, token: string): void {
  if (store.get(SESSION, "", sessionId(token))) store.remove(SESSION, "", sessionId(token));
}
