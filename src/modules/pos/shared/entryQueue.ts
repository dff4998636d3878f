/**
 * What was scanned, in the order in which it was scanned. Each entry is looked up at once and is sent to the document after
 * the one before it; at the till without waiting for its answer, so that a slow line holds up nobody. Equal ones are never
 * merged, and none leaves before it is in the document or somebody has taken it out. Without a connection the queue waits
 * and goes on by itself.
 */
import { computed, reactive, ref } from "vue";
import { $alert } from "@/core/dialogs";
import { fromCents, lineTotal } from "@/core/money/money";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { newUuid } from "@/core/services/records";
import type { Hit } from "./itemLookup";

export interface Typed {
  quantidade?: number;
  valorUnitario?: number;
  total?: number;
  /** The user asked for it again, so he is there to answer what it still needs. */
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
  find: () => Promise<Hit[]>;
  hits: Promise<Hit[]>;
  /** Keeps its line's id through every try. */
  item?: Hit;
  /** It is on its way to the document, so the next one may follow. */
  sent?: Promise<void>;
  send?: () => void;
  /** It is in the document, or waits for the user. */
  done?: Promise<void>;
  /** How often the connection has failed it. */
  failures: number;
}

interface QueueOptions {
  find: (text: string) => Promise<Hit[]>;
  /** Resolves when the item is in the document, or was handed to the user. */
  take: (hit: Hit, typed: Typed) => Promise<unknown>;
  onStuck?: (entry: Entry) => void;
  /** So many may be on their way to the document, where that can take them so. */
  atOnce?: number;
  /** Pause after the first lost answer; later ones take up to three times as long. */
  retryMs?: number;
}

const later = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const isOffline = (failure: unknown) => hasErrorCode(failure, "NO_RESPONSE");

/** Of an entry widget: what is on its way, and what waits for the user. */
export interface Arrivals {
  idle: () => Promise<void>;
  passed: () => Promise<void>;
  stuck: readonly unknown[];
}

/**
 * What was entered last belongs to the document too, so it arrives before anything is paid. `upToNow` waits for nothing that
 * is entered meanwhile. What waits for the user is told, and stops what he was about to do.
 */
export async function allEntered(entry: Arrivals | null | undefined, upToNow = false): Promise<boolean> {
  await (upToNow ? entry?.passed() : entry?.idle());
  const stuck = entry?.stuck.length ?? 0;
  if (!stuck) return true;
  const text = stuck === 1 ? "Um item lido não entrou no documento. Complete-o ou tire-o antes de continuar." : `${stuck} itens lidos não entraram no documento. Complete-os ou tire-os antes de continuar.`;
  await $alert({ title: "Itens pendentes", text, icon: "warning" });
  return false;
}

export function useEntryQueue({ find, take, onStuck, atOnce = 1, retryMs = 500 }: QueueOptions) {
  const entries = ref<Entry[]>([]);
  const waiting: Stored[] = [];
  const stuckOnes = new Map<string, Stored>();

  const lookUp = (search: () => Promise<Hit[]>) => {
    const hits = search();
    // It is read in its turn; until then nobody listens.
    hits.catch(() => undefined);
    return hits;
  };

  function remove(entry: Entry) {
    stuckOnes.delete(entry.key);
    entries.value = entries.value.filter(({ key }) => key !== entry.key);
  }

  function stop(stored: Stored, message: string) {
    Object.assign(stored.entry, { state: "stuck", message });
    stuckOnes.set(stored.entry.key, stored);
    onStuck?.(stored.entry);
  }

  /** Those behind it wait until it is sent, or sent again. */
  const holdUp = (stored: Stored) => void (stored.sent = new Promise((resolve) => (stored.send = resolve)));

  /** True once the entry is done with, false to try again. */
  async function work(stored: Stored): Promise<boolean> {
    const { entry } = stored;
    try {
      if (!stored.item) {
        const hits = await stored.hits;
        if (hits.length !== 1) {
          stop(stored, hits.length ? "Há vários parecidos, e nenhum com este código" : "Não encontrado");
          return true;
        }
        stored.item = { ...hits[0]! };
      }
      entry.nome = stored.item.nome;
      entry.valor = entry.total ?? fromCents(lineTotal(entry.valorUnitario ?? stored.item.valorUnitario, entry.quantidade ?? stored.item.quantidade ?? 1));
      const taken = take(stored.item, entry);
      stored.send?.();
      await taken;
      remove(entry);
      return true;
    } catch (failure) {
      if (!isOffline(failure)) {
        stop(stored, getErrorMessage(failure));
        return true;
      }
      if (stored.item) holdUp(stored);
      Object.assign(entry, { state: "offline", message: "Sem conexão: entra assim que ela voltar" });
      await later(retryMs * Math.min(++stored.failures, 3));
      if (!stored.item) stored.hits = lookUp(stored.find);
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
      } while (!(await work(stored)));
      waiting.splice(waiting.indexOf(stored), 1);
      stored.send?.();
    })();
  }

  /** `own` finds what no code names, such as a product that was chosen from a picture. */
  function push(text: string, typed: Typed = {}, own: () => Promise<Hit[]> = () => find(text)) {
    const entry = reactive<Entry>({ ...typed, key: newUuid(), text, nome: text, state: "working", message: "" });
    entries.value.push(entry);
    start({ entry, find: own, hits: lookUp(own), failures: 0 });
  }

  /** What had been found keeps its line: if it did get into the document, it does not enter a second time. */
  function retry(entry: Entry) {
    const stored = stuckOnes.get(entry.key);
    if (!stored) return;
    stuckOnes.delete(entry.key);
    Object.assign(entry, { state: "working", message: "", isAsked: true });
    if (!stored.item) stored.hits = lookUp(stored.find);
    start(stored);
  }

  /** Resolves once what is on its way now has arrived, whatever is scanned meanwhile. */
  const passed = async () => void (await Promise.all(waiting.map(({ done }) => done)));

  /** Resolves once nothing is on its way. What waits for the user stays. */
  async function idle(): Promise<void> {
    while (waiting.length) await passed();
  }

  const stuck = computed(() => entries.value.filter(({ state }) => state === "stuck"));
  return { entries, stuck, push, retry, remove, idle, passed };
}
