import { sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const time = (title: string, value: string) => ({ title, value: `{${value}}`, width: 9 });

const reports: ReportDefinition[] = [
  {
    modulo: "rdo_impressao",
    nome: "RelatorioDiario",
    descricao: "Relatório diário da ordem de serviço",
    categoria: "Serviços",
    padrao: true,
    template: {
      ...sheet,
      content: [
        {
          each: "data",
          content: [
            {
              columns: [
                { label: "Relatório", text: "{codigo}" },
                { label: "Data", text: "{dataExecucao|data}" },
                { label: "Situação", text: "{situacao}" },
                { label: "Cliente", text: "{pessoa.nome}", width: 2 },
                { when: "unidade", label: "Unidade", text: "{unidade}" },
              ],
            },
            { when: "servicoRealizado", space: 3, label: "Serviço realizado", text: "{servicoRealizado}" },
            { when: "impedimentos", space: 3, label: "Impedimentos", text: "{impedimentos}" },
            {
              when: "equipe",
              space: 3,
              table: {
                rows: "equipe",
                columns: [
                  { title: "Nome", value: "{pessoaNome}", width: 26 },
                  { title: "Função", value: "{funcao}", width: 16 },
                  time("Entrada", "entrada|hora"),
                  time("Saída", "saida|hora"),
                  time("Intervalo", "intervalo"),
                  time("Total", "trabalhado"),
                  time("50%", "horas50"),
                  time("100%", "horas100"),
                  time("Noturno", "noturno"),
                ],
              },
            },
            {
              when: "equipe",
              space: 2,
              text: "Total {totais.total} · normais {totais.normais} · 50% {totais.horas50} · 100% {totais.horas100}",
              align: "right",
              bold: true,
            },
            { when: "fotos", space: 3, each: "fotos", content: [{ image: "{url}", width: 80, height: 60 }] },
            {
              space: 16,
              columns: [
                { text: "" },
                { width: 2, content: [{ line: true }, { text: "{pessoa.nome}", align: "center", size: 8 }] },
                { text: "" },
              ],
            },
          ],
        },
      ],
    },
  },
];
export default reports;
