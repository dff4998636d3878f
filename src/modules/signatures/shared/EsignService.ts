/*
 * Shows envelopes in a searchable grid and hands sending, resending, cancelling and downloading to
 * the esign calls. One status table feeds the badge, the grid cell and the filter options, so a
 * status added there appears in all three. These operations do not put their answers into the
 * current record: a screen that needs the new state has to read it.
 */
import { EsignService as calls } from "#schema/esign/esign_calls.js";
import type { EnvelopeJson, SendRequestJson, SendResultJson } from "#schema/esign/esign_pb.js";
import { type BadgeKind, escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { type OnceKey, OnceKeys } from "@/core/services/once";

/**
 * Key order is also the order of the filter's options, which are built from these entries.
 */
export const envelopeStatuses: Record<string, { text: string; kind: BadgeKind }> = {
  ENVELOPE_STATUS_SENT: { text: "Aguarda assinaturas", kind: "warning" },
  ENVELOPE_STATUS_PARTIAL: { text: "Assinado em parte", kind: "info" },
  ENVELOPE_STATUS_COMPLETED: { text: "Assinado", kind: "success" },
  ENVELOPE_STATUS_EXPIRED: { text: "Vencido", kind: "danger" },
  ENVELOPE_STATUS_CANCELED: { text: "Cancelado", kind: "default" },
};
/**
 * A status missing from the table is shown by its raw name and without a kind, and no status at
 * all gives an empty text.
 */
export const envelopeBadge = (status = ""): string =>
  statusBadgeHtml(envelopeStatuses[status]?.text ?? status, envelopeStatuses[status]?.kind);

export class EsignService extends BaseCrudService<EnvelopeJson> {
  private readonly keys = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "envelope",
      filterModule: "esign",
      findGridColumns: [
        { name: "status", caption: "Situação", width: 175 },
        { name: "title", caption: "Documento", width: "*", minWidth: 200 },
        { name: "signers", caption: "Assinaram", width: 230, allowSorting: false },
        { name: "createdAt", caption: "Enviado em", type: "datetime", width: 145 },
        { name: "expiresAt", caption: "Vence em", type: "date", width: 110 },
      ],
      findFilters: [
        { name: "main", label: "Documento, signatário ou código", type: "textbox", width: 320 },
        {
          name: "status",
          label: "Situação",
          type: "combobox",
          pin: true,
          options: [
            { text: "Todas", value: "" },
            ...Object.entries(envelopeStatuses).map(([value, { text }]) => ({ value, text })),
          ],
        },
      ],
    });
    this.setRecord();
  }

  /**
   * Answers HTML for two columns and undefined for the rest. With three signers of whom only Ana
   * has no signedAt, the cell reads "2 de 3, falta Ana"; once she has signed, "3 de 3".
   */
  styleCell = (field: string, { status, signers = [] }: EnvelopeJson): string | undefined => {
    if (field === "status") return envelopeBadge(status);
    if (field !== "signers") return undefined;
    const waiting = signers.filter(({ signedAt }) => !signedAt).map(({ name }) => name);
    // Signer names are free text, so the joined sentence is escaped as a whole.
    return escapeHtml(
      `${signers.length - waiting.length} de ${signers.length}${waiting.length ? `, falta ${waiting.join(", ")}` : ""}`,
    );
  };

  override getModel(): EnvelopeJson {
    return { signers: [] };
  }

  /**
   * The caller brings the once key here, while resend makes its own. An answer without results
   * becomes an empty list.
   */
  async send(request: SendRequestJson, once?: OnceKey): Promise<SendResultJson[]> {
    return (await this.call(calls.send, request, { once, skipDedup: true, timeout: 120_000 })).results ?? [];
  }

  resend(
    id: string,
    signerId: string,
    { email = "", phone = "", channel = "CHANNEL_EMAIL", whatsappIntegrationId = "" },
  ) {
    return this.call(
      calls.resend,
      { id, signerId, email, phone, channel, whatsappIntegrationId },
      { once: this.keys.ofMessage("resend", signerId, channel, email, phone), skipDedup: true },
    );
  }

  async cancelEnvelope(id: string, reason: string): Promise<void> {
    await this.call(calls.cancel, { id, reason });
  }

  download(id: string) {
    return this.call(calls.download, { id }, { skipDedup: true });
  }
}
