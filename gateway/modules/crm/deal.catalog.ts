/*
 * Describes how lists of deals can be filtered: which of the shared deal fields are offered, and
 * ready-made filters for open, won and lost deals. The presets differ only in the outcome they ask
 * for, and their ids are referred to further down.
 */
import { MessageSchema, type DealDataJson } from "#schema/apps/message/message_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { dealFields } from "../../../src/modules/crm/shared/dealFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "crm.deal",
  record: MessageSchema,
  fields: filterFields(dealFields, {
    "dealData.responsibleId": { pin: true },
    "dealData.personId": {},
    "dealData.amount": {},
    createdAt: { pin: true },
    "dealData.closeForecast": {},
    "dealData.outcome": {},
    resolvedAt: {},
    "dealData.pipelineId": {},
    "dealData.stageName": {},
    "dealData.lossReasonName": {},
    "dealData.campaignName": {},
    tags: {},
  }),
  presets: [
    {
      id: "andamento",
      name: "Em andamento",
      conditions: [
        { fieldName: "dealData.outcome", fieldType: "MULTI_SELECT", operator: "IN", value: "DEAL_OUTCOME_OPEN" },
      ],
    },
    {
      id: "ganhas",
      name: "Ganhas",
      conditions: [
        { fieldName: "dealData.outcome", fieldType: "MULTI_SELECT", operator: "IN", value: "DEAL_OUTCOME_CONCLUDED" },
      ],
    },
    {
      id: "perdidas",
      name: "Perdidas",
      conditions: [
        { fieldName: "dealData.outcome", fieldType: "MULTI_SELECT", operator: "IN", value: "DEAL_OUTCOME_LOST" },
      ],
    },
  ],
  // Names the preset to which a lost deal belongs, and gives undefined for the others. The text
  // has to match the id of that preset above.
  leftOut: ({ dealData }) =>
    (dealData as DealDataJson | undefined)?.outcome === "DEAL_OUTCOME_LOST" ? "perdidas" : undefined,
  // Deals share their record type with other messages, such as notices to customers, so this
  // condition keeps those out.
  where: () => ({ conditions: [{ fieldName: "type", value: "MESSAGE_TYPE_DEAL" }] }),
};
export default catalog;
