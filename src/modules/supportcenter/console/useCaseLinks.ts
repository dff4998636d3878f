/** Cases that belong together: linked, merged, or kept apart. */
import { toRef } from "vue";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork, useWorks } from "@/core/dialogs/useWork";
import { OnceKeys } from "@/core/services/once";
import { caseLabel, type CaseRow } from "../shared/caseRow";
import type { CaseSteps } from "./caseSteps";
import type { CaseList } from "./useCaseList";
import type { Console } from "./state";

export function useCaseLinks(desk: Console, list: CaseList, { apply, reloadMessages }: CaseSteps) {
  const { service, state, cases } = desk;
  const keys = new OnceKeys();
  const failed = "Não foi possível concluir. Tente novamente.";

  const linking = useWork("Vincular atendimentos");
  const link = (item: CaseRow, other: CaseRow) =>
    linking.run(
      async () => {
        apply(item.id, await service.linkCases(item.id, other.id), item.status);
        $showMessage({ type: "success", message: `Atendimentos ${caseLabel(item)} e ${caseLabel(other)} vinculados` });
        void list.reload();
      },
      { failed },
    );

  const unlinking = useWorks("Vincular atendimentos");
  const unlink = (item: CaseRow, otherId: string) =>
    unlinking(otherId).run(async () => void apply(item.id, await service.unlinkCases(item.id, otherId), item.status), {
      failed,
    });

  const merging = useWork("Mesclar atendimentos");
  const merge = (target: CaseRow, source: CaseRow, mergeVisitors: boolean) =>
    merging.run(
      async () => {
        const once = keys.of("merge", target.id, source.id);
        await service.mergeCase(target.id, source.id, "", mergeVisitors, once);
        $showMessage({ type: "success", message: `${caseLabel(source)} mesclado em ${caseLabel(target)}` });
        cases.value = cases.value.filter(({ id }) => id !== source.id);
        await list.reload();
        await reloadMessages(target.id);
      },
      { failed },
    );

  const undoing = useWork("Desfazer mesclagem");
  async function undoMerge(auditId: string) {
    const id = state.selectedId;
    const question = "Desfazer a mesclagem? As mensagens voltam ao atendimento de onde vieram.";
    if (!(await agrees($confirm(question, "Desfazer mesclagem")))) return;
    const part = async () => {
      await service.revertMerge(auditId);
      await list.reload();
      await reloadMessages(id);
    };
    await undoing.run(part, { failed: "Não foi possível desfazer a mesclagem." });
  }

  const dismissing = useWork("Mesmo contato");
  async function dismiss(item: CaseRow, other?: CaseRow): Promise<boolean> {
    if (!other) return false;
    const part = async () => {
      const answer = await service.dismissSameContact(item.id, other.id);
      if (answer?.id) apply(item.id, answer, item.status);
      void list.reload();
    };
    return dismissing.run(part, { failed: "Não foi possível dispensar a sugestão." });
  }

  return {
    isLinking: toRef(linking, "isBusy"),
    isMerging: toRef(merging, "isBusy"),
    isDismissing: toRef(dismissing, "isBusy"),
    link,
    unlink,
    merge,
    undoMerge,
    dismiss,
  };
}
