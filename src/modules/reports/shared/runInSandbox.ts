/** Prints a finished page without showing it. None of its scripts reaches the application. */
import { settings } from "@/core/settings";

interface SandboxOptions {
  /** The page carries scripts that must run before it is printed. */
  comScript?: boolean;
}

/** What the frame says to the page around it. */
const READY = "orbiva:print:ready";
const STARTED = "orbiva:print:started";
const DONE = "orbiva:print:done";

/** Time-out for a page with scripts to open its print dialog. */
const PATIENCE = 60_000;
/** Browsers read title and frame until the print has left them. */
const REST = 1000;

let first: string | undefined;
let borrowed = "";
const titles: symbol[] = [];

/** Browsers offer the page's title as the file's name. Of prints that overlap, the last gives the first title back. */
function borrowTitle(title: string): () => void {
  const mine = Symbol(title);
  if (!titles.length) first = document.title;
  titles.push(mine);
  document.title = borrowed = title;
  return () => {
    titles.splice(titles.indexOf(mine), 1);
    // Another page may have given itself its own title meanwhile.
    if (!titles.length && first !== undefined && document.title === borrowed) document.title = first;
  };
}

function makeFrame(): HTMLIFrameElement {
  const frame = document.createElement("iframe");
  frame.setAttribute("aria-hidden", "true");
  frame.setAttribute("style", "position:fixed;left:-9999px;width:0;height:0;border:0");
  return frame;
}

/** Adds a base address, so that relative addresses of pictures lead to this server. */
const withBase = (html: string) => {
  const base = `<base href="${location.origin}/">`;
  return /<head[^>]*>/i.test(html)
    ? html.replace(/<head[^>]*>/i, (head) => head + base)
    : html.replace(/^(\s*<!doctype[^>]*>)?/i, (start) => start + base);
};

const closingScript = (title?: string) => `<script>
${title ? `document.title = ${JSON.stringify(title).replaceAll("<", "\\u003c")};` : ""}
parent.postMessage(${JSON.stringify(STARTED)}, "*");
print();
parent.postMessage(${JSON.stringify(DONE)}, "*");
</script>`;

export function runInSandbox(html: string, title?: string, { comScript = false }: SandboxOptions = {}): Promise<void> {
  return new Promise((resolve) => {
    const frame = makeFrame();
    let giveBack: (() => void) | undefined;
    const finish = () => {
      resolve();
      setTimeout(() => {
        giveBack?.();
        frame.remove();
      }, REST);
    };
    if (comScript) {
      frame.setAttribute("sandbox", "allow-scripts allow-modals");
      // Scripts that fail, or wait for something that never comes, must not keep the caller waiting.
      const patience = setTimeout(stop, PATIENCE);
      const content = html + closingScript(title);
      function stop() {
        clearTimeout(patience);
        removeEventListener("message", listen);
        finish();
      }
      function listen({ source, data }: MessageEvent) {
        if (source !== frame.contentWindow) return;
        if (data === READY) frame.contentWindow!.postMessage({ document: withBase(content) }, "*");
        // An open print dialog may stay open as long as its user likes.
        else if (data === STARTED) clearTimeout(patience);
        else if (data === DONE) stop();
      }
      addEventListener("message", listen);
      // This page forbids scripts inside documents, and what is written into a frame of it inherits that. A page under
      // another host name takes the document instead.
      if (settings.printPageUrl) frame.src = settings.printPageUrl;
      else frame.srcdoc = content;
      if (title) giveBack = borrowTitle(title);
    } else {
      frame.setAttribute("sandbox", "allow-same-origin allow-modals");
      frame.srcdoc = html;
      frame.addEventListener(
        "load",
        () => {
          const inner = frame.contentWindow!;
          if (title) {
            giveBack = borrowTitle(title);
            inner.document.title = title;
          }
          try {
            inner.focus();
            inner.print();
          } finally {
            finish();
          }
        },
        { once: true },
      );
    }
    document.body.append(frame);
  });
}
