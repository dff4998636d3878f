import { computed, shallowReactive } from "vue";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { useWorks, type Work } from "@/core/dialogs/useWork";
import { type CaseRow, statusLabel, toRow } from "../shared/caseRow";
import type { Conversation } from "./useConversation";
import type { Console } from "./state";

type Telling = Parameters<Work["run"]>[1];

/** What the operator's steps share. */
export function makeCaseSteps(desk: Console, conversation: Conversation) {
  const { state, selected, updateRow } = desk;
  const workOn = useWorks("Atendimento");
  const names = shallowReactive(new Map<string, string>());

  /** Runs one step at a time for each conversation, and ignores a second click. Other conversations need not wait. */
  async function step(
    name: string,
    telling: Telling,
    work: (item: CaseRow) => unknown,
    item = selected.value,
  ): Promise<void> {
    if (!item || workOn(item.id).isBusy) return;
    names.set(item.id, name);
    await workOn(item.id).run(() => work(item), telling);
    names.delete(item.id);
  }

  /** Takes in the case as the server has it now; some answers leave the status out. */
  function apply(id: string, answer: CaseJson | undefined, status = 0): CaseRow | undefined {
    if (!answer) return undefined;
    const row = toRow(answer);
    const known = answer.status ? row : { ...row, status, statusLabel: statusLabel(status) };
    updateRow(id, known);
    return known;
  }

  /** Reloads all messages of a case, after messages were added or removed among the loaded ones. */
  async function reloadMessages(id: string) {
    desk.messages.forget(id);
    conversation.hasMore.delete(id);
    if (selected.value?.id === id)
      await Promise.all([conversation.load(selected.value), conversation.loadReplyChannels(selected.value)]);
  }

  /** The name of what is under way in the open conversation. */
  const underWay = computed(() => names.get(state.selectedId) ?? "");
  return { step, apply, reloadMessages, underWay };
}

export type CaseSteps = ReturnType<typeof makeCaseSteps>;
