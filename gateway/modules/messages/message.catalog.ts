/*
 * Tells the catalog layer how the register of messages can be filtered: which fields are offered,
 * with their labels and operators, and which filters come ready-made. The choices for status,
 * channel, type and priority come from the vocabulary the screens share, so a value added there
 * appears here too. Beneath whatever the user picks lies `listedMessages`, which keeps deals out
 * of the list.
 */
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { channels, priorityOptions, statuses, typeOptions } from "../../../src/modules/messages/shared/vocabulary.ts";
import type { Catalog } from "../../core/catalogs.ts";
import { listedMessages } from "./message.rules.ts";

/**
 * For tables keyed by the stored value: an entry such as `{ X: { text: "Y" } }` becomes `{ value:
 * "X", label: "Y" }`, in the order of the table.
 */
const valuesOf = (table: Record<string, { text: string }>) =>
  Object.entries(table).map(([value, { text }]) => ({ value, label: text }));
const options = (entries: { value: string; text: string }[]) =>
  entries.map(({ value, text }) => ({ value, label: text }));

/**
 * The deal type is taken out of the choices for `type` because `where` already excludes deals, so
 * picking it could find nothing.
 */
const catalog: Catalog = {
  module: "message",
  record: MessageSchema,
  fields: [
    { fieldName: "createdAt", label: "Data", fieldType: "DATE", pin: true },
    {
      fieldName: "status",
      label: "Situação",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      pin: true,
      values: valuesOf(statuses),
    },
    {
      fieldName: "channel",
      label: "Canal",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      pin: true,
      values: valuesOf(channels),
    },
    {
      fieldName: "type",
      label: "Tipo",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      values: options(typeOptions.filter(({ value }) => value !== "MESSAGE_TYPE_DEAL")),
    },
    {
      fieldName: "priority",
      label: "Prioridade",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      values: options(priorityOptions),
    },
    { fieldName: "participantNames", label: "Destinatário", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "creatorName", label: "Enviada por", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "integrationName", label: "Conta de envio", fieldType: "STRING", operator: "CONTAINS" },
  ],
  presets: [
    {
      id: "falhas",
      name: "Com falha",
      description: "Mensagens que não chegaram",
      conditions: [{ fieldName: "status", fieldType: "MULTI_SELECT", operator: "IN", value: "STATUS_FAILED" }],
    },
    {
      id: "fila",
      name: "Na fila",
      conditions: [{ fieldName: "status", fieldType: "MULTI_SELECT", operator: "IN", value: "STATUS_PENDING" }],
    },
  ],
  where: listedMessages,
};
export default catalog;
