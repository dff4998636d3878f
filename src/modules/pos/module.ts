import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Pdv = () => import("./Pdv.vue");

export default defineModule({
  key: "pos",
  routes: [{ path: "/pdv", name: "Pdv", component: Pdv, meta: { title: "Ponto de venda", iconClass: "ri-store-3-line" } }],
  // The payment methods of one company are not those of the next.
  onOrg: () => () => sessionStorage.removeItem("formasPagamentoVenda"),
  menu: {
    pos: () => ({
      ...menuGroups.sales,
      items: [{ permission: "vendas.pdv.consulta", text: "Ponto de venda", description: "Ler, receber, dar o troco, próximo", route: "/pdv", iconClass: "ri-store-3-line" }],
    }),
  },
});
