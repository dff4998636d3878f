import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Reports = () => import("./Reports.vue");
const ReportView = () => import("./views/ReportView.vue");
const ReportPlan = () => import("./plans/ReportPlan.vue");

export default defineModule({
  key: "reports",
  routes: [
    {
      path: "/ui/reports",
      name: "Reports",
      component: Reports,
      meta: { title: "Relatórios", iconClass: "ri-file-chart-line", singleTab: true },
    },
    {
      path: "/planos-relatorio",
      name: "ReportPlan",
      component: ReportPlan,
      meta: { title: "Planos de relatórios", iconClass: "ri-calendar-schedule-line" },
    },
    {
      path: "/visoes-relatorio",
      name: "ReportView",
      component: ReportView,
      meta: { title: "Visões de relatórios", iconClass: "ri-folder-chart-line" },
    },
  ],
  menu: {
    reports: () => ({
      ...menuGroups.reports,
      items: [
        { description: "Listas e painéis de todos os cadastros", route: "/ui/reports" },
        {
          permission: "relatorios.visao.consulta",
          description: "Seleções de relatórios abertas por um link",
          route: "/visoes-relatorio",
        },
        {
          permission: "relatorios.plano.consulta",
          description: "Relatórios que os clientes recebem de tempos em tempos",
          route: "/planos-relatorio",
        },
      ],
    }),
  },
  screens: { ReportView, ReportPlan },
  guests: { "crud:reports": [{ key: "reports", component: () => import("./RegisterReports.vue") }] },
});
