/** Register of batches. Their quantity changes only with the stock, so a typed quantity becomes an adjustment. */
import { BatchSchema, BatchService, type BatchJson, type ListBatchRequestJson } from "#schema/batch/batch_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { daysLeft, hasExpired, isBlocked } from "../../../src/modules/stock/shared/expiry.ts";
import { startOfDay } from "../../../src/core/format/dates.ts";
import { round } from "../../../src/core/money/money.ts";
import { asRead } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { renameBatch, settled } from "./shared/batches.ts";
import { moveStock } from "./shared/moveStock.ts";
import { checkDays, countBatch, openBatch, ownerOf } from "./shared/openingBatches.ts";

const anyOf = (fieldName: string, values: readonly string[] = []) =>
  values.length ? [{ fieldName, operator: "IN" as const, value: `'${values.join("','")}'` }] : [];

/** Updates the state of batches that have expired since they were stored. */
function settleExpired(context: Context): void {
  const today = startOfDay(new Date())!.toISOString();
  const conditions = [
    { fieldName: "expirationDate", operator: "LT" as const, value: today },
    ...anyOf("status", ["BATCH_STATUS_ACTIVE"]),
  ];
  const batches = context.records(BatchSchema);
  const expired = batches.list({ conditions });
  // Write only if needed, so that reader threads can list batches.
  if (expired.length)
    context.transaction(() =>
      expired.forEach((batch) => batches.update(batch.id!, settled(batch), { version: false })),
    );
}

function listBatches(context: Context, request: ListBatchRequestJson): BatchJson[] {
  const { filter = {}, ids = [], productIds, stockIds, statuses, expirationDateGte, expirationDateLte } = request;
  settleExpired(context);
  const conditions = [
    ...(filter.conditions ?? []),
    ...anyOf("productId", productIds),
    ...anyOf("stockId", stockIds),
    ...anyOf("status", statuses),
    ...(expirationDateGte ? [{ fieldName: "expirationDate", operator: "GTE" as const, value: expirationDateGte }] : []),
    ...(expirationDateLte ? [{ fieldName: "expirationDate", operator: "LTE" as const, value: expirationDateLte }] : []),
  ];
  // Sort by expiry date, the next one first.
  const orderBy = filter.orderBy?.length
    ? filter.orderBy
    : [{ fieldName: "expirationDate", direction: "ASC" as const }];
  return context.records(BatchSchema).list({ ...filter, ids: [...(filter.ids ?? []), ...ids], conditions, orderBy });
}

rule(BatchService.method.list, (request, context) => ({ batchList: listBatches(context, request) }));

rule(BatchService.method.get, ({ id = "" }, context) => ({ batch: settled(context.records(BatchSchema).get(id)) }));

rule(BatchService.method.create, ({ batch = {} }, context) =>
  context.transaction(() => ({
    batch: openBatch(context, context.records(ProdutoSchema).get(batch.productId ?? ""), batch),
  })),
);

rule(BatchService.method.update, ({ id = "", ...request }, context, generic) =>
  context.transaction(() => {
    const batches = context.records(BatchSchema);
    const before = batches.get(id || request.batch?.id || "");
    const { batch: sent = {} } = request;
    const counted = sent.quantity;
    // Take the state from the page only if the user has blocked or released the batch: sales change it all the time.
    const read = asRead(context, BatchSchema, before, sent);
    const status = read && isBlocked(read) === isBlocked(sent) ? before.status : sent.status;
    const { batch: after = {} } = generic({ ...request, batch: { ...sent, status }, id: before.id });
    checkDays(after);
    const { productId, productName, stockId, stockName, quantity } = before;
    const batchNumber = after.batchNumber?.trim() || before.batchNumber;
    // Product and location change only with the goods.
    const kept = settled({
      ...after,
      batchNumber,
      productId,
      productName,
      stockId,
      stockName,
      quantity,
      ...ownerOf(context.user),
    });
    batches.update(before.id!, kept, { version: false });
    if (batchNumber && batchNumber !== before.batchNumber) renameBatch(context, before, batchNumber);
    if (counted !== undefined) countBatch(context, kept, counted);
    return { batch: batches.get(before.id!) };
  }),
);

rule(BatchService.method.delete, (request, context, generic) => {
  const { quantity, batchNumber } = context.records(BatchSchema).get(request.id ?? "");
  if (quantity)
    throw invalid(`O lote ${batchNumber} ainda tem mercadoria. Acerte a quantidade para 0 antes de excluí-lo.`, "id");
  return generic(request);
});

rule(
  BatchService.method.getExpiringProductsReport,
  ({ expirationDateLte, stockIds, productIds, activeOnly, daysToExpiration }, context) => {
    const limit = new Date();
    limit.setDate(limit.getDate() + (daysToExpiration ?? 0));
    const until = expirationDateLte || (daysToExpiration ? limit.toISOString() : undefined);
    const found = listBatches(context, {
      stockIds,
      productIds,
      expirationDateLte: until,
      statuses: activeOnly ? ["BATCH_STATUS_ACTIVE"] : [],
    });
    const expiring = found.filter(({ expirationDate, quantity = 0 }) => expirationDate && quantity > 0);
    return {
      expiringBatches: expiring.map((batch) => ({ batch, daysUntilExpiration: daysLeft(batch.expirationDate) })),
      totalProductsAffected: new Set(expiring.map(({ productId }) => productId)).size,
      totalQuantity: round(
        expiring.reduce((sum, { quantity = 0 }) => sum + quantity, 0),
        6,
      ),
    };
  },
);

/** A transaction for each batch, so that one refusal does not stop the others. */
rule(BatchService.method.generateExpiredBatchOutput, ({ batchIds = [], reason, obs }, context) => {
  if (!batchIds.length) throw invalid("Escolha pelo menos um lote.", "batchIds");
  const results = [...new Set(batchIds)].map((batchId) => {
    const batch = context.records(BatchSchema).find(batchId);
    const { batchNumber, productName, productId = "", stockId, quantity = 0 } = batch ?? {};
    const result = { batchId, batchNumber, productName, quantity: 0, success: false };
    if (!batch) return { ...result, message: "O lote foi excluído." };
    if (!(quantity > 0)) return { ...result, message: "O lote já não tem mercadoria." };
    if (!hasExpired(batch)) return { ...result, message: "O lote não está vencido." };
    const motivo = [reason?.trim() || "Vencimento", obs?.trim()].filter(Boolean).join(" · ");
    try {
      const document = {
        origem: "VENCIMENTO" as const,
        origemId: newId(),
        referencia: `Baixa do lote ${batchNumber}`,
        motivo,
      };
      moveStock(context, document, [
        {
          lineId: "1",
          produtoId: productId,
          estoqueId: stockId,
          quantidade: -quantity,
          batch: { id: batchId, batchNumber },
        },
      ]);
      return { ...result, quantity, success: true };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return { ...result, message: error.message };
    }
  });
  const successfulOutputs = results.filter(({ success }) => success).length;
  return {
    results,
    totalBatchesProcessed: results.length,
    successfulOutputs,
    failedOutputs: results.length - successfulOutputs,
  };
});

rule(BatchService.method.report, async ({ tipoRelatorio, listBatchRequest = {} }, context) => {
  const filter = { ...listBatchRequest.filter, limit: 0, page: 0 };
  const data = listBatches(context, { ...listBatchRequest, filter });
  return { response: await reportAnswer(context, { modulo: "lote_relatorio", name: tipoRelatorio, filter, data }) };
});
