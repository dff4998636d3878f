/** What operators do with a case. Each step belongs to the case with which it began, whatever is open when it ends. */
import { computed, nextTick, reactive, shallowReactive } from "vue";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { $alert, $confirm, $showMessage } from "@/core/dialogs";
import { type ErrorRecord, getErrorMessage } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { handleAiFailure } from "@/modules/ai/shared/aiErrors";
import { caseLabel, type CaseRow, statusLabel, toRow } from "../shared/caseRow";
import { CLOSED, IN_SERVICE, WAITING } from "../shared/states";
import type { CaseList } from "./useCaseList";
import type { Conversation } from "./useConversation";
import type { Console } from "./state";

const yes = (question: Promise<unknown>) =>
  question.then(
    () => true,
    () => false,
  );

/** Members of a visitor, and where his cases repeat them. */
const copies: Partial<Record<keyof VisitorJson, keyof CaseRow>> = {
  name: "visitorName",
  email: "visitorEmail",
  emailVerified: "visitorEmailVerified",
  phone: "visitorPhone",
  company: "company",
  description: "description",
  personId: "personId",
  personName: "personName",
  avatarUrl: "avatarUrl",
  city: "city",
  region: "region",
  country: "country",
  ip: "ip",
};

/** The server leaves out what is empty: a telephone that was deleted must not stay on the screen. */
const emptyVisitor: VisitorJson = {
  name: "",
  email: "",
  emailVerified: false,
  phone: "",
  company: "",
  description: "",
  personId: "",
  personName: "",
  avatarUrl: "",
  city: "",
  region: "",
  country: "",
  ip: "",
  customFields: {},
};

/** The rows with the visitor's news; those of others stay the same objects. */
export function withVisitor<Row extends CaseRow>(row: Row, visitor: VisitorJson): Row {
  if (!visitor.id || row.visitorId !== visitor.id) return row;
  const changes: Partial<Record<keyof CaseRow, unknown>> = {};
  for (const [from, to] of Object.entries(copies) as [keyof VisitorJson, keyof CaseRow][])
    if (visitor[from] !== undefined) changes[to] = visitor[from];
  if (visitor.email !== undefined && visitor.email !== row.visitorEmail && visitor.emailVerified === undefined)
    changes.visitorEmailVerified = false;
  if (visitor.currentPage !== undefined)
    Object.assign(changes, { currentPage: visitor.currentPage, currentPageTitle: visitor.currentPageTitle });
  return {
    ...row,
    ...changes,
    visitorBlocked: visitor.blocked ?? false,
    visitorSkipTriageAndCsat: visitor.skipTriageAndCsat ?? false,
  };
}

export function useCaseActions(desk: Console, list: CaseList, conversation: Conversation) {
  const { service, visitors, state, cases, selected, user, updateRow } = desk;
  /** What is under way in each conversation: who goes on to the next one need not wait for the last. */
  const steps = shallowReactive(new Map<string, string>());
  const busy = reactive({
    link: false,
    merge: false,
    dismiss: false,
    mergeVisitor: false,
    triage: false,
    transfer: false,
    suspect: false,
    step: computed(() => steps.get(state.selectedId) ?? ""),
  });
  const keys = new OnceKeys();
  const tell = (title: string, error: unknown, fallback: string, icon: "error" | "warning" = "error") =>
    void $alert({ title, text: getErrorMessage(error, fallback), icon });

  function apply(id: string, answer: CaseJson | undefined, status = 0): CaseRow | undefined {
    if (!answer) return undefined;
    const row = toRow(answer);
    const known = answer.status ? row : { ...row, status, statusLabel: statusLabel(status) };
    updateRow(id, known);
    return known;
  }

  /** One step at a time in each conversation, so that a second click is none. */
  async function step(name: string, work: (item: CaseRow) => Promise<void>, item = selected.value) {
    if (!item || steps.has(item.id)) return;
    steps.set(item.id, name);
    try {
      await work(item);
    } finally {
      steps.delete(item.id);
    }
  }

  async function askToTake(item: Pick<CaseRow, "operatorId" | "operatorName">): Promise<boolean> {
    if (!item.operatorId || item.operatorId === user.id) return true;
    return yes(
      $confirm(`Este atendimento está com ${item.operatorName || "outro operador"}. Assumir?`, "Assumir atendimento"),
    );
  }

  async function take(item: CaseRow): Promise<void> {
    let holder: Pick<CaseRow, "operatorId" | "operatorName"> = item;
    // Somebody else may take it between the question and the answer: then it is asked again.
    for (let attempt = 0; attempt < 3; attempt++) {
      if (!(await askToTake(holder))) return;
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

  const assume = (given?: CaseRow) =>
    step(
      "assume",
      async (item) => {
        try {
          await take(item);
        } catch (error) {
          console.warn("[SupportCenter Chat] Falha ao assumir conversa:", error);
          tell("Assumir atendimento", error, "Não foi possível assumir o atendimento.");
        }
      },
      given,
    );

  async function transfer(
    item: CaseRow,
    target: { operatorId?: string; departmentId?: string },
    reason: string,
  ): Promise<boolean> {
    if (!target.operatorId && !target.departmentId) return false;
    busy.transfer = true;
    const once = keys.of("transfer", item.id, target.operatorId, target.departmentId);
    try {
      apply(item.id, await service.transfer(item.id, target, reason, once), WAITING);
      once.renew();
      void list.reload();
      return true;
    } catch (error) {
      tell("Transferir atendimento", error, "Não foi possível transferir o atendimento.", "warning");
      return false;
    } finally {
      busy.transfer = false;
    }
  }

  const cancelTransfer = () =>
    step("cancel-transfer", async (item) => {
      try {
        apply(item.id, await service.cancelTransfer(item.id), item.status);
      } catch (error) {
        tell("Transferir atendimento", error, "Não foi possível cancelar a transferência.");
      }
    });

  /** The open conversation, or the one that was recorded meanwhile. */
  const resolve = (note = "", given?: CaseRow) =>
    step(
      "resolve",
      async (item) => {
        const { visible } = list.list.value;
        const next = visible[visible.findIndex(({ id }) => id === item.id) + 1];
        try {
          // If the answer was lost and the customer has written since, a second try must not end what nobody has read.
          apply(
            item.id,
            await service.resolve(item.id, note, keys.of("resolve", item.id, item.lastMessageInteractionId)),
            3,
          );
          await list.reload();
          if (!state.preferences.openNextOnResolve || state.selectedId !== item.id || !next) return;
          list.select(cases.value.find(({ id }) => id === next.id) ?? next);
        } catch (error) {
          console.warn("[SupportCenter Chat] Falha ao resolver conversa:", error);
          tell("Resolver atendimento", error, "Não foi possível resolver o atendimento.");
        }
      },
      given,
    );

  const close = (options: { spam?: boolean; block?: boolean } = {}) =>
    step("close", async (item) => {
      try {
        apply(item.id, await service.close(item.id, options), CLOSED);
        await list.reload();
        // Whoever works with the keyboard goes on from here.
        if (state.selectedId === item.id) void nextTick(() => selected.value && list.focus(selected.value));
      } catch (error) {
        console.warn("[SupportCenter Chat] Falha ao fechar conversa:", error);
        tell("Encerrar atendimento", error, "Não foi possível encerrar o atendimento.");
      }
    });

  const reopen = () =>
    step("reopen", async (item) => {
      try {
        apply(item.id, await service.reopen(item.id));
        await list.reload();
        // Only if he is still there: whoever writes elsewhere by now goes on in peace.
        if (state.selectedId === item.id)
          list.select(cases.value.find(({ id }) => id === item.id) ?? selected.value!, false);
      } catch (error) {
        tell("Não foi possível reabrir", error, "Falha ao reabrir o atendimento. Tente novamente.");
      }
    });

  const toggleSuggestions = () =>
    step("suggestions", async (item) => {
      try {
        apply(
          item.id,
          await service.updateCase(item.id, { aiSuggestionOff: !item.aiSuggestionOff }, ["ai_suggestion_off"]),
          item.status,
        );
      } catch (error) {
        tell("Sugestões da IA", error, "Não foi possível alterar o atendimento.");
      }
    });

  /** What the team has answered becomes lessons, which wait for somebody to look at them. */
  const teach = () =>
    step("teach", async (item) => {
      try {
        const { agentName, lessons = [] } = await service.sugereLicoesIa(item.id);
        const count = `${lessons.length} ${lessons.length === 1 ? "lição espera" : "lições esperam"}`;
        $showMessage(
          lessons.length
            ? { type: "success", message: `${count} revisão em ${agentName}` }
            : { type: "info", message: "A IA não achou nada novo para aprender nesta conversa." },
        );
      } catch (error) {
        if (!handleAiFailure(error)) tell("Ensinar a IA", error, "A IA não conseguiu ler a conversa. Tente de novo.");
      }
    });

  const remove = () =>
    step("delete", async (item) => {
      const label = caseLabel(item) && ` ${caseLabel(item)}`;
      if (
        !(await yes(
          $confirm(
            `Excluir o atendimento${label}? Ele sai da lista de toda a equipe e vai para a Lixeira.`,
            "Excluir atendimento",
          ),
        ))
      )
        return;
      try {
        await service.deleteCase(item.id);
        gone(item.id);
        $showMessage({ type: "success", message: `Atendimento${label} excluído` });
      } catch (error) {
        tell("Excluir atendimento", error, "Não foi possível excluir o atendimento.");
      }
    });

  function gone(id: string) {
    cases.value = cases.value.filter((item) => item.id !== id);
    desk.messages.forget(id);
    if (state.selectedId === id) list.unselect();
    // What stands beside it is kept once more when it leaves the screen.
    void nextTick(() => desk.dropDrafts(id));
  }

  function applyVisitor(given?: VisitorJson) {
    if (!given?.id) return;
    const visitor = { ...emptyVisitor, ...given };
    cases.value = cases.value.map((row) => withVisitor(row, visitor));
    if (selected.value) selected.value = withVisitor(selected.value, visitor);
    if (selected.value?.visitorId === visitor.id) desk.visitor.value = { ...desk.visitor.value, ...visitor };
  }

  /** A contact with another address can be reached in another way. */
  function renewWays(visitorId: string) {
    if (selected.value?.visitorId === visitorId) void conversation.loadReplyChannels(selected.value);
  }

  async function saveTitle(item: CaseRow, title: string): Promise<boolean> {
    try {
      const stored = await service.updateCaseTitle(item.id, title);
      updateRow(stored.id ?? item.id, { title: stored.title ?? title });
      return true;
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao salvar título:", error);
      tell("Título do atendimento", error, "Não foi possível salvar o título.");
      return false;
    }
  }

  /** Of the contact only what was changed: what had not loaded yet must not be emptied. */
  async function saveDetails(
    item: CaseRow,
    { caseTitle, own, ...contact }: VisitorJson & { caseTitle?: string; own?: CaseJson },
  ): Promise<boolean> {
    if (!item.visitorId) return false;
    try {
      if (caseTitle !== undefined && caseTitle.trim() !== (item.title ?? "").trim()) {
        const { title } = await service.updateCaseTitle(item.id, caseTitle.trim());
        updateRow(item.id, { title });
      }
      const paths = Object.keys(own ?? {});
      if (paths.length)
        apply(
          item.id,
          await service.updateCase(
            item.id,
            own!,
            paths.map((path) => path.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)),
          ),
          item.status,
        );
      if (Object.keys(contact).length) {
        applyVisitor(await visitors.updateVisitor({ id: item.visitorId, ...contact }));
        renewWays(item.visitorId);
      }
      return true;
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao salvar detalhes:", error);
      tell("Detalhes do atendimento", error, "Não foi possível salvar as alterações.");
      return false;
    }
  }

  async function toggleTriage() {
    const item = selected.value;
    if (!item?.visitorId || busy.triage) return;
    busy.triage = true;
    try {
      applyVisitor(await visitors.setSkipTriageAndCsat(item.visitorId, !item.visitorSkipTriageAndCsat));
    } catch (error) {
      tell("Sem triagem e avaliação", error, "Não foi possível alterar o contato.");
    } finally {
      busy.triage = false;
    }
  }

  const join = (caseId = state.selectedId) =>
    service.join(caseId).then(
      (answer) => {
        apply(caseId, answer, IN_SERVICE);
        // From now on he has read what stands before his eyes.
        if (caseId === state.selectedId) void conversation.markRead();
      },
      (error: unknown) => tell("Entrar na conversa", error, "Não foi possível entrar na conversa."),
    );

  const leave = () =>
    step("leave", async (item) => {
      try {
        apply(item.id, await service.leave(item.id), item.status);
        void list.reload();
      } catch (error) {
        tell("Sair da conversa", error, "Não foi possível sair da conversa.");
      }
    });

  const invite = (operator: { userId?: string; name?: string }, given?: CaseRow) =>
    step(
      "invite",
      async (item) => {
        if (!operator.userId) return;
        try {
          const answer = await service.inviteOperator(item.id, operator.userId);
          if (answer?.id) apply(item.id, answer, item.status);
          $showMessage({ type: "success", message: `${operator.name || "Operador"} entrou na conversa` });
        } catch (error) {
          tell("Adicionar operador", error, "Não foi possível adicionar o operador.");
        }
      },
      given,
    );

  const removeOperator = (participant: { id: string; nome: string }) =>
    step("remove", async (item) => {
      if (
        !participant.id ||
        !(await yes($confirm(`Tirar ${participant.nome} da conversa? O atendimento continua.`, "Tirar da conversa")))
      )
        return;
      try {
        const answer = await service.removeOperator(item.id, participant.id);
        if (answer?.id) apply(item.id, answer, item.status);
        $showMessage({ type: "success", message: `${participant.nome} saiu da conversa` });
      } catch (error) {
        tell("Tirar da conversa", error, "Não foi possível tirar o operador da conversa.");
      }
    });

  async function link(item: CaseRow, other: CaseRow): Promise<boolean> {
    if (busy.link) return false;
    busy.link = true;
    try {
      apply(item.id, await service.linkCases(item.id, other.id), item.status);
      $showMessage({ type: "success", message: `Atendimentos ${caseLabel(item)} e ${caseLabel(other)} vinculados` });
      void list.reload();
      return true;
    } catch (error) {
      tell("Vincular atendimentos", error, "Não foi possível concluir. Tente novamente.");
      return false;
    } finally {
      busy.link = false;
    }
  }

  async function unlink(item: CaseRow, otherId: string) {
    try {
      apply(item.id, await service.unlinkCases(item.id, otherId), item.status);
    } catch (error) {
      tell("Vincular atendimentos", error, "Não foi possível concluir. Tente novamente.");
    }
  }

  async function merge(target: CaseRow, source: CaseRow, mergeVisitors: boolean): Promise<boolean> {
    if (busy.merge) return false;
    busy.merge = true;
    const once = keys.of("merge", target.id, source.id);
    try {
      await service.mergeCase(target.id, source.id, "", mergeVisitors, once);
      once.renew();
      $showMessage({ type: "success", message: `${caseLabel(source)} mesclado em ${caseLabel(target)}` });
      cases.value = cases.value.filter(({ id }) => id !== source.id);
      await list.reload();
      await reloadMessages(target.id);
      return true;
    } catch (error) {
      tell("Mesclar atendimentos", error, "Não foi possível concluir. Tente novamente.");
      return false;
    } finally {
      busy.merge = false;
    }
  }

  /** Others have come between those that are held, or gone from them. */
  async function reloadMessages(id: string) {
    desk.messages.forget(id);
    conversation.hasMore.delete(id);
    if (selected.value?.id === id)
      await Promise.all([conversation.load(selected.value), conversation.loadReplyChannels(selected.value)]);
  }

  async function undoMerge(auditId: string) {
    const id = state.selectedId;
    if (
      !(await yes(
        $confirm(
          "Desfazer a mesclagem? As mensagens voltam ao atendimento de onde vieram; as escritas depois ficam aqui.",
          "Desfazer mesclagem",
        ),
      ))
    )
      return;
    try {
      await service.revertMerge(auditId);
      await list.reload();
      await reloadMessages(id);
    } catch (error) {
      tell("Desfazer mesclagem", error, "Não foi possível desfazer a mesclagem.");
    }
  }

  async function undoVisitorMerge(auditId: string) {
    const id = state.selectedId;
    const question = "Separar de novo os dois contatos? Cada um volta a ter os seus dados e as suas conversas.";
    if (!(await yes($confirm(question, "Desfazer mesclagem")))) return;
    try {
      await visitors.revertMerge(auditId);
      await list.reload();
      await reloadMessages(id);
      const visitorId = selected.value?.visitorId;
      if (visitorId) applyVisitor(await visitors.crudGet(visitorId).catch(() => undefined));
    } catch (error) {
      tell("Desfazer mesclagem", error, "Não foi possível separar os contatos.");
    }
  }

  async function mergeVisitor(targetId: string, sourceId: string, signals: string[]): Promise<boolean> {
    if (busy.mergeVisitor) return false;
    busy.mergeVisitor = true;
    const once = keys.of("mergeVisitor", targetId, sourceId);
    try {
      await visitors.mergeVisitor(targetId, sourceId, signals, once);
      once.renew();
      // They are one by now, whatever becomes of the next answer.
      applyVisitor(await visitors.crudGet(targetId).catch(() => undefined));
      await reloadMessages(state.selectedId);
      void list.reload();
      return true;
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao mesclar visitor:", error);
      tell("Mesclar contato", error, "Não foi possível mesclar o contato.");
      return false;
    } finally {
      busy.mergeVisitor = false;
    }
  }

  async function dismiss(item: CaseRow, other?: CaseRow): Promise<boolean> {
    if (!other || busy.dismiss) return false;
    busy.dismiss = true;
    try {
      const answer = await service.dismissSameContact(item.id, other.id);
      if (answer?.id) apply(item.id, answer, item.status);
      void list.reload();
      return true;
    } catch (error) {
      tell("Mesmo contato", error, "Não foi possível dispensar a sugestão.");
      return false;
    } finally {
      busy.dismiss = false;
    }
  }

  async function dismissSuspect(item: CaseRow) {
    if (busy.suspect) return;
    busy.suspect = true;
    try {
      const answer = await service.dismissSuspect(item.id);
      if (answer?.id) apply(item.id, answer, item.status);
    } catch (error) {
      tell("Contato suspeito", error, "Não foi possível tirar o aviso.");
    } finally {
      busy.suspect = false;
    }
  }

  async function setBlocked(blocked: boolean) {
    const item = selected.value;
    if (!item?.visitorId) return;
    const question = `Bloquear ${item.visitorName || "este contato"}? As mensagens dele deixam de chegar, e ele não é avisado.`;
    if (blocked && !(await yes($confirm(question, "Bloquear contato")))) return;
    try {
      applyVisitor(await visitors.setBlocked(item.visitorId, blocked));
    } catch (error) {
      tell("Bloquear contato", error, "Não foi possível alterar o contato.");
    }
  }

  return {
    toggleSuggestions,
    teach,
    busy,
    apply,
    assume,
    take,
    transfer,
    cancelTransfer,
    resolve,
    close,
    reopen,
    remove,
    gone,
    applyVisitor,
    saveTitle,
    saveDetails,
    toggleTriage,
    join,
    leave,
    invite,
    removeOperator,
    link,
    unlink,
    merge,
    undoMerge,
    undoVisitorMerge,
    mergeVisitor,
    dismiss,
    dismissSuspect,
    setBlocked,
  };
}

export type CaseActions = ReturnType<typeof useCaseActions>;
