import { ReportPlanSchema } from "#schema/reportplan/reportplan_pb.js";
import { ReportViewSchema } from "#schema/reportview/reportview_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

const sample: Sample = (context, size) => {
  context.records(ReportViewSchema).create({
    name: "Carteira de clientes",
    description: "O que o time de vendas confere toda semana",
    reports_names: ["PessoasPorCidade", "PessoasPainel"],
  });
  if (size !== "full") return;
  const plans = context.records(ReportPlanSchema);
  const near = { conditions: [{ fieldName: "address[*].city", fieldType: "STRING", operator: "CONTAINS", value: "Nova Lima" } as const] };
  const common = { relatorio: "cliente_cadastro", agendadoEm: new Date().toISOString() };
  plans.create({ ...common, name: "Cadastro dos clientes de Nova Lima", periodicidade: "PERIODICIDADE_MENSAL", diaDoMes: 31, hora: 18, canais: ["CANAL_EMAIL"], filtro: near });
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
