/** Imports reservations of the external system as rentals. Later imports update only dates, places, car and renter; changes made here stay. */
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { RentCarJson } from "#schema/pedido/rent_car_pb.js";
import { VehicleSchema, type VehicleJson } from "#schema/produto/produto_pb.js";
import { RentCarService, type ImportFailureJson } from "#schema/rentcar/rentcar_pb.js";

import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { chargedDaysOf, isRateLine, rentedDays } from "../../../src/modules/rentals/shared/rates.ts";
import { carName, carOf, noCar } from "../../../src/modules/rentals/shared/vehicle.ts";
import type { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { newId } from "../../core/records.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { workingConnection } from "../integrations/shared/connections.ts";
import { newDocument } from "../orders/shared/documents.ts";
import { numbered, serviceLine } from "../orders/shared/lines.ts";
import { changeOrder, orders, readOrder, withEvent } from "../orders/shared/orders.ts";
import { defaultService, RENTAL } from "./defaultServices.ts";
import { hqRental, type HqQuestion, type HqReservation } from "./hqRental.ts";
import { lineOfAdded } from "./lines.ts";
import { OUT_OF_USE } from "./reservations.ts";

const TYPE = "TIPO_RENT_CAR";
const MOST = 200;
const method = RentCarService.method;

async function ask(context: Context, question: HqQuestion): Promise<HqReservation[]> {
  if (!workingConnection(context, "hqrental"))
    throw new Refusal(
      409,
      "SEM_INTEGRACAO",
      "O HQ Rental não está conectado. Conecte-o em Integrações, na categoria Locação.",
    );
  try {
    const { answer, refused } = await hqRental.ask(context, newId(), question);
    if (refused) throw new Refusal(502, "HQ_RENTAL", refused.text);
    return answer.found;
  } catch (error) {
    if (error instanceof NoAnswer)
      throw new Refusal(
        502,
        "HQ_RENTAL",
        "O HQ Rental não respondeu. Tente de novo em instantes; nada é importado em dobro.",
      );
    throw error;
  }
}

const carInFleet = (context: Context, { car }: HqReservation): VehicleJson | undefined => {
  const fleet = context.records(VehicleSchema);
  return (
    fleet.first({ match: { hqRentalId: car.id } }) ??
    (car.plate ? fleet.first({ match: { licensePlate: car.plate } }) : undefined)
  );
};

/** The matching car of our fleet; without one, or with one that is out of use, only its name. */
function carHere(context: Context, one: HqReservation, stored = ""): RentCarJson {
  const { car } = one;
  const known = carInFleet(context, one);
  return known && (known.status !== OUT_OF_USE || known.id === stored)
    ? carOf(known)
    : {
        ...noCar(),
        vehicleMake: car.make,
        vehicleModel: car.model,
        vehicleYear: car.year,
        vehicleLicensePlate: car.plate,
      };
}

const blockOf = (context: Context, one: HqReservation, vehicleId?: string): RentCarJson => ({
  ...carHere(context, one, vehicleId),
  reservationNumber: one.number,
  hqRentalId: one.id,
  hqRentalCarId: one.car.id,
  startDate: one.start,
  endDate: one.end,
  pickupLocation: one.pickup,
  returnLocation: one.back,
  customerLicenseNum: one.renter.licence,
  customerLicenseExp: one.renter.licenceEnd,
  customerDateOfBirth: one.renter.birth,
});

const renterOf = ({ renter }: HqReservation): PedidoJson["pessoa"] => ({
  avulso: true,
  nome: renter.name,
  email: renter.email,
  telefone: renter.phone,
});

const totalOf = ({ start, end, dailyRate }: HqReservation) => fromCents(toCents(dailyRate) * rentedDays(start, end));

const shown = (context: Context, one: HqReservation): PedidoJson => ({
  id: one.id,
  tipo: TYPE,
  situacao: "PENDENTE",
  pessoa: renterOf(one),
  valorTotal: totalOf(one),
  rentCar: blockOf(context, one),
});

const knownAs = (context: Context, hqRentalId: string) =>
  orders(context).first({ match: { tipo: TYPE, "rentCar.hqRentalId": hqRentalId } });

/** Refuse to restore a rental whose reservation was imported again since. */
beforeRestoring(PedidoSchema, (context, { id, tipo, rentCar }) => {
  const match = { tipo: TYPE, "rentCar.hqRentalId": rentCar?.hqRentalId };
  const other =
    tipo === TYPE &&
    rentCar?.hqRentalId &&
    orders(context)
      .list({ match })
      .find((one) => one.id !== id);
  if (other) throw invalid(`Esta reserva do HQ Rental já é a Locação Nº ${other.numero}.`);
});

/** Keep a customer who was linked by hand, as long as the name is the same. */
const isSameRenter = ({ pessoa }: PedidoJson, { renter }: HqReservation) =>
  fold(pessoa?.nome ?? "") === fold(renter.name);

/** Charges days by which the reservation got longer; what was charged before stays. */
function withMoreDays(context: Context, order: PedidoJson, one: HqReservation, charged: number): PedidoJson {
  const { rentCar, servicos = [] } = order;
  const until = rentedDays(one.start, one.end);
  const days = until - charged;
  const cents = days * toCents(one.dailyRate);
  if (!servicos.some(({ id }) => isRateLine(id)) || cents <= 0) return order;
  const car = [rentCar?.vehicleMake, rentCar?.vehicleModel].filter(Boolean).join(" ");
  const line = serviceLine(context, order, lineOfAdded(context, { days, until, cents, car }));
  // Whoever has exchanged the car may still charge the days by its own price.
  const chargedDays = rentCar?.chargedDays ? until : 0;
  return { ...order, servicos: numbered([...servicos, line]), rentCar: { ...rentCar, chargedDays } };
}

function follow(context: Context, id: string, one: HqReservation): PedidoJson {
  return changeOrder(context, id, (order) => {
    if (order.situacao === "CANCELADO") throw invalid("Foi cancelada aqui e não é mais atualizada.");
    if (order.rentCar?.returnedAt) throw invalid("O carro já foi devolvido aqui, e a locação não é mais atualizada.");
    const { vehicleId, vehicleLicensePlate, hqRentalCarId } = order.rentCar ?? {};
    const { vehicleId: nextId, vehicleLicensePlate: nextPlate, ...rest } = blockOf(context, one, vehicleId);
    const isSameCar = (vehicleId ?? "") === (nextId ?? "") && (vehicleLicensePlate ?? "") === (nextPlate ?? "");
    // A car that was exchanged here stays, until the external system names another one itself.
    const news =
      isSameCar || hqRentalCarId === one.car.id
        ? Object.fromEntries(Object.entries(rest).filter(([name]) => !name.startsWith("vehicle")))
        : { ...rest, vehicleId: nextId, vehicleLicensePlate: nextPlate };
    const rentCar = { ...order.rentCar, ...news, lastSyncAt: new Date().toISOString() };
    const next = { ...order, rentCar, ...(!isSameRenter(order, one) && { pessoa: renterOf(one) }) };
    return withEvent(
      context,
      withMoreDays(context, next, one, chargedDaysOf(order)),
      "PEDIDO_EVENT_TYPE_RENTAL_CHANGED",
      "Atualizada com o HQ Rental",
    );
  });
}

function take(context: Context, one: HqReservation, isForced: boolean): PedidoJson {
  return context.transaction(() => {
    const known = knownAs(context, one.id);
    if (known) return isForced ? follow(context, known.id!, one) : known;
    const service = defaultService(context, RENTAL);
    const line = {
      id: "diaria",
      servicoId: service.id,
      servicoNome: `Locação ${carName(blockOf(context, one))}`.trim(),
      quantidade: rentedDays(one.start, one.end),
      valorUnitario: one.dailyRate,
      un: "UN",
    };
    const { hqRentalId, hqRentalCarId, reservationNumber, ...rentCar } = blockOf(context, one);
    const made = newDocument(context, { tipo: TYPE, pessoa: renterOf(one), servicos: [line], rentCar }, undefined, {
      typed: false,
    });
    return changeOrder(
      context,
      made.id!,
      (order) => ({
        ...order,
        importado: true,
        rentCar: {
          ...order.rentCar,
          hqRentalId,
          hqRentalCarId,
          reservationNumber,
          chargedDays: rentedDays(one.start, one.end),
          lastSyncAt: new Date().toISOString(),
        },
      }),
      { right: null },
    );
  });
}

const day = (text = "") => text.trim().slice(0, 10);

rule(method.listImport, async ({ reservationNumber = "", startDate, endDate, page, pageSize }, context) => {
  const number = reservationNumber.trim();
  if (!number && !(day(startDate) && day(endDate)))
    throw invalid("Informe o número da reserva ou um período para a busca.");
  const found = await ask(context, number ? { numbers: [number] } : { from: day(startDate), to: day(endDate) });
  const size = Math.min(pageSize && pageSize > 0 ? pageSize : MOST, MOST);
  const from = (Math.max(1, page ?? 1) - 1) * size;
  return { pedidoList: found.slice(from, from + size).map((one) => shown(context, one)), total: found.length };
});

rule(
  method.import,
  async (
    { reservationIds = [], reservationNumbers = [], reservationNumber = "", startDate, endDate, forceUpdate = false },
    context,
  ) => {
    const numbers = [...reservationNumbers, reservationNumber].map((text) => text.trim()).filter(Boolean);
    const isByName = reservationIds.length > 0 || numbers.length > 0;
    if (!isByName && !(day(startDate) && day(endDate))) throw invalid("Informe as reservas que devem ser importadas.");
    const found = await ask(context, {
      ...(isByName ? { ids: reservationIds, numbers } : { from: day(startDate), to: day(endDate) }),
      isTaken: true,
    });
    const pedidoList: PedidoJson[] = [];
    const failures: ImportFailureJson[] = [];
    for (const one of found) {
      try {
        const rental = take(context, one, forceUpdate);
        pedidoList.push(rental);
        if (!rental.rentCar?.vehicleId && carInFleet(context, one))
          failures.push({
            reservationNumber: one.number,
            message: `Foi importada sem carro: ${carName(rental.rentCar)} está fora de uso na frota. Escolha outro carro.`,
          });
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        failures.push({ reservationNumber: one.number, message: error.message });
      }
    }
    return { pedidoList, failures };
  },
);

rule(method.syncWithHQRental, async ({ id = "", hqRentalId = "" }, context) => {
  const order = readOrder(context, id, "altera");
  if (order.tipo !== TYPE) throw invalid("Este documento não é uma locação.");
  const named = hqRentalId || order.rentCar?.hqRentalId || "";
  if (!named) throw invalid("Esta locação não veio do HQ Rental.");
  const [one] = await ask(context, { ids: [named], isTaken: true });
  if (!one) throw invalid("O HQ Rental não tem mais esta reserva.");
  const other = knownAs(context, named);
  if (other && other.id !== id) throw invalid(`Esta reserva do HQ Rental já é a Locação Nº ${other.numero}.`);
  return { reservation: follow(context, id, one) };
});
