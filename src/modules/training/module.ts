/*
 * Declares the two training pages, the team report and the lessons, and puts an entry into the top
 * bar. Only the report names a right.
 */
import { defineModule, screen } from "@/core/module";

export default defineModule({
  key: "training",
  pages: [
    screen("TrainingReport", {
      path: "/treinamento/equipe",
      title: "Treinamento da equipe",
      icon: "ri-graduation-cap-line",
      right: "sistema.usuario",
      group: "team",
      description: "O que cada usuário já aprendeu, e onde ficou dúvida",
      searchText: "curso aula",
      // Imported on demand, so the page's code is not fetched before somebody opens it.
      load: () => import("./TrainingReport.vue"),
    }),
    screen("Training", {
      path: "/treinamento",
      title: "Treinamento",
      icon: "ri-video-line",
      group: "topBar",
      searchText: "curso aula vídeo aprender ajuda",
      load: () => import("./Training.vue"),
    }),
  ],
  guests: {
    topbar: [{ key: "training", component: () => import("./TrainingAccess.vue"), order: 60 }],
  },
});
