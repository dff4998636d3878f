/** The outbox: this gateway sends no e-mails or other messages, but stores them and shows them on a page, where their links work. */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { Content } from "./content.ts";
import type { Context } from "./context.ts";
import { forbidden, notFound } from "./errors.ts";
import { clientSettings, definePage, demoPage, escapeHtml } from "./pages.ts";
import { newId } from "./records.ts";
import { path } from "./rules.ts";
import type { Store } from "./store.ts";

export interface Mail {
  /** The sender; missing: the one set by the company. */
  from?: string;
  /** The address for replies; missing: the sender. */
  replyTo?: string;
  /** The channel; missing: e-mail. */
  channel?: string;
  to: string;
  subject: string;
  /** Plain text; an empty line starts a paragraph. */
  text: string;
  /** The body of an e-mail written by people, in place of `text`. */
  html?: string;
  /** The button below the text; `path` is an address of the client, such as "/convite?id=…". */
  action?: { text: string; path: string };
  /** A code that the reader types somewhere else. */
  code?: string;
  /** Files that go along. */
  files?: MailFile[];
}

export interface MailFile {
  name: string;
  contentType: string;
  content: Uint8Array;
}

const MAIL = "gateway.Mail";
const KEPT = 200;
export const OUTBOX_PATH = "/caixa-de-saida";

type KeptFile = Record<"id" | "name" | "contentType", string>;

interface SentMail extends Omit<Mail, "files"> {
  sentAt: string;
  files?: KeptFile[];
}

export const unsent: Mail[] = [];

/**
 * A name for use in mails, cut at the first character that no name has: people type it themselves, and could send texts or
 * links to others in the company's name.
 */
export const calledName = (name = ""): string =>
  /^(?:[\p{L}\p{M}'’& -]|\.(?=\s|$))*/u.exec(name.trim())![0].trim().slice(0, 80);

/** The greeting of a mail; a name that is none, such as a number, is left out. */
export const greeting = (name?: string): string => (calledName(name) ? `Olá, ${calledName(name)}` : "Olá");
/** The greeting with the first name only, for customers of the shop. */
export const shortGreeting = (name?: string): string => greeting(calledName(name).split(" ")[0]);

const fileOf = (id: string) => `mail/${id}`;

function keepFile(store: Store, { name, contentType, content }: MailFile): KeptFile {
  const id = newId();
  store.files.write(fileOf(id), content);
  return { id, name, contentType };
}

/** The sender from the company's settings: "Loja Azul <contato@loja.example>". */
function senderOf({ store, caller: { orgId = "" } }: Context): string {
  const { smtp } = (store.get(ConfigSchema.typeName, orgId, orgId)?.data ?? {}) as ConfigJson;
  const [name, address] = [smtp?.senderName, smtp?.senderEmail].map((text) => text?.replace(/[\s<>"]+/g, " ").trim());
  return [name, address && `<${address}>`].filter(Boolean).join(" ");
}

/** Stores mails in the outbox. In a read-only thread they are passed to the gateway (`readers.ts`). */
export function sendMail(context: Context, ...given: Mail[]): void {
  const { store } = context;
  const from = senderOf(context);
  // Mails with codes come from the system, whatever sender the company has set.
  const mails = given.map((mail) =>
    from && !mail.from && !mail.code && (mail.channel ?? "E-mail") === "E-mail" ? { ...mail, from } : mail,
  );
  if (store.readOnly) return void unsent.push(...mails);
  store.transaction(() => {
    const kept = mails
      .slice(-KEPT)
      .map(({ files, ...mail }) => ({ ...mail, ...(files && { files: files.map((file) => keepFile(store, file)) }) }));
    const sentAt = new Date().toISOString();
    for (const mail of kept) store.put(MAIL, "", { id: newId(), data: { ...mail, sentAt } });
    for (const { id, data } of store.older(MAIL, "", KEPT)) {
      store.remove(MAIL, "", id);
      for (const file of (data as unknown as SentMail).files ?? []) store.files.remove(fileOf(file.id));
    }
  });
}

// Files of mails, which a browser loads without a session. Only the outbox page, visible on this machine alone, knows their ids.
path(
  "GET",
  "/outbox-files/{id}",
  ({ id }, { store }) => {
    const file = allMails(store)
      .flatMap(({ files = [] }) => files)
      .find((entry) => entry.id === id);
    const content = file && store.files.read(fileOf(file.id));
    if (!content) throw notFound("Arquivo não encontrado.");
    return new Content(content, file.contentType, file.name);
  },
  { public: true },
);

/** The messages to an address, newest first. */
export const mailsTo = (store: Store, to: string): SentMail[] => allMails(store).filter((mail) => mail.to === to);

const allMails = (store: Store) => (store.live(MAIL, "") as unknown as SentMail[]).toReversed();

const style = `
  time, .to { color: var(--muted); font-size: 13px; }
  article { margin-top: 16px; padding: 20px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); }
  article h2 { margin: 4px 0 12px; font-size: 17px; }
  article p { white-space: pre-line; overflow-wrap: anywhere; }
  .code { font: 600 26px/1 ui-monospace, monospace; letter-spacing: 0.2em; }
  article iframe { width: 100%; height: 240px; border: 0; border-radius: 6px; background: #fff; color-scheme: light; }
  a { color: var(--accent); }
  .action { display: inline-block; padding: 10px 18px; border-radius: 6px; background: var(--accent); color: var(--on); font-weight: 500; text-decoration: none; }
`;

const moment = new Intl.DateTimeFormat("pt-BR", { dateStyle: "short", timeStyle: "medium" });

function article({
  channel = "E-mail",
  from,
  replyTo,
  to,
  subject,
  text,
  html,
  action,
  code,
  files = [],
  sentAt,
}: SentMail): string {
  const paragraphs = text.split(/\n{2,}/).map((paragraph) => `<p>${escapeHtml(paragraph)}</p>`);
  return `<article>
    <time datetime="${sentAt}">${moment.format(new Date(sentAt))}</time>
    <span class="to">${escapeHtml(channel)}${from ? ` de ${escapeHtml(from)}` : ""} para ${escapeHtml(to)}${replyTo ? `, respostas para ${escapeHtml(replyTo)}` : ""}</span>
    ${subject ? `<h2>${escapeHtml(subject)}</h2>` : ""}
    ${html ? `<iframe sandbox="allow-popups allow-popups-to-escape-sandbox" title="Corpo do e-mail" srcdoc="${escapeHtml(`<base target="_blank">${html}`)}"></iframe>` : paragraphs.join("")}
    ${code ? `<p class="code">${escapeHtml(code)}</p>` : ""}
    ${files.map(({ id, name }) => `<p>Anexo: <a href="/api/outbox-files/${id}">${escapeHtml(name)}</a></p>`).join("")}
    ${action ? `<a class="action" href="${escapeHtml(action.path)}">${escapeHtml(action.text)}</a>` : ""}
  </article>`;
}

definePage(OUTBOX_PATH, (store, { headers }) => {
  // The outbox shows codes and links, so it is refused through a proxy or tunnel.
  if (headers.forwarded || headers["x-forwarded-for"] || headers.via) {
    throw forbidden("As mensagens só aparecem na própria máquina.");
  }
  const mails = allMails(store);
  return demoPage({
    title: "Caixa de saída",
    intro: `Este servidor não envia e-mails nem mensagens: tudo fica aqui, e só esta máquina vê. <a href="">Atualizar</a>`,
    body: mails.length ? mails.map(article).join("") : "<article>Nenhuma mensagem ainda.</article>",
    style,
  });
});

clientSettings.outboxUrl = OUTBOX_PATH;
