/** What the fields of purchase orders are called, for lists, filters and the history. */
import type { PurchaseOrderJson } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/**
 * The values must be spelled like the statuses that orderRules.ts builds from the same prefix,
 * since both speak of the same field. `as const` keeps each value as a literal type and makes the
 * list readonly, which is why `orderFields` takes a copy of it.
 */
export const orderStatuses = [
  { value: "PURCHASE_ORDER_STATUS_DRAFT", label: "Rascunho", kind: "default" },
  { value: "PURCHASE_ORDER_STATUS_ISSUED", label: "Emitido", kind: "info" },
  { value: "PURCHASE_ORDER_STATUS_CONFIRMED", label: "Confirmado", kind: "info" },
  { value: "PURCHASE_ORDER_STATUS_PARTIAL", label: "Parcial", kind: "warning" },
  { value: "PURCHASE_ORDER_STATUS_RECEIVED", label: "Recebido", kind: "success" },
  { value: "PURCHASE_ORDER_STATUS_CLOSED", label: "Encerrado", kind: "success" },
  { value: "PURCHASE_ORDER_STATUS_CANCELED", label: "Cancelado", kind: "danger" },
] as const;

/**
 * Not readonly, so `orderFields` uses this very array as its options: a change made to it at run
 * time would show there too.
 */
export const freightModes = [
  { value: "FREIGHT_MODE_CIF", label: "Por conta do fornecedor (CIF)" },
  { value: "FREIGHT_MODE_FOB", label: "Por nossa conta (FOB)" },
  { value: "FREIGHT_MODE_THIRD_PARTY", label: "Por conta de terceiros" },
  { value: "FREIGHT_MODE_NONE", label: "Sem frete" },
];

/**
 * Plain keys are members of the order itself; "items[*]." and "receipts[*]." reach into each entry
 * of those lists. Fields that are neither dates, numbers nor amounts have no `type`. Unit prices
 * have a type apart from "currency", as they may have more than two decimals, like the 0.333 in
 * the comparison's tests. The supplier's members are those that `vendorFields` fills, and their
 * captions name the supplier because they stand beside the order's own fields. His city, state and
 * postal code have their texts in `historyTexts`.
 */
export const orderFields = {
  [OF]: "apps.purchasing.purchaseorder.PurchaseOrder",
  status: { caption: "Status", options: [...orderStatuses] },
  number: { caption: "Número" },
  issueDate: { caption: "Data Emissão", type: "date" },
  vendorName: { caption: "Fornecedor" },
  buyerName: { caption: "Comprador" },
  expectedDeliveryDate: { caption: "Previsão Entrega", type: "date" },
  confirmationDate: { caption: "Data de confirmação", type: "date" },
  totalAmount: { caption: "Total", type: "currency" },
  subtotalAmount: { caption: "Subtotal", type: "currency" },
  freightMode: { caption: "Tipo de frete", options: freightModes },
  freightAmount: { caption: "Frete", type: "currency" },
  insuranceAmount: { caption: "Seguro", type: "currency" },
  otherAmount: { caption: "Outras despesas", type: "currency" },
  discountAmount: { caption: "Desconto", type: "currency" },
  paymentTerms: { caption: "Condições de pagamento" },
  quotationNumber: { caption: "Cotação" },
  notes: { caption: "Observações" },
  cancelReason: { caption: "Motivo do cancelamento" },
  closeReason: { caption: "Motivo do encerramento" },
  "items[*].productName": { caption: "Produto" },
  "items[*].quantity": { caption: "Quantidade", type: "number" },
  "items[*].unitPrice": { caption: "Preço unitário", type: "unit-price" },
  "items[*].receivedQuantity": { caption: "Recebido", type: "number" },
  vendorTaxId: { caption: "CPF/CNPJ do fornecedor" },
  vendorStateRegistration: { caption: "Inscrição estadual do fornecedor" },
  vendorPhone: { caption: "Telefone do fornecedor" },
  vendorEmail: { caption: "E-mail do fornecedor" },
  vendorAddress: { caption: "Endereço do fornecedor" },
  vendorAddressNumber: { caption: "Número do endereço do fornecedor" },
  vendorNeighborhood: { caption: "Bairro do fornecedor" },
  "items[*].unit": { caption: "Unidade" },
  "receipts[*].invoiceNumber": { caption: "Número da nota" },
  "receipts[*].invoiceKey": { caption: "Chave da nota" },
  "receipts[*].notes": { caption: "Observações" },
} satisfies Fields<PurchaseOrderJson>;
