import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { useAppStore } from "@/core/stores/app";

export default defineModule({
  key: "maintenance",
  routes: [
    {
      path: "/jobs",
      name: "Jobs",
      component: () => import("./Jobs.vue"),
      meta: { title: "Jobs", iconClass: "ri-play-list-2-line" },
    },
    {
      path: "/migracao",
      name: "Migration",
      component: () => import("./Migration.vue"),
      meta: { title: "Migração", iconClass: "ri-database-2-line" },
    },
    {
      path: "/modulos",
      name: "ModulosEmUso",
      component: () => import("./ModulosEmUso.vue"),
      meta: { title: "Módulos em uso", iconClass: "ri-apps-2-line" },
    },
  ],
  menu: {
    modulesInUse: () => ({
      ...menuGroups.company,
      items: [
        {
          permission: "sistema.config.consulta",
          description: "O que do sistema a empresa usa",
          route: "/modulos",
        },
      ],
    }),
    maintenance: (org) =>
      org.isTavensa && useAppStore().hasPermission("sistema.config.consulta")
        ? {
            name: "manutencao",
            text: "Manutenção",
            iconClass: "ri-server-line",
            order: 95,
            items: [
              {
                description: "Tarefas do servidor, com a última execução",
                route: "/jobs",
              },
              {
                description: "Situação dos dados guardados",
                route: "/migracao",
              },
            ],
          }
        : null,
  },
});
