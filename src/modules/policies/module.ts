import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Devolucao = () => import("./Devolucao.vue");
const DevolucaoGeraFromPedido = () => import("./shared/DevolucaoGeraFromPedido.vue");

export default defineModule({
  key: "policies",
  routes: [{ path: "/devolucoes", name: "Devolucao", component: Devolucao, meta: { title: "Devoluções", iconClass: "ri-arrow-go-back-line" } }],
  menu: {
    policies: () => ({
      ...menuGroups.sales,
      items: [
        { route: "/devolucoes", permission: "vendas.devolucao.consulta", description: "O que os clientes trazem de volta", searchText: "troca carta de crédito" },
      ],
    }),
  },
  screens: { Devolucao, DevolucaoGeraFromPedido, GerarDevolucao: DevolucaoGeraFromPedido },
});
