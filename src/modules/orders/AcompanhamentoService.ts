/*
 * Lists, edits and creates the pipelines whose stages documents pass through. A pipeline has two
 * shapes: setModel turns the stored rules of each stage into EditedRule for the editor, and
 * prepareRecord turns them back for storing. Grid and filter settings go to the base class, which
 * works on the edited shape. Creating from a model and resetting to the defaults call the server
 * directly and return pipelines in the stored shape, without passing through setModel here.
 */
import type { AcompanhamentoJson, StageJson } from "#schema/acompanhamento/acompanhamento_pb.js";
import { AcompanhamentoService as calls } from "#schema/acompanhamento/acompanhamento_calls.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord } from "@/core/services/BaseService";
import { OnceKey } from "@/core/services/once";
import type { PipelineType } from "./shared/documentTypes";
import { type EditedRule, editedRule, storedRule } from "./shared/stageRules";

export const tiposPipeline: { value: PipelineType; text: string }[] = [
  { value: "ORDER", text: "Pedidos" },
  { value: "SERVICE_ORDER", text: "Ordens de serviço" },
  { value: "QUOTE", text: "Orçamentos" },
];
/**
 * "QUOTE" gives "Orçamentos"; a type outside the list is shown as it is, and a missing one as
 * empty text.
 */
export const tipoPipelineText = (tipo = ""): string => tiposPipeline.find(({ value }) => value === tipo)?.text ?? tipo;

/** The colour of stages that have none of their own. */
export const STAGE_GREY = "#6c757d";
/**
 * Given to new stages in this order, starting again after the last.
 */
const colors = ["#2563eb", "#7c3aed", "#0891b2", "#ea580c", "#eab308", "#16a34a"];

export interface EditedStage extends Omit<StageJson, "regras"> {
  regras?: EditedRule[];
}
/** A pipeline as its editor holds it, with the rules of its stages as `EditedRule`. */
export interface EditedPipeline extends Omit<AcompanhamentoJson, "etapas"> {
  etapas?: EditedStage[];
}

/** A finished pipeline that a company can start from. */
export interface PipelineModel {
  /**
   * Also the key under which a retry is recognised, so two models must not share a name.
   */
  nome: string;
  segmento: string;
  tipo: PipelineType;
  descricao: string;
  etapas: { name: string; color: string; code?: string }[];
}

/** The stages through which orders, service orders and quotes pass. */
export class AcompanhamentoService extends BaseCrudService<EditedPipeline> {
  /** Idempotency keys by model: a retry after a lost answer makes no second pipeline. */
  private readonly imports = new Map<string, OnceKey>();

  constructor() {
    super({
      calls,
      entityKey: "acompanhamento",
      findGridColumns: [
        { name: "name", caption: "Pipeline", width: 170 },
        {
          name: "type",
          caption: "Documentos",
          width: 135,
          customizeText: ({ value }) => tipoPipelineText(String(value ?? "")),
        },
        {
          name: "etapas",
          caption: "Etapas",
          width: "*",
          minWidth: 320,
          allowSorting: false,
          cellTemplate: "custom-column-etapas",
        },
        { name: "active", caption: "Ativo", type: "boolean", width: 66 },
      ],
      findFilters: [
        { name: "main", type: "textbox", label: "Buscar pipeline ou etapa" },
        {
          name: "type",
          type: "combobox",
          label: "Documentos",
          options: [{ value: "", text: "Todos" }, ...tiposPipeline],
        },
      ],
    });
    this.setRecord();
  }

  override getModel(): EditedPipeline {
    return { name: "", type: "ORDER", active: true, etapas: [] };
  }

  /**
   * Replaces etapas on the object it receives. Stages and rules become lists even where the answer
   * left them out, so the editor can rely on them.
   */
  override setModel(pipeline: EditedPipeline): void {
    pipeline.etapas = (pipeline.etapas ?? []).map((stage) => ({
      ...stage,
      regras: (stage.regras ?? []).map(editedRule),
    }));
  }

  /**
   * Builds new objects, so the record in the editor keeps its EditedRule form while the stored
   * form is sent.
   */
  override prepareRecord({ etapas = [], ...pipeline }: EditedPipeline): AnyRecord {
    return { ...pipeline, etapas: etapas.map((stage) => ({ ...stage, regras: (stage.regras ?? []).map(storedRule) })) };
  }

  /**
   * Only builds the stage; adding it to the record is left to the caller. The colour follows the
   * number of stages: the first gets "#2563eb", and with seven present 7 % 6 = 1 gives "#7c3aed".
   */
  novaEtapa(): EditedStage {
    return {
      id: "",
      name: "",
      color: colors[(this.record.etapas?.length ?? 0) % colors.length],
      code: "",
      active: true,
      locked: false,
      regras: [],
    };
  }

  /** The pipelines in use through which documents of the type pass; new documents start in the oldest. */
  listActive(type: PipelineType): Promise<AcompanhamentoJson[]> {
    const conditions = [
      { fieldName: "type", operator: "EQUALS", value: type },
      { fieldName: "active", operator: "EQUALS", value: "true" },
    ];
    // The order by creation puts the oldest first, which callers rely on for the starting
    // pipeline. One page of at most 200 is read.
    return this.crudList({ conditions, orderBy: [{ fieldName: "fields.createdAt" }], limit: 200, page: 1 }) as Promise<
      AcompanhamentoJson[]
    >;
  }

  async criaPipelineDoModelo({ nome, tipo, etapas }: PipelineModel): Promise<AcompanhamentoJson> {
    // A retry finds the key of the attempt that failed and sends it again; only a model without a
    // pending attempt gets a new one.
    const once = this.imports.get(nome) ?? new OnceKey();
    this.imports.set(nome, once);
    const acompanhamento = {
      name: nome,
      type: tipo,
      active: true,
      etapas: etapas.map((stage) => ({ ...stage, active: true })),
    };
    const answer = await this.call(calls.create, { acompanhamento }, { once });
    // Reached only when the call succeeds. After a failure the key stays for the retry; after a
    // success, importing the same model again is a new request and makes another pipeline.
    this.imports.delete(nome);
    return answer.acompanhamento!;
  }

  async voltaAoPadrao(): Promise<AcompanhamentoJson[]> {
    return (await this.call(calls.resetDefaults, {})).acompanhamentoList ?? [];
  }
}
