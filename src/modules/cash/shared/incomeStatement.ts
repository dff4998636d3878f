/** The income statement: postings added up along the chart of accounts. For client and gateway. */
import type { DreItemJson, DreJson } from "#schema/financial/financial_pb.js";
import type { PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { harmless } from "../../../core/format/csv.ts";
import { escapeXml as escapeHtml } from "../../reports/shared/escape.ts";
import { asPercent, fromCents, toCents, type Cents } from "../../../core/money/money.ts";
import { formataNumero, toNumber } from "../../../core/format/numbers.ts";

/** What was earned or spent on an account; entries and exits are told apart. */
export interface Posting {
  accountId: string;
  amount: Cents;
  /** How many postings this one sums up. */
  count?: number;
}

/** The type of accounts for loans, what the owners bring in or take out, and the like: money that is neither earned nor spent. */
export const OUTSIDE = "F";

const natural = new Intl.Collator("pt-BR", { numeric: true });
export const byCode = (a: { codigo?: string }, b: { codigo?: string }): number =>
  natural.compare(a.codigo ?? "", b.codigo ?? "");

export function addUp(postings: Iterable<Posting>, chart: readonly PlanoContaJson[]): DreJson {
  const accounts = new Map(chart.map((account) => [account.id!, account]));
  const sums = new Map<string, { count: number; cents: Cents }>();
  let [income, result] = [0, 0];
  for (const { accountId, amount, count: own = 1 } of postings) {
    const account = accounts.get(accountId);
    if (account?.tipo === OUTSIDE) continue;
    result += amount;
    // An account that takes back income, such as a cancelled sale, makes the income smaller.
    const isIncome = account?.tipo ? /^R/.test(account.tipo) : amount > 0;
    if (isIncome) income += amount;
    const seen = new Set<string>();
    for (let id = account ? accountId : ""; !seen.has(id); id = accounts.get(id)?.parentId ?? "") {
      // The top of the tree is no account; what has none stands under the empty id.
      if (!id && account) break;
      seen.add(id);
      const { count = 0, cents = 0 } = sums.get(id) ?? {};
      sums.set(id, { count: count + own, cents: cents + amount });
      if (!id) break;
    }
  }
  const parents = new Set(chart.map(({ parentId }) => parentId));
  const item = (id: string, account: PlanoContaJson): DreItemJson[] => {
    const sum = sums.get(id);
    if (!sum) return [];
    const { codigo = "", nome = "" } = account;
    return [
      {
        id: id || "none",
        chartOfAccountId: id,
        chartOfAccountCode: codigo,
        chartOfAccountName: nome,
        count: sum.count,
        realized: fromCents(sum.cents),
        group: Boolean(id) && parents.has(id),
        level: codigo ? codigo.split(".").length - 1 : 0,
      },
    ];
  };
  return {
    items: [
      ...chart.toSorted(byCode).flatMap((account) => item(account.id!, account)),
      ...item("", { nome: "Sem categoria" }),
    ],
    warnings: sums.has("") ? ['Há lançamentos sem conta do plano. Eles estão na linha "Sem categoria".'] : [],
    income: fromCents(income),
    result: fromCents(result),
  };
}

/** The line's share of all income. */
export const shareText = ({ realized }: DreItemJson, { income }: DreJson): string =>
  `${formataNumero(asPercent(toCents(realized), toCents(income)), 2)}%`;

const decimals = (value: unknown) =>
  fromCents(toCents(toNumber(value)))
    .toFixed(2)
    .replace(".", ",");

export function statementCsv(dre: DreJson): string {
  const rows = (dre.items ?? []).map((item) => [
    harmless(item.chartOfAccountCode ?? ""),
    harmless(item.chartOfAccountName ?? ""),
    String(item.count ?? 0),
    shareText(item, dre),
    decimals(item.realized),
  ]);
  const cell = (text: string) => `"${text.replaceAll('"', '""')}"`;
  return `\uFEFF${[["Código", "Conta", "Lançamentos", "AV %", "Valor"], ...rows].map((row) => row.map(cell).join(";")).join("\n")}`;
}

export function statementHtml(dre: DreJson, company: string, period: string): string {
  const line = (item: DreItemJson) =>
    `<tr${item.group ? ' class="group"' : ""}><td style="padding-left:${(item.level ?? 0) * 14 + 4}px">${escapeHtml(`${item.chartOfAccountCode ?? ""} ${item.chartOfAccountName ?? ""}`.trim())}</td>` +
    `<td class="n">${item.count ?? 0}</td><td class="n">${shareText(item, dre)}</td><td class="n">${formataNumero(item.realized)}</td></tr>`;
  return (
    `<!DOCTYPE html><html lang="pt-br"><head><meta charset="UTF-8"><title>DRE</title><style>@page{size:A4;margin:10mm}body{font:12px/1.5 Arial,sans-serif}` +
    `table{width:100%;border-collapse:collapse}td,th{padding:3px 4px;border-bottom:1px solid #ddd;text-align:left}.n{text-align:right}.group,tfoot{font-weight:bold}</style></head>` +
    `<body><h1>Demonstração do resultado</h1><p>${escapeHtml(company)} · ${escapeHtml(period)}</p><table><thead><tr><th>Conta</th><th class="n">Lançamentos</th><th class="n">AV %</th><th class="n">Valor</th></tr></thead>` +
    `<tbody>${(dre.items ?? []).map(line).join("")}</tbody><tfoot><tr><td colspan="2">Resultado</td><td class="n">${shareText({ realized: dre.result }, dre)}</td><td class="n">${formataNumero(dre.result)}</td></tr></tfoot></table>` +
    `${(dre.warnings ?? []).map((warning) => `<p>${escapeHtml(warning)}</p>`).join("")}</body></html>`
  );
}
