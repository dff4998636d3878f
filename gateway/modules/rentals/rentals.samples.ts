/** Samples of six weeks of rentals: past ones, cars that are out, a late one, and future ones. */
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { RentCarJson } from "#schema/pedido/rent_car_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { VehicleSchema } from "#schema/produto/produto_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import { licenceOf } from "../../../src/modules/rentals/shared/renter.ts";
import { carOf } from "../../../src/modules/rentals/shared/vehicle.ts";
import { readMessage } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { makeDice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { ensureDefaults } from "./defaultServices.ts";
import { extraOf, rateLines } from "./lines.ts";
import { reserve } from "./reservations.ts";
import { bookPastPayments } from "../orders/shared/pastPayments.ts";

export const demoOnly = true;
export const after = ["soldDocuments", "vehicles"];

const DAY = 86_400_000;
const [OUT, MAINTENANCE] = [2, 3];
const extras = [
  ["Cadeirinha", 30, 1],
  ["GPS", 12, 3],
  ["Segundo condutor", 15, 3],
] as const;

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const { store, orgId } = context;
  const dice = makeDice(`${orgId}.rentals`);
  const fleet = context.records(VehicleSchema);
  const cars = fleet.list({ orderBy: [{ fieldName: "licensePlate" }] });
  const people = context
    .records(PersonSchema)
    .list()
    .filter(
      ({ tags = [], status }) => status !== "PERSON_STATUS_INACTIVE" && tags.some(({ value }) => value === "customer"),
    );
  const method = context
    .records(PaymentMethodSchema)
    .list()
    .find(({ tipoPagamento }) => tipoPagamento === "PIX");
  if (!cars.length || !people.length || !method) return;
  ensureDefaults(context);

  const moment = (days: number, hour: number) => {
    const date = new Date(Date.now() + days * DAY);
    date.setHours(hour, 0, 0, 0);
    return date.toISOString();
  };
  const plans = cars.flatMap((car, index) => [
    { car, from: -41 + index, days: 3 + (index % 3), isBack: true },
    { car, from: -24 + (index % 5), days: 4, isBack: true },
    ...(car.status === MAINTENANCE
      ? []
      : index < 5
        ? [{ car, from: -1, days: 4, isBack: false }]
        : index === 5
          ? [{ car, from: -5, days: 4, isBack: false }]
          : index === 7
            ? [{ car, from: 0, days: 5, isBack: false }]
            : index === 9
              ? [{ car, from: -3, days: 3, isBack: false }]
              : []),
    ...(index < 8 ? [{ car, from: 6 + index, days: 3, isBack: false }] : []),
  ]);
  context.transaction(() => {
    plans
      .toSorted((a, b) => a.from - b.from)
      .forEach(({ car, from, days, isBack }, index) => {
        const id = newId();
        const [startDate, endDate] = [moment(from, 9 + (index % 7)), moment(from + days, 9 + (index % 7))];
        const person = dice.pick(people);
        const place = dice.pick(["Loja", "Aeroporto", "Rodoviária"]);
        const createdAt = new Date(Math.min(Date.parse(startDate) - 6 * DAY, Date.now() - 3_600_000)).toISOString();
        const chosen =
          index % 3
            ? []
            : [
                extraOf(context, {
                  name: extras[(index % 9) / 3]![0],
                  price: extras[(index % 9) / 3]![1],
                  quantity: extras[(index % 9) / 3]![2],
                }),
              ];
        const numero = index + 1;
        const odometer = Math.max(0, Number(car.odometer) - (isBack ? 400 : 0));
        const rentCar: RentCarJson = {
          ...carOf({ ...car, odometer }),
          ...licenceOf(person),
          startDate,
          endDate,
          pickupTime: formatDatetime(startDate, "HH:mm"),
          returnTime: formatDatetime(endDate, "HH:mm"),
          pickupLocation: place,
          returnLocation: place,
          reservationNumber: String(numero),
          extras: chosen.map(({ extra }) => extra),
          charges: [],
          chargedDays: days,
          ...(isBack && { returnedAt: endDate, finalOdometer: odometer + 90 * days, finalFuelLevel: "8/8" }),
        };
        const base: PedidoJson = {
          id,
          tipo: "TIPO_RENT_CAR",
          numero,
          situacao: "PENDENTE",
          orgId,
          pessoa: customerOf(person),
          createdAt,
          dataHoraRegistro: createdAt,
          userName: "Ana",
          rentCar,
        };
        const servicos = [...rateLines(context, base, car), ...chosen.map(({ line }) => line)].map((line, place) => ({
          ...line,
          pedidoId: id,
          valorUnitarioOriginal: line.valorUnitario,
          numeroItem: place + 1,
        }));
        const open = settleOrder({ ...base, servicos });
        const isPaid = isBack || index % 2 === 0;
        const isCancelled = !isBack && from > 10 && index % 4 === 1;
        const total = Number(open.valorTotal);
        const paid: PedidoJson =
          isPaid && !isCancelled
            ? settleOrder({
                ...open,
                situacao: "FECHADO",
                dataHoraFechamento: createdAt,
                pagamentos: [
                  {
                    id: newId(),
                    situacao: "EFETIVADO",
                    formaPagamentoId: method.id,
                    formaPagamentoNome: method.nome,
                    tipoPagamento: "PIX",
                    valorPago: total,
                    valorLiquido: total,
                    numeroParcelas: 1,
                    createdAt,
                    updatedAt: createdAt,
                  },
                ],
              })
            : {
                ...open,
                ...(isCancelled && {
                  situacao: "CANCELADO",
                  divida: 0,
                  cancelamentoMotivo: "Viagem cancelada",
                  dataHoraCancelamento: createdAt,
                }),
              };
        const created = {
          id: newId(),
          type: "PEDIDO_EVENT_TYPE_CREATED" as const,
          createdAt,
          userName: "Ana",
          description: `Locação Nº ${numero} criada`,
        };
        const data = readMessage(PedidoSchema, { ...paid, revisao: 1, updatedAt: createdAt, events: [created] });
        store.put(PedidoSchema.typeName, orgId, { id, data });
        bookPastPayments(context, data as PedidoJson);
        reserve(context, data as PedidoJson);
        if (!isBack && from < 0)
          fleet.update(car.id!, { ...fleet.get(car.id!), status: OUT, location: "Com o cliente" }, { version: false });
      });
  });
};
export default sample;
