/** Returns of closed sales: at most the sold quantity, at the price that was paid. */
import {
  DevolucaoSchema,
  type DevolucaoJson,
  type DevolucaoProdutoJson,
  type ItemPedidoJson,
  type PessoaJson,
} from "#schema/devolucao/devolucao_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson, PedidoPessoaJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { fromCents, lineTotal, proportion, round, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { newId, type Records } from "../../../core/records.ts";
import { pick } from "../../../core/pick.ts";
import { piecesOn } from "../../nfe/shared/bearing.ts";
import { notes } from "../../nfe/shared/notes.ts";
import { taxesByLine } from "../../nfe/shared/noteDebts.ts";
import { orders } from "../../orders/shared/orders.ts";
import { givenFor } from "../../orders/shared/saleTitles.ts";
import { onTrucks } from "../../stock/shared/whereabouts.ts";
import { valueOfLetter } from "../../titles/shared/creditLetters.ts";

export const returns = (context: Context): Records<typeof DevolucaoSchema> => context.records(DevolucaoSchema);

export const finishedReturnsOf = (context: Context, orderId: string): DevolucaoJson[] =>
  returns(context).list({ match: { vendaId: orderId, situacao: "FINALIZADA" } });

/** Returned amounts by line of the sale. */
export const returnedValues = (records: readonly DevolucaoJson[]): Record<string, number> =>
  Object.fromEntries(
    [
      ...Map.groupBy(
        records.flatMap(({ produtos = [] }) => produtos),
        ({ vendaItemId }) => vendaItemId!,
      ),
    ].map(([id, same]) => [id, sum(same.map(({ total }) => total))]),
  );

export interface TakenBack {
  at: string;
  cents: Cents;
  record: DevolucaoJson;
  /** The sale; missing for goods returned without a receipt. */
  sale?: PedidoJson;
}

const within = (fieldName: string, from: string, to: string) =>
  [
    ["GTE", from],
    ["LTE", to],
  ].map(([operator, value]) => ({ fieldName, fieldType: "DATE_TIME", operator, value }) as FilterConditionJson);

/** Finished returns in a period. They count fully on the day of finishing, even if the store credit is used later. */
export function* takenBack(context: Context, from: string, to: string): Generator<TakenBack> {
  const found = returns(context).iterate({
    match: { situacao: "FINALIZADA" },
    conditions: within("dataHoraFinalizacao", from, to),
  });
  for (const record of found) {
    const sale = record.vendaId ? orders(context).find(record.vendaId) : undefined;
    yield { at: record.dataHoraFinalizacao!, cents: toCents(record.total), record, sale };
  }
}

export interface Refund {
  /** The part that can be refunded in cash; the rest becomes store credit. */
  cash: Cents;
  whole: Cents;
  /** Amount of the sale that the customer still owes. */
  owed: Cents;
}

/** The refund for goods worth `value`: at most what the customer has given for the sale, and in cash at most what he paid in money. */
export function refundOf(context: Context, order: PedidoJson | undefined, value: Cents, except = ""): Refund {
  if (!order) return { cash: value, whole: value, owed: 0 };
  const given = givenFor(context, order);
  const [money, owed, all] = [given.money, given.owed, given.money + given.credit + given.owed].map(Math.round);
  const others = finishedReturnsOf(context, order.id!).filter(({ id }) => id !== except);
  const cashBack = toCents(sum(others.map(({ valorDinheiro }) => valorDinheiro)));
  const lettersBack = others.reduce(
    (cents, { cartaCreditoId }) => cents + (cartaCreditoId ? valueOfLetter(context, cartaCreditoId) : 0),
    0,
  );
  const whole = Math.max(0, Math.min(value, all - cashBack - lettersBack));
  return { cash: Math.max(0, Math.min(whole, money - cashBack)), whole, owed };
}

export const pendingReturnOf = (context: Context, orderId: string): DevolucaoJson | undefined =>
  returns(context).first({ match: { vendaId: orderId, situacao: "PENDENTE" } });

/** Lent and rented items were not sold, so they cannot be returned here. */
const isSold = ({ comodato, locacao, quantidade }: PedidoProdutoJson) =>
  !comodato && !locacao && Number(quantidade) > 0;

/** What the customer paid for the whole line. */
const paidFor = ({ valorTotal, descontoRateado }: PedidoProdutoJson): Cents =>
  Math.max(0, toCents(valorTotal) - toCents(descontoRateado));

/** The note with which the goods of a sale left, if it was authorised. */
export function noteOfSale(context: Context, order: PedidoJson): NfeJson | undefined {
  const { nfeId = "", nfeSituacao, nfceId = "", nfceSituacao } = order;
  const id = (nfeSituacao === "AUTORIZADA" && nfeId) || (nfceSituacao === "AUTORIZADA" && nfceId);
  return id ? notes(context).find(id) : undefined;
}

/** How many pieces of each line the sale's note lacks: they came back before it, with the returns that were finished first. */
function missingOn(note: NfeJson | undefined, order: PedidoJson): Map<string, number> {
  return new Map(
    (order.produtos ?? []).map((line) => [
      line.id!,
      // Notes round what was weighed.
      note ? Math.max(0, round(Number(line.quantidade) - piecesOn(note, order, line), 3)) : 0,
    ]),
  );
}

/** How many pieces of each returned item the sale's note bears: only these need a note of return, and give back taxes. */
export function notedBack(
  context: Context,
  order: PedidoJson,
  record: DevolucaoJson,
  note = noteOfSale(context, order),
): Map<string, number> {
  const missing = missingOn(note, order);
  const take = ({ vendaItemId = "", quantidade }: DevolucaoProdutoJson): number => {
    const [wanted, gone] = [Number(quantidade ?? 0), missing.get(vendaItemId) ?? 0];
    missing.set(vendaItemId, Math.max(0, gone - wanted));
    return round(Math.max(0, wanted - gone), 6);
  };
  const { id, dataHoraFinalizacao: at } = record;
  finishedReturnsOf(context, order.id!)
    .filter((other) => other.id !== id && (!at || other.dataHoraFinalizacao! < at))
    .forEach(({ produtos = [] }) => produtos.forEach(take));
  return new Map((record.produtos ?? []).map((item) => [item.id!, take(item)]));
}

interface Left {
  line: PedidoProdutoJson;
  quantity: number;
  /** Quantity on its way to the customer, which cannot be returned yet. */
  onRoad: number;
  cents: Cents;
  /** Taxes that the sale's note added to the line: the whole for so many pieces, and the part not refunded yet. */
  taxes: { whole: Cents; pieces: number; cents: Cents };
  /** Pieces that the note lacks, although they have not come back. */
  unnoted: number;
  /** Ids of pieces with serial numbers that the customer still has. */
  serials: string[];
}

/** What can still be returned of each line, after all finished returns. `except` is the id of a return to ignore. */
export function leftOf(context: Context, order: PedidoJson, except = ""): Map<string, Left> {
  const back = finishedReturnsOf(context, order.id!).flatMap(({ id, produtos = [] }) =>
    id === except ? [] : produtos,
  );
  const trucks = onTrucks(context, order);
  const taxes = taxesByLine(context, order);
  const missing = missingOn(taxes.size ? noteOfSale(context, order) : undefined, order);
  let surplus = 0;
  const left = new Map(
    (order.produtos ?? []).filter(isSold).map((line) => {
      const mine = back.filter(({ vendaItemId }) => vendaItemId === line.id);
      const quantity = round(
        Number(line.quantidade) - mine.reduce((total, item) => total + Number(item.quantidade), 0),
        6,
      );
      const restOf = (whole: Cents, returned: Cents) => (quantity ? Math.max(0, whole - returned) : 0);
      const cents = restOf(paidFor(line), toCents(sum(mine.map(({ total }) => total))));
      const taxed = taxes.get(line.id!) ?? 0;
      const taxesBack = toCents(sum(mine.map(({ valorImpostos }) => valorImpostos)));
      const taxesLeft = restOf(taxed, taxesBack);
      surplus += Math.max(0, taxesBack - taxed);
      const returned = new Set(mine.flatMap(({ serialIds = [] }) => serialIds));
      const serials = (line.serial?.ids ?? []).filter((id) => !returned.has(id));
      const { onRoad } = trucks(line.id);
      const lacking = missing.get(line.id!)!;
      const sold = Number(line.quantidade);
      const unnoted = Math.max(0, lacking - (sold - quantity));
      const own = { whole: taxed, pieces: sold - lacking, cents: taxesLeft };
      return [line.id!, { line, quantity, onRoad, serials, cents, taxes: own, unnoted }];
    }),
  );
  // A new note may distribute taxes differently: if more than a line's new share was refunded, reduce the others.
  for (const { taxes: own } of left.values()) {
    const missing = Math.min(surplus, own.cents);
    own.cents -= missing;
    surplus -= missing;
  }
  return left;
}

/** The refund for a quantity. The last piece gets the remaining cents, so that all returns add up to what was paid. */
const worth = ({ line, quantity, cents }: Left, wanted: number): Cents =>
  wanted >= quantity ? cents : Math.min(cents, proportion(paidFor(line), wanted, line.quantidade));

/** The taxes for a quantity, of which the note bears only `noted`. */
const taxesOn = ({ quantity, taxes: { whole, pieces, cents } }: Left, wanted: number, noted: number): Cents =>
  !noted ? 0 : wanted >= quantity ? cents : Math.min(cents, proportion(whole, noted, pieces));

/** Adds taxes to a finished return if the sale's note was issued only after it. */
export function withLateNote(context: Context, record: DevolucaoJson): DevolucaoJson {
  const order = record.vendaId ? orders(context).find(record.vendaId) : undefined;
  if (!order || toCents(record.valorImpostos) > 0) return record;
  const left = leftOf(context, order, record.id);
  const noted = notedBack(context, order, record);
  const produtos = (record.produtos ?? []).map((item): DevolucaoProdutoJson => {
    const line = left.get(item.vendaItemId ?? "");
    return line
      ? { ...item, valorImpostos: fromCents(taxesOn(line, Number(item.quantidade), noted.get(item.id!)!)) }
      : item;
  });
  return {
    ...record,
    chaveNfeOrigem: record.chaveNfeOrigem || saleKey(order),
    produtos,
    valorImpostos: sum(produtos.map(({ valorImpostos }) => valorImpostos)),
  };
}

const unitPrice = (line: PedidoProdutoJson) => round(fromCents(paidFor(line)) / Number(line.quantidade), 4);

/** Quantity that the customer can return now. */
const returnable = ({ quantity, onRoad }: Left): number => Math.max(0, round(quantity - onRoad, 6));

export const offeredItems = (context: Context, order: PedidoJson): ItemPedidoJson[] =>
  [...leftOf(context, order).values()].map((left) => {
    const { line, quantity, serials } = left;
    const now = order.situacao === "FECHADO" ? returnable(left) : 0;
    return {
      vendaItemId: line.id,
      produtoId: line.produtoId,
      variationProductId: line.variationProductId,
      produtoNome: line.nome,
      codigo: line.codigo,
      un: line.un,
      quantidadeDisponivel: now,
      valorUnitario: unitPrice(line),
      quantidadeVendida: line.quantidade,
      quantidadeDevolvida: round(Number(line.quantidade) - quantity, 6),
      valorDisponivel: now ? fromCents(worth(left, now)) : 0,
      seriais: serials.map((id) => ({ id, numero: line.serial?.serialNumbers?.[line.serial.ids!.indexOf(id)] ?? id })),
    };
  });

export const customerOf = ({ pessoa = {} }: { pessoa?: PedidoPessoaJson }): PessoaJson =>
  pick(pessoa, [
    "id",
    "nome",
    "nome2",
    "cpfCnpj",
    "ie",
    "telefone",
    "email",
    "endCep",
    "endCidade",
    "endCidadeCodigo",
    "endNumero",
    "endEndereco",
    "endUf",
    "endBairro",
  ]);

/** The sale of a return; refuses if nothing can be returned from it. */
export function saleOf(context: Context, id: string): PedidoJson {
  const order = orders(context).find(id);
  if (!order) throw notFound("O pedido desta devolução não existe mais.");
  const { isOffer } = documentType(order.tipo);
  if (isOffer || order.situacao !== "FECHADO") {
    // Name an alternative: the sale's note may be too old to be cancelled.
    const wayOut = order.situacao === "PENDENTE" && !isOffer ? " Feche-a com um pagamento, que pode ser a prazo." : "";
    throw invalid(
      `Só é possível devolver itens de uma venda fechada. ${documentLabel(order)} está ${isOffer ? "em orçamento" : order.situacao}.${wayOut}`,
      "devolucao.vendaId",
    );
  }
  return order;
}

const isSameItem = (line: PedidoProdutoJson, item: DevolucaoProdutoJson): boolean =>
  Boolean(item.produtoId) &&
  line.produtoId === item.produtoId &&
  (line.variationProductId || "") === (item.variationProductId || "");

export interface Purchase {
  order: PedidoJson;
  line: PedidoProdutoJson;
  /** Price that was paid for one unit. */
  price: number;
}

/** The customer's latest sale with one of these items, which has the paid price and earlier returns. */
export function purchaseOf(
  context: Context,
  customerId: string | undefined,
  items: readonly DevolucaoProdutoJson[] = [],
): Purchase | undefined {
  if (!customerId) return undefined;
  for (const item of items) {
    if (!item.produtoId) continue;
    const sales = orders(context).iterate({
      match: { "pessoa.id": customerId, situacao: "FECHADO", tipo: ["ped", "os"] },
      conditions: [{ fieldName: "produtos[*].produtoId", operator: "EQUALS", value: item.produtoId }],
      orderBy: [{ fieldName: "dataHoraRegistro", direction: "DESC" }],
    });
    for (const order of sales) {
      const found = [...leftOf(context, order).values()].find(
        ({ line, quantity }) => quantity > 0 && isSameItem(line, item),
      );
      if (found) return { order, line: found.line, price: unitPrice(found.line) };
    }
  }
  return undefined;
}

const amount = (value: number) => value.toLocaleString("pt-BR", { maximumFractionDigits: 6 });

/** The returned pieces of a line with serial numbers. */
function serialsBack({ line, quantity, serials }: Left, wanted: number, chosen: readonly string[] = []): string[] {
  if (!serials.length || wanted === quantity) return serials;
  const pieces = serials.filter((id) => chosen.includes(id));
  if (pieces.length !== wanted)
    throw invalid(`Escolha os números de série de "${line.nome}" que voltaram.`, "devolucao.produtos");
  return pieces;
}

function itemOfSale(left: Map<string, Left>, item: DevolucaoProdutoJson): DevolucaoProdutoJson {
  const wanted = round(item.quantidade, 6);
  const same = item.vendaItemId ? [] : [...left.values()].filter(({ line }) => isSameItem(line, item));
  const found = left.get(item.vendaItemId ?? "") ?? same.find(({ quantity }) => quantity >= wanted) ?? same[0];
  if (!found)
    throw invalid(
      `"${item.produtoNome}" não faz parte deste pedido. Faça outra devolução para este item.`,
      "devolucao.produtos",
    );
  const { line, quantity } = found;
  if (wanted > quantity) {
    const rest = quantity > 0 ? `restam ${amount(quantity)} ${line.un ?? ""}`.trim() : "tudo já foi devolvido";
    throw invalid(`De "${line.nome}" ${rest}. Não é possível devolver ${amount(wanted)}.`, "devolucao.produtos");
  }
  if (wanted > returnable(found))
    throw invalid(
      `De "${line.nome}" ${amount(found.onRoad)} ${line.un ?? ""} ainda estão em um carregamento que saiu. Registre a entrega ou conclua o carregamento, e devolva depois.`,
      "devolucao.produtos",
    );
  const cents = worth(found, wanted);
  const taxes = taxesOn(found, wanted, Math.max(0, wanted - found.unnoted));
  const serialIds = serialsBack(found, wanted, item.serialIds);
  // Reduce what is left, for further entries of the same line.
  left.set(line.id!, {
    ...found,
    quantity: round(quantity - wanted, 6),
    cents: found.cents - cents,
    taxes: { ...found.taxes, cents: found.taxes.cents - taxes },
    unnoted: Math.max(0, found.unnoted - wanted),
    serials: found.serials.filter((id) => !serialIds.includes(id)),
  });
  return {
    ...item,
    vendaItemId: line.id,
    produtoId: line.produtoId,
    variationProductId: line.variationProductId,
    produtoNome: line.nome,
    codigo: line.codigo,
    un: line.un,
    quantidade: wanted,
    valorUnitario: unitPrice(line),
    total: fromCents(cents),
    valorImpostos: fromCents(taxes),
    serialIds,
  };
}

function withBarcode(context: Context, item: DevolucaoProdutoJson): DevolucaoProdutoJson {
  const product = context.records(ProdutoSchema).find(productIdOf(item));
  return {
    ...item,
    codigo: item.codigo || product?.codigoProduto,
    codigoBarra: product?.codigoBarra,
    un: item.un || product?.un,
  };
}

/** Completes a pending return with prices and totals from its sale. */
export function completed(context: Context, record: DevolucaoJson): DevolucaoJson {
  const order = record.vendaId ? saleOf(context, record.vendaId) : undefined;
  const left = order && leftOf(context, order);
  const now = new Date().toISOString();
  let items = record.produtos ?? [];
  if (order && left && record.importarDadosOrigem && !items.length) {
    items = [...left.values()]
      .filter((item) => returnable(item) > 0)
      .map((item) => ({ vendaItemId: item.line.id, quantidade: returnable(item) }));
  }
  const produtos = items.map((item): DevolucaoProdutoJson => {
    // Replace short ids: pages number their rows, so two pages may use the same ones.
    const base = {
      ...item,
      id: item.id && item.id.length > 8 ? item.id : newId(),
      createdAt: item.createdAt || now,
      updatedAt: now,
    };
    if (left) return withBarcode(context, itemOfSale(left, base));
    return withBarcode(context, {
      ...base,
      total: fromCents(lineTotal(item.valorUnitario, item.quantidade)),
      valorImpostos: 0,
    });
  });
  const isImported = order && record.importarDadosOrigem;
  return {
    ...record,
    ...(isImported && !record.pessoa?.nome && { pessoa: customerOf(order) }),
    ...(order && { vendaNumero: String(order.numero ?? ""), vendedorId: order.vendedor?.id }),
    chaveNfeOrigem: record.chaveNfeOrigem || (order && saleKey(order)) || "",
    importarDadosOrigem: false,
    produtos,
    total: sum(produtos.map(({ total }) => total)),
    valorImpostos: sum(produtos.map(({ valorImpostos }) => valorImpostos)),
  };
}

/** Key of the note with which the goods were sold. */
export const saleKey = ({ nfeChave, nfeSituacao, nfceChave, nfceSituacao }: PedidoJson): string =>
  (nfeSituacao === "AUTORIZADA" && nfeChave) || (nfceSituacao === "AUTORIZADA" && nfceChave) || "";
