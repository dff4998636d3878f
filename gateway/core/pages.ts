/**
 * Addresses outside the API that the gateway answers itself: its own pages, the client's settings, and the scripts
 * that stand in for outside services.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { Store } from "./store.ts";

export interface Page {
  type: "text/html" | "text/javascript" | "application/json" | "application/manifest+json" | "image/svg+xml";
  body: string;
  /** Content security policy of a page that runs scripts. */
  policy?: string;
  /** Redirects the browser to this address. */
  location?: string;
}

type Writer = (store: Store, request: IncomingMessage) => Page;

/** A further start page of the client, for addresses that have little in common with the others. */
export interface StartPage {
  /** Name of the page's file in the built client. */
  file: string;
  fits: (request: IncomingMessage, path: string, store: Store) => boolean;
  /** HTML for the page's head, such as its title and preloaded data. */
  head?: (request: IncomingMessage, path: string, store: Store) => string;
  /** Further sources that its content security policy allows. */
  allows?: (
    request: IncomingMessage,
    path: string,
    store: Store,
  ) => Partial<Record<"script-src" | "connect-src" | "frame-src" | "style-src" | "frame-ancestors", string>>;
}
const startPages: StartPage[] = [];
export const defineStartPage = (page: StartPage): void => void startPages.push(page);
export const findStartPage = (request: IncomingMessage, path: string, store: Store): StartPage | undefined =>
  startPages.find(({ fits }) => fits(request, path, store));

const pages = new Map<string, Writer>();

export const definePage = (path: string, write: Writer): void => void pages.set(path, write);

export const findPage = (path: string): Writer | undefined => pages.get(path);

/** Pages that have a host name of their own, so that their scripts share no origin with the client. */
const hosts = new Map<string, Page>();

export const defineHost = (name: string, page: Page): void => void hosts.set(name, page);

/** The address of such a page, at the port through which the client was called. */
export const hostAddress =
  (name: string) =>
  ({ headers }: { headers: { host?: string } }): string => {
    const port = (headers.host ?? "").split(":")[1];
    return `http://${name}${port ? `:${port}` : ""}/`;
  };

export const findHost = (host = ""): Page | undefined => hosts.get(host.replace(/:\d+$/, "").toLowerCase());

export const escapeHtml = (text: string): string =>
  text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

const demoStyle = `
  :root { color-scheme: light dark; --line: #d5dce3; --muted: #566370; --accent: #0f766e; --on: #fff; --card: #fff; --page: #f3f5f7; }
  @media (prefers-color-scheme: dark) {
    :root { --line: #2c3946; --muted: #a3b1bf; --accent: #3ac7b4; --on: #06211f; --card: #18212b; --page: #10161d; }
  }
  body { max-width: 640px; margin: 0 auto; padding: 32px 16px; background: var(--page); font: 15px/1.5 system-ui, sans-serif; }
  h1 { margin: 0; font-size: 20px; }
  .intro { color: var(--muted); font-size: 13px; }
`;

interface DemoPage {
  title: string;
  /** HTML above the body. */
  intro: string;
  body: string;
  style?: string;
  script?: string;
}

/** A page that stands in for an outside service, such as a bank's. */
export const demoPage = ({ title, intro, body, style = "", script }: DemoPage): Page => ({
  type: "text/html",
  ...(script && {
    policy:
      "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'; connect-src 'self'; frame-ancestors 'none'",
  }),
  body: `<!doctype html>
<html lang="pt-BR">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${title} · Orbiva</title>
<style>${demoStyle}${style}</style></head>
<body>
  <h1>${title}</h1>
  <p class="intro">${intro}</p>
  ${body}
  ${script ? `<script>${script}</script>` : ""}
</body>
</html>`,
});

/**
 * Polling for the script of a page whose facts change while it is open, such as a charge that is being paid elsewhere:
 * `follow(address, show)` calls `show(facts, isGood)` with the first answer and with each that differs. It polls as long as
 * `show` returns true, and once more whenever the visitor comes back. `follow.ask()` asks at once.
 */
export const followScript = `
  const follow = (address, show) => {
    let [known, isOpen, turn, clock] = ["", true, 0, 0];
    const told = document.createElement("strong");
    told.setAttribute("role", "status");
    document.querySelector(".intro").after(told);
    follow.ask = async () => {
      clearTimeout(clock);
      const mine = ++turn;
      try {
        const answer = await fetch(address, { cache: "no-store", signal: AbortSignal.timeout(15000) });
        const text = await answer.text();
        if (mine !== turn) return;
        if (answer.status >= 500 || answer.status === 429) throw new Error(text);
        told.textContent = "";
        if (text !== known) isOpen = show(JSON.parse(text), answer.ok) === true;
        known = text;
      } catch {
        if (mine !== turn) return;
        told.textContent = "Sem conexão. Se você já pagou, não pague de novo: esta página se atualiza sozinha.";
      }
      if (isOpen) clock = setTimeout(() => document.hidden || follow.ask(), 3000);
    };
    document.addEventListener("visibilitychange", () => document.hidden || follow.ask());
    addEventListener("pageshow", (event) => event.persisted && follow.ask());
    addEventListener("online", follow.ask);
    return follow.ask();
  };`;

export function sendPage(
  response: ServerResponse,
  { type, body, policy, location }: Page,
  status = location ? 302 : 200,
): void {
  response.writeHead(status, {
    ...(location && { Location: location, "Referrer-Policy": "no-referrer" }),
    "Content-Type": `${type}; charset=utf-8`,
    "Cache-Control": "no-store",
    "Content-Security-Policy":
      policy ?? "default-src 'none'; style-src 'unsafe-inline'; form-action 'none'; frame-ancestors 'none'",
  });
  response.end(body);
}

/** Settings for the client (`Settings` in src/core/settings.ts) that differ from its defaults. Modules add their own addresses here. */
export const clientSettings: Record<
  string,
  string | ((request: IncomingMessage, store: Store) => string | object | undefined)
> = {};

let origin = "http://localhost:3000";
/** Sets the public address of the gateway, once at its start. */
export const setOrigin = (address: string): void => void (origin = address);

/** The full address of a page, as used in messages, such as "http://localhost:3000/documento/…". */
export const publicAddress = (path: string): string => origin + path;

export function settingsFor(request: IncomingMessage, store: Store): string {
  const values = Object.entries(clientSettings).map(([name, value]) => [
    name,
    typeof value === "string" ? value : value(request, store),
  ]);
  return JSON.stringify(Object.fromEntries(values));
}

definePage("/settings.json", (store, request) => ({ type: "application/json", body: settingsFor(request, store) }));
