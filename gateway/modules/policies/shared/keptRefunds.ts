/** Refunds of sales by card that their acquirer takes from another payout at once, though the coming instalments were lowered for them. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { fromCents, proportion, share, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { pick } from "../../../core/pick.ts";
import { movementFacts, postMovement, reverseMovement } from "../../cash/shared/movements.ts";
import { orders } from "../../orders/shared/orders.ts";
import { SALE, titleKeys } from "../../orders/shared/saleTitles.ts";
import { isBooked } from "../../titles/shared/debt.ts";
import { keepTitle, titles } from "../../titles/shared/titles.ts";
import { returns } from "./returns.ts";

/** The titles by which the acquirer pays for what this refund gives back. */
export function owedBehind(context: Context, { sourceId = "", sourceKey = "" }: MovimentoCaixaJson): ContasJson[] {
  const order = orders(context).find(returns(context).find(sourceId)?.vendaId ?? "");
  const payment = order?.pagamentos?.find(({ id }) => sourceKey.includes(`:${id}:`));
  const origemId = payment ? titleKeys(payment) : [];
  return origemId.length ? titles(context).list({ match: { origem: SALE, origemId } }) : [];
}

/** What he keeps of so much of the sale, as the register expects it. */
export function feeBehind(context: Context, refund: MovimentoCaixaJson): Cents {
  const owed = owedBehind(context, refund).filter(({ valorVendido }) => valorVendido);
  const sold = toCents(sum(owed.map(({ valorVendido }) => valorVendido)));
  return sold ? proportion(-toCents(refund.valor), sold - toCents(sum(owed.map(({ valor }) => valor))), sold) : 0;
}

/** The titles that this refund has lowered or cancelled, as long as none of them was paid since: then their amounts have told who was right. */
export function loweredBy(context: Context, refund: MovimentoCaixaJson): ContasJson[] {
  const { sourceId = "", createdAt = "" } = refund;
  const { numero } = returns(context).find(sourceId) ?? {};
  const owed = owedBehind(context, refund);
  if (owed.some(({ pagamentos = [] }) => pagamentos.some((one) => isBooked(one) && one.dataHora! > createdAt)))
    return [];
  const cancelled = owed.filter(({ motivoCancelamento }) => motivoCancelamento === `Devolução nº ${numero}`);
  return cancelled.length
    ? cancelled
    : owed.filter(({ situacao, pagamentos }) => situacao === "PENDENTE" && !pagamentos?.some(isBooked));
}

/** The acquirer has taken the refund from this account on this day, and owes the instalments in full again. Answers what has left the account. */
export function takeFromPayout(
  context: Context,
  refund: MovimentoCaixaJson,
  account: string,
  createdAt: string,
): MovimentoCaixaJson {
  const { id = "", valor, sourceId = "", sourceKey = "", descricao } = refund;
  const amount = -toCents(valor);
  const lowered = loweredBy(context, refund);
  const sold = lowered.map(({ valorVendido }) => toCents(valorVendido));
  const shares = share(amount, sold.map(fromCents));
  for (const [index, title] of lowered.entries()) {
    if (title.situacao === "CANCELADO") {
      const again = { situacao: "PENDENTE", motivoCancelamento: "", cancelamentoPessoaId: "", cancelamentoPessoa: "" };
      keepTitle(context, { ...title, ...again }, title);
      continue;
    }
    const whole = sold[index]! + shares[index]!;
    const owed = proportion(toCents(title.valor), whole, sold[index]!);
    keepTitle(context, { ...title, valor: fromCents(owed), valorVendido: fromCents(whole) }, title);
  }
  reverseMovement(context, id, "A operadora descontou de outro repasse", { turnoId: "" });
  return postMovement(context, {
    ...pick(refund, movementFacts),
    account,
    amount: -amount,
    source: "DEVOLUCAO",
    sourceId,
    key: `${sourceKey}:descontado`,
    descricao,
    createdAt,
    // The titles are raised now.
    competence: new Date().toISOString(),
    turnoId: "",
  });
}
