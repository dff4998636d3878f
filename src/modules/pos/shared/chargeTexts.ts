/** What people read of a charge, on screens and on paper. */
import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import { formataDinheiro } from "../../../core/format/numbers.ts";

const chargeStatuses = {
  TRANSACTION_STATUS_PENDING: ["Aguardando", "warning"],
  TRANSACTION_STATUS_AUTHORIZED: ["Paga", "success"],
  TRANSACTION_STATUS_REFUSED: ["Recusada", "danger"],
  TRANSACTION_STATUS_CANCELED: ["Cancelada", "default"],
  TRANSACTION_STATUS_EXPIRED: ["Expirada", "default"],
  TRANSACTION_STATUS_REFUNDED: ["Devolvida", "info"],
  TRANSACTION_STATUS_ERROR: ["Erro", "danger"],
} as const;

export const chargeStatus = ({ status = "TRANSACTION_STATUS_PENDING" }: TransactionJson) =>
  chargeStatuses[status as keyof typeof chargeStatuses] ?? (["", "default"] as const);

const moment = (value?: string) =>
  value ? new Date(value).toLocaleString("pt-BR", { dateStyle: "short", timeStyle: "short" }) : "";

/** The rows of its receipt; what the gateway did not say is left out. */
export function receiptLines(charge: TransactionJson): { label: string; value: string }[] {
  const {
    number,
    createdAt,
    originDescription,
    paymentMethodName,
    installments = 1,
    value,
    descontoValor,
    encargosValor,
    autorizationCode,
    nsu,
    tid,
    transactionId,
    cancelDetails,
  } = charge;
  const rows: [string, unknown][] = [
    ["Transação", number],
    ["Data", moment(createdAt)],
    ["Documento", originDescription],
    ["Forma de pagamento", paymentMethodName],
    ["Parcelas", installments > 1 ? installments : ""],
    ["Desconto", Number(descontoValor) ? formataDinheiro(descontoValor) : ""],
    ["Encargos", Number(encargosValor) ? formataDinheiro(encargosValor) : ""],
    ["Valor", formataDinheiro(value)],
    ["Situação", chargeStatus(charge)[0]],
    ["Autorização", autorizationCode],
    ["NSU", nsu],
    ["TID", tid],
    ["Identificador", transactionId],
    ["Cancelada em", moment(cancelDetails?.dateTime)],
    ["Motivo", cancelDetails?.reason],
  ];
  return rows.flatMap(([label, text]) => (text ? [{ label, value: String(text) }] : []));
}
