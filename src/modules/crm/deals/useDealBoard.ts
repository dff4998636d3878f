import { computed, ref, shallowRef, triggerRef } from "vue";
import type { DealEventJson } from "#schema/crm_deal/crm_deal_pb.js";
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import type { PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { tell } from "@/core/dialogs/useWork";
import type { ListParams } from "@/core/services/BaseService";
import { ActivityService } from "../shared/ActivityService";
import type { Deal, DealService } from "../shared/DealService";
import { isOpenDeal } from "../shared/outcomes";
import { PipelineService } from "../shared/PipelineService";
import { avatarsOf } from "./avatars";
import { type ActivityCount, countActivities } from "../shared/freshness";

const REMEMBERED = "crm-board-pipeline";
const FEED = 20;
const MOST_ACTIVITIES = 500;
/** Members of a deal that no card shows, and that are not loaded. */
const LEFT_OUT = [
  "interactions",
  "content",
  "changeHistory",
  "trackingEvents",
  "participantNames",
  "roleAccess",
  "starredBy",
  "likedBy",
];

export interface DealColumn {
  key: string;
  title: string;
  probability: number;
  items: Deal[];
}

/** All open deals of one funnel; cards move at once (optimistic update), and back when the server refuses. */
export function useDealBoard(service: DealService, search: () => ListParams) {
  const pipelines = shallowRef<PipelineJson[]>([]);
  const deals = shallowRef<Deal[]>([]);
  /** Missing: nobody knows, and no card may say that nothing is planned. */
  const counts = shallowRef<Map<string, ActivityCount>>();
  const avatars = shallowRef(new Map<string, string>());
  const feed = ref<DealEventJson[]>([]);
  const chosenId = ref(localStorage.getItem(REMEMBERED) ?? "");
  const hasLoaded = ref(false);

  const chosenOf = (funnels: readonly PipelineJson[]) => funnels.find(({ id }) => id === chosenId.value) ?? funnels[0];
  const pipeline = computed(() => chosenOf(pipelines.value));
  const columns = computed<DealColumn[]>(() => {
    const stages = pipeline.value?.stages ?? [];
    const byStage = Map.groupBy(deals.value, ({ stageId }) =>
      stages.some(({ id }) => id === stageId) ? stageId! : (stages[0]?.id ?? ""),
    );
    return stages.map(({ id = "", name = "", probability = 0 }) => ({
      key: id,
      title: name,
      probability: Number(probability),
      items: byStage.get(id) ?? [],
    }));
  });

  const board = useLoad("", "notice");
  async function load(): Promise<void> {
    await board.run(readBoard, showBoard, { failed: "Não foi possível carregar o quadro." });
  }

  async function readBoard() {
    const funnels = await new PipelineService().crudList({});
    const { id: pipelineId = "" } = chosenOf(funnels) ?? {};
    const open = { limit: 0, page: 1, pipelineId, outcome: "DEAL_OUTCOME_OPEN", excludeFields: LEFT_OUT };
    return { funnels, found: pipelineId ? await service.crudList({ ...search(), ...open }) : [] };
  }

  function showBoard({ funnels, found }: { funnels: PipelineJson[]; found: Deal[] }) {
    pipelines.value = funnels;
    // Optimistic update: a card that is being moved stays where it was dropped.
    deals.value = found.map((deal) => (moving.has(deal.id!) ? { ...deal, stageId: moving.get(deal.id!) } : deal));
    hasLoaded.value = true;
    void loadCounts();
    void loadAvatars();
    void feeding.run(
      () => service.recentEvents(pipeline.value?.id),
      (events) => (feed.value = events),
    );
  }

  // Extras of the cards: activities, pictures and news. The board works without them.

  const [counting, picturing, feeding] = [useLoad(), useLoad(), useLoad()];
  const isLoading = computed(() => board.isBusy || counting.isBusy);
  const isPartial = ref(false);

  /** Counts the activities of all cards in one request. */
  async function loadCounts(): Promise<void> {
    const ids = new Set(deals.value.flatMap(({ id }) => id || []));
    await counting.run(
      () => (ids.size ? new ActivityService().crudList({ limit: MOST_ACTIVITIES }) : []),
      (activities) => {
        // Not all activities were loaded: a deal without one in the answer may still have some.
        isPartial.value = activities.length === MOST_ACTIVITIES;
        const plain = activities.map(({ type: _, ...activity }) => activity);
        counts.value = countActivities(plain, ids);
      },
      { lost: () => (counts.value = undefined) },
    );
  }

  const loadAvatars = () =>
    picturing.run(
      () => avatarsOf(deals.value.map(({ responsibleId }) => responsibleId)),
      (found) => (avatars.value = found),
    );

  function choose(id: string) {
    chosenId.value = id;
    localStorage.setItem(REMEMBERED, id);
    deals.value = [];
    void load();
  }

  // --- Cards on their way

  const moving = new Map<string, string>();
  const put = (id: string, changes: Partial<Deal>) => {
    const place = deals.value.findIndex((deal) => deal.id === id);
    if (place < 0) return;
    deals.value[place] = { ...deals.value[place], ...changes };
    triggerRef(deals);
  };

  /** Moves a card, one step after the other: a card that is dragged on while a move is being sent ends where it was dropped last. */
  async function move({ id = "" }: Deal, stageId: string): Promise<void> {
    const before = deals.value.find((deal) => deal.id === id);
    const stage = pipeline.value?.stages?.find((entry) => entry.id === stageId);
    if (!before || !stage || before.stageId === stageId) return;
    put(id, { stageId, stageName: stage.name, ...(stage.probability && { probability: stage.probability }) });
    const isOnItsWay = moving.has(id);
    moving.set(id, stageId);
    if (isOnItsWay) return;
    const pipelineId = pipeline.value!.id;
    /** The deal as the server has it, to undo the optimistic update after a failure. */
    let stored: Deal = before;
    try {
      for (let target = ""; target !== moving.get(id);) {
        target = moving.get(id)!;
        stored = await service.moveStage(id, target, pipelineId);
      }
      put(id, stored);
    } catch (failure) {
      put(id, { stageId: stored.stageId, stageName: stored.stageName, probability: stored.probability });
      const fallback = "A oportunidade voltou para a etapa em que estava.";
      tell("notice", "Não foi possível mudar a etapa", failure, fallback);
    } finally {
      moving.delete(id);
    }
  }

  /** What a colleague did, or an automation: the card follows without a new search. */
  function take({ event, deal, change }: { event: DealEventJson; deal: MessageJson; change: string }) {
    if (event.pipelineId === pipeline.value?.id)
      feed.value = [event, ...feed.value.filter(({ id }) => id !== event.id)].slice(0, FEED);
    const id = deal.id!;
    if (moving.has(id)) return;
    const isHere = deals.value.some((known) => known.id === id);
    const belongs = change !== "deleted" && isOpenDeal(deal) && deal.dealData?.pipelineId === pipeline.value?.id;
    if (isHere && !belongs) deals.value = deals.value.filter((known) => known.id !== id);
    else if (isHere) {
      put(id, service.mapRecord(deal));
      void loadAvatars();
    }
    // Whether a new one passes the search, the server knows.
    else if (belongs) void load();
  }

  return {
    pipelines,
    pipeline,
    columns,
    counts,
    isPartial,
    avatars,
    feed,
    deals,
    isLoading,
    hasLoaded,
    load,
    loadCounts,
    choose,
    move,
    take,
  };
}
