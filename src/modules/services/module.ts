/*
 * Declares the services module: six screens, with path, title, icon and required right, and one
 * tab offered to the order view under "Pedido:tabs". The definition is plain data whose functions
 * are called later. Screen components and the tab's component come through dynamic imports, and
 * the tab has two more functions, one asking about the user's permission and one about the order
 * at hand.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { defineModule, screen } from "@/core/module";
import { useAppStore } from "@/core/stores/app";

export default defineModule({
  key: "services",
  pages: [
    screen("Rdo", {
      path: "/rdo",
      title: "Relatórios diários",
      icon: "ri-calendar-todo-line",
      right: "vendas.os.rdo",
      group: "services",
      description: "Dias de trabalho e horas das ordens de serviço",
      searchText: "diário de obra",
      // The import sits in a function, so the component is fetched when this is called and not
      // when the module is defined.
      load: () => import("./reports/Rdo.vue"),
    }),
    screen("DashboardRdo", {
      path: "/rdo/painel",
      title: "Horas da equipe",
      icon: "ri-team-line",
      right: "vendas.os.rdo",
      group: "services",
      description: "Horas normais, extras e a lançar",
      searchText: "dashboard ponto",
      load: () => import("./reports/DashboardRdo.vue"),
    }),
    screen("HistoricoEquipamento", {
      path: "/historico-equipamento",
      title: "Histórico do equipamento",
      icon: "ri-history-line",
      right: "vendas.os",
      group: "services",
      description: "Tudo o que já foi feito com um número de série ou placa",
      searchText: "máquina conserto",
      load: () => import("./HistoricoEquipamento.vue"),
    }),
    screen("Marca", {
      path: "/marcas",
      title: "Marcas",
      icon: "ri-price-tag-2-line",
      right: "vendas.os.marca",
      group: "services",
      description: "Marcas do que entra para serviço",
      searchText: "fabricante",
      load: () => import("./registers/Marca.vue"),
    }),
    screen("TipoObjeto", {
      path: "/tipos-objeto",
      title: "Tipos de objeto",
      icon: "ri-shapes-line",
      right: "vendas.os.tipoobjeto",
      group: "services",
      description: "O que entra para serviço",
      load: () => import("./registers/TipoObjeto.vue"),
    }),
    screen("Servico", {
      path: "/servicos",
      title: "Serviços",
      icon: "ri-tools-line",
      right: "cadastros.servico",
      load: () => import("./Servico.vue"),
    }),
  ],
  guests: {
    "Pedido:tabs": [
      {
        key: "rdo",
        text: "Relatórios diários",
        component: () => import("./reports/RdoTab.vue"),
        // The store is looked up inside the function, so defining the module needs no store and
        // the answer reflects the permissions at the time of asking.
        visible: () => useAppStore().hasPermission("vendas.os.rdo.consulta"),
        // An order that has no id yet, and one whose `tipo` is not "os", does not get the tab.
        suits: ({ id, tipo }: PedidoJson) => Boolean(id) && tipo === "os",
      },
    ],
  },
});
