import { usesModule } from "@/core/config/modulesInUse";
import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { useConfigStore } from "@/core/stores/config";

const Ecommerce = () => import("./admin/Ecommerce.vue");
const Cart = () => import("./admin/Cart.vue");
const ReviewAdmin = () => import("./admin/ReviewAdmin.vue");
const FavoriteAdmin = () => import("./admin/FavoriteAdmin.vue");

export default defineModule({
  key: "store",
  routes: [
    {
      path: "/lojas",
      name: "Ecommerce",
      component: Ecommerce,
      meta: { title: "Lojas virtuais", iconClass: "ri-store-3-line", permission: "vendas.loja.consulta" },
    },
    {
      path: "/lojas/painel",
      name: "EcommerceDashboard",
      component: () => import("./dashboard/EcommerceDashboard.vue"),
      meta: { title: "Painel das lojas", iconClass: "ri-bar-chart-2-line", permission: "vendas.loja.consulta" },
    },
    {
      path: "/carrinhos",
      name: "Carrinho",
      component: Cart,
      meta: { title: "Carrinhos", iconClass: "ri-shopping-cart-2-line", permission: "vendas.carrinho.consulta" },
    },
    {
      path: "/avaliacoes",
      name: "ReviewAdmin",
      component: ReviewAdmin,
      meta: { title: "Avaliações", iconClass: "ri-star-line", permission: "vendas.avaliacao.consulta" },
    },
    {
      path: "/favoritos",
      name: "FavoriteAdmin",
      component: FavoriteAdmin,
      meta: { title: "Favoritos dos clientes", iconClass: "ri-heart-line", permission: "vendas.favorito.consulta" },
    },
  ],
  menu: {
    store: () => ({
      ...menuGroups.store,
      items: usesModule(useConfigStore().config, "loja")
        ? [
            {
              permission: "vendas.loja.consulta",
              text: "Lojas virtuais",
              description: "Endereço, aparência, entrega e pagamento",
              route: "/lojas",
              searchText: "ecommerce site vitrine",
              order: 10,
            },
            {
              permission: "vendas.carrinho.consulta",
              text: "Carrinhos",
              description: "O que ficou nos carrinhos da loja virtual",
              route: "/carrinhos",
              order: 20,
            },
            {
              permission: "vendas.avaliacao.consulta",
              text: "Avaliações",
              description: "O que os clientes dizem dos produtos",
              route: "/avaliacoes",
              order: 30,
            },
            {
              permission: "vendas.favorito.consulta",
              text: "Favoritos",
              description: "O que os clientes guardaram para depois",
              route: "/favoritos",
              order: 40,
            },
            {
              permission: "vendas.loja.consulta",
              text: "Painel",
              description: "Vendas, carrinhos abandonados e clientes da loja",
              route: "/lojas/painel",
              searchText: "loja dashboard",
              order: 50,
            },
          ]
        : [],
    }),
  },
  guests: {
    "Config:tabs": [
      {
        key: "checkout",
        text: "Checkout",
        icon: "ri-secure-payment-line",
        component: () => import("./admin/CheckoutConfig.vue"),
      },
    ],
  },
  screens: { Ecommerce, Carrinho: Cart, Cart, ReviewAdmin, FavoriteAdmin },
});
