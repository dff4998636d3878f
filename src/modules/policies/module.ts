import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Desconto = () => import("./Desconto.vue");
const SalesTarget = () => import("./SalesTarget.vue");
const Recompras = () => import("./Recompras.vue");
const Devolucao = () => import("./Devolucao.vue");
const DevolucaoGeraFromPedido = () => import("./shared/DevolucaoGeraFromPedido.vue");

export default defineModule({
  key: "policies",
  routes: [
    {
      path: "/descontos",
      name: "Desconto",
      component: Desconto,
      meta: { title: "Descontos e cupons", iconClass: "ri-discount-percent-line" },
    },
    {
      path: "/metas",
      name: "SalesTarget",
      component: SalesTarget,
      meta: { title: "Metas de vendas", iconClass: "ri-trophy-line" },
    },
    {
      path: "/devolucoes",
      name: "Devolucao",
      component: Devolucao,
      meta: { title: "Devoluções", iconClass: "ri-arrow-go-back-line" },
    },
    {
      path: "/recompras",
      name: "Recompras",
      component: Recompras,
      meta: { title: "Recompras", iconClass: "ri-repeat-line", permission: "vendas.recompra.consulta" },
    },
  ],
  menu: {
    policies: () => ({
      ...menuGroups.sales,
      items: [
        {
          route: "/descontos",
          permission: "vendas.desconto.consulta",
          description: "Regras de desconto e cupons",
          searchText: "promoção cupom oferta",
        },
        {
          route: "/metas",
          permission: "vendas.meta.consulta",
          description: "O que o time quer vender, e quanto já vendeu",
          searchText: "objetivo prêmio vendedores",
        },
        {
          route: "/devolucoes",
          permission: "vendas.devolucao.consulta",
          description: "O que os clientes trazem de volta",
          searchText: "troca carta de crédito",
        },
        {
          route: "/recompras",
          permission: "vendas.recompra.consulta",
          description: "Clientes que devem precisar de novo do que compraram",
          searchText: "lembrete repor comprar de novo",
        },
      ],
    }),
  },
  screens: { Desconto, SalesTarget, Devolucao, DevolucaoGeraFromPedido, GerarDevolucao: DevolucaoGeraFromPedido },
});
