/** The customer of a case: his details, and whether he is who he seems to be. */
import { toRef } from "vue";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { MergeVisitorRequestJson } from "#schema/supportcenter/visitor/merge_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork, useWorks } from "@/core/dialogs/useWork";
import { OnceKeys } from "@/core/services/once";
import { fieldNameOf } from "@/core/format/text";
import { offerToClose } from "../shared/blocking";
import type { CaseRow } from "../shared/caseRow";
import type { CaseSteps } from "./caseSteps";
import { logged } from "../shared/logged";
import type { CaseList } from "./useCaseList";
import type { Conversation } from "./useConversation";
import type { Console } from "./state";
import { emptyVisitor, withVisitor } from "./visitorRow";

export function useCaseContact(
  desk: Console,
  list: CaseList,
  conversation: Conversation,
  { apply, reloadMessages }: CaseSteps,
) {
  const { service, visitors, state, cases, selected, updateRow } = desk;
  const keys = new OnceKeys();

  function applyVisitor(given?: VisitorJson) {
    if (!given?.id) return;
    const visitor = { ...emptyVisitor, ...given };
    cases.value = cases.value.map((row) => withVisitor(row, visitor));
    if (selected.value) selected.value = withVisitor(selected.value, visitor);
    if (selected.value?.visitorId === visitor.id) desk.visitor.value = { ...desk.visitor.value, ...visitor };
  }

  /** Reloads the reply channels after the contact's addresses have changed. */
  function renewWays(visitorId: string) {
    if (selected.value?.visitorId === visitorId) void conversation.loadReplyChannels(selected.value);
  }

  const titling = useWorks("Título do atendimento");
  const saveTitle = (item: CaseRow, title: string) =>
    titling(item.id).run(
      async () => {
        const stored = await service.updateCaseTitle(item.id, title);
        updateRow(stored.id ?? item.id, { title: stored.title ?? title });
      },
      { failed: "Não foi possível salvar o título.", lost: logged("salvar título") },
    );

  const detailing = useWorks("Detalhes do atendimento");
  /** Saves only the changed members of a contact: others may not be loaded yet, and must not be emptied. */
  async function saveDetails(
    item: CaseRow,
    { caseTitle, own = {}, ...contact }: VisitorJson & { caseTitle?: string; own?: CaseJson },
  ): Promise<boolean> {
    const { id, visitorId } = item;
    if (!visitorId) return false;
    const store = async () => {
      if (caseTitle !== undefined && caseTitle.trim() !== (item.title ?? "").trim()) {
        const { title } = await service.updateCaseTitle(id, caseTitle.trim());
        updateRow(id, { title });
      }
      const paths = Object.keys(own).map(fieldNameOf);
      if (paths.length) apply(id, await service.updateCase(id, own, paths), item.status);
      if (Object.keys(contact).length) {
        applyVisitor(await visitors.updateVisitor({ id: visitorId, ...contact }));
        renewWays(visitorId);
      }
    };
    return detailing(id).run(store, {
      failed: "Não foi possível salvar as alterações.",
      lost: logged("salvar detalhes"),
    });
  }

  const changing = useWork("Sem triagem e avaliação");
  async function toggleTriage() {
    const { visitorId, visitorSkipTriageAndCsat: isSkipped } = selected.value ?? {};
    if (!visitorId) return;
    const change = async () => applyVisitor(await visitors.setSkipTriageAndCsat(visitorId, !isSkipped));
    await changing.run(change, { failed: "Não foi possível alterar o contato." });
  }

  const blocking = useWork("Bloquear contato");
  async function setBlocked(blocked: boolean) {
    const { visitorId, visitorName } = selected.value ?? {};
    if (!visitorId) return;
    const question = `Bloquear ${visitorName || "este contato"}? As mensagens dele deixam de chegar, e ele não é avisado.`;
    if (blocked && !(await agrees($confirm(question, "Bloquear contato")))) return;
    const block = async () => {
      const changed = await visitors.setBlocked(visitorId, blocked);
      applyVisitor(changed);
      if (blocked && (await offerToClose(changed))) void list.reload();
    };
    await blocking.run(block, { failed: "Não foi possível alterar o contato." });
  }

  const clearing = useWork("Contato suspeito");
  const dismissSuspect = (item: CaseRow) =>
    clearing.run(
      async () => {
        const answer = await service.dismissSuspect(item.id);
        if (answer?.id) apply(item.id, answer, item.status);
      },
      { failed: "Não foi possível tirar o aviso." },
    );

  const merging = useWork("Mesclar contato");
  const mergeVisitor = (merge: MergeVisitorRequestJson) =>
    merging.run(
      async () => {
        const { targetId = "", sourceId = "" } = merge;
        await visitors.mergeVisitor(merge, keys.of("mergeVisitor", targetId, sourceId));
        // The contacts are merged by now, even if the next call fails.
        applyVisitor(await visitors.crudGet(targetId).catch(() => undefined));
        await reloadMessages(state.selectedId);
        void list.reload();
      },
      { failed: "Não foi possível mesclar o contato.", lost: logged("mesclar visitor") },
    );

  const parting = useWork("Desfazer mesclagem");
  async function undoVisitorMerge(auditId: string) {
    const id = state.selectedId;
    const question = "Separar de novo os dois contatos? Cada um volta a ter os seus dados e as suas conversas.";
    if (!(await agrees($confirm(question, "Desfazer mesclagem")))) return;
    const part = async () => {
      await visitors.revertMerge(auditId);
      await list.reload();
      await reloadMessages(id);
      const visitorId = selected.value?.visitorId;
      if (visitorId) applyVisitor(await visitors.crudGet(visitorId).catch(() => undefined));
    };
    await parting.run(part, { failed: "Não foi possível separar os contatos." });
  }

  return {
    isChangingTriage: toRef(changing, "isBusy"),
    isClearing: toRef(clearing, "isBusy"),
    isMergingVisitor: toRef(merging, "isBusy"),
    applyVisitor,
    saveTitle,
    saveDetails,
    toggleTriage,
    setBlocked,
    dismissSuspect,
    mergeVisitor,
    undoVisitorMerge,
  };
}
