/** Automations as the screens hold them, their figures, and the rules in words. */
import type { RunJson } from "#schema/crm_automation/crm_automation_pb.js";
import type { StageJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";

/**
 * An action can hold its parameters twice, as an object and as text. Where both are present, the
 * object wins, on reading as well as on saving.
 */
export interface AutomationAction {
  type: string;
  /** The parameters; on the wire they travel as a text. */
  config?: Record<string, unknown>;
  configuration?: string;
}

/**
 * A rule after `normalizeRules`, with no field missing. An empty `stageId` reads as any stage.
 */
export interface AutomationRule {
  id: string;
  stageId: string;
  /**
   * `days` shows up in the sentence of a rule only for `stuck_in_stage_days`; elsewhere it is
   * usually 0.
   */
  trigger: { type: string; days: number; sendAtTime: string };
  actions: AutomationAction[];
  runOnEveryEntry: boolean;
  enabled: boolean;
}

/**
 * The values are the codes stored in a rule, the texts are what people see. `normalizeRules` falls
 * back on the first code by name, so a change there has to be made in both places.
 */
export const triggerTypes = [
  { value: "entered_stage", text: "Entrou na etapa" },
  { value: "stuck_in_stage_days", text: "Parada na etapa" },
];

/**
 * Each code here has its starting parameters in `defaults`; a new type without an entry there
 * begins with an empty `config`.
 */
export const actionTypes = [
  { value: "create_activity", text: "Criar atividade", icon: "ri-task-line" },
  { value: "send_email", text: "Enviar e-mail", icon: "ri-mail-send-line" },
  { value: "move_stage", text: "Mover para outra etapa", icon: "ri-arrow-right-circle-line" },
  { value: "mark_outcome", text: "Marcar como ganha ou perdida", icon: "ri-flag-line" },
  { value: "notify", text: "Avisar a equipe", icon: "ri-notification-3-line" },
];

/**
 * Kept constant so that the codes and tones stay literal types. The service searches these labels
 * when the list is filtered by state.
 */
export const automationStatuses = [
  { value: "draft", text: "Rascunho", tone: "default" },
  { value: "active", text: "Ativa", tone: "success" },
  { value: "paused", text: "Pausada", tone: "warning" },
] as const;

/**
 * An unknown code is shown as it is, so a value this list does not know stays visible instead of
 * leaving a blank.
 */
const labelIn = (options: readonly { value: string; text: string }[], value = "") =>
  options.find((option) => option.value === value)?.text ?? value;
export const triggerLabel = (type?: string) => labelIn(triggerTypes, type);
export const actionLabel = (type?: string) => labelIn(actionTypes, type);
/**
 * A missing status reads as a draft, the same default that the service uses when it maps and saves
 * a record.
 */
export const statusLabel = (status?: string) => labelIn(automationStatuses, status || "draft");

/**
 * The parameters a new action starts with, by type. Words in double braces are placeholders and
 * stay plain text here.
 */
const defaults: Record<string, Record<string, unknown>> = {
  create_activity: { type: "TASK", title: "", due_in_days: 1, use_responsible: true },
  send_email: { subject: "", body: "", from_name: "", from_email: "", integration_id: "" },
  move_stage: { stage_id: "" },
  mark_outcome: { outcome: "CONCLUDED", loss_reason_id: "" },
  notify: { title: "{{deal.title}} entrou em {{deal.stage}}", only_responsible: false },
};
/**
 * Hands out a copy, so that editing one action does not change the defaults of the next. A shallow
 * copy is enough as the values are plain texts, numbers and booleans. An unknown type gives an
 * empty object.
 */
export const defaultActionParams = (type: string): Record<string, unknown> => ({ ...defaults[type] });

/**
 * Sets no `configuration`; the text is made from `config` on saving.
 */
export const newAction = (type: string): AutomationAction => ({ type, config: defaultActionParams(type) });

/**
 * Reads the text form of the parameters. Empty, broken or unsuitable text gives an empty object,
 * so one bad action cannot keep a whole list of automations from loading.
 */
function readConfiguration(text?: string): Record<string, unknown> {
  try {
    const read: unknown = JSON.parse(text || "{}");
    // Valid JSON can still be a number, null or a list, such as "[1]". Only a real object will do,
    // as its keys are read as parameters; null and arrays need their own tests because `typeof`
    // calls them objects too.
    return typeof read === "object" && read !== null && !Array.isArray(read) ? (read as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}

/**
 * Parses the text only when no object is there, and keeps the text as it came.
 */
export const normalizeActions = (actions: readonly AutomationAction[] = []): AutomationAction[] =>
  actions.map(({ type = "", config, configuration }) => ({
    type,
    config: config ?? readConfiguration(configuration),
    configuration: configuration ?? "",
  }));

/**
 * A rule as it may come from the backend or a template, with gaps and with days as text or number.
 */
type LooseRule = Partial<Omit<AutomationRule, "trigger" | "enabled">> & {
  trigger?: { type?: string; days?: unknown; sendAtTime?: unknown };
  enabled?: boolean | null;
};

/**
 * Builds each rule anew from the known fields; others are dropped. `{ trigger: { days: "5" } }`
 * becomes a rule for `entered_stage` with `days` 5, no actions and `enabled` true. Days that are
 * no number become 0. A rule is switched off only by an explicit false, while `runOnEveryEntry`
 * has to be switched on.
 */
export const normalizeRules = (rules: readonly LooseRule[] = []): AutomationRule[] =>
  rules.map(({ id, stageId, trigger = {}, actions, runOnEveryEntry, enabled }) => ({
    id: id || "",
    stageId: stageId || "",
    trigger: {
      type: trigger.type || "entered_stage",
      days: Number(trigger.days ?? 0) || 0,
      sendAtTime: String(trigger.sendAtTime ?? ""),
    },
    actions: normalizeActions(actions),
    runOnEveryEntry: Boolean(runOnEveryEntry),
    enabled: enabled !== false,
  }));

/**
 * The three states need not add up to `total`, which also counts runs with any other status.
 */
export interface RunStats {
  total: number;
  success: number;
  partial: number;
  failed: number;
  /** In percent. */
  successRate: number;
  /**
   * The window that was asked for; 0 or less stands for all times.
   */
  windowDays: number;
}

/**
 * The little that counting needs, so rows of the list and plain objects both fit.
 */
interface CountedRun {
  triggeredAt?: Date | string | null;
  status?: string;
}

/**
 * A missing date gives 0 and an unreadable one NaN. Both are falsy, which is how `computeRunStats`
 * recognises a run without a usable date.
 */
const timeOf = (value: CountedRun["triggeredAt"]): number =>
  value instanceof Date ? value.getTime() : value ? new Date(value).getTime() : 0;

/**
 * `now` can be passed in so that a result does not depend on the clock.
 */
export function computeRunStats(runs: readonly CountedRun[], windowDays = 30, now = Date.now()): RunStats {
  // The window is measured back from this very moment, not from the start of a day: 30 days are
  // 2,592,000,000 milliseconds.
  const cutOff = windowDays > 0 ? now - windowDays * 86_400_000 : undefined;
  const stats = { total: 0, success: 0, partial: 0, failed: 0, successRate: 0, windowDays };
  for (const { triggeredAt, status } of runs) {
    const time = timeOf(triggeredAt);
    // A run without a usable date cannot be placed in a window and is left out; without a window
    // it counts. A run exactly at the limit still counts.
    if (cutOff !== undefined && (!time || time < cutOff)) continue;
    stats.total++;
    // Only these three names are counters. Without the test, a status such as "odd" would add a
    // field of its own to the result, holding NaN.
    if (status === "success" || status === "partial" || status === "failed") stats[status]++;
  }
  // Partial and unknown runs weigh against the rate: 2 successes in 4 runs give 50. Without runs
  // it stays 0.
  if (stats.total) stats.successRate = (stats.success / stats.total) * 100;
  return stats;
}

/**
 * Only what the sentence needs, so a rule that is still being edited can be put into words as
 * well.
 */
type Summed = Pick<AutomationRule, "trigger"> & { actions?: readonly AutomationAction[] };

/** "Parada na etapa (3d) → Avisar a equipe" */
export function summarizeTrigger({ trigger, actions = [] }: Summed): string {
  // Only the trigger that waits has a number of days worth showing; "(0d)" appears while none is
  // set.
  const days = trigger.type === "stuck_in_stage_days" ? ` (${trigger.days || 0}d)` : "";
  return `${triggerLabel(trigger.type)}${days} → ${actions.map(({ type }) => actionLabel(type)).join(" + ") || "sem ações"}`;
}

/**
 * Puts the stage before the sentence of `summarizeTrigger`. No stage, one that is not in `stages`
 * and one without a name all give "Qualquer etapa".
 */
export const summarizeRule = (rule: Summed & { stageId?: string }, stages: readonly StageJson[] = []): string =>
  `${(rule.stageId && stages.find(({ id }) => id === rule.stageId)?.name) || "Qualquer etapa"} · ${summarizeTrigger(rule)}`;

/**
 * A run with its moment as a date and as text, as `mapRun` in the service makes it.
 */
export type RunRow = Omit<RunJson, "triggeredAt"> & { triggeredAt: Date | null; triggeredAtFormatted: string };

export { dealFields as placeholders } from "../shared/completeRules";

/**
 * The outer name and description present the choice; the inner part is what goes into the record.
 * Its rules may have gaps, because `applyTemplate` completes them.
 */
export interface AutomationTemplate {
  id: string;
  icon: string;
  name: string;
  badge?: string;
  description: string;
  template: { name?: string; status?: string; rules: LooseRule[] };
}

/**
 * No template here sets a status or a stage, so an applied one is a draft whose rules hold for any
 * stage. A rule without a trigger acts on entering a stage, and parameters left out come from
 * `defaults`: the `mark_outcome` below gets an empty `loss_reason_id`.
 */
export const automationTemplates: AutomationTemplate[] = [
  {
    id: "follow-up",
    icon: "ri-phone-line",
    name: "Não deixar esfriar",
    badge: "Mais usado",
    description:
      "Cria uma ligação quando a oportunidade entra na etapa e avisa o responsável se ela parar por três dias.",
    template: {
      name: "Não deixar esfriar",
      rules: [
        { actions: [{ type: "create_activity", config: { type: "CALL", title: "Ligar para {{person.first_name}}" } }] },
        {
          trigger: { type: "stuck_in_stage_days", days: 3 },
          actions: [
            {
              type: "notify",
              config: { title: "{{deal.title}} está parada em {{deal.stage}}", only_responsible: true },
            },
          ],
        },
      ],
    },
  },
  {
    id: "welcome",
    icon: "ri-mail-send-line",
    name: "Boas-vindas ao lead",
    description: "Escreve ao cliente assim que ele chega e marca o próximo contato.",
    template: {
      name: "Boas-vindas ao lead",
      rules: [
        {
          actions: [
            {
              type: "send_email",
              config: {
                subject: "Recebemos seu contato",
                body: "Olá, {{person.first_name}}!\n\nRecebemos seu contato e logo falamos com você.\n\n{{company.name}}",
              },
            },
            {
              type: "create_activity",
              config: { type: "WHATSAPP", title: "Primeiro contato com {{person.first_name}}" },
            },
          ],
        },
      ],
    },
  },
  {
    id: "proposal",
    icon: "ri-file-text-line",
    name: "Acompanhar a proposta",
    description: "Lembra da proposta enviada depois de dois e de sete dias.",
    template: {
      name: "Acompanhar a proposta",
      rules: [
        {
          trigger: { type: "stuck_in_stage_days", days: 2 },
          actions: [{ type: "create_activity", config: { type: "WHATSAPP", title: "Saber se a proposta chegou" } }],
        },
        {
          trigger: { type: "stuck_in_stage_days", days: 7 },
          actions: [
            { type: "create_activity", config: { type: "CALL", title: "Negociar {{deal.title}}" } },
            { type: "notify", config: { title: "{{deal.title}}: proposta sem resposta há 7 dias" } },
          ],
        },
      ],
    },
  },
  {
    id: "clean",
    icon: "ri-delete-bin-line",
    name: "Encerrar o que parou",
    description: "Marca como perdida a oportunidade que ficou 60 dias sem sair do lugar.",
    template: {
      name: "Encerrar o que parou",
      rules: [
        {
          trigger: { type: "stuck_in_stage_days", days: 60 },
          actions: [{ type: "mark_outcome", config: { outcome: "LOST" } }],
        },
      ],
    },
  },
];
