import { AiTextService } from "#schema/ai/text/text_pb.js";
import { rule } from "../../core/rules.ts";
import { voiceOf } from "./shared/agents.ts";
import { askAi } from "./shared/askAi.ts";
import { writeText } from "./writeText.ts";

rule(AiTextService.method.generate, async ({ integrationId, agentId, ...wish }, context) => {
  const { texto } = await askAi(context, writeText, { ...wish, voice: voiceOf(context, agentId) }, { integrationId });
  const most = wish.maxCharacters ?? 0;
  return { content: most > 0 && texto.length > most ? `${texto.slice(0, most - 1).replace(/\s+\S*$/, "")}…` : texto };
});
