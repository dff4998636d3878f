/** What a contract brings less from now on may be paid in cash, for nothing asks for it any more: the word of the day has a month of it. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, lineTotal, type Cents } from "../../../src/core/money/money.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { orders } from "../orders/shared/orders.ts";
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

/** So many other contracts show for how long a service is usually sold at its price. */
const SHOWN = 20;

/** A new contract whose periods are far longer than those of others costs a friend a month in place of a year. */
export function tellLongPeriods(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  const { contract = {}, servicos = [] } = order;
  const isBegun = order.situacao === "FECHADO" && before?.situacao !== "FECHADO" && !contract.renewalNumber;
  if (!isBegun || monthly(100, contract) >= monthly(100, {})) return;
  const usual = servicos.reduce((sum, { servicoId = "", quantidade }) => {
    const price = context.records(ServicoSchema).find(servicoId)?.valorUnitario;
    const others = orders(context).list({
      match: { tipo: CONTRACT, situacao: "FECHADO", "contract.renewalNumber": undefined },
      conditions: [{ fieldName: "servicos[*].servicoId", value: servicoId }],
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
      limit: SHOWN,
    });
    const months = others
      .filter(({ userId, createdAt = "", contract: other }) => {
        // His own of these weeks show nothing: he could have written them for it.
        const isOwn = userId === order.userId && createdAt > addDays(today(), -30);
        return !isOwn && !other?.courtesy;
      })
      .map(({ contract: other = {} }) => monthly(fromCents(lineTotal(price, quantidade)), other))
      .toSorted((a, b) => a - b);
    return sum + (months[Math.floor(months.length / 2)] ?? 0);
  }, 0);
  tellLess(context, order, "ciclos mais longos que os de outros contratos", usual - monthOf(order));
}
