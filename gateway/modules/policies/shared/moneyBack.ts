/** Money that customers get for returned goods: in cash when they bring them, or later from the bank. */
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { postMovement, type Posting } from "../../cash/shared/movements.ts";
import { usualPlaces } from "../../cash/shared/usualPlaces.ts";
import { orders } from "../../orders/shared/orders.ts";
import { refundFor, returns } from "./returns.ts";

/** Books so much as given for this return, in cash unless `how` says otherwise. Answers what the return then says of it. */
export function payBack(
  context: Context,
  { id = "", numero, vendaNumero, pessoa = {} }: DevolucaoJson,
  amount: Cents,
  how: Partial<Posting> = {},
): Pick<DevolucaoJson, "valorDinheiro" | "movimentoCaixaId"> {
  const movement = postMovement(context, {
    ...usualPlaces(context, true),
    amount: -amount,
    source: "DEVOLUCAO",
    sourceId: id,
    key: id,
    tipoPagamento: "DINHEIRO",
    descricao: `Devolução nº ${numero}${vendaNumero ? ` do pedido nº ${vendaNumero}` : ""}`,
    pessoaId: pessoa.id,
    pessoaNome: pessoa.nome,
    docNumber: String(numero),
    ...how,
  });
  return { valorDinheiro: fromCents(amount), movimentoCaixaId: movement.id };
}

/** Whether just this amount was paid for a returned sale: its customer gets back the freight too, which is no part of the goods. */
export const isWholeSale = (context: Context, { vendaId = "" }: DevolucaoJson, amount: Cents): boolean =>
  toCents(orders(context).find(vendaId)?.valorTotal) === amount;

/** Finished returns for which the customer has got nothing yet, and is to get just this amount, or all that he has paid. */
export const unpaidReturns = (
  context: Context,
  amount: Cents,
  conditions: readonly FilterConditionJson[],
): DevolucaoJson[] =>
  returns(context)
    .list({
      match: { situacao: "FINALIZADA", cartaCreditoId: undefined, valorDinheiro: undefined },
      conditions: [...conditions],
    })
    .filter((record) => {
      const { whole, cash } = refundFor(context, record);
      return whole === cash && (whole === amount || (whole < amount && isWholeSale(context, record, amount)));
    });

/** The money was somebody else's: for these goods nothing was given yet. */
export function oweAgain(context: Context, { sourceId = "", id }: MovimentoCaixaJson): void {
  const record = returns(context).find(sourceId);
  if (record?.movimentoCaixaId === id)
    returns(context).update(sourceId, { ...record, valorDinheiro: 0, movimentoCaixaId: "" });
}
