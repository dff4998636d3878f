/** A report with the open debts of a customer. */
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { fromCents } from "../../../src/core/money/money.ts";
import { owedToday } from "./shared/debt.ts";
import { ownDebt } from "./shared/titles.ts";
import { definePlanReport, letterOfAmounts } from "../reports/shared/planReports.ts";

definePlanReport({
  chave: "cliente_contas_abertas",
  nome: "Contas em aberto do cliente",
  descricao: "O que o cliente ainda tem a pagar, com vencimento e valor de hoje.",
  evento: "pessoas.contato",
  build(context, customer) {
    const open = context.records(ContasSchema).list({
      match: { pessoaId: customer.id, tipo: "rec", situacao: "PENDENTE" },
      conditions: [ownDebt],
      orderBy: [{ fieldName: "vencimento" }],
    });
    if (!open.length) return undefined;
    return letterOfAmounts(context, customer, {
      subject: "Suas contas em aberto",
      intro: "Estas são as suas contas em aberto hoje:",
      lines: open.map((title) => ({
        date: title.vencimento,
        text: title.descricao ?? "",
        amount: fromCents(owedToday(title)),
      })),
    });
  },
});
