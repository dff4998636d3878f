// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { PurchaseOrderJson } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { BaseService } from "@/core/services/BaseService";
import { PurchaseOrderService } from "./PurchaseOrderService";
import { QuotationService } from "./QuotationService";

/**
 * Every request of the four patched services in order of sending, whichever of them sent it.
 */
let sent: { verb: string; path: string; body: Record<string, unknown> }[];
/**
 * Answers still to be given, first in, first out. They are functions, so each is built only when
 * its request is made; once the queue is empty, requests get `{}`.
 */
let answers: (() => unknown)[];
let orders: PurchaseOrderService;
let quotations: QuotationService;

beforeEach(() => {
  setActivePinia(createPinia());
  // The fake reads both variables at each call and doesn't hold on to these arrays, so a test may
  // simply assign a new `answers`.
  [sent, answers] = [[], []];
  orders = new PurchaseOrderService();
  quotations = new QuotationService();
  // Replaces the request method on the instance itself. The item schemas need it as well, because
  // they send requests of their own.
  const play = (service: Pick<BaseService, "_executeRequest">) => {
    service._executeRequest = vi.fn(async (path: string, verb: string, body: unknown) => {
      sent.push({ verb, path, body: body as Record<string, unknown> });
      return { data: (await answers.shift()?.()) ?? {} } as never;
    });
  };
  for (const service of [orders, orders.itemsSchema, quotations, quotations.itemsSchema]) play(service);
});

// An empty discount becomes 0, while an empty number or a date that can't be read is left out
// altogether. A valid date passes unchanged.
it("sends orders without empty numbers and dates, and with every amount", () => {
  const sentOrder = orders.sanitizeRecord({
    ...orders.getModel(),
    number: "",
    discountAmount: "" as unknown as number,
    issueDate: "never",
    expectedDeliveryDate: "2026-01-05T03:00:00.000Z",
  });
  for (const name of ["number", "quotationNumber", "issueDate", "createdAt", "updatedAt"])
    expect(sentOrder).not.toHaveProperty(name);
  expect(sentOrder).toMatchObject({
    discountAmount: 0,
    totalAmount: 0,
    expectedDeliveryDate: "2026-01-05T03:00:00.000Z",
  });
});

it("asks the list for the chosen filters only", async () => {
  // Only the first list has an answer waiting. The second gets `{}`, which has to come out as an
  // empty list and not as undefined.
  answers = [() => ({ purchaseOrderList: [{ id: "1" }] })];
  expect(
    await orders.crudList({
      main: "",
      limit: 0,
      conditions: [],
      status: "PURCHASE_ORDER_STATUS_DRAFT",
      vendorId: "v",
      issueDateGte: new Date(1_700_000_000_900),
    }),
  ).toEqual([{ id: "1" }]);
  expect(await orders.crudList({ status: "", main: "7" })).toEqual([]);
  // Several statuses come as one text with commas and leave as an array; a single one becomes an
  // array of one.
  await orders.crudList({ status: "PURCHASE_ORDER_STATUS_ISSUED,PURCHASE_ORDER_STATUS_PARTIAL" });
  await quotations.crudList({ status: "QUOTATION_STATUS_DRAFT,QUOTATION_STATUS_REQUESTED" });
  // `pop` takes the latest request first: this is the quotations' list, the next one the orders'.
  // Both are then gone from `sent`, so that the comparison below sees just the first two.
  expect(sent.pop()!.body).not.toHaveProperty("status");
  expect(sent.pop()!.body).toMatchObject({
    statuses: ["PURCHASE_ORDER_STATUS_ISSUED", "PURCHASE_ORDER_STATUS_PARTIAL"],
  });
  // An empty main text, a limit of 0 and an empty status are not sent. The date goes out in whole
  // seconds: 1,700,000,000,900 ms become 1,700,000,000.
  expect(sent.map(({ path, body }) => [path, body])).toEqual([
    [
      "/purchase-orders/list",
      {
        filter: { conditions: [] },
        statuses: ["PURCHASE_ORDER_STATUS_DRAFT"],
        vendorId: "v",
        issueDateGte: { seconds: 1_700_000_000 },
      },
    ],
    ["/purchase-orders/list", { filter: { main: "7" } }],
  ]);
});

it.each<[string, PurchaseOrderJson, string | null]>([
  [
    "another supplier takes the address and e-mail of the one before away",
    { vendorId: "other", vendorEmail: "other@x.example" },
    null,
  ],
  ["the same one keeps what was typed", { vendorId: "v", vendorEmail: "typed@x.example" }, "typed@x.example"],
])("%s", async (_, before, vendorEmail) => {
  // Only the supplier's id before the choice differs in kind between the cases: "other" is
  // replaced by "v", or "v" is chosen once more.
  orders.setRecord({ ...orders.getModel(), id: "1", ...before });
  // This supplier has no contacts and so brings no e-mail. Whatever stands in the field afterwards
  // was either kept or cleared by the change of supplier.
  await orders.setVendor({ id: "v", name: "Vidros Sul", cpfCnpj: "12345678000195", address: [], contacts: [] });
  expect(orders.record).toMatchObject({ vendorId: "v", vendorName: "Vidros Sul", vendorEmail });
  // An order that has an id is stored as soon as its supplier is chosen, without a separate save.
  expect(sent[0]).toMatchObject({ verb: "PUT", path: "/purchase-orders/1" });
});

it("takes a supplier away who was cleared, so that the order isn't issued to him", async () => {
  orders.setRecord({
    ...orders.getModel(),
    id: "1",
    vendorId: "v",
    vendorName: "Vidros Sul",
    vendorEmail: "v@x.example",
  });
  await orders.setVendor(null);
  // The members must be sent as null: one that is merely absent wouldn't tell the server to empty
  // it.
  expect(sent[0]!.body).toMatchObject({ purchaseOrder: { vendorId: null, vendorName: null, vendorEmail: null } });
});

it("writes names from outside as text", () => {
  const cell = (vendorTaxId?: string) => orders.styleCell("vendorName", { vendorName: "<b>A&B</b>", vendorTaxId });
  expect(cell("12345678901")).toContain("&lt;b&gt;A&amp;B&lt;/b&gt;");
  // Eleven digits are labelled CPF and twelve already CNPJ; without a tax id there is no label, so
  // the pattern finds nothing and the result is undefined.
  expect(
    [cell("12345678901"), cell("123456789012"), cell()].map((html) => /CPF|CNPJ/.exec(html as string)?.[0]),
  ).toEqual(["CPF", "CNPJ", undefined]);
});

it("adds and changes items under what was typed into the header", async () => {
  quotations.setRecord({ id: "q", title: "Cozinha", items: [{ id: "1" }] });
  // Typed but not saved. The answers below still carry the old "Cozinha", so the title at the end
  // shows whether they overwrite it.
  quotations.record.title = "Cozinha nova";
  const items = quotations.itemsSchema;
  // Like the server's answer to a saved item: the whole quotation, in which the new item has got
  // its id "2".
  const stored = (quantity: number) => () => ({
    quotation: { id: "q", title: "Cozinha", items: [{ id: "1" }, { id: "2", quantity }] },
  });
  answers = [stored(3), stored(5)];
  items.newRecord();
  Object.assign(items.record, { productId: "p", quantity: 3 });
  await items.save();
  expect(items.record).toMatchObject({ id: "2", quantity: 3 });
  // Saved a second time, the item has an id, so it goes out as PUT to its own path and no longer
  // as POST.
  items.record.quantity = 5;
  await items.save();
  expect(sent.map(({ verb, path }) => `${verb} ${path}`)).toEqual([
    "POST /quotations/q/items",
    "PUT /quotations/q/items/2",
  ]);
  // A colleague may have changed the rest of the item.
  expect(sent[1]!.body.item).toEqual({ id: "2", quantity: 5 });
  expect(quotations.record).toMatchObject({ title: "Cozinha nova", items: [{ id: "1" }, { id: "2", quantity: 5 }] });
  // The answer to the deletion lists only what is left; the item's record is emptied and the
  // quotation takes over that list.
  answers = [() => ({ quotation: { id: "q", items: [{ id: "1" }] } })];
  await items.crudDelete();
  expect(items.record.id).toBeNull();
  expect(quotations.record.items).toEqual([{ id: "1" }]);
});

it("takes the quotation's own list of orders when a generation answers none", async () => {
  quotations.setRecord({ id: "q" });
  // Neither answer has a `purchaseOrders` of its own. The first falls back on the quotation's
  // `generatedOrders`; the second has none there either and must give an empty list.
  answers = [
    () => ({ quotation: { id: "q", generatedOrders: [{ orderNumber: "7" }] }, purchaseOrderNumber: "7" }),
    () => ({ quotation: { id: "q" } }),
  ];
  expect(await quotations.generatePurchaseOrder()).toMatchObject({
    purchaseOrderNumber: "7",
    purchaseOrders: [{ orderNumber: "7" }],
  });
  expect((await quotations.generatePurchaseOrder("q", "p")).purchaseOrders).toEqual([]);
  // Called without arguments, the generation takes the id of the loaded quotation.
  expect(sent[0]).toMatchObject({ path: "/quotations/q/generate-purchase-order", body: { id: "q" } });
});
