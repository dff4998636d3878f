import { rollFoot, rollHead, sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const litres = (title: string, member: string, width = 12) => ({
  title,
  value: `{${member}|numero:3}`,
  width,
  align: "right" as const,
});

const reports: ReportDefinition[] = [
  {
    modulo: "frota_comprovante",
    nome: "ComprovanteFrota",
    descricao: "Comprovante de venda do convênio",
    categoria: "Posto",
    padrao: true,
    template: {
      page: { size: "80mm" },
      header: rollHead,
      footer: rollFoot,
      content: [
        { text: "COMPROVANTE DE ABASTECIMENTO", bold: true, align: "center" },
        { text: "Venda nº {numero} · {data|dataHora}" },
        { text: "{cliente}", bold: true },
        { when: "cpfCnpj", text: "{cpfCnpj|cpfCnpj}" },
        { when: "placa", text: "Placa {placa}" },
        { when: "km", text: "Km {km}" },
        { when: "motorista", text: "Motorista {motorista}" },
        { line: "dashed" },
        {
          each: "produtos",
          content: [
            { text: "{nome}" },
            {
              columns: [
                { text: "{quantidade|quantidade} {un} {bico}" },
                { text: "{valorTotal|moeda}", align: "right" },
              ],
            },
          ],
        },
        { line: "dashed" },
        {
          columns: [
            { text: "{litros} L", bold: true },
            { text: "{valorTotal|moeda}", bold: true, align: "right" },
          ],
        },
        { text: "Este valor entra na fatura do convênio.", space: 2 },
        { text: "_______________________________", align: "center", space: 12 },
        { text: "Assinatura do motorista", align: "center" },
      ],
    },
  },
  {
    modulo: "lmc_impressao",
    nome: "LmcFolha",
    descricao: "Folhas do LMC",
    categoria: "Posto",
    padrao: true,
    template: {
      ...sheet,
      content: [
        {
          each: "folhas",
          content: [
            {
              columns: [
                { text: "LIVRO DE MOVIMENTAÇÃO DE COMBUSTÍVEIS", bold: true, width: 3 },
                { text: "Folha nº {numero}", bold: true, align: "right" },
              ],
            },
            {
              columns: [
                { text: "{produtoNome}", bold: true, size: 13 },
                { text: "{dia}", align: "right" },
              ],
            },
            { text: "Estoque de abertura", bold: true, space: 3 },
            {
              table: {
                rows: "tanques",
                columns: [
                  { title: "Tanque", value: "{numero}", width: 12 },
                  litres("Abertura (L)", "abertura", 20),
                  litres("Fechamento (L)", "conciliacao", 20),
                ],
              },
            },
            { text: "Recebimentos do dia", bold: true, space: 3 },
            {
              table: {
                rows: "entradas",
                columns: [
                  { title: "Nota fiscal", value: "{numeroNf}", width: 20 },
                  { title: "Data", value: "{dia}", width: 16 },
                  { title: "Tanque", value: "{numeroTanque}", width: 12 },
                  { ...litres("Volume (L)", "volumeRecebido", 20), total: true },
                ],
              },
            },
            { text: "Vendas do dia", bold: true, space: 3 },
            {
              table: {
                rows: "vendas",
                columns: [
                  { title: "Bico", value: "{numeroBico}", width: 8 },
                  { title: "Tanque", value: "{numeroTanque}", width: 10 },
                  litres("Fechamento", "fechamento", 18),
                  litres("Abertura", "abertura", 18),
                  litres("Aferição", "afericao"),
                  litres("Virada", "viradaEncerrante"),
                  { ...litres("Vendas", "vendasNoBico", 16), total: true },
                ],
              },
            },
            {
              columns: [
                { label: "Abertura", text: "{estoqueAbertura|numero:3}", box: true },
                { label: "Recebido", text: "{totalRecebido|numero:3}", box: true },
                { label: "Vendido", text: "{vendasDiaQtde|numero:3}", box: true },
                { label: "Escritural", text: "{estoqueEscritural|numero:3}", box: true },
                { label: "Medido", text: "{medido}", box: true },
                { label: "Perda / sobra", text: "{diferenca}", box: true },
              ],
              space: 4,
            },
            { when: "observacoes", label: "Observações", text: "{observacoes}", box: true },
            { when: "segue", pageBreak: true },
          ],
        },
      ],
    },
  },
];
export default reports;
