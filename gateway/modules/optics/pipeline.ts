/** The pipeline for glasses after the sale. */
import {
  AcompanhamentoSchema,
  type AcompanhamentoJson,
  type StageJson,
} from "#schema/acompanhamento/acompanhamento_pb.js";
import type { Context } from "../../core/context.ts";

const stage = (id: string, name: string, color: string, code: string): StageJson => ({
  id,
  name,
  color,
  code,
  active: true,
});

const pipeline: AcompanhamentoJson = {
  id: "pipeline-laboratorio",
  name: "Laboratório de óculos",
  type: "ORDER",
  active: true,
  etapas: [
    stage("lab-laboratorio", "No laboratório", "#7c3aed", "NO_LABORATORIO"),
    stage("lab-montagem", "Montagem", "#2563eb", "MONTAGEM"),
    stage("lab-pronto", "Pronto para retirada", "#eab308", "PRONTO_RETIRADA"),
    stage("lab-entregue", "Entregue", "#16a34a", "ENTREGUE"),
  ],
};

export const laboratoryCodes = pipeline.etapas!.map(({ code }) => code!);

/** Creates the pipeline with the company's first sale of glasses. A deactivated one stays, a deleted one is restored. True if it was created. */
export function ensureLaboratory(context: Context): boolean {
  const records = context.records(AcompanhamentoSchema);
  const id = pipeline.id!;
  if (records.list().some((known) => known.id === id || known.etapas?.some(({ code }) => code === "NO_LABORATORIO")))
    return false;
  if (context.store.get(AcompanhamentoSchema.typeName, context.orgId, id)) records.restore(id);
  else records.create(pipeline, id);
  return true;
}
