/*
 * Registers the CRM with the app: its routes, menu entries, screens and the tabs it adds to a
 * person. Pages come in through dynamic imports, so their code is fetched only when a loader is
 * called. Menu entries and routes are separate lists tied together by the path, and a change to a
 * path or permission has to be made in both. The menu entries and the tabs depend on the module
 * being enabled, while the routes are declared regardless.
 */
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled } from "@/core/stores/app";

/**
 * This loader and the one for Pipeline serve twice, as a route's component and under screens, so
 * they are constants and not written in place.
 */
const Deal = () => import("./deals/Deal.vue");
const Pipeline = () => import("./pipelines/Pipeline.vue");
/**
 * Its route is named "CrmActivity", so navigation by name must use that and not the name of this
 * constant.
 */
const Activity = () => import("./activities/Activity.vue");

/**
 * Has no permission of its own: route and menu entry ask for crm.deal.consulta, as the deals do,
 * so whoever may see the deals may see the figures.
 */
const DashboardCrm = () => import("./dashboard/DashboardCrm.vue");

const PipelineAutomation = () => import("./automations/PipelineAutomation.vue");
/**
 * The route's name is "CrmLeadWebhook", without the "Page" of the component.
 */
const CrmLeadWebhookPage = () => import("./webhooks/CrmLeadWebhookPage.vue");
const Prospect = () => import("./prospects/Prospect.vue");
const InactivityRule = () => import("./inactivity/InactivityRule.vue");

/**
 * Each route here equals a path in the routes below and carries the same permission. Title and
 * icon are not repeated, as they stand in the route's meta. searchText adds words that the
 * description lacks, such as "kanban" for the deals.
 */
const entries = [
  {
    route: "/crm/indicadores",
    permission: "crm.deal.consulta",
    description: "Conversão, previsão de vendas e alertas",
    searchText: "dashboard relatório metas",
  },
  {
    route: "/oportunidades",
    permission: "crm.deal.consulta",
    description: "Vendas em andamento, por etapa do funil",
    searchText: "negócios funil kanban deals",
  },
  {
    route: "/atividades",
    permission: "crm.activity.consulta",
    description: "Tarefas, ligações e reuniões do time",
    searchText: "tarefas lembretes follow-up",
  },
  {
    route: "/prospeccao",
    permission: "crm.prospect.consulta",
    description: "Empresas que podem virar clientes",
    searchText: "leads buscar empresas cnae",
  },
  {
    route: "/entrada-leads",
    permission: "crm.webhook.consulta",
    description: "Contatos que chegam de sites e anúncios",
    searchText: "webhook formulário facebook google",
  },
  {
    route: "/automacoes-funil",
    permission: "crm.automation.consulta",
    description: "O que acontece sozinho em cada etapa",
    searchText: "regras gatilhos e-mail automático",
  },
  {
    route: "/clientes-inativos",
    permission: "crm.inactivity.consulta",
    description: "Avisos sobre quem parou de comprar",
    searchText: "inatividade sem comprar reativar",
  },
  {
    route: "/funis",
    permission: "crm.pipeline.consulta",
    description: "Etapas das vendas e motivos de perda",
    searchText: "pipeline etapas",
  },
];

/**
 * A new page needs a route here and, to appear in the menu, an entry above. When the module is off
 * for an org, the menu group is still returned, but with an empty list of items.
 */
export default defineModule({
  key: "crm",
  routes: [
    {
      path: "/oportunidades",
      name: "Deal",
      component: Deal,
      meta: { title: "Oportunidades", iconClass: "ri-hand-heart-line", permission: "crm.deal.consulta" },
    },
    {
      path: "/crm/indicadores",
      name: "DashboardCrm",
      component: DashboardCrm,
      meta: { title: "Indicadores do CRM", iconClass: "ri-line-chart-line", permission: "crm.deal.consulta" },
    },
    {
      path: "/atividades",
      name: "CrmActivity",
      component: Activity,
      meta: { title: "Atividades", iconClass: "ri-task-line", permission: "crm.activity.consulta" },
    },
    {
      path: "/funis",
      name: "Pipeline",
      component: Pipeline,
      meta: { title: "Funis", iconClass: "ri-filter-3-line", permission: "crm.pipeline.consulta" },
    },
    {
      path: "/prospeccao",
      name: "Prospect",
      component: Prospect,
      meta: { title: "Prospecção", iconClass: "ri-search-eye-line", permission: "crm.prospect.consulta" },
    },
    {
      path: "/entrada-leads",
      name: "CrmLeadWebhook",
      component: CrmLeadWebhookPage,
      meta: { title: "Entrada de leads", iconClass: "ri-user-received-line", permission: "crm.webhook.consulta" },
    },
    {
      path: "/automacoes-funil",
      name: "PipelineAutomation",
      component: PipelineAutomation,
      meta: { title: "Automações do funil", iconClass: "ri-flow-chart", permission: "crm.automation.consulta" },
    },
    {
      path: "/clientes-inativos",
      name: "InactivityRule",
      component: InactivityRule,
      meta: { title: "Clientes inativos", iconClass: "ri-user-unfollow-line", permission: "crm.inactivity.consulta" },
    },
  ],
  menu: { crm: (org) => ({ ...menuGroups.crm, items: isModuleEnabled(org, "crm") ? entries : [] }) },
  screens: { Deal, Pipeline },
  guests: {
    "Person:tabs": [
      {
        key: "oportunidades",
        text: "Oportunidades",
        icon: "ri-hand-heart-line",
        order: 60,
        // The same test as for the menu, so that the tab and the menu entries come and go
        // together.
        visible: (org) => isModuleEnabled(org, "crm"),
        // Imported in place, since no route or screen shares this component.
        component: () => import("./deals/PersonDeals.vue"),
      },
      {
        key: "linha-do-tempo",
        text: "Linha do tempo",
        icon: "ri-time-line",
        order: 61,
        // Each tab is tested on its own: a tab added without this line would not follow the
        // module's switch.
        visible: (org) => isModuleEnabled(org, "crm"),
        component: () => import("./timeline/PersonTimeline.vue"),
      },
    ],
  },
});
