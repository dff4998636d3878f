/** Funnels, whose names are copied to their automations. */
import { PipelineAutomationSchema } from "#schema/crm_automation/crm_automation_pb.js";
import { PipelineSchema } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { bearsName } from "../../core/names.ts";

bearsName({ of: PipelineSchema, by: PipelineAutomationSchema, at: "pipelineId", name: "pipelineName" });
