import { enterSale, drawWish, linesText, openSales, receive, saleText, type Wish } from "./sales.ts";
import { step } from "./story.ts";
import { staff, type Colleague, type Sale, type Seller, type Way } from "./town.ts";

export const sell = step<Wish>({
  weight: 10,
  draw: drawWish,
  says: ({ by, customer, lines }) => `${by} sells ${linesText(lines)} to ${customer}.`,
  take: async (facts, town) => void (await enterSale(town, facts)),
});

const wayTexts: Partial<Record<Way, string>> = {
  cash: "in cash",
  pix: "by Pix",
  credit: "later, on credit",
  monthly: "later, with the monthly invoice",
};

export const payAtTill = step<{ sale: Sale; way: Way; by: Colleague }>({
  weight: 10,
  draw: (choice, town) => {
    const sale = choice.one(openSales(town));
    const ways: Way[] = sale.customer === "stranger" ? ["cash", "pix"] : ["cash", "pix", "credit"];
    return { sale, way: choice.one(ways), by: choice.one(["Bruna", "Lia"]) };
  },
  says: ({ sale, way, by }, town) =>
    `${by} takes the payment of ${saleText(town, sale)}: ${sale.customer} pays ${wayTexts[way]}.`,
  take: ({ sale, way, by }, town) => receive(town, sale, way, by),
});

export const chooseSeller = step<{ sale: Sale; seller: Seller; by: Colleague }>({
  weight: 5,
  draw: (choice, town) => ({
    sale: choice.one(openSales(town)),
    seller: choice.one(["Bruna", "Lia"]),
    by: choice.one(["Bruna", "Lia"]),
  }),
  says: ({ sale, seller, by }, town) => `${by} chooses ${seller} as the seller of ${saleText(town, sale)}.`,
  take: async ({ sale, seller, by }, town) => {
    await town.call(by, "PUT", `/pedidos/${sale.id}`, {
      id: sale.id,
      pedido: { vendedor: { id: staff[seller].id, nome: seller } },
      updateMask: { paths: ["vendedor"] },
    });
    sale.seller = seller;
  },
});
