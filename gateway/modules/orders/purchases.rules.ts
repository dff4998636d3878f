/** Billing-plan report for customers: what they bought in the period. */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { fromCents } from "../../../src/core/money/money.ts";
import { returnedCents } from "../../../src/modules/orders/shared/totals.ts";
import { periodText } from "../../../src/modules/reports/shared/schedule.ts";
import { definePlanReport, letterOfAmounts } from "../reports/shared/planReports.ts";

definePlanReport({
  chave: "cliente_compras",
  nome: "Compras do cliente",
  descricao: "Os pedidos fechados do cliente no período, com data, valor e o que foi devolvido.",
  evento: "pessoas.contato",
  permission: "vendas.pedido.consulta",
  build(context, customer, period) {
    const bought = context.records(PedidoSchema).list({
      match: { "pessoa.id": customer.id, tipo: ["ped", "os"], situacao: "FECHADO" },
      conditions: [
        { fieldName: "dataHoraFechamento", fieldType: "DATE", operator: "GTE", value: period.from },
        { fieldName: "dataHoraFechamento", fieldType: "DATE", operator: "LTE", value: period.to },
      ],
      orderBy: [{ fieldName: "dataHoraFechamento" }],
    });
    if (!bought.length) return undefined;
    return letterOfAmounts(context, customer, {
      subject: "Suas compras",
      intro: `Estas são as suas compras no período ${periodText(period)}:`,
      lines: bought.flatMap((order) => {
        const { dataHoraFechamento: date, numero, valorTotal: amount } = order;
        const returned = returnedCents(order);
        return [
          { date, text: `Nº ${numero}`, amount },
          ...(returned ? [{ text: `Devolvido do nº ${numero}`, amount: -fromCents(returned) }] : []),
        ];
      }),
    });
  },
});
