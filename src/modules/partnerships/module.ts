import { usesModule } from "@/core/config/modulesInUse";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";

const Partnership = () => import("./Partnership.vue");

export default defineModule({
  key: "partnerships",
  routes: [
    {
      path: "/convenios",
      name: "Partnership",
      component: Partnership,
      meta: { title: "Convênios", iconClass: "ri-hand-heart-line", permission: "vendas.convenio.consulta" },
    },
  ],
  menu: {
    partnerships: () => ({
      ...menuGroups.services,
      items: [
        {
          permission: "vendas.convenio.consulta",
          description: "Titulares, serviços e profissionais de cada convênio",
          route: "/convenios",
          order: 60,
        },
      ],
    }),
  },
  screens: { Partnership },
  guests: {
    "Person:tabs": [
      {
        key: "convenio",
        text: "Convênio",
        icon: "ri-hand-heart-line",
        order: 110,
        component: () => import("./PersonAgreement.vue"),
        visible: () =>
          usesModule(useConfigStore().config, "portal") && useAppStore().hasPermission("vendas.convenio.consulta"),
      },
    ],
  },
});
