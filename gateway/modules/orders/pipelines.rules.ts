/** Pipelines: new stages get ids, and open documents follow changes of their stages. */
import {
  AcompanhamentoSchema,
  AcompanhamentoService,
  type AcompanhamentoJson,
  type StageJson,
  type StageRuleJson,
} from "#schema/acompanhamento/acompanhamento_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { isTime } from "../../../src/core/format/dates.ts";
import { defaultPipelines } from "./shared/defaultPipelines.ts";
import { mergeStages } from "./mergeStages.ts";
import { orders } from "./shared/orders.ts";

const types = ["ORDER", "SERVICE_ORDER", "QUOTE"];

/**
 * Checks a pipeline before it is stored and returns it with its stages completed. A missing list
 * of stages counts as empty, so a pipeline without stages passes.
 */
function completed({ etapas = [], ...pipeline }: AcompanhamentoJson): AcompanhamentoJson {
  if (!pipeline.name?.trim()) throw invalid("Dê um nome ao pipeline.", "acompanhamento.name");
  if (!types.includes(pipeline.type ?? ""))
    throw invalid("Escolha o tipo de documento do pipeline.", "acompanhamento.type");
  // Only ids that were sent go in here. Stages without one are new, and there may be several:
  // stages with the ids a, a and none give a set of 1 against a count of 2, and are refused.
  const known = new Set(etapas.map(({ id }) => id).filter(Boolean));
  if (known.size !== etapas.filter(({ id }) => id).length)
    throw invalid("Uma etapa está duas vezes no pipeline.", "acompanhamento.etapas");
  return { ...pipeline, etapas: etapas.map((stage) => completedStage(stage, known)) };
}

function completedStage(
  { id = "", name = "", regras = [], ...stage }: StageJson,
  known: ReadonlySet<string | undefined>,
): StageJson {
  if (!name.trim()) throw invalid("Dê um nome a cada etapa.", "acompanhamento.etapas");
  return {
    ...stage,
    id: id || newId(),
    name: name.trim(),
    regras: regras.map((entry) => {
      if (entry.sendAtTime && !isTime(entry.sendAtTime))
        throw invalid(`Na etapa "${name}", o horário deve ser como 09:00.`, "acompanhamento.etapas");
      for (const { type, stageId, onlySeller, channels = [] } of entry.actions ?? []) {
        // The target must be another stage that came with an id. A stage that is new in the same
        // request cannot be one yet, and a MOVE without a target fails too, since known holds no
        // empty id.
        if (type === "MOVE" && (stageId === id || !known.has(stageId)))
          throw invalid(
            `Na etapa "${name}", a automação leva a uma etapa que não está neste pipeline.`,
            "acompanhamento.etapas",
          );
        if (type === "NOTIFY" && !onlySeller && !channels.length)
          throw invalid(`Na etapa "${name}", escolha por onde o cliente é avisado.`, "acompanhamento.etapas");
      }
      return { ...entry, id: entry.id || newId() };
    }),
  };
}

/** Updates the stage's name in open documents; closed ones keep the old name. */
function renameInDocuments(context: Context, before: AcompanhamentoJson, { etapas = [] }: AcompanhamentoJson): void {
  // Stages are matched by id, so new and removed ones touch no document. A change of color or code
  // alone is also passed on.
  const old = new Map(before.etapas?.map((stage) => [stage.id, stage]));
  for (const { id, name, color, code } of etapas) {
    const stage = old.get(id);
    if (!stage || (stage.name === name && stage.color === color && stage.code === code)) continue;
    const records = orders(context);
    for (const order of records.iterate({ match: { "acompanhamento.id": id, situacao: "PENDENTE" } })) {
      // A missing revisao counts as 0, so the first change makes it 1.
      const revisao = Number(order.revisao ?? 0) + 1;
      records.update(
        order.id!,
        { ...order, revisao, acompanhamento: { ...order.acompanhamento, name, color, code } },
        { version: false },
      );
    }
  }
}

/** Merges the stages if somebody else has saved the pipeline meanwhile. */
function sideBySide(
  context: Context,
  before: AcompanhamentoJson,
  next: AcompanhamentoJson,
  { fields }: AcompanhamentoJson,
): AcompanhamentoJson {
  const openedAt = fields?.updatedAt;
  // Without the time at which the sender opened the pipeline, or if it is still the stored one,
  // there is nothing to merge. The arrays are compared by identity: the same one means that the
  // stages were not replaced.
  if (!openedAt || openedAt === before.fields?.updatedAt || next.etapas === before.etapas) return next;
  const versions = context.store
    .versions(AcompanhamentoSchema.typeName, context.orgId, before.id!)
    .map(({ data }) => data as AcompanhamentoJson);
  // The version that the sender had opened is the common base of both changes. If none has that
  // time, the stages stay as they are in next.
  const base = versions.find((version) => version.fields?.updatedAt === openedAt);
  return base ? { ...next, etapas: mergeStages(base.etapas ?? [], before.etapas ?? [], next.etapas ?? []) } : next;
}

/** A copied pipeline has stages and automations of its own: documents know their stage by its id. */
function withOwnIds({ etapas = [], ...pipeline }: AcompanhamentoJson): AcompanhamentoJson {
  // Maps each old stage id to a new one. Stages without an id are left out and get theirs in
  // completedStage. A duplicated id gets one new id for both stages, so completed still refuses
  // it.
  const ids = new Map(etapas.flatMap(({ id }) => (id ? [[id, newId()] as const] : [])));
  const own = (id = "") => ids.get(id) ?? id;
  // Moves must follow their stages to the new ids, or completedStage would refuse them. The
  // emptied id makes it give the rule a new one.
  const ownRule = (entry: StageRuleJson): StageRuleJson => ({
    ...entry,
    id: "",
    actions: entry.actions?.map((action) => ({ ...action, stageId: own(action.stageId) })),
  });
  return {
    ...pipeline,
    etapas: etapas.map((stage) => ({ ...stage, id: own(stage.id), regras: stage.regras?.map(ownRule) })),
  };
}

rule(AcompanhamentoService.method.create, ({ acompanhamento = {} }, _context, generic) =>
  generic({ acompanhamento: completed(withOwnIds(acompanhamento)) }),
);

rule(AcompanhamentoService.method.update, ({ id: named = "", acompanhamento: sent = {}, updateMask }, context) =>
  context.transaction(() => {
    const id = named || sent.id || "";
    const records = context.records(AcompanhamentoSchema);
    const before = records.get(id);
    // The merge comes before completed, so that the checks see the stages that are really stored,
    // such as a move to a stage that somebody else has removed. before must be read ahead of the
    // update, as the renaming compares both states.
    const acompanhamento = records.update(
      id,
      completed(sideBySide(context, before, changed(AcompanhamentoSchema, before, sent, updateMask), sent)),
    );
    renameInDocuments(context, before, acompanhamento);
    return { acompanhamento };
  }),
);

/** Restores the system's default pipelines, with their old ids, so that documents keep their stages. The company's own pipelines stay. */
rule(AcompanhamentoService.method.resetDefaults, (_request, context) =>
  context.transaction(() => {
    const records = context.records(AcompanhamentoSchema);
    for (const pipeline of defaultPipelines) {
      const id = pipeline.id!;
      // A deleted default has to be restored before the find below, so that it is updated under
      // its old id instead of being created again.
      const isThere = context.store.get(AcompanhamentoSchema.typeName, context.orgId, id);
      if (isThere?.deletedAt) records.restore(id);
      const before = records.find(id);
      if (before) renameInDocuments(context, before, records.update(id, pipeline));
      else records.create(pipeline, id);
    }
    return { acompanhamentoList: records.list() };
  }),
);
