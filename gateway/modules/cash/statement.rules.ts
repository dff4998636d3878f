/** Bank statements: each line is stored once, and matched with one movement of the account. */
import { setImmediate as breath } from "node:timers/promises";
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import {
  ConciliacaoService,
  ImportacaoExtratoSchema,
  SaldoBancoSchema,
  type ConciliarItemJson,
  type ExtratoLancamentoJson,
  type ImportErrorJson,
  type LancarRequestJson,
} from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { decodeText } from "../../../src/core/format/encoding.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { noteRest } from "../../core/once.ts";
import { inPortions } from "../../core/pieces.ts";
import { pick } from "../../core/pick.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { SALE, titleKeys } from "../orders/shared/saleTitles.ts";
import { afterCardPayment } from "../titles/shared/cardPayments.ts";
import { titles } from "../titles/shared/titles.ts";
import { around, balanceOf } from "./shared/balances.ts";
import { demandPostable } from "./shared/chart.ts";
import { findMovement } from "./shared/movements.ts";
import { tellPaidOut } from "./shared/paidOut.ts";
import { lines, matchedTogether, movementsOfLine } from "./shared/statementLines.ts";
import { payByEarlierPayout } from "./statement/correctedCards.ts";
import { counterparts } from "./statement/counterparts.ts";
import { enteredSince, launchedUntil } from "./statement/enteredLater.ts";
import {
  ignoreBeforeOpening,
  keepBalance,
  newLines,
  noon,
  ownStatement,
  paidBeforeOpening,
  readInto,
  warnOfSister,
  within,
} from "./statement/importing.ts";
import { launch } from "./statement/paying.ts";
import { change, demandOpen, ignore, match, nameOf, together } from "./statement/matching.ts";
import { paidBackFor, payersOf, usuallyFor } from "./statement/people.ts";
import { sendersAmong } from "./statement/names.ts";
import { candidatesFor } from "./statement/singles.ts";
import { TWIN_DAYS, WIDE } from "./statement/reach.ts";
import { AS_NEW, type SameMoney } from "./statement/asked.ts";
import { sameMoney } from "./statement/sameMoney.ts";
import { readStatements, type Statement } from "./statement/statementFile.ts";
import { proposalsFor } from "./statement/proposals.ts";
import { groupsWith, openLine } from "./statement/groupsAround.ts";
import { takeBackFormer, takeBackPaid } from "./statement/takingBack.ts";
import { ignoredTogether } from "./statement/wentBack.ts";

const { method } = ConciliacaoService;

// Goes after "payments", because it looks for the movement by the id of the payment and stops if
// there is none. Only a payment whose movement is still to be received goes on, with the pending
// titles of that same payment.
joinSales("statement", {
  after: ["payments"],
  paid: (context, _order, payment) => {
    if (!isEffective(payment)) return;
    const received = findMovement(context, SALE, payment.id!);
    if (!received?.aReceber) return;
    const owed = titles(context).list({ match: { origem: SALE, origemId: titleKeys(payment), situacao: "PENDENTE" } });
    payByEarlierPayout(context, received, owed);
  },
});

// The titles that are owed come with the call here, so only the movement has to be found, by the
// id of the title.
afterCardPayment((context, { id = "" }, owed) =>
  payByEarlierPayout(context, findMovement(context, "TITULO", id), owed),
);

/** Adds a line by hand, for banks without complete files. */
rule(method.create, ({ extratoLancamento = {} }, context) => {
  const { caixaId = "", descricao = "", data, valor, documento, observacao } = extratoLancamento;
  const account = context.records(CaixaSchema).get(caixaId);
  if (!descricao.trim()) throw invalid("Informe a descrição da linha.", "extratoLancamento.descricao");
  if (!data) throw invalid("Informe a data da linha.", "extratoLancamento.data");
  // Tested in cents, so a missing value and zero are both refused; a negative one passes, as a
  // debit.
  if (!toCents(valor)) throw invalid("Informe o valor da linha.", "extratoLancamento.valor");
  // The key ends in a new id, so two equal lines typed by hand still have different keys.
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

/**
 * Pending and ignored lines pass; only a matched one has to be reopened first.
 */
const demandFree = ({ situacao, descricao = "" }: ExtratoLancamentoJson): void => {
  if (situacao === "CONCILIADO")
    throw invalid(`"${descricao}" está conciliado. Desfaça a conciliação antes de excluir.`);
};

rule(method.delete, ({ id = "", hard }, context) =>
  context.transaction(() => {
    const line = lines(context).get(id);
    demandFree(line);
    // Goes before the deletion, in the same transaction: if either fails, neither stays.
    takeBackPaid(context, line);
    // Deleted before the check below, which asks whether the account has any line left.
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
    // All lines are checked before the first is removed, so a single matched one refuses the whole
    // undoing.
    own.forEach(demandFree);
    for (const line of own) {
      // The line was unmatched before, so reverse what its earlier match has booked.
      takeBackFormer(context, line);
      lines(context).remove(line.id!);
    }
    const balances = context.records(SaldoBancoSchema);
    // The balance is put back only if it still comes from this import; one that a later import
    // brought stays. Without an earlier balance there is nothing to go back to, so the record
    // goes.
    if (balances.find(caixaId)?.importacaoId === id) {
      if (saldoAntes) balances.update(caixaId, saldoAntes);
      else balances.remove(caixaId);
    }
    // Later imports must not restore the balance of this one when they are undone.
    for (const later of imports(context).list({ match: { caixaId } }))
      if (later.saldoAntes?.importacaoId === id) imports(context).update(later.id!, { ...later, saldoAntes });
    // With imports A and then B, B remembers the balance of A. Undoing A leaves the balance of B
    // in place but hands B what A had remembered, so undoing B afterwards goes back to the state
    // before both.
    imports(context).remove(id);
    return { excluidos: own.length };
  }),
);

/** Matches lines, so that others have their turn meanwhile; answers why some are left. */
async function matchAll(context: Context, itens: readonly ConciliarItemJson[]): Promise<ImportErrorJson[]> {
  const erros: ImportErrorJson[] = [];
  // Items that belong together are matched in one call, and a refusal leaves out just that group
  // while the others go on.
  await inPortions(together(context, itens), (items) => {
    try {
      match(context, ...items);
    } catch (error) {
      // Anything but a refusal is a failure of the program, and ends the whole run.
      if (!(error instanceof Refusal)) throw error;
      // Each item of a refused group gets an entry of its own, because callers subtract the number
      // of entries from the number of items to tell how many were matched.
      for (const { lancamentoId = "" } of items) {
        // The line may not exist, which can be why it was refused; then its id stands in for its
        // name.
        const line = lines(context).find(lancamentoId);
        erros.push({ identificacao: line ? nameOf(line) : lancamentoId, motivo: error.message });
      }
    }
  });
  return erros;
}

/** Stores the lines of a file that are new, and the balance that it tells. */
function store(context: Context, caixaId: string, statement: Statement, arquivoNome?: string): ExtratoLancamentoJson[] {
  // Chosen before the import has a record, since the lines and the balance refer to it, and
  // whether there will be a record is known only after them.
  const importacaoId = newId();
  // Has to be read before keepBalance, which may replace it; undoing the import puts this one
  // back.
  const saldoAntes = context.records(SaldoBancoSchema).find(caixaId);
  const stored = newLines(context, caixaId, statement).map(({ key, line }) =>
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
  const isTold = Boolean(statement.balance) && keepBalance(context, caixaId, statement.balance!, importacaoId);
  // A file that brought neither a new line nor a balance leaves no import behind, as there would
  // be nothing to undo.
  if (stored.length || isTold)
    imports(context).create(
      { caixaId, arquivoNome, lancamentos: stored.length, saldoAntes, userName: context.caller.user?.name },
      importacaoId,
    );
  return stored;
}

/** Who has read his statement into a wrong account, such as the till's, would book all of it twice in the right one. */
function demandNowhereElse(context: Context, { id, nome }: CaixaJson, statement: Statement): void {
  const elsewhere = readInto(context, statement, id);
  if (!elsewhere) return;
  const other = context.records(CaixaSchema).find(elsewhere)?.nome;
  throw invalid(
    `Este extrato já foi importado em "${other}". Desfaça a conciliação e a importação lá antes de importá-lo em "${nome}".`,
    "arquivo",
  );
}

// Reads the file, checks it against the account, stores what is new in one transaction, and only
// then matches. Refusals of the file come before anything is stored; a refused match later leaves
// its lines stored and pending.
rule(method.importarExtrato, async ({ caixaId = "", arquivo = "", arquivoNome }, context) => {
  const account = context.records(CaixaSchema).get(caixaId);
  const all = readStatements(decodeText(Buffer.from(arquivo, "base64")));
  if (!all.length)
    throw invalid(
      "O arquivo não é um extrato que o sistema conheça. Exporte-o do banco em OFX, CNAB 240 ou CSV com data, descrição e valor.",
      "arquivo",
    );
  const { statement, avisos } = ownStatement(context, account, all);
  demandNowhereElse(context, account, statement);
  avisos.push(...warnOfSister(context, account, statement));
  // Read before the new import is stored, or else it would find that one instead of the one
  // before.
  const before = imports(context).first({
    match: { caixaId },
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
  });
  noteRest("again");
  const stored = context.transaction(() => store(context, caixaId, statement, arquivoNome));
  // With 12 readable lines of which 5 are new, and 2 unreadable ones, this tells 5 imported, 7
  // duplicates and 14 in total. The warnings are the same array to which later steps add, so
  // theirs reach the answer too.
  const answer = {
    importados: String(stored.length),
    duplicados: String(statement.lines.length - stored.length),
    total: String(statement.lines.length + statement.errors.length),
    origem: statement.origin,
    erros: statement.errors,
    conciliados: "0",
    avisos,
  };
  // Everything below needs at least one new line; the search for the last date would throw on an
  // empty list.
  if (!stored.length) return answer;
  await breath();
  // Match lines with certain counterparts at once.
  const proposals = await proposalsFor(context, caixaId, stored);
  // A proposal without a single movement, or with less confidence than 0.96, is left for the user
  // to decide.
  const sure = proposals.filter(({ movimentoCaixaId, confianca }) => movimentoCaixaId && confianca! >= 0.96);
  const left = await matchAll(
    context,
    sure.map(({ lancamentoId, movimentoCaixaId }) => ({ lancamentoId, movimentoCaixaId })),
  );
  avisos.push(
    ...ignoreBeforeOpening(context, account, stored),
    ...paidBeforeOpening(context, account, stored, proposals),
  );
  // Dates are compared as text, which works because ISO dates of one format sort by time.
  const last = stored.map(({ data = "" }) => data).reduce((one, other) => (one > other ? one : other));
  // Each portion runs in a transaction of its own, so other requests get their turn between them,
  // and a failure does not take back the portions before it.
  await inPortions(
    launchedUntil(context, caixaId, last),
    (launched) => avisos.push(...enteredSince(context, launched, last, before?.id)),
    (turn) => context.transaction(turn),
  );
  // Of 8 sure matches with 1 refused, 7 are told.
  return { ...answer, conciliados: String(sure.length - left.length) };
});

rule(method.sugerir, async ({ caixaId = "", dataInicial, dataFinal, lancamentoIds = [] }, context) => {
  const conditions = within(dataInicial, dataFinal);
  const open = lines(context).list({ match: { caixaId, situacao: "PENDENTE" }, conditions, ids: lancamentoIds });
  return { sugestoes: open.length ? await proposalsFor(context, caixaId, open) : [] };
});

rule(method.candidatos, ({ lancamentoId = "" }, context) => {
  const line = lines(context).get(lancamentoId);
  const booked = [...counterparts(context, line.caixaId!, [line], WIDE)];
  // Names are gathered from the movements and titles found as well as from known payers, so that
  // the words of the line are compared with both.
  const people = [
    ...booked.map(({ person }) => person),
    ...[...payersOf(context, [line]).values()].flatMap((own) => [...own]),
  ];
  // Gives a test for one person at a time, prepared once for the description of this line.
  const isSender = sendersAmong(people)(line.descricao ?? "");
  // Those of others come last.
  const single = [true, false].flatMap((isOwn) =>
    candidatesFor(
      openLine(line),
      booked.filter(({ person }) => isSender(person) === isOwn),
    ),
  );
  const groups = groupsWith(context, line).flat();
  // Groups around the line may be proposed for its neighbours too; only those for this line are
  // answered.
  return { candidatos: [...single, ...groups.filter((group) => group.lancamentoId === lancamentoId)] };
});

rule(method.conciliar, async ({ itens = [] }, context) => {
  noteRest("again");
  const erros = await matchAll(context, itens);
  return { conciliados: String(itens.length - erros.length), erros };
});

// The line keeps its former match, which is then proposed first instead of being booked again.
rule(method.desconciliar, ({ lancamentoIds = [] }, context) => {
  // One line takes along all that were matched or ignored with it, so more may be reopened than
  // were asked for. If two lines of one group are asked for, each finds the whole group, and the
  // set below keeps every id once.
  const all = lancamentoIds.flatMap((id) => {
    const line = lines(context).get(id);
    const together = line.situacao === "CONCILIADO" ? matchedTogether : ignoredTogether;
    return together(context, line).map((one) => one.id!);
  });
  // The reason for ignoring is cleared too, since it no longer holds for a pending line.
  const changes = { situacao: "PENDENTE", motivo: "" };
  return { desconciliados: change(context, [...new Set(all)], ["CONCILIADO", "IGNORADO"], changes) };
});

/** Debits of which no other account of the company has the money: ignored, they stand in no book. */
function tellIgnored(context: Context, ignored: readonly ExtratoLancamentoJson[]): void {
  const debits = ignored.filter(({ valor = 0 }) => valor < 0);
  if (!debits.length) return;
  const days = debits.map(({ data = "" }) => data);
  // Credits near any of the debits are fetched at once and grouped by cents, so that each debit
  // looks up its amount instead of querying again. The days are therefore checked once more for
  // each pair.
  const came = Map.groupBy(
    lines(context).parts(["caixaId", "data", "valor"], {
      conditions: [...around(days, TWIN_DAYS, TWIN_DAYS, "data"), { fieldName: "valor", operator: "GT", value: "0" }],
    }),
    ({ valor }) => toCents(valor),
  );
  // A debit of -500.00 looks for 50000 cents that came into another account, at most TWIN_DAYS
  // days before or after. Such money has only moved within the company.
  const isOurs = ({ caixaId, data = "", valor }: ExtratoLancamentoJson) =>
    came
      .get(-toCents(valor))
      ?.some(
        (one) =>
          one.caixaId !== caixaId && Math.abs(Date.parse(one.data!) - Date.parse(data)) <= TWIN_DAYS * 86_400_000,
      );
  // Debits are negative, so ascending order puts the largest first: -900.00 comes before -50.00,
  // and its description stands for all of them.
  const gone = debits.filter((line) => !isOurs(line)).toSorted((one, other) => one.valor! - other.valor!);
  const { descricao = "" } = gone[0] ?? {};
  // The sum of the debits is negative, and is turned round to tell how much went out.
  tellPaidOut(context, {
    what: `Extrato ignorado: ${descricao}`,
    amount: -toCents(sum(gone.map(({ valor }) => valor))),
    to: descricao,
    actionUrl: "/conciliacao",
  });
}

rule(method.ignorar, ({ lancamentoIds = [], motivo }, context) =>
  context.transaction(() => {
    // Has to be read before ignoring, after which these lines are no longer pending and could not
    // be told from those ignored earlier.
    const open = lines(context)
      .list({ ids: [...lancamentoIds], limit: 0 })
      .filter(({ situacao }) => situacao === "PENDENTE");
    const ignorados = ignore(context, lancamentoIds, motivo);
    if (lancamentoIds.length) tellIgnored(context, open);
    return { ignorados };
  }),
);

/**
 * Which of these the user has said the money is; none if it is new. Somebody else may have settled meanwhile what he was asked about, or entered
 * more: then he is asked about what is left.
 */
function agreed(possible: readonly SameMoney[], { mesmoDinheiro, pergunta }: LancarRequestJson): SameMoney | undefined {
  // Questions travel to the user and back as text. If A and B were asked and he says no to both,
  // none is left and the money is new; if C has turned up meanwhile, only C is asked. A yes needs
  // the very question that he saw, or takes the first one if he names none.
  const isYes = mesmoDinheiro === "SIM";
  const same = isYes ? possible.find(({ question }) => !pergunta || question === pergunta) : undefined;
  const isDenied = ({ question }: SameMoney) =>
    mesmoDinheiro === "NAO" && (!pergunta || pergunta.split("\n").includes(question));
  // A no without a question denies all of them; with one, only those that stand in it, each on its
  // own line, just as the refusal below joins them.
  const left = possible.filter((one) => !isDenied(one));
  // Without an answer nothing is denied, so this is also how the user is asked for the first time.
  if (!same && left.length) throw new Refusal(409, "MESMO_DINHEIRO", left.map(({ question }) => question).join("\n"));
  if (!same && isYes)
    throw invalid("Isso foi resolvido enquanto você respondia. Confira a linha, e lance de novo se for dinheiro novo.");
  return same;
}

/** What "Lançar" would ask about the line, before its user describes money that is known; and the category that such money had last. */
rule(method.conferir, ({ lancamentoId = "" }, context) => {
  const line = lines(context).get(lancamentoId);
  demandOpen(line);
  let perguntas: { texto: string; sobra: boolean }[] = [];
  // A rehearsal keeps none of its changes, so the former match can be taken back just to see what
  // would be asked; the questions come out through the variable outside.
  context.rehearse(() => {
    takeBackFormer(context, line);
    perguntas = sameMoney(context, line).map(({ question }) => ({
      texto: question,
      sobra: question.endsWith(AS_NEW),
    }));
  });
  const [last] = usuallyFor(context, line);
  // The last movement gives its category only if it came from a statement and went the same way: a
  // payment says nothing about money that comes in. Otherwise the category of what was paid back
  // is tried, and there may be none.
  const isNew = last?.source === "EXTRATO" && Math.sign(last.valor!) === Math.sign(line.valor!);
  const alike = isNew ? last : paidBackFor(context, line);
  return { perguntas, ...(alike && pick(alike, ["planoContaId", "planoContaNome"])) };
});

rule(method.lancar, (request, context) =>
  context.transaction(() => {
    const { lancamentoId = "", descricao = "", planoContaId, planoContaNome, pessoaId, pessoaNome } = request;
    demandPostable(context, planoContaId);
    const line = lines(context).get(lancamentoId);
    demandOpen(line);
    // An account left empty is not in here at all, so an update keeps the former one. The person
    // is always in here, so leaving it empty replaces the former one, and a name counts only
    // together with an id.
    const said = {
      descricao: descricao.trim(),
      ...(planoContaId && { planoContaId, planoContaNome }),
      pessoaId,
      pessoaNome: pessoaId && pessoaNome,
    };
    // A reversed movement keeps its key, so the next one gets a plus more. If those of "L1" and
    // "L1+" are both reversed, none is known and the line is launched as "L1++"; if "L1+" still
    // stands, it is the one that is updated.
    let key = line.id!;
    let known = findMovement(context, "EXTRATO", key);
    while (known?.reversedById) known = findMovement(context, "EXTRATO", (key += "+"));
    // What an earlier match has paid is open again, unless nobody agrees and all stays as it is.
    let possible: readonly SameMoney[] = [];
    const look = () => {
      takeBackFormer(context, line);
      possible = sameMoney(context, line, said);
    };
    // A line launched before is only rehearsed, because its movement may simply be updated in the
    // end. For another one the taking back stays, unless a refusal rolls back the whole
    // transaction.
    if (known) context.rehearse(look);
    else look();
    const same = agreed(possible, request);
    if (same) {
      // The rehearsal has left the former match in place, so it is now taken back for good before
      // the money is agreed on.
      if (known) takeBackFormer(context, line);
      same.agree(said);
      // The line is read again, because agreeing has changed its match since it was loaded.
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
  // Without any line there is nothing to reckon with, so the balance of the books stands for that
  // of the bank.
  if (!first) return balanceOf(context, caixaId, until);
  const conditions = within(undefined, until);
  const { start } = daySpan(dayOf(first.data!))!;
  // What was booked some days before its line is in both.
  const matched = lines(context)
    .list({
      match: { caixaId, situacao: "CONCILIADO" },
      conditions: [...conditions, ...around([first.data!], 0, WIDE.movement, "data")],
    })
    .flatMap(movementsOfLine);
  // Such a movement counts in the books before the first day and again in its line. With 1000.00
  // in the books, 200.00 of it booked early, and lines of 500.00, the balance is 1000 - 200 + 500
  // = 1300.00. The set matters because several lines may share a movement.
  const early = [...new Set(matched)]
    .map((id) => context.records(MovimentoCaixaSchema).get(id))
    .filter(({ createdAt }) => Date.parse(createdAt!) < start);
  // Typed by mistake and taken back since, it never lay there.
  const mistaken = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { caixa: caixaId, source: "MANUAL" },
      conditions: [{ fieldName: "reversesId", operator: "NOT_NULL" }],
    })
    .filter(({ createdAt }) => Date.parse(createdAt!) >= start)
    .flatMap(({ reversesId = "" }) => context.records(MovimentoCaixaSchema).find(reversesId) ?? [])
    .filter(({ createdAt }) => Date.parse(createdAt!) < start);
  // One millisecond before the first day begins, so that its own movements count through their
  // lines only. A mistake made before that day but reversed after it is still in this balance, and
  // is taken out with the early ones.
  return (
    balanceOf(context, caixaId, new Date(start - 1)) -
    toCents(sum([...early, ...mistaken].map(({ valor }) => valor))) +
    toCents(lines(context).sum("valor", { match: { caixaId }, conditions }))
  );
}

rule(method.resumo, ({ caixaId = "", dataInicial, dataFinal }, context) => {
  const query = { match: { caixaId }, conditions: within(dataInicial, dataFinal) };
  const here = balanceOf(context, caixaId, dataFinal);
  const known = context.records(SaldoBancoSchema).find(caixaId);
  // The balance that the bank told counts only if its day lies within the period, both ends
  // included; a missing end sets no limit. Otherwise it is reckoned from the lines.
  const isKnown =
    known &&
    (!dataInicial || dayOf(known.data!) >= dayOf(dataInicial)) &&
    (!dataFinal || dayOf(known.data!) <= dayOf(dataFinal));
  const bank = isKnown ? toCents(known.saldo) : reckonedBalance(context, caixaId, dataFinal);
  const count = (situacao: string) => lines(context).count({ ...query, match: { caixaId, situacao } });
  // The difference is positive if the bank has more than the books: 1300.00 against 1250.00 gives
  // 50.00.
  return {
    saldoBanco: fromCents(bank),
    saldoSistema: fromCents(here),
    diferenca: fromCents(bank - here),
    pendentes: count("PENDENTE"),
    conciliados: count("CONCILIADO"),
    ignorados: count("IGNORADO"),
  };
});
