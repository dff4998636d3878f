/*
 * Fills a demonstration company with three finished conversations and two grants to outside
 * applications. All of them are stored for one user, who is chosen first, because conversations
 * are listed by their userId and would be seen by nobody without it.
 */
import { ChatSessionSchema, type ChatMessageJson } from "#schema/ai/chat/chat_pb.js";
import { OAuth2GrantSchema } from "#schema/oauth2/grants_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { newId } from "../../core/records.ts";
import type { Sample } from "../../core/samples/samples.ts";

export const after = ["integrations"];
export const demoOnly = true;

const talks: [title: string, question: string, answer: string][] = [
  [
    "Vendas da semana",
    "Como foi a semana?",
    "A semana foi melhor que a anterior.\n\n```kpi\nVendido | R$ 4.812,30 | 31 vendas\nTíquete médio | R$ 155,24\n```",
  ],
  [
    "Queijos mais vendidos",
    "Quais queijos vendem mais?",
    "| Produto | Vendido |\n| --- | --- |\n| Queijo Canastra curado | R$ 1.340,00 |\n| Queijo Minas padrão | R$ 612,40 |",
  ],
  [
    "Texto para a vitrine",
    "Escreva uma frase para a vitrine",
    "**Da serra para a sua mesa.** Cafés, queijos e doces de quem faz com calma.",
  ],
];

const sample: Sample = (context, size) => {
  // Holds the ids of the administrator groups, to find a member who belongs to one.
  const bosses = new Set(
    context
      .records(UserGroupSchema)
      .list()
      .filter(({ administrator }) => administrator)
      .map(({ id }) => id),
  );
  const members = context.users.list().filter(({ orgs }) => orgs?.[context.orgId]);
  // Prefers the calling user, then a member of an administrator group, then the first member. In a
  // company without members this stays undefined.
  const user =
    context.caller.user ?? members.find(({ orgs }) => bosses.has(orgs![context.orgId].groupId)) ?? members[0];
  // Smaller sizes get no samples from here, and neither does a company without a user to own them.
  if (size !== "full" || !user) return;
  const say = (role: ChatMessageJson["role"], content: string): ChatMessageJson => ({
    id: newId(),
    role,
    content,
    createdAt: new Date().toISOString(),
  });
  for (const [title, question, answer] of talks) {
    context.records(ChatSessionSchema).create({
      title,
      status: "SESSION_STATUS_ACTIVE",
      userId: user.id,
      messages: [say("MESSAGE_ROLE_USER", question), say("MESSAGE_ROLE_ASSISTANT", answer)],
    });
  }
  for (const [clientName, scopes] of [
    ["Planilha Inteligente", ["product:read"]],
    ["Painel do contador", ["financial:read", "fiscal:read"]],
  ] as const) {
    // The list above is read-only because of "as const", so the scopes are copied into a new
    // array.
    context
      .records(OAuth2GrantSchema)
      .create({ clientName, scopes: [...scopes], userId: user.id, userName: user.name });
  }
};
export default sample;
