/*
 * Runs the agreement rules against one test company, partly through its HTTP routes and partly by
 * writing records directly. The company is created once and shared, so rows from one test remain
 * for the next. Each test therefore counts or changes rows under agreement ids chosen to keep its
 * numbers its own: the first two both use "a", but one counts contacts and the other
 * professionals. Within a test the order of calls matters, because later expectations build on
 * values stored earlier.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipContactSchema, type ListResponseJson } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import {
  PartnershipProfessionalSchema,
  type ListResponseJson as ProfessionalsJson,
} from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let shops: TestCompanies;
let staff: Context;
// `staff` depends on `shops`, so the company must be ready before the user is taken from it.
beforeAll(async () => {
  shops = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  staff = shops.as("loja.admin");
});
afterAll(() => shops.close());

it("hands out every holder to those who choose among all, and every one that is named", async () => {
  // 1100 rows exceed the page size of 1000 that asks for everything, so a cap left in place would
  // show in the count.
  const ids = staff.transaction(() =>
    Array.from(
      { length: 1100 },
      (_, index) =>
        staff
          .records(PartnershipContactSchema)
          .create({ partnershipId: "a", personId: `p${index}`, personName: `Pessoa ${index}` }).id!,
    ),
  );
  // Returns only the number of rows; a response without the list counts as 0.
  const list = async (request: object) =>
    (
      (
        await shops.call<ListResponseJson>(staff, "POST", "/convenios/contatos/list", {
          partnershipId: "a",
          ...request,
        })
      ).partnershipContactList ?? []
    ).length;
  // The filter's own limit of 1000 is replaced too, otherwise 1000 rows would come back.
  expect(await list({ pageSize: 1000, filter: { limit: 1000 } })).toBe(1100);
  expect(await list({ pageSize: 20, filter: { limit: 20 }, ids: ids.slice(0, 30) })).toBe(30);
  // With no ids and a small page size the limit of 20 holds.
  expect(await list({ pageSize: 20, filter: { limit: 20 } })).toBe(20);
});

it("keeps what is passed on within the price, also where a professional has but one of the two", async () => {
  // `outcome` gives "done" for a call that succeeds and the error text for one that is refused, so
  // both can be compared as strings.
  const service = (amount: number, commission: number) =>
    outcome(
      shops.call(staff, "POST", "/convenios/servicos", {
        partnershipService: { partnershipId: "a", serviceId: "exame", serviceName: "Exame", amount, commission },
      }),
    );
  expect(await service(120, 130)).toContain("O repasse de Exame não pode ser maior que o valor.");
  // This agreed price of 120 with a share of 60 is what the professionals below fall back on.
  expect(await service(120, 60)).toBe("done");
  // The random `personId` makes each call a different person.
  const professional = (price: object) =>
    outcome(
      shops.call(staff, "POST", "/convenios/profissionais", {
        partnershipProfessional: {
          partnershipId: "a",
          personId: `m${Math.random()}`,
          prices: [{ serviceId: "exame", serviceName: "Exame", ...price }],
        },
      }),
    );
  // The missing share comes from the agreement, and 60 is more than 50.
  expect(await professional({ amount: 50 })).toContain("maior que o valor");
  // Here the price is the missing one, and 121 is more than the agreed 120.
  expect(await professional({ commission: 121 })).toContain("maior que o valor");
  expect(await professional({ amount: 100 })).toBe("done");
  // An own price of 0 is kept, and the share is not compared with it.
  expect(await professional({ amount: 0 })).toBe("done");

  // Written directly as inactive, to give the situation filter something to separate.
  staff.records(PartnershipProfessionalSchema).create({ partnershipId: "a", personId: "x", inactive: true });
  const count = async (situation?: string) =>
    (
      (
        await shops.call<ProfessionalsJson>(staff, "POST", "/convenios/profissionais/list", {
          partnershipId: "a",
          situation,
        })
      ).partnershipProfessionalList ?? []
    ).length;
  // Two professionals were accepted above and one is inactive; the refused ones left no rows.
  expect([await count(), await count("active"), await count("inactive")]).toEqual([3, 2, 1]);
});

it("keeps the price that one person changes while another changes the share", async () => {
  const { id } = staff
    .records(PartnershipServiceSchema)
    .create({ partnershipId: "b", serviceId: "exame", serviceName: "Exame", amount: 120, commission: 60 });
  // Each request carries the whole form with the original 120 and 60, as from a page opened before
  // the other change. Only the field named in `updateMask` is meant to be stored.
  const change = (field: "amount" | "commission", value: number) =>
    outcome(
      shops.call(staff, "PUT", "/convenios/servicos", {
        id,
        partnershipService: {
          id,
          partnershipId: "b",
          serviceId: "exame",
          serviceName: "Exame",
          amount: 120,
          commission: 60,
          [field]: value,
        },
        updateMask: { paths: [field] },
      }),
    );
  expect(await change("amount", 80)).toBe("done");
  // The form still says 120, but the stored price is 80, so a share of 100 is refused.
  expect(await change("commission", 100)).toContain("maior que o valor");
  expect(await change("commission", 70)).toBe("done");
  // The price stays 80, although the last request also carried 120.
  expect(staff.records(PartnershipServiceSchema).get(id!)).toMatchObject({ amount: 80, commission: 70 });

  // One professional has a share of his own, and takes the price from the agreement.
  staff.records(PartnershipProfessionalSchema).create({
    partnershipId: "b",
    personId: "m",
    personName: "Davi",
    prices: [{ serviceId: "exame", serviceName: "Exame", commission: 78 }],
  });
  // 75 covers the agreed share of 70 but not Davi's own 78, so the message names him.
  expect(await change("amount", 75)).toContain("O repasse de Exame a Davi não pode ser maior que o valor.");
  expect(await change("amount", 90)).toBe("done");
});

it("knows its people by their new names, has its lists again when it is restored, and takes them along when it goes for good", async () => {
  const { partnership } = await shops.call<{ partnership: { id: string } }>(staff, "POST", "/convenios", {
    partnership: { name: "Clínica" },
  });
  const holders = staff.records(PartnershipContactSchema);
  holders.create({ partnershipId: partnership.id, personId: "ana", personName: "Ana" });
  // Counts anew at each call, so the same function serves after the restoration and after the
  // final deletion.
  const count = () => holders.count({ match: { partnershipId: partnership.id } });
  const person = staff.records(PersonSchema).create({ name: "Lia Prado" });
  const { id } = holders.create({ partnershipId: "c", personId: person.id, personName: "Lia Prado" });
  // The holder's row is not touched here; its `personName` changes because the name rule follows
  // the update of the person.
  staff.records(PersonSchema).update(person.id!, { ...person, name: "Lia Prado Reis" });
  expect(holders.get(id!).personName).toBe("Lia Prado Reis");
  const payer = { partnershipId: partnership.id, personId: "rui", personName: "Rui", contractId: "1" };
  const { id: payerId } = holders.create(payer);
  // The deletion is refused while Rui, who has a `contractId`, is among the holders. Once he is
  // removed it goes through, although Ana is still there.
  expect(await outcome(shops.call(staff, "DELETE", `/convenios/${partnership.id}`))).toContain('o titular "Rui"');
  holders.remove(payerId!);
  await shops.call(staff, "DELETE", `/convenios/${partnership.id}`);
  staff.records(PartnershipSchema).restore(partnership.id);
  // Ana's row outlived the soft delete, so the restored agreement has its one holder again.
  expect(count()).toBe(1);
  // `hard` makes the rule remove the holders as well, which brings the count to 0.
  await shops.call(staff, "DELETE", `/convenios/${partnership.id}`, { hard: true });
  expect(count()).toBe(0);
});
