/*
 * Loads and edits pipelines and shows their stages and loss reasons as compact lists in the grid.
 * Each list has a fixed description of its wording, colour and labels, which the column's template
 * passes to listCellHtml with the row's items. New and loaded records are given both lists, so
 * that forms can add to them at once.
 */
import { PipelineService as calls } from "#schema/crm_pipeline/crm_pipeline_calls.js";
import type { LossReasonJson, PipelineJson, StageJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { ListParams } from "@/core/services/BaseService";
import { type ListCell, listCellHtml } from "../pipelines/listCell";

const stagesCell: ListCell<StageJson> = {
  one: "etapa",
  many: "etapas",
  empty: "Nenhuma etapa cadastrada",
  accent: "var(--accent)",
  // A name of blanks counts as missing. The place starts at 0, so the third unnamed stage reads
  // "Etapa 3".
  label: ({ name }, place) => name?.trim() || `Etapa ${place + 1}`,
  // A probability that is 0, missing or not a number gives no badge; 40 gives "40%".
  badge: ({ probability }) => (Number(probability) > 0 ? `${Number(probability)}%` : ""),
};
const reasonsCell: ListCell<LossReasonJson> = {
  one: "motivo",
  many: "motivos",
  empty: "Nenhum motivo cadastrado",
  accent: "var(--danger)",
  label: ({ name }, place) => name?.trim() || `Motivo ${place + 1}`,
};

const OLDEST_FIRST = [{ fieldName: "fields.createdAt", direction: "ASC" }];

/** Funnels with their stages and loss reasons. */
export class PipelineService extends BaseCrudService<PipelineJson> {
  constructor() {
    super({
      calls,
      entityKey: "pipeline",
      filterModule: "crm.pipeline",
      findGridColumns: [
        { name: "name", caption: "Funil", width: 220 },
        {
          name: "stages",
          caption: "Etapas",
          width: "*",
          minWidth: 320,
          allowSorting: false,
          // The template returns HTML, so names must pass through the escaping in listCellHtml.
          cellTemplate: (_cell, { data }) => listCellHtml(stagesCell, data.stages),
        },
        {
          name: "lossReasons",
          caption: "Motivos de perda",
          width: 320,
          allowSorting: false,
          cellTemplate: (_cell, { data }) => listCellHtml(reasonsCell, data.lossReasons),
        },
        { name: "description", caption: "Descrição", width: 260 },
      ],
      findFilters: [{ name: "main", label: "Buscar funil", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): PipelineJson {
    return { name: "", description: "", stages: [], lossReasons: [] };
  }

  override setModel(pipeline: PipelineJson): void {
    // Fills only a list that is null or undefined, and changes the given object instead of a copy.
    pipeline.stages ??= [];
    pipeline.lossReasons ??= [];
  }

  /** The board opens with the first one, and new deals begin there: none that is copied later takes that place by its name. */
  override buildListRequest({ orderBy = OLDEST_FIRST, ...params }: ListParams) {
    // The default applies when orderBy is undefined; an order that the caller gives is kept.
    return super.buildListRequest({ orderBy, ...params });
  }
}
