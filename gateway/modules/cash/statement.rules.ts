/** Bank statements: their lines are stored once, and each stands for one movement of the account. */
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import {
  ConciliacaoService,
  ExtratoLancamentoSchema,
  ImportacaoExtratoSchema,
  SaldoBancoSchema,
  type ConciliarItemJson,
  type ExtratoLancamentoJson,
  type ImportErrorJson,
} from "#schema/conciliacao/conciliacao_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { decodeText } from "../../../src/core/format/encoding.ts";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isSameCurrency, storedAs } from "../../../src/core/money/currencies.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { neutralSources } from "../../../src/modules/cash/shared/movementSources.ts";
import { isCard } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { bookPayment, cancelPayment, methodOf, titles } from "../titles/shared/titles.ts";
import { candidatesFor, propose, type Counterpart, type OpenLine } from "./proposals.ts";
import { accountOf } from "./shared/accounts.ts";
import { balanceOf, during } from "./shared/balances.ts";
import { demandPostable } from "./shared/chart.ts";
import { findMovement, postMovement, reverseMovement, transferMoney } from "./shared/movements.ts";
import { readStatements, type Statement, type StatementLine } from "./statementFile.ts";

const { method } = ConciliacaoService;
const DAY = 86_400_000;
const lines = (context: Context) => context.records(ExtratoLancamentoSchema);
const noon = (day: string) => new Date(`${day}T12:00:00`).toISOString();
const dayNumber = (moment = "") => Math.round(Date.parse(`${dayOf(moment)}T00:00:00Z`) / DAY);

/** For a bank whose files lack a line, or that gives none. */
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
    // What the bank said of an account without any statement is nothing to compare with.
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

/** All lines of the file go, and what it said of the balance: it was another account's, or another company's. */
rule(method.desfazerImportacao, ({ id = "" }, context) =>
  context.transaction(() => {
    const { caixaId = "", saldoAntes } = imports(context).get(id);
    const own = lines(context).list({ match: { importacaoId: id } });
    own.forEach(demandFree);
    for (const line of own) {
      // The line's match was undone, and nobody will match it again.
      takeBackFormer(context, line);
      lines(context).remove(line.id!);
    }
    const balances = context.records(SaldoBancoSchema);
    if (balances.find(caixaId)?.importacaoId === id) {
      if (saldoAntes) balances.update(caixaId, saldoAntes);
      else balances.remove(caixaId);
    }
    // A later file that is taken back as well must not bring this one's balance again.
    for (const later of imports(context).list({ match: { caixaId } }))
      if (later.saldoAntes?.importacaoId === id) imports(context).update(later.id!, { ...later, saldoAntes });
    imports(context).remove(id);
    return { excluidos: own.length };
  }),
);

// --- Importing

/** Some banks repeat their ids, and two equal payments of a day are two: the place among equal lines tells them apart. */
function withKeys(caixaId: string, read: readonly StatementLine[]): { key: string; line: StatementLine }[] {
  const seen = new Map<string, number>();
  return read.map((line) => {
    const same = [caixaId, line.bankId || line.text, line.day, line.amount].join("|");
    const place = (seen.get(same) ?? 0) + 1;
    seen.set(same, place);
    return { key: `${same}|${place}`, line };
  });
}

/**
 * Which lines are there already. A bank may tell the same ones in another format, where they have no ids, or under new
 * ids: each stored line of the day stands for one of the file.
 */
function knownBefore(
  context: Context,
  caixaId: string,
  read: readonly { key: string; line: StatementLine }[],
): (key: string) => boolean {
  const days = read.map(({ line }) => line.day).sort();
  if (!days.length) return () => false;
  const conditions = during(["GTE", noon(days[0]!)], ["LTE", noon(days.at(-1)!)]);
  const stored = lines(context).list({
    match: { caixaId },
    conditions: conditions.map((condition) => ({ ...condition, fieldName: "data" })),
    limit: 0,
  });
  const keys = new Set(read.map(({ key }) => key));
  const known = new Set(stored.flatMap(({ chave = "" }) => (keys.has(chave) ? chave : [])));
  const placeOf = (day: string, cents: Cents) => `${day} ${cents}`;
  const others = Map.groupBy(
    stored.filter(({ chave = "" }) => !keys.has(chave)),
    ({ data, valor }) => placeOf(dayOf(data!), toCents(valor)),
  );
  for (const { key, line } of read) {
    const same = known.has(key) ? undefined : others.get(placeOf(line.day, line.amount));
    const index = same?.findIndex(
      ({ descricao = "", documento }) =>
        fold(descricao) === fold(line.text) || Boolean(documento) !== Boolean(line.bankId),
    );
    if (index === undefined || index < 0) continue;
    same!.splice(index, 1);
    known.add(key);
  }
  return (key) => known.has(key);
}

/** The bank's number of an account. A file may write it with the branch before it. */
const numberOf = ({ bankAccount }: CaixaJson) => (bankAccount?.account ?? "").replace(/\D/g, "").replace(/^0+/, "");
const isNumber = (own: string, told: string) => Boolean(own) && (told.endsWith(own) || own.endsWith(told));

/** The statement of this account, and what the user has to know of the others in its file. */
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
    const isKnown = knownBefore(context, caixaId, withKeys(caixaId, statement.lines));
    for (const { key, line } of withKeys(caixaId, statement.lines)) {
      if (isKnown(key)) continue;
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
    // What stands in the account on the same day moves nothing when it is matched.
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

/** Answers whether the file knew it, and not only an older one. */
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
  // Read again, the file that brought it stays the one that did.
  if (known && (known.data! > data || (known.data === data && known.saldo === next.saldo))) return false;
  if (known) balances.update(id, next);
  else balances.create(next, id);
  return true;
}

// --- Proposing

/** Days around a line in which its counterpart is looked for. Who looks himself also finds what was paid months late, or ahead of time. */
const NEAR = { movement: 5, title: 15 };
const WIDE = { movement: 30, title: 400 };
/** Days between what was typed into another account and the bank's line. */
const TWIN_DAYS = 3;

/** A large company has thousands of movements a day: only those of the lines' amounts are read, and so many amounts at a time. */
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
    yield* openTitlesOf(context, caixaId, amounts, around(near.title));
  }
}

/** What the account's books hold already, and no other line stands for. */
function* movementsOf(
  context: Context,
  caixaId: string,
  amounts: readonly Cents[],
  conditions: FilterConditionJson[],
): Generator<Counterpart> {
  const isMatched = (movimentoCaixaId: string) =>
    lines(context).count({ match: { movimentoCaixaId, situacao: "CONCILIADO" } }) > 0;
  const match = { caixa: caixaId, valor: amounts.map(fromCents) };
  for (const movement of context.records(MovimentoCaixaSchema).iterate({ match, conditions })) {
    const { id = "", valor, createdAt, descricao = "", pessoaNome: person = "", reversedById, reversesId } = movement;
    if (reversedById || reversesId || isMatched(id)) continue;
    yield {
      kind: "movement",
      id,
      amount: toCents(valor),
      day: dayNumber(createdAt),
      person,
      proposal: { movimentoCaixaId: id, descricao, data: createdAt, valor },
    };
  }
}

/** What the line may have paid. */
function* openTitlesOf(
  context: Context,
  caixaId: string,
  amounts: readonly Cents[],
  period: FilterConditionJson[],
): Generator<Counterpart> {
  // The bank says nothing of what a debt in another currency came to.
  const currency = storedAs(accountOf(context, caixaId).tipoMoeda);
  const value = amounts.map((amount) => fromCents(Math.abs(amount))).join(",");
  const found = titles(context).iterate({
    match: { situacao: "PENDENTE", tipoMoeda: currency },
    conditions: period.map((condition) => ({ ...condition, fieldName: "vencimento" })),
    orConditions: ["divida", "valorAberto"].map((fieldName) => ({ fieldName, operator: "IN", value }) as const),
  });
  for (const title of found) {
    const { id = "", vencimento, pessoaNome: person = "" } = title;
    const amount = toCents(title.divida || title.valorAberto) * (title.tipo === "pag" ? -1 : 1);
    if (!amounts.includes(amount) || title.faturaId) continue;
    yield {
      kind: "title",
      id,
      amount,
      day: dayNumber(vencimento),
      person,
      proposal: {
        contaId: id,
        formaPagamentoId: title.formaPagamentoPadrao?.formaPagamentoId,
        descricao: `Conta nº ${title.numero}: ${title.descricao}${person && ` (${person})`}`,
        data: vencimento,
        valor: fromCents(amount),
      },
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

const proposalsFor = (context: Context, caixaId: string, open: readonly ExtratoLancamentoJson[]) =>
  propose(open.map(openLine), [...counterparts(context, caixaId, open)]);

rule(method.sugerir, ({ caixaId = "", dataInicial, dataFinal, lancamentoIds = [] }, context) => {
  const period = [["GTE", dataInicial] as const, ["LTE", dataFinal] as const].flatMap(([operator, moment]) =>
    moment ? during([operator, moment]) : [],
  );
  const conditions = period.map((condition) => ({ ...condition, fieldName: "data" }));
  const open = lines(context).list({ match: { caixaId, situacao: "PENDENTE" }, conditions, ids: lancamentoIds });
  return { sugestoes: open.length ? proposalsFor(context, caixaId, open) : [] };
});

rule(method.candidatos, ({ lancamentoId = "" }, context) => {
  const line = lines(context).get(lancamentoId);
  const byAmount = Map.groupBy(counterparts(context, line.caixaId!, [line], WIDE), ({ amount }) => amount);
  return { candidatos: candidatesFor(openLine(line), byAmount) };
});

// --- Matching

const nameOf = ({ descricao, data }: ExtratoLancamentoJson) => `${descricao} (${dayText(dayOf(data!))})`;

function match(
  context: Context,
  { lancamentoId = "", movimentoCaixaId = "", contaId = "", formaPagamentoId, observacao }: ConciliarItemJson,
): void {
  context.transaction(() => {
    const line = lines(context).get(lancamentoId);
    if (line.situacao !== "PENDENTE")
      throw invalid(
        line.situacao === "CONCILIADO" ? "A linha já está conciliada." : "A linha está entre os ignorados.",
      );
    if (!movimentoCaixaId && !contaId) throw invalid("Escolha o movimento ou a conta que corresponde à linha.");
    takeBackFormer(context, line, { movimentoCaixaId, contaId });
    const movementId = movimentoCaixaId || payTitle(context, line, contaId, formaPagamentoId);
    const movement = context.records(MovimentoCaixaSchema).get(movementId);
    if (movement.caixa !== line.caixaId)
      throw invalid(`O movimento é da conta "${movement.caixaNome}", e não da conta do extrato.`);
    if (movement.reversedById) throw invalid("O movimento foi estornado.");
    if (toCents(movement.valor) !== toCents(line.valor)) throw invalid("O movimento tem outro valor.");
    const other = lines(context).first({ match: { movimentoCaixaId: movementId, situacao: "CONCILIADO" } });
    if (other) throw invalid(`O movimento já corresponde a outra linha: ${nameOf(other)}.`);
    lines(context).update(lancamentoId, {
      ...line,
      situacao: "CONCILIADO",
      movimentoCaixaId: movementId,
      contaId,
      contrapartida: movement.descricao,
      observacao,
    });
  });
}

/** A line is money that moved once: what an earlier match has booked for it goes when it turns out to be something else. */
function takeBackFormer(
  context: Context,
  { id = "", movimentoCaixaId: former = "" }: ExtratoLancamentoJson,
  { movimentoCaixaId, contaId }: ConciliarItemJson = {},
): void {
  const movement = former && former !== movimentoCaixaId && context.records(MovimentoCaixaSchema).find(former);
  if (!movement || movement.reversedById) return;
  const { source = "", sourceId = "", sourceKey = "" } = movement;
  const key = sourceKey.slice(source.length + 1);
  const reason = "A linha do extrato é de outro lançamento";
  if (source === "EXTRATO" && sourceId === id) reverseMovement(context, former, reason);
  if (source === "TITULO" && sourceId !== contaId && key.startsWith(`extrato-${id}`))
    cancelPayment(context, sourceId, key, reason);
  if (source === MOVED) for (const side of movedHere(context, sourceId)) reverseMovement(context, side.id!, reason);
}

/** What somebody has launched stands in the account like anything typed; a title that was paid by nothing does not. */
function takeBackPaid(context: Context, line: ExtratoLancamentoJson): void {
  const former = context.records(MovimentoCaixaSchema).find(line.movimentoCaixaId ?? "");
  if (former?.source !== "EXTRATO") takeBackFormer(context, line);
}

const MOVED = "TRANSFERENCIA";

/** Both sides of the transfer that has brought a movement of another account to where the bank has it. */
function movedHere(context: Context, twinId: string): MovimentoCaixaJson[] {
  const movements = context.records(MovimentoCaixaSchema);
  if (!movements.find(twinId)) return [];
  return movements
    .list({ match: { source: MOVED, sourceId: twinId } })
    .filter(({ reversedById, reversesId }) => !reversedById && !reversesId);
}

/** The payment of a line's title is booked once: what an earlier match has paid is found again. */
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
  if (booked?.movimentoCaixaId) return booked.movimentoCaixaId;
  // The money is at the bank already: no acquirer owes it.
  const isLater = isCard(methodOf(context, formaPagamentoId)?.tipoPagamento) && !isCard(title.tipoPagamento);
  const { payment } = bookPayment(context, contaId, {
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

rule(method.conciliar, ({ itens = [] }, context) => {
  const erros: ImportErrorJson[] = [];
  for (const item of itens) {
    try {
      match(context, item);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const line = lines(context).find(item.lancamentoId ?? "");
      erros.push({ identificacao: line ? nameOf(line) : item.lancamentoId, motivo: error.message });
    }
  }
  return { conciliados: String(itens.length - erros.length), erros };
});

/** Each line changes for itself; those that are in the state already stay. */
function change(context: Context, ids: readonly string[], from: string[], changes: ExtratoLancamentoJson): string {
  return context.transaction(() => {
    const found = ids.map((id) => lines(context).get(id)).filter(({ situacao = "" }) => from.includes(situacao));
    for (const line of found) lines(context).update(line.id!, { ...line, ...changes });
    return String(found.length);
  });
}

// The counterpart stays noted: what was paid or launched is proposed again instead of being done twice.
rule(method.desconciliar, ({ lancamentoIds = [] }, context) => ({
  desconciliados: change(context, lancamentoIds, ["CONCILIADO", "IGNORADO"], { situacao: "PENDENTE", motivo: "" }),
}));
rule(method.ignorar, ({ lancamentoIds = [], motivo }, context) =>
  context.transaction(() => {
    // The match of such a line was undone, and nobody will match it again.
    for (const id of lancamentoIds) {
      const line = lines(context).get(id);
      if (line.situacao === "PENDENTE") takeBackPaid(context, line);
    }
    return { ignorados: change(context, lancamentoIds, ["PENDENTE"], { situacao: "IGNORADO", motivo }) };
  }),
);

/** What was typed already, into this account or another one, such as the payment of a title. */
function twinOf(
  context: Context,
  { id: lineId, caixaId = "", valor, data = "" }: ExtratoLancamentoJson,
): MovimentoCaixaJson | undefined {
  const day = Date.parse(data);
  const currency = accountOf(context, caixaId).tipoMoeda;
  const movements = context.records(MovimentoCaixaSchema);
  const found = movements.list({
    match: { valor },
    conditions: during(["GTE", new Date(day - TWIN_DAYS * DAY)], ["LTE", new Date(day + TWIN_DAYS * DAY)]),
    orderBy: [{ fieldName: "createdAt" }],
  });
  /** Another line stands for it, or has done so before. */
  const isTaken = (movimentoCaixaId = "") =>
    lines(context)
      .list({ match: { movimentoCaixaId } })
      .some(({ id }) => id !== lineId);
  const open = found.filter(
    ({ id, sourceKey, reversedById, reversesId }) =>
      // What an earlier match of the line has paid is taken back with it.
      !reversedById && !reversesId && !sourceKey?.includes(`extrato-${lineId}`) && !isTaken(id),
  );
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

/** Moves the money that was typed elsewhere to where the bank has it. Answers the movement of the statement's account. */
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

rule(
  method.lancar,
  ({ lancamentoId = "", descricao = "", planoContaId, planoContaNome, pessoaId, pessoaNome, mesmoDinheiro }, context) =>
    context.transaction(() => {
      demandPostable(context, planoContaId);
      const line = lines(context).get(lancamentoId);
      let key = line.id!;
      let known = findMovement(context, "EXTRATO", key);
      while (known?.reversedById) known = findMovement(context, "EXTRATO", (key += "+"));
      const twin = known || mesmoDinheiro === "NAO" ? undefined : twinOf(context, line);
      if (twin && mesmoDinheiro !== "SIM")
        throw new Refusal(
          409,
          "MESMO_DINHEIRO",
          `${formataDinheiro(Math.abs(twin.valor!), twin.caixaTipoMoeda)} já estão em "${twin.caixaNome}": ${twin.descricao} (${dayText(dayOf(twin.createdAt!))}). É o mesmo dinheiro?`,
        );
      if (twin) {
        const movement = twin.caixa === line.caixaId ? twin : bringHere(context, line, twin);
        match(context, { lancamentoId, movimentoCaixaId: movement.id });
        return { movimentoCaixaId: movement.id };
      }
      const said = {
        descricao: descricao.trim(),
        ...(planoContaId && { planoContaId, planoContaNome }),
        pessoaId,
        pessoaNome: pessoaId && pessoaNome,
      };
      // Undone and launched again, it is the same money under the words of now.
      const movement = known
        ? context.records(MovimentoCaixaSchema).update(known.id!, { ...known, ...said })
        : postMovement(context, {
            ...said,
            account: line.caixaId,
            amount: toCents(line.valor),
            source: "EXTRATO",
            sourceId: line.id!,
            key,
            createdAt: line.data,
            competence: line.data,
            turnoId: "",
            tipoPagamento: "TRANSFERENCIA BANCARIA",
            docNumber: line.documento?.slice(0, 60),
          });
      match(context, { lancamentoId, movimentoCaixaId: movement.id });
      return { movimentoCaixaId: movement.id };
    }),
);

/** Of a bank that tells none: what stood here before its first line, and all its lines since. */
function reckonedBalance(context: Context, caixaId: string, until?: string): Cents {
  const first = lines(context).first({ match: { caixaId }, orderBy: [{ fieldName: "data" }] });
  if (!first) return balanceOf(context, caixaId, until);
  const conditions = until ? during(["LTE", until]).map((condition) => ({ ...condition, fieldName: "data" })) : [];
  return (
    balanceOf(context, caixaId, new Date(daySpan(dayOf(first.data!))!.start - 1)) +
    toCents(lines(context).sum("valor", { match: { caixaId }, conditions }))
  );
}

rule(method.resumo, ({ caixaId = "", dataInicial, dataFinal }, context) => {
  const period = during(
    ...(dataInicial ? [["GTE", dataInicial] as ["GTE", string]] : []),
    ...(dataFinal ? [["LTE", dataFinal] as ["LTE", string]] : []),
  );
  const query = { match: { caixaId }, conditions: period.map((condition) => ({ ...condition, fieldName: "data" })) };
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
