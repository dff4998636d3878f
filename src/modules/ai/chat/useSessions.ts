/*
 * Keeps the list of conversations with its notice, and saves titles and pins through the service.
 * What the server returns is merged by `replace`, which builds a new array because a shallow ref
 * does not notice changes inside the old one. A conversation with a placeholder title is named
 * once both sides have written.
 */
import { ref, shallowRef } from "vue";
import type { ChatMessageJson, ChatSessionJson } from "#schema/ai/chat/chat_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { getErrorMessage } from "@/core/services/errors";
import type { AiChatService } from "./AiChatService";

const untitled = new Set(["", "Nova conversa", "Nova sessão"]);
const LONGEST_TITLE = 50;

/**
 * A role may come as a long name, a short name or a number: `MESSAGE_ROLE_ASSISTANT`, `ASSISTANT`
 * and 3 all match the assistant.
 */
const isRole = (role: unknown, name: "USER" | "ASSISTANT") =>
  [`MESSAGE_ROLE_${name}`, name, name === "USER" ? 2 : 3].includes(role as string);
export const isUser = ({ role }: ChatMessageJson) => isRole(role, "USER");
export const isAssistant = ({ role }: ChatMessageJson) => isRole(role, "ASSISTANT");

/** The user's conversations with the assistant, as the list beside them shows them. */
export function useSessions(service: AiChatService) {
  const sessions = shallowRef<ChatSessionJson[]>([]);
  const notice = ref("");
  const reading = useLoad();

  const loadSessions = () =>
    reading.run(
      () => service.listSessions(),
      (found) => (sessions.value = found),
      { lost: (failure) => (notice.value = getErrorMessage(failure, "As conversas não puderam ser carregadas.")) },
    );

  // Fields missing from the answer keep their old values, and an unknown id adds nothing.
  const replace = (session?: ChatSessionJson) => {
    if (session?.id)
      sessions.value = sessions.value.map((one) => (one.id === session.id ? { ...one, ...session } : one));
  };

  async function saveTitle(id: string, title: string) {
    if (title.trim()) replace(await service.rename(id, title.trim()));
  }

  /** After its first answer a conversation is called by what it is about, or by how it began. */
  async function nameSession(id: string, stored: ChatMessageJson[]) {
    const session = sessions.value.find((one) => one.id === id);
    if (!session || !untitled.has(session.title ?? "") || !stored.some(isUser) || !stored.some(isAssistant)) return;
    // A failed rename ends in the catch as well, not just a failed generation.
    try {
      const { title } = await service.generateTitle(id);
      if (title) await saveTitle(id, title);
    } catch {
      const first = (stored.find(isUser)?.content ?? "").trim();
      // An opening of 60 characters is cut to 50 and gets three dots.
      const title = first.length > LONGEST_TITLE ? `${first.slice(0, LONGEST_TITLE).trim()}...` : first;
      await saveTitle(id, title).catch(() => undefined);
    }
  }

  async function pin(id: string) {
    const session = sessions.value.find((one) => one.id === id);
    replace(await service.pin(id, !session?.pinned));
    // Sorting is stable, so the order within pinned and unpinned conversations stays.
    sessions.value = [...sessions.value].sort(
      (one, other) => Number(other.pinned ?? false) - Number(one.pinned ?? false),
    );
  }

  return { sessions, notice, reading, loadSessions, replace, saveTitle, nameSession, pin };
}
