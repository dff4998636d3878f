/*
 * Fills the sample data with the default pipelines, each under its own fixed id instead of a new
 * one.
 */
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import type { Sample } from "../../core/samples/samples.ts";
import { defaultPipelines } from "./shared/defaultPipelines.ts";

const sample: Sample = (context) => {
  for (const pipeline of defaultPipelines) context.records(AcompanhamentoSchema).create(pipeline, pipeline.id);
};
export default sample;
