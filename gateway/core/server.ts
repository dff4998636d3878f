/** The HTTP server: the API below /api, the client for all other paths, and the handling of errors. */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { setImmediate as breath } from "node:timers/promises";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import { Content, EventStream, sendContent, sendEvents } from "./content.ts";
import { Context, senderOf } from "./context.ts";
import { decodePart, forbidden, invalid, notFound, Refusal, storageFault } from "./errors.ts";
import { isObject, type Json, type JsonObject } from "./protoJson.ts";
import { isOwnPage } from "./origin.ts";
import { demoPage, findHost, findPage, sendPage } from "./pages.ts";
import { readCustomerSession } from "./access/customers.ts";
import { readSession } from "./access/session.ts";
import type { Readers } from "./readers.ts";
import type { findRoute as FindRoute } from "./routes.ts";
import { answersOthers, type Access } from "./schema.ts";
import { whileRunning } from "./starting.ts";
import type { Store } from "./store.ts";

const MAX_BODY = 32 * 1024 * 1024;
/** Largest body for files of 50 MB, which are sent as base64 text. */
const MAX_FILE_BODY = 70 * 1024 * 1024;
const HEAVY_BODY = 4 * 1024 * 1024;
/** Largest body from strangers, customers and accountants, unless the schema allows more, such as for a picture. */
const MAX_FOREIGN_BODY = 256 * 1024;
/** Most members and entries in a body: millions of tiny ones would block the server while they are parsed. */
const MAX_PARTS = 1_000_000;
/** Most different names of members: records have some hundred, and each one costs as much as many entries. */
const MAX_NAMES = 20_000;
const MAX_FOREIGN_PARTS = 300_000;
const takesFiles = (path: string) => /^\/api\/filemanager(\/batch)?$|\/files$/.test(path);
/** Time limit for receiving a request, long enough for a large file over a slow connection. */
const PATIENCE = 20 * 60_000;
/** Keep-alive time, longer than that of browsers and proxies: otherwise the server could close a connection just as a call arrives. */
const IDLE_LINE = 75_000;
const MAX_DEPTH = 64;
/** Most bytes of incomplete requests for each user, or for each address without a session. */
const MOST_UNFINISHED = { user: 280 * 1024 * 1024, stranger: 64 * 1024 * 1024 };
/** Time without any data after which a connection is closed. */
const SILENCE = 60_000;

interface Backend {
  store: Store;
  findRoute: typeof FindRoute;
  readers: Readers;
  /** Serves all paths outside the API: pages, scripts, pictures. */
  serveFile: (request: IncomingMessage, response: ServerResponse, path: string) => void;
}

/**
 * Makes the HTTP server. Until `serve` is called, it answers that it is not ready. `close` accepts no new calls, waits up to
 * `patience` for running ones, and then closes all connections, which open pages would keep for ever.
 */
export function makeServer() {
  let ready: Backend | undefined;
  const lines = new Set<Socket>();
  const running = new Set<Promise<unknown>>();
  const server: Server = createServer(
    { requestTimeout: PATIENCE, keepAliveTimeout: IDLE_LINE },
    (request, response) => {
      if (!server.listening) response.setHeader("Connection", "close");
      const work = answer(request, response, ready).catch((error) => sendError(response, error));
      const call = Promise.all([work, new Promise((resolve) => response.once("close", resolve))]);
      running.add(call);
      void call.then(() => running.delete(call));
    },
  );
  server.on("connection", (line) => {
    lines.add(line);
    line.once("close", () => lines.delete(line));
  });
  return {
    server,
    serve: (backend: Backend) => void (ready = backend),
    async close(patience: Promise<unknown>) {
      const closed = new Promise((resolve) => server.close(resolve));
      await Promise.race([Promise.all(running), patience]);
      for (const line of lines) line.destroy();
      await closed;
    },
  };
}

async function answer(request: IncomingMessage, response: ServerResponse, backend: Backend | undefined): Promise<void> {
  response.setHeader("X-Content-Type-Options", "nosniff");
  response.setHeader("Referrer-Policy", "same-origin");
  if (!isOwnPage(request)) throw forbidden("Este servidor só atende a própria máquina.");
  const only = findHost(request.headers.host);
  if (only) return sendPage(response, only);
  const url = new URL(`http://localhost${request.url}`);
  if (!backend) {
    if (!request.headers.accept?.includes("text/html"))
      throw new Refusal(503, "UNAVAILABLE", "O sistema ainda está iniciando.");
    // Let the browser reload until the server is ready.
    response.setHeader("Refresh", "1");
    return sendPage(
      response,
      demoPage({ title: "Um momento", intro: "O sistema está iniciando e abre em seguida.", body: "" }),
      503,
    );
  }
  if (url.pathname === "/api/health") {
    const isFull = backend.store.isDiskFull;
    return sendJson(response, isFull ? 507 : 200, { status: isFull ? "disk_full" : "ok" });
  }
  const page = request.method === "GET" && findPage(url.pathname);
  if (page) return sendPage(response, page(backend.store, request));
  if (!url.pathname.startsWith("/api/")) return backend.serveFile(request, response, decodePart(url.pathname));
  const found = backend.findRoute(request.method ?? "", url.pathname.slice(4));
  if (!found) throw notFound(`Este servidor não tem ${request.method} ${url.pathname}.`);
  const context = open(request, backend.store, found.route);
  if (!found.route.public) context.admit(found.route);
  const bounds = boundsOf(found.route, url.pathname);
  const mostUnfinished = answersOthers(found.route) ? MOST_UNFINISHED.stranger : MOST_UNFINISHED.user;
  const body = await readBody(request, bounds, [senderOf(context.caller), mostUnfinished], (text) => {
    // Keep the raw body for checking its signature; signed messages are small.
    if (found.route.public && text.length <= MAX_FOREIGN_BODY) context.caller.rawBody = text;
  });
  // With a body, only query members named by the route count: a signature covers the body alone, and logs keep addresses.
  const isTaken = (name: string) => !body || found.route.query?.includes(name);
  const query = Object.fromEntries([...url.searchParams].filter(([name]) => isTaken(name)));
  const texts = { ...query, ...found.parameters };
  const content = body ?? {};
  const run = () => found.route.run(content, texts, context);
  const question = { verb: request.method!, path: url.pathname.slice(4), body: content, texts, caller: context.caller };
  const reading = found.route.reading?.(content, backend.store);
  const result = reading ? await backend.readers.answer(question, run, reading) : await run();
  if (result instanceof Content) sendContent(response, result);
  else if (result instanceof EventStream) sendEvents(response, result);
  else await sendResult(request, response, result);
}

/** Makes the context of a call: the caller by his token, the company by the header. */
function open(request: IncomingMessage, store: Store, { public: isPublic, portal, partner }: Access): Context {
  const header = (name: string) => String(request.headers[name] ?? "");
  const origin = { ip: request.socket.remoteAddress, browser: header("user-agent"), requestId: header("requestid") };
  // Each kind of session opens only its own paths, so read only the token for this one.
  if (portal) return new Context(store, { ...origin, ...readCustomerSession(store, header("portal-token")) });
  if (partner) {
    const own = header("parceiro-token");
    const { user, session } = readSession(store, own, { door: "partner" });
    return new Context(store, { ...origin, partner: user, session, token: own });
  }
  const token = header("token");
  if (isPublic) {
    // Programs of one company, such as that at a fuel pump, have a token of their own; other programs use the usual header.
    const bearer = /^Bearer (\S+)$/i.exec(header("authorization"))?.[1] ?? "";
    return new Context(store, { ...origin, token: token || bearer, signature: header("x-signature") });
  }
  const { user, session } = readSession(store, token);
  return new Context(store, {
    ...origin,
    user,
    session,
    token,
    orgId: header("grpc-metadata-tenant") || header("org"),
  });
}

interface Bounds {
  bytes: number;
  parts: number;
}

function boundsOf(route: Access, path: string): Bounds {
  if (answersOthers(route))
    return { bytes: route.largestBody ? route.largestBody * 1024 : MAX_FOREIGN_BODY, parts: MAX_FOREIGN_PARTS };
  return { bytes: takesFiles(path) ? MAX_FILE_BODY : MAX_BODY, parts: MAX_PARTS };
}

const [QUOTE, BACKSLASH, COMMA, BRACE, BRACKET, COLON] = [...'"\\,{[:'].map((sign) => sign.charCodeAt(0));
const SPACE = 32;

/** Finds the end of the JSON string that begins at a quote. */
function endOfText(bytes: Buffer, start: number): number {
  let end = start + 1;
  while (end < bytes.length && bytes[end] !== QUOTE) end += bytes[end] === BACKSLASH ? 2 : 1;
  return end;
}

const HASH_BITS = 20;
/** Drawn anew at each start, so that nobody can look for names that count as one. */
const SALT = crypto.getRandomValues(new Uint32Array(256));
/** A number for the bytes of a text, by which different ones are told apart. */
function hashOf(bytes: Buffer, start: number, end: number): number {
  let hash = 0;
  for (let place = start; place < end; place++)
    hash = Math.imul((hash << 5) ^ (hash >>> 7) ^ SALT[bytes[place]!]!, 0x01000193);
  return (hash ^ (hash >>> 15)) & ((1 << HASH_BITS) - 1);
}

/** Estimates before parsing whether there are too many members and entries, by the commas outside of strings, or too many names. */
function hasTooMany(bytes: Buffer, most: number): boolean {
  // The shortest member with a name of its own takes six signs.
  if (bytes.length <= 6 * MAX_NAMES) return false;
  const known = new Uint8Array(1 << HASH_BITS);
  let [count, names] = [0, 0];
  for (let place = 0; place < bytes.length; place++) {
    const sign = bytes[place];
    if ((sign === COMMA || sign === BRACE || sign === BRACKET) && ++count > most) return true;
    if (sign !== QUOTE) continue;
    const end = endOfText(bytes, place);
    let next = end + 1;
    while (bytes[next]! <= SPACE) next++;
    if (bytes[next] === COLON) {
      const hash = hashOf(bytes, place, end);
      if (!known[hash] && ++names > MAX_NAMES) return true;
      known[hash] = 1;
    }
    place = end;
  }
  return false;
}

const tooLarge = () => new Refusal(413, "TOO_LARGE", "O conteúdo enviado é grande demais.");

/** Bytes of incomplete requests, by sender. */
const unfinished = whileRunning(new Map<string, number>());

/** Receives the body of a request, unless its sender has too many incomplete ones. */
async function receive(
  request: IncomingMessage,
  most: number,
  [sender, mostUnfinished]: [sender: string, most: number],
): Promise<{ parts: Buffer[]; size: number }> {
  // A client that is still sending does not read the refusal, so read a slightly too large body to its end.
  const patience = 4 * most;
  if (Number(request.headers["content-length"] ?? 0) > patience) throw tooLarge();
  const parts: Buffer[] = [];
  let [size, kept, isTooMuch] = [0, 0, false];
  const keep = (bytes: number) => {
    kept += bytes;
    const sum = (unfinished.get(sender) ?? 0) + bytes;
    if (sum) unfinished.set(sender, sum);
    else unfinished.delete(sender);
    return sum;
  };
  const silence = setTimeout(() => request.destroy(), SILENCE);
  try {
    for await (const part of request as AsyncIterable<Buffer>) {
      silence.refresh();
      size += part.length;
      if (size > patience) break;
      if (size > most || isTooMuch) continue;
      parts.push(part);
      isTooMuch = keep(part.length) > mostUnfinished;
      if (isTooMuch) {
        parts.length = 0;
        keep(-kept);
      }
    }
  } finally {
    clearTimeout(silence);
    keep(-kept);
  }
  if (isTooMuch)
    throw new Refusal(429, "TOO_MANY_REQUESTS", "São envios demais ao mesmo tempo. Espere que os outros terminem.");
  return { parts, size };
}

/** Reads the body; nothing if there is none. */
async function readBody(
  request: IncomingMessage,
  { bytes: most, parts: mostParts }: Bounds,
  sender: [string, number],
  keep: (text: string) => void,
): Promise<JsonObject | undefined> {
  const { parts, size } = await receive(request, most, sender);
  if (size > most) throw tooLarge();
  if (size === 0) return undefined;
  const bytes = Buffer.concat(parts);
  if (hasTooMany(bytes, mostParts)) throw tooLarge();
  // Let other calls run between the steps of parsing a large body.
  const pause = () => (size > HEAVY_BODY ? breath() : undefined);
  const text = bytes.toString("utf8");
  keep(text);
  await pause();
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    throw invalid("O corpo da chamada não é JSON.");
  }
  await pause();
  if (body === null) return {};
  if (!isObject(body)) throw invalid("O corpo da chamada deve ser um objeto JSON.");
  if (isDeeper(body, MAX_DEPTH)) throw invalid("O corpo da chamada tem níveis demais.");
  return body;
}

const isDeeper = (value: unknown, levels: number): boolean =>
  typeof value === "object" &&
  value !== null &&
  (levels === 0 || Object.values(value).some((item) => isDeeper(item, levels - 1)));

const pack = promisify(gzip);
/** A longer answer takes far more time on a phone's line than packing it does. */
const WORTH_PACKING = 16 * 1024;

async function sendResult(
  request: IncomingMessage,
  response: ServerResponse,
  result: Json | Uint8Array,
): Promise<void> {
  const body = result instanceof Uint8Array ? result : Buffer.from(JSON.stringify(result));
  const isPacked = body.length > WORTH_PACKING && /\bgzip\b/.test(String(request.headers["accept-encoding"] ?? ""));
  const sent = isPacked ? await pack(body, { level: 1 }) : body;
  if (isPacked) response.setHeader("Content-Encoding", "gzip").setHeader("Vary", "Accept-Encoding");
  sendJson(response, 200, sent);
}

function sendJson(response: ServerResponse, status: number, body: Json | Uint8Array): void {
  response.writeHead(status, { "Content-Type": "application/json; charset=utf-8", "Cache-Control": "no-store" });
  response.end(body instanceof Uint8Array ? body : JSON.stringify(body));
}

function sendError(response: ServerResponse, error: unknown): void {
  // The client has disconnected, or has part of the answer already.
  if (response.destroyed || response.headersSent) return void response.destroy();
  if (!(error instanceof Refusal)) console.error(error);
  const { status, code, message, details, more } =
    error instanceof Refusal
      ? error
      : (storageFault(error) ??
        new Refusal(
          500,
          "INTERNAL",
          "O servidor não conseguiu concluir a operação. Veja o motivo no terminal em que ele roda.",
        ));
  // Do not wait for the rest of a body that is too large.
  if (status === 413) response.setHeader("Connection", "close");
  sendJson(response, status, { code, message, details: details as unknown as Json, ...more });
}
