/*
 * Serves sales made under a benefit agreement as a kind of order of their own. The base order
 * service is started with one fixed document type and then gets another filter module, grid,
 * totals, form title and address. The grid and the totals both work on order rows, whose agreement
 * data stand in the nested partnership object. An order that is set as the model gets such an
 * object if it has none. Before the agreement's prices are relied on, accessWarning can ask the
 * server whether they hold for the chosen holder.
 */
import { PartnershipService as agreementCalls } from "#schema/partnership/partnership_calls.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { moneySum, type SummaryItem } from "@/core/crud/summary";
import { formataDinheiro } from "@/core/format/numbers";
import { sum } from "@/core/money/money";
import type { GridColumn } from "@/core/services/BaseService";
import { orderColumns, situationBadge } from "@/modules/orders/shared/orderLists";
import { PedidoService } from "@/modules/orders/shared/PedidoService";

const origins: Record<string, string> = {
  "": "Balcão",
  portal: "Portal do cliente",
  agenda: "Agenda",
  orcamento: "Orçamento",
  "crm.deal": "CRM",
  api: "Integração",
};
/**
 * An absent origin counts as the empty key and gives "Balcão", "crm.deal" gives "CRM", and an
 * unknown one is shown as it came. Object.hasOwn keeps inherited names such as "constructor" from
 * being found.
 */
export const originText = (origem = ""): string => (Object.hasOwn(origins, origem) ? origins[origem]! : origem);

/**
 * Built anew on each call, so a service does not share this array with another. The last column
 * takes its settings from the general order columns and therefore needs one named "pagamentos"
 * there.
 */
const columns = (): GridColumn[] => [
  {
    name: "situacao",
    caption: "Situação",
    width: 114,
    cellTemplate: (_cell, { data }) => situationBadge((data as PedidoJson).situacao),
  },
  { name: "createdAt", caption: "Data/Hora Criação", type: "datetime", format: "dd/MM/yyyy HH:mm", width: 142 },
  { name: "numero", caption: "Número", width: 78, alignment: "right" },
  { name: "origem", caption: "Origem", width: 120, calculateCellValue: ({ origem }) => originText(origem as string) },
  { name: "partnership.partnershipName", caption: "Convênio", width: "*", minWidth: 150 },
  { name: "partnership.titularName", caption: "Titular", width: "*", minWidth: 150, onCard: true },
  { name: "valorTotal", caption: "Total", type: "currency", width: 108 },
  { name: "partnership.dependentName", caption: "Dependente", width: 140 },
  { name: "partnership.professionalName", caption: "Profissional", width: 150 },
  { name: "partnership.requestingProfessionalName", caption: "Solicitante", width: 130 },
  { name: "vendedor.nome", caption: "Vendedor", width: 124 },
  { ...orderColumns().find(({ name }) => name === "pagamentos")!, caption: "Pagamento", visible: true },
];

/** What the professionals get of the listed authorizations: of one and his month, what he is to be paid. */
const passedOn: SummaryItem = {
  // A column that is in view; that of the professional may not be.
  field: "partnership.titularName",
  ofAll: true,
  // Services of cancelled orders are left out: lines of 30 and 20 in an open order and 40 in a
  // cancelled one give 50. A total of 0 gives an empty text instead of an amount.
  text(rows) {
    const lines = (rows as PedidoJson[]).flatMap(({ situacao, servicos = [] }) =>
      situacao === "CANCELADO" ? [] : servicos,
    );
    const total = sum(lines.map(({ repasseValor }) => repasseValor));
    return total ? `Repasse a profissionais ${formataDinheiro(total)}` : "";
  },
};

/** Sales under a benefit agreement. */
export class AuthorizedSalesService extends PedidoService {
  override summaryItems = [moneySum("valorTotal"), moneySum("divida"), passedOn];

  constructor() {
    super("TIPO_AUTHORIZATION");
    // The filter module of orders counts orders.
    this.filterModule = "autorizacao";
    this.findGridColumns = columns();
  }

  override getFormConfig() {
    return { ...super.getFormConfig(), tituloCancelamento: "Cancelamento de autorização" };
  }

  /** Why the agreement's prices are not for this holder, such as a card that has ended; empty if they are. */
  async accessWarning({ partnership = {}, agendaEventId = "" }: PedidoJson): Promise<string> {
    const { partnershipId = "", titularId: personId = "" } = partnership;
    // Without both an agreement and a holder there is nothing to check, so the server is not
    // asked.
    if (!partnershipId || !personId) return "";
    return (await this.call(agreementCalls.access, { partnershipId, personId, agendaEventId })).warning ?? "";
  }

  override getApiBaseUrl(): string {
    return "/authorized-sales";
  }

  /**
   * The object handed in is itself changed, after the base has taken it; a partnership that is
   * already there is kept.
   */
  override setModel(order: PedidoJson): void {
    super.setModel(order);
    order.partnership ??= {};
  }
}
