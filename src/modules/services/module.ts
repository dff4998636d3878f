import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { useAppStore } from "@/core/stores/app";

const Servico = () => import("./Servico.vue");
const Marca = () => import("./registers/Marca.vue");
const Rdo = () => import("./reports/Rdo.vue");
const HistoricoEquipamento = () => import("./HistoricoEquipamento.vue");
const TipoObjeto = () => import("./registers/TipoObjeto.vue");

export default defineModule({
  key: "services",
  routes: [
    {
      path: "/servicos",
      name: "Servico",
      component: Servico,
      meta: { title: "Serviços", iconClass: "ri-tools-line", permission: "cadastros.servico.consulta" },
    },
    {
      path: "/marcas",
      name: "Marca",
      component: Marca,
      meta: { title: "Marcas", iconClass: "ri-price-tag-2-line", permission: "vendas.os.marca.consulta" },
    },
    {
      path: "/tipos-objeto",
      name: "TipoObjeto",
      component: TipoObjeto,
      meta: { title: "Tipos de objeto", iconClass: "ri-shapes-line", permission: "vendas.os.tipoobjeto.consulta" },
    },
    {
      path: "/rdo",
      name: "Rdo",
      component: Rdo,
      meta: { title: "Relatórios diários", iconClass: "ri-calendar-todo-line", permission: "vendas.os.rdo.consulta" },
    },
    {
      path: "/rdo/painel",
      name: "DashboardRdo",
      component: () => import("./reports/DashboardRdo.vue"),
      meta: { title: "Horas da equipe", iconClass: "ri-team-line", permission: "vendas.os.rdo.consulta" },
    },
    {
      path: "/historico-equipamento",
      name: "HistoricoEquipamento",
      component: HistoricoEquipamento,
      meta: { title: "Histórico do equipamento", iconClass: "ri-history-line", permission: "vendas.os.consulta" },
    },
  ],
  menu: {
    serviceRegisters: () => ({
      ...menuGroups.services,
      items: [
        { route: "/rdo", description: "Dias de trabalho e horas das ordens de serviço" },
        { route: "/rdo/painel", description: "Horas normais, extras e a lançar" },
        { route: "/historico-equipamento", description: "Tudo o que já foi feito com um número de série ou placa" },
        { route: "/marcas", description: "Marcas do que entra para serviço" },
        { route: "/tipos-objeto", description: "O que entra para serviço" },
      ],
    }),
  },
  guests: {
    "Pedido:tabs": [
      {
        key: "rdo",
        text: "Relatórios diários",
        component: () => import("./reports/RdoTab.vue"),
        visible: () => useAppStore().hasPermission("vendas.os.rdo.consulta"),
        suits: ({ id, tipo }: PedidoJson) => Boolean(id) && tipo === "os",
      },
    ],
  },
  screens: { Servico, Marca, TipoObjeto, Rdo, HistoricoEquipamento },
});
