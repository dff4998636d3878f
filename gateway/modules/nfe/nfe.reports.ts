/*
 * Lays out four printed documents as data: a note in A4, its correction letter, a consumer note on
 * a roll, and the price changes made at acceptance. Nothing is calculated here. Braces name a
 * member of the data given for printing, and the word after a bar names its format, as in
 * "{total|moeda}". Blocks with "when" depend on a member, while "each" and "rows" go through a
 * list, inside which names belong to the row and not to the note. Whoever prepares the data must
 * therefore use exactly these member names.
 */
import type { Block } from "../../../src/modules/reports/shared/layout.ts";
import { cell, heading, row } from "../reports/shared/cells.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * Builds the placeholder from a bare member name: money("Frete", "totalFrete") gives a cell with
 * the text "{totalFrete|moeda}", aligned right. Pass the name without braces or format, as both
 * are added here. Calls without a width get 1, so the cells of a row made only of such calls are
 * equally wide.
 */
const money = (label: string, member: string, width = 1): Block =>
  cell(label, `{${member}|moeda}`, width, { align: "right" });

/** Header of each page: issuer, note, key, and a warning if it is not valid. */
const head: Block[] = [
  {
    box: true,
    columns: [
      {
        width: 4,
        content: [
          { text: "{emitente.nome}", bold: true, size: 10 },
          { text: "{emitente.endereco}", size: 7 },
          { text: "{emitente.cidade}", size: 7 },
          { when: "emitente.telefone", text: "{emitente.telefone}", size: 7 },
        ],
      },
      {
        width: 2,
        content: [
          { text: "DANFE", bold: true, size: 12, align: "center" },
          { text: "Documento Auxiliar da Nota Fiscal Eletrônica", size: 6, align: "center" },
          { text: "{operacao}", size: 8, align: "center", bold: true },
          { text: "Nº {numeroTexto}  SÉRIE {serieTexto}", size: 8, align: "center", bold: true },
        ],
      },
      {
        width: 4,
        content: [
          { when: "chave", barcode: "{chave}", height: 10, width: 70 },
          { label: "Chave de acesso", text: "{chave|chave}", size: 7 },
        ],
      },
    ],
  },
  { text: "{aviso}", bold: true, size: 11, align: "center", color: "#b00020", space: 1 },
];

/**
 * Expects data prepared for printing, not the stored note. Product rows carry their taxes
 * directly, as in "icms.valor", where stored items keep them under impostos, and members ending in
 * Texto are printed without a format, so they must arrive formatted. The headings of duplicatas
 * and of additional data stand inside their "when" blocks and go away with them. The heading for
 * carrier and volumes stands outside, because the carrier's row below it is printed even if the
 * note has no volumes. The products' table has twelve columns, and so a smaller type than the rest
 * of the page.
 */
const sheet: ReportDefinition = {
  modulo: "nfe_impressao_danfe",
  nome: "DANFE",
  descricao: "DANFE em A4",
  categoria: "Fiscal",
  padrao: true,
  template: {
    page: { size: "A4", fontSize: 8 },
    header: head,
    content: [
      row(
        cell("Natureza da operação", "{naturezaOperacao}", 2),
        cell("Protocolo de autorização", "{protocoloTexto}", 2),
      ),
      row(cell("Inscrição estadual", "{emitente.ie}"), cell("CNPJ", "{emitente.cpfCnpj|cpfCnpj}")),
      heading("DESTINATÁRIO / REMETENTE"),
      row(
        cell("Nome / razão social", "{destinatario.nome}", 4),
        cell("CNPJ / CPF", "{destinatario.cpfCnpj|cpfCnpj}", 2),
        cell("Emissão", "{emissaoData}"),
      ),
      row(
        cell("Endereço", "{destinatario.endereco}", 4),
        cell("Município", "{destinatario.cidade}", 3),
        cell("Saída", "{dataHoraSaida|data}"),
      ),
      row(cell("Inscrição estadual", "{destinatario.ie}"), cell("Telefone", "{destinatario.telefone}")),
      {
        when: "duplicatas",
        content: [
          heading("FATURA / DUPLICATAS"),
          {
            table: {
              rows: "duplicatas",
              columns: [
                { title: "Número", value: "{numero}", width: 20 },
                { title: "Vencimento", value: "{vencimento|data}", width: 20 },
                { title: "Valor", value: "{valor|moeda}", width: 20, align: "right" },
              ],
            },
          },
        ],
      },
      heading("CÁLCULO DO IMPOSTO"),
      row(
        money("Base do ICMS", "valorIcmsBc"),
        money("Valor do ICMS", "valorIcms"),
        money("Base do ICMS ST", "valorIcmsStBc"),
        money("Valor do ICMS ST", "valorIcmsSt"),
        money("Total dos produtos", "subtotal"),
      ),
      row(
        money("Frete", "totalFrete"),
        money("Seguro", "totalSeguro"),
        money("Desconto", "totalDesconto"),
        money("Outras despesas", "totalOutrasDespesas"),
        money("Valor do IPI", "valorIpi"),
        money("TOTAL DA NOTA", "total"),
      ),
      row(
        money("Valor do PIS", "valorPis"),
        money("Valor da COFINS", "valorCofins"),
        money("Valor do IBS", "valorIbs"),
        money("Valor da CBS", "valorCbs"),
        money("Tributos aproximados", "totalTributos"),
      ),
      heading("TRANSPORTADOR / VOLUMES TRANSPORTADOS"),
      row(
        cell("Nome", "{transpNome}", 4),
        cell("Frete por conta", "{frete}", 2),
        cell("Placa", "{transpVeicPlaca} {transpVeicUf}"),
        cell("CNPJ / CPF", "{transpCpfCnpj|cpfCnpj}", 2),
      ),
      {
        when: "volumes",
        table: {
          rows: "volumes",
          columns: [
            { title: "Quantidade", value: "{quantidade|quantidade}", width: 15 },
            { title: "Espécie", value: "{especie}", width: 20 },
            { title: "Marca", value: "{marca}", width: 20 },
            { title: "Peso bruto", value: "{pesoBruto|numero:3}", width: 15, align: "right" },
            { title: "Peso líquido", value: "{pesoLiquido|numero:3}", width: 15, align: "right" },
          ],
        },
      },
      heading("DADOS DOS PRODUTOS"),
      {
        size: 6.5,
        table: {
          rows: "produtos",
          columns: [
            { title: "Código", value: "{codigo}", width: 9 },
            { title: "Descrição", value: "{nome}", width: 31 },
            { title: "NCM", value: "{ncm}", width: 8 },
            { title: "CST", value: "{cst}", width: 5 },
            { title: "CFOP", value: "{cfop}", width: 5 },
            { title: "Un.", value: "{un}", width: 4 },
            { title: "Qtd.", value: "{quantidade|quantidade}", width: 7, align: "right" },
            { title: "Unitário", value: "{unitarioTexto}", width: 8, align: "right" },
            { title: "Total", value: "{valorCobrado|numero:2}", width: 8, align: "right" },
            { title: "ICMS", value: "{icms.valor|numero:2}", width: 7, align: "right" },
            { title: "%", value: "{icms.aliquota|quantidade}", width: 4, align: "right" },
            { title: "IPI", value: "{ipi.valor|numero:2}", width: 6, align: "right" },
          ],
        },
      },
      { when: "obs", content: [heading("DADOS ADICIONAIS"), { text: "{obs}", size: 7, box: true }] },
    ],
  },
};

/**
 * Describes one letter of a note: sequencia, correcao and condicoes belong to the letter, while
 * issuer, recipient, number and key are those of the corrected note. The conditions of use come
 * with the data, so their wording is not to be changed here. The barcode has no "when", unlike the
 * one on the note's own sheet, so the data must bring an access key. There is no page header
 * either: if a long correction runs on to a second page, the note's data are not repeated there.
 */
const letter: ReportDefinition = {
  modulo: "cce_impressao",
  nome: "CartaCorrecao",
  descricao: "Carta de correção em A4",
  categoria: "Fiscal",
  padrao: true,
  template: {
    page: { size: "A4", fontSize: 9 },
    content: [
      { text: "CARTA DE CORREÇÃO ELETRÔNICA", bold: true, size: 13, align: "center", space: 2 },
      {
        text: "EMITIDA EM HOMOLOGAÇÃO - SEM VALOR FISCAL",
        bold: true,
        size: 11,
        align: "center",
        color: "#b00020",
        space: 2,
      },
      row(
        cell("Emitente", "{emitente.nome}", 4),
        cell("CNPJ", "{emitente.cpfCnpj|cpfCnpj}", 2),
        cell("Inscrição estadual", "{emitente.ie}", 2),
      ),
      row(
        cell("Destinatário", "{destinatario.nome}", 4),
        cell("CNPJ / CPF", "{destinatario.cpfCnpj|cpfCnpj}", 2),
        cell("Inscrição estadual", "{destinatario.ie}", 2),
      ),
      row(
        cell("NF-e", "Nº {numeroTexto}  SÉRIE {serieTexto}", 2),
        cell("Carta nº", "{sequencia}"),
        cell("Protocolo", "{protocoloTexto}", 3),
      ),
      { label: "Chave de acesso", text: "{chave|chave}", box: true },
      { barcode: "{chave}", height: 10, width: 90 },
      heading("CORREÇÃO"),
      { text: "{correcao}", box: true },
      heading("CONDIÇÕES DE USO"),
      { text: "{condicoes}", size: 7, box: true },
    ],
  },
};

/**
 * Gives just the width of the paper, as the length of a roll follows from the content. Each
 * product takes a line for code and name, one for quantity, price and charged value, and a third
 * if descontoValor is there. Discount, freight, surcharge and change have lines that depend on
 * their own members, whereas subtotal and the amount to pay are printed without a condition. Names
 * change their meaning with the place: "{valor}" among the payments is that of one payment,
 * "{total}" outside is the note's. The QR code, the address for consultation and the protocol may
 * be missing, and their blocks then drop out.
 */
const roll: ReportDefinition = {
  modulo: "nfce_impressao_danfe",
  nome: "DanfeNfce",
  descricao: "DANFE da NFC-e em bobina",
  categoria: "Fiscal",
  padrao: true,
  template: {
    page: { size: "80mm" },
    content: [
      { text: "{emitente.nome}", bold: true, size: 9, align: "center" },
      { text: "CNPJ {emitente.cpfCnpj|cpfCnpj}", size: 7, align: "center" },
      { text: "{emitente.endereco}", size: 7, align: "center" },
      { text: "{emitente.cidade}", size: 7, align: "center" },
      { line: "dashed" },
      { text: "Documento Auxiliar da Nota Fiscal de Consumidor Eletrônica", bold: true, size: 7.5, align: "center" },
      { text: "{aviso}", bold: true, size: 8, align: "center" },
      { line: "dashed" },
      {
        each: "produtos",
        content: [
          { text: "{codigo} {nome}", size: 7.5 },
          {
            columns: [
              { text: "{quantidade|quantidade} {un} x {valorUnitario|preco}", size: 7.5 },
              { text: "{valorCobrado|moeda}", size: 7.5, align: "right" },
            ],
          },
          { when: "descontoValor", text: "com desconto de {descontoValor|moeda}", size: 7 },
        ],
      },
      { line: "dashed" },
      { columns: [{ text: "Subtotal" }, { text: "{cobrado.subtotal|moeda}", align: "right" }] },
      {
        when: "cobrado.desconto",
        columns: [{ text: "Desconto" }, { text: "{cobrado.desconto|moeda}", align: "right" }],
      },
      { when: "totalFrete", columns: [{ text: "Frete" }, { text: "{totalFrete|moeda}", align: "right" }] },
      {
        when: "cobrado.acrescimo",
        columns: [{ text: "Acréscimo" }, { text: "{cobrado.acrescimo|moeda}", align: "right" }],
      },
      {
        columns: [
          { text: "VALOR A PAGAR", bold: true },
          { text: "{total|moeda}", bold: true, align: "right" },
        ],
      },
      {
        each: "pagamentos",
        content: [{ columns: [{ text: "{formaPagamentoNome}" }, { text: "{valor|moeda}", align: "right" }] }],
      },
      { when: "troco", columns: [{ text: "Troco" }, { text: "{troco|moeda}", align: "right" }] },
      { line: "dashed" },
      { when: "urlChave", text: "Consulte pela chave de acesso em {urlChave}", size: 7, align: "center" },
      { text: "{chave|chave}", size: 7, align: "center" },
      { text: "{destinatario.nome} {destinatario.cpfCnpj|cpfCnpj}", size: 7.5, align: "center", space: 1 },
      { text: "NFC-e nº {numeroTexto}  Série {serieTexto}  {emissaoTexto}", size: 7.5, align: "center", bold: true },
      { when: "protocoloTexto", text: "Protocolo de autorização {protocoloTexto}", size: 7, align: "center" },
      { when: "qrCode", qrcode: "{qrCode}", width: 34, align: "center", space: 2 },
      {
        when: "totalTributos",
        text: "Tributos totais incidentes (Lei Federal 12.741/2012): {totalTributos|moeda}",
        size: 7,
        align: "center",
        space: 1,
      },
    ],
  },
};

/**
 * Goes through a list of notes, so one print can cover several, each with its own table. The
 * template filters nothing: the data must bring only products whose prices were changed, or else
 * the text for an empty table, which says that no price changed, would not appear when it should.
 * Widths add up to 100, with 34 for the product and 11 for each of the six amounts, so a further
 * column must take its width from these. The wholesale price is shown without its former value.
 */
const prices: ReportDefinition = {
  modulo: "nfe_relatorio",
  nome: "NfeAlteracaoPreco",
  descricao: "Alterações de preços no aceite da nota",
  categoria: "Fiscal",
  padrao: true,
  template: {
    page: { size: "A4" },
    content: [
      {
        each: "notas",
        content: [
          { text: "NF-e {numero}  {pessoa.nome}", bold: true },
          {
            table: {
              rows: "produtos",
              empty: "O aceite desta nota não mudou preços.",
              columns: [
                { title: "Produto", value: "{produtoNome}", width: 34 },
                { title: "Custo", value: "{custoUnitario|preco}", width: 11, align: "right" },
                { title: "À vista antes", value: "{vendaPrecoAvistaAnterior|preco}", width: 11, align: "right" },
                { title: "À vista", value: "{vendaPrecoAvista|preco}", width: 11, align: "right" },
                { title: "A prazo antes", value: "{vendaPrecoAprazoAnterior|preco}", width: 11, align: "right" },
                { title: "A prazo", value: "{vendaPrecoAprazo|preco}", width: 11, align: "right" },
                { title: "Atacado", value: "{vendaPrecoAtacado|preco}", width: 11, align: "right" },
              ],
            },
          },
        ],
      },
    ],
  },
};

/**
 * The definitions above are not exported by themselves, so a new one takes effect only when added
 * to this list. Each of the four has a modulo and a nome of its own; keep both distinct when
 * copying one.
 */
export default [sheet, letter, roll, prices];
