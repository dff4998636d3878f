/** Samples of purchases at every stage: orders and quotations, with and without proposals. */
import {
  PurchaseOrderService,
  type PurchaseOrderJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { QuotationService, type QuotationJson } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { round } from "../../../src/core/money/money.ts";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import { compareProposals } from "../../../src/modules/purchasing/shared/comparison.ts";
import { vendorFields } from "../../../src/modules/purchasing/shared/orderRules.ts";
import type { Context } from "../../core/context.ts";
import { callRuleNow } from "../../core/rules.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { createPurchaseOrder } from "./shared/orders.ts";
import { changeQuotation, newProposal, withAnswer } from "./proposals.ts";
import { makeQuotation } from "./shared/quotations.ts";

/**
 * The buyer below reads suppliers and products that are already stored, so the samples that create
 * them have to come first. With too few of either, `canBuy` is false and no purchase is created.
 */
export const after = ["config", "merchandise", "person", "pharmacy"];

const { method: orders } = PurchaseOrderService;
const { method: quotes } = QuotationService;
/**
 * Counts from today, with negative numbers for the past: on(-3) is three days ago and on(10) ten
 * days ahead. The samples thus keep their age whenever they are created.
 */
const on = (days: number) => startOf(addDays(today(), days));

/**
 * Creates orders and quotations from suppliers and products loaded once in the constructor. All
 * draws come from one dice, one after another, so the order of the calls decides which draw a
 * record gets.
 */
class Buyer {
  private readonly context: Context;
  private readonly dice: Dice;
  private readonly vendors: PersonJson[];
  private readonly products: ProdutoJson[];

  constructor(context: Context, dice: Dice) {
    this.context = context;
    this.dice = dice;
    // The role and the status are checked in code after the list is read. A person without a
    // status passes, as only inactive ones are left out.
    this.vendors = context
      .records(PersonSchema)
      .list()
      .filter((person) => hasRole(person, "vendor") && person.status !== "PERSON_STATUS_INACTIVE");
    // The limit applies before the filter, so fewer than 120 products may remain. Composite
    // products and those with variations are dropped because `goods` sends only a product id, and
    // those without a cost because the cost becomes the price.
    this.products = context
      .records(ProdutoSchema)
      .list({ match: { situacao: "ATIVO" }, limit: 120 })
      .filter(
        ({ composto, variations, precoCusto }) => !composto && precoCusto && !Object.keys(variations ?? {}).length,
      );
  }

  /**
   * The limits follow from the methods below: a quotation invites three suppliers, and an order
   * takes up to five products. With fewer, the upper bound of a draw could fall below zero.
   */
  get canBuy(): boolean {
    return this.vendors.length > 2 && this.products.length > 5;
  }

  private goods(count: number) {
    // Takes neighbouring products, so none appears twice in one order. With 20 products and a
    // count of 3, the highest start is 17, which still leaves products 17, 18 and 19.
    const start = this.dice.between(0, this.products.length - count);
    return this.products.slice(start, start + count).map(({ id = "", precoCusto = 0 }) => ({
      productId: id,
      quantity: this.dice.pick([6, 12, 24, 30, 48]),
      unitPrice: round(precoCusto),
    }));
  }

  /** Creates an order issued `daysAgo` days ago; one from today is a draft. */
  order(daysAgo: number): PurchaseOrderJson {
    const { context, dice } = this;
    // Delivery is due twelve days after issue: an order from 35 days ago was due 23 days ago. When
    // `daysAgo` is 0, the last spread adds nothing, so no issue or creation date is passed.
    const order = createPurchaseOrder(context, {
      ...vendorFields(dice.pick(this.vendors)),
      paymentTerms: dice.pick(["28 dias", "30/60 dias", "À vista no Pix", "21/42 dias"]),
      freightAmount: dice.pick([0, 0, 45, 80]),
      buyerName: "Helena Martins",
      expectedDeliveryDate: on(12 - daysAgo),
      items: this.goods(dice.between(2, 5)),
      ...(daysAgo && { issueDate: on(-daysAgo), createdAt: on(-daysAgo) }),
    });
    // Issuing goes through the rule, and its answer replaces the order, so callers get the issued
    // state and not the draft.
    return daysAgo ? callRuleNow(orders.issue, { id: order.id }, context).purchaseOrder! : order;
  }

  /**
   * Registers one receipt for the given share of each item. Rounding up keeps quantities whole and
   * above zero: half of 6 is 3, and 0.7 of 6 is 4.2, so 5 arrive and one is still missing.
   */
  receive({ id, number, items = [] }: PurchaseOrderJson, part: number): void {
    const receipt = {
      invoiceNumber: String(7000 + Number(number)),
      items: items.map(({ id: itemId, quantity = 0 }) => ({ itemId, quantity: Math.ceil(quantity * part) })),
    };
    callRuleNow(orders.registerReceipt, { purchaseOrderId: id, receipt }, this.context);
  }

  /** Creates a quotation with so many proposals; the last one lacks an item. */
  quotation(title: string, answers: number, daysAgo: number): QuotationJson {
    const { context, dice } = this;
    const asked = makeQuotation(context, this.goods(3), {
      title,
      requesterName: "Helena Martins",
      requestDate: on(-daysAgo),
      expirationDate: on(10),
    });
    const from = dice.between(0, this.vendors.length - 3);
    // Writes the status and three proposals directly instead of calling the request rule, which
    // would mail the suppliers.
    const withVendors = changeQuotation(context, asked.id, (quotation) => ({
      ...quotation,
      status: "QUOTATION_STATUS_REQUESTED",
      proposals: this.vendors.slice(from, from + 3).map(newProposal),
    }));
    // Saves one answer at a time, each on top of the one before. With no answers, the reduce
    // returns `withVendors` as it is.
    return withVendors.proposals!.slice(0, answers).reduce(
      (before, { id }, place) =>
        changeQuotation(context, before.id, (quotation) => {
          const proposal = quotation.proposals!.find((candidate) => candidate.id === id)!;
          // Lines are matched to the quotation's items by position, so both lists must be in the
          // same order.
          const items = proposal.items!.map((line, index) => {
            const { precoCusto = 10 } =
              this.products.find(({ id: productId }) => productId === quotation.items![index].productId) ?? {};
            // Prices vary from 88% to 112% of the cost: a cost of 50 with a draw of 95 gives
            // 47.50. A zero leaves the second item of the third proposal without a price.
            return {
              ...line,
              unitPrice: place === 2 && index === 1 ? 0 : round(precoCusto * (dice.between(88, 112) / 100)),
            };
          });
          const terms = {
            deliveryDays: dice.between(2, 15),
            paymentTerms: dice.pick(["28 dias", "30/60 dias"]),
            freightAmount: dice.pick([0, 35, 60]),
          };
          return withAnswer(quotation, proposal, { ...terms, items }, {});
        }),
      withVendors,
    );
  }
}

/**
 * Any size gets a draft order and a quotation with two answers out of three; only "full" gets the
 * later stages.
 */
const sample: Sample = (context, size) => {
  const buyer = new Buyer(context, makeDice("compras"));
  if (!buyer.canBuy) return;
  buyer.order(0);
  buyer.quotation("Reposição do mês", 2, 3);
  if (size !== "full") return;

  buyer.order(2);
  callRuleNow(orders.confirm, { id: buyer.order(4).id }, context);
  buyer.receive(buyer.order(9), 0.5);
  for (const daysAgo of [14, 21, 35]) buyer.receive(buyer.order(daysAgo), 1);
  // Kept in a variable because two steps need it: part of the goods arrives first, and then the
  // order is closed with the rest missing.
  const closed = buyer.order(28);
  buyer.receive(closed, 0.7);
  callRuleNow(orders.close, { id: closed.id, reason: "O resto não vem" }, context);
  callRuleNow(orders.cancel, { id: buyer.order(18).id, reason: "Preço mudou" }, context);

  makeQuotation(context, [], { title: "Embalagens do ano que vem", requesterName: "Helena Martins" });
  buyer.quotation("Compra do trimestre", 0, 1);
  buyer.quotation("Reforço para as festas", 3, 5);
  const awarded = buyer.quotation("Compra com a filial", 3, 12);
  const { items = [] } = compareProposals(awarded);
  // Takes the first best price of each item. The `!` holds because all three suppliers have
  // answered and only one of them leaves an item out, so each item has at least two prices.
  const winners = items.map(({ itemId, pricesByProposal = [] }) => ({
    quotationItemId: itemId,
    proposalId: pricesByProposal.find(({ bestPrice }) => bestPrice)!.proposalId,
  }));
  // The winners must be saved first, since the next call passes only the quotation's id and has to
  // find them there.
  callRuleNow(quotes.selectWinners, { id: awarded.id, winners }, context);
  callRuleNow(quotes.generatePurchaseOrder, { id: awarded.id }, context);
  callRuleNow(quotes.close, { id: buyer.quotation("Fornecedores novos", 1, 25).id, reason: "Compra adiada" }, context);
  callRuleNow(quotes.cancel, { id: buyer.quotation("Pedido extra", 0, 30).id, reason: "Lançada por engano" }, context);
};
export default sample;
