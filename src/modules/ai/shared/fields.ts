import type { GenerateRequestJson } from "#schema/ai/text/text_pb.js";
import type { AiGatewayJson } from "#schema/ai/gateway/gateway_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const aiGatewayFields = {
  [OF]: "ai.gateway.AiGateway",
  functionId: { caption: "Função" },
  displayName: { caption: "Nome" },
} satisfies Fields<AiGatewayJson>;

export const generateRequestFields = {
  [OF]: "ai.text.GenerateRequest",
  subject: { caption: "Sobre o que é o texto" },
} satisfies Fields<GenerateRequestJson>;
