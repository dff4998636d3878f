import { computed, ref, shallowRef, triggerRef } from "vue";
import type { DealEventJson } from "#schema/crm_deal/crm_deal_pb.js";
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import type { PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import type { ListParams } from "@/core/services/BaseService";
import { ActivityService } from "../shared/ActivityService";
import type { Deal, DealService } from "../shared/DealService";
import { isOpenDeal } from "../shared/outcomes";
import { PipelineService } from "../shared/PipelineService";
import { avatarsOf } from "./avatars";
import { type ActivityCount, countActivities } from "../shared/freshness";

const REMEMBERED = "crm-board-pipeline";
const FEED = 20;
/** No card shows them. */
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

/** All open deals of one funnel; cards move at once, and back when the server says no. */
export function useDealBoard(service: DealService, search: () => ListParams) {
  const pipelines = shallowRef<PipelineJson[]>([]);
  const deals = shallowRef<Deal[]>([]);
  /** Missing: nobody knows, and no card may say that nothing is planned. */
  const counts = shallowRef<Map<string, ActivityCount>>();
  const avatars = shallowRef(new Map<string, string>());
  const feed = ref<DealEventJson[]>([]);
  const chosenId = ref(localStorage.getItem(REMEMBERED) ?? "");
  const isLoading = ref(false);
  const hasLoaded = ref(false);
  let newest = 0;

  const pipeline = computed(() => pipelines.value.find(({ id }) => id === chosenId.value) ?? pipelines.value[0]);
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

  async function load(): Promise<void> {
    const run = ++newest;
    isLoading.value = true;
    try {
      const funnels = await new PipelineService().crudList({});
      if (run !== newest) return;
      pipelines.value = funnels;
      const { id = "" } = pipeline.value ?? {};
      const found = id
        ? await service.crudList({
            ...search(),
            limit: 0,
            page: 1,
            pipelineId: id,
            outcome: "DEAL_OUTCOME_OPEN",
            excludeFields: LEFT_OUT,
          })
        : [];
      if (run !== newest) return;
      // A card on its way keeps the place to which it was dragged.
      deals.value = found.map((deal) => (moving.has(deal.id!) ? { ...deal, stageId: moving.get(deal.id!) } : deal));
      hasLoaded.value = true;
      await Promise.all([loadCounts(run), loadAvatars(run), loadFeed(run)]);
    } catch (failure) {
      if (run === newest)
        $showMessage({ type: "error", message: getErrorMessage(failure, "Não foi possível carregar o quadro.") });
    } finally {
      if (run === newest) isLoading.value = false;
    }
  }

  /** One request for all cards. */
  async function loadCounts(run = newest) {
    const ids = new Set(deals.value.flatMap(({ id }) => id || []));
    if (!ids.size) return void (counts.value = new Map());
    const activities = await new ActivityService().crudList({ limit: MOST_ACTIVITIES }).catch(() => undefined);
    if (run !== newest) return;
    // With more activities than that, a deal without one among them may still have some.
    isPartial.value = activities?.length === MOST_ACTIVITIES;
    counts.value =
      activities &&
      countActivities(
        activities.map(({ type: _, ...activity }) => activity),
        ids,
      );
  }
  const MOST_ACTIVITIES = 500;
  const isPartial = ref(false);

  async function loadAvatars(run: number) {
    const found = await avatarsOf(deals.value.map(({ responsibleId }) => responsibleId));
    if (run === newest) avatars.value = found;
  }

  async function loadFeed(run: number) {
    const found = await service.recentEvents(pipeline.value?.id).catch(() => undefined);
    if (run === newest && found) feed.value = found;
  }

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

  /** One step after the other: who takes a card on while it is still on its way, on a slow line, finds it where he left it. */
  async function move({ id = "" }: Deal, stageId: string): Promise<void> {
    const before = deals.value.find((deal) => deal.id === id);
    const stage = pipeline.value?.stages?.find((entry) => entry.id === stageId);
    if (!before || !stage || before.stageId === stageId) return;
    put(id, { stageId, stageName: stage.name, ...(stage.probability && { probability: stage.probability }) });
    const isOnItsWay = moving.has(id);
    moving.set(id, stageId);
    if (isOnItsWay) return;
    const pipelineId = pipeline.value!.id;
    /** As the server has it. */
    let stored: Deal = before;
    try {
      for (let target = ""; target !== moving.get(id);) {
        target = moving.get(id)!;
        stored = await service.moveStage(id, target, pipelineId);
      }
      put(id, stored);
    } catch (failure) {
      put(id, { stageId: stored.stageId, stageName: stored.stageName, probability: stored.probability });
      $showMessage({
        title: "Não foi possível mudar a etapa",
        type: "error",
        message: getErrorMessage(failure, "A oportunidade voltou para a etapa em que estava."),
      });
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
      void loadAvatars(newest);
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
