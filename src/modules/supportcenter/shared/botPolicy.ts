import type { AgentJson } from "#schema/ai/agent/agent_pb.js";
import type { ChannelBotPolicyJson } from "#schema/supportcenter/channel/channel_pb.js";

/** No agent answers on the channel. */
export const emptyBotPolicy = (): Required<ChannelBotPolicyJson> => ({ agentId: "", when: "" });

/** When an agent takes the conversations of a channel. */
export const botMoments = [
  { value: "always", text: "Sempre, desde a primeira mensagem" },
  { value: "outside_hours", text: "Fora do horário de atendimento" },
  { value: "nobody_available", text: "Quando ninguém da equipe pode atender" },
] as const;

export interface AgentOption {
  id: string;
  name: string;
  integrationId: string;
}

export const agentOption = ({ id = "", name, code, integrationId = "" }: AgentJson): AgentOption => ({
  id,
  name: name || code || id,
  integrationId,
});

/** With the chosen agent, also where it is not among those that were loaded. */
export const withChosen = (options: readonly AgentOption[], chosen = ""): AgentOption[] =>
  !chosen || options.some(({ id }) => id === chosen)
    ? [...options]
    : [{ id: chosen, name: "Agente escolhido", integrationId: "" }, ...options];
