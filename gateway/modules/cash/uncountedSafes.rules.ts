/**
 * The drawer is counted each evening, and the safe by nobody: what a cashier was to bring there, or has taken more of than she says, lacks in it
 * without a name. So whoever accepts closings is asked now and then to count it, and reads who has brought and taken how much. The same holds for
 * a bank account of which nobody reads a statement, while others have theirs: what was sent elsewhere may stand there as transferred.
 */
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isForeign } from "../../../src/core/money/currencies.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { someOf, WORTH_A_LOOK } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { isUntold } from "../../core/notifications.ts";
import { ASKED_FOR_DAYS, joinWeek, questionsAbout } from "../../core/weekWord.ts";
import { cashAccounts } from "./shared/accounts.ts";
import { balanceOf, during } from "./shared/balances.ts";
import { lines } from "./shared/statementLines.ts";
import { turns } from "./shared/turns.ts";

const permission = "financeiro.fechamento_caixa.aceita";
/** What these people bring and take needs no question. */
const trusted = "sistema.usuario.altera";
const KNOWN = "gateway.UncountedSafes";
/** Many empty it within four weeks: then nothing can lack. */
const DAYS = 28;

const isBank = ({ tipo }: CaixaJson): boolean => tipo === "TIPO_CAIXA_BANCO";

const safesOf = (context: Context): CaixaJson[] => {
  const ofSales = cashAccounts(context);
  const lately = between("data", startOf(addDays(today(), -ASKED_FOR_DAYS)), new Date().toISOString());
  const read = new Set(Array.from(lines(context).parts(["caixaId"], { conditions: lately }), ({ caixaId }) => caixaId));
  return context
    .records(CaixaSchema)
    .list()
    .filter((account) => {
      const { id = "", tipo, tipoMoeda, inativo } = account;
      const isElsewhere = tipo === "TIPO_CAIXA_CARTAO" || isForeign(tipoMoeda);
      const isSeen = isBank(account) && (!read.size || read.has(id));
      return !inativo && !isElsewhere && !isSeen && !ofSales.includes(id);
    });
};

/** Whether less than a slip was in it at some time. */
function wasEmpty(balance: Cents, movements: readonly MovimentoCaixaJson[]): boolean {
  let before = balance;
  return [0, ...movements.toReversed().map(({ valor }) => toCents(valor))].some((cents) => {
    before -= cents;
    return before < WORTH_A_LOOK;
  });
}

/** "Caio R$ 300,00, Carla R$ 200,00" */
function sumsBy(movements: readonly MovimentoCaixaJson[]): string {
  const sums = Array.from(
    Map.groupBy(movements, ({ userName = "" }) => userName),
    ([name, own]) => ({ name, cents: Math.abs(addCents(own.map(({ valor }) => toCents(valor)))) }),
  );
  const largest = sums.toSorted((one, other) => other.cents - one.cents);
  return someOf(largest.map(({ name, cents }) => `${name} ${formataDinheiro(fromCents(cents))}`));
}

function questionOf(context: Context, account: CaixaJson, since: Day): string {
  const { id = "", nome } = account;
  const movements = context.records(MovimentoCaixaSchema).list({
    match: { caixa: id },
    conditions: during(["GTE", startOf(since)]),
    orderBy: [{ fieldName: "createdAt" }],
  });
  // The change of a till never left its drawer: accepting a closing has only booked it here, and the next opening back.
  const isChange = ({ source, sourceId = "" }: MovimentoCaixaJson) =>
    source === "ABERTURA" && turns(context).find(sourceId) !== undefined;
  const byStaff = movements.filter((movement) => isUntold(context, trusted, movement.userId) && !isChange(movement));
  const balance = balanceOf(context, id);
  const monthAgo = startOf(addDays(today(), -DAYS));
  const isNew = !byStaff.length || byStaff[0]!.createdAt! > monthAgo;
  const lately = movements.filter(({ createdAt = "" }) => createdAt > monthAgo);
  if (isNew || wasEmpty(balance, lately)) return "";
  const { brought = [], taken = [] } = Object.groupBy(byStaff, ({ valor }) =>
    Number(valor) > 0 ? "brought" : "taken",
  );
  const who = [brought.length && `levaram: ${sumsBy(brought)}`, taken.length && `tiraram: ${sumsBy(taken)}`];
  const what = isBank(account) ? "confira no banco o saldo" : "conte o dinheiro";
  return `${nome}: ${what}, que deve ser ${formataDinheiro(fromCents(balance))} (${who.filter(Boolean).join("; ")})`;
}

joinWeek({
  permission,
  textOf(context, _from, _until, note) {
    const safes = new Map(safesOf(context).map((safe) => [safe.id!, safe]));
    const longAgo = addDays(today(), -ASKED_FOR_DAYS);
    return questionsAbout(context, note, KNOWN, [...safes.keys()], (id) =>
      questionOf(context, safes.get(id)!, longAgo),
    );
  },
});
