/*
 * Narrows the general order service to the quotes of one deal. The deal acts at two points:
 * `crudList` asks only for orders that came from it, and `getModel` fills a new quote with its
 * customer, salesperson, currency and title. Both read the deal at the moment they are called.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ListParams } from "@/core/services/BaseService";
import { noteOfDeal } from "@/modules/orders/shared/customerNotes";
import { PedidoService } from "@/modules/orders/shared/PedidoService";
import type { Deal } from "../shared/DealService";

/** The quotes that were made from one deal; a new one comes filled with what the deal knows. */
export class DealQuoteService extends PedidoService {
  private deal: Deal;

  /**
   * The base constructor has to run before `this.deal` can be set, so anything it does through
   * `getModel` still sees no deal.
   */
  constructor(deal: Deal) {
    super("orc");
    this.deal = deal;
    this.findGridColumns = [
      { name: "situacao", caption: "Situação", width: 120 },
      { name: "numero", caption: "Número", width: 90 },
      { name: "createdAt", caption: "Data/Hora Criação", type: "datetime", width: 150 },
      { name: "pessoa.nome", caption: "Cliente", width: "*", minWidth: 160 },
      { name: "valorTotal", caption: "Total", type: "currency", width: 120 },
      { name: "vendedor.nome", caption: "Vendedor", width: 150 },
      { name: "tags", caption: "Tags", width: 200 },
    ];
    // Limit the counters of the filters to this deal too.
    this.ownConditions = [
      ...(this.ownConditions ?? []),
      { fieldName: "origem", value: "crm.deal" },
      { fieldName: "origemId", value: deal.id ?? "" },
    ];
    this.extraFindViewModes = [];
    // The base class made its blank order before `deal` was set: make it anew.
    this.setRecord();
  }

  setDeal(deal: Deal): void {
    this.deal = deal;
  }

  override async crudList(params: ListParams = {}): Promise<PedidoJson[]> {
    // A deal that is not saved yet has no quotes, so the backend is not asked.
    if (!this.deal?.id) return [];
    // Origin and id come after the caller's parameters, so those cannot widen the list to other
    // deals.
    return super.crudList({ ...params, source: "crm.deal", sourceId: this.deal.id });
  }

  override getModel(): PedidoJson {
    const order = super.getModel();
    // The empty object covers the call from the base constructor, when there is no deal yet; the
    // plain blank order is returned then.
    const { id, title, currency, personId, personName, responsibleId, responsibleName } = this.deal ?? {};
    if (!id) return order;
    // Customer, salesperson and note are added only where the deal has them, so the blank order
    // keeps its own values otherwise.
    return {
      ...order,
      origem: "crm.deal",
      origemId: id,
      tipoMoeda: currency || "BRL",
      origin: { name: "CRM", id, referenceNumber: id, originType: 3 },
      ...(personId && { pessoa: { ...order.pessoa, id: personId, nome: personName } }),
      ...(responsibleId && { vendedor: { ...order.vendedor, id: responsibleId, nome: responsibleName } }),
      ...(title && { obs: noteOfDeal(title) }),
    };
  }
}
