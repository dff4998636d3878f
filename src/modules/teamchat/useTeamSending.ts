import { computed, onScopeDispose, reactive, type Ref, shallowRef } from "vue";
import type { TeamMessageJson, TeamParticipantJson } from "#schema/teamchat/teamchat_pb.js";
import { tell } from "@/core/dialogs/useWork";
import type { ChatMessage } from "../supportcenter/shared/chatMessage";
import {
  giveBack,
  hasContent,
  type OutgoingMessage,
  type PendingAttachment,
  takeMessages,
} from "../supportcenter/shared/drafts";
import { post } from "../supportcenter/shared/posting";
import { mentionsIn } from "./messages";
import { useTeamChat } from "./useTeamChat";

interface Waiting {
  id: string;
  content: string;
  files: number;
  note: string;
}

/** What is written in the open conversation leaves its draft at once, so that the next message can be written. */
export function useTeamSending(id: Ref<string>, participants: Ref<TeamParticipantJson[]>, isGroup: Ref<boolean>) {
  const chat = useTeamChat();
  const replyTarget = shallowRef<ChatMessage>();
  const outgoing = reactive(new Map<string, Waiting[]>());
  const waiting = computed(() => outgoing.get(id.value) ?? []);

  /** One message goes after the other; what is refused comes back into its draft. */
  let sending: Promise<unknown> = Promise.resolve();
  function sendTeamMessage({ content, attachments }: { content: string; attachments: PendingAttachment[] }) {
    const own = id.value;
    const draft = chat.draftOf(own);
    const parcels = takeMessages(draft, content, attachments);
    chat.keepDraft(own);
    const target = replyTarget.value;
    replyTarget.value = undefined;
    const [members, isOfGroup] = [participants.value, isGroup.value];
    const list = outgoing.get(own) ?? outgoing.set(own, []).get(own)!;

    async function postParcel(parcel: OutgoingMessage, repliesTo: string, mark: Waiting) {
      try {
        await post(parcel, {
          send: ({ content: text, attachments: files, once }) =>
            chat.service.sendMessage(own, text, files, repliesTo, mentionsIn(text, members, isOfGroup), once),
          read: ({ message }: { message?: TeamMessageJson }) => message,
          take: (message) => message && chat.handleTeamChatEvent({ type: "message", conversationId: own, message }),
          told: (note) => (mark.note = note),
        });
      } catch (error) {
        giveBack(draft, parcel);
        chat.keepDraft(own);
        tell("alert", "Chat interno", error, "Não foi possível enviar a mensagem.");
      } finally {
        list.splice(list.indexOf(mark), 1);
      }
    }

    for (const [index, parcel] of parcels.entries()) {
      list.push({ id: parcel.once.id, content: parcel.content, files: parcel.attachments.length, note: "Enviando…" });
      const mark = list.at(-1)!;
      const repliesTo = (index === 0 && target?.id) || "";
      sending = sending.then(() => postParcel(parcel, repliesTo, mark));
    }
  }

  /** The text that is being written is kept in the browser; what is on its way, and files, are not. */
  const onUnload = (event: BeforeUnloadEvent) => {
    const isWaiting = [...outgoing.values()].some(({ length }) => length > 0);
    if (isWaiting || (id.value && hasContent({ ...chat.draftOf(id.value), text: "" }))) event.preventDefault();
  };
  window.addEventListener("beforeunload", onUnload);
  onScopeDispose(() => window.removeEventListener("beforeunload", onUnload));

  return { replyTarget, waiting, sendTeamMessage };
}
