/**
 * What was scanned, in the order in which it was scanned. Each entry is looked up at once and is sent to the document after
 * the one before it; at the till without waiting for its answer, so that a slow line holds up nobody. Equal ones are never
 * merged, and none leaves before it is in the document or somebody has taken it out. Without a connection the queue waits
 * and goes on by itself.
 */
import { computed, onScopeDispose, reactive, ref } from "vue";
import { $alert } from "@/core/dialogs";
import { fromCents, lineTotal } from "@/core/money/money";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { newUuid } from "@/core/services/records";
import type { Hit } from "../itemLookup";

export interface Typed {
  quantidade?: number;
  valorUnitario?: number;
  total?: number;
  /** The product itself, where it was chosen from its picture. */
  produtoId?: string;
  /** The table or card for which it was entered. */
  mesa?: number;
  /** The user has retried the entry himself, and can answer questions about it. */
  isAsked?: boolean;
  /** The user has said all there is to say. */
  isComplete?: boolean;
  /** The document for which it was entered, where another one may be opened before it arrives. */
  document?: { id?: string; numero?: number };
}

export interface Entry extends Typed {
  key: string;
  text: string;
  nome: string;
  /** What the line will come to, as far as is known here. */
  valor?: number;
  /** "stuck" waits for the user; the others go on alone. */
  state: "working" | "offline" | "stuck";
  message: string;
}

interface Stored {
  entry: Entry;
  hits?: Promise<Hit[]>;
  /** The item with the id of its line, which stays the same at every retry (idempotency key). */
  item?: Hit;
  /** Resolves when the item is on its way to the document, so that the next one may follow. */
  sent?: Promise<void>;
  send?: () => void;
  /** Resolves when the item is in the document, or waits for the user. */
  done?: Promise<void>;
  /** How many tries failed for want of a connection. */
  failures: number;
  /** Entries that were refused before this one: it replaces an equal one among them. */
  refused: readonly Stored[];
}

interface QueueOptions {
  find: (text: string, typed: Typed) => Promise<Hit[]>;
  /** Resolves when the item is in the document, or was handed to the user. */
  take: (hit: Hit, typed: Typed) => Promise<unknown>;
  onStuck?: (entry: Entry) => void;
  /** How many items may be sent to the document at the same time. */
  atOnce?: number;
  /** Pause after the first lost answer; later ones take up to three times as long. */
  retryMs?: number;
  /** Under this name the browser tab keeps what has not arrived yet, for a page that is loaded anew. */
  keepAs?: string;
}

interface Kept {
  typed: Typed;
  text: string;
  /** May have reached the server already: its line's id keeps it from entering twice. */
  item?: Hit;
}

function readKept(name: string): Kept[] {
  try {
    return JSON.parse(sessionStorage.getItem(name) ?? "[]") as Kept[];
  } catch {
    return [];
  }
}

const later = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
/** Without a connection, or while the server is starting after a power cut. */
export const isOffline = (failure: unknown): boolean =>
  hasErrorCode(failure, "NO_RESPONSE") || hasErrorCode(failure, "UNAVAILABLE");

/** State of an entry widget's queue: items being sent, and items that wait for the user. */
export interface Arrivals {
  /** Enters what is in the field, or asks whether it belongs to the document; false: it needs an answer first. */
  enterChosen?: (isAsked: boolean) => Promise<boolean>;
  idle: () => Promise<void>;
  passed: () => Promise<void>;
  stuck: readonly unknown[];
}

/**
 * What was chosen or entered last belongs to the document too, so it arrives before anything is paid, sent or sold. `upToNow`
 * waits for nothing that is entered meanwhile. What waits for the user is told, and stops what he was about to do.
 */
export async function allEntered(entry: Arrivals | null | undefined, upToNow = false): Promise<boolean> {
  if ((await entry?.enterChosen?.(true)) === false) return false;
  await (upToNow ? entry?.passed() : entry?.idle());
  const stuck = entry?.stuck.length ?? 0;
  if (!stuck) return true;
  const text =
    stuck === 1
      ? "Um item lido não entrou no documento. Complete-o ou tire-o antes de continuar."
      : `${stuck} itens lidos não entraram no documento. Complete-os ou tire-os antes de continuar.`;
  await $alert({ title: "Itens pendentes", text, icon: "warning" });
  return false;
}

const isSame = (one: Stored, other: Stored) =>
  one.entry.text === other.entry.text ||
  Boolean(one.item && one.item.id === other.item?.id && one.item.variationProductId === other.item?.variationProductId);

export function useEntryQueue({ find, take, onStuck, atOnce = 1, retryMs = 500, keepAs }: QueueOptions) {
  const entries = ref<Entry[]>([]);
  const waiting: Stored[] = [];
  const known = new Map<string, Stored>();
  /** What the page before a reload had not brought into the document. */
  let left = keepAs ? readKept(keepAs) : [];

  function keep() {
    if (!keepAs) return;
    const open = [...known.values()].map(({ entry, item }): Kept => {
      const { key: _1, text, nome: _2, valor: _3, state: _4, message: _5, isAsked: _6, ...typed } = entry;
      // What waits for an answer is looked up anew, and asks again.
      const isSaid = entry.isComplete || entry.state !== "stuck";
      return { text, typed, ...(item && isSaid && { item: { ...item, produto: undefined } }) };
    });
    try {
      if (left.length + open.length) sessionStorage.setItem(keepAs, JSON.stringify([...left, ...open]));
      else sessionStorage.removeItem(keepAs);
    } catch {
      // Without storage the browser's question before a reload has to do.
    }
  }

  function lookUp(stored: Stored) {
    stored.hits = find(stored.entry.text, stored.entry);
    // `work` handles a failure later; until then it must not count as unhandled.
    stored.hits.catch(() => undefined);
  }

  function remove(entry: Entry) {
    known.delete(entry.key);
    entries.value = entries.value.filter(({ key }) => key !== entry.key);
    keep();
  }

  function stop(stored: Stored, message: string) {
    Object.assign(stored.entry, { state: "stuck", message });
    keep();
    onStuck?.(stored.entry);
  }

  /** Entries behind this one wait until it is sent, or sent again. */
  const holdUp = (stored: Stored) => void (stored.sent = new Promise((resolve) => (stored.send = resolve)));

  /** True once the entry is done with, false to try again. */
  async function work(stored: Stored): Promise<boolean> {
    const { entry } = stored;
    try {
      if (!stored.item) {
        const hits = (await stored.hits) ?? [];
        if (hits.length !== 1) {
          stop(stored, hits.length ? "Há vários parecidos, e nenhum com este código" : "Não encontrado");
          return true;
        }
        stored.item = { ...hits[0]!, lineId: newUuid() };
      }
      if (!known.has(entry.key)) return true;
      entry.nome = stored.item.nome;
      entry.valor =
        entry.total ??
        fromCents(
          lineTotal(entry.valorUnitario ?? stored.item.valorUnitario, entry.quantidade ?? stored.item.quantidade ?? 1),
        );
      const taken = take(stored.item, entry);
      keep();
      stored.send?.();
      await taken;
      remove(entry);
      const before = stored.refused.find(
        (other) => known.get(other.entry.key) === other && other.entry.state === "stuck" && isSame(other, stored),
      );
      if (before) remove(before.entry);
      return true;
    } catch (failure) {
      if (!isOffline(failure)) {
        stop(stored, getErrorMessage(failure));
        return true;
      }
      if (stored.item) holdUp(stored);
      Object.assign(entry, { state: "offline", message: "Sem conexão: entra assim que ela voltar" });
      await later(retryMs * Math.min(++stored.failures, 3));
      if (!stored.item) lookUp(stored);
      return false;
    }
  }

  function start(stored: Stored) {
    const [before, farBefore] = [waiting.at(-1), waiting.at(-atOnce)];
    waiting.push(stored);
    holdUp(stored);
    stored.done = (async () => {
      do {
        await before?.sent;
        await farBefore?.done;
      } while (known.has(stored.entry.key) && !(await work(stored)));
      waiting.splice(waiting.indexOf(stored), 1);
      stored.send?.();
    })();
  }

  /** `item`: the product, where it was found already. */
  function push(text: string, typed: Typed = {}, item?: Hit) {
    const entry = reactive<Entry>({ ...typed, key: newUuid(), text, nome: text, state: "working", message: "" });
    const stored: Stored = {
      entry,
      item,
      failures: 0,
      refused: [...known.values()].filter((other) => other.entry.state === "stuck"),
    };
    entries.value.push(entry);
    known.set(entry.key, stored);
    keep();
    if (!item) lookUp(stored);
    start(stored);
  }

  /** Enters again what a reload interrupted; `before` runs ahead of each entry. */
  function resume(before: (typed: Typed) => void) {
    const entering = left;
    left = [];
    for (const { text, typed, item } of entering) {
      before(typed);
      push(text, { ...typed, isComplete: typed.isComplete || Boolean(item) }, item);
    }
  }

  // Leaving the screen drops what has not arrived. A reload does not run this, and keeps it.
  onScopeDispose(() => {
    left = [];
    known.clear();
    entries.value = [];
    keep();
  }, true);

  /** An item that was found keeps its line's id: if it did get into the document, it does not enter twice. */
  function retry(entry: Entry) {
    const stored = known.get(entry.key);
    if (!stored || entry.state !== "stuck") return;
    Object.assign(entry, { state: "working", message: "", isAsked: true });
    if (!stored.item) lookUp(stored);
    start(stored);
  }

  /** Resolves once what is on its way now has arrived, whatever is scanned meanwhile. */
  const passed = async () => void (await Promise.all(waiting.map(({ done }) => done)));

  /** Resolves once nothing is on its way. What waits for the user stays. */
  async function idle(): Promise<void> {
    while (waiting.length) await passed();
  }

  const stuck = computed(() => entries.value.filter(({ state }) => state === "stuck"));
  return { entries, stuck, push, resume, retry, remove, idle, passed };
}
