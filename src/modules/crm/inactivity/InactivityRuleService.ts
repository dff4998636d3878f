/*
 * Describes the inactivity rules to the common CRUD base class: the calls, the columns and filter
 * of the list, and the values of a new rule. It adds two calls of its own, one for the notices a
 * rule has sent and one that simulates a rule. The option lists also supply the texts of the
 * list's cells.
 */
import { InactivityRuleService as calls } from "#schema/inactivityrule/inactivityrule_calls.js";
import type { InactivityNoticeJson, InactivityRuleJson } from "#schema/inactivityrule/inactivityrule_pb.js";
import { PedidoToolsService } from "#schema/pedido/tools_calls.js";
import { statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";

/**
 * The order matters: labelIn falls back to the first entry, so a rule without a situacao reads
 * "Ativa".
 */
export const situacoes = [
  { value: "SITUACAO_ATIVO", text: "Ativa" },
  { value: "SITUACAO_INATIVO", text: "Inativa" },
];
export const destinatarios = [
  { value: "DESTINATARIO_TODOS", text: "Todos" },
  { value: "DESTINATARIO_VENDEDOR", text: "Vendedor do cliente" },
];

/**
 * An unknown or missing value gets the first text, so the list passed in must not be empty.
 */
const labelIn = (options: { value: string; text: string }[], value?: string) =>
  (options.find((option) => option.value === value) ?? options[0]!).text;

/**
 * Only SITUACAO_INATIVO is shown as danger. A missing value gives "ATIVA" as success, so text and
 * colour agree.
 */
const situacaoBadge = (situacao?: string): string =>
  statusBadgeHtml(labelIn(situacoes, situacao).toUpperCase(), situacao === "SITUACAO_INATIVO" ? "danger" : "success");

/**
 * The limit of one request for notices. Code that pages through them must compare with this same
 * number to know whether a page was full.
 */
export const PAGE = 50;

/** Rules about customers who stopped buying. */
export class InactivityRuleService extends BaseCrudService<InactivityRuleJson> {
  constructor() {
    super({
      calls,
      entityKey: "inactivityRule",
      filterModule: "inactivityrule",
      findGridColumns: [
        { name: "name", caption: "Regra", width: "*", minWidth: 220 },
        { name: "diasSemComprar", caption: "Dias sem comprar", type: "number", width: 150 },
        {
          name: "destinatario",
          caption: "Quem é avisado",
          width: 180,
          calculateCellValue: ({ destinatario }) => labelIn(destinatarios, destinatario),
        },
        {
          name: "avisaCliente",
          caption: "Avisa o cliente",
          width: 130,
          // A missing value counts as "Não".
          calculateCellValue: ({ avisaCliente }) => (avisaCliente ? "Sim" : "Não"),
        },
        {
          name: "situacao",
          caption: "Situação",
          width: 110,
          cellTemplate: (_cell, { data }) => situacaoBadge(data.situacao),
        },
      ],
      findFilters: [{ name: "main", label: "Buscar regra", type: "textbox" }],
    });
    this.setRecord();
  }

  /**
   * Builds a new object on each call, so changes to one new rule do not carry over to the next.
   */
  override getModel(): InactivityRuleJson {
    return {
      name: "",
      situacao: "SITUACAO_ATIVO",
      destinatario: "DESTINATARIO_VENDEDOR",
      avisaCliente: false,
      diasSemComprar: 60,
    };
  }

  /** One page of what the rule has told, from an offset on. */
  async avisos(ruleId: string, offset: number): Promise<InactivityNoticeJson[]> {
    // An offset of 50 skips the first page and gives the 51st to the 100th notice. An answer
    // without the notices member becomes an empty list.
    return (await this.call(calls.listNotices, { ruleId, filter: { skip: offset, limit: PAGE } })).notices ?? [];
  }

  /** Whom the rule would reach today, also before it is saved. */
  simulate = (inactivityRule: InactivityRuleJson) =>
    this.call(PedidoToolsService.simulaClienteSemComprar, { inactivityRule });
}
