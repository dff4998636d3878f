/** The counted money of a turn, compared with the books as they are now. */
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import type {
  ApuracaoJson,
  DinheiroEstrangeiroJson,
  EntradaDeOutroJson,
  ExplicacaoJson,
  FechamentoCaixaJson,
  FechamentoCaixaRapidoRequestJson,
  SangriaJson,
  TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isForeign } from "../../../../src/core/money/currencies.ts";
import { addCents, fromCents, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { compareCounted, countedKinds, typeOfModality } from "../../../../src/modules/cash/shared/counting.ts";
import { paymentTypeFacts } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { pick } from "../../../core/pick.ts";
import { newId } from "../../../core/records.ts";
import { accountOf } from "./accounts.ts";
import { during } from "./balances.ts";
import { book } from "./booking.ts";
import { carry, closings, lastCount, looseCash, SOME_DRAWER } from "./drawer.ts";
import { cashIn, drawerOf, SHARED_DRAWER, totalsOf, turnIds, turns } from "./turns.ts";

/** The closing with its lines and their totals. */
export const withLines = (closing: FechamentoCaixaJson, apuracoes: ApuracaoJson[]): FechamentoCaixaJson => ({
  ...closing,
  apuracoes,
  apurado: sum(apuracoes.map(({ apurado }) => apurado)),
  informado: sum(apuracoes.map(({ informado }) => informado)),
  diferenca: sum(apuracoes.map(({ diferenca }) => diferenca)),
});

/** The closing that counted a turn, unless it was rejected: then that of the turn which is counted with it. */
export function closingOf(context: Context, turnoId: string): FechamentoCaixaJson | undefined {
  const counting = (id: string) =>
    closings(context).first({ match: { turnoId: id, situacao: ["PENDENTE", "ACEITO"] } });
  const own = counting(turnoId);
  if (own) return own;
  const again = turns(context).first({ conditions: [{ fieldName: "inclui", value: turnoId }] });
  return again && counting(again.id!);
}

/** Of so many sums nobody can say any more which one is meant. */
const MOST_SUMS = 10_000;

/** Payments that together are exactly this amount. */
function exactly(candidates: readonly MovimentoCaixaJson[], amount: Cents): MovimentoCaixaJson[] | undefined {
  if (amount < 0) return undefined;
  /** The last payment of each sum. */
  const lasts = new Map<Cents, MovimentoCaixaJson | undefined>([[0, undefined]]);
  for (const movement of candidates) {
    if (lasts.has(amount) || lasts.size > MOST_SUMS) break;
    for (const sum of [...lasts.keys()]) {
      const next = sum - toCents(movement.valor);
      if (next <= amount && !lasts.has(next)) lasts.set(next, movement);
    }
  }
  const found: MovimentoCaixaJson[] = [];
  for (let left = amount; left > 0; left += toCents(found[0]!.valor)) {
    const last = lasts.get(left);
    if (!last) return undefined;
    found.unshift(last);
  }
  return found;
}

/** Payments whose drawer nobody knows, and which this count may lack: first those that are exactly what is missing, else the oldest that fit. */
function paidFromHere(candidates: readonly MovimentoCaixaJson[], missing: Cents): MovimentoCaixaJson[] {
  const exact = exactly(candidates, missing);
  if (exact) return exact;
  let left = missing;
  return candidates.filter(({ valor }) => {
    const fits = -toCents(valor) <= left;
    if (fits) left += toCents(valor);
    return fits;
  });
}

/** What left the drawer of a turn: whoever accepts its closing compares it with what he was handed. */
function withdrawalsOf(context: Context, turnoId: string[]): SangriaJson[] {
  const movements = context.records(MovimentoCaixaSchema);
  const source = "SANGRIA";
  return movements
    .list({ match: { turnoId, source }, orderBy: [{ fieldName: "code" }] })
    .filter(({ valor, reversedById }) => toCents(valor) < 0 && !reversedById)
    .map(({ id, sourceId, createdAt: em, valor, descricao, userName }) => ({
      em,
      userName,
      valor: -Number(valor),
      contaNome: movements.list({ match: { source, sourceId } }).find((other) => other.id !== id)?.caixaNome,
      descricao,
    }));
}

/** What others say they have put into the drawer: who counts it may miss their cash, and has to know whom to ask. */
function receivedByOthers(context: Context, turnoId: string[], operatorId = ""): EntradaDeOutroJson[] {
  const match = { turnoId, tipoPagamento: "DINHEIRO", source: ["PEDIDO", "TITULO"] };
  const byUser = Map.groupBy(context.records(MovimentoCaixaSchema).list({ match }), ({ userId = "" }) => userId);
  return [...byUser].flatMap(([userId, movements]) => {
    const valor = sum(movements.map((movement) => movement.valor));
    return userId && userId !== operatorId && valor > 0 ? { userName: movements[0].userName, valor } : [];
  });
}

/** Cash in other currencies, which is counted in no drawer: whoever accepts the closing asks for it. */
function foreignCash(context: Context, turn: TurnoCaixaJson, until: string): DinheiroEstrangeiroJson[] {
  const accounts = context.records(CaixaSchema).list();
  return accounts
    .filter(({ tipoMoeda }) => isForeign(tipoMoeda))
    .flatMap(({ id = "", nome, tipoMoeda }) => {
      const valor = context.records(MovimentoCaixaSchema).sum("valor", {
        match: {
          caixa: id,
          tipoPagamento: "DINHEIRO",
          source: ["PEDIDO", "TITULO", "DEVOLUCAO"],
          ...(turn.operadorId && { userId: turn.operadorId }),
        },
        conditions: during(["GTE", turn.inicio!], ["LTE", until]),
      });
      return toCents(valor) ? [{ contaNome: nome, moeda: tipoMoeda, valor }] : [];
    });
}

const payments = ["PEDIDO", "TITULO", "DEVOLUCAO", "MANUAL", "EXTRATO", "TRANSFERENCIA", "SANGRIA"];

/**
 * Lets the count decide what the books can't know: whether cash that an opening had not found was there after all, and what
 * others have paid from this drawer. It decides anew each time.
 */
function learnFromCount(context: Context, closing: FechamentoCaixaJson, counted: Cents): FechamentoCaixaJson {
  const turn = turns(context).get(closing.turnoId!);
  const [gaveta, turnoId] = [drawerOf(turn), turn.id!];
  const movements = context.records(MovimentoCaixaSchema);
  for (const { movimentoCaixaId = "", achada } of closing.saidasDeOutros ?? [])
    if (achada)
      movements.update(movimentoCaixaId, { ...movements.get(movimentoCaixaId), gaveta: SOME_DRAWER, turnoId: "" });

  const lacked = toCents(turn.faltouNaAbertura);
  const before = lacked - toCents(closing.faltouNaAbertura);
  const surplus = counted - cashIn(context, turn) + before;
  const found = Math.max(0, Math.min(surplus, lacked, before + looseCash(context)));
  carry(
    context,
    found - before,
    { gaveta: "", turnoId: "" },
    { gaveta, turnoId },
    { sourceId: turnoId, descricao: "Dinheiro que a abertura não tinha encontrado" },
  );

  const since = lastCount(context, gaveta, closing.id)?.dataHoraFinal ?? turn.inicio!;
  const period = during(["GT", since], ["LTE", closing.dataHoraFinal!]);
  const isPaid = ({ valor, reversedById }: MovimentoCaixaJson) => toCents(valor) < 0 && !reversedById;
  const unclear = movements.list({
    match: { gaveta: SOME_DRAWER },
    conditions: period,
    orderBy: [{ fieldName: "code" }],
  });
  const fromHere = surplus < 0 ? paidFromHere(unclear.filter(isPaid), -surplus) : [];
  for (const movement of fromHere) movements.update(movement.id!, { ...movement, gaveta, turnoId });
  const byOthers =
    gaveta === SHARED_DRAWER
      ? []
      : movements
          .list({ match: { gaveta, source: payments }, conditions: period, orderBy: [{ fieldName: "code" }] })
          .filter((movement) => isPaid(movement) && movement.userId !== gaveta);
  return {
    ...closing,
    faltouNaAbertura: fromCents(lacked - found),
    sangrias: withdrawalsOf(context, turnIds(turn)),
    entradasDeOutros: receivedByOthers(context, turnIds(turn), closing.operadorId),
    estrangeiro: foreignCash(context, turn, closing.dataHoraFinal!),
    saidasDeOutros: [...new Map([...fromHere, ...byOthers].map((movement) => [movement.id, movement])).values()].map(
      ({ id, userName, valor, descricao }) => ({
        movimentoCaixaId: id,
        userName,
        valor: -Number(valor),
        descricao,
        achada: fromHere.some((movement) => movement.id === id),
      }),
    ),
  };
}

/**
 * What the turn has of each type. Slips of Pix and cards whose money went back may still be there: nobody has taken them out,
 * or an earlier closing had counted them. The count tells. As a surplus they would stand for cash that is missing.
 */
function slipsOf(
  context: Context,
  turn: TurnoCaixaJson,
  counted: FechamentoCaixaRapidoRequestJson,
): { totals: Map<string, Cents>; voltaram: ExplicacaoJson[] } {
  const totals = totalsOf(context, turn);
  const voltaram: ExplicacaoJson[] = [];
  const movements = context.records(MovimentoCaixaSchema);
  const turnoId = turnIds(turn);
  const conditions = [{ fieldName: "valor", operator: "LT", value: "0" } as const];
  const wentBack = movements
    .list({ match: { turnoId, source: ["PEDIDO", "TITULO", "DEVOLUCAO"] }, conditions })
    .filter(({ reversesId, source }) => reversesId || source === "DEVOLUCAO");
  const isOfOther = (paid = "") => Boolean(paid) && !turnoId.includes(movements.get(paid).turnoId ?? "");
  /** By sale, what went back of payments that others had counted. */
  const correctedIn = (own: readonly MovimentoCaixaJson[]) => [
    ...Map.groupBy(
      own.filter(({ reversesId }) => isOfOther(reversesId)),
      ({ source, sourceId }) => `${source} ${sourceId}`,
    ).values(),
  ];
  const enteredAgain = ([{ source, sourceId }]: readonly MovimentoCaixaJson[], modalidade: string) =>
    movements
      .list({ match: { turnoId, source, sourceId } })
      .filter((one) => toCents(one.valor) > 0 && !one.reversedById && kindOf(one.tipoPagamento) === modalidade);
  /** Whoever corrects an earlier payment receives nothing anew: what is entered again goes off what went back. */
  const ofOthers = (own: readonly MovimentoCaixaJson[], modalidade: string): MovimentoCaixaJson[] =>
    correctedIn(own).map((back) => ({
      ...back[0],
      valor: Math.min(0, sum([...back, ...enteredAgain(back, modalidade)].map(({ valor }) => valor))),
    }));
  /**
   * What is entered as this kind in place of another one, such as a Pix that had been typed as a card, as money that goes off the books. What
   * a customer owes now has a slip, which has to be there.
   */
  const insteadOfOthers = (modalidade: string): MovimentoCaixaJson[] =>
    correctedIn(
      modalidade === "DUPLICATA"
        ? []
        : wentBack.filter(({ tipoPagamento }) => !["DINHEIRO", modalidade].includes(kindOf(tipoPagamento))),
    ).flatMap((back) => {
      const again = enteredAgain(back, modalidade);
      const most = -sum(back.map(({ valor }) => valor));
      return again.length ? { ...again[0], valor: -Math.min(most, sum(again.map(({ valor }) => valor))) } : [];
    });
  const inBooks = (modalidade: string) =>
    [...totals].reduce((cents, [type, amount]) => cents + (kindOf(type) === modalidade ? amount : 0), 0);
  const lackedBeside = (kind: string) =>
    addCents(
      countedKinds.map(({ field, modalidade }) =>
        modalidade === kind ? 0 : Math.max(0, inBooks(modalidade) - toCents(counted[field])),
      ),
    );
  for (const { field, modalidade } of countedKinds) {
    if (modalidade === "DINHEIRO") continue;
    const isOfKind = (type?: string) => kindOf(type) === modalidade;
    const own = wentBack.filter(({ tipoPagamento }) => isOfKind(tipoPagamento));
    const more = toCents(counted[field]) - inBooks(modalidade);
    // What was typed as another kind is beside them, and missing there. If nothing fits, others have counted those of their turns.
    const former = exactly(own, more) ?? exactly(own, more - lackedBeside(modalidade)) ?? ofOthers(own, modalidade);
    for (const { id, tipoPagamento = "", valor, descricao } of former.filter((one) => toCents(one.valor))) {
      totals.set(tipoPagamento, totals.get(tipoPagamento)! - toCents(valor));
      voltaram.push({ modalidade, valor: -Number(valor), descricao, movimentoCaixaId: id });
    }
    const missing = inBooks(modalidade) - toCents(counted[field]);
    if (missing > 0)
      for (const { tipoPagamento = "", valor } of paidFromHere(insteadOfOthers(modalidade), missing))
        totals.set(tipoPagamento, totals.get(tipoPagamento)! + toCents(valor));
  }
  return { totals, voltaram };
}

/** Compares what was counted, at first or until now, with the books as they are. */
export function compare(
  context: Context,
  closing: FechamentoCaixaJson,
  counted = countedOf(closing),
): FechamentoCaixaJson {
  const learned = learnFromCount(context, closing, toCents(counted.dinheiro));
  const { totals, voltaram } = slipsOf(context, turns(context).get(closing.turnoId!), counted);
  return withLines({ ...learned, voltaram }, compareCounted(totals, counted));
}

function countedOf({ apuracoes }: FechamentoCaixaJson): FechamentoCaixaRapidoRequestJson {
  const counted: FechamentoCaixaRapidoRequestJson = {};
  for (const { field, modalidade } of countedKinds)
    counted[field] = apuracoes?.find((entry) => entry.modalidade === modalidade)?.informado;
  return counted;
}

/** Compares a pending closing anew, after its turn has changed. */
export function recount(context: Context, turnoId: string): void {
  const closing = turnoId ? closingOf(context, turnoId) : undefined;
  if (closing?.situacao === "PENDENTE") closings(context).update(closing.id!, compare(context, closing));
}

const kindOf = (type?: string): string => paymentTypeFacts(type || "DINHEIRO").countedAs || type!;

/** What a count has found of one kind beyond the books, without what was explained since. */
export const unexplained = ({ apuracoes = [], explicacoes = [] }: FechamentoCaixaJson, modalidade: string): Cents =>
  toCents(apuracoes.find((entry) => entry.modalidade === modalidade)?.diferenca) -
  toCents(sum(explicacoes.filter((one) => one.modalidade === modalidade).map(({ valor }) => valor)));

/** Each day some coins are missing or too much. */
export const COINS = 200;

export interface Change {
  /** Money that was typed as no other kind: of a sale that was called off, or of a bill. */
  isOwnKind?: boolean;
  /** It happened before the count, and is entered only now. */
  isOfThen?: boolean;
}

/** As which other kinds the till's count of the day has found just this much that it had lacked of a sale's kind. */
export function foundAs(
  counts: readonly FechamentoCaixaJson[],
  { type = "", amount, soldAt = "" }: { type?: string; amount: Cents; soldAt?: string },
): string[] {
  const sold = Date.parse(soldAt);
  return counts.flatMap((closing) => {
    const after = Date.parse(closing.dataHoraFinal!) - sold;
    if (after < 0 || after > 86_400_000 || unexplained(closing, type) !== -amount) return [];
    const kinds = (closing.apuracoes ?? []).map(({ modalidade = "" }) => modalidade);
    return kinds.filter((kind) => unexplained(closing, kind) >= amount);
  });
}

/**
 * The closing whose count has seen this change already: it lacked what now goes, or had more of what now comes. After the
 * acceptance it must be the whole difference, unless it is of then, or money that was typed as another kind.
 */
export function seenBy(
  context: Context,
  turnoId: string,
  type: string | undefined,
  change: Cents,
  { isOwnKind = false, isOfThen = false }: Change = {},
): FechamentoCaixaJson | undefined {
  const closing = turnoId ? closingOf(context, turnoId) : undefined;
  if (!closing) return undefined;
  const [kind, sign, amount] = [kindOf(type), Math.sign(change), Math.abs(change)];
  const open = sign * unexplained(closing, kind);
  const across = (closing.apuracoes ?? [])
    .filter(({ modalidade }) => modalidade !== kind)
    .reduce((total, { diferenca }) => total + Math.max(0, -sign * toCents(diferenca)), 0);
  const isSeen =
    open === amount ||
    (closing.situacao === "PENDENTE" && open - (isOwnKind ? across : 0) >= amount) ||
    (isOfThen && open > across && open - across + COINS >= amount) ||
    (!isOwnKind && open >= amount && across >= amount);
  return isSeen ? closing : undefined;
}

/**
 * The closing that has lacked this money of a document in one kind, and had too much of the kind in which it is entered now, even if
 * another mistake of that day hides a part. `undoneBy`: what took the first payment back.
 */
export function foundAsOther(
  context: Context,
  turnoId: string,
  undoneBy: string,
  type: string | undefined,
  change: Cents,
): FechamentoCaixaJson | undefined {
  const closing = turnoId ? closingOf(context, turnoId) : undefined;
  const hadLacked = closing?.explicacoes?.some(({ movimentoCaixaId }) => movimentoCaixaId === undoneBy);
  return hadLacked && Math.sign(change) * unexplained(closing!, kindOf(type)) > 0 ? closing : undefined;
}

/** Movements with which the acceptance of a closing has made the books match the count, as far as they are not taken back. */
const corrections = (context: Context, { id }: FechamentoCaixaJson, tipoPagamento: string): MovimentoCaixaJson[] =>
  context
    .records(MovimentoCaixaSchema)
    .list({ match: { source: "ACERTO", sourceId: id, tipoPagamento }, orderBy: [{ fieldName: "code" }] });

/** Takes back what an acceptance has corrected in one kind, at the accounts of the chart at which it stands. */
function takeBack(
  context: Context,
  closing: FechamentoCaixaJson,
  { id, competence, descricao }: MovimentoCaixaJson,
  tipoPagamento: string,
  change: Cents,
  createdAt?: string,
): Cents {
  const placeOf = ({ planoContaId = "", centroCustoId = "", caixa = "" }: MovimentoCaixaJson) =>
    `${planoContaId} ${centroCustoId} ${caixa}`;
  let left = Math.abs(change);
  for (const own of Map.groupBy(corrections(context, closing, tipoPagamento), placeOf).values()) {
    const booked = Math.sign(change) * toCents(sum(own.map(({ valor }) => valor)));
    const part = Math.min(left, booked);
    if (part <= 0) continue;
    left -= part;
    const account = accountOf(context, own[0].caixa);
    const posting = {
      ...pick(own[0], ["planoContaId", "planoContaNome", "centroCustoId", "centroCustoNome", "tipoPagamento"]),
      amount: -Math.sign(change) * part,
      source: "ACERTO",
      sourceId: closing.id!,
      key: `${id}:${EXPLAINED}:${newId()}`,
      competence,
      createdAt,
      descricao: `Diferença do fechamento nº ${closing.numero} que se explica: ${descricao}`.slice(0, 200),
    } as const;
    book(context, account, posting, { turnoId: "", gaveta: own[0].gaveta ?? "" });
  }
  return Math.abs(change) - left;
}

/** Marks what takes back a correction, in its key. */
export const EXPLAINED = "explicado";

/** Payment type for missing cash that nobody has booked as a loss. */
export const UNEXPLAINED = "OUTROS";

/**
 * A movement explains a difference of an accepted closing: the correction of that money is taken back, or it would count twice. `at`: when it had
 * been there all the time, if not now.
 */
export function explain(
  context: Context,
  closing: FechamentoCaixaJson,
  movement: MovimentoCaixaJson,
  at?: string,
): void {
  const [modalidade, change] = [kindOf(movement.tipoPagamento), toCents(movement.valor)];
  const taken = takeBack(context, closing, movement, typeOfModality(modalidade), change, at);
  if (modalidade === "DINHEIRO" && change < 0) {
    // What other kinds had too much explains the missing cash first.
    const across = countedKinds
      .filter((kind) => kind.modalidade !== modalidade)
      .flatMap(({ type }) => corrections(context, closing, type))
      .reduce((total, { valor }) => total + toCents(valor), 0);
    takeBack(context, closing, movement, UNEXPLAINED, Math.max(0, taken - Math.max(0, across)));
  }
  const open = Math.abs(unexplained(closing, modalidade));
  const valor = fromCents(Math.sign(change) * Math.min(open, Math.abs(change)));
  const { id: movimentoCaixaId, descricao } = movement;
  const explicacoes = [...(closing.explicacoes ?? []), { modalidade, valor, descricao, movimentoCaixaId }];
  closings(context).update(closing.id!, { ...closings(context).get(closing.id!), explicacoes });
}

/** If the movement had explained a difference, that is open again now that it is taken back. Answers whether it had. */
export function forgetExplanation(context: Context, { id = "" }: MovimentoCaixaJson): boolean {
  const closing = closings(context).first({
    conditions: [{ fieldName: "explicacoes[*].movimentoCaixaId", operator: "EQUALS", value: id }],
  });
  if (!closing) return false;
  const kinds = new Set([...countedKinds.map(({ type }) => type), UNEXPLAINED]);
  const movements = [...kinds].flatMap((type) => corrections(context, closing, type));
  for (const movement of movements.filter(({ sourceKey = "" }) => sourceKey.includes(`${id}:${EXPLAINED}`))) {
    const posting = {
      ...pick(movement, ["planoContaId", "planoContaNome", "centroCustoId", "centroCustoNome", "tipoPagamento"]),
      amount: -toCents(movement.valor),
      source: "ACERTO",
      sourceId: closing.id!,
      key: `${movement.id}:${EXPLAINED}`,
      descricao: `Diferença do fechamento nº ${closing.numero} que está em aberto de novo`,
    } as const;
    book(context, accountOf(context, movement.caixa), posting, { turnoId: "", gaveta: movement.gaveta ?? "" });
  }
  const explicacoes = closing.explicacoes!.filter(({ movimentoCaixaId }) => movimentoCaixaId !== id);
  closings(context).update(closing.id!, { ...closing, explicacoes });
  return true;
}
