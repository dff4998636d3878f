/** Lines of a statement's file: which are new, and whose they are. */
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { SaldoBancoSchema, type ExtratoLancamentoJson, type SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { countText } from "../../../../src/core/format/numbers.ts";
import { dayOf, dayText } from "../../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { fold } from "../../../core/filter.ts";
import { daySpan } from "../../../core/zone.ts";
import { titleLabel, titles } from "../../titles/shared/titles.ts";
import { bounded } from "../shared/balances.ts";
import { lines } from "../shared/statementLines.ts";
import { change, ignore } from "./matching.ts";
import { sistersRead } from "./sisters.ts";
import { digits, type Statement, type StatementLine } from "./statementFile.ts";

export const noon = (day: string) => new Date(`${day}T12:00:00`).toISOString();

/**
 * Keys for the lines of a file. Banks repeat ids, and equal payments on one day are different, so the key has the place
 * among equal lines.
 */
function withKeys(caixaId: string, read: readonly StatementLine[]): { key: string; line: StatementLine }[] {
  const seen = new Map<string, number>();
  return read.map((line) => {
    const same = [caixaId, line.bankId || line.text, line.day, line.amount].join("|");
    const place = (seen.get(same) ?? 0) + 1;
    seen.set(same, place);
    return { key: `${same}|${place}`, line };
  });
}

type KeyedLine = ReturnType<typeof withKeys>[number];

interface Compared {
  fresh: KeyedLine[];
  /** Lines that equal a stored one, without an id of the bank that proves it. */
  alike: KeyedLine[];
  /** Stored lines of other amounts than the file has on their day. */
  missing: ExtratoLancamentoJson[];
}

/** A bank may send lines again in another format or with new ids: each stored line of the day matches one in the file. */
function compare(read: readonly KeyedLine[], stored: readonly ExtratoLancamentoJson[]): Compared {
  const placeOf = (day: string, cents: Cents) => `${day} ${cents}`;
  const keys = new Set(read.map(({ key }) => key));
  const known = new Set(stored.map(({ chave }) => chave));
  const others = Map.groupBy(
    stored.filter(({ chave = "" }) => !keys.has(chave)),
    ({ data, valor }) => placeOf(dayOf(data!), toCents(valor)),
  );
  const [fresh, alike]: [KeyedLine[], KeyedLine[]] = [[], []];
  for (const one of read) {
    const { key, line } = one;
    if (known.has(key)) {
      if (!line.bankId) alike.push(one);
      continue;
    }
    const same = others.get(placeOf(line.day, line.amount)) ?? [];
    const index = same.findIndex(
      ({ descricao = "", documento }) =>
        fold(descricao) === fold(line.text) || Boolean(documento) !== Boolean(line.bankId),
    );
    if (index >= 0) same.splice(index, 1);
    (index < 0 ? fresh : alike).push(one);
  }
  for (const { line } of read) others.delete(placeOf(line.day, line.amount));
  return { fresh, alike, missing: [...others.values()].flat() };
}

/** Which of the lines that only look like stored ones are equal payments that came later, in a file that tells the rest of a day. */
function laterOnes(
  context: Context,
  caixaId: string,
  { fresh, alike, missing }: Compared,
  balance: Statement["balance"],
): KeyedLine[] {
  const known = context.records(SaldoBancoSchema).find(caixaId);
  if (known && balance && balance.day >= dayOf(known.data!)) {
    // The bank's balance grows by what is new.
    const centsOf = (list: readonly KeyedLine[]) => list.reduce((cents, { line }) => cents + line.amount, 0);
    const grown = balance.amount - toCents(known.saldo) - centsOf(fresh);
    if (!grown) return [];
    if (grown === centsOf(alike)) return alike;
  }
  // Otherwise the file is the rest of the latest day if it lacks most of what is stored of it. Without the bank's ids, nobody can tell.
  const last = lines(context).first({ match: { caixaId }, orderBy: [{ fieldName: "data", direction: "DESC" }] });
  const day = last && dayOf(last.data!);
  const before = missing.filter(
    ({ data, documento, importacaoId }) => documento && importacaoId && dayOf(data!) === day,
  );
  const ofDay = alike.filter(({ line }) => line.day === day);
  return before.length >= ofDay.length ? ofDay.filter(({ line }) => line.bankId) : [];
}

/** The lines of a statement that are not stored yet. */
export function newLines(context: Context, caixaId: string, { lines: read, balance }: Statement): KeyedLine[] {
  const days = read.map(({ day }) => day).sort();
  if (!days.length) return [];
  const compared = ["chave", "data", "valor", "descricao", "documento", "importacaoId"] as const;
  const stored = [
    ...lines(context).parts(compared, {
      match: { caixaId },
      conditions: bounded("data", ["GTE", noon(days[0]!)], ["LTE", noon(days.at(-1)!)]),
    }),
  ];
  const keyed = withKeys(caixaId, read);
  const found = compare(keyed, stored);
  const wanted = new Set([...found.fresh, ...laterOnes(context, caixaId, found, balance)]);
  const taken = new Set(stored.map(({ chave }) => chave));
  return keyed
    .filter((one) => wanted.has(one))
    .map(({ key, line }) => {
      // Later files with the whole day find the line at its place among equal ones.
      let free = key;
      for (let place = 2; taken.has(free); place++) free = key.replace(/\d+$/, String(place));
      taken.add(free);
      return { key: free, line };
    });
}

const INCLUDED = "Já está no saldo inicial";

/** Ignores lines of days before the account's opening balance, which has their money already. */
export function ignoreBeforeOpening(
  context: Context,
  { saldoInicial, dataSaldoInicial }: CaixaJson,
  stored: readonly ExtratoLancamentoJson[],
): string[] {
  if (!toCents(saldoInicial) || !dataSaldoInicial) return [];
  const start = dayOf(dataSaldoInicial);
  const before = stored.filter(({ data }) => dayOf(data!) < start).map(({ id }) => id!);
  const count = Number(ignore(context, before, `${INCLUDED} de ${dayText(start)}`));
  if (!count) return [];
  return [
    `O saldo inicial de ${dayText(start)} já tem ${countText(count, "lançamento anterior", "lançamentos anteriores")} do arquivo, que não precisam ser lançados.`,
  ];
}

/** Proposals of less are often another debt of the same amount. */
const LIKELY = 0.7;

/** A list of debts may be older than the last payments in the former system: somebody would pay or ask for them again. */
export function paidBeforeOpening(
  context: Context,
  { saldoInicial, dataSaldoInicial }: CaixaJson,
  stored: readonly ExtratoLancamentoJson[],
  proposals: readonly SugestaoJson[],
): string[] {
  if (!toCents(saldoInicial) || !dataSaldoInicial) return [];
  const before = new Set(stored.flatMap(({ id, data }) => (dayOf(data!) < dayOf(dataSaldoInicial) ? id : [])));
  const paid = proposals.flatMap(({ lancamentoId, contaId, confianca = 0 }) => {
    const title =
      contaId && confianca >= LIKELY && before.has(lancamentoId) ? titles(context).find(contaId) : undefined;
    return title && !title.origem ? titleLabel(title) : [];
  });
  return paid.length
    ? [`Parecem pagas antes do saldo inicial, e estão em aberto aqui: ${paid.join("; ")}. Confira, e cancele as pagas.`]
    : [];
}

/** An opening balance may be typed or corrected after the first statement was read. */
export function followOpening(context: Context, account: CaixaJson): void {
  const ignored = lines(context)
    .list({ match: { caixaId: account.id, situacao: "IGNORADO" } })
    .filter(({ motivo }) => motivo?.startsWith(INCLUDED));
  change(
    context,
    ignored.map(({ id }) => id!),
    ["IGNORADO"],
    { situacao: "PENDENTE", motivo: "" },
  );
  ignoreBeforeOpening(context, account, lines(context).list({ match: { caixaId: account.id, situacao: "PENDENTE" } }));
}

const numberOf = ({ bankAccount }: CaixaJson) => digits(bankAccount?.account);

/** A file may have the branch before the number, and the file or the register may leave out its check digit. */
const isNumber = (own: string, told: string) =>
  Boolean(own) && (told.endsWith(own) || own.endsWith(told) || told.slice(0, -1) === own || own.slice(0, -1) === told);

/** The account's statement in a file, with warnings about others in it. */
export function ownStatement(
  context: Context,
  account: CaixaJson,
  all: readonly Statement[],
): { statement: Statement; avisos: string[] } {
  const number = numberOf(account);
  const own = all.find((one) => number && one.account === number) ?? all.find((one) => isNumber(number, one.account));
  const [first] = all;
  if (!own && all.length > 1) {
    const numbers = all.map((one) => one.account).join(", ");
    throw invalid(
      `O arquivo tem extratos de várias contas (${numbers}), e nenhuma é "${account.nome}". Confira o número dela no cadastro de contas.`,
      "arquivo",
    );
  }
  const statement = own ?? first;
  demandOwnStatement(context, account, statement.account);
  const currency = account.tipoMoeda || "BRL";
  if (statement.currency && statement.currency !== currency)
    throw invalid(`O extrato é em ${statement.currency}, e a conta "${account.nome}" é em ${currency}.`, "arquivo");
  const others = all
    .filter((one) => one !== statement && one.lines.length)
    .map((one) => `${countText(one.lines.length, "lançamento", "lançamentos")} da conta ${one.account}`);
  return {
    statement,
    avisos: [
      ...(others.length ? [`O arquivo tem também ${others.join(" e ")}, que ficaram de fora.`] : []),
      ...(statement.isOneWay
        ? [
            "Nada no arquivo distingue o que entrou do que saiu: tudo foi lido como dinheiro que entrou. Confira antes de conciliar.",
          ]
        : []),
    ],
  };
}

function demandOwnStatement(context: Context, account: CaixaJson, told: string): void {
  if (!told || isNumber(numberOf(account), told)) return;
  const other = context
    .records(CaixaSchema)
    .list()
    .find((candidate) => isNumber(numberOf(candidate), told));
  if (other)
    throw invalid(`O extrato é da conta ${told}, que aqui é "${other.nome}", e não de "${account.nome}".`, "arquivo");
  if (numberOf(account))
    throw invalid(
      `O extrato é da conta ${told}, e não de "${account.nome}" (${account.bankAccount!.account}).`,
      "arquivo",
    );
}

/** Conditions for lines since a moment and until another one, where they are given. */
export const within = (from?: string, until?: string) => [
  ...(from ? bounded("data", ["GTE", from]) : []),
  ...(until ? bounded("data", ["LTE", until]) : []),
];

/** Whoever works in two companies may have the wrong one before him: says whose account the statement is, or where it was read. */
export function warnOfSister(context: Context, account: CaixaJson, statement: Statement): string[] {
  const told = statement.account;
  if (told && isNumber(numberOf(account), told)) return [];
  return sistersRead(context).flatMap(({ there, name }) => {
    const accounts = there.records(CaixaSchema);
    const own = told ? accounts.list().find((one) => isNumber(numberOf(one), told)) : undefined;
    const theirs = own ?? accounts.find(readInto(there, statement) ?? "");
    return theirs
      ? `O extrato é de "${theirs.nome}" de ${name}. Se você abriu a empresa errada, desfaça esta importação.`
      : [];
  });
}

/** Another account into which most of these lines were read. The bank's own numbers tell. */
export function readInto(context: Context, { lines: brought }: Statement, id?: string): string | undefined {
  const days = brought.map(({ day }) => noon(day)).sort();
  if (days.length < 3) return undefined;
  const keyOf = (documento: string, data: string, valor?: number) => `${documento}|${dayOf(data)}|${toCents(valor)}`;
  const elsewhere = new Map(
    lines(context)
      .list({ conditions: within(days[0], days.at(-1)) })
      .flatMap(({ caixaId, documento, data = "", valor }) =>
        documento && caixaId !== id ? [[keyOf(documento, data, valor), caixaId!]] : [],
      ),
  );
  const same = brought.flatMap(
    ({ bankId, day, amount }) => (bankId && elsewhere.get(keyOf(bankId, noon(day), fromCents(amount)))) || [],
  );
  return same.length > brought.length / 2 ? same[0] : undefined;
}

/** Stores the balance that the bank reports; false if it was known already or is outdated. */
export function keepBalance(
  context: Context,
  id: string,
  { amount, day }: { amount: number; day: string },
  importacaoId: string,
): boolean {
  const balances = context.records(SaldoBancoSchema);
  const known = balances.find(id);
  const data = new Date(daySpan(day)!.end).toISOString();
  const next = { saldo: fromCents(amount), data, importacaoId };
  // If a file is imported again, the balance stays with the first import.
  if (known && (known.data! > data || (known.data === data && known.saldo === next.saldo))) return false;
  if (known) balances.update(id, next);
  else balances.create(next, id);
  return true;
}
