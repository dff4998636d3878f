/** What nobody can tell by a single sale, but by all that a colleague has received in a week: it stands in the word of the week. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { isCash, isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { joinWeek } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { agreedOff } from "./offPrices.ts";
import { orders } from "./shared/orders.ts";

const permission = "vendas.pedido.estorno";

/** The sales that were closed between two moments, and how they were paid. */
const soldIn = (context: Context, tipo: string, from: string, until: string) =>
  orders(context).parts(
    ["tipo", "dataHoraFechamento", "descontoAplicado", "pagamentos", "partnership", "pessoa", "servicos", "valorTotal"],
    { match: { tipo, situacao: "FECHADO" }, conditions: between("dataHoraFechamento", from, until) },
  );

const receiverOf = ({ pagamentos }: PedidoJson, inCash = true): string =>
  pagamentos?.find((payment) => isEffective(payment) && (!inCash || isCash(payment)))?.userName ?? "";

const listed = (sums: Iterable<[name: string, cents: Cents]>): string =>
  [...sums]
    .filter(([, cents]) => cents > 0)
    .toSorted(([, a], [, b]) => b - a)
    .map(([name, cents]) => `${name} ${formataDinheiro(fromCents(cents))}`)
    .join(", ");

/** Visits at the price of an agreement are paid in cash every day, and any holder's name gives that price. */
joinWeek({
  permission,
  textOf: (context, from, until) => {
    const sums = new Map<string, Cents>();
    for (const visit of soldIn(context, "TIPO_AUTHORIZATION", from, until)) {
      const name = receiverOf(visit);
      if (name) sums.set(name, (sums.get(name) ?? 0) + agreedOff(context, visit));
    }
    const list = listed(sums);
    return list && `Descontos de convênio em atendimentos pagos em dinheiro: ${list}`;
  },
});

/** So much more than colleagues is no accident. */
const FAR_MORE = 3;
const WORTH_A_LINE = 50_00;
/** So often a day somebody buys bread; whose number stands on more receipts gets the tax refunds of others. */
const [DAYS_PURCHASES, FEW] = [3, 5];

/** Strangers who buy one bottle each could stand in one sale with the offer for six, or with the number of a friend. */
joinWeek({
  permission,
  textOf: (context, from, until) => {
    const tills = new Map<string, { given: Cents; sold: Cents }>();
    const days = new Map<string, number>();
    for (const sale of soldIn(context, "ped", from, until)) {
      const { descontoAplicado, pessoa = {}, valorTotal, dataHoraFechamento } = sale;
      const [name, receiver] = [receiverOf(sale), receiverOf(sale, false)];
      const day = JSON.stringify([receiver, pessoa.cpfCnpj, dayOf(dataHoraFechamento!)]);
      if (receiver && pessoa.cpfCnpj?.length === 11) days.set(day, (days.get(day) ?? 0) + 1);
      if (!name || pessoa.id) continue;
      const { given, sold } = tills.get(name) ?? { given: 0, sold: 0 };
      tills.set(name, { given: given + toCents(descontoAplicado?.valor), sold: sold + toCents(valorTotal) });
    }
    const sum = (member: "given" | "sold") => [...tills.values()].reduce((all, till) => all + till[member], 0);
    const [given, sold] = [sum("given"), sum("sold")];
    const offers = [...tills].filter(([, own]) => {
      const usual = (given - own.given) / (sold - own.sold || Infinity);
      return own.given >= WORTH_A_LINE && sold > own.sold && own.given / own.sold > FAR_MORE * usual;
    });
    const often = new Map<string, number>();
    for (const [day, count] of days) {
      const [receiver] = JSON.parse(day) as [string];
      often.set(receiver, (often.get(receiver) ?? 0) + Math.max(0, count - DAYS_PURCHASES));
    }
    const list = listed(offers.map(([name, own]) => [name, own.given]));
    return [
      list && `Ofertas em vendas sem nome pagas em dinheiro, muito mais do que os colegas: ${list}`,
      ...[...often]
        .filter(([, count]) => count >= FEW)
        .map(
          ([name, count]) =>
            `${name}: ${countText(count, "venda", "vendas")} com um CPF que já tinha ${DAYS_PURCHASES} no dia`,
        ),
    ]
      .filter(Boolean)
      .join("\n");
  },
});
