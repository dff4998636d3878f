/** What reports on sales are filled with. */
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoToolsService, type ReportTypeJson } from "#schema/pedido/tools_pb.js";
import { fromCents, round, share, toCents } from "../../../src/core/money/money.ts";
import { earned, isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { applyConditions } from "../../core/filter.ts";
import { openTo } from "../../core/guards.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";
import { takenBack } from "../policies/shared/returns.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { defineSource, readSource } from "../reports/shared/sources.ts";
import { findReport } from "../reports/shared/store.ts";
import { findLetter } from "../titles/shared/creditLetters.ts";
import { listed, orderFilter, visibleSales, visibleTypes } from "./orders.rules.ts";
import { earnerOf, orders } from "./shared/orders.ts";

/** Sales that stand, unless others are asked for: their sums must not count what was cancelled or merged. */
function* sales(context: Context, { conditions = [], ...filter }: FilterJson) {
  const isNamed = (name: string) => conditions.some(({ fieldName }) => fieldName === name);
  // Whoever names a type gets it only if he may see it.
  const types = isNamed("tipo") ? visibleTypes(context, []) : visibleSales(context);
  const standing = isNamed("situacao") ? {} : { match: { situacao: ["PENDENTE", "FECHADO"] } };
  yield* orders(context).iterate({
    orderBy: [{ fieldName: "createdAt" }],
    ...filter,
    conditions: [{ fieldName: "tipo", operator: "IN", value: types.join(",") }, ...conditions],
    ...standing,
  });
}

/** A report's data leave as one text, in which nothing is left out any more. */
const shownIn = (context: Context, order: PedidoJson): PedidoJson =>
  openTo(context, PedidoSchema, listed(order) as JsonObject) as PedidoJson;

const dates = ["createdAt", "dataHoraFechamento"];

/**
 * What came back, on its own day and with the seller and the customer of its sale: in an exchange the old goods would
 * count beside the new ones.
 */
function returned(
  context: Context,
  filter: FilterJson,
  rowsOf = (row: PedidoJson, _record: DevolucaoJson) => [row],
): PedidoJson[] {
  const { conditions = [] } = filter;
  const starts = conditions.flatMap(({ fieldName = "", operator, value = "" }) =>
    dates.includes(fieldName) && operator?.startsWith("G") ? Date.parse(value) || [] : [],
  );
  // A day earlier, since a day may be written without its zone: the filter itself decides.
  const from = new Date(Math.max(0, ...starts.map((start) => start - 86_400_000))).toISOString();
  const rows = [...takenBack(context, from, new Date().toISOString())].flatMap(
    ({ at, cents, record, sale = { tipo: "ped", situacao: "FECHADO", pessoa: record.pessoa } }) => {
      const pessoa = {
        ...sale.pessoa,
        nome: `Devolução nº ${record.numero}: ${sale.pessoa?.nome ?? ""}`.replace(/: $/, ""),
      };
      return rowsOf(
        {
          ...sale,
          pessoa,
          createdAt: at,
          dataHoraFechamento: at,
          valorTotal: fromCents(-cents),
          divida: 0,
          comissaoValor: 0,
        },
        record,
      );
    },
  );
  const visible = { fieldName: "tipo", operator: "IN", value: visibleSales(context).join(",") } as const;
  return applyConditions(PedidoSchema, rows as JsonObject[], {
    ...filter,
    conditions: [visible, ...conditions],
  }) as PedidoJson[];
}

defineSource("vendas", {
  permission: "vendas.pedido.consulta",
  run: (context, filter) =>
    [...sales(context, filter), ...returned(context, filter)].map((order) => shownIn(context, order)),
});

/** A sale as each of those who earn with it has it: his goods and his work, and the seller all the rest. */
function shared(order: PedidoJson): PedidoJson[] {
  const { produtos = [], servicos = [], vendedor = {} } = order;
  const shares = new Map([
    [vendedor.id ?? "", { nome: vendedor.nome, cents: toCents(order.valorTotal), commission: 0 }],
  ]);
  const seller = [...shares.values()][0]!;
  const lines = [
    ...produtos.map((line) => ({ line, nome: line.vendedorNome, total: toCents(line.valorTotal) })),
    ...servicos.map((line) => ({ line, nome: line.tecnicoNome, total: toCents(line.total) })),
  ];
  for (const { line, nome, total } of lines) {
    const id = earnerOf(order, line);
    const own = shares.get(id) ?? { nome, cents: 0, commission: 0 };
    const paid = total - toCents(line.descontoRateado);
    seller.cents -= paid;
    own.cents += paid;
    own.commission += earned(order, line, total);
    shares.set(id, own);
  }
  return [...shares].flatMap(([id, { nome, cents, commission }]) =>
    cents || commission || shares.size === 1
      ? { ...order, vendedor: { id, nome }, valorTotal: fromCents(cents), comissaoValor: fromCents(commission) }
      : [],
  );
}

/** What came back, from each of those who had sold it. */
function sharedBack(row: PedidoJson, { produtos = [] }: DevolucaoJson): PedidoJson[] {
  const sellers = produtos.map(({ vendaItemId }) => {
    const { vendedorId, vendedorNome } = row.produtos?.find(({ id }) => id === vendaItemId) ?? {};
    return vendedorId ? { id: vendedorId, nome: vendedorNome } : (row.vendedor ?? {});
  });
  const parts = share(
    toCents(row.valorTotal),
    produtos.map(({ total }) => total ?? 0),
  );
  const sums = Map.groupBy(parts.keys(), (index) => sellers[index]!.id);
  return [...sums.values()].map((own) => ({
    ...row,
    vendedor: sellers[own[0]!],
    valorTotal: fromCents(own.reduce((cents, index) => cents + parts[index]!, 0)),
  }));
}

defineSource("vendasVendedores", {
  permission: "vendas.pedido.consulta",
  run(context, { conditions = [], ...filter }) {
    const { seller = [], sale = [] } = Object.groupBy(conditions, ({ fieldName = "" }) =>
      fieldName.startsWith("vendedor.") ? "seller" : "sale",
    );
    const rows = [
      ...[...sales(context, { ...filter, conditions: sale })].flatMap(shared),
      ...returned(context, { ...filter, conditions: sale }, sharedBack),
    ];
    return (applyConditions(PedidoSchema, rows as JsonObject[], { conditions: seller }) as PedidoJson[]).map((order) =>
      shownIn(context, order),
    );
  },
});

defineSource("vendasProdutos", {
  permission: "vendas.pedido.consulta",
  run(context, filter) {
    const sold = new Map<
      string,
      {
        codigo?: string;
        nome?: string;
        un?: string;
        quantidade: number;
        cents: number;
        voltaram: number;
        returned: number;
      }
    >();
    for (const { produtos = [], valorDevolvido = {} } of sales(context, filter)) {
      for (const {
        id = "",
        produtoId,
        variationProductId,
        codigo,
        nome,
        un,
        quantidade,
        valorTotal,
        descontoRateado,
      } of produtos) {
        const key = variationProductId || produtoId || `avulso ${nome}`;
        const known = sold.get(key) ?? { codigo, nome, un, quantidade: 0, cents: 0, voltaram: 0, returned: 0 };
        const [paid, returned] = [toCents(valorTotal) - toCents(descontoRateado), toCents(valorDevolvido[id])];
        known.quantidade = round(known.quantidade + Number(quantidade ?? 0), 4);
        known.cents += paid;
        // Each unit comes back at what was paid for it.
        if (returned && paid) known.voltaram = round(known.voltaram + (Number(quantidade) * returned) / paid, 2);
        known.returned += returned;
        sold.set(key, known);
      }
    }
    return [...sold.values()]
      .toSorted((a, b) => b.cents - a.cents)
      .map(({ cents, returned, voltaram, ...line }) => ({
        ...line,
        valor: fromCents(cents),
        voltaram: voltaram || undefined,
        devolvido: returned ? fromCents(returned) : undefined,
      }));
  },
});

/** Paid with goods that came back: the money for them was received with their own sale. */
const isExchange = (context: Context, { tipoPagamento, cartaCreditoId = "" }: PedidoPagamentoJson) =>
  tipoPagamento === "CARTA CREDITO" && findLetter(context, cartaCreditoId)?.origem === "DEVOLUCAO";

defineSource("vendasPagamentos", {
  permission: "vendas.pedido.consulta",
  run: (context, filter) =>
    [...sales(context, filter)].flatMap((order) =>
      (order.pagamentos ?? [])
        .filter((payment) => isEffective(payment) && !isExchange(context, payment))
        .map((payment) => {
          const { formaPagamentoNome: forma, createdAt } = payment;
          return {
            numero: order.numero,
            cliente: order.pessoa?.nome,
            forma,
            valor: fromCents(keptCents(order, payment)),
            createdAt,
          };
        }),
    ),
});

const names: Partial<Record<ReportTypeJson, string>> = {
  REPORT_TYPE_PRODUCTS: "VendasPorProduto",
  REPORT_TYPE_SELLERS: "VendasPorVendedor",
  REPORT_TYPE_PAYMENTS: "VendasPorPagamento",
};

rule(
  PedidoToolsService.method.report,
  async ({ listRequest = {}, reportType, tipoRelatorio, sendByEmail }, context) => {
    const modulo = "pedido_relatorios";
    const name = tipoRelatorio || names[reportType ?? "REPORT_TYPE_SALES"] || "PedidosLista";
    const { datasource = "vendas" } = findReport(context, { nome: name, modulo });
    const data = await readSource(context, datasource, orderFilter(listRequest, context));
    return { response: await reportAnswer(context, { modulo, name, data: { data }, mail: sendByEmail }) };
  },
);
