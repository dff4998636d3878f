import type { ChatSessionJson } from "#schema/ai/chat/chat_pb.js";

/** What can be done with a conversation, in the list and in itself. */
export const sessionCommands = ({ pinned }: ChatSessionJson) => [
  { text: "Renomear", icon: "ri-edit-line", cmd: "rename" },
  { text: pinned ? "Soltar" : "Fixar no topo", icon: "ri-pushpin-line", cmd: "pin" },
  { text: "Excluir", icon: "ri-delete-bin-line", cmd: "delete" },
];
