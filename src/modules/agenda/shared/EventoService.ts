import { EventService } from "#schema/agenda/event/event_calls.js";
import type {
  CheckAvailabilityRequestJson,
  ConflictPeriodJson,
  EventJson,
  GetAvailableSlotsRequestJson,
  ListEventRequestJson,
  UpdateEventResponseJson,
} from "#schema/agenda/event/event_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { type ErrorRecord, hasErrorCode } from "@/core/services/errors";
import type { OnceKey } from "@/core/services/once";
import { changedMembers } from "@/core/services/records";
import { fieldNameOf } from "@/core/format/text";
import { type EventoStatusNumber, statusName, statusNumber } from "./eventStatus";

export { EventoStatus, eventoStatusLabels } from "./eventStatus";

/** An event as screens hold it: its status is the number. */
export type Evento = Omit<EventJson, "status"> & { status?: EventoStatusNumber };

/** With conflicts, nothing was stored. */
interface EventoResult {
  evento?: Evento;
  conflicts: ConflictPeriodJson[];
  /** Days of the next year on which a series falls out, since the agenda is closed. */
  closedDays: string[];
}

interface ChangeOptions {
  ignoreConflicts?: boolean;
  /** Idempotency key: a retry after a lost answer does not book twice. */
  once?: OnceKey;
}

const toEvento = <T extends EventJson | null | undefined>(event: T): Evento | Extract<T, null | undefined> =>
  (event ? { ...event, status: statusNumber(event.status) } : event) as Evento | Extract<T, null | undefined>;

const toEvent = ({ status, ...evento }: Evento): EventJson => ({ ...evento, status: statusName(status) });

/** Appointments; other areas read one with `crudGet` to tell when it is and whether it was cancelled. */
export class EventoService extends BaseService<Evento> {
  override crudGet = async (id: string): Promise<Evento | undefined> =>
    toEvento((await this.call(EventService.getEvent, { id })).event);

  listEventos = async (request: ListEventRequestJson): Promise<Evento[]> =>
    ((await this.call(EventService.listEvent, request)).eventList ?? []).map((event) => toEvento(event));

  async createEvento(evento: Evento, { ignoreConflicts = false, once }: ChangeOptions = {}): Promise<EventoResult> {
    const event = toEvent(evento);
    try {
      return this.taken(await this.call(EventService.createEvent, { event, ignoreConflicts }, { once }), once);
    } catch (failure) {
      // An earlier try has come through, though its answer was lost; what was typed since then is still to be stored.
      const answer =
        hasErrorCode(failure, "ALREADY_DONE") &&
        ((failure as ErrorRecord).body as { answer?: { event?: EventJson } }).answer;
      if (!answer) throw failure;
      once?.renew();
      if (!answer.event?.id) return this.createEvento(evento, { ignoreConflicts, once });
      const stored = toEvento(answer.event);
      return this.updateEvento({ ...stored, ...evento, id: stored.id }, { ignoreConflicts, stored });
    }
  }

  /** `stored` is the event as it was loaded: only what differs is sent, so that others' changes stay. */
  async updateEvento(
    evento: Evento,
    { ignoreConflicts = false, stored }: ChangeOptions & { stored?: Evento } = {},
  ): Promise<EventoResult> {
    const paths = stored ? changedMembers(evento, stored).map(fieldNameOf) : [];
    if (stored && !paths.length) return { evento, conflicts: [], closedDays: [] };
    const request = {
      id: evento.id,
      event: toEvent(evento),
      ignoreConflicts,
      ...(paths.length && { updateMask: { paths } }),
    };
    return this.taken(await this.call(EventService.updateEvent, request));
  }

  async moveEvento(
    id: string,
    newStartTime: string,
    newEndTime: string,
    { ignoreConflicts = false, once }: ChangeOptions = {},
  ): Promise<EventoResult> {
    return this.taken(
      await this.call(EventService.moveEvent, { id, newStartTime, newEndTime, ignoreConflicts }, { once }),
      once,
    );
  }

  /** Going ahead in spite of conflicts is a new request, with a new idempotency key. */
  private taken({ event, conflicts = [], closedDays = [] }: UpdateEventResponseJson, once?: OnceKey): EventoResult {
    if (conflicts.length) once?.renew();
    return { evento: toEvento(event), conflicts, closedDays };
  }

  confirmEvento = async (id: string): Promise<Evento | undefined> =>
    toEvento((await this.call(EventService.confirmEvent, { id })).event);
  /** With `cancelPaid` the payment for the event is cancelled as well. */
  cancelEvento = async (id: string, reason: string, cancelPaid = false): Promise<Evento | undefined> =>
    toEvento((await this.call(EventService.cancelEvent, { id, reason, cancelPaid })).event);
  deleteEvento = async (id: string): Promise<void> => void (await this.call(EventService.deleteEvent, { id }));
  checkAvailability = (request: CheckAvailabilityRequestJson) => this.call(EventService.checkAvailability, request);
  availableSlots = (request: GetAvailableSlotsRequestJson) => this.call(EventService.getAvailableSlots, request);
}
