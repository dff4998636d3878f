/*
 * Describes message templates to the filter catalogue: which fields can be filtered, which
 * ready-made filters exist and where the rows come from. The choices for event, channel and Meta
 * status are derived from the shared lists, so a new entry there shows up here as well. Rows come
 * from allTemplates, which mixes stored templates with the built-in texts and works out isDefault
 * for the latter on each call. The presets therefore filter computed values too, not just stored
 * ones.
 */
import { MessageTemplateSchema } from "#schema/message_template/message_template_pb.js";
import { META_STATUS_LABELS, TEMPLATE_CHANNELS } from "../../../src/modules/messages/shared/templateTexts.ts";
import type { Catalog } from "../../core/catalogs.ts";
import { eventTypes } from "./messageEvents.ts";
import { allTemplates } from "./messageTemplate.rules.ts";

/**
 * The field names must match those of the rows from allTemplates; "whatsappOfficial.status" is a
 * path into the nested approval data.
 */
const catalog: Catalog = {
  module: "message_template",
  record: MessageTemplateSchema,
  fields: [
    {
      fieldName: "eventType",
      label: "Envio",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      pin: true,
      values: eventTypes.map(({ id, name }) => ({ value: id, label: name })),
    },
    {
      fieldName: "channel",
      label: "Canal",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      pin: true,
      values: TEMPLATE_CHANNELS.map(({ value, text }) => ({ value, label: text })),
    },
    { fieldName: "isDefault", label: "Em uso", fieldType: "BOOLEAN" },
    { fieldName: "systemDefault", label: "Texto do sistema", fieldType: "BOOLEAN" },
    {
      fieldName: "whatsappOfficial.status",
      label: "Situação na Meta",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      values: Object.entries(META_STATUS_LABELS).map(([value, label]) => ({ value, label })),
    },
  ],
  presets: [
    {
      id: "uso",
      name: "Em uso",
      description: "O que os clientes recebem hoje",
      conditions: [{ fieldName: "isDefault", fieldType: "BOOLEAN", operator: "EQUALS", value: "true" }],
    },
    {
      id: "proprios",
      name: "Da empresa",
      description: "Textos que a sua empresa escreveu",
      conditions: [{ fieldName: "systemDefault", fieldType: "BOOLEAN", operator: "EQUALS", value: "false" }],
    },
  ],
  list: allTemplates,
};
export default catalog;
