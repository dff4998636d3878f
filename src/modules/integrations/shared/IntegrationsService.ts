import { IntegrationsService as calls } from "#schema/integrations/integrations_calls.js";
import type { IntegrationJson, ListRequestJson } from "#schema/integrations/integrations_pb.js";
import { BaseService } from "@/core/services/BaseService";

/** Connected, and not switched off. */
export const isOperational = ({ status, activationStatus }: IntegrationJson): boolean =>
  status === "INTEGRATION_STATUS_CONNECTED" && activationStatus !== "INTEGRATION_ACTIVATION_STATUS_INACTIVE";

export const environmentLabel = ({ environment }: IntegrationJson): string =>
  ({ ENVIRONMENT_TEST: "Homologação", ENVIRONMENT_PRODUCTION: "Produção" } as Record<string, string>)[environment ?? ""] ?? "";

/** The company's connections to outside providers. */
export class IntegrationsService extends BaseService<IntegrationJson> {
  override calls = calls;
  override entityKey = "integration";
  override filterModule = "integrations";

  /** The connections that serve one of the channels; with `includeAvailable`, also those that do not work now. */
  async listAll({ main, channels, includeAvailable }: { main?: string } & Pick<ListRequestJson, "channels" | "includeAvailable"> = {}) {
    const request: ListRequestJson = {
      filter: { ...(main && { main }) },
      ...(channels?.length && { channels }),
      ...(includeAvailable !== undefined && { includeAvailable }),
    };
    return (await this.call(calls.list, request)).integrationList ?? [];
  }
}
