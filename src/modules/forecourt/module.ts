import { usesModule } from "@/core/config/modulesInUse";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { isModuleEnabled, type OrgRecord, useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";

const Bico = () => import("./Bico.vue");
const Bomba = () => import("./Bomba.vue");
const Tanque = () => import("./Tanque.vue");
const Frentista = () => import("./Frentista.vue");
const Veiculo = () => import("./Veiculo.vue");

const isStation = (org: OrgRecord) => isModuleEnabled(org, "posto") && usesModule(useConfigStore().config, "posto");

const entries = [
  { route: "/pdv/pista", order: 10, permission: "vendas.pdv.consulta", description: "Receber os abastecimentos e vender pelo bico", searchText: "caixa pdv combustível bomba" },
  { route: "/posto/veiculos", order: 60, permission: "posto.veiculo.consulta", description: "Veículos de clientes com convênio e seus limites", searchText: "frota placa motorista" },
  { route: "/posto/bicos", order: 80, permission: "posto.bico.consulta", description: "Bicos, com a bomba, o tanque e o preço", searchText: "combustível" },
  { route: "/posto/bombas", order: 81, permission: "posto.bomba.consulta", description: "Bombas, lacres e intervenções", searchText: "encerrante" },
  { route: "/posto/tanques", order: 82, permission: "posto.tanque.consulta", description: "Tanques e sua última medição", searchText: "combustível capacidade" },
  { route: "/posto/frentistas", order: 83, permission: "posto.frentista.consulta", description: "Quem serve na pista, com cartão e credencial" },
];

export default defineModule({
  key: "forecourt",
  routes: [
    { path: "/posto/veiculos", name: "VeiculosFrota", component: Veiculo, meta: { title: "Veículos da frota", iconClass: "ri-truck-line" } },
    { path: "/posto/bicos", name: "Bicos", component: Bico, meta: { title: "Bicos", iconClass: "ri-gas-station-line" } },
    { path: "/posto/bombas", name: "Bombas", component: Bomba, meta: { title: "Bombas", iconClass: "ri-gas-station-fill" } },
    { path: "/posto/tanques", name: "Tanques", component: Tanque, meta: { title: "Tanques", iconClass: "ri-database-2-line" } },
    { path: "/posto/frentistas", name: "Frentistas", component: Frentista, meta: { title: "Frentistas", iconClass: "ri-user-star-line" } },
  ],
  menu: {
    forecourt: (org) => ({ ...menuGroups.station, items: isStation(org) ? entries : [] }),
  },
  guests: {
    "Pdv:panels": [
      { key: "pista", component: () => import("./VendaCombustivel.vue") },
      { key: "frota", component: () => import("./FrotaPdv.vue"), visible: (org) => isStation(org) && useAppStore().hasPermission("posto.veiculo.consulta") },
    ],
  },
  screens: { Bico, Bomba, Tanque, Frentista, Veiculo },
});
