/**
 * Reads and changes deals, for their own calls, automations, leads and the support center. Stage, result and number change
 * only by steps of their own, never by saving a form.
 */
import {
  MessageSchema,
  type DealDataJson,
  type DealOutcomeJson,
  type InteractionJson,
  type MessageJson,
} from "#schema/apps/message/message_pb.js";
import { DealEventSchema, type DealEventJson } from "#schema/crm_deal/crm_deal_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { channelAddress } from "../../../../src/core/realtime/channels.ts";
import { dealName, isOpenDeal, outcomeOf } from "../../../../src/modules/crm/shared/outcomes.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound, Refusal } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { publish } from "../../../core/realtime.ts";
import { newId } from "../../../core/records.ts";
import { pipelines, placeOf } from "./pipelines.ts";

export const DEAL = "MESSAGE_TYPE_DEAL";
const KEPT_EVENTS = 500;

/** The register of messages, which also holds deals: always filter by `type`, or by members that only deals have. */
export const messages = (context: Context) => context.records(MessageSchema);

export function getDeal(context: Context, id = ""): MessageJson {
  const deal = messages(context).get(id);
  if (deal.type !== DEAL) throw notFound();
  return deal;
}

export const findDeal = (context: Context, id = ""): MessageJson | undefined => {
  const deal = id ? messages(context).find(id) : undefined;
  return deal?.type === DEAL ? deal : undefined;
};

/** A customer's open deals. */
export const openDealsOf = (context: Context, personId: string): MessageJson[] =>
  personId
    ? messages(context).list({ match: { "dealData.personId": personId, type: DEAL, status: "STATUS_OPEN" } })
    : [];

type DealChange = "created" | "updated" | "moved" | "closed" | "reopened" | "deleted";
type DealFollower = (context: Context, deal: MessageJson, change: DealChange, before?: MessageJson) => void;
const followers: DealFollower[] = [];

/** Registers work that runs in the transaction that changes a deal. */
export const followDeals = (follower: DealFollower): void => void followers.push(follower);

function tell(context: Context, deal: MessageJson, change: DealChange, before?: MessageJson): void {
  const { outcome, stageName, pipelineId } = deal.dealData ?? {};
  const event: DealEventJson = {
    id: newId(),
    dealId: deal.id,
    title: dealName(deal.title),
    userName: context.caller.user?.name ?? "",
    eventType: change === "reopened" ? "updated" : change,
    outcome,
    stageName,
    pipelineId,
    occurredAt: new Date().toISOString(),
  };
  const { store, orgId } = context;
  const kind = DealEventSchema.typeName;
  store.put(kind, orgId, { id: event.id!, data: event as JsonObject });
  const oldest = store.oldest(kind, orgId);
  if (oldest && store.countMatches(DealEventSchema, orgId, {}) > KEPT_EVENTS) store.remove(kind, orgId, oldest.id);
  for (const follow of followers) follow(context, deal, change, before);
  context.afterwards(() =>
    publish(channelAddress("crm", { org: orgId }), "deal", { event, deal: onBoard(deal), change }),
  );
}

/** The deal without members that boards do not show. */
const onBoard = ({ interactions: _1, content: _2, changeHistory: _3, ...deal }: MessageJson): MessageJson => deal;

const nameOf = (context: Context, id: string | undefined, name = "") =>
  id ? (context.records(PersonSchema).find(id)?.name ?? name) : "";

/** Puts the deal into a funnel and stage, with the present names of these and of people. */
function placed(context: Context, data: DealDataJson, before?: DealDataJson): DealDataJson {
  const { pipeline, stage } = placeOf(context, data.pipelineId, data.stageId);
  const isNew = stage.id !== before?.stageId || pipeline.id !== before?.pipelineId;
  // Keep a probability that was typed while the deal was moved.
  const isTyped = data.probability && data.probability !== before?.probability;
  return {
    ...data,
    pipelineId: pipeline.id,
    pipelineName: pipeline.name,
    stageId: stage.id,
    stageName: stage.name,
    ...(isNew && { stageEnteredAt: new Date().toISOString() }),
    ...(isNew && stage.probability && !isTyped && { probability: stage.probability }),
    personName: nameOf(context, data.personId, data.personName),
    responsibleName: nameOf(context, data.responsibleId, data.responsibleName),
    currency: data.currency || "BRL",
  };
}

function checkForm({ title, dealData = {} }: MessageJson): void {
  if (!title?.trim()) throw invalid("Informe o título da oportunidade.", "title");
  const { amount = 0, probability = 0 } = dealData;
  if (!(Number(amount) >= 0 && Number(amount) < 1e12))
    throw invalid("O valor da oportunidade não pode ser negativo.", "amount");
  if (!(Number(probability) >= 0 && Number(probability) <= 100))
    throw invalid("A probabilidade vai de 0 a 100%.", "probability");
}

export function createDeal(context: Context, sent: MessageJson): MessageJson {
  checkForm(sent);
  const { user } = context.caller;
  return context.transaction(() => {
    const outcome = outcomeOf(sent.dealData?.outcome);
    const isOpen = outcome === "DEAL_OUTCOME_OPEN";
    const dealData = placed(context, { ...sent.dealData, stageEnteredAt: undefined });
    const sequence = messages(context).nextNumber("dealData.sequence", { type: DEAL });
    const deal = messages(context).create({
      ...sent,
      id: undefined,
      title: sent.title!.trim(),
      type: DEAL,
      creatorId: user?.id ?? "",
      creatorName: user?.name ?? sent.creatorName ?? "",
      status: isOpen ? "STATUS_OPEN" : "STATUS_CLOSED",
      priority: sent.priority && sent.priority !== "PRIORITY_UNSPECIFIED" ? sent.priority : "PRIORITY_MEDIUM",
      channel: sent.channel ?? "CHANNEL_WEB",
      interactions: [],
      resolvedAt: isOpen ? undefined : (sent.resolvedAt ?? new Date().toISOString()),
      dealData: { ...dealData, outcome, sequence },
    });
    tell(context, deal, "created");
    return deal;
  });
}

/** Changes a deal. `next` gets the stored one, so that two people can change different members. */
function change(
  context: Context,
  id: string,
  next: (deal: MessageJson) => MessageJson | undefined,
  what: DealChange,
): MessageJson {
  return context.transaction(() => {
    const before = getDeal(context, id);
    const changed = next(before);
    if (!changed) return before;
    const deal = messages(context).update(id, changed);
    tell(context, deal, what, before);
    return deal;
  });
}

/** Saves the form of a deal, without members that have steps of their own. */
export function updateDeal(context: Context, id: string, merge: (deal: MessageJson) => MessageJson): MessageJson {
  const stored = getDeal(context, id);
  const merged = merge(stored);
  checkForm(merged);
  const { outcome, sequence, lossReasonId, lossReasonName, stageEnteredAt, contactEmail } = stored.dealData ?? {};
  const isMoved =
    merged.dealData?.stageId !== stored.dealData?.stageId ||
    merged.dealData?.pipelineId !== stored.dealData?.pipelineId;
  if (isMoved) demandOpenDeal(stored, "mudar de etapa");
  const own = { outcome, sequence, lossReasonId, lossReasonName, stageEnteredAt, contactEmail };
  const { type, status, interactions, resolvedAt, creatorId, creatorName, createdAt } = stored;
  return change(
    context,
    id,
    () => ({
      ...merged,
      id,
      type,
      status,
      interactions,
      resolvedAt,
      creatorId,
      creatorName,
      createdAt,
      title: merged.title!.trim(),
      // A closed deal keeps the names of its funnel and stage from that time.
      dealData:
        isMoved || isOpenDeal(stored)
          ? placed(context, { ...merged.dealData, ...own }, stored.dealData)
          : { ...merged.dealData, ...own },
    }),
    isMoved ? "moved" : "updated",
  );
}

function demandOpenDeal(deal: MessageJson, what: string): void {
  if (isOpenDeal(deal)) return;
  const state = outcomeOf(deal.dealData?.outcome) === "DEAL_OUTCOME_CONCLUDED" ? "ganha" : "perdida";
  throw new Refusal(
    409,
    "DEAL_CLOSED",
    `Esta oportunidade já foi marcada como ${state}. Reabra a oportunidade para ${what}.`,
  );
}

export function moveDeal(context: Context, id: string, { pipelineId = "", stageId = "" }): MessageJson {
  return change(
    context,
    id,
    (deal) => {
      const { dealData = {} } = deal;
      const pipeline = pipelineId || dealData.pipelineId;
      if (pipeline === dealData.pipelineId && stageId === dealData.stageId) return undefined;
      demandOpenDeal(deal, "mudar de etapa");
      const place = placeOf(context, pipeline, stageId);
      if (stageId && place.stage.id !== stageId)
        throw invalid("Esta etapa não existe mais no funil. Atualize o quadro.", "stageId");
      return { ...deal, dealData: placed(context, { ...dealData, pipelineId: pipeline, stageId }, dealData) };
    },
    "moved",
  );
}

export interface Closing {
  outcome?: DealOutcomeJson;
  lossReasonId?: string;
  notes?: string;
  date?: string;
}

export function closeDeal(
  context: Context,
  id: string,
  { outcome, lossReasonId = "", notes = "", date }: Closing,
): MessageJson {
  const final = outcomeOf(outcome);
  if (final === "DEAL_OUTCOME_OPEN") throw invalid("Escolha se a oportunidade foi ganha ou perdida.", "outcome");
  return change(
    context,
    id,
    (deal) => {
      // Closed already with this result, as in a retry after a lost answer.
      if (outcomeOf(deal.dealData?.outcome) === final) return undefined;
      demandOpenDeal(deal, "mudar o resultado");
      const reasons = pipelines(context).find(deal.dealData?.pipelineId ?? "")?.lossReasons ?? [];
      const reason = final === "DEAL_OUTCOME_LOST" ? reasons.find((entry) => entry.id === lossReasonId) : undefined;
      if (final === "DEAL_OUTCOME_LOST" && reasons.length && !reason)
        throw invalid("Escolha o motivo da perda.", "lossReasonId");
      const dealData = {
        ...deal.dealData,
        outcome: final,
        lossReasonId: reason?.id ?? "",
        lossReasonName: reason?.name ?? "",
      };
      const closed: MessageJson = {
        ...deal,
        status: "STATUS_CLOSED",
        resolvedAt: date ?? new Date().toISOString(),
        dealData,
      };
      return notes.trim() ? withInteraction(context, closed, { content: notes.trim(), isInternal: true }).deal : closed;
    },
    "closed",
  );
}

export function reopenDeal(context: Context, id: string): MessageJson {
  return change(
    context,
    id,
    (deal) => {
      if (isOpenDeal(deal)) return undefined;
      const dealData = placed(
        context,
        { ...deal.dealData, outcome: "DEAL_OUTCOME_OPEN", lossReasonId: "", lossReasonName: "" },
        deal.dealData,
      );
      return { ...deal, status: "STATUS_OPEN", resolvedAt: undefined, dealData };
    },
    "reopened",
  );
}

export function deleteDeal(context: Context, id: string, hard = false): void {
  context.transaction(() => {
    const deal = getDeal(context, id);
    if (hard) messages(context).remove(id);
    else messages(context).hide(id);
    tell(context, deal, "deleted");
  });
}

interface Said {
  content?: string;
  isInternal?: boolean;
  attachments?: InteractionJson["attachments"];
}

function withInteraction(context: Context, deal: MessageJson, { content = "", isInternal, attachments = [] }: Said) {
  if (!content.trim() && !attachments.length) throw invalid("Escreva o texto da interação.", "content");
  const now = new Date().toISOString();
  const { user } = context.caller;
  const interaction: InteractionJson = {
    id: newId(),
    content: content.trim(),
    attachments,
    authorId: user?.id ?? "",
    authorName: user?.name ?? "Sistema",
    createdAt: now,
    updatedAt: now,
    channelMetadata: isInternal ? { is_internal: "true" } : {},
  };
  return { interaction, deal: { ...deal, interactions: [...(deal.interactions ?? []), interaction] } };
}

export const addInteraction = (context: Context, id: string, said: Said) =>
  context.transaction(() => {
    const { interaction, deal } = withInteraction(context, getDeal(context, id), said);
    messages(context).update(id, deal);
    return interaction;
  });
