import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { usesModule } from "@/core/config/modulesInUse";
import { defineModule, screen } from "@/core/module";
import { useConfigStore } from "@/core/stores/config";
import { isStation } from "@/modules/forecourt/shared/isStation";
import { hasConsumption } from "@/modules/pos/shared/hasConsumption";

/** Tables show once they are set up, or the company has switched their module on. */
function hasTables(): boolean {
  const { config } = useConfigStore();
  return hasConsumption(config.vendas?.consumo) || usesModule(config, "mesas");
}

/** Stored documents that can be paid: all but quotes. */
const isCharged = ({ id, tipo }: PedidoJson) => Boolean(id) && tipo !== "orc";
const isAgreement = ({ tipo }: PedidoJson) => tipo === "TIPO_CONTRACT" || tipo === "TIPO_CONTRACTSALES";

const Pdv = () => import("./Pdv.vue");

export default defineModule({
  key: "pos",
  pages: [
    screen("Pdv", {
      path: "/pdv",
      title: "Ponto de venda",
      icon: "ri-store-3-line",
      right: "vendas.pdv",
      group: "sales",
      description: "Ler, receber, dar o troco, próximo",
      alsoCalled: ["Frente de caixa", "Vender"],
      searchText: "caixa balcão cupom abrir fechar sangria",
      order: 10,
      load: Pdv,
    }),
    screen("Transactions", {
      path: "/transacoes",
      title: "Transações on-line",
      icon: "ri-secure-payment-line",
      right: "vendas.transacao",
      group: "finance",
      description: "Cobranças por Pix e gateway, e como estão",
      searchText: "cartão link de pagamento",
      load: () => import("./Transactions.vue"),
    }),
    screen("Impressora", {
      path: "/impressoras",
      title: "Impressoras de produção",
      icon: "ri-printer-line",
      right: "sistema.impressora",
      group: "company",
      description: "Para onde vão os itens da cozinha e do bar",
      searchText: "cozinha comanda",
      load: () => import("./Impressora.vue"),
    }),
    screen("Terminal", {
      path: "/terminais",
      title: "Terminais de venda",
      icon: "ri-computer-line",
      right: "sistema.terminal",
      group: "company",
      description: "Os caixas e a série da NFC-e de cada um",
      searchText: "pdv maquininha tef",
      load: () => import("./Terminal.vue"),
    }),
    screen("FormaPagamento", {
      path: "/formas-pagamento",
      title: "Formas de pagamento",
      icon: "ri-bank-card-line",
      right: "cadastros.formapagamento",
      group: "finance",
      description: "Taxas, parcelas e descontos de cada forma",
      searchText: "pix cartão dinheiro crediário fiado caderneta maquininha",
      load: () => import("./FormaPagamento.vue"),
    }),
    screen("PdvPista", {
      path: "/pdv/pista",
      title: "Venda na pista",
      icon: "ri-gas-station-line",
      right: "vendas.pdv",
      group: "station",
      description: "Receber os abastecimentos e vender pelo bico",
      searchText: "caixa pdv combustível bomba",
      order: 10,
      when: isStation,
      meta: { pistaMode: true },
      load: Pdv,
    }),
    screen("Mesas", {
      path: "/mesas",
      title: "Mesas",
      icon: "ri-restaurant-line",
      right: "vendas.mesa",
      group: "sales",
      description: "Quem está em cada mesa; transferir, juntar, reservar",
      searchText: "restaurante comanda garçom",
      order: 20,
      when: hasTables,
      load: () => import("./MesasGrid.vue"),
    }),
  ],
  // The payment methods of one company are not those of the next.
  onOrg: () => () => sessionStorage.removeItem("formasPagamentoVenda"),
  guests: {
    "Config:panels": [{ key: "MesasConfig", text: "Mesas e comandas", component: () => import("./MesasConfig.vue") }],
    "Pedido:tabs": [
      {
        key: "transacoes",
        text: "Transações Online",
        order: 20,
        component: () => import("./shared/TransactionsOnlineForm.vue"),
        suits: (order: PedidoJson) => isCharged(order) && !isAgreement(order),
      },
      {
        key: "pagamentosOnline",
        text: "Pagamentos Online",
        order: 20,
        component: () => import("./shared/TransactionsOnlineForm.vue"),
        suits: (order: PedidoJson) => isCharged(order) && isAgreement(order),
      },
      {
        key: "mesa",
        text: "Mesa e cozinha",
        order: 10,
        component: () => import("./PedidoMesa.vue"),
        // A restaurant's deliveries are cooked as well, though they have no table.
        suits: ({ id, tipo, consumptionControl, produtos }: PedidoJson) =>
          Boolean(id) &&
          (Boolean(consumptionControl?.number) ||
            Boolean(produtos?.some(({ producaoEnviada }) => producaoEnviada)) ||
            (tipo === "ped" && hasTables())),
      },
    ],
  },
});
