import { reactive, type Ref } from "vue";
import type { TeamMessageJson } from "#schema/teamchat/teamchat_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import type { ChatAttachment, ChatMessage } from "../supportcenter/shared/chatMessage";
import { useTeamChat } from "./useTeamChat";

/** What can be done to a message of the open conversation. */
export function useTeamMessageSteps(id: Ref<string>, messages: Ref<TeamMessageJson[]>) {
  const chat = useTeamChat();
  const { service } = chat;
  const transcribing = reactive(new Set<string>());

  const replace = (message: TeamMessageJson) =>
    (messages.value = messages.value.map((one) => (one.id === message.id ? message : one)));

  /** Changes messages independently of each other; an answer goes into its own conversation. */
  function change(step: (own: string) => Promise<TeamMessageJson | undefined>, failed: string): Promise<boolean> {
    const own = id.value;
    const work = useWork("Chat interno");
    return work.run(
      async () => {
        const stored = await step(own);
        if (stored && id.value === own) replace(stored);
      },
      { failed },
    );
  }

  async function edit(message: ChatMessage, content: string) {
    const draft = chat.draftOf(id.value);
    const isDone = await change(
      (own) => service.editMessage(own, message.id, content),
      "Não foi possível alterar a mensagem.",
    );
    if (!isDone) draft.edit ??= { id: message.id, text: content };
  }

  async function remove(message: ChatMessage) {
    const own = id.value;
    const question = "Apagar esta mensagem? O conteúdo é removido para todos.";
    if (await agrees($confirm(question, "Apagar mensagem")))
      await change(() => service.deleteMessage(own, message.id), "Não foi possível apagar a mensagem.");
  }

  const react = (message: ChatMessage, emoji: string) =>
    change((own) => service.react(own, message.id, emoji), "Não foi possível reagir à mensagem.");

  async function transcribeAttachment(message: ChatMessage, attachment: ChatAttachment) {
    const key = `${message.id}:${attachment.id}`;
    if (transcribing.has(key)) return;
    transcribing.add(key);
    await change(async (own) => {
      const transcription = await service.transcribeAudio(own, message.id, attachment.id);
      const stored = messages.value.find((one) => one.id === message.id);
      const attachments = stored?.attachments?.map((file) =>
        file.fileId === attachment.id ? { ...file, transcription } : file,
      );
      return stored && { ...stored, attachments };
    }, "Não foi possível transcrever o áudio.");
    transcribing.delete(key);
  }

  return { transcribing, replace, edit, remove, react, transcribeAttachment };
}
