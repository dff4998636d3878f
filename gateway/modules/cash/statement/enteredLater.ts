/** What was entered after its money had been launched from the statement: it must not stand in the books twice, nor be paid twice. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import type { Context } from "../../../core/context.ts";
import { ownDebt, titles } from "../../titles/shared/titles.ts";
import { accountOf } from "../shared/accounts.ts";
import { around } from "../shared/balances.ts";
import { isStanding } from "../shared/movements.ts";
import { lines, linesOf, matchedTogether, movementsOfLine } from "../shared/statementLines.ts";
import { onDay, type Recogniser } from "./asked.ts";
import { bringHere, mayBeHere, standsFor } from "./booked.ts";
import { isCorrection } from "./counterparts.ts";
import { match } from "./matching.ts";
import { billsIn, namesNobody } from "./names.ts";
import { ofFamily, ofSender } from "./people.ts";
import { AGAIN_DAYS, dayNumber, NEAR } from "./reach.ts";

/** So long after its day, a payment without a line of its own has none. */
const TOLD_DAYS = NEAR.movement;

/** How far back launched lines are looked through: statements are read once a month at least. */
export const LAUNCHED_DAYS = 60;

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

/** The line that brought this money, if it still stands for all of it and nothing else. */
export function lineLaunched(context: Context, movement: MovimentoCaixaJson): ExtratoLancamentoJson | undefined {
  const { id, source, sourceId = "" } = movement;
  const line = source === "EXTRATO" ? lines(context).find(sourceId) : linesOf(context, movement)[0];
  return line?.situacao === "CONCILIADO" && movementsOfLine(line).join() === id ? line : undefined;
}

const money = ({ valor = 0 }: MovimentoCaixaJson) => formataDinheiro(Math.abs(valor));

/**
 * What to tell of launched money whose payment or debt was entered since. The payment takes its line, and counts once. A debt that
 * was entered since the last statement (`since`: its id) may be paid.
 */
export function enteredSince(context: Context, own: MovimentoCaixaJson, told: string, since?: string): string[] {
  const line = lineLaunched(context, own);
  if (!line || matchedTogether(context, line).length > 1) return [];
  const payment = paymentSince(context, own, line, told);
  if (payment) {
    lines(context).update(line.id!, { ...line, situacao: "PENDENTE" });
    const here = payment.caixa === own.caixa ? payment : bringHere(context, line, payment);
    match(context, { lancamentoId: line.id, movimentoCaixaId: here.id });
    return [
      `${money(own)} de ${payment.pessoaNome}, lançados do extrato em ${onDay(line.data)}, estavam também em "${payment.descricao}". Agora contam uma vez.`,
    ];
  }
  const nameless = namelessSince(context, own, line, told, since);
  if (nameless)
    return [
      `"${nameless.descricao}" não está no extrato, mas ${money(own)} já estão lançados dele (${onDay(line.data)}). Se for o mesmo dinheiro, desfaça essa linha e lance-a de novo.`,
    ];
  const title = debtSince(context, own, line, since);
  return title
    ? [
        `A conta nº ${title.numero}, de ${title.pessoaNome}, está em aberto, mas ${money(own)} já estão lançados do extrato (${onDay(line.data)}). Se for o mesmo dinheiro, desfaça essa linha e concilie-a com a conta.`,
      ]
    : [];
}

/**
 * Payments of this amount that were entered after it had been launched, and have no line of their own; or what a count has found since to be no
 * cash, though it was typed as such.
 */
function paymentsSince(
  context: Context,
  { id, caixa: caixaId = "", valor }: MovimentoCaixaJson,
  line: ExtratoLancamentoJson,
): MovimentoCaixaJson[] {
  const { tipoMoeda } = accountOf(context, caixaId);
  return context
    .records(MovimentoCaixaSchema)
    .list({
      match: { valor, source: ["PEDIDO", "TITULO", "DEVOLUCAO", "ACERTO"] },
      conditions: around([line.data!], NEAR.movement, AGAIN_DAYS),
      orderBy: [{ fieldName: "createdAt" }],
    })
    .filter(
      (one) =>
        isStanding(one) &&
        !isCorrection(context, one) &&
        !one.aReceber &&
        (one.caixa === caixaId || mayBeHere(context, one, tipoMoeda)) &&
        isEnteredAfter(one.id, id) &&
        !linesOf(context, one).length,
    );
}

/** Banks say for which tax the money was, and not who gets it: the only one for the same thing. */
function forSame<Found>(
  { descricao, valor = 0 }: ExtratoLancamentoJson,
  found: readonly Found[],
  textOf: (one: Found) => string,
): Found | undefined {
  const kinds = valor < 0 ? billsIn(descricao) : [];
  const [same, ...others] = found.filter((one) => billsIn(textOf(one)).some((kind) => kinds.includes(kind)));
  return others.length ? undefined : same;
}

/** Whether the line has paid some boleto, of which it doesn't tell whose it was. */
const paysUnnamed = ({ descricao = "", valor = 0 }: ExtratoLancamentoJson): boolean =>
  valor < 0 && namesNobody(descricao);

/** Whether the payment may have a line of its own that nobody has matched yet. */
const isAwaited = (
  context: Context,
  { caixa: caixaId, valor }: MovimentoCaixaJson,
  { createdAt = "" }: MovimentoCaixaJson,
) =>
  lines(context).exists({
    match: { caixaId, valor, situacao: "PENDENTE" },
    conditions: around([createdAt], NEAR.movement, NEAR.movement, "data"),
  });

/** Parents pay for their children; whom the company pays is meant himself. */
const whose = ({ valor = 0 }: ExtratoLancamentoJson) => (valor > 0 ? ofFamily : ofSender);

/** The one of the line's sender or his family, or for what the line was. */
function paymentSince(
  context: Context,
  own: MovimentoCaixaJson,
  line: ExtratoLancamentoJson,
  told: string,
): MovimentoCaixaJson | undefined {
  const payments = paymentsSince(context, own, line).filter(
    ({ createdAt }) => dayNumber(told) - dayNumber(createdAt) >= TOLD_DAYS,
  );
  const [named] = whose(line)(context, line, payments, ({ pessoaNome }) => pessoaNome);
  const payment = named ?? forSame(line, payments, ({ descricao, pessoaNome }) => `${descricao} ${pessoaNome}`);
  return payment && !isAwaited(context, own, payment) ? payment : undefined;
}

/** The only one where it or the line names nobody, such as a sale that was forgotten at the till, or a boleto: it may be this money. */
function namelessSince(
  context: Context,
  own: MovimentoCaixaJson,
  line: ExtratoLancamentoJson,
  told: string,
  since?: string,
): MovimentoCaixaJson | undefined {
  const [payment, ...others] = paymentsSince(context, own, line).filter(
    ({ id, pessoaNome, createdAt }) =>
      (!pessoaNome || paysUnnamed(line)) && isEnteredAfter(id, since) && dayNumber(told) > dayNumber(createdAt),
  );
  return payment && !others.length && !isAwaited(context, own, payment) ? payment : undefined;
}

/** What the notice about it tells: whoever launches the line once more is asked about the sale that was entered since. */
export const forgottenThen: Recogniser = (asked) => {
  const { context, line } = asked;
  const launched = context.records(MovimentoCaixaSchema).find(line.movimentoCaixaId ?? "");
  if (launched?.source !== "EXTRATO") return undefined;
  const payment = paymentsSince(context, launched, line).find(({ pessoaNome }) => !pessoaNome || paysUnnamed(line));
  return payment && standsFor(asked, payment);
};

/** An open debt of the line's sender, or of whom it may have paid, that was entered after its money had been launched. */
function debtSince(
  context: Context,
  { id: launched, valor = 0 }: MovimentoCaixaJson,
  line: ExtratoLancamentoJson,
  since?: string,
): ContasJson | undefined {
  const day = dayNumber(line.data);
  // The rest of a sale for which a deposit had come is due weeks later.
  const isNear = ({ origem, createdAt, vencimento }: ContasJson) =>
    [vencimento, ...(origem === "PEDIDO" ? [createdAt] : [])]
      .map((moment) => dayNumber(moment) - day)
      .some((apart) => apart >= -NEAR.title && apart <= AGAIN_DAYS);
  const open = titles(context)
    .list({
      match: { tipo: valor > 0 ? "rec" : "pag", situacao: "PENDENTE", valor: Math.abs(valor) },
      conditions: [ownDebt],
    })
    .filter((one) => !one.faturaId && isEnteredAfter(one.id, launched) && isEnteredAfter(one.id, since) && isNear(one));
  const [named] = whose(line)(context, line, open, ({ pessoaNome }) => pessoaNome);
  const isOnly = open.length === 1 && paysUnnamed(line);
  return (
    named ??
    forSame(line, open, ({ descricao, pessoaNome }) => `${descricao} ${pessoaNome}`) ??
    (isOnly ? open[0] : undefined)
  );
}
