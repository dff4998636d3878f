/** The AI connections that forms offer. */
import { ChatService } from "#schema/ai/chat/chat_pb.js";
import { rule } from "../../core/rules.ts";
import { fieldOf } from "../integrations/shared/chatCompletions.ts";
import { aiConnections } from "./shared/askAi.ts";

// Without an integrationId each connection passes; an id that aiConnections does not return gives
// an empty list, not an error. The order stays that of aiConnections, default connections first.
rule(ChatService.method.listAvailableModels, ({ integrationId }, context) => ({
  models: aiConnections(context)
    .filter(({ id }) => !integrationId || id === integrationId)
    .map((integration) => ({
      integrationId: integration.id,
      integrationName: integration.name,
      service: integration.service,
      model: fieldOf(integration, "model"),
    })),
}));
