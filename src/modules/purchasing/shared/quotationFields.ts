/** What the fields of quotations are called, for lists, filters and the history. */
import type { QuotationJson } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/**
 * Each value is the enum name as the JSON form of a quotation carries it, so a row's status finds
 * its entry without conversion. `as const` keeps the values and kinds as literal types instead of
 * widening them to plain strings.
 */
export const quotationStatuses = [
  { value: "QUOTATION_STATUS_DRAFT", label: "Rascunho", kind: "default" },
  { value: "QUOTATION_STATUS_REQUESTED", label: "Solicitada", kind: "info" },
  { value: "QUOTATION_STATUS_IN_PROGRESS", label: "Em andamento", kind: "warning" },
  { value: "QUOTATION_STATUS_CLOSED", label: "Encerrada", kind: "info" },
  { value: "QUOTATION_STATUS_APPROVED", label: "Aprovada", kind: "success" },
  { value: "QUOTATION_STATUS_CANCELED", label: "Cancelada", kind: "danger" },
] as const;

/**
 * Keys are paths into the JSON of a quotation; `[*]` stands for the entries of a list, so one
 * caption serves each item or proposal. `satisfies` checks the table against the type yet leaves
 * its exact keys known to whoever imports it. A caption does not identify a field: `notes` and
 * `proposals[*].notes` both read "Observações".
 */
export const quotationFields = {
  [OF]: "apps.purchasing.quotation.Quotation",
  status: { caption: "Status", options: [...quotationStatuses] },
  number: { caption: "Número" },
  requestDate: { caption: "Data Solicitação", type: "date" },
  expirationDate: { caption: "Validade", type: "date" },
  closeDate: { caption: "Encerramento", type: "date" },
  title: { caption: "Título" },
  description: { caption: "Descrição" },
  requesterName: { caption: "Solicitante" },
  notes: { caption: "Observações" },
  totalItems: { caption: "Itens", type: "number" },
  totalProposals: { caption: "Propostas", type: "number" },
  cancelReason: { caption: "Motivo do cancelamento" },
  closeReason: { caption: "Motivo do encerramento" },
  "items[*].productName": { caption: "Produto" },
  "proposals[*].vendorName": { caption: "Fornecedor" },
  "items[*].quantity": { caption: "Quantidade" },
  "items[*].unit": { caption: "Unidade" },
  "items[*].specifications": { caption: "Especificações" },
  "proposals[*].deliveryDays": { caption: "Prazo de entrega (dias)" },
  "proposals[*].paymentTerms": { caption: "Condições de pagamento" },
  "proposals[*].freightAmount": { caption: "Frete" },
  "proposals[*].notes": { caption: "Observações" },
} satisfies Fields<QuotationJson>;
