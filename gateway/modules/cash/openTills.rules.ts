/**
 * Nobody misses cash that nobody counts, or that its operator alone has counted: whoever accepts closings hears of tills that
 * stay open, and of closings that wait.
 */
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { daysBetween } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { audienceOf, defineEvent, events, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { closings, inHand, mustHold } from "./shared/drawer.ts";
import { drawerOf, turnIds, turns } from "./shared/turns.ts";

/**
 * The key that defineEvent returns is used by both notices below, to find their audience and to
 * send them.
 */
const event = defineEvent({
  key: "financeiro.caixa.aberto",
  name: "Caixas sem conferência",
  description: "Um caixa com dinheiro continua aberto há dias, ou um fechamento espera há uma semana",
  group: "financeiro",
  permission: "financeiro.fechamento_caixa.aceita",
});

/** The shift of last night may still go on. After the first word a week may pass. */
const isTold = (days: number) => days === 2 || (days > 2 && days % 7 === 0);

/** Whoever works alone knows it. */
function tell(context: Context, users: readonly string[], notice: { title: string; body: string }): void {
  // A reader stays if at least one other person has moved cash in the turn. With lia alone, lia is
  // left out and ana hears of it; with lia and ana, both do. Without any users nobody is told.
  const readers = audienceOf(context, events.get(event)!).filter(({ id }) => users.some((user) => user !== id));
  const ids = readers.map(({ id }) => id!);
  notify(context, { ...notice, event, actionUrl: "/fechamentos-caixa" }, ids);
}

/**
 * Nothing records that a notice was sent: the age of the turn alone decides, so this has to run
 * once a day. A second run on the same day would tell everybody twice.
 */
export function tellOpenTills(context: Context): void {
  for (const turn of turns(context).list({ match: { aberto: true } })) {
    const days = daysBetween(dayOf(turn.inicio!), today());
    // The drawer is added up only on days with a notice. On other days the zero ends the round, as
    // an empty drawer does.
    const cash = isTold(days) ? mustHold(context, drawerOf(turn)) : 0;
    if (cash <= 0) continue;
    // The different users with cash movements in this turn, each once. Sales by card or PIX make
    // nobody a user of the drawer.
    const users = [
      ...context
        .records(MovimentoCaixaSchema)
        .countValues({ fieldName: "userId" }, { match: { turnoId: turnIds(turn), tipoPagamento: "DINHEIRO" } })
        .keys(),
    ];
    tell(context, users, {
      title: `Caixa de ${turn.operadorNome} aberto há ${days} dias, com ${formataDinheiro(fromCents(cash))} em dinheiro`,
      body: 'O dinheiro só é contado no fechamento. Quem trabalha no caixa escolhe "Fechar caixa" em Pedidos, em ⋮.',
    });
  }
}

/** What went from the drawer to the safe or the bank, as its operator says. */
const putAway = ({ sangrias = [] }: FechamentoCaixaJson): Cents =>
  toCents(sum(sangrias.flatMap(({ contaNome, valor }) => (contaNome ? Number(valor) : []))));

/** One word for all colleagues: a manager on holiday would hear of each of them on another day. */
export function tellWaitingClosings(context: Context): void {
  // The oldest closing comes first, and the filter for each reader keeps that order, so the first
  // of the others gives the longest wait.
  const waiting = closings(context).list({
    match: { situacao: "PENDENTE" },
    orderBy: [{ fieldName: "dataHoraFinal" }],
  });
  for (const { id: readerId } of audienceOf(context, events.get(event)!)) {
    // Nobody is asked to accept his own closing. The days are therefore counted for each reader
    // apart, and two readers may hear on different days.
    const others = waiting.filter(({ operadorId }) => operadorId !== readerId);
    const days = others.length ? daysBetween(dayOf(others[0]!.dataHoraFinal!), today()) : 0;
    // Speaks after 7, 14, 21 days and so on. Zero has to be ruled out by itself, since it also
    // leaves no remainder when divided by 7.
    if (days <= 0 || days % 7) continue;
    // One till for each operator, with all of his waiting closings. Cash is what was put away plus
    // what is in hand: 100 in the safe and 200 counted make 300. Operators without cash drop out.
    const tills = Array.from(Map.groupBy(others, ({ operadorId = "" }) => operadorId).values(), (own) => {
      const away = addCents(own.map(putAway));
      return { name: own[0]!.operadorNome!, count: own.length, away, cash: away + addCents(own.map(inHand)) };
    }).filter(({ cash }) => cash > 0);
    if (!tills.length) continue;
    const total = (member: "count" | "away" | "cash") => addCents(tills.map((till) => till[member]));
    // The amount put away stays in cents, because the text below tests it for zero before it is
    // formatted.
    const [count, away, cash] = [total("count"), total("away"), formataDinheiro(fromCents(total("cash")))];
    const names = someOf(tills.map((till) => `${till.name} ${formataDinheiro(fromCents(till.cash))}`));
    const isOne = tills.length === 1;
    // Sent to one reader at a time, as amounts, names and days depend on whose closings were left
    // out.
    notify(
      context,
      {
        event,
        actionUrl: "/fechamentos-caixa",
        title: isOne ? `${tills[0]!.name} contou ${cash} que ninguém conferiu` : `Ninguém conferiu ${cash} dos caixas`,
        body: `${count === 1 ? "Um fechamento de caixa espera" : `${count} fechamentos de caixa esperam`} há ${days} dias${isOne ? "" : ` (${names})`}. ${away ? `${formataDinheiro(fromCents(away))} foram para o cofre ou o banco, diz o caixa. ` : ""}Confira o dinheiro e aceite ou rejeite.`,
      },
      [readerId!],
    );
  }
}

everyDay(tellOpenTills);
everyDay(tellWaitingClosings);
