/**
 * Nobody misses cash that nobody counts, or that its operator alone has counted: whoever accepts closings hears of tills that
 * stay open, and of closings that wait.
 */
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { daysBetween } from "../../../src/core/money/dueDates.ts";
import { fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { audienceOf, defineEvent, events, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { closings, inHand, mustHold } from "./shared/drawer.ts";
import { drawerOf, turnIds, turns } from "./shared/turns.ts";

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
  const readers = audienceOf(context, events.get(event)!).filter(({ id }) => users.some((user) => user !== id));
  const ids = readers.map(({ id }) => id!);
  notify(context, { ...notice, event, actionUrl: "/fechamentos-caixa" }, ids);
}

export function tellOpenTills(context: Context): void {
  for (const turn of turns(context).list({ match: { aberto: true } })) {
    const days = daysBetween(dayOf(turn.inicio!), today());
    const cash = isTold(days) ? mustHold(context, drawerOf(turn)) : 0;
    if (cash <= 0) continue;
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

export function tellWaitingClosings(context: Context): void {
  const waiting = closings(context).list({
    match: { situacao: "PENDENTE" },
    orderBy: [{ fieldName: "dataHoraFinal" }],
  });
  for (const [operatorId, own] of Map.groupBy(waiting, ({ operadorId = "" }) => operadorId)) {
    const days = daysBetween(dayOf(own[0]!.dataHoraFinal!), today());
    const isDue = days > 0 && days % 7 === 0;
    const away = isDue ? own.reduce((total, closing) => total + putAway(closing), 0) : 0;
    const cash = isDue ? own.reduce((total, closing) => total + inHand(closing), away) : 0;
    if (cash <= 0) continue;
    tell(context, [operatorId], {
      title: `${own[0]!.operadorNome} contou ${formataDinheiro(fromCents(cash))} que ninguém conferiu`,
      body: `${own.length === 1 ? "Um fechamento de caixa espera" : `${own.length} fechamentos de caixa esperam`} há ${days} dias. ${away ? `${formataDinheiro(fromCents(away))} foram para o cofre ou o banco, diz o caixa. ` : ""}Confira o dinheiro e aceite ou rejeite.`,
    });
  }
}

everyDay(tellOpenTills);
everyDay(tellWaitingClosings);
