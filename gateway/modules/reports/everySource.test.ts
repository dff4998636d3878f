/** What reports show is what the lists of the same records hold, and their totals are the sums of these lists. */
import { rmSync } from "node:fs";
import { afterAll, expect, it } from "vitest";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { sum } from "../../../src/core/money/money.ts";
import { openPrint } from "../../../src/modules/reports/shared/print.ts";
import { catalogs } from "../../core/catalogs.ts";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { findRoute } from "../../core/routes.ts";
import { Store } from "../../core/store.ts";
import { copyOfSamples, user } from "../../testData.ts";
import { returns } from "../policies/shared/returns.ts";
import { inReais } from "../titles/shared/debt.ts";
import { makeTitles } from "../titles/shared/titles.ts";
import { systemReports } from "./shared/definitions.ts";
import { fullFilter, readSource } from "./shared/sources.ts";

/**
 * The tests write to the store, so they work on a copy of the samples. The first Context exists
 * only to find the user for the second one.
 */
const folder = await copyOfSamples();
const store = new Store(folder);
const context = new Context(store, {
  user: new Context(store).users.first({ match: { email: user } }),
  orgId: "serra-azul",
});
// The store is closed before its folder is deleted, as it may still hold files open there.
afterAll(() => (store.close(), rmSync(folder, { recursive: true })));

type Row = Record<string, string | number | undefined>;

/**
 * Runs a route as a POST would, without a server: find it, admit the context to it, then run it
 * with the parameters from the path.
 */
async function call(path: string, body: JsonObject): Promise<JsonObject> {
  const { route, parameters } = findRoute("POST", path)!;
  context.admit(route);
  return (await route.run(body, parameters, context)) as JsonObject;
}

/** Sources that add records up: what all their rows come to. */
const countOf: Record<string, ((rows: Row[]) => number) | undefined> = {
  ...Object.fromEntries(
    ["Canal", "Departamento", "Operador"].map((by) => [
      `AtendimentosPor${by}`,
      (rows) => sum(rows.map((row) => row.cases)),
    ]),
  ),
  vendasPainel: undefined,
  vendasProdutos: undefined,
  vendasPagamentos: undefined,
};

it("has a source with the records of every list", async () => {
  // Mismatches are collected rather than asserted one by one, so a single run names all modules
  // that differ.
  const wrong: string[] = [];
  for (const module of catalogs.keys()) {
    // A module listed with undefined is skipped, while one that is not listed at all goes on and
    // is counted by distinct records.
    if (module in countOf && !countOf[module]) continue;
    // Both sides start from the same empty filter, or the counts would not be comparable.
    const filter = fullFilter(context, module, {}) as JsonObject;
    const rows = (await readSource(context, module, {})) as Row[];
    // Goods that came back stand beside their sale.
    const count = countOf[module]?.(rows) ?? new Set(rows.map(({ id, numero }) => id ?? numero)).size;
    // The total may arrive as text, hence the conversion before comparing.
    const { filteredTotal } = await call("/filters/facets", { module, filter });
    if (count !== Number(filteredTotal)) wrong.push(`${module}: ${count} of ${filteredTotal}`);
  }
  expect(wrong).toEqual([]);
});

/** The last line of a report's table, as it is printed. */
async function totalsOf(reportName: string) {
  // Takes the path of a real print: the system layout, its data from the route, then the opened
  // document. The table must be the first block of the content.
  const { datasource = "", template = "" } = systemReports.find(({ nome }) => nome === reportName)!;
  const { reportData } = (await call("/reports/data", { datasource, reportName })) as { reportData: { data: string } };
  const print = openPrint({ template, data: JSON.parse(reportData.data) });
  const table = print?.kind === "document" ? print.document.content[0] : undefined;
  const last = table?.kind === "table" ? table.lines.at(-1) : undefined;
  // Cells without a number are dropped, but a 0 stays, since ?? replaces only null and undefined.
  // If the last line is no total, the result is false and the comparison fails.
  return last?.kind === "total" && { text: last.text, sums: last.cells.flatMap((cell) => cell?.number ?? []) };
}

/**
 * Receivables and payables differ only in tipo. Cancelled titles and those with baixadoSistema are
 * left out, and both amounts are converted to reais before they are added.
 */
const titles = (tipo: string) => ({
  list: "/contas/list",
  body: { tipo },
  counts: ({ situacao, baixadoSistema }: Row) => situacao !== "CANCELADO" && !baixadoSistema,
  sums: (row: Row) => [row.valor, row.divida].map((amount) => inReais(row as ContasJson, Number(amount ?? 0))),
});

/**
 * How to work out the expected totals from a list: counts picks the rows, sums gives the amounts
 * of a row in the order of the printed columns.
 */
interface Sums {
  list: string;
  body?: JsonObject;
  counts: (row: Row) => boolean;
  sums: (row: Row) => (string | number | undefined)[];
  /**
   * Further amounts that are not in the list, in the same column order as sums.
   */
  more?: () => number[][];
}

it.each<[string, string, Sums]>([
  ["ContasReceberLista", "Total, sem canceladas e reunidas em outras", titles("rec")],
  ["ContasPagarLista", "Total", titles("pag")],
  [
    "fechamentoCaixaLista",
    "Total, sem rejeitados",
    {
      list: "/fechamento-caixa/list",
      counts: ({ situacao }) => situacao !== "REJEITADO",
      sums: ({ apurado, informado, diferenca }) => [apurado, informado, diferenca],
    },
  ],
  [
    "PedidosCompraLista",
    "Total, sem cancelados",
    {
      list: "/purchase-orders/list",
      counts: ({ status }) => status !== "PURCHASE_ORDER_STATUS_CANCELED",
      sums: ({ totalAmount }) => [totalAmount],
    },
  ],
  [
    "PedidosLista",
    "Total",
    {
      list: "/pedidos/list",
      body: { tipo: "ped" },
      // Names the situations that count, so a row in some other situation stays out of the
      // expected total.
      counts: ({ situacao }) => situacao === "PENDENTE" || situacao === "FECHADO",
      sums: ({ valorTotal }) => [valorTotal],
      // What came back stands beside the sales.
      more: () =>
        returns(context)
          .list({ match: { situacao: "FINALIZADA" } })
          .map(({ total }) => [-Number(total)]),
    },
  ],
])(
  "the totals of %s are the sums of its list",
  async (report, text, { list, body = {}, counts, sums, more = () => [] }) => {
    // Adds a title of 100 in USD and then writes an exchange rate of 5 into it, so that the lists
    // hold an amount that is not in reais.
    const [title] = makeTitles(context, { tipo: "rec", origem: "ENTRADA", origemId: "dólar" }, [
      { key: "1", descricao: "Vendida em dólares", valor: 100, tipoMoeda: "USD" },
    ]);
    store.put("contas.Contas", "serra-azul", { id: title!.id!, data: { ...title, cotacaoMoeda: 5 } as JsonObject });
    // Takes the first array in the answer, since each list names its rows differently.
    const rows = (Object.values(await call(list, body)).find(Array.isArray) as Row[]).filter(counts);
    // Without this, an empty list would compare nothing with nothing and pass.
    expect(rows.length).toBeGreaterThan(5);
    const amounts = [...rows.map(sums), ...more()];
    // An empty row shows how many columns there are, so sums must cope with missing fields. Rows
    // [10, 4] and [5, 1] give [15, 5].
    const expected = sums({}).map((_, column) => sum(amounts.map((own) => Number(own[column] ?? 0))));
    expect(await totalsOf(report)).toEqual({ text, sums: expected });
  },
);
