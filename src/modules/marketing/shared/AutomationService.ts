/*
 * Keeps marketing journeys and draws the richer cells of their list. The service describes the
 * columns, filters and empty record to the base class, while automationCell turns a row into HTML
 * for the status, channel and step columns. Generating campaigns works on the open record unless
 * another id is given.
 */
import { AutomationService as calls } from "#schema/marketing_automation/marketing_automation_calls.js";
import type { AutomationJson } from "#schema/marketing_automation/marketing_automation_pb.js";
import { escapeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { OnceKeys } from "@/core/services/once";
import { stepTypes } from "./automationSteps";
import { automationFields } from "./fields";

const statuses: Record<string, { label: string; color: string; icon: string }> = {
  active: { label: "Ativa", color: "var(--success)", icon: "ri-checkbox-circle-line" },
  paused: { label: "Pausada", color: "#c2610c", icon: "ri-pause-circle-line" },
  draft: { label: "Rascunho", color: "var(--info)", icon: "ri-edit-line" },
};

/** The cells of the register's list that are more than text. */
export function automationCell(column: string, row: AutomationJson): string | undefined {
  if (column === "statusLabel") {
    // A status outside the table still gets a badge: the row's own label, or "-" if that is empty,
    // in a muted colour with a question mark.
    const { label, color, icon } = statuses[row.status ?? ""] ?? {
      label: row.statusLabel || "-",
      color: "var(--text-muted)",
      icon: "ri-question-line",
    };
    return `<span style="display:inline-flex;align-items:center;gap:4px;padding:1px 10px;border:1px solid currentColor;border-radius:10px;color:${color};font-size:12px;line-height:18px;font-weight:600"><i class="${icon}"></i>${escapeHtml(label)}</span>`;
  }
  // For any other column undefined tells the caller that there is no special cell here.
  if (column !== "channelsSummary" && column !== "stepSummary") return undefined;
  const text = row[column];
  if (!text || text === "-") return "-";
  if (column === "stepSummary") return `<small style="color:var(--text-muted)">${escapeHtml(text)}</small>`;
  // The summary is one text of labels, so the match with `stepTypes` goes by label, not by type:
  // "E-mail, SMS" becomes two chips. The separator must stay a comma and a space, or the whole
  // text becomes one chip. A label that no step type bears keeps its text and gets a plain circle.
  return text
    .split(", ")
    .map((label) => {
      const icon = stepTypes.find((type) => type.label === label)?.icon ?? "ri-circle-line";
      return `<span style="display:inline-flex;align-items:center;gap:4px;margin-right:4px;padding:0 8px;border-radius:10px;background:var(--surface-sunken);font-size:11px;line-height:18px"><i class="${icon}"></i>${escapeHtml(label)}</span>`;
    })
    .join("");
}

/** Journeys: steps that reach the contacts of a segment one after the other. */
export class AutomationService extends BaseCrudService<AutomationJson> {
  private readonly once = new OnceKeys();

  constructor() {
    super({
      calls,
      collectionPath: "/marketing/automations",
      entityKey: "automation",
      filterModule: "marketing.automation",
      fields: automationFields,
      findGridColumns: [
        { name: "name", caption: "Jornada", width: 280 },
        { name: "statusLabel", caption: "Status", width: 120 },
        { name: "channelsSummary", caption: "Canais", width: 300 },
        { name: "stepSummary", caption: "Etapas", width: 100 },
        { name: "segmentName", caption: "Quem passa", width: 200 },
      ],
      findFilters: [{ name: "main", type: "textbox", width: 340, label: "Buscar por nome ou descrição" }],
    });
    this.setRecord();
  }

  override getModel(): AutomationJson {
    return { id: "", name: "", description: "", status: "draft", segmentId: "", segmentName: "", steps: [] };
  }

  /** Makes or renews a campaign for each step that sends. */
  generateCampaigns(id = this.record.id) {
    // The key is made from the action and the id, so that a repeated press for the same journey
    // can be told from a request for another one.
    return this.call(calls.generateCampaigns, { id }, { timeout: 60_000, once: this.once.of("generate", id) });
  }
}
