/*
 * Tests authorized sales through the gateway's addresses, from their price and type to the
 * professional who serves them. One company, its admin and one agreement are made before the tests
 * and shared by them, and what a test stores stays for the next. The tests therefore depend on
 * their order in places: the list test needs an authorization made earlier. Requests go through
 * `call`, while people, schedules and events are mostly written straight into the records.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { DayOfWeekJson } from "#schema/agenda/common/common_pb.js";
import { EventSchema } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let shop: TestCompanies;
let ana: Context;
let agreement: string;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  // The service itself costs 100 and the agreement below charges 70 for it, so a total shows which
  // price was taken. The fixed id "visit" lets later rows refer to it.
  ana.records(ServicoSchema).create({ nome: "Consulta", valorUnitario: 100 }, "visit");
  agreement = (
    await call<{ partnership: { id: string } }>("POST", "/convenios", { partnership: { name: "Associação" } })
  ).partnership.id;
  await call("POST", "/convenios/servicos", {
    partnershipService: {
      partnershipId: agreement,
      serviceId: "visit",
      serviceName: "Consulta",
      amount: 70,
      commission: 40,
    },
  });
});
afterAll(() => shop.close());

/**
 * Acts as the admin, and expects an order in the answer unless the caller names another type.
 * `beforeAll` may use it although it stands further up, because its callback runs only after the
 * module has loaded.
 */
const call = <T = { pedido: PedidoJson }>(verb: string, path: string, body: object = {}) =>
  shop.call<T>(ana, verb, path, body);
/**
 * Sends the type "ped" on purpose: the first test expects TIPO_AUTHORIZATION all the same, so the
 * address decides the type and not the body.
 */
const make = async () =>
  (await call("POST", "/authorized-sales", { pedido: { tipo: "ped", partnership: { partnershipId: agreement } } }))
    .pedido;

it("costs what the agreement charges, closes when it pays all, and opens anew as a copy", async () => {
  const { id = "", tipo } = await make();
  expect(tipo).toBe("TIPO_AUTHORIZATION");
  const { pedido } = await call("POST", `/authorized-sales/${id}/servicos`, {
    serviceId: "1",
    service: { servicoId: "visit", quantidade: 1 },
  });
  // 70 is the agreement's price, not the service's 100. `precoManual` stays undefined because
  // nobody typed a price.
  expect([pedido.valorTotal, pedido.servicos![0].precoManual]).toEqual([70, undefined]);
  const discount = (descontoValor: number) =>
    call("PUT", `/authorized-sales/${id}`, {
      id,
      pedido: { descontoValor },
      updateMask: { paths: ["desconto_valor"] },
    });
  // A discount of 30 leaves 40 of the 70 to pay, so the order stays open. The next one sets the
  // discount to 70, which leaves nothing and closes it.
  expect((await discount(30)).pedido.situacao).toBe("PENDENTE");
  expect((await discount(70)).pedido.situacao).toBe("FECHADO");
  // The copy owes the full 70 again, so the discount that closed the first order is not carried
  // over.
  expect((await call("POST", `/authorized-sales/${id}/clone`)).pedido).toMatchObject({
    situacao: "PENDENTE",
    divida: 70,
  });
});

it("behind the address of authorizations and of quotes stand only documents of their type", async () => {
  const { pedido } = await call("POST", "/quotes", { pedido: {} });
  expect(pedido.tipo).toBe("orc");
  expect(await outcome(call("GET", `/authorized-sales/${pedido.id}`))).toMatch("NOT_FOUND");
  expect(await outcome(call("POST", "/authorized-sales/print", { ids: [pedido.id] }))).toMatch("NOT_FOUND");
  const { pedidoList = [] } = await call<{ pedidoList: PedidoJson[] }>("POST", "/authorized-sales/list", {
    types: ["orc"],
  });
  // Asking for "orc" must not widen the list beyond authorizations. Comparing sets also fails on
  // an empty list, so an authorization must exist by now.
  expect(new Set(pedidoList.map(({ tipo }) => tipo))).toEqual(new Set(["TIPO_AUTHORIZATION"]));
});

it("asks for the same fiscal notes behind every address", async () => {
  const { id = "" } = await make();
  const refusal = (path: string) => outcome(call("POST", path, { id, tipo: "nfse" }));
  // Compares the two outcomes with each other and not with a fixed text, so the wording may change
  // as long as both addresses answer alike.
  expect(await refusal("/authorized-sales/gera-nf")).toBe(await refusal("/pedidos/gera-nf"));
  const paper = (path: string) => outcome(call("GET", `${path}/${id}/dfe/danfe/nfse`));
  expect(await paper("/authorized-sales")).toBe(await paper("/pedidos"));
});

it("passes on no more than the agreement charges, and has each service once", async () => {
  const add = (row: object) =>
    outcome(
      call("POST", "/convenios/servicos", {
        partnershipService: { partnershipId: agreement, serviceName: "Retorno", ...row },
      }),
    );
  // The share of 11 exceeds the amount of 10.
  expect(await add({ serviceId: "a", amount: 10, commission: 11 })).toMatch(
    "O repasse de Retorno não pode ser maior que o valor",
  );
  // "visit" already has its row in this agreement from `beforeAll`, so a second one must fail,
  // whatever the message.
  expect(await add({ serviceId: "visit", amount: 10 })).not.toBe("done");
});

it("follows whoever serves, with price, share and appointment, unless somebody has typed the price", async () => {
  const person = (name: string) => ana.records(PersonSchema).create({ name, status: "PERSON_STATUS_ACTIVE" }).id!;
  const [otavio, helena] = [person("Otávio"), person("Helena")];
  const hours = ["MONDAY", "TUESDAY", "WEDNESDAY", "THURSDAY", "FRIDAY"].map((day) => ({
    dayOfWeek: `DAY_OF_WEEK_${day}` as DayOfWeekJson,
    startTime: "08:00",
    endTime: "18:00",
    active: true,
  }));
  const schedule = ana.records(ScheduleSchema).create({ name: "Clínica", active: true, availability: hours });
  const resource = (personId: string, name: string) =>
    ana.records(ResourceSchema).create({ name, personId, scheduleId: schedule.id }).id!;
  const [his, hers] = [resource(otavio, "Otávio"), resource(helena, "Helena")];
  const row = { partnershipId: agreement, prices: [{ serviceId: "visit", amount: 120, commission: 80 }] };
  ana.records(PartnershipProfessionalSchema).create({ ...row, personId: otavio, personName: "Otávio" });
  // `prices` stands after the spread and replaces the shared row: Otávio charges 120 and gets 80,
  // Helena charges 100 and gets 70.
  ana.records(PartnershipProfessionalSchema).create({
    ...row,
    personId: helena,
    personName: "Helena",
    prices: [{ serviceId: "visit", amount: 100, commission: 70 }],
  });
  // Each appointment lasts one hour, which is 3,600,000 milliseconds.
  const book = (startTime: string, resourceId: string) =>
    ana.records(EventSchema).create({
      title: "Consulta",
      startTime,
      endTime: new Date(Date.parse(startTime) + 3_600_000).toISOString(),
      status: "EVENT_STATUS_CONFIRMED",
      scheduleId: schedule.id,
      resources: [{ resourceId }],
    }).id!;
  const agendaEventId = book("2027-04-07T17:00:00Z", his);
  const partnership = { partnershipId: agreement, professionalId: otavio, professionalName: "Otávio" };
  const { id = "" } = (await call("POST", "/authorized-sales", { pedido: { partnership, agendaEventId } })).pedido;
  const add = (service: object) =>
    call("POST", `/authorized-sales/${id}/servicos`, {
      serviceId: newId(),
      service: { servicoId: "visit", ...service },
    });
  // The first row leaves the price to the agreement, and the second has 90 typed in. The totals
  // below depend on this difference.
  await add({ quantidade: 2 });
  await add({ quantidade: 1, valorUnitario: 90 });
  // The mask replaces `partnership` as a whole, so the current values are sent along with the
  // changed ones.
  const change = (next: object) =>
    call("PUT", `/authorized-sales/${id}`, {
      id,
      pedido: { partnership: { ...partnership, ...next } },
      updateMask: { paths: ["partnership"] },
    });
  const toHelena = { professionalId: helena, professionalName: "Helena" };
  // Helena's appointment from 17:30 to 18:30 UTC overlaps the order's, from 17:00 to 18:00, by
  // half an hour. The refusal names 14:00, the local time of the order's own appointment.
  const taken = book("2027-04-07T17:30:00Z", hers);
  expect(await outcome(change(toHelena))).toContain("Helena não está livre em 07/04/2027 às 14:00");
  // Frees Helena, so that the same change succeeds on the next try.
  ana.records(EventSchema).remove(taken);
  const { servicos = [], valorTotal } = (await change(toHelena)).pedido;
  // The total is 2 × 100 + 90 = 290. The typed 90 stays, but the share follows Helena on both
  // rows: 2 × 70 = 140 and 1 × 70 = 70.
  expect([valorTotal, ...servicos.map(({ valorUnitario, repasseValor }) => [valorUnitario, repasseValor])]).toEqual([
    290,
    [100, 140],
    [90, 70],
  ]);
  // The order's appointment has moved to Helena too.
  const { resources = [] } = ana.records(EventSchema).get(agendaEventId);
  expect(resources.map(({ resourceName }) => resourceName)).toEqual(["Helena"]);

  // Paid, it keeps its price; whoever stands in gets his share, also when he is chosen in the agenda.
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  await call("POST", `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 290 }] });
  // Read anew, because the change of professional has altered the event since it was booked.
  const event = ana.records(EventSchema).get(agendaEventId);
  await call("PUT", `/agenda/events/${agendaEventId}`, { event: { ...event, resources: [{ resourceId: his }] } });
  const { pedido: paid } = await call("GET", `/authorized-sales/${id}`);
  // At Otávio's price the total would be 2 × 120 + 90 = 330, but the paid order stays at 290. Only
  // the shares are reckoned again, as 2 × 80 = 160 and 1 × 80 = 80.
  expect([
    paid.situacao,
    paid.valorTotal,
    paid.partnership!.professionalName,
    ...paid.servicos!.map(({ repasseValor }) => repasseValor),
  ]).toEqual(["FECHADO", 290, "Otávio", 160, 80]);

  // This agreement has no services, so the order's "Consulta" has no price in it and the switch is
  // refused.
  const other = (await call<{ partnership: { id: string } }>("POST", "/convenios", { partnership: { name: "Outro" } }))
    .partnership.id;
  expect(await outcome(change({ partnershipId: other, partnershipName: "Outro" }))).toContain(
    'Outro não atende "Consulta"',
  );
});
