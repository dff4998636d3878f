/** Webhooks that receive leads, and a page that simulates the providers. */
import { createHash, createHmac, timingSafeEqual } from "node:crypto";
import {
  LeadWebhookSchema,
  LeadWebhookService,
  type LeadWebhookJson,
} from "#schema/crm_leadwebhook/crm_leadwebhook_pb.js";
import { endLink, makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { definePage, demoPage, escapeHtml, publicAddress } from "../../core/pages.ts";
import { changed } from "../../core/registers.ts";
import { path, rule } from "../../core/rules.ts";
import { newId } from "../../core/records.ts";
import { OrgSchema } from "#schema/org/org_pb.js";
import { Context as Company } from "../../core/context.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { readLead, type PostedLead } from "./readLead.ts";
import { addInteraction, openDealsOf } from "./shared/deals.ts";
import { dealForLead, takeLead } from "./shared/leads.ts";
import { pipelines, placeOf } from "./shared/pipelines.ts";
import { whileRunning } from "../../core/starting.ts";

const { method } = LeadWebhookService;
const PURPOSE = "lead";
const webhooks = (context: Context) => context.records(LeadWebhookSchema);

const arrived = defineEvent({
  key: "crm.lead",
  name: "Novo lead",
  description: "Um contato chegou por um site ou anúncio",
  group: "crm",
  hasGroups: true,
  permission: ["crm.deal.consulta", "crm.webhook.consulta"],
});

/**
 * Shared by create and update, so neither stores a webhook whose funnel does not exist. The
 * funnel's name is copied as it is at the time of saving.
 */
function prepared(context: Context, webhook: LeadWebhookJson): LeadWebhookJson {
  const pipeline = pipelines(context).find(webhook.pipelineId ?? "");
  if (!pipeline) throw invalid("Escolha o funil em que os leads entram.", "pipelineId");
  return { ...webhook, name: webhook.name?.trim(), pipelineName: pipeline.name };
}

/**
 * The link carries the webhook's id, which must therefore be known before the address is made, and
 * has no end date: it works until `endLink` ends it.
 */
const newEndpoint = (context: Context, id: string): string =>
  publicAddress(`/api/public/leads/${makeLink(context, PURPOSE, { id }, { days: Infinity })}`);

/** Replaces a webhook's secret address, since former employees may know the old one. */
rule(method.renewAddress, ({ id = "", endpoint = "" }, context) =>
  context.transaction(() => {
    const stored = webhooks(context).get(id);
    // In a retry after a lost answer the address was replaced already.
    if (stored.endpoint !== endpoint) return { webhook: stored };
    // The token is the last segment of the address: `/api/public/leads/abc` gives `abc`. Ending
    // the old link and storing the new address share one transaction, so the webhook is not left
    // with an address that no longer opens.
    endLink(context.store, endpoint.split("/").at(-1)!);
    return { webhook: webhooks(context).update(id, { ...stored, endpoint: newEndpoint(context, id) }) };
  }),
);

/** Creates a webhook with a random address, which is stored in clear text so that it can be copied again. */
rule(method.create, ({ webhook = {} }, context) =>
  context.transaction(() => {
    // The id is chosen here and not by `create`, because the address to be stored already contains
    // it.
    const id = newId();
    const endpoint = newEndpoint(context, id);
    // The address, counters and last arrival come after the spread, so values sent by the caller
    // for them are overridden.
    return {
      webhook: webhooks(context).create(
        {
          ...prepared(context, webhook),
          endpoint,
          hasSecret: Boolean(webhook.secret),
          receivedCount: 0,
          refusedCount: 0,
          lastReceivedAt: undefined,
        },
        id,
      ),
    };
  }),
);
rule(method.update, ({ id, webhook = {}, updateMask }, context) => {
  const key = id || webhook.id || "";
  const stored = webhooks(context).get(key);
  const next = prepared(context, changed(LeadWebhookSchema, stored, webhook, updateMask));
  // Once true, `hasSecret` stays true through updates; a secret added later turns it on.
  return { webhook: webhooks(context).update(key, { ...next, hasSecret: stored.hasSecret || Boolean(next.secret) }) };
});

// --- Posts

const MOST_BYTES = 64 * 1024;
const PER_MINUTE = 60;
const POST = "crm.LeadPost";
/**
 * Holds one entry for each webhook, replaced at every post, so its size grows with the webhooks
 * and not with the leads.
 */
const pace = whileRunning(new Map<string, { minute: number; count: number }>());

/**
 * Counts by clock minute: the 60th post within one passes, the 61st is refused, and the first of
 * the next minute starts again at 1. Refused posts are counted too.
 */
function keepPace(id: string): void {
  const minute = Math.floor(Date.now() / 60_000);
  const last = pace.get(id);
  const count = last?.minute === minute ? last.count + 1 : 1;
  pace.set(id, { minute, count });
  if (count > PER_MINUTE)
    throw new Refusal(429, "TOO_MANY", "Muitos leads em pouco tempo. Tente de novo em um minuto.");
}

/**
 * Takes the hex digest with or without the prefix `sha256=`. The lengths are compared first
 * because `timingSafeEqual` throws on buffers of different length; a missing signature gives 0
 * bytes against 32, and so false.
 */
function isSigned(secret: string, text: string, given = ""): boolean {
  const expected = createHmac("sha256", secret).update(text).digest();
  const signature = Buffer.from(given.trim().replace(/^sha256=/i, ""), "hex");
  return signature.length === expected.length && timingSafeEqual(signature, expected);
}

/** Counts received leads, without a version in the history. */
function count(context: Context, webhook: LeadWebhookJson, isTaken: boolean): void {
  // Read again, since the caller's copy dates from before the lead was entered, and writing that
  // back could undo a newer count.
  const current = webhooks(context).get(webhook.id!);
  const member = isTaken ? "receivedCount" : "refusedCount";
  // An absent counter starts from 0, so the first lead stores 1. A refused post leaves the time of
  // the last arrival as it was.
  const next = {
    ...current,
    [member]: Number(current[member] ?? 0) + 1,
    ...(isTaken && { lastReceivedAt: new Date().toISOString() }),
  };
  webhooks(context).update(webhook.id!, next, { version: false });
}

/** Time for which received leads are remembered, since providers repeat a post for a day or two. Later, the same content is a new lead. */
const TRIES = 3 * 86_400_000;

/** Creates a deal for the lead; if the person has an open one, notes there that he wrote again. */
function enter(context: Context, webhook: LeadWebhookJson, lead: PostedLead): void {
  const { person, untold, contactEmail } = takeLead(context, lead);
  // Contact data that the lead gave but the person's record lacks goes into the deal's text and
  // the notice, so that the seller still sees it.
  const told = untold && `Contato informado, que não está no cadastro: ${untold}`;
  // If the funnel was deleted or has no stages left, use the default one, so that no lead is lost.
  const own = pipelines(context).find(webhook.pipelineId ?? "");
  // A funnel without stages is treated like a missing one, as a deal needs a stage to stand in.
  const { pipeline } = placeOf(context, own?.stages?.length ? own.id : "");
  // The title is the company, else the name in the lead, else the name of the person on record.
  const isNew = dealForLead(context, person, {
    pipelineId: pipeline.id,
    title: lead.companyName || lead.name || person.name,
    content: [lead.message, told].filter(Boolean).join("\n\n"),
    campaignName: lead.campaign,
    contactEmail,
  });
  // Looked up after `dealForLead`, so that a deal just created is found too and the notice can
  // link to it. If the person has no open deal in this funnel, the notice leads to the list
  // instead.
  const deal = openDealsOf(context, person.id!).find(({ dealData }) => dealData?.pipelineId === pipeline.id);
  // A new deal already holds the message as its content; only an older one gets it as an internal
  // interaction.
  if (!isNew && deal) {
    const content = [`Novo contato por ${webhook.name}`, lead.message, told].filter(Boolean).join("\n\n");
    addInteraction(context, deal.id!, { content, isInternal: true });
  }
  notify(context, {
    event: arrived,
    title: isNew ? `Novo lead: ${person.name}` : `${person.name} fez um novo contato`,
    body: [webhook.name, told].filter(Boolean).join(". "),
    actionUrl: deal ? `/oportunidades?id=${deal.id}` : "/oportunidades",
  });
}

path(
  "POST",
  "/public/leads/{token}",
  ({ token, ...body }, { store, caller }) => {
    // The token alone decides which company and webhook the post belongs to: the route is public
    // and has no user.
    const { context, data } = openLink<{ id: string }>(store, PURPOSE, String(token));
    const webhook = webhooks(context).find(data.id);
    if (!webhook?.active) throw new Refusal(410, "GONE", "Este endereço não recebe mais leads.");
    // Stands before the signature check, so that posts with a wrong signature use up the minute's
    // allowance as well.
    keepPace(data.id);
    // A signature covers the text exactly as it was sent. Serializing the parsed body again may
    // change spaces or escapes, so that is only the fallback where no raw body is at hand.
    const text = caller.rawBody ?? JSON.stringify(body);
    if (text.length > MOST_BYTES) throw new Refusal(413, "TOO_LARGE", "O lead é grande demais.");
    if (webhook.secret && !isSigned(webhook.secret, text, caller.signature)) {
      // Counted outside a transaction, so that the count stays although the next line throws.
      count(context, webhook, false);
      throw new Refusal(401, "BAD_SIGNATURE", "A assinatura deste envio não confere.");
    }
    const lead = readLead(body);
    // The idempotency key of a post: the provider's id, else a digest of the content.
    const key = `${webhook.id}|${lead.id || createHash("sha256").update(text).digest("base64url")}`;
    try {
      // Lookup, deal, key and count belong together. If entering the lead fails, its key is not
      // kept either, and the provider's next try is not mistaken for a duplicate.
      return context.transaction(() => {
        const known = store.get(POST, context.orgId, key);
        // A post with a provider's id stays a duplicate for as long as its key is stored. Without
        // an id the same text counts as one for three days, 259,200,000 ms; on the fourth it makes
        // a new lead, and the stored time is replaced.
        if (known && (lead.id || Date.now() - Date.parse(String(known.data.at)) < TRIES))
          return { received: true, duplicate: true };
        enter(context, webhook, lead);
        store.put(POST, context.orgId, { id: key, data: { at: new Date().toISOString() } });
        count(context, webhook, true);
        return { received: true, duplicate: false };
      });
    } catch (failure) {
      // The refusal is counted here because a count within the transaction would be undone with
      // it. Other failures are passed on without being counted.
      if (failure instanceof Refusal) count(context, webhook, false);
      throw failure;
    }
  },
  { public: true },
);

// --- The providers, as this machine plays them

const style = `
  form { margin-top: 16px; padding: 16px 20px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); }
  label { display: block; margin-top: 8px; font-size: 13px; color: var(--muted); }
  select, input { box-sizing: border-box; width: 100%; margin-top: 4px; padding: 8px; border: 1px solid var(--line); border-radius: 6px; background: var(--page); color: CanvasText; font: 15px system-ui; }
  button { margin: 12px 8px 0 0; padding: 8px 14px; border: 0; border-radius: 6px; background: var(--accent); color: var(--on); font: 15px system-ui; cursor: pointer; }
  output { display: block; min-height: 20px; margin-top: 12px; font-size: 13px; }
`;
/**
 * Runs in the browser. `last` keeps the posted text, so "again" sends the same `lead_id` and gets
 * the answer for duplicates, while the other buttons make a new id. The wrong signature has the
 * proper length and fails only in the comparison, and only where the webhook has a secret. Just
 * the path of the address is used, so the post goes to the host that serves the page.
 */
const script = `
  const form = document.querySelector("form");
  let last;
  const hex = (bytes) => [...new Uint8Array(bytes)].map((byte) => byte.toString(16).padStart(2, "0")).join("");
  async function send(kind) {
    if (kind !== "again" || !last) last = JSON.stringify({ lead_id: crypto.randomUUID(), name: form.name.value, email: form.email.value, phone: form.phone.value, campaign: "Página de testes" });
    const headers = { "Content-Type": "application/json" };
    if (kind === "wrong") headers["X-Signature"] = "sha256=" + "0".repeat(64);
    else if (form.secret.value) {
      const key = await crypto.subtle.importKey("raw", new TextEncoder().encode(form.secret.value), { name: "HMAC", hash: "SHA-256" }, false, ["sign"]);
      headers["X-Signature"] = "sha256=" + hex(await crypto.subtle.sign("HMAC", key, new TextEncoder().encode(last)));
    }
    const answer = await fetch(new URL(form.address.value).pathname, { method: "POST", headers, body: last });
    const said = await answer.json();
    form.querySelector("output").textContent = answer.ok ? (said.duplicate ? "Já tinha chegado: nada foi criado de novo." : "Lead recebido.") : said.message;
  }
  for (const button of form.querySelectorAll("button")) button.addEventListener("click", (event) => { event.preventDefault(); send(button.value).catch((error) => { form.querySelector("output").textContent = error.message; }); });
`;

// Collects the webhooks of all companies, each read through a context of its own without a user.
// Names and addresses are escaped because they are put into the markup as text.
definePage("/leads", (store) => {
  const options = store.list(OrgSchema.typeName, "").flatMap(({ id: orgId }) =>
    webhooks(new Company(store, { orgId }))
      .list()
      .map(({ name = "", endpoint = "" }) => `<option value="${escapeHtml(endpoint)}">${escapeHtml(name)}</option>`),
  );
  const body = options.length
    ? `<form>
        <label>Endereço <select name="address">${options.join("")}</select></label>
        <label>Nome <input name="name" value="Bruna Teste"></label>
        <label>E-mail <input name="email" value="bruna@abre.example"></label>
        <label>Telefone <input name="phone" value="31988776655"></label>
        <label>Segredo da assinatura, se houver <input name="secret"></label>
        <button value="new">Novo lead</button><button value="again">O mesmo de novo</button><button value="wrong">Assinatura errada</button>
        <output role="status"></output>
      </form>`
    : "<p>Nenhum endereço ainda. Crie um em CRM, Entrada de leads.</p>";
  return demoPage({
    title: "Leads de fora",
    intro: "Esta página faz o papel de sites e anúncios que enviam contatos. Só esta máquina a vê.",
    body,
    style,
    script,
  });
});

/** For sample data: a webhook with its counters. */
export const madeWebhook = (context: Context, webhook: LeadWebhookJson): LeadWebhookJson => {
  // Skips `prepared`, so the funnel is not checked and the counters are stored as given; only the
  // address is replaced by a working one.
  const id = newId();
  return webhooks(context).create({ ...webhook, endpoint: newEndpoint(context, id) }, id);
};
