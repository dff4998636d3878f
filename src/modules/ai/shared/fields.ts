/*
 * Gives captions to the fields of several AI messages, one constant for each message type, with OF
 * naming the schema type it belongs to. Only some members have an entry here, and satisfies checks
 * each constant against the JSON type of its message.
 */
import type { ChatSessionJson } from "#schema/ai/chat/chat_pb.js";
import type { AgentLessonJson } from "#schema/ai/agent/lesson/lesson_pb.js";
import type { SuggestContextRequestJson } from "#schema/ai/agent/agent_pb.js";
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

/**
 * The caption of brief is worded as a question to the user, so it reads as a prompt and not as a
 * column heading.
 */
export const suggestContextFields = {
  [OF]: "ai.agent.SuggestContextRequest",
  companyName: { caption: "Empresa" },
  brief: { caption: "O que ele vai fazer?" },
} satisfies Fields<SuggestContextRequestJson>;

export const agentLessonFields = {
  [OF]: "ai.agent.lesson.AgentLesson",
  title: { caption: "Título" },
  content: { caption: "Lição" },
} satisfies Fields<AgentLessonJson>;

export const chatSessionFields = {
  [OF]: "ai.chat.ChatSession",
  title: { caption: "Título da conversa" },
} satisfies Fields<ChatSessionJson>;
