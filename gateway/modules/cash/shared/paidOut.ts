/**
 * Money that leaves for something of which the company has no supplier's paper may have gone home with whoever booked it: who knows
 * the company's result reads once a week who has paid how much, and for what he had not paid before.
 */
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { tellOfDay } from "../../../core/dayNotices.ts";
import { defineEvent } from "../../../core/notifications.ts";

const event = defineEvent({
  key: "financeiro.saidas.sem_nota",
  name: "Saídas sem nota do fornecedor",
  description: "Quanto cada colega pagou ou lançou como despesa sem uma nota, e para quê: só no resumo da semana",
  group: "financeiro",
  permission: "financeiro.dre.consulta",
  trusted: "sistema.usuario.altera",
});

/** Next month's "Aluguel 04/2027" is no news. */
const withoutDates = (text: string): string => text.replace(/[\s–-]*\b\d[\d/.,-]*/g, "").trim() || text;

export const tellPaidOut = (
  context: Context,
  {
    to,
    isAgain,
    ...entry
  }: { what: string; amount: Cents; to: string; isAgain?: boolean; actionUrl: string; by?: UserJson },
): void =>
  tellOfDay(context, event, "em saídas sem nota do fornecedor", {
    ...entry,
    payee: withoutDates(to),
    words: `${withoutDates(to)}${isAgain ? ", de novo" : ""}`,
    leastOfWeek: 50_00,
    callsNobody: true,
  });

export const tellTypedExit = (context: Context, { id, valor, descricao = "", pessoaNome }: MovimentoCaixaJson): void =>
  tellPaidOut(context, {
    what: descricao,
    amount: -toCents(valor),
    to: pessoaNome || descricao,
    actionUrl: `/movimento-caixa?id=${id}`,
  });
