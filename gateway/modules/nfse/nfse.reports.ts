/*
 * Defines two printed reports as plain data: the sheet of a single note and a list of notes with
 * totals. Nothing is computed here. Tokens in braces name members of the data that is printed, a
 * suffix such as |moeda names a format, and a when entry ties its block to a member. The sheet is
 * built by hand from rows and cells, while the list leaves its frame to listLayout and gives only
 * the columns.
 */
import type { Block } from "../../../src/modules/reports/shared/layout.ts";
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import { cell, heading, row } from "../reports/shared/cells.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * Builds a right-aligned cell whose token is made from the member's name: money("ISS", "iss")
 * gives the text {iss}. The token carries no format, unlike the amounts in the table of services,
 * which end in |moeda. The width is a share of the row and is 1 unless told otherwise.
 */
const money = (label: string, member: string, width = 1): Block =>
  cell(label, `{${member}}`, width, { align: "right" });

/**
 * One print may hold several notes: the outer block repeats for each of notas, and the page break
 * stands under outra at the top of the block. The three columns of the head share widths of 5, 3
 * and 2. Optional parts, such as the telephone, the QR code, the remarks and the lines on
 * replacement and cancellation, hang on a when with the member they print. In the row of the net
 * value, space stands before the spread, so a space returned by row would win over the 1.5.
 */
const sheet: ReportDefinition = {
  modulo: "nfse_impressao_danfse",
  nome: "DANFSe",
  descricao: "DANFSe em A4",
  categoria: "Fiscal",
  padrao: true,
  template: {
    page: { size: "A4", fontSize: 8 },
    content: [
      {
        each: "notas",
        content: [
          { when: "outra", pageBreak: true },
          {
            box: true,
            columns: [
              {
                width: 5,
                content: [
                  { text: "{prestador.nome}", bold: true, size: 10 },
                  { text: "CNPJ {prestador.cpfCnpj|cpfCnpj}  Inscrição municipal {prestador.im}", size: 7 },
                  { text: "{prestador.endereco}", size: 7 },
                  { text: "{prestador.cidade}", size: 7 },
                  { when: "prestador.telefone", text: "{prestador.telefone}", size: 7 },
                ],
              },
              {
                width: 3,
                content: [
                  { text: "DANFSe", bold: true, size: 12, align: "center" },
                  { text: "Documento Auxiliar da Nota Fiscal de Serviço Eletrônica", size: 6, align: "center" },
                  { text: "Nº {numero}", size: 11, align: "center", bold: true },
                ],
              },
              { width: 2, content: [{ when: "qrCode", qrcode: "{qrCode}", width: 22, align: "center" }] },
            ],
          },
          { text: "{aviso}", bold: true, size: 12, align: "center", color: "#b00020", space: 1 },
          row(cell("Chave de acesso", "{chave}", 5), cell("Código de verificação", "{codigoVerificacao}", 2)),
          row(
            cell("Competência", "{competencia}"),
            cell("Emissão", "{emissao}"),
            cell("DPS", "{rps}"),
            cell("Local da prestação", "{local}"),
            cell("ISS devido em", "{incidencia}"),
          ),
          heading("TOMADOR DO SERVIÇO"),
          row(
            cell("Nome / razão social", "{tomador.nome}", 4),
            cell("CNPJ / CPF", "{tomador.cpfCnpj|cpfCnpj}", 2),
            cell("Inscrição municipal", "{tomador.im}", 2),
          ),
          row(
            cell("Endereço", "{tomador.endereco}", 4),
            cell("Município", "{tomador.cidade}", 3),
            cell("Contato", "{tomador.email} {tomador.telefone}", 3),
          ),
          heading("SERVIÇOS PRESTADOS"),
          row(
            cell("Código de tributação nacional", "{codigoNacional}"),
            cell("NBS", "{codigoNbs}"),
            cell("Descrição do código", "{descricaoCodigo}", 4),
          ),
          {
            table: {
              rows: "servicos",
              columns: [
                { title: "Serviço", value: "{nome}", width: 50 },
                { title: "Qtd.", value: "{quantidade|quantidade}", width: 10, align: "right" },
                { title: "Un.", value: "{un}", width: 8 },
                { title: "Unitário", value: "{valorUnitario|preco}", width: 14, align: "right" },
                { title: "Total", value: "{total|moeda}", width: 16, align: "right" },
              ],
            },
          },
          heading("ISS"),
          row(
            money("Valor dos serviços", "subtotal"),
            money("Descontos", "desconto"),
            money("Valor da nota", "total"),
            money("Base de cálculo", "base"),
            cell("Alíquota", "{aliquota|percentual}", 1, { align: "right" }),
            money("ISS", "iss"),
          ),
          { text: "{issTexto}", size: 7 },
          heading("TRIBUTOS FEDERAIS, IBS E CBS"),
          row(
            money("PIS", "pis"),
            money("COFINS", "cofins"),
            money("INSS retido", "inss"),
            money("IR retido", "ir"),
            money("CSLL retida", "csll"),
            money("IBS", "ibs"),
            money("CBS", "cbs"),
          ),
          { when: "pisCofins", text: "PIS e COFINS retidos pelo tomador", size: 7 },
          {
            space: 1.5,
            ...row(
              money("Total retido", "retido"),
              money("Desconto condicional", "condicional"),
              cell("VALOR LÍQUIDO", "{liquido}", 2, { align: "right", bold: true, size: 11 }),
            ),
          },
          { when: "substitui", text: "{substitui}", bold: true, space: 1.5 },
          { when: "substituida", text: "{substituida}", bold: true, space: 1.5 },
          { when: "cancelamento", text: "{cancelamento}", bold: true, space: 1.5 },
          { when: "obs", content: [heading("OBSERVAÇÕES"), { text: "{obs}", size: 7, box: true }] },
        ],
      },
    ],
  },
};

/**
 * Unlike the sheet, this one names a datasource, and its members are those of the stored note,
 * such as impostos.issValor, so dates and amounts need their format in the token. The eight widths
 * add up to 100 (8 + 12 + 17 + 13 + 13 + 12 + 12 + 13); a wider column has to take its share from
 * another. The four amounts are marked for a total.
 */
const list: ReportDefinition = {
  modulo: "nfse_relatorio",
  nome: "NfseRelacao",
  descricao: "Relação de NFS-e, com impostos e retenções",
  categoria: "Fiscal",
  padrao: true,
  datasource: "notasServico",
  template: listLayout([
    { title: "Número", value: "{numero}", width: 8 },
    { title: "Competência", value: "{dataCompetencia|data}", width: 12 },
    { title: "Tomador", value: "{tomador.nome}", width: 17 },
    { title: "Situação", value: "{situacaoTexto}", width: 13 },
    { title: "Valor", value: "{total|moeda}", width: 13, total: true },
    { title: "ISS", value: "{impostos.issValor|moeda}", width: 12, total: true },
    { title: "Retido", value: "{impostos.valorRetido|moeda}", width: 12, total: true },
    { title: "Líquido", value: "{impostos.valorLiquido|moeda}", width: 13, total: true },
  ]),
};

/**
 * Both definitions leave in one array, the sheet first. Each has its own modulo and is marked
 * padrao.
 */
export default [sheet, list];
