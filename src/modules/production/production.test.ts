// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import type { EstimateResponseJson } from "#schema/productionorder/productionorder_pb.js";
import { useAlertStore } from "@/core/stores/alert";
import { TagService } from "@/core/tags/TagService";
import { ProductionCostService } from "./ProductionCostService";
import { saleRows } from "./saleRows";
import { ProductionOrderService } from "./shared/ProductionOrderService";
import { useProductionForm } from "./useProductionForm";
import { deliveryText } from "./words";

/**
 * Requests in the order they were made, as the fake transport below records them.
 */
let sent: { path: string; body: Record<string, unknown> }[];
/**
 * Functions by path rather than plain values, so that an answer may also be a promise which the
 * test settles later.
 */
let answers: Record<string, () => unknown>;
let service: ProductionOrderService;
let costs: ProductionCostService;

// Set on the prototype before any service is built, so each instance sees this one tag.
vi.spyOn(TagService.prototype, "listActiveByType").mockResolvedValue([{ name: "URGENTE" }]);

beforeEach(() => {
  setActivePinia(createPinia());
  [sent, answers] = [[], {}];
  service = new ProductionOrderService();
  costs = new ProductionCostService();
  for (const one of [service, costs]) {
    // Only the transport is replaced: the services still build their own paths and bodies. A path
    // without an answer gets an empty object.
    one._executeRequest = vi.fn(async (path: string, _verb: string, body: unknown) => {
      sent.push({ path, body: body as Record<string, unknown> });
      return { data: (await answers[path]?.()) ?? {} } as never;
    });
  }
});

it("sends numbers and dates, and nothing that only the server counts", () => {
  const typed = {
    ...service.getModel(),
    plannedQuantity: "muito" as unknown as number,
    expectedDate: "",
    statusLabel: "x",
    extraCosts: [{ id: "1", value: "2.5" as unknown as number }],
    inputs: undefined,
  };
  // "muito" is no number and becomes 0, the text "2.5" becomes 2.5, and missing inputs become an
  // empty list. The empty date is left out altogether.
  const order = service.sanitizeRecord(typed);
  for (const name of ["number", "statusLabel", "pedidos", "demands", "entries", "expectedDate"])
    expect(order).not.toHaveProperty(name);
  expect(order).toMatchObject({ plannedQuantity: 0, saleOrderNumber: 0, extraCosts: [{ value: 2.5 }], inputs: [] });
  // The record being typed must not change under the person's hands: sanitizing works on a copy.
  expect(typed.plannedQuantity).toBe("muito");
});

it("asks the list for the chosen filters only", async () => {
  const tags = service.findFilters!.find(({ name }) => name === "tags")!;
  // The tag options arrive asynchronously, so the test waits for them before it uses the filter.
  await vi.waitFor(() => expect(tags.options).toMatchObject([{ text: "Todas" }, { value: "URGENTE" }]));
  // Zero and empty texts count as not chosen and are dropped; the tag goes out in capitals and
  // "12" as a number.
  expect(service.listRequest({ number: 0, onlyLate: "", status: "", tags: "urgente", saleOrderNumber: "12" })).toEqual({
    filter: {},
    tags: ["URGENTE"],
    saleOrderNumber: 12,
  });
  // With conditions given, the number is not sent a second time as a filter of its own.
  const conditions = [{ fieldName: "number", operator: "GTE", value: "5" }];
  expect(service.listRequest({ number: "5", conditions })).toEqual({ filter: { conditions } });
  // Empty arrays, unlike empty texts, are kept in the request.
  expect(service.listRequest({ onlyLate: "true", tags: [], saleOrderIds: [], main: "geleia" })).toEqual({
    filter: { main: "geleia" },
    onlyLate: true,
    tags: [],
    saleOrderIds: [],
  });
});

it("posts quick production and entries in full", async () => {
  await service.quickProduction({
    productId: "p",
    quantity: 3,
    otherCost: 0,
    inputs: [{ productId: "i", productName: "I", requiredQuantity: 2, unitCost: 9 }],
  });
  await service.quickProduction({ productId: "p", quantity: 3, otherCost: 12.5 });
  await service.addEntry("1", { goodQuantity: 2, allocations: [] });
  // The filter keeps the order of sending, so the three bodies match the three calls above.
  const [plain, costly, entry] = sent.filter(({ path }) => path.startsWith("/production/")).map(({ body }) => body);
  expect(plain).toMatchObject({
    quantity: 3,
    lostQuantity: 0,
    batchCode: "",
    inputs: [{ productId: "i", productName: "I", requiredQuantity: 2 }],
  });
  // An other cost of 0 makes no extra cost, while 12.5 makes one line.
  expect(plain).not.toHaveProperty("extraCosts");
  expect(costly).toMatchObject({ inputs: [], extraCosts: [{ description: "OUTROS CUSTOS", value: 12.5 }] });
  expect(entry).not.toHaveProperty("allocations");
});

const jam = { id: "jam", nome: "Geleia", un: "UN", codigoProduto: "7", composto: true, composicaoFixa: true };
/**
 * Each input takes 0.5 per unit at a cost of 8; the tests below work out their totals from these.
 */
const estimated = (...productIds: string[]): EstimateResponseJson => ({
  inputs: productIds.map((productId) => ({ productId, quantityPerUnit: 0.5, unitCost: 8 })),
  maxQuantity: 3,
});

it("takes the recipe's inputs, and keeps the losses that were typed", async () => {
  const form = useProductionForm(service, costs);
  service.record.plannedQuantity = 20;
  answers["/production/estimate"] = () => estimated("fruit", "sugar");
  await form.chooseProduct(jam);
  // 20 units × 0.5 = 10 of each input, 10 × 8 = 80 each, and two inputs make 160.
  expect(service.record).toMatchObject({
    productName: "Geleia",
    productUnit: "UN",
    inputs: [{ totalQuantity: 10, totalCost: 80 }, {}],
    plannedTotalCost: 160,
  });
  // Ten per cent of loss on 10 gives 11. Fruit keeps its loss because it is in the new estimate
  // too; glass is new and starts at 0, and sugar disappears.
  service.record.inputs![0].lossPercent = 10;
  answers["/production/estimate"] = () => estimated("fruit", "glass");
  await form.refreshInputs();
  expect(service.record.inputs).toMatchObject([
    { productId: "fruit", lossPercent: 10, totalQuantity: 11 },
    { productId: "glass", lossPercent: 0 },
  ]);
  // What is no recipe keeps its name, and nothing of the product before.
  await form.chooseProduct({ id: "bread", nome: "Pão" });
  // Bread is not marked as composed: the inputs of the jam are emptied and the person is told why.
  expect(service.record).toMatchObject({ productName: "Pão", inputs: [] });
  expect(useAlertStore().message).toContain("Só é possível produzir produtos compostos");
});

it("drops the estimate of a product or an order that is no longer there", async () => {
  const form = useProductionForm(service, costs);
  service.setRecord({ ...service.getModel(), id: "1", plannedQuantity: 2 });
  let answer = (_: EstimateResponseJson) => {};
  // Holds the answer back until the test calls `answer`, to let the record change in between.
  answers["/production/estimate"] = () => new Promise<EstimateResponseJson>((resolve) => (answer = resolve));
  const late = form.chooseProduct(jam);
  // Until the request is out, `answer` is still the empty function, and calling it would settle
  // nothing.
  await vi.waitFor(() => expect(sent.some(({ path }) => path === "/production/estimate")).toBe(true));
  service.setRecord({ ...service.getModel(), id: "2" });
  answer(estimated("fruit"));
  await late;
  // The late estimate was asked for order 1, so order 2 must not receive its inputs.
  expect(service.record).toMatchObject({ id: "2", inputs: [] });
});

it("lets costs join by themselves, and each of them once", async () => {
  const form = useProductionForm(service, costs);
  const label = { name: "Rótulo", value: 0.25, type: "PER_UNIT" };
  answers["/production/costs/list"] = () => ({
    productionCostList: [label, { name: "Frio", value: 9, categoryIds: ["gelados"] }],
  });
  answers["/production/estimate"] = () => estimated("fruit");
  await form.chooseProduct(jam);
  // "Frio" is meant for the category "gelados", which the jam lacks, so only the label joins. No
  // quantity is planned yet, which makes its value 0.
  expect(service.record.extraCosts).toMatchObject([{ description: "Rótulo", value: 0 }]);
  service.record.plannedQuantity = 20;
  await form.changeQuantity();
  // 20 units × 0.25 = 5, on the same line and not on a second one.
  expect(service.record.extraCosts).toMatchObject([{ value: 5 }]);
  form.addCost(label);
  expect(useAlertStore().message).toBe("Rótulo já está na lista de custos extras desta ordem.");
  service.record.plannedQuantity = 4;
  form.addCost({ name: "Mão", value: 2.5, type: "PER_UNIT" });
  form.addCost({ name: "Energia", value: 30, type: "FIXED" });
  form.addCost({ value: 3 });
  // For 4 units: 0.25 × 4 = 1, 2.5 × 4 = 10, and the fixed 30 as it is. The cost without a name
  // was not added.
  expect(service.record.extraCosts?.map(({ value }) => value)).toEqual([1, 10, 30]);
  // A value that was typed stays, whatever the quantity; the others follow, also in a copy.
  form.changeCost(service.record.extraCosts![1]!.id, 7);
  service.record.plannedQuantity = 600;
  await form.changeQuantity();
  // For 600 units the label follows to 150; the typed 7 stays where 2.5 × 600 would give 1500, and
  // the fixed cost remains 30.
  expect(service.record.extraCosts?.map(({ value }) => value)).toEqual([150, 7, 30]);
});

it("shows a sale what is made for it", () => {
  // More was fulfilled than demanded, so what is missing shows as 0 and not as a negative number.
  const demand = { saleOrderId: "s", quantity: 1.23456, fulfilledQuantity: 2 };
  const orders = [
    { number: "12", status: "PENDING", demands: [demand, { ...demand, saleOrderId: "other" }] },
    { number: "9", status: "FINISHED", expectedDate: "2030-01-05T12:00:00Z", demands: [{ ...demand, quantity: 5 }] },
  ];
  // Order 9 comes before 12, which sorting the numbers as text would reverse. It lacks 5 − 2 = 3,
  // and the demand of the other sale makes no row.
  expect(saleRows(orders, "s", service.getStatusLabel)).toMatchObject([
    { ordem: "9", situacao: "Finalizada", falta: "3", previsao: "05/01/2030" },
    { ordem: "12", situacao: "Pendente", demandado: "1,2346", falta: "0", previsao: "" },
  ]);
});

it("says for which products a cost is", () => {
  const [all, some] = costs.mapListFields([
    { name: "Energia" },
    { name: "Frio", categoryNames: ["Sorvetes", "Polpas"], tagNames: ["GELADO"], type: "OTHER", applyByDefault: true },
  ]);
  // Without type, categories or tags the labels fall back to "-" and to all products.
  expect(all).toMatchObject({ tipoLabel: "-", padraoLabel: "Não", perfilLabel: "Todos os produtos" });
  // An unknown type is shown by its code; category names come before tag names.
  expect(some).toMatchObject({ tipoLabel: "OTHER", padraoLabel: "Sim", perfilLabel: "Sorvetes, Polpas, GELADO" });
});

it("a delivery is told with its hour where one was promised, and on its own day in Manaus too", () => {
  const usual = process.env.TZ;
  process.env.TZ = "America/Manaus";
  // 03:00 UTC is still 23:00 of the day before in Manaus, yet it must read as 2 January without an
  // hour. 18:30 UTC is told in local time, as 14:30.
  const told = ["2027-01-02T03:00:00.000Z", "2027-01-02T18:30:00.000Z", undefined].map(deliveryText);
  process.env.TZ = usual;
  expect(told).toEqual(["02/01/2027", "02/01/2027 14:30", ""]);
});
