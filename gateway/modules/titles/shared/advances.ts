/** What somebody has got in advance of a bill, such as of his wage, and that was entered as something of its own. */
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { StockMovementSchema } from "#schema/stockmovement/stock_movement_pb.js";
import { MONTHS } from "../../../../src/core/format/calendar.ts";
import { onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import { isForeign } from "../../../../src/core/money/currencies.ts";
import { dayOf, startOf } from "../../../../src/core/money/days.ts";
import { addDays, addMonths, daysBetween } from "../../../../src/core/money/dueDates.ts";
import { addCents, fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";
import { around } from "../../cash/shared/balances.ts";
import { isStanding } from "../../cash/shared/movements.ts";
import { usualPlaces } from "../../cash/shared/usualPlaces.ts";
import { isBooked } from "./debt.ts";
import { ownDebt, titles } from "./titles.ts";

export interface Advance {
  /** Of its bill or movement. */
  id: string;
  /** Whoever has got it, if the register knows him. */
  pessoaId?: string;
  amount: Cents;
  at: string;
  what: string;
  /** The id is that of a title which he owes the company. */
  isOwed?: boolean;
  /** The bank's line that has brought it, perhaps beside bills that it has paid. */
  lineId?: string;
  /** Its account of the chart. */
  account?: string;
}

/** Whoever has got it, by the register, or as the words say. */
interface Named {
  pessoaId?: string;
  descricao?: string;
}

/** Whether a delivery has brought it: some drivers take its money along at once, weeks before it is due. */
export const isOfDelivery = ({ origem }: ContasJson): boolean => origem === "ENTRADA" || origem === "NFE_ENTRADA";

/** So long before its bill an advance was given: what workers get each week comes off their commissions of the whole month. */
export const ADVANCE_DAYS = 45;

interface Wanted {
  /** Missing: in any account of the chart. */
  planoContaId?: string[];
  isHis: (one: Named) => boolean;
  at: string;
  /** Only just so much. */
  amount?: Cents;
  more?: FilterJson;
}

export const asAdvance = ({
  id = "",
  pessoaId,
  valor,
  createdAt = "",
  descricao = "",
  source,
  sourceId,
  planoContaNome: account,
}: MovimentoCaixaJson): Advance => ({
  id,
  account,
  ...(source === "EXTRATO" && { lineId: sourceId }),
  pessoaId,
  amount: -toCents(valor),
  at: createdAt,
  what: descricao,
});

/** Bills of their own, and what was sent him without one. Cash is the till's: it pays its part of the bill itself. */
export function paidBefore(context: Context, { planoContaId, isHis, at, amount, more }: Wanted): Advance[] {
  if (planoContaId && !planoContaId.length) return [];
  // Entered without an account of the chart, it has the usual one.
  const places = planoContaId && [...planoContaId, "", usualPlaces(context, false).planoContaId ?? ""];
  const bills = titles(context)
    .list({
      ...more,
      match: {
        tipo: "pag",
        situacao: "QUITADO",
        ...(places && { planoContaId: places }),
        ...(amount && { valor: fromCents(amount) }),
      },
      conditions: around([at], ADVANCE_DAYS, 1, "ultimoPagamentoEm"),
    })
    .filter(isHis)
    .map(({ id = "", pessoaId, valor, ultimoPagamentoEm = "", descricao = "", planoContaNome: account }) => ({
      id,
      pessoaId,
      amount: toCents(valor),
      at: ultimoPagamentoEm,
      what: descricao,
      account,
    }));
  const sent = context
    .records(MovimentoCaixaSchema)
    .list({
      ...more,
      match: { source: ["MANUAL", "EXTRATO"], ...(amount && { valor: -fromCents(amount) }) },
      conditions: [...around([at], ADVANCE_DAYS, 1), { fieldName: "valor", operator: "LT", value: "0" }],
    })
    .filter(
      (one) =>
        one.tipoPagamento !== "DINHEIRO" &&
        !isForeign(one.tipoMoeda) &&
        (!places || places.includes(one.planoContaId ?? "")) &&
        isStanding(one) &&
        isHis(one),
    )
    .map(asAdvance);
  return [...bills, ...sent].toSorted((one, other) => one.at.localeCompare(other.at));
}

/** As people call it. */
const ADVANCE = /\b(vales?|adiant\w*)\b/;
/** Food and bus fares are no advance. */
const FARES = /\b(vales?|adiant\w*)\W+(refei|alim|transp|comb|cult)\w*/;
/** Whether it is the account of the chart for what is given in advance: many accountants keep that apart until the wage is due. */
export const isForAdvances = ({ nome = "" }: PlanoContaJson): boolean => ADVANCE.test(fold(nome).replace(FARES, ""));
export const wordsIn = (text = ""): string[] => fold(text).split(/\W+/);

/** Whether it was an advance for whom the bill is owed, and the word isn't of his name: "Leite Vale do Sol". */
export function isCalledAdvance({ descricao }: Named, { pessoaNome }: ContasJson): boolean {
  const name = ` ${wordsIn(pessoaNome).join(" ")} `;
  const words = wordsIn(descricao);
  const isOfName = (word: string, place: number) =>
    name.includes(` ${words[place - 1]} ${word} `) || name.includes(` ${word} ${words[place + 1]} `);
  const said = words.filter((word, place) => !isOfName(word, place)).join(" ");
  return ADVANCE.test(said.replace(FARES, ""));
}

/** Everybody's wages, as people call them and banks. */
export const WAGES = /\b(salari|ordenado|folha|proventos|funcionarios|equipe|pessoal\b|ferias|rescis|decimo)/;
/** Whether it is somebody's wage, by its words or its account of the chart. */
export const isWage = ({
  descricao = "",
  planoContaNome = "",
}: Pick<ContasJson, "descricao" | "planoContaNome">): boolean =>
  [descricao, planoContaNome].some((text) => WAGES.test(fold(text)));

/** The 13th salary, holidays with their third of a wage, and bus fares are owed beside the wage. */
const BESIDE_WAGE = [/\b(13 ?([oº°]|sal)|decimo terc)/, /\b(ferias|1\/3 (d[eo] )?salario)\b/, FARES];
const kindsBeside = (said: string): string => BESIDE_WAGE.filter((kind) => kind.test(said)).join(" ");
/** Whoever leaves gets all of it at once, and his last wage; so do others: "Salário e férias", "Salário + vale-transporte". */
const besideWage = (text = ""): string => {
  const parts = fold(text).split(/[+,;]|(?<!\d)\/|\b(?:e|com|mais)\b/);
  return parts.some((part) => /\brescis/.test(part) || (WAGES.test(part) && !kindsBeside(part)))
    ? ""
    : kindsBeside(fold(text));
};

/** A wage as it is paid each month. */
const isMonthsWage = (title: ContasJson): boolean => isWage(title) && !besideWage(title.descricao);

export const calledAdvance: FilterJson = {
  orConditions: ["vale", "adiant"].map((value) => ({ fieldName: "descricao", operator: "CONTAINS", value })),
};

/** Whether it went to whom the bill is owed, as its words say where they name nobody of the register. */
export function isFor({ pessoaId, descricao = "" }: Named, title: ContasJson): boolean {
  if (pessoaId) return pessoaId === title.pessoaId;
  const [name = ""] = fold(title.pessoaNome ?? "").split(" ");
  return name.length > 1 && fold(descricao).split(/\W+/).includes(name);
}

/** Whether the bank's words name him with more than his first name, unless the register knows whose it was. */
function isSentTo({ pessoaId, descricao }: Named, title: ContasJson): boolean {
  if (pessoaId) return pessoaId === title.pessoaId;
  const name = new Set(wordsIn(title.pessoaNome).filter(({ length }) => length > 2));
  return new Set(wordsIn(descricao).filter((word) => name.has(word))).size > 1;
}

/** The beginnings of its longer words, which plurals share. */
const stems = (text = ""): string[] =>
  wordsIn(text)
    .filter(({ length }) => length > 4)
    .map((word) => word.slice(0, 5));

/** Money for a journey or for fuel is spent for the company: its words name the account of the chart in which it stands, and not the wage. */
function isForExpenses({ what, account = "" }: Advance, title: ContasJson): boolean {
  if (!isWage(title) || isWage({ planoContaNome: account }) || isForAdvances({ nome: account })) return false;
  const his = new Set([title.descricao, title.pessoaNome, title.planoContaNome].flatMap(stems));
  const said = new Set(stems(what));
  return stems(account).some((stem) => said.has(stem) && !his.has(stem));
}

/**
 * Whether it comes off this bill. None comes off bus fares, and one on the 13th salary off that alone, unless the bill is for the second half: that
 * and holiday pay are due whole, whatever was given on the wage.
 */
export function comesOff(advance: Advance, title: ContasJson): boolean {
  const { pessoaId, what, amount } = advance;
  const beside = besideWage(what);
  if (beside !== besideWage(title.descricao)) return false;
  const one = { pessoaId, descricao: what };
  const isOfThis = !beside || amount < toCents(title.valor);
  return isOfThis && isCalledAdvance(one, title) && isFor(one, title) && !isForExpenses(advance, title);
}

const OFF = "adiantado-";

/** How a bill says that an advance was taken off it, or so much of it as the bill was. */
export const takenOff = (id: string): string => `${OFF}${id}`;

/** Whether it is such a payment. A bank's line that has paid the rest stands before it. */
const isOff = (payment: PagamentoJson): boolean => isBooked(payment) && Boolean(payment.id?.includes(OFF));

/** The advance that it has taken off: the id of its bill or movement. */
export const advanceIn = (payment: PagamentoJson): string | undefined =>
  payment.valorDesconto ? payment.id?.split(OFF)[1] : undefined;

/** How much of an advance these payments have taken off. */
const offOf = (id: string, payments: readonly PagamentoJson[]): Cents =>
  addCents(
    payments
      .filter((payment) => isOff(payment) && payment.id!.endsWith(takenOff(id)))
      .map(({ valorDesconto }) => toCents(valorDesconto)),
  );

/** Some enter a wage without its advance of each month: the last one of as much was paid whole, though as much had been given before it. */
function isWithout(context: Context, title: ContasJson, { at, amount }: Advance): boolean {
  const { tipo, pessoaId, planoContaId, valor } = title;
  const last = titles(context).first({
    match: { tipo, pessoaId, planoContaId, valor, situacao: "QUITADO" },
    conditions: [{ fieldName: "ultimoPagamentoEm", operator: "LT", value: at }],
    orderBy: [{ fieldName: "ultimoPagamentoEm", direction: "DESC" }],
  });
  if (!last || last.pagamentos?.some(isOff) || toCents(last.totalPago) !== toCents(valor)) return false;
  const paidAt = last.ultimoPagamentoEm!;
  const isHis = (one: Named) => (isCalledAdvance(one, title) && isFor(one, title)) || isSentTo(one, title);
  return paidBefore(context, { isHis, at: paidAt, amount }).some(
    (one) => one.at < paidAt && !isTakenOff(context, pessoaId, one),
  );
}

/** The longer words of an advance that say what it was for: neither his name nor the bill from which it comes off, nor that it was one. */
const purposesOf = (text: string, { pessoaNome, descricao, planoContaNome }: ContasJson): string[] => {
  const known = new Set([pessoaNome, descricao, planoContaNome].flatMap(stems));
  return stems(text.replace(/\badiant\w*/gi, "")).filter((stem) => !known.has(stem));
};

/** What came back to the company since a moment, by that and whose it was: it is read once for all bills that are paid together. */
export type CameBack = Map<string, MovimentoCaixaJson[]>;

function readBack(context: Context, title: ContasJson, since: string, known: CameBack): MovimentoCaixaJson[] {
  const { pessoaId = "", pessoaNome } = title;
  const key = `${since} ${pessoaId}`;
  const back =
    known.get(key) ??
    context
      .records(MovimentoCaixaSchema)
      .list({
        match: { source: ["MANUAL", "EXTRATO", "SUPRIMENTO"] },
        conditions: [
          { fieldName: "createdAt", operator: "GTE", value: since },
          { fieldName: "valor", operator: "GT", value: "0" },
        ],
        orConditions: [
          { fieldName: "pessoaId", value: pessoaId },
          { fieldName: "descricao", operator: "CONTAINS", value: wordsIn(pessoaNome)[0]! },
        ],
      })
      .filter((one) => isStanding(one) && !isForeign(one.tipoMoeda) && (isFor(one, title) || isSentTo(one, title)));
  known.set(key, back);
  return back;
}

/** Whether he has typed it himself, at his till. */
const isTypedByHim = (context: Context, { userId = "", userName }: MovimentoCaixaJson, title: ContasJson): boolean =>
  Boolean(userId) &&
  (context.records(PersonSchema).find(title.pessoaId ?? "")?.usuarioId === userId ||
    wordsIn(userName)[0] === wordsIn(title.pessoaNome)[0]);

/**
 * What of them still counts: nothing of one that came back whole, as the journey was called off, nor of one of which he has brought the change back,
 * in words of the same journey, since he has spent the rest for the company. Customers may have his first name: it needs such words beside it.
 * Who says himself that this was the change has only given back so much.
 */
function notGivenBack(context: Context, title: ContasJson, given: readonly Advance[], known: CameBack): Advance[] {
  const left = given.toSorted((one, other) => one.at.localeCompare(other.at));
  for (const one of readBack(context, title, left[0]!.at, known)) {
    const { createdAt = "", descricao = "" } = one;
    const [amount, isAdvance, isHis] = [toCents(one.valor), isCalledAdvance(one, title), isSentTo(one, title)];
    const said = new Set(purposesOf(descricao, title));
    const isOfSame = ({ what }: Advance) => purposesOf(what, title).some((stem) => said.has(stem));
    const place = left.findLastIndex(
      (advance) =>
        advance.at <= createdAt &&
        advance.amount >= amount &&
        (isAdvance || isOfSame(advance) || (isHis && advance.amount === amount)),
    );
    const settled = left[place];
    const isSpent = settled && isOfSame(settled) && !isTypedByHim(context, one, title);
    if (settled) left[place] = { ...settled, amount: isSpent ? 0 : settled.amount - amount };
  }
  return left;
}

/**
 * What wasn't taken off his bills yet. What he had got when he was paid last for the same came off that, whoever has reckoned it; where an advance
 * was taken off here, the others still wait.
 */
export function stillToTakeOff(
  context: Context,
  title: ContasJson,
  given: readonly Advance[],
  known: CameBack = new Map(),
): Advance[] {
  if (!given.length) return [];
  const since = new Date(Date.parse(given.map(({ at }) => at).toSorted()[0]!) - 86_400_000).toISOString();
  const paid = titles(context).list({
    match: { tipo: "pag", situacao: ["PENDENTE", "QUITADO"], pessoaId: title.pessoaId ?? "" },
    conditions: [{ fieldName: "ultimoPagamentoEm", operator: "GTE", value: since }],
  });
  const payments = paid.flatMap(({ pagamentos = [] }) => pagamentos);
  const whole = paid.filter(
    (one) =>
      one.id !== title.id &&
      one.planoContaId === title.planoContaId &&
      (one.origem === "COMISSAO") === (title.origem === "COMISSAO") &&
      besideWage(one.descricao) === besideWage(title.descricao) &&
      !isCalledAdvance(one, title) &&
      !one.pagamentos?.some(isOff),
  );
  // What was sent beyond the bills of its own day has come off none of them.
  const isReckoned = ({ at, lineId }: Advance) =>
    whole.some(
      ({ origem, createdAt = "", ultimoPagamentoEm = "", pagamentos = [] }) =>
        dayOf(ultimoPagamentoEm) >= dayOf(at) &&
        // Goods that had come before it were not what it was given for.
        !(isOfDelivery({ origem }) && dayOf(createdAt) < dayOf(at)) &&
        !(lineId && pagamentos.some(({ id }) => id?.startsWith(`extrato-${lineId}`))),
    );
  return notGivenBack(context, title, given, known)
    .filter((one) => !isReckoned(one) && !isWithout(context, title, one))
    .map((one) => ({ ...one, amount: one.amount - offOf(one.id, payments) }))
    .filter(({ amount }) => amount > 0);
}

/** All that people have got in advance, but for cash of the till. */
export const givenBefore = (context: Context, at: string): Advance[] =>
  paidBefore(context, { isHis: () => true, at, more: calledAdvance });

/** By law, half of the 13th salary is paid by the end of November and the rest by 20 December: about as much as an advance. */
function mayBeThirteenth(context: Context, { createdAt = "", valor }: MovimentoCaixaJson, title: ContasJson): boolean {
  const day = dayOf(createdAt).slice(5);
  if (day < "11-01" || day > "12-20") return false;
  // An advance was as much in the month before.
  return !context
    .records(MovimentoCaixaSchema)
    .list({ match: { valor }, conditions: around([createdAt], 45, -20) })
    .some((one) => isStanding(one) && isSentTo(one, title));
}

/** Wages are paid each month: what was sent so many days before one is due came after the last one. */
const SINCE_LAST = 28;

/** Nobody gives a supplier an odd amount in advance. */
const ROUND = 50_00;

/** Whoever got more payments than this of late is paid without bills, such as a helper each week. */
const MOST_OF_JOB = 2;
const JOB_DAYS = 90;

/** Whether a payment was taken off one of his bills. */
const isTakenOff = (context: Context, pessoaId: string | undefined, { id = "" }: MovimentoCaixaJson): boolean =>
  titles(context).exists({
    match: { pessoaId },
    conditions: [{ fieldName: "pagamentos[*].id", operator: "CONTAINS", value: takenOff(id) }],
  });

/**
 * What a driver, painter or carpenter with his own account got before his job: he writes his bill for all of it afterwards. It is a round sum, and
 * leaves him a fifth or more.
 */
function sentForJob(context: Context, title: ContasJson): Advance[] {
  const { origem, periodicidade, pessoaId, valor, createdAt } = title;
  if (origem || periodicidade || !pessoaId || !createdAt) return [];
  if (onlyCpfCnpj(context.records(PersonSchema).find(pessoaId)?.cpfCnpj).length !== 11) return [];
  const sent = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { source: "EXTRATO", planoContaId: ["", usualPlaces(context, false).planoContaId ?? ""] },
      conditions: [...around([createdAt], JOB_DAYS, 0), { fieldName: "valor", operator: "LT", value: "0" }],
    })
    .filter((one) => isStanding(one) && !isForeign(one.tipoMoeda) && isSentTo(one, title))
    .filter((one) => !isCalledAdvance(one, title) && !isTakenOff(context, pessoaId, one));
  if (sent.length > MOST_OF_JOB) return [];
  const since = addDays(dayOf(createdAt), -SINCE_LAST);
  const given = sent
    .filter((one) => dayOf(one.createdAt!) >= since && toCents(one.valor) % ROUND === 0)
    .filter((one) => !isWageBeside(context, one, title))
    .map(asAdvance);
  const share = addCents(given.map(({ amount }) => amount)) / toCents(valor);
  return share >= 0.1 && share <= 0.8 ? given : [];
}

/**
 * What somebody got by bank, where nobody has said what it was: launched from the statement, an advance bears only the bank's words. Of a wage it
 * is a tenth to half since the last one, for less is given beside it, such as for meals and fares. Of goods that came later without a note, it is
 * any round sum.
 */
export function sentUnexplained(context: Context, title: ContasJson): Advance[] {
  const { origem, valor, vencimento, createdAt } = title;
  const isForWork = isWage(title);
  const asked = isForWork ? vencimento : origem === "ENTRADA" && createdAt;
  if (besideWage(title.descricao)) return [];
  if (!asked) return isForWork ? [] : sentForJob(context, title);
  const [least, most] = isForWork ? [Number(valor) / 10, Number(valor) / 2] : [fromCents(ROUND), Number(valor)];
  return context
    .records(MovimentoCaixaSchema)
    .list({
      match: { source: "EXTRATO", planoContaId: ["", usualPlaces(context, false).planoContaId ?? ""] },
      conditions: [
        ...(isForWork ? around([asked], SINCE_LAST, 1) : around([asked], ADVANCE_DAYS, 0)),
        { fieldName: "valor", operator: "LTE", value: String(-least) },
        { fieldName: "valor", operator: "GTE", value: String(-most) },
      ],
    })
    .filter(
      (one) =>
        isStanding(one) &&
        !isForeign(one.tipoMoeda) &&
        !isCalledAdvance(one, title) &&
        isSentTo(one, title) &&
        (isForWork ? !mayBeThirteenth(context, one, title) : toCents(one.valor) % ROUND === 0),
    )
    .map(asAdvance);
}

/** What is sent each month, and came off nothing before, is a wage beside the commissions, or that of a gardener beside his larger jobs. */
function isWageBeside(context: Context, { valor, createdAt = "" }: MovimentoCaixaJson, title: ContasJson): boolean {
  const { pessoaId } = title;
  return context
    .records(MovimentoCaixaSchema)
    .list({ match: { valor }, conditions: around([createdAt], ADVANCE_DAYS, -20) })
    .some((one) => isStanding(one) && isSentTo(one, title) && !isTakenOff(context, pessoaId, one));
}

/** Whether it stands with the commissions, or is called one. */
const isCommission = ({ planoContaId, descricao = "" }: MovimentoCaixaJson, title: ContasJson): boolean =>
  Boolean(planoContaId && planoContaId === title.planoContaId) || /\bcomiss/.test(fold(descricao));

/** Each sale has a small commission of its own, and the seller gets one sum for all of them, which somebody enters as what it is. */
export const isForCommissions = (one: MovimentoCaixaJson, title: ContasJson): boolean =>
  title.origem === "COMISSAO" && isFor(one, title) && isCommission(one, title);

/**
 * What a salesman or technician got by bank in advance of his commissions, where nobody has said so. What stands with the commissions was for them;
 * of the rest as much as of a wage, held against all that he has earned of late: each sale has a small commission of its own.
 */
export function sentForCommissions(context: Context, title: ContasJson, at: string): Advance[] {
  const { tipo, pessoaId, planoContaId = "" } = title;
  const earned = titles(context).list({
    match: { tipo, pessoaId, origem: "COMISSAO", situacao: ["PENDENTE", "QUITADO"] },
    conditions: around([at], ADVANCE_DAYS, 1),
  });
  const worth = addCents(earned.map(({ valor }) => toCents(valor)));
  const isFitting = (one: MovimentoCaixaJson) => {
    const amount = -toCents(one.valor);
    return isCommission(one, title) ? amount <= worth : amount * 10 >= worth && amount * 2 <= worth;
  };
  return context
    .records(MovimentoCaixaSchema)
    .list({
      match: {
        source: ["EXTRATO", "MANUAL"],
        planoContaId: ["", usualPlaces(context, false).planoContaId ?? "", planoContaId],
      },
      conditions: [...around([at], ADVANCE_DAYS, 1), { fieldName: "valor", operator: "LT", value: "0" }],
    })
    .filter(
      (one) =>
        isStanding(one) &&
        !isForeign(one.tipoMoeda) &&
        !isCalledAdvance(one, title) &&
        (one.source === "EXTRATO"
          ? isSentTo(one, title)
          : one.tipoPagamento !== "DINHEIRO" && isForCommissions(one, title)) &&
        isFitting(one) &&
        !isWageBeside(context, one, title),
    )
    .map(asAdvance);
}

/** What a worker owes the company when his wage is paid, such as a fine that he has to bear or what he has bought on account. */
export function owedByWorker(context: Context, title: ContasJson, at: string): Advance[] {
  const { pessoaId, vencimento = "" } = title;
  if (!pessoaId || !isMonthsWage(title)) return [];
  const until = [dayOf(at), vencimento && dayOf(vencimento)].toSorted().at(-1)!;
  return titles(context)
    .list({
      match: { tipo: "rec", situacao: "PENDENTE", pessoaId },
      conditions: [ownDebt, { fieldName: "vencimento", operator: "LT", value: startOf(addDays(until, 1)) }],
    })
    .filter(({ tipoMoeda }) => !isForeign(tipoMoeda))
    .map(({ id = "", valorAberto, createdAt = "", descricao = "" }) => ({
      ...{ id, pessoaId, amount: toCents(valorAberto), at: createdAt, what: descricao, isOwed: true },
    }));
}

/** Who goes on holiday has his money some days before. */
const HOLIDAYS_AFTER = 3;

/** Wages due until this day of a month are those of the month before. */
const LATEST_PAY_DAY = 10;

/**
 * Holiday pay has the wage of those days in it, and a third more: a wage that repeats itself would pay a whole month of holidays again. Whoever has
 * entered less for the days that were worked knows it, and fewer days he has to reckon himself.
 */
export function paidWithHolidays(context: Context, title: ContasJson): Advance[] {
  const { tipo, pessoaId, valor, vencimento } = title;
  if (!vencimento || !pessoaId || !isMonthsWage(title)) return [];
  const due = dayOf(vencimento);
  const month = (Number(due.slice(8)) > LATEST_PAY_DAY ? due : addMonths(`${due.slice(0, 7)}-01`, -1)).slice(0, 7);
  const isThen = (day: string) => Math.abs(daysBetween(`${month}-01`, addDays(day, HOLIDAYS_AFTER))) <= HOLIDAYS_AFTER;
  const paid = titles(context).list({
    match: { tipo, pessoaId, situacao: "QUITADO" },
    conditions: around([vencimento], 75, 0, "ultimoPagamentoEm"),
  });
  if (!paid.some((one) => one.valor === valor && isWage(one) && !besideWage(one.descricao))) return [];
  return paid
    .filter(
      (one) =>
        /\bferias\b/.test(fold(one.descricao ?? "")) &&
        !isCalledAdvance(one, title) &&
        toCents(one.valor) > toCents(valor) &&
        isThen(dayOf(one.ultimoPagamentoEm!)),
    )
    .map(({ id = "", descricao, ultimoPagamentoEm = "" }) => ({
      ...{ id, pessoaId, amount: toCents(valor), at: ultimoPagamentoEm },
      what: `${descricao}, com o salário de ${MONTHS[Number(month.slice(5)) - 1]!.toLowerCase()}`,
    }));
}

/**
 * What a supplier got for goods that were entered by hand before his note came with bills of its own: the driver takes a part along in cash, and
 * the note asks for all of it. Who has asked for so much less already knows it.
 */
export function paidOnArrival(context: Context, { origem, origemId = "" }: ContasJson): Advance[] {
  if (origem !== "NFE_ENTRADA" || !origemId) return [];
  const entries = context.records(StockMovementSchema).list({ match: { notaId: origemId }, limit: 0 });
  if (!entries.length) return [];
  const billsOf = (from: ContasJson["origem"], ids: string[]) =>
    titles(context).list({ match: { tipo: "pag", origem: from, origemId: ids }, limit: 0 });
  const worth = (bills: readonly ContasJson[]) => addCents(bills.map(({ valor }) => toCents(valor)));
  const entryIds = entries.map(({ id = "" }) => id);
  const typed = billsOf("ENTRADA", entryIds);
  const own = billsOf(origem, [origemId]);
  const paid = typed.filter(({ totalPago }) => totalPago);
  if (worth(own) + addCents(paid.map(({ totalPago }) => toCents(totalPago))) <= worth(typed)) return [];
  return paid.flatMap(({ id = "", pessoaId, totalPago, ultimoPagamentoEm = "", descricao = "" }) => {
    const less = titles(context).list({
      match: { pessoaId },
      conditions: [{ fieldName: "pagamentos[*].id", operator: "CONTAINS", value: takenOff(id) }],
    });
    const amount =
      toCents(totalPago) -
      offOf(
        id,
        less.flatMap(({ pagamentos = [] }) => pagamentos),
      );
    return amount > 0 ? { id, pessoaId, amount, at: ultimoPagamentoEm, what: descricao } : [];
  });
}

/** What of it was for this bill. It may stand with the wages, and the bill with the commissions. */
export const advancesOf = (title: ContasJson, given: readonly Advance[]): Advance[] =>
  given.filter((one) => comesOff(one, title));
