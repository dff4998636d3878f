import { AiTextService } from "#schema/ai/text/text_pb.js";
import { rule } from "../../core/rules.ts";
import { voiceOf } from "./shared/agents.ts";
import { askAi } from "./shared/askAi.ts";
import { cutText } from "./shared/words.ts";
import { writeText } from "./writeText.ts";

rule(AiTextService.method.generate, async ({ integrationId, agentId, ...wish }, context) => {
  const { texto } = await askAi(context, writeText, { ...wish, voice: voiceOf(context, agentId) }, { integrationId });
  return { content: wish.maxCharacters ? cutText(texto, wish.maxCharacters) : texto };
});
