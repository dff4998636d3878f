/*
 * Declares the online store's part of the admin application: five pages, a checkout tab offered to
 * the "Config:tabs" place, and two components under fixed names. Each page carries its path, menu
 * data, required right and order, and shares isOpen as its condition. Components are given as
 * functions around dynamic imports, so their code is fetched when a loader is called and not when
 * this module is read.
 */
import { usesModule } from "@/core/config/modulesInUse";
import { defineModule, screen } from "@/core/module";
import { useConfigStore } from "@/core/stores/config";

/**
 * Held in a constant because the "Carrinho" page and the `screens` entry use the same loader.
 */
const Cart = () => import("./admin/Cart.vue");

/**
 * A function and not a value: the config store is looked up at each call, so the answer follows
 * the configuration of that moment and importing this module needs no store yet.
 */
const isOpen = () => usesModule(useConfigStore().config, "loja");

/**
 * Orders go up in tens, which leaves room for a page in between without renumbering.
 */
export default defineModule({
  key: "store",
  pages: [
    screen("Ecommerce", {
      path: "/lojas",
      title: "Lojas virtuais",
      icon: "ri-store-3-line",
      right: "vendas.loja",
      group: "store",
      description: "Endereço, aparência, entrega e pagamento",
      searchText: "ecommerce site vitrine",
      order: 10,
      when: isOpen,
      load: () => import("./admin/Ecommerce.vue"),
    }),
    screen("Carrinho", {
      path: "/carrinhos",
      title: "Carrinhos",
      icon: "ri-shopping-cart-2-line",
      right: "vendas.carrinho",
      group: "store",
      description: "O que ficou nos carrinhos da loja virtual",
      searchText: "abandonado",
      order: 20,
      when: isOpen,
      load: Cart,
    }),
    screen("ReviewAdmin", {
      path: "/avaliacoes",
      title: "Avaliações",
      icon: "ri-star-line",
      right: "vendas.avaliacao",
      group: "store",
      description: "O que os clientes dizem dos produtos",
      searchText: "estrelas comentários",
      order: 30,
      when: isOpen,
      load: () => import("./admin/ReviewAdmin.vue"),
    }),
    screen("FavoriteAdmin", {
      path: "/favoritos",
      title: "Favoritos dos clientes",
      icon: "ri-heart-line",
      right: "vendas.favorito",
      group: "store",
      menuTitle: "Favoritos",
      description: "O que os clientes guardaram para depois",
      searchText: "lista de desejos",
      order: 40,
      when: isOpen,
      load: () => import("./admin/FavoriteAdmin.vue"),
    }),
    screen("EcommerceDashboard", {
      path: "/lojas/painel",
      title: "Painel das lojas",
      icon: "ri-bar-chart-2-line",
      right: "vendas.loja",
      group: "store",
      menuTitle: "Painel",
      description: "Vendas, carrinhos abandonados e clientes da loja",
      searchText: "loja dashboard",
      order: 50,
      when: isOpen,
      load: () => import("./dashboard/EcommerceDashboard.vue"),
    }),
  ],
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
  screens: { Cart, StoreTextRows: () => import("./admin/TextRows.vue") },
});
