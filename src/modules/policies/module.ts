/*
 * Declares the sales policy screens and the order command that starts a return. Each screen names
 * its path, its required right and a dynamic import, so its code is fetched only when `load` runs.
 * The return component is registered under two screen names and is also what the command opens,
 * with props computed from the order at hand.
 */
import type { Command } from "@/core/commands";
import { defineModule, screen } from "@/core/module";
import type { SaleSubject } from "@/modules/orders/shared/SaleSubject";

/**
 * A single loader shared by both screen names and the command, so they all point to the same
 * component.
 */
const DevolucaoGeraFromPedido = () => import("./shared/DevolucaoGeraFromPedido.vue");

export default defineModule({
  key: "policies",
  pages: [
    screen("Desconto", {
      path: "/descontos",
      title: "Descontos e cupons",
      icon: "ri-discount-percent-line",
      right: "vendas.desconto",
      group: "sales",
      description: "Regras de desconto e cupons",
      searchText: "promoção cupom oferta",
      load: () => import("./Desconto.vue"),
    }),
    screen("SalesTarget", {
      path: "/metas",
      title: "Metas de vendas",
      icon: "ri-trophy-line",
      right: "vendas.meta",
      group: "sales",
      description: "O que o time quer vender, e quanto já vendeu",
      searchText: "objetivo prêmio vendedores",
      load: () => import("./SalesTarget.vue"),
    }),
    screen("Devolucao", {
      path: "/devolucoes",
      title: "Devoluções",
      icon: "ri-arrow-go-back-line",
      right: "vendas.devolucao",
      group: "sales",
      description: "O que os clientes trazem de volta",
      searchText: "troca carta de crédito",
      load: () => import("./Devolucao.vue"),
    }),
    screen("Recompras", {
      path: "/recompras",
      title: "Recompras",
      icon: "ri-repeat-line",
      right: "vendas.recompra",
      group: "sales",
      description: "Clientes que devem precisar de novo do que compraram",
      searchText: "lembrete repor comprar de novo",
      load: () => import("./Recompras.vue"),
    }),
  ],
  screens: { DevolucaoGeraFromPedido, GerarDevolucao: DevolucaoGeraFromPedido },
  commands: {
    Pedido: [
      {
        cmd: "gerarDevolucao",
        text: "Gerar devolução",
        icon: "ri-arrow-go-back-line",
        group: "Documento",
        order: 90,
        // Offered only in the detail view, to a user with the "altera" right, on an order that is
        // not an offer and has at least one product. `Boolean` turns a missing or empty product
        // list into a plain false.
        when: ({ inDetail, type, may, order }) =>
          inDetail && may("altera") && !type.isOffer && Boolean(order.produtos?.length),
        component: DevolucaoGeraFromPedido,
        // `returnOf` is imported when the props are asked for, which keeps it out of the code
        // loaded with this module.
        props: async (subject) => (await import("./returnOf")).returnOf(subject),
      },
    ] satisfies Command<SaleSubject>[],
  },
});
