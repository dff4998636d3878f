/** Sample of a small jam kitchen: recipes, ingredients, waiting sales, and orders in every state. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProductionCostSchema } from "#schema/productioncost/productioncost_pb.js";
import { ProductionOrderService, type ProductionOrderJson } from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { hasRole } from "../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../core/context.ts";
import { callRuleNow } from "../../core/rules.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { createOrder } from "../orders/shared/orders.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { changeProductionOrder, createProductionOrder, standardCosts } from "./orders.ts";
import { withDemands } from "./demands.ts";

export const after = [
  "config",
  "merchandise",
  "person",
  "pipelines",
  "soldDocuments",
  "soldGlasses",
  "soldNotes",
  "stockHistory",
];

const { method } = ProductionOrderService;
/**
 * Counts from the day the sample is built, so its dates never grow stale: on(-12) is the start of
 * the day twelve days ago, on(5) that of the day in five days.
 */
const on = (days: number) => startOf(addDays(today(), days));

class Kitchen {
  private readonly context: Context;
  private readonly group: ProdutoJson;
  /**
   * Raised before use, so the first product gets P001 and the twelfth P012. It belongs to the
   * instance: a second Kitchen would give out the same codes again.
   */
  private count = 0;

  constructor(context: Context) {
    this.context = context;
    const categories = context.records(CategoriaSchema);
    // Takes the category of this name if there is one and creates it otherwise, so no second one
    // appears beside it.
    const { id: categoriaId, nome: categoriaNome } =
      categories.first({ match: { nome: "Produção própria" } }) ?? categories.create({ nome: "Produção própria" });
    this.group = { situacao: "ATIVO", categoriaId, categoriaNome };
  }

  /**
   * The order of the spreads decides who wins: the shared category and status first, then code and
   * tax unit, and last the caller's fields, which can replace any of these.
   */
  private add(product: ProdutoJson): ProdutoJson {
    return this.context.records(ProdutoSchema).create({
      ...this.group,
      codigoProduto: `P${String(++this.count).padStart(3, "0")}`,
      unTrib: product.un,
      ...product,
    });
  }

  /**
   * Creates an ingredient and books its opening stock at the same cost. An empty batchNumber
   * leaves out both batch control on the product and the batch on the stock line, so the two
   * always agree.
   */
  input(nome: string, un: string, cost: number, quantidade: number, batchNumber = ""): ProdutoJson {
    const product = this.add({
      nome,
      un,
      isFracionavel: un === "KG",
      insumo: true,
      precoCusto: cost,
      precoUltimaCompra: cost,
      hasBatchControl: Boolean(batchNumber),
    });
    const batch = batchNumber ? { batch: { batchNumber, manufacturingDate: on(-20), expirationDate: on(60) } } : {};
    moveStock(this.context, { origem: "MANUAL", origemId: `insumo ${product.id}`, referencia: "Estoque inicial" }, [
      { lineId: "1", produtoId: product.id!, quantidade, custoUnitario: cost, ...batch },
    ]);
    return product;
  }

  /**
   * Copies name, unit and cost of each part as they are now, so parts must be created first. For
   * the jam that is 5 × 8 + 3 × 4.5 + 10 × 1.9 = 72.5 for a rendimento of 10. A part without
   * precoCusto counts as 0.
   */
  recipe(product: ProdutoJson, rendimento: number, parts: [ProdutoJson, number][]): ProdutoJson {
    const composicao = parts.map(([{ id: itemId, nome, un, precoCusto = 0 }, quantidade], index) => ({
      id: String(index + 1),
      itemId,
      tipo: "PRODUTO",
      nome,
      un,
      quantidade,
      valorUnitario: precoCusto,
      valorUnitarioOriginal: precoCusto,
      total: precoCusto * quantidade,
    }));
    // The product comes last so that it can replace the unit: the dough is kept in KG, not UN.
    return this.add({ un: "UN", composto: true, composicaoFixa: true, rendimento, composicao, ...product });
  }

  /**
   * Returns undefined where there is no active customer, so callers must check before they use the
   * sale.
   */
  sell(
    { id: produtoId, nome, un, codigoProduto: codigo, valorUnitario }: ProdutoJson,
    quantidade: number,
    dueIn: number,
    place: number,
  ): PedidoJson | undefined {
    // The limit applies before the filter: only customers among the 200 people listed can be
    // chosen.
    const customers = this.context
      .records(PersonSchema)
      .list({ limit: 200 })
      .filter((person) => hasRole(person, "customer") && person.status !== "PERSON_STATUS_INACTIVE");
    // Places 1, 2 and 3 take the customers at index 3, 6 and 9, which spreads the sales; with
    // fewer customers the first one steps in.
    const customer = customers[place * 3] ?? customers[0];
    if (!customer) return undefined;
    const produtos = [
      {
        id: `${produtoId}${place}`,
        produtoId,
        nome,
        un,
        codigo,
        quantidade,
        numeroItem: 1,
        valorUnitario,
        valorUnitarioOriginal: valorUnitario,
      },
    ];
    return createOrder(this.context, {
      tipo: "ped",
      pessoa: customerOf(customer),
      previsaoEntrega: on(dueIn),
      produtos,
    });
  }

  order(
    product: ProdutoJson,
    plannedQuantity: number,
    expectedIn: number,
    more: ProductionOrderJson = {},
  ): ProductionOrderJson {
    // Worked out for this product and quantity. Since more is spread last, a caller could still
    // replace these costs or any other field.
    const extraCosts = standardCosts(this.context, product, plannedQuantity);
    return createProductionOrder(this.context, {
      productId: product.id,
      plannedQuantity,
      expectedDate: on(expectedIn),
      extraCosts,
      ...more,
    });
  }
}

const sample: Sample = (context, size) => {
  const kitchen = new Kitchen(context);
  const fruit = kitchen.input("Morango fresco", "KG", 8, 120, "MOR-01");
  const sugar = kitchen.input("Açúcar cristal", "KG", 4.5, 90);
  const glass = kitchen.input("Pote de vidro 300 g", "UN", 1.9, 260);
  const jam = kitchen.recipe(
    { nome: "Geleia de morango da casa 300 g", valorUnitario: 24.9, ncm: "20079910", hasBatchControl: true },
    10,
    [
      [fruit, 5],
      [sugar, 3],
      [glass, 10],
    ],
  );

  // Costs are recorded before the first order, because order() asks standardCosts for them as it
  // creates one.
  const costs = context.records(ProductionCostSchema);
  const active = { active: true, applyByDefault: true };
  costs.create({ ...active, name: "Energia e gás", type: "FIXED", value: 30, description: "Uma fornada" });
  costs.create({ ...active, name: "Rótulo", type: "PER_UNIT", value: 0.25 });
  // Any size but "full" ends here with a single order; void drops its result, as a sample returns
  // nothing.
  if (size !== "full") return void kitchen.order(jam, 20, 5);
  costs.create({ active: true, name: "Higienização da cozinha", type: "FIXED", value: 18 });
  costs.create({ active: true, name: "Embalagem para presente", type: "PER_UNIT", value: 2.4, tagNames: ["PRESENTE"] });

  const flour = kitchen.input("Farinha de trigo", "KG", 5.2, 80);
  const butter = kitchen.input("Manteiga sem sal", "KG", 38, 6);
  const dough = kitchen.recipe({ nome: "Massa amanteigada", un: "KG", isFracionavel: true, ncm: "19012000" }, 1, [
    [flour, 0.6],
    [butter, 0.3],
    [sugar, 0.15],
  ]);
  // Both parts are recipes themselves, so 50 packs take 50 / 10 × 1.8 = 9 kg of dough and 5
  // glasses of jam.
  const biscuits = kitchen.recipe(
    { nome: "Biscoito amanteigado com geleia 200 g", valorUnitario: 19.9, ncm: "19053100" },
    10,
    [
      [dough, 1.8],
      [jam, 1],
    ],
  );

  const sales = [kitchen.sell(jam, 12, 6, 1), kitchen.sell(jam, 5, 4, 2), kitchen.sell(biscuits, 20, 9, 3)];
  const finished = kitchen.order(jam, 40, -12, { notes: "Primeira fornada do mês" });
  // 38 good and 2 lost make up the 40 planned, entered before the order is finished.
  callRuleNow(method.addEntry, { id: finished.id, goodQuantity: 38, lostQuantity: 2 }, context);
  callRuleNow(method.finish, { id: finished.id }, context);
  const running = kitchen.order(jam, 30, 2);
  const [first] = sales;
  // Sales keep their position even when undefined, so this is the sale of 12 glasses or nothing.
  // Its 12 fit within the 30 of the running order.
  if (first) {
    const demands = [{ saleOrderId: first.id, saleOrderItemId: first.produtos![0].id, quantity: 12 }];
    changeProductionOrder(context, running.id, (order) => withDemands(context, order, demands));
  }
  // 8 of 30 leaves the order partly produced, and no finish follows.
  callRuleNow(method.addEntry, { id: running.id, goodQuantity: 8 }, context);
  kitchen.order(dough, 10, -2, { notes: "Para os biscoitos da semana" });
  kitchen.order(biscuits, 50, 7, { explodeSubAssemblies: true });
  // Started first, so that the delete meets an order already under way.
  const stopped = kitchen.order(dough, 4, -8);
  callRuleNow(method.start, { id: stopped.id }, context);
  callRuleNow(method.delete, { id: stopped.id }, context);
};
export default sample;
