import { DataSourceSchema } from "#schema/datasource/datasource_pb.js";
import { ReportSchema } from "#schema/report/report_pb.js";
import { ReportPlanSchema } from "#schema/reportplan/reportplan_pb.js";
import { ReportViewSchema } from "#schema/reportview/reportview_pb.js";
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { PLAYED_DATABASE, PLAYED_REST, PLAYED_TOKEN } from "./shared/outsideSources.ts";

const sample: Sample = (context, size) => {
  context.records(ReportViewSchema).create({
    name: "Carteira de clientes",
    description: "O que o time de vendas confere toda semana",
    reports_names: ["PessoasPorCidade", "PessoasPainel"],
  });
  if (size !== "full") return;
  const sources = context.records(DataSourceSchema);
  sources.create(
    {
      name: "Rede de lojas",
      description: "Banco de dados da rede, somente leitura",
      type: "DATA_SOURCE_TYPE_DATABASE",
      active: true,
      database: { connectionString: PLAYED_DATABASE, sslEnabled: true },
      query: "SELECT loja, mes, pedidos, faturamento FROM resultados ORDER BY loja, mes DESC",
    },
    "rede-banco",
  );
  sources.create(
    {
      name: "Resultados da rede",
      description: "Os mesmos números, pela internet",
      type: "DATA_SOURCE_TYPE_REST",
      active: true,
      rest: {
        url: PLAYED_REST,
        method: "HTTP_METHOD_GET",
        headers: { Authorization: PLAYED_TOKEN },
        responseField: "resultados",
      },
    },
    "rede-internet",
  );
  const columns = [
    { title: "Mês", value: "{mes|mes}", width: 20 },
    { title: "Pedidos", value: "{pedidos|numero:0}", width: 20, total: true },
    { title: "Faturamento", value: "{faturamento|moeda}", width: 30, total: true },
  ];
  context.records(ReportSchema).create({
    nome: "ResultadosDaRede",
    descricao: "Resultados das lojas da rede",
    modulo: "rede_relatorios",
    categoria: "Vendas",
    tipo: "REPORT",
    framework: "FRAMEWORK_TYPE_BLOCKS",
    datasource: "rede-banco",
    template: JSON.stringify(listLayout(columns, ["loja"]), null, 2),
  });
  const plans = context.records(ReportPlanSchema);
  const near = {
    conditions: [
      { fieldName: "address[*].city", fieldType: "STRING", operator: "CONTAINS", value: "Nova Lima" } as const,
    ],
  };
  const common = { relatorio: "cliente_cadastro", agendadoEm: new Date().toISOString() };
  plans.create({
    ...common,
    name: "Cadastro dos clientes de Nova Lima",
    periodicidade: "PERIODICIDADE_MENSAL",
    diaDoMes: 31,
    hora: 18,
    canais: ["CANAL_EMAIL"],
    filtro: near,
  });
  plans.create({
    ...common,
    name: "Conferência semanal por WhatsApp",
    situacao: "SITUACAO_INATIVO",
    periodicidade: "PERIODICIDADE_SEMANAL",
    diaDaSemana: 1,
    hora: 8,
    canais: ["CANAL_EMAIL", "CANAL_WHATSAPP"],
    filtro: near,
  });
};
export default sample;
