import { computed, ref } from "vue";
import type { PublicationJson } from "#schema/socialpost/socialpost_pb.js";
import { formatDatetime, toDate, toTimestamp } from "@/core/format/dates";
import { isLocked, isOver } from "../shared/networks";

export type ScheduleMode = "schedule" | "now" | "queue" | "smartq";

/** Tomorrow at ten: whoever wants another time chooses it. */
export const getDefaultSchedule = (): string =>
  new Date(new Date(Date.now() + 86_400_000).setHours(10, 0, 0, 0)).toISOString();

/** When the publications of the open post go out: together, or each at its own time. */
export function usePostSchedule(publications: () => PublicationJson[]) {
  /** Belongs to the post: a new one begins with a date. */
  const scheduleMode = ref<ScheduleMode>("schedule");
  const perNetworkSchedule = ref(false);
  const globalScheduledAt = ref<string | null>(null);

  const unlocked = () => publications().filter((one) => !isLocked(one) && !isOver(one));
  const dates = () => unlocked().flatMap(({ scheduledAt }) => toDate(scheduledAt)?.toISOString() ?? []);

  const timing = (): Pick<PublicationJson, "publishNow" | "scheduledAt" | "scheduleMode"> => {
    if (scheduleMode.value === "now") return { publishNow: true, scheduledAt: undefined, scheduleMode: "" };
    if (scheduleMode.value !== "schedule")
      return { publishNow: false, scheduledAt: undefined, scheduleMode: scheduleMode.value };
    // A network that joins a post which is out already does not go out on a day that is over.
    const { value: date } = globalScheduledAt;
    const isComing = date && Date.parse(date) > Date.now();
    return { publishNow: false, scheduledAt: isComing ? date : getDefaultSchedule(), scheduleMode: "" };
  };

  function syncScheduleFromRecord() {
    const all = dates();
    const isSame = new Set(all).size === 1;
    if (all.length) perNetworkSchedule.value = !isSame;
    globalScheduledAt.value = isSame ? all[0]! : null;
  }

  /** The mode and the dates of the post that opens, not of the one before. */
  function beginSchedule() {
    const open = unlocked();
    const planned = open.find(({ scheduleMode: mode }) => mode)?.scheduleMode as ScheduleMode | undefined;
    scheduleMode.value = open.length && open.every(({ publishNow }) => publishNow) ? "now" : (planned ?? "schedule");
    perNetworkSchedule.value = false;
    syncScheduleFromRecord();
  }

  /** Every publication that is not out yet follows the common choice: without a date of their own they get the usual one. */
  function applySchedule(mode: ScheduleMode) {
    scheduleMode.value = mode;
    for (const publication of unlocked()) Object.assign(publication, timing());
    // Coming back to "schedule" brings the chosen date back.
    if (mode === "schedule") syncScheduleFromRecord();
  }
  /** A date that is taken away leaves the post without one. */
  function applyDate(date: string | null) {
    globalScheduledAt.value = date;
    for (const publication of unlocked())
      Object.assign(publication, { publishNow: false, scheduledAt: date ?? undefined, scheduleMode: "" });
  }
  /** Back to one date for all: the first of them. */
  function applyPerNetwork(isPerNetwork: boolean) {
    perNetworkSchedule.value = isPerNetwork;
    if (!isPerNetwork) applyDate(dates().toSorted()[0] ?? null);
  }

  function getPublicationSummaryText({ status, publishNow, scheduledAt }: PublicationJson): string {
    if (isOver({ status })) return "Para publicar de novo, tire a rede do post e escolha-a outra vez.";
    if (status === "PUBLICATION_STATUS_PUBLISHED") return "Publicado";
    if (publishNow || scheduleMode.value === "now") return "Publicação imediata";
    if (scheduleMode.value === "queue" && !scheduledAt) return "Na fila";
    if (scheduleMode.value === "smartq" && !scheduledAt) return "SmartQ - melhor horário";
    return scheduledAt ? formatDatetime(scheduledAt, "DD/MM/YYYY HH:mm") : "Defina a data e hora";
  }

  const nextScheduleLabel = computed(() => {
    const planned = unlocked()
      .flatMap(({ scheduledAt }) => toTimestamp(scheduledAt) ?? [])
      .toSorted();
    const next = planned[0] ?? globalScheduledAt.value;
    return next ? formatDatetime(next, "DD/MM HH:mm") : "—";
  });

  return {
    scheduleMode,
    perNetworkSchedule,
    globalScheduledAt,
    nextScheduleLabel,
    timing,
    syncScheduleFromRecord,
    beginSchedule,
    applySchedule,
    applyDate,
    applyPerNetwork,
    getPublicationSummaryText,
  };
}
