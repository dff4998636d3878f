import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { usesModule } from "@/core/config/modulesInUse";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { useConfigStore } from "@/core/stores/config";
import { hasConsumption } from "@/modules/pos/shared/hasConsumption";

const Pdv = () => import("./Pdv.vue");
const MesasGrid = () => import("./MesasGrid.vue");
const Transactions = () => import("./Transactions.vue");
const Impressora = () => import("./Impressora.vue");
const Terminal = () => import("./Terminal.vue");
const FormaPagamento = () => import("./FormaPagamento.vue");

export default defineModule({
  key: "pos",
  routes: [
    {
      path: "/pdv",
      name: "Pdv",
      component: Pdv,
      meta: { title: "Ponto de venda", iconClass: "ri-store-3-line", permission: "vendas.pdv.consulta" },
    },
    {
      path: "/pdv/pista",
      name: "PdvPista",
      component: Pdv,
      meta: {
        title: "Venda na pista",
        iconClass: "ri-gas-station-line",
        permission: "vendas.pdv.consulta",
        pistaMode: true,
      },
    },
    { path: "/mesas", name: "Mesas", component: MesasGrid, meta: { title: "Mesas", iconClass: "ri-restaurant-line" } },
    {
      path: "/transacoes",
      name: "Transactions",
      component: Transactions,
      meta: { title: "Transações on-line", iconClass: "ri-secure-payment-line" },
    },
    {
      path: "/impressoras",
      name: "Impressora",
      component: Impressora,
      meta: { title: "Impressoras de produção", iconClass: "ri-printer-line" },
    },
    {
      path: "/terminais",
      name: "Terminal",
      component: Terminal,
      meta: { title: "Terminais de venda", iconClass: "ri-computer-line" },
    },
    {
      path: "/formas-pagamento",
      name: "FormaPagamento",
      component: FormaPagamento,
      meta: { title: "Formas de pagamento", iconClass: "ri-bank-card-line" },
    },
  ],
  // The payment methods of one company are not those of the next.
  onOrg: () => () => sessionStorage.removeItem("formasPagamentoVenda"),
  menu: {
    pos: () => ({
      ...menuGroups.sales,
      items: [{ description: "Ler, receber, dar o troco, próximo", route: "/pdv", order: 10 }],
    }),
    tables: () => {
      const { config } = useConfigStore();
      // A restaurant finds its tables before it has said how many there are.
      const hasTables = hasConsumption(config.vendas?.consumo) || usesModule(config, "mesas");
      return {
        ...menuGroups.sales,
        items: hasTables
          ? [
              {
                permission: "vendas.mesa.consulta",
                description: "Quem está em cada mesa; transferir, juntar, reservar",
                route: "/mesas",
                order: 20,
              },
            ]
          : [],
      };
    },
    charges: () => ({
      ...menuGroups.finance,
      items: [
        {
          permission: "vendas.transacao.consulta",
          description: "Cobranças por Pix e gateway, e como estão",
          route: "/transacoes",
        },
      ],
    }),
    printers: () => ({
      ...menuGroups.company,
      items: [
        {
          permission: "sistema.impressora.consulta",
          description: "Para onde vão os itens da cozinha e do bar",
          route: "/impressoras",
        },
      ],
    }),
    terminals: () => ({
      ...menuGroups.company,
      items: [
        {
          permission: "sistema.terminal.consulta",
          description: "Os caixas e a série da NFC-e de cada um",
          route: "/terminais",
        },
      ],
    }),
    methods: () => ({
      ...menuGroups.finance,
      items: [
        {
          permission: "cadastros.formapagamento.consulta",
          description: "Taxas, parcelas e descontos de cada forma",
          route: "/formas-pagamento",
        },
      ],
    }),
  },
  guests: {
    "Config:panels": [{ key: "MesasConfig", text: "Mesas e comandas", component: () => import("./MesasConfig.vue") }],
    "Pedido:tabs": [
      {
        key: "transacoes",
        text: "Transações Online",
        order: 20,
        component: () => import("./shared/TransactionsOnlineForm.vue"),
        suits: ({ id, tipo = "" }: PedidoJson) => Boolean(id) && ["ped", "os"].includes(tipo),
      },
      {
        key: "mesa",
        text: "Mesa e cozinha",
        order: 10,
        component: () => import("./PedidoMesa.vue"),
        // Also what goes to the kitchen without a table, once some of it has been sent.
        suits: ({ id, consumptionControl, produtos }: PedidoJson) =>
          Boolean(id) &&
          (Boolean(consumptionControl?.number) || Boolean(produtos?.some(({ producaoEnviada }) => producaoEnviada))),
      },
    ],
  },
  screens: { FormaPagamento, Impressora, Terminal },
});
