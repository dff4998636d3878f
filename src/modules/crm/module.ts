import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";

const Deal = () => import("./deals/Deal.vue");
const Pipeline = () => import("./pipelines/Pipeline.vue");
const Activity = () => import("./activities/Activity.vue");

const DashboardCrm = () => import("./dashboard/DashboardCrm.vue");

const entries = [
  { route: "/crm/indicadores", permission: "crm.deal.consulta", description: "Conversão, previsão de vendas e alertas", searchText: "dashboard relatório metas" },
  { route: "/oportunidades", permission: "crm.deal.consulta", description: "Vendas em andamento, por etapa do funil", searchText: "negócios funil kanban deals" },
  { route: "/atividades", permission: "crm.activity.consulta", description: "Tarefas, ligações e reuniões do time", searchText: "tarefas lembretes follow-up" },
  { route: "/funis", permission: "crm.pipeline.consulta", description: "Etapas das vendas e motivos de perda", searchText: "pipeline etapas" },
];

export default defineModule({
  key: "crm",
  routes: [
    { path: "/oportunidades", name: "Deal", component: Deal, meta: { title: "Oportunidades", iconClass: "ri-hand-heart-line", permission: "crm.deal.consulta" } },
    { path: "/crm/indicadores", name: "DashboardCrm", component: DashboardCrm, meta: { title: "Indicadores do CRM", iconClass: "ri-line-chart-line", permission: "crm.deal.consulta" } },
    { path: "/atividades", name: "CrmActivity", component: Activity, meta: { title: "Atividades", iconClass: "ri-task-line", permission: "crm.activity.consulta" } },
    { path: "/funis", name: "Pipeline", component: Pipeline, meta: { title: "Funis", iconClass: "ri-filter-3-line", permission: "crm.pipeline.consulta" } },
  ],
  menu: { crm: (org) => ({ ...menuGroups.crm, items: isModuleEnabled(org, "crm") ? entries : [] }) },
  screens: { Deal, Pipeline },
});
