/** Clicks on notices of colleagues' messages. */
import type { NotificationClick } from "@/core/module";
import { useAppStore } from "@/core/stores/app";
import { useTeamChat } from "./useTeamChat";

export function answerNotice({ data }: NotificationClick): boolean {
  const id = String(data?.conversationId ?? "");
  // False leaves the click unanswered here: it is of another scope, names no conversation, or
  // belongs to another company. A notice without `org` passes.
  if (data?.scope !== "teamchat" || !id || (data.org && data.org !== useAppStore().currentOrg.id)) return false;
  useTeamChat().pedidoDeJanela = { conversationId: id };
  return true;
}
