/** Payments that were entered after their money had been launched from the statement: it must not stand in the books twice. */
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import type { Context } from "../../../core/context.ts";
import { lines, linesOf, matchedTogether, movementsOfLine } from "../shared/statementLines.ts";
import { onDay } from "./asked.ts";
import { match } from "./matching.ts";
import { ofSender } from "./people.ts";
import { AGAIN_DAYS, around, dayNumber, NEAR } from "./reach.ts";

/** So long after its day, a payment without a line of its own has none. */
const TOLD_DAYS = NEAR.movement;

/** How far back launched lines are looked through: statements are read once a month at least. */
const LAUNCHED_DAYS = 60;

const isStanding = ({ reversedById, reversesId }: MovimentoCaixaJson) => !reversedById && !reversesId;

/** Ids begin with the second in which they were drawn. */
const isEnteredAfter = (one: MovimentoCaixaJson, other: MovimentoCaixaJson) =>
  one.id!.slice(0, 8) >= other.id!.slice(0, 8);

/** Gives launched lines to the payments that were entered for their senders since, and tells of each. `told`: the statement's last day. */
export function matchEnteredLater(context: Context, caixaId: string, told: string): string[] {
  const movements = context.records(MovimentoCaixaSchema);
  const launched = movements
    .list({ match: { caixa: caixaId, source: "EXTRATO" }, conditions: around([told], LAUNCHED_DAYS, 0) })
    .filter(isStanding);
  return launched.flatMap((own) => {
    const { valor, sourceId = "" } = own;
    const line = lines(context).find(sourceId);
    if (line?.situacao !== "CONCILIADO" || movementsOfLine(line).join() !== own.id) return [];
    if (matchedTogether(context, line).length > 1) return [];
    const payments = movements
      .list({
        match: { caixa: caixaId, valor, source: ["PEDIDO", "TITULO"] },
        conditions: around([line.data!], NEAR.movement, AGAIN_DAYS),
      })
      .filter(
        (one) =>
          isStanding(one) &&
          isEnteredAfter(one, own) &&
          dayNumber(told) - dayNumber(one.createdAt) >= TOLD_DAYS &&
          !linesOf(context, one).length,
      );
    const [payment] = ofSender(context, line, payments, ({ pessoaNome }) => pessoaNome);
    if (!payment) return [];
    // It may have a line of its own that nobody has matched yet.
    const conditions = around([payment.createdAt!], NEAR.movement, NEAR.movement, "data");
    if (lines(context).exists({ match: { caixaId, valor, situacao: "PENDENTE" }, conditions })) return [];
    lines(context).update(line.id!, { ...line, situacao: "PENDENTE" });
    match(context, { lancamentoId: line.id, movimentoCaixaId: payment.id });
    return `${formataDinheiro(valor)} de ${payment.pessoaNome}, lançados do extrato em ${onDay(line.data)}, estavam também em "${payment.descricao}". Agora contam uma vez.`;
  });
}
