/** The general closing as a page to show and to print. */
import type { ResumoGeralResponseJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { formatDatetime } from "@/core/format/dates";
import { escapeHtml } from "@/core/format/html";
import { formataDinheiro, toNumber } from "@/core/format/numbers";
import { paymentTypeText } from "@/modules/titles/shared/paymentTypes";

/**
 * Escapes its text, so callers pass plain text; markup or text escaped before would show up
 * literally.
 */
const cell = (text: unknown, isAmount = false) => `<td${isAmount ? ' class="amount"' : ""}>${escapeHtml(text)}</td>`;
const row = (label: string, amount: unknown) => `<tr>${cell(label)}${cell(formataDinheiro(amount), true)}</tr>`;
/**
 * The `align` attribute keeps the total on the right where the summary is shown without `style`,
 * as browsers centre a `th` by default.
 */
const totalRow = (label: string, amount: unknown) =>
  `<tr><th>${escapeHtml(label)}</th><th class="amount" align="right">${escapeHtml(formataDinheiro(amount))}</th></tr>`;
/**
 * Takes finished `<tr>` strings and joins them unescaped.
 */
const table = (...rows: string[]) => `<table>${rows.join("")}</table>`;
/**
 * Without rows the heading goes too, so a list that is empty leaves no trace on the page.
 */
const section = (title: string, rows: string[]) =>
  rows.length ? `<h2>${escapeHtml(title)}</h2>${table(...rows)}` : "";
/**
 * Gives a list to spread into the rows: one row for 3, none for 0 or a missing amount.
 */
const ifAny = (label: string, amount: unknown) => (toNumber(amount) !== 0 ? [row(label, amount)] : []);

/** A shortage is told by its sign, a surplus too. */
const differenceText = (amount: unknown): string => `${toNumber(amount) > 0 ? "+" : ""}${formataDinheiro(amount)}`;

/**
 * Returns a fragment without head or styles, which `printDocument` can wrap. Missing lists count
 * as empty. The main rows appear even at zero, while the "Outras" rows and the sections made from
 * lists appear only when they have something to say.
 */
export function summaryHtml(summary: ResumoGeralResponseJson): string {
  const { formasPagamento = [], sangriasPorModalidade = [], pagamentosLista = [], operadores = [] } = summary;
  // From the third heading on the columns are amounts. The order has to stay in step with the
  // cells of `operators` below.
  const headings = ["Operador", "Período", "Apurado", "Informado", "Diferença"]
    .map((text, index) => `<th${index > 1 ? ' class="amount"' : ""}>${text}</th>`)
    .join("");
  // A missing operator or number leaves its place blank instead of printing "undefined". The
  // difference goes through `differenceText`: 5 gets a plus in front, -5 reads "R$ -5,00".
  const operators = operadores.map(
    ({ operador, numero, dataHoraInicial, dataHoraFinal, apurado, informado, diferenca }) =>
      `<tr>${cell(`${operador ?? ""} (nº ${numero ?? ""})`)}${cell(`${formatDatetime(dataHoraInicial)} a ${formatDatetime(dataHoraFinal)}`)}` +
      `${cell(formataDinheiro(apurado), true)}${cell(formataDinheiro(informado), true)}${cell(differenceText(diferenca), true)}</tr>`,
  );
  // The array's order is the order on the page. Parts left out are empty strings, which add only a
  // blank line to the HTML.
  return [
    `<p>Período: ${escapeHtml(formatDatetime(summary.dataHoraInicial))} a ${escapeHtml(formatDatetime(summary.dataHoraFinal))}</p>`,
    section("Entradas", [
      row("Troco de abertura", summary.trocoAbertura),
      row(`Vendas (${summary.quantidadeVendas ?? 0})`, summary.vendas),
      row("Recebimentos", summary.recebimentos),
      row("Suprimentos", summary.suprimentos),
      ...ifAny("Outras entradas", summary.outrasEntradas),
      totalRow("Total das entradas", summary.totalEntradas),
    ]),
    section(
      "Formas de pagamento",
      formasPagamento.map(({ modalidade = "", valor }) => row(paymentTypeText(modalidade), valor)),
    ),
    section("Saídas", [
      row("Pagamentos", summary.pagamentos),
      row("Sangrias", summary.sangrias),
      ...ifAny("Outras saídas", summary.outrasSaidas),
      totalRow("Total das saídas", summary.totalSaidas),
    ]),
    section(
      "Sangrias por modalidade",
      sangriasPorModalidade.map(({ modalidade, quantidade, valor }) =>
        row(`${paymentTypeText(modalidade)} (${quantidade ?? 0})`, valor),
      ),
    ),
    section(
      "Pagamentos",
      pagamentosLista.map(({ descricao = "", categoria, valor }) =>
        row(categoria ? `${descricao} · ${categoria}` : descricao, valor),
      ),
    ),
    operators.length ? `<h2>Fechamentos dos operadores</h2>${table(`<tr>${headings}</tr>`, ...operators)}` : "",
    table(
      row("Saldo nos caixas", summary.saldo),
      `<tr>${cell("Diferença dos fechamentos")}${cell(differenceText(summary.diferenca), true)}</tr>`,
    ),
  ].join("\n");
}

/**
 * Goes into the page as it is, without escaping. `.amount` wins over the left alignment of `td,
 * th` because a class outranks element names, whatever their order here.
 */
const style = `
  @page { size: A4; margin: 10mm; }
  body { font: 12px/1.5 Arial, Helvetica, sans-serif; color: #111; }
  h1 { margin: 0; font-size: 18px; }
  h2 { margin: 14px 0 4px; padding-bottom: 2px; border-bottom: 1px solid #333; font-size: 13px; }
  table { width: 100%; border-collapse: collapse; margin-bottom: 6px; }
  td, th { padding: 3px 4px; border-bottom: 1px solid #ddd; text-align: left; }
  .amount { text-align: right; white-space: nowrap; }
`;

/**
 * Title and subtitle are escaped, so "A & B" becomes "A &amp; B". The sections are inserted as
 * they come and must already be HTML with their texts escaped, as `summaryHtml` returns it.
 */
export const printDocument = (title: string, subtitle: string, ...sections: string[]): string =>
  `<!DOCTYPE html><html lang="pt-br"><head><meta charset="UTF-8"><title>${escapeHtml(title)}</title><style>${style}</style></head>` +
  `<body><h1>${escapeHtml(title)}</h1><p>${escapeHtml(subtitle)}</p>${sections.join("\n")}</body></html>`;
