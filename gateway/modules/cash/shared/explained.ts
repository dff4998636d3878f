/** What an acceptance books to make the books match the count, and how later movements that explain its difference take that back. */
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { fromCents, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { differencesInMoney, isLeftToBank, typeOfModality } from "../../../../src/modules/cash/shared/counting.ts";
import type { Context } from "../../../core/context.ts";
import { pick } from "../../../core/pick.ts";
import { newId } from "../../../core/records.ts";
import { accountOf } from "./accounts.ts";
import { book, findMovement } from "./booking.ts";
import { closings } from "./drawer.ts";
import { kindOf, openDifference, without, type Difference } from "./fit.ts";
import { TILL_SURPLUS } from "./standardChart.ts";
import { accountCalled, placesOf, usualPlaces } from "./usualPlaces.ts";

/** Marks what takes back a correction, in its key. */
export const EXPLAINED = "explicado";

/** Payment type for missing cash that nobody has booked as a loss. */
export const UNBOOKED = "OUTROS";

/**
 * The corrections that make the books match the count. Money typed as another payment type only changes its type; `rest` is
 * what is missing or surplus then.
 */
export function correctionsOf(difference: Difference): { modalidade: string; changed: Cents; rest: Cents }[] {
  const differences = differencesInMoney(
    [...difference].map(([modalidade, cents]) => ({ modalidade, diferenca: fromCents(cents) })),
  );
  const sumOf = (sign: 1 | -1) => differences.reduce((total, { amount }) => total + Math.max(0, sign * amount), 0);
  const open = new Map([1, -1].map((sign) => [sign, Math.min(sumOf(1), sumOf(-1))]));
  return differences.flatMap(({ modalidade, amount }) => {
    const sign = Math.sign(amount);
    if (!sign) return [];
    const changed = Math.min(open.get(sign)!, Math.abs(amount));
    open.set(sign, open.get(sign)! - changed);
    return { modalidade, changed: sign * changed, rest: amount - sign * changed };
  });
}

/** What is too much or too little of cash, without what was typed as another kind. */
export const cashRest = (difference: Difference): Cents =>
  correctionsOf(difference).find(({ modalidade }) => modalidade === "DINHEIRO")?.rest ?? 0;

/** What a count has found too much or too little of cash, whether or not it was explained since. */
export const cashFound = ({ apuracoes }: FechamentoCaixaJson): Cents => cashRest(openDifference({ apuracoes }));

/** Marks corrections for money that was rung up as one payment type and counted as another. */
export const OTHER_KIND = "forma";

export const isOtherKind = ({ sourceKey }: MovimentoCaixaJson): boolean =>
  Boolean(sourceKey?.includes(`:${OTHER_KIND}`));

/** Movements with which the acceptance of a closing has made the books match the count, as far as they are not taken back. */
const corrections = (context: Context, { id }: FechamentoCaixaJson): MovimentoCaixaJson[] =>
  context
    .records(MovimentoCaixaSchema)
    .list({ match: { source: "ACERTO", sourceId: id }, orderBy: [{ fieldName: "code" }] });

/** Takes back what an acceptance has corrected in one kind, at the accounts of the chart at which it stands. */
function takeBack(
  context: Context,
  closing: FechamentoCaixaJson,
  { id, competence, descricao, reversesId }: MovimentoCaixaJson,
  tipoPagamento: string,
  change: Cents,
  createdAt?: string,
): Cents {
  const placeOf = ({ planoContaId = "", centroCustoId = "", caixa = "" }: MovimentoCaixaJson) =>
    `${planoContaId} ${centroCustoId} ${caixa}`;
  let left = Math.abs(change);
  const all = corrections(context, closing).filter((one) => one.tipoPagamento === tipoPagamento);
  // A bill was taken for a loss, and for no money that was typed as another kind.
  if (change < 0 && !reversesId) all.sort((one, other) => Number(isOtherKind(one)) - Number(isOtherKind(other)));
  for (const own of Map.groupBy(all, placeOf).values()) {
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

const missingCash = (difference: Difference): Cents => Math.max(0, -cashRest(difference));

function correctAgain(
  context: Context,
  closing: FechamentoCaixaJson,
  { id, caixa, gaveta = "", competence }: MovimentoCaixaJson,
  tipoPagamento: string,
  amount: Cents,
): void {
  if (!amount) return;
  const isLoss = amount < 0 && toCents(closing.faltaLancada) > 0;
  const isCash = tipoPagamento !== UNBOOKED;
  const posting = {
    ...(!isLoss && placesOf(accountCalled(context, TILL_SURPLUS), usualPlaces(context, true))),
    tipoPagamento,
    amount,
    source: "ACERTO",
    sourceId: closing.id!,
    key: `${id}:${EXPLAINED}:${newId()}`,
    competence,
    descricao: `${amount < 0 === isCash ? "Falta" : "Sobra"} no fechamento de caixa nº ${closing.numero} (${closing.operadorNome})`,
  } as const;
  book(context, accountOf(context, isCash ? caixa : undefined), posting, { turnoId: "", gaveta: isCash ? gaveta : "" });
}

/** What a count has lacked beside cash, and nobody has booked as a loss: there is no correction of it to take back. */
function unbookedOf(context: Context, { id }: FechamentoCaixaJson, difference: Difference, modalidade: string): Cents {
  if (modalidade === "DINHEIRO" || findMovement(context, "ACERTO", `${id}:${modalidade}`)) return 0;
  const own = correctionsOf(difference).find((one) => one.modalidade === modalidade);
  return Math.max(0, -(own?.rest ?? 0));
}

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
  const before = openDifference(closing);
  const booked = change < 0 ? Math.min(0, change + unbookedOf(context, closing, before, modalidade)) : change;
  const left =
    change - Math.sign(change) * takeBack(context, closing, movement, typeOfModality(modalidade), booked, at);
  const missing = missingCash(without(before, [movement])) - missingCash(before);
  // What the drawer had been opened with was taken for Pix that nobody has counted.
  const uncounted = movement.source === "ABERTURA" && change > 0 && closing.apuracoes?.find(isLeftToBank)?.modalidade;
  if (uncounted) takeBack(context, closing, movement, typeOfModality(uncounted), -change, at);
  // The drawer holds what was counted: what another mistake had hidden is found or missing now.
  if (modalidade === "DINHEIRO") correctAgain(context, closing, movement, "DINHEIRO", -left);
  if (!toCents(closing.faltaLancada)) correctAgain(context, closing, movement, UNBOOKED, missing);
  const { id: movimentoCaixaId, descricao, valor } = movement;
  const explicacoes = [...(closing.explicacoes ?? []), { modalidade, valor, descricao, movimentoCaixaId }];
  closings(context).update(closing.id!, { ...closings(context).get(closing.id!), explicacoes });
}

/** The closing of which the movement has explained a difference. */
export const explainedBy = (context: Context, { id }: MovimentoCaixaJson): FechamentoCaixaJson | undefined =>
  closings(context).first({
    conditions: [{ fieldName: "explicacoes[*].movimentoCaixaId", operator: "EQUALS", value: id }],
  });

/** If the movement had explained a difference, that is open again now that it is taken back. Answers whether it had. */
export function forgetExplanation(context: Context, movement: MovimentoCaixaJson): boolean {
  const closing = explainedBy(context, movement);
  if (!closing) return false;
  const { id = "" } = movement;
  const isAboutIt = ({ sourceKey = "" }: MovimentoCaixaJson) => sourceKey.includes(`${id}:${EXPLAINED}`);
  for (const correction of corrections(context, closing).filter(isAboutIt)) {
    const posting = {
      ...pick(correction, ["planoContaId", "planoContaNome", "centroCustoId", "centroCustoNome", "tipoPagamento"]),
      amount: -toCents(correction.valor),
      source: "ACERTO",
      sourceId: closing.id!,
      key: `${correction.id}:${EXPLAINED}`,
      descricao: `Diferença do fechamento nº ${closing.numero} que está em aberto de novo`,
    } as const;
    book(context, accountOf(context, correction.caixa), posting, { turnoId: "", gaveta: correction.gaveta ?? "" });
  }
  const explicacoes = closing.explicacoes!.filter(({ movimentoCaixaId }) => movimentoCaixaId !== id);
  closings(context).update(closing.id!, { ...closing, explicacoes });
  return true;
}
