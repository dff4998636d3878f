import { listLayout, rollFoot, rollHead, sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { Block } from "../../../src/modules/reports/shared/layout.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const signature = (name: string): Block[] => [
  { line: true, space: 14 },
  { text: name, align: "center", size: 8 },
];

const reports: ReportDefinition[] = [
  {
    modulo: "centrocusto_relatorio",
    nome: "centroCustoLista",
    descricao: "Centros de custo",
    categoria: "Financeiro",
    padrao: true,
    template: listLayout([
      { title: "Nome", value: "{nome}", width: 70 },
      { title: "Criado em", value: "{createdAt|data}", width: 30 },
    ]),
  },
  {
    modulo: "mov_caixa_comprovante",
    nome: "movimentoCaixaComprovante",
    descricao: "Comprovante de movimento de caixa",
    categoria: "Caixa",
    padrao: true,
    template: {
      page: { size: "80mm" },
      header: rollHead,
      footer: rollFoot,
      content: [
        {
          each: "movimentos",
          content: [
            { text: "{descricao}", bold: true },
            { text: "{quantia|moeda}", size: 14, bold: true, align: "center", space: 2 },
            { text: "({quantia|extenso})", size: 8, align: "center" },
            { when: "reverseReason", text: "ESTORNADO: {reverseReason}", bold: true, align: "center" },
            { text: "Conta: {caixaNome}", space: 2 },
            { text: "Pagamento: {tipoPagamento}" },
            { when: "pessoaNome", text: "Pessoa: {pessoaNome}" },
            { when: "obs", text: "{obs}" },
            { text: "{createdAt|dataHora} · {userName}" },
            ...signature("Assinatura"),
          ],
        },
      ],
    },
  },
  {
    modulo: "mov_caixa_relatorio",
    nome: "movimentoCaixaBasicoPorUsuario",
    descricao: "Movimento de caixa",
    categoria: "Caixa",
    padrao: true,
    template: {
      ...sheet,
      content: [
        { text: "Conta: {caixaNome}", bold: true },
        { text: "Período: {periodo}" },
        {
          table: {
            rows: "data",
            groups: ["userName"],
            columns: [
              { title: "Hora", value: "{createdAt|dataHora}", width: 15 },
              { title: "Descrição", value: "{descricao}", width: 33 },
              { title: "Pessoa", value: "{pessoaNome}", width: 18 },
              { title: "Pagamento", value: "{tipoPagamento}", width: 14 },
              { title: "Valor", value: "{valor|moeda}", width: 14, total: true },
              { title: "Saldo", value: "{saldo|moeda}", width: 14 },
            ],
          },
        },
        {
          columns: [
            { text: "Saldo anterior: {saldoAnterior|moeda}" },
            { text: "Entradas: {totalEntradas|moeda}" },
            { text: "Saídas: {totalSaidas|moeda}" },
            { text: "Saldo final: {saldoFinal|moeda}", bold: true, align: "right" },
          ],
          space: 4,
        },
      ],
    },
  },
  {
    modulo: "fechamento_caixa_vale",
    nome: "fechamentoCaixaVale",
    descricao: "Vale de diferença de caixa",
    categoria: "Caixa",
    padrao: true,
    template: {
      page: { size: "80mm" },
      header: rollHead,
      footer: rollFoot,
      content: [
        { text: "Fechamento de caixa nº {numero}", bold: true },
        { text: "{dataHoraInicial|dataHora} a {dataHoraFinal|dataHora}", size: 8 },
        { text: "Vale de {falta|moeda}", size: 14, bold: true, align: "center", space: 3 },
        { text: "({falta|extenso})", size: 8, align: "center" },
        { text: "Reconheço a falta deste valor no caixa que operei.", space: 3 },
        ...signature("{operadorNome}"),
      ],
    },
  },
  {
    modulo: "fechamento_caixa_relatorio",
    nome: "fechamentoCaixaLista",
    descricao: "Fechamentos de caixa",
    categoria: "Caixa",
    datasource: "fechamentocaixa",
    padrao: true,
    template: {
      ...sheet,
      content: [
        {
          table: {
            rows: "data",
            columns: [
              { title: "Nº", value: "{numero}", width: 7 },
              { title: "Operador", value: "{operadorNome}", width: 20 },
              { title: "Início", value: "{dataHoraInicial|dataHora}", width: 15 },
              { title: "Fim", value: "{dataHoraFinal|dataHora}", width: 15 },
              { title: "Situação", value: "{situacao}", width: 12 },
              { title: "Apurado", value: "{apurado|moeda}", width: 13, total: true },
              { title: "Informado", value: "{informado|moeda}", width: 13, total: true },
              { title: "Diferença", value: "{diferenca|moeda}", width: 13, total: true },
            ],
          },
        },
      ],
    },
  },
];
export default reports;
