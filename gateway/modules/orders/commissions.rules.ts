/** Commissions of a closed sale, as payables to sellers and those who did the work, by the company's settings for products and services. */
import type { VendasJson } from "#schema/config/sales_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addDays, addMonths, dayInMonth, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, proportion, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { earned, isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { accountNamed } from "../cash/shared/usualPlaces.ts";
import { isBooked } from "../titles/shared/debt.ts";
import { cancelTitle, keepTitle, makeTitles, methodAt, titlesOf, type TitleLine } from "../titles/shared/titles.ts";
import { earnerOf, sellerRecord, withSellersCommissions } from "./shared/orders.ts";
import { salesSettings } from "./shared/settings.ts";
import { joinSales } from "./shared/joining.ts";

const SOURCE = "COMISSAO";

/** Due date of a commission: some days after the sale, or the next such day of a month; in shorter months the last day. */
export function commissionDay(sold: Day, kind = "n", amount = 0): Day {
  if (kind !== "d") return addDays(sold, amount);
  const day = dayInMonth(sold, amount);
  return day > sold ? day : dayInMonth(addMonths(sold, 1), amount);
}

/** The part of the payments that earns commission; some, such as vouchers, do not. */
function earningPart(context: Context, order: PedidoJson): { part: Cents; whole: Cents } {
  const result = { part: 0, whole: 0 };
  for (const payment of (order.pagamentos ?? []).filter(isEffective)) {
    const cents = keptCents(order, payment);
    result.whole += cents;
    if (!methodAt(context, payment.formaPagamentoId, payment.createdAt)?.naoGeraComissao) result.part += cents;
  }
  return result;
}

/** `owed` are the sale's existing commission titles, which are kept even if the company has switched commissions off. */
function commissionsOf(context: Context, order: PedidoJson, owed: readonly ContasJson[]): TitleLine[] {
  const settings: VendasJson = salesSettings(context);
  const { part, whole } = earningPart(context, order);
  const sold = dayOf(order.dataHoraFechamento ?? new Date().toISOString());
  const kinds = [
    {
      name: "produtos",
      isOn: settings.geraComissaoProduto,
      due: commissionDay(sold, settings.comissaoProdutoTipoVencimento, settings.comissaoProdutoVencimentoValor),
      lines: (order.produtos ?? []).map((line) => ({
        id: earnerOf(order, line),
        cents: earned(order, line, toCents(line.valorTotal)),
      })),
    },
    {
      name: "serviços",
      isOn: settings.geraComissaoServico,
      due: commissionDay(sold, settings.comissaoServicoTipoVencimento, settings.comissaoServicoVencimentoValor),
      lines: (order.servicos ?? []).map((line) => ({
        id: earnerOf(order, line),
        cents: earned(order, line, toCents(line.total)),
      })),
    },
  ];
  return kinds.flatMap(({ name, isOn, due, lines }) => {
    if (!isOn && !owed.some(({ origemChave }) => origemChave?.startsWith(`${SOURCE}:${order.id}:${name}:`))) return [];
    const sums = new Map<string, Cents>();
    for (const { id, cents } of lines) sums.set(id, (sums.get(id) ?? 0) + cents);
    return [...sums].flatMap(([id, cents]): TitleLine[] => {
      const seller = sellerRecord(context, id);
      const valor = fromCents(whole ? proportion(cents, part, whole) : cents);
      if (!seller || valor <= 0) return [];
      const account = accountNamed(context, settings.comissaoPlanoContaId, settings.comissaoPlanoContaNome);
      return [
        {
          key: `${name}:${id}`,
          descricao: `Comissão de ${name}: ${documentLabel(order)}`,
          valor,
          vencimento: startOf(due),
          ...account,
          pessoaId: id,
          pessoaNome: seller.name,
          pessoaCpfCnpj: seller.cpfCnpj,
          numDocumento: String(order.numero ?? ""),
        },
      ];
    });
  });
}

/** Updates the commission titles of a sale. Those already paid stay; the difference is settled with the next commission. */
function settleCommissions(context: Context, order: PedidoJson): void {
  const owed = titlesOf(context, SOURCE, order.id!);
  // A quote closes when it becomes an order, which owes the commission.
  const isSold = order.situacao === "FECHADO" && !documentType(order.tipo).isOffer;
  const wanted = isSold ? commissionsOf(context, order, owed) : [];
  for (const title of owed) {
    if (title.pagamentos?.some(isBooked) || title.faturaId) continue;
    const line = wanted.find(({ key }) => title.origemChave === `${SOURCE}:${order.id}:${key}`);
    if (!line)
      cancelTitle(context, { ...title, origemChave: "" }, `${documentLabel(order)} não gera mais esta comissão`);
    else if (toCents(line.valor) !== toCents(title.valor)) keepTitle(context, { ...title, valor: line.valor }, title);
  }
  makeTitles(context, { tipo: "pag", origem: SOURCE, origemId: order.id! }, wanted);
}

joinSales("commissions", {
  changed: (context, order, before) => {
    if (order.situacao === "FECHADO" || before?.situacao === "FECHADO") settleCommissions(context, order);
  },
  /**
   * Updates the commissions of a closed sale after returns, new rates or a change of seller. A sale that earned something but has no commission
   * titles is from before commissions were switched on, or was imported: it gets none later.
   */
  complete: (context, order, before) => {
    if (before?.situacao !== "FECHADO" || order.situacao !== "FECHADO") return order;
    const hasOtherSeller = (before.vendedor?.id ?? "") !== (order.vendedor?.id ?? "");
    const next = hasOtherSeller ? withSellersCommissions(context, order) : order;
    const earnedBefore = toCents(before.comissaoValor);
    const isChanged = hasOtherSeller || earnedBefore !== toCents(next.comissaoValor);
    const isNewHere = !earnedBefore && !next.importado;
    if (isChanged && (isNewHere || titlesOf(context, SOURCE, next.id!).length)) settleCommissions(context, next);
    return next;
  },
});
