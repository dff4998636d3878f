/** Money that only changes its place in the company. */
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isSameCurrency, storedAs } from "../../../../src/core/money/currencies.ts";
import { foldWords } from "../../../../src/core/format/text.ts";
import { fromCents, percentOf, toCents } from "../../../../src/core/money/money.ts";
import type { MovementSource } from "../../../../src/modules/cash/shared/movementSources.ts";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";
import { newId } from "../../../core/records.ts";
import { accountOf, cashAccounts } from "../shared/accounts.ts";
import { around, balanceOf } from "../shared/balances.ts";
import { transferPlace } from "../shared/drawer.ts";
import { postMovement, staysOutside, transferMoney, type Transfer } from "../shared/movements.ts";
import { INTEREST_RECEIVED } from "../shared/standardChart.ts";
import { amountOf, lines, movementsOfLine } from "../shared/statementLines.ts";
import { accountCalled } from "../shared/usualPlaces.ts";
import { AS_NEW, listed, onDay, type Recogniser } from "./asked.ts";
import { fewestTo } from "../shared/sums.ts";
import { knownIn, namesItself, namesSomebody } from "./people.ts";
import { change, match } from "./matching.ts";
import { matchWithRest } from "./paying.ts";
import { paysCard } from "./names.ts";
import { TWIN_DAYS } from "./reach.ts";
import { MOVED } from "./takingBack.ts";

/** The company's other accounts of the same currency, perhaps only those of one type. */
const otherAccounts = (context: Context, { id: own, tipoMoeda }: CaixaJson, tipo?: CaixaJson["tipo"]): CaixaJson[] =>
  context
    .records(CaixaSchema)
    .list(tipo ? { match: { tipo } } : {})
    .filter((one) => one.id !== own && !one.inativo && isSameCurrency(one.tipoMoeda, tipoMoeda));

/** Whether the line tells of cash that was paid in at the bank, or fetched there. */
export const isOfCash = ({ valor = 0, descricao = "" }: ExtratoLancamentoJson): boolean =>
  (valor > 0 ? /\b(de?p\b|deposito)(?!.*(cheque|identificado))/ : /\bsaque/).test(fold(descricao));

/** Shops carry their cash to the bank once a week or more often. */
const CARRIED_DAYS = 10;

/** This cash, if drawers have given or got it lately, at once or on some days, and nobody has said where it went or came from. */
function cashUnderway(context: Context, line: ExtratoLancamentoJson): readonly MovimentoCaixaJson[] {
  const { caixaId, valor = 0, data = "" } = line;
  const tipoMoeda = storedAs(accountOf(context, caixaId).tipoMoeda);
  const underway = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { tipoMoeda, source: valor > 0 ? "SANGRIA" : "SUPRIMENTO" },
      conditions: around([data], CARRIED_DAYS, 1),
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    })
    .filter((movement) => !movement.planoContaId && staysOutside(context, movement));
  return fewestTo(amountOf(line), underway, (movement) => Math.abs(toCents(movement.valor))).toReversed();
}

/**
 * The safe from which cash was paid in, or for which it was fetched; without one, the tills: shops carry theirs to the bank and back, and rarely
 * say so here.
 */
export function cashBehind(context: Context, { caixaId, valor = 0 }: ExtratoLancamentoJson) {
  const tills = cashAccounts(context);
  const places = otherAccounts(context, accountOf(context, caixaId), "TIPO_CAIXA_DINHEIRO")
    .map(({ id = "", nome }) => {
      const isTill = tills.includes(id);
      return {
        id,
        nome,
        isTill,
        holds: balanceOf(context, id, undefined, isTill ? { tipoPagamento: "DINHEIRO" } : {}),
      };
    })
    .toSorted((one, other) => Number(one.isTill) - Number(other.isTill));
  if (valor < 0) return places.find(({ isTill }) => !isTill);
  // Some of the cash may be booked as gone, such as what customers got back by Pix instead.
  const [fullest] = places.filter(({ holds }) => holds > 0).toSorted((one, other) => other.holds - one.holds);
  return places.find(({ holds }) => holds >= toCents(valor)) ?? fullest;
}

/** The line in another account of the company from which this money came, or to which it went, be it launched or ignored there. */
function otherSideOf(
  context: Context,
  { caixaId, valor = 0, data = "", descricao = "" }: ExtratoLancamentoJson,
): ExtratoLancamentoJson | undefined {
  const currency = accountOf(context, caixaId).tipoMoeda;
  // Whose money it is was told there for what has a person.
  const isNew = (one: ExtratoLancamentoJson) =>
    one.situacao !== "CONCILIADO" ||
    movementsOfLine(one).every((id) => {
      const { source, pessoaId } = context.records(MovimentoCaixaSchema).find(id) ?? {};
      return source === "EXTRATO" && !pessoaId;
    });
  const found = lines(context)
    .list({
      match: { valor: -valor },
      conditions: around([data], TWIN_DAYS, TWIN_DAYS, "data"),
    })
    .filter(
      (one) =>
        one.caixaId !== caixaId && isSameCurrency(accountOf(context, one.caixaId).tipoMoeda, currency) && isNew(one),
    );
  if (!found.length) return undefined;
  // What names a customer or supplier is his.
  const texts = [descricao, ...found.map((one) => one.descricao ?? "")];
  const [own, ...others] = knownIn(context, texts);
  return own!.length ? undefined : found.find((_, place) => !others[place]!.length);
}

/** Cash that a drawer has given for the bank, or got from there. */
export const cashOfDrawer: Recogniser = (asked) => {
  const { context, line, isIncome } = asked;
  const underway = isOfCash(line) ? cashUnderway(context, line) : [];
  if (!underway.length) return undefined;
  const [days, texts] = [underway.map(({ createdAt }) => onDay(createdAt)), underway.map((one) => one.descricao ?? "")];
  return {
    question: `${asked.money()} ${isIncome ? "saíram do" : "entraram no"} caixa em ${listed([...new Set(days)])}: ${listed([...new Set(texts)])}.`,
    about: underway.map(({ caixa }) => caixa),
    agree() {
      const arrived = underway.map(({ source, sourceId = "", descricao, valor }) =>
        postMovement(context, {
          ...{ account: line.caixaId, amount: -toCents(valor), tipoPagamento: "DINHEIRO", descricao, turnoId: "" },
          ...{ source: source as MovementSource, sourceId, key: `extrato-${line.id}-${newId()}` },
          createdAt: line.data,
        }),
      );
      asked.match({ movimentoCaixaIds: arrived.map(({ id }) => id!) });
    },
  };
};

type CashPlace = NonNullable<ReturnType<typeof cashBehind>>;

/** Carries the line's cash between its account and that place; answers the movement here. */
export function carryCash(
  context: Context,
  line: ExtratoLancamentoJson,
  { id, isTill }: CashPlace,
): MovimentoCaixaJson {
  const place = isTill ? transferPlace(context, -Math.abs(toCents(line.valor))) : { turnoId: "" };
  return moveFor(context, line, id, { tipoPagamento: "DINHEIRO", ...place }).here;
}

/** Cash that was carried to the bank or fetched there, of which nobody has said anything. */
export const cashOfSafe: Recogniser = (asked) => {
  const { context, line, isIncome } = asked;
  const cash = isOfCash(line) ? cashBehind(context, line) : undefined;
  return (
    cash && {
      question: `${asked.money()} ${isIncome ? "em dinheiro parecem vir de" : "sacados parecem ir para"} "${cash.nome}".`,
      about: [cash.id],
      agree: () => asked.match({ movimentoCaixaId: carryCash(context, line, cash).id }),
    }
  );
};

/** Transfers the line's money between its account and another one of the company; answers the movements there. */
export function moveFor(
  context: Context,
  { id, caixaId = "", valor, data: createdAt }: ExtratoLancamentoJson,
  other = "",
  {
    tipoPagamento = "TRANSFERENCIA BANCARIA",
    turnoId = "",
    gaveta,
    ...more
  }: Partial<Transfer> & { tipoPagamento?: string } = {},
): { here: MovimentoCaixaJson; there: MovimentoCaixaJson } {
  const amount = toCents(valor);
  const [from, to] = amount > 0 ? [other, caixaId] : [caixaId, other];
  const items = [{ tipoPagamento, amount: Math.abs(amount), turnoId, gaveta }];
  const sourceId = `extrato-${id}-${newId()}`;
  const [left, arrived] = transferMoney(context, { from, to, items, source: MOVED, sourceId, createdAt, ...more });
  return amount > 0 ? { here: arrived!, there: left! } : { here: left!, there: arrived! };
}

/** The other side of a transfer between accounts of the company, as the other bank tells it. */
export const betweenAccounts: Recogniser = (asked) => {
  const { context, line, isIncome } = asked;
  const other = otherSideOf(context, line);
  return (
    other && {
      question:
        `${asked.money()} ${isIncome ? "saíram de" : "entraram em"} "${accountOf(context, other.caixaId).nome}":` +
        ` ${other.descricao} (${onDay(other.data)}). É uma transferência entre contas da empresa.`,
      about: [other.caixaId],
      agree() {
        const { here, there } = moveFor(context, line, other.caixaId);
        change(context, [other.id!], ["CONCILIADO", "IGNORADO"], { situacao: "PENDENTE", motivo: "" });
        match(
          context,
          { lancamentoId: line.id, movimentoCaixaId: here.id },
          { lancamentoId: other.id, movimentoCaixaId: there.id },
        );
      },
    }
  );
};

/** As banks call money that moves between accounts, but not what they take or pay for it. */
const MOVES = /^(?!.*\b(tar|iof|rend)).*\b(transf|ted|tev|tbi|doc|aplic|resg)/;

/** Another account of the company that the line names, such as its savings, or any where it names the company: nobody reads their statements here. */
export const withNamedAccount: Recogniser = (asked) => {
  const { context, line, account, isIncome, pessoaId } = asked;
  const text = foldWords(line.descricao);
  const isItself = !pessoaId && namesItself(context, line.descricao);
  if (pessoaId || !(isItself || MOVES.test(text))) return undefined;
  const banks = otherAccounts(context, account, "TIPO_CAIXA_BANCO");
  const named = banks.filter(({ nome }) => ` ${text} `.includes(` ${foldWords(nome)} `)).slice(0, 1);
  // What names a customer or supplier is his.
  const likely = named.length && !namesSomebody(context, text) ? named : isItself ? banks : [];
  return likely.map(({ id, nome }) => ({
    question: `${asked.money()} parecem ${isIncome ? "vir de" : "ir para"} "${nome}", outra conta da empresa.`,
    about: [id],
    agree: () => asked.match({ movimentoCaixaId: moveFor(context, line, id).here.id }),
  }));
};

/** The company's own cards, and what it owes for its purchases with them. */
const ownCards = (context: Context, account: CaixaJson) =>
  otherAccounts(context, account)
    .filter(({ tipo, nome = "" }) => tipo === "TIPO_CAIXA_CARTAO" || /^cart(ao|oes)\b/.test(fold(nome)))
    .map((card) => ({ card, owed: -balanceOf(context, card.id!) }));

/** The bill of the company's own card, whose purchases are expenses already. */
export const ownCardsBill: Recogniser = (asked) => {
  const { context, line, account, pessoaId, paid } = asked;
  const text = foldWords(line.descricao);
  const isNamed = paysCard(text);
  if (pessoaId || !(isNamed || /\bfatura\b/.test(text))) return undefined;
  const cards = ownCards(context, account);
  const words = text.split(" ");
  const isCalled = ({ card: { nome, card } }: (typeof cards)[number]) =>
    foldWords(`${nome} ${card?.cardBrand ?? ""}`)
      .split(" ")
      .some((word) => word.length > 2 && !/^(cart|empresa)/.test(word) && words.includes(word));
  const called = cards.filter(isCalled);
  const found =
    cards.find(({ owed }) => owed === paid) ??
    (isNamed ? (called.length ? called : cards).find(({ owed }) => owed > 0) : undefined);
  if (!found) return undefined;
  const { card, owed } = found;
  const rest = Math.max(0, paid - owed);
  return {
    question:
      `${asked.money(paid - rest)} pagam a fatura de "${card.nome}": as compras já são despesas.` +
      (rest ? ` Os outros ${asked.money(rest)} ${AS_NEW}` : ""),
    about: [card.id],
    agree(said) {
      const { here } = moveFor(context, { ...line, valor: -fromCents(paid - rest) }, card.id);
      matchWithRest(context, line, [here], [], said);
    },
  };
};

/** As banks call what they invest by themselves and give back when it is needed, but not what that earns or costs. */
const INVESTS =
  /^(?!.*\b(pix|tar|iof|juros|rend(?!e facil))).*\b(apl|aplic\w*|resg\w*|rende facil|invest facil|poupanca|cdb)\b/;

/** The account for the company's investments, unless the line names another one. */
const investmentsOf = (context: Context, account: CaixaJson): CaixaJson | undefined =>
  otherAccounts(context, account, "TIPO_CAIXA_BANCO").find(({ nome = "" }) => /\b(aplic|invest|poup)/.test(fold(nome)));

/** More than this part of an investment is no interest of it, in percent. */
const MOST_EARNED = 10;

/** Money that the bank has invested, or given back: it is the company's all the time. */
export const invested: Recogniser = (asked) => {
  const { context, line, account, isIncome, pessoaId, paid } = asked;
  const text = foldWords(line.descricao);
  if (pessoaId || !INVESTS.test(text) || namesSomebody(context, text)) return undefined;
  const named = [withNamedAccount(asked) ?? []].flat();
  if (named.length) return named;
  const known = investmentsOf(context, account);
  const holds = known ? balanceOf(context, known.id!) : 0;
  const more = isIncome && holds > 0 ? Math.max(0, paid - holds) : 0;
  const earned = more <= percentOf(holds, MOST_EARNED) ? more : 0;
  return {
    question:
      `${asked.money()} parecem ${isIncome ? "voltar de" : "ir para"} uma aplicação da empresa: não são ${isIncome ? "receita" : "despesa"}.` +
      (earned ? ` ${asked.money(earned)} são o que ela rendeu.` : ""),
    about: [known?.id],
    agree() {
      const { id = "" } =
        known ??
        context
          .records(CaixaSchema)
          .create({ nome: "Aplicações", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: account.tipoMoeda });
      const moved = { ...line, valor: fromCents(toCents(line.valor) - earned) };
      const { here } = moveFor(context, moved, id);
      const interest = { descricao: "Rendimento de aplicação", ...accountCalled(context, INTEREST_RECEIVED) };
      matchWithRest(context, line, [here], [], interest);
    },
  };
};
