/** Money that goes back to whom it came from, or comes back. */
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { fromCents, sum, toCents } from "../../../../src/core/money/money.ts";
import { CONTRACT } from "../../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";
import { newId } from "../../../core/records.ts";
import { orders } from "../../orders/shared/orders.ts";
import { isWholeSale, payBack, unpaidReturns } from "../../policies/shared/moneyBack.ts";
import { finishedReturnsOf, refundFor, returns } from "../../policies/shared/returns.ts";
import { PAID_TWICE } from "../../titles/shared/paidTwice.ts";
import { payRestBack, SOLD, TOO_MUCH } from "../../titles/shared/soldLetters.ts";
import { titles } from "../../titles/shared/titles.ts";
import { isCustomersMoney } from "../letterEntries.ts";
import { around } from "../shared/balances.ts";
import { SOME_DRAWER } from "../shared/drawer.ts";
import { explainedBy } from "../shared/explained.ts";
import { lines, linesOf, matchedTogether, movementsOfLine, paidOn, withoutLines } from "../shared/statementLines.ts";
import { isStanding } from "../shared/movements.ts";
import { isUncounted, neverThere } from "../shared/seen.ts";
import { type Asked, listed, onDay, type Recogniser, type SameMoney } from "./asked.ts";
import { bringHere } from "./booked.ts";
import { DATED_AHEAD, depositedFromTill, passedOn } from "./cheques.ts";
import { mayStand, standingAround } from "./counterparts.ts";
import { invoiceOf } from "./invoices.ts";
import { ignore, match } from "./matching.ts";
import { isRunning, monthsAhead } from "./monthsAhead.ts";
import { moveFor } from "./moved.ts";
import { launch, letterFor, matchWithRest, payTogether } from "./paying.ts";
import { dependentsOf, knownIn, knownPeople, maybeIn, namesSomebody, ofFamily, ofSender, unionIn } from "./people.ts";
import {
  CHEQUE,
  familyIn,
  isFamilyNamedIn,
  isNamedIn,
  isSameNameIn,
  isSameSenderIn,
  namesNobody,
  SENT_BACK,
} from "./names.ts";
import { AGAIN_DAYS, dayNumber, NEAR, TWIN_DAYS, WIDE } from "./reach.ts";
import { openAround } from "./groupsAround.ts";
import { movedHere, takeBack } from "./takingBack.ts";
import { paidByLine } from "./typedAsCash.ts";

/** What one payment was for: several debts have a movement each. */
type Paid = readonly MovimentoCaixaJson[];

/** As much as the line's money that has come lately, for one debt or, by another line, for several. */
function paidAlike(context: Context, line: ExtratoLancamentoJson): Paid[] {
  const { id, caixaId, valor, data = "" } = line;
  const sources = ["PEDIDO", "TITULO"];
  const several = lines(context)
    .list({
      match: { caixaId, valor, situacao: "CONCILIADO" },
      conditions: around([data], AGAIN_DAYS, AGAIN_DAYS, "data"),
    })
    .filter((other) => other.id !== id && movementsOfLine(other).length > 1)
    .map((other) => movementsOfLine(other).flatMap((own) => context.records(MovimentoCaixaSchema).find(own) ?? []))
    .filter((paid) => paid.length && paid.every((one) => isStanding(one) && sources.includes(one.source!)));
  return [...standingAround(context, line, { valor, source: sources }, AGAIN_DAYS).map((one) => [one]), ...several];
}

/** The debts of this amount that somebody has paid in cash in one go: the line's sender, or whose family had sent it while they were open. */
function paidInCash(context: Context, line: ExtratoLancamentoJson): Paid {
  const { data = "", descricao = "", valor } = line;
  const pessoaNome = knownPeople(context, [descricao]);
  if (!pessoaNome.length) return [];
  const paid = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { pessoaNome, tipoPagamento: "DINHEIRO", source: "TITULO" },
      conditions: around([data], AGAIN_DAYS),
    })
    .filter((one) => isStanding(one) && one.pessoaId);
  const atOnce = Map.groupBy(paid, ({ pessoaId, createdAt }) => `${pessoaId} ${dayOf(createdAt!)}`);
  const fitting = [...atOnce.values(), ...paid.map((one) => [one])].filter(
    (own) => toCents(sum(own.map((one) => one.valor))) === toCents(valor),
  );
  const wasOpen = ({ sourceId = "", createdAt }: MovimentoCaixaJson) =>
    dayOf(titles(context).find(sourceId)?.createdAt ?? data) <= dayOf(data) && dayOf(createdAt!) >= dayOf(data);
  const [own] = ofSender(context, line, fitting, ([first]) => first!.pessoaNome);
  const isFamilys = (some: readonly MovimentoCaixaJson[]) =>
    isFamilyNamedIn(descricao, some[0]!.pessoaNome) && some.every(wasOpen);
  return own ?? fitting.find(isFamilys) ?? [];
}

/** What the line's sender has paid already, for himself or for somebody else, if he has sent as much a second time. */
function paidBefore(context: Context, line: ExtratoLancamentoJson): Paid {
  const { descricao = "" } = line;
  const alike = paidAlike(context, line).filter(([first]) => first!.pessoaId);
  const [own] = ofSender(context, line, alike, ([first]) => first!.pessoaNome);
  const isHis = ([first]: Paid) =>
    linesOf(context, first!).some((one) => isSameSenderIn(one.descricao ?? "", descricao));
  return own ?? (namesNobody(descricao) ? undefined : alike.find(isHis)) ?? paidInCash(context, line);
}

/** Whether it was entered as paid by cheque, or its bank line tells so. */
const isByCheque = (context: Context, movement: MovimentoCaixaJson): boolean =>
  movement.tipoPagamento === "CHEQUE" ||
  linesOf(context, movement).some(({ descricao = "" }) => CHEQUE.test(fold(descricao)));

/** Lately paid debts of this amount, if the line says that the money came back: a customer's cheque, or what the company had sent. */
function paidInVain(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] {
  const { valor = 0, descricao = "" } = line;
  const isCheque = valor < 0;
  if (!SENT_BACK.test(fold(descricao)) || (isCheque && !CHEQUE.test(fold(descricao)))) return [];
  const match = { valor: -valor, source: ["TITULO", "EXTRATO", "MANUAL", ...(isCheque ? ["PEDIDO"] : [])] };
  const found = standingAround(context, line, match, isCheque ? DATED_AHEAD : AGAIN_DAYS, 1).filter(
    (one) => !isCheque || isByCheque(context, one),
  );
  const all = isCheque ? [...found, ...depositedFromTill(context, line)] : found;
  const named = all.filter(({ pessoaNome }) => isNamedIn(line.descricao, pessoaNome));
  return named.length ? named : all;
}

/** What whom the line names had sent or got before, if just as much goes the other way now, though no word tells why. */
function sentBefore(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] {
  // Who has paid twice gets back what he has too much: what he had bought stays paid.
  if (letterPaidOut(context, line)?.isHis) return [];
  const likely = { valor: -line.valor!, source: ["TITULO", "PEDIDO", "EXTRATO", "MANUAL"] };
  // Whose goods came back owes nothing for them: what he gets now is for his return.
  const isReturned = ({ source, sourceId = "" }: MovimentoCaixaJson) =>
    source === "PEDIDO" && finishedReturnsOf(context, sourceId).length > 0;
  const found = standingAround(context, line, likely, WIDE.movement, 0)
    .filter((one) => !isReturned(one))
    .toReversed();
  // What a letter has cost goes back with the letter.
  const isOfLetter = ({ source, sourceId = "" }: MovimentoCaixaJson) =>
    source === "TITULO" && titles(context).find(sourceId)?.origem === SOLD;
  const isStrangers = ({ pessoaNome, descricao = "" }: MovimentoCaixaJson) =>
    !pessoaNome && isSameNameIn(line.descricao ?? "", descricao);
  // Or who has paid for somebody else, and stands only in the bank's words. Round amounts come and go by chance.
  const { caixaId, data = "", descricao = "" } = line;
  const isRound = toCents(line.valor) % 10_00 === 0;
  const told = lines(context)
    .list({
      match: { caixaId, valor: -line.valor!, situacao: "CONCILIADO" },
      conditions: around([data], AGAIN_DAYS, 0, "data"),
    })
    .filter((one) => (isRound ? isSameNameIn : isSameSenderIn)(one.descricao ?? "", descricao))
    .flatMap(movementsOfLine);
  const named = ofSender(context, line, found, ({ pessoaNome }) => pessoaNome);
  // Who has got it twice gives the second one back.
  return found
    .filter((one) => (named.includes(one) || isStrangers(one) || told.includes(one.id!)) && !isOfLetter(one))
    .slice(0, 1);
}

/** The title with what a letter has cost. */
const priceOf = (context: Context, { id = "" }: CartaCreditoJson): ContasJson | undefined =>
  titles(context).first({ match: { origem: SOLD, origemId: id, tipo: "rec" } });

/** Who has paid twice gets all of it back, though a fine of the first time was taken from it meanwhile. */
const NEARLY_ALL = 0.9;

/** The lines with whose money a letter was paid. */
const linesOfPrice = (context: Context, price?: ContasJson): ExtratoLancamentoJson[] =>
  context
    .records(MovimentoCaixaSchema)
    .list({ match: { source: "TITULO", sourceId: price?.id ?? "" } })
    .flatMap((movement) => linesOf(context, movement));

/** Whether the letter stands for returned goods, and just this amount was paid for their sale. */
const isOfWholeSale = (context: Context, { origem, origemId = "" }: CartaCreditoJson, amount: number): boolean =>
  origem === "DEVOLUCAO" && isWholeSale(context, returns(context).find(origemId) ?? {}, toCents(amount));

/**
 * A letter that its holder has paid for, or got for returned goods, if just its balance goes back to him, or with it the freight of these goods. Of
 * money that nobody had owed, it may be a little less than what had come.
 */
function letterPaidOut(
  context: Context,
  line: ExtratoLancamentoJson,
): { letter: CartaCreditoJson; price?: ContasJson; isHis: boolean } | undefined {
  const { valor = 0, descricao = "" } = line;
  if (valor >= 0) return undefined;
  const all = context.records(CartaCreditoSchema);
  const exact = all.list({ match: { situacao: "ABERTA", saldo: -valor } });
  const found = all.list({ match: { situacao: "ABERTA", origem: TOO_MUCH } });
  const isNearly = ({ saldo = 0 }: CartaCreditoJson) => saldo < -valor && saldo >= -valor * NEARLY_ALL;
  const returned = all
    .list({ match: { situacao: "ABERTA", origem: "DEVOLUCAO" } })
    .filter(({ saldo = 0, pessoa }) => saldo < -valor && isNamedIn(descricao, pessoa?.nome))
    .filter((letter) => isOfWholeSale(context, letter, -valor));
  const letters = [...exact, ...found.filter(isNearly), ...returned];
  const theirs = ofFamily(context, line, letters, ({ pessoa }) => pessoa?.nome);
  // A union's money may be the credit of one of its members.
  const sent = namesNobody(descricao)
    ? []
    : found.filter((letter) =>
        linesOfPrice(context, priceOf(context, letter)).some((one) => isSameSenderIn(one.descricao ?? "", descricao)),
      );
  for (const letter of new Set([...theirs, ...sent.filter((one) => letters.includes(one))])) {
    const price = priceOf(context, letter);
    const came = linesOfPrice(context, price);
    if (letter.saldo !== -valor && !returned.includes(letter) && !came.some((one) => one.valor === -valor)) continue;
    // That of a relative may only have the same balance.
    const isHis =
      ofSender(context, line, [letter], ({ pessoa }) => pessoa?.nome).length > 0 ||
      came.some((one) => isSameSenderIn(one.descricao ?? "", descricao));
    if (price ? price.situacao === "QUITADO" : isCustomersMoney(context, letter)) return { letter, price, isHis };
  }
  return undefined;
}

/** A payment that the line says has come back. */
export const inVain: Recogniser = (asked) => comesBack(asked, paidInVain(asked.context, asked.line));

/** As much that came from somebody else around the day of a payment, and was launched as new: two people have paid for one. */
const cameTwice = ({ context, line }: Asked, payment: MovimentoCaixaJson): MovimentoCaixaJson | undefined =>
  standingAround(context, line, { valor: payment.valor, source: "EXTRATO" }, WIDE.movement, 0).find(
    ({ pessoaId, createdAt }) =>
      !pessoaId && Math.abs(dayNumber(createdAt) - dayNumber(payment.createdAt)) <= TWIN_DAYS,
  );

/** As much as the same person has sent or got lately. Who gets it back may not have been the only one who had paid. */
export const theOtherWay: Recogniser = (asked) => {
  const payments = sentBefore(asked.context, asked.line);
  const [payment] = payments;
  const isPaid = !asked.isIncome && ["TITULO", "PEDIDO"].includes(payment?.source ?? "");
  const other = isPaid && cameTwice(asked, payment!);
  return [
    ...comesBack(asked, payments),
    ...(other
      ? [
          {
            question:
              `${asked.money()} vieram também de ${other.descricao} (${onDay(other.createdAt)}), e só um dos dois volta agora:` +
              ` ${payment!.descricao} continua pago.`,
            about: [other.id],
            agree: () => sendBack(asked.context, asked.line, other),
          },
        ]
      : []),
  ];
};

/** Payments but those to a supplier who owes just this amount, since he had got it twice: his bill stays paid. */
function unclaimed({ context, line: { valor } }: Asked, payments: readonly MovimentoCaixaJson[]): MovimentoCaixaJson[] {
  const match = { tipo: "rec", origem: PAID_TWICE, situacao: "PENDENTE", valor };
  const owing = new Set(
    titles(context)
      .list({ match })
      .map(({ pessoaId }) => pessoaId),
  );
  return payments.filter(({ pessoaId }) => !owing.size || (pessoaId && !owing.has(pessoaId)));
}

/** Asks whether the line takes one of these payments back. */
const comesBack = (asked: Asked, payments: readonly MovimentoCaixaJson[]): SameMoney[] =>
  unclaimed(asked, payments).map((payment) => {
    const { id, pessoaNome, descricao, createdAt, tipoPagamento, source = "" } = payment;
    const came = tipoPagamento === "CHEQUE" ? "entraram em cheque de" : "vieram de";
    const isDebt = ["TITULO", "PEDIDO"].includes(source);
    return {
      question:
        `${asked.money()} ${asked.isIncome ? "foram pagos a" : came} ${pessoaNome || descricao} (${onDay(createdAt)}),` +
        ` e voltam agora${isDebt ? ": a conta fica de novo em aberto" : ""}.`,
      about: [id],
      agree: () => sendBack(asked.context, asked.line, payment),
    };
  });

/** The open line with which a cheque was deposited that this one brings back. */
const depositOf = (context: Context, line: ExtratoLancamentoJson): ExtratoLancamentoJson | undefined =>
  CHEQUE.test(fold(line.descricao ?? "")) && line.valor! < 0
    ? openAround(context, line).find(
        ({ valor, data = "", descricao = "" }) =>
          valor === -line.valor! && data <= line.data! && CHEQUE.test(fold(descricao)),
      )
    : undefined;

/** Takes a payment back by the line's money. The lines with which it had come or gone stay matched. */
function sendBack(context: Context, line: ExtratoLancamentoJson, payment: MovimentoCaixaJson): void {
  const deposit = linesOf(context, payment).length ? undefined : depositOf(context, line);
  if (deposit) {
    const there = payment.caixa === deposit.caixaId ? payment : bringHere(context, deposit, payment);
    match(context, { lancamentoId: deposit.id, movimentoCaixaId: there.id });
  }
  const [first] = linesOf(context, payment);
  const came = (first ? matchedTogether(context, first) : []).map((one) => ({
    lancamentoId: one.id,
    movimentoCaixaIds: movementsOfLine(one),
  }));
  // Whoever reads last month's statement leaves it as it was, unless the payment was entered later.
  const on = [line.data!, payment.createdAt!].toSorted().at(-1);
  takeBack(context, payment, `Voltou: ${line.descricao}`, { on });
  const movements = context.records(MovimentoCaixaSchema);
  const back = movements.get(movements.get(payment.id!).reversedById!);
  // The cheque had come to the bank from the till, where it was taken.
  const here = back.caixa === line.caixaId ? back : bringHere(context, line, back, { turnoId: back.turnoId });
  match(context, ...came, { lancamentoId: line.id, movimentoCaixaId: here.id });
}

/** Whom the line pays had got a customer's cheque for his bill: if it bounced, the customer owes that again, and the bill stays paid. */
export const passedOnInVain: Recogniser = ({ context, line, told }) => {
  const [given] = ofSender(context, told, passedOn(context, line), ({ pessoaNome }) => pessoaNome);
  if (!given) return undefined;
  return depositedFromTill(context, line).map((payment) => ({
    question:
      `${given.pessoaNome} recebeu o cheque de ${payment.pessoaNome || payment.descricao} em ${onDay(given.createdAt)}.` +
      " O cheque voltou, e este dinheiro vai no lugar dele: a conta do cliente fica de novo em aberto.",
    about: [payment.id],
    agree: () => sendBack(context, line, payment),
  }));
};

/** All letters of one person, if they come to the line's money: who pays ahead each week has several, and gets back what is left of them at once. */
function allLetters(asked: Asked): SameMoney | undefined {
  const { context, line, paid } = asked;
  const { descricao = "" } = line;
  const people = [
    ...knownPeople(context, [descricao]),
    ...dependentsOf(context, knownIn(context, [descricao])[0]!).flatMap(({ personName = [] }) => personName),
  ];
  const open = people.length
    ? context.records(CartaCreditoSchema).list({ match: { situacao: "ABERTA", "pessoa.nome": people } })
    : [];
  const bought = open.filter((letter) => {
    const price = priceOf(context, letter);
    return price ? price.situacao === "QUITADO" : isCustomersMoney(context, letter);
  });
  const letters = ofFamily(context, line, bought, ({ pessoa }) => pessoa?.nome);
  if (letters.length < 2 || toCents(sum(letters.map(({ saldo }) => saldo))) !== paid) return undefined;
  const numbers = listed(letters.map(({ numero }) => `nº ${numero}`));
  return {
    question: `${asked.money()} são o saldo das cartas de crédito ${numbers}, de ${letters[0]!.pessoa!.nome}, que deixam de valer.`,
    about: letters.map(({ id }) => id),
    agree() {
      const owed = letters.map((letter) => payRestBack(context, letter, priceOf(context, letter)));
      payTogether(
        context,
        line,
        owed.map((title) => invoiceOf(title, paidOn(line))),
      );
    },
  };
}

/** Rather than a relative's credit, somebody gets back what he has paid himself. */
const RELATIVES = 9;

/** The balance of a letter, or of several, that goes back to its holder. */
export const ofLetter: Recogniser = (asked) => {
  const { context, line } = asked;
  const credit = letterPaidOut(context, line);
  if (!credit) return allLetters(asked);
  const { letter, price, isHis } = credit;
  const { id, numero, pessoa } = letter;
  const saldo = toCents(letter.saldo);
  const more = asked.paid - saldo;
  return {
    ...(!isHis && { doubt: RELATIVES }),
    question:
      `${asked.money(saldo)} são o saldo da carta de crédito nº ${numero}, de ${pessoa!.nome}, que deixa de valer.` +
      (more ? ` Os outros ${asked.money(more)} também voltam ao cliente.` : ""),
    about: [id],
    agree: (said) => payTogether(context, line, [invoiceOf(payRestBack(context, letter, price), paidOn(line))], said),
  };
};

/** What is sent to a customer for returned goods, if nothing was given for them yet. */
export const ofReturn: Recogniser = (asked) => {
  const { context, line, paid } = asked;
  const { id: lancamentoId, data = "", caixaId: account } = line;
  const open = unpaidReturns(context, paid, around([data], WIDE.movement, TWIN_DAYS, "dataHoraFinalizacao"));
  const named = ofSender(context, line, open, ({ pessoa }) => pessoa?.nome);
  // Most sales of a shop have no name.
  return (named.length ? named : open.filter(({ pessoa }) => !pessoa?.nome)).map((record) => {
    const { whole } = refundFor(context, record);
    const more = paid - whole;
    return {
      question:
        `${asked.money(whole)} são da devolução nº ${record.numero}${record.pessoa?.nome ? `, de ${record.pessoa.nome}` : ""}` +
        ` (${onDay(record.dataHoraFinalizacao)}), pela qual o cliente ainda não tinha recebido nada.` +
        (more ? ` Os outros ${asked.money(more)} também voltam ao cliente.` : ""),
      about: [record.id],
      agree(said) {
        const how = {
          account,
          createdAt: data,
          competence: data,
          turnoId: "",
          tipoPagamento: "TRANSFERENCIA BANCARIA",
        };
        const paidBack = payBack(context, record, whole, { ...how, key: `extrato-${lancamentoId}-${newId()}` });
        returns(context).update(record.id!, { ...record, ...paidBack });
        matchWithRest(context, line, [context.records(MovimentoCaixaSchema).get(paidBack.movimentoCaixaId!)], [], said);
      },
    };
  });
};

/** Whether two lines tell of money that went and came back: they name the same person, or no two, and the bank says so. */
function isSameMoney(context: Context, texts: [string, string]): boolean {
  const [one, other] = knownIn(context, texts);
  return one!.length && other!.length
    ? one!.some((name) => other!.includes(name))
    : texts.some((text) => SENT_BACK.test(fold(text))) || isSameNameIn(...texts);
}

/** Which of these lines brings the line's money back. */
const backOf = (
  context: Context,
  line: ExtratoLancamentoJson,
  others: readonly ExtratoLancamentoJson[],
): ExtratoLancamentoJson | undefined =>
  others.find(
    (other) =>
      toCents(other.valor) === -toCents(line.valor) &&
      Math.abs(dayNumber(other.data) - dayNumber(line.data)) <= TWIN_DAYS &&
      isSameMoney(context, [line.descricao ?? "", other.descricao ?? ""]),
  );

const THERE_AND_BACK = "Foi e voltou";

/** Another open line of the opposite amount: nothing is left of both. */
export const thereAndBack: Recogniser = (asked) => {
  const { context, line } = asked;
  const back = backOf(context, line, openAround(context, line));
  // What a customer has paid with a cheque that bounced is owed again.
  if (!back || paidInVain(context, asked.isIncome ? back : line).length) return undefined;
  return {
    question: `${asked.money()} foram e voltaram: há também a linha "${back.descricao}" (${onDay(back.data)}).`,
    about: [back.id],
    agree: () => void ignore(context, [line.id!, back.id!], THERE_AND_BACK),
  };
};

/** An ignored line, with the one that had brought its money back. */
export function ignoredTogether(context: Context, line: ExtratoLancamentoJson): ExtratoLancamentoJson[] {
  const { caixaId, motivo, situacao } = line;
  const match = { caixaId, motivo, situacao, valor: -line.valor! };
  const back = motivo === THERE_AND_BACK && backOf(context, line, lines(context).list({ match }));
  return back ? [line, back] : [line];
}

/**
 * What one person's cancelled payments had brought, such as the instalments of a sale over months, with the lines by which it went back, as a
 * rule only a part. What somebody had corrected before came earlier than it was entered, and what he has entered anew stands for its line.
 */
function keptFrom({ context, line, isIncome }: Asked) {
  const { caixaId = "", valor = 0, data = "" } = line;
  const movements = context.records(MovimentoCaixaSchema);
  const isOwn = (one: ExtratoLancamentoJson, payment: MovimentoCaixaJson) =>
    ofSender(context, one, [payment], ({ pessoaNome }) => pessoaNome).length > 0;
  const openOn = (moment = "", before = AGAIN_DAYS, after = before) =>
    lines(context).list({
      match: { caixaId, situacao: "PENDENTE" },
      conditions: around([moment], before, after, "data"),
    });
  /** What was taken back around the day on which this line went. */
  function broughtBack(went: ExtratoLancamentoJson) {
    const payments = movements
      .list({
        match: { caixa: caixaId },
        conditions: [...around([went.data!], AGAIN_DAYS), { fieldName: "reversesId", operator: "NOT_NULL" }],
      })
      .flatMap(({ reversesId = "" }) => movements.find(reversesId) ?? [])
      .filter((payment) => payment.valor! > 0 && !mayStand(context, payment) && isOwn(went, payment));
    const came = new Map<string, ExtratoLancamentoJson>();
    for (const payment of payments) {
      const { valor: amount, createdAt } = payment;
      const isAnew = (one: ExtratoLancamentoJson) =>
        withoutLines(context, standingAround(context, one, { valor: amount }, WIDE.movement)).some((own) =>
          isOwn(one, own),
        );
      const brought = openOn(createdAt, AGAIN_DAYS, TWIN_DAYS).find(
        (one) => one.valor === amount && !came.has(one.id!) && isOwn(one, payment) && !isAnew(one),
      );
      if (brought) came.set(brought.id!, brought);
    }
    const [payment] = payments;
    const gone = payment ? openOn(went.data).filter((one) => one.valor! < 0 && isOwn(one, payment)) : [];
    // Much money goes back in several transfers.
    for (const back of [gone, [went]]) {
      const kept = toCents(sum([...back, ...came.values()].map((one) => one.valor)));
      const isBack = kept > 0 || (!kept && back.length > 1);
      if (payment && isBack && (!isIncome || came.has(line.id!)))
        return { payment, came: [...came.values()], went: back, kept };
    }
    return undefined;
  }
  if (!isIncome) return broughtBack(line);
  const cancelled = movements.list({
    match: { caixa: caixaId, valor },
    conditions: [...around([data], TWIN_DAYS, AGAIN_DAYS), { fieldName: "reversedById", operator: "NOT_NULL" }],
  });
  for (const payment of cancelled.filter((one) => isOwn(line, one)))
    for (const went of openOn(movements.find(payment.reversedById!)?.createdAt)) {
      const found = went.valor! < 0 && isOwn(went, payment) && broughtBack(went);
      if (found) return found;
    }
  return undefined;
}

/** What the company keeps of cancelled payments, such as a part of a deposit: somebody may have typed it already. */
export const keptInPart: Recogniser = (asked) => {
  const found = keptFrom(asked);
  if (!found) return undefined;
  const { context, account } = asked;
  const { came, went, payment, kept } = found;
  const { pessoaId, pessoaNome, planoContaId, planoContaNome, descricao } = payment;
  const all = [...came, ...went];
  const back = -toCents(sum(went.map(({ valor }) => valor)));
  const [typed] = withoutLines(
    context,
    standingAround(context, went[0]!, { valor: fromCents(kept), source: "MANUAL" }, NEAR.movement),
  );
  const rest = typed
    ? `já estão em "${account.nome}": ${typed.descricao} (${onDay(typed.createdAt)}).`
    : "ficam com a empresa.";
  const days = listed([...new Set(came.map(({ data = "" }) => data).toSorted())].map(onDay));
  return {
    question:
      `${asked.money(kept + back)} de ${pessoaNome} (${descricao}, ${days}) foram cancelados,` +
      (kept ? ` e ${asked.money(back)} voltaram. Os outros ${asked.money(kept)} ${rest}` : " e voltaram em partes."),
    about: [payment.id, typed?.id, ...all.map(({ id }) => id)],
    agree() {
      const ids = all.map(({ id = "" }) => id);
      if (!kept) return void ignore(context, ids, THERE_AND_BACK);
      const said = { pessoaId, pessoaNome, planoContaId, planoContaNome, descricao: `Não devolvido: ${descricao}` };
      const { id } = typed ?? launch(context, went[0]!, said, { amount: kept, key: `${went[0]!.id}-${newId()}` });
      match(context, ...ids.map((lancamentoId) => ({ lancamentoId, movimentoCaixaIds: [id!] })));
    },
  };
};

/** Cash that customers were to get back from a drawer that is still to be counted, each with what else came back of its sale. */
function cashStill({ context, line }: Asked): MovimentoCaixaJson[][] {
  const back = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { source: ["PEDIDO", "TITULO", "DEVOLUCAO"] },
      conditions: [...around([line.data!], TWIN_DAYS, TWIN_DAYS), { fieldName: "valor", operator: "LT", value: "0" }],
    })
    .filter(({ source, reversesId, reversedById }) => (reversesId || source === "DEVOLUCAO") && !reversedById);
  const free = withoutLines(context, back);
  const own = namesNobody(line.descricao ?? "") ? free : ofSender(context, line, free, ({ pessoaNome }) => pessoaNome);
  // What a count had lacked was never in the drawer, such as a Pix that was typed as cash.
  const isThere = (one: MovimentoCaixaJson) =>
    one.tipoPagamento === "DINHEIRO" &&
    isUncounted(context, one) &&
    !explainedBy(context, one) &&
    !movedHere(context, one.id!).length;
  return [...Map.groupBy(own, ({ sourceId }) => sourceId).values()].flatMap((all) => {
    const cash = all.find(isThere);
    return cash ? [[cash, ...all.filter(({ caixa }) => caixa === line.caixaId)]] : [];
  });
}

/** What was taken out of a drawer has left the bank instead, and the cash is still there. */
function fromBank(asked: Asked, cash: MovimentoCaixaJson, beside: readonly MovimentoCaixaJson[] = []): void {
  const { context } = asked;
  const { id: sourceId = "", caixa, turnoId, valor } = cash;
  // No count needs to find any more which drawer it was.
  const gaveta = cash.gaveta === SOME_DRAWER ? "" : cash.gaveta;
  if (gaveta !== cash.gaveta) context.records(MovimentoCaixaSchema).update(sourceId, { ...cash, gaveta });
  const how = { tipoPagamento: "DINHEIRO", turnoId, gaveta, sourceId, key: newId() };
  const moved = moveFor(context, { ...asked.line, valor }, caixa, how).here;
  asked.match({ movimentoCaixaIds: [moved, ...beside].map(({ id }) => id!) });
}

/** As much as the same person has paid in cash lately, before anybody has cancelled that. */
export const cashGoesBack: Recogniser = (asked) => {
  const { context, line } = asked;
  // Whose goods came back keeps no debt: he gets what his letter holds.
  if (letterPaidOut(context, line)) return undefined;
  const movements = context.records(MovimentoCaixaSchema);
  const paid = movements
    .list({
      match: { valor: -line.valor!, tipoPagamento: "DINHEIRO", source: ["PEDIDO", "TITULO"] },
      conditions: around([line.data!], WIDE.movement, 1),
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    })
    .filter(isStanding);
  const [payment] = ofSender(context, line, paid, ({ pessoaNome }) => pessoaNome);
  return (
    payment && {
      question:
        `${asked.money()} vieram de ${payment.pessoaNome} em dinheiro (${onDay(payment.createdAt)}), e voltam agora:` +
        " a conta fica de novo em aberto, e o dinheiro fica no caixa.",
      about: [payment.id],
      agree() {
        takeBack(context, payment, `Voltou: ${line.descricao}`);
        fromBank(asked, movements.get(movements.get(payment.id!).reversedById!));
      },
    }
  );
};

/** Money that a customer had paid in cash and gets back by the bank: his cash stays in the drawer. */
export const cashByBank: Recogniser = (asked) => {
  const { context, line, paid } = asked;
  return cashStill(asked).flatMap(([cash, ...here]) => {
    const { pessoaId, pessoaNome, planoContaId, planoContaNome } = cash!;
    const all = -toCents(sum([cash!, ...here].map(({ valor }) => valor)));
    const kept = all - paid;
    const isWithFreight =
      cash!.source === "DEVOLUCAO" && isWholeSale(context, returns(context).find(cash!.sourceId!) ?? {}, paid);
    // What went back by the bank alone leaves the cash to whom it was given.
    if ((kept < 0 && !isWithFreight) || kept >= -toCents(cash!.valor) || (kept && namesNobody(line.descricao ?? "")))
      return [];
    const { descricao = "", createdAt } = context.records(MovimentoCaixaSchema).find(cash!.reversesId || "") ?? cash!;
    return {
      doubt: kept ? 9 : 2,
      question:
        `${asked.money()} voltam a ${pessoaNome}, e não em dinheiro (${descricao}, ${onDay(createdAt)}):` +
        ` o dinheiro ficou no caixa.${kept > 0 ? ` Os outros ${asked.money(kept)} ficam com a empresa.` : ""}`,
      about: [cash!.id, ...here.map(({ id }) => id)],
      agree() {
        const what = kept > 0 ? `Não devolvido: ${descricao}` : `Frete: ${descricao}`;
        const said = { pessoaId, pessoaNome, planoContaId, planoContaNome, descricao: what };
        const rest = kept ? [launch(context, line, said, { amount: kept, key: `${line.id}-${newId()}` })] : [];
        fromBank(asked, cash!, [...here, ...rest]);
      },
    };
  });
};

function isTwice(asked: Asked, before: Paid, why: string): SameMoney {
  const [first] = before;
  const names = [...new Set(before.flatMap(({ pessoaNome = [] }) => pessoaNome))];
  const paid = `${asked.money()} de ${listed(names)} já foram pagos`;
  const union = names.length > 1 ? unionIn(asked.context, asked.sender) : undefined;
  const [what, whose] =
    names.length > 1
      ? [paid, `de ${union?.name ?? first!.pessoaNome}`]
      : [`${first!.pessoaNome} já pagou ${asked.money()}`, "do cliente"];
  return {
    question: `${what} em ${onDay(first!.createdAt)}${why}, e o dinheiro fica como crédito ${whose}.`,
    about: [first!.id],
    agree: () =>
      asked.match({
        contaId: letterFor(asked.context, union?.id ?? first!.pessoaId!, asked.line.valor!, "Pago duas vezes"),
      }),
  };
}

/**
 * As much as whom the line names has paid lately, though he owes nothing more. Of what was typed as cash, the till's count tells whether it was
 * there: until then it may be just this money.
 */
export const paidTwice: Recogniser = (asked) => {
  const { context, line } = asked;
  const before = paidBefore(context, asked.told);
  const [first] = before;
  if (!first) return undefined;
  const isCash = first.caixa !== line.caixaId;
  const twice = isTwice(
    asked,
    before,
    `${isCash ? ", em dinheiro" : ""}, e nada mais está em aberto: pagou duas vezes`,
  );
  if (isCash && neverThere(context, { ...first, valor: line.valor })) return paidByLine(asked, before);
  if (!isCash || !isUncounted(context, first)) return twice;
  const both = [twice, paidByLine(asked, before)];
  return dayOf(first.createdAt!) === dayOf(line.data!) ? both.toReversed() : both;
};

/** Sooner than a stranger's equal debt, and less so than what the family still owes. */
const BY_FAMILY = 30;

/** Whether it paid a bill, or a month of a contract: nobody owes these twice. */
function wasOwedOnce(context: Context, { source, sourceId = "" }: MovimentoCaixaJson): boolean {
  if (source === "PEDIDO") return orders(context).find(sourceId)?.tipo === CONTRACT;
  const bill = titles(context).find(sourceId);
  return Boolean(bill && !isOperators(bill));
}

/**
 * A stranger sends just what a customer's bill has cost: his wife has paid it as well. What several people have paid is a price, unless one of them
 * has the stranger's family name.
 */
export const paidByTwo: Recogniser = (asked) => {
  const { context, line, pessoaId } = asked;
  if (pessoaId || namesSomebody(context, line.descricao)) return undefined;
  const alike = paidAlike(context, line);
  const family = familyIn(line.descricao, alike, ([first]) => first!.pessoaNome);
  const [before, ...others] = family.length ? family : alike;
  if (!before?.[0]!.pessoaId || others.length || !before.every((one) => wasOwedOnce(context, one))) return undefined;
  if (!family.length && before.some(({ source }) => source !== "TITULO")) return undefined;
  const twice = isTwice(asked, before, ": a mesma conta foi paga por outra pessoa");
  return family.length ? { ...twice, doubt: BY_FAMILY } : twice;
};

/** How long people think about what they were offered. */
const OFFER_DAYS = 60;

/** Whoever owes nothing now pays ahead: at least a month of his contract, or the deposit for what he was offered. */
export const paidAhead: Recogniser = (asked) => {
  const { context, line, sender, paid } = asked;
  const names = maybeIn(context, sender);
  const isOffered = ({ situacao, createdAt, valorTotal }: PedidoJson) =>
    situacao === "PENDENTE" && dayNumber(line.data) - dayNumber(createdAt) <= OFFER_DAYS && toCents(valorTotal) >= paid;
  const all = names.length ? orders(context).list({ match: { tipo: [CONTRACT, "orc"], "pessoa.nome": names } }) : [];
  return all
    .filter(
      (one) =>
        one.pessoa?.id && (one.tipo === CONTRACT ? isRunning(one) && toCents(one.valorTotal) <= paid : isOffered(one)),
    )
    .map((one) => {
      const { id, nome } = one.pessoa!;
      const ahead = one.tipo === CONTRACT && monthsAhead(asked, id!, paid);
      if (ahead) return { ...ahead, question: `${nome} não deve nada agora. ${ahead.text}` };
      const why = one.tipo === CONTRACT ? "continua" : "ainda não é uma venda";
      return {
        question:
          `${nome} não deve nada agora, e ${documentLabel(one)} ${why}.` +
          ` ${asked.money()} foram pagos adiantado, e ficam como crédito do cliente.`,
        about: [one.id],
        agree: () => asked.match({ contaId: letterFor(context, id!, line.valor!, "Pago adiantado") }),
      };
    });
};
