/** Bills behind which no paper of a supplier stands: whoever looks after payables reads once a week who has entered them. */
import type { UserJson } from "#schema/user/user_pb.js";
import type { Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { tellOfDay } from "../../../core/dayNotices.ts";
import { defineEvent, mayHear } from "../../../core/notifications.ts";
import { tellPaidOut } from "../../cash/shared/paidOut.ts";

const permission = "financeiro.contas_pagar.cria";
const event = defineEvent({
  key: "financeiro.contas_pagar.sem_nota",
  name: "Contas a pagar sem nota do fornecedor",
  description:
    "Contas que colegas de outras áreas lançaram sem uma nota do fornecedor que a SEFAZ conheça: só no resumo da semana",
  group: "financeiro",
  permission,
});

export function tellUnproven(
  context: Context,
  { what, amount, supplier = "", by }: { what: string; amount: Cents; supplier?: string; by?: UserJson },
): void {
  const user = by ?? context.caller.user;
  const entry = { what, amount, actionUrl: "/contas-pagar", by };
  // Whoever pays his own entries is told of to those who know what the company spends.
  if (user && mayHear(context, permission, user)) tellPaidOut(context, { ...entry, to: supplier });
  else
    tellOfDay(context, event, "em contas a pagar sem nota do fornecedor", {
      ...entry,
      words: supplier,
      // They come back each week.
      leastOfWeek: 50_00,
      callsNobody: true,
    });
}
