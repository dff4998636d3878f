import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { RentCarJson } from "#schema/pedido/rent_car_pb.js";
import { VehicleSchema, type VehicleJson } from "#schema/produto/produto_pb.js";
import type { ImportResponseJson, ListVehiclesResponseJson } from "#schema/rentcar/rentcar_pb.js";
import type { CheckAvailabilityResponseJson } from "#schema/reservation/reservation_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  vi.useFakeTimers({ now: new Date("2027-01-04T15:00:00Z"), toFake: ["Date"] });
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  const cars = ana.records(VehicleSchema);
  cars.create(
    {
      make: "Fiat",
      model: "Mobi",
      licensePlate: "AAA1A11",
      dailyRate: 150,
      weeklyRate: 900,
      monthlyRate: 3000,
      odometer: 10_000,
      fuelLevel: "8/8",
      type: 1,
      status: 1,
    },
    "mobi",
  );
  cars.create(
    { make: "Fiat", model: "Argo", licensePlate: "BBB2B22", dailyRate: 180.35, odometer: 500, status: 1 },
    "argo",
  );
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
});
afterAll(() => {
  vi.useRealTimers();
  return shop.close();
});

const post = <T = { reservation: PedidoJson }>(path: string, body: object = {}, who = ana) =>
  shop.call<T>(who, "POST", path, body);
const at = (day: string, hour = "10:00") => new Date(`${day}T${hour}:00-03:00`).toISOString();
const rent = async (vehicleId: string, from: string, to: string, rentCar: RentCarJson = {}) =>
  (
    await post<{ pedido: PedidoJson }>("/pedidos", {
      pedido: {
        tipo: "TIPO_RENT_CAR",
        pessoa: { nome: "Rita" },
        rentCar: { vehicleId, startDate: from, endDate: to, ...rentCar },
      },
    })
  ).pedido;
const read = async (id = "") => (await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${id}`)).pedido;
const put = async (id: string | undefined, pedido: PedidoJson, paths: string[]) =>
  (await shop.call<{ pedido: PedidoJson }>(ana, "PUT", `/pedidos/${id}`, { id, pedido, updateMask: { paths } })).pedido;
const pay = (id: string | undefined, valorPago: number) =>
  post<{ pedido: PedidoJson }>(`/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });

it("charges days, extras and what happened on the way, to the cent", async () => {
  const { id } = await rent("mobi", at("2027-03-10"), at("2027-03-13"));
  await post(`/rentcar/${id}/rates`);
  const seat = { id: "seat", name: "Cadeirinha", price: 30, quantity: 1 };
  await post(`/rentcar/${id}/extras`, { extra: seat });
  // The answer was lost: sent again, it replaces the first.
  await post(`/rentcar/${id}/extras`, { extra: seat });
  const { reservation } = await post(`/rentcar/${id}/extras`, {
    extra: { id: "driver", name: "Segundo condutor", price: 15, quantity: 3 },
  });
  expect([reservation.valorTotal, reservation.rentCar!.extras!.map(({ totalAmount }) => totalAmount)]).toEqual([
    525,
    [30, 45],
  ]);
  expect((await pay(id, 525)).pedido.situacao).toBe("FECHADO");
  expect(await outcome(post(`/rentcar/${id}/complete`, { finalOdometer: 9_999 }))).toContain("já tinha 10.000 km");
  await post(`/rentcar/${id}/complete`, { finalOdometer: 10_812, finalFuelLevel: "6/8" });
  const after = (await post(`/rentcar/${id}/charges`, { charge: { id: "fuel", type: "FUEL", amount: 60 } }))
    .reservation;
  expect([after.situacao, after.valorTotal, after.divida, after.rentCar!.charges![0]!.name]).toEqual([
    "PENDENTE",
    585,
    60,
    "Combustível",
  ]);
  expect(ana.records(VehicleSchema).get("mobi")).toMatchObject({ odometer: 10_812, fuelLevel: "6/8" });
  // Typed wrongly, the reading may still be mended.
  await post(`/rentcar/${id}/complete`, { finalOdometer: 10_182, finalFuelLevel: "6/8" });
  expect(ana.records(VehicleSchema).get("mobi").odometer).toBe(10_182);
  await shop.call(ana, "DELETE", `/rentcar/${id}/charges/fuel`);
  await post(`/rentcar/${id}/charges`, { charge: { id: "fuel", type: "FUEL", amount: 60 } });
  expect(await read(id)).toMatchObject({ situacao: "FECHADO", valorTotal: 525 });
});

it("a car on the road comes back before its rental ends, and what it was out longer is charged", async () => {
  const now = new Date();
  try {
    const { id = "" } = await rent("argo", at("2027-05-10"), at("2027-05-12"));
    await post(`/rentcar/${id}/rates`);
    await pay(id, 360.7);
    const noShow = await rent("mobi", at("2027-05-10"), at("2027-05-12"));
    vi.setSystemTime(new Date(at("2027-05-13", "18:00")));
    const cancel = (one = "") => outcome(post(`/pedidos/${one}/cancel`, { reason: "Desistiu" }));
    expect(await cancel(id)).toContain("saiu em 10/05 10:00 e ainda não voltou");
    expect(await outcome(shop.call(ana, "DELETE", `/pedidos/${noShow.id}`))).toContain("ainda não voltou");
    expect(await outcome(put(id, { rentCar: { vehicleId: "" } }, ["rentCar.vehicleId"]))).toContain("ainda não voltou");
    await post(`/rentcar/${noShow.id}/not-picked-up`, { notPickedUp: true });
    expect(await cancel(noShow.id)).toBe("done");

    // Four begun days, of which two were agreed on.
    const back = () => post(`/rentcar/${id}/complete`, { finalOdometer: 900, chargesLateDays: true });
    const { reservation } = await back();
    expect([reservation.valorTotal, reservation.divida, (await back()).reservation.valorTotal]).toEqual([
      721.4, 360.7, 721.4,
    ]);
    expect(await cancel(id)).toContain("já foi usado, e voltou em 13/05 18:00");
    // It was another car: this one is still out, although somebody was promised it.
    const next = await rent("argo", at("2027-05-14"), at("2027-05-16"));
    const undone = await post<{ reservation: PedidoJson; promised: string }>(`/rentcar/${id}/undo-return`);
    expect(undone.promised).toContain(`de 14/05 10:00 a 16/05 10:00 na Locação Nº ${next.numero}`);
    expect([undone.reservation.valorTotal, ana.records(VehicleSchema).get("argo").odometer]).toEqual([360.7, 500]);
    expect(await outcome(rent("argo", at("2027-05-13", "19:00"), at("2027-05-14")))).toContain("deveria ter voltado");
    await back();
  } finally {
    vi.setSystemTime(now);
  }
});

it("a paid rental that gets longer owes the days that are new, in the cheapest mix of the car's rates", async () => {
  const { id } = await rent("mobi", at("2027-07-01"), at("2027-07-04"));
  await post(`/rentcar/${id}/rates`);
  await pay(id, 450);
  await put(id, { rentCar: { endDate: at("2027-07-09", "10:01") } }, ["rentCar.endDate"]);
  const { reservation } = await post(`/rentcar/${id}/rates`);
  // Eight days and a minute: a week and two days.
  expect([
    reservation.servicos!.map(({ quantidade, valorUnitario }) => [quantidade, valorUnitario]),
    reservation.valorTotal,
    reservation.divida,
    reservation.situacao,
  ]).toEqual([
    [
      [2, 150],
      [1, 900],
    ],
    1200,
    750,
    "PENDENTE",
  ]);
});

it("ten minutes of delay add no day to those that were agreed on by phone and never charged", async () => {
  const now = new Date();
  try {
    const { id } = await rent("mobi", at("2027-08-02"), at("2027-08-03"));
    await post(`/rentcar/${id}/rates`);
    await put(id, { rentCar: { endDate: at("2027-08-05") } }, ["rentCar.endDate"]);
    vi.setSystemTime(new Date(at("2027-08-05", "10:10")));
    const { reservation } = await post(`/rentcar/${id}/complete`, { finalOdometer: 10_500, chargesLateDays: true });
    expect(reservation.valorTotal).toBe(450);
  } finally {
    vi.setSystemTime(now);
  }
});

it("leaves each car to one renter at a time, also when two save at once", async () => {
  const both = await Promise.all([1, 2].map(() => outcome(rent("argo", at("2027-03-12"), at("2027-03-13")))));
  expect(both.toSorted()).toEqual([
    expect.stringContaining("VEICULO_RESERVADO: Fiat Argo BBB2B22 já está reservado de 12/03 10:00 a 13/03 10:00"),
    "done",
  ]);
  const ask = (startDate: string, endDate: string) =>
    post<CheckAvailabilityResponseJson>("/reservations/check-availability", {
      entity: { id: "argo", type: "vehicle" },
      startDate,
      endDate,
      blockingStatus: ["PENDING", "CONFIRMED"],
    });
  expect(await ask(at("2027-03-13", "09:00"), at("2027-03-14"))).toMatchObject({
    available: false,
    conflicts: [{ personName: "Rita" }],
  });
  expect((await ask(at("2027-03-13"), at("2027-03-14"))).available).toBe(true);
  const next = await rent("argo", at("2027-03-13"), at("2027-03-14"));
  expect(
    await outcome(put(next.id, { rentCar: { startDate: at("2027-03-13", "08:00") } }, ["rentCar.startDate"])),
  ).toContain("VEICULO_RESERVADO");
  const { vehicles = [] } = await post<ListVehiclesResponseJson>("/rentcar/vehicles", {
    startDate: at("2027-03-12"),
    endDate: at("2027-03-13"),
  });
  expect(vehicles.map(({ vehicle, available = false }) => [vehicle!.id, available])).toEqual([
    ["mobi", true],
    ["argo", false],
  ]);
  // Deleted, it gives its car back; restored, it needs it again.
  await shop.call(ana, "DELETE", `/pedidos/${next.id}`);
  const other = await rent("argo", at("2027-03-13"), at("2027-03-14"));
  await post(`/rentcar/${other.id}/cancel`, { reason: "Desistiu" });
  const cars = ana.records(VehicleSchema);
  const argo = cars.get("argo");
  cars.update("argo", { ...argo, status: 3 });
  expect(await ask(at("2027-03-13"), at("2027-03-14"))).toMatchObject({ available: true, inWorkshop: true });
  cars.update("argo", argo);
});

it("a car that is not back in time stays taken today", async () => {
  const hours = (count: number) => new Date(Date.now() + count * 3_600_000).toISOString();
  const late = await rent("argo", hours(-50), hours(-2));
  expect(await outcome(rent("argo", hours(1), hours(20)))).toContain("deveria ter voltado");
  await post(`/rentcar/${late.id}/complete`, { finalOdometer: 900 });
  expect(await outcome(rent("argo", hours(1), hours(20)))).toBe("done");
});

it("pages say when, where and which car; what follows from it nobody types, and other pages leave it alone", async () => {
  const { id, numero, rentCar } = await rent("mobi", at("2027-05-01"), at("2027-05-03"), {
    vehicleModel: "Ferrari",
    reservationNumber: "X",
    hqRentalId: "7",
    extras: [{ name: "GPS", price: 10, quantity: 2 }],
  });
  expect(rentCar).toMatchObject({
    vehicleModel: "Mobi",
    vehicleType: "Econômico",
    pickupTime: "10:00",
    reservationNumber: String(numero),
    extras: [{ name: "GPS", totalAmount: 20 }],
  });
  expect(rentCar!.hqRentalId).toBeFalsy();
  const sent = {
    ...rentCar,
    extras: [],
    charges: [{ name: "Dano", amount: 1 }],
    returnedAt: at("2027-05-03"),
    pickupLocation: "Aeroporto",
  };
  await put(id, { obs: "Chega às 9h", rentCar: sent }, []);
  expect(await read(id)).toMatchObject({
    obs: "Chega às 9h",
    valorTotal: 20,
    rentCar: { pickupLocation: "Aeroporto", extras: [{ name: "GPS" }] },
  });
  expect((await put(id, { obs: "" }, [])).rentCar).toMatchObject({ pickupLocation: "Aeroporto", vehicleId: "mobi" });
  const order = (
    await post<{ pedido: PedidoJson }>("/pedidos", {
      pedido: { tipo: "ped", rentCar: { vehicleId: "mobi", startDate: at("2027-05-01"), endDate: at("2027-05-03") } },
    })
  ).pedido;
  expect(order.rentCar).toBeUndefined();
  const copy = (await post<{ pedido: PedidoJson }>(`/pedidos/${id}/clone`)).pedido;
  expect([copy.valorTotal, copy.rentCar!.startDate, copy.rentCar!.vehicleId]).toEqual([20, undefined, "mobi"]);
});

it("is found by its plate and by the day on which the car leaves, also late in the evening", async () => {
  const { id } = await rent("mobi", at("2027-08-10", "22:00"), at("2027-08-12"));
  const found = async (filter: object) =>
    (await post<{ pedidoList: PedidoJson[] }>("/pedidos/list", { types: ["TIPO_RENT_CAR"], filter })).pedidoList.map(
      (one) => one.id,
    );
  const pickedUp = (day: string) =>
    found({
      conditions: [
        { fieldName: "rentCar.startDate", operator: "GTE", value: `${day}T00:00:00.000Z` },
        { fieldName: "rentCar.startDate", operator: "LTE", value: `${day}T23:59:59.000Z` },
      ],
    });
  expect([await pickedUp("2027-08-10"), await pickedUp("2027-08-11")]).toEqual([[id], []]);
  for (const main of ["AAA1A11", "aaa-1a11", "AAA 1A11"]) expect(await found({ main })).toContain(id);
  expect(await found({ main: "AAA-1A12" })).toEqual([]);
});

it("a deleted rental that is restored needs its car to be free", async () => {
  const first = await rent("argo", at("2027-09-01"), at("2027-09-02"));
  await shop.call(ana, "DELETE", `/pedidos/${first.id}`);
  const second = await rent("argo", at("2027-09-01"), at("2027-09-02"));
  const records = ana.records(PedidoSchema);
  expect(() => ana.transaction(() => records.restore(first.id!))).toThrow("já está reservado");
  expect(records.find(first.id!)).toBeUndefined();
  await post(`/rentcar/${second.id}/cancel`, { reason: "Desistiu" });
  expect(records.restore(first.id!).situacao).toBe("PENDENTE");
  expect(await outcome(rent("argo", at("2027-09-01"), at("2027-09-02")))).toContain("VEICULO_RESERVADO");
});

it("keeps a reserved car in the fleet, and each plate once", async () => {
  const vehicle = { model: "Uno", licensePlate: "CCC1C11" };
  const add = async () => (await post<{ vehicle: VehicleJson }>("/veiculos", { vehicle })).vehicle;
  const first = await add();
  await rent(first.id!, at("2027-10-01"), at("2027-10-02"));
  const leave = { id: first.id, vehicle: { status: 4 }, updateMask: { paths: ["status"] } };
  expect(await outcome(shop.call(ana, "PUT", `/veiculos/${first.id}`, leave))).toContain("está reservado na Locação");
  const fleet = ana.records(VehicleSchema);
  fleet.hide(first.id!);
  await add();
  expect(() => ana.transaction(() => fleet.restore(first.id!))).toThrow("Já existe um veículo com a placa");
});

it("names other renters only to those who may see rentals", async () => {
  const group = ana.records(UserGroupSchema).create({ name: "Frota", permissions: { "vendas.veiculo.consulta": {} } });
  shop.system.users.create(
    {
      name: "Caio",
      email: "caio@x.example",
      username: "caio",
      defaultOrgId: "loja",
      orgs: { loja: { orgId: "loja", groupId: group.id, status: "USER_STATUS_ACTIVE" } },
    },
    "caio",
  );
  const answer = await post<CheckAvailabilityResponseJson>(
    "/reservations/check-availability",
    { entity: { id: "argo", type: "vehicle" }, startDate: at("2027-03-12"), endDate: at("2027-03-13") },
    shop.as("caio"),
  );
  expect([answer.available, answer.conflicts]).toEqual([false, []]);
});

it("takes reservations over from the outside system, and lets them follow it without undoing what happened here", async () => {
  const search = (body: object) =>
    post<{ pedidoList: PedidoJson[]; total: number }>("/rentcar/integration/import/list", body);
  expect(await outcome(search({ reservationNumber: "HQ-7301" }))).toContain("SEM_INTEGRACAO");
  ana.records(IntegrationSchema).create({
    name: "HQ Rental",
    service: "hqrental",
    status: "INTEGRATION_STATUS_CONNECTED",
    activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
  });
  const found = (await search({ startDate: "2020-01-01", endDate: "2099-01-01" })).pedidoList;
  expect(found).toHaveLength(12);
  const bring = (reservationIds: unknown[]) =>
    post<ImportResponseJson>("/rentcar/integration/import", { reservationIds, forceUpdate: true });
  const ids = found.slice(0, 2).map(({ rentCar }) => rentCar!.hqRentalId);
  const [first, second] = (await bring(ids)).pedidoList!;
  expect([first!.valorTotal, first!.rentCar!.reservationNumber]).toEqual([found[0]!.valorTotal, "HQ-7301"]);
  await pay(first!.id, 200);
  await put(first!.id, { obs: "Quer cadeirinha" }, ["obs"]);
  // The reserved car broke down, and the renter gets another one.
  const { id: spare = "" } = ana.records(VehicleSchema).create({ model: "Ka", licensePlate: "HQX1A11", status: 1 });
  await put(first!.id, { rentCar: { vehicleId: spare } }, ["rentCar.vehicleId"]);
  const again = (await bring(ids)).pedidoList!;
  expect(again.map(({ id }) => id)).toEqual([first!.id, second!.id]);
  expect(again[0]).toMatchObject({
    valorTotal: first!.valorTotal! + first!.servicos![0]!.valorUnitario!,
    valorTotalPago: 200,
    obs: "Quer cadeirinha",
    rentCar: {
      vehicleId: spare,
      endDate: new Date(Date.parse(first!.rentCar!.endDate!) + 86_400_000).toISOString(),
    },
  });
  await post(`/rentcar/${second!.id}/cancel`, { reason: "Desistiu" });
  expect(await bring(ids)).toMatchObject({
    pedidoList: [{ id: first!.id }],
    failures: [{ reservationNumber: "HQ-7302" }],
  });
});

it("days that were charged keep their price, and a car leaves as it came back", async () => {
  const fleet = ana.records(VehicleSchema);
  const { id: vehicleId = "" } = fleet.create({
    make: "Fiat",
    model: "Toro",
    licensePlate: "TTT1T11",
    dailyRate: 240,
    odometer: 34_900,
    fuelLevel: "8/8",
    status: 1,
  });
  const first = await rent(vehicleId, at("2027-11-01"), at("2027-11-04"));
  const booked = await rent(vehicleId, at("2027-11-10"), at("2027-11-12"));
  await post(`/rentcar/${first.id}/rates`);
  await pay(first.id, 720);
  fleet.update(vehicleId, { ...fleet.get(vehicleId), dailyRate: 300 });
  await put(first.id, { rentCar: { endDate: at("2027-11-05") } }, ["rentCar.endDate"]);
  for (let time = 0; time < 2; time++)
    expect((await post(`/rentcar/${first.id}/rates`)).reservation).toMatchObject({ valorTotal: 1020, divida: 300 });
  await post(`/rentcar/${first.id}/complete`, { finalOdometer: 36_000, finalFuelLevel: "5/8" });
  expect((await read(booked.id)).rentCar).toMatchObject({ vehicleOdometer: 36_000, vehicleFuelLevel: "5/8" });
  // Its days were forgotten: the return asks for those that were used.
  const now = new Date();
  vi.setSystemTime(new Date(at("2027-11-11")));
  const { reservation } = await post(`/rentcar/${booked.id}/complete`, {
    finalOdometer: 36_300,
    chargesLateDays: true,
  });
  vi.setSystemTime(now);
  expect(reservation.valorTotal).toBe(300);
});

it("a car that was exchanged on the way leaves with its next renter as it came back", async () => {
  const now = new Date();
  const fleet = ana.records(VehicleSchema);
  const [one, other] = ["XCH1A11", "XCH2B22"].map((licensePlate) =>
    fleet.create({ model: "Uno", licensePlate, dailyRate: 100, odometer: 500, fuelLevel: "8/8", status: 1 }),
  );
  try {
    const rental = await rent(one!.id!, at("2027-12-10"), at("2027-12-14"));
    const next = await rent(one!.id!, at("2027-12-20"), at("2027-12-22"));
    vi.setSystemTime(new Date(at("2027-12-11")));
    const exchange = (formerOdometer: number) => {
      const rentCar = { vehicleId: other!.id, formerOdometer, formerFuelLevel: "4/8" };
      return put(rental.id, { rentCar }, ["rentCar.vehicleId", "rentCar.formerOdometer", "rentCar.formerFuelLevel"]);
    };
    expect(await outcome(exchange(499))).toContain("já tinha 500 km");
    expect((await exchange(730)).rentCar).toMatchObject({ vehicleId: other!.id, formerPlates: "XCH1A11" });
    expect((await read(rental.id)).rentCar!.formerOdometer).toBeFalsy();
    expect((await read(next.id)).rentCar).toMatchObject({ vehicleOdometer: 730, vehicleFuelLevel: "4/8" });
  } finally {
    vi.setSystemTime(now);
  }
});
