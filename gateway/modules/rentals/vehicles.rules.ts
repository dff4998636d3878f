/** The fleet of cars, without duplicates. */
import { FleetService } from "#schema/fleet/fleet_pb.js";
import { VehicleSchema, type VehicleJson } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { plateOf } from "../../../src/core/format/text.ts";
import { followMileage } from "./mileage.ts";
import { conflictsOf, OUT_OF_USE } from "./reservations.ts";

const method = FleetService.method;

/**
 * An empty plate skips the lookup, so several cars may go without one. The car's own id is left
 * out of the comparison, otherwise saving it unchanged would clash with itself.
 */
function demandOwnPlate(context: Context, { id, licensePlate }: VehicleJson): void {
  const others = licensePlate ? context.records(VehicleSchema).list({ match: { licensePlate } }) : [];
  if (others.some((other) => other.id !== id))
    throw invalid(`Já existe um veículo com a placa ${licensePlate}.`, "vehicle.licensePlate");
}
beforeRestoring(VehicleSchema, demandOwnPlate);

/** Refuses a step for a car with future reservations. */
function demandUnreserved(context: Context, id: string, done: string): void {
  // The range runs from now to the year 9999, which serves as "no end". Only the first conflict is
  // used, to name its rental in the message.
  const [next] = conflictsOf(context, { id, startDate: new Date().toISOString(), endDate: "9999-12-31T00:00:00Z" });
  if (next)
    throw invalid(
      `Este carro está reservado${next.sourceNumber ? ` na Locação Nº ${next.sourceNumber}` : ""}. Troque o carro dela antes de ${done}.`,
    );
}

/**
 * Gives the fields to store. Create passes no id, so a car with the same plate counts as another
 * one.
 */
function checked(context: Context, vehicle: VehicleJson, id = ""): VehicleJson {
  // The plate is normalised first, so that the search and the stored value use the same form.
  const licensePlate = plateOf(vehicle.licensePlate);
  if (!vehicle.model?.trim()) throw invalid("Informe o modelo do veículo.", "vehicle.model");
  demandOwnPlate(context, { id, licensePlate });
  // Missing rates and odometer count as 0 and pass.
  if (
    [vehicle.dailyRate, vehicle.weeklyRate, vehicle.monthlyRate, vehicle.odometer].some(
      (value) => Number(value ?? 0) < 0,
    )
  )
    throw invalid("Diárias e quilometragem não podem ser negativas.", "vehicle.dailyRate");
  const { user } = context.caller;
  // The caller's user and the time come after the spread, so values sent for these fields are
  // overwritten.
  return { ...vehicle, licensePlate, updatedAt: new Date().toISOString(), userId: user?.id, userName: user?.name };
}

rule(method.create, ({ vehicle = {} }, context) => ({
  vehicle: context.transaction(() =>
    context.records(VehicleSchema).create({ ...checked(context, vehicle), createdAt: new Date().toISOString() }),
  ),
}));

rule(method.update, (request, context, generic) =>
  context.transaction(() => {
    // The stored car is read before the update, because only the change into OUT_OF_USE is
    // checked. A car already out of use can still be edited while it has reservations.
    const before = context.records(VehicleSchema).get(request.id!);
    const { vehicle = {} } = generic(request);
    if (vehicle.status === OUT_OF_USE && before.status !== OUT_OF_USE)
      demandUnreserved(context, vehicle.id!, "tirá-lo de uso");
    const stored = context
      .records(VehicleSchema)
      .update(vehicle.id!, checked(context, vehicle, vehicle.id), { version: false });
    // Runs after the update and inside the same transaction, with the id of the stored car.
    followMileage(context, stored.id!, new Date().toISOString());
    return { vehicle: stored };
  }),
);

rule(method.delete, (request, context, generic) => {
  // Must come before the generic delete, which would otherwise remove a car that a future rental
  // still needs.
  demandUnreserved(context, request.id!, "excluir");
  return generic(request);
});
