/** The company's connections: those that work, unless a list asks for all. */
import { IntegrationsService } from "#schema/integrations/integrations_pb.js";
import { rule } from "../../core/rules.ts";
import { isWorking } from "../messages/shared/sending.ts";

rule(IntegrationsService.method.list, ({ channels = [], includeAvailable, ...request }, _context, generic) => {
  const { integrationList = [] } = generic(request);
  const isWanted = channels.length > 0 ? new Set(channels) : undefined;
  return {
    integrationList: integrationList.filter(
      (integration) => (includeAvailable || isWorking(integration)) && (!isWanted || isWanted.has(integration.channel!)),
    ),
  };
});
