/** Bank statements: each line is stored once, and matched with one movement of the account. */
import { BoletoSchema } from "#schema/boleto/boleto_pb.js";
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import {
  ConciliacaoService,
  ImportacaoExtratoSchema,
  SaldoBancoSchema,
  type ConciliarItemJson,
  type ExtratoLancamentoJson,
  type ImportErrorJson,
  type SugestaoJson,
} from "#schema/conciliacao/conciliacao_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { decodeText } from "../../../src/core/format/encoding.ts";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isSameCurrency, storedAs } from "../../../src/core/money/currencies.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, percentOf, share, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import {
  drawerSources,
  neutralSources,
  type MovementSource,
} from "../../../src/modules/cash/shared/movementSources.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective, openCharges, owedCents } from "../../../src/modules/orders/shared/totals.ts";
import { isCard, isPassedOn, passedOnTypes } from "../../../src/modules/titles/shared/paymentTypes.ts";
import { isOperators } from "../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { noteRest } from "../../core/once.ts";
import { inPortions } from "../../core/pieces.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { giveBackPayment, receivePayments } from "../orders/shared/receiving.ts";
import { debtOn, lastDiscountDay } from "../titles/shared/debt.ts";
import {
  bookPayment,
  cancelPayment,
  lowerPayable,
  methodOf,
  ownDebt,
  raisePayable,
  titles,
  toPay,
} from "../titles/shared/titles.ts";
import { choose, comingTo, groupsFor, receiptsIn, type Piece } from "./groups.ts";
import { payRestBack, priceOfFound, SOLD, takeBackFound } from "../titles/shared/soldLetters.ts";
import { knownPeople } from "./knownPeople.ts";
import {
  candidatesFor,
  fullyNamedIn,
  isNamedIn,
  isOtherWay,
  namesOf,
  propose,
  sendersOf,
  type Counterpart,
  type OpenLine,
} from "./proposals.ts";
import { accountOf, cashAccounts } from "./shared/accounts.ts";
import { BANK_FEES } from "./shared/standardChart.ts";
import { accountCalled } from "./shared/usualPlaces.ts";
import { balanceOf, bounded, during } from "./shared/balances.ts";
import { transferPlace } from "./shared/drawer.ts";
import { demandPostable } from "./shared/chart.ts";
import { FEE, findMovement, postMovement, reverseMovement, staysOutside, transferMoney } from "./shared/movements.ts";
import { GROUP_DAYS, isCollected, lines, linesOf, matchedTogether, movementsOfLine } from "./shared/statementLines.ts";
import { readStatements, type Statement, type StatementLine } from "./statementFile.ts";

const { method } = ConciliacaoService;
const DAY = 86_400_000;
const noon = (day: string) => new Date(`${day}T12:00:00`).toISOString();
const dayNumber = (moment = "") => Math.round(Date.parse(`${dayOf(moment)}T00:00:00Z`) / DAY);

/** Adds a line by hand, for banks without complete files. */
rule(method.create, ({ extratoLancamento = {} }, context) => {
  const { caixaId = "", descricao = "", data, valor, documento, observacao } = extratoLancamento;
  const account = context.records(CaixaSchema).get(caixaId);
  if (!descricao.trim()) throw invalid("Informe a descrição da linha.", "extratoLancamento.descricao");
  if (!data) throw invalid("Informe a data da linha.", "extratoLancamento.data");
  if (!toCents(valor)) throw invalid("Informe o valor da linha.", "extratoLancamento.valor");
  const line = {
    caixaId: account.id,
    descricao: descricao.trim(),
    data,
    valor: fromCents(toCents(valor)),
    documento,
    observacao,
    chave: `${caixaId}|${newId()}`,
    situacao: "PENDENTE",
  };
  return { extratoLancamento: lines(context).create(line) };
});

const demandFree = ({ situacao, descricao = "" }: ExtratoLancamentoJson): void => {
  if (situacao === "CONCILIADO")
    throw invalid(`"${descricao}" está conciliado. Desfaça a conciliação antes de excluir.`);
};

rule(method.delete, ({ id = "", hard }, context) =>
  context.transaction(() => {
    const line = lines(context).get(id);
    demandFree(line);
    takeBackPaid(context, line);
    lines(context).delete(id, hard);
    // Remove the bank's balance with the last line of the statement.
    const balances = context.records(SaldoBancoSchema);
    if (!lines(context).exists({ match: { caixaId: line.caixaId } }) && balances.find(line.caixaId!))
      balances.remove(line.caixaId!);
    return { id };
  }),
);

const imports = (context: Context) => context.records(ImportacaoExtratoSchema);

rule(method.listImportacoes, ({ caixaId = "" }, context) => ({
  importacoes: imports(context).list({
    match: { caixaId },
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: 50,
  }),
}));

/** Undoes an import: removes the file's lines and the balance that it brought. */
rule(method.desfazerImportacao, ({ id = "" }, context) =>
  context.transaction(() => {
    const { caixaId = "", saldoAntes } = imports(context).get(id);
    const own = lines(context).list({ match: { importacaoId: id } });
    own.forEach(demandFree);
    for (const line of own) {
      // The line was unmatched before, so reverse what its earlier match has booked.
      takeBackFormer(context, line);
      lines(context).remove(line.id!);
    }
    const balances = context.records(SaldoBancoSchema);
    if (balances.find(caixaId)?.importacaoId === id) {
      if (saldoAntes) balances.update(caixaId, saldoAntes);
      else balances.remove(caixaId);
    }
    // Later imports must not restore the balance of this one when they are undone.
    for (const later of imports(context).list({ match: { caixaId } }))
      if (later.saldoAntes?.importacaoId === id) imports(context).update(later.id!, { ...later, saldoAntes });
    imports(context).remove(id);
    return { excluidos: own.length };
  }),
);

// --- Importing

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
function newLines(context: Context, caixaId: string, { lines: read, balance }: Statement): KeyedLine[] {
  const days = read.map(({ day }) => day).sort();
  if (!days.length) return [];
  const stored = lines(context).list({
    match: { caixaId },
    conditions: bounded("data", ["GTE", noon(days[0]!)], ["LTE", noon(days.at(-1)!)]),
    limit: 0,
  });
  const keyed = withKeys(caixaId, read);
  const compared = compare(keyed, stored);
  const wanted = new Set([...compared.fresh, ...laterOnes(context, caixaId, compared, balance)]);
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

/** The digits of the account number. */
const numberOf = ({ bankAccount }: CaixaJson) => (bankAccount?.account ?? "").replace(/\D/g, "").replace(/^0+/, "");
/** A file may have the branch before the number, and the file or the register may leave out its check digit. */
const isNumber = (own: string, told: string) =>
  Boolean(own) && (told.endsWith(own) || own.endsWith(told) || told.slice(0, -1) === own || own.slice(0, -1) === told);

/** The account's statement in a file, with warnings about others in it. */
function ownStatement(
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

rule(method.importarExtrato, ({ caixaId = "", arquivo = "", arquivoNome }, context) => {
  const account = context.records(CaixaSchema).get(caixaId);
  const all = readStatements(decodeText(Buffer.from(arquivo, "base64")));
  if (!all.length)
    throw invalid(
      "O arquivo não é um extrato que o sistema conheça. Exporte-o do banco em OFX, CNAB 240 ou CSV com data, descrição e valor.",
      "arquivo",
    );
  const { statement, avisos } = ownStatement(context, account, all);
  return context.transaction(() => {
    const stored: ExtratoLancamentoJson[] = [];
    const importacaoId = newId();
    const saldoAntes = context.records(SaldoBancoSchema).find(caixaId);
    for (const { key, line } of newLines(context, caixaId, statement)) {
      stored.push(
        lines(context).create({
          caixaId,
          chave: key,
          descricao: line.text,
          data: noon(line.day),
          valor: fromCents(line.amount),
          documento: line.bankId,
          situacao: "PENDENTE",
          importacaoId,
        }),
      );
    }
    const isTold = Boolean(statement.balance) && keepBalance(context, caixaId, statement.balance!, importacaoId);
    if (stored.length || isTold) {
      const { user } = context.caller;
      imports(context).create(
        { caixaId, arquivoNome, lancamentos: stored.length, saldoAntes, userName: user?.name },
        importacaoId,
      );
    }
    // Match lines with certain counterparts at once.
    const sure = stored.length
      ? proposalsFor(context, caixaId, stored).filter(
          ({ movimentoCaixaId, confianca }) => movimentoCaixaId && confianca! >= 0.96,
        )
      : [];
    for (const { lancamentoId, movimentoCaixaId } of sure) match(context, { lancamentoId, movimentoCaixaId });
    return {
      importados: String(stored.length),
      duplicados: String(statement.lines.length - stored.length),
      total: String(statement.lines.length + statement.errors.length),
      origem: statement.origin,
      erros: statement.errors,
      conciliados: String(sure.length),
      avisos,
    };
  });
});

/** Stores the balance that the bank reports; false if it was known already or is outdated. */
function keepBalance(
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

// --- Proposing

/** Days around a line in which matches are proposed. A search by the user also finds earlier and later ones. */
const NEAR = { movement: 5, title: 15 };
const WIDE = { movement: 30, title: 400 };
/** Most days between a movement typed in another account and the bank's line. */
const TWIN_DAYS = 3;

/** Amounts for which movements are read at a time, since a large company has thousands a day. */
const AMOUNTS = 1000;

function* counterparts(
  context: Context,
  caixaId: string,
  open: readonly ExtratoLancamentoJson[],
  near = NEAR,
): Generator<Counterpart> {
  const moments = open.map(({ data }) => Date.parse(data!));
  const [first, last] = [moments.reduce((a, b) => Math.min(a, b)), moments.reduce((a, b) => Math.max(a, b))];
  const around = (days: number) => during(["GTE", new Date(first - days * DAY)], ["LTE", new Date(last + days * DAY)]);
  const all = [...new Set(open.map(({ valor }) => toCents(valor)))];
  for (let start = 0; start < all.length; start += AMOUNTS) {
    const amounts = all.slice(start, start + AMOUNTS);
    yield* movementsOf(context, caixaId, amounts, around(near.movement));
    yield* openTitlesOf(context, caixaId, amounts, around(near.title), dayOf(new Date(first)));
  }
}

/** Who has paid these amounts around their days, matched or not, or owes them for a sale or a month of a contract. */
function payersOf(context: Context, open: readonly ExtratoLancamentoJson[]): Map<Cents, Set<string>> {
  const people = new Map<Cents, Set<string>>();
  const note = (amount: Cents, person = "") => {
    if (person) people.set(amount, (people.get(amount) ?? new Set()).add(person));
  };
  const moments = open.map(({ data }) => Date.parse(data!));
  const far = NEAR.movement * DAY;
  const [first, last] = [moments.reduce((a, b) => Math.min(a, b)), moments.reduce((a, b) => Math.max(a, b))];
  const conditions = during(["GTE", new Date(first - far)], ["LTE", new Date(last + far)]);
  const all = [...new Set(open.map(({ valor = 0 }) => valor))];
  for (let start = 0; start < all.length; start += AMOUNTS) {
    const amounts = all.slice(start, start + AMOUNTS);
    const paid = context
      .records(MovimentoCaixaSchema)
      .parts(["valor", "pessoaNome"], { match: { valor: amounts }, conditions });
    for (const { valor, pessoaNome } of paid) note(toCents(valor), pessoaNome);
    const owed = orders(context).parts(["divida", "pessoa"], { match: { situacao: "PENDENTE", divida: amounts } });
    for (const { divida, pessoa } of owed) note(toCents(divida), pessoa?.nome);
  }
  // Whoever is known pays several debts at once, a part, or once more, and not what somebody else owes.
  const texts = open.map(({ descricao = "" }) => descricao);
  const senders = fullyNamedIn(texts, knownPeople(context, texts));
  open.forEach(({ valor }, place) => senders[place]!.forEach((person) => note(toCents(valor), person)));
  return people;
}

/** Takes out the sums of payments of others than whom the line names. */
function ofSenders(
  context: Context,
  groups: readonly SugestaoJson[][],
  told: readonly OpenLine[],
  movements: readonly MovimentoCaixaJson[],
): SugestaoJson[][] {
  const ids = new Set(groups.flat().map(({ lancamentoId }) => lancamentoId));
  const asked = told.filter(({ id }) => ids.has(id));
  if (!asked.length) return [...groups];
  const payers = new Map(movements.map(({ id, pessoaNome }) => [id, pessoaNome]));
  const people = [...payers.values()].filter((name) => name !== undefined);
  const texts = asked.map(({ text }) => text);
  const named = fullyNamedIn(texts, [...people, ...knownPeople(context, texts)]);
  const senders = new Map(asked.map(({ id }, place) => [id, named[place]!]));
  const isOthers = ({ lancamentoId = "", movimentoCaixaIds = [] }: SugestaoJson) => {
    const own = senders.get(lancamentoId) ?? [];
    const paid = movimentoCaixaIds.flatMap((id) => payers.get(id) || []);
    return own.length > 0 && paid.length > 0 && !paid.some((name) => own.includes(name));
  };
  return groups.filter((group) => !group.some(isOthers));
}

/**
 * Whether a line may stand for the movement alone. What was taken back counts as if it had never been, with what took it back; but where the bank
 * has told one of the two ways, it tells the other too.
 */
function mayStand(context: Context, { reversedById, reversesId }: MovimentoCaixaJson): boolean {
  const counter = context.records(MovimentoCaixaSchema).find(reversedById || reversesId || "");
  return !counter || linesOf(context, counter).length > 0;
}

/** Movements of the account that are not matched yet. */
function* movementsOf(
  context: Context,
  caixaId: string,
  amounts: readonly Cents[],
  conditions: FilterConditionJson[],
): Generator<Counterpart> {
  const match = { caixa: caixaId, valor: amounts.map(fromCents) };
  for (const movement of context.records(MovimentoCaixaSchema).iterate({ match, conditions })) {
    const { id = "", valor, createdAt, descricao = "", pessoaNome: person = "" } = movement;
    const { tipoPagamento: way } = movement;
    if (!mayStand(context, movement) || linesOf(context, movement).length) continue;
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

const proposalOf = (title: ContasJson): SugestaoJson => ({
  contaId: title.id,
  formaPagamentoId: title.formaPagamentoPadrao?.formaPagamentoId,
  descricao: `Conta nº ${title.numero}: ${title.descricao}${title.pessoaNome ? ` (${title.pessoaNome})` : ""}`,
  data: title.vencimento,
});

/** Who is late pays what was due first, and not the next instalment of the same amount. `taken` is proposed already. */
function dueFirst<Proposal extends SugestaoJson>(
  context: Context,
  proposal: Proposal,
  { valor, data = "" }: ExtratoLancamentoJson,
  taken: ReadonlySet<string> = new Set(),
): Proposal {
  const next = proposal.contaId ? titles(context).find(proposal.contaId) : undefined;
  if (!next?.pessoaId || dayOf(next.vencimento!) <= dayOf(data)) return proposal;
  const { tipo, pessoaId, tipoMoeda } = next;
  const late = titles(context)
    .list({
      match: { situacao: "PENDENTE", tipo, pessoaId, tipoMoeda },
      conditions: [{ fieldName: "vencimento", fieldType: "DATE", operator: "LT", value: dayOf(data) }],
      orderBy: [{ fieldName: "vencimento" }],
    })
    .find(
      ({ id = "", faturaId, valorAberto, divida }) =>
        !faturaId && !taken.has(id) && [valorAberto, divida].some((owed) => toCents(owed) === Math.abs(toCents(valor))),
    );
  return late ? { ...proposal, ...proposalOf(late) } : proposal;
}

/** Open titles that the line may have paid. */
function* openTitlesOf(
  context: Context,
  caixaId: string,
  amounts: readonly Cents[],
  period: FilterConditionJson[],
  since: Day,
): Generator<Counterpart> {
  // Only titles in the account's currency, since the bank does not tell the exchange rate.
  const currency = storedAs(accountOf(context, caixaId).tipoMoeda);
  const value = amounts.map((amount) => fromCents(Math.abs(amount))).join(",");
  const found = titles(context).iterate({
    match: { situacao: "PENDENTE", tipoMoeda: currency },
    conditions: period.map((condition) => ({ ...condition, fieldName: "vencimento" })),
    orConditions: [
      ...["divida", "valorAberto"].map((fieldName) => ({ fieldName, operator: "IN", value }) as const),
      ...["descontoDiaPercentual", "descontoDiaValor"].map(
        (fieldName) => ({ fieldName, operator: "GT", value: "0" }) as const,
      ),
    ],
    orderBy: [{ fieldName: "vencimento" }],
  });
  for (const title of found) {
    const { id = "", vencimento, pessoaNome: person = "" } = title;
    const sign = title.tipo === "pag" ? -1 : 1;
    // Banks name card companies and marketplaces otherwise than the company does.
    const isKnownByName = !isPassedOn(title.tipoPagamento);
    // Who has paid before his payment is read here owes no fine, and others leave it out. He may have paid less in time.
    const until = lastDiscountDay(title);
    const early = until < since ? 0 : debtOn(title, until).total;
    const asked = new Set([title.divida, title.valorAberto, fromCents(early)].map((value) => toCents(value) * sign));
    for (const amount of title.faturaId ? [] : asked)
      if (amount && amounts.includes(amount))
        yield {
          kind: "title",
          id,
          amount,
          day: dayNumber(vencimento),
          person: isKnownByName ? person : "",
          proposal: { ...proposalOf(title), valor: fromCents(amount) },
        };
  }
}

const openLine = ({ id = "", valor, data, descricao = "", movimentoCaixaId }: ExtratoLancamentoJson): OpenLine => ({
  id,
  amount: toCents(valor),
  day: dayNumber(data),
  text: descricao,
  before: movimentoCaixaId,
});

/**
 * One counterpart for each line, and then sums for the lines that have none. Money that came and went back is in the books with
 * both of its movements: it pays no title of the same amount.
 */
function proposalsFor(context: Context, caixaId: string, open: readonly ExtratoLancamentoJson[]): SugestaoJson[] {
  const idsOf = (proposals: readonly SugestaoJson[]) => new Set(proposals.map(({ lancamentoId }) => lancamentoId));
  const told = new Map(open.map((line) => [line.id, openLine(line)]));
  const booked = [...counterparts(context, caixaId, open)];
  const byId = new Map(booked.map((counterpart) => [counterpart.id, counterpart]));
  const proposed = propose([...told.values()], booked, payersOf(context, open));
  const asked = new Map(open.map((line) => [line.id, line]));
  const taken = new Set(proposed.flatMap(({ contaId }) => contaId || []));
  const pairs = proposed.map((pair) => {
    const first = dueFirst(context, pair, asked.get(pair.lancamentoId)!, taken);
    if (first.contaId) taken.add(first.contaId);
    return first;
  });
  const isDoubtful = ({ lancamentoId, movimentoCaixaId = "" }: SugestaoJson) =>
    byId.has(movimentoCaixaId) && isOtherWay(told.get(lancamentoId)!, byId.get(movimentoCaixaId)!);
  const sure = pairs.filter((pair) => !isDoubtful(pair));
  const byMovement = idsOf(sure.filter(({ movimentoCaixaId }) => movimentoCaixaId));
  const groups = groupsOf(
    context,
    caixaId,
    open.filter(({ id }) => !byMovement.has(id)),
    new Set(sure.map(({ movimentoCaixaId }) => movimentoCaixaId)),
  );
  // The bank pays the boletos of a day in one line: a Pix of the same amount is another payment.
  const isInSum = ({ lancamentoId, movimentoCaixaId = "" }: SugestaoJson) =>
    groups.flat().some((one) => one.lancamentoId !== lancamentoId && one.movimentoCaixaIds?.includes(movimentoCaixaId));
  const found = [...sure, ...pairs.filter((pair) => isDoubtful(pair) && !isInSum(pair))];
  const wentBack = choose(
    groups.filter((group) => new Set(group.map(({ valor }) => Math.sign(Number(valor)))).size > 1),
  );
  const gone = idsOf(wentBack);
  const single = found.filter(({ lancamentoId }) => !gone.has(lancamentoId));
  const known = idsOf([...single, ...wentBack]);
  const others = groups.filter((group) => !group.some(({ lancamentoId }) => known.has(lancamentoId)));
  return [...single, ...wentBack, ...choose(others)];
}

/** What some lines may stand for together with others, or several movements together. */
function groupsOf(
  context: Context,
  caixaId: string,
  open: readonly ExtratoLancamentoJson[],
  used: ReadonlySet<string | undefined> = new Set(),
  sought?: string,
): SugestaoJson[][] {
  if (!open.length) return [];
  const moments = open.map(({ data }) => Date.parse(data!));
  const reach = (GROUP_DAYS + 1) * DAY;
  const [first, last] = [
    moments.reduce((a, b) => Math.min(a, b)) - reach,
    moments.reduce((a, b) => Math.max(a, b)) + reach,
  ];
  const period = (far: number) => during(["GTE", new Date(first - far)], ["LTE", new Date(last + far)]);
  const matched = new Set(
    lines(context)
      .list({
        match: { caixaId, situacao: "CONCILIADO" },
        conditions: period(WIDE.movement * DAY).map((condition) => ({ ...condition, fieldName: "data" })),
      })
      .flatMap(movementsOfLine),
  );
  const near = context.records(MovimentoCaixaSchema).list({ match: { caixa: caixaId }, conditions: period(0) });
  const free = near.filter(({ id = "" }) => !matched.has(id) && !used.has(id));
  const far = farCounters(context, free);
  const all = new Map([...open, ...far.lines].map((line) => [line.id, line]));
  const told = [...all.values()].map(openLine);
  const pieces = piecesOf([...free, ...far.movements]);
  const movements = [...near, ...far.movements];
  const groups = ofSenders(context, groupsFor(told, pieces), told, movements);
  const line = told.find(({ id }) => id === sought);
  if (!line || groups.flat().some(({ lancamentoId }) => lancamentoId === sought)) return groups;
  const others = told.filter((one) => one !== line);
  // What this line had paid by mistake, and was cancelled since, has not come with it.
  const mistaken = new Set(
    free.flatMap(({ id, reversedById, sourceKey }) =>
      reversedById && sourceKey?.includes(`extrato-${sought}`) ? id : [],
    ),
  );
  const come = pieces.filter(({ ids }) => !mistaken.has(ids[0]));
  const receipts = ofSenders(context, [receiptsIn(line, others, come)], told, movements);
  return [...groups, ...receipts].filter((group) => group.length);
}

/** What this line may stand for together with others, or several movements for it. */
const groupsWith = (context: Context, line: ExtratoLancamentoJson): SugestaoJson[][] =>
  groupsOf(context, line.caixaId!, openAround(context, line), undefined, line.id);

/** What was taken back long after it came, or the other way round, with the open lines that may stand for it. */
function farCounters(
  context: Context,
  near: readonly MovimentoCaixaJson[],
): { movements: MovimentoCaixaJson[]; lines: ExtratoLancamentoJson[] } {
  const known = new Map(near.map((one) => [one.id, one]));
  const counters = near.flatMap(({ reversedById, reversesId }) => {
    const counter = reversedById || reversesId;
    const found = counter && (known.get(counter) ?? context.records(MovimentoCaixaSchema).find(counter));
    return found && !linesOf(context, found).length ? [found] : [];
  });
  const movements = counters.filter(({ id }) => !known.has(id));
  const days = new Map(counters.map((one) => [dayOf(one.createdAt!), one]));
  // What came with it may stand in the same line.
  const beside = movements.flatMap(({ caixa, pessoaId, createdAt = "" }) => {
    const { start, end } = daySpan(dayOf(createdAt))!;
    const conditions = during(["GTE", new Date(start)], ["LTE", new Date(end)]);
    const own = pessoaId ? context.records(MovimentoCaixaSchema).list({ match: { caixa, pessoaId }, conditions }) : [];
    return own.filter((one) => !known.has(one.id) && !linesOf(context, one).length);
  });
  return {
    movements: [...new Map([...movements, ...beside].map((one) => [one.id, one])).values()],
    lines: [...days.values()].flatMap(({ caixa: caixaId, createdAt: data }) => openAround(context, { caixaId, data })),
  };
}

/** Movements as parts of sums: a receipt stands with the fee that was taken from it, and so does what took both back. */
function piecesOf(movements: readonly MovimentoCaixaJson[]): Piece[] {
  const byId = new Map(movements.map((movement) => [movement.id, movement]));
  const fees = new Map(
    movements.flatMap((one) => (one.source === FEE && !one.reversesId ? [[one.sourceKey, one]] : [])),
  );
  const feeOf = ({ sourceKey, reversesId }: MovimentoCaixaJson) => {
    if (!reversesId) return fees.get(`${FEE}:${sourceKey}`);
    const back = byId.get(fees.get(`${FEE}:${byId.get(reversesId)?.sourceKey}`)?.reversedById);
    return back?.reversedById ? undefined : back;
  };
  // A fee whose receipt has a line already stands by itself: banks often take those of a day at once.
  const withReceipt = new Set(movements.map(feeOf));
  const own = movements.filter((movement) => !withReceipt.has(movement));
  return own.map((movement) => {
    const { createdAt = "", tipoPagamento = "", pessoaId, pessoaNome = "", descricao = "", sourceId = "" } = movement;
    const fee = feeOf(movement);
    const parts = fee ? [movement, fee] : [movement];
    return {
      ids: parts.map(({ id }) => id!),
      amount: toCents(sum(parts.map(({ valor }) => valor))),
      day: dayNumber(createdAt),
      data: createdAt,
      type: tipoPagamento,
      person: pessoaId || pessoaNome,
      name: pessoaNome,
      origin: sourceId,
      text: descricao,
      counter: movement.reversedById || movement.reversesId,
      isBack: Boolean(movement.reversesId),
      fee: toCents(fee?.valor),
    };
  });
}

rule(method.sugerir, ({ caixaId = "", dataInicial, dataFinal, lancamentoIds = [] }, context) => {
  const conditions = [["GTE", dataInicial] as const, ["LTE", dataFinal] as const].flatMap(([operator, moment]) =>
    moment ? bounded("data", [operator, moment]) : [],
  );
  const open = lines(context).list({ match: { caixaId, situacao: "PENDENTE" }, conditions, ids: lancamentoIds });
  return { sugestoes: open.length ? proposalsFor(context, caixaId, open) : [] };
});

/** The open lines of the account that may belong to this one. */
const openAround = (context: Context, { caixaId, data = "" }: ExtratoLancamentoJson): ExtratoLancamentoJson[] =>
  lines(context).list({
    match: { caixaId, situacao: "PENDENTE" },
    conditions: bounded(
      "data",
      ["GTE", new Date(Date.parse(data) - GROUP_DAYS * DAY)],
      ["LTE", new Date(Date.parse(data) + GROUP_DAYS * DAY)],
    ),
  });

rule(method.candidatos, ({ lancamentoId = "" }, context) => {
  const line = lines(context).get(lancamentoId);
  const booked = [...counterparts(context, line.caixaId!, [line], WIDE)];
  const people = [
    ...booked.map(({ person }) => person),
    ...[...payersOf(context, [line]).values()].flatMap((own) => [...own]),
  ];
  const isSender = sendersOf(line.descricao ?? "", namesOf(people));
  // Those of others come last.
  const single = [true, false].flatMap((isOwn) =>
    candidatesFor(
      openLine(line),
      Map.groupBy(
        booked.filter(({ person }) => isSender(person) === isOwn),
        ({ amount }) => amount,
      ),
    ),
  );
  const groups = groupsWith(context, line).flat();
  return { candidatos: [...single, ...groups.filter((group) => group.lancamentoId === lancamentoId)] };
});

// --- Matching

const nameOf = ({ descricao, data }: ExtratoLancamentoJson) => `${descricao} (${dayText(dayOf(data!))})`;

/** Matches lines with movements, or one with a title that it pays. All of them together, or none. */
function match(context: Context, ...items: ConciliarItemJson[]): void {
  context.transaction(() => {
    const pairs = items.map((item) => {
      const line = lines(context).get(item.lancamentoId ?? "");
      if (line.situacao !== "PENDENTE")
        throw invalid(
          line.situacao === "CONCILIADO" ? "A linha já está conciliada." : "A linha está entre os ignorados.",
        );
      const { contaId = "", formaPagamentoId } = item;
      if (!movementsOfLine(item).length && !contaId)
        throw invalid("Escolha o movimento ou a conta que corresponde à linha.");
      takeBackFormer(context, line, item);
      const ids = movementsOfLine(item).length
        ? movementsOfLine(item)
        : [payTitle(context, line, contaId, formaPagamentoId)];
      return { item, line, ids };
    });
    const all = new Set(pairs.flatMap(({ ids }) => ids));
    keepFees(context, all);
    for (const own of Map.groupBy(pairs, ({ ids }) => ids.toSorted().join()).values()) {
      const movements = own[0].ids.map((id) => context.records(MovimentoCaixaSchema).get(id));
      // Of a transfer for several receipts, some may have been given back since.
      const hasCome = movements.some(({ reversedById, reversesId }) => !reversedById && !reversesId);
      for (const movement of movements) demandMatchable(context, movement, own[0].line, hasCome ? undefined : all);
      const [there, here] = [own.map(({ line }) => line), movements].map((side) =>
        toCents(sum(side.map(({ valor }) => valor))),
      );
      if (there !== here)
        throw invalid(
          own.length + movements.length > 2
            ? `As linhas somam ${formataDinheiro(fromCents(there))}, e os movimentos ${formataDinheiro(fromCents(here))}: concilie juntos os que se correspondem.`
            : "O movimento tem outro valor.",
        );
      for (const { item, line, ids } of own)
        lines(context).update(line.id!, {
          ...line,
          situacao: "CONCILIADO",
          movimentoCaixaId: ids[0],
          movimentoCaixaIds: ids,
          contaId: item.contaId,
          contrapartida: movements
            .map(({ descricao }) => descricao)
            .join("; ")
            .slice(0, 400),
          observacao: item.observacao,
        });
    }
  });
}

/** The bank has kept the fee of a payment that went back: then it is owed again. */
function keepFees(context: Context, matched: ReadonlySet<string>): void {
  for (const id of matched) {
    const { source, reversedById } = context.records(MovimentoCaixaSchema).get(id);
    if (source === FEE && reversedById && !matched.has(reversedById))
      reverseMovement(context, reversedById, "O banco ficou com a taxa", "");
  }
}

function demandMatchable(
  context: Context,
  movement: MovimentoCaixaJson,
  line: ExtratoLancamentoJson,
  together?: ReadonlySet<string>,
): void {
  if (movement.caixa !== line.caixaId)
    throw invalid(`O movimento é da conta "${movement.caixaNome}", e não da conta do extrato.`);
  // Money that came and went back has a line for each way.
  const { reversedById = "" } = movement;
  if (
    reversedById &&
    together?.has(reversedById) === false &&
    !context.records(MovimentoCaixaSchema).get(reversedById).reversedById &&
    !mayStand(context, movement)
  )
    throw invalid("O movimento foi estornado.");
  const [other] = linesOf(context, movement);
  if (other) throw invalid(`O movimento já corresponde a outra linha: ${nameOf(other)}.`);
}

/** Items whose lines or movements belong together: they share a movement, or one movement has taken back another. */
function together(context: Context, items: readonly ConciliarItemJson[]): ConciliarItemJson[][] {
  const movements = context.records(MovimentoCaixaSchema);
  const groups = new Map<string, { items: ConciliarItemJson[]; keys: string[] }>();
  for (const item of items) {
    const moved = movementsOfLine(item).flatMap((id) => {
      const { reversedById, reversesId } = movements.find(id) ?? {};
      return [id, reversedById || reversesId || id];
    });
    const keys = moved.length ? moved : [`line ${item.lancamentoId}`];
    const [group = { items: [], keys: [] }, ...others] = new Set(keys.flatMap((key) => groups.get(key) ?? []));
    group.items.push(item, ...others.flatMap((other) => other.items));
    for (const key of [...keys, ...others.flatMap((other) => other.keys)]) {
      if (groups.get(key) === group) continue;
      groups.set(key, group);
      group.keys.push(key);
    }
  }
  return [...new Set(groups.values())].map((group) => group.items);
}

/** The key of a movement in its document, such as the payment's id. */
const keyOf = ({ source = "", sourceKey = "" }: MovimentoCaixaJson): string => sourceKey.slice(source.length + 1);

/** Takes money back where it was booked: what it had paid is owed again, and what was only typed or launched never happened. */
function takeBack(context: Context, movement: MovimentoCaixaJson, reason: string): void {
  const { id = "", source, sourceId = "", competence } = movement;
  const key = keyOf(movement);
  if (source === "TITULO") {
    cancelPayment(context, sourceId, key, reason);
    takeBackFound(context, sourceId, reason);
  } else if (source === "PEDIDO")
    changeOrder(context, sourceId, (order) => {
      const payment = order.pagamentos?.find((one) => one.id === key);
      return payment && isEffective(payment) ? giveBackPayment(context, order, payment, reason) : order;
    });
  else reverseMovement(context, id, reason, undefined, competence);
}

/** Reverses what an earlier match of the line has booked, when it is matched with something else. */
function takeBackFormer(context: Context, line: ExtratoLancamentoJson, item: ConciliarItemJson = {}): void {
  const { id = "" } = line;
  const { contaId } = item;
  const reason = "A linha do extrato é de outro lançamento";
  for (const former of movementsOfLine(line).filter((one) => !movementsOfLine(item).includes(one))) {
    const movement = context.records(MovimentoCaixaSchema).find(former);
    if (!movement || movement.reversedById) continue;
    const { source = "", sourceId = "" } = movement;
    const isOwn = keyOf(movement).startsWith(`extrato-${id}`);
    const isCashHere = isOwn && drawerSources.some((one) => one === source);
    if ((source === "EXTRATO" && sourceId === id) || isCashHere) takeBack(context, movement, reason);
    if (source === "TITULO" && sourceId !== contaId && isOwn) {
      takeBack(context, movement, reason);
      for (const { id: off = "" } of titles(context).get(sourceId).pagamentos ?? [])
        if (off.startsWith(`extrato-${id}-taxa`)) raisePayable(context, sourceId, off, reason);
    }
    if (source === "PEDIDO" && isOwn) takeBack(context, movement, reason);
    if (source === MOVED) for (const side of movedHere(context, sourceId)) reverseMovement(context, side.id!, reason);
  }
}

/** Reverses the payment of an earlier match. A movement made for the line itself stays, like a typed one. */
function takeBackPaid(context: Context, line: ExtratoLancamentoJson): void {
  const former = context.records(MovimentoCaixaSchema).find(line.movimentoCaixaId ?? "");
  if (former?.source !== "EXTRATO") takeBackFormer(context, line);
}

const MOVED = "TRANSFERENCIA";

/** The transfer that has moved a payment from another account to the one in the bank's statement. */
function movedHere(context: Context, twinId: string): MovimentoCaixaJson[] {
  const movements = context.records(MovimentoCaixaSchema);
  if (!twinId.startsWith("extrato-") && !movements.find(twinId)) return [];
  return movements
    .list({ match: { source: MOVED, sourceId: twinId } })
    .filter(({ reversedById, reversesId }) => !reversedById && !reversesId);
}

/** Books the payment of the line's title once; one from an earlier match is used again. */
function payTitle(context: Context, line: ExtratoLancamentoJson, contaId: string, formaPagamentoId?: string): string {
  const title = context.records(ContasSchema).get(contaId);
  const amount = toCents(line.valor);
  if ((title.tipo === "pag") !== amount < 0)
    throw invalid(
      amount < 0 ? "A linha é uma saída, e a conta é a receber." : "A linha é uma entrada, e a conta é a pagar.",
    );
  if (!isSameCurrency(title.tipoMoeda, accountOf(context, line.caixaId).tipoMoeda))
    throw invalid("A conta e o extrato são de moedas diferentes. Lance o pagamento na conta, e concilie o movimento.");
  const own = title.pagamentos?.filter(({ id }) => id?.startsWith(`extrato-${line.id}`)) ?? [];
  const booked = own.find(({ situacao }) => situacao !== "CANCELADO");
  if (booked?.movimentoCaixaId) {
    const { valor } = context.records(MovimentoCaixaSchema).get(booked.movimentoCaixaId);
    if (toCents(valor) === amount) return booked.movimentoCaixaId;
    // The rest of the line was another title's until now.
    cancelPayment(context, contaId, booked.id!, "A linha inteira é desta conta");
  }
  // Ignore the card method: the money has arrived, so that no acquirer owes it.
  const isLater = isCard(methodOf(context, formaPagamentoId)?.tipoPagamento) && !isCard(title.tipoPagamento);
  const { discount, open } = debtOn(titles(context).get(contaId), dayOf(line.data!));
  const { payment } = bookPayment(context, contaId, {
    // Who pays early may leave his discount where it is.
    isWhole: discount > 0 && Math.abs(amount) === open,
    id: `extrato-${line.id}${own.length ? `-${own.length}` : ""}`,
    situacao: "EFETIVADO",
    valor: fromCents(Math.abs(amount)),
    caixaId: line.caixaId,
    ...(!isLater && { formaPagamentoId }),
    tipoPagamento: "TRANSFERENCIA BANCARIA",
    dataHora: line.data,
  });
  if (!payment.movimentoCaixaId) throw invalid("Esta forma de pagamento não movimenta conta. Escolha outra.");
  return payment.movimentoCaixaId;
}

rule(method.conciliar, async ({ itens = [] }, context) => {
  const erros: ImportErrorJson[] = [];
  noteRest("again");
  await inPortions(together(context, itens), (items) => {
    try {
      match(context, ...items);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      for (const { lancamentoId = "" } of items) {
        const line = lines(context).find(lancamentoId);
        erros.push({ identificacao: line ? nameOf(line) : lancamentoId, motivo: error.message });
      }
    }
  });
  return { conciliados: String(itens.length - erros.length), erros };
});

/** Changes the state of several lines; those that have it already are skipped. */
function change(context: Context, ids: readonly string[], from: string[], changes: ExtratoLancamentoJson): string {
  return context.transaction(() => {
    const found = ids.map((id) => lines(context).get(id)).filter(({ situacao = "" }) => from.includes(situacao));
    for (const line of found) lines(context).update(line.id!, { ...line, ...changes });
    return String(found.length);
  });
}

// The line keeps its former match, which is then proposed first instead of being booked again.
rule(method.desconciliar, ({ lancamentoIds = [] }, context) => {
  const all = lancamentoIds.flatMap((id) => {
    const line = lines(context).get(id);
    return line.situacao === "CONCILIADO" ? matchedTogether(context, line).map((one) => one.id!) : [id];
  });
  const changes = { situacao: "PENDENTE", motivo: "" };
  return { desconciliados: change(context, [...new Set(all)], ["CONCILIADO", "IGNORADO"], changes) };
});
const ignore = (context: Context, lancamentoIds: readonly string[], motivo?: string): string =>
  context.transaction(() => {
    // Ignored lines may have been unmatched before: reverse what that match has booked.
    for (const id of lancamentoIds) {
      const line = lines(context).get(id);
      if (line.situacao === "PENDENTE") takeBackFormer(context, line);
    }
    return change(context, lancamentoIds, ["PENDENTE"], { situacao: "IGNORADO", motivo });
  });

rule(method.ignorar, ({ lancamentoIds = [], motivo }, context) => ({
  ignorados: ignore(context, lancamentoIds, motivo),
}));

/** Finds a movement typed for the same payment, in this account or another one. */
function twinOf(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson | undefined {
  const { id: lineId, caixaId = "", valor, data = "", descricao = "" } = line;
  const day = Date.parse(data);
  const currency = accountOf(context, caixaId).tipoMoeda;
  const movements = context.records(MovimentoCaixaSchema);
  const found = movements.list({
    match: { valor },
    conditions: during(["GTE", new Date(day - TWIN_DAYS * DAY)], ["LTE", new Date(day + TWIN_DAYS * DAY)]),
    orderBy: [{ fieldName: "createdAt" }],
  });
  /** Whether the movement is or was matched with another line. */
  const isTaken = (movement: MovimentoCaixaJson) =>
    [...lines(context).list({ match: { movimentoCaixaId: movement.id } }), ...linesOf(context, movement)].some(
      ({ id }) => id !== lineId,
    );
  const isSender = sendersOf(descricao, namesOf(payersOf(context, [line]).get(toCents(valor)) ?? []));
  const open = found.filter((movement) => {
    const { sourceKey, pessoaNome, aReceber } = movement;
    // For what was put on credit a title stands, which this money may pay.
    if (aReceber || !isSender(pessoaNome)) return false;
    // Leave out reversed movements, and those that earlier matches of this line have booked.
    return mayStand(context, movement) && !sourceKey?.includes(`extrato-${lineId}`) && !isTaken(movement);
  });
  return (
    open.find(({ caixa }) => caixa === caixaId) ??
    open.find(
      ({ id, source = "", tipoPagamento, caixaTipoMoeda }) =>
        !neutralSources.includes(source) &&
        tipoPagamento !== "DINHEIRO" &&
        isSameCurrency(caixaTipoMoeda, currency) &&
        !movedHere(context, id!).length,
    )
  );
}

/** Transfers a movement typed in another account to the statement's account, and answers the one there. */
function bringHere(context: Context, line: ExtratoLancamentoJson, twin: MovimentoCaixaJson): MovimentoCaixaJson {
  const amount = toCents(line.valor);
  const [from, to] = amount > 0 ? [twin.caixa!, line.caixaId!] : [line.caixaId!, twin.caixa!];
  const sides = transferMoney(context, {
    from,
    to,
    items: [{ tipoPagamento: twin.tipoPagamento, amount: Math.abs(amount) }],
    source: MOVED,
    sourceId: twin.id!,
    key: newId(),
    descricao: `Está em outra conta: ${twin.descricao}`.slice(0, 200),
    createdAt: line.data,
    turnoId: "",
  });
  return sides.find(({ caixa }) => caixa === line.caixaId)!;
}

/** Whether the line tells of cash that was paid in at the bank, or fetched there. */
const isOfCash = ({ valor = 0, descricao = "" }: ExtratoLancamentoJson): boolean =>
  (valor > 0 ? /\bdep(\b|osito)(?!.*(cheque|identificado))/ : /\bsaque/).test(fold(descricao));

/** This cash, if a drawer has given or got it lately, and nobody has said where it went or came from. */
function cashUnderway(context: Context, { caixaId, valor = 0, data = "" }: ExtratoLancamentoJson) {
  const [from, until] = [-GROUP_DAYS, 1].map((days) => new Date(Date.parse(data) + days * DAY));
  const tipoMoeda = storedAs(accountOf(context, caixaId).tipoMoeda);
  return context
    .records(MovimentoCaixaSchema)
    .list({
      match: { tipoMoeda, valor: -valor, source: valor > 0 ? "SANGRIA" : "SUPRIMENTO" },
      conditions: during(["GTE", from!], ["LTE", until!]),
    })
    .find((movement) => !movement.planoContaId && staysOutside(context, movement));
}

/**
 * The safe from which cash was paid in, or for which it was fetched; without one, the tills: shops carry theirs to the bank and back, and rarely
 * say so here.
 */
function cashBehind(context: Context, { caixaId, valor = 0 }: ExtratoLancamentoJson) {
  const [{ tipoMoeda }, tills] = [accountOf(context, caixaId), cashAccounts(context)];
  return context
    .records(CaixaSchema)
    .list({ match: { tipo: "TIPO_CAIXA_DINHEIRO" } })
    .filter((one) => !one.inativo && isSameCurrency(one.tipoMoeda, tipoMoeda))
    .map(({ id = "", nome }) => {
      const isTill = tills.includes(id);
      return {
        id,
        nome,
        isTill,
        holds: balanceOf(context, id, undefined, isTill ? { tipoPagamento: "DINHEIRO" } : {}),
      };
    })
    .toSorted((one, other) => Number(one.isTill) - Number(other.isTill))
    .find(({ isTill, holds }) => (valor > 0 ? holds >= toCents(valor) : !isTill));
}

interface SameMoney {
  question: string;
  /** It came once more, and is the customer's. */
  isSecond?: boolean;
  /** Matches the line with it; `said` goes with what is left of the line, and is new money. */
  agree: (said: Said) => void;
}

/** What the user says of money that is new. */
type Said = Pick<MovimentoCaixaJson, "descricao" | "planoContaId" | "planoContaNome" | "pessoaId" | "pessoaNome">;

/** Books the line's money as new, or a part of it. */
const launch = (
  context: Context,
  line: ExtratoLancamentoJson,
  said: Said,
  { amount = toCents(line.valor), key = line.id! } = {},
): MovimentoCaixaJson =>
  postMovement(context, {
    ...said,
    ...{ account: line.caixaId, amount, source: "EXTRATO", sourceId: line.id!, key },
    ...{ createdAt: line.data, competence: line.data, turnoId: "", tipoPagamento: "TRANSFERENCIA BANCARIA" },
    docNumber: line.documento?.slice(0, 60),
  });

/** Books what is left of a line beside what it is matched with. */
const launchRest = (context: Context, line: ExtratoLancamentoJson, said: Said, amount: Cents): string =>
  launch(context, line, said, { amount, key: `${line.id}-${newId()}` }).id!;

/**
 * A sale that waits for this amount, such as a month of a contract, of the customer whom the line or the user names. Who has paid before his payment
 * is read here has not paid the fine of the days between.
 */
function openSaleOf(
  context: Context,
  line: ExtratoLancamentoJson,
  payers: Iterable<string>,
  pessoaId?: string,
): PedidoJson | undefined {
  const { valor = 0 } = line;
  if (valor <= 0) return undefined;
  const open = orders(context);
  const late = { fieldName: "contract.encargos", operator: "GT" as const, value: "0" };
  const dueOf = ({ contract, createdAt }: PedidoJson) => contract?.dueDate ?? createdAt!;
  const found = [
    ...open.list({ match: { situacao: "PENDENTE", divida: valor }, limit: 100 }),
    ...open.list({ match: { situacao: "PENDENTE", tipo: CONTRACT }, conditions: [late] }),
  ]
    .filter((order) => {
      const { tipo, pessoa = {} } = order;
      const isNamed = pessoa.id === pessoaId || isNamedIn(line.descricao, pessoa.nome);
      const isAsked = [owedCents(order), owedCents(order) - openCharges(order)].includes(toCents(valor));
      return pessoa.id && isNamed && isAsked && !documentType(tipo).isOffer;
    })
    // Of several months that cost the same, the one that is due first: the next one may be open already.
    .toSorted((one, other) => dueOf(one).localeCompare(dueOf(other)));
  const isSender = sendersOf(line.descricao ?? "", namesOf([...found.map(({ pessoa }) => pessoa!.nome!), ...payers]));
  return found.find(({ pessoa }) => pessoa!.id === pessoaId) ?? found.find(({ pessoa }) => isSender(pessoa!.nome));
}

/** The sales that wait for just this amount since about the line's day, whoever has bought. */
function salesOf(context: Context, { valor = 0, data }: ExtratoLancamentoJson): PedidoJson[] {
  if (valor <= 0) return [];
  return orders(context)
    .list({ match: { situacao: "PENDENTE", divida: valor }, limit: 100 })
    .filter(
      ({ tipo, contract, createdAt }) =>
        !documentType(tipo).isOffer &&
        Math.abs(dayNumber(contract?.dueDate ?? createdAt) - dayNumber(data)) <= NEAR.title,
    );
}

const andMore = (others: number): string => (others > 0 ? `, e há mais ${others} com este valor` : "");

/** What is open with somebody: a title, or a sale that waits for its money, such as a month of a contract. */
interface Invoice {
  title?: ContasJson;
  sale?: PedidoJson;
  label: string;
  person?: string;
  name?: string;
  /** Missing for a sale that nobody has charged yet. */
  due?: string;
  owed: Cents;
}

function invoiceOf(title: ContasJson, day: Day): Invoice {
  const { numero, pessoaId: person, pessoaNome: name, vencimento: due } = title;
  return { title, label: `conta nº ${numero}`, person, name, due, owed: toPay(title, day) };
}

/** Who pays early may leave his discount where it is. */
const inFull = (one: Invoice): Invoice =>
  one.title?.descontoDiaPercentual || one.title?.descontoDiaValor
    ? { ...one, owed: Math.max(one.owed, toCents(one.title.valorAberto)) }
    : one;

/** Who pays late often leaves out fine and interest. */
const withoutFine = (one: Invoice): Invoice =>
  one.title ? { ...one, owed: Math.min(one.owed, toCents(one.title.valorAberto)) } : one;

const owedOf = ({ owed }: Invoice): Cents => owed;
const owedIn = (invoices: readonly Invoice[]): Cents => invoices.reduce((total, { owed }) => total + owed, 0);

/** After all dates. */
const UNCHARGED = "9";

/** These invoices, but for each the one of the same amount that was due first. `all` are in the order in which they are due. */
function earliestOf(chosen: readonly Invoice[], all: readonly Invoice[]): Invoice[] {
  const isSame = (one: Invoice, other: Invoice) => one.label === other.label;
  const others = all.filter((one) => !chosen.some((own) => isSame(own, one))).map(withoutFine);
  const dueOf = ({ due }: Invoice) => due || UNCHARGED;
  return chosen
    .toReversed()
    .map((own) => {
      const place = others.findIndex((one) => one.owed === own.owed && dueOf(one) < dueOf(own));
      return place < 0 ? own : others.splice(place, 1)[0]!;
    })
    .toSorted((one, other) => dueOf(one).localeCompare(dueOf(other)));
}

/** What is open between the company and whom the line or the user names, the earliest due first. */
function invoicesOf(context: Context, line: ExtratoLancamentoJson, pessoaId?: string): Invoice[] {
  const { caixaId, valor = 0, descricao = "", data = "" } = line;
  const tipoMoeda = storedAs(accountOf(context, caixaId).tipoMoeda);
  const ofTitles = {
    match: { tipo: valor > 0 ? "rec" : "pag", situacao: "PENDENTE", tipoMoeda },
    conditions: [ownDebt],
  };
  const ofSales = { match: { situacao: "PENDENTE" } };
  const known = () => [
    ...titles(context).countValues({ fieldName: "pessoaNome" }, ofTitles).keys(),
    ...(valor > 0 ? orders(context).countValues({ fieldName: "pessoa.nome" }, ofSales).keys() : []),
  ];
  const named = pessoaId ? [] : fullyNamedIn([descricao], known())[0]!;
  if (!pessoaId && named.length !== 1) return [];
  const whose = pessoaId ? { pessoaId } : { pessoaNome: named };
  const buyer = pessoaId ? { "pessoa.id": pessoaId } : { "pessoa.nome": named };
  const debts = titles(context)
    .list({ ...ofTitles, match: { ...ofTitles.match, ...whose } })
    .filter(({ faturaId }) => !faturaId)
    .map((title) => invoiceOf(title, dayOf(data)));
  const sales = (valor > 0 ? orders(context).list({ match: { ...ofSales.match, ...buyer }, limit: 100 }) : [])
    .filter(({ tipo, pessoa }) => pessoa?.id && !documentType(tipo).isOffer)
    .map((sale): Invoice => {
      const { pessoa = {}, contract } = sale;
      const due = contract?.dueDate;
      // Who has paid in time owes no fine, however late his payment is read here.
      const owed = owedCents(sale) - (due && dayOf(data) <= dayOf(due) ? openCharges(sale) : 0);
      return { sale, label: documentLabel(sale), person: pessoa.id, name: pessoa.nome, due, owed };
    });
  const all = [...debts, ...sales]
    .filter(({ owed }) => owed > 0)
    .toSorted((one, other) => (one.due || UNCHARGED).localeCompare(other.due || UNCHARGED));
  // Two people may have the same name.
  return new Set(all.map(({ person }) => person)).size > 1 ? [] : all;
}

/** Who pays his bills late pays so much more at most, in percent. */
const MOST_INTEREST = 10;

/**
 * The bill that was paid with a fine and interest, which only its issuer has calculated: one of whom the line names, else the only overdue one that
 * it may be.
 */
function lateBill(context: Context, line: ExtratoLancamentoJson, named: readonly Invoice[]): Invoice | undefined {
  const { caixaId, valor = 0, data = "" } = line;
  const paid = -toCents(valor);
  if (paid <= 0) return undefined;
  const overdue = () =>
    titles(context)
      .list({
        match: { tipo: "pag", situacao: "PENDENTE", tipoMoeda: storedAs(accountOf(context, caixaId).tipoMoeda) },
        conditions: [
          ownDebt,
          ...bounded(
            "vencimento",
            ["GTE", new Date(Date.parse(data) - 90 * DAY)],
            ["LTE", new Date(Date.parse(data) - DAY)],
          ),
        ],
      })
      .filter(({ faturaId }) => !faturaId)
      .map((title) => invoiceOf(title, dayOf(data)));
  const [bill, other] = (named.length ? named : overdue()).filter(
    ({ owed }) => paid > owed && paid - owed <= percentOf(owed, MOST_INTEREST),
  );
  return named.length || !other ? bill : undefined;
}

/** Pays these invoices with the line's money, as far as it goes. What is left then is booked as said. */
const payTogether = (
  context: Context,
  line: ExtratoLancamentoJson,
  invoices: readonly Invoice[],
  said?: Said,
): void => {
  const { ids, left } = payInvoices(context, line, invoices, toCents(line.valor));
  const rest = said && left ? [launchRest(context, line, said, left)] : [];
  match(context, { lancamentoId: line.id, movimentoCaixaIds: [...ids, ...rest] });
};

/** Matches the line with a movement. What is left of it pays these invoices, and then is booked as said. */
function matchWithRest(
  context: Context,
  line: ExtratoLancamentoJson,
  { id = "", valor }: MovimentoCaixaJson,
  invoices: readonly Invoice[],
  said: Said,
): void {
  const { ids, left } = payInvoices(context, line, invoices, toCents(line.valor) - toCents(valor));
  const rest = left ? [launchRest(context, line, said, left)] : [];
  match(context, { lancamentoId: line.id, movimentoCaixaIds: [id, ...ids, ...rest] });
}

/** Pays these invoices with so much of the line; answers the movements, and what is left. */
function payInvoices(
  context: Context,
  line: ExtratoLancamentoJson,
  invoices: readonly Invoice[],
  amount: Cents,
): { ids: string[]; left: Cents } {
  const { id: lancamentoId = "", caixaId, data: dataHora } = line;
  let left = Math.abs(amount);
  const ids = invoices.flatMap(({ title, sale, owed }) => {
    const valor = fromCents(Math.min(left, owed));
    left -= toCents(valor);
    if (!valor) return [];
    if (sale) return receiveFor(context, sale, { ...line, valor });
    const { payment } = bookPayment(context, title!.id!, {
      id: `extrato-${lancamentoId}-${newId()}`,
      situacao: "EFETIVADO",
      valor,
      caixaId,
      tipoPagamento: "TRANSFERENCIA BANCARIA",
      dataHora,
      isWhole: toCents(valor) > toPay(title!, dayOf(dataHora!)),
    });
    return payment.movimentoCaixaId!;
  });
  return { ids, left: left * Math.sign(amount) };
}

/** Ways in which a customer sends money to an account himself. */
const SENT_BY = ["PIX", "TRANSFERENCIA BANCARIA"];

/** Receives the line's money for the sale; answers the movement. */
function receiveFor(
  context: Context,
  order: PedidoJson,
  { id, caixaId, valor, data: createdAt }: ExtratoLancamentoJson,
): string {
  const label = documentLabel(order);
  const methods = context
    .records(PaymentMethodSchema)
    .list({ match: { caixaId } })
    .filter(({ lancarContasReceber, naoMovimentaCaixa, tipoPagamento }) =>
      Boolean(!lancarContasReceber && !naoMovimentaCaixa && !isCard(tipoPagamento)),
    );
  // Others, such as boletos, may have a fee that the bank has not taken.
  const method = methods.find(({ tipoPagamento = "" }) => SENT_BY.includes(tipoPagamento)) ?? methods[0];
  if (!method)
    throw invalid(`Nenhuma forma de pagamento traz o dinheiro para esta conta. Receba ${label}, e concilie a linha.`);
  // One that an earlier match has booked is used again, unless it was taken back since.
  const known = order.pagamentos
    ?.filter(isEffective)
    .find((one) => one.id?.startsWith(`extrato-${id}`) && one.valorPago === valor);
  const payment = {
    ...{ id: known?.id ?? `extrato-${id}-${newId()}`, formaPagamentoId: method.id },
    ...{ valorPago: valor, createdAt },
  };
  changeOrder(context, order.id!, (stored) => receivePayments(context, stored, [payment]));
  return findMovement(context, "PEDIDO", payment.id)!.id!;
}

/** Two payments of one debt are rarely further apart. A month later it is the next one. */
const AGAIN_DAYS = 20;

/** What the line's sender has paid already, if he has sent as much a second time. */
function paidBefore(
  context: Context,
  { id = "", caixaId, valor = 0, data = "", descricao = "" }: ExtratoLancamentoJson,
): MovimentoCaixaJson | undefined {
  if (valor <= 0) return undefined;
  const conditions = during(["GTE", new Date(Date.parse(data) - AGAIN_DAYS * DAY)], ["LTE", data]);
  const found = context
    .records(MovimentoCaixaSchema)
    .list({ match: { caixa: caixaId, valor, source: ["PEDIDO", "TITULO"] }, conditions })
    .filter(({ pessoaId, reversedById, sourceKey }) => pessoaId && !reversedById && !sourceKey?.includes(id));
  const isSender = sendersOf(descricao, namesOf(found.map(({ pessoaNome }) => pessoaNome!)));
  return found.find(({ pessoaNome }) => isNamedIn(descricao, pessoaNome) && isSender(pessoaNome));
}

/** What was given back to whom the line names, though the bank has told nothing near of how it had come; and then how it had. */
function givenBack(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson | undefined {
  const { caixaId, valor, data = "" } = line;
  const [from, until] = [-1, 1].map((way) => new Date(Date.parse(data) + way * AGAIN_DAYS * DAY));
  return context
    .records(MovimentoCaixaSchema)
    .list({ match: { caixa: caixaId, valor }, conditions: during(["GTE", from!], ["LTE", until!]) })
    .find(
      (movement) =>
        (movement.reversedById ? mayStand(context, movement) : movement.reversesId) &&
        isNamedIn(line.descricao, movement.pessoaNome) &&
        !linesOf(context, movement).length,
    );
}

/** How banks call a cheque without funds, shortened as they like. */
const BOUNCED = /\bCH(EQUE|Q)?S?\b.*\bDEV|\bDEV.*\bCH(EQUE|Q)?S?\b/i;
/** And what could not be delivered, such as a Pix to a closed account. */
const SENT_BACK = /\b(DEV|ESTORN|REJEIT)/i;

/** Lately paid debts of this amount, if the line says that the money came back: a customer's cheque, or what the company had sent. */
function paidInVain(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] {
  const { caixaId, valor = 0, data = "", descricao = "" } = line;
  const isCheque = valor < 0;
  if (!(isCheque ? BOUNCED : SENT_BACK).test(fold(descricao))) return [];
  const [from, until] = [-AGAIN_DAYS, 1].map((days) => new Date(Date.parse(data) + days * DAY));
  const found = context
    .records(MovimentoCaixaSchema)
    .list({
      match: {
        ...{ caixa: caixaId, valor: -valor },
        ...(isCheque ? { source: "TITULO", tipoPagamento: "CHEQUE" } : { source: ["TITULO", "EXTRATO", "MANUAL"] }),
      },
      conditions: during(["GTE", from!], ["LTE", until!]),
    })
    .filter(({ reversedById, reversesId }) => !reversedById && !reversesId);
  const named = found.filter(({ pessoaNome }) => isNamedIn(line.descricao, pessoaNome));
  return named.length ? named : found;
}

/** Those of whom the line names, and nobody else who shares his first name. */
function ofSender<One>(
  context: Context,
  line: ExtratoLancamentoJson,
  all: readonly One[],
  personOf: (one: One) => string | undefined,
): One[] {
  const named = all.filter((one) => isNamedIn(line.descricao, personOf(one)));
  if (!named.length) return [];
  const { descricao = "" } = line;
  const isSender = sendersOf(descricao, namesOf(knownPeople(context, [descricao])));
  return named.filter((one) => isSender(personOf(one)));
}

/** What whom the line names had sent or got before, if just as much goes the other way now, though no word tells why. */
function sentBefore(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson[] {
  const { caixaId, valor = 0, data = "" } = line;
  const found = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { caixa: caixaId, valor: -valor, source: ["TITULO", "PEDIDO", "EXTRATO", "MANUAL"] },
      conditions: during(["GTE", new Date(Date.parse(data) - AGAIN_DAYS * DAY)], ["LTE", data]),
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    })
    .filter(({ reversedById, reversesId }) => !reversedById && !reversesId);
  // What a letter has cost goes back with the letter.
  const isOfLetter = ({ source, sourceId = "" }: MovimentoCaixaJson) =>
    source === "TITULO" && titles(context).find(sourceId)?.origem === SOLD;
  return ofSender(context, line, found, ({ pessoaNome }) => pessoaNome)
    .filter((one) => !isOfLetter(one))
    .slice(0, 1);
}

/** A letter that its holder has paid for, if just its balance goes back to him. */
function letterPaidOut(
  context: Context,
  line: ExtratoLancamentoJson,
): { letter: CartaCreditoJson; price: ContasJson } | undefined {
  const { valor = 0 } = line;
  if (valor >= 0) return undefined;
  const letters = context.records(CartaCreditoSchema).list({ match: { situacao: "ABERTA", saldo: -valor } });
  for (const letter of ofSender(context, line, letters, ({ pessoa }) => pessoa?.nome)) {
    const bought = { origem: SOLD, origemId: letter.id!, tipo: "rec", situacao: "QUITADO" };
    const price = titles(context).first({ match: bought });
    if (price) return { letter, price };
  }
  return undefined;
}

/** Asks whether the line takes one of these payments back. */
function wentBack(
  context: Context,
  line: ExtratoLancamentoJson,
  payments: readonly MovimentoCaixaJson[],
): SameMoney | undefined {
  const [payment] = payments;
  if (!payment) return undefined;
  const { valor = 0, caixaId } = line;
  const amount = formataDinheiro(Math.abs(valor), accountOf(context, caixaId).tipoMoeda);
  const people = payments.map(
    ({ pessoaNome, descricao, createdAt }) => `${pessoaNome || descricao} (${dayText(dayOf(createdAt!))})`,
  );
  const whose = new Intl.ListFormat("pt-BR", { type: "disjunction" }).format(people);
  const way = valor > 0 ? "foram pagos a" : payment.tipoPagamento === "CHEQUE" ? "entraram em cheque de" : "vieram de";
  const isDebt = ["TITULO", "PEDIDO"].includes(payment.source!);
  return {
    question: `${amount} ${way} ${whose}, e voltam agora${isDebt ? ": a conta fica de novo em aberto" : ""}.`,
    agree() {
      if (payments.length > 1)
        throw invalid("Cancele na conta o pagamento que voltou. Depois esta linha encontra o dinheiro dele.");
      // Their lines open with it, and stand for both ways together.
      const came = linesOf(context, payment);
      takeBack(context, payment, `Voltou: ${line.descricao}`);
      const { reversedById } = context.records(MovimentoCaixaSchema).get(payment.id!);
      match(context, ...came.map((one) => ({ lancamentoId: one.id, movimentoCaixaIds: movementsOfLine(one) })), {
        lancamentoId: line.id,
        movimentoCaixaId: reversedById,
      });
    },
  };
}

/**
 * What is booked in the account, has no line yet and may be this one: of its amount some days away, or else of its sender. He may have sent it with
 * something else, or the bank has kept a fee.
 */
function bookedAround(context: Context, line: ExtratoLancamentoJson): MovimentoCaixaJson | undefined {
  const { id = "", caixaId, valor = 0, data = "" } = line;
  const [from, until] = [-AGAIN_DAYS, NEAR.movement].map((days) => new Date(Date.parse(data) + days * DAY));
  const around = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { caixa: caixaId },
      conditions: [
        ...during(["GTE", from!], ["LTE", until!]),
        { fieldName: "valor", operator: valor < 0 ? "LT" : "GT", value: "0" },
      ],
    })
    .filter(({ reversedById, reversesId, sourceKey }) => !reversedById && !reversesId && !sourceKey?.includes(id));
  const isEqual = (one: MovimentoCaixaJson) => one.valor === valor;
  const [near, far] = [true, false].map((isNear) =>
    around.filter(({ createdAt }) => Math.abs(dayNumber(createdAt) - dayNumber(data)) <= NEAR.movement === isNear),
  );
  const likely = [...near!.filter(isEqual), ...near!.filter((one) => !isEqual(one)), ...far!.filter(isEqual)];
  // Asked of those alone that fit: in most accounts very much is booked.
  const isFree = (one: MovimentoCaixaJson) => !linesOf(context, one).length;
  return (
    ofSender(context, line, likely, ({ pessoaNome }) => pessoaNome).find(isFree) ??
    near!.find((one) => isEqual(one) && !one.pessoaNome && isFree(one))
  );
}

/** Whether two texts may be about the same money: they don't name two people. */
function isAboutSame(context: Context, texts: [string, string]): boolean {
  const [one, other] = fullyNamedIn(texts, knownPeople(context, texts));
  return !one!.length || !other!.length || one!.some((name) => other!.includes(name));
}

/** The line in another account of the company from which this money came, or to which it went, be it launched there or not. */
function otherSideOf(
  context: Context,
  { caixaId, valor = 0, data = "", descricao = "" }: ExtratoLancamentoJson,
): ExtratoLancamentoJson | undefined {
  const currency = accountOf(context, caixaId).tipoMoeda;
  const [from, until] = [-TWIN_DAYS, TWIN_DAYS].map((days) => new Date(Date.parse(data) + days * DAY));
  const isNew = (one: ExtratoLancamentoJson) =>
    one.situacao === "PENDENTE" ||
    movementsOfLine(one).every((id) => context.records(MovimentoCaixaSchema).find(id)?.source === "EXTRATO");
  const found = lines(context)
    .list({
      match: { valor: -valor, situacao: ["PENDENTE", "CONCILIADO"] },
      conditions: bounded("data", ["GTE", from!], ["LTE", until!]),
    })
    .filter(
      (one) =>
        one.caixaId !== caixaId && isSameCurrency(accountOf(context, one.caixaId).tipoMoeda, currency) && isNew(one),
    );
  if (!found.length) return undefined;
  // What names a customer or supplier is his.
  const texts = [descricao, ...found.map((one) => one.descricao ?? "")];
  const [own, ...others] = fullyNamedIn(texts, knownPeople(context, texts));
  return own!.length ? undefined : found.find((_, place) => !others[place]!.length);
}

/** Makes two lines of different accounts one transfer. */
function transferBetween(context: Context, line: ExtratoLancamentoJson, other: ExtratoLancamentoJson): void {
  const amount = toCents(line.valor);
  const [from, to] = amount > 0 ? [other.caixaId!, line.caixaId!] : [line.caixaId!, other.caixaId!];
  const sides = transferMoney(context, {
    ...{ from, to, items: [{ tipoPagamento: "TRANSFERENCIA BANCARIA", amount: Math.abs(amount), turnoId: "" }] },
    ...{ source: MOVED, sourceId: `extrato-${line.id}-${newId()}`, createdAt: line.data },
  });
  change(context, [other.id!], ["CONCILIADO"], { situacao: "PENDENTE" });
  match(
    context,
    ...[line, other].map(({ id, caixaId }) => ({
      lancamentoId: id,
      movimentoCaixaId: sides.find(({ caixa }) => caixa === caixaId)!.id,
    })),
  );
}

/** A letter for money of the customer, which is his and no income; answers the title of its price. */
function letterFor(context: Context, pessoaId: string, valor: number, obs: string): string {
  const { id, name, cpfCnpj } = context.records(PersonSchema).get(pessoaId);
  return priceOfFound(context, { valor, pessoa: { id, nome: name, cpfCnpj }, obs });
}

/** How many boletos the line may have paid: the bank credits those of a day in one sum, and names them in a file of its own. */
function openSlips(context: Context, { caixaId, valor = 0 }: ExtratoLancamentoJson): number {
  const wallets = context.records(CarteiraSchema).list({ match: { contaCaixaId: caixaId } });
  if (valor <= 0 || !wallets.length) return 0;
  const open = context.records(BoletoSchema).parts(["valor", "descontoValor"], {
    match: { carteiraId: wallets.map(({ id }) => id!), situacao: ["REMESSA_GERADA", "REGISTRADO"] },
  });
  return [...open].filter((one) => toCents(one.valor) - toCents(one.descontoValor) <= toCents(valor)).length;
}

/** Card companies keep so much more than is known here, in percent: fees differ by card and contract, and few shops enter them all. */
const MOST_KEPT = 8;

/** What card companies owe around the line's day, the earliest due first; only that of whom it names, if it does. */
function owedByCards(context: Context, line: ExtratoLancamentoJson): Invoice[] {
  const { caixaId, data = "" } = line;
  const [from, until] = [Date.parse(data) - NEAR.title * DAY, Date.parse(data) + GROUP_DAYS * DAY];
  const owed = titles(context)
    .list({
      match: {
        ...{ tipo: "rec", situacao: "PENDENTE", tipoPagamento: passedOnTypes },
        tipoMoeda: storedAs(accountOf(context, caixaId).tipoMoeda),
      },
      conditions: bounded("vencimento", ["GTE", new Date(from)], ["LTE", new Date(until)]),
      orderBy: [{ fieldName: "vencimento" }],
    })
    .filter((title) => isOperators(title) && !title.faturaId)
    .map((title) => invoiceOf(title, dayOf(data)));
  const named = owed.filter(({ name }) => isNamedIn(line.descricao, name));
  return named.length ? named : owed;
}

/** As banks call the money of card companies. */
const CARDS = /\b(cartao|cartoes|visa|master|mastercard|elo|cielo|rede|stone|getnet)\b/;

/** The sales that card companies pay in one line: those due on its day, or all that one of them owes by now. */
function payoutBehind(context: Context, line: ExtratoLancamentoJson): Invoice[] {
  const { valor = 0, descricao = "" } = line;
  const open = owedByCards(context, line);
  const keys: ((one: Invoice) => string)[] = [
    ({ due, name }) => `${dayOf(due!)} ${name}`,
    ({ due }) => dayOf(due!),
    ({ name = "" }) => name,
  ];
  const sums = keys.flatMap((key) => [...Map.groupBy(open, key).values()]);
  const kept = (own: readonly Invoice[]) => owedIn(own) - toCents(valor);
  const exact = sums.find((own) => own.length > 1 && !kept(own));
  // Who sends money himself is no card company.
  if (exact || valor <= 0 || /\b(pix|ted|doc|tev|transf|dep)/.test(fold(descricao))) return exact ?? [];
  const near = sums.filter((own) => kept(own) > 0 && kept(own) <= percentOf(owedIn(own), MOST_KEPT));
  return near.toSorted((one, other) => kept(one) - kept(other))[0] ?? [];
}

/** The invoices without what was kept of their payout. */
function lessKept(
  context: Context,
  { id, data = "" }: ExtratoLancamentoJson,
  payout: readonly Invoice[],
  kept: Cents,
): Invoice[] {
  const parts = share(kept, payout.map(owedOf));
  return payout.map((one, place) => {
    const off = { id: `extrato-${id}-taxa-${newId()}`, amount: parts[place]!, reason: "Taxa retida a mais" };
    return off.amount ? invoiceOf(lowerPayable(context, one.title!.id!, off), dayOf(data)) : one;
  });
}

/** Money that a line may be, so that it isn't booked again: a movement, a sum, a debt, a sale, or a line that has taken it back. */
function sameMoney(context: Context, line: ExtratoLancamentoJson, pessoaId?: string): SameMoney | undefined {
  const { id: lancamentoId = "", caixaId = "", valor } = line;
  const { nome, tipoMoeda } = accountOf(context, caixaId);
  const amount = formataDinheiro(Math.abs(valor!), tipoMoeda);
  const on = (moment = "") => dayText(dayOf(moment));
  const twin = twinOf(context, line);
  if (twin)
    return {
      question: `${amount} já estão em "${twin.caixaNome}": ${twin.descricao} (${on(twin.createdAt)}).`,
      agree() {
        const movement = twin.caixa === caixaId ? twin : bringHere(context, line, twin);
        match(context, { lancamentoId, movimentoCaixaId: movement.id });
      },
    };
  const group = groupsWith(context, line).find((own) => own.some((one) => one.lancamentoId === lancamentoId));
  if (group) {
    const own = group.find((one) => one.lancamentoId === lancamentoId)!;
    return {
      question: `${amount} já estão em "${nome}": ${own.descricao} (${on(own.data)}).`,
      agree: () => match(context, ...group),
    };
  }
  const returned = givenBack(context, line);
  if (returned)
    return {
      question: `${amount} já estão em "${nome}": ${returned.descricao} (${on(returned.createdAt)}).`,
      agree: () => match(context, { lancamentoId, movimentoCaixaId: returned.id }),
    };
  const vain = wentBack(context, line, paidInVain(context, line));
  if (vain) return vain;
  const titlesWithin = (days: number) =>
    openTitlesOf(
      context,
      caixaId,
      [toCents(valor)],
      during(
        ["GTE", new Date(Date.parse(line.data!) - days * DAY)],
        ["LTE", new Date(Date.parse(line.data!) + days * DAY)],
      ),
      dayOf(line.data!),
    );
  const due = [...titlesWithin(NEAR.title)];
  const descricao = (pessoaId && context.records(PersonSchema).find(pessoaId)?.name) || line.descricao || "";
  const told = { ...line, descricao };
  const payers = payersOf(context, [told]).get(toCents(valor)) ?? [];
  const senders = (found: readonly Counterpart[]) =>
    sendersOf(descricao, namesOf([...found.map(({ person }) => person), ...payers]));
  const isSender = senders(due);
  const near = due.find(({ person }) => isSender(person));
  // Some pay months late: then the line has to name them, and nobody else who shares their first name.
  const late = near ? [] : [...titlesWithin(WIDE.title)];
  const isLate = senders(late);
  const title = near ?? late.find(({ person }) => isNamedIn(descricao, person) && isLate(person));
  if (title) {
    const proposal = dueFirst(context, title.proposal, line);
    const others = new Set(near && due.filter(({ person }) => isSender(person)).map(({ person }) => person));
    return {
      question: `${amount} estão em aberto na ${proposal.descricao?.replace(/^C/, "c")} (vence em ${on(proposal.data)})${andMore(others.size - 1)}.`,
      agree: () => match(context, { ...proposal, lancamentoId }),
    };
  }
  const sale = openSaleOf(context, told, payers, pessoaId);
  const forgiven = sale && owedCents(sale) - toCents(valor);
  if (sale)
    return {
      question:
        `${amount} faltam em ${documentLabel(sale)}, de ${sale.pessoa!.nome}` +
        (forgiven
          ? `, sem ${formataDinheiro(fromCents(forgiven))} de multa e juros, que deixam de ser cobrados.`
          : "."),
      agree: () => match(context, { lancamentoId, movimentoCaixaId: receiveFor(context, sale, line) }),
    };
  const invoices = invoicesOf(context, line, pessoaId);
  const paid = Math.abs(toCents(valor));
  const fitting = comingTo(paid, invoices, owedOf) ?? comingTo(paid, invoices.map(inFull), owedOf);
  const whole = fitting && earliestOf(fitting, invoices);
  if (whole)
    return {
      question: `${amount} faltam em ${new Intl.ListFormat("pt-BR").format(whole.map(({ label }) => label))}, de ${whole[0]!.name}.`,
      agree: () => payTogether(context, line, whole),
    };
  const booked = bookedAround(context, line);
  // Who owes more pays that with a smaller amount.
  if (booked && (Math.abs(booked.valor!) * (1 - MOST_KEPT / 100) <= Math.abs(valor!) || !invoices.length)) {
    const there = Math.abs(toCents(booked.valor));
    const known = `${formataDinheiro(fromCents(there), tipoMoeda)} já estão em "${nome}": ${booked.descricao} (${on(booked.createdAt)}).`;
    const kept = toCents(booked.valor) - toCents(valor);
    const more = formataDinheiro(fromCents(Math.abs(kept)), tipoMoeda);
    const isFee = kept >= 0 && kept <= percentOf(there, MOST_KEPT);
    const fee = { descricao: `Tarifa: ${booked.descricao}`.slice(0, 200), ...accountCalled(context, BANK_FEES) };
    if (isFee)
      return {
        question: known + (kept ? ` A diferença de ${more} fica como tarifa do banco.` : ""),
        agree: () => matchWithRest(context, line, booked, [], fee),
      };
    if (there > paid)
      return {
        question: `${known} Esta linha tem ${more} a menos.`,
        agree() {
          throw invalid(
            `Se o resto vier em outra linha, concilie as duas juntas. Se não vier, corrija o valor do pagamento.`,
          );
        },
      };
    const left = paid - there - owedIn(invoices);
    const rest = formataDinheiro(fromCents(left), tipoMoeda);
    return {
      question:
        known +
        (invoices.length ? ` Os outros ${more} pagam o que está em aberto com ${invoices[0]!.name}` : "") +
        (left <= 0 ? "." : `${invoices.length ? ", e" : " Os outros"} ${rest} são lançados como você descreveu.`),
      agree: (said) => matchWithRest(context, line, booked, invoices, said),
    };
  }
  const bill = lateBill(context, line, invoices);
  if (bill)
    return {
      question:
        `${bill.name || "Alguém"} tem ${formataDinheiro(fromCents(bill.owed), tipoMoeda)} a receber pela ${bill.label}.` +
        ` Os outros ${formataDinheiro(fromCents(paid - bill.owed), tipoMoeda)} ficam como juros.`,
      agree: () => payTogether(context, line, [{ ...bill, owed: paid }]),
    };
  const underway = isOfCash(line) ? cashUnderway(context, line) : undefined;
  if (underway) {
    const { source, sourceId = "", descricao: what, createdAt } = underway;
    return {
      question: `${amount} ${valor! > 0 ? "saíram do" : "entraram no"} caixa em ${on(createdAt)}: ${what}.`,
      agree() {
        const arrived = postMovement(context, {
          ...{ account: caixaId, amount: toCents(valor), tipoPagamento: "DINHEIRO", descricao: what, turnoId: "" },
          ...{ source: source as MovementSource, sourceId, key: `extrato-${lancamentoId}-${newId()}` },
          createdAt: line.data,
        });
        match(context, { lancamentoId, movimentoCaixaId: arrived.id });
      },
    };
  }
  const cash = isOfCash(line) ? cashBehind(context, line) : undefined;
  if (cash) {
    const [from, to] = valor! > 0 ? [cash.id, caixaId] : [caixaId, cash.id];
    return {
      question:
        `${amount} foram ${valor! > 0 ? "depositados" : "sacados"},` +
        ` e "${cash.nome}" tem ${formataDinheiro(fromCents(cash.holds), tipoMoeda)} em dinheiro.`,
      agree() {
        const place = cash.isTill ? transferPlace(context, -paid) : { turnoId: "" };
        const sides = transferMoney(context, {
          ...{ from, to, items: [{ tipoPagamento: "DINHEIRO", amount: paid, ...place }] },
          ...{ source: MOVED, sourceId: `extrato-${lancamentoId}-${newId()}`, createdAt: line.data },
        });
        match(context, { lancamentoId, movimentoCaixaId: sides.find(({ caixa }) => caixa === caixaId)!.id });
      },
    };
  }
  const back = openAround(context, line).find(
    (other) =>
      toCents(other.valor) === -toCents(valor) &&
      Math.abs(dayNumber(other.data) - dayNumber(line.data)) <= TWIN_DAYS &&
      isAboutSame(context, [line.descricao ?? "", other.descricao ?? ""]),
  );
  if (back)
    return {
      question: `${amount} foram e voltaram: há também a linha "${back.descricao}" (${on(back.data)}).`,
      agree: () => void ignore(context, [lancamentoId, back.id!], "Foi e voltou"),
    };
  const slips = isCollected(line) ? openSlips(context, line) : 0;
  if (slips)
    return {
      question: `${amount} parecem ser de boletos: ${countText(slips, "está em aberto", "estão em aberto")} nesta conta.`,
      agree() {
        throw invalid(
          "Leia primeiro o retorno do banco em Boletos: ele baixa as contas. Depois esta linha encontra o dinheiro delas.",
        );
      },
    };
  const payout = payoutBehind(context, line);
  if (payout.length) {
    const kept = owedIn(payout) - paid;
    return {
      question:
        `${payout[0]!.name} tem ${formataDinheiro(fromCents(owedIn(payout)), tipoMoeda)} em aberto em ${countText(payout.length, "conta", "contas")}.` +
        (kept ? ` Vieram ${formataDinheiro(fromCents(kept), tipoMoeda)} a menos, que ficam como taxa.` : ""),
      agree: () => payTogether(context, line, kept ? lessKept(context, line, payout, kept) : payout),
    };
  }
  // They take what they are owed, such as the rent of their machine, from what they pay.
  const isOfCards = valor! > 0 && !invoices.length && CARDS.test(fold(line.descricao ?? ""));
  const owing = isOfCards ? owedByCards(context, line) : invoices;
  const owed = owedIn(owing);
  if (owed > Math.abs(toCents(valor)))
    return {
      question:
        `${owing[0]!.name} tem ${formataDinheiro(fromCents(owed))} em aberto em ${countText(owing.length, "conta", "contas")}.` +
        ` ${amount} pagam o que vence primeiro, e o resto continua em aberto.`,
      agree: () => payTogether(context, line, owing),
    };
  const [{ person = "", name = "", title: first } = {}] = invoices;
  if (owed && valor! > 0 && person && !(first && isOperators(first))) {
    const more = fromCents(toCents(valor) - owed);
    return {
      question:
        `${name} tem ${formataDinheiro(fromCents(owed))} em aberto em ${countText(invoices.length, "conta", "contas")}.` +
        ` ${formataDinheiro(more)} vieram a mais, e ficam como crédito do cliente.`,
      agree() {
        const letter = titles(context).get(letterFor(context, person, more, "Pago a mais"));
        payTogether(context, line, [...invoices, invoiceOf(letter, dayOf(line.data!))]);
      },
    };
  }
  if (owed)
    return {
      question:
        `${owing[0]!.name} tem ${formataDinheiro(fromCents(owed))} em aberto em ${countText(owing.length, "conta", "contas")}.` +
        ` Os outros ${formataDinheiro(fromCents(paid - owed))} são lançados como você descreveu.`,
      agree: (said) => payTogether(context, line, owing, said),
    };
  const before = paidBefore(context, line);
  if (before)
    return {
      isSecond: true,
      question: `${before.pessoaNome} já pagou ${amount} em ${on(before.createdAt)}, e nada mais está em aberto.`,
      agree: () =>
        match(context, { lancamentoId, contaId: letterFor(context, before.pessoaId!, valor!, "Pago duas vezes") }),
    };
  const credit = letterPaidOut(context, line);
  if (credit) {
    const { letter, price } = credit;
    return {
      question: `${amount} são o saldo da carta de crédito nº ${letter.numero}, de ${letter.pessoa!.nome}, que deixa de valer.`,
      agree() {
        payRestBack(context, letter, price);
        const rest = { origem: SOLD, origemId: letter.id!, tipo: "pag", situacao: "PENDENTE" };
        match(context, { lancamentoId, contaId: titles(context).first({ match: rest })!.id });
      },
    };
  }
  const sent = wentBack(context, line, sentBefore(context, line));
  if (sent) return sent;
  const other = otherSideOf(context, line);
  if (other)
    return {
      question: `${amount} ${valor! > 0 ? "saíram de" : "entraram em"} "${accountOf(context, other.caixaId).nome}": ${other.descricao} (${on(other.data)}). É uma transferência entre contas da empresa.`,
      agree: () => transferBetween(context, line, other),
    };
  // Families pay for each other, and many lines name nobody.
  const [anyone] = due;
  if (anyone)
    return {
      question: `${amount} estão em aberto na ${anyone.proposal.descricao?.replace(/^C/, "c")} (vence em ${on(anyone.proposal.data)})${andMore(due.length - 1)}.`,
      agree: () => match(context, { ...anyone.proposal, lancamentoId }),
    };
  const waiting = salesOf(context, line);
  const [open1] = waiting;
  if (open1)
    return {
      question: `${amount} faltam em ${documentLabel(open1)}, de ${open1.pessoa?.nome || "cliente sem nome"}${andMore(waiting.length - 1)}.`,
      agree: () => match(context, { lancamentoId, movimentoCaixaId: receiveFor(context, open1, line) }),
    };
  return undefined;
}

rule(
  method.lancar,
  ({ lancamentoId = "", descricao = "", planoContaId, planoContaNome, pessoaId, pessoaNome, mesmoDinheiro }, context) =>
    context.transaction(() => {
      demandPostable(context, planoContaId);
      const line = lines(context).get(lancamentoId);
      const said = {
        descricao: descricao.trim(),
        ...(planoContaId && { planoContaId, planoContaNome }),
        pessoaId,
        pessoaNome: pessoaId && pessoaNome,
      };
      let key = line.id!;
      let known = findMovement(context, "EXTRATO", key);
      while (known?.reversedById) known = findMovement(context, "EXTRATO", (key += "+"));
      const same = known || mesmoDinheiro === "NAO" ? undefined : sameMoney(context, line, pessoaId);
      if (same && mesmoDinheiro !== "SIM")
        throw same.isSecond
          ? new Refusal(409, "PAGO_DE_NOVO", `${same.question} O dinheiro fica como crédito do cliente?`)
          : new Refusal(409, "MESMO_DINHEIRO", `${same.question} É o mesmo dinheiro?`);
      if (same) {
        same.agree(said);
        return { movimentoCaixaId: movementsOfLine(lines(context).get(lancamentoId))[0] };
      }
      // If the line was launched before, update that movement instead of booking the money again.
      const movement = known
        ? context.records(MovimentoCaixaSchema).update(known.id!, { ...known, ...said })
        : launch(context, line, said, { key });
      match(context, { lancamentoId, movimentoCaixaId: movement.id });
      return { movimentoCaixaId: movement.id };
    }),
);

/** The calculated balance for banks that report none: that before the first line, plus all lines since. */
function reckonedBalance(context: Context, caixaId: string, until?: string): Cents {
  const first = lines(context).first({ match: { caixaId }, orderBy: [{ fieldName: "data" }] });
  if (!first) return balanceOf(context, caixaId, until);
  const conditions = until ? bounded("data", ["LTE", until]) : [];
  return (
    balanceOf(context, caixaId, new Date(daySpan(dayOf(first.data!))!.start - 1)) +
    toCents(lines(context).sum("valor", { match: { caixaId }, conditions }))
  );
}

rule(method.resumo, ({ caixaId = "", dataInicial, dataFinal }, context) => {
  const conditions = bounded(
    "data",
    ...(dataInicial ? [["GTE", dataInicial] as ["GTE", string]] : []),
    ...(dataFinal ? [["LTE", dataFinal] as ["LTE", string]] : []),
  );
  const query = { match: { caixaId }, conditions };
  const here = balanceOf(context, caixaId, dataFinal);
  const known = context.records(SaldoBancoSchema).find(caixaId);
  const isKnown =
    known &&
    (!dataInicial || dayOf(known.data!) >= dayOf(dataInicial)) &&
    (!dataFinal || dayOf(known.data!) <= dayOf(dataFinal));
  const bank = isKnown ? toCents(known.saldo) : reckonedBalance(context, caixaId, dataFinal);
  const count = (situacao: string) => lines(context).count({ ...query, match: { caixaId, situacao } });
  return {
    saldoBanco: fromCents(bank),
    saldoSistema: fromCents(here),
    diferenca: fromCents(bank - here),
    pendentes: count("PENDENTE"),
    conciliados: count("CONCILIADO"),
    ignorados: count("IGNORADO"),
  };
});
