/*
 * Pins down rules of the campaign and segment services: how a status is read, how a page of sends
 * is asked for and cut, what an open campaign keeps, who may join a list and what goes out on
 * saving. Tests that need a service build their own, on the Pinia store that is made fresh before
 * each test, so no state passes from one to the next. Where a request would go out, `call` is
 * replaced by a mock, and the assertions read its last arguments or the service's record.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { createPinia, setActivePinia } from "pinia";
import { CampaignService } from "./CampaignService";
import { normalizeCampaignStatus } from "./constants";
import { criterionLabel, SegmentService } from "./SegmentService";

beforeEach(() => setActivePinia(createPinia()));

// Numbers, numeric text with spaces around it and full enum names are read. A short name such as
// "sending" gives 0, as do empty text, null and NaN.
it.each([
  [5, 5],
  [" 5 ", 5],
  ["CAMPAIGN_STATUS_SENDING", 3],
  ["", 0],
  ["sending", 0],
  [null, 0],
  [Number.NaN, 0],
])("reads the state %j as %j", (value, status) => {
  expect(normalizeCampaignStatus(value)).toBe(status);
});

// The row beyond the page is not shown; it only tells that there is a next page. A limit of 500 is
// cut to 100, so 101 are asked for; -3 is raised to 1, so 2; and 0 counts as not given and becomes
// 50, so 51.
it.each([
  [{ limit: 500 }, 101, 100, true],
  [{ limit: -3 }, 2, 1, true],
  [{ limit: 0 }, 51, 50, true],
])("asks for one send more than a page holds: %j", async (options, asked, shown, hasNextPage) => {
  const service = new CampaignService();
  // The mock returns as many rows as it is asked for, so the extra row is there in each case.
  const call = vi.spyOn(service, "call").mockImplementation((async (
    _: unknown,
    { filter }: { filter: { limit: number } },
  ) => ({
    campaignSendList: Array.from({ length: filter.limit }, () => ({ status: "CAMPAIGN_SEND_STATUS_OPENED" })),
  })) as never);
  const { items, ...answer } = await service.listCampaignSends("c", {
    ...options,
    metric: "sent",
    sentAtGte: new Date(),
  });
  // The date passed in is the present one, yet the request carries the epoch: for this metric the
  // given start does not narrow the list.
  expect([call.mock.lastCall![1], items.length, answer.hasNextPage]).toMatchObject([
    { sentAtGte: "1970-01-01T00:00:00Z", filter: { limit: asked } },
    shown,
    hasNextPage,
  ]);
  expect(items[0]).toMatchObject({ status: 4, statusLabel: "Aberto" });
});

it("keeps the history on view when a newer state of the open campaign comes without it", () => {
  const service = new CampaignService();
  service.setRecord(service.mapRecord({ id: "c", sendHistory: [{ stage: "sending" }] }));
  // The id is that of the open record, so its history is taken over. Another id gets an empty one.
  expect(service.mapRecord({ id: "c" }).sendHistory).toHaveLength(1);
  expect(service.mapRecord({ id: "d" })).toMatchObject({ sendHistory: [], trackOpens: false });
  // A campaign without an id is a new one and tracks opens by default; for a stored one a missing
  // flag means false.
  expect(service.mapRecord({}).trackOpens).toBe(true);
  expect(service.prepareRecord(service.record)).not.toHaveProperty("totalSent");
});

it("refuses who is on the list already, and counts who is still on it", () => {
  const service = new SegmentService("list");
  service.addContactFromPerson({ id: "1", name: "Ana", contacts: [{ email: "ana@x.example", phone: "31988887777" }] });
  const add = (person: object) => (service.addContactFromPerson(person) as { error?: string }).error;
  // The id is compared first, then the email without regard to case, then the phone as it is
  // written. The last person has the same digits as the first, but with punctuation, and is
  // therefore added.
  expect([
    add({ id: "1" }),
    add({ id: "2", email: "ANA@x.example" }),
    add({ id: "3", phone: "31988887777" }),
    add({ id: "4", phone: "(31) 98888-7777" }),
  ]).toEqual([
    "Contato já existe na lista",
    'Contato com email "ANA@x.example" já existe na lista',
    'Contato com telefone "31988887777" já existe na lista',
    undefined,
  ]);
  service.toggleSubscription("1");
  // Person 1 is already out, so one of the two contacts is active; `unsubscribeAll` returns how
  // many it changed, and none remain.
  expect([service.record.contactCount, service.unsubscribeAll(), service.record.contactCount]).toEqual([1, 1, 0]);
  expect(service.record.contacts!.map(({ unsubscribeReason }) => unsubscribeReason)).toEqual([
    "",
    "Desinscrição em massa pelo administrador",
  ]);
  // Subscribing again clears the date but leaves the reason in place.
  service.toggleSubscription("4");
  expect(service.record.contacts![1]).toMatchObject({
    status: "active",
    unsubscribedAt: "",
    unsubscribeReason: "Desinscrição em massa pelo administrador",
  });
});

it("saves only the contacts of a list that were changed here", async () => {
  const service = new SegmentService("list");
  const segment = {
    id: "l",
    kind: "list",
    name: "Natal",
    contacts: ["a", "b", "c"].map((id) => ({ id, name: id, status: "active" })),
  };
  service.setRecord(service.mapRecord(segment));
  const call = vi.spyOn(service, "call").mockResolvedValue({ segment } as never);
  service.toggleSubscription("a");
  service.record.contacts = service.record.contacts!.filter(({ id }) => id !== "b");
  service.addContactFromPerson({ id: "d", name: "d" });
  await service.crudUpdate();
  const { updateMask } = call.mock.lastCall![1] as { updateMask: { paths: string[] } };
  // Changed and added contacts come first, then the removed one. Contact "c" was not touched, so
  // the mask does not name it.
  expect(updateMask.paths.filter((path) => path.startsWith("contacts"))).toEqual([
    "contacts[a]",
    "contacts[d]",
    "contacts[b]",
  ]);
});

it("sends no criterion without a value, and no company", () => {
  const service = new SegmentService("segment");
  const criteria = [
    { field: "a", value: " " },
    { field: "b", value: 0 },
    { field: "", value: "x" },
    { module: "person", field: "c", value: "x", operator: "CONTAINS", filterOperator: "OR" },
  ];
  const sent = service.prepareRecord({
    ...service.record,
    criteria: criteria as never,
    contacts: [service.normalizeContact({ id: "1", company: "Bar" })],
  });
  // The match also compares the array's length, so the blank value, the 0 and the criterion
  // without a field must all be gone.
  expect(sent.criteria).toMatchObject([{ field: "c", operator: "CONTAINS", filterOperator: "OR", module: "person" }]);
  expect(sent.contacts[0]).not.toHaveProperty("company");
});

it("says a criterion in words", () => {
  expect(criterionLabel({ field: "c", label: "Cidade", operator: "CONTAINS", value: "Ouro" })).toBe(
    "Cidade contém Ouro",
  );
  // A label with "…" takes the value in that place, and the operator is not put into words.
  expect(criterionLabel({ field: "d", label: "Sem comprar há mais de … dias", operator: "GT", value: "90" })).toBe(
    "Sem comprar há mais de 90 dias",
  );
  expect(criterionLabel({ field: "d", value: "" })).toBe("");
});
