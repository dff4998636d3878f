import { SugestaoComprasService as calls } from "#schema/sugestaocompras/sugestao_compras_calls.js";
import type {
  AnalisaRequestJson,
  GeraCotacaoResponseJson,
  GeraPedidosResponseJson,
  ItemGeracaoJson,
  SugestaoJson,
} from "#schema/sugestaocompras/sugestao_compras_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { OnceKey } from "@/core/services/once";

/** The analysis looks through all sales of months. */
const LONG_TIMEOUT = 120_000;

/** A row as purchasing gets it. */
export const itemOf = (row: SugestaoJson): Required<ItemGeracaoJson> => ({
  productId: row.productId ?? "",
  productCode: row.productCode ?? "",
  productName: row.productName ?? "",
  unit: row.unit ?? "",
  quantity: row.suggestedQuantity || row.quantity || 0,
  unitPrice: row.lastPurchasePrice || row.unitPrice || 0,
  vendorId: row.vendorId || "",
  vendorName: row.vendorName || "",
  onOrderQuantity: row.onOrderQuantity ?? 0,
});

/** What should be bought, and the orders or the quotation that come of it. */
export class SugestaoComprasService extends BaseService {
  /** Idempotency key: a retry after a lost answer makes no second order. */
  private readonly ordering = new OnceKey();
  private readonly quoting = new OnceKey();

  async analisa({
    method,
    categoryIds,
    productIds,
    leadTimeDays,
    coverageDays,
    analysisWindowDays,
    onlyToBuy,
    explodeComposition,
  }: AnalisaRequestJson): Promise<SugestaoJson[]> {
    const request = {
      method,
      categoryIds: categoryIds ?? [],
      productIds: productIds ?? [],
      leadTimeDays: leadTimeDays ?? 0,
      coverageDays: coverageDays ?? 0,
      analysisWindowDays: analysisWindowDays ?? 0,
      onlyToBuy: onlyToBuy ?? false,
      explodeComposition: explodeComposition ?? false,
    };
    const { items = [] } = await this.call(calls.analisa, request, { timeout: LONG_TIMEOUT });
    // A new analysis counts what was ordered before, so its orders are new ones: they get new idempotency keys.
    this.ordering.renew();
    this.quoting.renew();
    return items;
  }

  async geraPedidos(rows: SugestaoJson[], groupByVendor = true): Promise<Required<GeraPedidosResponseJson>> {
    const { purchaseOrderIds = [], totalOrders = 0 } = await this.call(
      calls.geraPedidos,
      { items: rows.map(itemOf), groupByVendor },
      { once: this.ordering, timeout: LONG_TIMEOUT },
    );
    return { purchaseOrderIds, totalOrders };
  }

  async geraCotacao(rows: SugestaoJson[], title = ""): Promise<Required<GeraCotacaoResponseJson>> {
    const { quotationId = "", quotationNumber = 0 } = await this.call(
      calls.geraCotacao,
      { title, items: rows.map(itemOf) },
      { once: this.quoting, timeout: LONG_TIMEOUT },
    );
    return { quotationId, quotationNumber };
  }
}
