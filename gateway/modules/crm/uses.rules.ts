/** Customers and sellers with open deals cannot be deleted. */
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { PipelineAutomationSchema } from "#schema/crm_automation/crm_automation_pb.js";
import { PipelineSchema } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { livesOn } from "../../core/uses.ts";
import { DEAL } from "./shared/deals.ts";

// The same rule is set for both members, as customers and sellers are both persons. The conditions
// on type and status leave out other messages and closed deals, which do not hold a person back.
for (const at of ["dealData.personId", "dealData.responsibleId"])
  livesOn({
    of: PersonSchema,
    by: MessageSchema,
    at,
    words: ["a oportunidade aberta", "oportunidades abertas"],
    only: [
      { fieldName: "type", value: DEAL },
      { fieldName: "status", value: "STATUS_OPEN" },
    ],
    remedy: "Feche a oportunidade ou troque a pessoa nela",
  });

// Has no `only`, so automations count here whatever their state.
livesOn({ of: PipelineSchema, by: PipelineAutomationSchema, at: "pipelineId", words: ["a automação", "automações"] });
