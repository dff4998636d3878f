/*
 * Asks an AI for a summary of the deal and for a next step, and turns the latter into an activity
 * draft or a copied message. Both questions pass through ask, which holds their common conditions,
 * but each has its own load, so one does not block the other. Another deal id clears both answers
 * and drops both loads.
 */
import { type Ref, shallowRef, toRef, watch } from "vue";
import type { AiSuggestNextStepResponseJson, AiSummarizeResponseJson } from "#schema/crm_deal/crm_deal_pb.js";
import { copyText } from "@/core/dialogs/copyText";
import { type Load, useLoad } from "@/core/dialogs/useLoad";
import { getErrorMessage } from "@/core/services/errors";
import { withAi } from "@/modules/ai/shared/aiErrors";
import { type Activity, activityTypeNumber } from "../shared/activityTypes";
import type { Deal, DealService } from "../shared/DealService";

/**
 * The days are held between 1 and this: 45 becomes 30, and -3 becomes 1.
 */
const MOST_DAYS = 30;
/**
 * Used when the answer gives no number, text that is no number, or 0.
 */
const USUAL_DAYS = 2;

/** In how many days a suggested activity is due. */
const suggestedDays = (days: unknown): number => Math.min(MOST_DAYS, Math.max(1, Number(days) || USUAL_DAYS));

/** What an AI makes of the deal. A late answer about another one is dropped. */
export function useDealAdvice(service: DealService, deal: Ref<Deal>, draftActivity: (draft: Activity) => unknown) {
  const summary = shallowRef<AiSummarizeResponseJson>();
  const suggestion = shallowRef<AiSuggestNextStepResponseJson>();
  const [summarizing, suggesting] = [useLoad("", "notice"), useLoad("", "notice")];
  watch(
    () => deal.value.id,
    () => {
      summary.value = suggestion.value = undefined;
      summarizing.drop();
      suggesting.drop();
    },
  );

  /** Each question costs the company money: a second click is none. */
  async function ask<T>(load: Load, question: (id: string) => Promise<T>, take: (answer: T) => void, failed: string) {
    const { id } = deal.value;
    // A deal that is not stored yet has no id to ask about.
    if (!id || load.isBusy) return;
    await load.run(
      () =>
        withAi(
          () => question(id),
          (error) => getErrorMessage(error, failed),
        ),
      (answer) => void (answer && take(answer)),
    );
  }
  const summarize = () =>
    ask(
      summarizing,
      (id) => service.aiSummarize(id, ""),
      (answer) => (summary.value = answer),
      "Erro ao gerar resumo.",
    );
  const suggest = () =>
    ask(
      suggesting,
      (id) => service.aiSuggestNextStep(id, ""),
      (answer) => (suggestion.value = answer),
      "Erro ao sugerir próximo passo.",
    );

  async function applySuggestion() {
    if (!suggestion.value) return;
    const { activityType, title, dueInDays, messageDraft, reasoning } = suggestion.value;
    const due = new Date();
    // setDate carries over the end of a month: the 30th plus 2 days, in a month of 31, is the 1st.
    due.setDate(due.getDate() + suggestedDays(dueInDays));
    // The content is the drafted message, else the reasoning behind the suggestion, else empty.
    await draftActivity({
      type: activityTypeNumber(activityType),
      title,
      dueAt: due.toISOString(),
      content: messageDraft || reasoning || "",
    });
  }

  async function copyMessage() {
    // Unlike the draft above, this does not fall back to the reasoning, which is not meant as a
    // text for the customer.
    const text = suggestion.value?.messageDraft;
    if (text) await copyText(text, { message: "Texto copiado para a área de transferência." });
  }

  return {
    summary,
    suggestion,
    isSummarizing: toRef(summarizing, "isBusy"),
    isSuggesting: toRef(suggesting, "isBusy"),
    summarize,
    suggest,
    applySuggestion,
    copyMessage,
  };
}
