import type { AxiosRequestConfig } from "axios";

/** More than any screen needs until it stands. */
const MOST = 12;
const STARTING_MS = 15_000;

interface Read {
  method: string;
  url: string;
  body?: string;
  org: string;
}

type Early = Record<string, Promise<unknown>>;

/** Answers that public/start.js has asked for before the application ran. */
let early: Early = (globalThis as { firstReads?: Early }).firstReads ?? {};
const page = { address: "", reads: [] as Read[] };
let isEnded = false;

function keep(read: Read): void {
  const address = location.pathname;
  if (page.address !== address) {
    Object.assign(page, { address, reads: [] });
    isEnded = false;
  }
  if (isEnded || page.reads.length >= MOST) return;
  page.reads.push(read);
}

/** The rows are here: what is read from now on would only hold them up, if it came before them at the next start. */
export const endFirstReads = (): void => void (isEnded = true);

globalThis.addEventListener?.("pagehide", () => {
  try {
    sessionStorage.setItem("firstReads", JSON.stringify(page));
  } catch {
    // The next start asks later.
  }
});

/**
 * Keeps what a page reads first, for its next start. The answer, if it is on its way already; it holds for a page that
 * begins, and until something is changed.
 */
export function firstRead(
  { method = "get", data, headers, responseType }: AxiosRequestConfig,
  url: string,
): Promise<unknown> | undefined {
  const isRead = !responseType && (method.toLowerCase() === "get" || /\/(list|facets)$/.test(url));
  if (!isRead || performance.now() > STARTING_MS) early = {};
  if (!isRead || !headers?.["grpc-gateway"] || !url.startsWith(`${globalThis.location?.origin}/`)) return undefined;
  const read = {
    method: method.toUpperCase(),
    url,
    ...(data && { body: JSON.stringify(data) }),
    org: String(headers["Grpc-Metadata-tenant"]),
  };
  keep(read);
  const key = JSON.stringify(read);
  const answer = early[key];
  delete early[key];
  return answer;
}
