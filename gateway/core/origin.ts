/** Checks the origin of calls and live connections, so that no other site, and no foreign name for this machine, acts for the user. */
import type { IncomingMessage } from "node:http";

export function isOwnPage({ headers }: IncomingMessage): boolean {
  const { host = "", origin } = headers;
  // Names below "localhost" always mean this machine: companies' own addresses can be tried with them.
  const isLocal = /^(([a-z\d-]+\.)*localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/i.test(host);
  return isLocal && (!origin || origin === `http://${host}`);
}
