/** The words and rules of the timeline. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import type { ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import { formatDatetime, toDate, type DateValue } from "@/core/format/dates";
import { isOverdue, typeOption } from "../shared/activityTypes";
import { moneyText } from "../shared/DealService";
import { dealOutcomes, outcomeOf } from "../shared/outcomes";

/**
 * What the timeline shows of a linked record. The mappers below leave out `typeLabel`, which
 * `fetchReference` adds from `origins`.
 */
export interface Reference {
  typeLabel: string;
  title: string;
  code: string;
  status?: { label: string; tone: string };
  fields: { label: string; value: string }[];
}

/**
 * Keyed by the `origin` of an event. `listKey` names the array in a list response, `entityKey` the
 * record in a single one. `fetchReference` maps whatever is not "deal" as an activity, so a third
 * kind needs a branch there too.
 */
export const origins = {
  "crm.deal": { path: "/crm/deals", listKey: "dealList", entityKey: "deal", label: "Oportunidade" },
  "crm.activity": { path: "/crm/activities", listKey: "activityList", entityKey: "activity", label: "Atividade" },
} as const;

/**
 * Leaves out empty values, so a mapper passes "" or undefined to drop a row.
 */
const filled = (fields: [label: string, value: string | undefined][]) =>
  fields.flatMap(([label, value]) => (value ? [{ label, value }] : []));

export function mapDealReference(deal: MessageJson & { outcome?: unknown }): Omit<Reference, "typeLabel"> {
  const data = deal.dealData ?? {};
  // An outcome on the deal itself goes before the one in its data. Numbers are accepted as well: 3
  // becomes "DEAL_OUTCOME_LOST", and a missing one counts as open.
  const outcome = outcomeOf(deal.outcome ?? data.outcome);
  const status = dealOutcomes.find(({ value }) => value === outcome);
  // A missing sequence or amount becomes NaN, which is not above 0, so it is left out just as 0
  // is.
  return {
    title: deal.title || "Oportunidade sem título",
    code: Number(data.sequence) > 0 ? `#${data.sequence}` : "",
    status: status && { label: status.label, tone: status.tone },
    fields: filled([
      ["Funil", data.pipelineName],
      ["Etapa", data.stageName],
      ["Valor", Number(data.amount) > 0 ? moneyText(data.amount, data.currency) : ""],
      ["Responsável", data.responsibleName],
      ["Motivo da perda", data.lossReasonName],
    ]),
  };
}

export function mapActivityReference(activity: ActivityJson): Omit<Reference, "typeLabel"> {
  // Completion is asked first, so an activity finished after its due date is "Concluída" and not
  // "Atrasada".
  const status = activity.completedAt
    ? { label: "Concluída", tone: "success" }
    : isOverdue(activity)
      ? { label: "Atrasada", tone: "danger" }
      : { label: "Pendente", tone: "warning" };
  return {
    title: activity.title || "Atividade sem título",
    code: "",
    status,
    fields: filled([
      ["Tipo", typeOption(activity.type).text],
      ["Prazo", activity.dueAt ? formatDatetime(activity.dueAt, "DD/MM/YYYY HH:mm") : ""],
      ["Responsável", activity.responsibleName],
      ["Detalhes", activity.content],
    ]),
  };
}

/** "5min atrás"; older than a week, the day itself. */
export function formatRelativeTime(value: DateValue, now = Date.now()): string {
  const time = toDate(value);
  // Empty or unreadable dates give an empty text instead of "Invalid Date".
  if (!time || Number.isNaN(time.getTime())) return "";
  // Each unit is truncated from the one before: 119 minutes are 1 hour, 47 hours are 1 day. Future
  // times come out at 0 or below and read "agora".
  const minutes = Math.trunc((now - time.getTime()) / 60_000);
  if (minutes < 1) return "agora";
  if (minutes < 60) return `${minutes}min atrás`;
  const hours = Math.trunc(minutes / 60);
  if (hours < 24) return `${hours}h atrás`;
  const days = Math.trunc(hours / 24);
  if (days < 7) return `${days}d atrás`;
  const isThisYear = time.getFullYear() === new Date(now).getFullYear();
  return time.toLocaleDateString("pt-BR", {
    day: "2-digit",
    month: "short",
    ...(!isThisYear && { year: "numeric" }),
    hour: "2-digit",
    minute: "2-digit",
  });
}

/** The first line is the title, the rest the detail: joined again, the text is as it was typed. */
export function splitNote(text: string): { title: string; detail: string } {
  const [title = "", ...rest] = text.trim().split("\n");
  // A first line over 500 characters is not cut off: of 520, the last 20 open the detail, above
  // the other lines.
  return {
    title: title.trim().slice(0, 500),
    detail: [title.trim().slice(500), rest.join("\n").trim()].filter(Boolean).join("\n"),
  };
}
/**
 * Empty parts are dropped, so a note with just a title gets no line break at its end.
 */
export const joinNote = ({ title = "", detail = "" }: { title?: string; detail?: string }): string =>
  [title, detail].filter(Boolean).join("\n");
