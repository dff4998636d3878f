/** Returns: edited while pending, then finished, and cancelled as long as nothing of them was used. */
import { isDeepStrictEqual } from "node:util";
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import {
  DevolucaoSchema,
  DevolucaoService,
  type DevolucaoJson,
  type DevolucaoProdutoJson,
} from "#schema/devolucao/devolucao_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { formataDinheiro, quantityText } from "../../../src/core/format/numbers.ts";
import { fromCents, proportion, round, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isCompany } from "../../../src/modules/people/shared/stateRegistration.ts";
import { isLent } from "../../../src/modules/orders/shared/lent.ts";
import { lineNamed } from "../../../src/modules/orders/shared/lineKeys.ts";
import { isValidAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { cleanKey, parseChaveAcesso } from "../../../src/modules/nfe/shared/accessKey.ts";
import { serviceNotesOn } from "../../../src/modules/orders/shared/notes.ts";
import { demandOwnWork } from "../../core/colleagues.ts";
import { Context, isOwnToday } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { followRecords, keepReadOnly } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { agreedOf, defineApproval, demandApproval } from "../approvals/shared/approvals.ts";
import { closingOf } from "../cash/shared/counted.ts";
import { unexplained } from "../cash/shared/fit.ts";
import { isStanding, reverseMovement } from "../cash/shared/movements.ts";
import { takeCustomersNotes } from "../nfe/shared/acceptance.ts";
import { beforeCancellingNote } from "../nfe/shared/cancellation.ts";
import { awaitingDelivery } from "../nfe/shared/consigned.ts";
import { issueNote } from "../nfe/shared/emission.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { labelOf as noteLabel, notes } from "../nfe/shared/notes.ts";
import { ordersOf } from "../nfe/shared/noteSales.ts";
import { presenceOf } from "../nfe/shared/presence.ts";
import { beforeReturning, salesBorne } from "../nfe/shared/returns.ts";
import { joinSales } from "../orders/shared/joining.ts";
import {
  changedHands,
  firstBuyer,
  orders,
  personOf,
  readOrder,
  storeOrder,
  tellPages,
} from "../orders/shared/orders.ts";
import { salesSettings } from "../orders/shared/settings.ts";
import { handedOverAt } from "../orders/shared/stages.ts";
import { partsBack } from "../orders/shared/stock.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { takeBackBesideCounts } from "../stock/shared/countedBefore.ts";
import { inParts } from "../stock/shared/kits.ts";
import { moveStock, reverseStock, type StockDocument, type StockLine } from "../stock/shared/moveStock.ts";
import { DAYS_BY_HAND, movedFirst } from "../stock/shared/sameGoods.ts";
import { isBooked, isPast, owedToday } from "../titles/shared/debt.ts";
import { spentBefore } from "../titles/shared/cashback.ts";
import { cancelLetter, issueLetter, passLetter, raiseLetter } from "../titles/shared/creditLetters.ts";
import { tellLetterCancelled } from "../titles/shared/creditUse.ts";
import { ownDebt, titles } from "../titles/shared/titles.ts";
import {
  customersNote,
  freeNotes,
  isCustomers,
  isLiving,
  isSent,
  missingAddress,
  noteOfReturn,
  takeCustomersNote,
} from "./returnNotes.ts";
import { isExchanged } from "./exchange.ts";
import { giveBack, isGoneForGood, isPaidInCash, waysBack, wayText, type Way } from "./paidBack.ts";
import { keptPresents } from "./presents.ts";
import { endReturned, reviveReminders } from "./reminders.ts";
import { settleReturnDebts } from "./returnDebts.ts";
import { payBack } from "./shared/moneyBack.ts";
import {
  broughtBack,
  completed,
  customerOf,
  debtsFor,
  finishedReturnsOf,
  leftOf,
  offeredItems,
  pendingReturnOf,
  priceOf,
  purchaseOf,
  refundedBy,
  refundFor,
  refundOf,
  returnedValues,
  returns,
  saleKey,
  saleOf,
  withLateNote,
  type Refund,
} from "./shared/returns.ts";

const ORIGIN = "DEVOLUCAO";
const labelOf = ({ numero }: DevolucaoJson) => `A devolução nº ${numero}`;

function demandPending(record: DevolucaoJson): void {
  if (record.situacao === "PENDENTE") return;
  throw new Refusal(
    409,
    "DEVOLUCAO_ENCERRADA",
    `${labelOf(record)} está ${record.situacao} e não pode mais ser alterada.`,
  );
}

const isNameless = ({ pessoa }: DevolucaoJson) => !pessoa?.id && !pessoa?.cpfCnpj;

/** Whether the change only enters who has returned the goods, which is possible until a note or a letter names somebody. */
function isOnlyNamed(context: Context, stored: DevolucaoJson, next: DevolucaoJson): boolean {
  const note = stored.nfeId ? notes(context).find(stored.nfeId) : undefined;
  return (
    stored.situacao === "FINALIZADA" &&
    isNameless(stored) &&
    !isNameless(next) &&
    !stored.cartaCreditoId &&
    !isLiving(note) &&
    isDeepStrictEqual({ ...next, pessoa: stored.pessoa }, stored)
  );
}

/** Updates the sale after a return: its link to the latest return, cashback and commissions. */
function tellSale(context: Context, orderId: string | undefined): void {
  const before = orderId ? orders(context).find(orderId) : undefined;
  if (!before) return;
  const [last] = returns(context).list({
    match: { vendaId: before.id, situacao: ["PENDENTE", "FINALIZADA"] },
    orderBy: [{ fieldName: "numero", direction: "DESC" }],
    limit: 1,
  });
  const valorDevolvido = returnedValues(finishedReturnsOf(context, before.id!));
  // A free piece is worth nothing, and is back all the same.
  const isSame =
    (before.devolucaoId ?? "") === (last?.id ?? "") && isDeepStrictEqual(before.valorDevolvido ?? {}, valorDevolvido);
  if (isSame) return;
  const stored = storeOrder(
    context,
    { ...before, devolucaoId: last?.id ?? "", devolucaoNumero: last?.numero ?? 0, valorDevolvido },
    before,
  );
  context.afterwards(() => tellPages(context, stored));
}

function demandOnlyPending(context: Context, { id, vendaId = "" }: DevolucaoJson): void {
  const other = vendaId ? pendingReturnOf(context, vendaId) : undefined;
  if (!other || other.id === id) return;
  throw new Refusal(
    409,
    "DEVOLUCAO_PENDENTE",
    `Este pedido já tem a devolução nº ${other.numero} pendente. Finalize ou cancele-a antes.`,
  );
}

beforeRestoring(DevolucaoSchema, (context, record) => {
  if (record.situacao === "PENDENTE") demandOnlyPending(context, record);
  tellSale(context, record.vendaId);
});

function createReturn(context: Context, sent: DevolucaoJson): DevolucaoJson {
  return context.transaction(() => {
    const own = keepReadOnly(DevolucaoSchema, sent as JsonObject, undefined) as DevolucaoJson;
    demandOnlyPending(context, own);
    const { id: userId, name: userName } = context.user;
    const created = returns(context).create({
      ...completed(context, own),
      situacao: "PENDENTE",
      numero: returns(context).nextNumber("numero"),
      userId,
      userName,
    });
    tellSale(context, created.vendaId);
    return created;
  });
}

rule(DevolucaoService.method.create, ({ devolucao = {} }, context) => ({
  devolucao: createReturn(context, devolucao),
}));

rule(DevolucaoService.method.update, ({ id = "", devolucao = {}, updateMask }, context) => ({
  devolucao: context.transaction(() => {
    const stored = returns(context).get(id || devolucao.id || "");
    const next = changed(DevolucaoSchema, stored, devolucao, updateMask);
    if (isOnlyNamed(context, stored, next))
      return returns(context).update(stored.id!, { ...stored, pessoa: next.pessoa });
    demandPending(stored);
    demandOnlyPending(context, { ...next, id: stored.id });
    const updated = returns(context).update(stored.id!, completed(context, next));
    for (const orderId of new Set([stored.vendaId, updated.vendaId])) tellSale(context, orderId);
    return updated;
  }),
}));

rule(DevolucaoService.method.delete, ({ id = "", hard }, context) =>
  context.transaction(() => {
    const record = returns(context).get(id);
    if (record.situacao === "FINALIZADA")
      throw invalid(`${labelOf(record)} está finalizada. Cancele em vez de excluir.`);
    returns(context).delete(id, hard);
    tellSale(context, record.vendaId);
    return { id };
  }),
);

// --- From a sale

rule(DevolucaoService.method.itensPedido, ({ pedidoId = "" }, context) => {
  const order = readOrder(context, pedidoId);
  // A sale with a return can always be opened.
  if (!order.devolucaoId) saleOf(context, pedidoId);
  const pending = pendingReturnOf(context, pedidoId);
  const refund = refundOf(context, order, Infinity);
  return {
    itens: offeredItems(context, order),
    pessoa: customerOf(order),
    chaveNfeOrigem: saleKey(order),
    vendaNumero: String(order.numero ?? ""),
    devolucaoPendenteId: pending?.id,
    devolucaoPendenteNumero: pending?.numero,
    valorEmAberto: fromCents(refund.owed),
    valorEmDinheiro: fromCents(refund.cash),
    valorPago: fromCents(refund.whole),
  };
});

rule(DevolucaoService.method.vendaDoCliente, ({ pessoaId, produtos }, context) => {
  const found = purchaseOf(context, pessoaId, produtos);
  return found
    ? {
        vendaId: found.order.id,
        vendaNumero: String(found.order.numero ?? ""),
        produtoNome: found.line.nome,
        valorUnitario: found.price,
      }
    : {};
});

/** Names whoever else has paid for the sale, such as an insurer: what goes back may be his. */
const otherPayers = (context: Context, order: PedidoJson, { pessoa }: DevolucaoJson): string[] =>
  debtsFor(context, order)
    .filter(({ pessoaId, pagamentos = [] }) => {
      const isPaid = pagamentos.some((payment) => isBooked(payment) && toCents(payment.valor) > 0);
      return isPaid && pessoaId && pessoaId !== pessoa?.id;
    })
    .map(
      ({ numero, pessoaNome }) =>
        `${pessoaNome} pagou a conta nº ${numero} desta venda. Se o valor é de quem a pagou, volte e escolha esse cliente na devolução.`,
    );

/** Tells before the money goes back that the customer has had the cashback of these goods. */
function spentCashback(context: Context, order: PedidoJson, back: Cents): string[] {
  const paid = toCents(order.valorSubtotal) - toCents(order.descontoValor);
  const earned = paid > 0 ? proportion(toCents(order.cashbackValor), back, paid) : 0;
  const spent = earned && spentBefore(context, order.pessoa?.id ?? "", order.id!, earned);
  // Shares of a sale that comes back bit by bit are rounded.
  return spent > 1
    ? [
        `${formataDinheiro(fromCents(spent))} do cashback desta compra já foram usados. O valor sai do próximo cashback do cliente.`,
      ]
    : [];
}

/** Who is late with another bill may rather pay that one than take money home. */
function lateBills(context: Context, { vendaId, pessoa: { id: pessoaId, nome } = {} }: DevolucaoJson): string[] {
  const open = pessoaId
    ? titles(context).list({ match: { tipo: "rec", situacao: "PENDENTE", pessoaId }, conditions: [ownDebt] })
    : [];
  const isLate = ({ vencimento }: ContasJson) => Boolean(vencimento && isPast(vencimento));
  // Goods of a sale that isn't here may be what a typed debt, or one from another system, is for.
  const named = open.filter((title) => !title.baixadoSistema && (isLate(title) || (!vendaId && !title.origem)));
  const cents = named.reduce((total, title) => total + owedToday(title), 0);
  return cents
    ? [
        `${nome} tem ${formataDinheiro(fromCents(cents))} em ${named.every(isLate) ? "atraso" : "aberto"}. A carta de crédito também paga essa dívida.`,
      ]
    : [];
}

const WEEK = 7 * 86_400_000;

/** Who has bought at a distance may change his mind for a week after he got the goods. Then he gets back what their delivery has cost, too. */
function keptFreight({ valorFrete, valorTotal, pessoa, dataHoraEntrega }: PedidoJson, back: Cents): string[] {
  const freight = toCents(valorFrete);
  const isWhole = back > 0 && back >= toCents(valorTotal) - freight;
  const isLate = dataHoraEntrega && Date.now() - Date.parse(dataHoraEntrega) > WEEK;
  return freight > 0 && isWhole && !isCompany(pessoa ?? {}) && !isLate
    ? [
        `O frete de ${formataDinheiro(fromCents(freight))} não está neste valor. Se o cliente desistiu da compra em até 7 dias, devolva-o à parte.`,
      ]
    : [];
}

/** Tells of payments that the till's count has missed as well: who has entered a sale twice gets nothing back for it. */
const neverCame = (context: Context, ways: readonly Way[]): string[] =>
  ways.flatMap(({ back, cents, movement, tipoPagamento }) => {
    const closing = back === cents && movement?.turnoId ? closingOf(context, movement.turnoId) : undefined;
    if (!closing || unexplained(closing, tipoPagamento) !== -back) return [];
    const missing = `No fechamento de caixa nº ${closing.numero} faltavam ${formataDinheiro(fromCents(back))}`;
    return `${missing}, o valor desta venda. Se ela foi lançada duas vezes, volte, cancele o pagamento dela no pedido, e só depois finalize a devolução.`;
  });

/** Whether somebody has bought in the online store or at a marketplace, whose sales many shops type. At the till he stands there himself. */
function isDistant(context: Context, order: PedidoJson, ways: readonly Way[]): boolean {
  const { presenca } = presenceOf(context, order);
  const isOwed = ways.some(({ tipoPagamento, owedBy }) => tipoPagamento === "CARTEIRA DIGITAL" && owedBy.length);
  return presenca === "2" || (isOwed && presenca !== "1");
}

rule(DevolucaoService.method.reembolso, ({ devolucaoId = "" }, context) => {
  const stored = returns(context).get(devolucaoId);
  const record = stored.situacao === "PENDENTE" ? completed(context, stored) : stored;
  const order = record.vendaId ? orders(context).find(record.vendaId) : undefined;
  const { owed, whole, cash, letOff } = refundFor(context, record);
  const ways = order ? waysBack(context, order, cash, record.id) : [];
  const lacksAddress = missingAddress(context, record);
  return {
    valorAbatido: fromCents(owed),
    valor: fromCents(whole),
    valorEmDinheiro: fromCents(cash),
    comoPagou: ways.every(isPaidInCash) ? [] : ways.map(wayText),
    comprador: order?.pessoa?.nome,
    avisos: [
      ...(letOff && whole + owed
        ? [`O que foi descontado depois da venda já está neste valor: ${formataDinheiro(fromCents(letOff))} a menos.`]
        : []),
      ...(order && whole ? otherPayers(context, order, record) : []),
      ...(whole ? lateBills(context, record) : []),
      ...(order ? spentCashback(context, order, whole + owed) : []),
      ...(order ? keptFreight(order, whole + owed) : []),
      ...(order ? keptPresents(context, order, record) : []),
      ...neverCame(context, ways),
      ...(lacksAddress ? [lacksAddress] : []),
    ],
    faltaEndereco: Boolean(lacksAddress),
    compraADistancia: Boolean(order && isDistant(context, order, ways)),
  };
});

/** Whether the goods left with a note that the company has issued in another system: their sale is not here. */
function wasSoldElsewhere(context: Context, { chaveNfeOrigem }: DevolucaoJson): boolean {
  const chave = cleanKey(chaveNfeOrigem);
  const isOwn = isValidAccessKey(chave) && parseChaveAcesso(chave)?.cpfCnpj === issuerOf(context).cnpj;
  return isOwn && !notes(context).exists({ match: { chave } });
}

/** Refuses a return without its sale if the customer has bought the item: it would be refunded at today's price, and could be returned again. */
function demandSale(context: Context, record: DevolucaoJson): void {
  const { vendaId, pessoa, produtos } = record;
  const found = vendaId || wasSoldElsewhere(context, record) ? undefined : purchaseOf(context, pessoa?.id, produtos);
  if (!found) return;
  const { order, line, price } = found;
  throw new Refusal(
    409,
    "DEVOLUCAO_COM_VENDA",
    `${pessoa?.nome || "O cliente"} comprou "${line.nome}" por ${formataDinheiro(price)}: ${documentLabel(order)}. Escolha-o em "Pedido da venda", e volta o valor que foi pago.` +
      " Se a mercadoria saiu com uma nota de outro sistema, informe a chave dela.",
  );
}

rule(DevolucaoService.method.geraFromPedido, ({ pedidoId = "", itens = [] }, context) =>
  context.transaction(() => {
    const order = readOrder(context, pedidoId);
    const pending = pendingReturnOf(context, pedidoId);
    if (pending) return { devolucao: pending, jaExistia: true };
    const produtos = itens
      .filter(({ quantidade }) => Number(quantidade) > 0)
      .map(({ vendaItemId, quantidade, serialIds }): DevolucaoProdutoJson => {
        if (!order.produtos?.some(({ id }) => id === vendaItemId))
          throw invalid("Um dos itens não faz parte deste pedido.", "itens");
        return broughtBack(order, { vendaItemId, quantidade, serialIds });
      });
    if (!produtos.length) throw invalid("Informe a quantidade de ao menos um item.", "itens");
    return {
      devolucao: createReturn(context, {
        vendaId: pedidoId,
        pessoa: customerOf(order),
        chaveNfeOrigem: saleKey(order),
        produtos,
      }),
      jaExistia: false,
    };
  }),
);

// --- Finishing a return

const documentOf = (record: DevolucaoJson): StockDocument => ({
  origem: ORIGIN,
  origemId: record.id!,
  origemNumero: String(record.numero ?? ""),
  referencia: `Devolução ${record.numero}${record.vendaNumero ? ` do pedido ${record.vendaNumero}` : ""}`,
  pessoaId: record.pessoa?.id,
  pessoaNome: record.pessoa?.nome,
});

/** How much of what is given back still waits for its delivery: it is struck off first. */
function neverLeft(context: Context, order: PedidoJson | undefined, item: DevolucaoProdutoJson): number {
  const line = order?.produtos?.find(({ id }) => id === item.vendaItemId);
  if (!order || !line?.skipStockDecrease || isLent(line)) return 0;
  return Math.min(Number(item.quantidade), awaitingDelivery(context, order, line));
}

/** Whoever has some of it on his lorry, while the customer waits for the rest, has to know that nothing came in. */
function struckOff(context: Context, record: DevolucaoJson): string[] {
  const order = record.vendaId ? orders(context).get(record.vendaId) : undefined;
  return (record.produtos ?? []).flatMap((item) => {
    const quantity = neverLeft(context, order, item);
    const goods = `${item.produtoNome}: ${quantityText(quantity)} ainda não entregues`;
    return quantity
      ? `${goods} saem da venda, e não entram no estoque. Se voltaram do cliente, lance uma entrada.`
      : [];
  });
}

/** Stock entries of the returned goods, to the places from which they were taken. Goods that never left stay, and lost ones don't come. */
function stockOf(context: Context, record: DevolucaoJson): StockLine[] {
  const order = record.vendaId ? orders(context).get(record.vendaId) : undefined;
  return (record.produtos ?? []).flatMap((item): StockLine[] => {
    const line = order?.produtos?.find(({ id }) => id === item.vendaItemId);
    const sound = Number(item.quantidade) - Number(item.quantidadePerdida ?? 0);
    const quantidade = round(sound - neverLeft(context, order, item), 6);
    if (quantidade <= 0) return [];
    // What another system had sold, or the customer had on consignment, was gone before its sale: it comes in like goods without one.
    const wasGone = line?.skipStockDecrease && !isLent(line);
    if (!order || !line || wasGone) {
      const { id = "", produtoId, variationProductId } = item;
      return produtoId
        ? inParts(context, documentOf(record), {
            lineId: id,
            produtoId,
            variationProductId: variationProductId || undefined,
            quantidade,
          })
        : [];
    }
    if (!line.stockDecreaseApplied) return [];
    return partsBack(context, order, line, quantidade).map((part) => ({
      ...part,
      lineId: `${item.id}/${part.lineId}`,
      // Returning the whole line includes all its serial numbers.
      ...(item.serialIds?.length &&
        Number(item.quantidade) < Number(line.quantidade) && { serial: { ids: item.serialIds } }),
    }));
  });
}

/** Whoever took the goods from the customer may have entered them by hand. */
function enteredBefore(context: Context, record: DevolucaoJson): string[] {
  const lines = stockOf(context, record);
  const found = movedFirst(context, documentOf(record), lines, ["MANUAL"], "DEVOLUCAO", undefined, DAYS_BY_HAND);
  return found
    ? [`Estas mercadorias já tinham entrado no estoque ${found.name}. Se são as mesmas, cancele essa entrada.`]
    : [];
}

/** Goods that lay in the shop when it was counted, and whose return is finished later, are not in stock twice. */
function takeIn(context: Context, record: DevolucaoJson, countedBefore?: boolean): void {
  const moved = moveStock(context, documentOf(record), stockOf(context, record));
  const sale = record.vendaId ? saleOf(context, record.vendaId) : undefined;
  const soldAt = sale && (handedOverAt(sale) ?? sale.createdAt);
  takeBackBesideCounts(context, moved, "já contou o que voltou nesta devolução?", countedBefore, soldAt);
}

const CASH = "vendas.devolucao.dinheiro";

/**
 * Where refunds need approval, so does money. What is given for goods that no sale proves always does, in money or as a letter:
 * anybody at the till could return what nobody has bought.
 */
function demandRelease(
  context: Context,
  { id = "", vendaId }: DevolucaoJson,
  cents: Cents,
  what: (amount: string) => string,
  isProven = Boolean(vendaId),
): void {
  if (isProven && !salesSettings(context).estornoPagamentoExigeLiberacao) return;
  const valor = fromCents(cents);
  demandApproval(context, { type: CASH, recordId: id, reason: what(formataDinheiro(valor)), scope: { valor } });
}

defineApproval({
  type: CASH,
  record: DevolucaoSchema,
  describe(id, context) {
    const stored = returns(context).get(id);
    const record = stored.situacao === "PENDENTE" ? completed(context, stored) : stored;
    const { numero, pessoa, vendaNumero, valorImpostos, motivoDevolucao, produtos = [] } = record;
    return {
      recordLabel: `Devolução nº ${numero}`,
      recordRoute: `/devolucoes?id=${id}`,
      recordFields: [
        { label: "Cliente", value: pessoa?.nome ?? "" },
        { label: "Pedido", value: vendaNumero || "Sem pedido" },
        { label: "Motivo", value: motivoDevolucao ?? "" },
        { label: "Total", value: formataDinheiro(sum([priceOf(record), valorImpostos])) },
      ],
      recordTable: {
        columns: ["Item", "Quantidade", "Valor"],
        rows: produtos.map((item) => ({
          cells: [item.produtoNome ?? "", quantityText(item.quantidade), formataDinheiro(item.total)],
        })),
      },
      scope: { valor: fromCents(refundFor(context, record).cash) },
    };
  },
});

/** Refuses a refund of what the customer has neither paid nor owed. */
function demandRefund(record: DevolucaoJson, { whole, owed }: Refund): void {
  if (!whole && !owed && toCents(sum([record.total, record.valorImpostos])))
    throw invalid(
      "O cliente não pagou estas mercadorias, ou já recebeu de volta tudo o que pagou. Não há valor a devolver.",
    );
}

/** Refunds in cash, from the user's till and the sale's account; the part not paid in money becomes store credit. Needs approval if refunds do. */
function withCash(context: Context, record: DevolucaoJson): DevolucaoJson {
  if (toCents(record.valorDinheiro)) return record;
  if (record.cartaCreditoId) refuseSecond(context, record, "letter");
  const refund = refundFor(context, record);
  demandRefund(record, refund);
  if (!refund.whole) return record;
  if (!refund.cash)
    throw invalid(
      "O cliente pagou esta venda com carta de crédito ou cashback. Devolva o valor em carta de crédito.",
      "devolverDinheiro",
    );
  demandRelease(context, record, refund.cash, (amount) => `Devolver ${amount} em dinheiro precisa de liberação.`);
  const paid = { ...record, ...payBack(context, record, refund.cash) };
  return refund.whole > refund.cash ? withLetterOf(context, paid, refund.whole - refund.cash) : paid;
}

/** Refunds each payment the way it came; what no payment can take back becomes store credit. */
function withWays(context: Context, record: DevolucaoJson, told: string[]): DevolucaoJson {
  if (toCents(record.valorDinheiro)) return record;
  if (record.cartaCreditoId) refuseSecond(context, record, "letter");
  const order = record.vendaId ? orders(context).find(record.vendaId) : undefined;
  if (!order) throw invalid("Sem o pedido da venda não se sabe como o cliente pagou.", "devolverComoPagou");
  const refund = refundFor(context, record);
  demandRefund(record, refund);
  const ways = waysBack(context, order, refund.cash, record.id);
  const back = ways.reduce((cents, way) => cents + way.back, 0);
  if (back)
    demandRelease(context, record, back, (amount) => `Devolver ${amount} como o cliente pagou precisa de liberação.`);
  const estornos = ways.map((way) => giveBack(context, record, way));
  told.push(...ways.map(wayText));
  const paid = { ...record, valorDinheiro: fromCents(back), estornos };
  return refund.whole > back ? withLetterOf(context, paid, refund.whole - back) : paid;
}

function withLetter(context: Context, record: DevolucaoJson): DevolucaoJson {
  if (record.cartaCreditoId) return record;
  const refund = refundFor(context, record);
  // After a refund in cash, only the rest becomes store credit, if that was deleted since.
  const rest = refund.whole - toCents(record.valorDinheiro);
  if (record.valorDinheiro && rest <= 0) refuseSecond(context, record, "cash");
  demandRefund(record, refund);
  return rest > 0 ? withLetterOf(context, record, rest) : record;
}

/** Who gets the store credit: where a part came off the buyer's debt, the rest is his as well. */
function holderOf(context: Context, record: DevolucaoJson): DevolucaoJson["pessoa"] {
  const order = record.vendaId ? orders(context).find(record.vendaId) : undefined;
  return order?.pessoa?.id && refundFor(context, record).owed ? customerOf(order) : record.pessoa;
}

/**
 * Whoever has bought gets a letter for what he brings back without further ado. With one in another name somebody at the till
 * could spend what others have bought: it needs the release. Most sales of a shop have no name, and sizes are exchanged all
 * day: where cash would need the release, such a letter is for an exchange alone. Answers whether it is.
 */
function isForExchange(context: Context, record: DevolucaoJson, amount: Cents, holderId = ""): boolean {
  const buyerId = firstBuyer(context, record.vendaId);
  if (record.vendaId && !buyerId)
    return Boolean(salesSettings(context).estornoPagamentoExigeLiberacao) && !context.canKey(CASH);
  if (buyerId && buyerId === holderId) return isExchanged(context, orders(context).get(record.vendaId!));
  const nameOf = (id = "") => personOf(context, id)?.name || "outro cliente";
  const why = buyerId
    ? `em nome de ${nameOf(holderId)} precisa de liberação: quem comprou foi ${nameOf(buyerId)}.`
    : "sem o pedido da venda precisa de liberação.";
  demandRelease(context, record, amount, (value) => `Uma carta de ${value} ${why}`, false);
  return false;
}

function withLetterOf(context: Context, record: DevolucaoJson, amount: Cents): DevolucaoJson {
  const { numero, id } = record;
  const pessoa = holderOf(context, record) ?? {};
  const soTroca = isForExchange(context, record, amount, pessoa.id);
  if (!pessoa.id || !context.records(PersonSchema).find(pessoa.id))
    throw invalid("Escolha um cliente do cadastro para emitir a carta de crédito.", "devolucao.pessoa");
  const letter = issueLetter(context, {
    pessoa: { id: pessoa.id, nome: pessoa.nome, cpfCnpj: pessoa.cpfCnpj },
    valor: fromCents(amount),
    soTroca,
    obs: `Devolução nº ${numero}`,
    origem: ORIGIN,
    origemId: id,
    origemNumero: String(numero),
  });
  return { ...record, cartaCreditoId: letter.id, cartaCreditoNumero: letter.numero };
}

/** Whether the user has finished the return himself today; somebody else may have begun it. */
function isOwnOfToday(context: Context, { id = "", dataHoraFinalizacao = "" }: DevolucaoJson): boolean {
  const finished = returns(context)
    .versions(id)
    .findLast(({ data }) => (data as DevolucaoJson).situacao === "FINALIZADA");
  return isOwnToday(context, { userId: finished?.userId, createdAt: dataHoraFinalizacao });
}

/** Tells what is given for a return that a colleague has finished without, or on an earlier day: the goods may have been paid back already. */
function tellLate(context: Context, record: DevolucaoJson): void {
  if (isOwnOfToday(context, record)) return;
  tellTakenBack(context, {
    what: `${labelOf(record)} paga depois${record.pessoa?.nome ? ` a ${record.pessoa.nome}` : ""}`,
    amount: toCents(sum([priceOf(record), record.valorImpostos])),
    actionUrl: `/devolucoes?id=${record.id}`,
  });
}

function demandOwnRefund(context: Context, record: DevolucaoJson, refund?: "letter" | "cash"): void {
  const { id = "", valorDinheiro, cartaCreditoNumero } = record;
  const [what, isDone] = {
    cash: [
      `O cliente já recebeu ${formataDinheiro(valorDinheiro)} de volta por esta devolução: o valor foi entregue`,
      ({ valorDinheiro: paid }: DevolucaoJson) => toCents(paid),
    ],
    letter: [
      `A carta de crédito nº ${cartaCreditoNumero} desta devolução já foi emitida`,
      ({ cartaCreditoId }: DevolucaoJson) => cartaCreditoId,
    ],
    none: [`${labelOf(record)} já foi finalizada`, ({ situacao }: DevolucaoJson) => situacao === "FINALIZADA"],
  }[refund ?? "none"] as [string, (record: DevolucaoJson) => unknown];
  demandOwnWork(context, DevolucaoSchema, id, isDone, what);
}

/** The customer has his refund, and somebody is about to give it in another way: he is told by whom it was given. */
function refuseSecond(context: Context, record: DevolucaoJson, given: "letter" | "cash"): never {
  demandOwnRefund(context, record, given);
  const what =
    given === "letter"
      ? `a carta de crédito nº ${record.cartaCreditoNumero}`
      : `${formataDinheiro(record.valorDinheiro)} de volta`;
  throw invalid(`O cliente já recebeu ${what} por esta devolução.`);
}

/** Notes of services that still have returned items: there is no note of return for them. */
function staleServiceNotes(context: Context, { vendaId = "", produtos = [] }: DevolucaoJson): string[] {
  const order = vendaId ? orders(context).find(vendaId) : undefined;
  const back = new Set(produtos.map(({ vendaItemId }) => vendaItemId));
  return serviceNotesOn(order ?? {}).flatMap(({ id }) => {
    const { situacao, numero, servicos = [] } = context.records(NfseSchema).find(id) ?? {};
    const isStale =
      situacao === "SITUACAO_AUTORIZADA" &&
      servicos.some(({ vendaItemId }) => vendaItemId && back.has(lineNamed(order!, vendaItemId)));
    return isStale ? `A NFS-e ${numero} ainda tem o que voltou. Cancele-a ou substitua-a.` : [];
  });
}

/** Whoever finishes a return gives away what he has seen to whom he has seen, and not what a colleague has written into it since. */
function demandSeenValue(context: Context, record: DevolucaoJson, seen?: number, customerId?: string): void {
  if (customerId !== undefined && customerId !== (record.pessoa?.id ?? ""))
    throw new Refusal(
      409,
      "CHANGED_MEANWHILE",
      `${labelOf(record)} mudou enquanto estava aberta: agora é de ${record.pessoa?.nome || "ninguém"}. Confira o cliente e finalize de novo.`,
    );
  if (seen === undefined) return;
  const { whole, owed } = refundFor(context, record);
  if (whole + owed !== toCents(seen))
    throw new Refusal(
      409,
      "CHANGED_MEANWHILE",
      `${labelOf(record)} mudou enquanto estava aberta: agora vale ${formataDinheiro(fromCents(whole + owed))}, e não ${formataDinheiro(seen)}. Confira os itens e finalize de novo.`,
    );
}

/** Finishes a return. If it is finished already, a further call only adds the missing store credit or cash. */
rule(
  DevolucaoService.method.finaliza,
  (
    {
      devolucaoId = "",
      gerarCartaCredito = false,
      devolverDinheiro = false,
      devolverComoPagou = false,
      valorVisto,
      clienteVisto,
      countedBefore,
    },
    context,
  ) => {
    const told: string[] = [];
    const devolucao = context.transaction(() => {
      const isMoney = devolverDinheiro || devolverComoPagou;
      if ([gerarCartaCredito, devolverDinheiro, devolverComoPagou].filter(Boolean).length > 1)
        throw invalid("Escolha: carta de crédito ou dinheiro.", "devolverDinheiro");
      const refunded = (record: DevolucaoJson) => {
        if (gerarCartaCredito) return withLetter(context, record);
        if (devolverDinheiro) return withCash(context, record);
        return devolverComoPagou ? withWays(context, record, told) : record;
      };
      const stored = returns(context).get(devolucaoId);
      if (stored.situacao === "FINALIZADA") {
        const isMissing = (gerarCartaCredito && !stored.cartaCreditoId) || (isMoney && !toCents(stored.valorDinheiro));
        if (isMissing) {
          tellLate(context, stored);
          // What he owes by now comes first, also where a payment was taken back since.
          told.push(...settleReturnDebts(context, stored));
          return returns(context).update(devolucaoId, refunded(returns(context).get(devolucaoId)));
        }
        demandOwnRefund(context, stored, gerarCartaCredito ? "letter" : isMoney ? "cash" : undefined);
        return stored;
      }
      demandPending(stored);
      const record = completed(context, stored);
      if (!record.produtos?.length) throw invalid("Inclua ao menos um item na devolução.", "devolucao.produtos");
      demandSeenValue(context, record, valorVisto, clienteVisto);
      const empty = record.produtos.find(({ quantidade }) => !(Number(quantidade) > 0));
      if (empty) throw invalid(`Informe a quantidade de "${empty.produtoNome}".`, "devolucao.produtos");
      const mixed = record.produtos.find(
        ({ serialIds, quantidade, quantidadePerdida }) =>
          serialIds?.length && quantidadePerdida && quantidadePerdida < Number(quantidade),
      );
      if (mixed)
        throw invalid(
          `Faça outra devolução para as peças de "${mixed.produtoNome}" que não voltam ao estoque.`,
          "devolucao.produtos",
        );
      demandSale(context, record);
      told.push(...enteredBefore(context, record), ...struckOff(context, record));
      takeIn(context, record, countedBefore);
      if (record.vendaId) {
        const left = leftOf(context, saleOf(context, record.vendaId));
        const gone = record.produtos.filter(
          ({ vendaItemId = "", quantidade }) => Number(quantidade) >= left.get(vendaItemId)!.quantity,
        );
        endReturned(
          context,
          devolucaoId,
          record.vendaId,
          gone.map(({ vendaItemId }) => vendaItemId!),
          `Devolvido: devolução nº ${record.numero}`,
        );
      }
      const finished = { ...record, situacao: "FINALIZADA", dataHoraFinalizacao: new Date().toISOString() };
      told.push(...settleReturnDebts(context, returns(context).update(devolucaoId, finished)));
      const updated = returns(context).update(devolucaoId, refunded(returns(context).get(devolucaoId)));
      tellSale(context, record.vendaId);
      // Who finishes it has often only been told that the goods are back.
      const writer = record.userId !== context.user.id && record.userName ? `, registrada por ${record.userName}` : "";
      tellTakenBack(context, {
        what: `Devolução nº ${record.numero}${record.pessoa?.nome ? ` de ${record.pessoa.nome}` : ""}${writer}`,
        // Whoever has released the rest knows of it.
        amount: toCents(sum([priceOf(record), record.valorImpostos])) - agreedOf(context, CASH, devolucaoId),
        actionUrl: `/devolucoes?id=${devolucaoId}`,
        isUsual: true,
      });
      return withNote(context, updated, customersNote(context, updated));
    });
    return {
      devolucao,
      avisos: [...told, ...staleServiceNotes(context, devolucao)],
    };
  },
);

function demandFinished(record: DevolucaoJson): void {
  if (record.situacao !== "FINALIZADA") throw invalid(`${labelOf(record)} está ${record.situacao}. Finalize-a antes.`);
}

rule(DevolucaoService.method.geraCartaCredito, ({ devolucaoId = "" }, context) => ({
  devolucao: context.transaction(() => {
    const record = returns(context).get(devolucaoId);
    demandFinished(record);
    if (!record.cartaCreditoId) {
      const lowered = settleReturnDebts(context, record);
      const given = withLetter(context, returns(context).get(devolucaoId));
      if (!given.cartaCreditoId && !lowered.length)
        throw invalid("O valor saiu do que o cliente devia. Não há nada a devolver.", "devolucaoId");
      tellLate(context, record);
      return returns(context).update(devolucaoId, given);
    }
    demandOwnRefund(context, record, "letter");
    return record;
  }),
}));

/** If a store credit is deleted, the customer can get another one, or cash. If it is restored, it counts again, unless he has. */
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== CartaCreditoSchema.typeName || (action !== "DELETE" && action !== "RESTORE")) return;
  const { numero, origem, origemId = "", pessoa } = (store.get(typeName, org, id)?.data ?? {}) as CartaCreditoJson;
  const context = new Context(store, { orgId: org });
  const records = returns(context);
  const record = origem === ORIGIN ? records.find(origemId) : undefined;
  if (!record) return;
  if (action === "DELETE") {
    if (record.cartaCreditoId === id)
      records.update(origemId, { ...record, cartaCreditoId: "", cartaCreditoNumero: 0 }, { version: false });
    return;
  }
  if (record.situacao !== "FINALIZADA" || record.cartaCreditoId || toCents(record.valorDinheiro))
    throw invalid(
      `${labelOf(record)}, de que é a carta de crédito nº ${numero}, ${record.situacao === "FINALIZADA" ? "já foi paga ao cliente de outra forma" : "não vale mais"}.`,
    );
  records.update(origemId, { ...record, cartaCreditoId: id, cartaCreditoNumero: numero }, { version: false });
  // The sale may have another customer by now.
  const letters = context.records(CartaCreditoSchema);
  const { id: personId, nome, cpfCnpj } = holderOf(context, record) ?? {};
  if (personId && personId !== pessoa?.id)
    letters.update(id, { ...letters.get(id), pessoa: { id: personId, nome, cpfCnpj } });
});

// --- The fiscal note

const noteMembers = ({ id, situacao, numero, serie, chave, urlDanfe }: NfeJson): DevolucaoJson => ({
  nfeId: id,
  nfeSituacao: situacao,
  nfeNumero: numero,
  nfeSerie: serie,
  nfeChave: chave,
  nfeUrlDanfe: urlDanfe,
});

const ONLY_MADE = 2;

const withNote = (context: Context, record: DevolucaoJson, note: NfeJson | undefined): DevolucaoJson =>
  note ? returns(context).update(record.id!, { ...record, ...noteMembers(note) }) : record;

takeCustomersNotes((context, note) =>
  takeCustomersNote(context, note, (record, own) => void withNote(context, returns(context).get(record.id!), own)),
);

/** The note that the customer has issued for the return. Where one names the sale but says other goods, the user decides. */
function customersOwn(context: Context, record: DevolucaoJson, notaDoCliente: string): NfeJson | undefined {
  const known = record.nfeId ? notes(context).find(record.nfeId) : undefined;
  if (isLiving(known)) return isCustomers(known) ? known : undefined;
  const own = customersNote(context, record);
  const [other] = own ? [] : freeNotes(context, record);
  if (!other || notaDoCliente === "NAO") return own;
  if (notaDoCliente === "SIM") return other;
  throw new Refusal(
    409,
    "NOTA_DO_CLIENTE",
    `O cliente já emitiu a NF-e ${other.numero}, de ${formataDinheiro(other.total)}, que devolve mercadorias desta venda. É a nota desta devolução?`,
  );
}

rule(DevolucaoService.method.geraNfe, async ({ devolucaoId = "", notaDoCliente = "" }, context) => {
  // Who issues notes at the till, where goods come back, issues theirs as well.
  const isCashier = context.can("fiscal.nfce.emite");
  if (!isCashier) context.demand("fiscal.nfe.cria");
  const note = context.transaction(() => {
    const stored = returns(context).get(devolucaoId);
    demandFinished(stored);
    const own = customersOwn(context, stored, notaDoCliente);
    if (own) return void withNote(context, stored, own);
    const made = noteOfReturn(context, stored);
    withNote(context, stored, made);
    return made;
  });
  const isOpen = note && note.situacao !== "AUTORIZADA" && issuerOf(context).config.dfe?.tipoGeracaoNfe !== ONLY_MADE;
  if (isOpen) {
    if (!isCashier) context.demand("fiscal.nfe.emite");
    await issueNote(context, note.id!);
  }
  return { devolucao: returns(context).get(devolucaoId) };
});

/** Copies the state of the note to its return. A customer's own note belongs to it as long as it is accepted. */
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== NfeSchema.typeName || !org) return;
  const entry = store.get(typeName, org, id);
  const note = entry?.data as NfeJson | undefined;
  if (!note?.idDevolucao && !isCustomers(note ?? {})) return;
  const records = returns(new Context(store, { orgId: org }));
  // A customer may have issued one note for returns of several sales.
  const ids = note!.idDevolucao ? [note!.idDevolucao] : undefined;
  const isGone = action === "DELETE" || (isCustomers(note!) && note!.situacao !== "ACEITA");
  const members = noteMembers(isGone ? {} : note!);
  for (const record of records.list({ ids, match: { nfeId: id } })) {
    const isSame = (Object.keys(members) as (keyof DevolucaoJson)[]).every(
      (name) => (record[name] || undefined) === (members[name] || undefined),
    );
    if (!isSame) records.update(record.id!, { ...record, ...members }, { version: false });
  }
});

// --- Cancelling a return

/**
 * A return that a colleague has finished was seen by the customer: without it her letter is void, and the goods are in the books as
 * sold. Undoing one's own mistake of the day stays silent where all was paid back in cash, which the drawer expects again.
 */
function tellCancelled(context: Context, record: DevolucaoJson): void {
  const isOwn = isOwnOfToday(context, record);
  const isInCash = toCents(record.valorDinheiro) >= toCents(sum([record.total, record.valorImpostos]));
  if (record.situacao !== "FINALIZADA" || (isOwn && isInCash)) return;
  const letter = record.cartaCreditoId ? context.records(CartaCreditoSchema).find(record.cartaCreditoId) : undefined;
  const amount = toCents(record.total);
  if (letter?.pessoa?.id) tellLetterCancelled(context, letter.pessoa.id, toCents(letter.saldo));
  tellTakenBack(context, { what: `${labelOf(record)} cancelada`, amount, actionUrl: `/devolucoes?id=${record.id}` });
}

rule(DevolucaoService.method.cancela, ({ devolucaoId = "", motivo = "" }, context) => {
  const reason = motivo.trim();
  if (!reason) throw invalid("Informe o motivo do cancelamento.", "motivo");
  return context.transaction(() => {
    const record = returns(context).get(devolucaoId);
    const isOver = ({ situacao }: DevolucaoJson) => situacao === "CANCELADA";
    if (isOver(record))
      demandOwnWork(context, DevolucaoSchema, devolucaoId, isOver, `${labelOf(record)} já foi cancelada`);
    tellCancelled(context, record);
    const avisos = cancelReturn(context, record, reason);
    return { devolucao: returns(context).get(devolucaoId), avisos };
  });
});

/** Takes back the money of a return. What went back through a gateway or a card can't be taken again. */
function takeMoneyBack(context: Context, record: DevolucaoJson, reason: string): void {
  const order = record.vendaId ? orders(context).find(record.vendaId) : undefined;
  if (order && isGoneForGood(context, order, record))
    throw invalid(
      `O dinheiro da devolução nº ${record.numero} já voltou ao cliente pelo cartão ou pela cobrança online. Se ele fica com a mercadoria, faça uma nova venda.`,
    );
  const moved = context.records(MovimentoCaixaSchema).list({ match: { source: ORIGIN, sourceId: record.id } });
  for (const one of moved.filter(isStanding)) reverseMovement(context, one.id!, reason);
}

/** Answers what the customer's titles are worth now, as sentences. */
function cancelReturn(context: Context, record: DevolucaoJson, cancelamentoMotivo: string): string[] {
  if (record.situacao === "CANCELADA") return [];
  if (record.situacao === "FINALIZADA") {
    context.demand("vendas.devolucao.finaliza");
    const note = record.nfeId ? notes(context).find(record.nfeId) : undefined;
    // A note that was never sent is deleted with the return.
    if (isSent(note)) {
      const wayOut = isCustomers(note!) ? "Desfaça o aceite da nota antes." : "Cancele ou inutilize a nota antes.";
      throw new Refusal(
        409,
        "NOTA_VALIDA",
        `${labelOf(record)} tem a NF-e ${note!.numero || ""} de devolução. ${wayOut}`,
      );
    }
    if (isLiving(note)) notes(context).hide(note.id!);
    if (record.cartaCreditoId) cancelLetter(context, record.cartaCreditoId);
    takeMoneyBack(context, record, cancelamentoMotivo);
    reverseStock(context, documentOf(record));
    reviveReminders(context, record.id!);
  }
  const cancelled = returns(context).update(record.id!, {
    ...returns(context).get(record.id!),
    situacao: "CANCELADA",
    cancelamentoMotivo,
  });
  const told = settleReturnDebts(context, cancelled);
  tellSale(context, record.vendaId);
  return told;
}

/** Refuses a note of return made directly from the sale's note while the sale has a return without one: the goods would be returned twice. */
beforeReturning((context, note) => {
  const back = salesBorne(context, note).flatMap((id) => finishedReturnsOf(context, id));
  const open = back.find(({ nfeId }) => !isLiving(nfeId ? notes(context).find(nfeId) : undefined));
  if (open)
    throw new Refusal(
      409,
      "DEVOLUCAO_SEM_NOTA",
      `As mercadorias da devolução nº ${open.numero} desta venda já voltaram ao estoque. Gere a nota a partir dela, em Devoluções.`,
    );
  const sales = salesBorne(context, note).flatMap((id) => orders(context).find(id) ?? []);
  const living = sales.filter(({ situacao }) => situacao === "PENDENTE" || situacao === "FECHADO");
  if (living.length)
    throw new Refusal(
      409,
      "DEVOLUCAO_PELA_VENDA",
      `A ${noteLabel(note)} é de ${living.map(documentLabel).join(", ")}. Gere a devolução pela venda, que acerta também o que foi pago ou é devido, e a nota a partir da devolução.`,
    );
});

/** Refuses to cancel a note whose taxes a return has refunded already. */
beforeCancellingNote((context, note) => {
  const ownSales = ordersOf(note).filter((id) => orders(context).find(id)?.nfeId === note.id);
  const taxed = ownSales
    .flatMap((id) => finishedReturnsOf(context, id))
    .find(({ valorImpostos }) => toCents(valorImpostos) > 0);
  if (taxed)
    throw invalid(
      `A devolução nº ${taxed.numero} já devolveu ao cliente impostos da NF-e ${note.numero}. Cancele a devolução antes.`,
    );
});

// --- Changes of the sale after a return

function demandNoReturn(context: Context, order: PedidoJson): void {
  const [finished] = finishedReturnsOf(context, order.id!);
  if (finished)
    throw new Refusal(
      409,
      "VENDA_DEVOLVIDA",
      `${documentLabel(order)} tem a devolução nº ${finished.numero} finalizada, pela qual o cliente também recebe o dinheiro. Devolva o resto com "Gerar devolução", ou cancele a devolução antes.`,
    );
}

joinSales("returns", {
  cancel: (context, order) => {
    demandNoReturn(context, order);
    const pending = pendingReturnOf(context, order.id!);
    if (!pending) return order;
    returns(context).update(pending.id!, {
      ...pending,
      situacao: "CANCELADA",
      cancelamentoMotivo: "A venda foi cancelada",
    });
    return { ...order, devolucaoId: "", devolucaoNumero: 0 };
  },
  /** If the sale gets another customer, its returns go to him too, with their store credit, but not those whose money was handed over. */
  stored: (context, order, before) => {
    if (!changedHands(order, before)) return;
    const from = before.pessoa?.id ?? "";
    const { id, nome, cpfCnpj } = customerOf(order);
    const match = { vendaId: order.id, situacao: ["PENDENTE", "FINALIZADA"] };
    for (const record of returns(context).list({ match })) {
      if (record.cartaCreditoId) passLetter(context, record.cartaCreditoId, from, { id, nome, cpfCnpj });
      if (!toCents(record.valorDinheiro) && (record.pessoa?.id ?? "") === from)
        returns(context).update(record.id!, { ...record, pessoa: customerOf(order) });
    }
  },
  /** A sale with a return must not be reopened, since goods and money could be returned twice, unless a cancelled return brings back a debt. */
  changed: (context, order, before) => {
    const isOwedAgain = toCents(order.valorAbatido) < toCents(before?.valorAbatido);
    if (before?.situacao === "FECHADO" && !isOwedAgain) demandNoReturn(context, order);
  },
  /** Taxes of a note that came after the return are refunded like the price, as far as the note has the returned pieces. */
  noted: (context, { id }) => {
    for (const record of finishedReturnsOf(context, id!)) {
      const taxed = withLateNote(context, record);
      const isSame = toCents(taxed.valorImpostos) === toCents(record.valorImpostos);
      const kept = isSame ? record : returns(context).update(record.id!, taxed, { version: false });
      settleReturnDebts(context, kept);
      const { letter, money } = refundedBy(context, orders(context).get(id!), kept);
      const rest = refundFor(context, kept).whole - letter - money;
      if (kept.cartaCreditoId && rest > 0) raiseLetter(context, kept.cartaCreditoId, rest);
    }
  },
});
