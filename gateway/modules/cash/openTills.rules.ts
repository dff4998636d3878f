/** Nobody misses cash that nobody counts: whoever accepts closings hears of tills that stay open for days. */
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { daysBetween } from "../../../src/core/money/dueDates.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { audienceOf, defineEvent, events, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { cashIn, turnIds, turns } from "./shared/turns.ts";

const event = defineEvent({
  key: "financeiro.caixa.aberto",
  name: "Caixas abertos há dias",
  description: "Um caixa com dinheiro continua aberto há dias, sem que ninguém o tenha contado",
  group: "financeiro",
  permission: "financeiro.fechamento_caixa.aceita",
});

/** The shift of last night may still go on. After the first word a week may pass. */
const isTold = (days: number) => days === 2 || (days > 2 && days % 7 === 0);

export function tellOpenTills(context: Context): void {
  for (const turn of turns(context).list({ match: { aberto: true } })) {
    const days = daysBetween(dayOf(turn.inicio!), today());
    const cash = isTold(days) ? cashIn(context, turn) : 0;
    if (cash <= 0) continue;
    const users = [
      ...context
        .records(MovimentoCaixaSchema)
        .countValues({ fieldName: "userId" }, { match: { turnoId: turnIds(turn), tipoPagamento: "DINHEIRO" } })
        .keys(),
    ];
    // Who works alone knows it.
    const readers = audienceOf(context, events.get(event)!).filter(({ id }) => users.some((user) => user !== id));
    const notice = {
      event,
      title: `Caixa de ${turn.operadorNome} aberto há ${days} dias, com ${formataDinheiro(fromCents(cash))} em dinheiro`,
      body: "O dinheiro só é contado no fechamento. Peça que o caixa seja fechado.",
      actionUrl: "/fechamentos-caixa",
    };
    notify(
      context,
      notice,
      readers.map(({ id }) => id!),
    );
  }
}
everyDay(tellOpenTills);
