/** Beer costs half between six and seven in the evening. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { reais } from "./paper.ts";
import { cents } from "./sales.ts";
import { step } from "./story.ts";
import { COMPANY, perTown } from "./town.ts";

/**
 * In cents; the company gets it as 11.90.
 */
const PRICE = 1190;
const bar = perTown((): { beer?: string } => ({}));
const at = (hours: number, minutes: number) => new Date().setHours(hours, minutes, 0, 0);

/** What was ordered before seven keeps its price, and what is added to the same line later costs the usual one. */
export const drinkBeer = step<{ early: number; late: number }>({
  weight: 2,
  draw: (choice) => {
    // The pick itself is dropped. From 18:00 on the list is empty and leaves nothing to choose,
    // since the step has to reach 18:30 of the same day.
    choice.one(Date.now() < at(18, 0) ? [PRICE] : []);
    return { early: choice.number(1, 4), late: choice.number(1, 4) };
  },
  says: ({ early, late }) => `Somebody orders ${early} beers at half past six and ${late} more at nine.`,
  take: async ({ early, late }, town) => {
    // Product and discount are made once for each town; later runs use the id kept here.
    if (!bar(town).beer) {
      const beer = { nome: "Cerveja", un: "UN", situacao: "ATIVO", valorUnitario: PRICE / 100 };
      const { produto } = await town.call<{ produto: ProdutoJson }>("Ana", "POST", "/produtos", { produto: beer });
      const hours = { horaInicio: "18:00", horaFim: "19:00", itens: [{ itemId: produto.id }] };
      await town.call("Ana", "POST", "/descontos", {
        desconto: { nome: "Happy hour", descontoPercentual: 50, ...hours },
      });
      bar(town).beer = produto.id;
    }
    await town.waitUntil(at(18, 30));
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: { tipo: "ped", produtos: [{ produtoId: bar(town).beer, quantidade: early }] },
    });
    await town.waitUntil(at(21, 0));
    const [known] = pedido.produtos!;
    const path = `/pedidos/${pedido.id}`;
    // The line gets its new total, not the addition: 3 early and 2 late are sent as 5.
    const changed = await town.call<{ pedido: PedidoJson }>("Ana", "PUT", `${path}/produtos/${known!.id}`, {
      ...{ product: { ...known, quantidade: early + late }, known },
    });
    const asked = cents(changed.pedido.divida);
    // With 3 early and 2 late this is 3 * 1190 / 2 = 1785 plus 2 * 1190 = 2380, together 4165
    // cents.
    const owed = (early * PRICE) / 2 + late * PRICE;
    town.paper.ask("stranger", "the till, for beer", asked, owed);
    town.tell(`They cost ${reais(asked)}.`);
    await town.call("Ana", "POST", `${path}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: changed.pedido.divida }],
    });
    const deal = { id: pedido.id! };
    // The debt is the sum reckoned here and the payment is what the company asked, so the two even
    // out only if both prices agree.
    town.paper.owe("stranger", COMPANY, owed, "beer", deal);
    town.paper.pay("stranger", "bank", asked, "Ana", deal);
  },
});
