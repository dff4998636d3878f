/*
 * Captions for the texts of proposals, their items and receipts. `OF` ties each set to the full
 * name of its message, and `satisfies` checks it against the JSON type without widening it.
 */
import type { ReceiptJson } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { ProposalItemJson, ProposalJson } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const proposalItemFields = {
  [OF]: "apps.purchasing.quotation.ProposalItem",
  notes: { caption: "Observação" },
} satisfies Fields<ProposalItemJson>;

export const proposalFields = {
  [OF]: "apps.purchasing.quotation.Proposal",
  paymentTerms: { caption: "Condições de pagamento" },
  notes: { caption: "Observações" },
} satisfies Fields<ProposalJson>;

export const receiptFields = {
  [OF]: "apps.purchasing.purchaseorder.Receipt",
  invoiceNumber: { caption: "Nota Fiscal" },
  invoiceKey: { caption: "Chave NF-e" },
  notes: { caption: "Observações" },
} satisfies Fields<ReceiptJson>;
