/** Bills behind which no paper of a supplier stands: whoever looks after payables reads once a week who has entered them. */
import type { UserJson } from "#schema/user/user_pb.js";
import type { Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { tellOfDay } from "../../../core/dayNotices.ts";
import { defineEvent } from "../../../core/notifications.ts";

const event = defineEvent({
  key: "financeiro.contas_pagar.sem_nota",
  name: "Contas a pagar sem nota do fornecedor",
  description:
    "Contas que colegas de outras áreas lançaram sem uma nota do fornecedor que a SEFAZ conheça: só no resumo da semana",
  group: "financeiro",
  permission: "financeiro.contas_pagar.cria",
});

export const tellUnproven = (
  context: Context,
  { what, amount, supplier = "", by }: { what: string; amount: Cents; supplier?: string; by?: UserJson },
): void =>
  tellOfDay(context, event, "em contas a pagar sem nota do fornecedor", {
    what,
    amount,
    actionUrl: "/contas-pagar",
    words: supplier,
    // They come back each week.
    leastOfWeek: 50_00,
    callsNobody: true,
    by,
  });
