/*
 * Gives the captions that the CRM's records and requests show for their members, in Portuguese. A
 * table carries under `OF` the full name of its schema message, and `satisfies` checks it against
 * `Fields` of that message's JSON type while keeping its own narrower type. `OF` is a value import
 * because it serves as a computed key at run time; the message types vanish on compiling.
 */
import type { ConnectSourceRequestJson } from "#schema/crm_prospect/crm_prospect_pb.js";
import type { CloseDealRequestJson } from "#schema/crm_deal/crm_deal_pb.js";
import type { LeadWebhookJson } from "#schema/crm_leadwebhook/crm_leadwebhook_pb.js";
import type { PipelineJson, StageJson, LossReasonJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import type { InactivityRuleJson } from "#schema/inactivityrule/inactivityrule_pb.js";
import type { PipelineAutomationJson } from "#schema/crm_automation/crm_automation_pb.js";
import type { ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const activityFields = {
  [OF]: "crm_activity.Activity",
  title: { caption: "O que fazer" },
  content: { caption: "Detalhes" },
} satisfies Fields<ActivityJson>;

/**
 * Here `name` is captioned with the word for the record itself, not with a plain "Nome".
 */
export const pipelineAutomationFields = {
  [OF]: "crm_automation.PipelineAutomation",
  name: { caption: "Automação" },
} satisfies Fields<PipelineAutomationJson>;

export const inactivityRuleFields = {
  [OF]: "inactivityrule.InactivityRule",
  name: { caption: "Regra" },
} satisfies Fields<InactivityRuleJson>;

export const pipelineFields = {
  [OF]: "crm_pipeline.Pipeline",
  name: { caption: "Funil" },
  description: { caption: "Descrição" },
} satisfies Fields<PipelineJson>;

export const leadWebhookFields = {
  [OF]: "crm_leadwebhook.LeadWebhook",
  name: { caption: "Nome" },
  secret: { caption: "Segredo da assinatura" },
} satisfies Fields<LeadWebhookJson>;

/**
 * The keys are those of the request, not of the deal, which is why `closeNotes` stands here and
 * not in `dealFields`.
 */
export const closeDealFields = {
  [OF]: "crm_deal.CloseDealRequest",
  closeNotes: { caption: "Anotação" },
} satisfies Fields<CloseDealRequestJson>;

export const connectSourceFields = {
  [OF]: "crm_prospect.ConnectSourceRequest",
  account: { caption: "Nome da conta" },
  key: { caption: "Chave de acesso" },
} satisfies Fields<ConnectSourceRequestJson>;

/**
 * `dealFields` captions `dealData.stageName` with the same word, so a new wording has to be
 * changed in both places.
 */
export const stageFields = {
  [OF]: "crm_pipeline.Stage",
  name: { caption: "Etapa" },
} satisfies Fields<StageJson>;

export const lossReasonFields = {
  [OF]: "crm_pipeline.LossReason",
  name: { caption: "Motivo da perda" },
} satisfies Fields<LossReasonJson>;
