/** Half of the sample company's customers are also in an external CRM. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { Sample } from "../../../core/samples/samples.ts";
import { complete } from "../../integrations/shared/connections.ts";
import { visitorsOf } from "../contacts.ts";
import { keepConfig } from "./handOff.ts";
import { keepPlayed } from "./playedCrm.ts";

/**
 * The contacts read further down are the source of the CRM records. With none there, the settings
 * would be kept but the CRM would stay empty.
 */
export const after = ["supportcenter"];
export const demoOnly = true;

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const integrations = context.records(IntegrationSchema);
  const connected = {
    status: "INTEGRATION_STATUS_CONNECTED",
    activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
    isDefault: true,
  } as const;
  // The fixed id lets a second run find the integration instead of creating it again.
  const account =
    integrations.find("crm-vendas") ??
    integrations.create(complete({ ...connected, name: "Pipedrive da empresa", service: "pipedrive" }), "crm-vendas");
  // The pipeline id here must be one of those the simulated CRM lists in its catalog.
  keepConfig(context, {
    provider: "pipedrive",
    integrationId: account.id,
    identifyOrder: ["email", "phone", "name"],
    autoLink: true,
    rememberLink: true,
    autoCreate: "CRM_AUTO_CREATE_MANUAL",
    logOnResolve: false,
    confirmBeforeLog: true,
    departmentPipelines: [{ departmentId: "vendas", pipelineId: "funil-vendas" }],
  });
  // Filtering comes before counting, so `index` runs only over visitors who have a name and an
  // address.
  const known = visitorsOf(context)
    .list()
    .filter(({ name, email, phone }) => name && (email || phone));
  // Every second visitor becomes a contact (0, 2, 4, 6) and every sixth also gets a deal (0, 6,
  // 12), with amounts of 180, 210 and 240.
  known.forEach(({ name = "", email = "", phone = "" }, index) => {
    if (index % 2) return;
    const { id } = keepPlayed(context, "contact", { name, email, phone });
    if (index % 6 === 0)
      keepPlayed(context, "deal", {
        contactId: id,
        title: `Cesta para ${name.split(" ")[0]}`,
        amount: String(180 + index * 5),
        pipelineId: "funil-vendas",
        stageId: "etapa-2",
      });
  });
};
export default sample;
