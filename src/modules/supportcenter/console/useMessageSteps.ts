/** What can be done with a message that stands in the open conversation. */
import { reactive } from "vue";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWorks } from "@/core/dialogs/useWork";
import type { CaseRow } from "../shared/caseRow";
import { type ChatAttachment, type ChatMessage, fromInteraction } from "../shared/chatMessage";
import { logged } from "../shared/logged";
import type { Console } from "./state";

type ReaderOf = (item?: CaseRow) => Parameters<typeof fromInteraction>[1];

/**
 * Each step notes its conversation before the first wait, so an answer that arrives after the
 * operator has moved on still changes the conversation where it began.
 */
export function useMessageSteps(desk: Console, readerOf: ReaderOf) {
  const { service, state, selected, messages } = desk;
  const transcribing = reactive(new Set<string>());
  const workOn = useWorks("Conversa");

  async function edit(message: ChatMessage, content: string) {
    const caseId = state.selectedId;
    if (!caseId || !message.id) return;
    const draft = desk.draftOf(caseId);
    const store = async () => {
      const changed = await service.editMessage(caseId, message.id, content);
      // The message changes only after the server has answered. Where the answer lacks a value,
      // the typed text and this computer's time stand in.
      messages.change(caseId, message.id, {
        content: changed?.content ?? content,
        editedAt: changed?.editedAt ?? new Date().toISOString(),
      });
    };
    await workOn(`edit ${message.id}`).run(store, {
      title: "Não foi possível editar",
      failed: "Falha ao editar a mensagem. Tente novamente.",
      // Gives the typed text back to the draft of its own conversation. An edit begun in the
      // meantime is kept, because ??= fills only an empty place.
      lost: () => (draft.edit ??= { id: message.id, text: content }),
    });
  }

  async function remove(message: ChatMessage) {
    const caseId = state.selectedId;
    const question = "Apagar esta mensagem? O conteúdo é removido para todos.";
    if (!(await agrees($confirm(question, "Apagar mensagem")))) return;
    const erase = async () => {
      // The server goes first: if it refuses, forget is not reached and the message keeps its
      // words.
      await service.deleteMessage(caseId, message.id);
      forget(caseId, message.id);
    };
    await workOn(`remove ${message.id}`).run(erase, {
      title: "Apagar mensagem",
      failed: "Não foi possível apagar a mensagem.",
      lost: logged("apagar mensagem"),
    });
  }

  /** Neither the message nor what quotes it keeps its words. */
  function forget(caseId: string, id: string) {
    const draft = desk.draftOf(caseId);
    if (draft.edit?.id === id) draft.edit = undefined;
    // The message stays in its place, marked as deleted and emptied, so the order of the
    // conversation does not change.
    messages.change(caseId, id, {
      deleted: true,
      content: "",
      attachments: [],
      sharedContacts: [],
      pix: undefined,
      reactions: [],
      linkPreview: undefined,
    });
    // A quoting message carries its own copy of the quoted words, which would otherwise outlive
    // the original. The rest of the preview stays, so it still shows as a reply.
    for (const quoting of messages.get(caseId)) {
      if (quoting.replyToInteractionId === id && quoting.replyPreview)
        messages.change(caseId, quoting.id, { replyPreview: { ...quoting.replyPreview, content: "" } });
    }
  }

  async function react(message: ChatMessage, emoji: string) {
    const item = selected.value;
    if (!item) return;
    const store = async () => {
      const changed = await service.reactToMessage(item.id, message.id, emoji);
      // Only the reactions are taken from the answer; other members of the message that may have
      // changed meanwhile are left alone.
      if (changed)
        messages.change(item.id, message.id, { reactions: fromInteraction(changed, readerOf(item)).reactions });
    };
    await workOn(`${emoji} ${message.id}`).run(store, {
      title: "Reagir",
      failed: "Não foi possível reagir à mensagem.",
    });
  }

  async function transcribe(message: ChatMessage, attachment: ChatAttachment) {
    const caseId = state.selectedId;
    const key = `${message.id}:${attachment.id}`;
    // There is no wait between this test and the add, so a second click on the same audio returns
    // here. Two attachments of one message have different keys and can run side by side.
    if (transcribing.has(key)) return;
    transcribing.add(key);
    const listen = async () => {
      const transcription = await service.transcribeMessageAudio(caseId, message.id, attachment.id);
      // Looked up again after the wait, since the message may have changed or left the cache. The
      // text is put on its current attachments, not on those of the moment of the click.
      const held = messages.get(caseId).find(({ id }) => id === message.id);
      if (held)
        messages.change(caseId, message.id, {
          attachments: held.attachments.map((file) => (file.id === attachment.id ? { ...file, transcription } : file)),
        });
    };
    await workOn(key).run(listen, { title: "Não foi possível transcrever o áudio" });
    transcribing.delete(key);
  }

  return { transcribing, edit, remove, forget, react, transcribe };
}
