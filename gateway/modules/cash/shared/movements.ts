/**
 * Books movements of money: all go through `postMovement`, in an account and a turn of the till, and its idempotency key
 * keeps anything from being booked twice. Balances are in `balances.ts`.
 */
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isForeign, isSameCurrency } from "../../../../src/core/money/currencies.ts";
import { dayOf, today } from "../../../../src/core/money/days.ts";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import {
  documentSources,
  drawerSources,
  isOutside,
  neutralSources,
  type MovementSource,
} from "../../../../src/modules/cash/shared/movementSources.ts";
import { isOwnToday, type Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { pick } from "../../../core/pick.ts";
import { accountOf, accountsOfCash, SALES_ACCOUNT } from "./accounts.ts";
import { book, findMovement, isCash, movementFacts, type Place, type Posting } from "./booking.ts";
import {
  coverDrawer,
  drawerPlace,
  liesIn,
  looseCash,
  mustHold,
  payingPlace,
  SOME_DRAWER,
  uncoverDrawer,
} from "./drawer.ts";
import { forgetExplanation } from "./explained.ts";
import {
  givenBefore,
  isUncounted,
  moveToCount,
  neverThere,
  passesCheque,
  placeIn,
  seenAsCorrected,
  seenBefore,
  seenUnfinished,
  settle,
  turnWithCheque,
  type Seen,
} from "./seen.ts";
import { lines, linesOf, movementsOfLine, reopenLines } from "./statementLines.ts";
import {
  currentTurn,
  drawerOf,
  drawerOfTurn,
  hasOwnTills,
  joinTurn,
  SHARED_DRAWER,
  stillOpen,
  turns,
} from "./turns.ts";
import { CARD_FEES } from "./standardChart.ts";
import { accountCalled, placesOf, usualPlaces, type Places } from "./usualPlaces.ts";

export { findMovement, movementFacts, type Posting } from "./booking.ts";

/** These only settle what a count has found: no drawer lacks anything by them. */
const settling: readonly MovementSource[] = ["ABERTURA", "FECHAMENTO", "ACERTO"];

export function postMovement(context: Context, posting: Posting): MovimentoCaixaJson {
  const seen = posting.turnoId === undefined ? countedBefore(context, posting) : undefined;
  return enter(context, posting, seen);
}

/** Books a movement; `seen`: a count has seen it already. */
function enter(context: Context, posting: Posting, seen?: Seen): MovimentoCaixaJson {
  const { amount, source, sourceId, key } = posting;
  if (!Number.isSafeInteger(amount) || amount === 0) throw invalid("Informe o valor do lançamento.", "valor");
  return context.transaction(() => {
    const known = findMovement(context, source, key);
    if (known) {
      // The same key in another document must not count as done, or one movement would pay two debts.
      if (known.sourceId !== sourceId)
        throw invalid("Um pagamento com este identificador já foi lançado em outro documento.", "id");
      if (known.reversedById) throw invalid("Este lançamento já foi estornado. Faça um novo.");
      return known;
    }
    const account = accountOf(context, posting.account);
    if (seen) {
      for (const one of seen.earlier) moveToCount(context, seen.closing, one);
      const movement = book(context, account, posting, placeIn(context, seen.closing, isCash(posting, account)));
      settle(context, seen.closing, movement);
      takeLine(context, seen.closing, movement);
      return movement;
    }
    const place = placeOf(context, posting, account);
    const movement = book(context, account, posting, place);
    if (amount < 0 && !settling.includes(source)) coverDrawer(context, place, movement.descricao ?? "");
    return movement;
  });
}

/**
 * The bank may have shown the money of a payment before that was corrected: its line has brought to the bank's account what the count had found.
 * Answers what was `found`, both sides of how it was `moved`, and that which `isHere` tells, with its line.
 */
export function broughtBefore(
  context: Context,
  { id: sourceId }: FechamentoCaixaJson,
  alike: Pick<MovimentoCaixaJson, "tipoPagamento" | "valor">,
  isHere: (side: MovimentoCaixaJson) => boolean,
) {
  const movements = context.records(MovimentoCaixaSchema);
  for (const found of movements.list({ match: { source: "ACERTO", sourceId, ...alike } })) {
    const moved = movements.list({ match: { source: "TRANSFERENCIA", sourceId: found.id } }).filter(isStanding);
    const here = moved.find(isHere);
    const line = here && linesOf(context, here)[0];
    if (line) return { found, moved, here, line };
  }
  return undefined;
}

/** The line that has brought the payment's money before stands for the payment itself now. */
function takeLine(context: Context, closing: FechamentoCaixaJson, movement: MovimentoCaixaJson): void {
  const { id, caixa, valor, tipoPagamento } = movement;
  const isHere = (side: MovimentoCaixaJson) => side.caixa === caixa && side.valor === valor;
  const brought = broughtBefore(context, closing, { tipoPagamento, valor }, isHere);
  if (!brought) return;
  const { moved, here, line } = brought;
  const movimentoCaixaIds = movementsOfLine(line).map((one) => (one === here.id ? id! : one));
  lines(context).update(line.id!, { ...line, movimentoCaixaId: movimentoCaixaIds[0], movimentoCaixaIds });
  for (const side of moved) reverseMovement(context, side.id!, "O pagamento foi corrigido", { turnoId: "" });
}

/** What an account had before its first movement; the till's openings name their turn. */
const isOpeningBalance = ({ source, sourceId, account }: Posting): boolean =>
  source === "ABERTURA" && sourceId === account;

/** How money that is entered only after a count is found in it. */
const seenLater: Partial<Record<MovementSource, typeof seenBefore>> = {
  MANUAL: seenBefore,
  TITULO: seenBefore,
  PEDIDO: seenUnfinished,
  DEVOLUCAO: givenBefore,
};

function countedBefore(context: Context, posting: Posting): Seen | undefined {
  const { source } = posting;
  if (!context.caller.user) return undefined;
  const corrected = source === "PEDIDO" || source === "TITULO" ? seenAsCorrected(context, posting) : undefined;
  if (corrected) return corrected;
  const seen = isOpeningBalance(posting) ? seenBefore : seenLater[source];
  const closing = seen?.(context, posting);
  return closing && { closing, earlier: [] };
}

const nowhere: Place = { turnoId: "", gaveta: "" };

function placeOf(context: Context, posting: Posting, account: CaixaJson): Place {
  const { amount, source, createdAt, tipoPagamento, turnoId, gaveta } = posting;
  const isOfDrawer = isCash(posting, account);
  const inTurn = (id: string): Place => ({
    turnoId: id,
    gaveta: isOfDrawer ? (gaveta ?? (id && drawerOfTurn(context, id))) : "",
  });
  if (turnoId !== undefined) return inTurn(turnoId);
  // An opening balance is there before any turn, and that of the till for its next count.
  // What no opening has found there, but for some coins, was never in it.
  if (isOpeningBalance(posting))
    return account.nome !== SALES_ACCOUNT || (amount < 0 && !hasOwnTills(context) && 2 * looseCash(context) > -amount)
      ? nowhere
      : { turnoId: "", gaveta: SHARED_DRAWER };
  // Only reais are counted in the till.
  const isOfTill =
    !isForeign(account.tipoMoeda) &&
    (account.nome === SALES_ACCOUNT ||
      source === "PEDIDO" ||
      // Debts, refunds and letters as well: their cash lies in the same drawer, even if the books have it in a bank at once.
      (isOfDrawer &&
        (documentSources.includes(source) || account.tipo !== "TIPO_CAIXA_BANCO") &&
        accountsOfCash(context).some(({ id }) => id === account.id)));
  if (!context.caller.user) return nowhere;
  // The closing names other cash as well, so there has to be one.
  if (isForeign(account.tipoMoeda) && source === "PEDIDO" && tipoPagamento === "DINHEIRO") joinTurn(context);
  if (!isOfTill) return nowhere;
  if (passesCheque(posting)) return inTurn(turnWithCheque(context, -amount));
  if (createdAt && dayOf(createdAt) !== today()) return isOfDrawer ? placeThen(context, amount, createdAt) : nowhere;
  const again = isOfDrawer ? placeOfUndone(context, posting) : undefined;
  if (again) return again;
  // Who takes cash in has a turn; who pays it out of a colleague's drawer needs none.
  const needsTurn = !isOfDrawer || amount > 0 || !hasOwnTills(context);
  const own = currentTurn(context);
  const corrected = placeOfCorrected(context, posting);
  // That sums up all cash that ever lay there: most sales need not know it.
  const hasCash = (corrected || !needsTurn) && own && mustHold(context, drawerOf(own)) > 0;
  if (corrected && !hasCash) return corrected;
  if (needsTurn || hasCash) return inTurn(joinTurn(context).id!);
  // Who has taken nothing but Pix or cards has a turn, and no cash to pay from.
  return payingPlace(context, -amount);
}

/** Where a payment counts that somebody without cash of his own has taken back and enters again as other money: he has received nothing himself. */
function placeOfCorrected(context: Context, { source, sourceId, amount, tipoPagamento }: Posting): Place | undefined {
  if (amount < 0 || (source !== "PEDIDO" && source !== "TITULO")) return undefined;
  const own = context.records(MovimentoCaixaSchema).list({ match: { source, sourceId } });
  const undone = own.find((one) => one.reversesId && isOwnToday(context, one));
  const typed = own.find(({ id, turnoId }) => id === undone?.reversesId && turnoId);
  if (!typed || (typed.tipoPagamento === tipoPagamento && toCents(typed.valor) === amount)) return undefined;
  const turn = stillOpen(context, typed.turnoId);
  const isInDrawer = tipoPagamento === "DINHEIRO";
  if (!turn) return isInDrawer || currentTurn(context) ? undefined : nowhere;
  return { turnoId: turn.id!, gaveta: isInDrawer ? drawerOf(turn) : "" };
}

/** Cash of an earlier day still lies in a drawer, or is missing there, if that was open then and is not counted yet. */
function placeThen(context: Context, amount: Cents, createdAt: string): Place {
  const own = currentTurn(context);
  const gaveta = own ? drawerOf(own) : amount < 0 ? payingPlace(context, -amount).gaveta : "";
  const isOpenSince = turns(context)
    .list({ match: { aberto: true } })
    .some((turn) => [drawerOf(turn), SOME_DRAWER].includes(gaveta) && dayOf(turn.inicio!) <= dayOf(createdAt));
  return isOpenSince ? { gaveta, turnoId: "" } : nowhere;
}

/** The documents of the same sale: whoever takes a return back and enters it again makes another one. */
function sameSale(context: Context, source: string, sourceId: string): string[] {
  const returns = context.records(DevolucaoSchema);
  const vendaId = source === "DEVOLUCAO" ? returns.find(sourceId)?.vendaId : undefined;
  return vendaId ? returns.list({ match: { vendaId } }).map(({ id }) => id!) : [sourceId];
}

/**
 * Where the cancellation of the same cash amount of the same sale stands, if nobody has counted that drawer since: entered
 * again, no cash has moved. A drawer that has got back what it gave is even, and lets whoever pays now pay from his own.
 */
function placeOfUndone(context: Context, { source, sourceId, amount }: Posting): Place | undefined {
  const movements = context.records(MovimentoCaixaSchema);
  const own = movements.list({
    match: { source, sourceId: sameSale(context, source, sourceId), tipoPagamento: "DINHEIRO" },
    orderBy: [{ fieldName: "code" }],
  });
  const undone: MovimentoCaixaJson[] = [];
  for (const movement of own) {
    const cents = toCents(movement.valor);
    if (movement.reversesId && cents === -amount) undone.push(movement);
    else if (!movement.reversesId && cents === amount) undone.pop();
  }
  const last = undone.at(-1);
  if (!last) return undefined;
  const { turnoId = "", gaveta = "", descricao = "" } = last;
  const payer = currentTurn(context);
  const isEven = movements.get(last.reversesId!).gaveta === gaveta;
  // Who takes cash in and has no turn yet begins one, with a drawer of his own.
  const isBeginner = !payer && amount > 0 && hasOwnTills(context) && Boolean(stillOpen(context, turnoId));
  if (isEven && (isBeginner || (payer && drawerOf(payer) !== gaveta))) return undefined;
  if (amount > 0 && gaveta && gaveta !== SOME_DRAWER && isUncounted(context, last))
    uncoverDrawer(context, { turnoId, gaveta }, descricao, amount);
  if (turnoId) {
    const turn = stillOpen(context, turnoId);
    return turn && { turnoId: turn.id!, gaveta };
  }
  if (gaveta === SOME_DRAWER) {
    movements.update(last.id!, { ...last, gaveta: "" });
    return nowhere;
  }
  return gaveta && isUncounted(context, last) ? drawerPlace(context, gaveta) : undefined;
}

/**
 * Whether a drawer's cash has left the company, or come from outside. The bank's statement may have told since that it was carried there, or another
 * drawer has got it, or given it.
 */
export const staysOutside = (context: Context, movement: MovimentoCaixaJson): boolean =>
  isOutside(movement) &&
  context
    .records(MovimentoCaixaSchema)
    .list({ match: { source: [...drawerSources], sourceId: movement.sourceId } })
    .every((one) => (one.id === movement.id ? !one.reversedById : !isStanding(one)));

export const FEE = "TARIFA";

/** Takes the fee of a payment whose money came at once out of the account that got it. It counts in no turn of the till. */
export function postFee(context: Context, receipt: MovimentoCaixaJson, fee: Cents): void {
  if (fee <= 0 || isForeign(receipt.caixaTipoMoeda)) return;
  const { caixa, sourceId = "", sourceKey = "", descricao, createdAt, competence } = receipt;
  postMovement(context, {
    ...pick(receipt, movementFacts),
    ...placesOf(accountCalled(context, CARD_FEES), usualPlaces(context, false)),
    ...pick(receipt, ["centroCustoId", "centroCustoNome"]),
    account: caixa,
    amount: -fee,
    source: FEE,
    sourceId,
    key: sourceKey,
    createdAt,
    competence,
    turnoId: "",
    descricao: `Taxa: ${descricao}`.slice(0, 200),
  });
}

/**
 * Where money that is taken back counts: cash in the open drawer of whoever cancels, or else in the one in which it was, if
 * that holds as much; all other money in the turn that took it, or the open one that includes it.
 */
function placeBack(context: Context, movement: MovimentoCaixaJson): Place | undefined {
  const { turnoId = "", gaveta = "", tipoPagamento, valor, source = "" } = movement;
  const turn = stillOpen(context, turnoId);
  if (!gaveta) {
    // Money that was never in a drawer comes back to none, and is not paid back from one, except for a customer's cash.
    const isOutside =
      !turnoId && (neutralSources.includes(source) || tipoPagamento !== "DINHEIRO" || toCents(valor) < 0);
    return turn ? { turnoId: turn.id!, gaveta: "" } : isOutside ? nowhere : undefined;
  }
  const own = currentTurn(context);
  const isAble = (drawer: string) =>
    toCents(valor) < 0 || drawer === gaveta || liesIn(context, drawer) >= toCents(valor);
  if (own && isAble(drawerOf(own))) return { turnoId: own.id!, gaveta: drawerOf(own) };
  if (toCents(valor) < 0 || gaveta === SOME_DRAWER) return drawerPlace(context, gaveta);
  const { gaveta: able } = payingPlace(context, toCents(valor), gaveta);
  return drawerPlace(context, able === gaveta ? gaveta : SOME_DRAWER);
}

/** Whether money has moved by it: it neither takes another movement back, nor was it taken back. */
export const isStanding = ({ reversedById, reversesId }: MovimentoCaixaJson): boolean => !reversedById && !reversesId;

interface Reversal {
  /** As in a posting. */
  turnoId?: string;
  /** Given for what never happened, which was not earned in its month either, and for what went back before somebody tells it here. */
  competence?: string;
  /** Goes with it where the bank's statement tells the day, or has given nothing back: the account holds what that says on each day. */
  createdAt?: string;
  /** Whether its sale was called off: then it is not entered again as another kind. */
  isCalledOff?: boolean;
  /** Whether a gateway has had the money and gives it back: what it had passed on has come to the bank all the same. */
  isRefunded?: boolean;
}

/** Reverses a movement, once; both stay in the books. */
export function reverseMovement(
  context: Context,
  id: string,
  reason: string,
  { turnoId, competence, createdAt, isCalledOff, isRefunded }: Reversal = {},
): MovimentoCaixaJson {
  return context.transaction(() => {
    const records = context.records(MovimentoCaixaSchema);
    const movement = records.get(id);
    if (movement.reversedById) return records.get(movement.reversedById);
    const { descricao } = movement;
    const closing =
      turnoId === undefined && documentSources.includes(movement.source ?? "")
        ? neverThere(context, movement, isCalledOff)
        : undefined;
    const hadExplained = !movement.turnoId && forgetExplanation(context, movement);
    // What counted in no turn goes back to where it lay.
    const given = { turnoId: turnoId ?? "", ...(!movement.turnoId && { gaveta: movement.gaveta }) };
    const posting: Posting = {
      ...pick(movement, movementFacts),
      aReceber: movement.aReceber,
      encargos: -Number(movement.encargos ?? 0),
      descricao: `Estorno: ${descricao}`.slice(0, 200),
      account: movement.caixa,
      amount: -toCents(movement.valor),
      source: (movement.source ?? "") as MovementSource,
      sourceId: movement.sourceId ?? "",
      key: `${movement.sourceKey}:estorno`,
      ...(turnoId !== undefined || hadExplained ? given : closing ? {} : placeBack(context, movement)),
      reversesId: id,
      reverseReason: reason,
      competence,
      createdAt,
    };
    const counter = enter(context, posting, closing && { closing, earlier: [] });
    records.update(id, { ...movement, reversedById: counter.id, reverseReason: reason });
    const fee = findMovement(context, FEE, movement.sourceKey ?? "");
    if (fee) reverseMovement(context, fee.id!, reason, { turnoId: "", competence, createdAt });
    if (!isRefunded) reopenLines(context, movement);
    return counter;
  });
}

/** Moves a document's movements to its new account of the chart or cost centre. */
export function placeMovements(
  context: Context,
  { source, sourceId }: { source: MovementSource; sourceId: string },
  places: Places,
): void {
  const records = context.records(MovimentoCaixaSchema);
  for (const movement of records.list({ match: { source, sourceId } })) {
    const isIncome = Number(movement.valor) > 0 !== Boolean(movement.reversesId);
    records.update(movement.id!, { ...movement, ...placesOf(places, usualPlaces(context, isIncome)) });
  }
}

/** The money of a document goes by its customer's name, also after he was corrected. */
export function nameMovements(
  context: Context,
  { source, sourceId }: { source: MovementSource; sourceId: string },
  person: Pick<MovimentoCaixaJson, "pessoaId" | "pessoaNome">,
): void {
  const records = context.records(MovimentoCaixaSchema);
  for (const movement of records.list({ match: { source, sourceId } }))
    records.update(movement.id!, { ...movement, ...person });
}

export interface Transfer {
  from: string;
  to: string;
  /** The amounts by payment type; `turnoId` and `gaveta` apply to a single one. */
  items: readonly { tipoPagamento?: string; amount: Cents; turnoId?: string; gaveta?: string }[];
  source: MovementSource;
  sourceId: string;
  /** Key of the transfer, if its source has several. */
  key?: string;
  descricao?: string;
  obs?: string;
  createdAt?: string;
  /** The turn for the till's side; "": none. */
  turnoId?: string;
  /** The drawer for the till's side, if its turn does not tell. */
  gaveta?: string;
}

/** Transfers money between accounts, in one transaction; answers both movements. */
export function transferMoney(
  context: Context,
  { from, to, items, source, sourceId, key = sourceId, descricao, obs, createdAt, turnoId, gaveta }: Transfer,
): MovimentoCaixaJson[] {
  const [origin, target] = [accountOf(context, from), accountOf(context, to)];
  // Cash of a drawer can stand in another account than that of sales.
  const till = target.nome === SALES_ACCOUNT ? target : origin.nome === SALES_ACCOUNT || gaveta ? origin : undefined;
  if (origin.id === target.id) throw invalid("Escolha duas contas diferentes.", "caixaDestinoId");
  if (!isSameCurrency(origin.tipoMoeda, target.tipoMoeda)) {
    throw invalid(`As contas "${origin.nome}" e "${target.nome}" são de moedas diferentes.`, "caixaDestinoId");
  }
  const filled = items.filter(({ amount }) => amount !== 0);
  if (!filled.length || filled.some(({ amount }) => amount < 0))
    throw invalid("Informe um valor maior que zero.", "valor");
  const side = (
    account: CaixaJson,
    { tipoPagamento, amount, turnoId: ownTurn = turnoId, gaveta: ownDrawer = gaveta }: Transfer["items"][number],
    index: number,
    text: string,
  ) =>
    postMovement(context, {
      account: account.id,
      amount,
      tipoPagamento,
      source,
      sourceId,
      obs,
      createdAt,
      ...(account === till ? { turnoId: ownTurn, gaveta: ownDrawer } : { turnoId: "" }),
      key: `${key}:${index}:${amount < 0 ? "saida" : "entrada"}`,
      descricao: descricao || text,
    });
  return context.transaction(() =>
    filled.flatMap((item, index) => [
      side(origin, { ...item, amount: -item.amount }, index, `Transferência para ${target.nome}`),
      side(target, item, index, `Transferência de ${origin.nome}`),
    ]),
  );
}
