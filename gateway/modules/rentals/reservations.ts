/** Reservations of cars. That of a rental is updated only by the rental itself. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ReservationSchema, type ReservationJson } from "#schema/reservation/reservation_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";

const VEHICLE = "vehicle";
export const BLOCKING: readonly string[] = ["PENDING", "CONFIRMED"];
/** State of a car that has left the fleet. */
export const OUT_OF_USE = 4;
const DAY = 86_400_000;

export const reservations = (context: Context) => context.records(ReservationSchema);

const moment = (text?: string) => Date.parse(text ?? "");

/** End of a reservation. A car that is late stays reserved at least until tomorrow. */
function takenUntil({ endDate, startDate }: ReservationJson, now = Date.now()): number {
  const isOut = moment(startDate) <= now;
  return isOut && moment(endDate) <= now ? now + DAY : moment(endDate);
}

export interface Wanted {
  id: string;
  type?: string;
  startDate?: string;
  endDate?: string;
  /** Ids of reservations and documents to ignore. */
  except?: readonly (string | undefined)[];
  status?: readonly string[];
}

/** Other reservations in the period. One may begin when another ends. */
export function conflictsOf(
  context: Context,
  { id, type = VEHICLE, startDate, endDate, except = [], status = BLOCKING }: Wanted,
): ReservationJson[] {
  const [from, to] = [moment(startDate), moment(endDate)];
  return reservations(context)
    .list({ match: { "entity.id": id, status: [...status] } })
    .filter(
      (one) =>
        one.entity?.type === type && !except.some((other) => other && (other === one.id || other === one.sourceId)),
    )
    .filter((one) => moment(one.startDate) < to && takenUntil(one) > from)
    .toSorted((a, b) => moment(a.startDate) - moment(b.startDate));
}

export const untilOf = (reservation: ReservationJson): string => new Date(takenUntil(reservation)).toISOString();

function statusOf({ situacao, rentCar }: PedidoJson): string {
  if (situacao === "CANCELADO" || situacao === "USADO EM MESCLAGEM") return "CANCELLED";
  if (rentCar?.returnedAt) return "COMPLETED";
  return situacao === "FECHADO" ? "CONFIRMED" : "PENDING";
}

const shortDate = (text?: string) => formatDatetime(text, "DD/MM HH:mm");

/**
 * Checks the car's calendar and adds the rental, in the transaction that stores it. A car that is out is always entered, even if others have
 * reserved it.
 */
export function reserve(context: Context, order: PedidoJson, { isOut = false } = {}): void {
  const { id = "", numero, pessoa, rentCar = {} } = order;
  const { vehicleId, startDate, endDate, vehicleMake, vehicleModel, vehicleLicensePlate } = rentCar;
  const records = reservations(context);
  const known = records.find(id);
  if (!vehicleId || !startDate || !endDate) {
    if (known) records.remove(id);
    return;
  }
  const name = [vehicleMake, vehicleModel, vehicleLicensePlate].filter(Boolean).join(" ");
  const status = statusOf(order);
  const isSame =
    known &&
    known.entity?.id === vehicleId &&
    moment(known.startDate) === moment(startDate) &&
    moment(known.endDate) === moment(endDate);
  if (!isOut && BLOCKING.includes(status) && !(isSame && BLOCKING.includes(known.status ?? ""))) {
    const [taken] = conflictsOf(context, { id: vehicleId, startDate, endDate, except: [id] });
    if (taken) {
      const by = taken.sourceNumber ? ` na Locação Nº ${taken.sourceNumber}` : "";
      const when =
        moment(taken.endDate) <= Date.now()
          ? `deveria ter voltado em ${shortDate(taken.endDate)}${by}`
          : `já está reservado de ${shortDate(taken.startDate)} a ${shortDate(taken.endDate)}${by}`;
      throw new Refusal(409, "VEICULO_RESERVADO", `${name} ${when}. Escolha outro carro ou outro período.`);
    }
  }
  const now = new Date().toISOString();
  const next: ReservationJson = {
    ...known,
    entity: { id: vehicleId, name, type: VEHICLE },
    startDate,
    endDate,
    status,
    sourceId: id,
    sourceNumber: numero,
    personName: pessoa?.nome ?? "",
    updatedAt: now,
  };
  if (known) records.update(id, next, { version: false });
  else records.create({ ...next, createdAt: now }, id);
}
