/** A customer with a receipt believes that he has paid: who has written it, and nobody has entered the payment, stands in the word of the week. */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { ReciboSchema, type ReciboJson } from "#schema/recibo/recibo_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { sum, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { isUntold } from "../../core/notifications.ts";
import { joinWeek } from "../../core/weekWord.ts";
import { titles } from "./shared/titles.ts";

const permission = "financeiro.contas_receber.altera";

/** What somebody has forgotten in the evening he enters in the morning. */
const DAYS = 2;

const isOwing = (context: Context, { pessoaId, pessoaNome }: ReciboJson): boolean =>
  titles(context).exists({
    match: { tipo: "rec", situacao: "PENDENTE", ...(pessoaId ? { pessoaId } : { pessoaNome }) },
  }) ||
  context.records(PedidoSchema).exists({
    match: { situacao: "PENDENTE" },
    conditions: [
      pessoaId ? { fieldName: "pessoa.id", value: pessoaId } : { fieldName: "pessoa.nome", value: pessoaNome },
    ],
  });

/** Whether something of his was paid at the time. One paper may be for several payments, or for a part of one. */
function isEntered(context: Context, { pessoaId, pessoaNome, createdAt = "" }: ReciboJson): boolean {
  const day = dayOf(createdAt);
  const conditions = between("createdAt", startOf(day), startOf(addDays(day, DAYS)));
  const match = pessoaId ? { pessoaId } : { pessoaNome };
  return context
    .records(MovimentoCaixaSchema)
    .list({ match, conditions })
    .some(({ valor }) => toCents(valor) > 0);
}

joinWeek({
  permission,
  textOf: (context, since, before) => {
    const [from, until] = [since, before].map((moment) => startOf(addDays(dayOf(moment), -DAYS)));
    const written = context
      .records(ReciboSchema)
      .list({ match: { tipo: "r" }, conditions: between("createdAt", from!, until!) });
    const unpaid = written.filter(
      (receipt) =>
        isUntold(context, permission, receipt.userId) && isOwing(context, receipt) && !isEntered(context, receipt),
    );
    const names = [...Map.groupBy(unpaid, ({ userName = "" }) => userName)].map(
      ([name, own]) =>
        `${name} ${formataDinheiro(sum(own.map(({ valor }) => valor)))} (${someOf(own.map(({ pessoaNome = "" }) => pessoaNome))})`,
    );
    return names.length ? `Recibos de quem ainda deve, sem pagamento lançado: ${names.join(", ")}` : "";
  },
});
