/**
 * A code on the counter may lead to somebody's own account, and no count misses what it brings. Where most Pix of the till find their
 * line in the bank's statement, the word of the week names who has received the others; and who has taken cash out of the till for
 * the bank, which has never got it. An office books one payment for two debts, or leaves lines open, so what it has booked is only held against all
 * that came: cash that it keeps, and books as sent to the bank, is missing there.
 */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { paymentTypeFacts, paymentTypes } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { isUntold } from "../../core/notifications.ts";
import { joinWeek, type Note } from "../../core/weekWord.ts";
import { WORTH_A_LOOK } from "../../core/dayNotices.ts";
import { between, type Match } from "../../core/filter.ts";
import { isStanding } from "./shared/movements.ts";
import { lines, withoutLines } from "./shared/statementLines.ts";

/** Until then whoever reads the bank's file once a week has read it. */
const DAYS = 10 * 86_400_000;
/** So many days cash may need to the bank: nobody brings Friday's before Monday. */
const ON_THE_WAY = 4;
const WORTH_A_LINE = 50;
/** Until when each account was looked through: others read the file once a month. */
const SEEN = "gateway.UnseenPix";

/** Machines take no coins, and hardly anybody counts his last notes into them. */
const COINS = 10_00;

/** What customers send to the company's account while they stand at the counter, as by Pix: no drawer has it. */
const sentTypes = paymentTypes.filter((type) => {
  const { owedBy, paidLater, bringsMoney, countedAs } = paymentTypeFacts(type);
  return owedBy === "customer" && !paidLater && bringsMoney && countedAs !== "DINHEIRO";
});

interface Come {
  day: Day;
  cents: Cents;
  isPix: boolean;
}

/** Without those that have come to the bank as one line, such as the cash of two evenings: the last ones before its day. */
function withoutSums(deposits: readonly MovimentoCaixaJson[], came: readonly Come[]): MovimentoCaixaJson[] {
  let left = [...deposits];
  const take = ({ day, cents }: Come, coins: Cents): boolean => {
    for (let until = left.length; until > 0; until--) {
      if (dayOf(left[until - 1]!.createdAt!) > day) continue;
      let [from, total] = [until, 0];
      while (total < cents && from > 0) total += toCents(left[--from]!.valor);
      if (total < cents || total > cents + coins) continue;
      left = left.toSpliced(from, until - from);
      return true;
    }
    return false;
  };
  for (const line of came.filter((one) => !take(one, 0))) if (line.cents % 100 === 0) take(line, COINS);
  return left;
}

type Period = readonly [from: string, until: string];

interface Unseen {
  pix: MovimentoCaixaJson[];
  deposits: MovimentoCaixaJson[];
  /** What the office has booked without a line, and how much has come for which nothing is booked. */
  office: MovimentoCaixaJson[];
  unbooked: Cents;
}

/** Whoever manages users reads this himself. */
function isOfOffice(context: Context, { source, tipoPagamento, turnoId, userId }: MovimentoCaixaJson): boolean {
  const isSent = source === "TRANSFERENCIA" || sentTypes.some((type) => type === tipoPagamento);
  return isSent && !turnoId && isUntold(context, "sistema.usuario.altera", userId);
}

/** What the till has brought to an account, and no line has. One that waits for an answer may be it. */
function unseenIn(context: Context, caixaId: string, week: Period, note: Note): Unseen {
  const { store, orgId } = context;
  const last = lines(context).first({ match: { caixaId }, orderBy: [{ fieldName: "data", direction: "DESC" }] });
  const from = String(store.get(SEEN, orgId, caixaId)?.data.until ?? week[0]);
  const covered = [week[1], startOf(addDays(dayOf(last?.data ?? from), -ON_THE_WAY))].toSorted()[0]!;
  const until = covered > from ? covered : from;
  note(SEEN, caixaId, { until });
  const receivedBy = (match: Match<MovimentoCaixaJson>, [since, before]: Period = [from, until]) =>
    context
      .records(MovimentoCaixaSchema)
      .list({
        match: { caixa: caixaId, ...match },
        conditions: between("createdAt", since, before),
        orderBy: [{ fieldName: "createdAt" }],
      })
      .filter((one) => one.valor! > 0 && isStanding(one));
  const pix = receivedBy({ tipoPagamento: sentTypes }).filter(({ turnoId }) => turnoId);
  const open = withoutLines(context, pix);
  // One line may have the cash of the week before or after as well.
  const around: Period = [new Date(Date.parse(from) - DAYS).toISOString(), new Date().toISOString()];
  const waiting = lines(context).parts(["data", "valor", "descricao"], {
    match: { caixaId, situacao: "PENDENTE" },
    conditions: between("data", ...around),
  });
  const came = Array.from(waiting, ({ data, valor, descricao = "" }) => ({
    day: dayOf(data!),
    cents: toCents(valor),
    isPix: /\bpix\b/i.test(descricao),
  })).filter(({ cents }) => cents > 0);
  const inCash = came.filter(({ isPix }) => !isPix).toSorted((one, other) => (one.day < other.day ? -1 : 1));
  const deposits = withoutSums(withoutLines(context, receivedBy({ source: "SANGRIA" }, around)), inCash);
  const booked = receivedBy({ source: ["TITULO", "PEDIDO", "TRANSFERENCIA"] });
  const unbooked = lines(context).parts(["valor"], {
    match: { caixaId, situacao: ["PENDENTE", "IGNORADO"] },
    conditions: between("data", ...around),
  });
  return {
    office: withoutLines(
      context,
      booked.filter((one) => isOfOffice(context, one)),
    ),
    unbooked: addCents(Array.from(unbooked, ({ valor }) => Math.max(0, toCents(valor)))),
    pix:
      2 * open.length > pix.length
        ? []
        : open.filter(({ valor }) => !came.some(({ cents }) => cents === toCents(valor))),
    deposits: deposits.filter(({ createdAt = "" }) => createdAt >= from && createdAt < until),
  };
}

/** "Depósitos: Camila R$ 300,00"; "" if it is too little to be told. `most`: so much is missing of all. */
function named(what: string, unseen: readonly MovimentoCaixaJson[], most = Infinity): string[] {
  const names = [...Map.groupBy(unseen, ({ userName = "" }) => userName)]
    .map(([name, own]) => ({ name, total: Math.min(most, sum(own.map(({ valor }) => valor))) }))
    .filter(({ name, total }) => name && total >= WORTH_A_LINE)
    .toSorted((a, b) => b.total - a.total)
    .map(({ name, total }) => `${name} ${formataDinheiro(total)}`);
  return names.length ? [`${what}: ${names.join(", ")}`] : [];
}

joinWeek({
  permission: "financeiro.fechamento_caixa.aceita",
  textOf: (context, since, before, note) => {
    const period = [since, before].map((moment) =>
      new Date(Date.parse(moment) - DAYS).toISOString(),
    ) as unknown as Period;
    const accounts = context.records(CaixaSchema).list();
    const unseen = accounts.map(({ id = "" }) => unseenIn(context, id, period, note));
    const office = unseen.flatMap((account) => account.office);
    const missing = toCents(sum(office.map(({ valor }) => valor))) - addCents(unseen.map(({ unbooked }) => unbooked));
    return [
      ...(missing < WORTH_A_LOOK
        ? []
        : named("Recebido ou levado ao banco, e o extrato não tem", office, fromCents(missing))),
      ...named(
        "Pix e transferências do caixa que o extrato não tem",
        unseen.flatMap(({ pix }) => pix),
      ),
      ...named(
        "Sangrias para o banco que o extrato não tem",
        unseen.flatMap(({ deposits }) => deposits),
      ),
    ].join("\n");
  },
});
