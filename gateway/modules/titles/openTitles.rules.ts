/** What a customer still owes, for the plans that send customers their data. */
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { escapeXml } from "../../../src/modules/reports/shared/escape.ts";
import { findFormat } from "../../../src/modules/reports/shared/values.ts";
import { definePlanReport } from "../reports/shared/planReports.ts";
import { reportOrg } from "../reports/shared/sources.ts";

const money = (value: unknown) => findFormat("moeda")!.write(value);
const day = (value: unknown) => findFormat("data")!.write(value);

definePlanReport({
  chave: "cliente_contas_abertas",
  nome: "Contas em aberto do cliente",
  descricao: "O que o cliente ainda tem a pagar, com vencimento e valor de hoje.",
  evento: "pessoas.contato",
  build(context, { id = "", name = "" }) {
    const open = context.records(ContasSchema).list({
      match: { pessoaId: id, tipo: "rec", situacao: "PENDENTE" },
      orderBy: [{ fieldName: "vencimento" }],
    });
    if (!open.length) return undefined;
    const lines = open.map(
      ({ descricao = "", vencimento, divida }) => `<tr><td>${day(vencimento)}</td><td>${escapeXml(descricao)}</td><td align="right">${money(divida)}</td></tr>`,
    );
    const total = fromCents(open.reduce((sum, { divida = 0 }) => sum + toCents(divida), 0));
    const org = reportOrg(context).name ?? "";
    return {
      assunto: `Suas contas em aberto na ${org}`,
      conteudo: `<p>Olá, ${escapeXml(name)}!</p><p>Estas são as suas contas em aberto hoje:</p><table cellpadding="4">${lines.join("")}</table><p>Total: <b>${money(total)}</b></p><p>${escapeXml(org)}</p>`,
    };
  },
});
