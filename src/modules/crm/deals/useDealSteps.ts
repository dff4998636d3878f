/*
 * Moves, closes and reopens the deal on the server and keeps the days it spent in each stage. Each
 * action notes the deal's id before it waits and hands the answer to take, which merges it and
 * reloads the surroundings. Moving and reopening share one work and so exclude each other, while
 * closing has its own.
 */
import { computed, type Ref, ref, shallowRef, toRef, watch } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import type { Deal, DealService } from "../shared/DealService";

export interface Closing {
  outcome: NonNullable<Deal["outcome"]>;
  lossReasonId: string;
  notes: string;
  closeDate?: string;
}

/** The deal's way through its funnel, up to its outcome. */
export function useDealSteps(service: DealService, deal: Ref<Deal>, reload: () => unknown) {
  /** How long it stood in each stage. */
  const stageDays = shallowRef(new Map<string, number>());
  const days = useLoad();
  // A move changes stageEnteredAt and not the id, so watching the id alone would leave old days on
  // the screen.
  watch(
    () => [deal.value.id, deal.value.stageEnteredAt, deal.value.status],
    () => {
      const { id } = deal.value;
      // Emptied before the request, so the days of another deal are not shown while it runs.
      stageDays.value = new Map();
      void days.run(
        () => (id ? service.stageDays(id) : new Map<string, number>()),
        (found) => (stageDays.value = found),
      );
    },
    { immediate: true },
  );

  /** The server's deal as it is now; what was typed and not saved stays. */
  function take(id: string, changed: Deal) {
    // The user may have opened another deal meanwhile, and its record must not take this answer.
    // The reload happens anyway, as the server did change.
    if (deal.value.id === id) service.mergeRecord(changed);
    reload();
  }

  const moving = useWork("Mudar etapa", "notice");
  const target = ref("");
  // Names the stage being moved to, and is empty as soon as the work ends, so target needs no
  // reset.
  const movingTo = computed(() => (moving.isBusy ? target.value : ""));

  async function move(stageId: string) {
    const { id = "", pipelineId = "" } = deal.value;
    // A second move during the first is ignored, not queued as on the board.
    if (!id || moving.isBusy) return;
    target.value = stageId;
    const step = async () => take(id, await service.moveStage(id, stageId, pipelineId));
    await moving.run(step, { failed: "Não foi possível mudar a etapa." });
  }

  async function reopen() {
    const { id = "" } = deal.value;
    if (moving.isBusy) return;
    // No stage id, but a mark by which movingTo tells a reopening from a move.
    target.value = "reopen";
    const step = async () => take(id, await service.reopenDeal(id));
    await moving.run(step, { title: "Reabrir oportunidade", failed: "Não foi possível reabrir a oportunidade." });
  }

  const closing = useWork("Fechar oportunidade", "notice");
  const isCloseOpen = ref(false);

  async function close({ outcome, lossReasonId, notes, closeDate }: Closing) {
    const { id = "" } = deal.value;
    const step = async () => {
      take(id, await service.closeDeal(id, outcome, lossReasonId, notes, closeDate));
      // Reached only when the server has accepted: after a failure the dialog stays open with what
      // was typed.
      isCloseOpen.value = false;
    };
    await closing.run(step, { failed: "Não foi possível fechar a oportunidade." });
  }

  return { stageDays, movingTo, move, reopen, isClosing: toRef(closing, "isBusy"), isCloseOpen, close };
}
