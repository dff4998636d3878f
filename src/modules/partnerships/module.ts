import { usesModule } from "@/core/config/modulesInUse";
import { defineModule, screen } from "@/core/module";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";

export default defineModule({
  key: "partnerships",
  pages: [
    screen("Partnership", {
      path: "/convenios",
      title: "Convênios",
      icon: "ri-hand-heart-line",
      right: "vendas.convenio",
      group: "services",
      description: "Titulares, serviços e profissionais de cada convênio",
      searchText: "plano de saúde parceria",
      order: 60,
      load: () => import("./Partnership.vue"),
    }),
  ],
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
