import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { IntegrationsService } from "#schema/integrations/integrations_calls.js";
import { ref, watch } from "vue";
import type { DomainService } from "./DomainService";

type Integration = Pick<IntegrationJson, "id" | "name" | "description">;

/** The name of the integration that writes a domain's DNS records, looked up once for each. */
export function useIntegrationName(service: DomainService) {
  const integrations: Integration[] = [];
  const integrationName = ref("");

  async function find(id: string): Promise<Integration | undefined> {
    const known = integrations.find((integration) => integration.id === id);
    if (known) return known;
    const { integration } = await service.call(IntegrationsService.get, { id });
    if (!integration?.id) return undefined;
    if (!integrations.some((entry) => entry.id === integration.id)) integrations.push(integration);
    return integration;
  }

  async function loadIntegrationName(): Promise<void> {
    const id = service.record.integrationId;
    integrationName.value = "";
    if (!id) return;
    // Without an answer the name stays empty; the domain works all the same.
    const integration = await find(id).catch(() => undefined);
    if (service.record.integrationId === id)
      integrationName.value = integration?.name || integration?.description || "";
  }
  watch(() => service.record.integrationId, loadIntegrationName);

  return { integrations, integrationName };
}
