/*
 * Checks the store administration's small rules, mostly pure functions, plus the timed slug check
 * and the dashboard's period query. The expected values are written out in full, so a change of
 * wording, markup or order in the code makes a test fail. Fake timers are on for each test, though
 * only the slug check waits on them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope } from "vue";
import { EcommerceDashboardService } from "../dashboard/EcommerceDashboardService";
import { newStore } from "../shared/model";
import { nextSlug, slugFault, slugFrom } from "../shared/slug";
import { applyStoreTemplate, storeTemplates } from "../shared/templates";
import { analyticsOptions } from "./analyticsOptions";
import { deliveryMethodLabel, deliveryRows } from "../../orders/shared/deliveryRows";
import { itemChips } from "./cartCells";
import { exportFileName } from "./EcommerceAdminService";
import { hoursOf, withHours } from "./hours";
import { useSlugCheck } from "./useSlugCheck";

// Lets the slug test pass the waiting time at once.
beforeEach(() => void vi.useFakeTimers());
// Puts the real timers back, so the fake ones do not outlive a test.
afterEach(() => void vi.useRealTimers());

test("addresses of stores are made of their names, and counted on", () => {
  // A slug without a number continues at 2, and one with a number goes up by one. An empty fault
  // means the slug is well formed; "ab" gives some fault, whose wording is left open.
  expect([
    slugFrom("Café da Vila!"),
    nextSlug("loja"),
    nextSlug("loja-2"),
    slugFault("ab") !== "",
    slugFault("cafe-da-vila"),
  ]).toEqual(["cafe-da-vila", "loja-2", "loja-3", true, ""]);
  // Noon in UTC keeps the expected day the same in whatever time zone the test runs.
  expect(exportFileName("Minha Loja", new Date("2025-03-05T12:00:00Z"))).toBe("loja-minha-loja-2025-03-05.json");
});

test("only the address typed last is asked for", async () => {
  const check = vi.fn(async () => ({ available: true }));
  // useSlugCheck registers a clean-up with onScopeDispose, which needs an active scope; outside a
  // component this one provides it.
  await effectScope().run(async () => {
    const { status, start, change } = useSlugCheck(check);
    start("serra");
    change("serra-a");
    change("serra-azul", "1");
    expect(status.state).toBe("checking");
    // 500 ms is more than the 400 ms wait. The async form also lets the awaited answer settle
    // before the status is read.
    await vi.advanceTimersByTimeAsync(500);
    // One call in all: the loaded "serra" asks nothing, and the timer of "serra-a" was cleared by
    // the next change.
    expect([check.mock.calls, status.state]).toEqual([[["serra-azul", "1"]], "available"]);
    // Going back to the loaded slug answers at once, without moving the clock.
    change("serra");
    expect(status.message).toBe("Slug atual da loja");
  });
});

test("a template is copied: what is changed in the store leaves it as it was", () => {
  const template = storeTemplates[0]!;
  // Compared as text, since holding the object itself would show the same change on both sides.
  const before = JSON.stringify(template);
  const store = newStore();
  applyStoreTemplate(store, template);
  // If the store shared its section objects with the template, these new ids would show up in the
  // template too.
  (store.sections ?? []).forEach((section) => Object.assign(section, { id: "x" }));
  expect(JSON.stringify(template)).toBe(before);
});

test("hours past midnight are two parts, and read as one again", () => {
  // Only day 6 is open, which makes the part after midnight wrap round to day 0.
  const hours = Array.from({ length: 7 }, (_, day) => ({ isOpen: day === 6, from: "18:00", to: "02:00" }));
  const schedule = withHours({}, hours);
  expect(schedule.days!.filter(({ isOpen }) => isOpen)).toEqual([
    { dayOfWeek: 0, isOpen: true, timeSlots: [{ openTime: "00:00", closeTime: "02:00" }] },
    { dayOfWeek: 6, isOpen: true, timeSlots: [{ openTime: "18:00", closeTime: "23:59" }] },
  ]);
  // Day 0 reads as closed again: its only slot belongs to the evening of day 6.
  expect(hoursOf(schedule).filter(({ isOpen }) => isOpen)).toEqual([{ isOpen: true, from: "18:00", to: "02:00" }]);
});

test("a cart's cells name its items, and its delivery has a row for each fact", () => {
  // A method is accepted as its enum name or as its number; 6 and the SEDEX_10 name give the same
  // label.
  expect([
    deliveryMethodLabel("DELIVERY_METHOD_SEDEX_10"),
    deliveryMethodLabel(6),
    deliveryMethodLabel(5),
    deliveryMethodLabel(""),
  ]).toEqual(["SEDEX 10", "SEDEX 10", "SEDEX", ""]);
  // The empty name is dropped before counting, so three names give two chips and "+1". A null
  // amount adds no price.
  expect(itemChips(["A", "<b>", "", "C"], null, "product")).toBe(
    '<span class="cart-chips"><span class="cart-chip is-product" title="A">A</span><span class="cart-chip is-product" title="&lt;b&gt;">&lt;b&gt;</span><span class="cart-chip">+1</span></span>',
  );
  expect(itemChips([], undefined, "service")).toBe("—");
  // A fee of 0 alone makes no row, but next to a zone it reads as free.
  expect(deliveryRows({ shippingFee: 0 })).toEqual([]);
  expect(deliveryRows({ shippingFee: 0, deliveryZoneName: "Centro" })).toEqual([
    { label: "Frete / zona", value: "Centro" },
    { label: "Valor frete", value: "Grátis" },
  ]);
  const same = '__ECO_CHECKOUT__{"sameAsBilling":true}';
  expect(deliveryRows({ deliveryInstructions: same })).toEqual([
    { label: "Endereço entrega", value: "Igual ao endereço de cobrança (cliente)" },
  ]);
  // A written address takes the place of the "same as billing" text.
  expect(
    deliveryRows({
      deliveryInstructions: same,
      address: { address: "Rua A", number: "1", city: "Itabira", state: "MG", zipCode: "35900000" },
    }),
  ).toEqual([{ label: "Endereço entrega", value: "Rua A, 1 · Itabira — MG · CEP 35900000" }]);
});

test("the dashboard asks for days, as written or by the calendar here", () => {
  const service = new EcommerceDashboardService();
  // The first text keeps the 5th, though in UTC that moment is already the 6th. The invalid date
  // is left out, and month 2 is March because months count from 0.
  expect(
    [
      { from: "2025-03-05T23:30:00-03:00" },
      { to: "2025-03-06" },
      {},
      { from: new Date("no"), to: new Date(2025, 2, 6) },
    ].map((period) => service.buildPeriodQuery(period)),
  ).toEqual(["?from=2025-03-05", "?to=2025-03-06", "", "?to=2025-03-06"]);
});

test("connections that do not work measure nothing", () => {
  const works = {
    status: "INTEGRATION_STATUS_CONNECTED",
    activationStatus: "INTEGRATION_ACTIVATION_STATUS_ACTIVE",
    name: "Site",
  } as const;
  const google = {
    ...works,
    providerInfo: { provider: "PROVIDER_GOOGLE_ANALYTICS" },
    connectionFieldValues: { measurementId: "G-ABC1234" },
  } as object;
  // The second connection differs only in its error status, and gives no option.
  expect(analyticsOptions([google, { ...google, status: "INTEGRATION_STATUS_ERROR" } as object])).toEqual([
    {
      id: "G-ABC1234",
      maskedId: "G-A•••234",
      provider: "PROVIDER_GOOGLE_ANALYTICS",
      target: "googleAnalyticsId",
      label: "Google Analytics 4 — Site",
    },
  ]);
});
