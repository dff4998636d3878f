/** What a customer bought in the period, for the plans that send customers their data. */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { escapeXml } from "../../../src/modules/reports/shared/escape.ts";
import { periodText } from "../../../src/modules/reports/shared/schedule.ts";
import { findFormat } from "../../../src/modules/reports/shared/values.ts";
import { definePlanReport } from "../reports/shared/planReports.ts";
import { reportOrg } from "../reports/shared/sources.ts";

const money = (value: unknown) => findFormat("moeda")!.write(value);
const day = (value: unknown) => findFormat("data")!.write(value);

definePlanReport({
  chave: "cliente_compras",
  nome: "Compras do cliente",
  descricao: "Os pedidos fechados do cliente no período, com data e valor.",
  evento: "pessoas.contato",
  build(context, { id = "", name = "" }, period) {
    const bought = context.records(PedidoSchema).list({
      match: { "pessoa.id": id, tipo: ["ped", "os"], situacao: "FECHADO" },
      conditions: [
        { fieldName: "createdAt", fieldType: "DATE", operator: "GTE", value: period.from },
        { fieldName: "createdAt", fieldType: "DATE", operator: "LTE", value: period.to },
      ],
      orderBy: [{ fieldName: "createdAt" }],
    });
    if (!bought.length) return undefined;
    const lines = bought.map(({ numero, createdAt, valorTotal }) => `<tr><td>${day(createdAt)}</td><td>Nº ${numero}</td><td align="right">${money(valorTotal)}</td></tr>`);
    const total = fromCents(bought.reduce((sum, { valorTotal = 0 }) => sum + toCents(valorTotal), 0));
    const org = reportOrg(context).name ?? "";
    return {
      assunto: `Suas compras na ${org}`,
      conteudo: `<p>Olá, ${escapeXml(name)}!</p><p>Estas são as suas compras no período ${periodText(period)}:</p><table cellpadding="4">${lines.join("")}</table><p>Total: <b>${money(total)}</b></p><p>${escapeXml(org)}</p>`,
    };
  },
});
