/** Payments of sales documents. Each is recorded once, and received money is never refused. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PagamentoParcelaJson, PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService, type AddPaymentResponseJson } from "#schema/pedido/service_pb.js";
import { formataNumero } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { addDays, daysBetween, MOST_INSTALMENTS, type Day } from "../../../src/core/money/dueDates.ts";
import { currencyName, exchange, isForeign } from "../../../src/core/money/currencies.ts";
import { addCents, fromCents, proportion, share, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { termsOf } from "../../../src/modules/orders/shared/limits.ts";
import { sentNotesOn } from "../../../src/modules/orders/shared/notes.ts";
import {
  discountsOfForms,
  enteredProblem,
  type FormShare,
  inOrderOfCounting,
  methodIn,
  mostInstalments,
  type PaidForm,
  receivedIn,
} from "../../../src/modules/orders/shared/payments.ts";
import {
  changeCents,
  isCash,
  isEffective,
  keptCents,
  openCharges,
  owedCents,
} from "../../../src/modules/orders/shared/totals.ts";
import { feePercent, instalmentsOf } from "../../../src/modules/titles/shared/instalments.ts";
import {
  givesChange,
  isChargedAtCounter,
  isOnCredit,
  isPassedOn,
} from "../../../src/modules/titles/shared/paymentTypes.ts";
import { demandOwnWork } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { findAccount, mayNameAccounts } from "../cash/shared/accounts.ts";
import { demandRate, rateNow } from "../cash/shared/rates.ts";
import { returnInstead } from "../policies/shared/returns.ts";
import { letterOf } from "../titles/shared/creditLetters.ts";
import { demandPlannedCredit } from "../titles/shared/creditLimit.ts";
import { methodAt } from "../titles/shared/titles.ts";
import { demandUnbooked, ownPaymentId, paymentOf } from "../titles/shared/paymentIds.ts";
import {
  changeOrder,
  demandOpen,
  findLine,
  money,
  readOrder,
  readToReceive,
  settled,
  withEvent,
} from "./shared/orders.ts";
import { agreeByCharge, demandRefundOf, demandRelease } from "./releases.ts";
import { withFormerSellers } from "./replacedLines.ts";
import { cancelledPayment, cancelOrder } from "./shared/cancel.ts";
import { joinSales } from "./shared/joining.ts";
import { withFittingPlan, withPlanDivided, withPlanPaid } from "./shared/plannedPayments.ts";
import { receiveBy } from "./shared/receiving.ts";
import { paidBySameCard, withSameCard } from "./shared/sameCard.ts";
import { SALE, withCredit } from "./shared/saleTitles.ts";

/** Whether the terms of an online payment are fixed: they were settled with the charge, and later changes of the method do not matter. */
const isAgreed = (payment: PedidoPagamentoJson, isPaid: boolean): boolean =>
  isPaid && payment.descontoValor !== undefined;

const METHODS_RIGHT = "cadastros.formapagamento.altera";

function methodOf(context: Context, payment: PedidoPagamentoJson, isPaid = false): PaymentMethodJson {
  const { formaPagamentoId = "", formaPagamentoNome, tipoPagamento } = payment;
  const methods = context.records(PaymentMethodSchema);
  const method = formaPagamentoId ? methods.find(formaPagamentoId) : undefined;
  if (!method && isAgreed(payment, isPaid)) {
    const [deleted] = methods.hidden({ match: { id: formaPagamentoId } });
    return deleted?.data ?? { id: formaPagamentoId, nome: formaPagamentoNome, tipoPagamento };
  }
  if (!method)
    throw invalid(
      `A forma de pagamento ${formaPagamentoNome ? `"${formaPagamentoNome}" ` : ""}não está mais no cadastro. Escolha outra.`,
      "payments.formaPagamentoId",
    );
  // Some bring no money, or ask for no credit: they are for whoever looks after the methods.
  const isOffered = isPaid || method.disponivelVenda || !context.caller.user || context.can(METHODS_RIGHT);
  if (!isOffered)
    throw invalid(`${method.nome} não é oferecida nas vendas. Escolha outra forma.`, "payments.formaPagamentoId");
  // Everybody takes such a payment for one that the bank has confirmed.
  if (!isPaid && context.caller.user && isChargedAtCounter(method))
    throw invalid(
      `${method.nome} entra sozinho quando o cliente paga o QR code. Para um Pix que chegou de outro jeito, escolha outra forma.`,
      "payments.formaPagamentoId",
    );
  return method;
}

/**
 * Converts a payment into the account's currency, at the day's rate. If the page has shown another rate, it is refused. Online payments are
 * always accepted: without a rate or an account, they go to the sales account.
 */
function exchanged(
  context: Context,
  sent: PedidoPagamentoJson,
  method: PaymentMethodJson,
  paid: Cents,
  isPaid: boolean,
): PedidoPagamentoJson {
  const wanted = sent.caixaId || method.caixaId;
  const isLost = Boolean(wanted) && (isPaid || !sent.caixaId) && !findAccount(context, wanted);
  const [caixaId, caixaNome] = isLost ? ["", ""] : [wanted, sent.caixaNome || method.caixaNome];
  const isNow = !method.lancarContasReceber && !method.naoMovimentaCaixa;
  const general = context.records(ConfigSchema).find(context.orgId)?.geral;
  const currency = receivedIn(method, general) || (isNow && findAccount(context, caixaId)?.tipoMoeda) || "";
  if (!isForeign(currency)) return { caixaId, caixaNome, moedaTipoRecebimento: "", moedaCotacao: 0, valorTipoMoeda: 0 };
  const rate = isPaid ? rateNow(context, currency) : demandRate(context, currency);
  if (!rate) return { caixaId: "", caixaNome: "", moedaTipoRecebimento: "", moedaCotacao: 0, valorTipoMoeda: 0 };
  if (sent.moedaCotacao && sent.moedaCotacao !== rate && !isPaid)
    throw invalid(
      `A cotação do ${currencyName(currency)} mudou para ${formataNumero(rate, 4)}. Confira o valor e finalize de novo.`,
      "payments.moedaCotacao",
    );
  const [own, said] = [exchange(paid, 1, rate), toCents(sent.valorTipoMoeda)];
  // Accept a difference of one cent, from splitting a payment.
  const amount = Math.abs(own - said) <= 1 ? said : own;
  return { caixaId, caixaNome, moedaTipoRecebimento: currency, moedaCotacao: rate, valorTipoMoeda: fromCents(amount) };
}

/** What a payment gets from the gateway alone: a page that says how much of it was interest would pay less for the goods. */
const notFromPages = {
  encargosValor: undefined,
  userUpdateId: undefined,
  userUpdateNome: undefined,
  motivoCancelamento: undefined,
  dataHoraCancelamento: undefined,
  engano: undefined,
} satisfies PedidoPagamentoJson;

/**
 * For so long after its usual day an instalment may be due, unless the user may change due dates: goods whose price is never
 * asked for are given away.
 */
const MOST_DAYS_LATER = 366;
const USUAL_INSTALMENTS = 12;

const mayMoveDays = (context: Context): boolean =>
  !context.caller.user || context.can("financeiro.contas_receber.altera");

function demandNearDays(
  context: Context,
  parts: readonly PagamentoParcelaJson[],
  usual: readonly PagamentoParcelaJson[],
): void {
  if (mayMoveDays(context)) return;
  const last = addDays(dayOf(usual.at(-1)!.vencimento!), MOST_DAYS_LATER);
  const late = parts.map(({ vencimento }) => dayOf(vencimento!)).find((day) => day > last);
  if (late)
    throw invalid(
      `O vencimento em ${dayText(late)} é tarde demais: pode ser no máximo em ${dayText(last)}.`,
      "payments.parcelas",
    );
}

/** The day from which the method's terms count: a contract's cycle that is paid later is not owed before its due date. */
function termsBegin({ contract }: PedidoJson, method: PaymentMethodJson): Day {
  if (!contract?.dueDate || !isOnCredit(method.tipoPagamento)) return today();
  const [{ vencimento }] = instalmentsOf(0, 1, today(), method) as [PagamentoParcelaJson];
  return addDays(today(), Math.max(0, daysBetween(dayOf(vencimento!), dayOf(contract.dueDate))));
}

/** The payment to store, with the terms of its method and not those that the page sent. */
function storedPayment(
  context: Context,
  order: PedidoJson,
  sent: PedidoPagamentoJson,
  method: PaymentMethodJson,
  paid: Cents,
  discount: Cents,
  situacao: string,
  isPaid: boolean,
): PedidoPagamentoJson {
  const { user } = context.caller;
  const now = new Date().toISOString();
  const use = { personId: order.pessoa?.id, isPlanned: situacao === "LANCADO", isFromPage: !isPaid };
  const id = sent.id ? ownPaymentId(context, SALE, order, sent.id, use) : newId();
  const sentDays = (sent.parcelas ?? []).flatMap(({ vencimento }) => vencimento ?? []);
  // Customers agree on their days. When a card, a voucher or a wallet pays follows from its method.
  const due = isPaid || mayMoveDays(context) || !isPassedOn(method.tipoPagamento) ? sentDays : [];
  const [count, most] = [
    Math.max(Number(sent.numeroParcelas || 1), sentDays.length),
    isPaid ? MOST_INSTALMENTS : mostInstalments(method),
  ];
  if (count > most)
    throw invalid(`${method.nome} vai até ${most} ${most === 1 ? "parcela" : "parcelas"}.`, "payments.numeroParcelas");
  const named = isPaid || mayNameAccounts(context) ? sent : { ...sent, caixaId: "", caixaNome: "" };
  const received = exchanged(context, named, method, paid, isPaid);
  const begin = isPaid ? today() : termsBegin(order, method);
  const plan = instalmentsOf(paid, count, begin, method, due);
  // A method that names no instalments takes any number of them.
  const usual = Math.min(plan.length, method.parcelas?.length || USUAL_INSTALMENTS);
  demandNearDays(context, plan, instalmentsOf(paid, usual, begin, method));
  const amounts = share(
    toCents(received.valorTipoMoeda),
    plan.map(({ valor }) => valor),
  );
  const parcelas = plan.map((part, index) => ({
    ...part,
    id: `${id}-${part.numero}`,
    valorTipoMoeda: fromCents(amounts[index]),
  }));
  // The acquirer rounds its fee for each instalment, so add these up.
  const rated = parcelas.reduce((total, { taxaAdmValor }) => total + toCents(taxaAdmValor), 0);
  const fees = rated + toCents(method.taxaValorFixo);
  return {
    ...sent,
    ...notFromPages,
    // Cancelling it refunds the charge.
    pagamentoOnlineId: isPaid ? sent.pagamentoOnlineId : undefined,
    id,
    situacao,
    userId: user?.id,
    userName: user?.name,
    formaPagamentoNome: method.nome,
    tipoPagamento: method.tipoPagamento,
    usarCarteiraCashback: method.usarCarteiraCashback,
    avista: !method.lancarContasReceber && parcelas.length === 1,
    valorPago: fromCents(paid),
    valorLiquido: fromCents(Math.max(0, paid - fees)),
    adquirenteValorReceber: fromCents(Math.max(0, paid - fees)),
    adquirenteTaxaValor: fromCents(rated),
    adquirenteTaxaPercentual: feePercent(method, 0),
    adquirenteTaxaFixaValor: method.taxaValorFixo,
    ...received,
    numeroParcelas: parcelas.length,
    parcelas,
    descontoValor: fromCents(discount),
    // A bank tells of money after its day.
    createdAt: (isPaid && sent.createdAt) || now,
    updatedAt: now,
  };
}

function demandPayable(order: PedidoJson): void {
  if (order.tipo === "orc")
    throw invalid(`${documentLabel(order)} não recebe pagamentos. Converta em pedido ou ordem de serviço.`);
  if (order.situacao === "FECHADO")
    throw new Refusal(
      409,
      "DOCUMENTO_FECHADO",
      `${documentLabel(order)} já está pag${documentType(order.tipo).artigo}.`,
    );
  demandOpen(order);
}

/**
 * What the methods take off: of an online payment what was promised with its charge. It is at most what was left unpaid, so
 * that money always fits which somebody gave before a method's discount was changed.
 */
function leftOut(
  open: Cents,
  forms: readonly (PaidForm & { agreed?: PedidoPagamentoJson["descontoValor"] })[],
): FormShare[] {
  const given = forms.filter(({ tipoPagamento }) => !givesChange(tipoPagamento));
  let left = Math.max(0, open - given.reduce((total, { valor }) => total + toCents(valor), 0));
  return discountsOfForms(open, forms).map((share, index) => {
    const { agreed } = forms[index];
    const discount = Math.min(agreed === undefined ? share.discount : toCents(agreed), left);
    left -= discount;
    return { ...share, discount };
  });
}

const ownCredit = (payments: readonly PedidoPagamentoJson[] = []): Cents =>
  addCents(
    payments
      .filter(({ situacao, tipoPagamento }) => situacao === "LANCADO" && isOnCredit(tipoPagamento))
      .map(({ valorPago }) => toCents(valorPago)),
  );

/** What is to be owed after the delivery has to fit into the customer's limit now, beside what his other open sales plan. */
function demandCreditLater(
  context: Context,
  { contract, pessoa }: PedidoJson,
  payments: readonly PedidoPagamentoJson[],
  methods: readonly PaymentMethodJson[],
): void {
  const amount = ownCredit(payments.filter((_, index) => methods[index]!.lancarContasReceber));
  if (!amount || contract || !pessoa?.id) return;
  const open = context.records(PedidoSchema).list({ match: { situacao: "PENDENTE", "pessoa.id": pessoa.id } });
  const planned = addCents(open.map((other) => (other.contract ? 0 : ownCredit(other.pagamentos))));
  const method = methods.find(({ tipoPagamento }) => isOnCredit(tipoPagamento))!;
  demandPlannedCredit(context, pessoa.id, amount, method, planned);
}

/** Every call reads them with the sale. */
const MOST_PAYMENTS = 300;

/**
 * Adds new payments. Existing ones are skipped, so that a retry after a lost answer adds nothing. `isPaid`: the money was received online, in the
 * instalments agreed there.
 */
function withPayments(
  context: Context,
  order: PedidoJson,
  sent: readonly PedidoPagamentoJson[],
  isEntered: boolean,
  discounts = true,
  isPaid = false,
): PedidoJson {
  const news = sent.filter(({ id }) => !paymentOf(order, id));
  if (!news.length) return order;
  if (new Set(news.map(({ id }) => id)).size < news.length)
    throw invalid("Cada pagamento precisa de um identificador próprio.", "payments.id");
  if (!isPaid && news.length + Number(order.pagamentos?.length ?? 0) > MOST_PAYMENTS)
    throw invalid(`${documentLabel(order)} já tem pagamentos demais, com os cancelados.`, "payments");
  demandPayable(order);
  // A paid charge needs no approval: its discount was approved when it was made.
  const isCharged = isPaid && news.every(({ pagamentoOnlineId }) => pagamentoOnlineId);
  if (!isCharged) demandRelease(context, order, order);
  const open = owedCents(order, { withEntered: true });
  const planned = enteredProblem(order);
  if (planned && !open && !isPaid) throw invalid(planned, "payments");
  // A colleague may have taken out the last item while the customer was paying: all of it would be change.
  const hasLines = order.produtos?.length || order.servicos?.length;
  if (!isPaid && !open && !hasLines && news.some(({ valorPago }) => Number(valorPago) > 0))
    throw invalid(`${documentLabel(order)} não tem itens a pagar.`, "payments");
  const known = news.map((payment) => ({
    payment,
    method: methodOf(context, payment, isPaid),
    valor: payment.valorPago,
  }));
  const counted = inOrderOfCounting(
    known.map((one) => ({ ...one, tipoPagamento: one.method.tipoPagamento })),
    open,
  );
  const [fresh, methods] = [counted.map(({ payment }) => payment), counted.map(({ method }) => method)];
  const forms = fresh.map((payment, index) => ({
    valor: payment.valorPago,
    tipoPagamento: methods[index].tipoPagamento,
    descontoPercentual: discounts ? methodIn(order, methods[index]).descontoPercentual : 0,
    agreed: isPaid ? payment.descontoValor : undefined,
  }));
  const shares = leftOut(open, forms);
  const discount = shares.reduce((sum, part) => sum + part.discount, 0);
  let rest = open - discount;
  let charges = openCharges(order, { withEntered: true });
  const payments = fresh.map((payment, index) => {
    const method = methods[index];
    const given = toCents(payment.valorPago);
    // Beside planned payments only what is kept counts: with them, the change would be worked out once more.
    const paid =
      (planned || isEntered) && givesChange(method.tipoPagamento) ? Math.min(given, Math.max(0, rest)) : given;
    if (given <= 0 && open > 0) throw invalid("Informe o valor do pagamento.", "payments.valorPago");
    if (!isAgreed(payment, isPaid) && Number(method.valorVendaMaiorQue ?? 0) > Number(order.valorTotal ?? 0)) {
      throw invalid(
        `${method.nome} vale para vendas a partir de ${money(toCents(method.valorVendaMaiorQue))}.`,
        "payments.valorPago",
      );
    }
    if (!givesChange(method.tipoPagamento) && paid > Math.max(0, rest)) {
      throw invalid(
        `O valor em ${method.nome} (${money(paid)}) passa do que falta pagar (${money(Math.max(0, rest))}). Só dinheiro tem troco.`,
        "payments.valorPago",
      );
    }
    // Fine and interest are paid first. An online payment covers only those of the day on which it was charged.
    const late = Math.min(charges, isPaid ? Math.max(0, paid - (rest - charges)) : paid);
    charges -= late;
    rest -= paid;
    const stored = storedPayment(
      context,
      order,
      payment,
      method,
      paid,
      shares[index].discount,
      isEntered ? "LANCADO" : "EFETIVADO",
      isPaid,
    );
    if (late) stored.encargosValor = fromCents(late);
    const isLetter = method.tipoPagamento === "CARTA CREDITO";
    if (!isLetter) return { ...stored, cartaCreditoId: undefined };
    const use = { amount: paid, documentId: order.id! };
    return { ...stored, cartaCreditoId: letterOf(context, order.pessoa, stored.cartaCreditoId, use) };
  });
  if (isEntered) demandCreditLater(context, order, payments, methods);
  const paid: PedidoJson = {
    ...withFormerSellers(context, order, payments),
    descontoValor: fromCents(toCents(order.descontoValor) + discount),
    pagamentos: [...(order.pagamentos ?? []), ...payments],
  };
  return payments.reduce(
    (result, { formaPagamentoNome, valorPago }) =>
      withEvent(
        context,
        result,
        "PEDIDO_EVENT_TYPE_PAYMENT_ADDED",
        `Pagamento ${isEntered ? "lançado" : "recebido"}: ${money(toCents(valorPago))} em ${formaPagamentoNome}`,
      ),
    paid,
  );
}

/** Records payments or, as a dry run, only checks whether they would be refused. */
function record(context: Context, isTrial: boolean, work: () => AddPaymentResponseJson): AddPaymentResponseJson {
  if (!isTrial) return context.transaction(work);
  context.rehearse(() => void work());
  return {};
}

rule(
  PedidoService.method.addPayment,
  ({ parentId = "", payments: sent = [], skipFinancialPostings = false, onlyCheck = false }, context) => {
    if (!sent.length) throw invalid("Informe ao menos um pagamento.", "payments");
    const payments = sent.map((payment) => ({ ...payment, id: payment.id || newId() }));
    return record(context, onlyCheck, () => {
      readToReceive(context, parentId);
      const take = (order: PedidoJson) => withPayments(context, order, payments, skipFinancialPostings);
      const pedido = changeOrder(context, parentId, take, { right: null });
      const stored = payments.map(({ id }) => paymentOf(pedido, id));
      const given = toCents(sum(payments.map(({ valorPago }) => valorPago)));
      // A colleague's cash may have closed the sale before a retry: its change is not this payer's.
      const kept = stored.reduce((cents, payment) => cents + (payment ? keptCents(pedido, payment) : 0), 0);
      return {
        pedido: withCredit(context, [pedido])[0],
        pagamento: stored[0],
        pedidos: [pedido],
        troco: fromCents(given - kept),
      };
    });
  },
);

/** So many are paid in one go: others wait meanwhile. */
const MOST_AT_ONCE = 100;

/**
 * Distributes a payment over several documents, the oldest first. Its parts have ids made of those of payment and document, so that a retry adds
 * nothing.
 */
rule(
  PedidoService.method.addSharedPayment,
  ({ parentIds = [], payments = [], skipFinancialPostings = false, onlyCheck = false }, context) => {
    if (skipFinancialPostings)
      throw invalid("O lançamento sem efetivação financeira só vale para um documento por vez.");
    if (!payments.length) throw invalid("Informe ao menos um pagamento.", "payments");
    if (parentIds.length > MOST_AT_ONCE)
      throw invalid(
        `São no máximo ${MOST_AT_ONCE} documentos em um pagamento, e estes são ${parentIds.length}. Receba-os em partes.`,
        "parentIds",
      );
    return record(context, onlyCheck, () => {
      const found = [...new Set(parentIds)].map((id) => readToReceive(context, id));
      const [first] = found;
      if (!first) throw invalid("Escolha os documentos que serão pagos.", "parentIds");
      const known = found.flatMap(({ pagamentos = [] }) =>
        pagamentos.filter(({ id = "" }) => payments.some((payment) => payment.id && id.startsWith(`${payment.id}-`))),
      );
      if (known.length) {
        // A retry after a lost answer must return the change too.
        const [given, kept] = [payments, known].map((list) => toCents(sum(list.map(({ valorPago }) => valorPago))));
        return { pedidos: found, troco: fromCents(Math.max(0, given - kept)) };
      }
      found.forEach(demandPayable);
      for (const order of found) {
        // Of an order that is planned in part, the rest is received.
        const problem = owedCents(order, { withEntered: true }) ? "" : enteredProblem(order);
        if (problem) throw invalid(problem, "parentIds");
      }
      const byAge = found.toSorted(
        (a, b) => a.createdAt!.localeCompare(b.createdAt!) || Number(a.numero) - Number(b.numero),
      );
      const open = byAge.map((order) => owedCents(order, { withEntered: true }));
      const left = payments.map((payment) => ({
        payment,
        cents: toCents(payment.valorPago),
        // The amount in a foreign currency, which is split too, to the last cent.
        foreign: toCents(payment.valorTipoMoeda),
        isCash: givesChange(methodOf(context, payment).tipoPagamento),
      }));
      const total = addCents(open);
      const other = left.filter(({ isCash }) => !isCash).reduce((sum, { cents }) => sum + cents, 0);
      if (other > total)
        throw invalid(
          `O valor passa do que falta pagar (${money(total)}). Só dinheiro tem troco.`,
          "payments.valorPago",
        );
      // Use cash last: only cash allows change.
      const purse = left.toSorted((a, b) => Number(a.isCash) - Number(b.isCash));
      const paid = byAge.map((order, index) => {
        let rest = open[index];
        const parts = purse.flatMap((entry) => {
          const cents = Math.min(rest, entry.cents);
          if (cents <= 0) return [];
          const foreign = proportion(entry.foreign, cents, entry.cents);
          rest -= cents;
          entry.cents -= cents;
          entry.foreign -= foreign;
          const id = `${entry.payment.id || newId()}-${order.id}`;
          return [{ ...entry.payment, id, valorPago: fromCents(cents), valorTipoMoeda: fromCents(foreign) }];
        });
        return parts.length
          ? changeOrder(context, order.id!, (stored) => withPayments(context, stored, parts, false, false), {
              right: null,
            })
          : order;
      });
      return { pedidos: paid, troco: fromCents(purse.reduce((sum, { cents }) => sum + cents, 0)) };
    });
  },
);

/** Reduces cash payments by the change given back, so that only the money kept counts. */
function withoutChange(order: PedidoJson, except: PedidoPagamentoJson): PedidoJson {
  if (!changeCents(order)) return order;
  const pagamentos = order.pagamentos!.map((payment) => {
    const kept = fromCents(keptCents(order, payment));
    if (payment === except || !isCash(payment) || kept === payment.valorPago) return payment;
    const valorTipoMoeda = fromCents(proportion(toCents(payment.valorTipoMoeda), kept, payment.valorPago));
    return {
      ...payment,
      valorPago: kept,
      valorLiquido: kept,
      valorTipoMoeda,
      parcelas: payment.parcelas?.map((part) => ({ ...part, valor: kept, valorTipoMoeda })),
    };
  });
  return { ...order, pagamentos };
}

/**
 * Removes the payment method's discount together with its payment. If a note was issued for the total meanwhile, the discount stays, and needs no
 * approval.
 */
function withoutDiscount(order: PedidoJson, { descontoValor }: PedidoPagamentoJson): PedidoJson {
  if (!toCents(descontoValor)) return order;
  if (!sentNotesOn(order).length)
    return { ...order, descontoValor: fromCents(Math.max(0, toCents(order.descontoValor) - toCents(descontoValor))) };
  const isLetPass = !order.liberacaoNecessaria;
  const given = { ...order, pagamentos: [] };
  return isLetPass ? { ...order, liberacao: { ...termsOf(given), userName: "Nota emitida" } } : order;
}

function withoutPayment(
  context: Context,
  order: PedidoJson,
  payment: PedidoPagamentoJson,
  motivo: string,
  on?: string,
): PedidoJson {
  const kept = withoutDiscount(withoutChange(order, payment), payment);
  const cancelled = cancelledPayment(context, payment, motivo, on);
  const changed = {
    ...kept,
    pagamentos: kept.pagamentos!.map((other) => (other.id === payment.id ? cancelled : other)),
  };
  return withEvent(
    context,
    changed,
    "PEDIDO_EVENT_TYPE_PAYMENT_CANCELED",
    `Pagamento de ${money(toCents(payment.valorPago))} em ${payment.formaPagamentoNome} cancelado: ${motivo}`,
  );
}

/** Records money that has come from afar. What a planned payment had taken off goes over to the one that takes its place. */
function received(context: Context, order: PedidoJson, payments: readonly PedidoPagamentoJson[]): PedidoJson {
  const news = payments.filter(({ id }) => !paymentOf(order, id));
  const [open, replaced] = withPlanPaid(order, toCents(sum(news.map(({ valorPago }) => valorPago))));
  const discount = sum(replaced.map(({ descontoValor }) => descontoValor));
  const [first, ...others] = payments;
  const agreed =
    discount && first!.descontoValor === undefined ? [{ ...first, descontoValor: discount }, ...others] : payments;
  return withPayments(
    context,
    discount ? settled(context, replaced.reduce(withoutDiscount, open)) : open,
    agreed,
    false,
    true,
    true,
  );
}

receiveBy({
  receive: received,
  giveBack: withoutPayment,
  demandRefundOf,
  agreeByCharge,
});

function cancelPayment(context: Context, id: string, paymentId: string, motivo: string): PedidoJson {
  return changeOrder(context, id, (order) => {
    const payment = paymentOf(order, paymentId) ?? findLine(order.pagamentos, paymentId, "Este pagamento");
    // Cancelled already, by an earlier call.
    if (payment.situacao === "CANCELADO") {
      const isOver = (one: PedidoJson) => paymentOf(one, payment.id)?.situacao === "CANCELADO";
      const what = `O pagamento de ${money(toCents(payment.valorPago))} em ${payment.formaPagamentoNome} já foi cancelado`;
      demandOwnWork(context, PedidoSchema, id, isOver, what);
      return order;
    }
    if (order.situacao === "CANCELADO")
      throw invalid(`${documentLabel(order)} já foi cancelado, com os seus pagamentos.`);
    return [payment, ...withSameCard(order, payment)].reduce(
      (result, one) => withoutPayment(context, result, one, motivo),
      order,
    );
  });
}

joinSales("sameCard", {
  paid: (context, order, payment) => {
    if (isEffective(payment)) return;
    for (const { id } of paidBySameCard(context, order, payment))
      changeOrder(context, id!, (other) =>
        withSameCard(other, payment).reduce(
          (result, one) =>
            withoutPayment(context, result, one, payment.motivoCancelamento || "Transação de cartão cancelada"),
          other,
        ),
      );
  },
});

rule(
  PedidoService.method.cancelPayment,
  ({ parentId = "", paymentId = "", reason = "", cancelOrder: withOrder, onlyCheck }, context) => {
    const motivo = reason.trim();
    if (!motivo) throw invalid("Informe o motivo do cancelamento.", "reason");
    const work = (): PedidoJson => {
      const pedido = cancelPayment(context, parentId, paymentId, motivo);
      return withOrder ? cancelOrder(context, parentId, motivo) : pedido;
    };
    if (!onlyCheck) return { pedido: context.transaction(work) };
    context.rehearse(() => void work());
    const pedido = readOrder(context, parentId);
    const payment = paymentOf(pedido, paymentId);
    const others = payment ? paidBySameCard(context, pedido, payment) : [];
    return {
      pedido,
      sameCard: others.map((order) => documentLabel(order)),
      devolucaoAntes: returnInstead(context, pedido),
    };
  },
);

rule(PedidoService.method.deletePayment, ({ parentId = "", paymentId = "" }, context) => ({
  pedido: changeOrder(context, parentId, (order) => {
    const payment = paymentOf(order, paymentId);
    if (!payment) return order;
    if (payment.situacao !== "LANCADO")
      throw invalid("Só é possível excluir um pagamento que ainda não foi efetivado. Cancele este pagamento.");
    return { ...withoutDiscount(order, payment), pagamentos: order.pagamentos!.filter((other) => other !== payment) };
  }),
}));

/** Starts a payment that was planned for later: due dates count from today, except those that the user has chosen. */
function fromToday(context: Context, payment: PedidoPagamentoJson): PedidoPagamentoJson {
  const { formaPagamentoId, createdAt = "", valorPago, parcelas = [] } = payment;
  const method = methodAt(context, formaPagamentoId, createdAt);
  const [planned, now] = [dayOf(createdAt), today()].map((day) =>
    instalmentsOf(toCents(valorPago), parcelas.length, day, method),
  ) as [typeof parcelas, typeof parcelas];
  return {
    ...payment,
    parcelas: parcelas.map((part, index) =>
      part.vencimento === planned[index]!.vencimento ? { ...part, vencimento: now[index]!.vencimento } : part,
    ),
  };
}

rule(PedidoService.method.effectuatePayments, ({ parentId = "", valor = 0 }, context) => ({
  pedido: changeOrder(context, parentId, (stored) => {
    // What was planned for a larger total pays what is left of it, so that nobody gets change for a transfer.
    const fitting = withFittingPlan(stored, stored, false);
    const [order, waiting] = valor
      ? withPlanDivided(fitting, toCents(valor))
      : [fitting, (fitting.pagamentos ?? []).filter(({ situacao }) => situacao === "LANCADO")];
    if (!waiting.length) return stored;
    demandPayable(order);
    for (const { id = "" } of waiting) demandUnbooked(context, SALE, id, order.pessoa?.id);
    demandRelease(context, settled(context, order), order);
    const updatedAt = new Date().toISOString();
    const { user } = context.caller;
    // Whoever receives it need not have planned it.
    const received = { situacao: "EFETIVADO", updatedAt, ...(user && { userId: user.id, userName: user.name }) };
    const pagamentos = order.pagamentos!.map((payment) =>
      waiting.includes(payment) ? { ...fromToday(context, payment), ...received } : payment,
    );
    return withEvent(
      context,
      { ...order, pagamentos },
      "PEDIDO_EVENT_TYPE_PAYMENT_ADDED",
      `${waiting.length === 1 ? "Pagamento efetivado" : `${waiting.length} pagamentos efetivados`}`,
    );
  }),
}));
