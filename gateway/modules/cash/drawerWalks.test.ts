import "../../core/zone.ts";
import fc from "fast-check";
import { afterAll, expect, it } from "vitest";
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { makeShops, type Who } from "./testShop.ts";

const { makeShop, close } = makeShops();
afterAll(close);

/** Counted money of a closing that waits: what lies apart, or still in the drawer, until somebody says so. */
interface Pile {
  closing: FechamentoCaixaJson;
  drawer: string;
  cash: number;
  isSaid: boolean;
  /** What it has counted of an earlier pile, and what its turn had paid out of that. */
  from?: Pile;
  stays: number;
  used: number;
  slips: number;
}

/**
 * People work at a till in any order, and all money is real: beside the books stands what lies in each drawer. Who counts
 * honestly has no difference but what was stolen or typed wrongly, and each withdrawal is what the manager holds.
 */
async function walk(id: string, ownTills: boolean, steps: readonly (readonly [number, number, number])[]) {
  const shop = makeShop(id, ownTills);
  const people: readonly Who[] = ["ana", "lia", "rui"];
  const drawerOf = (who: Who) => (ownTills ? who : "LOJA");
  /** Cash in each drawer, and how much of it the books don't know of yet (-) or believe to be there (+). */
  const till = new Map<string, number>();
  const wrong = new Map<string, number>();
  const opened = new Set<string>();
  const add = (place: Map<string, number>, drawer: string, amount: number) =>
    place.set(drawer, (place.get(drawer) ?? 0) + amount);
  const inTill = (drawer: string) => till.get(drawer) ?? 0;
  let loose = 0;
  let safe = 0;
  let piles: Pile[] = [];
  const sales: { movement: MovimentoCaixaJson; drawer: string; sale: string; amount: number }[] = [];
  const mistakes: { movement: MovimentoCaixaJson; sale: string; amount: number; drawer: string }[] = [];
  const waiting = (drawer: string) => piles.filter((pile) => pile.drawer === drawer).toReversed();
  const holds = (drawer: string) => inTill(drawer) + waiting(drawer).reduce((sum, { cash }) => sum + cash, 0);
  const story: string[] = [];
  const isOpen = (drawer: string) => people.some((who) => drawerOf(who) === drawer && shop.hasTurn(who));
  /** Counted money that waits and that an open turn has paid out. */
  const used = new Map<string, number>();
  /** Card slips that lie in a drawer since a sale was corrected. */
  const slips = new Map<string, number>();
  /** Cash leaves a drawer, and then what was counted there and waits. */
  const take = (drawer: string, amount: number) => {
    const first = Math.min(amount, inTill(drawer));
    add(till, drawer, -first);
    let left = amount - first;
    for (const pile of waiting(drawer)) {
      const part = Math.min(left, pile.cash);
      pile.cash -= part;
      left -= part;
      if (isOpen(drawer)) add(used, drawer, part);
    }
  };
  /** From which drawer somebody takes money; nobody knows it where several hold as much. */
  const payer = (who: Who, amount: number) => {
    if (shop.hasTurn(who)) return holds(drawerOf(who)) >= amount ? drawerOf(who) : undefined;
    if (wrong.size) return undefined;
    const able = [...new Set(people.map(drawerOf))].filter((drawer) => holds(drawer) >= amount);
    return able.includes(drawerOf(who)) ? drawerOf(who) : able.length === 1 ? able[0] : undefined;
  };

  const kinds: Record<string, (who: Who, amount: number, choice: number) => Promise<unknown> | undefined> = {
    sells(who, amount) {
      const sale = `${id} ${story.length}`;
      const movement = shop.sell(who, fromCents(amount), "DINHEIRO", sale);
      add(till, drawerOf(who), amount);
      sales.push({ movement, drawer: drawerOf(who), sale, amount });
      return Promise.resolve();
    },
    "sells by card, typed as cash"(who, amount) {
      if (mistakes.length) return undefined;
      const sale = `${id} ${story.length}`;
      const movement = shop.sell(who, fromCents(amount), "DINHEIRO", sale);
      add(wrong, drawerOf(who), amount);
      mistakes.push({ movement, sale, amount, drawer: drawerOf(who) });
      return Promise.resolve();
    },
    "corrects the card"(who) {
      const mistake = mistakes[0];
      if (!mistake) return undefined;
      // Before the count the cash would be given back from the drawer of whoever corrects it.
      if (wrong.get(mistake.drawer) && drawerOf(who) !== mistake.drawer) return undefined;
      if (wrong.get(mistake.drawer) && !shop.hasTurn(who)) return undefined;
      mistakes.pop();
      shop.cancel(who, mistake.movement);
      shop.sell(who, fromCents(mistake.amount), "CARTAO DEBITO", mistake.sale);
      if (wrong.delete(mistake.drawer)) add(slips, mistake.drawer, mistake.amount);
      return Promise.resolve();
    },
    async pays(who, amount) {
      const drawer = payer(who, amount);
      // What is paid while no till is open may explain what the last count has missed.
      const isClear = !mistakes.length || people.some(shop.hasTurn);
      if (!drawer || wrong.get(drawer) || !isClear) return undefined;
      await shop.pay(who, fromCents(amount));
      take(drawer, amount);
      return true;
    },
    async carries(who, amount) {
      if (loose >= amount) loose -= amount;
      else {
        const drawer = payer(who, amount);
        if (!drawer || wrong.get(drawer)) return undefined;
        take(drawer, amount);
      }
      await shop.transfer(who, fromCents(amount));
      safe += amount;
      return true;
    },
    "takes a sale back"(who, _, choice) {
      const index = choice % (sales.length || 1);
      const sold = sales[index];
      const drawer = sold && (shop.hasTurn(who) ? drawerOf(who) : sold.drawer);
      if (!drawer || wrong.get(drawer) || wrong.get(sold.drawer) || mistakes.length || holds(drawer) < sold.amount)
        return undefined;
      sales.splice(index, 1);
      shop.cancel(who, sold.movement);
      take(drawer, sold.amount);
      return Promise.resolve();
    },
    async opens(who, amount, choice) {
      const drawer = drawerOf(who);
      if (shop.hasTurn(who) || wrong.get(drawer)) return undefined;
      const unsaid = waiting(drawer).find(({ isSaid, cash }) => !isSaid && cash > 0);
      const stays = unsaid ? Math.min(unsaid.cash, choice % 2 ? amount : unsaid.cash) : 0;
      const found = choice % 3 ? 0 : Math.min(loose, amount);
      if (unsaid) unsaid.cash -= stays;
      loose -= found;
      add(till, drawer, stays + found);
      await shop.open(who, fromCents(inTill(drawer)));
      for (const pile of waiting(drawer)) pile.isSaid = true;
      opened.add(drawer);
      return true;
    },
    async counts(who, amount, choice) {
      const drawer = drawerOf(who);
      if (!shop.hasTurn(who)) return undefined;
      const unsaid = waiting(drawer).find(({ isSaid, cash }) => !isSaid && cash > 0);
      const stays = unsaid ? Math.min(unsaid.cash, choice % 2 ? amount : unsaid.cash) : 0;
      if (unsaid) unsaid.cash -= stays;
      add(till, drawer, stays);
      const stolen = choice % 5 || wrong.get(drawer) ? 0 : Math.min(inTill(drawer), 1);
      add(till, drawer, -stolen);
      const mistyped = wrong.get(drawer) ?? 0;
      const closing = await shop.count(who, fromCents(inTill(drawer)), {
        cartaoDebito: fromCents(mistyped + (slips.get(drawer) ?? 0)),
        deAntes: fromCents(stays + (used.get(drawer) ?? 0)),
      });
      expect(closing.apuracoes?.[0].diferenca, `difference of ${who}`).toBe(fromCents(-stolen - mistyped) || 0);
      const [turnUsed, turnSlips] = [used, slips].map((sums) => sums.get(drawer) ?? 0);
      slips.delete(drawer);
      used.delete(drawer);
      wrong.delete(drawer);
      opened.delete(drawer);
      for (const pile of waiting(drawer)) pile.isSaid = true;
      piles.push({
        closing,
        drawer,
        cash: inTill(drawer),
        isSaid: false,
        from: unsaid,
        stays,
        used: turnUsed,
        slips: turnSlips,
      });
      till.set(drawer, 0);
      return true;
    },
    /** The money is counted again, with what lies in the drawer by then. */
    async rejects(_who, _amount, choice) {
      const pile = piles[choice % (piles.length || 1)];
      // What was stolen would be missing once more.
      if (!pile || pile.closing.diferenca || mistakes.length) return undefined;
      piles = piles.filter((other) => other !== pile);
      await shop.reject(pile.closing);
      add(till, pile.drawer, pile.cash);
      add(used, pile.drawer, pile.used);
      add(slips, pile.drawer, pile.slips);
      if (!pile.from || !piles.includes(pile.from)) return true;
      add(till, pile.drawer, -pile.stays);
      Object.assign(pile.from, { cash: pile.from.cash + pile.stays, isSaid: false });
      return true;
    },
    async accepts(_who, amount, choice) {
      const pile = piles[choice % (piles.length || 1)];
      if (!pile) return undefined;
      piles = piles.filter((other) => other !== pile);
      await shop.accept(pile.closing, amount % 200 ? "stays" : "safe");
      if (amount % 200 === 0) safe += pile.cash;
      else if (pile.isSaid) loose += pile.cash;
      else add(till, pile.drawer, pile.cash);
      return true;
    },
  };

  for (const [kind, person, amount] of steps) {
    const who = people[person % 3];
    const [name, step] = Object.entries(kinds)[kind % Object.keys(kinds).length];
    story.push(`${who} ${name} ${amount}`);
    await step(who, amount * 100, person);
    const drawers = [...new Set(people.map(drawerOf))];
    expect(
      {
        safe: toCents(shop.inSafe()),
        ...Object.fromEntries(drawers.map((drawer) => [drawer, toCents(shop.mustHold(drawer))])),
      },
      story.join("\n"),
    ).toEqual({
      safe,
      ...Object.fromEntries(drawers.map((drawer) => [drawer, inTill(drawer) + (wrong.get(drawer) ?? 0)])),
    });
  }
}

/** Cash is paid out of just the amount that the count before had found on a card slip in its place. */
const paidAsMistyped: [number, number, number][] = [
  [0, 0, 1],
  [1, 0, 4],
  [7, 0, 1],
  [0, 0, 3],
  [3, 0, 4],
];

it.each([
  ["one drawer", false],
  ["a drawer for each", true],
])(
  "holds in the books what lies in the till, whatever people do in whatever order, with %s",
  async (name, ownTills) => {
    const steps = fc.array(fc.tuple(fc.nat(9), fc.nat(30), fc.integer({ min: 1, max: 90 })), {
      minLength: 1,
      maxLength: 40,
      size: "max",
    });
    let index = 0;
    await fc.assert(
      fc.asyncProperty(steps, (drawn) => walk(`${name} ${index++}`, ownTills, drawn)),
      { numRuns: Number(process.env.WALKS ?? 12), examples: [[paidAsMistyped]] },
    );
  },
);
