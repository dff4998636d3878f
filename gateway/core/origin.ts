/** Another site, or a name that somebody points at this machine, must not speak for the user: by calls or by live lines. */
import type { IncomingMessage } from "node:http";

export function isOwnPage({ headers }: IncomingMessage): boolean {
  const { host = "", origin } = headers;
  // Browsers look for every name below "localhost" on their own machine: companies' own addresses can be tried there.
  const isLocal = /^(([a-z\d-]+\.)*localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/i.test(host);
  return isLocal && (!origin || origin === `http://${host}`);
}
