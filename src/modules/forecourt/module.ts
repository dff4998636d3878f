/*
 * Registers the forecourt with the application: its pages under /posto, its menu entries, and the
 * panels and tab it lends to the sale and product screens. Views are given as functions that
 * import them on demand, so loading this module does not load the pages. Menu and guests are tied
 * to the organisation by isStation, while the routes themselves carry no such condition. An entry
 * and its route are linked by nothing but the equal path.
 */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { useAppStore } from "@/core/stores/app";
import { isStation } from "./shared/isStation";

/**
 * These five loaders are constants because each is used twice, as the component of a route and
 * under screens. Sharing one function keeps both places on the same view. The import starts when
 * the function is called, and later calls get the module that is already loaded.
 */
const Bico = () => import("./Bico.vue");
const Bomba = () => import("./Bomba.vue");
const Tanque = () => import("./Tanque.vue");
const Frentista = () => import("./Frentista.vue");
const Veiculo = () => import("./Veiculo.vue");

/**
 * The texts and permissions of the menu; titles and icons stand in the meta of the routes. Each
 * /posto entry repeats the path of a route below, so a path must be changed in both places. The
 * order values rise down the list and leave gaps, so that an entry can be put between two others
 * without renumbering. The searchText adds words that the description lacks and may be left out,
 * as for /posto/comandos.
 */
const entries = [
  {
    route: "/pdv/pista",
    order: 10,
    permission: "vendas.pdv.consulta",
    description: "Receber os abastecimentos e vender pelo bico",
    searchText: "caixa pdv combustível bomba",
  },
  {
    route: "/posto/abastecimentos",
    order: 20,
    permission: "posto.abastecimento.consulta",
    description: "Tudo o que saiu das bombas, vendido ou não",
    searchText: "aferição pendente",
  },
  {
    route: "/posto/fechamento-bicos",
    order: 30,
    permission: "posto.abastecimento.consulta",
    description: "Vendas e encerrantes do turno, por bico",
    searchText: "encerrante turno diferença",
  },
  {
    route: "/posto/precos",
    order: 40,
    permission: "posto.comando.consulta posto.comando.preco",
    description: "Preço por litro no cadastro e nas bombas",
    searchText: "trocar preço combustível",
  },
  {
    route: "/posto/tanques-do-dia",
    order: 50,
    permission: "posto.lmc.consulta",
    description: "Nível dos tanques e conciliação do dia",
    searchText: "perda sobra estoque",
  },
  {
    route: "/posto/medicoes",
    order: 52,
    permission: "posto.medicao.consulta",
    description: "O que cada tanque tinha, e quando",
    searchText: "régua volume ajuste",
  },
  {
    route: "/posto/lmc",
    order: 54,
    permission: "posto.lmc.consulta",
    description: "Livro de movimentação de combustíveis",
    searchText: "folha livro anp",
  },
  {
    route: "/posto/veiculos",
    order: 60,
    permission: "posto.veiculo.consulta",
    description: "Veículos de clientes com convênio e seus limites",
    searchText: "frota placa motorista",
  },
  {
    route: "/posto/bicos",
    order: 80,
    permission: "posto.bico.consulta",
    description: "Bicos, com a bomba, o tanque e o preço",
    searchText: "combustível",
  },
  {
    route: "/posto/bombas",
    order: 81,
    permission: "posto.bomba.consulta",
    description: "Bombas, lacres e intervenções",
    searchText: "encerrante",
  },
  {
    route: "/posto/tanques",
    order: 82,
    permission: "posto.tanque.consulta",
    description: "Tanques e sua última medição",
    searchText: "combustível capacidade",
  },
  {
    route: "/posto/frentistas",
    order: 83,
    permission: "posto.frentista.consulta",
    description: "Quem serve na pista, com cartão e credencial",
  },
  {
    route: "/posto/automacao",
    order: 90,
    permission: "posto.pista.consulta",
    description: "O agente que lê as bombas",
    searchText: "parear código pareamento",
  },
  {
    route: "/posto/importa-pista",
    order: 91,
    permission: "posto.bico.cria",
    description: "Bicos, bombas e tanques como a automação os lê",
    searchText: "importar configuração",
  },
  {
    route: "/posto/comandos",
    order: 92,
    permission: "posto.comando.consulta",
    description: "O que foi pedido às bombas, e o resultado",
  },
];

export default defineModule({
  key: "forecourt",
  routes: [
    {
      path: "/posto/abastecimentos",
      name: "Abastecimentos",
      // Pages that are used in one place have their import written inline. The arrow function
      // matters: a bare import() here would fetch the view as soon as the module is read.
      component: () => import("./Abastecimentos.vue"),
      meta: { title: "Abastecimentos", iconClass: "ri-drop-line" },
    },
    {
      path: "/posto/fechamento-bicos",
      name: "FechamentoBicos",
      component: () => import("./FechamentoBicos.vue"),
      meta: { title: "Fechamento de bicos", iconClass: "ri-file-list-3-line" },
    },
    {
      path: "/posto/precos",
      name: "PrecosPista",
      component: () => import("./PrecosPista.vue"),
      meta: { title: "Preços da pista", iconClass: "ri-price-tag-3-line" },
    },
    {
      path: "/posto/tanques-do-dia",
      name: "TanquesDoDia",
      component: () => import("./TanquesDoDia.vue"),
      meta: { title: "Tanques do dia", iconClass: "ri-bar-chart-box-line" },
    },
    {
      path: "/posto/medicoes",
      name: "Medicao",
      component: () => import("./Medicao.vue"),
      meta: { title: "Medição de tanques", iconClass: "ri-ruler-2-line" },
    },
    {
      path: "/posto/lmc",
      name: "Lmc",
      component: () => import("./Lmc.vue"),
      meta: { title: "LMC", iconClass: "ri-book-2-line" },
    },
    {
      path: "/posto/automacao",
      name: "AutomacaoPista",
      component: () => import("./AutomacaoPista.vue"),
      meta: { title: "Automação da pista", iconClass: "ri-remote-control-line" },
    },
    {
      path: "/posto/importa-pista",
      name: "ImportaPista",
      component: () => import("./ImportaPista.vue"),
      meta: { title: "Importar configuração da pista", iconClass: "ri-download-2-line" },
    },
    {
      path: "/posto/comandos",
      name: "ComandosPista",
      component: () => import("./Comandos.vue"),
      meta: { title: "Comandos das bombas", iconClass: "ri-send-plane-line" },
    },
    {
      path: "/posto/veiculos",
      name: "VeiculosFrota",
      component: Veiculo,
      meta: { title: "Veículos da frota", iconClass: "ri-truck-line" },
    },
    {
      path: "/posto/bicos",
      name: "Bicos",
      component: Bico,
      meta: { title: "Bicos", iconClass: "ri-gas-station-line" },
    },
    {
      path: "/posto/bombas",
      name: "Bombas",
      component: Bomba,
      meta: { title: "Bombas", iconClass: "ri-gas-station-fill" },
    },
    {
      path: "/posto/tanques",
      name: "Tanques",
      component: Tanque,
      meta: { title: "Tanques", iconClass: "ri-database-2-line" },
    },
    {
      path: "/posto/frentistas",
      name: "Frentistas",
      component: Frentista,
      meta: { title: "Frentistas", iconClass: "ri-user-star-line" },
    },
  ],
  menu: {
    // Any other organisation gets the group with an empty list instead of no group, so the result
    // has the same shape in both cases.
    forecourt: (org) => ({ ...menuGroups.station, items: isStation(org) ? entries : [] }),
  },
  guests: {
    "Produto:tabs": [
      {
        key: "pista",
        text: "Pista",
        icon: "ri-gas-station-line",
        component: () => import("./PistaDoProduto.vue"),
        visible: isStation,
        // True for a product that has both an id and an ANP code. A product without an id has no
        // record to which the tab's content could belong, and one without the code is not treated
        // as a fuel.
        suits: ({ id, codigoAnp }: ProdutoJson) => Boolean(id && codigoAnp),
      },
    ],
    "Pdv:panels": [
      { key: "pista", component: () => import("./VendaCombustivel.vue") },
      {
        key: "frota",
        component: () => import("./FrotaPdv.vue"),
        // Both conditions must hold, and the station test comes first, so the store is not asked
        // for other organisations. The store is fetched inside the function, when the answer is
        // needed, and not while this module loads; the permission is the same one that the menu
        // entry for vehicles names.
        visible: (org) => isStation(org) && useAppStore().hasPermission("posto.veiculo.consulta"),
      },
    ],
  },
  screens: { Bico, Bomba, Tanque, Frentista, Veiculo },
});
