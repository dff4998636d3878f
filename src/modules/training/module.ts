import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

export default defineModule({
  key: "training",
  routes: [
    {
      path: "/treinamento",
      name: "Training",
      component: () => import("./Training.vue"),
      meta: { title: "Treinamento", iconClass: "ri-video-line" },
    },
    {
      path: "/treinamento/equipe",
      name: "TrainingReport",
      component: () => import("./TrainingReport.vue"),
      meta: { title: "Treinamento da equipe", iconClass: "ri-graduation-cap-line" },
    },
  ],
  guests: {
    topbar: [{ key: "training", component: () => import("./TrainingAccess.vue"), order: 60 }],
  },
  menu: {
    training: () => ({
      ...menuGroups.team,
      items: [
        {
          permission: "sistema.usuario.consulta",
          description: "O que cada usuário já aprendeu, e onde ficou dúvida",
          route: "/treinamento/equipe",
        },
      ],
    }),
  },
});
