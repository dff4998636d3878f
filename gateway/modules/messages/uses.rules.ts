import { MessageTemplateSchema } from "#schema/message_template/message_template_pb.js";
import { ReadjustmentPlanSchema } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { emptiedWith } from "../../core/names.ts";

/** Plans whose text is gone write the usual one. */
for (const at of ["emailTemplateId", "whatsappTemplateId"])
  emptiedWith({ of: MessageTemplateSchema, by: ReadjustmentPlanSchema, at });
