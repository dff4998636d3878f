/*
 * Connects collection plans to the shared CRUD base: it gives the list its columns and filter, a
 * new plan its defaults, and a received plan the lists it may lack. Cell text comes from planCell,
 * and styleCell decides whether it is escaped on the way. The plan options are re-exported, so
 * importers reach the service and its choices through one module.
 */
import type { BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";
import { BillingPlanService as calls } from "#schema/billingplan/billingplan_calls.js";
import { PedidoToolsService as tools } from "#schema/pedido/tools_calls.js";
import { escapeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { planCell } from "../planText";

export * from "./planOptions";

export class BillingPlanService extends BaseCrudService<BillingPlanJson> {
  constructor() {
    super({
      calls,
      entityKey: "billingPlan",
      filterModule: "billingplan",
      findGridColumns: [
        { name: "name", caption: "Plano", width: "*", minWidth: 150 },
        { name: "tipoDocumento", caption: "Cobra", width: 140 },
        { name: "agenda", caption: "Quando", width: 240, allowSorting: false },
        { name: "canais", caption: "Por", width: 150, allowSorting: false },
        { name: "criterio", caption: "De quem", width: 180, allowSorting: false },
        { name: "situacao", caption: "Situação", width: 100 },
      ],
      findFilters: [{ name: "main", label: "Buscar plano", type: "textbox" }],
    });
    this.setRecord();
  }

  styleCell = (field: string, plan: BillingPlanJson) => {
    const cell = planCell(field, plan);
    // The result for situacao goes out as it is, so planCell must return finished markup there.
    // Other text is escaped: a plan named "A & B" keeps its ampersand as text.
    return cell === undefined || field === "situacao" ? cell : escapeHtml(cell);
  };

  override getModel(): BillingPlanJson {
    return {
      name: "",
      situacao: "SITUACAO_ATIVO",
      tipoDocumento: "TIPO_CONTRACT",
      tipoGrupo: "TIPO_GRUPO_CLIENTE",
      agenda: "AGENDA_RELATIVA",
      destinatario: "DESTINATARIO_DOCUMENTO",
      canais: ["CANAL_EMAIL"],
      diasDeEnvio: [-3, 0, 5],
      diasDoMes: [],
      hora: 10,
      pularFimDeSemana: true,
      pularFeriados: true,
    };
  }

  override setModel(plan: BillingPlanJson): void {
    // Protobuf JSON leaves out empty lists, so a plan without days of the month arrives without
    // diasDoMes. Only a missing or null list is filled.
    for (const list of ["canais", "diasDeEnvio", "diasDoMes"] as const) plan[list] ??= [];
  }

  /** Whom the plan would charge on a day, or on the next one on which it charges anybody. */
  simula(billingPlan: BillingPlanJson, data?: string, proxima = false) {
    // Sends the plan itself and not its id, so values that were not saved yet travel with it.
    return this.call(tools.simulaCobranca, { billingPlan, data, proxima }, { skipDedup: true });
  }
}
