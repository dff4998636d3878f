import { defineModule, screen } from "@/core/module";
import type { OrgRecord } from "@/core/stores/app";

const isMaker = ({ isTavensa }: OrgRecord) => Boolean(isTavensa);

export default defineModule({
  key: "maintenance",
  pages: [
    screen("ModulosEmUso", {
      path: "/modulos",
      title: "Módulos em uso",
      icon: "ri-apps-2-line",
      right: "sistema.config",
      group: "company",
      description: "O que do sistema a empresa usa",
      load: () => import("./ModulosEmUso.vue"),
    }),
    screen("Jobs", {
      path: "/jobs",
      title: "Jobs",
      icon: "ri-play-list-2-line",
      right: "sistema.config",
      group: "maintenance",
      description: "Tarefas do servidor, com a última execução",
      when: isMaker,
      load: () => import("./Jobs.vue"),
    }),
    screen("Migration", {
      path: "/migracao",
      title: "Migração",
      icon: "ri-database-2-line",
      right: "sistema.config",
      group: "maintenance",
      description: "Situação dos dados guardados",
      when: isMaker,
      load: () => import("./Migration.vue"),
    }),
  ],
});
