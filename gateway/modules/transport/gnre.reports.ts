/*
 * Lays out the printed GNRE guide as data: a tree of texts, rows, one table and two conditional
 * blocks. The placeholders in braces are filled from the object that printed builds in
 * gnre.rules.ts, which finds this sheet by its modulo.
 */
import { cell, heading, row } from "../reports/shared/cells.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * Names in braces must match the keys of that object, so rename them in both places. The item's
 * valor arrives as a number and is formatted here by "moeda", while total is already text. The
 * five column widths add up to 100. Additional information and payment line come as empty texts
 * when the guide has none, and their blocks hang on that; the barcode hangs on linha, not on
 * barras.
 */
const sheet: ReportDefinition = {
  modulo: "gnre_impressao_guia",
  nome: "GuiaGnre",
  descricao: "Guia GNRE em A4",
  categoria: "Fiscal",
  padrao: true,
  template: {
    page: { size: "A4", fontSize: 8 },
    content: [
      { text: "Guia Nacional de Recolhimento de Tributos Estaduais - GNRE", bold: true, size: 12, align: "center" },
      { text: "{aviso}", bold: true, size: 12, align: "center", color: "#b00020", space: 1 },
      row(
        cell("UF favorecida", "{uf}", 1, { bold: true }),
        cell("Nosso número", "{nossoNumero}", 2),
        cell("Recibo", "{recibo}", 2),
        cell("Emissão", "{emissao}", 2),
      ),
      heading("CONTRIBUINTE EMITENTE"),
      row(
        cell("Nome / razão social", "{contribuinte.nome}", 4),
        cell("CPF / CNPJ", "{contribuinte.documento}", 2),
        cell("Inscrição estadual", "{contribuinte.ie}", 2),
      ),
      row(cell("Endereço", "{contribuinte.endereco}")),
      heading("RECEITAS"),
      {
        table: {
          rows: "itens",
          columns: [
            { title: "Receita", value: "{receita}", width: 12 },
            { title: "Documento de origem", value: "{documento}", width: 20 },
            { title: "Destinatário", value: "{destinatario}", width: 36 },
            { title: "Vencimento", value: "{vencimento}", width: 14 },
            { title: "Valor", value: "{valor|moeda}", width: 18, align: "right" },
          ],
        },
      },
      row(
        cell("Pagar até", "{pagamento}", 1, { bold: true, size: 11 }),
        cell("Total a recolher", "{total}", 1, { bold: true, size: 11, align: "right" }),
      ),
      {
        when: "informacoes",
        content: [heading("INFORMAÇÕES COMPLEMENTARES"), { text: "{informacoes}", size: 8, box: true }],
      },
      {
        when: "linha",
        content: [
          { text: "{linha}", bold: true, size: 11, align: "center", space: 4 },
          { barcode: "{barras}", width: 110, height: 14, align: "center", space: 1 },
        ],
      },
    ],
  },
};

export default [sheet];
