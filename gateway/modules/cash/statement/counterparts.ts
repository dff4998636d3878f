/** Movements and titles of which a bank line may be the money. */
import type { ExtratoLancamentoJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { storedAs } from "../../../../src/core/money/currencies.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isCard, passedOnTypes } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import { isRecurring } from "../../../../src/modules/titles/shared/recurring.ts";
import type { Context } from "../../../core/context.ts";
import type { Query } from "../../../core/filter.ts";
import { debtOn, lastDiscountDay } from "../../titles/shared/debt.ts";
import { titles } from "../../titles/shared/titles.ts";
import { accountOf } from "../shared/accounts.ts";
import { around } from "../shared/balances.ts";
import { EXPLAINED } from "../shared/explained.ts";
import { closings } from "../shared/drawer.ts";
import { isStanding } from "../shared/movements.ts";
import { wasOtherMoney } from "../shared/shownByBank.ts";
import { isBoleto, linesOf, withoutLines } from "../shared/statementLines.ts";
import { amountsOf } from "./people.ts";
import type { Counterpart } from "./singles.ts";
import { dayNumber, NEAR } from "./reach.ts";
import { MOVED, movedHere } from "./takingBack.ts";

export function* counterparts(
  context: Context,
  caixaId: string,
  open: readonly ExtratoLancamentoJson[],
  near = NEAR,
): Generator<Counterpart> {
  const days = open.map(({ data = "" }) => data);
  for (const amounts of amountsOf(open)) {
    yield* movementsOf(context, caixaId, amounts, around(days, near.movement));
    yield* openTitlesOf(context, caixaId, amounts, days, near.title);
  }
}

/**
 * Whether a till's count has only corrected the books with it: no money came or went. More Pix than was entered did come, until somebody enters it.
 */
export const isCorrection = (
  context: Context,
  { source, sourceId, tipoPagamento, caixa, valor, sourceKey }: MovimentoCaixaJson,
) =>
  source === "ACERTO" &&
  (toCents(valor) < 0 ||
    Boolean(sourceKey?.includes(EXPLAINED)) ||
    toCents(
      context.records(MovimentoCaixaSchema).sum("valor", { match: { source, sourceId, tipoPagamento, caixa } }),
    ) <= 0);

/** The day whose count has found this money: some are decided on days later. */
export const countedAt = (context: Context, { sourceId = "", createdAt }: MovimentoCaixaJson): Day =>
  dayOf(closings(context).find(sourceId)?.dataHoraFinal ?? createdAt!);

/**
 * Whether a line may stand for the movement alone. What was taken back counts as if it had never been, with what took it back; but where the bank
 * has told one of the two ways, it tells the other too.
 */
export function mayStand(context: Context, movement: MovimentoCaixaJson): boolean {
  if (isCorrection(context, movement) || wasOtherMoney(context, movement)) return false;
  const other = movement.reversedById || movement.reversesId;
  const counter = other && context.records(MovimentoCaixaSchema).find(other);
  // Pix that was entered in a till stands for its line by the movement that has brought it to the bank.
  return !counter || linesOf(context, counter).length > 0 || movedHere(context, counter.id!).length > 0;
}

/** What stands in the line's account some days around it, the earliest first, but for what an earlier match of the line has booked. */
export const standingAround = (
  context: Context,
  { id = "", caixaId, data = "" }: ExtratoLancamentoJson,
  match: Query<MovimentoCaixaJson>["match"],
  ...days: [before: number, after?: number]
): MovimentoCaixaJson[] =>
  context
    .records(MovimentoCaixaSchema)
    .list({
      match: { caixa: caixaId, ...match },
      conditions: around([data], ...days),
      orderBy: [{ fieldName: "createdAt" }],
    })
    .filter((one) => isStanding(one) && !one.sourceKey?.includes(id) && !isCorrection(context, one));

/** Where money went that has only changed its place, or whence it came: banks name that account as they name people. */
function otherAccount(context: Context, { source, sourceId, caixa }: MovimentoCaixaJson): string {
  if (source !== MOVED) return "";
  const both = context.records(MovimentoCaixaSchema).list({ match: { source, sourceId } });
  return both.find((one) => one.caixa !== caixa)?.caixaNome ?? "";
}

/** Movements of the account that are not matched yet. */
function* movementsOf(
  context: Context,
  caixaId: string,
  amounts: readonly Cents[],
  conditions: FilterConditionJson[],
): Generator<Counterpart> {
  const match = { caixa: caixaId, valor: amounts.map(fromCents) };
  const found = context.records(MovimentoCaixaSchema).list({ match, conditions });
  for (const movement of withoutLines(context, found)) {
    const { id = "", valor, createdAt, descricao = "" } = movement;
    const person = movement.pessoaNome || otherAccount(context, movement);
    const { tipoPagamento: way } = movement;
    if (!mayStand(context, movement)) continue;
    yield {
      kind: "movement",
      id,
      amount: toCents(valor),
      day: dayNumber(createdAt),
      person,
      way,
      proposal: { movimentoCaixaId: id, descricao, data: createdAt, valor },
    };
  }
}

export const proposalOf = (title: ContasJson): SugestaoJson => ({
  contaId: title.id,
  formaPagamentoId: title.formaPagamentoPadrao?.formaPagamentoId,
  descricao: `Conta nº ${title.numero}: ${title.descricao}${title.pessoaNome ? ` (${title.pessoaNome})` : ""}`,
  data: title.vencimento,
});

/** So many days back a customer is still asked for what he owes: beside older debts, which both have forgotten, he pays that of the month. */
const STILL_ASKED = 70;

/** Who is late pays what was due first, and not a later instalment of the same amount. `taken` is proposed already. */
export function dueFirst<Proposal extends SugestaoJson>(
  context: Context,
  proposal: Proposal,
  { valor, data = "", descricao }: ExtratoLancamentoJson,
  taken: ReadonlySet<string> = new Set(),
): Proposal {
  const next = proposal.contaId ? titles(context).find(proposal.contaId) : undefined;
  if (!next?.pessoaId) return proposal;
  const { tipo, pessoaId, tipoMoeda } = next;
  const [day, due] = [dayOf(data), dayOf(next.vencimento!)];
  const isDue = due <= day;
  // A boleto is for its own month.
  if (isDue && (tipo !== "rec" || isBoleto(descricao))) return proposal;
  const since = isDue ? addDays(day, -STILL_ASKED) : "";
  const late = titles(context)
    .list({
      match: { situacao: "PENDENTE", tipo, pessoaId, tipoMoeda },
      conditions: [{ fieldName: "vencimento", fieldType: "DATE", operator: "LT", value: isDue ? due : day }],
      orderBy: [{ fieldName: "vencimento" }],
    })
    .find(
      ({ id = "", faturaId, valorAberto, divida, vencimento }) =>
        dayOf(vencimento!) >= since &&
        !faturaId &&
        !taken.has(id) &&
        [valorAberto, divida].some((owed) => toCents(owed) === Math.abs(toCents(valor))),
    );
  return late ? { ...proposal, ...proposalOf(late) } : proposal;
}

/**
 * What may be paid for a title since a day. Who has paid before his payment is read here owes no fine, and others leave it out. He may have paid
 * less in time.
 */
export function askedBy(title: ContasJson, since: Day): ReadonlySet<Cents> {
  if (title.faturaId) return new Set();
  const sign = title.tipo === "pag" ? -1 : 1;
  const until = title.descontoDiaPercentual || title.descontoDiaValor ? lastDiscountDay(title) : "";
  const early = until < since ? 0 : debtOn(title, until).total;
  const amounts = [title.divida, title.valorAberto, fromCents(early)].map((value) => toCents(value) * sign);
  return new Set(amounts.filter((amount) => amount !== 0));
}

/** Nobody gives a discount to whom has so many days left. */
const EARLY_DAYS = 30;

/** A cent less and a cent more: card companies round the fee of each instalment in their own way. */
const besides = (valor: number): number[] => [-1, 1].map((cent) => fromCents(toCents(valor) + cent));

/** Open titles of these amounts that lines of some days may have paid; `near`: how far around them they are due. */
function* openTitlesOf(
  context: Context,
  caixaId: string,
  amounts: readonly Cents[],
  days: readonly string[],
  near: number,
): Generator<Counterpart> {
  // Only titles in the account's currency, since the bank does not tell the exchange rate.
  const tipoMoeda = storedAs(accountOf(context, caixaId).tipoMoeda);
  const match = { situacao: "PENDENTE", tipoMoeda };
  const owed = amounts.map((amount) => fromCents(Math.abs(amount)));
  const due = around(days, near, near, "vencimento");
  const early = around(days, 1, Math.min(near, EARLY_DAYS), "vencimento");
  // Each of them finds its titles in an index: very many may be open.
  const queries = [
    ...["divida", "valorAberto"].map((name) => ({ match: { ...match, [name]: owed }, conditions: due })),
    { match: { ...match, tipoPagamento: passedOnTypes, valorAberto: owed.flatMap(besides) }, conditions: due },
    ...["descontoDiaPercentual", "descontoDiaValor"].map((fieldName) => ({
      match,
      conditions: [...early, { fieldName, operator: "GT" as const, value: "0" }],
    })),
  ];
  const all = new Map(queries.flatMap((query) => titles(context).list(query)).map((title) => [title.id, title]));
  const found = [...all.values()].toSorted((one, other) => one.vencimento!.localeCompare(other.vencimento!));
  const since = dayOf(days.reduce((one, other) => (one < other ? one : other)));
  for (const title of found) {
    const { id = "", vencimento, pessoaNome: person = "" } = title;
    const asked = [...askedBy(title, since)].map((amount) => ({ amount, isRounded: false }));
    const rounded =
      title.tipo === "rec" && isOperators(title)
        ? besides(title.valorAberto!).map((valor) => ({ amount: toCents(valor), isRounded: true }))
        : [];
    for (const { amount, isRounded } of [...asked, ...rounded])
      if (amounts.includes(amount))
        yield {
          kind: "title",
          id,
          amount,
          isRounded,
          day: dayNumber(vencimento),
          ...(isOperators(title) ? { person: "", operator: person } : { person }),
          isPunctual: isCard(title.tipoPagamento) || (title.tipo === "pag" && isRecurring(title)),
          proposal: { ...proposalOf(title), valor: fromCents(amount) },
        };
  }
}
