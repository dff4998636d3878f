import { beforeEach, expect, it, vi } from "vitest";
import {
  PartnershipContactService,
  PartnershipServiceLookupService,
  PartnershipServiceService,
} from "./agreementLists";

const rows = [
  { id: "r1", serviceId: "s1", serviceName: "Consulta", amount: 120 },
  { id: "r2", serviceId: "s2", serviceName: "Exame", inactive: true },
];
const sent: { path: string; body: object }[] = [];
beforeEach(() => {
  sent.length = 0;
  for (const service of [PartnershipContactService, PartnershipServiceService]) {
    vi.spyOn(service.prototype, "_executeRequest").mockImplementation((async (...given: unknown[]) => {
      const [, path, body] = given as [string, string, { filter?: { conditions?: { value: string }[] } }];
      sent.push({ path, body });
      const wanted = body.filter?.conditions?.[0]?.value;
      const found = rows.filter(({ inactive = false }) => !wanted || String(inactive) === wanted);
      return { data: { partnershipServiceList: found, partnershipContactList: [] } };
    }) as never);
  }
});

it("asks nothing before it knows the agreement, and then for its first twenty rows", async () => {
  const holders = new PartnershipContactService();
  expect([await holders.crudList(), sent.length]).toEqual([[], 0]);
  holders.partnershipId = "a";
  await holders.crudList({ main: "ana" });
  await holders.crudListByIds(["1"]);
  expect(sent.map(({ body }) => JSON.stringify(body)).join()).toContain('"pageSize":20');
  expect(sent).toHaveLength(2);
});

it("offers the services in use as items at the agreement's price, once each", async () => {
  const lookup = new PartnershipServiceLookupService();
  lookup.partnershipId = "a";
  const item = {
    id: "s1",
    partnershipServiceRowId: "r1",
    nome: "Consulta",
    valorUnitario: 120,
    un: "UN",
    serviceName: "Consulta",
  };
  expect(await lookup.crudList()).toEqual([expect.objectContaining(item)]);
  expect(await lookup.crudListByIds(["r1", "r2"])).toEqual([expect.objectContaining(item), expect.anything()]);
  expect(await lookup.crudList({ situacao: "all" })).toHaveLength(2);
  expect(await lookup.crudList({ conditions: [{ fieldName: "situacao", value: "inactive" }] })).toMatchObject([
    { id: "s2", valorUnitario: 0 },
  ]);
});
