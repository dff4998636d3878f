/*
 * Connects the automation screens with the backend: list, form, copies, templates, run figures and
 * test e-mails. Records come in through `mapRecord`, which fills the gaps, and go out through
 * `prepareRecord`, which turns the parameters of each action back into text. The list is drawn in
 * two steps: `mapList` puts placeholders where the figures belong, then `enrichWithStats` asks for
 * the runs and returns completed rows. It also keeps the figures by automation id, so that a later
 * `mapList` can show them at once.
 */
import { PipelineAutomationService as calls } from "#schema/crm_automation/crm_automation_calls.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { PipelineAutomationJson, RunJson, SendWindowJson } from "#schema/crm_automation/crm_automation_pb.js";
import { toDate } from "@/core/format/dates";
import { statusBadgeHtml } from "@/core/format/html";
import { formataNumero } from "@/core/format/numbers";
import { plainText } from "@/core/kit/fields/options";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import {
  type AutomationRule,
  type AutomationTemplate,
  automationStatuses,
  computeRunStats,
  newAction,
  normalizeActions,
  normalizeRules,
  type RunRow,
  type RunStats,
  statusLabel,
  triggerLabel,
} from "./automations";

/**
 * Unlike the record on the wire, this one has complete rules, a send window with all its fields,
 * and a real date.
 */
export interface Automation extends Omit<PipelineAutomationJson, "rules" | "updatedAt" | "sendWindow"> {
  rules: AutomationRule[];
  sendWindow: Required<SendWindowJson>;
  updatedAt?: Date | null;
}

export interface AutomationRow extends Automation {
  statusLabel: string;
  rulesCount: number;
  triggersSummary: string;
  updatedAtFormatted: string;
  /**
   * Missing until `enrichWithStats` has run. Afterwards a rate of null means that no run was
   * counted, while 0 means that runs were counted and none succeeded.
   */
  runs30d?: number;
  successRate?: number | null;
  runs30dFormatted: string;
  successRateFormatted: string;
  lastRunFormatted: string;
}

/**
 * Stands in a cell while its figure has not been asked for yet; `NONE` stands there once there
 * turns out to be nothing to show.
 */
const WAITING = "…";
const NONE = "—";

export class PipelineAutomationService extends BaseCrudService<Automation> {
  constructor() {
    super({
      calls,
      filterModule: "crm.automation",
      entityKey: "pipelineAutomation",
      findGridColumns: [
        { name: "name", caption: "Automação", width: 240 },
        { name: "pipelineName", caption: "Pipeline", width: 180 },
        {
          name: "statusLabel",
          caption: "Status",
          width: 110,
          alignment: "center",
          sortBy: "status",
          // The tone is looked up by the status code, not by the label; an unknown code gets no
          // tone.
          cellTemplate: (_cell, { data }) =>
            statusBadgeHtml(data.statusLabel, automationStatuses.find(({ value }) => value === data.status)?.tone),
        },
        { name: "rulesCount", caption: "Regras", width: 80, alignment: "center", allowSorting: false },
        { name: "triggersSummary", caption: "Gatilhos", width: 200, allowSorting: false },
        { name: "runs30dFormatted", caption: "Execuções (30d)", width: 130, alignment: "center", allowSorting: false },
        { name: "successRateFormatted", caption: "Sucesso", width: 110, alignment: "center", allowSorting: false },
        { name: "lastRunFormatted", caption: "Última execução", width: 160, alignment: "center", allowSorting: false },
        { name: "updatedAtFormatted", caption: "Atualizada em", width: 160, alignment: "center", sortBy: "updatedAt" },
      ],
      findFilters: [
        { name: "main", label: "Buscar por nome da automação", type: "textbox", width: "340px" },
        { name: "pipelineId", label: "Pipeline", type: "textbox" },
        { name: "status", label: "Status", type: "textbox" },
      ],
    });
    // The fields declared below exist only from here on: they are set after the base constructor
    // returns.
    this.setRecord();
  }

  override dateTimeFormat = "dd/MM/yyyy HH:mm";
  /** What `enrichWithStats` has found, for rows that are drawn again. */
  private readonly figures = new Map<string, Partial<AutomationRow>>();
  /**
   * These shared functions are offered on the service too, so whoever holds it can call them
   * without an import.
   */
  normalizeRules = normalizeRules;
  normalizeActions = normalizeActions;
  newAction = newAction;

  /**
   * Builds new arrays and objects at each call, so two blank records never share their rules or
   * weekdays.
   */
  override getModel(): Automation {
    return {
      name: "",
      pipelineId: "",
      pipelineName: "",
      status: "draft",
      rules: [],
      sendWindow: { startTime: "", endTime: "", weekdays: [] },
    };
  }

  /** A copy writes to nobody beside the original before somebody has changed and activated it. */
  override cloneRecord(): void {
    // The base class has to make the copy first, since the next line changes `this.record`. The
    // rules lose their ids so that they do not pass for those of the original.
    super.cloneRecord();
    Object.assign(this.record, { status: "draft", rules: this.record.rules.map((rule) => ({ ...rule, id: "" })) });
  }

  /** Funnel and state are looked for as the list shows them. */
  override buildListRequest(params: ListParams): AnyRecord {
    // The base class builds the request as usual; only the conditions for funnel and state are
    // rewritten, and the others pass through as they are.
    const request = super.buildListRequest(params);
    const conditions = (request.filter.conditions as FilterConditionJson[]).map((condition): FilterConditionJson => {
      const { fieldName, value = "" } = condition;
      // What is typed into this filter is part of a name, not an id, so the condition moves to the
      // name field.
      if (fieldName === "pipelineId") return { fieldName: "pipelineName", operator: "CONTAINS", value };
      if (fieldName !== "status") return condition;
      // A state is meant when its code is given exactly or its label contains the typed text:
      // "ativa" finds "Ativa" and so the code "active".
      const isMeant = ({ text, value: code }: (typeof automationStatuses)[number]) =>
        code === value || plainText(text).includes(plainText(value));
      const codes = automationStatuses.filter(isMeant).map(({ value: code }) => code);
      // Several states may match, and their codes are joined by commas. When none does, the typed
      // text itself is sent, so the condition does not go out empty.
      return { fieldName, operator: "IN", value: codes.join(",") || value };
    });
    return { ...request, filter: { ...request.filter, conditions } };
  }

  /**
   * The order of the spreads matters: blank values first, then what the backend sent, then the
   * fields that need converting, which must win over their raw form.
   */
  override mapRecord(automation: AnyRecord): Automation {
    const { startTime = "", endTime = "", weekdays = [] } = (automation.sendWindow ?? {}) as SendWindowJson;
    return {
      ...this.getModel(),
      ...automation,
      status: automation.status || "draft",
      rules: normalizeRules(automation.rules ?? []),
      sendWindow: { startTime, endTime, weekdays },
      updatedAt: toDate(automation.updatedAt),
    };
  }

  /**
   * Figures found earlier are spread last, so they replace the placeholders. Triggers are named
   * once each: two rules for a deal that is stuck give one "Parada na etapa".
   */
  override mapList(automations: AnyRecord[]): Automation[] {
    return automations.map((record): AutomationRow => {
      const automation = this.mapRecord(record);
      return {
        ...automation,
        statusLabel: statusLabel(automation.status),
        rulesCount: automation.rules.length,
        triggersSummary:
          [...new Set(automation.rules.map(({ trigger }) => triggerLabel(trigger.type)))].join(", ") || "-",
        updatedAtFormatted: this.formatTimestamp(automation.updatedAt),
        runs30dFormatted: WAITING,
        successRateFormatted: WAITING,
        lastRunFormatted: WAITING,
        ...this.figures.get(automation.id ?? ""),
      };
    });
  }

  /** How often each one has acted lately. One that cannot be asked shows nothing; the others do. */
  async enrichWithStats(rows: AutomationRow[], windowDays = 30): Promise<AutomationRow[]> {
    // Rows without an id have no runs to ask for and are dropped from the questions, though not
    // from the result.
    const ids = rows.flatMap(({ id }) => id || []);
    if (!ids.length) return rows;
    // `allSettled` lets the other answers count when one call fails. Each automation is asked for
    // one page of 100 runs, and its figures are counted from that page.
    const answers = await Promise.allSettled(ids.map((automationId) => this.listRuns({ automationId, pageSize: 100 })));
    const known = new Map<string, { stats: RunStats; last?: Date | null }>();
    // Answers come in the order of `ids`, whichever call ends first, so the position tells which
    // automation each belongs to. The first run of an answer is taken as the latest, which relies
    // on the backend sending the newest first.
    answers.forEach((answer, place) => {
      if (answer.status === "fulfilled")
        known.set(ids[place]!, {
          stats: computeRunStats(answer.value, windowDays),
          last: answer.value[0]?.triggeredAt,
        });
    });
    return rows.map((row) => {
      // Nothing is found for a row whose call failed or that has no id; the total then falls to 0
      // and the cells show a dash.
      const found = known.get(row.id ?? "");
      const { total = 0, successRate = 0 } = found?.stats ?? {};
      // With 4 runs of which 2 succeeded the rate is 50. The last run is shown even when it lies
      // before the window, as it does not depend on the total.
      const figures = {
        runs30d: total,
        successRate: total ? successRate : null,
        runs30dFormatted: total ? String(total) : NONE,
        successRateFormatted: total ? `${formataNumero(successRate, 1)}%` : NONE,
        lastRunFormatted: found?.last ? this.formatTimestamp(found.last) : NONE,
      };
      this.figures.set(row.id ?? "", figures);
      return { ...row, ...figures };
    });
  }

  /**
   * Keeps the moment twice: as a date for `computeRunStats` and as text for display.
   */
  mapRun(run: RunJson): RunRow {
    return {
      ...run,
      triggeredAt: toDate(run.triggeredAt),
      triggeredAtFormatted: this.formatTimestamp(run.triggeredAt),
    };
  }

  /**
   * An answer without runs becomes an empty list, so callers can count and index it without a
   * check.
   */
  async listRuns({ automationId, pageSize }: { automationId: string; pageSize: number }): Promise<RunRow[]> {
    const { runs = [] } = await this.call(calls.listRuns, { automationId, pageSize });
    return runs.map((run) => this.mapRun(run));
  }

  /**
   * Names each field it sends, so what only the list needs, such as labels and figures, never goes
   * out with a record. For an action, the edited `config` wins over the text it was read from;
   * without either, an empty object is sent.
   */
  override prepareRecord({ id, name, pipelineId, pipelineName, status, rules, sendWindow }: Automation): AnyRecord {
    return {
      id: id ?? "",
      name: name?.trim() ?? "",
      pipelineId: pipelineId ?? "",
      pipelineName: pipelineName ?? "",
      status: status || "draft",
      rules: rules.map(({ actions, ...rule }) => ({
        ...rule,
        actions: actions.map(({ type, config, configuration }) => ({
          type,
          configuration: config ? JSON.stringify(config) : configuration || "{}",
        })),
      })),
      sendWindow: {
        startTime: sendWindow?.startTime ?? "",
        endTime: sendWindow?.endTime ?? "",
        weekdays: sendWindow?.weekdays ?? [],
      },
    };
  }

  /** The record keeps its funnel and hours; its rules are those of the template. */
  applyTemplate(template?: AutomationTemplate | AutomationTemplate["template"]): void {
    // Does nothing without a template. Both the whole entry and its inner part are accepted, told
    // apart by the `template` key.
    if (!template) return;
    const { name, status, rules = [] } = "template" in template ? template.template : template;
    // The ids are emptied because these rules are new to the record.
    const own = normalizeRules(rules).map((rule) => ({
      ...rule,
      id: "",
      actions: rule.actions.map(({ type, config }) => {
        const action = newAction(type || "create_activity");
        // Defaults first, then what the template says: a `create_activity` that gives only a type
        // of "CALL" and a title still gets `due_in_days` 1 and `use_responsible` true.
        const merged = { ...action.config, ...config };
        // Object and text are written from the same values, so they agree whichever of them is
        // read.
        return { ...action, config: merged, configuration: JSON.stringify(merged) };
      }),
    }));
    // A template without a status makes the record a draft, even one that was active. An empty
    // name leaves the present one in place.
    Object.assign(this.record, { name: name || this.record.name, status: status || "draft", rules: own });
  }

  /**
   * The parameters travel as text here too, so the caller passes `configuration` already
   * serialised.
   */
  sendTestEmail(request: { destination: string; configuration: string; pipelineId: string; stageId: string }) {
    return this.call(calls.sendTestEmail, request);
  }
}
