/** Sample sales of one year: documents of every type, situation and stage. */
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoPagamentoJson, PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoEventJson, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { instalmentsOf } from "../../../src/modules/titles/shared/instalments.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import { warrantyOf } from "../../../src/modules/orders/shared/warranty.ts";
import type { Context } from "../../core/context.ts";
import { type JsonObject, readMessage } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { makeDice, type Dice } from "../../core/samples/dice.ts";
import { noteExample } from "../../core/samples/examples.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { versionOf } from "./shared/offered.ts";
import { bookPastPayments } from "./shared/pastPayments.ts";

/**
 * Shop reads people, products, services, payment methods and pipelines once, in its constructor,
 * so whatever the documents draw on has to be stored before this sample runs.
 */
export const after = [
  "accounts",
  "config",
  "merchandise",
  "paymentMethods",
  "person",
  "pharmacy",
  "pipelines",
  "restaurant",
  "services",
];

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
/**
 * A fixed 24 hours, not a calendar day: inHours sets the local hour first and then subtracts
 * these, so a clock change in between shifts the result by an hour.
 */
const DAY = 24 * HOUR;

/** A time within opening hours so many days ago, never in the future. */
const inHours = (daysAgo: number, hour: number, minute: number): number =>
  Math.min(new Date().setHours(hour, minute, 0, 0) - daysAgo * DAY, Date.now() - 10 * MINUTE);

const notes = [
  "Entregar na portaria.",
  "Embalar para presente.",
  "Cliente busca depois das 17h.",
  "Ligar antes de entregar.",
  "Nota em nome da empresa.",
  "Trocar o café moído por grão, se faltar.",
];
const defects = [
  "Não aquece",
  "Vaza água pelo grupo",
  "Moinho travado",
  "Pressão abaixo do normal",
  "Display apagado",
  "Faz barulho ao moer",
];
/**
 * Pairs of machine type and model; machine() takes them apart by position.
 */
const machines = [
  ["Máquina de espresso", "Linea Uno"],
  ["Moinho", "M47"],
  ["Máquina de espresso", "Duo 2"],
  ["Cafeteira", "Filtro 10L"],
];
const reasons = ["Cliente desistiu", "Item em falta", "Lançado em duplicidade", "Endereço fora da área de entrega"];

/**
 * Draws documents from the company's own records and stores them. A document passes through
 * make(), which fills and totals it, then finish(), which gives it an end, and last keep(), which
 * numbers and writes it. Until keep() runs nothing is stored, so the caller may still change or
 * sort the documents.
 */
class Shop {
  private readonly context: Context;
  private readonly dice: Dice;
  private readonly customers: PersonJson[];
  private readonly sellers: PersonJson[];
  private readonly products;
  private readonly services;
  private readonly methods;
  private readonly pipelines;
  /**
   * The last number given out for each document type, counted by keep().
   */
  private readonly numbers = new Map<string, number>();

  constructor(context: Context, dice: Dice) {
    this.context = context;
    this.dice = dice;
    const people = context.records(PersonSchema).list();
    const withRole = (role: string) =>
      people.filter(
        ({ tags = [], status }) => status !== "PERSON_STATUS_INACTIVE" && tags.some(({ value }) => value === role),
      );
    this.customers = withRole("customer");
    this.sellers = withRole("salesman");
    // A drawn product becomes a line without a variation and with its list price, so products with
    // variations, without a price, inactive or marked as insumo are left out here.
    this.products = context
      .records(ProdutoSchema)
      .list()
      .filter(
        ({ situacao, valorUnitario, variations, insumo }) =>
          situacao !== "INATIVO" && Number(valorUnitario) > 0 && !insumo && !Object.keys(variations ?? {}).length,
      );
    this.services = context.records(ServicoSchema).list();
    this.methods = context
      .records(PaymentMethodSchema)
      .list()
      .filter(({ tipoPagamento, disponivelVenda }) => tipoPagamento !== "CARTA CREDITO" && disponivelVenda);
    this.pipelines = context.records(AcompanhamentoSchema).list();
  }

  /**
   * Without customers, products or payment methods there is nothing to draw from. Sellers and
   * pipelines may be missing: make() and stage() do without them.
   */
  get isReady(): boolean {
    return this.customers.length > 0 && this.products.length > 0 && this.methods.length > 0;
  }

  private product(): PedidoProdutoJson {
    const { dice } = this;
    const { id, nome, un, codigoProduto, valorUnitario, ncm, custoMedio, precoCusto, primaryMedia } = dice.pick(
      this.products,
    );
    // Goods sold by weight get quarters of a kilo: a draw of 6 gives 1.5 kg. Others are mostly
    // bought in small numbers, with up to 12 now and then.
    const quantidade = un === "KG" ? dice.between(2, 12) / 4 : dice.between(1, dice.chance(0.2) ? 12 : 3);
    // In whole currency, not cents. The discount below multiplies it by a percentage, which gives
    // cents directly: 40.00 at 5 percent is 40 × 5 = 200 cents, or 2.00.
    const subtotal = Number(valorUnitario) * quantidade;
    return {
      id: newId(),
      produtoId: id,
      nome,
      un,
      codigo: codigoProduto,
      ncm,
      quantidade,
      valorUnitario,
      valorUnitarioOriginal: valorUnitario,
      custoUnitario: custoMedio || precoCusto,
      imagemUrl: primaryMedia?.url,
      descontoValor: dice.chance(0.12) ? fromCents(Math.round(subtotal * dice.between(2, 6))) : 0,
    };
  }

  private service(): PedidoServicoJson {
    const { dice } = this;
    const { id, nome, un, codigo, valorUnitario } = dice.pick(this.services);
    // A ride is known by its name alone. It gets a larger quantity, from 8 to 60, and its own
    // category; other services are sold once or twice.
    const isRide = nome === "Deslocamento";
    return {
      id: newId(),
      servicoId: id,
      servicoNome: nome,
      un,
      codigo,
      valorUnitario,
      valorUnitarioOriginal: valorUnitario,
      quantidade: isRide ? dice.between(8, 60) : dice.between(1, 2),
      categoria: isRide ? "SERVICO_CATEGORIA_DESLOCAMENTO" : "SERVICO_CATEGORIA_UNSPECIFIED",
    };
  }

  private payments(order: PedidoJson, at: string): PedidoPagamentoJson[] {
    const { dice } = this;
    const total = toCents(order.valorTotal);
    // Methods whose minimum sale is above the total are out, and so are those with a percentage
    // discount, because the parts paid below add up to the full total.
    const usable = this.methods.filter(
      ({ valorVendaMaiorQue, descontoPercentual }) =>
        Number(valorVendaMaiorQue ?? 0) <= Number(order.valorTotal) && !descontoPercentual,
    );
    // Payment methods without receivables, which most customers use.
    const atOnce = usable.filter(({ lancarContasReceber }) => !lancarContasReceber);
    // Some sales above 100.00 (10,000 cents) are paid in two parts. The second part is what the
    // first leaves over, so no cent is lost: 12,345 becomes 6,172 and 6,173.
    const parts =
      total > 10_000 && dice.chance(0.15) ? [Math.floor(total / 2), total - Math.floor(total / 2)] : [total];
    return parts.map((cents) => {
      // Methods without receivables stand in this list three times, twice by themselves and once
      // within the usable ones. With 3 of them among 5 usable methods, 9 of the 11 entries are
      // theirs.
      const method = dice.pick([...atOnce, ...atOnce, ...usable]);
      const id = newId();
      // A method that defines no instalments gets one. The day is cut from a UTC time, so late in
      // the evening it may differ from the local day. Instalment ids are built from the payment's
      // id, which is why that is made first.
      const parcelas = instalmentsOf(cents, method.parcelas?.length || 1, at.slice(0, 10), method).map((part) => ({
        ...part,
        id: `${id}-${part.numero}`,
      }));
      return {
        id,
        situacao: "EFETIVADO",
        formaPagamentoId: method.id,
        formaPagamentoNome: method.nome,
        tipoPagamento: method.tipoPagamento,
        valorPago: fromCents(cents),
        valorLiquido: fromCents(cents),
        numeroParcelas: parcelas.length,
        parcelas,
        createdAt: at,
        updatedAt: at,
      };
    });
  }

  /**
   * The stage a document has reached in the pipeline of its type, or undefined if the type has no
   * pipeline or the pipeline no stages.
   */
  private stage(tipo: string, isDone: boolean, at: string): PedidoJson["acompanhamento"] {
    const stages = this.pipelines.find(({ type }) => type === documentType(tipo).pipeline)?.etapas ?? [];
    if (!stages.length) return undefined;
    const last = stages.findIndex(({ code }) => code === "ENTREGUE");
    // A finished document stands at ENTREGUE, if the pipeline has it. Others draw a stage before
    // it: with ENTREGUE at index 4, one from 0 to 3. Without ENTREGUE the last two stages are left
    // out instead, so five stages also give 0 to 2, even for a finished document.
    const { id, code, name, color } =
      isDone && last >= 0
        ? stages[last]
        : stages[this.dice.between(0, Math.max(0, (last < 0 ? stages.length - 2 : last) - 1))];
    return { id, code, name, color, enteredAt: at };
  }

  /** Creates a document dated so many days ago. */
  make(tipo: string, age: number, more: PedidoJson = {}): PedidoJson {
    const { dice } = this;
    // The minute follows from the age, so it needs no draw: 9 days ago gives 63 % 50 = 13. The
    // hour lies between 8 and 17.
    const made = inHours(age, 8 + dice.between(0, 9), (age * 7) % 50);
    const createdAt = new Date(made).toISOString();
    const seller = this.sellers.length ? dice.pick(this.sellers) : undefined;
    const customer = customerOf(dice.pick(this.customers));
    const isService = tipo === "os";
    // The members in `more` are spread last and replace what was drawn, such as the customer.
    // Totals are settled after that, so they include any values given by the caller.
    const settled = settleOrder(
      {
        id: newId(),
        tipo,
        situacao: "PENDENTE",
        userName: seller?.name,
        orgId: this.context.orgId,
        pessoa: customer,
        vendedor: seller && { id: seller.id, nome: seller.name },
        createdAt,
        dataHoraRegistro: createdAt,
        obs: !isService && dice.chance(0.15) ? dice.pick(notes) : "",
        origin: { name: tipo === "cart" ? "Loja virtual" : dice.chance(0.8) ? "Balcão" : "WhatsApp" },
        tags: dice.chance(0.12) ? [{ value: "ENTREGA AGENDADA", color: "#2563eb" }] : [],
        produtos: Array.from({ length: isService ? 0 : dice.between(1, 5) }, () => this.product()).map(
          (line, index) => ({ ...line, numeroItem: index + 1 }),
        ),
        servicos: Array.from({ length: isService ? dice.between(1, 3) : dice.chance(0.1) ? 1 : 0 }, () =>
          this.service(),
        ).map((line, index) => ({ ...line, numeroItem: index + 1 })),
        ...(isService && this.machine()),
        ...(dice.chance(0.25) &&
          !isService && { valorFrete: 12, previsaoEntrega: new Date(made + 2 * DAY).toISOString() }),
        ...more,
      },
      () => Number(seller?.vendedor?.comissao ?? 0),
    );
    return settled;
  }

  private machine(): PedidoJson {
    const [tipoObjetoNome, modelo] = this.dice.pick(machines);
    return {
      os: {
        tipoObjetoNome,
        modelo,
        numeroSerie: `SA${this.dice.digits(6)}`,
        defeitoReclamado: this.dice.pick(defects),
      },
      diasGarantia: 90,
    };
  }

  /** Ends a document: paid and delivered, cancelled, or still open. */
  finish(order: PedidoJson, fate: "FECHADO" | "CANCELADO" | "PENDENTE"): PedidoJson {
    const { dice } = this;
    const { nome, artigo, isOffer } = documentType(order.tipo);
    // One draw serves both scales: 13 means 13 minutes for a sale, but Math.ceil(13 / 6) = 3 days
    // for a repair.
    const wait = dice.between(1, 30);
    // Repairs take some days.
    const later = order.tipo === "os" ? Math.ceil(wait / 6) * DAY : wait * MINUTE;
    // Capped at the present, since a repair taken in yesterday could otherwise be finished in the
    // future.
    const at = new Date(Math.min(Date.parse(order.createdAt!) + later, Date.now())).toISOString();
    const base = { ...order, acompanhamento: this.stage(order.tipo!, fate === "FECHADO", at) };
    // An open document gets a stage, but no payments and no further event.
    if (fate === "PENDENTE") return base;
    if (fate === "CANCELADO") {
      return this.told(
        { ...base, divida: 0, situacao: fate, cancelamentoMotivo: dice.pick(reasons), dataHoraCancelamento: at },
        "PEDIDO_EVENT_TYPE_CANCELED",
        `${nome} cancelad${artigo}`,
        at,
      );
    }
    // Offers are closed without payment. For the others the totals are settled a second time,
    // because the payments did not exist when make() settled them.
    const paid = isOffer ? base : settleOrder({ ...base, pagamentos: this.payments(base, at) });
    const isDelivered = order.tipo === "ped" || order.tipo === "os";
    return this.told(
      { ...paid, situacao: fate, dataHoraFechamento: at, ...(isDelivered && { dataHoraEntrega: at }) },
      "PEDIDO_EVENT_TYPE_CLOSED",
      `${nome} fechad${artigo}`,
      at,
    );
  }

  /**
   * Returns a copy with the event added at the end; the order passed in stays as it was.
   */
  private told(order: PedidoJson, type: PedidoEventJson["type"], description: string, createdAt: string): PedidoJson {
    return {
      ...order,
      events: [...(order.events ?? []), { id: newId(), type, description, createdAt, userName: order.userName }],
    };
  }

  /** Stores the document without moving stock: its goods left before the company counted them. */
  keep(order: PedidoJson): void {
    const { store, orgId } = this.context;
    // Orders begin at 1001 and other types at 1. Numbers follow the sequence of calls, so the
    // caller must pass older documents first.
    const numero = (this.numbers.get(order.tipo!) ?? (order.tipo === "ped" ? 1000 : 0)) + 1;
    this.numbers.set(order.tipo!, numero);
    // Open sales are marked as well. settleStock takes the mark to mean that the goods have gone,
    // so closing such a sale with unchanged lines does not take them from stock again.
    const isOut = order.situacao !== "CANCELADO" && !documentType(order.tipo).isOffer;
    const produtos = order.produtos?.map((line) => ({ ...line, pedidoId: order.id, stockDecreaseApplied: isOut }));
    // Made here and not in make(), as the description contains the number. It goes before the
    // events that finish() added, to keep them in order of time.
    const created = {
      id: newId(),
      type: "PEDIDO_EVENT_TYPE_CREATED" as const,
      createdAt: order.createdAt,
      userName: order.userName,
      description: `${documentLabel({ tipo: order.tipo, numero })} criad${documentType(order.tipo).artigo}`,
    };
    const data = readMessage(PedidoSchema, {
      ...order,
      warranty: warrantyOf(order),
      numero,
      produtos,
      revisao: 1,
      updatedAt: order.dataHoraFechamento ?? order.createdAt,
      events: [created, ...(order.events ?? [])],
    }) as PedidoJson;
    // The version answered is worked out from the document as read by the schema, so it can be set
    // only now, and must be set before the document is stored.
    if (data.respostaClienteInfo?.respondidoEm) data.respostaClienteInfo.versao = versionOf(data);
    store.put(PedidoSchema.typeName, orgId, { id: order.id!, data: data as JsonObject });
    bookPastPayments(this.context, data);
    noteExample(orgId, order.id!, PedidoSchema.typeName);
  }
}

/**
 * The end of a local day so many days from now. Negative numbers give days gone by, so -3 makes a
 * quote that has already expired.
 */
const inDays = (days: number) => {
  const end = new Date(Date.now() + days * DAY);
  end.setHours(23, 59, 59, 0);
  return end.toISOString();
};

const sample: Sample = (context, size) => {
  const dice = makeDice(`${context.orgId}.orders`);
  const shop = new Shop(context, dice);
  if (!shop.isReady) return;
  const count = size === "full" ? 400 : 8;
  const documents: PedidoJson[] = [];
  for (let index = 0; index < count; index++) {
    // The repetitions are weights: six in ten are orders, two are repairs, and quotes and carts
    // have one each.
    const tipo = dice.pick(["ped", "ped", "ped", "ped", "ped", "ped", "os", "os", "orc", "cart"]);
    // More recent documents are more frequent, as in a growing shop.
    const age = Math.floor(365 * dice.next() ** 1.6);
    // The power above pulls ages towards today: a draw of 0.5 gives 120 days and one of 0.1 gives
    // 9, which counts as fresh.
    const isFresh = age < 12;
    // The second chance applies only to the 93 percent not cancelled. So about 51 percent of fresh
    // documents stay open, but under 3 percent of older ones.
    const fate = dice.chance(0.07) ? "CANCELADO" : dice.chance(isFresh ? 0.55 : 0.03) ? "PENDENTE" : "FECHADO";
    if (tipo !== "orc") {
      documents.push(shop.finish(shop.make(tipo, age), fate));
      continue;
    }
    // Quotes ignore the fate drawn above and are never closed here. An older age is drawn anew
    // within 40 days, to suit a validity that ends between 12 days ago and 20 days ahead.
    const quote = shop.finish(
      shop.make(tipo, isFresh ? age : dice.between(0, 40), {
        validade: inDays(dice.between(-12, 20)),
        lembreteCliente: dice.chance(0.6),
      }),
      dice.chance(0.1) ? "CANCELADO" : "PENDENTE",
    );
    // Refusal is drawn only if approval was not: 30 percent approve, 15 percent of the remaining
    // 70, about 10, refuse, and the rest have no answer.
    const answer = dice.chance(0.3)
      ? "RESPOSTA_CLIENTE_APROVADO"
      : dice.chance(0.15)
        ? "RESPOSTA_CLIENTE_RECUSADO"
        : undefined;
    // A cancelled quote drops the answer drawn for it.
    documents.push(answer && quote.situacao === "PENDENTE" ? answered(quote, answer) : quote);
  }
  if (size === "full") {
    // Two open orders of one customer, for trying out a merge.
    const first = shop.finish(shop.make("ped", 2), "PENDENTE");
    documents.push(first, shop.finish(shop.make("ped", 1, { pessoa: first.pessoa }), "PENDENTE"));
    const generous = shop.make("ped", 0);
    // An open order with a discount of 20 percent that still needs release. The discount is taken
    // from the subtotal that make() has settled, 50.00 on 250.00 for example, so the totals must
    // be settled again with it.
    documents.push(
      shop.finish(
        settleOrder({
          ...generous,
          descontoValor: fromCents(Math.round(toCents(generous.valorSubtotal) * 0.2)),
          liberacaoNecessaria: true,
        }),
        "PENDENTE",
      ),
    );
  }
  // Sorted by creation because keep() numbers documents as they come; this also puts the extra
  // ones, added last, in their place. ISO times in UTC sort correctly as text.
  context.transaction(() =>
    documents.toSorted((a, b) => a.createdAt!.localeCompare(b.createdAt!)).forEach((order) => shop.keep(order)),
  );
};

/**
 * Adds the customer's answer to an open quote, 20 hours after its creation or now, if that is
 * earlier. The stage drawn by finish() is replaced by a fixed one, not looked up in the pipelines.
 * A name goes with approval, a reason with refusal; keep() fills in the version.
 */
function answered(quote: PedidoJson, resposta: "RESPOSTA_CLIENTE_APROVADO" | "RESPOSTA_CLIENTE_RECUSADO"): PedidoJson {
  const isYes = resposta === "RESPOSTA_CLIENTE_APROVADO";
  const respondidoEm = new Date(Math.min(Date.parse(quote.createdAt!) + 20 * HOUR, Date.now())).toISOString();
  const stage = isYes
    ? { id: "orc-aprovado", code: "APROVADO", name: "Aprovado", color: "#16a34a" }
    : { id: "orc-recusado", code: "RECUSADO", name: "Recusado", color: "#dc2626" };
  return {
    ...quote,
    respostaCliente: resposta,
    respostaClienteInfo: {
      resposta,
      respondidoEm,
      nome: isYes ? quote.pessoa?.nome : "",
      opcao: isYes ? "" : "Preço acima do esperado",
    },
    acompanhamento: { ...stage, enteredAt: respondidoEm },
  };
}
export default sample;
