/*
 * Lets days pass on a false clock and reads from the inboxes what the two daily notices have said.
 * Each test makes its own shop, sells on a Monday, moves the clock and calls the notice by hand,
 * as the daily run would. Only Date is replaced, so that timers and awaited calls go on as usual,
 * and the real clock returns after each test.
 */
import { afterAll, afterEach, expect, it, vi } from "vitest";
import { inboxOf } from "../../core/notifications.ts";
import { tellOpenTills, tellWaitingClosings } from "./openTills.rules.ts";
import { makeShops } from "./testShop.ts";

const { makeShop, close, call } = makeShops();
afterAll(close);
afterEach(() => void vi.useRealTimers());

// Lia's till starts with 300 and gets 10 each day before the notice, which makes 320 on day 2 and
// 370 on day 7. Rui's 50 came by PIX and are in neither sum.
it("whoever accepts closings hears of cash that lies in an open till for days, but not of his own", () => {
  const { people, sell } = makeShop("loja", true);
  const monday = Date.parse("2026-08-03T12:00:00Z");
  vi.useFakeTimers({ toFake: ["Date"], now: monday });
  sell("lia", 300);
  sell("rui", 50, "PIX");
  const told: [number, string | undefined][] = [];
  for (let day = 1; day <= 8; day++) {
    vi.setSystemTime(monday + day * 86_400_000);
    // A sale each day does not make it a new till.
    sell("lia", 10);
    // The inbox keeps earlier notices, so only what came after this mark belongs to the day.
    const before = inboxOf(people.ana, people.ana.user.id!).length;
    tellOpenTills(people.ana);
    for (const { title } of inboxOf(people.ana, people.ana.user.id!).slice(before)) told.push([day, title]);
  }
  expect(told).toEqual([
    [2, "Caixa de lia aberto há 2 dias, com R$ 320,00 em dinheiro"],
    [7, "Caixa de lia aberto há 7 dias, com R$ 370,00 em dinheiro"],
  ]);
  expect(inboxOf(people.lia, people.lia.user.id!)).toEqual([]);
});

// The 266 of the accepted closing stay in the drawer and 40 come in after it, so the notice must
// say 306.
it("names all cash that lies there, also what the last closing has left", async () => {
  const { people, sell, count, accept } = makeShop("ficou");
  const monday = Date.parse("2026-08-03T12:00:00Z");
  vi.useFakeTimers({ toFake: ["Date"], now: monday });
  sell("lia", 266);
  const closing = await count("lia", 266);
  await accept(closing, "stays");
  sell("lia", 40);
  vi.setSystemTime(monday + 2 * 86_400_000);
  tellOpenTills(people.ana);
  expect(inboxOf(people.ana, people.ana.user.id!).map(({ title }) => title)).toContainEqual(
    expect.stringContaining("R$ 306,00 em dinheiro"),
  );
});

// Lia sells for 300, puts 100 in the safe and counts 200; ana counts 300. Each of them hears only
// of the other's 300, while rui, who has no closing, hears of 600.
it("and of closings that nobody has looked at for a week", async () => {
  const { people, sell, count, safe } = makeShop("conta", true);
  const monday = Date.parse("2026-08-03T12:00:00Z");
  vi.useFakeTimers({ toFake: ["Date"], now: monday });
  for (const who of ["lia", "ana"] as const) {
    sell(who, 300);
    if (who === "lia") await call(people.lia, "POST", "/fechamento-caixa/sangria", { valor: 100, caixaId: safe });
    await count(who, who === "lia" ? 200 : 300);
  }
  // Eight days are tried but only the seventh speaks, so a single title in each inbox also shows
  // that the other days were silent.
  for (let day = 1; day <= 8; day++) {
    vi.setSystemTime(monday + day * 86_400_000);
    tellWaitingClosings(people.ana);
  }
  const titles = (who: "ana" | "lia" | "rui") => inboxOf(people[who], people[who].user.id!).map(({ title }) => title);
  expect(titles("ana")).toEqual(["lia contou R$ 300,00 que ninguém conferiu"]);
  expect(titles("lia")).toEqual(["ana contou R$ 300,00 que ninguém conferiu"]);
  expect(titles("rui")).toEqual(["Ninguém conferiu R$ 600,00 dos caixas"]);
});
