import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { usesModule } from "@/core/config/modulesInUse";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";

const permission = "vendas.otica.consulta";
const isInUse = () => usesModule(useConfigStore().config, "otica");

export default defineModule({
  key: "optics",
  routes: [
    {
      path: "/laboratorio",
      name: "Laboratorio",
      component: () => import("./Laboratorio.vue"),
      meta: { title: "Laboratório", iconClass: "ri-glasses-line", permission },
    },
  ],
  menu: {
    optics: () => ({
      ...menuGroups.sales,
      items: isInUse()
        ? [
            {
              permission,
              text: "Laboratório",
              description: "Onde estão os óculos vendidos, do laboratório à retirada",
              route: "/laboratorio",
              searchText: "ótica lentes receita",
              order: 113,
            },
          ]
        : [],
    }),
  },
  guests: {
    "Pedido:tabs": [
      {
        key: "otica",
        text: "Ótica",
        component: () => import("./PedidoOtica.vue"),
        visible: () => useAppStore().hasPermission(permission),
        suits: ({ tipo, otica }: PedidoJson) =>
          tipo === "ped" && (Boolean(otica) || (isInUse() && useAppStore().hasPermission("vendas.otica.altera"))),
      },
    ],
    "Config:panels": [
      {
        key: "OticaPrazosLaboratorio",
        text: "Prazos do laboratório",
        component: () => import("./OticaPrazosLaboratorio.vue"),
      },
    ],
  },
});
