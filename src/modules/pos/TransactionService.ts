/*
 * Lists payment charges and runs the actions on them: synchronizing, printing, reporting,
 * simulating, reviewing and canceling. Only list and get are handed to the base service, so
 * charges are not created, edited or deleted through it. Each action is a remote call of its own,
 * and cancelTransaction also judges the answer before passing it on.
 */
import { TransactionService as calls } from "#schema/checkout/checkout_calls.js";
import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import { statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { ListParams } from "@/core/services/BaseService";
import { chargeStatus } from "./shared/chargeTexts";

/**
 * Takes the whole charge and not just its status, because chargeStatus decides both the wording
 * and the kind of badge from it.
 */
export const statusBadge = (charge: TransactionJson) => {
  const [text, kind] = chargeStatus(charge);
  return statusBadgeHtml(text, kind);
};
/**
 * A status that is not listed shows as an empty cell in the grid.
 */
const reviews: Record<string, string> = {
  MANUAL_REVIEW_STATUS_PENDING: "Pendente",
  MANUAL_REVIEW_STATUS_APPROVED: "Aprovada",
  MANUAL_REVIEW_STATUS_REJECTED: "Reprovada",
};

/** Charges that went through a payment gateway. */
export class TransactionService extends BaseCrudService<TransactionJson> {
  constructor() {
    super({
      calls: { list: calls.list, get: calls.get },
      entityKey: "transaction",
      filterModule: "transacao",
      findGridColumns: [
        {
          name: "status",
          caption: "Situação",
          width: 130,
          // The cell itself is not used; returning the badge is enough, and it needs the row's
          // full data.
          cellTemplate: (_cell, { data }: { data: TransactionJson }) => statusBadge(data),
        },
        { name: "number", caption: "Número", width: 90 },
        { name: "createdAt", caption: "Data/Hora", type: "datetime", width: 170 },
        { name: "originDescription", caption: "Documento", width: "*", minWidth: 180 },
        { name: "paymentMethodName", caption: "Forma de pagamento", width: 190 },
        { name: "value", caption: "Valor", type: "currency", width: 120 },
        {
          name: "manualReview.status",
          caption: "Revisão",
          width: 130,
          // A charge without a review looks up "", which has no entry, and so ends as an empty
          // text.
          calculateCellValue: ({ manualReview }: TransactionJson) => reviews[manualReview?.status ?? ""] ?? "",
        },
      ],
      findFilters: [],
    });
    this.setRecord();
  }

  async syncTransaction(id: string) {
    return this.call(calls.sync, { id, syncTrigger: "SYNC_TRIGGER_USER" }, { skipDedup: true });
  }

  /**
   * Unwraps the answer, so callers get the printable response itself; relatorio does the same.
   */
  async comprovante(ids: string[]) {
    return (await this.call(calls.print, { ids })).response;
  }

  /** Everything that the list's filter finds. */
  async relatorio(filter: ListParams) {
    // Builds its request with the same method as the list, so the report follows the same filter
    // rules.
    return (
      await this.call(calls.report, { listRequest: this.buildListRequest(filter), reportType: "REPORT_TYPE_LIST" })
    ).response;
  }

  simulatePayment(id: string) {
    return this.call(calls.simulate, { id });
  }

  approveManualReview(id: string, reason: string) {
    return this.call(calls.approveReview, { id, reason });
  }

  rejectManualReview(id: string, reason: string) {
    return this.call(calls.rejectReview, { id, reason });
  }

  /** The payment of the sale goes with the charge. What was not undone counts as a failure. */
  async cancelTransaction(id: string, reason: string) {
    const answer = await this.call(calls.cancel, { id, reason });
    const isUndone = answer.status === "TRANSACTION_STATUS_CANCELED" || answer.status === "TRANSACTION_STATUS_REFUNDED";
    // The call may succeed and still leave the charge standing. Throwing here sends that case down
    // the same path as a failed call, with the server's message if there is one.
    if (!isUndone) throw new Error(answer.message || "A cobrança não foi cancelada.");
    return answer;
  }
}
