/** Serves the client: the built one, or its sources during development. */
import { createHash } from "node:crypto";
import { createReadStream, readFileSync, statSync } from "node:fs";
import { readFile, rename, writeFile } from "node:fs/promises";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import { extname, join, normalize, sep } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { brotliCompress, constants } from "node:zlib";
import { findStartPage, settingsFor, type StartPage } from "./pages.ts";
import type { Store } from "./store.ts";

const root = fileURLToPath(new URL("../..", import.meta.url));
const dist = join(root, "dist");
const start = join(dist, "index.html");

const types: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".csv": "text/csv; charset=utf-8",
  ".gif": "image/gif",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".pdf": "application/pdf",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".webm": "video/webm",
  ".webmanifest": "application/manifest+json",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
};

/** Hashes of the inline scripts of a page, for its content security policy. */
const ownScripts = (html: string) =>
  [...html.matchAll(/<script>(.*?)<\/script>/gs)]
    .map(([, code]) => ` 'sha256-${createHash("sha256").update(code!).digest("base64")}'`)
    .join("");

// The content security policy: inline styles are allowed, since controls write them; scripts only from this server.
const policyOf = (html: string, more: ReturnType<NonNullable<StartPage["allows"]>> = {}) =>
  [
    "default-src 'self'",
    `script-src 'self' 'wasm-unsafe-eval'${ownScripts(html)}`,
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob: https:",
    "media-src 'self' blob: data: https:",
    "font-src 'self' data:",
    "connect-src 'self' ws://localhost:* ws://127.0.0.1:* http://localhost:5000 http://127.0.0.1:5000",
    "worker-src 'self' blob:",
    "manifest-src 'self' blob:",
    "frame-src 'self' blob: https: http://localhost:* http://*.localhost:* http://127.0.0.1:*",
    "object-src 'none'",
    "base-uri 'self'",
    "form-action 'self'",
    "frame-ancestors 'self'",
  ]
    .map((rule) => `${rule} ${more[rule.split(" ")[0] as keyof typeof more] ?? ""}`.trim())
    .join("; ");

/** A page that opens the client in a window cannot control it. The page that ends a sign-in must answer its opener. */
function keepOpener(response: ServerResponse, path: string): void {
  if (path !== "/oauth/callback") response.setHeader("Cross-Origin-Opener-Policy", "same-origin-allow-popups");
}

const sizeOf = (file: string) => {
  const stat = statSync(file, { throwIfNoEntry: false });
  return stat?.isFile() ? stat.size : undefined;
};

type ServeFile = (request: IncomingMessage, response: ServerResponse, path: string) => void;

/** Serves the sources with hot reload; its messages travel over the same port. */
export async function sourceServer(server: Server, store: Store): Promise<ServeFile> {
  const { createServer } = await import("vite");
  const vite = await createServer({ root, appType: "spa", server: { middlewareMode: true, hmr: { server } } });
  return (request, response, path) => {
    keepOpener(response, path);
    const page = extname(path) || path.startsWith("/@") ? undefined : findStartPage(request, path, store);
    if (page) request.url = `/${page.file}`;
    vite.middlewares(request, response);
  };
}

/** Puts the settings into the page, so that the client needs no request for them before it starts. */
const withSettings = (html: string, settings: string, head = "") =>
  html.replace(
    "</head>",
    () => `<script type="application/json" id="settings">${settings.replaceAll("<", "\\u003c")}</script>${head}</head>`,
  );

const packs = promisify(brotliCompress);
const pack = (content: Buffer, quality: number) =>
  packs(content, { params: { [constants.BROTLI_PARAM_QUALITY]: quality } });
const isText = (file: string) => /\.(js|mjs|css|svg|json|webmanifest)$/.test(file);
const takesPacked = ({ headers }: IncomingMessage) => /\bbr\b/.test(String(headers["accept-encoding"] ?? ""));

/** Cache of compressed files. They are also stored beside the originals, for the next start. */
const packed = new Map<string, Promise<Buffer>>();

async function packOnce(file: string): Promise<Buffer> {
  // The size in the name keeps a file that was compressed while the build still wrote it from being used.
  const packedName = `${file}.${sizeOf(file)}.br`;
  const known = await readFile(packedName).catch(() => undefined);
  // Ignore empty files, as a power cut can leave them.
  if (known?.length) return known;
  const content = await pack(await readFile(file), 9);
  const draft = `${packedName}.${process.pid}`;
  // If the folder is read-only, the next start compresses again.
  await writeFile(draft, content)
    .then(() => rename(draft, packedName))
    .catch(() => undefined);
  return content;
}

function packedFile(file: string): Promise<Buffer> {
  let content = packed.get(file);
  if (!content) packed.set(file, (content = packOnce(file)));
  return content;
}

async function sendPacked(
  response: ServerResponse,
  content: Promise<Buffer>,
  headers: Record<string, string | number>,
): Promise<void> {
  const body = await content;
  response.writeHead(200, {
    ...headers,
    "Content-Length": body.length,
    "Content-Encoding": "br",
    Vary: "Accept-Encoding",
  });
  response.end(body);
}

/** Answers every address that is no file with a start page, whose router does the rest. */
export const distServer =
  (store: Store): ServeFile =>
  (request, response, path) => {
    if (request.method !== "GET" && request.method !== "HEAD") return void response.writeHead(405).end();
    let file = normalize(join(dist, path));
    let size = file.startsWith(dist + sep) && !path.includes("\0") ? sizeOf(file) : undefined;
    let own: StartPage | undefined;
    if (size === undefined) {
      // A missing script of an older build must fail, not be answered with a page.
      if (extname(path)) return void response.writeHead(404).end();
      own = findStartPage(request, path, store);
      file = own ? join(dist, own.file) : start;
      size = sizeOf(file);
    }
    if (size === undefined) {
      response.writeHead(404, { "Content-Type": "text/plain; charset=utf-8" });
      return void response.end("The client is not built yet: start the system with `npm start`.");
    }
    const isPage = file.endsWith(".html");
    const html = file === start || own ? readFileSync(file, "utf8") : "";
    const page =
      html && Buffer.from(withSettings(html, settingsFor(request, store), own?.head?.(request, path, store)));
    if (isPage) keepOpener(response, path);
    const headers = {
      "Content-Type": types[extname(file)] ?? "application/octet-stream",
      // Names of built scripts contain a hash of their content, so they can be cached for ever.
      "Cache-Control": path.startsWith("/assets/") ? "public, max-age=31536000, immutable" : "no-cache",
      ...(isPage ? { "Content-Security-Policy": policyOf(html, own?.allows?.(request, path, store)) } : {}),
    };
    // A page with data in it is made for each request, so it is compressed quickly.
    const small = page ? () => pack(page, 4) : isText(file) && path.startsWith("/assets/") && (() => packedFile(file));
    if (request.method === "GET" && small && takesPacked(request)) {
      return void sendPacked(response, small(), headers).catch((failure: unknown) =>
        response.destroy(failure as Error),
      );
    }
    response.writeHead(200, { ...headers, "Content-Length": page ? page.length : size });
    if (request.method === "HEAD" || page) response.end(page);
    else createReadStream(file).pipe(response);
  };
