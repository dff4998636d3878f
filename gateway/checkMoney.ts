/**
 * Adds up again everything that money has done in a company: accounts, titles, letters, cashback, tills, statements and
 * cards must tell the same. For tests, and by hand for the data of a system: `node gateway/checkMoney.ts <folder>`.
 */
import { cpSync, existsSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { ExtratoLancamentoSchema } from "#schema/conciliacao/conciliacao_pb.js";
import { CashbackSchema } from "#schema/contacashback/conta_cashback_pb.js";
import { ContasSchema, type ContasJson, type PagamentoJson } from "#schema/contas/contas_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import { FechamentoCaixaSchema } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { AcertoSchema, VendaCartaoSchema } from "#schema/vendacartao/venda_cartao_pb.js";
import { formataDinheiro } from "../src/core/format/numbers.ts";
import { exchange, isForeign } from "../src/core/money/currencies.ts";
import { fromCents, toCents, type Cents } from "../src/core/money/money.ts";
import { paidCents, paidCharges } from "../src/modules/orders/shared/totals.ts";
import { Context } from "./core/context.ts";
import { Store } from "./core/store.ts";
import { earnings } from "./modules/cash/earnings.ts";
import { isCustomersMoney } from "./modules/cash/letterEntries.ts";
import { notedCents } from "./modules/orders/shared/notedSales.ts";
import { COMMISSION, commissionsOf, earnsIn, givenWith, payablesOf } from "./modules/orders/shared/commissions.ts";
import { isStanding } from "./modules/cash/shared/movements.ts";
import { movementsOfLine } from "./modules/cash/shared/statementLines.ts";
import { unsettledBy } from "./modules/nfe/shared/noteDebts.ts";
import { isBooked, isReturn, settled } from "./modules/titles/shared/debt.ts";
import { debtsFor, priceOf, refundedBy, refundFor } from "./modules/policies/shared/returns.ts";
import { successorId } from "./modules/titles/shared/successors.ts";
import { paidWith, outstandingBalance } from "./modules/titles/shared/titles.ts";

/**
 * Takes whole cents, as the checks reckon in them; amounts become decimal again just for the text
 * of a fault.
 */
const money = (cents: Cents) => formataDinheiro(fromCents(cents));
/**
 * Turns each amount into cents before adding, so that sums can be compared exactly: 0.10 and 0.20
 * give 10 + 20 = 30, without the rounding rest of decimal fractions.
 */
const total = <T>(list: Iterable<T>, amountOf: (item: T) => number | undefined): Cents =>
  [...list].reduce((sum, item) => sum + toCents(amountOf(item)), 0);

/** Differences between the sums, as sentences; empty if all is well. */
export function moneyFaults(context: Context): string[] {
  // The helpers below and the checks that receive them write into this one list, so a fault does
  // not stop the checks after it.
  const faults: string[] = [];
  const same = (what: string, found: Cents, expected: Cents) =>
    void (found !== expected && faults.push(`${what}: ${money(found)} instead of ${money(expected)}`));
  // For conditions that are not a comparison of two sums; the sentence is noted when the condition
  // fails.
  const demand = (isWell: boolean, fault: string) => void (isWell || faults.push(fault));

  // Loaded whole and kept by id, because titles, reversals, statement lines and settlements below
  // look movements up again and again.
  const movements = new Map(
    context
      .records(MovimentoCaixaSchema)
      .list()
      .map((movement) => [movement.id!, movement]),
  );
  const titles = new Map(
    context
      .records(ContasSchema)
      .list()
      .map((title) => [title.id!, title]),
  );
  // Keys join the kind of origin and its id, such as "PEDIDO:17" or "DEVOLUCAO:17", so equal ids
  // of different kinds stay apart. The later checks build the same keys to find the money of a
  // closing, sale or return.
  const byOrigin = Map.groupBy(movements.values(), ({ source, sourceId }) => `${source}:${sourceId}`);
  // A movement that is not found counts as not standing.
  const standing = (movement?: MovimentoCaixaJson) => Boolean(movement && isStanding(movement));

  for (const { id, valor, reversesId, reversedById, operacao, descricao } of movements.values()) {
    const name = `Movement ${id} (${descricao})`;
    // Credits ("c") must be above zero and other kinds must not be: 50.00 with "c" is right,
    // -50.00 or 0.00 with "c" is a fault.
    demand(toCents(valor) > 0 === (operacao === "c"), `${name}: its sign and its kind differ`);
    // A reversal is a movement of its own, linked from both sides. Each side is checked here,
    // since either link could be missing alone; the amounts must cancel out, as 50.00 and -50.00
    // do.
    if (reversesId) {
      demand(movements.get(reversesId)?.reversedById === id, `${name}: takes back a movement that does not know of it`);
      same(`${name} takes back`, toCents(valor), -toCents(movements.get(reversesId)?.valor));
    }
    if (reversedById)
      demand(movements.get(reversedById)?.reversesId === id, `${name}: was taken back by a movement that is not there`);
  }
  // What leaves one account must reach another, so the movements of one transfer or till closing
  // add up to zero: -200.00 and 200.00.
  for (const [origin, own] of byOrigin) {
    if (origin.startsWith("TRANSFERENCIA:") || origin.startsWith("FECHAMENTO:"))
      same(
        `Transfer ${origin}`,
        total(own, ({ valor }) => valor),
        0,
      );
  }

  // Which letter paid which payment, by payment id. The loop over the titles fills it and
  // checkCredit reads it, so that call must come after the loop. Inside this function the name
  // hides the imported paidWith.
  const paidWith = new Map<string, string>();
  // The successor ids of titles that are not cancelled. A title that the system settled must find
  // its invoice among them.
  const standingFor = new Set([...titles.values()].filter(({ situacao }) => situacao !== "CANCELADO").map(successorId));
  for (const title of titles.values()) {
    const name = `Title ${title.numero} (${title.descricao})`;
    const payments = title.pagamentos ?? [];
    // Works out anew what is open and which state follows, to compare both with what the title has
    // stored.
    const now = settled(title);
    // Payments that are not booked don't count: with 60.00 and 40.00 booked and 10.00 not, the
    // stored total must be 100.00.
    same(
      `${name}, paid`,
      toCents(title.totalPago),
      total(payments.filter(isBooked), ({ valor }) => valor),
    );
    same(`${name}, open`, toCents(title.valorAberto), toCents(now.valorAberto));
    demand(title.situacao === now.situacao, `${name}: is ${title.situacao} and should be ${now.situacao}`);
    // Titles that the system itself settled are excused, as another title stands for them; that
    // one is checked at the end of this loop.
    demand(
      title.situacao !== "QUITADO" || title.baixadoSistema || payments.some(isBooked),
      `${name}: settled without a payment`,
    );
    for (const payment of payments) {
      const movement = movements.get(payment.movimentoCaixaId ?? "");
      // Must come before the next line, which skips payments without a movement: a payment by
      // letter can be one of them and still has to be found in its letter.
      if (payment.cartaCreditoId) paidWith.set(payment.id!, payment.cartaCreditoId);
      if (!payment.movimentoCaixaId) continue;
      // Both must agree: a booked payment needs a standing movement, and one that is not booked
      // needs a movement that was taken back. A booked payment that names an unknown movement
      // fails too.
      demand(
        standing(movement) === isBooked(payment),
        `${name}: payment ${payment.id} is ${payment.situacao}, its movement is ${movement?.reversedById ? "taken back" : "booked"}`,
      );
      // The payment's own rate goes before that of the title; a rate of zero counts as none.
      const rate = payment.cotacaoMoeda || title.cotacaoMoeda;
      const rateOf = (currency?: string) => (isForeign(currency) ? Number(rate) : 1);
      // Asks just whether both sides are foreign or both are not. An amount is exchanged when one
      // side is foreign and the other is home money, whose rate is 1.
      const isSame = isForeign(title.tipoMoeda) === isForeign(movement?.caixaTipoMoeda);
      const cents = toCents(payment.valor);
      const amount = isSame ? cents : exchange(cents, rateOf(title.tipoMoeda), rateOf(movement?.caixaTipoMoeda));
      // Payments carry no sign, movements do: 80.00 paid on a title of type "pag" must stand as
      // -80.00 in the account, 80.00 received as 80.00.
      same(
        `${name}, movement of payment ${payment.id}`,
        toCents(movement?.valor),
        amount * (title.tipo === "pag" ? -1 : 1),
      );
    }
    // Such a title was not paid itself, its invoice took its place. If no title that still stands
    // has that invoice's id, the debt has vanished.
    if (title.baixadoSistema && title.situacao === "QUITADO")
      demand(standingFor.has(title.faturaId ?? ""), `${name}: its invoice is gone`);
  }
  // The way back from movement to payment. The loop above starts from payments and can't see a
  // movement whose title was removed or whose payment no longer names it.
  for (const { id, source, sourceId = "", descricao } of [...movements.values()].filter(
    (movement) => movement.source === "TITULO" && standing(movement),
  )) {
    demand(
      Boolean(
        titles.get(sourceId)?.pagamentos?.some((payment) => payment.movimentoCaixaId === id && isBooked(payment)),
      ),
      `Movement ${id} (${descricao}) of ${source}: no payment stands for it`,
    );
  }

  // People without a stored debt are passed over, but a stored zero is compared like any other
  // sum.
  for (const person of context.records(PersonSchema).iterate()) {
    if (person.cliente?.saldoDevedor !== undefined)
      same(
        `Debt of ${person.name}`,
        toCents(person.cliente.saldoDevedor),
        toCents(outstandingBalance(context, person.id!)),
      );
  }
  // These checks report through the two helpers into the same list. Only the order after the title
  // loop matters, since paidWith is complete from here on.
  checkCredit(context, same, demand, paidWith);
  checkTills(context, same, demand, byOrigin);
  checkReturns(context, same, demand, byOrigin);
  checkNotes(context, same);
  checkCounterparts(context, same, demand, movements, titles);
  // The last two gather their own lists and read the records anew, so they can also be called
  // alone.
  return [...faults, ...commissionFaults(context), ...earningFaults(context)];
}

/**
 * Notes a fault when the sums differ; the order of the arguments decides which one the sentence
 * calls wrong.
 */
type Same = (what: string, found: Cents, expected: Cents) => void;
/**
 * Notes the sentence when the condition does not hold.
 */
type Demand = (isWell: boolean, fault: string) => void;

/**
 * Checks letters and cashback: what is left must follow from what was given and used, and every
 * payment by letter must stand in the history of that letter.
 */
function checkCredit(context: Context, same: Same, demand: Demand, paidWith: ReadonlyMap<string, string>): void {
  const letters = new Map(
    context
      .records(CartaCreditoSchema)
      .list()
      .map((letter) => [letter.id!, letter]),
  );
  for (const { numero, valor, saldo, situacao, historico = [] } of letters.values()) {
    // Adds up the uses in the history: a letter of 500.00 with uses of 120.00 and 80.00 must have
    // 300.00 left.
    const used = total(historico, ({ valorUtilizado }) => valorUtilizado);
    demand(toCents(saldo) >= 0, `Letter ${numero}: more was spent than it held`);
    // A cancelled letter need not keep the balance that its history gives, but it was still
    // checked above for a balance below zero.
    if (situacao === "CANCELADA") continue;
    same(`Letter ${numero}`, toCents(saldo), toCents(valor) - used);
    // Each entry notes what was left after it, so the last must agree with the letter. Without a
    // history the balance is compared with itself and passes.
    same(`Letter ${numero}, last entry`, toCents(historico.at(-1)?.saldoRestante ?? saldo), toCents(saldo));
  }
  // A payment can outlive its letter, so deleted letters are searched as well; otherwise such
  // payments would be reported.
  const deleted = new Map(
    context
      .records(CartaCreditoSchema)
      .hidden()
      .map(({ id, data }) => [id, data]),
  );
  // The entry in a letter's history has the id of the payment that made it, which is how the two
  // find each other.
  for (const [payment, letter] of paidWith)
    demand(
      Boolean((letters.get(letter) ?? deleted.get(letter))?.historico?.some(({ id }) => id === payment)),
      `Payment ${payment}: its letter does not know of it`,
    );
  for (const { personName, credits = [], usages = [] } of context.records(CashbackSchema).iterate()) {
    for (const { value, balance, status } of credits)
      demand(
        toCents(balance) >= 0 && toCents(balance) <= toCents(value),
        `Cashback of ${personName}: a credit of ${value} has ${balance} left (${status})`,
      );
    // Counts what left credits by use. Credits in other states are left out, since their balance
    // may have gone without a use. Of 20.00 with 5.00 taken back and 3.00 left, 12.00 were used,
    // so the usages must come to at least 12.00.
    const gone = credits
      .filter(({ status }) => status === "ATIVO" || status === "UTILIZADO")
      .reduce((sum, { value, balance, takenBack }) => sum + toCents(value) - toCents(takenBack) - toCents(balance), 0);
    demand(
      gone <= total(usages, ({ value }) => value),
      `Cashback of ${personName}: more left the credits than was used`,
    );
  }
}

/** What was given for a commission is what was earned, less at most what people have cancelled by hand. */
export function commissionFaults(context: Context): string[] {
  // Has a list of its own, as it is exported and needs nothing from moneyFaults but the context.
  const faults: string[] = [];
  // Starts from the titles that commissions made, and takes each sale once, however many titles it
  // has. Sales without such a title are not looked at.
  const sales = new Set(
    Array.from(
      context.records(ContasSchema).parts(["origemId"], { match: { origem: COMMISSION } }),
      (title) => title.origemId!,
    ),
  );
  for (const id of sales) {
    // Where the sale is no longer found, an empty one takes its place, so that commission titles
    // left behind are still compared.
    const order = context.records(PedidoSchema).find(id) ?? {};
    const earned = commissionsOf(order, earnsIn(context));
    for (const { kind, personId, standing, waived } of payablesOf(context, id)) {
      // Someone who has titles but is not among the earners should have got nothing, hence zero.
      const wanted = earned.find((one) => one.kind === kind && one.personId === personId)?.cents ?? 0;
      const given = standing.reduce((sum, title) => sum + givenWith(context, title), 0);
      // Two limits: no more than was earned may be given, and what is lacking must have been
      // waived. Of 100.00 earned, 70.00 given and 30.00 waived is right; with 20.00 waived, or
      // with 110.00 given, it is a fault.
      if (given > wanted || given + waived < wanted)
        faults.push(
          `Commission of ${personId} for ${kind} of sale ${order.numero}: ${money(given)} instead of ${money(wanted)}`,
        );
    }
  }
  return faults;
}

/**
 * Checks till closings against their movements, and that cancelled sales have left no money
 * behind.
 */
function checkTills(
  context: Context,
  same: Same,
  demand: Demand,
  byOrigin: ReadonlyMap<string, MovimentoCaixaJson[]>,
): void {
  for (const { id, numero, situacao, sangria, apurado, informado, diferenca, apuracoes = [] } of context
    .records(FechamentoCaixaSchema)
    .iterate()) {
    // The movements of a closing cancel out, so their full sum would be zero. The positive side
    // alone tells how much was withdrawn: 300.00 of the pair -300.00 and 300.00.
    const withdrawn = (byOrigin.get(`FECHAMENTO:${id}`) ?? []).filter(({ valor }) => toCents(valor) > 0);
    same(
      `Closing ${numero}, withdrawn`,
      total(withdrawn, ({ valor }) => valor),
      toCents(sangria),
    );
    // Counted less expected, so a shortage is negative: 480.00 counted where 500.00 should be
    // gives -20.00.
    same(`Closing ${numero}, difference`, toCents(diferenca), toCents(informado) - toCents(apurado));
    same(
      `Closing ${numero}, counted`,
      toCents(informado),
      total(apuracoes, (entry) => entry.informado),
    );
    // Money may leave the till only with an accepted closing; one without withdrawals may be in
    // any state.
    demand(
      situacao === "ACEITO" || !withdrawn.length,
      `Closing ${numero}: money left the till, but nobody accepted it`,
    );
  }
  // The movements stay when a sale is cancelled, and the refund is added: 150.00 and -150.00 must
  // come to zero.
  for (const order of context.records(PedidoSchema).iterate({ match: { situacao: "CANCELADO" } })) {
    same(
      `Cancelled sale ${order.numero}`,
      total(byOrigin.get(`PEDIDO:${order.id}`) ?? [], ({ valor }) => valor),
      0,
    );
  }
}

/** What valid notes change in what a customer owes stands in his sale, in titles of its own, or in a letter. */
function checkNotes(context: Context, same: Same): void {
  // One of these fields is enough for a sale to be looked at; sales without them have no notes to
  // settle.
  const noted = ["nfeId", "nfseId", "valorNotas"].map((fieldName) => ({ fieldName, operator: "NOT_NULL" }) as const);
  const match = { situacao: ["PENDENTE", "FECHADO"] };
  for (const order of context.records(PedidoSchema).iterate({ match, orConditions: noted })) {
    const unsettled = unsettledBy(context, order);
    // Somebody without a record has no letter for what he has paid too much.
    if (unsettled > 0 || order.pessoa?.id) same(`Sale ${order.numero}, unsettled by its notes`, unsettled, 0);
  }
}

/** How much of a sale's debts was cancelled, lowered or deleted since a moment. */
function waivedSince(context: Context, order: PedidoJson, moment = ""): Cents {
  // Compares each debt as it stood at that moment with what it is worth now, and adds up what was
  // lost.
  const titles = context.records(ContasSchema);
  // A cancelled title is worth nothing, whatever its amount still says, so cancelling counts as
  // waiving the whole.
  const worth = ({ situacao, valor }: ContasJson = {}) => (situacao === "CANCELADO" ? 0 : toCents(valor));
  const waived = (id = "", now = 0) => {
    // Takes the first version that is not later than the moment, which is the state at that time
    // as long as versions come newest first.
    const then = titles.versions(id).find(({ at }) => at <= moment)?.data as ContasJson | undefined;
    // A debt lowered from 100.00 to 60.00 gives 40.00. One raised to 130.00 gives zero, so it
    // can't hide what was waived elsewhere.
    return Math.max(0, worth(then) - now);
  };
  // Deleted titles are found through the customer. They have no worth now, so their whole value at
  // that moment counts.
  const deleted = titles.hidden({ match: { pessoaId: order.pessoa?.id } });
  return [
    ...debtsFor(context, order).map((title) => waived(title.id, worth(title))),
    ...deleted.map(({ id }) => waived(id)),
  ].reduce((sum, cents) => sum + cents, 0);
}

/** What came back is worth what came off debts, what was given back, and what was waived or nobody has asked for yet. */
function checkReturns(
  context: Context,
  same: Same,
  demand: Demand,
  byOrigin: ReadonlyMap<string, MovimentoCaixaJson[]>,
): void {
  for (const record of context.records(DevolucaoSchema).iterate()) {
    const { id, numero, situacao, vendaId = "", valorImpostos, valorDinheiro } = record;
    const isFinished = situacao === "FINALIZADA";
    const name = `Return ${numero}`;
    // Money given back leaves the account and is negative, hence the turned sign in the
    // comparison. An unfinished return must not have moved any.
    const moved = total(byOrigin.get(`DEVOLUCAO:${id}`) ?? [], ({ valor }) => valor);
    same(`${name}, money`, -moved, isFinished ? toCents(valorDinheiro) : 0);
    // A return without a sale that can be found has no debts to compare, so it ends with the check
    // of its money.
    const order = vendaId ? context.records(PedidoSchema).find(vendaId) : undefined;
    if (!order) continue;
    const { debts, money: paid, letter } = refundedBy(context, order, record);
    // Until it is finished, a return must leave the customer's debts as they are; the limits below
    // apply to finished ones.
    if (!isFinished) {
      same(`${name}, taken off debts`, debts, 0);
      continue;
    }
    // What the return may give, reckoned from the records as they are now. The second part is
    // added only where money or a letter was given.
    const { owed, whole } = refundFor(context, record);
    const given = debts + paid + letter;
    const today = paid || letter ? owed + whole : owed;
    // What he was let off afterwards had been his debt on the day of the return.
    const waived = given > today ? waivedSince(context, order, record.dataHoraFinalizacao) : 0;
    // Sets an upper limit, as giving less is no fault. With 120.00 given, 100.00 due today and
    // 20.00 waived since, it passes; with 10.00 waived it reports 120.00 instead of 110.00.
    same(`${name}, given`, given, Math.min(given, today + waived));
    // Holds whatever was waived: the goods' price and the taxes are the most that a return can
    // give.
    demand(given <= toCents(priceOf(record)) + toCents(valorImpostos), `${name}: more was given back than it is worth`);
  }
}

/**
 * Checks movements against what the bank and the card companies say: statement lines first, then
 * card settlements, then the titles that settled card sales leave.
 */
function checkCounterparts(
  context: Context,
  same: Same,
  demand: Demand,
  movements: ReadonlyMap<string, MovimentoCaixaJson>,
  titles: ReadonlyMap<string, ContasJson>,
): void {
  const matched = context.records(ExtratoLancamentoSchema).list({ match: { situacao: "CONCILIADO" } });
  // Notes for each movement the group of lines it belongs to; the key is the group's sorted
  // movement ids. Sorting makes lines that name the same movements in another order fall together.
  const owner = new Map<string, string>();
  // Lines and movements that belong together have equal sums.
  for (const [key, lines] of Map.groupBy(matched, (line) => movementsOfLine(line).toSorted().join())) {
    const name = `Statement line ${lines[0].id} (${lines[0].descricao})`;
    // Lines of a group share their movements, so the first one answers for all; adding them for
    // each line would count them twice.
    const ids = movementsOfLine(lines[0]);
    for (const id of ids) {
      // A movement may belong to one group only: if one line names m1 and another m1 and m2, m1
      // would prove two different sums.
      demand((owner.get(id) ?? key) === key, `${name}: another line has the same movement`);
      owner.set(id, key);
    }
    same(
      name,
      total(ids, (id) => movements.get(id)?.valor),
      total(lines, ({ valor }) => valor),
    );
  }
  // Needs the finished map from above, since it asks whether the reversal of a matched movement
  // has a statement line as well.
  for (const id of owner.keys()) {
    // An unknown movement gets a reversal id that no movement has, so the check below reports it
    // as gone.
    const { reversedById, sourceId = "", sourceKey } = movements.get(id) ?? { reversedById: "?" };
    // Money that came and went back has a line for each way; a refund of what was paid online comes to the bank later.
    const paid = context
      .records(PedidoSchema)
      .find(sourceId)
      ?.pagamentos?.find(({ id: own }) => sourceKey === `PEDIDO:${own}`);
    // If the reversal was itself taken back, the money stands again and no second line is needed.
    const isBack = reversedById && !movements.get(reversedById)?.reversedById && !paid?.pagamentoOnlineId;
    demand(!isBack || owner.has(reversedById), `Statement line of movement ${id}: its movement is gone`);
  }
  const settlements = new Map(
    context
      .records(AcertoSchema)
      .list()
      .map((settlement) => [settlement.id!, settlement]),
  );
  for (const { id, numero, desfeito, movimentoIds = [] } of [...settlements.values()].map((settlement) => ({
    numero: settlement.valor,
    ...settlement,
  }))) {
    // Movements of the settlement that were not taken back.
    const open = movimentoIds.filter((movement) => !movements.get(movement)?.reversedById);
    // It is all or nothing: an undone settlement must have every movement taken back, a valid one
    // none. With one of three taken back, either kind is at fault.
    demand(
      desfeito ? !open.length : open.length === movimentoIds.length,
      `Card settlement ${id} of ${numero}: ${desfeito ? "undone, but its money still stands" : "its money was taken back"}`,
    );
  }
  const owed = [...titles.values()].filter(({ origem, situacao }) => origem === "CARTAO" && situacao !== "CANCELADO");
  // Cuts a number off the end of the origin, so that parts such as s9-1 and s9-2 are both counted
  // for card sale s9.
  const bySale = Map.groupBy(owed, ({ origemId = "" }) => origemId.replace(/-\d+$/, ""));
  for (const { id = "", nsu, situacao, acertoId = "", valorLiquido } of context.records(VendaCartaoSchema).iterate()) {
    const isSettled = situacao === "SITUACAO_ACERTADA";
    // The state of the sale and its settlement must agree both ways: settled needs a settlement
    // that exists and was not undone, and any other state must not have one.
    demand(
      isSettled === Boolean(settlements.get(acertoId) && !settlements.get(acertoId)!.desfeito),
      `Card sale ${nsu}: ${situacao}, which its settlement does not say`,
    );
    // The parts together must give the net amount: 48.50 and 48.50 for 97.00. A settled sale
    // without titles has nothing to compare.
    if (isSettled && bySale.has(id))
      same(
        `Card sale ${nsu}, owed`,
        total(bySale.get(id)!, ({ valor }) => valor),
        toCents(valorLiquido),
      );
    if (!isSettled) demand(!bySale.has(id), `Card sale ${nsu}: not settled, but owed`);
  }
}

/** What was earned and what came in differ by what is still open, at any moment. */
export function earningFaults(context: Context): string[] {
  const movements = context.records(MovimentoCaixaSchema);
  // The same reckoning in two ways: by what was earned, or with isCash by what came in. Amounts
  // are added as they are, as they are already in cents.
  const result = (isCash: boolean) => {
    // A span wide enough for every record, since a shorter one would also split debts from their
    // payments. Only home money is reckoned.
    const ever = { start: new Date(0), end: new Date("2200-01-01"), currency: "BRL" };
    return [...earnings(context, { ...ever, isCash })].reduce((sum, { amount }) => sum + amount, 0);
  };
  // The difference to expect, built up from the records below: plus for what was earned but has
  // not come in, minus for what came in but was not earned.
  let open = 0;
  for (const { tipo, tipoMoeda, situacao, valorAberto, pagamentos = [] } of context.records(ContasSchema).iterate()) {
    const sign = tipo === "pag" ? -1 : 1;
    // Of 100.00 earned with 40.00 paid, 60.00 is open, which is just the difference between the
    // two results. What the company owes counts the other way.
    if (!isForeign(tipoMoeda) && situacao === "PENDENTE") open += sign * toCents(valorAberto);
    for (const payment of pagamentos.filter(isBooked)) {
      // A booked payment normally closes its part of the gap. The cases below are those where debt
      // and money don't meet in home currency: a foreign debt paid in home money brings money
      // without earnings here, a home debt paid abroad the reverse. Returns and store credit
      // without a movement are left out.
      const movement = movements.find(payment.movimentoCaixaId ?? "");
      const isAbroad = isForeign(movement?.tipoMoeda);
      // Money that came in another currency than the debt, or by a way that no account of the company sees.
      if (isForeign(tipoMoeda)) open -= movement && !isAbroad ? toCents(movement.valor) : 0;
      else if (isAbroad || (!movement && !isReturn(payment) && !isStoreCredit(context, payment)))
        open += sign * toCents(payment.valor);
    }
  }
  // Money a customer has left with the company came in without being earned: 200.00 still on such
  // a letter makes the difference 200.00 smaller.
  for (const letter of context.records(CartaCreditoSchema).iterate())
    if (isCustomersMoney(context, letter)) open -= toCents(letter.saldo);
  // A pending sale with a note counts as earned to the extent noted, though it may not be paid.
  // Charges are taken out of the payments: 300.00 noted and 110.00 paid with 10.00 of charges
  // leave 200.00 open. Paying more than was noted never lowers the sum.
  const noted = { fieldName: "notaEm", operator: "NOT_NULL" } as const;
  for (const order of context.records(PedidoSchema).iterate({ match: { situacao: "PENDENTE" }, conditions: [noted] }))
    open += Math.max(0, notedCents(order) - paidCents(order) + paidCharges(order));
  const found = result(false) - result(true);
  return found === open ? [] : [`Earned, less what came in: ${money(found)} instead of ${money(open)}`];
}

/**
 * Payment by letter or from the cashback wallet brings no new money, so a missing movement is no
 * gap there.
 */
const isStoreCredit = (context: Context, payment: PagamentoJson) =>
  Boolean(payment.cartaCreditoId || paidWith(context, payment)?.usarCarteiraCashback);

/** Copies the data first, since a running system locks its file; anew when it has written meanwhile. */
function checkFolder(folder: string): number {
  // A new folder for each run, so two runs at once don't write over each other's copy.
  const copy = mkdtempSync(join(tmpdir(), "orbiva-money-"));
  // The second file holds what the database has written but not yet moved into the first; without
  // it the newest records would be missing.
  const files = ["orbiva.db", "orbiva.db-wal"].filter((name) => existsSync(join(folder, name)));
  // Joins the times of the last writes into one text, so that a change in either file shows.
  const written = () => files.map((name) => statSync(join(folder, name)).mtimeMs).join();
  let before: string;
  // The times are read before copying and again after it. If they differ, the two copies may not
  // belong together and are made again, for as long as the system keeps writing.
  do {
    before = written();
    for (const name of files) cpSync(join(folder, name), join(copy, name));
  } while (written() !== before);
  const store = new Store(copy);
  let count = 0;
  // The list of companies belongs to the installation and needs no company in the context; their
  // own records do, so each gets a context of its own.
  for (const { id: orgId = "", name } of new Context(store).orgs.list()) {
    const faults = moneyFaults(new Context(store, { orgId }));
    for (const fault of faults) console.log(`${name}: ${fault}`);
    count += faults.length;
  }
  // Closed before its folder is removed, since some systems don't delete files that are open.
  store.close();
  rmSync(copy, { recursive: true });
  console.log(count ? `${count} faults` : "All money adds up.");
  return count;
}

// Runs only when started by hand; a test that imports moneyFaults sets nothing off. Setting the
// exit code instead of leaving at once lets the output finish, and 1 tells a script that there
// were faults.
if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href)
  process.exitCode = checkFolder(process.argv[2]!) ? 1 : 0;
