/** Matches bank lines with movements, or with the title that one of them pays. */
import type { ConciliarItemJson, ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { isSameCurrency } from "../../../../src/core/money/currencies.ts";
import { dayOf, dayText } from "../../../../src/core/money/days.ts";
import { fromCents, sum, toCents } from "../../../../src/core/money/money.ts";
import { isCard } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import { isOperators } from "../../../../src/modules/titles/shared/titleSources.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { debtOn } from "../../titles/shared/debt.ts";
import { bookPayment, cancelPayment, methodOf, titles } from "../../titles/shared/titles.ts";
import { accountOf } from "../shared/accounts.ts";
import { forgetExplanation } from "../shared/explained.ts";
import { FEE, isStanding, reverseMovement } from "../shared/movements.ts";
import { trustBank, turnsOfPix } from "../shared/shownByBank.ts";
import { lines, linesOf, movementsOfLine, paidOn, withoutLines } from "../shared/statementLines.ts";
import { mayStand } from "./counterparts.ts";
import { takeBackFormer } from "./takingBack.ts";

export const nameOf = ({ descricao, data }: ExtratoLancamentoJson) => `${descricao} (${dayText(dayOf(data!))})`;

interface Pair {
  item: ConciliarItemJson;
  line: ExtratoLancamentoJson;
  /** The line's movements. */
  ids: string[];
}

/** Matches lines with movements, or one with a title that it pays. All of them together, or none. */
export function match(context: Context, ...items: ConciliarItemJson[]): void {
  context.transaction(() => {
    const pairs = items.map((item) => pairOf(context, item));
    const all = new Set(pairs.flatMap(({ ids }) => ids));
    keepFees(context, all);
    for (const own of Map.groupBy(pairs, ({ ids }) => ids.toSorted().join()).values()) join(context, own, all);
    const movements = [...all].map((id) => context.records(MovimentoCaixaSchema).get(id));
    // Money that has left the bank again had been there, whatever a count had lacked.
    const givenBack = movements.filter(({ reversesId }) => reversesId);
    for (const movement of givenBack) forgetExplanation(context, movement);
    const received = givenBack.map(({ reversesId = "" }) => context.records(MovimentoCaixaSchema).get(reversesId));
    for (const turnoId of turnsOfPix([...movements, ...received])) trustBank(context, turnoId);
  });
}

/** Who comes later reads what somebody else has said of the line. */
export function demandOpen({ situacao, contrapartida }: ExtratoLancamentoJson): void {
  if (situacao === "CONCILIADO")
    throw invalid(`A linha já está conciliada${contrapartida ? ` com "${contrapartida}"` : ""}.`);
  if (situacao !== "PENDENTE") throw invalid("A linha está entre os ignorados.");
}

/** A line with its movements, of which the payment of its title may be booked now. */
function pairOf(context: Context, item: ConciliarItemJson): Pair {
  const line = lines(context).get(item.lancamentoId ?? "");
  demandOpen(line);
  const { contaId = "", formaPagamentoId } = item;
  const ids = movementsOfLine(item);
  if (!ids.length && !contaId) throw invalid("Escolha o movimento ou a conta que corresponde à linha.");
  takeBackFormer(context, line, item);
  return { item, line, ids: ids.length ? ids : [payTitle(context, line, contaId, formaPagamentoId)] };
}

/** Joins lines with the movements that they share; `all` are those that are matched at once. */
function join(context: Context, pairs: readonly Pair[], all: ReadonlySet<string>): void {
  // In one order for all lines, by whose first one they are found.
  const { ids } = pairs[0]!;
  const movements = ids.map((id) => context.records(MovimentoCaixaSchema).get(id));
  // Of a transfer for several receipts, some may have been given back since.
  const hasCome = movements.some(isStanding);
  for (const movement of movements) demandMatchable(context, movement, pairs[0]!.line, hasCome ? undefined : all);
  // Asked for all at once: a payout of cards may have hundreds.
  const open = new Set(withoutLines(context, movements));
  const [other] = movements.filter((movement) => !open.has(movement)).flatMap((one) => linesOf(context, one));
  if (other) throw invalid(`O movimento já corresponde a outra linha: ${nameOf(other)}.`);
  demandEqual(
    pairs.map(({ line }) => line),
    movements,
  );
  const contrapartida = movements
    .map(({ descricao }) => descricao)
    .join("; ")
    .slice(0, 400);
  for (const { item, line } of pairs)
    lines(context).update(line.id!, {
      ...line,
      situacao: "CONCILIADO",
      movimentoCaixaId: ids[0],
      movimentoCaixaIds: ids,
      contaId: item.contaId,
      contrapartida,
      observacao: item.observacao,
    });
}

function demandEqual(own: readonly ExtratoLancamentoJson[], movements: readonly MovimentoCaixaJson[]): void {
  const [there, here] = [own, movements].map((side) => toCents(sum(side.map(({ valor }) => valor))));
  if (there === here) return;
  throw invalid(
    own.length + movements.length > 2
      ? `As linhas somam ${formataDinheiro(fromCents(there!))}, e os movimentos ${formataDinheiro(fromCents(here!))}: concilie juntos os que se correspondem.`
      : "O movimento tem outro valor.",
  );
}

/** The bank has kept the fee of a payment that went back: then it is owed again. */
function keepFees(context: Context, matched: ReadonlySet<string>): void {
  for (const id of matched) {
    const { source, reversedById } = context.records(MovimentoCaixaSchema).get(id);
    if (source === FEE && reversedById && !matched.has(reversedById))
      reverseMovement(context, reversedById, "O banco ficou com a taxa", { turnoId: "" });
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
}

/** Items whose lines or movements belong together: they share a movement, or one movement has taken back another. */
export function together(context: Context, items: readonly ConciliarItemJson[]): ConciliarItemJson[][] {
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

function demandPayable(context: Context, title: ContasJson, { valor = 0, caixaId }: ExtratoLancamentoJson): void {
  if ((title.tipo === "pag") !== valor < 0)
    throw invalid(
      valor < 0 ? "A linha é uma saída, e a conta é a receber." : "A linha é uma entrada, e a conta é a pagar.",
    );
  if (!isSameCurrency(title.tipoMoeda, accountOf(context, caixaId).tipoMoeda))
    throw invalid("A conta e o extrato são de moedas diferentes. Lance o pagamento na conta, e concilie o movimento.");
}

/** Books the payment of the line's title once; one from an earlier match is used again. */
function payTitle(context: Context, line: ExtratoLancamentoJson, contaId: string, formaPagamentoId?: string): string {
  const title = titles(context).get(contaId);
  const amount = toCents(line.valor);
  demandPayable(context, title, line);
  const own = title.pagamentos?.filter(({ id }) => id?.startsWith(`extrato-${line.id}`)) ?? [];
  const booked = own.find(({ situacao }) => situacao !== "CANCELADO");
  if (booked?.movimentoCaixaId) {
    const { valor } = context.records(MovimentoCaixaSchema).get(booked.movimentoCaixaId);
    if (toCents(valor) === amount) return booked.movimentoCaixaId;
    // The rest of the line was another title's until now.
    cancelPayment(context, contaId, booked.id!, "A linha inteira é desta conta");
  }
  // The money has arrived, whatever the title was sold with: no acquirer owes it, and store credit that moves no account brings it too.
  const { tipoPagamento, naoMovimentaCaixa } = methodOf(context, formaPagamentoId) ?? {};
  const isLater = naoMovimentaCaixa || (isCard(tipoPagamento) && !isCard(title.tipoPagamento));
  const { discount, open, total } = debtOn(titles(context).get(contaId), paidOn(line));
  const { payment } = bookPayment(context, contaId, {
    // Who pays early may leave his discount where it is, and who pays on a Monday what was due on Sunday adds a fine that he doesn't owe.
    // Card companies round their fee otherwise.
    isWhole:
      [total, toCents(title.divida)].includes(Math.abs(amount)) ||
      (discount > 0 && Math.abs(amount) === open) ||
      (isOperators(title) && Math.abs(amount - total) <= 1),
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

/** Changes the state of several lines; those that have it already are skipped. */
export function change(
  context: Context,
  ids: readonly string[],
  from: string[],
  changes: ExtratoLancamentoJson,
): string {
  return context.transaction(() => {
    const found = ids.map((id) => lines(context).get(id)).filter(({ situacao = "" }) => from.includes(situacao));
    for (const line of found) lines(context).update(line.id!, { ...line, ...changes });
    return String(found.length);
  });
}

export const ignore = (context: Context, lancamentoIds: readonly string[], motivo?: string): string =>
  context.transaction(() => {
    // Ignored lines may have been unmatched before: reverse what that match has booked.
    for (const id of lancamentoIds) {
      const line = lines(context).get(id);
      if (line.situacao === "PENDENTE") takeBackFormer(context, line);
    }
    return change(context, lancamentoIds, ["PENDENTE"], { situacao: "IGNORADO", motivo });
  });
