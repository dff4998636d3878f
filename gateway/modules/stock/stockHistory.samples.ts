/** Samples of ninety days of stock movements: for the sample sales, purchases, and documents in every state. */
import { AjusteEstoqueService } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { StockMovementSchema, type ItemJson, type StockMovementJson } from "#schema/stockmovement/stock_movement_pb.js";
import { fromCents, lineTotal } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { makeInstalments } from "../../../src/modules/stock/shared/instalments.ts";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { callRuleNow } from "../../core/rules.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { takeCategory, takeProduct } from "./countedGoods.ts";
import { moveStock } from "./shared/moveStock.ts";

/**
 * The code below reads stored products, vendors and sales, so these must exist before it runs.
 */
export const after = ["config", "merchandise", "person", "purchasing", "soldDocuments"];

const DAY = 86_400_000;
/**
 * A negative number gives a moment in the future, as for the first instalment below.
 */
const daysAgo = (days: number) => new Date(Date.now() - days * DAY).toISOString();

/**
 * Writes backdated documents and movements. Call its methods from the oldest date to the newest:
 * what can be sold or has to be bought depends on the stock at the moment of the call, not on the
 * date that is written.
 */
class History {
  private readonly context: Context;
  private readonly dice: Dice;
  private readonly goods: Map<string, ProdutoJson>;
  private readonly suppliers: PersonJson[];

  constructor(context: Context) {
    this.context = context;
    this.dice = makeDice(`${context.orgId}.stock`);
    // Leaves out kits, products with variations, the variations themselves, and goods with batches
    // or serial numbers, because the movements written here name only a product and a quantity.
    const plain = ({ nome = "", composto, variations, variation, hasBatchControl, hasSerialControl }: ProdutoJson) =>
      // Keep round quantities for products that people search for by name.
      !/^(Café da casa|Queijo Minas)/.test(nome) &&
      !composto &&
      !Object.keys(variations ?? {}).length &&
      !variation?.parentId &&
      !hasBatchControl &&
      !hasSerialControl;
    this.goods = new Map(
      context
        .records(ProdutoSchema)
        .list()
        .filter(plain)
        .map((product) => [product.id!, product]),
    );
    this.suppliers = context
      .records(PersonSchema)
      .list()
      .filter(({ tags = [] }) => tags.some(({ value }) => value === "vendor"));
  }

  /**
   * `document` draws a supplier even for goods going out, so there must be at least one.
   */
  get isReady(): boolean {
    return this.goods.size > 20 && this.suppliers.length > 0;
  }

  /**
   * Reads the record anew, since the copies in `goods` keep the balance from when this object was
   * built.
   */
  private stock(id: string): number {
    return this.context.records(ProdutoSchema).get(id).quantidadeEstoqueTotal ?? 0;
  }

  /** Use the keys of the sale, so that cancelling it returns the goods. */
  sell(order: PedidoJson): void {
    const { id = "", numero, pessoa, createdAt, produtos = [] } = order;
    const document = {
      origem: "VENDA" as const,
      origemId: id,
      origemNumero: String(numero),
      referencia: documentLabel(order),
      pessoaId: pessoa?.id,
      pessoaNome: pessoa?.nome,
      createdAt,
    };
    // Lines are moved one at a time, each checked against what the one before has left. With 10 in
    // stock and two lines of 6, the second finds 4 and gets no movement. Lines of products outside
    // `goods` are passed over too.
    for (const { id: lineId = "", produtoId = "", quantidade = 0, valorUnitario } of produtos) {
      if (this.goods.has(produtoId) && this.stock(produtoId) >= quantidade)
        moveStock(this.context, document, [{ lineId, produtoId, quantidade: -quantidade, valorUnitario }]);
    }
  }

  /**
   * Valued at cost, also when the goods go out. The new id later becomes the `lineId` of the
   * movement.
   */
  private item({ id: produtoId, nome, un, codigoProduto, precoCusto }: ProdutoJson, quantidade: number): ItemJson {
    return {
      id: newId(),
      produtoId,
      produtoNome: nome,
      un,
      codigo: codigoProduto,
      quantidade,
      valorUnitario: precoCusto,
      total: fromCents(lineTotal(precoCusto, quantidade)),
    };
  }

  /**
   * Worked out again on each access. A product without a minimum counts as short at 0 or below;
   * inactive ones are never bought.
   */
  private get low(): ProdutoJson[] {
    return [...this.goods.values()].filter(
      ({ id = "", quantidadeMinima = 0, situacao }) => situacao === "ATIVO" && this.stock(id) <= quantidadeMinima,
    );
  }

  /** Purchases of all products that are short, so that each has a supplier. */
  firstPurchases(age: number): void {
    // Takes the list once: every purchase raises stock, and a list that shrinks during the loop
    // would shift the slices, so that some products were skipped. 14 products give documents of 6,
    // 6 and 2 lines. With one piece each, a product at 0 with a minimum of 1 or more is still
    // short for `restock`.
    const { low } = this;
    for (let from = 0; from < low.length; from += 6)
      this.document(
        "INPUT",
        age,
        low.slice(from, from + 6).map((product) => this.item(product, 1)),
        { motivo: "Primeira compra" },
      );
  }

  /** Buys some of the short products from one supplier. */
  restock(age: number): void {
    // Six lines at most; the rest wait for the next call. Each line buys half the maximum, rounded
    // up: 13 for a maximum of 25, and 12 where none is set.
    const low = this.low.slice(0, 6);
    if (low.length)
      this.document(
        "INPUT",
        age,
        low.map((product) => this.item(product, Math.ceil((product.quantidadeMaxima ?? 24) / 2))),
        { motivo: "Reposição" },
      );
  }

  some(count: number): ItemJson[] {
    const products = [...this.goods.values()].filter(({ id = "" }) => this.stock(id) > 5);
    // Products are drawn independently, so one may appear on two lines, which differ by their ids.
    return Array.from({ length: count }, () => this.item(this.dice.pick(products), this.dice.between(1, 3)));
  }

  /** Creates a document that was finalised so many days ago. */
  document(type: "INPUT" | "OUTPUT", age: number, produtos: ItemJson[], more: StockMovementJson = {}): void {
    const { context } = this;
    const records = context.records(StockMovementSchema);
    const { id: personId, name, cpfCnpj } = this.dice.pick(this.suppliers);
    const createdAt = daysAgo(age);
    const total = fromCents(produtos.reduce((sum, item) => sum + lineTotal(item.valorUnitario, item.quantidade), 0));
    // Made beforehand, because the stored document and its movements must carry the same id.
    const id = newId();
    // `more` is spread last into the record, so its state has to be known here already: it decides
    // on the movement date and on whether stock moves at all.
    const situacao = more.situacao ?? "FINALIZADA";
    const numero = records.nextNumber("numero", { type });
    const pessoa = type === "INPUT" ? { id: personId, nome: name, cpfCnpj } : undefined;
    records.create(
      {
        type,
        numero,
        situacao,
        pessoa,
        produtos,
        total,
        createdAt,
        dataHoraMovimento: situacao === "FINALIZADA" ? createdAt : undefined,
        ...more,
      },
      id,
    );
    // Pending and cancelled documents are only stored. The cancelled sample therefore has no
    // movement that would need reversing.
    if (situacao !== "FINALIZADA") return;
    // Items hold positive quantities, and the type gives the direction: 3 pieces become −3 for an
    // output. Only incoming goods pass on a cost.
    const sign = type === "INPUT" ? 1 : -1;
    moveStock(
      context,
      {
        origem: "MANUAL",
        origemId: id,
        origemNumero: String(numero),
        referencia: `${sign > 0 ? "Entrada" : "Saída"} nº ${numero}`,
        motivo: more.motivo,
        pessoaId: pessoa?.id,
        pessoaNome: pessoa?.nome,
        createdAt,
      },
      produtos.map(({ id: lineId = "", produtoId = "", quantidade = 0, valorUnitario }) => ({
        lineId,
        produtoId,
        quantidade: sign * quantidade,
        valorUnitario,
        custoUnitario: sign > 0 ? valorUnitario : undefined,
      })),
    );
  }
}

/** Sample of an unfinished stock count. */
function countHalf(context: Context, dice: Dice): void {
  const category = context.records(CategoriaSchema).first({ match: { nome: "Cafés" } });
  if (!category) return;
  const run = callRuleNow;
  const { ajusteEstoque: { id: ajusteId = "" } = {} } = run(
    AjusteEstoqueService.method.create,
    { ajusteEstoque: { motivo: "Contagem da prateleira de cafés" } },
    context,
  );
  // The products must be taken into the count first; reading it again then gives the item ids and
  // the balances that the entries below start from.
  for (const id of takeCategory(context, ajusteId, category.id!)) takeProduct(context, ajusteId, id);
  const { ajusteEstoque: { produtos = [] } = {} } = run(AjusteEstoqueService.method.get, { id: ajusteId }, context);
  // Enters the first half, rounded up: of 7 items 4 get a quantity and 3 stay open. About one in
  // four differs from its balance, by −2 to 1, and never falls below 0: a balance of 1 with a roll
  // of −2 gives 0.
  for (const { id: itemId, saldo = 0 } of produtos.slice(0, Math.ceil(produtos.length / 2))) {
    const quantidade = Math.max(0, saldo + (dice.chance(0.25) ? dice.between(-2, 1) : 0));
    run(AjusteEstoqueService.method.updateProduto, { ajusteId, itemId, produto: { quantidade } }, context);
  }
}

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const history = new History(context);
  if (!history.isReady) return;
  // One transaction, so a failure halfway leaves no partial history behind.
  context.transaction(() => {
    // Sorted by date because earlier sales must have the first claim on the stock.
    const sales = context
      .records(PedidoSchema)
      .list({
        match: { tipo: "ped", situacao: ["FECHADO", "PENDENTE"] },
        conditions: [{ fieldName: "createdAt", operator: "GTE", value: daysAgo(89) }],
      })
      .sort((a, b) => a.createdAt!.localeCompare(b.createdAt!));
    history.firstPurchases(89);
    // Seven windows, starting at 89, 75, 61, 47, 33, 19 and 5 days ago. Each includes its start
    // but not its end, so no sale is taken twice; the last one reaches past today and catches the
    // newest sales.
    for (let age = 89; age > 0; age -= 14) {
      for (const sale of sales.filter(
        ({ createdAt = "" }) => createdAt < daysAgo(age - 14) && createdAt >= daysAgo(age),
      ))
        history.sell(sale);
      // Dated at the end of the window, after its sales and ahead of the next ones. The last
      // restock is 19 days old; without the limit, the window of 5 would date one 9 days ahead.
      if (age > 20) history.restock(age - 14);
    }
    history.document("OUTPUT", 6, history.some(3), { motivo: "Degustação na loja" });
    history.document("OUTPUT", 0, history.some(2), { motivo: "Doação para a festa da escola", situacao: "PENDENTE" });
    history.document("INPUT", 3, history.some(2), {
      motivo: "Compra na feira",
      situacao: "CANCELADA",
      motivoCancelamento: "Lançada em duplicidade",
      dataHoraCancelamento: daysAgo(2),
      cancelamentoUsuarioNome: "Sistema",
    });
    // Kept in a variable because the instalments have to add up to the same lines that the
    // document stores.
    const items = history.some(4);
    const total = items.reduce((sum, item) => sum + item.total!, 0);
    history.document("INPUT", 0, items, {
      motivo: "Compra direta do produtor",
      situacao: "PENDENTE",
      parcelas: makeInstalments({ total, count: 3, first: daysAgo(-30) }),
    });
    // Comes last, so that the count starts from the balances after all movements above.
    countHalf(context, makeDice(`${context.orgId}.count`));
  });
};
export default sample;
