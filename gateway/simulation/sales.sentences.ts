/*
 * Checks what the sales panel, the sale list and the reports tell. Each sentence gets the town and
 * a `compare` function, and hands over a label with two values that must agree. Most of them work
 * out the first value from the town's own sales, goods and money; `oneSum` instead holds the panel
 * against two reports. Money is compared in whole cents, and quantities as text with three
 * decimals.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { DashboardVendasResponseJson } from "#schema/pedido/tools_pb.js";
import { Context } from "../core/context.ts";
import { readSource } from "../modules/reports/shared/sources.ts";
import { HOLDER } from "./bank.ts";
import { TAXES } from "./paper.ts";
import { cents, isClosed, keptLines, saleText } from "./sales.ts";
import { sentence } from "./story.ts";
import { ORG, productIds, products, staff, type Sale, type Town } from "./town.ts";

/** The rows of a report on closed sales. */
async function told(town: Town, source: string): Promise<PedidoJson[]> {
  // The inner context has no user and serves only to look up Ana's record; the outer one then
  // reads as her, within `ORG`.
  const context = new Context(town.store, { user: new Context(town.store).users.get(staff.Ana.id), orgId: ORG });
  const conditions = [
    { fieldName: "tipo", value: "ped" },
    { fieldName: "situacao", value: "FECHADO" },
  ];
  return (await readSource(context, source, { conditions })) as PedidoJson[];
}

export const oneSum = sentence(
  "The sales panel and the reports on sales and sellers tell one sum",
  async (town, compare) => {
    const { meses = [] } = await town.call<DashboardVendasResponseJson>("Ana", "POST", "/pedidos/dashboard-vendas", {
      documento: "ped",
    });
    // Every month is rounded to cents before it is added, so no fractions pile up, and a month
    // without `faturado` counts as 0.
    const panel = meses.reduce((sum, { faturado }) => sum + cents(faturado?.total), 0);
    for (const source of ["vendas", "vendasVendedores"]) {
      const rows = await told(town, source);
      compare(
        `report “${source}”`,
        panel,
        rows.reduce((sum, { valorTotal }) => sum + cents(valorTotal), 0),
      );
    }
  },
);

export const states = sentence("A sale is open until nothing is to be paid for it any more", async (town, compare) => {
  const found = new Map((await town.list<PedidoJson>("/pedidos/list", { tipo: "ped" })).map((one) => [one.id, one]));
  for (const sale of town.sales) {
    // A sale merged into another counts as a part only while that whole stands. Once the whole is
    // cancelled too, plain “CANCELADO” is expected of its parts.
    const isPart = town.sales.some((whole) => whole.parts?.includes(sale) && !town.cancelled.has(whole));
    const over = isPart ? "USADO EM MESCLAGEM" : "CANCELADO";
    // Cancelling is looked at before closing, so a sale that is in both sets is expected as
    // cancelled.
    const expected = town.cancelled.has(sale) ? over : isClosed(town, sale) ? "FECHADO" : "PENDENTE";
    compare(saleText(town, sale), expected, found.get(sale.id)?.situacao ?? "missing");
  }
});

export const goodsInReport = sentence(
  "The report on products tells what was sold, and what of it came back",
  async (town, compare) => {
    const context = new Context(town.store, { user: new Context(town.store).users.get(staff.Ana.id), orgId: ORG });
    const ids = town.sales.filter((sale) => !town.cancelled.has(sale)).map(({ id }) => id);
    if (!ids.length) return;
    const rows = (await readSource(context, "vendasProdutos", { ids })) as {
      nome: string;
      quantidade: number;
      voltaram?: number;
    }[];
    // Products that nobody bought are compared too: the report must come to 0 for them.
    for (const id of productIds) {
      const { name } = products[id];
      // Returns come off on both sides: of 3 sold and 1 brought back, `keptLines` leaves 2, and
      // the report's row gives 3 - 1 = 2.
      const sold = town.sales.filter((sale) => !town.cancelled.has(sale)).flatMap((sale) => keptLines(town, sale));
      const expected = sold.reduce((sum, { product, quantity }) => sum + (product === id ? quantity : 0), 0);
      const found = rows
        .filter(({ nome }) => nome === name)
        .reduce((sum, { quantidade, voltaram = 0 }) => sum + quantidade - voltaram, 0);
      // Weights such as 1.345 leave tiny remainders when summed; fixed decimals keep these from
      // counting as a difference.
      compare(`${name} sold`, expected.toFixed(3), found.toFixed(3));
    }
  },
);

/** By which ways money comes to each place. */
const arriving = [
  [["Dinheiro"], /^drawer/],
  [["Pix", "Boleto"], /^bank$/],
  [["Cartão"], /^acquirer$/],
] as const;

export const moneyInReport = sentence(
  "The report on payments tells how sales were paid, less what went back",
  async (town, compare) => {
    const context = new Context(town.store, { user: new Context(town.store).users.get(staff.Ana.id), orgId: ORG });
    // What was put on credit, and what a note adds, is paid later, and stands in no report on sales.
    const isPaidAtOnce = (sale: Sale) =>
      !town.cancelled.has(sale) &&
      !town.signed.some((slip) => slip.sale === sale) &&
      !town.onAccount.has(sale) &&
      !town.paper.promises.some(({ deal, why }) => deal === sale && why === TAXES);
    const own = town.sales.filter(isPaidAtOnce);
    if (!own.length) return;
    const rows = (await readSource(context, "vendasPagamentos", { ids: own.map(({ id }) => id) })) as {
      forma: string;
      valor: number;
    }[];
    // What the holder of a card disputes was sold all the same.
    const moved = town.paper.money.filter(({ deal, to }) => own.includes(deal as Sale) && to !== HOLDER);
    for (const [names, places] of arriving) {
      // Money that enters a place adds and money that leaves it subtracts. With 5000 into one
      // drawer and 2000 given back from another, 3000 is expected, as the pattern matches both
      // drawers.
      const expected = moved.reduce(
        (sum, { from, to, cents: amount }) => sum + (places.test(to) ? amount : 0) - (places.test(from) ? amount : 0),
        0,
      );
      // Pix and Boleto are summed together because `placeOf` puts both into the bank, where the
      // town's money can't tell them apart by place.
      const found = rows
        .filter(({ forma }) => (names as readonly string[]).includes(forma))
        .reduce((sum, { valor }) => sum + cents(valor), 0);
      compare(`received by ${names.join(" and ")}`, expected, found);
    }
  },
);
