/** What was entered after its money had been launched from the statement: it must not stand in the books twice, nor be paid twice. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import type { Context } from "../../../core/context.ts";
import { ownDebt, titles } from "../../titles/shared/titles.ts";
import { accountOf } from "../shared/accounts.ts";
import { lines, linesOf, matchedTogether, movementsOfLine } from "../shared/statementLines.ts";
import { onDay } from "./asked.ts";
import { bringHere, mayBeHere } from "./booked.ts";
import { match } from "./matching.ts";
import { ofSender } from "./people.ts";
import { AGAIN_DAYS, around, dayNumber, NEAR } from "./reach.ts";

/** So long after its day, a payment without a line of its own has none. */
const TOLD_DAYS = NEAR.movement;

/** How far back launched lines are looked through: statements are read once a month at least. */
const LAUNCHED_DAYS = 60;

const isStanding = ({ reversedById, reversesId }: MovimentoCaixaJson) => !reversedById && !reversesId;

/** Ids begin with the second in which they were drawn. */
const isEnteredAfter = (id = "", other = "") => id.slice(0, 8) >= other.slice(0, 8);

interface Launched {
  own: MovimentoCaixaJson;
  line: ExtratoLancamentoJson;
}

/** Lines that somebody has launched as new money lately. `told`: the statement's last day. */
function launchedUntil(context: Context, caixaId: string, told: string): Launched[] {
  const found = context
    .records(MovimentoCaixaSchema)
    .list({ match: { caixa: caixaId, source: "EXTRATO" }, conditions: around([told], LAUNCHED_DAYS, 0) });
  return found.filter(isStanding).flatMap((own) => {
    const line = lines(context).find(own.sourceId!);
    const isWhole = line?.situacao === "CONCILIADO" && movementsOfLine(line).join() === own.id;
    return isWhole && matchedTogether(context, line).length === 1 ? [{ own, line }] : [];
  });
}

const money = ({ valor = 0 }: MovimentoCaixaJson) => formataDinheiro(Math.abs(valor));

/** Gives launched lines to the payments that were entered for their senders since, and tells of each. */
export function matchEnteredLater(context: Context, caixaId: string, told: string): string[] {
  const { tipoMoeda } = accountOf(context, caixaId);
  return launchedUntil(context, caixaId, told).flatMap(({ own, line }) => {
    const { valor } = own;
    const payments = context
      .records(MovimentoCaixaSchema)
      .list({
        match: { valor, source: ["PEDIDO", "TITULO"] },
        conditions: around([line.data!], NEAR.movement, AGAIN_DAYS),
      })
      .filter(
        (one) =>
          isStanding(one) &&
          !one.aReceber &&
          (one.caixa === caixaId || mayBeHere(context, one, tipoMoeda)) &&
          isEnteredAfter(one.id, own.id) &&
          dayNumber(told) - dayNumber(one.createdAt) >= TOLD_DAYS &&
          !linesOf(context, one).length,
      );
    const [payment] = ofSender(context, line, payments, ({ pessoaNome }) => pessoaNome);
    if (!payment) return [];
    // It may have a line of its own that nobody has matched yet.
    const conditions = around([payment.createdAt!], NEAR.movement, NEAR.movement, "data");
    if (lines(context).exists({ match: { caixaId, valor, situacao: "PENDENTE" }, conditions })) return [];
    lines(context).update(line.id!, { ...line, situacao: "PENDENTE" });
    const here = payment.caixa === caixaId ? payment : bringHere(context, line, payment);
    match(context, { lancamentoId: line.id, movimentoCaixaId: here.id });
    return `${money(own)} de ${payment.pessoaNome}, lançados do extrato em ${onDay(line.data)}, estavam também em "${payment.descricao}". Agora contam uma vez.`;
  });
}

/** Tells of open debts that were entered since the last statement (`since`: its id), and whose money had been launched before: they may be paid. */
export function owedOnceMore(context: Context, caixaId: string, told: string, since?: string): string[] {
  return launchedUntil(context, caixaId, told).flatMap(({ own, line }) => {
    const open = titles(context)
      .list({
        match: { tipo: own.valor! > 0 ? "rec" : "pag", situacao: "PENDENTE", valor: Math.abs(own.valor!) },
        conditions: [ownDebt, ...around([line.data!], NEAR.title, AGAIN_DAYS, "vencimento")],
      })
      .filter(({ id, faturaId }) => !faturaId && isEnteredAfter(id, own.id) && isEnteredAfter(id, since));
    const [title] = ofSender(context, line, open, ({ pessoaNome }) => pessoaNome);
    if (!title) return [];
    return `A conta nº ${title.numero}, de ${title.pessoaNome}, está em aberto, mas ${money(own)} já estão lançados do extrato (${onDay(line.data)}). Se for o mesmo dinheiro, desfaça essa linha e concilie-a com a conta.`;
  });
}
