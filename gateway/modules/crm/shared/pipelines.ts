import { PipelineSchema, type PipelineJson, type StageJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";

export const pipelines = (context: Context) => context.records(PipelineSchema);

/** The oldest funnel with a stage, used by default: a new one, such as a copy, does not take over all new leads by its name. */
function usualPipeline(context: Context): PipelineJson | undefined {
  const all = pipelines(context).list({ orderBy: [{ fieldName: "fields.createdAt" }] });
  return all.find(({ stages }) => stages?.length) ?? all[0];
}

/** The given funnel and stage, else the first stage of the funnel. */
export function placeOf(context: Context, pipelineId = "", stageId = ""): { pipeline: PipelineJson; stage: StageJson } {
  const pipeline = pipelineId ? pipelines(context).find(pipelineId) : usualPipeline(context);
  if (!pipeline)
    throw invalid(
      pipelineId ? "O funil escolhido não existe mais." : "Crie um funil antes da primeira oportunidade.",
      "pipelineId",
    );
  const stages = pipeline.stages ?? [];
  const stage = stages.find(({ id }) => id === stageId) ?? stages[0];
  if (!stage) throw invalid(`O funil "${pipeline.name}" ainda não tem etapas.`, "stageId");
  return { pipeline, stage };
}
