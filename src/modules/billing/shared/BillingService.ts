/*
 * Lists the charges and turns their fields into cells: a status badge, the document charged for,
 * the channel and the address. originOf settles whether the document's type is known; originText
 * builds its words on that, and styleCell uses both to choose between a link and plain text. The
 * status words come from the shared vocabulary, which feeds the filter as well.
 */
import type { BillingJson, BillingStatusJson } from "#schema/billing/billing_pb.js";
import { BillingService as calls } from "#schema/billing/billing_calls.js";
import { escapeHtml, recordLinkHtml, statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { documentType } from "@/modules/orders/shared/documentTypes";
import { statusCobranca } from "./vocabulary";

export { statusCobranca };
export const statusPill = (status: BillingStatusJson = "BILLING_STATUS_UNSPECIFIED"): string => {
  // A status without an entry, such as the unspecified one used by default, gets a neutral badge
  // instead of failing on the destructuring.
  const { text, kind } = statusCobranca[status] ?? { text: "Sem situação", kind: "default" as const };
  return statusBadgeHtml(text, kind);
};

/**
 * Keyed by the lowercase codes that a charge carries, unlike the CANAL_ names that a plan holds.
 */
export const canais: Record<string, string> = { email: "E-mail", whatsapp: "WhatsApp", sms: "SMS" };

/**
 * The same five values as tipoDocumentoOpcoes in planOptions. A type added only there could be
 * chosen in a plan, but its charges would read "Documento" here and have no link.
 */
const origins = ["TIPO_CONTRACT", "ped", "os", "TIPO_RENT_CAR", "contareceber"];

/** The kind of document that a charge is about, the word for it, and the screen that shows it; nothing for others. */
export function originOf({
  originType = "",
}: BillingJson): { tipo: string; label: string; screen: string } | undefined {
  if (!origins.includes(originType)) return undefined;
  if (originType === "contareceber") return { tipo: originType, label: "Conta a Receber", screen: "ContasReceber" };
  // Reached only by the listed types other than contareceber. One whose entry names no screen
  // opens in "Pedido".
  const { nome, screen = "Pedido" } = documentType(originType);
  return { tipo: originType, label: nome, screen };
}
/**
 * A contareceber charge with number 12 gives "Conta a Receber nº 12"; one of an unlisted type and
 * without a number gives just "Documento".
 */
export const originText = (billing: BillingJson): string =>
  `${originOf(billing)?.label ?? "Documento"}${billing.originNumber ? ` nº ${billing.originNumber}` : ""}`;

export class BillingService extends BaseCrudService<BillingJson> {
  constructor() {
    // The status options are built from statusCobranca, so a status added there reaches the filter
    // and the badge together.
    super({
      calls,
      entityKey: "billing",
      filterModule: "billing",
      findGridColumns: [
        { name: "status", caption: "Situação", width: 124 },
        { name: "createdAt", caption: "Enviada em", type: "datetime", width: 145 },
        { name: "contact.name", caption: "Cliente", width: "*", minWidth: 160 },
        { name: "originNumber", caption: "Documento", width: 170 },
        { name: "channel", caption: "Por", width: 100 },
        { name: "destino", caption: "Para", width: 190, allowSorting: false },
        { name: "value", caption: "Valor", type: "currency", width: 110 },
        { name: "billingPlanName", caption: "Plano", width: 140 },
      ],
      findFilters: [
        { name: "main", label: "Cliente, CPF/CNPJ, e-mail ou documento", type: "textbox", width: 360 },
        {
          name: "status",
          label: "Situação",
          type: "combobox",
          pin: true,
          options: [
            { text: "Todas", value: "" },
            ...Object.entries(statusCobranca).map(([value, { text }]) => ({ value, text })),
          ],
        },
        { name: "createdAtGte", label: "Enviada de", type: "date" },
        { name: "createdAtLte", label: "Enviada até", type: "date" },
      ],
    });
    this.setRecord();
  }

  styleCell = (field: string, billing: BillingJson): string | undefined => {
    if (field === "status") return statusPill(billing.status);
    // A link needs both a known type and an originId. It carries the id of the charge, not of the
    // document, so the click handler has to find the document through the charge.
    if (field === "originNumber")
      return originOf(billing) && billing.originId
        ? recordLinkHtml(originText(billing), billing.id, "origin")
        : escapeHtml(originText(billing));
    // An unknown channel shows its own code.
    if (field === "channel") return escapeHtml(canais[billing.channel ?? ""] ?? billing.channel);
    if (field === "destino") return escapeHtml(billing.contact?.email || billing.contact?.phone);
    return undefined;
  };

  override getModel(): BillingJson {
    // The nested contact and history exist from the start, so code that reads contact.name on a
    // new record does not fail.
    return { contact: {}, history: [] };
  }

  dashboard(range: { from: string; to: string }, billingPlanId = "") {
    return this.call(calls.dashboard, { ...range, billingPlanId });
  }
}
