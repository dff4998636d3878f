/**
 * A price table may name prices in reais, which stay when the products' own ones change. Nobody sees it: a rise never reaches these customers,
 * and after a lower price they pay more than everybody else. So whoever looks after the tables hears of it the next morning.
 */
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import type { Context } from "../../core/context.ts";
import { MOST_NAMES } from "../../core/dayNotices.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";

const kept = defineEvent({
  key: "produtos.tabela_preco.fixos",
  name: "Preços fixos em tabelas de preço",
  description: "O preço de produtos mudou, e o que uma tabela cobra por eles em reais ficou como estava",
  group: "vendas",
  permission: "estoque.tabela_preco.altera",
});

const TOLD = "gateway.FixedPricesTold";

interface Change {
  before: number;
  now: number;
  at: string;
}

/** What became of the cash price from one moment to another; nothing if it came back. */
function changeOf({ historicoPreco = [] }: ProdutoJson, from: string, until: string): Change | undefined {
  const changes = historicoPreco.filter(
    ({ tipoPreco, data = "" }) => tipoPreco === "avista" && data >= from && data < until,
  );
  const [before, now] = [changes[0]?.precoAnterior, changes.at(-1)?.valor];
  return before && now && before !== now ? { before, now, at: changes.at(-1)!.data! } : undefined;
}

export function tellFixedPrices(context: Context): void {
  const { store, orgId } = context;
  const until = startOf(today());
  const from = String(store.get(TOLD, orgId, "last")?.data.until ?? startOf(addDays(today(), -1)));
  const tables = context
    .records(TabelaPrecoSchema)
    .list()
    .filter(({ inativa, itens = [] }) => !inativa && itens.some(({ preco }) => preco));
  if (!tables.length || from >= until) return;
  const conditions = [{ fieldName: "historicoPreco[*].data", operator: "GTE", value: from }] as const;
  const changes = new Map<string, Change & { nome: string }>();
  for (const product of context.records(ProdutoSchema).iterate({ conditions: [...conditions] })) {
    const change = changeOf(product, from, until);
    if (change) changes.set(product.id!, { ...change, nome: product.nome! });
  }
  const lines = tables.flatMap(({ nome, itens = [], fields }) =>
    itens.flatMap(({ produtoId = "", preco }) => {
      const change = changes.get(produtoId);
      // Who has saved the table since has seen both prices side by side.
      if (!change || !preco || (fields?.updatedAt ?? "") > change.at) return [];
      const [price, before, now] = [preco, change.before, change.now].map((value) => formataDinheiro(value));
      return `${nome}: ${change.nome} continua por ${price}, e à vista passou de ${before} a ${now}`;
    }),
  );
  context.transaction(() => {
    store.put(TOLD, orgId, { id: "last", data: { until } });
    if (!lines.length) return;
    notify(context, {
      event: kept,
      title: countText(
        lines.length,
        "preço fixo de tabela não acompanhou o produto",
        "preços fixos de tabelas não acompanharam os produtos",
      ),
      body: [...lines.slice(0, MOST_NAMES), ...(lines.length > MOST_NAMES ? ["…"] : [])].join("\n"),
      actionUrl: "/tabelas-preco",
    });
  });
}
everyDay(tellFixedPrices);
