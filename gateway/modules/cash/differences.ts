/** Whoever decides on closings learns what a count has found, and who else may know of it. */
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { addCents, fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { cashInOtherKinds } from "../../../src/modules/cash/shared/closings.ts";
import { differencesInMoney, isLeftToBank, modalityText } from "../../../src/modules/cash/shared/counting.ts";
import type { Context } from "../../core/context.ts";
import { between } from "../../core/filter.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { audienceOf, changeNotices, defineEvent, events, notify } from "../../core/notifications.ts";
import { closings, lastCount } from "./shared/drawer.ts";
import { receivedByOthers } from "./shared/meanwhile.ts";
import { isStanding } from "./shared/movements.ts";
import { pixShown } from "./shared/shownByBank.ts";
import { drawerOfTurn, turnIds, turns } from "./shared/turns.ts";
import { cashFound } from "./shared/explained.ts";

/** One day in milliseconds. */
export const DAY = 86_400_000;

/** Each day some coins are missing or too much, and a busy till gives wrong change: up to a hundredth of what it took. */
const COINS = 200;
const OF_TAKINGS = 0.01;
/** So much calls in any case. */
const WRONG_CHANGE = 20_00;
/** Smaller amounts call whenever those of some weeks have come to so much again: coins alone may. */
const IN_WEEKS = 50_00;
const WEEKS = 28 * DAY;

const uneven = defineEvent({
  key: "financeiro.fechamento.diferenca",
  name: "Diferenças no fechamento de caixa",
  description: "Um caixa foi fechado com falta ou sobra, e alguém precisa aceitar ou rejeitar o fechamento",
  group: "financeiro",
  permission: "financeiro.fechamento_caixa.aceita",
});
const addressOf = (id = ""): string => `/fechamentos-caixa?id=${id}`;

/**
 * What others have paid from some drawer, and what the count of another one has taken for its own: whoever counts first may lack so
 * much for other reasons.
 */
function paidElsewhere(context: Context, { id, dataHoraInicial = "", diferenca }: FechamentoCaixaJson): string[] {
  const since = { fieldName: "dataHoraFinal", operator: "GTE", value: dataHoraInicial } as const;
  const others = closings(context).list({ match: { situacao: ["PENDENTE", "ACEITO"] }, conditions: [since] });
  return others
    .filter((other) => other.id !== id)
    .flatMap(({ saidasDeOutros = [], operadorNome }) =>
      saidasDeOutros
        .filter(({ achada, valor }) => achada && toCents(valor) <= -toCents(diferenca))
        .map(
          ({ userName, valor }) =>
            `${userName} pagou ${formataDinheiro(valor)} de alguma gaveta, e contaram na de ${operadorNome}: confirme de qual foi. `,
        ),
    );
}

/**
 * Who else has had the drawer in his hands: what is missing need not be missing of the operator's own. Cards and cheques of which there
 * is no slip may have been cash, and who has typed them knows.
 */
function whoElse(context: Context, closing: FechamentoCaixaJson): string {
  const { id, turnoId = "", operadorId, operadorNome, entradasDeOutros = [], faltouNaAbertura, apuracoes } = closing;
  const lacking = (apuracoes ?? []).flatMap(({ modalidade = "", diferenca }) =>
    toCents(diferenca) < 0 && modalidade !== "DUPLICATA" ? modalidade : [],
  );
  const others = lacking.filter((kind) => kind !== "DINHEIRO");
  const isCashRight = others.length === lacking.length && !toCents(faltouNaAbertura);
  const ids = others.length ? turnIds(turns(context).get(turnoId)) : [];
  const received = [
    ...(isCashRight ? [] : entradasDeOutros.map((one) => ({ ...one, what: "dinheiro" }))),
    ...others.flatMap((kind) =>
      receivedByOthers(context, ids, operadorId, kind).map((one) => ({ ...one, what: modalityText(kind) })),
    ),
  ];
  const opener = toCents(faltouNaAbertura) > 0 && turns(context).get(turnoId).operadorNome;
  const last = lastCount(context, drawerOfTurn(context, turnoId), { except: id });
  const counter = last && (last.contadoPorNome || last.operadorNome);
  const took = received.map(({ userName, valor, what }) => `${userName} recebeu ${formataDinheiro(valor)} em ${what}`);
  return [
    ...(opener && opener !== operadorNome ? [`Quem abriu o caixa foi ${opener}. `] : []),
    ...(took.length ? [`${took.join(", ")}. `] : []),
    ...(counter && counter !== operadorNome ? [`Quem contou a gaveta antes foi ${counter}. `] : []),
  ].join("");
}

/** Bills and purchases that came to just what is too much: they were hardly paid from this drawer, though whoever entered them left it so. */
function paidWithOther(context: Context, closing: FechamentoCaixaJson): string {
  const { turnoId = "", dataHoraFinal = "" } = closing;
  const found = cashFound(closing);
  if (found <= 0) return "";
  const since = new Date(Date.parse(dataHoraFinal) - DAY).toISOString();
  const gaveta = drawerOfTurn(context, turnoId);
  const match = { gaveta, tipoPagamento: "DINHEIRO", source: ["TITULO", "MANUAL"], valor: fromCents(-found) };
  const conditions = between("createdAt", since, dataHoraFinal);
  const paid = context.records(MovimentoCaixaSchema).list({ match, conditions }).find(isStanding);
  return paid
    ? `É o valor de "${paid.descricao}": se isso foi pago com outro dinheiro, cancele o pagamento e lance-o na conta de onde o dinheiro saiu. `
    : "";
}

/** What small amounts that this operator has lacked, or had too much, come to, if they have come to so much again with this one. */
function addedUp(
  context: Context,
  { id, operadorId, dataHoraFinal = "" }: FechamentoCaixaJson,
  cents: Cents,
): Cents | undefined {
  const since = new Date(Date.parse(dataHoraFinal) - WEEKS).toISOString();
  const former = closings(context)
    .list({
      match: { operadorId, situacao: ["PENDENTE", "ACEITO"] },
      conditions: between("dataHoraFinal", since, dataHoraFinal),
    })
    .filter((closing) => closing.id !== id)
    .map(({ diferenca }) => toCents(diferenca))
    .filter((one) => one < 0 === cents < 0 && Math.abs(one) < WRONG_CHANGE)
    .reduce((total, one) => total + Math.abs(one), 0);
  const all = former + Math.abs(cents);
  return Math.floor(all / IN_WEEKS) > Math.floor(former / IN_WEEKS) ? all : undefined;
}

/** Tells those who decide on it that cash is missing, whatever else was counted in its place, or that there is too much. */
export function tellDifference(context: Context, closing: FechamentoCaixaJson): void {
  const { id, numero, operadorNome, diferenca, faltouNaAbertura, apuracoes } = closing;
  // Slips of sales on credit are no money: whether they were counted or not, the customers owe as much.
  const slips = addCents((apuracoes ?? []).map((one) => (one.modalidade === "DUPLICATA" ? toCents(one.diferenca) : 0)));
  const shown = pixShown(context, closing);
  const all = toCents(diferenca) - slips + shown;
  // Nobody has looked for Pix that the count doesn't name: the bank tells whether the rest of it came, if it wasn't cash.
  const unseen = Math.max(0, toCents(apuracoes?.find(isLeftToBank)?.apurado) - shown);
  const cents = all < 0 ? Math.min(0, all + unseen) : all;
  const amounts: [amount: number, what: (text: string) => string][] = [
    [fromCents(Math.abs(cents)), (text) => `${cents < 0 ? "faltam" : "sobram"} ${text}`],
    [
      cashInOtherKinds({ ...closing, diferenca: fromCents(cents) }),
      (text) => `faltam ${text} em dinheiro, informados em outra forma`,
    ],
    [Number(faltouNaAbertura ?? 0), (text) => `faltavam ${text} na abertura`],
  ];
  const said = amounts.flatMap(([amount, what]) => (amount > 0 ? what(formataDinheiro(amount)) : []));
  if (!said.length) return;
  const title = `Fechamento de caixa nº ${numero}: ${said.join(", ")}`;
  const isOwed = !toCents(faltouNaAbertura) && differencesInMoney(apuracoes).every(({ amount }) => !amount);
  const calm = isOwed ? "O dinheiro confere. Veja na maquininha se as vendas em cartão passaram por ela. " : "";
  const others =
    cents < 0 || toCents(faltouNaAbertura)
      ? [whoElse(context, closing), ...paidElsewhere(context, closing)].join("")
      : paidWithOther(context, closing);
  const small = Math.max(COINS, Math.min(OF_TAKINGS * toCents(closing.apurado), WRONG_CHANGE - 1));
  const isSmall = amounts.every(([amount]) => toCents(amount) <= small);
  const ofWeeks = isSmall ? addedUp(context, closing, cents) : undefined;
  const together = ofWeeks
    ? `Em quatro semanas ${cents < 0 ? "faltaram" : "sobraram"} ${formataDinheiro(fromCents(ofWeeks))}, aos poucos. `
    : "";
  const body = `${calm}${together}O caixa de ${operadorNome} espera a conferência. ${others}Aceite ou rejeite o fechamento.`;
  // Whoever has counted it herself has just seen it, unless somebody else has typed her code.
  const { user, session } = context.caller;
  const counter = session?.isByCode ? undefined : user?.id;
  const readers = audienceOf(context, events.get(uneven)!).flatMap(({ id: reader = "" }) =>
    reader === counter ? [] : reader,
  );
  notify(context, { event: uneven, title, body, actionUrl: addressOf(id), isQuiet: isSmall && !ofWeeks }, readers);
}

/** A bill that somebody else has entered as paid from the drawer may have been paid from his purse, and whoever counts knew of it. */
export function tellPaidByOthers(context: Context, { id, numero, saidasDeOutros = [] }: FechamentoCaixaJson): void {
  const movements = context.records(MovimentoCaixaSchema);
  for (const { descricao, movimentoCaixaId = "", userName, valor } of saidasDeOutros) {
    const { source = "", userId } = movements.get(movimentoCaixaId);
    if (userId !== context.caller.user?.id && ["TITULO", "MANUAL"].includes(source))
      tellOfDay(context, uneven, "em contas que outros pagaram, e que saíram da gaveta contada", {
        what: `Fechamento nº ${numero}: ${descricao}, por ${userName}`,
        amount: toCents(valor),
        actionUrl: addressOf(id),
        isUsual: true,
        callsNobody: true,
      });
  }
}

/** Who has decided on a closing needs its notice no more, which says that the closing waits. */
export const forgetDifference = (context: Context, id: string): void =>
  changeNotices(context, [context.user.id!], ({ archived, actionUrl }) => !archived && actionUrl === addressOf(id), {
    read: true,
    archived: true,
  });
