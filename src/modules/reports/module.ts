/*
 * Declares the report screens with their paths and menu texts, and offers a component to the
 * "crud:reports" place of other screens. Two of the screens name a right; the general one names
 * none.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "reports",
  pages: [
    screen("Reports", {
      path: "/ui/reports",
      title: "Relatórios",
      icon: "ri-file-chart-line",
      group: "reports",
      description: "Listas e painéis de todos os cadastros",
      searchText: "imprimir listagem de vendas estoque financeiro comissões",
      meta: { singleTab: true },
      // The import sits inside a function, so the page's code is fetched when `load` is called and
      // not together with this declaration.
      load: () => import("./Reports.vue"),
    }),
    screen("ReportView", {
      path: "/visoes-relatorio",
      title: "Visões de relatórios",
      icon: "ri-folder-chart-line",
      right: "relatorios.visao",
      group: "reports",
      description: "Seleções de relatórios abertas por um link",
      load: () => import("./views/ReportView.vue"),
    }),
    screen("ReportPlan", {
      path: "/planos-relatorio",
      title: "Planos de relatórios",
      icon: "ri-calendar-schedule-line",
      right: "relatorios.plano",
      group: "reports",
      description: "Relatórios que os clientes recebem de tempos em tempos",
      load: () => import("./plans/ReportPlan.vue"),
    }),
  ],
  guests: { "crud:reports": [{ key: "reports", component: () => import("./RegisterReports.vue") }] },
});
