/*
 * Checks what the left-behind route tells about a user who also sells, takes appointments and is
 * paid a wage. The test builds a shop in which one user is tied to a person, and that person to a
 * customer, a resource and a monthly bill, then compares the texts of the answer.
 */
import "../../core/zone.ts";
import { expect, it } from "vitest";
import { EventSchema } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import { makeWholeCompanies } from "../../core/testCompanies.ts";

it("whoever removes a saleswoman reads of her customers, her appointments and her wage", async () => {
  const shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  const owner = shop.as("loja.admin");
  const { id: usuarioId = "" } = shop.system.users.create({ name: "Bia", orgs: { loja: memberOf("loja", "admin") } });
  const people = owner.records(PersonSchema);
  // `usuarioId` ties the person to the user. The customer, the resource and the bill below point
  // to this person, not to the user.
  const { id: personId = "" } = people.create({ name: "Bia", usuarioId, tags: [{ value: "salesman" }] });
  people.create({ name: "Rui", cliente: { vendedorId: personId } });
  const { id: resourceId } = owner.records(ResourceSchema).create({ name: "Bia", personId, scheduleId: "visitas" });
  // 86,400,000 ms is 24 hours, so the visit is still to come.
  const startTime = new Date(Date.now() + 86_400_000).toISOString();
  const visit = { title: "Visita", scheduleId: "visitas", startTime, endTime: startTime };
  owner.records(EventSchema).create({ ...visit, resources: [{ resourceId }] });
  // The same visit without a resource belongs to nobody. The expected text still says 1
  // appointment, so counting this one would fail the test.
  owner.records(EventSchema).create(visit);
  const contas = {
    descricao: "Salário",
    valor: 2400,
    vencimento: startTime,
    pessoaId: personId,
    periodicidade: "MENSAL",
  };
  await shop.call(owner, "POST", "/contas", { tipo: "pag", contas });
  const { left } = await shop.call<{ left: string[] }>(owner, "GET", `/users/${usuarioId}/left-behind`);
  // Sorting makes the order of the answer irrelevant; the expected texts stand in sorted order,
  // digits before letters.
  expect(left.toSorted()).toEqual([
    "1 cliente sem vendedor",
    "1 horário marcado; a agenda, que ainda marca horários",
    'a conta nº 1 ("Salário"), que continua se repetindo',
  ]);
  shop.close();
});
