/** The window that the chat may have of its own, and how it and the system's tabs hear of each other. */
import { ref, shallowRef } from "vue";

/**
 * What the windows tell each other. The system's tabs act on "aberta", "fechada" and "voltar", the
 * chat's own window on "fechar". Each side passes over the other words, and words of another
 * `org`.
 */
interface WindowWord {
  tipo: "aberta" | "fechada" | "voltar" | "fechar";
  conversationId?: string;
  org: string;
}

const CHANNEL = "orbiva-chat-interno";
/** Hidden pages run their timers once a minute. */
const HEARTBEAT = 20_000;
/**
 * Longer than the minute between two timers of a hidden page, so a window in the background is not
 * taken for closed between two beats.
 */
const HEARTBEAT_TIMEOUT = 70_000;

/**
 * Both are needed: the same path without `janela=1` is the chat inside the system.
 */
export const isPopOut = () =>
  location.pathname === "/chat-interno" && new URLSearchParams(location.search).get("janela") === "1";

export function useChatWindows() {
  const destacadoAberto = ref(false);
  const pedidoDeJanela = shallowRef<{ conversationId: string }>();
  let org = "";
  let words: BroadcastChannel | undefined;
  let lastBeat = 0;
  const ends: (() => void)[] = [];

  /** To the other windows of this browser. */
  const say = (tipo: WindowWord["tipo"], conversationId = "") =>
    words?.postMessage({ tipo, conversationId, org } satisfies WindowWord);

  // Runs in the system's tabs and keeps `destacadoAberto` in step with what the chat's window
  // says.
  function watchPopOutWindow(channel: BroadcastChannel) {
    channel.onmessage = ({ data }: MessageEvent<WindowWord>) => {
      if (data.org !== org) return;
      if (data.tipo === "aberta") {
        lastBeat = Date.now();
        destacadoAberto.value = true;
      } else if (data.tipo === "fechada" || data.tipo === "voltar") {
        destacadoAberto.value = false;
        // Every tab hears the word, but only one in view takes the conversation over.
        if (data.tipo === "voltar" && document.visibilityState === "visible")
          pedidoDeJanela.value = { conversationId: data.conversationId ?? "" };
      }
    };
    // A window that crashed says no "fechada". Its silence is noticed by this clock, 70 to 90
    // seconds after the last beat while the tab is in view.
    const clock = setInterval(() => {
      if (Date.now() - lastBeat > HEARTBEAT_TIMEOUT) destacadoAberto.value = false;
    }, HEARTBEAT);
    ends.push(() => clearInterval(clock));
  }

  function announcePopOutWindow(channel: BroadcastChannel) {
    channel.onmessage = ({ data }: MessageEvent<WindowWord>) => {
      if (data.tipo === "fechar" && data.org === org) window.close();
    };
    // Said at once, so the tabs need not wait 20 seconds for the first beat. A tab opened later
    // learns of the window from the next one.
    say("aberta");
    const clock = setInterval(() => say("aberta"), HEARTBEAT);
    const leave = () => say("fechada");
    addEventListener("pagehide", leave);
    ends.push(() => {
      clearInterval(clock);
      removeEventListener("pagehide", leave);
    });
  }

  function open(company: string) {
    org = company;
    if (!("BroadcastChannel" in globalThis)) return;
    words = new BroadcastChannel(CHANNEL);
    if (isPopOut()) announcePopOutWindow(words);
    else watchPopOutWindow(words);
  }

  // `splice(0)` empties the list while handing it over, so a second call ends nothing twice.
  // Afterwards `say` does nothing until `open` is called again.
  function close() {
    for (const end of ends.splice(0)) end();
    words?.close();
    words = undefined;
    destacadoAberto.value = false;
  }

  return { destacadoAberto, pedidoDeJanela, say, open, close };
}
