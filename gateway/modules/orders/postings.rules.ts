/**
 * Books the payments of sales, in the transaction that stores them, and reverses the booking when one is cancelled. Payments due later become
 * titles.
 */
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { exchange, isForeign } from "../../../src/core/money/currencies.ts";
import { formataDinheiro, quantityText } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { type Cents, fromCents, round, share, toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { type SoldLine, soldLines } from "../../../src/modules/orders/shared/limits.ts";
import { isCash, isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import { isMeasured } from "../../../src/modules/products/shared/counted.ts";
import { proximoFechamento } from "../../../src/modules/titles/shared/agreements.ts";
import { isCard, isPassedOn } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { calledName } from "../../core/outbox.ts";
import { accountOf, accountUntilPaid, SALES_ACCOUNT } from "../cash/shared/accounts.ts";
import { findMovement, nameMovements, postFee, postMovement, reverseMovement } from "../cash/shared/movements.ts";
import { demandRate } from "../cash/shared/rates.ts";
import { tellCustomer } from "../people/shared/customerNews.ts";
import { returnCashback, spendCashback } from "../titles/shared/cashback.ts";
import { tellBoughtOnCredit } from "../titles/shared/creditUse.ts";
import { returnToLetter, spendLetter } from "../titles/shared/creditLetters.ts";
import { isBooked, isReturn } from "../titles/shared/debt.ts";
import { demandCredit, demandPunctuality } from "../titles/shared/creditLimit.ts";
import {
  cancelPayment,
  dateBack,
  feesIn,
  feesOf,
  lateCharges,
  makeTitles,
  methodAt,
  takeBackTitles,
  titles,
  type TitleLine,
} from "../titles/shared/titles.ts";
import { tellNamesake, tellOtherName } from "./otherNames.ts";
import { hasJustReceived, isAwaited } from "./releases.ts";
import { joinSales } from "./shared/joining.ts";
import { typedInStore } from "./shared/newsOf.ts";
import { isPaidByStages } from "./shared/notedSales.ts";
import { enteredAt, formerBuyer, isJustNow, orders, personOf } from "./shared/orders.ts";
import { SALE, titleKey, titleKeys } from "./shared/saleTitles.ts";
import { tellTakenBack } from "./shared/takenBack.ts";

/**
 * Fine and interest: those of the contract, which count for its open cycles too, else those of the payment method. A plain sale
 * has none of its own.
 */
const termsOf = ({ tipo = "", contract = {} }: PedidoJson, method: PaymentMethodJson, instalment?: number) => {
  const { multaPercentual, jurosMesPercentual } = ["", "ped", "os"].includes(tipo) ? {} : contract;
  return multaPercentual || jurosMesPercentual
    ? { multaPercentual, jurosMesPercentual }
    : lateCharges(method, instalment);
};

const changeKey = ({ id }: PedidoPagamentoJson) => `${id}:troco`;

const holderOf = ({ pessoa = {} }: PedidoJson) => ({
  personId: pessoa.id ?? "",
  personName: pessoa.nome,
  personCpfCnpj: pessoa.cpfCnpj,
});

function demandCustomer(order: PedidoJson, { formaPagamentoNome }: PedidoPagamentoJson): void {
  if (!order.pessoa?.id) throw invalid(`Informe o cliente para receber em ${formaPagamentoNome}.`, "pedido.pessoa");
}

/** Converts an amount of the payment into the account's currency. Money received in that currency keeps its exact amount. */
function inAccount(context: Context, payment: PedidoPagamentoJson, cents: Cents, currency?: string): Cents {
  if (!isForeign(currency)) return cents;
  const { moedaTipoRecebimento, moedaCotacao, valorPago, valorTipoMoeda } = payment;
  if (moedaTipoRecebimento !== currency || !moedaCotacao) return exchange(cents, 1, demandRate(context, currency));
  return cents === toCents(valorPago) ? toCents(valorTipoMoeda) : exchange(cents, 1, moedaCotacao);
}

/** What to book for an imported payment, which may be in the books already. */
interface PastPosting {
  till: boolean;
  titles: boolean;
}

export function post(
  context: Context,
  order: PedidoJson,
  payment: PedidoPagamentoJson,
  method?: PaymentMethodJson,
  past?: PastPosting,
  wasPlanned = false,
): void {
  const label = documentLabel(order);
  const amount = keptCents(order, payment);
  if (amount <= 0) return;
  if (past && (payment.tipoPagamento === "CARTA CREDITO" || method?.usarCarteiraCashback)) return;
  if (payment.tipoPagamento === "CARTA CREDITO") {
    demandCustomer(order, payment);
    if (!payment.cartaCreditoId)
      throw invalid("Informe o número ou o código da carta de crédito.", "payments.cartaCreditoId");
    spendLetter(context, { reference: payment.cartaCreditoId, amount, personId: order.pessoa!.id, key: payment.id });
    return;
  }
  if (method?.usarCarteiraCashback) {
    demandCustomer(order, payment);
    spendCashback(context, holderOf(order), {
      originId: payment.id!,
      amount,
      description: label,
      documentId: order.id,
    });
    return;
  }
  // A boleto that was paid online needs no receivable.
  const isReceived =
    Boolean(payment.pagamentoOnlineId) && !isCard(payment.tipoPagamento) && Boolean(method?.lancarContasReceber);
  const isOwed = Boolean(method?.lancarContasReceber) && !isReceived && past?.titles !== false;
  if (isOwed) owe(context, order, payment, method!, Boolean(past));
  if (method?.naoMovimentaCaixa && !isReceived) {
    // No count of the till misses what was cash in truth.
    const what = `${label}: pago com ${method.nome}, sem dinheiro`;
    if (!past && !isOwed) tellTakenBack(context, { what, amount, actionUrl: documentPath(order), isUsual: true });
    return;
  }
  if (past?.till === false) return;
  const named = payment.caixaId || method?.caixaId;
  // If the method's account was deleted, use the sales account.
  const otherwise = payment.caixaId ? undefined : SALES_ACCOUNT;
  const account = isOwed ? accountUntilPaid(context, named, otherwise) : accountOf(context, named, otherwise);
  // The payment came through a link, or was found in the bank's statement: nobody counts it at the counter. A page's own id for it ends
  // with the order's.
  const isFromAfar =
    (payment.id!.startsWith("extrato-") && !payment.id!.endsWith(order.id!)) ||
    order.transactionsOnline?.links?.some(({ id }) => id && id === payment.pagamentoOnlineId);
  // A bank tells of money after its day. What was planned earlier, such as cash at the door, comes in now.
  const isFormer = past || (!wasPlanned && dayOf(payment.createdAt!) < today());
  const receipt = postMovement(context, {
    account: account.id,
    amount: inAccount(context, payment, amount, account.tipoMoeda),
    source: SALE,
    sourceId: order.id!,
    key: payment.id!,
    descricao: `${label}: ${payment.formaPagamentoNome}`.slice(0, 200),
    pessoaId: order.pessoa?.id,
    pessoaNome: order.pessoa?.nome,
    tipoPagamento: payment.tipoPagamento,
    formaPagamentoId: payment.formaPagamentoId,
    formaPagamentoNome: payment.formaPagamentoNome,
    docNumber: String(order.numero ?? ""),
    aReceber: isOwed,
    encargos: payment.encargosValor,
    ...(isFromAfar && { turnoId: "" }),
    ...(isFormer && { createdAt: payment.createdAt, turnoId: "" }),
  });
  if (!isOwed) postFee(context, receipt, feesIn(payment.parcelas));
}

/** Whether a contract goes on at the price of its last month, or less: its customer waits for the bill, and suspects no stranger. */
function isUsualMonth(context: Context, { contract, origemId = "", pessoa, valorTotal }: PedidoJson): boolean {
  const last = contract?.renewalNumber ? orders(context).find(origemId) : undefined;
  return last?.pessoa?.id === pessoa?.id && toCents(valorTotal) <= toCents(last?.valorTotal);
}

/** Whether it is a further stage of a work, with its note. He heard of the first one, and work alone is nothing that a stranger could take. */
const isNextStage = (order: PedidoJson, { id, formaPagamentoId }: PedidoPagamentoJson): boolean =>
  !order.produtos?.length &&
  isPaidByStages(order) &&
  order.pagamentos!.some((one) => one.id !== id && one.formaPagamentoId === formaPagamentoId && isEffective(one));

/** Makes receivables for a payment: cards and wallets are owed by their operator, less his fees, others by the customer, within his credit limit. */
function owe(
  context: Context,
  order: PedidoJson,
  payment: PedidoPagamentoJson,
  method: PaymentMethodJson,
  isPast: boolean,
): void {
  const { pessoa = {} } = order;
  const byAcquirer = isPassedOn(payment.tipoPagamento);
  const agreement = byAcquirer
    ? undefined
    : context
        .records(ConvenioSchema)
        .first({ match: { pessoaId: pessoa.id, formaPagamentoId: method.id, ativo: true } });
  if (!byAcquirer) {
    demandCustomer(order, payment);
    if (!isPast) demandCredit(context, pessoa.id!, toCents(payment.valorPago), method, order.id);
    if (!isPast && agreement) demandPunctuality(context, agreement);
  }
  const customer = {
    pessoaId: pessoa.id,
    pessoaNome: pessoa.nome,
    // The note may have another number; the debt is his who stands in the register.
    pessoaCpfCnpj: (!isPast && personOf(context, pessoa.id)?.cpfCnpj) || pessoa.cpfCnpj,
    pessoaDigitada: pessoa.digitado,
    vendedorId: order.vendedor?.id,
  };
  const debtor = byAcquirer
    ? {
        pessoaId: method.adquirenteId,
        pessoaNome: method.adquirenteNome || payment.cartaoRedeAdquirente || method.nome,
        pessoaCpfCnpj: method.adquirenteCnpj,
        pessoaReferenciaId: pessoa.id,
        pessoaReferenciaNome: pessoa.nome,
        pessoaReferenciaCpfCnpj: pessoa.cpfCnpj,
      }
    : customer;
  // With an agreement, the sale is due with the invoice that will include it.
  const closing = agreement && !isPast ? proximoFechamento(agreement) : undefined;
  const parts = payment.parcelas ?? [];
  const late = share(
    toCents(payment.encargosValor),
    parts.map(({ valor }) => valor),
  );
  const lines = parts.flatMap((part, index): TitleLine[] => {
    const fee = byAcquirer ? toCents(part.taxaAdmValor) + toCents(part.taxaValorFixo) : 0;
    const valor = toCents(part.valor) - fee;
    if (valor <= 0) return [];
    return [
      {
        ...debtor,
        // Titles under an agreement have no late fees of their own; their invoice has.
        ...(!byAcquirer && !agreement && termsOf(order, method, part.numero)),
        key: titleKey(payment, part),
        descricao: `${documentLabel(order)} ${payment.formaPagamentoNome}`,
        valor: fromCents(valor),
        valorVendido: part.valor,
        encargos: fromCents(late[index]),
        ...(byAcquirer && feesOf(part)),
        vencimento: closing ? startOf(dayOf(closing.vence)) : part.vencimento,
        parcela: parts.length > 1 ? `${part.numero}/${parts.length}` : "",
        parcelas: parts.length,
        tipoPagamento: payment.tipoPagamento,
        numDocumento: `${order.numero}/${part.numero ?? 1}`,
        formaPagamentoPadrao: {
          formaPagamentoId: payment.formaPagamentoId,
          formaPagamentoNome: payment.formaPagamentoNome,
          caixaId: payment.caixaId,
          caixaNome: payment.caixaNome,
        },
      },
    ];
  });
  const [first] = lines;
  if (first && !byAcquirer && !isPast) {
    // Also before a boleto: somebody has to issue and send it first.
    const isExpected = Boolean(agreement) || isUsualMonth(context, order) || isNextStage(order, payment);
    // Whoever makes a planned payment effective need not have given the credit.
    const entry = order.events?.find(
      ({ type, createdAt = "" }) => type === "PEDIDO_EVENT_TYPE_PAYMENT_ADDED" && createdAt >= payment.createdAt!,
    );
    const bought = { documentId: order.id!, amount: toCents(payment.valorPago), userId: entry?.userId };
    tellBoughtOnCredit(context, pessoa.id!, bought, dayOf(first.vencimento!), isExpected);
  }
  // One call for each instalment, whose key links it to its title.
  for (const line of lines) {
    const createdAt = isPast ? payment.createdAt : undefined;
    const [title] = makeTitles(context, { tipo: "rec", origem: SALE, origemId: line.key }, [{ ...line, createdAt }]);
    // New records get the current time: set the original one.
    if (createdAt && title.createdAt !== createdAt) dateBack(context, title.id!, createdAt);
  }
}

/** The customer's credit gets back what this payment has used: ids are chosen by callers, and may be those of another payment. */
function takeBack(
  context: Context,
  order: PedidoJson,
  payment: PedidoPagamentoJson,
  method: PaymentMethodJson | undefined,
): void {
  const reason = payment.motivoCancelamento || "Pagamento cancelado";
  const isCalledOff = order.situacao === "CANCELADO";
  const isRefunded = Boolean(payment.pagamentoOnlineId);
  // A bank's statement may have told it days later: each month keeps its own money.
  const on = payment.dataHoraCancelamento;
  const then = on && dayOf(on) < today() ? { createdAt: on, competence: on } : {};
  for (const key of [payment.id!, changeKey(payment)]) {
    const movement = findMovement(context, SALE, key);
    if (movement) reverseMovement(context, movement.id!, reason, { isCalledOff, isRefunded, ...then });
  }
  if (toCents(payment.valorPago) > 0) {
    if (payment.tipoPagamento === "CARTA CREDITO") returnToLetter(context, payment.cartaCreditoId!, payment.id!);
    else if (method?.usarCarteiraCashback) returnCashback(context, holderOf(order), payment.id!);
  }
  for (const part of payment.parcelas ?? []) {
    const origin = { origem: SALE, origemId: titleKey(payment, part) };
    // Cancel reductions that were no payment, such as withheld taxes; otherwise they would count as money left over.
    for (const { id = "", pagamentos = [] } of titles(context).list({ match: origin }))
      for (const lowered of pagamentos.filter((one) => isBooked(one) && isReturn(one)))
        cancelPayment(context, id, lowered.id!, reason);
    takeBackTitles(context, origin, reason);
  }
}

/** Refuses a change of customer if he owes a part of the sale, or has paid with his own credit. */
function demandCustomersOwn(context: Context, order: PedidoJson, before: PedidoJson): void {
  const bound = (order.pagamentos ?? []).find((payment) => {
    if (!isEffective(payment)) return false;
    if (payment.tipoPagamento === "CARTA CREDITO" || payment.usarCarteiraCashback) return true;
    if (isPassedOn(payment.tipoPagamento)) return false;
    const origemId = titleKeys(payment);
    return titles(context).exists({ match: { origem: SALE, origemId, situacao: ["PENDENTE", "QUITADO"] } });
  });
  if (bound)
    throw invalid(
      `O cliente não pode mais mudar: ${formataDinheiro(bound.valorPago)} em ${bound.formaPagamentoNome} estão em nome de ${before.pessoa?.nome}. Cancele esse pagamento antes.`,
      "pedido.pessoa",
    );
}

/** Whether this user has just typed the customer's name himself: one that had stood there before is no slip, and was nobody's new idea. */
export function hasJustNamed(context: Context, { id = "", pessoa, totalVisto }: PedidoJson): boolean {
  const versions = orders(context).versions(id);
  const isSame = (version?: (typeof versions)[number]) => (version?.data as PedidoJson)?.pessoa?.id === pessoa?.id;
  const named = versions.filter((version, place) => isSame(version) && !isSame(versions[place + 1]));
  const isOwn = ({ userId, at }: (typeof versions)[number]) => userId === context.caller.user?.id && isJustNow(at);
  return !totalVisto?.deOutro && named.length > 0 && named.every(isOwn);
}

/** What is weighed or cut comes to a little less than was ordered. */
const MOST_LESS = 0.1;

/** How much of a line there was at a moment, as far as its changes tell. */
const quantityAt = ({ alteracoes = [] }: PedidoJson, line: SoldLine, moment: string): number =>
  Number(
    alteracoes.findLast(
      ({ id, tipo, referencia, createdAt = "" }) =>
        createdAt <= moment && (id === line.id || (tipo === "Alteração" && referencia === line.nome)),
    )?.quantidade ?? 0,
  );

/** The items that are no longer there, or fewer. Of what is weighed all counts that has gone since it was paid. */
function itemsGone(order: PedidoJson, before: PedidoJson, paidAt: string): SoldLine[] {
  const keyOf = ({ id, produtoId }: SoldLine) => `${id} ${produtoId}`;
  const left = new Map(soldLines(order).map((line) => [keyOf(line), Number(line.quantidade)]));
  return soldLines(before).flatMap((line) => {
    const [was, now] = [Number(line.quantidade), left.get(keyOf(line)) ?? 0];
    if (now >= was) return [];
    const ordered = isMeasured(line) ? Math.max(was, quantityAt(before, line, paidAt)) : was;
    const quantidade = round(ordered - now, 4);
    return quantidade > (isMeasured(line) ? ordered * MOST_LESS : 0) ? [{ ...line, quantidade }] : [];
  });
}

/**
 * What somebody has paid of a sale is his, whatever name and goods it gets afterwards: he hears of it, and so does the word of the
 * day, unless somebody had to agree to it.
 */
function tellPayer(context: Context, order: PedidoJson, before: PedidoJson): void {
  const { user } = context.caller;
  const payments = (before.pagamentos ?? []).filter(isEffective);
  if (!user || !payments.length) return;
  const isSlip = payments.every(({ userId, createdAt }) => userId === user.id && isJustNow(createdAt));
  const paidAt = payments.map(({ createdAt }) => createdAt!).toSorted();
  const former = isSlip && hasJustNamed(context, before) ? undefined : formerBuyer(context, order, before, paidAt[0]);
  if (!former && !isSlip && isAwaited(context, before)) tellNamesake(context, order, before, paidAt[0]);
  const payer = former ?? before.pessoa ?? {};
  const isByStages = isPaidByStages(before);
  const isPaid = ({ id = "" }: SoldLine) => {
    if (isByStages && !before.linhasComNota!.includes(id)) return false;
    const since = enteredAt(before, id);
    // What came after the last payment was paid by nobody yet: he may well have thought better of it.
    return since <= paidAt.at(-1)! && !(isSlip && isJustNow(since));
  };
  // Their removal may leave so little to pay that the sale closes.
  const goesOn = order.situacao === "PENDENTE" || order.situacao === "FECHADO";
  const gone = goesOn ? itemsGone(order, before, paidAt.at(-1)!).filter(isPaid) : [];
  if (!former && !gone.length) return;
  // Guests of the online store are in no register before they have paid all.
  const guestMail = typedInStore(context, before).email;
  if (!payer.id && !payer.nome && !payer.telefone && !guestMail) return;
  const amount = payments.reduce((sum, payment) => sum + keptCents(before, payment), 0);
  const label = documentLabel(order);
  const named = (lines: readonly SoldLine[]) =>
    lines.map((line) => `${quantityText(line.quantidade)} × ${knownName(context, line)}`).join(", ");
  const [items, kept] = [named(gone), soldLines(order)];
  const left = kept.length > MOST_NAMED ? "" : named(kept);
  // Who has asked for something else reads that it is there.
  const news = former
    ? "agora está em nome de outra pessoa"
    : `não tem mais: ${items}${left && `. Agora tem: ${left}`}`;
  const newsOf = (company: string) => ({
    subject: `Seu pedido em ${company} mudou`,
    text: `${label}, de que você já pagou ${formataDinheiro(fromCents(amount))}, ${news}.`,
  });
  const isTold = tellCustomer(context, payer.id, newsOf, { guestMail });
  const isClosed = before.situacao === "FECHADO";
  // Whoever was called by a name alone, and has his goods, may need another one on his note.
  const hasAll = isClosed && !payer.id && !payer.cpfCnpj && (before.dataHoraEntrega || !isAwaited(context, before));
  const isReleased = isClosed && Boolean(payer.id || payer.cpfCnpj) && !hasJustReceived(context, before);
  if (hasAll || isReleased || (isTold && !former)) return;
  if (former)
    return tellOtherName(
      context,
      `${label}, de ${payer.nome || payer.telefone} para ${order.pessoa?.nome || "ninguém"}`,
    );
  tellTakenBack(context, {
    what: `${label}: o que ${payer.nome || payer.telefone} pagou não paga mais ${items}`,
    amount,
    actionUrl: documentPath(order),
    isUsual: true,
  });
}

/** A longer list of what is left would hide what has gone. */
const MOST_NAMED = 10;

const MOST_LETTERS = 30;
/** An item's name in the register. A typed one could be any sentence. */
function knownName(context: Context, { produtoId = "", nome, isService }: SoldLine): string {
  const item = context.records(isService ? ServicoSchema : ProdutoSchema).find(produtoId);
  return item?.nome || calledName(nome).slice(0, MOST_LETTERS) || "item";
}

/** Whoever looks for a customer's money, such as the bank's statement, finds it under his name, and not under that of a slip. */
function followCustomer(context: Context, { id = "", pessoa = {}, pagamentos = [] }: PedidoJson): void {
  nameMovements(context, { source: SALE, sourceId: id }, { pessoaId: pessoa.id, pessoaNome: pessoa.nome });
  const byCard = pagamentos.filter(({ tipoPagamento }) => isPassedOn(tipoPagamento)).flatMap(titleKeys);
  for (const title of byCard.length ? titles(context).list({ match: { origem: SALE, origemId: byCard } }) : [])
    titles(context).update(title.id!, {
      ...title,
      pessoaReferenciaId: pessoa.id,
      pessoaReferenciaNome: pessoa.nome,
      pessoaReferenciaCpfCnpj: pessoa.cpfCnpj,
    });
}

/** Two payments with one id: only one of them would be booked. */
const hasTwins = ({ pagamentos = [] }: PedidoJson): boolean =>
  new Set(pagamentos.map(({ id }) => id)).size < pagamentos.length;

joinSales("payments", {
  check: (context, order, before) => {
    if (hasTwins(order) && !(before && hasTwins(before)))
      throw invalid("Cada pagamento precisa de um identificador próprio.", "pagamentos");
    if (before?.pessoa?.id && before.pessoa.id !== order.pessoa?.id) demandCustomersOwn(context, order, before);
  },
  stored: (context, order, before) => {
    if (!before) return;
    tellPayer(context, order, before);
    if (before.pessoa?.id !== order.pessoa?.id && order.pagamentos?.length) followCustomer(context, order);
  },
  merged: (context, parts, { pessoa }) => {
    for (const part of parts) tellPayer(context, { ...part, pessoa }, part);
  },
  paid: (context, order, payment, was) => {
    const method = methodAt(context, payment.formaPagamentoId, payment.createdAt);
    if (isEffective(payment)) post(context, order, payment, method, undefined, was === "LANCADO");
    else takeBack(context, order, payment, method);
  },
  /** Books change for a discount that was given after cash had been received. */
  changed: (context, order) => {
    if (order.situacao !== "FECHADO") return;
    for (const payment of (order.pagamentos ?? []).filter(isCash)) {
      const movement = findMovement(context, SALE, payment.id!);
      if (!movement || movement.reversedById) continue;
      const kept = inAccount(context, payment, keptCents(order, payment), movement.caixaTipoMoeda);
      const surplus = toCents(movement.valor) - kept;
      // Skip if the change was booked already, for instance with a document that was merged.
      if (surplus <= 0 || findMovement(context, SALE, changeKey(payment))) continue;
      postMovement(context, {
        account: movement.caixa,
        amount: -surplus,
        source: SALE,
        sourceId: order.id!,
        key: changeKey(payment),
        descricao: `${documentLabel(order)}: troco`,
        tipoPagamento: "DINHEIRO",
        docNumber: String(order.numero ?? ""),
      });
    }
  },
});
