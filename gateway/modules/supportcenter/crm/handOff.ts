/**
 * Sends actions to an external CRM. Each has an idempotency key, so that a retry after a lost answer does not repeat it. While the CRM cannot be
 * reached, actions wait in a queue in their order.
 */
import { createHmac } from "node:crypto";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import {
  CrmConfigSchema,
  type CrmConfigJson,
  type CrmContactJson,
  type CrmContextJson,
  type CrmDealJson,
} from "#schema/supportcenter/crm/crm_pb.js";
import { isOperational } from "../../../../src/modules/integrations/shared/integrationEnums.ts";
import { providerLabel } from "../../../../src/modules/integrations/shared/catalog.ts";
import { Context } from "../../../core/context.ts";
import { NoAnswer } from "../../../core/counterparts.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { publicWeb } from "../../../core/publicWeb.ts";
import { newId } from "../../../core/records.ts";
import { everyMinute, forEachCompany, whileRunning } from "../../../core/starting.ts";
import { keepSettings } from "../../../core/settings.ts";
import { seal, unseal } from "../../../core/vault.ts";
import { connectionsOf } from "../../integrations/shared/connections.ts";
import { addLine, casesOf } from "../cases.ts";
import { visitorsOf } from "../contacts.ts";
import { capabilitiesOf, outsideCrm, READ, type Asked, type Kind } from "./playedCrm.ts";

const CONFIG = "config";
const SECRET = "supportcenter.CrmSecret";
const LINK = "supportcenter.CrmLink";
const REFUSED = "supportcenter.CrmRefused";
const QUEUE = "supportcenter.CrmAction";

export const WEBHOOK = "webhook";
/** How webhooks are called; replaced in tests. */
export const web = { post: publicWeb.post };

// --- Settings

export const storedConfig = (context: Context): CrmConfigJson => ({
  ...context.records(CrmConfigSchema).find(CONFIG),
  hasWebhookSecret: Boolean(sealedOf(context)),
});
/** Earlier versions kept the secret in the settings. */
const sealedOf = ({ store, orgId }: Context) =>
  String((store.get(SECRET, orgId, CONFIG) ?? store.get(CrmConfigSchema.typeName, orgId, CONFIG))?.data.sealed ?? "");
const secretOf = (context: Context): string => {
  const sealed = sealedOf(context);
  return sealed && unseal(context.store, "crm", sealed);
};

export function keepConfig(
  context: Context,
  { webhookSecret, hasWebhookSecret: _, ...config }: CrmConfigJson,
): CrmConfigJson {
  const { store, orgId } = context;
  return context.transaction(() => {
    const before = storedConfig(context);
    const kept = sealedOf(context);
    const { webhookUrl = "" } = keepSettings(context, CrmConfigSchema, CONFIG, config);
    // Keep the secret only if the address stays the same: another one must not learn it.
    const isSameAddress = (before.webhookUrl ?? "") === webhookUrl;
    const sealed = webhookSecret ? seal(store, "crm", webhookSecret) : isSameAddress ? kept : "";
    store.put(SECRET, orgId, { id: CONFIG, data: { sealed } });
    return storedConfig(context);
  });
}

export const nameOf = (provider = ""): string => (provider === WEBHOOK ? "CRM por webhook" : providerLabel(provider));
export const workingConnections = (context: Context, provider: string) =>
  connectionsOf(context, provider).filter(isOperational);

/** Whether the company has a working CRM connection. */
export const isLinked = (
  context: Context,
  { provider = "", integrationId = "", webhookUrl = "" }: CrmConfigJson,
): boolean =>
  provider === WEBHOOK
    ? Boolean(webhookUrl)
    : Boolean(provider) && workingConnections(context, provider).some(({ id }) => id === integrationId);

/** The CRM account to which ids belong: in another one, the same id may mean somebody else. */
const accountOf = ({ provider = "", integrationId = "" }: CrmConfigJson): string => `${provider} ${integrationId}`;

// --- Contacts in the CRM

export function linkOf(context: Context, { id = "", visitorId = "" }: CaseJson): CrmContactJson | undefined {
  const { store, orgId } = context;
  const account = accountOf(storedConfig(context));
  return [id, visitorId]
    .map((key) => store.get(LINK, orgId, key)?.data)
    .find((link) => link && (link.account ?? account) === account)?.contact as CrmContactJson | undefined;
}

/** Contacts of the CRM that a user has rejected as not being this customer. */
const refusedFor = ({ store, orgId }: Context, { id = "", visitorId = "" }: CaseJson): string[] =>
  [id, visitorId].flatMap((key) => (key && (store.get(REFUSED, orgId, key)?.data.ids as string[] | undefined)) || []);

/** Unlinks the contact, and remembers not to link him again automatically. */
export function refuseLink(context: Context, item: CaseJson): void {
  const { store, orgId } = context;
  const contact = linkOf(context, item);
  keepLink(context, item);
  if (!contact?.id) return;
  const ids = [...new Set([...refusedFor(context, item), contact.id])];
  for (const key of [item.id, item.visitorId]) if (key) store.put(REFUSED, orgId, { id: key, data: { ids } });
}

export function keepLink(context: Context, { id = "", visitorId = "" }: CaseJson, contact?: CrmContactJson): void {
  const { store, orgId } = context;
  const config = storedConfig(context);
  const remembers = config.rememberLink ?? true;
  const at = new Date().toISOString();
  for (const key of [id, ...(remembers || !contact ? [visitorId] : [])].filter(Boolean)) {
    if (contact)
      store.put(LINK, orgId, { id: key, data: { contact: contact as JsonObject, account: accountOf(config), at } });
    else if (store.get(LINK, orgId, key)) store.remove(LINK, orgId, key);
  }
}

/** Removes the links of customers and cases that were made since this time, when two customers counted as one. */
export function forgetLinks({ store, orgId }: Context, ids: string[], since: string): void {
  for (const id of ids) if (String(store.get(LINK, orgId, id)?.data.at ?? "") >= since) store.remove(LINK, orgId, id);
}

export interface Action {
  id: string;
  caseId: string;
  kind: Kind;
  data: Record<string, string>;
  at: number;
  /** The CRM account for which the action was made. */
  account?: string;
}

const queueOf = ({ store, orgId }: Context): Action[] =>
  store
    .list(QUEUE, orgId)
    .map(({ data }) => data as unknown as Action)
    .sort((a, b) => a.at - b.at || a.id.localeCompare(b.id));

/** Adapts a queued action to a new CRM account: ids of deals, stages and users of the former one are removed. */
function readdressed(action: Action, account: string): Action {
  if ((action.account ?? account) === account) return action;
  const { dealId: _1, stageId: _2, pipelineId: _3, owner = "", ...data } = action.data;
  return { ...action, data: { ...data, ...(owner.includes("@") && { owner }) } };
}

// --- Calls

async function callWebhook(
  context: Context,
  { webhookUrl = "" }: CrmConfigJson,
  { id, kind, data }: Action,
  secret = secretOf(context),
): Promise<void> {
  const body = Buffer.from(JSON.stringify({ id, type: kind, ...data }));
  const signature: Record<string, string> = secret
    ? { "x-signature": `sha256=${createHmac("sha256", secret).update(body).digest("hex")}` }
    : {};
  // The id of the action is sent as idempotency key, so that a retry does not repeat it.
  const answer = await web
    .post(webhookUrl, { "content-type": "application/json", "idempotency-key": id, ...signature }, body)
    .catch(() => {
      throw new NoAnswer("CRM", "timeout");
    });
  if (answer.status >= 500 || answer.status === 408 || answer.status === 429) throw new NoAnswer("CRM", "down");
  if (answer.status >= 300) throw invalid(`O endereço do CRM respondeu com o erro ${answer.status}.`);
}

export const testWebhook = (context: Context, config: CrmConfigJson): Promise<void> =>
  callWebhook(
    context,
    config,
    { id: newId(), caseId: "", kind: "activity", data: { test: "true" }, at: Date.now() },
    config.webhookSecret || (storedConfig(context).webhookUrl === config.webhookUrl ? secretOf(context) : ""),
  );

async function tell(context: Context, id: string, asked: Asked) {
  const { answer, refused } = await outsideCrm.askOnce(context, id, () => asked);
  if (refused) throw invalid(refused.text);
  return answer!;
}

/** Queries the CRM without changing anything. */
export async function ask(context: Context, what: "find" | "catalog", data: Record<string, string> = {}) {
  const { answer, refused } = await outsideCrm.ask(context, READ, { what, data });
  if (refused) throw invalid(refused.text);
  return answer!;
}

const contactData = (context: Context, item: CaseJson, typed: Record<string, string> = {}): Record<string, string> => {
  const visitor = visitorsOf(context).find(item.visitorId ?? "") ?? {};
  const sources: Record<string, string | undefined> = {
    name: item.visitorName,
    email: item.visitorEmail,
    phone: item.visitorPhone,
    company: item.visitorCompany,
    description: visitor.description,
    city: visitor.city,
    region: visitor.region,
    tags: item.tags?.join(", "),
    title: item.title,
    department: item.departmentName,
  };
  const mapped = (storedConfig(context).fieldMappings ?? []).flatMap(({ source = "", target = "" }) =>
    target && sources[source] ? [[target, sources[source]!]] : [],
  );
  const filled = Object.fromEntries(Object.entries(typed).filter(([, value]) => value));
  return {
    name: sources.name ?? "",
    email: sources.email ?? "",
    phone: sources.phone ?? "",
    ...Object.fromEntries(mapped as [string, string][]),
    ...filled,
  };
};

/** Does one action and stores its results. Call it outside of transactions, since it waits for the CRM. */
async function perform(context: Context, action: Action): Promise<string> {
  const { id, caseId, kind, data } = action;
  const config = storedConfig(context);
  const item = casesOf(context).get(caseId);
  if (config.provider === WEBHOOK) {
    await callWebhook(
      context,
      config,
      kind === "contact" ? { ...action, data: contactData(context, item, data) } : action,
    );
    return "";
  }
  if (kind === "contact") {
    // A colleague has just created him.
    const known = linkOf(context, item)?.id;
    if (known) return known;
    const given = contactData(context, item, data);
    const isOther = refusedFor(context, item).length > 0;
    const made = await tell(context, id, { what: kind, data: { ...given, ...(isOther && { isOther: "true" }) } });
    context.transaction(() =>
      keepLink(context, item, { id: made.id, name: given.name, email: given.email, phone: given.phone }),
    );
    return made.id ?? "";
  }
  let contact = linkOf(context, item) ?? (await findThere(context, item)).contact;
  if (!contact && config.autoCreate === "CRM_AUTO_CREATE_ON_LOG") {
    await perform(context, { ...action, id: `${id}-contato`, kind: "contact", data: {} });
    contact = linkOf(context, item);
  }
  if (!contact) throw invalid("Este cliente ainda não está no CRM. Crie o contato primeiro.");
  return (await tell(context, id, { what: kind, data: { ...data, contactId: contact.id ?? "" } })).id ?? "";
}

const draining = whileRunning(new Map<string, Promise<number>>());

/** Sends the queued actions in their order until the CRM stops answering. Returns how many were sent. */
export function drain(context: Context): Promise<number> {
  const known = draining.get(context.orgId);
  if (known) return known;
  const work = (async () => {
    let sent = 0;
    for (const action of queueOf(context)) {
      const config = storedConfig(context);
      // Stop if the company has disconnected its CRM.
      if (!isLinked(context, config)) break;
      try {
        await perform(context, readdressed(action, accountOf(config)));
        sent++;
      } catch (error) {
        if (error instanceof NoAnswer) break;
        if (!(error instanceof Refusal)) console.error(error);
        const item = casesOf(context).find(action.caseId);
        // Tell a refusal in the conversation: the user no longer waits for the answer.
        if (item)
          addLine(context, item, `O CRM não aceitou o registro que estava na fila: ${(error as Error).message}`);
      }
      context.store.remove(QUEUE, context.orgId, action.id);
    }
    return sent;
  })().finally(() => draining.delete(context.orgId));
  draining.set(context.orgId, work);
  return work;
}

everyMinute((store) => forEachCompany(store, (context) => queueOf(context).length && drain(context)));

const waitingFor = (context: Context, caseId: string) =>
  queueOf(context).filter((action) => action.caseId === caseId).length;

interface Submitted {
  id: string;
  queued: boolean;
}
const lastOf = whileRunning(new Map<string, Promise<Submitted>>());

/**
 * Does an action at once, or queues it behind those that already wait. A repeated call is the same action. Actions for one
 * customer follow each other, so that two colleagues create his contact once.
 */
export function submit(context: Context, item: CaseJson, kind: Kind, data: Record<string, string>): Promise<Submitted> {
  const key = `${context.orgId} ${item.visitorId || item.id}`;
  const work = () => submitNow(context, item, kind, data);
  const own = (lastOf.get(key) ?? Promise.resolve()).then(work, work);
  lastOf.set(key, own);
  return own.finally(() => lastOf.get(key) === own && lastOf.delete(key));
}

async function submitNow(
  context: Context,
  item: CaseJson,
  kind: Kind,
  data: Record<string, string>,
): Promise<Submitted> {
  const config = storedConfig(context);
  if (!isLinked(context, config))
    throw invalid("Nenhum CRM está conectado. Escolha um em Atendimento > Integração com CRM.");
  const { requestId } = context.caller;
  const action: Action = {
    id: requestId ? `${context.user.id}-${requestId}` : newId(),
    caseId: item.id!,
    kind,
    data,
    at: Date.now(),
    account: accountOf(config),
  };
  const system = new Context(context.store, { orgId: context.orgId });
  if (waitingFor(system, item.id!)) await drain(system);
  if (!waitingFor(system, item.id!)) {
    try {
      return { id: await perform(system, action), queued: false };
    } catch (error) {
      if (!(error instanceof NoAnswer)) throw error;
    }
  }
  // Behind the last one, also within the same millisecond.
  const at = Math.max(action.at, (queueOf(system).at(-1)?.at ?? 0) + 1);
  context.store.put(QUEUE, context.orgId, { id: action.id, data: { ...action, at } });
  return { id: "", queued: true };
}

// --- What the console shows of the CRM

const identify: Record<string, (item: CaseJson) => Record<string, string>> = {
  email: ({ visitorEmail = "", visitorEmailVerified }) => ({ email: visitorEmailVerified ? visitorEmail : "" }),
  phone: ({ visitorPhone = "" }) => ({ phone: visitorPhone }),
  name: ({ visitorName = "" }) => ({ name: visitorName.includes(" ") ? visitorName : "" }),
};

const dealsIn = (
  deals: { id: string; title: string; amount: string; pipelineId: string; stageId: string }[] = [],
): CrmDealJson[] => deals.map((deal) => ({ ...deal, amount: Number(deal.amount) || 0 }));

/** Looks for the customer in the CRM by e-mail, telephone or name. A certain match is linked; others are returned as candidates. */
async function findThere(
  context: Context,
  item: CaseJson,
): Promise<{ contact?: CrmContactJson; candidates?: CrmContactJson[]; deals?: CrmDealJson[] }> {
  const { identifyOrder = [], autoLink = true } = storedConfig(context);
  const refused = refusedFor(context, item);
  for (const way of identifyOrder.length ? identifyOrder : Object.keys(identify)) {
    const data = identify[way]?.(item) ?? {};
    if (!Object.values(data).some(Boolean)) continue;
    const { found: all = [], deals } = await ask(context, "find", data);
    const found = all.filter(({ id = "" }) => !refused.includes(id));
    if (!found.length) continue;
    // Don't link by name alone: two people may have the same one.
    if (found.length > 1 || !autoLink || way === "name" || refused.length) return { candidates: found.slice(0, 10) };
    context.transaction(() => keepLink(context, item, found[0]));
    return { contact: found[0], deals: dealsIn(deals) };
  }
  return {};
}

export async function contextOf(context: Context, item: CaseJson): Promise<CrmContextJson> {
  const config = storedConfig(context);
  const {
    provider = "",
    integrationId,
    includeInternalNotes = false,
    logOnResolve = true,
    confirmBeforeLog = true,
    autoCreate,
    departmentPipelines = [],
  } = config;
  if (!isLinked(context, config)) return { state: "" };
  const common: CrmContextJson = {
    capabilities: capabilitiesOf(provider),
    providerName: nameOf(provider),
    integrationId,
    rules: {
      includeInternalNotes,
      logOnResolve,
      confirmBeforeLog,
      createOnLog: autoCreate === "CRM_AUTO_CREATE_ON_LOG",
    },
    waiting: waitingFor(context, item.id!),
    pipelineId: departmentPipelines.find(({ departmentId }) => departmentId === item.departmentId)?.pipelineId,
  };
  if (provider === WEBHOOK) return { ...common, state: "send-only" };
  const known = linkOf(context, item);
  try {
    if (known) {
      const { deals } = await ask(context, "find", { id: known.id ?? "" });
      return { ...common, state: "linked", contact: known, deals: dealsIn(deals) };
    }
    const { contact, candidates, deals } = await findThere(context, item);
    if (contact) return { ...common, state: "linked", contact, deals };
    if (candidates) return { ...common, state: "suggest", candidates };
    return { ...common, state: "none" };
  } catch (error) {
    if (!(error instanceof NoAnswer)) throw error;
    // The CRM does not answer: show the known link; new actions are queued.
    return { ...common, state: known ? "linked" : "offline", contact: known };
  }
}
