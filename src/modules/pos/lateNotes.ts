/**
 * Sales of this machine that still need their fiscal note. Each one stands here from its payment on until its note is there, so
 * that a broken line, or a page that was closed, leaves no sale without one: it is sent again in rounds.
 */
import { isOffline } from "@/modules/pos/shared/entryQueue";

export interface LateNote {
  /** The sale's id. */
  id: string;
  numero?: number;
  org: string;
  /** Missing: an NFC-e. */
  tipo?: "nfe" | "nfce";
  /** When its page began to issue it; nothing once it has failed to. */
  since?: number;
}

const KEY = "pdv_notas_por_emitir";
/** After this time, the page that was issuing a note is surely gone. */
const LONGEST_MS = 90_000;
const isLeft = ({ since = 0 }: LateNote) => Date.now() - since > LONGEST_MS;

export function readLateNotes(): LateNote[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? "[]");
    return Array.isArray(stored) ? (stored as LateNote[]) : [];
  } catch {
    return [];
  }
}

function keep(notes: readonly LateNote[]): void {
  try {
    localStorage.setItem(KEY, JSON.stringify(notes));
  } catch {
    // Without storage, the message that its note is missing is all there is.
  }
}

export const awaitNote = (note: LateNote): void => keep([...readLateNotes().filter(({ id }) => id !== note.id), note]);
export const forgetNote = (sale?: string): void => keep(readLateNotes().filter(({ id }) => id !== sale));

let running: Promise<void> | undefined;

/** Sends all that are left. `issue` answers whether the sale needs no further try; only a line that is away still stops it. */
export function sendLateNotes(org: string, issue: (note: LateNote) => Promise<boolean>): Promise<void> {
  running ??= (async () => {
    for (const note of readLateNotes().filter((late) => late.org === org && isLeft(late))) {
      try {
        if (!(await issue(note))) continue;
      } catch (failure) {
        if (isOffline(failure)) return;
      }
      forgetNote(note.id);
    }
  })().finally(() => (running = undefined));
  return running;
}
