import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { provideTaxation } from "@/modules/products/shared/taxRates";

const Tributacao = () => import("./Tributacao.vue");
const Cfop = () => import("./Cfop.vue");
const CfopEntrada = () => import("./CfopEntrada.vue");
const Ncm = () => import("./Ncm.vue");
const Anp = () => import("./Anp.vue");

const registers = [
  { path: "/tributacoes", name: "Tributacao", component: Tributacao, title: "Tributações", icon: "ri-percent-line", permission: "fiscal.tributacao", description: "Regras de impostos dos produtos" },
  { path: "/cfops", name: "Cfop", component: Cfop, title: "CFOP", icon: "ri-arrow-left-right-line", permission: "fiscal.cfop", description: "Códigos das operações fiscais" },
  { path: "/cfops-entrada", name: "CfopEntrada", component: CfopEntrada, title: "CFOP de entrada", icon: "ri-login-box-line", permission: "fiscal.cfop", description: "Com que código as compras entram" },
  { path: "/ncm", name: "Ncm", component: Ncm, title: "NCM", icon: "ri-barcode-box-line", permission: "fiscal.ncm", description: "Códigos das mercadorias e impostos no preço" },
];

provideTaxation(async () => new (await import("./shared/TributacaoService")).TributacaoService());

export default defineModule({
  key: "tax",
  routes: registers.map(({ path, name, component, title, icon }) => ({ path, name, component, meta: { title, iconClass: icon } })),
  menu: {
    tax: () => ({
      ...menuGroups.fiscal,
      items: registers.map(({ path, permission, description }) => ({ route: path, permission: `${permission}.consulta`, description })),
    }),
  },
  screens: { Tributacao, Cfop, CfopEntrada, Ncm, Anp },
});
