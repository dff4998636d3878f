import { computed, nextTick, ref, shallowRef, watch } from "vue";
import type { AiSuggestNextStepResponseJson, AiSummarizeResponseJson } from "#schema/crm_deal/crm_deal_pb.js";
import type { PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { ActivityService as activityCalls } from "#schema/crm_activity/crm_activity_calls.js";
import { $showMessage } from "@/core/dialogs";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { formatPhone } from "@/core/format/text";
import { getErrorMessage, messageListOf } from "@/core/services/errors";
import { handleAiFailure } from "@/modules/ai/shared/aiErrors";
import { PersonService } from "@/modules/people/shared/PersonService";
import { type Activity, activityTypeNumber } from "../shared/activityTypes";
import type { Deal, DealService } from "../shared/DealService";
import { isOpenDeal, outcomeOf } from "../shared/outcomes";
import { PipelineService } from "../shared/PipelineService";
import { freshnessOf } from "../shared/freshness";

export interface Closing {
  outcome: NonNullable<Deal["outcome"]>;
  lossReasonId: string;
  notes: string;
  closeDate?: string;
}

export interface ActivitiesPanel {
  openCreateDialogFromDraft(draft: Activity): void;
  loadActivities(): unknown;
}

interface Surroundings {
  reloadKanban: () => unknown;
  activities: () => ActivitiesPanel | null | undefined;
  showActivities: () => void;
}

const MOST_DAYS = 30;
const USUAL_DAYS = 2;

/** In how many days a suggested activity is due. */
export const suggestedDays = (days: unknown): number => Math.min(MOST_DAYS, Math.max(1, Number(days) || USUAL_DAYS));

/** The stage that a record has in a funnel that was chosen for it. */
export function placeIn(
  pipeline: PipelineJson,
  stageId: string | undefined,
): Pick<Deal, "stageId" | "stageName"> | undefined {
  if (!stageId) return undefined;
  const stage = pipeline.stages?.find(({ id }) => id === stageId) ?? pipeline.stages?.[0];
  return { stageId: stage?.id ?? "", stageName: stage?.name ?? "" };
}

/** The open deal: its funnel, its customer, its steps, and what an AI makes of it. Late answers about another deal are dropped. */
export function useDeal(service: DealService, around: Surroundings) {
  const deal = computed(() => service.record);
  const pipelines = shallowRef<PipelineJson[]>([]);
  const pipeline = computed(() => pipelines.value.find(({ id }) => id === deal.value.pipelineId));
  const isOpen = computed(() => isOpenDeal({ dealData: { outcome: outcomeOf(deal.value.outcome) } }));

  const loadPipelines = () =>
    loadOrTell(
      "funis",
      () => new PipelineService().crudList({}),
      (found) => (pipelines.value = found),
    );

  function choosePipeline(id: string) {
    const chosen = pipelines.value.find((entry) => entry.id === id);
    if (!chosen) return;
    Object.assign(
      deal.value,
      { pipelineId: chosen.id, pipelineName: chosen.name },
      placeIn(chosen, deal.value.stageId),
    );
  }

  /** For a new record: the funnel and stage asked for, else the first ones. */
  function startIn(pipelineId = "", stageId = "") {
    const chosen = pipelines.value.find(({ id }) => id === pipelineId) ?? pipelines.value[0];
    if (!chosen) return;
    const place = placeIn(chosen, stageId || "first");
    const probability = chosen.stages?.find(({ id }) => id === place?.stageId)?.probability ?? 0;
    Object.assign(deal.value, { pipelineId: chosen.id, pipelineName: chosen.name, probability }, place);
    service.syncBaseline();
  }

  /** Of a new record; a stored one moves by a step of its own. */
  function chooseStage(id: string) {
    const stage = pipeline.value?.stages?.find((entry) => entry.id === id);
    Object.assign(deal.value, {
      stageId: stage?.id ?? "",
      stageName: stage?.name ?? "",
      ...(stage?.probability && { probability: stage.probability }),
    });
  }

  // --- The customer

  const person = shallowRef<PersonJson>();
  const contacts = computed(() => person.value?.contacts ?? []);

  async function loadPerson(id = "") {
    if (person.value?.id === id && person.value?.contacts?.length) return;
    person.value = undefined;
    if (!id) return;
    const found = await new PersonService().crudGet(id).catch(() => undefined);
    if (deal.value.personId === id) person.value = found;
  }
  function choosePerson(item: (PersonJson & { nome?: string }) | null) {
    Object.assign(deal.value, { personId: item?.id ?? "", personName: item?.name ?? item?.nome ?? "" });
    if (item?.contacts) person.value = item;
    else if (item?.id && person.value?.id === item.id)
      person.value = { ...person.value, ...item, name: item.name ?? person.value.name };
    else void loadPerson(item?.id);
  }
  watch(
    () => deal.value.personId,
    (id) => id !== person.value?.id && loadPerson(id),
    { immediate: true },
  );

  // --- Steps

  const stageDays = shallowRef(new Map<string, number>());
  async function loadStageDays() {
    const { id } = deal.value;
    stageDays.value = new Map();
    const found = id ? await service.stageDays(id).catch(() => new Map<string, number>()) : new Map<string, number>();
    if (deal.value.id === id) stageDays.value = found;
  }
  watch(() => [deal.value.id, deal.value.stageEnteredAt, deal.value.status], loadStageDays, { immediate: true });

  const movingTo = ref("");
  const isClosing = ref(false);
  const isCloseOpen = ref(false);

  /** The server's deal as it is now; what was typed and not saved stays. */
  function take(id: string, changed: Deal) {
    if (deal.value.id === id) service.mergeRecord(changed);
    around.reloadKanban();
  }

  async function move(stageId: string) {
    const { id = "", pipelineId = "" } = deal.value;
    if (!id || movingTo.value) return;
    movingTo.value = stageId;
    try {
      take(id, await service.moveStage(id, stageId, pipelineId));
    } catch (failure) {
      $showMessage({
        title: "Mudar etapa",
        type: "error",
        message: getErrorMessage(failure, "Não foi possível mudar a etapa."),
      });
    } finally {
      movingTo.value = "";
    }
  }

  async function close({ outcome, lossReasonId, notes, closeDate }: Closing) {
    const { id = "" } = deal.value;
    if (isClosing.value) return;
    isClosing.value = true;
    try {
      take(id, await service.closeDeal(id, outcome, lossReasonId, notes, closeDate));
      isCloseOpen.value = false;
    } catch (failure) {
      $showMessage({
        title: "Fechar oportunidade",
        type: "error",
        message: getErrorMessage(failure, "Não foi possível fechar a oportunidade."),
        messageList: messageListOf(failure),
      });
    } finally {
      isClosing.value = false;
    }
  }

  async function reopen() {
    const { id = "" } = deal.value;
    if (movingTo.value) return;
    movingTo.value = "reopen";
    try {
      take(id, await service.reopenDeal(id));
    } catch (failure) {
      $showMessage({
        title: "Reabrir oportunidade",
        type: "error",
        message: getErrorMessage(failure, "Não foi possível reabrir a oportunidade."),
        messageList: messageListOf(failure),
      });
    } finally {
      movingTo.value = "";
    }
  }

  // --- What stands out

  const activities = shallowRef<Activity[]>([]);
  const nextActivity = computed(
    () =>
      activities.value
        .filter(({ completedAt }) => !completedAt)
        .toSorted((a, b) => (a.dueAt ?? "9").localeCompare(b.dueAt ?? "9"))[0],
  );
  const coolingLabel = computed(() => {
    if (!deal.value.id || !isOpen.value) return "";
    const { level, label } = freshnessOf(deal.value, pipeline.value?.stages);
    return level === "fresh" ? "" : label;
  });

  const summary = shallowRef<AiSummarizeResponseJson>();
  const suggestion = shallowRef<AiSuggestNextStepResponseJson>();
  const isSummarizing = ref(false);
  const isSuggesting = ref(false);
  watch(
    () => deal.value.id,
    () => {
      summary.value = suggestion.value = undefined;
      activities.value = [];
      isSummarizing.value = isSuggesting.value = false;
    },
  );

  async function summarize() {
    const { id } = deal.value;
    if (!id || isSummarizing.value) return;
    isSummarizing.value = true;
    try {
      const answer = await service.aiSummarize(id, "");
      if (deal.value.id === id) summary.value = answer;
    } catch (failure) {
      if (deal.value.id === id && !handleAiFailure(failure))
        $showMessage({ type: "error", message: getErrorMessage(failure, "Erro ao gerar resumo.") });
    } finally {
      if (deal.value.id === id) isSummarizing.value = false;
    }
  }

  async function suggest() {
    const { id } = deal.value;
    if (!id || isSuggesting.value) return;
    isSuggesting.value = true;
    try {
      const answer = await service.aiSuggestNextStep(id, "");
      if (deal.value.id === id) suggestion.value = answer;
    } catch (failure) {
      if (deal.value.id === id && !handleAiFailure(failure))
        $showMessage({ type: "error", message: getErrorMessage(failure, "Erro ao sugerir próximo passo.") });
    } finally {
      if (deal.value.id === id) isSuggesting.value = false;
    }
  }

  async function applySuggestion() {
    if (!suggestion.value) return;
    const { activityType, title, dueInDays, messageDraft, reasoning } = suggestion.value;
    const due = new Date();
    due.setDate(due.getDate() + suggestedDays(dueInDays));
    around.showActivities();
    await nextTick();
    around.activities()?.openCreateDialogFromDraft({
      type: activityTypeNumber(activityType),
      title,
      dueAt: due.toISOString(),
      content: messageDraft || reasoning || "",
    });
  }

  async function copyMessage() {
    const text = suggestion.value?.messageDraft;
    if (!text) return;
    try {
      await navigator.clipboard.writeText(text);
      $showMessage({ type: "success", message: "Texto copiado para a área de transferência." });
    } catch {
      $showMessage({ type: "warning", message: "Não foi possível copiar o texto." });
    }
  }

  /** A call that somebody places from here is noted as done. */
  async function noteCall({ phone: number, app }: { phone: string; app: string }) {
    const { id, personId = "" } = deal.value;
    if (!id || !number) return;
    const now = new Date().toISOString();
    const title = app === "WHATSAPP" ? `WhatsApp para ${formatPhone(number)}` : `Ligação para ${formatPhone(number)}`;
    try {
      await service.call(activityCalls.create, {
        activity: { dealId: id, personId, type: "ACTIVITY_TYPE_CALL", title, dueAt: now, completedAt: now },
      });
      around.activities()?.loadActivities();
    } catch {
      // The call itself matters, not the note of it.
    }
  }

  return {
    deal,
    pipelines,
    pipeline,
    isOpen,
    loadPipelines,
    choosePipeline,
    chooseStage,
    startIn,
    contacts,
    choosePerson,
    noteCall,
    stageDays,
    movingTo,
    move,
    isClosing,
    isCloseOpen,
    close,
    reopen,
    activities,
    nextActivity,
    coolingLabel,
    summary,
    suggestion,
    isSummarizing,
    isSuggesting,
    summarize,
    suggest,
    applySuggestion,
    copyMessage,
  };
}
