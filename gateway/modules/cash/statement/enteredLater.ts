/** What was entered after its money had been launched from the statement: it must not stand in the books twice, nor be paid twice. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import type { Context } from "../../../core/context.ts";
import { ownDebt, titles } from "../../titles/shared/titles.ts";
import { accountOf } from "../shared/accounts.ts";
import { isStanding } from "../shared/movements.ts";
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

/** Ids begin with the second in which they were drawn. */
export const isEnteredAfter = (id = "", other = "") => id.slice(0, 8) >= other.slice(0, 8);

/** The money that somebody has launched from the statement as new lately. `told`: the statement's last day. */
export const launchedUntil = (
  context: Context,
  caixaId: string,
  told: string,
  days = LAUNCHED_DAYS,
): MovimentoCaixaJson[] =>
  context
    .records(MovimentoCaixaSchema)
    .list({ match: { caixa: caixaId, source: "EXTRATO" }, conditions: around([told], days, 0) })
    .filter(isStanding);

const money = ({ valor = 0 }: MovimentoCaixaJson) => formataDinheiro(Math.abs(valor));

/**
 * What to tell of launched money whose payment or debt was entered since. The payment takes its line, and counts once. A debt that
 * was entered since the last statement (`since`: its id) may be paid.
 */
export function enteredSince(context: Context, own: MovimentoCaixaJson, told: string, since?: string): string[] {
  const line = lines(context).find(own.sourceId!);
  const isWhole = line?.situacao === "CONCILIADO" && movementsOfLine(line).join() === own.id;
  if (!isWhole || matchedTogether(context, line).length > 1) return [];
  const payment = paymentSince(context, own, line, told);
  if (payment) {
    lines(context).update(line.id!, { ...line, situacao: "PENDENTE" });
    const here = payment.caixa === own.caixa ? payment : bringHere(context, line, payment);
    match(context, { lancamentoId: line.id, movimentoCaixaId: here.id });
    return [
      `${money(own)} de ${payment.pessoaNome}, lançados do extrato em ${onDay(line.data)}, estavam também em "${payment.descricao}". Agora contam uma vez.`,
    ];
  }
  const title = debtSince(context, own, line, since);
  return title
    ? [
        `A conta nº ${title.numero}, de ${title.pessoaNome}, está em aberto, mas ${money(own)} já estão lançados do extrato (${onDay(line.data)}). Se for o mesmo dinheiro, desfaça essa linha e concilie-a com a conta.`,
      ]
    : [];
}

/** The payment of the line's sender that was entered after its money had been launched. */
function paymentSince(
  context: Context,
  { id, caixa: caixaId = "", valor }: MovimentoCaixaJson,
  line: ExtratoLancamentoJson,
  told: string,
): MovimentoCaixaJson | undefined {
  const { tipoMoeda } = accountOf(context, caixaId);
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
        isEnteredAfter(one.id, id) &&
        dayNumber(told) - dayNumber(one.createdAt) >= TOLD_DAYS &&
        !linesOf(context, one).length,
    );
  const [payment] = ofSender(context, line, payments, ({ pessoaNome }) => pessoaNome);
  if (!payment) return undefined;
  // It may have a line of its own that nobody has matched yet.
  const conditions = around([payment.createdAt!], NEAR.movement, NEAR.movement, "data");
  return lines(context).exists({ match: { caixaId, valor, situacao: "PENDENTE" }, conditions }) ? undefined : payment;
}

/** An open debt of the line's sender that was entered after its money had been launched. */
function debtSince(
  context: Context,
  { id: launched, valor = 0 }: MovimentoCaixaJson,
  line: ExtratoLancamentoJson,
  since?: string,
): ContasJson | undefined {
  const open = titles(context)
    .list({
      match: { tipo: valor > 0 ? "rec" : "pag", situacao: "PENDENTE", valor: Math.abs(valor) },
      conditions: [ownDebt, ...around([line.data!], NEAR.title, AGAIN_DAYS, "vencimento")],
    })
    .filter(({ id, faturaId }) => !faturaId && isEnteredAfter(id, launched) && isEnteredAfter(id, since));
  return ofSender(context, line, open, ({ pessoaNome }) => pessoaNome)[0];
}
