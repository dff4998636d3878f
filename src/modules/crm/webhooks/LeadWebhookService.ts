/*
 * Describes lead webhooks to the shared CRUD base: the columns and filter of their list, the
 * record a new one starts from, and the call that renews an address. The badge functions return
 * HTML text for the grid cells, which is why provider text and colour are escaped on the way in.
 * `getModel` and `setModel` both see to it that `secret` is a string.
 */
import { LeadWebhookService as calls } from "#schema/crm_leadwebhook/crm_leadwebhook_calls.js";
import type { LeadWebhookJson } from "#schema/crm_leadwebhook/crm_leadwebhook_pb.js";
import { escapeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";

/**
 * `value` is the name from the schema and goes into the record; the rest is for display. An empty
 * colour makes the badge take the accent colour of the theme.
 */
export const providerTypes = [
  { value: "PROVIDER_TYPE_SITE", text: "Site", color: "#0f766e" },
  { value: "PROVIDER_TYPE_META", text: "Facebook e Instagram", color: "#1877f2" },
  { value: "PROVIDER_TYPE_GOOGLE", text: "Google Ads", color: "#ea4335" },
  { value: "PROVIDER_TYPE_LINKEDIN", text: "LinkedIn", color: "#0a66c2" },
  { value: "PROVIDER_TYPE_TIKTOK", text: "TikTok", color: "#111827" },
  { value: "PROVIDER_TYPE_OUTRO", text: "Outro", color: "" },
];

/** A badge with the provider in its colour; "Não definido" where none is known. */
function providerBadge(type?: string): string {
  const provider = providerTypes.find(({ value }) => value === type);
  if (!provider) return '<span class="status-badge status-badge--default">Não definido</span>';
  // `||` and not `??`, because "Outro" has an empty string for its colour and not a missing one.
  const color = escapeHtml(provider.color || "var(--accent)");
  return `<span class="status-badge" style="background:color-mix(in srgb, ${color} 14%, transparent)"><i class="lead-dot" style="background:${color}"></i>${escapeHtml(provider.text)}</span>`;
}

/**
 * A missing flag counts as inactive, just as false does.
 */
const activeBadge = (isActive?: boolean): string =>
  isActive
    ? '<span class="status-badge status-badge--success"><i class="lead-dot"></i>Ativo</span>'
    : '<span class="status-badge status-badge--default is-dimmed">Inativo</span>';

/** Addresses for leads from outside. */
export class LeadWebhookService extends BaseCrudService<LeadWebhookJson> {
  constructor() {
    super({
      calls,
      entityKey: "webhook",
      filterModule: "crm.leadwebhook",
      findGridColumns: [
        { name: "name", caption: "Nome", width: "*", minWidth: 200 },
        {
          name: "providerType",
          caption: "Origem",
          width: 190,
          cellTemplate: (_cell, { data }) => providerBadge(data.providerType),
        },
        { name: "pipelineName", caption: "Funil", width: 200 },
        { name: "receivedCount", caption: "Leads recebidos", type: "number", width: 130 },
        { name: "lastReceivedAt", caption: "Último lead", type: "datetime", width: 150 },
        {
          name: "active",
          caption: "Situação",
          width: 110,
          cellTemplate: (_cell, { data }) => activeBadge(data.active),
        },
      ],
      findFilters: [{ name: "main", label: "Buscar nome", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): LeadWebhookJson {
    // A new webhook starts active and as a site, with no funnel chosen yet.
    return { name: "", providerType: "PROVIDER_TYPE_SITE", pipelineId: "", active: true, secret: "" };
  }

  async renewAddress(): Promise<void> {
    const { id = "", endpoint = "" } = this.record;
    const { webhook } = await this.call(calls.renewAddress, { id, endpoint });
    // Another record may have been opened while the call was running; the id is compared so that
    // the new address does not land there. Just `endpoint` is replaced, which leaves unsaved edits
    // of the other members alone.
    if (this.record.id === id) this.record.endpoint = webhook?.endpoint;
  }

  override setModel(webhook: LeadWebhookJson): void {
    // Fills the gap in the object passed in, without a copy; a secret that is there, even an empty
    // one, stays.
    webhook.secret ??= "";
  }
}
