// A page may be reloaded while the server works, or after a lost answer. Whoever then asks for the same once more means
// the same work, so its id is kept until the answer is here.
import type { OnceKey } from "./once";

const STORED = "unanswered";
/** Later, the same request is more likely new work: a second withdrawal of the same amount. */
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

/** What the page before the reload left behind; what this page does itself has its keys. */
const left = read();
const open: Unanswered = { ...left };

function store(): void {
  try {
    sessionStorage.setItem(STORED, JSON.stringify(open));
  } catch {
    // Without storage a reload forgets the work, as it does everything else.
  }
}

/** Short, and nobody reads from it what was typed. */
function digest(text: string): string {
  let [first, second] = [7, 7];
  for (let at = 0; at < text.length; at++) {
    first = Math.imul(first ^ text.charCodeAt(at), 16_777_619);
    second = (Math.imul(second, 31) + text.charCodeAt(at)) | 0;
  }
  return [text.length, first, second].join(".");
}

/** Notes that work leaves for the server. What comes back is called once the answer is here. */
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
