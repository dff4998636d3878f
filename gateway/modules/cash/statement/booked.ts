/** Money of a bank line that is booked already. */
import type { ExtratoLancamentoJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isSameCurrency } from "../../../../src/core/money/currencies.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { fromCents, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { neutralSources } from "../../../../src/modules/cash/shared/movementSources.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { COMMISSION } from "../../orders/shared/commissions.ts";
import { around } from "../shared/balances.ts";
import { BANK_FEES, TILL_SURPLUS } from "../shared/standardChart.ts";
import { lines, linesOf, movementsOfLine, withoutLines } from "../shared/statementLines.ts";
import { accountCalled } from "../shared/usualPlaces.ts";
import { AS_NEW, type Asked, listed, onDay, type Recogniser, type SameMoney } from "./asked.ts";
import { ofMonthsOver } from "./bills.ts";
import { countedAt, mayStand, standingAround } from "./counterparts.ts";
import { idOf, owedIn } from "./invoices.ts";
import { match } from "./matching.ts";
import { moveFor } from "./moved.ts";
import { matchWithRest } from "./paying.ts";
import { namesSomebody, ofSender } from "./people.ts";
import { isNamedIn, isPayerIn, isSameNameIn, sendersAmong } from "./names.ts";
import { AGAIN_DAYS, dayNumber, isLessFee, NEAR, TWIN_DAYS, WIDE } from "./reach.ts";
import { groupsWith, openAround, openBeside } from "./groupsAround.ts";
import { movedHere } from "./takingBack.ts";

/** Finds a movement typed for the same payment, in this account or another one. */
function twinOf({ context, line, account, payers, sender }: Asked): MovimentoCaixaJson | undefined {
  const { id: lineId, caixaId, valor, data = "" } = line;
  const found = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { valor },
      conditions: around([data], TWIN_DAYS, WIDE.movement),
      orderBy: [{ fieldName: "createdAt" }],
    })
    .filter(
      (one) =>
        dayNumber(one.source === "ACERTO" ? countedAt(context, one) : one.createdAt) - dayNumber(data) <= TWIN_DAYS,
    );
  /** Whether the movement is or was matched with another line. */
  const isTaken = (movement: MovimentoCaixaJson) =>
    [...lines(context).list({ match: { movimentoCaixaId: movement.id } }), ...linesOf(context, movement)].some(
      ({ id }) => id !== lineId,
    );
  const isSender = sendersAmong(payers)(sender);
  const open = found.filter((movement) => {
    const { sourceKey, pessoaNome, aReceber } = movement;
    // For what was put on credit a title stands, which this money may pay.
    if (aReceber || !isSender(pessoaNome)) return false;
    // Leave out reversed movements, and those that earlier matches of this line have booked.
    return mayStand(context, movement) && !sourceKey?.includes(`extrato-${lineId}`) && !isTaken(movement);
  });
  return (
    open.find(({ caixa }) => caixa === caixaId) ??
    open.find((movement) => mayBeHere(context, movement, account.tipoMoeda))
  );
}

/** Whether a movement of another account can be money of this currency that has come to the statement's account. */
export const mayBeHere = (context: Context, movement: MovimentoCaixaJson, currency?: string): boolean =>
  !neutralSources.includes(movement.source ?? "") &&
  movement.tipoPagamento !== "DINHEIRO" &&
  isSameCurrency(movement.caixaTipoMoeda, currency) &&
  !movedHere(context, movement.id!).length;

/** Transfers a movement typed in another account to the statement's account, and answers the one there. */
export const bringHere = (
  context: Context,
  line: ExtratoLancamentoJson,
  twin: MovimentoCaixaJson,
  place: Pick<MovimentoCaixaJson, "turnoId"> = {},
): MovimentoCaixaJson =>
  moveFor(context, line, twin.caixa, {
    ...{ tipoPagamento: twin.tipoPagamento, sourceId: twin.id!, key: newId(), ...place },
    descricao: `Está em outra conta: ${twin.descricao}`.slice(0, 200),
  }).here;

/**
 * Whether the bank's line of a payment that was taken back has been launched as new money: of a deposit whose sale was cancelled before the bank's
 * file was read, what it had brought goes back now, and not what was taken back already. Other payments of that amount have nothing to do with it.
 */
function cameAnew(context: Context, { caixaId, valor = 0 }: ExtratoLancamentoJson, back: MovimentoCaixaJson): boolean {
  const movements = context.records(MovimentoCaixaSchema);
  const { createdAt } = movements.find(back.reversesId ?? "") ?? back;
  return lines(context)
    .list({
      match: { caixaId, valor: -valor, situacao: "CONCILIADO" },
      conditions: around([createdAt!], NEAR.movement, NEAR.movement, "data"),
    })
    .some(
      (one) =>
        isNamedIn(one.descricao, back.pessoaNome) &&
        movementsOfLine(one).some((id) => movements.find(id)?.sourceKey?.includes(one.id!)),
    );
}

/** What was given back to whom the line names, though the bank has told nothing near of how it had come; and then how it had. */
function givenBack(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson | undefined {
  const { caixaId, valor, data = "" } = line;
  return context
    .records(MovimentoCaixaSchema)
    .list({ match: { caixa: caixaId, valor }, conditions: around([data], AGAIN_DAYS) })
    .find(
      (movement) =>
        // What a line had brought by mistake was never there.
        movement.source !== "EXTRATO" &&
        (movement.reversedById ? mayStand(context, movement) : movement.reversesId) &&
        isNamedIn(line.descricao, movement.pessoaNome) &&
        !linesOf(context, movement).length &&
        (mayStand(context, movement) || !cameAnew(context, line, movement)),
    );
}

/**
 * What is booked in the account, has no line yet and may be this one: of its amount some days away, or else of its sender. He may have sent it with
 * something else, or the bank has kept a fee.
 */
function bookedAround(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] {
  const { valor = 0 } = line;
  const near = standingAround(context, line, {}, NEAR.movement).filter((one) => one.valor! > 0 === valor > 0);
  const [equal, others] = [true, false].map((isEqual) => near.filter((one) => (one.valor === valor) === isEqual));
  const likely = [...equal!, ...others!, ...standingAround(context, line, { valor }, AGAIN_DAYS, -NEAR.movement)];
  return withoutLines(context, [
    ...ofSender(context, line, likely, ({ pessoaNome }) => pessoaNome),
    ...equal!.filter((one) => !one.pessoaNome && mayStand(context, one)),
  ]);
}

/** What was entered for one person on one day, such as commissions that were paid together, if the line's money is enough for all of it. */
function enteredTogether({ context, line, paid }: Asked, all: readonly MovimentoCaixaJson[]): MovimentoCaixaJson[] {
  const [first] = all;
  const elsewhere = openBeside(context, line).map(({ valor }) => valor);
  const own = all.filter(
    (one) =>
      one === first ||
      (one.pessoaNome &&
        one.pessoaNome === first!.pessoaNome &&
        dayOf(one.createdAt!) === dayOf(first!.createdAt!) &&
        mayStand(context, one) &&
        !elsewhere.includes(one.valor)),
  );
  return centsOf(own) < paid ? own : all.slice(0, 1);
}

const centsOf = (movements: readonly MovimentoCaixaJson[]) =>
  Math.abs(toCents(sum(movements.map(({ valor }) => valor))));

/** Says where money is booked already. */
export const bookedIn = (asked: Asked, place = "", text = "", day?: string, cents = asked.paid): string =>
  `${asked.money(cents)} já estão em "${place}": ${text} (${day}).`;

/** Matches the line with a movement for just its money. */
export const standsFor = (asked: Asked, movement: MovimentoCaixaJson, person?: string): SameMoney => {
  const { id, caixa, caixaNome, descricao, createdAt } = movement;
  return {
    question: bookedIn(asked, caixaNome, descricao, [person, onDay(createdAt)].filter(Boolean).join(", ")),
    about: [id],
    agree() {
      const here = caixa === asked.line.caixaId ? movement : bringHere(asked.context, asked.line, movement);
      asked.match({ movimentoCaixaId: here.id });
    },
  };
};

/** A movement that was typed for this money, here or in another account. */
export const typedAlready: Recogniser = (asked) => {
  const twin = twinOf(asked);
  return twin && standsFor(asked, twin);
};

/** Several movements, or one together with other lines. */
export const inSum: Recogniser = (asked) => {
  const { context, line, account } = asked;
  const isOwn = ({ lancamentoId }: SugestaoJson) => lancamentoId === line.id;
  const group = groupsWith(context, line).find((one) => one.some(isOwn));
  const own = group?.find(isOwn);
  if (!own) return undefined;
  const ids = group!.flatMap(({ movimentoCaixaIds = [] }) => movimentoCaixaIds);
  // The sender's own payment may also have come with what he owes: somebody else's is of that amount by chance where all pay the same.
  const others = ids.filter((id) => {
    const { pessoaNome } = context.records(MovimentoCaixaSchema).get(id);
    return pessoaNome && !isPayerIn(line.descricao, pessoaNome);
  });
  return {
    question: bookedIn(asked, account.nome, own.descricao, onDay(own.data)),
    about: others.length ? others : ids,
    agree: () => match(context, ...group!),
  };
};

/**
 * Several movements of the line's sender in another account, such as a till: shares that were paid together, or what went back of a package of ten
 * sessions, less those that its customer has had.
 */
export const inSumElsewhere: Recogniser = (asked) => {
  const { context, line, account } = asked;
  const entered = context
    .records(MovimentoCaixaSchema)
    // Nearly all sales of a large shop are to nobody.
    .list({
      conditions: [...around([line.data!], TWIN_DAYS, TWIN_DAYS), { fieldName: "pessoaNome", operator: "NOT_NULL" }],
    })
    .filter(({ caixa, aReceber }) => caixa !== line.caixaId && !aReceber);
  const own = ofSender(context, line, entered, ({ pessoaNome }) => pessoaNome).filter(
    (one) => mayBeHere(context, one, account.tipoMoeda) && mayStand(context, one) && !linesOf(context, one).length,
  );
  const ofOne = [...Map.groupBy(own, ({ caixa, pessoaNome }) => `${caixa} ${pessoaNome}`).values()];
  const ofDays = ofOne.flatMap((all) => [...Map.groupBy(all, ({ createdAt }) => dayOf(createdAt!)).values()]);
  const all = [...ofDays, ...ofOne].find(
    (some) => some.length > 1 && toCents(sum(some.map(({ valor }) => valor))) === toCents(line.valor),
  );
  if (!all) return undefined;
  const texts = all.map(({ descricao, valor }) => `${descricao} (${asked.money(toCents(valor))})`);
  return {
    question: bookedIn(asked, all[0]!.caixaNome, listed(texts), onDay(all[0]!.createdAt)),
    about: all.map(({ id }) => id),
    agree() {
      const here = all.map((one) => bringHere(context, { ...line, valor: one.valor }, one).id!);
      asked.match({ movimentoCaixaIds: here });
    },
  };
};

/** People who send more than this beyond a price have made no mistake, and no till gives so much change. */
const MOST_CHANGE = 50_00;

/** Whether somebody sends so much where he has to pay this: he mistypes it, or sends a round amount and gets change in cash. */
const isSentFor = (price: Cents, sent: Cents): boolean =>
  isLessFee(price, sent) ||
  isLessFee(sent, price) ||
  (sent % 10_00 === 0 && sent > price && sent - price < MOST_CHANGE);

/** A Pix of the line's day that was entered with nearly this amount, and that no other line brings. */
export const sentOtherwise: Recogniser = (asked) => {
  const { context, line, account, isIncome, paid } = asked;
  if (!isIncome || !/pix/i.test(line.descricao ?? "")) return undefined;
  const waiting = new Set(openBeside(context, line).map(({ valor }) => valor));
  const isStrangers = !namesSomebody(context, asked.sender);
  const apart = ({ valor }: MovimentoCaixaJson) => Math.abs(toCents(valor) - paid);
  const [booked] = withoutLines(context, standingAround(context, line, { tipoPagamento: "PIX" }, 1, 1))
    .filter(
      (one) =>
        dayOf(one.createdAt!) === dayOf(line.data!) &&
        (isStrangers || !one.pessoaNome) &&
        isSentFor(toCents(one.valor), paid) &&
        !waiting.has(one.valor) &&
        mayStand(context, one),
    )
    .toSorted((one, other) => apart(one) - apart(other));
  if (!booked || !apart(booked)) return undefined;
  const there = toCents(booked.valor);
  const why = there < paid ? "a mais, por engano ou com troco em dinheiro" : "a menos, por engano";
  return {
    question: `${bookedIn(asked, account.nome, booked.descricao, onDay(booked.createdAt), there)} O cliente mandou ${asked.money(apart(booked))} ${why}.`,
    about: [booked.id],
    agree: () =>
      matchWithRest(context, line, [booked], [], {
        descricao: `Pix ${there < paid ? "a mais" : "a menos"}: ${booked.descricao}`.slice(0, 200),
        ...accountCalled(context, TILL_SURPLUS),
      }),
  };
};

/** What was given back already, or what had come before that. */
export const takenBack: Recogniser = (asked) => {
  const returned = givenBack(asked.context, asked.line);
  return returned && standsFor(asked, returned);
};

/** A movement of the line's sender that has waited for its line, also with another amount. */
export const waitingForLine: Recogniser = (asked) => {
  const { context, line, account, invoices, paid } = asked;
  const around = bookedAround(context, line);
  const [booked] = around;
  if (!booked) return undefined;
  const together = enteredTogether(asked, around);
  if (together.length > 1) return sentMore(asked, together);
  const there = Math.abs(toCents(booked.valor));
  const known = bookedIn(asked, account.nome, booked.descricao, onDay(booked.createdAt), there);
  // More than was booked for returned goods is their freight, and no bank's fee.
  const isRefundWithMore = booked.source === "DEVOLUCAO" && there < paid;
  if (!isRefundWithMore && isLessFee(toCents(booked.valor), toCents(line.valor))) {
    const kept =
      there === paid ? "" : ` A diferença de ${asked.money(Math.abs(there - paid))} fica como tarifa do banco.`;
    const fee = { descricao: `Tarifa: ${booked.descricao}`.slice(0, 200), ...accountCalled(context, BANK_FEES) };
    const withFee = {
      question: known + kept,
      about: [booked.id],
      agree: () => matchWithRest(context, line, [booked], [], fee),
    };
    // Whoever was sent more may have got his tips with it.
    return there < paid && booked.pessoaNome ? [withFee, sentMore(asked, [booked])] : withFee;
  }
  if (there < paid) return sentMore(asked, [booked]);
  // Who owes more pays that with a smaller amount.
  return invoices.length && !isLessFee(there, paid) ? undefined : sentLess(asked, known, booked);
};

/**
 * Money of just this amount that was booked for somebody else, if it alone waits for a line: relatives pay for each other. Where statements are read
 * once a month, many have one amount: those of the line's day are looked at first.
 */
export const bookedForOther: Recogniser = (asked) => {
  const { context, line } = asked;
  const { caixaId, valor, data = "" } = line;
  const booked = withoutLines(context, standingAround(context, line, { valor }, TWIN_DAYS)).filter((one) =>
    mayStand(context, one),
  );
  const open = lines(context).list({
    match: { caixaId, valor, situacao: "PENDENTE" },
    conditions: around([data], TWIN_DAYS, TWIN_DAYS, "data"),
  });
  const isThen = (moment = "") => dayOf(moment) === dayOf(data);
  for (const isNear of [isThen, () => true]) {
    const [own, ...others] = booked.filter(({ createdAt }) => isNear(createdAt));
    const isAlone = !others.length && open.filter((one) => isNear(one.data)).length < 2;
    if (own && isAlone) return standsFor(asked, own, own.pessoaNome);
  }
  return undefined;
};

/** The line that had brought so much of the same sender before anything was entered for it, such as a deposit, and was launched as new money. */
function launchedBefore({ context, line }: Asked, amount: Cents): ExtratoLancamentoJson | undefined {
  return standingAround(context, line, { valor: fromCents(amount), source: "EXTRATO" }, WIDE.movement, 1)
    .flatMap((one) => linesOf(context, one))
    .find((one) => toCents(one.valor) === amount && isSameNameIn(line.descricao ?? "", one.descricao ?? ""));
}

function sentLess(asked: Asked, known: string, { id, valor }: MovimentoCaixaJson): SameMoney {
  const { context, line, paid } = asked;
  const missing = Math.abs(toCents(valor)) - paid;
  const before = launchedBefore(asked, missing * Math.sign(toCents(valor)));
  if (before)
    return {
      question: `${known} Os outros ${asked.money(missing)} vieram em ${onDay(before.data)}, e deixam de contar como dinheiro novo.`,
      about: [id],
      agree() {
        lines(context).update(before.id!, { ...before, situacao: "PENDENTE" });
        match(context, ...[before, line].map((one) => ({ lancamentoId: one.id, movimentoCaixaIds: [id!] })));
      },
    };
  return {
    question: `${known} Esta linha tem ${asked.money(missing)} a menos.`,
    about: [id],
    agree() {
      throw invalid(
        "Se o resto vier em outra linha, concilie as duas juntas. Se não vier, corrija o valor do pagamento.",
      );
    },
  };
}

function sentMore(asked: Asked, booked: readonly MovimentoCaixaJson[]): SameMoney {
  const { context, line, account, paid } = asked;
  const [{ descricao, pessoaNome, createdAt }] = booked as [MovimentoCaixaJson];
  const text = booked.length > 1 ? `${booked.length} movimentos de ${pessoaNome}` : descricao;
  const more = paid - centsOf(booked);
  const open = ofMonthsOver(asked, asked.invoices);
  // Nobody is paid a part of his commissions: that is something else, such as his tips.
  const invoices = more < owedIn(open) ? open.filter(({ title }) => title?.origem !== COMMISSION) : open;
  const left = more - owedIn(invoices);
  const [first] = invoices;
  // What was entered by the next working day and has no line of its own came with this one: the rest pays what is due next, and not two debts.
  const isThen = ({ createdAt }: MovimentoCaixaJson) => {
    const days = dayNumber(createdAt) - dayNumber(line.data);
    return days >= 0 && days <= TWIN_DAYS;
  };
  const others = openAround(context, line).filter(({ id }) => id !== line.id);
  const hasLine = ({ valor, pessoaNome }: MovimentoCaixaJson) =>
    others.some((other) => other.valor === valor && isPayerIn(other.descricao, pessoaNome));
  const isTogether =
    booked.every((one) => isThen(one) && !hasLine(one)) &&
    invoices.some((_, place) => owedIn(invoices.slice(0, place + 1)) === more);
  const paying = first ? ` Os outros ${asked.money(more)} pagam o que está em aberto com ${first.name}` : "";
  const rest = left > 0 ? `${first ? ", e" : " Os outros"} ${asked.money(left)} ${AS_NEW}` : ".";
  return {
    // What nobody knows of is rather a relative's, if that comes to the whole.
    doubt: left > 0 ? 21 : isTogether ? -1 : 4,
    question: bookedIn(asked, account.nome, text, onDay(createdAt), centsOf(booked)) + paying + rest,
    about: [...booked.map(({ id }) => id), ...invoices.map(idOf)],
    agree: (said) => matchWithRest(context, line, booked, invoices, said),
  };
}
