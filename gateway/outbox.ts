/**
 * The mail that a real server would send. This one sends none: it keeps each message and shows it on a page, where its
 * links work.
 */
import type { Context } from "./context.ts";
import { forbidden } from "./errors.ts";
import { clientSettings, definePage, escapeHtml } from "./pages.ts";
import { newId } from "./records.ts";
import type { Store } from "./store.ts";

export interface Mail {
  to: string;
  subject: string;
  /** Plain text; an empty line starts a paragraph. */
  text: string;
  /** The button below the text; `path` is an address of the client, such as "/convite?id=…". */
  action?: { text: string; path: string };
  /** A code that the reader types somewhere else. */
  code?: string;
}

const MAIL = "gateway.Mail";
const KEPT = 200;
export const OUTBOX_PATH = "/caixa-de-saida";

interface SentMail extends Mail {
  sentAt: string;
}

export function sendMail({ store }: Context, mail: Mail): void {
  store.transaction(() => {
    store.put(MAIL, "", { id: newId(), data: { ...mail, sentAt: new Date().toISOString() } });
    for (const { id } of store.list(MAIL, "").slice(0, -KEPT)) store.remove(MAIL, "", id);
  });
}

/** The messages to an address, newest first. */
export const mailsTo = (store: Store, to: string): SentMail[] => allMails(store).filter((mail) => mail.to === to);

const allMails = (store: Store) => (store.live(MAIL, "") as unknown as SentMail[]).toReversed();

const style = `
  :root { color-scheme: light dark; --line: #d5dce3; --muted: #566370; --accent: #0f766e; --on: #fff; --card: #fff; --page: #f3f5f7; }
  @media (prefers-color-scheme: dark) {
    :root { --line: #2c3946; --muted: #a3b1bf; --accent: #3ac7b4; --on: #06211f; --card: #18212b; --page: #10161d; }
  }
  body { max-width: 640px; margin: 0 auto; padding: 32px 16px; background: var(--page); font: 15px/1.5 system-ui, sans-serif; }
  h1 { margin: 0; font-size: 20px; }
  header p, time, .to { color: var(--muted); font-size: 13px; }
  article { margin-top: 16px; padding: 20px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); }
  article h2 { margin: 4px 0 12px; font-size: 17px; }
  article p { white-space: pre-line; overflow-wrap: anywhere; }
  .code { font: 600 26px/1 ui-monospace, monospace; letter-spacing: 0.2em; }
  a { color: var(--accent); }
  .action { display: inline-block; padding: 10px 18px; border-radius: 6px; background: var(--accent); color: var(--on); font-weight: 500; text-decoration: none; }
`;

const moment = new Intl.DateTimeFormat("pt-BR", { dateStyle: "short", timeStyle: "medium" });

function article({ to, subject, text, action, code, sentAt }: SentMail): string {
  const paragraphs = text.split(/\n{2,}/).map((paragraph) => `<p>${escapeHtml(paragraph)}</p>`);
  return `<article>
    <time datetime="${sentAt}">${moment.format(new Date(sentAt))}</time>
    <span class="to">para ${escapeHtml(to)}</span>
    <h2>${escapeHtml(subject)}</h2>
    ${paragraphs.join("")}
    ${code ? `<p class="code">${escapeHtml(code)}</p>` : ""}
    ${action ? `<a class="action" href="${escapeHtml(action.path)}">${escapeHtml(action.text)}</a>` : ""}
  </article>`;
}

definePage(OUTBOX_PATH, (store, { headers }) => {
  // Codes and links stand here in the clear, so they stay on the machine even when a proxy or tunnel leads to it.
  if (headers.forwarded || headers["x-forwarded-for"] || headers.via) throw forbidden("Os e-mails só aparecem na própria máquina.");
  const mails = allMails(store);
  return {
    type: "text/html",
    body: `<!doctype html>
<html lang="pt-BR">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>E-mails · Orbiva</title><style>${style}</style></head>
<body>
  <header>
    <h1>E-mails</h1>
    <p>Este servidor não envia e-mails: eles ficam aqui, e só esta máquina os vê. <a href="">Atualizar</a></p>
  </header>
  ${mails.length ? mails.map(article).join("") : "<article>Nenhum e-mail ainda.</article>"}
</body>
</html>`,
  };
});

clientSettings.outboxUrl = OUTBOX_PATH;
