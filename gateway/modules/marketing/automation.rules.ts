/** Marketing journeys: each step that sends becomes a campaign, whose date follows from the waits before it. */
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { CampaignSchema, type CampaignJson } from "#schema/marketing/campaign/campaign_pb.js";
import { CreativeSchema } from "#schema/marketing/creative/creative_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import {
  AutomationSchema,
  AutomationService,
  AutomationStepSchema,
  type AutomationJson,
  type AutomationStepJson,
} from "#schema/marketing_automation/marketing_automation_pb.js";
import {
  readConfiguration,
  stepFault,
  stepTimes,
  stepType,
  waitBetween,
} from "../../../src/modules/marketing/shared/automationSteps.ts";
import { variablesIn } from "../../../src/modules/messages/shared/variables.ts";
import { Context } from "../../core/context.ts";
import { escapeHtml } from "../../core/pages.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { publicWeb } from "../../core/publicWeb.ts";
import { keepReadOnly, newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { everyMinute, forEachCompany } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";
import { livesOn } from "../../core/uses.ts";
import { keep, noted } from "./counters.ts";
import { followUp } from "../messages/shared/sending.ts";
import { beforeDue, demandSender, hasBegun, isBeingSent, stopDispatch } from "./dispatch.ts";

const service = AutomationService.method;
const journeys = (context: Context) => context.records(AutomationSchema);
/**
 * Doubles as the list of valid statuses: `completed` looks a status up here and falls back to
 * draft if it is missing.
 */
const labels: Record<string, string> = { active: "Ativa", paused: "Pausada", draft: "Rascunho" };
const MOST_STEPS = 50;
/** Marks webhooks that were called, by journey and step, since copied journeys have steps with the same ids. */
const CALLED = "gateway.JourneyWebhook";
const callId = ({ id: journey }: AutomationJson, { id: step }: AutomationStepJson) => `${journey} ${step}`;

/**
 * A missing campaign and one that has begun both fail this test, so callers can skip them
 * together. What passes may still be rescheduled or rewritten.
 */
const isOpen = (campaign: CampaignJson | undefined): campaign is CampaignJson =>
  Boolean(campaign) && !hasBegun(campaign!);

/**
 * Works out the form in which a journey is stored: ids for its steps, marks for changed ones, and
 * the texts shown in lists. It saves nothing itself; `before` is undefined for a new journey.
 */
function completed(context: Context, journey: AutomationJson, before: AutomationJson | undefined): AutomationJson {
  const { steps: given = [], segmentId = "" } = journey;
  if (given.length > MOST_STEPS) throw invalid(`Uma jornada tem até ${MOST_STEPS} etapas.`, "steps");
  // Steps are matched by id and not by place, so moving one does not make it look changed.
  const known = new Map(before?.steps?.map((step) => [step.id, step]));
  // A new start date resets the delay.
  const delay = (journey.startsAt ?? "") === (before?.startsAt ?? "") ? {} : { delaySeconds: 0 };
  const steps = given.map((step): AutomationStepJson => {
    const old = known.get(step.id);
    // The mark lasts over several saves, until `makeCampaigns` has rewritten the campaign. A step
    // without a campaign needs no mark, as it gets a new one anyway.
    const isChanged = Boolean(
      old?.campaignId && (old.isChanged || old.type !== step.type || old.configuration !== step.configuration),
    );
    // Later members win, so the reset delay and the computed mark replace whatever the request
    // said. The id must exist from here on, since campaigns and webhook calls are traced to their
    // step by it.
    return {
      ...(keepReadOnly(AutomationStepSchema, step as JsonObject, old as JsonObject | undefined) as AutomationStepJson),
      ...delay,
      isChanged,
      id: step.id || newId(),
    };
  });
  // An unknown status becomes a draft, so that it can never set a journey going.
  const status = labels[journey.status ?? ""] ? journey.status! : "draft";
  const types = steps.map(({ type }) => stepType(type));
  return {
    ...journey,
    steps,
    status,
    // Ignore a deleted segment, so that the journey can still be changed.
    segmentName: segmentId
      ? context.records(SegmentSchema)[segmentId === before?.segmentId ? "find" : "get"](segmentId)?.name
      : "",
    statusLabel: labels[status],
    channelsSummary: [...new Set(types.filter(({ value }) => value !== "WAIT").map(({ label }) => label))].join(", "),
    stepSummary: steps.length ? `${steps.length} ${steps.length === 1 ? "etapa" : "etapas"}` : "",
  };
}

// Only active and paused journeys count as using a segment; a draft does not.
livesOn({
  of: SegmentSchema,
  by: AutomationSchema,
  at: "segmentId",
  only: [{ fieldName: "status", operator: "IN", value: "active,paused" }],
  words: ["a jornada", "jornadas"],
});

/**
 * Covers what decides who gets what and when. Names, delays and campaign ids are left out, so
 * renaming a journey or shifting it automatically does not count as new content.
 */
const contentOf = ({ segmentId = "", startsAt = "", steps = [] }: AutomationJson) =>
  JSON.stringify([segmentId, startsAt, steps.map(({ id, type, configuration }) => [id, type, configuration])]);
const saysOther = (journey: AutomationJson, before: AutomationJson) => contentOf(journey) !== contentOf(before);

/**
 * The moment from which the waits of all steps are counted. The `||` also passes over an empty
 * start date, so the creation date takes its place.
 */
const startOf = ({ startsAt, createdAt }: AutomationJson) =>
  Date.parse(startsAt || createdAt || new Date().toISOString());

/** Schedules the campaigns of an active journey; a paused one is unscheduled. */
function plan(context: Context, journey: AutomationJson, steps = journey.steps ?? []): void {
  const { user } = context.caller;
  // Callers may pass only some of the steps, such as those that were removed or those whose
  // campaigns are new.
  for (const { campaignId = "" } of steps) {
    const campaign = campaignId ? context.records(CampaignSchema).find(campaignId) : undefined;
    // Campaigns under way are not touched here; `halt` stops those.
    if (!isOpen(campaign)) continue;
    const isPlanned = campaign.status === "CAMPAIGN_STATUS_SCHEDULED";
    // Only a draft is scheduled. A campaign in another state, such as one that has ended, stays as
    // it is.
    if (journey.status === "active" && !isPlanned && campaign.status === "CAMPAIGN_STATUS_DRAFT") {
      // The user whose request sets the journey going is entered as the sender.
      keep(
        context,
        noted(
          context,
          {
            ...campaign,
            status: "CAMPAIGN_STATUS_SCHEDULED",
            dispatchMode: "automation",
            sentBy: user?.id,
            sentByName: user?.name,
          },
          "scheduled",
        ),
      );
    }
    // Back to draft rather than to a final state, so that this function can schedule the campaign
    // again when the journey is resumed.
    if (journey.status !== "active" && isPlanned)
      keep(context, noted(context, { ...campaign, status: "CAMPAIGN_STATUS_DRAFT" }, "cancelled"));
  }
}

/** Marks campaigns that were stopped with their journey, and go on with it. */
const HALTED = "gateway.JourneyHalted";

/** Stops what is under way for a journey that is paused or deleted: messages by WhatsApp may take days. */
function halt(context: Context, { steps = [] }: AutomationJson): void {
  // Runs before the campaigns are read, so that the test below judges the state it leaves behind.
  followUp(context);
  for (const { campaignId = "" } of steps) {
    const campaign = campaignId ? context.records(CampaignSchema).find(campaignId) : undefined;
    if (!campaign || !isBeingSent(campaign)) continue;
    stopDispatch(context, campaignId);
    // The mark lets `goOn` tell campaigns stopped here from those that a user stopped by hand,
    // which must stay stopped.
    context.store.put(HALTED, context.orgId, { id: campaignId, data: {} });
  }
}

/** Goes on with those who have got nothing yet, unless somebody has done so himself. */
function goOn(context: Context, { steps = [] }: AutomationJson): void {
  const { store, orgId } = context;
  for (const { campaignId = "" } of steps) {
    if (!campaignId || !store.get(HALTED, orgId, campaignId)) continue;
    // Removed even if the campaign is not resumed below, or an old mark could restart it at some
    // later activation.
    store.remove(HALTED, orgId, campaignId);
    const campaign = context.records(CampaignSchema).find(campaignId);
    // As a draft, the campaign is picked up by `plan`, which the update calls afterwards. One
    // without a dispatch error is left alone.
    if (campaign?.dispatchLastError) keep(context, { ...campaign, status: "CAMPAIGN_STATUS_DRAFT", errorMessage: "" });
  }
}

/** Delay within which a step counts as on time. */
const ON_TIME = 10 * 60_000;

/**
 * Moves overdue steps, so that people do not get them all at once: the next one is due now, the others after their waits.
 * `stood`: the journey starts or is resumed; otherwise only a single late step, such as a new one, is due now, and moves no
 * other.
 */
function catchUp(context: Context, journey: AutomationJson, stood: boolean): AutomationJson {
  const steps = journey.steps ?? [];
  const planned = new Map(
    steps.map(({ id, campaignId = "" }) => [
      id,
      campaignId ? context.records(CampaignSchema).find(campaignId) : undefined,
    ]),
  );
  // A step is ahead if it still has something to do: a webhook that was not called, or a campaign
  // that is scheduled. Drafts and campaigns already sent do not count.
  const isAhead = (step: AutomationStepJson) =>
    step.type === "WEBHOOK"
      ? !context.store.get(CALLED, context.orgId, callId(journey, step))
      : planned.get(step.id)?.status === "CAMPAIGN_STATUS_SCHEDULED";
  const times = stepTimes(steps, startOf(journey));
  const now = Date.now();
  const next = steps.findIndex(isAhead);
  // Zero if nothing is ahead, and negative if the next step is still to come; both lead to the
  // early return.
  const late = next < 0 ? 0 : now - times[next]!;
  // Looks for another overdue step with a different time. Steps due at the very same time as the
  // next one are meant to go together and are no bunch.
  const isBunched = steps.some((step, index) => isAhead(step) && times[index]! <= now && times[index] !== times[next]);
  if (late < ON_TIME || !(stood || isBunched)) return journey;
  // Say A was due on Monday at 9:00 and B two days after it, and both are still ahead on Thursday
  // at 9:00. A is 3 days late, so its delay grows by 259200 seconds: it is due now, and B moves to
  // Saturday at 9:00. Rounding down keeps A from landing in the future.
  const later = steps.map((step, index) =>
    index === next ? { ...step, delaySeconds: (step.delaySeconds ?? 0) + Math.floor(late / 1000) } : step,
  );
  // Only scheduled campaigns get a new date. Webhooks store none: `nextCall` works theirs out from
  // the saved steps.
  for (const [index, time] of stepTimes(later, startOf(journey)).entries()) {
    const campaign = planned.get(later[index]!.id);
    if (campaign && isAhead(later[index]!)) keep(context, { ...campaign, scheduledAt: new Date(time).toISOString() });
  }
  // The delay must be stored with the steps, or the next calculation of times would contradict the
  // dates just given to the campaigns.
  return journeys(context).update(journey.id!, { ...journey, steps: later }, { version: false });
}

/**
 * Holds back messages that would overtake the one before them, which waits for its hour or takes days because of its pace: a
 * step counts its wait from when the one before has left.
 */
function keepOrder(context: Context, journey: AutomationJson): AutomationJson {
  let steps = journey.steps ?? [];
  const campaigns = steps.map(({ campaignId = "" }) => context.records(CampaignSchema).find(campaignId));
  const now = Date.now();
  for (const [index, campaign] of campaigns.entries()) {
    // Finds the nearest earlier step with a campaign, passing over waits, webhooks and deleted
    // campaigns. The first one finds -1, which leaves `before` undefined.
    const from = campaigns.findLastIndex((one, place) => place < index && one);
    const before = campaigns[from];
    if (campaign?.status !== "CAMPAIGN_STATUS_SCHEDULED" || !before) continue;
    // WhatsApp and SMS may wait in the queue of their account after the campaign has ended.
    const isWaiting =
      before.status === "CAMPAIGN_STATUS_SCHEDULED" ||
      before.status === "CAMPAIGN_STATUS_SENDING" ||
      (before.channel !== "email" &&
        context.records(MessageSchema).exists({ match: { documentId: before.id, status: "STATUS_PENDING" } }));
    // While the earlier campaign is still on its way, the present is the earliest time at which it
    // can have left. The step is therefore pushed on again at later runs until the other has
    // finished.
    const leftAt = isWaiting ? now : Date.parse((before.dispatchFinishedAt ?? before.completedAt ?? "") as string);
    // Calculated from `steps` as already changed in this loop, so a delay given to an earlier step
    // is included and not added twice.
    const due = stepTimes(steps, startOf(journey))[index]!;
    // If the one before left at 12:00, the wait is one day and this step is due tomorrow at 9:00,
    // it is 3 hours early and gets 10800 more seconds.
    const late = leftAt + waitBetween(steps, from, index) - due;
    // Put as a negation so that it also skips when no finishing date is known: the date is then
    // NaN, and each comparison with NaN is false.
    if (!(late > ON_TIME)) continue;
    // Rounded up, so that the step never comes before the full wait is over.
    steps = steps.map((step, place) =>
      place === index ? { ...step, delaySeconds: (step.delaySeconds ?? 0) + Math.ceil(late / 1000) } : step,
    );
  }
  // Each delay makes a new array, so the same reference means that no step was held back and
  // nothing needs saving.
  if (steps === journey.steps) return journey;
  for (const [index, time] of stepTimes(steps, startOf(journey)).entries()) {
    const campaign = campaigns[index];
    if (campaign?.status === "CAMPAIGN_STATUS_SCHEDULED")
      keep(context, { ...campaign, scheduledAt: new Date(time).toISOString() });
  }
  return journeys(context).update(journey.id!, { ...journey, steps }, { version: false });
}

// Late steps are moved first, and the order is then checked on the journey that results. One
// transaction keeps the delays of the steps and the dates of their campaigns in agreement.
beforeDue((context) =>
  context.transaction(
    () =>
      void journeys(context)
        .list({ match: { status: "active" } })
        .forEach((journey) => keepOrder(context, catchUp(context, journey, false))),
  ),
);

rule(service.create, ({ automation = {} }, context, generic) =>
  context.transaction(() => {
    // Stored as a draft whatever the request says, so a journey can become active only through an
    // update, with its checks.
    const { automation: created = {} } = generic({ automation: { ...automation, status: "draft" } });
    return {
      automation: journeys(context).update(created.id!, completed(context, created, undefined), { version: false }),
    };
  }),
);

/** Refuses a journey whose texts were deleted, which would show only on the day of the step. */
function demandCreatives(context: Context, { steps = [] }: AutomationJson): void {
  for (const [index, step] of steps.entries()) {
    const { creativeId = "", creativeName } = readConfiguration(step);
    const campaign = context.records(CampaignSchema).find(step.campaignId ?? "");
    // A step whose campaign has begun no longer needs its creative. Steps with a text of their own
    // name none and pass as well, as `creativeFor` stores that text later.
    if (creativeId && !(campaign && hasBegun(campaign)) && !context.records(CreativeSchema).find(creativeId))
      throw invalid(`Etapa ${index + 1}: o criativo "${creativeName}" foi excluído. Escolha outro.`, "steps");
  }
}

// The order matters: check and save the journey, unschedule removed steps, stop or resume what was
// under way, make the campaigns, schedule them, and only then move late ones. All of it shares one
// transaction.
rule(service.update, (request, context, generic) =>
  context.transaction(() => {
    // Read before the generic rule stores the request, since everything below compares the new
    // state with this one.
    const before = journeys(context).get(request.id || request.automation?.id || "");
    const { automation = {} } = generic(request);
    const journey = completed(context, automation, before);
    if (journey.status === "active") {
      const isNew = before.status !== "active";
      if (!journey.segmentId)
        throw invalid(
          isNew
            ? "Escolha quem passa pela jornada antes de ativá-la."
            : "Uma jornada ativa precisa de quem passa por ela. Pause-a antes.",
          "segmentId",
        );
      // Names only the first fault, whereas generating campaigns lists all of them with their step
      // numbers.
      const [fault] = (journey.steps ?? []).map(stepFault).filter(Boolean);
      if (fault)
        throw invalid(
          `${isNew ? "A jornada ainda não pode ser ativada." : "A jornada está ativa: complete a etapa, ou pause a jornada antes de salvar."} ${fault}`,
          "steps",
        );
    }
    // Checked only on activation; saving a journey that already runs skips it.
    if (journey.status === "active" && before.status !== "active") demandCreatives(context, journey);
    // An active journey may be renamed without this demand, but a change of its segment, start or
    // steps calls for it just as activation does.
    if (journey.status === "active" && (before.status !== "active" || saysOther(journey, before)))
      demandSender(context, "Uma jornada ativa envia mensagens");
    const stored = journeys(context).update(before.id!, journey, { version: false });
    // Unschedule the campaigns of removed steps.
    const kept = new Set(stored.steps?.map((step) => step.id));
    // The status is set to draft only for this call, which makes `plan` unschedule. The steps come
    // from `before`, because the stored journey no longer has them.
    plan(context, { ...before, status: "draft", steps: before.steps?.filter((step) => !kept.has(step.id)) });
    // Uses the former steps, so that campaigns of steps removed in the same save are stopped too.
    if (before.status === "active" && stored.status !== "active") halt(context, before);
    // Must come before the campaigns are made and scheduled, which then find the resumed ones as
    // drafts.
    if (before.status !== "active" && stored.status === "active") goOn(context, stored);
    // Make the campaigns of an active journey, even if the user has not asked for it.
    const { journey: whole } =
      stored.status === "active" ? makeCampaigns(context, stored, before) : { journey: stored };
    const isNew = stored.status !== before.status;
    // Campaigns cancelled by a user stay so when the journey is saved again.
    const made = new Set(stored.steps?.map(({ campaignId }) => campaignId));
    // After a change of status all steps are gone through, which also unschedules those of a
    // paused journey. Otherwise only campaigns that `makeCampaigns` has just created are
    // scheduled.
    plan(context, whole, isNew ? whole.steps : whole.steps?.filter(({ campaignId }) => !made.has(campaignId)));
    // Comes after `plan`, because `catchUp` regards only scheduled campaigns as ahead.
    return { automation: isNew && whole.status === "active" ? catchUp(context, whole, true) : whole };
  }),
);

rule(service.list, (request, _context, generic) => {
  const { stepType: type, filter } = request;
  // The type of step becomes one more condition beside those of the request, and matches if a step
  // of the journey has it.
  const conditions = [...(filter?.conditions ?? []), ...(type ? [{ fieldName: "steps[*].type", value: type }] : [])];
  return generic({ ...request, filter: { ...filter, conditions } });
});

rule(service.delete, (request, context, generic) =>
  context.transaction(() => {
    const journey = journeys(context).get(request.id!);
    // Passing the journey as a draft unschedules its campaigns, while the stored status is still
    // unchanged.
    plan(context, { ...journey, status: "draft" });
    // Leaves the same marks as a pause does, so activating a restored journey can resume these
    // campaigns.
    halt(context, journey);
    // Pause a deleted journey, so that a restored one does not call its webhooks at once.
    if (journey.status === "active")
      journeys(context).update(
        journey.id!,
        { ...journey, status: "paused", statusLabel: labels.paused },
        { version: false },
      );
    generic(request);
    return { id: request.id };
  }),
);

/** Stores the text of a step as the creative of its campaign. */
function creativeFor(
  context: Context,
  journey: AutomationJson,
  step: AutomationStepJson,
  campaign: CampaignJson | undefined,
): { id: string; name: string } {
  const { creativeId = "", creativeName = "", text = "" } = readConfiguration(step);
  // A creative chosen by the user is used as it stands and never overwritten. Its present name is
  // preferred to the one noted in the step.
  if (creativeId) return { id: creativeId, name: context.records(CreativeSchema).get(creativeId).name ?? creativeName };
  const { channel } = stepType(step.type);
  const name = `${journey.name}: ${stepType(step.type).label}`.slice(0, 250);
  // For e-mail the text is escaped first and its line breaks are replaced after that; the other
  // way round, the `<br>` tags would be escaped as well. Other channels get the plain text.
  const content = {
    name,
    templateType: channel,
    tags: ["automacao"],
    htmlContent: channel === "email" ? `<p>${escapeHtml(text).replaceAll("\n", "<br>")}</p>` : "",
    textContent: channel === "email" ? "" : text,
    variables: variablesIn(text),
  };
  const records = context.records(CreativeSchema);
  const known = campaign?.creativeId ? records.find(campaign.creativeId) : undefined;
  // Only a creative tagged as made by a journey is overwritten. If the campaign used one from
  // elsewhere until now, a new one is created, so that a text shared with other campaigns stays
  // intact.
  const own = known?.tags?.includes("automacao")
    ? records.update(known.id!, { ...known, ...content })
    : records.create(content);
  return { id: own.id!, name };
}

/**
 * `updated` counts campaigns rewritten from their step, not those that only got another date or
 * segment.
 */
interface Made {
  journey: AutomationJson;
  created: number;
  updated: number;
}

/**
 * Makes or updates a campaign for each step that sends, unless it was sent. `before`: updates only what has changed since,
 * as users may have edited the campaigns.
 */
function makeCampaigns(context: Context, journey: AutomationJson, before?: AutomationJson): Made {
  const { id = "", segmentId, segmentName, steps = [] } = journey;
  const campaigns = context.records(CampaignSchema);
  const times = stepTimes(steps, startOf(journey));
  const oldTimes = before && stepTimes(before.steps ?? [], startOf(before));
  // Keyed by step id, so that the times can be compared even after steps were reordered.
  const oldTime = new Map(before?.steps?.map((step, index) => [step.id, oldTimes![index]]));
  let [created, updated] = [0, 0];
  const next = steps.map((step, index): AutomationStepJson => {
    const { channel, label } = stepType(step.type);
    // Waits and webhooks have no channel and need no campaign.
    if (!channel) return step;
    const known = step.campaignId ? campaigns.find(step.campaignId) : undefined;
    if (before && step.campaignId && !step.isChanged) {
      // A step can move without being changed itself: raising the wait before it from 1 to 2 days
      // moves it by a day.
      const isMoved = oldTime.get(step.id) !== times[index];
      const changes = {
        ...(segmentId !== before.segmentId && { segmentId, segmentName }),
        ...(isMoved && { scheduledAt: new Date(times[index]!).toISOString() }),
      };
      // Only the segment and the date are touched, so texts edited in the campaign survive. The
      // step stays the same, hence this alone does not save the journey again.
      if (isOpen(known) && Object.keys(changes).length) keep(context, { ...known, ...changes });
      return step;
    }
    // A sent campaign is never changed, nor sent again if it was deleted.
    if (
      known
        ? hasBegun(known)
        : step.campaignId && context.records(MessageSchema).exists({ match: { documentId: step.campaignId } })
    )
      return step;
    const { integrationId, integrationName, subject = "" } = readConfiguration(step);
    const creative = creativeFor(context, journey, step, known);
    // Written over a known campaign too. Members not named here, such as its status, remain, so a
    // scheduled campaign stays scheduled.
    const members: CampaignJson = {
      name: `${journey.name} · ${index + 1}. ${label}`.slice(0, 250),
      channel,
      subject,
      integrationId,
      integrationName,
      segmentId,
      segmentName,
      creativeId: creative.id,
      creativeName: creative.name,
      scheduledAt: new Date(times[index]!).toISOString(),
      automationId: id,
      trackOpens: true,
    };
    if (known) {
      updated++;
      keep(context, { ...known, ...members });
      // Clearing the mark ends the rewriting: later saves leave the campaign's content alone until
      // the step changes again.
      return { ...step, isChanged: false };
    }
    created++;
    // Starts as a draft; `plan` schedules it afterwards if the journey is active.
    const campaign = campaigns.create({
      ...members,
      status: "CAMPAIGN_STATUS_DRAFT",
      number: campaigns.nextNumber("number"),
    });
    // Without this id in the step, the next run would make a second campaign for it.
    return { ...step, campaignId: campaign.id, isChanged: false };
  });
  // Saved only if a step got a campaign or lost its mark.
  return {
    journey:
      created + updated ? journeys(context).update(id, { ...journey, steps: next }, { version: false }) : journey,
    created,
    updated,
  };
}

rule(service.generateCampaigns, ({ id = "" }, context) =>
  context.transaction(() => {
    const journey = journeys(context).get(id);
    if (!journey.segmentId) throw invalid("Escolha quem passa pela jornada.", "segmentId");
    const steps = journey.steps ?? [];
    // Steps are numbered from 1, as users count them, and all faults go into one message.
    const faults = steps.map((step, index) => [index + 1, stepFault(step)] as const).filter(([, fault]) => fault);
    if (faults.length) throw invalid(faults.map(([number, fault]) => `Etapa ${number}: ${fault}`).join(" "), "steps");
    // Called without a former state, so each campaign that has not begun is rewritten from its
    // step, including those that users have edited.
    const { journey: saved, created, updated } = makeCampaigns(context, journey);
    plan(context, saved);
    // `steps` was read before the campaigns were made. If none had a campaign then, the journey is
    // treated as just starting, and even a single late step moves those after it.
    const automation =
      saved.status === "active"
        ? catchUp(
            context,
            saved,
            steps.every(({ campaignId }) => !campaignId),
          )
        : saved;
    const message =
      created + updated
        ? `${created} campanha(s) criada(s), ${updated} atualizada(s).`
        : "Esta jornada não tem etapas que enviam mensagens, ou todas já saíram.";
    return { automation, campaignsCreated: created, campaignsUpdated: updated, message };
  }),
);

// --- Webhooks: each once, when its time has come

const unheard = defineEvent({
  key: "marketing.jornada.webhook",
  name: "Webhook de uma jornada sem resposta",
  description: "O endereço chamado por uma jornada não respondeu ou recusou a chamada.",
  group: "marketing",
  permission: "marketing.automacao.consulta",
});

/** The next due webhook, searched anew before each call, since the journey may be paused or changed meanwhile. */
function nextCall(context: Context, id: string): { journey: AutomationJson; step: AutomationStepJson } | undefined {
  const journey = journeys(context).find(id);
  if (journey?.status !== "active") return undefined;
  const { steps = [] } = journey;
  const times = stepTimes(steps, startOf(journey));
  // Takes the first step in order that is due and has no mark. A future webhook does not hide a
  // later one that is due.
  const step = steps.find(
    (step, index) =>
      step.type === "WEBHOOK" &&
      times[index]! <= Date.now() &&
      !context.store.get(CALLED, context.orgId, callId(journey, step)),
  );
  return step && { journey, step };
}

export async function callDue(store: Store, post = publicWeb.post): Promise<void> {
  await forEachCompany(store, async (context) => {
    const { orgId } = context;
    for (const { id = "" } of journeys(context).list({ match: { status: "active" } })) {
      // The loop ends because each round marks its step before calling, and the next search passes
      // over marked steps.
      for (let due = nextCall(context, id); due; due = nextCall(context, id)) {
        const { journey, step } = due;
        // Mark it before the call, so that it is never called twice.
        store.put(CALLED, orgId, { id: callId(journey, step), data: { at: new Date().toISOString() } });
        const body = Buffer.from(
          JSON.stringify({
            automationId: journey.id,
            automationName: journey.name,
            stepId: step.id,
            segmentId: journey.segmentId,
          }),
        );
        const { url = "" } = readConfiguration(step);
        // A failed call becomes status 0 instead of an exception, so that the remaining webhooks
        // are still called. The message below tells 0 from a refusal.
        const status = await post(url, { "content-type": "application/json" }, body).then(
          (answer) => answer.status,
          () => 0,
        );
        // The store may have been closed during the wait for an answer, and the notice below would
        // then have nowhere to be written.
        if (!store.isOpen) return;
        // Only codes from 200 to 299 count as success, so an answer such as 302 is reported too.
        if (status < 200 || status >= 300)
          notify(context, {
            event: unheard,
            title: `A jornada ${journey.name} chamou um webhook sem sucesso`,
            // Show only the host, since the rest of the address may hold a secret.
            body: `${URL.parse(url)?.host ?? "O endereço"} ${status ? `respondeu com o erro ${status}` : "não respondeu"}. A chamada não é repetida: confira no outro sistema se ela chegou.`,
            actionUrl: `/automacoes?id=${journey.id}`,
          });
      }
    }
  });
}
// Wrapped so that only the store is handed on and `post` keeps its default.
everyMinute((store) => callDue(store));
