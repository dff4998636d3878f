/** The reply that an agent suggests for the open conversation, and what the operator makes of it. */
import { computed, reactive, shallowReactive } from "vue";
import type { CaseAiSuggestionJson } from "#schema/supportcenter/case/case_pb.js";
import { getErrorMessage, hasErrorCode, hasGoneBack } from "@/core/services/errors";
import type { Conversation } from "./useConversation";
import type { Console } from "./state";

/** How a sent text relates to what was suggested. */
export const SENT = 1;
export const CHANGED = 2;

const bare = (text = "") => text.trim().replace(/\s+/g, " ");

export function useAiSuggestion(desk: Console, conversation: Conversation) {
  const { state, selected, service, updateRow } = desk;
  const bar = reactive({ isLoading: false, loadingFor: "" });
  /** How the next one should be, by case. */
  const instructions = reactive(new Map<string, string>());
  const instruction = computed({
    get: () => instructions.get(state.selectedId) ?? "",
    set: (text) => void instructions.set(state.selectedId, text),
  });
  /** Errors by case, with the customer's message for which a suggestion was asked. */
  const errors = shallowReactive(new Map<string, { text: string; about?: string }>());
  const setAside = shallowReactive(new Set<string>());
  /** Suggestions that were taken into the field to be changed, by case. */
  const taken = new Map<string, string>();

  const question = computed(() =>
    conversation.shown.value.findLast(({ senderType, deleted }) => senderType === "visitor" && !deleted),
  );
  /** The customer waits for an answer; what went out by itself is none. */
  const isOpen = computed(() =>
    Boolean(selected.value && selected.value.status <= 2 && selected.value.waitingSince && question.value),
  );
  /** A newer message of the customer makes it old. */
  const suggestion = computed((): CaseAiSuggestionJson | undefined => {
    const found = selected.value?.aiSuggestion;
    return isOpen.value &&
      found?.text &&
      found.interactionId === question.value?.id &&
      !setAside.has(found.interactionId!)
      ? found
      : undefined;
  });
  const isLoading = computed(() => bar.isLoading && bar.loadingFor === state.selectedId);
  const error = computed(() => {
    const found = errors.get(state.selectedId);
    return found && isOpen.value && found.about === question.value?.id ? found.text : "";
  });

  async function request() {
    const caseId = state.selectedId;
    if (!caseId || bar.isLoading) return;
    const about = question.value?.id;
    Object.assign(bar, { isLoading: true, loadingFor: caseId });
    errors.delete(caseId);
    try {
      const { sugestao } = await service.sugereRespostaIa(caseId, instructions.get(caseId)?.trim() ?? "");
      if (!sugestao) return;
      instructions.delete(caseId);
      setAside.delete(sugestao.interactionId ?? "");
      updateRow(caseId, { aiSuggestion: sugestao });
    } catch (failure) {
      // Whoever has broken it off, or left, wants to hear nothing of it.
      if (hasGoneBack(failure) || hasErrorCode(failure, "SESSION_ENDED")) return;
      const text = getErrorMessage(failure, "A IA não conseguiu sugerir uma resposta. Tente de novo.");
      errors.set(caseId, { text, about });
    } finally {
      bar.isLoading = false;
    }
  }

  function send(asAssistant = false) {
    const text = suggestion.value?.text;
    if (!text) return;
    setAside.add(suggestion.value!.interactionId!);
    conversation.send({ content: text, aiSuggestionUse: SENT, asAssistant, isApart: true });
  }

  /** Into the field, behind what stands there. */
  function edit() {
    const text = suggestion.value?.text;
    if (!text) return;
    const draft = desk.draftOf(state.selectedId);
    draft.text = [draft.text.trimEnd(), text].filter(Boolean).join("\n");
    taken.set(state.selectedId, text);
    setAside.add(suggestion.value!.interactionId!);
  }

  /** Closes the error, which brings back the suggestion before it, or else the suggestion. */
  const dismiss = () => {
    if (error.value) return void errors.delete(state.selectedId);
    if (suggestion.value) setAside.add(suggestion.value.interactionId!);
  };

  /** Whether a sent text was a suggestion, and whether it was changed. */
  function useOf(content = ""): number {
    const caseId = state.selectedId;
    const from = taken.get(caseId);
    taken.delete(caseId);
    if (bare(content) && bare(content) === bare(from ?? suggestion.value?.text)) return SENT;
    return from ? CHANGED : 0;
  }

  return { bar, instruction, suggestion, isOpen, isLoading, error, request, send, edit, dismiss, useOf };
}

export type AiSuggestion = ReturnType<typeof useAiSuggestion>;
