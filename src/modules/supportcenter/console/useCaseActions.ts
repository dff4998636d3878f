/** What operators do with a case. Each step belongs to the case with which it began, whatever is open when it ends. */
import { reactive } from "vue";
import { $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import { withAi } from "@/modules/ai/shared/aiErrors";
import { makeCaseSteps } from "./caseSteps";
import { useCaseContact } from "./useCaseContact";
import { useCaseCourse } from "./useCaseCourse";
import { useCaseLinks } from "./useCaseLinks";
import type { CaseList } from "./useCaseList";
import { useCaseTeam } from "./useCaseTeam";
import type { Conversation } from "./useConversation";
import type { Console } from "./state";

export function useCaseActions(desk: Console, list: CaseList, conversation: Conversation) {
  const { service } = desk;
  const steps = makeCaseSteps(desk, conversation);
  const { step, apply } = steps;
  const { isTransferring: transfer, ...course } = useCaseCourse(desk, list, conversation, steps);
  const { isLinking: link, isMerging: merge, isDismissing: dismiss, ...links } = useCaseLinks(desk, list, steps);
  const {
    isChangingTriage: triage,
    isClearing: suspect,
    isMergingVisitor: mergeVisitor,
    ...contact
  } = useCaseContact(desk, list, conversation, steps);
  const busy = reactive({ link, merge, dismiss, mergeVisitor, triage, transfer, suspect, step: steps.underWay });

  const toggleSuggestions = () =>
    step(
      "suggestions",
      { title: "Sugestões da IA", failed: "Não foi possível alterar o atendimento." },
      async ({ id, status, aiSuggestionOff }) =>
        void apply(
          id,
          await service.updateCase(id, { aiSuggestionOff: !aiSuggestionOff }, ["ai_suggestion_off"]),
          status,
        ),
    );

  /** What the team has answered becomes lessons, which wait for somebody to look at them. */
  const teach = () =>
    step("teach", { title: "Ensinar a IA" }, async ({ id }) => {
      const words = (error: unknown) => getErrorMessage(error, "A IA não conseguiu ler a conversa. Tente de novo.");
      const answer = await withAi(() => service.sugereLicoesIa(id), words);
      if (!answer) return;
      const { agentName, lessons = [] } = answer;
      const count = `${lessons.length} ${lessons.length === 1 ? "lição espera" : "lições esperam"}`;
      $showMessage(
        lessons.length
          ? { type: "success", message: `${count} revisão em ${agentName}` }
          : { type: "info", message: "A IA não achou nada novo para aprender nesta conversa." },
      );
    });

  return {
    busy,
    apply,
    ...course,
    ...useCaseTeam(desk, list, conversation, steps),
    ...links,
    ...contact,
    toggleSuggestions,
    teach,
  };
}

export type CaseActions = ReturnType<typeof useCaseActions>;
