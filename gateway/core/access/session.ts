/** Sessions. Only digests of their tokens are stored. */
import { randomBytes } from "node:crypto";
import { UserSchema, type UserJson } from "#schema/user/user_pb.js";
import { sessionEnded } from "../errors.ts";
import { checkConnections } from "../realtime.ts";
import type { Store } from "../store.ts";
import { digest } from "../digest.ts";

const SESSION = "gateway.Session";
const DAY = 24 * 60 * 60 * 1000;
const IDLE = 7 * DAY;
/** Longest life of a session, however often it is used. */
const LONGEST = 30 * DAY;

const hasEnded = ({ createdAt, lastSeen }: Session) => Date.now() - lastSeen > IDLE || Date.now() - createdAt > LONGEST;

/** The id of a session: a digest of its token, which does not open it. */
export const sessionId = digest;

/** The system that a session opens: the staff's, or the portal of accountants; never both. */
export type Door = "staff" | "partner";

interface Session {
  userId: string;
  /** The system that the session opens; missing: the staff's. */
  door?: Door;
  /** Id of the device that signed in; empty if it sent none. */
  deviceId: string;
  /** It was opened by the short code of a till, which others may have seen. */
  isByCode?: boolean;
  createdAt: number;
  lastSeen: number;
}

export interface OpenSession extends Session {
  id: string;
}

export function openSession(
  store: Store,
  userId: string,
  deviceId = "",
  door: Door = "staff",
  isByCode = false,
): string {
  const token = randomBytes(32).toString("base64url");
  const now = Date.now();
  const session: Session = {
    userId,
    deviceId,
    createdAt: now,
    lastSeen: now,
    ...(door !== "staff" && { door }),
    ...(isByCode && { isByCode }),
  };
  store.put(SESSION, "", { id: sessionId(token), data: { ...session } });
  return token;
}

/** The sessions of a user that still count, newest first. */
export const sessionsOf = (store: Store, userId: string): OpenSession[] =>
  store
    .list(SESSION, "")
    .map(({ id, data }) => ({ ...(data as unknown as Session), id }))
    .filter((session) => session.userId === userId && !hasEnded(session))
    .sort((a, b) => b.createdAt - a.createdAt);

/** Whether somebody else is signed in at the same device, too. */
export const isSharedDevice = (store: Store, { deviceId, userId }: Session): boolean =>
  store.list(SESSION, "").some(({ data }) => {
    const session = data as unknown as Session;
    return session.deviceId === deviceId && session.userId !== userId && !hasEnded(session);
  });

/** Whether the user's session of this token, or of this id, still counts on the device. */
export const isOpenAt = (store: Store, userId: string, proof: string, deviceId: string): boolean =>
  sessionsOf(store, userId).some(
    ({ id, deviceId: own, door = "staff" }) =>
      door === "staff" && own === deviceId && [proof, sessionId(proof)].includes(id),
  );

/** Ends a session, and disconnects its open pages from the live news. */
function remove(store: Store, id: string): void {
  store.remove(SESSION, "", id);
  store.afterwards(checkConnections);
}

/** Ended sessions are out at their next call. */
export function endSessions(store: Store, sessions: OpenSession[]): void {
  for (const { id } of sessions) remove(store, id);
}

export const isSessionOpen = (store: Store, id: string): boolean => {
  const session = store.get(SESSION, "", id)?.data as Session | undefined;
  return session !== undefined && !hasEnded(session);
};

/**
 * Reads the session of a token with its user, or refuses, which sends the page to the sign-in. Only actions of a person
 * extend it (`renew`), not a page that waits for news.
 */
export function readSession(
  store: Store,
  token: string,
  { renew = true, door = "staff" }: { renew?: boolean; door?: Door } = {},
): { user: UserJson; session: OpenSession } {
  const id = sessionId(token);
  const session = store.get(SESSION, "", id)?.data as Session | undefined;
  const now = Date.now();
  if (!session || (session.door ?? "staff") !== door) throw sessionEnded();
  const user = store.get(UserSchema.typeName, "", session.userId);
  if (!user || user.deletedAt || hasEnded(session)) {
    remove(store, id);
    throw sessionEnded();
  }
  if (renew && now - session.lastSeen > DAY) store.put(SESSION, "", { id, data: { ...session, lastSeen: now } });
  return { user: user.data as UserJson, session: { ...session, id } };
}

export function closeSession(store: Store, token: string): void {
  if (store.get(SESSION, "", sessionId(token))) remove(store, sessionId(token));
}
