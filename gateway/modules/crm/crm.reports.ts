/*
 * Defines two printable lists of deals, one by stage and one by responsible seller. Both spread
 * the same common settings and reuse the same column objects, so a change to one of these reaches
 * both reports. The field handed to listLayout as its second argument is the one the list is
 * arranged by, and is therefore not repeated among the columns. Values in braces are paths into
 * the deal record.
 */
import { listLayout } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const common = { modulo: "crm_deal_relatorios", categoria: "CRM", datasource: "crm.deal" };
const title = { title: "Oportunidade", value: "{title}", width: 32 };
const customer = { title: "Cliente", value: "{dealData.personName}", width: 28 };
const outcome = { title: "Resultado", value: "{dealData.outcome}", width: 13 };
const amount = { title: "Valor", value: "{dealData.amount|moeda}", width: 14, total: true };

const reports: ReportDefinition[] = [
  {
    ...common,
    nome: "OportunidadesPorEtapa",
    descricao: "Oportunidades por etapa",
    padrao: true,
    template: listLayout(
      [
        title,
        customer,
        { title: "Responsável", value: "{dealData.responsibleName}", width: 20 },
        { title: "Chance", value: "{dealData.probability}%", width: 9 },
        outcome,
        amount,
      ],
      ["dealData.stageName"],
    ),
  },
  {
    ...common,
    nome: "OportunidadesPorResponsavel",
    descricao: "Oportunidades por responsável",
    template: listLayout(
      [title, customer, { title: "Etapa", value: "{dealData.stageName}", width: 18 }, outcome, amount],
      ["dealData.responsibleName"],
    ),
  },
];
export default reports;
