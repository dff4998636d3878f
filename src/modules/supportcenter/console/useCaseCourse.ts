/** A case on its way: who has it, and whether it goes on. */
import { nextTick, toRef } from "vue";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { isRefusal, type ErrorRecord } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { caseLabel, type CaseRow } from "../shared/caseRow";
import { CLOSED, IN_SERVICE, WAITING } from "../shared/states";
import type { CaseSteps } from "./caseSteps";
import { logged } from "../shared/logged";
import type { CaseList } from "./useCaseList";
import type { Conversation } from "./useConversation";
import type { Console } from "./state";

const RESOLVED = 3;
type Holder = Pick<CaseRow, "operatorId" | "operatorName">;

export function useCaseCourse(desk: Console, list: CaseList, conversation: Conversation, { step, apply }: CaseSteps) {
  const { service, state, cases, selected, user, updateRow } = desk;
  const keys = new OnceKeys();

  const mayTake = async ({ operatorId, operatorName }: Holder) =>
    !operatorId ||
    operatorId === user.id ||
    agrees($confirm(`Este atendimento está com ${operatorName || "outro operador"}. Assumir?`, "Assumir atendimento"));

  async function take(item: CaseRow): Promise<void> {
    let holder: Holder = item;
    // Retry: a colleague may take the case while the question is open.
    for (let attempt = 0; attempt < 3; attempt++) {
      if (!(await mayTake(holder))) return;
      try {
        apply(item.id, await service.assign(item.id, user.id, holder.operatorId || "-"), IN_SERVICE);
        if (state.tab === "inbox") list.setTab("mine");
        void conversation.markRead();
        return void (await list.reload());
      } catch (error) {
        const { code, body } = error as ErrorRecord;
        if (code !== "CASE_TAKEN") throw error;
        const now = body as { operatorId?: string; operatorName?: string };
        holder = { operatorId: now.operatorId, operatorName: now.operatorName };
        updateRow(item.id, holder);
      }
    }
  }

  const assume = (given?: CaseRow) => {
    const failed = "Não foi possível assumir o atendimento.";
    return step("assume", { title: "Assumir atendimento", failed, lost: logged("assumir conversa") }, take, given);
  };

  const transferring = useWork("Transferir atendimento", "warning");
  async function transfer(
    item: CaseRow,
    target: { operatorId?: string; departmentId?: string },
    reason: string,
  ): Promise<boolean> {
    if (!target.operatorId && !target.departmentId) return false;
    const hand = async () => {
      const once = keys.of("transfer", item.id, target.operatorId, target.departmentId);
      apply(item.id, await service.transfer(item.id, target, reason, once), WAITING);
      void list.reload();
    };
    return transferring.run(hand, { failed: "Não foi possível transferir o atendimento." });
  }

  const cancelTransfer = () =>
    step(
      "cancel-transfer",
      { title: "Transferir atendimento", failed: "Não foi possível cancelar a transferência." },
      async (item) => void apply(item.id, await service.cancelTransfer(item.id), item.status),
    );

  /** Ends a conversation, unless its customer has written since: then his message is shown. */
  async function end(item: CaseRow, work: (seenMessageId: string) => Promise<unknown>): Promise<void> {
    const last = desk.messages.get(item.id).findLast(({ senderType }) => senderType === "visitor");
    try {
      await work(last?.id ?? item.lastMessageInteractionId ?? "");
    } catch (failure) {
      if (isRefusal(failure, "CUSTOMER_WROTE")) await conversation.load(item);
      throw failure;
    }
  }

  /** The open conversation, or the one that was recorded meanwhile. */
  const resolve = (note = "", given?: CaseRow) =>
    step(
      "resolve",
      {
        title: "Resolver atendimento",
        failed: "Não foi possível resolver o atendimento.",
        lost: logged("resolver conversa"),
      },
      async (item) => {
        const { visible } = list.list.value;
        const next = visible[visible.findIndex(({ id }) => id === item.id) + 1];
        // The idempotency key names the last message: after a new one, a retry must not close the case unread.
        const once = keys.of("resolve", item.id, item.lastMessageInteractionId);
        await end(item, async (seen) => apply(item.id, await service.resolve(item.id, note, once, seen), RESOLVED));
        await list.reload();
        if (!state.preferences.openNextOnResolve || state.selectedId !== item.id || !next) return;
        list.select(cases.value.find(({ id }) => id === next.id) ?? next);
      },
      given,
    );

  const close = (options: { spam?: boolean; block?: boolean } = {}) =>
    step(
      "close",
      {
        title: "Encerrar atendimento",
        failed: "Não foi possível encerrar o atendimento.",
        lost: logged("fechar conversa"),
      },
      async (item) => {
        await end(item, async (seenMessageId) =>
          apply(item.id, await service.close(item.id, { ...options, seenMessageId }), CLOSED),
        );
        await list.reload();
        // Whoever works with the keyboard goes on from here.
        if (state.selectedId === item.id) void nextTick(() => selected.value && list.focus(selected.value));
      },
    );

  const reopen = () =>
    step(
      "reopen",
      { title: "Não foi possível reabrir", failed: "Falha ao reabrir o atendimento. Tente novamente." },
      async (item) => {
        apply(item.id, await service.reopen(item.id));
        await list.reload();
        // Not if the operator has opened another case meanwhile.
        if (state.selectedId === item.id)
          list.select(cases.value.find(({ id }) => id === item.id) ?? selected.value!, false);
      },
    );

  const remove = () =>
    step(
      "delete",
      { title: "Excluir atendimento", failed: "Não foi possível excluir o atendimento." },
      async (item) => {
        const label = caseLabel(item) && ` ${caseLabel(item)}`;
        const question = `Excluir o atendimento${label}? Ele sai da lista de toda a equipe e vai para a Lixeira.`;
        if (!(await agrees($confirm(question, "Excluir atendimento")))) return;
        await service.deleteCase(item.id);
        gone(item.id);
        $showMessage({ type: "success", message: `Atendimento${label} excluído` });
      },
    );

  function gone(id: string) {
    cases.value = cases.value.filter((item) => item.id !== id);
    desk.messages.forget(id);
    if (state.selectedId === id) list.unselect();
    // Wait a tick: the details panel stores its draft once more when it closes.
    void nextTick(() => desk.dropDrafts(id));
  }

  const isTransferring = toRef(transferring, "isBusy");
  return { isTransferring, take, assume, transfer, cancelTransfer, resolve, close, reopen, remove, gone };
}
