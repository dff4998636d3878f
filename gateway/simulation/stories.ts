/** Short stories that went wrong once. In each, every sentence must be true in the evening. */
import * as bank from "./bank.steps.ts";
import * as cards from "./cards.steps.ts";
import * as debts from "./debts.steps.ts";
import * as drawer from "./drawer.steps.ts";
import * as links from "./links.steps.ts";
import * as notes from "./notes.steps.ts";
import * as people from "./people.steps.ts";
import * as returns from "./returns.steps.ts";
import type { Line } from "./paper.ts";
import { faultsOf, take as takeStep, type Fault, type Step } from "./story.ts";
import { evening } from "./time.steps.ts";
import * as till from "./till.steps.ts";
import { openTown, type ProductId, type Sale, type Town } from "./town.ts";
import * as trucks from "./trucks.steps.ts";

/**
 * Shared by `take`, `sell` and the `play` functions below, and set anew by `tell`. Stories must
 * therefore be told one after another: a second `tell` begun before the first has ended would
 * replace the town under it.
 */
let town: Town;

/**
 * `NoInfer` lets the step alone decide the type of the facts, so a wrong fact in a story is a type
 * error here. The answer is the text of a refusal. The stories don't look at it: a refused wish is
 * told and the story goes on, while a refused step with `hasHappened` throws and ends it.
 */
const take = <Facts>(one: Step<Facts>, facts: NoInfer<Facts>) => takeStep(town, one, facts);
/** Sells goods as [product, how many, cents for one]. */
const sell = async (
  customer: Sale["customer"],
  goods: [ProductId, number, number][],
  { by = "Bruna", ...more }: Partial<Parameters<typeof till.sell.take>[0]> = {},
): Promise<Sale> => {
  // Prices are cents for one piece and quantities may be fractions: `["queijo", 2.5, 3890]` stands
  // for 2.5 × 3890 = 9725 cents of goods.
  const lines = goods.map(([product, quantity, price]): Line => ({ product, quantity, price }));
  // `more` is spread last, so it can add facts such as `isDelivered` and would also win over the
  // customer and lines given before.
  await take(till.sell, { by, customer, lines, ...more });
  // Relies on the step having put its sale at the end of `town.sales`. Later steps need this very
  // object and not a copy, because notes, receipts and paper entries are looked up by identity.
  return town.sales.at(-1)!;
};

interface Trap {
  /**
   * Unknown, because steps with different facts share one list. `isTrap` just compares it by
   * identity, so it must be the exported step object itself.
   */
  step: unknown;
  /**
   * A function that takes `never` accepts functions for facts of any type, so traps of different
   * steps fit one array. `isTrap` casts the facts back after it has matched the step.
   */
  when: (facts: never, town: Town) => boolean;
}
/** A step that leads into the fault, with these facts. */
export const on = <Facts>(step: Step<Facts>, when: (facts: NoInfer<Facts>, town: Town) => boolean): Trap => ({
  step,
  when,
});

/**
 * A fault that is known. Whoever has mended it takes `known` and `avoid` away: the story fails as soon as one of the sentences
 * is true, or another one is not, and random weeks go that way again.
 */
interface Known {
  /** The sentences that are not true yet. */
  known: string[];
  /** The steps that random weeks leave out meanwhile. */
  avoid: Trap[];
}
/**
 * The union makes `known` and `avoid` come together or not at all. The `undefined` variants let
 * code read `avoid` from any story without asking first which kind it is.
 */
type Story = { name: string; beginning?: string; play: () => Promise<void> } & (
  Known | { known?: undefined; avoid?: undefined }
);

/**
 * The steps of a story run strictly in the order written, and that order is mostly what the story
 * tests. Amounts are cents, and the names and places refer to the town that `tell` has just
 * opened.
 */
export const stories: Story[] = [
  {
    name: "goods of a monthly customer come back before the invoice",
    play: async () => {
      const sale = await sell("Joana", [["vestido", 1, 58990]]);
      await take(till.payAtTill, { sale, way: "monthly", by: "Bruna" });
      // `places` are indexes into the lines of the sale, from 0. This sale has one line, so all of
      // it is back before the invoice is made.
      await take(returns.takeBack, { sale, places: [0], by: "Bruna", as: "letter" });
      await take(debts.monthlyInvoice, { customer: "Joana" });
    },
  },
  {
    name: "a note adds taxes before the payment",
    play: async () => {
      const sale = await sell("Rita", [
        ["pacote", 3, 4410],
        ["queijo", 2.5, 3890],
      ]);
      // The goods alone come to 3 × 4410 + 2.5 × 3890 = 22955 cents. The note has to come before
      // the payment, or the till would ask for its money before the taxes were added.
      await take(notes.issueNote, { sale });
      await take(till.payAtTill, { sale, way: "pix", by: "Bruna" });
    },
  },
  {
    name: "a note with taxes is cancelled after the payment, and issued again",
    play: async () => {
      const sale = await sell("Rita", [["pacote", 4, 4410]]);
      await take(notes.issueNote, { sale });
      await take(till.payAtTill, { sale, way: "pix", by: "Bruna" });
      await take(debts.receiveDebts, { customer: "Rita", way: "pix", by: "Ana" });
      // The second note is for the same sale object, so the first one has to be cancelled before
      // it.
      await take(notes.cancelNote, { sale });
      await take(notes.issueNote, { sale });
    },
  },
  {
    name: "a sale with a note is paid, and its payment is taken back the same day",
    play: async () => {
      const sale = await sell("Rita", [["queijo", 2, 3890]]);
      await take(notes.issueNote, { sale });
      await take(till.payAtTill, { sale, way: "pix", by: "Bruna" });
      // Takes the first payment of the town, which is right as long as this story makes no other
      // payment before it.
      await take(till.takeBackPayment, { payment: [...town.payments][0]! });
    },
  },
  {
    name: "one product was sold at two prices, and the cheaper one comes back",
    play: async () => {
      const sale = await sell("Rita", [
        ["queijo", 6, 3890],
        ["queijo", 4, 2500],
      ]);
      await take(till.payAtTill, { sale, way: "pix", by: "Bruna" });
      await take(notes.issueNote, { sale });
      // Place 1 is the cheaper line, worth 4 × 2500 = 10000 cents. The product alone can't tell
      // the two lines apart: four pieces at the price of the other line would be 15560.
      await take(returns.takeBack, { sale, places: [1], by: "Bruna", as: "letter", withNote: true });
    },
  },
  {
    name: "goods come back while a refused note waits, and then they had not",
    play: async () => {
      // Two rounds in the same town, each with a new sale: first a part comes back (4410 of 5411
      // cents), then all of it. The second round runs on top of what the first has left behind.
      for (const places of [[0], [0, 1]]) {
        const sale = await sell("Otto", [
          ["pacote", 1, 4410],
          ["pote", 1, 1001],
        ]);
        await take(till.payAtTill, { sale, way: "cash", by: "Bruna" });
        await take(notes.printReceipt, { sale });
        await take(returns.takeBack, { sale, places, by: "Bruna", as: "letter" });
        await take(returns.undoReturn, { sale });
        await take(notes.printReceipt, { sale });
      }
    },
  },
  {
    name: "two sales get one note, after all of the first has come back",
    play: async () => {
      // The elements are awaited from left to right, so the first sale is finished before the
      // second begins. `sell` answers the last sale of the town, and two sales at once could get
      // each other's.
      const [first, second] = [await sell("Rita", [["pote", 1, 1001]]), await sell("Rita", [["pacote", 2, 4410]])];
      await take(till.payAtTill, { sale: first, way: "pix", by: "Bruna" });
      await take(returns.takeBack, { sale: first, places: [0], by: "Bruna", as: "letter" });
      // Nothing is left of the first sale by now, so the goods that remain for the joint note are
      // the 2 × 4410 = 8820 cents of the second.
      await take(notes.issueJointNote, { first, second });
    },
  },
  {
    name: "a cashier enters a colleague's sale",
    play: async () => {
      const sale = await sell("stranger", [["vestido", 1, 22491]]);
      // `sell` entered the sale for Bruna, its default. The seller has to change before the
      // payment, so that Bruna takes money for a sale that is already Lia's.
      await take(till.chooseSeller, { sale, seller: "Lia", by: "Bruna" });
      await take(till.payAtTill, { sale, way: "cash", by: "Bruna" });
    },
  },
  {
    name: "goods come back after their commission was paid",
    play: async () => {
      const first = await sell("Rita", [["vestido", 1, 18990]], { by: "Lia" });
      await take(till.payAtTill, { sale: first, way: "cash", by: "Lia" });
      const second = await sell("Rita", [["vestido", 1, 5990]], { by: "Lia" });
      await take(till.payAtTill, { sale: second, way: "cash", by: "Lia" });
      await take(debts.payCommissions, { seller: "Lia" });
      await take(returns.takeBack, { sale: first, places: [0], by: "Lia", as: "cash" });
      // The commission was paid on sales of 18990 + 5990 = 24980 cents. Since then 18990 came back
      // and this sale brings 7000, so Lia's sales after that payment stand at −11990: less than
      // nothing.
      const third = await sell("Rita", [["vestido", 1, 7000]], { by: "Lia" });
      await take(till.payAtTill, { sale: third, way: "cash", by: "Lia" });
    },
  },
  {
    name: "money stays in the drawer after a closing, and is counted again",
    play: async () => {
      const first = await sell("stranger", [["pote", 1, 4500]]);
      await take(till.payAtTill, { sale: first, way: "cash", by: "Bruna" });
      await take(drawer.closeTill, { by: "Bruna" });
      await take(drawer.acceptTill, { by: "Bruna", to: "" });
      // 24 × 60 minutes make one day. The second closing then finds the money of both sales in the
      // drawer, 4500 + 4500 = 9000 cents, of which half was counted the day before.
      await town.wait(24 * 60);
      const second = await sell("stranger", [["pote", 1, 4500]]);
      await take(till.payAtTill, { sale: second, way: "cash", by: "Bruna" });
      await take(drawer.closeTill, { by: "Bruna" });
      await take(drawer.acceptTill, { by: "Bruna", to: "bank" });
    },
  },
  {
    name: "what was paid by Pix goes back by Pix before the till is counted",
    play: async () => {
      // This sale stays paid, so the count at the end has a Pix amount to find: 22491 + 1001 −
      // 1001 = 22491 cents.
      const kept = await sell("Otto", [["vestido", 1, 22491]]);
      await take(till.payAtTill, { sale: kept, way: "pix", by: "Bruna" });
      const sale = await sell("Otto", [["pote", 1, 1001]]);
      await take(till.payAtTill, { sale, way: "pix", by: "Bruna" });
      await take(returns.takeBack, { sale, places: [0], by: "Bruna", as: "asPaid" });
      await take(drawer.closeTill, { by: "Bruna" });
    },
  },
  {
    name: "a sale was paid by Pix, and is bought on credit after all, before the bank's statement is read",
    play: async () => {
      const sale = await sell("Otto", [["pote", 2, 1001]]);
      await take(till.payAtTill, { sale, way: "pix", by: "Bruna" });
      // The payment of 2 × 1001 = 2002 cents has to be taken back first, as the same sale is then
      // paid a second time, on credit. The statement is read after both.
      await take(till.takeBackPayment, { payment: [...town.payments][0]! });
      await take(till.payAtTill, { sale, way: "credit", by: "Bruna" });
      await take(bank.readStatement, {});
    },
  },
  {
    name: "a cashier forgets the slips of sales on credit",
    play: async () => {
      const onCredit = await sell("Rita", [["vestido", 1, 22491]]);
      await take(till.payAtTill, { sale: onCredit, way: "credit", by: "Bruna" });
      const sale = await sell("stranger", [["pote", 1, 1001]]);
      await take(till.payAtTill, { sale, way: "cash", by: "Bruna" });
      await take(drawer.closeTill, { by: "Bruna", forgetsSlips: true });
      await take(drawer.acceptTill, { by: "Bruna", to: "" });
    },
  },
  {
    name: "all comes back after a part of the first instalment was paid",
    play: async () => {
      const sale = await sell("Otto", [["vestido", 1, 22491]]);
      await take(till.payAtTill, { sale, way: "credit", by: "Bruna", instalments: 3 });
      // 22491 cents make three instalments of 7497 with nothing left over. The payment chosen is
      // the one on credit from the line before, the first in the town.
      await take(debts.payPartOfDebt, { payment: [...town.payments][0]! });
      await take(returns.takeBack, { sale, places: [0], by: "Bruna", as: "letter" });
    },
  },
  {
    name: "a sale by card is cancelled in the next month",
    beginning: "2027-02-26T08:00",
    play: async () => {
      const sale = await sell("Otto", [["vestido", 1, 22491]]);
      await take(till.payAtTill, { sale, way: "card", by: "Bruna" });
      // From Friday, 26 February, to Monday, 1 March, so that the sale is cancelled in another
      // month than the one it was paid in.
      await town.waitUntil("2027-03-01T09:00");
      await take(evening, {});
      await take(till.cancelSale, { sale, by: "Bruna" });
    },
  },
  {
    name: "a boleto that fell due on a Saturday is paid on Monday",
    beginning: "2027-02-17T10:00",
    play: async () => {
      const sale = await sell("Otto", [["vestido", 1, 31000]]);
      await take(links.chooseBoleto, { sale });
      // The Saturday is 20 February. The clock stops shortly after each midnight on the way
      // instead of jumping to Monday, so that the days between pass one by one. The times must
      // rise.
      for (const day of [18, 19, 20, 21, 22]) await town.waitUntil(`2027-02-${day}T00:05`);
      await town.waitUntil("2027-02-22T08:30");
      await take(links.payBoleto, { sale });
    },
  },
  {
    name: "the answer on a consumer note is lost, and the till prints another one",
    play: async () => {
      const sale = await sell("stranger", [["pote", 1, 6000]]);
      await take(till.payAtTill, { sale, way: "cash", by: "Bruna" });
      await take(notes.silence, {});
      await take(notes.printReceipt, { sale });
      await town.wait(45);
    },
  },
  {
    name: "the customer confirms the receipt of the first part",
    play: async () => {
      const sale = await sell("Rita", [["pote", 10, 1001]], { isDelivered: true });
      await take(till.payAtTill, { sale, way: "pix", by: "Bruna" });
      // Six of the ten pieces are brought, so four are still to come when the customer confirms.
      await take(trucks.deliver, { sale, quantity: 6 });
      await take(trucks.confirmReceipt, { sale });
    },
  },
  {
    name: "a card was begun and not paid before the next one",
    beginning: "2026-12-30T10:00",
    play: async () => {
      await take(cards.beginCard, { holder: "Otto", discount: 0 });
      await take(cards.beginCard, { holder: "Otto", discount: 0 });
      // Index 1 is the second card. The first one stays begun and unpaid, which is the point of
      // the story.
      await take(cards.payCard, { card: town.cards[1]! });
    },
  },
  {
    name: "a seller raises her own rate",
    play: async () => {
      const sale = await sell("Rita", [["vestido", 1, 100000]], { by: "Lia" });
      await take(till.payAtTill, { sale, way: "pix", by: "Lia" });
      // The sale is made and paid before the rate changes, and goes along as a fact of the step.
      await take(people.raiseOwnRate, { seller: "Lia", rate: 50, sale });
    },
  },
];

/** Plays a story, and answers the town as it is in the evening, with what is not true. */
export async function tell({ beginning, play }: Story): Promise<{ town: Town; faults: Fault[] }> {
  // The town must be in place before `play` runs, since the steps read it from the variable above.
  town = await openTown(beginning);
  await play();
  // `faultsOf` first lets the work that is due finish and then asks the sentences, so it has to
  // come after the whole story. If a step throws, `tell` rejects and no faults are answered.
  return { town, faults: await faultsOf(town) };
}

/**
 * Gathered once, when the module loads. Stories without `avoid` add nothing, and as none here has
 * it now, the list is empty and `isTrap` answers false for any step.
 */
const traps = stories.flatMap(({ avoid = [] }) => avoid);
/** Whether a step would lead into a fault that is known. */
export const isTrap = <Facts>(step: Step<Facts>, facts: Facts, place: Town): boolean =>
  traps.some((trap) => trap.step === step && trap.when(facts as never, place));
