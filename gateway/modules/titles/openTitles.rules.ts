/** A report with the open debts of a customer. */
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { knownNumber } from "../../../src/modules/orders/shared/documentTypes.ts";
import { owedToday } from "./shared/debt.ts";
import { ownDebt } from "./shared/titles.ts";
import { definePlanReport, letterOfAmounts } from "../reports/shared/planReports.ts";

definePlanReport({
  chave: "cliente_contas_abertas",
  nome: "Contas em aberto do cliente",
  descricao: "O que o cliente ainda tem a pagar, com vencimento e valor de hoje.",
  evento: "pessoas.contato",
  permission: "financeiro.contas_receber.consulta",
  // Titles and contract cycles are brought to the same three fields, date, text and amount, so
  // that one letter can list them in order of their due dates.
  build(context, customer) {
    const open = context.records(ContasSchema).list({
      match: { pessoaId: customer.id, tipo: "rec", situacao: "PENDENTE" },
      conditions: [ownDebt],
      orderBy: [{ fieldName: "vencimento" }],
    });
    // Cycles of contracts are no accounts while they are open, and are owed all the same.
    const cycles = context
      .records(PedidoSchema)
      .list({ match: { "pessoa.id": customer.id, tipo: CONTRACT, situacao: "PENDENTE" } })
      .filter(
        ({ divida, origem, contract }) => toCents(divida) > 0 && (origem !== "portal" || contract?.renewalNumber),
      );
    // owedToday answers in cents and is turned back, while divida of a cycle is an amount already.
    // Dates are compared as text, so a line without one sorts as an empty string and comes first.
    const lines = [
      ...open.map((title) => ({
        date: title.vencimento,
        text: title.descricao ?? "",
        amount: fromCents(owedToday(title)),
      })),
      ...cycles.map((cycle) => ({
        date: cycle.contract?.dueDate,
        text: `Contrato Nº ${knownNumber(cycle)}`,
        amount: Number(cycle.divida),
      })),
    ].toSorted((a, b) => (a.date ?? "").localeCompare(b.date ?? ""));
    // A customer who owes nothing gets undefined here, and no letter with an empty list is made.
    if (!lines.length) return undefined;
    return letterOfAmounts(context, customer, {
      subject: "Suas contas em aberto",
      // By WhatsApp it may leave hours later, and any letter is read later.
      intro: `Estas são as suas contas em aberto em ${formatDatetime(new Date(), "DD/MM/YYYY")}:`,
      lines,
    });
  },
});
