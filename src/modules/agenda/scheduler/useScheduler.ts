/*
 * Books, moves, changes and cancels events for a calendar screen. save picks the kind of change,
 * and change first asks about closed hours and then sends it. If the answer names conflicts, the
 * change waits in `pending` until goAhead sends it again or giveUp drops it. What was stored is
 * handed to the screen by `created` or `updated`, followed by a reload that nobody waits for. All
 * actions share one `work`, which also gives isBusy.
 */
import { ref, shallowRef, toRef } from "vue";
import type { ConflictPeriodJson } from "#schema/agenda/event/event_pb.js";
import type { ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { nationalHoliday } from "@/core/brazil/holidays";
import { useWork } from "@/core/dialogs/useWork";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { dayText } from "@/core/money/days";
import { getErrorMessage, isRefusal } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { type Evento, EventoService } from "../shared/EventoService";
import { wallOf } from "../shared/zones";
import { isMoveOnly, takesOther } from "./eventForm";

/**
 * The message about closed days names no more than this many and counts the rest: of 12 days it
 * shows ten and " e mais 2".
 */
const MOST_NAMED = 10;

interface PendingChange {
  type: "create" | "update" | "move";
  evento: Evento;
  /** The event as it was loaded: an update sends what differs. */
  stored?: Evento;
}

/**
 * What the screen must provide. The schedules come from a function, so each check sees the list as
 * it is at that moment.
 */
interface Follower {
  /** The schedules on which events are booked. */
  schedules: () => readonly ScheduleJson[];
  created: (evento: Evento) => void;
  updated: (evento: Evento) => void;
  reload: () => unknown;
}

/** Books and changes events. What collides with others waits for the user's decision, and nothing is stored until then. */
export function useScheduler({ schedules, created, updated, reload }: Follower) {
  const service = new EventoService();
  const keys = new OnceKeys();
  const pending = shallowRef<PendingChange>();
  const conflicts = shallowRef<ConflictPeriodJson[]>([]);
  const isConflictOpen = ref(false);
  const work = useWork("Agenda", "notice");

  function send({ type, evento, stored }: PendingChange, ignoreConflicts: boolean) {
    // Creating and moving carry a key from OnceKeys, and an update carries the stored event
    // instead. A second try at the same new event asks for the key under the same name, "create".
    if (type === "create") return service.createEvento(evento, { ignoreConflicts, once: keys.of("create") });
    if (type === "move")
      return service.moveEvento(evento.id!, evento.startTime!, evento.endTime!, {
        ignoreConflicts,
        once: keys.of("move", evento.id),
      });
    return service.updateEvento(evento, { ignoreConflicts, stored });
  }

  /** What lies outside the opening hours is the user's decision; where nobody may book at all, the server refuses. */
  async function isWanted({ type, evento, stored }: PendingChange): Promise<boolean> {
    const { id, scheduleId, startTime, endTime, allDay, resources = [] } = evento;
    // New and moved events are always checked. An update is checked only if it takes another time,
    // schedule or resource, or if the stored event is unknown, so a new title alone raises no
    // question.
    const isMoved = type !== "update" || !stored || takesOther(stored, evento);
    const { active, config } = schedules().find((schedule) => schedule.id === scheduleId) ?? {};
    // Nothing to ask for all-day events, or for a schedule that is inactive or not in the list:
    // the change goes straight to the server.
    if (!isMoved || allDay || !active || !startTime || !endTime) return true;
    // The holiday is looked up by the day on the schedule's own clock, since the UTC date may be
    // another one. No question is asked then.
    if (config?.closedOnNationalHolidays && nationalHoliday(wallOf(startTime, config.timezone).day)) return true;
    const resourceIds = resources.map(({ resourceId = "" }) => resourceId);
    const answer = await service
      .checkAvailability({ scheduleId, startTime, endTime, excludeEventId: id, resourceIds })
      .catch(() => undefined);
    // A failed check does not stop the booking. Conflicts are left to the answer of send, which
    // opens their own dialog, so the user is not asked twice.
    if (!answer || answer.available || answer.conflicts?.length) return true;
    const question = `${answer.message} Salvar assim mesmo?`;
    return agrees(
      $confirm(question, {
        title: "Salvar compromisso",
        type: "warning",
        confirmButtonText: "Salvar",
        cancelButtonText: "Voltar",
      }),
    );
  }

  /** Names the days on which a series does not take place. */
  function tellClosed(days: readonly string[], { scheduleId }: Evento): void {
    const zone = schedules().find(({ id }) => id === scheduleId)?.config?.timezone;
    const shown = days.slice(0, MOST_NAMED).map((start) => dayText(wallOf(start, zone).day));
    const more = days.length > MOST_NAMED ? ` e mais ${days.length - MOST_NAMED}` : "";
    $showMessage({
      title: "A agenda está fechada em alguns dias",
      type: "info",
      message: `Nos próximos doze meses, o compromisso não acontece em ${shown.join(", ")}${more}.`,
    });
  }

  /** Answers the stored event, or nothing when that failed or the event conflicts with others. */
  async function change(wanted: PendingChange, ignoreConflicts = false): Promise<Evento | undefined> {
    // Set from inside `book`, and stays undefined if the user declines, the call fails or there
    // are conflicts. Callers can therefore take a value as proof that the event was stored.
    let stored: Evento | undefined;
    const book = async () => {
      // Going ahead in spite of conflicts skips this question, which was settled on the first
      // pass.
      if (!ignoreConflicts && !(await isWanted(wanted))) return;
      const { evento, conflicts: found, closedDays } = await send(wanted, ignoreConflicts);
      if (found.length || !evento) {
        // The whole change is kept, with its type and stored event, so that goAhead can repeat it
        // exactly.
        pending.value = wanted;
        conflicts.value = found;
        isConflictOpen.value = true;
        return;
      }
      stored = evento;
      // The screen gets the event at once and does not depend on the reload that follows.
      (wanted.type === "create" ? created : updated)(evento);
      void reload();
      if (closedDays.length) tellClosed(closedDays, evento);
    };
    await work.run(book, { failed: "Não foi possível salvar o compromisso." });
    return stored;
  }

  // Without an id the event is new. It counts as a move only if the stored event is given and
  // nothing but the times differs; without it, an update is sent.
  const save = (evento: Evento, stored?: Evento) =>
    change(
      evento.id
        ? { type: stored && isMoveOnly(stored, evento) ? "move" : "update", evento, stored }
        : { type: "create", evento },
    );

  /** Books in spite of the conflicts. */
  async function goAhead(): Promise<Evento | undefined> {
    const wanted = pending.value;
    if (!wanted) return undefined;
    const stored = await change(wanted, true);
    // Also runs when change answers nothing, so the dialog closes and no change is left waiting.
    giveUp();
    return stored;
  }
  function giveUp() {
    isConflictOpen.value = false;
    pending.value = undefined;
  }

  // Takes the promise of a service call, which may bring no event, as after deleting; then only
  // the reload follows.
  async function takeIn(answer: Promise<Evento | undefined | void>) {
    const evento = await answer;
    if (evento) updated(evento);
    void reload();
  }
  const confirm = (id: string) =>
    work.run(() => takeIn(service.confirmEvento(id)), { failed: "Não foi possível confirmar o compromisso." });
  /** `moves`: the customer has paid for it, and the user prefers to look for another time. */
  async function cancel(id: string, reason: string, moves: () => void): Promise<boolean> {
    const orAsk = async () => {
      try {
        await takeIn(service.cancelEvento(id, reason));
      } catch (failure) {
        // Only the refusal for a paid event leads to a question. Other failures go on to work.run,
        // which reports them.
        if (!isRefusal(failure, "EVENT_PAID")) throw failure;
        const answer = await $confirm(getErrorMessage(failure), {
          title: "Compromisso pago",
          type: "warning",
          confirmButtonText: "Cancelar os dois",
          extraButtonText: "Escolher outro horário",
          cancelButtonText: "Voltar",
        }).catch(() => undefined);
        // Choosing another time calls `moves` and cancels nothing. Closing the dialog gives
        // undefined, and both end with false.
        if (answer === "extra") moves();
        if (answer !== "confirm") return false;
        // The second call differs only in its last argument, which is sent after the user has
        // agreed to cancel both.
        await takeIn(service.cancelEvento(id, reason, true));
      }
      return true;
    };
    return work.run(orAsk, { failed: "Não foi possível cancelar o compromisso." });
  }
  const remove = (id: string) =>
    work.run(() => takeIn(service.deleteEvento(id)), { failed: "Não foi possível excluir o compromisso." });

  return {
    service,
    conflicts,
    isConflictOpen,
    isBusy: toRef(work, "isBusy"),
    save,
    goAhead,
    giveUp,
    confirm,
    cancel,
    remove,
    // To be called when the user begins another new event, so that it does not share the key of
    // the one before.
    newEvent: () => keys.of("create").renew(),
  };
}
