/** A manager accepts a closing: the books follow the count, and the cash goes where it is kept. */
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import type { FechamentoCaixaJson, TurnoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { addCents, fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isLeftToBank, typeOfModality } from "../../../src/modules/cash/shared/counting.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { between } from "../../core/filter.ts";
import { pick } from "../../core/pick.ts";
import { accountOf, demandActive, findAccount, SALES_ACCOUNT } from "./shared/accounts.ts";
import { balanceOf } from "./shared/balances.ts";
import { broughtInstead, recount } from "./shared/counted.ts";
import { carry, cashLine, closings, inHand, lastCount, standing } from "./shared/drawer.ts";
import { cashFound, correctionsOf, OTHER_KIND, UNBOOKED } from "./shared/explained.ts";
import { openDifference } from "./shared/fit.ts";
import {
  findMovement,
  isStanding,
  postMovement,
  reverseMovement,
  staysOutside,
  transferMoney,
} from "./shared/movements.ts";
import { trustBank } from "./shared/shownByBank.ts";
import { TILL_SURPLUS } from "./shared/standardChart.ts";
import { drawerOf, drawerOfTurn, turnIds, turns } from "./shared/turns.ts";
import { accountCalled, placesOf, usualPlaces } from "./shared/usualPlaces.ts";
import { decided, pendingClosing } from "./closings.ts";
import { DAY, forgetDifference } from "./differences.ts";

interface Acceptance {
  /** Account to which the counted cash is moved; missing: it stays in the till. */
  destination?: string;
  postShortage?: boolean;
}

/**
 * The accepted closing in which just the opposite was found: of the same drawer the last one, which had counted wrongly, else of another drawer about
 * then, to which that cash was handed over.
 */
function counterpartOf(context: Context, closing: FechamentoCaixaJson): FechamentoCaixaJson | undefined {
  const found = cashFound(closing);
  if (!found) return undefined;
  const [at, drawer] = [Date.parse(closing.dataHoraFinal!), drawerOfTurn(context, closing.turnoId)];
  const isOpposite = (other: FechamentoCaixaJson) => cashFound(other) === -found && !other.explicacoes?.length;
  const last = lastCount(context, drawer, { except: closing.id });
  if (last?.situacao === "ACEITO" && isOpposite(last)) return last;
  // Sales written on paper while the line was down are typed by somebody else some days later. Two round sums may just be two mistakes.
  const apart = found % 10_00 === 0 ? DAY : 7 * DAY;
  const near = [
    { fieldName: "dataHoraFinal", operator: "GTE", value: new Date(at - apart).toISOString() },
    { fieldName: "dataHoraFinal", operator: "LTE", value: new Date(at + apart).toISOString() },
  ] as const;
  return closings(context)
    .list({ match: { situacao: "ACEITO" }, conditions: [...near] })
    .find((other) => isOpposite(other) && drawerOfTurn(context, other.turnoId) !== drawer);
}

/** Turns of other drawers that were opened meanwhile with just the cash that this count lacks, one of them or all of a day: it was their change. */
function openedWith(context: Context, closing: FechamentoCaixaJson): TurnoCaixaJson[] {
  const [missing, drawer] = [-cashFound(closing), drawerOfTurn(context, closing.turnoId)];
  if (missing <= 0) return [];
  const opened = turns(context)
    .list({
      conditions: [
        { fieldName: "trocoNovo", operator: "NOT_NULL" },
        { fieldName: "inicio", operator: "GTE", value: closing.dataHoraInicial },
        { fieldName: "inicio", operator: "LTE", value: closing.dataHoraFinal },
      ],
    })
    .filter((turn) => drawerOf(turn) !== drawer);
  const days = new Set(opened.map(({ inicio }) => dayOf(inicio!)));
  const together = [...days].map((day) => opened.filter(({ inicio }) => dayOf(inicio!) === day));
  const isMissing = (some: TurnoCaixaJson[]) => toCents(sum(some.map(({ trocoNovo }) => trocoNovo))) === missing;
  return [...opened.map((turn) => [turn]), ...together].find(isMissing) ?? [];
}

/** The account at which most of the turn's money of a kind has arrived, such as the bank's for Pix: there it is missing. */
function arrivedAt(context: Context, turn: TurnoCaixaJson, tipoPagamento: string): string | undefined {
  const own = context.records(MovimentoCaixaSchema).list({ match: { turnoId: turnIds(turn), tipoPagamento } });
  const sums = [...Map.groupBy(own, ({ caixa }) => caixa)].map(([caixa, some]) => ({
    caixa,
    valor: sum(some.map(({ valor }) => valor)),
  }));
  return sums.toSorted((one, other) => other.valor - one.valor)[0]?.caixa;
}

/** Where the drawers' money is kept, if this one has paid out more cash than it ever held: then that came from there, and is no surplus. */
function safeBehind(context: Context, closing: FechamentoCaixaJson, destination?: string): CaixaJson | undefined {
  const found = cashFound(closing);
  const safe = found > 0 && toCents(cashLine(closing)?.apurado) < 0 ? findAccount(context, destination) : undefined;
  const isSafe = safe && safe.tipo !== "TIPO_CAIXA_BANCO" && safe.nome !== SALES_ACCOUNT;
  return isSafe && balanceOf(context, safe.id!) >= found ? safe : undefined;
}

/**
 * The cashier has withdrawn the money for a bill, and somebody else has entered that as paid from her drawer: the count has found just
 * as much too much, since it left once. The withdrawal is taken back.
 */
function forgetToldTwice(context: Context, closing: FechamentoCaixaJson): void {
  const found = cashFound(closing);
  if (found <= 0) return;
  const movements = context.records(MovimentoCaixaSchema);
  const turnoId = turnIds(turns(context).get(closing.turnoId!));
  const match = { turnoId, tipoPagamento: "DINHEIRO", valor: fromCents(-found) };
  const isPaid = movements.list({ match: { ...match, source: ["TITULO", "MANUAL"] } }).some(isStanding);
  const withdrawn = movements
    .list({ match: { ...match, source: "SANGRIA" } })
    // If somebody has said what it was for, it is an expense of its own.
    .find((one) => !one.planoContaId && staysOutside(context, one));
  if (!isPaid || !withdrawn) return;
  const { id = "", competence } = withdrawn;
  reverseMovement(context, id, "O mesmo dinheiro está em um pagamento", { turnoId: closing.turnoId, competence });
  recount(context, closing.turnoId!);
}

/** Cash was entered as change, though it was the money of a payment that is missing: that one was paid in cash. */
function forgetBrought(context: Context, closing: FechamentoCaixaJson): void {
  const brought = broughtInstead(context, closing);
  if (!brought) return;
  const { id = "", competence } = brought;
  reverseMovement(context, id, "O mesmo dinheiro está em um pagamento", { turnoId: closing.turnoId, competence });
  recount(context, closing.turnoId!);
}

/** Where cash was that a count has found or lacked: another closing counted it, other tills were opened with it, or it came from the safe. */
interface Elsewhere {
  other?: FechamentoCaixaJson;
  opened: TurnoCaixaJson[];
  safe?: CaixaJson;
}

function findElsewhere(context: Context, closing: FechamentoCaixaJson, destination?: string): Elsewhere {
  const other = counterpartOf(context, closing);
  if (other) return { other, opened: [] };
  return { opened: openedWith(context, closing), safe: safeBehind(context, closing, destination) };
}

/** Books corrections of a closing. They belong to no turn, or the next one would miss the money. */
function correctorOf(context: Context, { id = "", numero, operadorNome, turnoId = "" }: FechamentoCaixaJson) {
  const turn = turns(context).get(turnoId);
  const drawer = drawerOf(turn);
  const surplusPlaces = placesOf(accountCalled(context, TILL_SURPLUS), usualPlaces(context, true));
  return (kind: string, amount: Cents, what: string, key = "", competence?: string) =>
    amount &&
    postMovement(context, {
      amount,
      ...(kind === "DINHEIRO" && { account: standing(context, drawer, Math.abs(amount))[0].account, gaveta: drawer }),
      // What never came is missing where it was entered, such as at the bank.
      ...(amount < 0 && kind !== "DINHEIRO" && { account: arrivedAt(context, turn, typeOfModality(kind)) }),
      source: "ACERTO",
      sourceId: id,
      key: [id, kind, key].filter(Boolean).join(":"),
      turnoId: "",
      tipoPagamento: typeOfModality(kind),
      competence,
      // Book both sides of a changed type at the same account of the chart, so that they cancel out.
      ...((key || amount > 0) && surplusPlaces),
      descricao: `${what} no fechamento de caixa nº ${numero} (${operadorNome})`,
    });
}
type Correct = ReturnType<typeof correctorOf>;

const explained = (
  one: FechamentoCaixaJson,
  descricao: string,
  amount = cashFound(one),
): FechamentoCaixaJson["explicacoes"] => [
  ...(one.explicacoes ?? []),
  { modalidade: "DINHEIRO", valor: fromCents(amount), descricao },
];

/** Makes the books match the count; answers what is missing that has been nowhere else. */
function followCount(
  context: Context,
  closing: FechamentoCaixaJson,
  { other, opened, safe }: Elsewhere,
  correct: Correct,
  postShortage = false,
): Cents {
  const { id, numero, operadorNome, apuracoes, turnoId = "" } = closing;
  // Cash that another till has, and Pix that nobody has counted, are no loss.
  const liesElsewhere = (modalidade: string) =>
    modalidade === "DINHEIRO"
      ? Boolean(other || opened.length)
      : Boolean(apuracoes?.some((one) => one.modalidade === modalidade && isLeftToBank(one)));
  let missing = 0;
  for (const { modalidade, changed, rest } of correctionsOf(openDifference({ apuracoes }))) {
    const isCash = modalidade === "DINHEIRO";
    if (!liesElsewhere(modalidade)) missing -= Math.min(0, rest);
    correct(modalidade, changed, "Outra forma de pagamento", OTHER_KIND);
    // Surplus cash enters the books also if it stays in the till, or each later closing would find it again.
    if (isCash && safe)
      transferMoney(context, {
        from: safe.id!,
        to: accountOf(context).id!,
        items: [{ tipoPagamento: "DINHEIRO", amount: rest }],
        source: "TRANSFERENCIA",
        sourceId: id!,
        turnoId: "",
        gaveta: drawerOfTurn(context, turnoId),
        descricao: `Dinheiro que ${operadorNome} pagou, e que não estava na gaveta (fechamento nº ${numero})`,
      });
    else if ((rest < 0 && postShortage && !liesElsewhere(modalidade)) || (isCash && rest > 0))
      correct(modalidade, rest, rest < 0 ? "Falta" : "Sobra");
    else if (isCash && rest < 0) {
      // Book missing cash as unexplained, whoever answers for it: it is not in the drawer, where the next turn would miss it.
      correct(modalidade, rest, "Falta a esclarecer", `${OTHER_KIND}:falta`);
      correct(UNBOOKED, -rest, "Falta a esclarecer", `${OTHER_KIND}:falta`);
    }
  }
  return missing;
}

/** Other tills were opened with the cash that this count lacks: it was their change, which is nobody's new money then. */
function handToOpened(context: Context, closing: FechamentoCaixaJson, opened: readonly TurnoCaixaJson[]): void {
  for (const turn of opened) turns(context).update(turn.id!, { ...turn, trocoNovo: 0 });
  postMovement(context, {
    amount: cashFound(closing),
    source: "ABERTURA",
    sourceId: closing.id!,
    key: `${closing.id}:troco`,
    turnoId: "",
    tipoPagamento: UNBOOKED,
    descricao: `Troco de outros caixas, que saiu do caixa de ${closing.operadorNome}`,
  });
}

const isSameDrawer = (context: Context, one: FechamentoCaixaJson, other: FechamentoCaixaJson): boolean =>
  drawerOfTurn(context, one.turnoId) === drawerOfTurn(context, other.turnoId);

const passedTo = (isSame: boolean, { numero, operadorNome }: FechamentoCaixaJson): string =>
  `${isSame ? "contados a mais num fechamento e a menos no outro" : "passados de um caixa a outro"} (fechamento nº ${numero}, ${operadorNome})`;

/** The acceptance that has booked missing cash as a loss, if one has. */
function lossOf(context: Context, { id }: FechamentoCaixaJson): MovimentoCaixaJson | undefined {
  const booked = findMovement(context, "ACERTO", `${id}:DINHEIRO`);
  return toCents(booked?.valor) < 0 ? booked : undefined;
}

/** Cash that a closing had found or lacked is explained: it is no loss, if somebody has booked it as one. */
function clearUp(
  context: Context,
  closing: FechamentoCaixaJson,
  why: string,
  whereItWas: string,
  amount = cashFound(closing),
): void {
  const loss = lossOf(context, closing);
  if (loss)
    postMovement(context, {
      ...pick(loss, ["planoContaId", "planoContaNome", "centroCustoId", "centroCustoNome"]),
      amount: -amount,
      source: "ACERTO",
      sourceId: closing.id!,
      key: `${closing.id}:${OTHER_KIND}:passado`,
      turnoId: "",
      tipoPagamento: UNBOOKED,
      competence: loss.competence || loss.createdAt,
      descricao: `Dinheiro que ${whereItWas}, e não faltou no fechamento nº ${closing.numero}`,
    });
  closings(context).update(closing.id!, {
    ...closing,
    explicacoes: explained(closing, why, amount),
    ...(loss && { faltaLancada: fromCents(toCents(closing.faltaLancada) + amount) }),
  });
}

/** Another closing has found just the opposite. The surplus is no income, and the missing cash needs no explanation any more. */
function evenOut(context: Context, closing: FechamentoCaixaJson, other: FechamentoCaixaJson, correct: Correct): void {
  const isSame = isSameDrawer(context, closing, other);
  const booked = findMovement(context, "ACERTO", `${other.id}:DINHEIRO`);
  correct(
    UNBOOKED,
    -Math.abs(cashFound(closing)),
    isSame ? "Dinheiro contado errado" : "Dinheiro de outro caixa",
    `${OTHER_KIND}:passado`,
    // Not even in the month before, if it stood there.
    lossOf(context, other) ? undefined : booked?.competence || booked?.createdAt,
  );
  clearUp(context, other, passedTo(isSame, closing), isSame ? "foi contado errado" : "estava em outro caixa");
}

/**
 * Accepted counts of the drawer that have lacked just so much within the last week, one of them or all together. Of what a colleague was paid
 * elsewhere, he may have spent a part, such as on fuel. A round amount is rather new change, unless a colleague had been paid it.
 */
function thatLacked(
  context: Context,
  { dataHoraFinal = "", turnoId }: FechamentoCaixaJson,
  amount: Cents,
): FechamentoCaixaJson[] {
  const drawer = drawerOfTurn(context, turnoId);
  const since = new Date(Date.parse(dataHoraFinal) - 7 * DAY).toISOString();
  const isElsewhere = (one: FechamentoCaixaJson) =>
    toCents(sum((one.entradasDeOutros ?? []).map(({ valor }) => Number(valor)))) >= -cashFound(one);
  const lacking = closings(context)
    .list({ match: { situacao: "ACEITO" }, conditions: between("dataHoraFinal", since, dataHoraFinal) })
    .filter((one) => cashFound(one) < 0 && !one.explicacoes?.length && drawerOfTurn(context, one.turnoId) === drawer)
    .filter((one) => amount % 10_00 !== 0 || isElsewhere(one));
  const isAll = (some: FechamentoCaixaJson[]) => -addCents(some.map(cashFound)) === amount;
  const isMore = (one: FechamentoCaixaJson) => -cashFound(one) >= amount && isElsewhere(one);
  return [...lacking.map((one) => [one]), lacking].find(isAll) ?? lacking.filter(isMore).slice(-1);
}

/**
 * Whoever works at customers' homes hands in their cash some days late, and it enters the drawer as change: with the opening, or as such. What
 * the counts had lacked for it was no loss then, and this is nobody's new money.
 */
function settleHandedIn(context: Context, closing: FechamentoCaixaJson): void {
  const turn = turns(context).get(closing.turnoId!);
  const supplies = context
    .records(MovimentoCaixaSchema)
    .list({ match: { turnoId: turnIds(turn), source: "SUPRIMENTO" } })
    .filter((one) => isStanding(one) && !one.planoContaId && staysOutside(context, one));
  for (const { id, valor } of [{ id: turn.id, valor: turn.trocoNovo }, ...supplies]) {
    const amount = toCents(valor);
    const lacked = amount > 0 ? thatLacked(context, closing, amount) : [];
    if (!lacked.length) continue;
    if (id === turn.id) turns(context).update(id!, { ...turn, trocoNovo: 0 });
    postMovement(context, {
      amount: -amount,
      source: "ABERTURA",
      sourceId: closing.id!,
      key: `${id}:entregue`,
      turnoId: "",
      tipoPagamento: UNBOOKED,
      descricao: `Dinheiro que faltava no caixa, entregue até o fechamento nº ${closing.numero}`,
    });
    for (const one of lacked) {
      const part = Math.max(cashFound(one), -amount);
      clearUp(context, one, `entregues até o fechamento nº ${closing.numero}`, "foi entregue depois", part);
    }
  }
}

/** Moves the counted cash to the account that keeps it; answers that. */
function withdraw(context: Context, closing: FechamentoCaixaJson, destination: string): CaixaJson {
  const target = accountOf(context, destination);
  if (!destination || target.nome === SALES_ACCOUNT)
    throw invalid("Escolha a conta que recebe o dinheiro do caixa.", "caixaDestinoId");
  demandActive(target, "caixaDestinoId");
  const drawer = drawerOfTurn(context, closing.turnoId);
  for (const { account, amount } of standing(context, drawer, inHand(closing)))
    transferMoney(context, {
      from: account,
      to: target.id!,
      items: [{ tipoPagamento: "DINHEIRO", amount }],
      source: "FECHAMENTO",
      sourceId: closing.id!,
      key: `${closing.id}:${account}`,
      turnoId: "",
      gaveta: drawer,
      descricao: `Sangria do fechamento de caixa nº ${closing.numero} (${closing.operadorNome})`,
    });
  return target;
}

function explanationOf(context: Context, closing: FechamentoCaixaJson, { other, opened, safe }: Elsewhere): string {
  if (other) return passedTo(isSameDrawer(context, closing, other), other);
  if (safe) return `pagos com dinheiro da conta ${safe.nome}`;
  return opened.length
    ? `levados como troco para outros caixas (${opened.map((turn) => turn.operadorNome).join(", ")})`
    : "";
}

export function acceptClosing(
  context: Context,
  id: string,
  { destination, postShortage }: Acceptance,
): FechamentoCaixaJson {
  return context.transaction(() => {
    // A closing may wait for weeks, and through an update.
    recount(context, pendingClosing(context, id).turnoId!);
    forgetToldTwice(context, pendingClosing(context, id));
    forgetBrought(context, pendingClosing(context, id));
    const closing = pendingClosing(context, id);
    const elsewhere = findElsewhere(context, closing, destination);
    const { other, opened } = elsewhere;
    const correct = correctorOf(context, closing);
    const missing = followCount(context, closing, elsewhere, correct, postShortage);
    if (opened.length) handToOpened(context, closing, opened);
    if (other) evenOut(context, closing, other, correct);
    else settleHandedIn(context, closing);
    const cash = inHand(closing);
    const target = destination !== undefined && cash > 0 ? withdraw(context, closing, destination) : undefined;
    if (!target && closing.separadoPor && cash > 0)
      carry(
        context,
        cash,
        { gaveta: drawerOfTurn(context, closing.turnoId), turnoId: "" },
        { gaveta: "", turnoId: "" },
        {
          sourceId: closing.turnoId!,
          descricao: `Dinheiro do fechamento nº ${closing.numero}, que não está na gaveta`,
        },
      );
    forgetDifference(context, id);
    const why = explanationOf(context, closing, elsewhere);
    closings(context).update(id, {
      ...closing,
      ...decided(context, "ACEITO"),
      ...(why && { explicacoes: explained(closing, why) }),
      ...(target && { caixaDestinoId: target.id, caixaDestinoNome: target.nome, sangria: fromCents(cash) }),
      ...(missing > 0 && postShortage && { faltaLancada: fromCents(missing) }),
    });
    trustBank(context, closing.turnoId!);
    return closings(context).get(id);
  });
}
