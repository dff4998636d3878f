/**
 * A code on the counter may lead to somebody's own account, and no count misses what it brings. Where most Pix of the till find their
 * line in the bank's statement, the word of the week names who has received the others.
 */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { sum } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { joinWeek } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { isStanding } from "./shared/movements.ts";
import { lines, withoutLines } from "./shared/statementLines.ts";

/** Until then whoever reads the bank's file once a week has read it. */
const DAYS = 10 * 86_400_000;
const WORTH_A_LINE = 50;
/** Until when each account was looked through: others read the file once a month. */
const SEEN = "gateway.UnseenPix";

/** What the till has received in an account, and no line has brought. One that waits for an answer may be it. */
function unseenIn(
  context: Context,
  caixaId: string,
  week: readonly [from: string, until: string],
): MovimentoCaixaJson[] {
  const { store, orgId } = context;
  const last = lines(context).first({ match: { caixaId }, orderBy: [{ fieldName: "data", direction: "DESC" }] });
  const from = String(store.get(SEEN, orgId, caixaId)?.data.until ?? week[0]);
  const covered = [week[1], startOf(dayOf(last?.data ?? from))].toSorted()[0]!;
  const until = covered > from ? covered : from;
  store.put(SEEN, orgId, { id: caixaId, data: { until } });
  const received = context
    .records(MovimentoCaixaSchema)
    .list({ match: { caixa: caixaId, tipoPagamento: "PIX" }, conditions: between("createdAt", from, until) })
    .filter((one) => one.turnoId && one.valor! > 0 && isStanding(one));
  const open = withoutLines(context, received);
  if (2 * open.length > received.length) return [];
  const waiting = lines(context).parts(["valor"], { match: { caixaId, situacao: "PENDENTE" } });
  const amounts = new Set(Array.from(waiting, ({ valor }) => valor));
  return open.filter(({ valor }) => !amounts.has(valor));
}

joinWeek({
  permission: "financeiro.fechamento_caixa.aceita",
  textOf: (context, ...week) => {
    const [from, until] = week.map((moment) => new Date(Date.parse(moment) - DAYS).toISOString()) as [string, string];
    const accounts = context.records(CaixaSchema).list();
    const unseen = accounts.flatMap(({ id = "" }) => unseenIn(context, id, [from, until]));
    const names = [...Map.groupBy(unseen, ({ userName = "" }) => userName)]
      .map(([name, own]) => ({ name, total: sum(own.map(({ valor }) => valor)) }))
      .filter(({ name, total }) => name && total >= WORTH_A_LINE)
      .toSorted((a, b) => b.total - a.total)
      .map(({ name, total }) => `${name} ${formataDinheiro(total)}`);
    return names.length ? `Pix do caixa que o extrato não tem: ${names.join(", ")}` : "";
  },
});
