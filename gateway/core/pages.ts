/**
 * Addresses outside the API that the gateway answers itself: its own pages, the client's settings, and the scripts
 * that stand in for outside services.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { Store } from "./store.ts";

export interface Page {
  type: "text/html" | "text/javascript" | "application/json";
  body: string;
  /** Content security policy of a page that runs scripts. */
  policy?: string;
}

type Writer = (store: Store, request: IncomingMessage) => Page;

const pages = new Map<string, Writer>();

export const definePage = (path: string, write: Writer): void => void pages.set(path, write);

export const findPage = (path: string): Writer | undefined => pages.get(path);

export const escapeHtml = (text: string): string =>
  text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

export function sendPage(response: ServerResponse, { type, body, policy }: Page): void {
  response.writeHead(200, {
    "Content-Type": `${type}; charset=utf-8`,
    "Cache-Control": "no-store",
    "Content-Security-Policy":
      policy ?? "default-src 'none'; style-src 'unsafe-inline'; form-action 'none'; frame-ancestors 'none'",
  });
  response.end(body);
}

/**
 * What the client reads at start-up (`Settings` in src/core/settings.ts), where this gateway differs from its defaults.
 * A module that offers something of its own adds the address here.
 */
export const clientSettings: Record<
  string,
  string | ((request: IncomingMessage, store: Store) => string | object | undefined)
> = {};

definePage("/settings.json", (store, request) => {
  const values = Object.entries(clientSettings).map(([name, value]) => [
    name,
    typeof value === "string" ? value : value(request, store),
  ]);
  return { type: "application/json", body: JSON.stringify(Object.fromEntries(values)) };
});
