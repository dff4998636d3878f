import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { usesModule } from "@/core/config/modulesInUse";
import { defineModule, screen } from "@/core/module";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";

const permission = "vendas.otica.consulta";
const isInUse = () => usesModule(useConfigStore().config, "otica");

export default defineModule({
  key: "optics",
  pages: [
    screen("Laboratorio", {
      path: "/laboratorio",
      title: "Laboratório",
      icon: "ri-glasses-line",
      permission: permission,
      group: "sales",
      description: "Onde estão os óculos vendidos, do laboratório à retirada",
      searchText: "ótica lentes receita",
      order: 113,
      when: isInUse,
      load: () => import("./Laboratorio.vue"),
    }),
  ],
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
