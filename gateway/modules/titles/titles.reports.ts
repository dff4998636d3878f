/*
 * Declares the financial reports as data, without calculating or drawing anything. A template
 * places fields in braces, with an optional format after the bar, as in {valor|moeda}. One
 * function turns a single table into four reports for payables and four for receivables, and the
 * exported array adds the printed documents and the agreement statement. Several reports share the
 * same template objects, so a change to one of those shows in all reports that use it.
 */
import { sheet, sheetHead } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

/**
 * The box is repeated for each record in `recibos`. Two definitions below use this one object, so
 * the data of both must offer the same field names. The sentences in `texto` and `referente` come
 * from the data; the layout only places them.
 */
const receipt: ReportDefinition["template"] = {
  page: { size: "A4" },
  content: [
    {
      each: "recibos",
      content: [
        {
          box: true,
          space: 4,
          content: [
            {
              columns: [
                { text: "RECIBO {numero}", bold: true, size: 16 },
                { text: "{valor|moeda}", bold: true, size: 16, align: "right" },
              ],
            },
            { line: true },
            { text: "{texto}", size: 11, space: 3 },
            { text: "Referente a: {referente}", space: 3 },
            { text: "{dataHoraRegistro|data}", align: "right", space: 5 },
            { text: "______________________________________________", align: "center", space: 12 },
            { text: "{assinante}", align: "center" },
            { text: "{assinanteCpfCnpj|cpfCnpj}", align: "center" },
            { text: "{emissao}", size: 8 },
          ],
        },
      ],
    },
  ],
};

/**
 * Kept as a constant because the report by person removes this very object from the columns. The
 * filter compares identity, so an equal copy written into the list would not be removed.
 */
const person = { title: "Pessoa", value: "{pessoaNome}", width: 30 };
/**
 * The base table of all eight lists. They spread it and add groups instead of changing it, since a
 * change in place would reach the other reports too. The widths add up to 126, or 96 without the
 * person, so no fixed sum is kept. Value and debt are the two columns with totals.
 */
const list = {
  rows: "data",
  columns: [
    { title: "Nº", value: "{numero}", width: 8 },
    { title: "Vencimento", value: "{vencimento|data}", width: 13 },
    person,
    { title: "Descrição", value: "{descricao}", width: 29 },
    { title: "Situação", value: "{situacao}", width: 12 },
    { title: "Valor", value: "{valor|moeda}", width: 17, total: true },
    { title: "Dívida", value: "{divida|moeda}", width: 17, total: true },
  ],
};

/** The same reports for payables and receivables, with different names. */
const lists = (kind: "Pagar" | "Receber"): ReportDefinition[] => {
  // The two kinds differ in more than their names: "Pagar" gives the module contas_pag_relatorios
  // and the source contaspagar, "Receber" gives contas_rec_relatorios and contasreceber. A wrong
  // pair would show one kind's data under the other's heading.
  const common = {
    modulo: `contas_${kind === "Pagar" ? "pag" : "rec"}_relatorios`,
    categoria: "Financeiro",
    datasource: kind === "Pagar" ? "contaspagar" : "contasreceber",
  };
  // All four have the same `modulo`, so `nome` tells them apart and just the first is marked
  // `padrao`. For "Pagar" the second is ContasPagarPorPessoa, described as "Contas a pagar por
  // pessoa". It drops the person column because the person is already its group. The chart account
  // and cost centre are not columns of the list, so the reports grouped by them keep every column.
  return [
    {
      ...common,
      nome: `Contas${kind}Lista`,
      descricao: `Contas a ${kind.toLowerCase()}`,
      padrao: true,
      template: { ...sheet, content: [{ table: list }] },
    },
    {
      ...common,
      nome: `Contas${kind}PorPessoa`,
      descricao: `Contas a ${kind.toLowerCase()} por pessoa`,
      template: {
        ...sheet,
        content: [
          { table: { ...list, groups: ["pessoaNome"], columns: list.columns.filter((column) => column !== person) } },
        ],
      },
    },
    {
      ...common,
      nome: `Contas${kind}PorPlano`,
      descricao: `Contas a ${kind.toLowerCase()} por plano de contas`,
      template: { ...sheet, content: [{ table: { ...list, groups: ["planoContaNome"] } }] },
    },
    {
      ...common,
      nome: `Contas${kind}PorCentroCusto`,
      descricao: `Contas a ${kind.toLowerCase()} por centro de custo`,
      template: { ...sheet, content: [{ table: { ...list, groups: ["centroCustoNome"] } }] },
    },
  ];
};

/**
 * Eight lists and five further definitions, each of these with a `modulo` of its own and marked as
 * its default. Unlike the lists they name no `datasource`. Receipts, duplicatas and credit letters
 * repeat a box for each record, while the agreement statement is a single sheet with one table of
 * titles. `when` ties a block to a field: the table of parts, the note and the exchange notice
 * depend on `partes`, `obs` and `soTroca`. The credit letter prints `codigo` both as text and as a
 * barcode, so it can be typed as well as scanned.
 */
const reports: ReportDefinition[] = [
  ...lists("Pagar"),
  ...lists("Receber"),
  {
    modulo: "contas_recibo",
    nome: "ContasRecibo",
    descricao: "Recibo em A4",
    categoria: "Financeiro",
    padrao: true,
    template: receipt,
  },
  {
    modulo: "recibo_impressao",
    nome: "Recibo",
    descricao: "Recibo em A4",
    categoria: "Financeiro",
    padrao: true,
    template: receipt,
  },
  {
    modulo: "contas_duplicata",
    nome: "ContasDuplicata",
    descricao: "Duplicata em A4",
    categoria: "Financeiro",
    padrao: true,
    template: {
      page: { size: "A4" },
      content: [
        {
          each: "duplicatas",
          content: [
            {
              box: true,
              space: 4,
              content: [
                {
                  columns: [
                    { text: "{empresa}", bold: true, size: 13 },
                    { text: "DUPLICATA", bold: true, size: 13, align: "right" },
                  ],
                },
                { text: "{empresaCnpj|cpfCnpj}" },
                { line: true },
                {
                  columns: [
                    { label: "Duplicata nº", text: "{numero}", box: true },
                    { label: "Documento", text: "{documento}", box: true },
                    { label: "Emissão", text: "{emissao|data}", box: true },
                    { label: "Vencimento", text: "{vencimento|data}", box: true },
                    { label: "Valor", text: "{valor|moeda}", box: true, bold: true },
                  ],
                },
                { label: "Sacado", text: "{pessoaNome}", box: true },
                {
                  columns: [
                    { label: "CPF/CNPJ", text: "{pessoaCpfCnpj|cpfCnpj}", box: true },
                    { label: "Endereço", text: "{endereco}", box: true, width: 3 },
                  ],
                },
                { label: "Valor por extenso", text: "{valor|extenso}", box: true },
                { text: "{quitacao}", bold: true },
                {
                  text: "Reconheço a exatidão desta duplicata, na importância acima, que pagarei à empresa emitente ou à sua ordem.",
                  space: 3,
                },
                {
                  columns: [
                    { text: "Em ____/____/______", space: 10 },
                    { text: "_______________________________________", align: "right", space: 10 },
                  ],
                },
                { text: "Assinatura do sacado", align: "right" },
                {
                  when: "partes",
                  table: {
                    rows: "partes",
                    columns: [
                      { title: "Documento", value: "{numero}", width: 20 },
                      { title: "Descrição", value: "{descricao}", width: 60 },
                      { title: "Valor", value: "{valor|moeda}", width: 20, total: true },
                    ],
                  },
                },
              ],
            },
          ],
        },
      ],
    },
  },
  {
    modulo: "carta_credito_impressao",
    nome: "CartaCredito",
    descricao: "Carta de crédito em A4",
    categoria: "Financeiro",
    padrao: true,
    template: {
      page: { size: "A4" },
      header: sheetHead,
      content: [
        {
          each: "cartas",
          content: [
            {
              box: true,
              space: 4,
              content: [
                {
                  columns: [
                    { text: "CARTA DE CRÉDITO Nº {numero}", bold: true, size: 14 },
                    { text: "{saldo|moeda}", bold: true, size: 16, align: "right" },
                  ],
                },
                { text: "Em favor de {pessoa.nome}", space: 2 },
                { text: "{pessoa.cpfCnpj|cpfCnpj}" },
                { text: "Apresente este código ao pagar: {codigo}", bold: true, space: 3 },
                { barcode: "{codigo}", width: 70, height: 14 },
                { when: "obs", text: "{obs}", space: 2 },
                { when: "soTroca", text: "Vale para a mesma mercadoria, como em outro tamanho.", space: 2 },
                { text: "Emitida em {createdAt|data}. Vale até o fim do saldo.", size: 8, space: 2 },
              ],
            },
          ],
        },
      ],
    },
  },
  {
    modulo: "convenio_extrato",
    nome: "ConvenioExtrato",
    descricao: "Extrato do convênio",
    categoria: "Financeiro",
    padrao: true,
    template: {
      ...sheet,
      content: [
        { text: "{cliente}", bold: true, size: 13 },
        { text: "{periodo}" },
        {
          table: {
            rows: "titulos",
            columns: [
              { title: "Data", value: "{createdAt|data}", width: 13 },
              { title: "Descrição", value: "{descricao}", width: 34 },
              { title: "Placa", value: "{placa}", width: 12 },
              { title: "Km", value: "{km|quantidade}", width: 11 },
              { title: "Motorista", value: "{motorista}", width: 22 },
              { title: "Litros", value: "{litros|numero:3}", width: 13, total: true },
              { title: "Valor", value: "{valor|moeda}", width: 16, total: true },
            ],
          },
        },
      ],
    },
  },
];
export default reports;
