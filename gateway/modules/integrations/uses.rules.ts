/** Accounts that others send with or live on. */
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { AgentSchema } from "#schema/ai/agent/agent_pb.js";
import { BillingPlanSchema } from "#schema/billingplan/billingplan_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ReadjustmentPlanSchema } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { emptiedWith } from "../../core/names.ts";
import { livesOn } from "../../core/uses.ts";

const of = IntegrationSchema;
// A billing plan can name a separate account for each channel, so each field is registered on its
// own. The words are the singular and plural by which the plan is called.
for (const at of ["emailIntegrationId", "whatsappIntegrationId", "smsIntegrationId"])
  livesOn({ of, by: BillingPlanSchema, at, words: ["o plano de cobrança", "planos de cobrança"] });
// Readjustment plans are registered for e-mail and WhatsApp only.
for (const at of ["emailIntegrationId", "whatsappIntegrationId"])
  livesOn({ of, by: ReadjustmentPlanSchema, at, words: ["o plano de reajuste", "planos de reajuste"] });
emptiedWith({ of, by: AgentSchema, at: "integrationId" });
// The dotted path reaches a field inside a nested object, as does the carrier's below.
emptiedWith({ of, by: ScheduleSchema, at: "googleCalendar.integrationId" });
emptiedWith({ of, by: PersonSchema, at: "carrier.integrationId" });
