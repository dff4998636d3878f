/*
 * Gives the states of charges and boletos their words and badge colours in one place. Both
 * services build badges and filter options from these maps, so the order of the entries is also
 * the order of the options.
 */
import type { BillingStatusJson } from "#schema/billing/billing_pb.js";
import type { BoletoSituacaoJson } from "#schema/boleto/boleto_pb.js";

/** Colours of badges, as the gateway can read them too. */
type Kind = "default" | "primary" | "info" | "success" | "warning" | "danger";

/**
 * Partial, since the unspecified status has no entry; readers must allow for undefined, as
 * statusPill does.
 */
export const statusCobranca: Partial<Record<BillingStatusJson, { text: string; kind: Kind }>> = {
  BILLING_STATUS_PENDING: { text: "Na fila", kind: "warning" },
  BILLING_STATUS_SENT: { text: "Enviada", kind: "info" },
  BILLING_STATUS_DELIVERED: { text: "Entregue", kind: "success" },
  BILLING_STATUS_READ: { text: "Lida", kind: "success" },
  BILLING_STATUS_FAILED: { text: "Falha", kind: "danger" },
  BILLING_STATUS_PAYMENT_CLAIMED: { text: "Diz que pagou", kind: "warning" },
};

/**
 * Each icon must also be a key of the drawn map in BoletoService, which turns it into the class
 * that is shown.
 */
export const situacoesBoleto: Partial<Record<BoletoSituacaoJson, { text: string; tone: Kind; icon: string }>> = {
  EMITIDO: { text: "Emitido", tone: "info", icon: "fa-file" },
  REMESSA_GERADA: { text: "Remessa gerada", tone: "info", icon: "fa-upload" },
  REGISTRADO: { text: "Registrado", tone: "primary", icon: "fa-check" },
  PAGO: { text: "Pago", tone: "success", icon: "fa-check-double" },
  BAIXADO: { text: "Baixado", tone: "warning", icon: "fa-ban" },
  CANCELADO: { text: "Cancelado", tone: "danger", icon: "fa-times" },
  REJEITADO: { text: "Rejeitado", tone: "danger", icon: "fa-exclamation" },
};
