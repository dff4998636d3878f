import type { AxiosRequestConfig } from "axios";

/** Limit of remembered requests, more than any screen needs. */
const MOST = 12;
const STARTING_MS = 15_000;

interface Read {
  method: string;
  url: string;
  body?: string;
  org: string;
}

type Early = Record<string, Promise<unknown>>;

/** Answers to requests that public/start.js sent before the application ran. */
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

/** Stops recording once the rows are loaded: later requests would only delay them if they were sent first at the next start. */
export const endFirstReads = (): void => void (isEnded = true);

globalThis.addEventListener?.("pagehide", () => {
  try {
    sessionStorage.setItem("firstReads", JSON.stringify(page));
  } catch {
    // Storage is not available: the next start sends these requests later.
  }
});

/**
 * Records a page's first requests, which the next start sends in advance. Returns the answer if it was requested already; it is valid only while
 * the page starts, and until something is changed.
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
