/** Funnels: stages with deals cannot be deleted, and new names are copied to the deals. */
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { PipelineAutomationSchema } from "#schema/crm_automation/crm_automation_pb.js";
import { LeadWebhookSchema } from "#schema/crm_leadwebhook/crm_leadwebhook_pb.js";
import { PipelineSchema, PipelineService, type PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { missingIn } from "../../../src/modules/crm/shared/completeRules.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { changed } from "../../core/registers.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { parametersOf } from "./automationActions.ts";
import { DEAL, messages } from "./shared/deals.ts";
import { pipelines } from "./shared/pipelines.ts";

/** Fills in the names that the form shows for unnamed stages. */
function prepared(pipeline: PipelineJson): PipelineJson {
  // Known ids must survive, because deals and automations refer to them; an empty id, or one that
  // starts with "local", gets a new one. The third stage, if its name is blank, becomes "Etapa 3".
  const stages = (pipeline.stages ?? []).map((stage, place) => ({
    ...stage,
    id: stage.id && !/^local/.test(stage.id) ? stage.id : newId(),
    name: stage.name?.trim() || `Etapa ${place + 1}`,
  }));
  const lossReasons = (pipeline.lossReasons ?? []).map((reason, place) => ({
    ...reason,
    id: reason.id || newId(),
    name: reason.name?.trim() || `Motivo ${place + 1}`,
  }));
  for (const [list, field, what] of [
    [stages, "stages", "etapas"],
    [lossReasons, "lossReasons", "motivos"],
  ] as const) {
    // A set drops repeated ids: a, b, a leaves 2 of 3. With two stages under one id, a deal's
    // `stageId` would no longer point to one stage.
    if (new Set(list.map(({ id }) => id)).size < list.length)
      throw invalid(`Duas ${what} têm o mesmo identificador.`, field);
  }
  return { ...pipeline, name: pipeline.name?.trim(), stages, lossReasons };
}

/**
 * Counts the open deals of a funnel, or of one stage if `stageId` is given. Closed deals never
 * count, so they block neither the removal of a stage nor the deletion of the funnel.
 */
const standing = (context: Context, pipelineId: string, stageId?: string): number =>
  messages(context).count({
    match: {
      "dealData.pipelineId": pipelineId,
      status: "STATUS_OPEN",
      type: DEAL,
      ...(stageId && { "dealData.stageId": stageId }),
    },
  });

const dealsText = (count: number) => (count === 1 ? "1 oportunidade aberta" : `${count} oportunidades abertas`);

/** Refuses to delete stages that automations use, which would then fail unseen. */
function demandUnused(context: Context, before: PipelineJson, after: PipelineJson): void {
  // Starts with all former stage ids and strikes out those that remain, which leaves the removed
  // ones.
  const gone = new Set(before.stages?.map(({ id }) => id));
  for (const { id } of after.stages ?? []) gone.delete(id);
  const active = context.records(PipelineAutomationSchema).list({ match: { pipelineId: before.id, status: "active" } });
  for (const { name, rules = [] } of active) {
    // A rule matters if it has actions and is not switched off; a missing `enabled` counts as on.
    // It breaks if its own stage goes or if one of its actions loses something it needs.
    const isBroken = rules.some(
      ({ enabled, stageId, actions = [] }) =>
        enabled !== false &&
        actions.length > 0 &&
        ((stageId && gone.has(stageId)) ||
          actions.some((action) => {
            // Compares the action against both states of the funnel. An action that was incomplete
            // before does not block the save; only one that this change would break does.
            const missing = (pipeline: PipelineJson) => missingIn(action.type!, parametersOf(action), pipeline);
            return missing(after) && !missing(before);
          })),
    );
    if (isBroken)
      throw invalid(
        `A automação "${name}" usa uma etapa ou um motivo de perda que sairia deste funil. Mude ou pause a automação antes.`,
        "stages",
      );
  }
}

// A copied funnel has stages of its own, so that a deal that changes the funnel enters one.
rule(PipelineService.method.create, ({ pipeline = {} }, context) => ({
  pipeline: pipelines(context).create(
    prepared({ ...pipeline, stages: pipeline.stages?.map((stage) => ({ ...stage, id: "" })) }),
  ),
}));

// All checks come before the write and share its transaction, so a refusal leaves funnel, webhooks
// and deals as they were. `rename` runs last because it compares the former funnel with the stored
// one.
rule(PipelineService.method.update, ({ id, pipeline = {}, updateMask }, context) => {
  const key = id || pipeline.id || "";
  return context.transaction(() => {
    const before = pipelines(context).get(key);
    const after = prepared(changed(PipelineSchema, before, pipeline, updateMask));
    for (const { id: stageId, name } of before.stages ?? []) {
      // Stages are compared by id, so a renamed or moved stage does not count as removed.
      if (after.stages!.some((stage) => stage.id === stageId)) continue;
      const count = standing(context, key, stageId);
      if (count)
        throw invalid(
          `A etapa "${name}" tem ${dealsText(count)}. Mova as oportunidades antes de retirar a etapa.`,
          "stages",
        );
    }
    demandUnused(context, before, after);
    const stored = pipelines(context).update(key, after);
    rename(context, before, stored);
    return { pipeline: stored };
  });
});

const leadsInto = (context: Context, pipelineId: string) =>
  context.records(LeadWebhookSchema).list({ match: { pipelineId } });

/** Copies new names of funnel and stages to the deals, for lists and reports. */
function rename(context: Context, before: PipelineJson, after: PipelineJson): void {
  // Webhooks carry a copy of the funnel's name too, whether they are active or not.
  if (before.name !== after.name)
    for (const webhook of leadsInto(context, after.id!))
      context
        .records(LeadWebhookSchema)
        .update(webhook.id!, { ...webhook, pipelineName: after.name }, { version: false });
  // Maps stage ids to new names, only for stages that existed before under another name. A stage
  // just added has no deals to correct.
  const renamed = new Map(
    after
      .stages!.filter(({ id, name }) => before.stages?.some((old) => old.id === id && old.name !== name))
      .map(({ id, name }) => [id!, name!]),
  );
  if (!renamed.size && before.name === after.name) return;
  // If only stages were renamed, the deals in those stages suffice. A new funnel name concerns
  // every deal of the funnel, so the stage filter is dropped.
  const stageIds = before.name === after.name ? { "dealData.stageId": [...renamed.keys()] } : {};
  const deals = messages(context);
  for (const deal of deals.list({
    match: { "dealData.pipelineId": after.id!, status: ["STATUS_OPEN", "STATUS_CLOSED"], type: DEAL, ...stageIds },
  })) {
    // A stage that was not renamed keeps the name the deal already has, which also covers closed
    // deals whose stage is gone from the funnel.
    const dealData = {
      ...deal.dealData,
      pipelineName: after.name,
      stageName: renamed.get(deal.dealData!.stageId!) ?? deal.dealData!.stageName,
    };
    // Write without a version and without a new date, since no user has changed the deal.
    context.store.put(MessageSchema.typeName, context.orgId, {
      id: deal.id!,
      data: { ...deal, dealData } as JsonObject,
    });
  }
}

// The deletion itself is left to `generic`, which runs only after both checks pass: no open deals,
// and no active webhook that still sends leads here.
rule(PipelineService.method.delete, (request, context, generic) => {
  const count = standing(context, request.id ?? "");
  if (count)
    throw invalid(`Este funil tem ${dealsText(count)}. Feche ou mova as oportunidades antes de excluir o funil.`);
  // Paused webhooks do not block the deletion, and the message names the first active one.
  const [source] = leadsInto(context, request.id ?? "").filter(({ active }) => active);
  if (source)
    throw invalid(
      `Os leads de "${source.name}" entram neste funil. Escolha outro em Entrada de leads antes de excluir o funil.`,
    );
  return generic(request);
});
