/** Simulates Meta's approval of templates for official WhatsApp accounts. */
import {
  IntegrationSchema,
  type IntegrationJson,
  type WhatsAppTemplateJson,
} from "#schema/integrations/integrations_pb.js";
import {
  MessageTemplateSchema,
  type MessageTemplateJson,
  type MetaTemplateJson,
  type WhatsAppOfficialJson,
} from "#schema/message_template/message_template_pb.js";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { newId } from "../../../core/records.ts";
import { isWorking } from "./sending.ts";

/**
 * Store kind of the records that keep and keepOf read and write, one per account id within a
 * company.
 */
const KIND = "gateway.MetaTemplates";

/** Milliseconds until a template is approved, long enough to see it under review. */
const REVIEW = 8000;
/**
 * Matches a text that begins with "{{" or ends with "}}", ignoring outer spaces. "{{1}}, chegou!"
 * matches, while "Olá, {{1}}!" does not, because a sign follows the variable.
 */
const OUTER_VARIABLE = /^\s*\{\{|\}\}\s*$/;
export const REFUSED = "O texto não pode começar nem terminar com uma variável.";

/** Meta's decision about a text, by the time since it was submitted. */
export function reviewOf(text = "", sentAt = 0): "PENDING" | "APPROVED" | "REJECTED" {
  // No timer runs: the status is worked out anew at each reading. A missing time counts as 0, and
  // an unreadable one gives NaN, whose comparison is false; both are therefore decided at once.
  if (Date.now() - sentAt < REVIEW) return "PENDING";
  return OUTER_VARIABLE.test(text) ? "REJECTED" : "APPROVED";
}

export type AccountTemplate = WhatsAppTemplateJson & Pick<MetaTemplateJson, "buttonDetails">;

/** Templates that every account has from the start. */
const earlier: AccountTemplate[] = [
  {
    id: "meta-1001",
    name: "pedido_pronto_retirada",
    category: "UTILITY",
    language: "pt_BR",
    status: "APPROVED",
    body: "Olá, {{1}}! O pedido {{2}} está pronto para retirada. Esperamos você.",
    buttonDetails: [{ text: "Falar com a loja" }, { text: "Ver pedido", hasParameter: true }],
  },
  {
    id: "meta-1002",
    name: "cobranca_lembrete",
    category: "UTILITY",
    language: "pt_BR",
    status: "APPROVED",
    body: "Olá, {{1}}! Sua parcela de {{2}} vence em {{3}}. Pague pelo botão abaixo.",
    buttonDetails: [{ text: "Pagar agora", hasParameter: true }],
  },
  {
    id: "meta-1003",
    name: "aviso_promocao",
    category: "MARKETING",
    language: "pt_BR",
    status: "PAUSED",
    body: "Olá, {{1}}! Temos novidades na loja esta semana.",
    buttonDetails: [],
  },
  {
    id: "meta-1004",
    name: "horario_lembrete",
    category: "UTILITY",
    language: "pt_BR",
    status: "PENDING",
    body: "Seu horário é dia {{1}}, às {{2}}. Até lá!",
    buttonDetails: [],
  },
];

/**
 * An account without a business id stands for itself, so it shares templates with no other account
 * by accident of an empty value.
 */
const businessOf = (account: IntegrationJson) => account.connectionFieldValues?.business_account_id || account.id;

/** The business account at Meta of a sending account, which may have been deleted, and connected anew. */
function businessAt(context: Context, id = ""): string | undefined {
  if (!id) return undefined;
  const accounts = context.records(IntegrationSchema);
  // Looks among the hidden records too, so that a text submitted by a deleted account still leads
  // to its business account.
  const account = accounts.find(id) ?? (accounts.hidden({ ids: [id] })[0]?.data as IntegrationJson | undefined);
  return account && businessOf(account);
}

/**
 * The company's accounts that have a template: those of the same business account as the one that submitted it. The first
 * is the one to send by.
 */
export function accountsWith(context: Context, { integrationIds: [id] = [] }: WhatsAppOfficialJson): string[] {
  // Only the first integration id, the submitting account, decides the business. Without it, or
  // when its record cannot be found, the result is empty.
  const business = businessAt(context, id);
  if (!id || !business) return [];
  // Working outweighs being the default: a working default ranks 3, another working account 2, an
  // idle default 1 and the rest 0. Equal ranks keep the order of the list.
  const rank = (one: IntegrationJson) => (isWorking(one) ? 2 : 0) + (one.isDefault ? 1 : 0);
  const ids = context
    .records(IntegrationSchema)
    .list({ match: { channel: "CHANNEL_WHATSAPP_OFFICIAL" } })
    .filter((one) => businessOf(one) === business)
    .toSorted((a, b) => rank(b) - rank(a))
    .map((one) => one.id!);
  // When no listed account shares the business, the submitting id is still returned, so the caller
  // has an account to name.
  return ids.length ? ids : [id];
}

/**
 * What is stored per account: templates submitted through sendToMeta, with their time of
 * submission, and names deleted since.
 */
interface Kept {
  made: (AccountTemplate & { sentAt: number })[];
  deleted: string[];
}

/**
 * The empty lists come first, so an account with no record yet, or with a partial one, still
 * yields both arrays.
 */
const keptOf = ({ store, orgId }: Context, account: string): Kept => ({
  made: [],
  deleted: [],
  ...(store.get(KIND, orgId, account)?.data as unknown as Partial<Kept> | undefined),
});
const keep = ({ store, orgId }: Context, account: string, kept: Kept): void =>
  store.put(KIND, orgId, { id: account, data: kept as unknown as JsonObject });

/** The company's texts that have this account's approval, or wait for it. */
export function textsAt(context: Context, account: string): MessageTemplateJson[] {
  const business = businessAt(context, account);
  // A text whose submitting account cannot be resolved counts as belonging here, because the
  // fallback compares the business with itself.
  const isHere = ({ integrationIds: [id] = [] }: WhatsAppOfficialJson) =>
    (businessAt(context, id) ?? business) === business;
  return context
    .records(MessageTemplateSchema)
    .list()
    .filter(({ whatsappOfficial: state }) => state?.name && isHere(state));
}

/** All templates of an account, including those submitted by the company. */
export function accountTemplates(context: Context, account: string): AccountTemplate[] {
  // Joins three sources: templates submitted directly, the company's texts, and the ready-made
  // ones not deleted. Statuses of the first two are computed on reading, so nothing has to be
  // written when the waiting time ends.
  const { made, deleted } = keptOf(context, account);
  // A text with neither a status nor an approved version was not submitted or has been withdrawn.
  // deleteAtMeta clears both fields, which makes the text drop out here.
  const sent = textsAt(context, account)
    .filter(({ whatsappOfficial: state }) => (state!.status || state!.approvedContent) && !state!.metaId)
    .map(({ id, content, whatsappOfficial: meta = {} as WhatsAppOfficialJson }): AccountTemplate => {
      // The stored status may stay PENDING after the wait is over, so the current decision comes
      // from the submission time.
      const now = meta.status === "PENDING" ? reviewOf(content, Date.parse(meta.submittedAt ?? "")) : meta.status;
      // While a changed text waits or is rejected, the formerly approved one stays in force. With
      // approvedContent "A" and a pending content "B", the result is APPROVED with body "A"; once
      // "B" passes, its own body is shown.
      const former = now === "APPROVED" ? "" : meta.approvedContent;
      const status = former ? "APPROVED" : now;
      return {
        id: `modelo-${id}`,
        name: meta.name,
        category: "UTILITY",
        language: meta.language,
        status,
        body: former || content,
        buttonDetails: [],
      };
    });
  // Drops sentAt from the result and marks buttons whose address contains "{{" as needing a
  // parameter.
  const own = made.map(({ sentAt, ...template }): AccountTemplate => ({
    ...template,
    status: reviewOf(template.body, sentAt),
    buttonDetails: (template.buttons ?? []).map(({ text, url = "" }) => ({ text, hasParameter: url.includes("{{") })),
  }));
  return [...own, ...sent, ...earlier.filter(({ name = "" }) => !deleted.includes(name))];
}

/** Approved templates, with the company's names for them. */
export function approvedTemplates(context: Context, account: string): (AccountTemplate & { title: string })[] {
  // Maps the name at Meta to the company's own name. Templates without one get a readable title
  // below: "pedido_pronto_retirada" becomes "Pedido pronto retirada".
  const names = new Map(
    textsAt(context, account).map(({ name = "", whatsappOfficial }) => [whatsappOfficial?.name, name]),
  );
  return accountTemplates(context, account)
    .filter(({ status }) => status === "APPROVED")
    .map((template) => ({
      ...template,
      title:
        names.get(template.name) || template.name!.replaceAll("_", " ").replace(/^./, (letter) => letter.toUpperCase()),
    }));
}

export function sendToMeta(context: Context, account: string, template: WhatsAppTemplateJson): AccountTemplate {
  const { name = "", body = "", category, language } = template;
  if (!/^[a-z\d_]+$/.test(name))
    throw invalid("O nome do modelo usa somente letras minúsculas, números e sublinhados.", "template.name");
  if (!body.trim()) throw invalid("Escreva o texto do modelo.", "template.body");
  // Names must be unique across all three sources, whatever the status, since deletion and titles
  // go by name. A deleted name may be used again, because the deleted list hides just the
  // ready-made templates.
  if (accountTemplates(context, account).some((other) => other.name === name))
    throw invalid(`Já existe um modelo com o nome "${name}".`, "template.name");
  const kept = keptOf(context, account);
  const made = {
    ...template,
    id: newId(),
    category: category || "UTILITY",
    language: language || "pt_BR",
    sentAt: Date.now(),
  };
  keep(context, account, { ...kept, made: [made, ...kept.made] });
  // Reads the template back instead of returning made, so that the caller gets the computed
  // status, PENDING at first, and no sentAt.
  return accountTemplates(context, account).find(({ id }) => id === made.id)!;
}

/** Deletes a template at Meta; the company's text stays, but has to be approved again. */
export function deleteAtMeta(context: Context, account: string, name: string): void {
  if (!accountTemplates(context, account).some((template) => template.name === name))
    throw notFound("Este modelo já foi excluído.");
  // One transaction covers the account's record and the company's texts, so that a failure between
  // them cannot leave a template deleted in one place and approved in the other.
  context.transaction(() => {
    const { made, deleted } = keptOf(context, account);
    // Submitted templates are removed outright, while ready-made ones live in code and can only be
    // hidden by name. The set keeps a name from being listed twice.
    keep(context, account, {
      made: made.filter((template) => template.name !== name),
      deleted: [...new Set([...deleted, name])],
    });
    const records = context.records(MessageTemplateSchema);
    // The name and integrationIds stay in the record, so textsAt still finds the text for this
    // account. It stops being the default, since its approval is gone.
    for (const template of textsAt(context, account).filter(({ whatsappOfficial: state }) => state!.name === name)) {
      records.update(template.id!, {
        ...template,
        isDefault: false,
        whatsappOfficial: { ...template.whatsappOfficial, status: "", approved: false, approvedContent: "" },
      });
    }
  });
}
