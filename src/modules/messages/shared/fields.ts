/*
 * Captions for the template fields that are named to users; OF ties them to their message type.
 */
import type { MessageTemplateJson } from "#schema/message_template/message_template_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const messageTemplateFields = {
  [OF]: "message_template.MessageTemplate",
  name: { caption: "Nome" },
  subject: { caption: "Assunto" },
} satisfies Fields<MessageTemplateJson>;
