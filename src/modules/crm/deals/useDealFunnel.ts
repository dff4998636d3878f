import { computed, type Ref, shallowRef } from "vue";
import type { PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import type { Deal, DealService } from "../shared/DealService";
import { PipelineService } from "../shared/PipelineService";

/** The stage that a record has in a funnel that was chosen for it. */
function placeIn(pipeline: PipelineJson, stageId: string | undefined): Pick<Deal, "stageId" | "stageName"> | undefined {
  if (!stageId) return undefined;
  const stage = pipeline.stages?.find(({ id }) => id === stageId) ?? pipeline.stages?.[0];
  return { stageId: stage?.id ?? "", stageName: stage?.name ?? "" };
}

/** The funnel and stage of the deal on the screen. */
export function useDealFunnel(service: DealService, deal: Ref<Deal>) {
  const pipelines = shallowRef<PipelineJson[]>([]);
  const pipeline = computed(() => pipelines.value.find(({ id }) => id === deal.value.pipelineId));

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

  /** Chooses the stage of a new record; a stored one is moved on the server. */
  function chooseStage(id: string) {
    const stage = pipeline.value?.stages?.find((entry) => entry.id === id);
    Object.assign(deal.value, {
      stageId: stage?.id ?? "",
      stageName: stage?.name ?? "",
      ...(stage?.probability && { probability: stage.probability }),
    });
  }

  return { pipelines, pipeline, loadPipelines, choosePipeline, startIn, chooseStage };
}
