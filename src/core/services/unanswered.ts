// Keeps idempotency keys over a reload of the page: who then sends the same request again means the same work.
import { OnceKey } from "./once";

const STORED = "unanswered";
/** After this time, the same request is probably new work, such as a second withdrawal of the same amount. */
const KEPT_MS = 5 * 60_000;

type Unanswered = Record<string, { id: string; at: number }>;

function read(): Unanswered {
  try {
    const kept: Unanswered = JSON.parse(sessionStorage.getItem(STORED) ?? "{}");
    return Object.fromEntries(Object.entries(kept).filter(([, { at }]) => Date.now() - at < KEPT_MS));
  } catch {
    return {};
  }
}

/** Keys stored before the reload; those of this page are in memory. */
const left = read();
const open: Unanswered = { ...left };

function store(): void {
  try {
    sessionStorage.setItem(STORED, JSON.stringify(open));
  } catch {
    // Storage is not available: a reload forgets the keys.
  }
}

/** A hash keeps the entry short, and does not reveal what was typed. */
export function digest(text: string): string {
  let [first, second] = [7, 7];
  for (let at = 0; at < text.length; at++) {
    first = Math.imul(first ^ text.charCodeAt(at), 16_777_619);
    second = (Math.imul(second, 31) + text.charCodeAt(at)) | 0;
  }
  return [text.length, first, second].join(".");
}

/** Stores the key of work that is being sent. Call the returned function once it is answered. */
export function noteWork(once: OnceKey, content: string): () => void {
  const work = digest(content);
  const lost = left[work];
  if (lost && Date.now() - lost.at < KEPT_MS) once.id = lost.id;
  open[work] = { id: once.id, at: Date.now() };
  store();
  return () => {
    delete left[work];
    delete open[work];
    store();
  };
}

/** Changes that had no answer, by the register that they are about, and by what was sent. */
const lost = new Map<string, Map<string, { once: OnceKey; at: number }>>();
/** Whoever gets no answer tries again at once; later he has looked, and means something new. */
const RETRY_MS = 2 * 60_000;

interface Change {
  once: OnceKey;
  end: (outcome: "refused" | "lost") => void;
}

/** Whoever has changed something else there since has seen what became of the first. */
export const noteDone = (register: string): void => void lost.delete(register);

/** A change for which the screen has no key: it gets the one with which just the same was sent before without an answer. */
export function noteChange(register: string, content: string): Change {
  const work = digest(content);
  const before = lost.get(register)?.get(work);
  const once = before && Date.now() - before.at < RETRY_MS ? before.once : new OnceKey();
  return {
    once,
    end(outcome) {
      if (outcome === "refused") lost.get(register)?.delete(work);
      if (outcome !== "lost") return;
      if (!lost.has(register)) lost.set(register, new Map());
      lost.get(register)!.set(work, { once, at: Date.now() });
    },
  };
}
