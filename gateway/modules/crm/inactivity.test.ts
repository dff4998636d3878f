import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { InactivityNoticeSchema, InactivityRuleSchema } from "#schema/inactivityrule/inactivityrule_pb.js";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { customersWithoutSale } from "../orders/shared/inactivity.ts";
import { orders } from "../orders/shared/orders.ts";

let shop: TestCompanies;
let ana: Context;
let findInactive: typeof import("./inactivity.rules.ts").findInactive;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ({ findInactive } = await import("./inactivity.rules.ts"));
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

const buy = (personId: string, daysAgo: number) =>
  orders(ana).create({
    tipo: "ped",
    situacao: "FECHADO",
    pessoa: { id: personId },
    dataHoraFechamento: `${addDays(today(), -daysAgo)}T15:00:00.000Z`,
  });

it("tells the staff once of all who stopped, and writes to each customer once, whatever rules there are", async () => {
  for (const name of ["Bia", "Rui", "Leo"]) {
    const contacts = [{ email: `${name}@x.example`.toLowerCase() }];
    ana.records(PersonSchema).create({ name, tags: [{ value: "customer" }], contacts }, name);
    buy(name, name === "Leo" ? 5 : 70);
  }
  const add = (name: string, diasSemComprar: number) =>
    ana.records(InactivityRuleSchema).create({
      name,
      diasSemComprar,
      avisaCliente: true,
      situacao: "SITUACAO_ATIVO",
      destinatario: "DESTINATARIO_TODOS",
    });
  add("Sumiram", 60);
  const told = () => inboxOf(ana, "loja.admin").map(({ title }) => title);
  const mails = () => ana.records(MessageSchema).count({ match: { channel: "CHANNEL_EMAIL" } });
  const clock = new Context(shop.store, { orgId: "loja" });
  await findInactive(clock);
  await findInactive(clock);
  expect([told(), mails()]).toEqual([["2 clientes pararam de comprar"], 2]);
  add("Um mês", 30);
  await findInactive(clock);
  expect([told().length, mails()]).toEqual([2, 2]);
  buy("Bia", 61);
  await findInactive(clock);
  expect([told().at(-1), mails()]).toEqual(["Bia está há 61 dias sem comprar", 3]);
  expect(
    ana
      .records(InactivityNoticeSchema)
      .list({ match: { personId: "Bia" } })
      .map(({ customerStatus }) => customerStatus)
      .toSorted(),
  ).toEqual(["earlier", "earlier", "sent", "sent"]);
});

it("writes once to an address, and to nobody who has just bought beside the rule's sales or under another record", async () => {
  const rules = ana.records(InactivityRuleSchema);
  for (const { id } of rules.list()) rules.remove(id!);
  for (const name of ["Duo1", "Duo2", "Eva1", "Eva2", "Gil"]) {
    const contacts = [{ email: `${name.replace(/\d/, "")}@y.example` }];
    ana.records(PersonSchema).create({ name, tags: [{ value: "customer" }], contacts }, name);
  }
  for (const [name, days] of [
    ["Duo1", 70],
    ["Duo2", 80],
    ["Eva1", 90],
    ["Eva2", 2],
    ["Gil", 2],
  ] as const)
    buy(name, days);
  const old = { tipo: "ped", situacao: "FECHADO", pessoa: { id: "Gil" }, vendedor: { id: "v" } };
  orders(ana).create({ ...old, dataHoraFechamento: `${addDays(today(), -90)}T15:00:00.000Z` });
  const more = { diasSemComprar: 60, avisaCliente: true };
  rules.create({ name: "Todos", ...more });
  const filtroVenda = { conditions: [{ fieldName: "vendedor.id", operator: "EQUALS", value: "v" } as const] };
  rules.create({ name: "De um vendedor", ...more, filtroVenda });
  await findInactive(new Context(shop.store, { orgId: "loja" }));
  const states = ana.records(InactivityNoticeSchema).list({ match: { personId: ["Duo1", "Duo2", "Eva1", "Gil"] } });
  expect(states.map(({ personName, customerStatus }) => `${personName} ${customerStatus}`).toSorted()).toEqual([
    "Duo1 earlier",
    "Duo2 sent",
    "Eva1 bought",
    "Gil bought",
  ]);
});

it("misses nobody who waits for his order, or whose contract runs", async () => {
  const names = ["Nara", "Otto", "Pia"];
  for (const name of names) {
    ana.records(PersonSchema).create({ name, tags: [{ value: "customer" }] }, name);
    buy(name, 400);
  }
  orders(ana).create({ tipo: "os", situacao: "PENDENTE", pessoa: { id: "Nara" } });
  const contract = { recurrenceDueDate: `${addDays(today(), 30)}T03:00:00.000Z` };
  orders(ana).create({ tipo: "TIPO_CONTRACT", situacao: "FECHADO", pessoa: { id: "Otto" }, contract });
  const found = await customersWithoutSale(ana, { diasSemComprar: 300 });
  expect(found.map(({ pessoaId }) => pessoaId)).toEqual(["Pia"]);
});
