/*
 * Lists, edits and writes off product batches, and finds the movements of one batch. The
 * constructor hands CatalogService the calls, fields and grid columns, and the overrides adapt
 * what that base class does: the empty record, the list request and the record to be saved. List
 * parameters are split into a general filter and the request's own fields. Saving depends on the
 * record as it was received, which tells a typed quantity from one that merely stood in the form.
 */
import { BatchService as calls } from "#schema/batch/batch_calls.js";
import type { BatchJson, GenerateExpiredBatchOutputRequestJson } from "#schema/batch/batch_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { MovimentoEstoqueService } from "#schema/movimentoestoque/movimentoestoque_calls.js";
import type { MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { gridColumns } from "@/core/fields/columns";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";
import { CatalogService } from "@/core/services/CatalogService";
import { styleBatchCell } from "../batchCells";
import { batchFields } from "./batchFields";

/** The batches in which products are held. */
export class BatchControlService extends CatalogService<BatchJson> {
  /**
   * The grid's cells get their HTML from batchCells.ts, so a new styled column is added there.
   */
  styleCell = styleBatchCell;
  getReportConfig = () => [{ grpcReportCategory: "lote_relatorio" }];

  constructor() {
    super({
      calls,
      entityKey: "batch",
      filterModule: "batch",
      fields: batchFields,
      findFilters: [],
      findGridColumns: gridColumns(batchFields, {
        status: { width: 120, onCard: true },
        batchNumber: { type: "text", width: 150, openRecordLink: true, onCard: true },
        productName: { width: "*", minWidth: 200, onCard: "title" },
        supplierName: { width: 180 },
        quantity: { width: 110 },
        manufacturingDate: { width: 125 },
        expirationDate: { width: 220 },
        stockName: { width: 130 },
      }),
      failureTexts: { update: "Erro ao atualizar Lote:" },
    });
  }

  /**
   * A new batch starts with its fields present but null, active and with quantity 0. The cast lets
   * null stand where BatchJson declares other types.
   */
  override getModel(): BatchJson {
    const empty = {
      id: null,
      batchNumber: null,
      productId: null,
      productName: null,
      stockId: null,
      stockName: null,
      manufacturingDate: null,
      expirationDate: null,
      supplierId: null,
      supplierName: null,
      createdAt: null,
      updatedAt: null,
      userId: null,
      userName: null,
    };
    return { ...empty, quantity: 0, status: "BATCH_STATUS_ACTIVE" } as unknown as BatchJson;
  }

  override buildListRequest(params: ListParams): AnyRecord {
    // These parameters have places of their own in the request or only steer it, so they are taken
    // out and just the rest goes on as the filter. The emUso switch itself is not sent.
    const { ids, productId, productIds, stockId, status, expirationDateStart, expirationDateEnd, emUso, ...filter } =
      params;
    const conditions = (filter.conditions ?? []) as FilterConditionJson[];
    // Used-up batches show only when they are asked for.
    const isWide = emUso && !ids && !filter.main && !conditions.some(({ fieldName }) => fieldName === "status");
    // Added only when emUso is set and the user has not asked by ids, by search text or by a
    // status condition. Depleted batches are the ones left out. A new status must be named here
    // too, or such lists will not show it.
    const inUse = {
      fieldName: "status",
      operator: "IN",
      value: "'BATCH_STATUS_ACTIVE','BATCH_STATUS_EXPIRED','BATCH_STATUS_BLOCKED'",
    };
    // Empty parameters are left out instead of being sent as empty lists. A single productId wins
    // over productIds: productId "7" with stockId "2" becomes productIds ["7"] and stockIds ["2"].
    return {
      filter: isWide ? { ...filter, conditions: [...conditions, inUse] } : filter,
      ...(ids && { ids }),
      ...(productId ? { productIds: [productId] } : productIds ? { productIds } : {}),
      ...(stockId ? { stockIds: [stockId] } : {}),
      ...(status ? { statuses: [status] } : {}),
      ...(expirationDateStart ? { expirationDateGte: expirationDateStart } : {}),
      ...(expirationDateEnd ? { expirationDateLte: expirationDateEnd } : {}),
    };
  }

  /**
   * The caller owns the key and so decides which attempts count as one: a retry has to pass the
   * same key again.
   */
  baixaVencidos(request: GenerateExpiredBatchOutputRequestJson, once: OnceKey) {
    return this.call(calls.generateExpiredBatchOutput, request, { once });
  }

  /** What has moved of the batch, wherever it lay, the latest first. */
  async movements({ productId, batchNumber }: BatchJson): Promise<MovimentoEstoqueJson[]> {
    // The product is part of the search because two products may have batches with the same
    // number.
    const conditions = [
      { fieldName: "produtoId", value: productId },
      { fieldName: "lotes[*].batchNumber", value: batchNumber },
    ];
    // At most 1000 movements are asked for. With the newest first, the oldest are the ones cut
    // off.
    const { movimentoEstoqueList = [] } = await this.call(MovimentoEstoqueService.list, {
      filter: { conditions, limit: 1000, orderBy: [{ fieldName: "createdAt", direction: "DESC" }] },
    });
    return movimentoEstoqueList;
  }

  /** Sales change the quantity while the form is open: only one that somebody typed is sent. */
  override prepareRecord(batch: BatchJson): AnyRecord {
    const { quantity, ...rest } = batch;
    // Say the form opened with 10 and a sale has since left 8. An untouched 10 equals the received
    // quantity and is dropped, so it cannot overwrite the 8. A new batch has no id and sends its
    // quantity in any case.
    return batch.id && quantity === this.receivedRecord.quantity ? rest : { ...batch };
  }
}
