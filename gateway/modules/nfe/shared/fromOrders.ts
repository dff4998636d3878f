/**
 * Creates notes from sales, for orders and tills: `const note = await issueFromOrders(context, { ids: [order.id], tipo: "nfce" })`. An order has
 * one valid note of each kind, which further calls return.
 */
import { setImmediate as breath } from "node:timers/promises";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import type { ItemRastroJson, NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeDuplicataJson, NfeJson, NfeLocalJson, NfePagamentoJson, NfePessoaJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoPagamentoJson, PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { onlyNumber } from "../../../../src/core/format/text.ts";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { addCents, fromCents, round, share, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { descricaoDoBico, ehItemDaPista } from "../../../../src/modules/forecourt/shared/itemDaPista.ts";
import { carrierOf } from "../../../../src/modules/nfe/shared/carrier.ts";
import { recipientFrom } from "../../../../src/modules/nfe/shared/recipient.ts";
import { noteKind } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { unitsText } from "../../../../src/modules/nfe/shared/units.ts";
import { documentLabel, documentType, referenceTo } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { DISCOUNT_RIGHT } from "../../../../src/modules/orders/shared/limits.ts";
import { withLineKeys } from "../../../../src/modules/orders/shared/lineKeys.ts";
import { byCustomer, noteOn } from "../../../../src/modules/orders/shared/notes.ts";
import { asCharged, isEffective, proportionalOf } from "../../../../src/modules/orders/shared/totals.ts";
import { measuresText } from "../../../../src/modules/products/shared/measures.ts";
import { isOnCredit } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { fold } from "../../../core/filter.ts";
import { defineEvent, notifyKeeper } from "../../../core/notifications.ts";
import { pick } from "../../../core/pick.ts";
import { newId } from "../../../core/records.ts";
import { cityCalled } from "../../cities/shared/cities.ts";
import { orders } from "../../orders/shared/orders.ts";
import { purchaseOf } from "../../orders/shared/purchase.ts";
import { salesSettings } from "../../orders/shared/settings.ts";
import { putRight } from "../../people/shared/corrections.ts";
import { titleOfPart } from "../../orders/shared/saleTitles.ts";
import { isBooked } from "../../titles/shared/debt.ts";
import { withSuccessors } from "../../titles/shared/successors.ts";
import { movementOf } from "../../stock/shared/moveStock.ts";
import { bearerOf, whyBorne } from "./bearing.ts";
import { issueNote } from "./emission.ts";
import { issuerOf } from "./issuer.ts";
import { isWholeBack, keptOf, lotsKept } from "./kept.ts";
import { completed } from "../items.ts";
import { manualFlags } from "../totals.ts";
import { computed, keepNote, labelOf, makeNote, mayChange, notes } from "./notes.ts";
import { BROUGHT_HOME, presenceOf } from "./presence.ts";
import { tellOrders } from "./orders.ts";
import { orderOrigin, ordersOf, salesWith } from "./noteSales.ts";
import { isServiceProduct, isSold, surchargeOnServices } from "./services.ts";

const replaced = new Set(["CANCELADA", "INUTILIZADA", "DENEGADA"]);

const PRODUCT_ONLY = 1;
const PARTS_ONLY = 2;

/** Batches that left stock with a line; the authority requires the dates of production and expiry. */
function lotsOf(context: Context, order: PedidoJson, line: PedidoProdutoJson): ItemRastroJson[] {
  const { lotes = [] } = movementOf(context, { origem: "VENDA", origemId: order.id! }, line.id!) ?? {};
  const sold = lotes.flatMap(({ id = "", batchNumber, expirationDate: validade, quantidade }) => {
    const fabricacao = context.records(BatchSchema).find(id)?.manufacturingDate;
    return fabricacao && validade ? [{ lote: batchNumber?.slice(0, 20), quantidade, fabricacao, validade }] : [];
  });
  return lotsKept(context, order, line, sold);
}

const discountOf = ({ descontoValor, descontoRateado }: PedidoProdutoJson) => sum([descontoValor, descontoRateado]);

/** Converts a sold line into an item. */
function itemOf(line: PedidoProdutoJson, rastro: ItemRastroJson[], hidesReadings: boolean): NfeProdutoJson {
  // The fiscal codes as they were at the sale.
  const codes = { ncm: onlyNumber(line.ncm).slice(0, 8), codigoAnp: line.codigoAnp ?? "" };
  return {
    id: newId(),
    vendaItemId: line.id,
    produtoId: line.produtoId,
    produtoNome: line.nome,
    produtoNomeNfe: line.nome?.slice(0, 120),
    variationProductId: line.variationProductId,
    codigo: line.codigo,
    un: line.un?.slice(0, 6),
    ...codes,
    cadastro: codes,
    quantidade: line.quantidade,
    valorUnitario: line.valorUnitario,
    descontoValor: discountOf(line),
    // Name the serial number, as a proof for the warranty.
    obs: [
      !hidesReadings && descricaoDoBico({ ...line, postoFrentistaNome: "" }),
      measuresText(line),
      unitsText(line.serial?.serialNumbers),
      line.obs,
    ]
      .filter(Boolean)
      .join(". ")
      .slice(0, 500),
    rastro,
    // Pump readings are sent only complete; fuel sold by hand has none.
    ...(!hidesReadings &&
      ehItemDaPista(line) &&
      Number(line.postoEncerranteFinal) > 0 && {
        encerrante: {
          numBico: line.postoNumBico,
          numBomba: line.postoNumBomba,
          numTanque: line.postoNumTanque,
          inicial: line.postoEncerranteInicial,
          final: line.postoEncerranteFinal,
        },
      }),
  };
}

type SoldPart = NonNullable<PedidoProdutoJson["composicao"]>[number];

/** Splits a composed product into its parts, which share its price. */
function partsOf(line: PedidoProdutoJson, parts: readonly SoldPart[]): NfeProdutoJson[] {
  const values = share(
    toCents(line.valorSubtotal),
    parts.map((part) => part.valorTotal || part.total || Number(part.valorUnitario) * Number(part.quantidade)),
  );
  const discounts = share(toCents(discountOf(line)), values.map(fromCents));
  return parts.map((part, index) => {
    const quantidade = round(Number(part.quantidade) * Number(line.quantidade), 4);
    return {
      id: newId(),
      vendaItemId: line.id,
      produtoId: part.produtoId || part.itemId,
      produtoNome: part.nome,
      produtoNomeNfe: part.nome?.slice(0, 120),
      un: part.un,
      quantidade,
      valorUnitario: quantidade ? round(fromCents(values[index]) / quantidade, 10) : 0,
      descontoValor: fromCents(discounts[index]),
    };
  });
}

/** A composed product as one item or as its parts, by the company's settings. */
function itemsOf(
  line: PedidoProdutoJson,
  mode: number,
  rastro: ItemRastroJson[],
  hidesReadings: boolean,
): NfeProdutoJson[] {
  const own = itemOf(line, rastro, hidesReadings);
  const parts = line.composto ? (line.composicao ?? []).filter((part) => part.produtoId || part.itemId) : [];
  if (!parts.length || mode === PRODUCT_ONLY) return [own];
  if (mode === PARTS_ONLY) return partsOf(line, parts);
  const names = parts.map((part) =>
    `${Number(part.quantidade).toLocaleString("pt-BR")} ${part.un ?? ""} ${part.nome ?? ""}`.replace(/ +/g, " ").trim(),
  );
  return [{ ...own, obs: [own.obs, `Composição: ${names.join(", ")}`].filter(Boolean).join(". ").slice(0, 500) }];
}

/** Gives a line's items its own part of an amount: their taxes count it, and those of other lines don't. */
function withOwn(items: NfeProdutoJson[], part: "valorFrete" | "valorOutrasDespesas", cents: Cents): NfeProdutoJson[] {
  const shares = share(
    cents,
    items.map(({ quantidade, valorUnitario }) => Number(quantidade) * Number(valorUnitario)),
  );
  return items.map((item, index) => ({ ...item, [manualFlags[part]]: true, [part]: fromCents(shares[index]) }));
}

/** The buyer of the order, completed and corrected from the register. */
function buyerOf(context: Context, { pessoa: copied = {} }: PedidoJson, pessoaId = ""): NfePessoaJson {
  const pessoa = putRight(context, copied.id, copied, copied.endUf);
  const id = pessoaId || pessoa.id;
  const person = id ? context.records(PersonSchema).find(id) : undefined;
  const known: NfePessoaJson = person
    ? { ...recipientFrom(person, pessoa.endUf, pessoa.ie), revenda: Boolean(person.resale) }
    : {};
  if (pessoaId && pessoaId !== pessoa.id) return known;
  const place: NfePessoaJson = pessoa.endEndereco
    ? {
        endCep: pessoa.endCep,
        endEndereco: pessoa.endEndereco.slice(0, 60),
        endNumero: pessoa.endNumero,
        endBairro: pessoa.endBairro?.slice(0, 60),
        endCidade: pessoa.endCidade?.slice(0, 60),
        endCidadeCod: pessoa.endCidadeCodigo || cityCalled(context, pessoa.endCidade, pessoa.endUf)?.codigoIbge,
        endUf: pessoa.endUf,
      }
    : {};
  const ie = pessoa.ie || known.ie || "";
  return {
    ...known,
    ...place,
    nome: pessoa.nome?.slice(0, 60) || known.nome,
    cpfCnpj: pessoa.cpfCnpj || known.cpfCnpj,
    ie,
    isentoIe: ie === "ISENTO",
    revenda: pessoa.revenda || known.revenda,
    telefone: pessoa.telefone || known.telefone,
    email: pessoa.email || known.email,
  };
}

type Part = { payment: PedidoPagamentoJson; cents: number };

/** Payments whose instalments are due when their titles are, or what has replaced these, and are what returned goods have left of them. */
const asOwedNow = (context: Context, payments: readonly PedidoPagamentoJson[]): PedidoPagamentoJson[] =>
  payments.map((payment) => ({
    ...payment,
    parcelas: payment.parcelas?.flatMap((part) => {
      const title = titleOfPart(context, payment, part);
      if (!title) return part;
      const off = (title.pagamentos ?? []).filter((one) => isBooked(one) && one.id?.startsWith("devolucao-"));
      const valor = sum([title.valor, ...off.map(({ valorDesconto }) => -Number(valorDesconto ?? 0))]);
      const standing = withSuccessors(context, [title]).filter(({ baixadoSistema }) => !baixadoSistema);
      const due = standing.length ? standing : [title];
      const shares = share(
        toCents(valor),
        due.map((one) => one.valor),
      );
      return due.map(({ vencimento }, index) => ({ ...part, vencimento, valor: fromCents(shares[index]) }));
    }),
  }));

/** The part of the payments for goods, if services or a rental are paid too, or something came back. */
function forGoods(context: Context, order: PedidoJson): Part[] {
  const { produtos = [], servicos, pagamentos = [], acrescimoValor, valorFrete, valorDevolvido = {} } = order;
  const isLess = Object.keys(valorDevolvido).length > 0;
  const hasMore =
    isLess || servicos?.length || produtos.some((line) => line.locacao || isServiceProduct(context, line));
  // What came back was first taken off what the customer owed.
  const owedLast = ({ tipoPagamento }: PedidoPagamentoJson) => Number(isLess && isOnCredit(tipoPagamento));
  const living = asOwedNow(context, pagamentos)
    .filter(({ situacao }) => situacao !== "CANCELADO" && situacao !== "FALHA")
    .toSorted((one, other) => owedLast(one) - owedLast(other));
  const goods = produtos
    .filter((line) => isSold(context, line))
    .flatMap(({ valorTotal, descontoRateado }) => [valorTotal, -Number(descontoRateado ?? 0)]);
  let left = toCents(sum([...goods, acrescimoValor, valorFrete])) + proportionalOfGoods(context, order);
  return [...living.filter(isEffective), ...living.filter((payment) => !isEffective(payment))].flatMap((payment) => {
    const paid = toCents(payment.valorPago) - toCents(payment.encargosValor);
    const cents = hasMore ? Math.min(left, paid) : paid;
    left -= cents;
    return cents > 0 ? [{ payment, cents }] : [];
  });
}

/** Who gets his goods brought pays at the door: his NFC-e goes with them, and says how he is going to pay. */
const paymentsOf = (parts: Part[], tipo?: string): NfePagamentoJson[] =>
  parts
    .filter(({ payment }) => tipo === "nfce" || isEffective(payment))
    .map(({ payment, cents }) => {
      const { formaPagamentoId, formaPagamentoNome, tipoPagamento, cartaoRedeAdquirenteCnpj, cartaoCodigoAutorizacao } =
        payment;
      return {
        id: newId(),
        formaPagamentoId,
        formaPagamentoNome,
        tipoPagamento,
        valor: fromCents(cents),
        adquirenteCnpj: cartaoRedeAdquirenteCnpj,
        autorizacao: cartaoCodigoAutorizacao,
      };
    });

/** Future instalments, with their part for goods. One that is due today counts as paid. */
function instalmentsOf(parts: Part[]): NfeDuplicataJson[] {
  const instalments = parts.flatMap(({ payment: { tipoPagamento, parcelas = [] }, cents }) => {
    const shares = share(
      cents,
      parcelas.map(({ valor }) => valor),
    );
    return isOnCredit(tipoPagamento)
      ? parcelas.map(({ vencimento = "" }, index) => ({ vencimento, cents: shares[index]! }))
      : [];
  });
  // Add up instalments of several sales that are due on the same day.
  const byDay = Map.groupBy(
    instalments.filter(({ vencimento, cents }) => cents && vencimento && dayOf(vencimento) > today()),
    ({ vencimento }) => dayOf(vencimento),
  );
  // A part that was gathered in a later bill comes after the others.
  const inOrder = [...byDay].toSorted(([one], [other]) => one.localeCompare(other));
  return inOrder.map(([, due], index) => ({
    id: newId(),
    numero: String(index + 1),
    vencimento: due[0]!.vencimento,
    valor: fromCents(due.reduce((total, { cents }) => total + cents, 0)),
  }));
}

export function demandOneCustomer(sales: readonly PedidoJson[]): void {
  if (byCustomer(sales).length > 1)
    throw invalid("Os pedidos escolhidos são de clientes diferentes. Gere uma nota para cada cliente.", "ids");
}

type Content = Required<Pick<NfeJson, "produtos" | "valorFrete" | "valorOutrasDespesas" | "pagamentos" | "duplicatas">>;

/** The part of a contract's proportional amount that belongs to its goods; the rest is on the note of services. */
export function proportionalOfGoods(context: Context, order: PedidoJson): Cents {
  const parts = proportionalOf(order);
  return (order.produtos ?? []).reduce((sum, line, index) => sum + (isSold(context, line) ? parts[index]! : 0), 0);
}

/** Items and payments of the sales, for the note. */
function contentOf(context: Context, all: readonly PedidoJson[], tipo?: string): Content {
  const sales = all
    .filter((order) => !isWholeBack(context, order))
    .map((order): PedidoJson => {
      const kept = keptOf(context, order);
      const onServices = sum([...(surchargeOnServices(context, order)?.values() ?? [])].map(fromCents));
      return onServices ? { ...kept, acrescimoValor: Math.max(0, sum([kept.acrescimoValor, -onServices])) } : kept;
    });
  const mode = Number(salesSettings(context).tipoEmissaoProdutosCompostos || PRODUCT_ONLY);
  const hidesAll = Boolean(salesSettings(context).omiteEncerranteNfe);
  const keyed = withLineKeys(sales);
  const sold = sales.flatMap((order, sale) => {
    const hidesReadings = hidesAll || Boolean(order.postoSemEncerranteNota);
    return (order.produtos ?? []).flatMap((line, index) => {
      if (!isSold(context, line)) return [];
      const own = { ...line, id: keyed[sale]!.produtos![index]!.id };
      return { line: own, order, lots: lotsOf(context, order, line), hidesReadings };
    });
  });
  /** Each line's part of what its order has besides the lines. That of an order without goods falls to all. */
  const partsFor = (centsOf: (order: PedidoJson) => Cents): Cents[] => {
    const parts = sold.map(() => 0);
    for (const order of sales) {
      const own = sold.flatMap((one, index) => (one.order === order ? index : []));
      const places = own.length ? own : [...sold.keys()];
      const worth = places.map((index) => sold[index]!.line.valorTotal);
      for (const [index, cents] of share(centsOf(order), worth).entries()) parts[places[index]!]! += cents;
    }
    return parts;
  };
  const proportional = new Map(sales.map((order) => [order, proportionalOfGoods(context, order)]));
  const extra = partsFor((order) => toCents(order.acrescimoValor) + Math.max(0, proportional.get(order)!));
  const less = partsFor((order) => Math.max(0, -proportional.get(order)!));
  const freight = partsFor((order) => toCents(order.valorFrete));
  const valorFrete = sum(sales.map((order) => order.valorFrete));
  const surcharges = sold.map(({ line }, index) => toCents(line.acrescimoValor) + extra[index]!);
  const payments = sales.flatMap((order) => forGoods(context, order));
  const produtos = sold.flatMap(({ line, lots, hidesReadings }, index) => {
    const descontoValor = sum([line.descontoValor, fromCents(less[index])]);
    const items = itemsOf({ ...line, descontoValor }, mode, lots, hidesReadings);
    const charged = surcharges[index]! > 0 ? withOwn(items, "valorOutrasDespesas", surcharges[index]!) : items;
    return valorFrete && sales.length > 1 ? withOwn(charged, "valorFrete", freight[index]!) : charged;
  });
  return {
    produtos,
    valorFrete,
    valorOutrasDespesas: fromCents(addCents(surcharges)),
    pagamentos: paymentsOf(payments, tipo),
    duplicatas: tipo === "nfe" ? instalmentsOf(payments) : [],
  };
}

/** The address to which the goods are brought, if the order names one. */
function broughtTo({ delivery }: PedidoJson) {
  const { address, city, state } = delivery?.address ?? {};
  const isFetched = delivery?.deliveryMethod === "DELIVERY_METHOD_PICKUP";
  return address && city && state && !isFetched ? { ...delivery!.address, address, city, state } : undefined;
}

/** Where the goods go, if that is not the buyer's address: CFOP and taxes follow this place. */
function placeOfDelivery(
  context: Context,
  order: PedidoJson,
  { cpfCnpj, nome, ...buyer }: NfePessoaJson,
): NfeLocalJson | undefined {
  const to = broughtTo(order);
  if (!to) return undefined;
  const { zipCode = "", address, number, neighborhood, city, cityCode, state } = to;
  const isOwn =
    fold(city) === fold(buyer.endCidade ?? "") &&
    state === buyer.endUf &&
    onlyNumber(zipCode) === onlyNumber(buyer.endCep) &&
    fold(number ?? "") === fold(buyer.endNumero ?? "");
  if (isOwn) return undefined;
  return {
    cpfCnpj,
    nome,
    cep: onlyNumber(zipCode),
    endereco: address.slice(0, 60),
    numero: number?.slice(0, 60),
    bairro: neighborhood?.slice(0, 60),
    cidade: city,
    cidadeCodigo: cityCode || cityCalled(context, city, state)?.codigoIbge,
    uf: state,
  };
}

/**
 * What a consumer's note says of goods that are brought to him: it names him and the address. Who pays freight has them brought to his own,
 * unless the order names another one.
 */
function broughtHome(
  context: Context,
  order: PedidoJson,
  pessoa: NfePessoaJson,
  place?: NfeLocalJson,
): Pick<NfeJson, "presenca" | "pessoa"> {
  const state = broughtTo(order)?.state ?? (Number(order.valorFrete ?? 0) > 0 ? pessoa.endUf : undefined);
  if (state !== issuerOf(context).uf || !pessoa.cpfCnpj) return {};
  const { cep, endereco, numero, bairro, cidade, cidadeCodigo, uf } = place ?? {};
  const there: NfePessoaJson = {
    ...{ endCep: cep, endEndereco: endereco, endNumero: numero, endBairro: bairro },
    ...{ endCidade: cidade, endCidadeCod: cidadeCodigo, endUf: uf },
  };
  return { presenca: BROUGHT_HOME, pessoa: place ? { ...pessoa, ...there } : pessoa };
}

interface SalesNote {
  ids: readonly string[];
  tipo: "nfe" | "nfce";
  /** Replaces the order's customer. */
  pessoaId?: string;
  /** The till's own series. */
  serie?: number;
}

/** The order's valid note of a kind, in any state. */
export function livingNote(context: Context, order: PedidoJson, tipo: SalesNote["tipo"]): NfeJson | undefined {
  const note = notes(context).find(noteOn(order, tipo).id);
  return note && !replaced.has(note.situacao ?? "") ? note : undefined;
}

/** A note states the price for good: one that somebody has yet to release waits, unless who issues it may release it. */
export function demandReleased(context: Context, order: PedidoJson): void {
  const isAwaited = order.situacao === "PENDENTE" && (order.liberacaoNecessaria || order.liberacaoPendente);
  if (isAwaited && context.caller.user && !context.can(DISCOUNT_RIGHT))
    throw invalid(`${documentLabel(order)} tem desconto ou preço que ainda precisa de liberação.`, "ids");
}

/** The orders' existing note, or a new one. The caller must have checked that the user may see the orders. */
export function noteFromOrders(context: Context, { ids, tipo, pessoaId, serie }: SalesNote): NfeJson {
  return context.transaction(() => {
    const all = ids.map((id) => orders(context).get(id));
    if (!all.length) throw invalid("Escolha os pedidos da nota.", "ids");
    const chosen = salesWith(all, ({ produtos }) => produtos?.length);
    const isSent = (note?: NfeJson) => Boolean(note) && !mayChange(note!);
    const sales = chosen.filter((order) => !isWholeBack(context, order) || isSent(livingNote(context, order, tipo)));
    if (!sales.length) throw invalid("Tudo o que foi vendido já foi devolvido: não há nota a emitir.", "ids");
    const living = sales.map((order) => livingNote(context, order, tipo)).find(Boolean);
    for (const order of sales) {
      const bearer = bearerOf(context, order);
      if (bearer && bearer.id !== living?.id && !(bearer.reimpressao && living?.tipo === "nfce"))
        throw new Refusal(409, "NOTA_VALIDA", whyBorne(order, bearer));
    }
    if (living) {
      const missing = sales.find(({ id }) => !living.origens?.includes(orderOrigin(id!)));
      if (missing)
        throw invalid(
          `Um dos pedidos já tem uma nota, sem ${documentLabel(missing)}. Gere as notas em separado.`,
          "ids",
        );
      return living;
    }
    for (const order of sales) {
      if (order.situacao === "CANCELADO" || documentType(order.tipo).isOffer)
        throw invalid(`${documentLabel(order)} não pode gerar uma nota.`, "ids");
      demandReleased(context, order);
    }
    if (!pessoaId) demandOneCustomer(sales);
    const content = contentOf(context, sales, tipo);
    if (!content.produtos.length)
      throw invalid(
        "Não há produtos vendidos para a nota. Serviços vão na NFS-e; locação e comodato não são venda.",
        "ids",
      );
    const [first] = sales;
    const purchase = purchaseOf(sales);
    const delivery = first.delivery;
    const carrier = context.records(PersonSchema).find(delivery?.carrierPersonId ?? "");
    const pessoa = buyerOf(context, first, pessoaId);
    const places = sales.map((order) => placeOfDelivery(context, order, pessoa));
    if (tipo === "nfe" && new Set(places.map((place) => JSON.stringify(place))).size > 1)
      throw invalid("Os pedidos escolhidos vão para endereços diferentes. Gere uma nota para cada endereço.", "ids");
    const note = makeNote(context, tipo, {
      ...content,
      serie,
      pessoa,
      ...(tipo === "nfe" && {
        localEntrega: places[0],
        ...presenceOf(context, first),
      }),
      ...(tipo === "nfce" && broughtHome(context, first, pessoa, places[0])),
      naturezaOperacao: "VENDA",
      transpModFrete: delivery?.freightMode || (content.valorFrete ? "emi" : "sem"),
      transpId: delivery?.carrierPersonId,
      transpNome: delivery?.carrierName,
      ...(carrier && carrierOf(carrier)),
      transpVeicPlaca: delivery?.vehiclePlate,
      transpVeicUf: delivery?.vehicleUf,
      transpVeicRntc: delivery?.vehicleRntc,
      compra: purchase && {
        notaEmpenho: purchase.commitmentNumber?.slice(0, 22),
        pedido: purchase.orderNumber,
        contrato: purchase.contractNumber,
      },
      obs: referenceTo(sales),
      origens: sales.map(({ id }) => orderOrigin(id!)),
      // The sale moves the goods, at the latest when the note is authorised.
      estoquePeloPedido: true,
    });
    tellOrders(context, note);
    return note;
  });
}

/** Updates unsent notes to the sale's new customer and place of delivery, except those made out to somebody else on purpose. */
export function readdressNotes(context: Context, order: PedidoJson, before: PedidoJson): void {
  const isForAnother = !isSame(order.pessoa, before.pessoa);
  if (!isForAnother && isSame(order.delivery?.address, before.delivery?.address)) return;
  for (const id of [order.nfeId, order.nfceId]) {
    const note = id ? notes(context).find(id) : undefined;
    if (!note || !mayChange(note) || note.origens?.length !== 1) continue;
    const old = buyerOf(context, before);
    const { cpfCnpj = "", nome = "" } = putRight(context, before.pessoa?.id, note.pessoa ?? {});
    if (cpfCnpj !== (old.cpfCnpj ?? "") || nome !== (old.nome ?? "")) continue;
    const pessoa = isForAnother ? buyerOf(context, order) : note.pessoa!;
    const place = note.tipo === "nfe" && { localEntrega: placeOfDelivery(context, order, pessoa) };
    keepNote(context, computed(context, { ...note, pessoa, ...place }));
  }
}

const isSame = (one: unknown, other: unknown): boolean => {
  const [a, b] = [one, other].map((value) =>
    JSON.stringify(value, (name, inner) => (name === "id" ? undefined : inner)),
  );
  return a === b;
};

const goodsOf = ({ produtos = [] }: PedidoJson): string[] =>
  produtos
    .map(({ id, produtoId, variationProductId = "", quantidade, valorUnitario }) =>
      [id, produtoId, variationProductId, Number(quantidade ?? 0), Number(valorUnitario ?? 0)].join(),
    )
    .sort();

/** Amounts of the sale besides its lines. */
const termsOf = ({ produtos = [], descontoValor, acrescimoValor, valorFrete }: PedidoJson): Cents =>
  produtos.reduce(
    (cents, line) => cents + toCents(line.acrescimoValor) - toCents(line.descontoValor),
    toCents(acrescimoValor) + toCents(valorFrete) - toCents(descontoValor),
  );

const withoutLots = (items: readonly NfeProdutoJson[]): NfeProdutoJson[] => items.map(({ rastro: _, ...item }) => item);

/** Applies changes of the sales to their note; other typed values stay. */
function followed(context: Context, note: NfeJson, was: Content, is: Content): NfeJson {
  const { produtos = [] } = note;
  const itemsFor = (items: readonly NfeProdutoJson[], line = "") =>
    items.filter(({ vendaItemId = "" }) => vendaItemId === line);
  const lines = [...new Set(is.produtos.map(({ vendaItemId }) => vendaItemId))];
  const changed = Object.fromEntries(
    Object.entries(is).filter(([name, value]) => !isSame(was[name as keyof Content], value)),
  );
  const sold = lines.flatMap((line) => {
    const [own, old, fresh] = [produtos, was.produtos, is.produtos].map((items) => itemsFor(items, line)) as [
      NfeProdutoJson[],
      NfeProdutoJson[],
      NfeProdutoJson[],
    ];
    if (isSame(old, fresh)) return own;
    if (!isSame(withoutLots(old), withoutLots(fresh))) return fresh.map((item) => completed(context, item));
    return own.map((item, index) => ({ ...item, rastro: fresh[index]?.rastro ?? item.rastro }));
  });
  return { ...note, ...changed, produtos: [...sold, ...itemsFor(produtos)] };
}

const paidOtherwise = defineEvent({
  key: "fiscal.nota_pagamento",
  name: "Nota com outra forma de pagamento",
  description: "O pagamento de uma venda foi corrigido depois que a nota dela saiu",
  group: "fiscal",
  permission: "fiscal.nfce.consulta",
});

/** Whether the sale is now paid in a way that its consumer note does not say; tax offices compare card sales with notes. */
function isPaidOtherwise(
  context: Context,
  note: NfeJson,
  before: PedidoJson,
  order: PedidoJson,
  contentWith: (sale: PedidoJson) => Content,
): boolean {
  if (!noteKind(note.tipo).isConsumerNote || order.situacao !== "FECHADO" || isWholeBack(context, order)) return false;
  const waysOf = ({ pagamentos = [] }: Pick<NfeJson, "pagamentos">) =>
    [...new Set(pagamentos.map(({ tipoPagamento }) => tipoPagamento))].sort().join();
  // Goods that come back change no payment.
  const paid = (sale: PedidoJson) => waysOf(contentWith({ ...sale, valorDevolvido: {} }));
  const now = paid(order);
  const isNews = before.situacao !== "FECHADO" || paid(before) !== now;
  return isNews && now !== waysOf(note);
}

function tellPaidOtherwise(context: Context, note: NfeJson, order: PedidoJson): void {
  notifyKeeper(
    context,
    {
      event: paidOtherwise,
      title: `A ${labelOf(note)} diz outra forma de pagamento`,
      body: `O pagamento de ${documentLabel(order)} mudou depois da emissão, e a nota continua como estava. Fale com o contador.`,
      actionUrl: `/nfce?id=${note.id}`,
      tag: note.id,
    },
    note.userId,
  );
}

/** What a note says of its sales. */
const noted = [
  "produtos",
  "servicos",
  "pagamentos",
  "acrescimoValor",
  "valorFrete",
  "valorDevolvido",
  "contract",
  "situacao",
  "postoSemEncerranteNota",
] as const satisfies (keyof PedidoJson)[];
/** Nothing, 0 and an empty list say the same. */
const saidOf = (sale: PedidoJson): string =>
  JSON.stringify(pick(sale, noted), (_name, value: unknown) =>
    Array.isArray(value) && !value.length ? undefined : value || undefined,
  );

/**
 * Updates unsent notes after a change of their sale, once its goods have moved, which determines the batches. Goods and prices of a sale with a
 * sent note cannot change.
 */
export function updateNotes(context: Context, order: PedidoJson, before: PedidoJson): (() => void) | undefined {
  // A note of many sales tells each of them its state.
  if (saidOf(order) === saidOf(before)) return undefined;
  const otherwise: NfeJson[] = [];
  const open = [order.nfeId, order.nfceId].flatMap((id) => {
    const note = id ? notes(context).find(id) : undefined;
    // A draft is empty after all of the sale came back, which may be undone.
    const { produtos = [] } = note ?? {};
    if (!note || (produtos.length && !produtos.some(({ vendaItemId }) => vendaItemId))) return [];
    const contentWith = (sale: PedidoJson) =>
      contentOf(
        context,
        ordersOf(note).map((one) => (one === sale.id ? sale : orders(context).get(one))),
        note.tipo,
      );
    if (mayChange(note)) return { id: note.id!, was: contentWith(before), contentWith };
    if (replaced.has(note.situacao!)) return [];
    const hasSameGoods = isSame(goodsOf(before), goodsOf(order));
    const hasSameTerms = termsOf(before) === termsOf(order) || termsOf(asCharged(before)) === termsOf(asCharged(order));
    if (hasSameGoods && hasSameTerms) {
      if (isPaidOtherwise(context, note, before, order, contentWith)) otherwise.push(note);
      return [];
    }
    throw new Refusal(
      409,
      "NOTA_VALIDA",
      `${hasSameGoods ? "O total não pode" : "Os produtos não podem"} mais mudar: ${documentLabel(order)} tem a ${labelOf(note)} emitida. Cancele a nota antes.`,
    );
  });
  return () => {
    for (const note of otherwise) tellPaidOtherwise(context, note, order);
    for (const { id, was, contentWith } of open) {
      const is = contentWith(order);
      if (!isSame(was, is)) keepNote(context, computed(context, followed(context, notes(context).get(id), was, is)));
    }
  };
}

const ONLY_MADE = 2;

/** Creates the note and, if wanted, sends it. A rejection throws its text; the note stays. */
export async function issueFromOrders(
  context: Context,
  request: SalesNote & { apenasGerar?: boolean },
): Promise<NfeJson> {
  const note = noteFromOrders(context, request);
  const isOnlyMade =
    request.apenasGerar || (request.tipo === "nfe" && issuerOf(context).config.dfe?.tipoGeracaoNfe === ONLY_MADE);
  if (isOnlyMade) return note;
  // A note of hundreds of sales takes long to make and to send: others get their turn between.
  await breath();
  return issueNote(context, note.id!);
}
