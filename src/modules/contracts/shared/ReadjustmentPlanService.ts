/*
 * Supplies everything a readjustment plan screen needs: option lists, the wording of grid cells,
 * the model of a new plan and the server calls. Plans pass through the general record service,
 * with setModel filling in what a stored plan lacks. A plan can be simulated from its current
 * values, while a batch is generated from the id of a saved plan and then approved or cancelled by
 * the batch's own id.
 */
import type {
  LoteJson,
  ReadjustmentPlanJson,
  SimulaResponseJson,
  SituacaoLoteJson,
} from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { ReadjustmentPlanService as calls } from "#schema/readjustmentplan/readjustmentplan_calls.js";
import { MONTHS } from "@/core/format/calendar";
import { countText, formataDinheiro } from "@/core/format/numbers";
import { statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { OnceKeys } from "@/core/services/once";

export { contractKey, effectiveReadjustment } from "./readjustment";

export const situacaoOpcoes = [
  { value: "SITUACAO_ATIVO", text: "Ativo" },
  { value: "SITUACAO_INATIVO", text: "Inativo" },
];
export const tipoReajusteOpcoes = [
  { value: "TIPO_REAJUSTE_PERCENTUAL", text: "Percentual (%)" },
  { value: "TIPO_REAJUSTE_INDICE", text: "Índice econômico" },
  { value: "TIPO_REAJUSTE_VALOR", text: "Valor fixo (R$)" },
];
/**
 * planCell also takes its wording from here, so an index missing from this list shows there as
 * "Índice".
 */
export const indiceOpcoes = [
  { value: "INDICE_IPCA", text: "IPCA" },
  { value: "INDICE_IGPM", text: "IGP-M" },
  { value: "INDICE_INPC", text: "INPC" },
];
export const baseContagemOpcoes = [
  { value: "BASE_CONTAGEM_CONTRATACAO", text: "Data de contratação" },
  { value: "BASE_CONTAGEM_ULTIMO_REAJUSTE", text: "Data do último reajuste" },
  { value: "BASE_CONTAGEM_DATA_FIXA", text: "Data fixa (mesmo dia para todos)" },
];
export const arredondamentoOpcoes = [
  { value: "ARREDONDAMENTO_CENTAVOS", text: "Centavos (sem arredondar)" },
  { value: "ARREDONDAMENTO_REAL_ACIMA", text: "Para cima, R$ 1,00" },
  { value: "ARREDONDAMENTO_FINAL_90", text: "Terminar em ,90" },
];
export const abrangenciaOpcoes = [
  { value: "ABRANGENCIA_TODOS", text: "Todos do plano" },
  { value: "ABRANGENCIA_CRITERIOS", text: "Por critérios" },
  { value: "ABRANGENCIA_MANUAL", text: "Selecionar manualmente" },
];
export const situacaoContratoOpcoes = [
  { value: "SITUACAO_CONTRATO_ATIVO", text: "Ativo" },
  { value: "SITUACAO_CONTRATO_SUSPENSO", text: "Suspenso" },
  { value: "SITUACAO_CONTRATO_EM_ATRASO", text: "Em atraso" },
];
export const itensAlvoOpcoes = [
  { value: "ITENS_ALVO_TODOS", text: "Serviços e produtos" },
  { value: "ITENS_ALVO_SERVICOS", text: "Só serviços" },
  { value: "ITENS_ALVO_PRODUTOS", text: "Só produtos" },
];
/**
 * Months count from 1 in the value, not from 0 as in the array: the first entry has value 1 and
 * the last 12.
 */
export const mesesOpcoes = MONTHS.map((text, index) => ({ text, value: index + 1 }));
/**
 * Partial, so a reader must be ready for a state that has no entry.
 */
export const situacaoLote: Partial<Record<SituacaoLoteJson, { text: string; kind: "warning" | "success" | "danger" }>> =
  {
    SITUACAO_PENDENTE: { text: "Pendente", kind: "warning" },
    SITUACAO_APROVADO: { text: "Aprovado", kind: "success" },
    SITUACAO_CANCELADO: { text: "Cancelado", kind: "danger" },
  };

/**
 * A function rather than a constant, so each plan gets its own arrays and a change to one plan's
 * criteria cannot show up in another.
 */
const novosCriterios = () => ({
  tags: [],
  clientesModo: "CLIENTES_MODO_TODOS" as const,
  gruposClientes: [],
  clientes: [],
  itensModo: "ITENS_MODO_QUALQUER" as const,
  itens: [],
  mesesSemReajuste: 0,
  valorMin: 0,
  valorMax: 0,
  situacoes: [],
});

/** What the list says of a plan; nothing: the value itself. */
export function planCell(field: string, plan: ReadjustmentPlanJson): string | undefined {
  switch (field) {
    case "situacao":
      // Only an explicit inactive state reads as inactive; a plan without a state shows as active.
      return plan.situacao === "SITUACAO_INATIVO" ? statusBadgeHtml("Inativo") : statusBadgeHtml("Ativo", "success");
    case "reajuste": {
      if (plan.tipo === "TIPO_REAJUSTE_VALOR") return formataDinheiro(plan.valor);
      // Any type other than fixed value or index is told as a percentage, also a missing one, and
      // a missing amount reads as "0%".
      if (plan.tipo !== "TIPO_REAJUSTE_INDICE") return `${Number(plan.valor ?? 0).toLocaleString("pt-BR")}%`;
      // An IPCA plan with an additional 2 reads "IPCA + 2%"; with 0 or nothing added it is just
      // "IPCA".
      return `${indiceOpcoes.find(({ value }) => value === plan.indice)?.text ?? "Índice"}${plan.adicional ? ` + ${plan.adicional.toLocaleString("pt-BR")}%` : ""}`;
    }
    case "intervaloMeses":
      // A missing or zero interval reads as 12 months, the same number a new plan starts with.
      return `${plan.intervaloMeses || 12} meses`;
    case "aviso": {
      if (!plan.diasAviso) return "Não avisa";
      // A plan with notice days but no channel is shown as using e-mail, and so is any channel
      // other than WhatsApp. Thirty days with both channels read "30 dias antes por e-mail e
      // WhatsApp".
      const channels = (plan.canais?.length ? plan.canais : ["CANAL_EMAIL"]).map((canal) =>
        canal === "CANAL_WHATSAPP" ? "WhatsApp" : "e-mail",
      );
      return `${countText(Number(plan.diasAviso), "dia", "dias")} antes por ${channels.join(" e ")}`;
    }
    case "padrao":
      // An empty element instead of undefined, since undefined would make the grid show the raw
      // value.
      return plan.padrao ? statusBadgeHtml("Padrão", "info") : "<span></span>";
    default:
      return undefined;
  }
}

export class ReadjustmentPlanService extends BaseCrudService<ReadjustmentPlanJson> {
  private readonly keys = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "readjustmentPlan",
      filterModule: "readjustmentplan",
      findGridColumns: [
        { name: "name", caption: "Plano", width: "*", minWidth: 160 },
        { name: "reajuste", caption: "Reajuste", width: 130, allowSorting: false },
        { name: "intervaloMeses", caption: "A cada", width: 100 },
        { name: "aviso", caption: "Aviso", width: 230, allowSorting: false },
        { name: "padrao", caption: "", width: 90 },
        { name: "situacao", caption: "Situação", width: 100 },
      ],
      findFilters: [{ name: "main", label: "Buscar plano", type: "textbox" }],
    });
    this.setRecord();
  }

  styleCell = (field: string, plan: ReadjustmentPlanJson) => planCell(field, plan);

  override getModel(): ReadjustmentPlanJson {
    return {
      name: "",
      situacao: "SITUACAO_ATIVO",
      tipo: "TIPO_REAJUSTE_PERCENTUAL",
      valor: 0,
      intervaloMeses: 12,
      indice: "INDICE_IPCA",
      baseContagem: "BASE_CONTAGEM_CONTRATACAO",
      arredondamento: "ARREDONDAMENTO_CENTAVOS",
      abrangencia: "ABRANGENCIA_TODOS",
      itensAlvo: "ITENS_ALVO_TODOS",
      canais: [],
      contratos: [],
      excluidos: [],
      percentuaisItens: [],
      criterios: novosCriterios(),
      diaFixo: 1,
      mesFixo: 1,
    };
  }

  /**
   * Changes the given plan in place. Stored criteria win over the defaults, and missing lists
   * become empty arrays, so code that reads them later needs no check of its own.
   */
  override setModel(plan: ReadjustmentPlanJson): void {
    plan.criterios = { ...novosCriterios(), ...plan.criterios };
    for (const list of ["canais", "contratos", "excluidos", "percentuaisItens"] as const) plan[list] ??= [];
  }

  /**
   * Sends the whole plan rather than its id, so values that have not been saved yet count in the
   * simulation.
   */
  simula(plan: ReadjustmentPlanJson, options: { todos?: boolean } = {}): Promise<SimulaResponseJson> {
    return this.call(calls.simula, { readjustmentPlan: plan, ...options }, { skipDedup: true });
  }

  /**
   * The key is built from the plan's id, so repeated requests for one plan share the same parts.
   */
  async geraLote(id: string): Promise<LoteJson> {
    return (await this.call(calls.geraLote, { id }, { once: this.keys.of("batch", id) })).lote!;
  }

  async lotes(planId: string): Promise<LoteJson[]> {
    return (await this.call(calls.listLotes, { planId })).lotes ?? [];
  }

  /**
   * Takes the id of the batch, not of the plan, and sends either decision through the same path.
   */
  async decideLote(id: string, isApproved: boolean): Promise<LoteJson> {
    return (await this.call(isApproved ? calls.approveLote : calls.cancelLote, { id })).lote!;
  }

  async indices() {
    return (await this.call(calls.listIndices, {})).indices ?? [];
  }

  /**
   * Answers a list of indices just as indices() does, so the caller can show the result without
   * loading again.
   */
  async informaIndice(indiceMes: { indice: string; mes: string; valor: number }) {
    return (await this.call(calls.informaIndice, { indiceMes: indiceMes as object })).indices ?? [];
  }
}
