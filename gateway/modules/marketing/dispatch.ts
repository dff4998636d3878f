/**
 * Sends campaigns in the background, in small batches and once to each recipient. The progress is stored with the messages,
 * so that a stop of the gateway neither loses nor repeats any.
 */
import { setTimeout as pause } from "node:timers/promises";
import { CampaignSchema, type CampaignJson } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema, type CreativeJson } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema, type ContactJson } from "#schema/marketing/segment/segment_pb.js";
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { countText } from "../../../src/core/format/numbers.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { Context, demandMember } from "../../core/context.ts";
import { forbidden, invalid, Refusal } from "../../core/errors.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { everyMinute, forEachCompany, whileRunning } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { afterDawn, clearQueue, followUp, lookAgain, sendInTurn, stopWithQueue } from "../messages/shared/sending.ts";
import { tellAbroad } from "../messages/shared/writtenToMany.ts";
import { unsubscribePath } from "../privacy/shared/subscriptions.ts";
import { findAudience, leaversOf } from "./audience.ts";
import { composer, demandText, textRevision } from "./content.ts";
import { keep, noted, PLACE, PLAN, settled, tellProgress } from "./counters.ts";

/** Longest time of a batch in milliseconds, and of the pause after it, in which other calls run. */
const TURN = 60;
const REST = 25;
const AT_ONCE = 20;
/** A long text takes as much time as several short ones. */
const SHORT = 4000;

interface Plan {
  userId?: string;
  recipients: ContactJson[];
  /** The text as it was at the start, so that all recipients get the same. */
  creative?: CreativeJson;
}

const failed = defineEvent({
  key: "marketing.campanha.falhou",
  name: "Campanha não enviada",
  description: "Uma campanha programada não pôde sair.",
  group: "marketing",
  permission: "marketing.campanha.consulta",
});

leavesBehind((context, userId) => {
  const count = context
    .records(CampaignSchema)
    .count({ match: { status: "CAMPAIGN_STATUS_SCHEDULED", sentBy: userId } });
  return count ? countText(count, "campanha programada, que não sai", "campanhas programadas, que não saem") : "";
});

const running = whileRunning(new Set<string>());

export const isBeingSent = ({ status }: CampaignJson): boolean =>
  status === "CAMPAIGN_STATUS_SENDING" || status === "CAMPAIGN_STATUS_PAUSED";
export const hasBegun = (campaign: CampaignJson): boolean =>
  isBeingSent(campaign) || campaign.status === "CAMPAIGN_STATUS_COMPLETED";

/** Whether a campaign was stopped after some messages, so that it can be resumed for the others, also at a planned time. */
export const isStopped = (campaign: CampaignJson): boolean =>
  !isBeingSent(campaign) && Boolean(campaign.dispatchLastError);

function demandUnsent(campaign: CampaignJson): void {
  if (!hasBegun(campaign) || isStopped(campaign)) return;
  throw invalid(
    campaign.status === "CAMPAIGN_STATUS_COMPLETED"
      ? "Esta campanha já foi enviada."
      : "Esta campanha já está sendo enviada.",
  );
}

export function demandComplete(
  context: Context,
  { segmentId, creativeId, channel, subject, integrationId }: CampaignJson,
): void {
  if (!segmentId) throw invalid("Escolha a lista ou o segmento da campanha.", "segmentId");
  if (!creativeId) throw invalid("Escolha o criativo da campanha.", "creativeId");
  if (!channel) throw invalid("Escolha o canal da campanha.", "channel");
  if (!integrationId) throw invalid("Escolha a conta de envio da campanha.", "integrationId");
  if (channel === "email" && !subject?.trim()) throw invalid("Escreva o assunto do e-mail.", "subject");
  if (!context.records(SegmentSchema).find(segmentId))
    throw invalid("A lista ou o segmento da campanha foi excluído. Escolha outro.", "segmentId");
  const creative = context.records(CreativeSchema).find(creativeId);
  if (!creative) throw invalid("O criativo da campanha foi excluído. Escolha outro.", "creativeId");
  demandText(channel, creative);
}

/** Members that cannot change once the campaign is being sent. */
export const fixed = [
  "segmentId",
  "channel",
  "creativeId",
  "integrationId",
  "subject",
  "senderName",
  "senderEmail",
  "scheduledAt",
] as const;

const valueOf = (campaign: CampaignJson, name: (typeof fixed)[number]) =>
  name === "scheduledAt" ? Date.parse(campaign.scheduledAt ?? "") || 0 : (campaign[name] ?? "").trim();
export const isSameMailing = (one: CampaignJson, other: CampaignJson): boolean =>
  fixed.every((name) => valueOf(one, name) === valueOf(other, name));

/** The campaign as the user sees it on his page. */
export interface Seen {
  seen?: CampaignJson;
  textRevision?: string;
}

/** Refuses to send a campaign that a colleague has changed since the page was loaded. */
export function demandAsSeen(context: Context, campaign: CampaignJson, { seen, textRevision: text }: Seen): void {
  const creative = context.records(CreativeSchema).find(campaign.creativeId ?? "") ?? {};
  if ((!seen || isSameMailing(seen, campaign)) && (!text || text === textRevision(creative))) return;
  throw new Refusal(
    409,
    "CHANGED_MEANWHILE",
    "A campanha mudou depois que você a abriu. Confira como está agora, e envie de novo.",
  );
}

/** Refuses changes to a scheduled campaign by users who may not send it. */
export function demandSender(context: Context, what = "A campanha está programada"): void {
  if (!context.can("marketing.campanha.cria"))
    throw forbidden(`${what}: só quem pode enviar campanhas muda o que vai sair.`);
}

/** Sends one batch, and answers where to go on. */
function sendPiece(context: Context, id: string, { recipients, creative }: Plan, from: number): number {
  const campaign = context.records(CampaignSchema).get(id);
  const compose = composer(context, campaign, creative ?? context.records(CreativeSchema).get(campaign.creativeId!));
  const wayOut = ({ participantIds: [address = ""] = [] }: MessageJson) => ({
    text: "Não quero mais receber",
    path: unsubscribePath(context, address, id),
  });
  const hasLeft = leaversOf(context, campaign);
  const { htmlContent = "", textContent = "" } = creative ?? {};
  const atOnce = Math.ceil(AT_ONCE / Math.max(1, (htmlContent.length + textContent.length) / SHORT));
  const end = performance.now() + TURN;
  let [next, gone] = [from, 0];
  do {
    const asked = recipients.slice(next, next + atOnce);
    const wanted = asked.filter((contact) => !hasLeft(contact));
    sendInTurn(context, wanted.map(compose), wayOut);
    gone += asked.length - wanted.length;
    next = Math.min(next + atOnce, recipients.length);
  } while (next < recipients.length && performance.now() < end);
  if (gone) {
    const now = context.records(CampaignSchema).get(id);
    keep(context, {
      ...now,
      totalRecipients: (now.totalRecipients ?? 0) - gone,
      dispatchProgressTotal: (now.dispatchProgressTotal ?? 0) - gone,
    });
  }
  return next;
}

// Check each message again before it is sent, which by WhatsApp may be days later: the recipient may have left the list.
lookAgain((context, { type, documentId = "", participantIds: [phone] = [], customFields }) => {
  const campaign = type === "MESSAGE_TYPE_CAMPAIGN" ? context.records(CampaignSchema).find(documentId) : undefined;
  const { contactId, contactEmail } = customFields ?? {};
  return campaign && leaversOf(context, campaign)({ id: contactId, phone, email: contactEmail, status: "active" })
    ? "Este contato saiu da lista antes do envio."
    : undefined;
});

/** Stores the progress in the batch's transaction, or ends the campaign. */
function keepPlace(context: Context, id: string, done: number, total: number): void {
  const { store, orgId } = context;
  if (done < total) return void store.put(PLACE, orgId, { id, data: { done } });
  for (const kind of [PLAN, PLACE]) if (store.get(kind, orgId, id)) store.remove(kind, orgId, id);
  const campaign = context.records(CampaignSchema).get(id);
  tellProgress(context, keep(context, settled(context, campaign)));
}

/** Pauses a campaign that cannot go on, such as for a disconnected account. */
function pauseFor(context: Context, id: string, reason: string): void {
  const campaign = context.records(CampaignSchema).find(id);
  if (!campaign || (campaign.status === "CAMPAIGN_STATUS_PAUSED" && campaign.errorMessage === reason)) return;
  tellProgress(
    context,
    keep(
      context,
      noted(context, { ...campaign, status: "CAMPAIGN_STATUS_PAUSED", errorMessage: reason }, "paused", reason),
    ),
  );
}

async function goOn(store: Store, orgId: string, id: string): Promise<void> {
  const key = `${orgId} ${id}`;
  if (running.has(key)) return;
  running.add(key);
  try {
    const plan = store.get(PLAN, orgId, id)?.data as unknown as Plan | undefined;
    if (!plan) return;
    const user = new Context(store).users.find(plan.userId ?? "");
    const context = new Context(store, { user, orgId });
    for (let isOpen = true; isOpen;) {
      await pause(REST);
      // Check again whether the campaign was stopped meanwhile.
      isOpen = context.transaction(() => {
        const place = store.get(PLACE, orgId, id);
        if (!place) return false;
        const campaign = context.records(CampaignSchema).get(id);
        if (campaign.status === "CAMPAIGN_STATUS_PAUSED")
          keep(
            context,
            noted(context, { ...campaign, status: "CAMPAIGN_STATUS_SENDING", errorMessage: "" }, "sending"),
          );
        const done = sendPiece(context, id, plan, Number(place.data.done));
        keepPlace(context, id, done, plan.recipients.length);
        return done < plan.recipients.length;
      });
    }
  } catch (error) {
    if (!store.isOpen) return;
    if (!(error instanceof Refusal)) console.error(error);
    pauseFor(
      new Context(store, { orgId }),
      id,
      error instanceof Refusal ? error.message : "O envio parou por uma falha e continua em instantes.",
    );
  } finally {
    running.delete(key);
  }
}

/** Starts sending; the first batch is sent at once, so that faults show immediately. */
export async function startDispatch(
  context: Context,
  id: string,
  mode = "manual",
  seen: Seen = {},
): Promise<CampaignJson> {
  const campaigns = context.records(CampaignSchema);
  // Update the queue first, since due messages have been sent.
  followUp(context);
  const asked = campaigns.get(id);
  demandUnsent(asked);
  demandComplete(context, asked);
  const stoppedId = isStopped(asked) ? id : undefined;
  const segment = context.records(SegmentSchema).get(asked.segmentId!);
  const { recipients, why } = await findAudience(context, { segment, campaign: asked, stoppedId });
  if (!recipients.length) throw invalid(why, "segmentId");
  const isDone = context.transaction(() => {
    const campaign = campaigns.get(id);
    demandUnsent(campaign);
    demandAsSeen(context, campaign, seen);
    // Check again, since the audience was found for the earlier version.
    demandAsSeen(context, campaign, { seen: asked });
    if (isStopped(campaign) !== Boolean(stoppedId)) throw invalid("Esta campanha já está sendo enviada.");
    const { totalSent = 0, totalFailed = 0, dispatchProgressFailed = 0 } = stoppedId ? campaign : {};
    const total = totalSent + recipients.length;
    const now = new Date().toISOString();
    const { user } = context.caller;
    const begun: CampaignJson = {
      ...campaign,
      status: "CAMPAIGN_STATUS_SENDING",
      errorMessage: "",
      dispatchMode: mode,
      totalRecipients: total,
      totalSent,
      // Contacts given up before get their message now.
      totalFailed: totalFailed - dispatchProgressFailed,
      sentAt: now,
      sentBy: user?.id,
      sentByName: user?.name,
      completedAt: undefined,
      dispatchExecutionId: newId(),
      dispatchStartedAt: now,
      dispatchFinishedAt: undefined,
      dispatchProgressTotal: total,
      dispatchProgressProcessed: totalSent,
      dispatchProgressSent: totalSent,
      dispatchProgressFailed: 0,
      dispatchLastError: "",
    };
    campaigns.update(id, noted(context, begun, "sending"));
    if (campaign.channel === "sms")
      tellAbroad(
        context,
        recipients.map(({ phone = "" }) => phone),
      );
    const { htmlContent, textContent } = context.records(CreativeSchema).get(campaign.creativeId!);
    const plan: Plan = { userId: user?.id, recipients, creative: { htmlContent, textContent } };
    context.store.put(PLAN, context.orgId, { id, data: plan as unknown as JsonObject });
    context.store.put(PLACE, context.orgId, { id, data: { done: 0 } });
    const done = sendPiece(context, id, plan, 0);
    keepPlace(context, id, done, recipients.length);
    return done === recipients.length;
  });
  if (!isDone) void goOn(context.store, context.orgId, id);
  return campaigns.get(id);
}

/** Drops the remaining recipients, and answers how many there are. */
function dropPlan(context: Context, id: string): number {
  const { store, orgId } = context;
  const plan = store.get(PLAN, orgId, id)?.data as unknown as Plan | undefined;
  const left = plan ? plan.recipients.length - Number(store.get(PLACE, orgId, id)?.data.done ?? 0) : 0;
  if (!plan) return 0;
  for (const kind of [PLAN, PLACE]) store.remove(kind, orgId, id);
  const campaign = context.records(CampaignSchema).get(id);
  keep(context, {
    ...campaign,
    totalFailed: (campaign.totalFailed ?? 0) + left,
    dispatchProgressFailed: (campaign.dispatchProgressFailed ?? 0) + left,
  });
  return left;
}

const stopped = (context: Context, count: number) =>
  `Envio parado por ${context.caller.user?.name ?? "outra pessoa"}: ${count === 1 ? "1 mensagem não saiu" : `${count} mensagens não saíram`}.`;

/** Stops a campaign; messages not sent yet count as failed. */
export function stopDispatch(context: Context, id: string): CampaignJson {
  const campaigns = context.records(CampaignSchema);
  return context.transaction(() => {
    // Update the queue first, since due messages have been sent.
    followUp(context);
    const dropped = dropPlan(context, id);
    const campaign = campaigns.get(id);
    const waiting =
      (campaign.dispatchProgressTotal ?? 0) -
      (campaign.dispatchProgressSent ?? 0) -
      (campaign.dispatchProgressFailed ?? 0);
    keep(context, { ...campaign, dispatchLastError: stopped(context, dropped + waiting) });
    clearQueue(context, "", id);
    const next = keep(context, settled(context, campaigns.get(id)));
    tellProgress(context, next);
    return next;
  });
}

// "Parar envios" of an account also stops campaigns that are still being queued.
stopWithQueue((context, account) =>
  context.store.list(PLAN, context.orgId).reduce((sum, { id }) => {
    const campaign = context.records(CampaignSchema).find(id);
    if (!campaign || campaign.channel !== "whatsapp" || (account && campaign.integrationId !== account)) return sum;
    const dropped = dropPlan(context, id);
    const next = context.records(CampaignSchema).get(id);
    keep(context, settled(context, { ...next, dispatchLastError: stopped(context, dropped) }));
    return sum + dropped;
  }, 0),
);

const HOUR = 3_600_000;
/** Refuses a campaign whose day has passed while the gateway was off: it may be about a holiday, or an offer of that day. */
function demandItsDay({ scheduledAt, automationId }: CampaignJson): void {
  // Journeys move their steps themselves.
  if (!scheduledAt || automationId) return;
  const isLate = Date.now() - Date.parse(scheduledAt) > HOUR && dayOf(scheduledAt) < today();
  if (isLate)
    throw invalid(
      `O sistema estava desligado em ${formatDatetime(scheduledAt, "DD/MM, às HH:mm")}. Se a mensagem ainda vale, envie agora.`,
    );
}

/** Starts a scheduled campaign, also a late one of the same day, if its author may still send it. */
async function startPlanned(store: Store, orgId: string, campaign: CampaignJson): Promise<void> {
  const user = new Context(store).users.find(campaign.sentBy ?? "");
  const context = new Context(store, { user, orgId });
  try {
    if (!user) throw invalid("Quem programou esta campanha não trabalha mais na empresa.");
    demandMember(store, user, orgId);
    context.demand("marketing.campanha.cria");
    demandItsDay(campaign);
    await startDispatch(context, campaign.id!, campaign.automationId ? "automation" : "scheduled");
  } catch (error) {
    // The campaign was just being changed: try again in a minute.
    if (error instanceof Refusal && error.code === "CHANGED_MEANWHILE") return;
    if (!(error instanceof Refusal)) console.error(error);
    const errorMessage = error instanceof Refusal ? error.message : "A campanha não saiu por uma falha do sistema.";
    context.transaction(() => {
      const now = context.records(CampaignSchema).find(campaign.id!);
      if (now?.status !== "CAMPAIGN_STATUS_SCHEDULED") return;
      tellProgress(
        context,
        keep(
          context,
          noted(context, { ...now, status: "CAMPAIGN_STATUS_FAILED", errorMessage }, "failed", errorMessage),
        ),
      );
      notifyKeeper(
        context,
        {
          event: failed,
          title: `A campanha "${now.name}" não saiu`,
          body: errorMessage,
          actionUrl: `/campanhas?id=${now.id}`,
        },
        user?.id,
      );
    });
  }
}

/** When a planned campaign leaves: text messages wake nobody. Those by WhatsApp wait in the queue of their account. */
export function leavesAt({ channel, scheduledAt }: CampaignJson, now = new Date().toISOString()): string {
  const planned = scheduledAt ?? now;
  if (channel !== "sms") return planned;
  return afterDawn(new Date([planned, now].toSorted().at(-1)!)).toISOString();
}

const preparations: ((context: Context) => void)[] = [];
/** Registers work that runs before due campaigns are started, such as moving their dates. */
export const beforeDue = (prepare: (context: Context) => void): void => void preparations.push(prepare);

export async function startDue(store: Store): Promise<void> {
  const now = new Date().toISOString();
  await forEachCompany(store, async (context) => {
    const { orgId } = context;
    for (const { id } of store.list(PLAN, orgId)) void goOn(store, orgId, id);
    for (const prepare of preparations) prepare(context);
    const due = context.records(CampaignSchema).list({ match: { status: "CAMPAIGN_STATUS_SCHEDULED" } });
    for (const campaign of due) if (leavesAt(campaign, now) <= now) await startPlanned(store, orgId, campaign);
  });
}
everyMinute(startDue);
