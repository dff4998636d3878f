/** Availability of cars, and reservations without a rental, such as for an event of the company. */
import { VehicleSchema } from "#schema/produto/produto_pb.js";
import { ReservationSchema, ReservationService, type ReservationJson } from "#schema/reservation/reservation_pb.js";
import { IN_WORKSHOP } from "../../../src/modules/rentals/shared/tables.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { BLOCKING, conflictsOf, reservations } from "./reservations.ts";

const method = ReservationService.method;

rule(
  method.checkAvailability,
  ({ entity, startDate, endDate, blockingStatus = [], excludeSourceId, excludeReservationId }, context) => {
    if (!entity?.id || !entity.type) throw invalid("Informe o que deve ser reservado.", "entity.id");
    if (!(Date.parse(endDate ?? "") > Date.parse(startDate ?? "")))
      throw invalid("O fim do período precisa ser depois do começo.", "endDate");
    const status = blockingStatus.length ? blockingStatus : BLOCKING;
    const conflicts = conflictsOf(context, {
      id: entity.id,
      type: entity.type,
      startDate,
      endDate,
      except: [excludeSourceId, excludeReservationId],
      status,
    });
    // Show conflicts only with the permission, since they name other renters.
    return {
      available: !conflicts.length,
      conflicts: context.can("vendas.rentcar.consulta") ? conflicts : [],
      inWorkshop: context.records(VehicleSchema).find(entity.id)?.status === IN_WORKSHOP,
    };
  },
);

function demandOwn({ sourceId, sourceNumber }: ReservationJson): void {
  if (sourceId)
    throw new Refusal(409, "RESERVA_DE_LOCACAO", `Esta reserva é da Locação Nº ${sourceNumber}. Altere a locação.`);
}

function demandFree(context: Context, { id, entity, startDate, endDate, status, sourceId }: ReservationJson): void {
  const wanted = { id: entity?.id ?? "", type: entity?.type, startDate, endDate, except: [id, sourceId] };
  if (BLOCKING.includes(status!) && conflictsOf(context, wanted).length)
    throw new Refusal(409, "VEICULO_RESERVADO", "Já existe uma reserva neste período.");
}
beforeRestoring(ReservationSchema, demandFree);

function checked(context: Context, reservation: ReservationJson, id = ""): ReservationJson {
  const { startDate, endDate } = reservation;
  const status = reservation.status || "CONFIRMED";
  if (!(Date.parse(endDate ?? "") > Date.parse(startDate ?? "")))
    throw invalid("O fim da reserva precisa ser depois do começo.", "reservation.endDate");
  if (!["PENDING", "CONFIRMED", "COMPLETED", "CANCELLED"].includes(status))
    throw invalid("A reserva não tem essa situação.", "reservation.status");
  demandFree(context, { ...reservation, id, status, sourceId: "" });
  return { ...reservation, status, sourceId: "", sourceNumber: 0 };
}

rule(method.createReservation, ({ reservation = {} }, context, generic) =>
  context.transaction(() => generic({ reservation: checked(context, reservation) })),
);

rule(method.updateReservation, (request, context, generic) =>
  context.transaction(() => {
    demandOwn(reservations(context).get(request.id!));
    const { reservation = {} } = generic(request);
    return {
      reservation: reservations(context).update(reservation.id!, checked(context, reservation, reservation.id), {
        version: false,
      }),
    };
  }),
);

rule(method.deleteReservation, (request, context, generic) => {
  demandOwn(reservations(context).get(request.id!));
  return generic(request);
});
