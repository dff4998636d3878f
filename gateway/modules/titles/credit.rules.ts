/** The registers of credit letters and cashback accounts. */
import {
  CartaCreditoSchema,
  CartaCreditoService,
  type CartaCreditoJson,
} from "#schema/cartacredito/carta_credito_pb.js";
import {
  CashbackSchema,
  CashbackService,
  type CashbackJson,
  type CashbackTransactionJson,
} from "#schema/contacashback/conta_cashback_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { toCents, type Decimal } from "../../../src/core/money/money.ts";
import { paymentTypeFacts } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { forbidden, invalid } from "../../core/errors.ts";
import { closeMember } from "../../core/guards.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { keepReadOnly } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { everyDay } from "../../core/starting.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { cancelCashback, creditCashback, settledAccount, spendCashback, type Holder } from "./shared/cashback.ts";
import {
  cancelLetter,
  demandUnspent,
  hasIssued,
  issueLetter,
  letterWithCode,
  spendLetter,
} from "./shared/creditLetters.ts";
import { payRestBack, sellLetter, SOLD } from "./shared/soldLetters.ts";
import { cancelPayment, methodOf, takeBackTitles, titlesOf } from "./shared/titles.ts";
import { tellWithoutMoney } from "./withoutMoney.ts";

// --- Credit letters

// The code proves that the customer is there: who could read it would need no customer.
const LETTERS_RIGHT = "financeiro.carta_credito.altera";
closeMember(CartaCreditoSchema, "codigo", LETTERS_RIGHT);

// Lets staff find a letter by typing its code into the search. When a letter has that code, the
// request is narrowed to its id and the text is emptied, since otherwise the list would also be
// searched for the code as text.
rule(CartaCreditoService.method.list, (request, context, generic) => {
  const named = request.filter?.main?.trim() ? letterWithCode(context, request.filter.main) : undefined;
  return generic(named ? { ...request, ids: [named.id!], filter: { ...request.filter, main: "" } } : request);
});

const ownLetter = (letter: CartaCreditoJson) =>
  keepReadOnly(CartaCreditoSchema, letter as JsonObject, undefined) as CartaCreditoJson;

/** Credit for which nobody has paid may be for a friend. */
const tellGiven = (context: Context, what: string, holder = "", value: Decimal): void =>
  tellTakenBack(context, { what: `${what} de ${holder}`, amount: toCents(value), actionUrl: "/notificacoes" });

/**
 * Issues a letter in one of two ways. Without a payment method it is a gift, which is reported at
 * once. With one it is sold, and the titles of its price are made along with it.
 */
function sold(context: Context, { formaPagamentoId, ...letter }: CartaCreditoJson): CartaCreditoJson {
  const method = methodOf(context, formaPagamentoId);
  if (!formaPagamentoId) {
    const issued = issueLetter(context, letter);
    tellGiven(context, "Carta de crédito sem pagamento", issued.pessoa?.nome, issued.valor);
    return issued;
  }
  // The method must exist and bring money. One marked `usarCarteiraCashback` is refused even if
  // its type brings money.
  if (!method || !paymentTypeFacts(method.tipoPagamento).bringsMoney || method.usarCarteiraCashback) {
    throw invalid(
      "Escolha uma forma de pagamento que traz dinheiro, ou deixe em branco.",
      "cartaCredito.formaPagamentoId",
    );
  }
  return context.transaction(() => {
    const paid = { ...letter, formaPagamentoId, formaPagamentoNome: method.nome };
    const issued = sellLetter(context, paid, { formaPagamentoId });
    // The price is found by its origin and the letter's id, the same pair by which the delete rule
    // finds what to refund.
    for (const title of titlesOf(context, SOLD, issued.id!))
      for (const payment of title.pagamentos ?? []) tellWithoutMoney(context, title, payment);
    return issued;
  });
}

rule(CartaCreditoService.method.create, ({ cartaCredito = {} }, context) => ({
  cartaCredito: sold(context, ownLetter(cartaCredito)),
}));

rule(CartaCreditoService.method.update, ({ id = "", cartaCredito = {}, updateMask }, context) => {
  const records = context.records(CartaCreditoSchema);
  const stored = records.get(id || cartaCredito.id || "");
  const next = changed(CartaCreditoSchema, stored, cartaCredito, updateMask);
  // Amounts are compared in cents, so that another spelling of the same amount is no change. A
  // missing payment method equals an empty one. The comparison uses the merged letter, so a
  // request that leaves these fields out of its mask passes.
  const isOther =
    toCents(next.valor) !== toCents(stored.valor) ||
    next.pessoa?.id !== stored.pessoa?.id ||
    (next.formaPagamentoId ?? "") !== (stored.formaPagamentoId ?? "");
  if (isOther)
    throw invalid(
      "O valor, o cliente e o recebimento de uma carta de crédito não mudam. Exclua a carta e emita outra.",
      "cartaCredito.valor",
    );
  return { cartaCredito: records.update(stored.id!, next) };
});

// Ends in one of three ways: a sold letter that is partly spent has its rest paid back and stays,
// an unspent one is refunded and deleted, and the others are left to `demandUnspent` to judge.
rule(CartaCreditoService.method.delete, (request, context, generic) => {
  const letter = context.records(CartaCreditoSchema).get(request.id ?? "");
  const price = titlesOf(context, SOLD, letter.id!);
  // For a letter of 100.00 with 30.00 left, `left` is 3000, less than 10000, so the rest is paid
  // back if the price was settled. With nothing left it is 0 and that branch is skipped.
  const [left, paid] = [
    toCents(letter.saldo),
    price.find(({ tipo, situacao }) => tipo === "rec" && situacao === "QUITADO"),
  ];
  // What it has paid for stays.
  if (paid && left && left < toCents(letter.valor)) {
    context.transaction(() => payRestBack(context, letter, paid));
    return { id: letter.id };
  }
  // One that is whole again, since what it had paid was cancelled, can be given back.
  demandUnspent(context, letter.id!);
  return context.transaction(() => {
    const reason = `Carta de crédito nº ${letter.numero} excluída`;
    // Payments are cancelled one by one before their titles are taken back, all with the same
    // reason. A letter given away has no price, so this loop does nothing for it.
    for (const { id = "", pagamentos = [] } of price) {
      for (const payment of pagamentos) cancelPayment(context, id, payment.id!, reason);
    }
    takeBackTitles(context, { origem: SOLD, origemId: letter.id! }, reason);
    // Cancel the letter too, so that it is worth nothing if it is restored: its price was refunded.
    if (price.length) cancelLetter(context, letter.id!);
    // Past months go on counting it.
    return generic({ ...request, hard: false });
  });
});

rule(CartaCreditoService.method.print, async ({ ids = [] }, context) => {
  if (!ids.length) throw invalid("Escolha ao menos uma carta de crédito.", "ids");
  const cartas = ids.map((id) => context.records(CartaCreditoSchema).get(id));
  // Without the right, `hasIssued` must hold for each letter asked for. A single one that fails
  // refuses the whole request, before any is marked as printed.
  const isOpen = context.can(LETTERS_RIGHT) || cartas.every((letter) => hasIssued(context, letter));
  if (!isOpen)
    throw forbidden(
      "A carta traz o código com que o cliente paga. Depois do dia em que foi emitida, peça a impressão a quem cuida das cartas de crédito.",
      LETTERS_RIGHT,
    );
  // Writes a copy with the mark, so `cartas` goes to the report with the values read above.
  // Letters already marked are not written again.
  for (const letter of cartas)
    if (!letter.impressa)
      context.records(CartaCreditoSchema).update(letter.id!, { ...letter, impressa: true }, { version: false });
  return { response: await reportAnswer(context, { modulo: "carta_credito_impressao", data: { cartas } }) };
});

// The id goes before the code, and the code before the number. Number 0 means that none was given,
// so it becomes an empty reference and not "0".
rule(CartaCreditoService.method.registraUtilizacao, ({ id = "", codigo = "", numero = 0, valor }, context) => ({
  cartaCredito: spendLetter(context, { reference: id || codigo || String(numero || ""), amount: toCents(valor) }),
}));

// --- Cashback

rule(CashbackService.method.list, (request, _context, generic) => ({
  // Leave out credits that have expired since the last movement.
  cashbackList: generic(request).cashbackList?.map((account) => settledAccount(account)),
}));

// Settles the account for the answer only. The stored record keeps its old state until something
// writes it, such as `endCredits`.
rule(CashbackService.method.get, (request, _context, generic) => ({
  cashback: settledAccount(generic(request).cashback ?? {}),
}));

/**
 * Two records are enough to tell: one may be the account itself, so a second one is needed to see
 * another. A new account has no id yet, so there any account found is a clash.
 */
function demandOnlyAccount(context: Context, { id, personId, personName }: CashbackJson): void {
  const accounts = context.records(CashbackSchema).list({ match: { personId }, limit: 2 });
  if (accounts.some((account) => account.id !== id))
    throw invalid(`${personName} já tem uma conta de cashback.`, "cashback.personId");
}
// The customer may have been given another account while this one was deleted.
beforeRestoring(CashbackSchema, demandOnlyAccount);

rule(CashbackService.method.create, ({ cashback = {} }, context, generic) => {
  const person = context.records(PersonSchema).find(cashback.personId ?? "");
  if (!person) throw invalid("Escolha o cliente da conta de cashback.", "cashback.personId");
  demandOnlyAccount(context, { personId: person.id, personName: person.name });
  // Name and document come from the customer's record and stand after the spread, so they replace
  // what the request says.
  return generic({ cashback: { ...cashback, personName: person.name, personCpfCnpj: person.cpfCnpj } });
});

/** Refuses to change an account's customer: the cashback belongs to who earned it. */
rule(CashbackService.method.update, (request, context, generic) =>
  context.transaction(() => {
    const { personId, personName } = context.records(CashbackSchema).get(request.id || request.cashback?.id || "");
    const answer = generic(request);
    // Checked on the answer, once the request has been applied. Throwing inside the transaction
    // undoes the update.
    if (answer.cashback?.personId !== personId)
      throw invalid(`A conta de cashback é de ${personName}, e não muda de cliente.`, "cashback.personId");
    return answer;
  }),
);

rule(CashbackService.method.delete, (request, context, generic) => {
  // Settled first, so that expired credits do not keep an account from being deleted. Pending
  // cashback blocks it as well as the balance: 0 and 5.00 still refuse.
  const { balance, pending } = settledAccount(context.records(CashbackSchema).get(request.id ?? ""));
  if (Number(balance) + Number(pending) > 0) throw invalid("O cliente ainda tem cashback nesta conta.");
  return generic(request);
});

/**
 * Takes the name and document from the customer's record for the three movements below, and
 * refuses an unknown customer before any account is touched.
 */
function holderOf(context: Context, { personId = "" }: CashbackTransactionJson): Holder {
  const person = context.records(PersonSchema).find(personId);
  if (!person) throw invalid("Escolha o cliente da conta de cashback.", "cashbackTransaction.personId");
  return { personId, personName: person.name, personCpfCnpj: person.cpfCnpj };
}

/**
 * Amounts are handled in cents: a value of 12.50 becomes 1250.
 */
const movementOf = ({ originId = "", value, description }: CashbackTransactionJson) => ({
  originId,
  amount: toCents(value),
  description,
});

rule(CashbackService.method.registerCashback, ({ cashbackTransaction = {} }, context) => {
  const cashback = creditCashback(context, holderOf(context, cashbackTransaction), movementOf(cashbackTransaction));
  // Told after the credit, so that a refused one raises no notice.
  tellGiven(context, "Cashback sem compra", cashback.personName, cashbackTransaction.value);
  return { cashback };
});
// Takes no amount: the credit or the origin says what is cancelled, and a value in the request is
// ignored.
rule(CashbackService.method.cancelCashback, ({ cashbackTransaction = {} }, context) => ({
  cashback: cancelCashback(context, holderOf(context, cashbackTransaction), {
    creditId: cashbackTransaction.creditId,
    originId: cashbackTransaction.originId,
    reason: cashbackTransaction.description?.trim(),
  }),
}));
rule(CashbackService.method.registerUsage, ({ cashbackTransaction = {} }, context) => ({
  cashback: spendCashback(context, holderOf(context, cashbackTransaction), movementOf(cashbackTransaction)),
}));

/** Marks expired credits. A second run changes nothing. */
function endCredits(context: Context): void {
  const records = context.records(CashbackSchema);
  // One moment serves the whole run. Both sides are ISO texts in UTC, which sort in order of time.
  const now = new Date().toISOString();
  for (const account of records.iterate()) {
    // Writes only accounts with an active credit whose end has come, the very moment included.
    // Credits without an end are passed over.
    if (account.credits?.some(({ status, expiresAt }) => status === "ATIVO" && expiresAt && expiresAt <= now))
      records.update(account.id!, settledAccount(account, now));
  }
}

// Runs the daily job on demand, over all accounts and not just one.
rule(CashbackService.method.creditExpire, (_request, context) => {
  endCredits(context);
  return {};
});
everyDay(endCredits);
