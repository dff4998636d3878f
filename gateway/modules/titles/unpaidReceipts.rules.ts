/**
 * A customer with a receipt believes that he has paid, and a stranger takes it for the paper of what he has bought: who has written it, and nobody
 * has entered the payment, stands in the word of the week.
 */
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { ReciboSchema, type ReciboJson } from "#schema/recibo/recibo_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { sum, toCents, type Cents, type Decimal } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { someOf, WORTH_A_LOOK } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { isUntold } from "../../core/notifications.ts";
import { joinWeek, tellsAgain, type ToldSums } from "../../core/weekWord.ts";
import { SALE } from "../orders/shared/saleTitles.ts";
import { titles } from "./shared/titles.ts";

const permission = "financeiro.contas_receber.altera";

const KNOWN = "gateway.UnpaidReceipts";

/** What somebody has forgotten in the evening he enters in the morning. */
const DAYS = 2;

const payerOf = ({ pessoaId, pessoaNome }: ReciboJson) => (pessoaId ? { pessoaId } : { pessoaNome });
const buyerIs = ({ pessoaId, pessoaNome }: ReciboJson) =>
  pessoaId ? { fieldName: "pessoa.id", value: pessoaId } : { fieldName: "pessoa.nome", value: pessoaNome };

const isOwing = (context: Context, receipt: ReciboJson): boolean =>
  titles(context).exists({
    match: { tipo: "rec", situacao: "PENDENTE", ...payerOf(receipt) },
  }) || context.records(PedidoSchema).exists({ match: { situacao: "PENDENTE" }, conditions: [buyerIs(receipt)] });

const HOUR = 60 * 60 * 1000;
/** One paper may be for all that somebody has bought in a month. */
const MONTH = 31;

/**
 * Whether he has bought as much, or anybody when it was written: few give their name at the till before they want a paper. What `covered` has is
 * on somebody else's.
 */
function isBought(context: Context, { valor, createdAt = "", ...receipt }: ReciboJson, covered: Set<string>): boolean {
  const [from, until] = [-HOUR, HOUR].map((before) => new Date(Date.parse(createdAt) + before).toISOString());
  const sales = context.records(PedidoSchema);
  const isAsMuch = (amount?: Decimal) => toCents(amount) === toCents(valor);
  const closedFrom = (since: string) => ({
    match: { situacao: "FECHADO" },
    conditions: between("dataHoraFechamento", since, until!),
  });
  const lately = closedFrom(startOf(addDays(dayOf(createdAt), -MONTH)));
  const own = { ...lately, conditions: [...lately.conditions, buyerIs(receipt)] };
  if (toCents(sales.sum("valorTotal", own)) >= toCents(valor)) return true;
  const sold = sales.list(closedFrom(from!)).filter(({ valorTotal }) => isAsMuch(valorTotal));
  const paid = context
    .records(MovimentoCaixaSchema)
    .list({ conditions: between("createdAt", from!, until!) })
    .filter((movement) => movement.source !== SALE && isAsMuch(movement.valor));
  const found = [...sold, ...paid].find(({ id = "" }) => !covered.has(id));
  if (found) covered.add(found.id!);
  return Boolean(found);
}

/** Whether its author has written it anew at once, such as with the right name. */
const isReplaced = (receipt: ReciboJson, receipts: readonly ReciboJson[]): boolean =>
  receipts.some(({ userId, valor, createdAt = "" }) => {
    const later = Date.parse(createdAt) - Date.parse(receipt.createdAt!);
    return userId === receipt.userId && toCents(valor) === toCents(receipt.valor) && later > 0 && later < HOUR / 6;
  });

/** Whether something of his was paid at the time. One paper may be for several payments, or for a part of one. */
function isEntered(context: Context, receipt: ReciboJson): boolean {
  const day = dayOf(receipt.createdAt!);
  const conditions = between("createdAt", startOf(day), startOf(addDays(day, DAYS)));
  return context
    .records(MovimentoCaixaSchema)
    .list({ match: payerOf(receipt), conditions })
    .some(({ valor }) => toCents(valor) > 0);
}

joinWeek({
  permission,
  textOf: (context, since, before, note) => {
    const [from, until] = [since, before].map((moment) => startOf(addDays(dayOf(moment), -DAYS)));
    const unpaid = context
      .records(ReciboSchema)
      .list({ match: { tipo: "r" }, conditions: between("createdAt", from!, until!) })
      .toReversed()
      .filter((receipt) => isUntold(context, permission, receipt.userId) && !isEntered(context, receipt));
    const owing = new Set(unpaid.filter((receipt) => isOwing(context, receipt)));
    const told = structuredClone(context.store.get(KNOWN, context.orgId, "told")?.data ?? {}) as unknown as ToldSums;
    const namesIn = (receipts: readonly ReciboJson[], isTold: (name: string, cents: Cents) => boolean) =>
      [...Map.groupBy(receipts, ({ userName = "" }) => userName)].flatMap(([name, own]) => {
        const amount = sum(own.map(({ valor }) => valor));
        const payers = someOf(own.map(({ pessoaNome = "" }) => pessoaNome));
        return isTold(name, toCents(amount)) ? `${name} ${formataDinheiro(amount)} (${payers})` : [];
      });
    const debtors = namesIn([...owing], () => true);
    // Some companies write receipts for what they enter nowhere.
    const covered = new Set<string>();
    const strangers = namesIn(
      unpaid.filter(
        (receipt) => !owing.has(receipt) && !isReplaced(receipt, unpaid) && !isBought(context, receipt, covered),
      ),
      (name, cents) => cents >= WORTH_A_LOOK && tellsAgain(told, name, cents),
    );
    note(KNOWN, "told", told);
    return [
      ...(debtors.length ? [`Recibos de quem ainda deve, sem pagamento lançado: ${debtors.join(", ")}`] : []),
      ...(strangers.length ? [`Recibos sem venda nem pagamento lançado: ${strangers.join(", ")}`] : []),
    ].join("\n");
  },
});
