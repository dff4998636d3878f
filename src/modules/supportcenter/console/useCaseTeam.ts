/** Who of the team takes part in a conversation. */
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWorks } from "@/core/dialogs/useWork";
import type { CaseRow } from "../shared/caseRow";
import { IN_SERVICE } from "../shared/states";
import type { CaseSteps } from "./caseSteps";
import type { CaseList } from "./useCaseList";
import type { Conversation } from "./useConversation";
import type { Console } from "./state";

/**
 * Each action sends its request first and hands the answer to `apply` afterwards, so a failed
 * request leaves the row as it was. `join` has its own work per case id, while the others run
 * through `step`, which supplies the case as `item`.
 */
export function useCaseTeam(desk: Console, list: CaseList, conversation: Conversation, { step, apply }: CaseSteps) {
  const { service, state } = desk;

  const joining = useWorks("Entrar na conversa");
  const join = (caseId = state.selectedId) =>
    joining(caseId).run(
      async () => {
        // Joining sets the status to IN_SERVICE; the other actions pass on the status that the
        // case had. This must come before `markRead`, which does nothing unless the selected row
        // shows the operator as taking part.
        apply(caseId, await service.join(caseId), IN_SERVICE);
        // As a participant, the operator has now read the open conversation.
        if (caseId === state.selectedId) void conversation.markRead();
      },
      { failed: "Não foi possível entrar na conversa." },
    );

  const leave = () =>
    step("leave", { title: "Sair da conversa", failed: "Não foi possível sair da conversa." }, async (item) => {
      apply(item.id, await service.leave(item.id), item.status);
      // Not awaited: leaving counts as done without the reloaded list.
      void list.reload();
    });

  const invite = (operator: { userId?: string; name?: string }, given?: CaseRow) =>
    step(
      "invite",
      { title: "Adicionar operador", failed: "Não foi possível adicionar o operador." },
      async (item) => {
        // Without a user id nothing is sent and no message appears.
        if (!operator.userId) return;
        const answer = await service.inviteOperator(item.id, operator.userId);
        // An answer without an id leaves the row alone, but the success message still follows.
        if (answer?.id) apply(item.id, answer, item.status);
        $showMessage({ type: "success", message: `${operator.name || "Operador"} entrou na conversa` });
      },
      given,
    );

  const removeOperator = ({ id, nome }: { id: string; nome: string }) =>
    step(
      "remove",
      { title: "Tirar da conversa", failed: "Não foi possível tirar o operador da conversa." },
      async (item) => {
        const question = `Tirar ${nome} da conversa? O atendimento continua.`;
        // The id is checked first, so nobody is asked about an operator who cannot be removed.
        // Declining ends the step before any request.
        if (!id || !(await agrees($confirm(question, "Tirar da conversa")))) return;
        const answer = await service.removeOperator(item.id, id);
        if (answer?.id) apply(item.id, answer, item.status);
        $showMessage({ type: "success", message: `${nome} saiu da conversa` });
      },
    );

  return { join, leave, invite, removeOperator };
}
