/** What a contract brings less from now on may be paid in cash, for nothing asks for it any more: the word of the day has a month of it. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { monthly } from "./revenue.ts";

/** `full`: what a period costs, if not what the document says. */
export const monthOf = ({ contract = {} }: PedidoJson, full = contract.fullPeriodTotal): Cents =>
  monthly(full, contract);

export const tellLess = (context: Context, order: PedidoJson, how: string, amount: Cents): void =>
  tellTakenBack(context, {
    what: `${documentLabel(order)}${order.pessoa?.nome ? ` de ${order.pessoa.nome}` : ""}: ${how}, por mês`,
    amount,
    actionUrl: documentPath(order),
    isUsual: true,
  });
