/** Sample of an optician's week: glasses at every stage, a late pair, a rework, and contact lenses. */
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { OticaFormulaJson, OticaParJson } from "#schema/pedido/optics_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { readMessage } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { noteExample } from "../../core/samples/examples.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { createOrder } from "../orders/shared/orders.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { isOptician } from "./shared/trade.ts";
import { bookPastPayments } from "../orders/shared/pastPayments.ts";

/**
 * The sales below need what these leave behind: customers to sell to, a cash payment method and
 * the stages of the laboratory.
 */
export const after = ["config", "paymentMethods", "person", "pipelines", "soldDocuments"];

/**
 * Exported because the sample with the terms finds the laboratory's record by this exact name.
 */
export const LABORATORY = "Laboratório Lentes do Vale";

const DAY = 86_400_000;
/** Noon of a day, so many days from now. */
const inDays = (days: number) => {
  // The clock is set to noon after the shift by whole days, so an hour gained or lost to daylight
  // saving time cannot move the result to a neighbouring day.
  const date = new Date(Date.now() + days * DAY);
  date.setHours(12, 0, 0, 0);
  return date.toISOString();
};
/** Today's events must be in the past. */
const daysAgo = (days: number) => (days ? inDays(-days) : new Date(Date.now() - 600_000).toISOString());

/**
 * Name, price in reais and NCM code. The text before the first comma becomes the key for lookups,
 * so it has to differ between the goods, and the samples below name them by its beginning.
 */
const goods = [
  ["Lente CR-39 antirreflexo, par", 180, "90015000"],
  ["Lente policarbonato com filtro azul, par", 320, "90015000"],
  ["Lente multifocal digital, par", 980, "90015000"],
  ["Armação acetato Serra 52-18", 300, "90031100"],
  ["Armação metal Pampulha 54-17", 260, "90031910"],
  ["Lente de contato mensal, caixa com 6", 210, "90013000"],
] as const;

/**
 * Holds what the sample sales have in common. Constructing it already writes the laboratory, the
 * doctor and the stocked products; after that, pair and sent build the optical data, and each call
 * of sell stores one finished sale.
 */
class Optician {
  readonly laboratory: PersonJson;
  private readonly context: Context;
  private readonly doctor: PersonJson;
  private readonly customers: PersonJson[];
  /**
   * Keyed by the product name up to its first comma.
   */
  private readonly products = new Map<string, { id?: string; nome: string; valorUnitario: number }>();
  /**
   * Counts the sales made so far, which decides whose turn it is among the customers.
   */
  private made = 0;

  constructor(context: Context) {
    this.context = context;
    const people = context.records(PersonSchema);
    // Eleven characters are the length of a CPF, so only private customers are taken and
    // companies, with their longer CNPJ, are left out.
    this.customers = people
      .list()
      .filter(({ tags = [], cpfCnpj = "" }) => cpfCnpj.length === 11 && tags.some(({ value }) => value === "customer"));
    this.laboratory = people.create({ name: LABORATORY, tags: [{ value: "supplier" }] });
    this.doctor = people.create({
      name: "Dra. Inês Caldeira",
      specialty: "Oftalmologia",
      registrationNumber: "CRM-MG 41877",
    });
    // The map grows only at the end of each round, so its size numbers the products from O1 to O6.
    // The cost is 40% of the price: 72 for the lenses at 180.
    for (const [nome, valorUnitario, ncm] of goods) {
      const { id = "" } = context.records(ProdutoSchema).create({
        nome,
        valorUnitario,
        ncm,
        un: "UN",
        situacao: "ATIVO",
        precoCusto: valorUnitario * 0.4,
        codigoProduto: `O${this.products.size + 1}`,
      });
      // Thirty of each are put in stock before anything is sold, at the same cost as in the
      // product's record.
      moveStock(context, { origem: "AJUSTE", origemId: id, referencia: "Estoque inicial" }, [
        { lineId: "1", produtoId: id, quantidade: 30, custoUnitario: valorUnitario * 0.4 },
      ]);
      this.products.set(nome.split(",")[0], { id, nome, valorUnitario });
    }
  }

  private product(name: string) {
    // The first key with this beginning wins, in the order of the goods: "Lente multifocal" finds
    // "Lente multifocal digital". A name that fits nothing throws here.
    return [...this.products].find(([nome]) => nome.startsWith(name))![1];
  }

  pair(uso: string, lens: string, more: OticaParJson = {}): OticaParJson {
    const [lente, armacao] = [this.product(lens), this.product("Armação acetato")];
    // What the caller passes comes last and replaces the defaults, which is how a pair gets the
    // customer's own frame. The merge is shallow: other measures would replace the whole set.
    return {
      id: newId(),
      uso,
      lenteProdutoId: lente.id,
      lenteDescricao: lente.nome,
      armacaoProdutoId: armacao.id,
      armacaoDescricao: armacao.nome,
      medidas: { horizontal: 52, vertical: 38, ponte: 18, diagonal: 55, haste: 145 },
      ...more,
    };
  }

  /** Data of glasses at the laboratory: sent some days ago, expected in some days. */
  sent(before: number, forecast: number, numeroOs: string): OticaParJson {
    // A negative forecast lies in the past: sent(10, -2, …) means sent ten days ago and due back
    // two days ago, which makes the pair late.
    return {
      laboratorio: {
        pessoaId: this.laboratory.id,
        pessoaNome: this.laboratory.name,
        numeroOs,
        enviadoEm: inDays(-before),
        previsao: inDays(forecast),
      },
    };
  }

  /** Creates a sale that is so many days old. `paid` is in reais, `stage` that of the laboratory, if it is there already. */
  sell(age: number, items: string[], otica: PedidoJson["otica"], { stage = "", paid = 0, promise = 4 } = {}): void {
    const { context } = this;
    const createdAt = daysAgo(age);
    // Customers take turns: with three of them, the fourth sale goes to the first again. Without
    // any, the remainder is NaN, the lookup gives undefined, and the sale is made without a
    // customer.
    const customer = this.customers[this.made++ % this.customers.length];
    const created = createOrder(context, {
      tipo: "ped",
      createdAt,
      pessoa: customer && customerOf(customer),
      previsaoEntrega: inDays(promise),
      produtos: items.map((name, index) => {
        // Name and price are copied from the product into the line, with the original price equal
        // to the price, so no line carries a discount.
        const { id: produtoId, nome, valorUnitario } = this.product(name);
        return {
          id: newId(),
          numeroItem: index + 1,
          produtoId,
          nome,
          un: "UN",
          quantidade: 1,
          valorUnitario,
          valorUnitarioOriginal: valorUnitario,
          diasGarantia: 365,
        };
      }),
      otica: {
        ...otica,
        receita: {
          tipo: "OCULOS",
          origem: "RECEITA_MEDICA",
          medicoId: this.doctor.id,
          medicoNome: this.doctor.name,
          medicoRegistro: this.doctor.registrationNumber,
          data: inDays(-age - 6),
          ...otica?.receita,
        },
      },
    });
    // Other pipelines are skipped by id, so a stage of theirs with the same code cannot be picked.
    const stages = context
      .records(AcompanhamentoSchema)
      .list()
      .flatMap(({ id, etapas = [] }) => (id === "pipeline-laboratorio" ? etapas : []));
    // With no stage given nothing matches, all four names are undefined, and the sale stays
    // outside the laboratory's pipeline.
    const { id, code, name, color } = stages.find((entry) => entry.code === stage) ?? {};
    const method = context.records(PaymentMethodSchema).first({ match: { tipoPagamento: "DINHEIRO" } });
    // Without a cash method in the records the sale gets no payment entry, whatever was passed as
    // paid.
    const pagamentos =
      paid && method
        ? [
            {
              id: newId(),
              situacao: "EFETIVADO",
              formaPagamentoId: method.id,
              formaPagamentoNome: method.nome,
              tipoPagamento: method.tipoPagamento,
              valorPago: paid,
              valorLiquido: paid,
              createdAt,
              updatedAt: createdAt,
            },
          ]
        : [];
    // Compared in cents, so fractions of a real cannot spoil the equality. With a total of 480, a
    // payment of 240 leaves the sale open and 480 closes it.
    const isPaid = toCents(paid) >= toCents(created.valorTotal);
    // Each condition that fails spreads nothing, so the order keeps its own value there. The stage
    // counts as entered yesterday, and a delivered sale as handed over yesterday, whatever the
    // sale's age.
    const sale = settleOrder({
      ...created,
      pagamentos,
      ...(id && { acompanhamento: { id, code, name, color, enteredAt: inDays(-1) } }),
      ...(isPaid && { situacao: "FECHADO", dataHoraFechamento: createdAt }),
      ...(code === "ENTREGUE" && { dataHoraEntrega: inDays(-1) }),
    });
    // The settled sale is stored under the id of the order just created. The payments are booked
    // last, from this same settled object, since the created order did not have them yet.
    context.store.put(PedidoSchema.typeName, context.orgId, { id: sale.id!, data: readMessage(PedidoSchema, sale) });
    noteExample(context.orgId, sale.id!, PedidoSchema.typeName);
    bookPastPayments(context, sale);
  }
}

const near = { esferico: -1.25, cilindro: -0.5, eixo: 90, dnp: 31.5 };
/**
 * Called without arguments it gives a short-sighted customer, and the axis of 90 belongs to the
 * right eye only, the one with a cylinder.
 */
const eyes = (od: OticaFormulaJson = near, oe: OticaFormulaJson = { esferico: -1.5, dnp: 31 }) => ({ od, oe });
const reading = { esferico: 1, adicao: 2, dnp: 32, dnpPerto: 30 };

const sample: Sample = (context) => {
  if (!isOptician(context)) return;
  // Creates records at once, so it must stay below the check of the trade: other companies get
  // nothing from this sample.
  const shop = new Optician(context);
  const simple = ["Lente CR-39", "Armação acetato"];
  // Lenses at 180 and the acetate frame at 300: paying this much closes a simple sale.
  const total = 480;
  // Values measured at the check, slightly off those ordered: the left sphere is −1.56 instead of
  // −1.50, a difference of 0.06, which is within the 0.12 named in the rework below.
  const checked = {
    od: { esferico: -1.25, cilindro: -0.5, eixo: 91 },
    oe: { esferico: -1.56 },
    montadoPor: "Davi Moura",
    conferidoPor: "Paulo Arantes",
    conferidoEm: inDays(-1),
  };

  // Sold today, unpaid and not at the laboratory yet.
  shop.sell(0, simple, { ...eyes(), pares: [shop.pair("LONGE", "Lente CR-39")] });
  shop.sell(
    2,
    simple,
    { ...eyes(), pares: [shop.pair("LONGE", "Lente CR-39", shop.sent(1, 4, "48213"))] },
    { stage: "NO_LABORATORIO", paid: 240, promise: 5 },
  );
  // The late pair: due from the laboratory two days ago and promised to the customer for
  // yesterday. Half of 980 + 260 = 1240 is paid, so the sale is still open.
  shop.sell(
    12,
    ["Lente multifocal", "Armação metal"],
    {
      ...eyes(reading, reading),
      pares: [
        shop.pair("MULTIFOCAL", "Lente multifocal", { alturaOd: 19, alturaOe: 19, ...shop.sent(10, -2, "48102") }),
      ],
    },
    { stage: "NO_LABORATORIO", paid: 620, promise: -1 },
  );
  // Built ahead of the sale because the occurrence has to refer to the pair by its generated id.
  const again = shop.pair("LONGE", "Lente policarbonato", {
    laboratorio: { pessoaId: shop.laboratory.id, pessoaNome: shop.laboratory.name, numeroOs: "48077" },
  });
  // Paid in full with 320 + 260 = 580, so the sale is closed although its glasses are back at the
  // laboratory.
  shop.sell(
    15,
    ["Lente policarbonato", "Armação metal"],
    {
      ...eyes(),
      pares: [again],
      ocorrencias: [
        {
          id: newId(),
          parId: again.id,
          descricao: "OE esférico: pedido −1,50, medido −1,75 (tolerância 0,12).",
          abertaEm: inDays(-1),
          abertaPor: "Paulo Arantes",
          novaEntrega: inDays(6),
        },
      ],
    },
    { stage: "NO_LABORATORIO", paid: 580, promise: 6 },
  );
  shop.sell(
    8,
    simple,
    { ...eyes(), pares: [shop.pair("LONGE", "Lente CR-39", shop.sent(7, -1, "48155"))] },
    { stage: "MONTAGEM", paid: total, promise: 1 },
  );
  // Ready for pickup with 180 of the 480 still to be paid.
  shop.sell(
    9,
    simple,
    { ...eyes(), pares: [shop.pair("LONGE", "Lente CR-39", { ...shop.sent(8, -2, "48140"), conferencia: checked })] },
    { stage: "PRONTO_RETIRADA", paid: 300, promise: 0 },
  );
  // Two pairs but only one frame sold, as the second goes into the customer's own: 180 + 300 + 180
  // = 660, all paid. The measured values are replaced to suit the reading prescription.
  shop.sell(
    10,
    [...simple, "Lente CR-39"],
    {
      ...eyes(reading, reading),
      pares: [
        shop.pair("LONGE", "Lente CR-39", {
          ...shop.sent(9, -3, "48131"),
          conferencia: { ...checked, od: { esferico: 1 }, oe: { esferico: 1 } },
        }),
        shop.pair("PERTO", "Lente CR-39", {
          armacaoPropria: true,
          armacaoProdutoId: "",
          armacaoDescricao: "Armação do cliente, marrom",
          ...shop.sent(9, -3, "48132"),
        }),
      ],
    },
    { stage: "PRONTO_RETIRADA", paid: 660, promise: 0 },
  );
  shop.sell(
    21,
    simple,
    { ...eyes(), pares: [shop.pair("LONGE", "Lente CR-39", { ...shop.sent(20, -13, "47990"), conferencia: checked })] },
    { stage: "ENTREGUE", paid: total, promise: -12 },
  );
  const lens = { curvaBase: "8.6", diametro: "14.2", marcaModelo: "Mensal asférica" };
  // The type given here overrides the glasses that sell assumes. There is no stage, since these
  // lenses do not pass through the laboratory, and 210 pays for the one box.
  shop.sell(
    3,
    ["Lente de contato"],
    {
      ...eyes({ esferico: -2.25 }, { esferico: -2.5 }),
      receita: { tipo: "LENTE_CONTATO" },
      lenteContato: { od: lens, oe: lens, descarte: "Mensal", caixas: 1 },
    },
    { paid: 210 },
  );
};
export default sample;
