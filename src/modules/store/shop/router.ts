import { createRouter, createWebHistory, type Router, type RouteRecordRaw } from "vue-router";
import CatalogPage from "./CatalogPage.vue";
import StoreFront from "./home/StoreFront.vue";
import ProductPage from "./ProductPage.vue";
import StoreLayout from "./StoreLayout.vue";

declare module "vue-router" {
  interface RouteMeta {
    /** The page stands on an address that serves this store alone. */
    isCustomDomainStore?: boolean;
  }
}

const pages: RouteRecordRaw[] = [
  { path: "", name: "StoreHome", component: StoreFront },
  { path: "produtos", name: "StoreCatalog", component: CatalogPage },
  { path: "categoria/:categoria", name: "StoreCategory", component: CatalogPage },
  // What the shop calls the item stands in the address for people and search engines; the id finds it.
  { path: "produto/:id/:name?", name: "StoreProduct", component: ProductPage },
  { path: "servico/:id/:name?", name: "StoreService", component: ProductPage },
  { path: "favoritos", name: "StoreFavorites", component: () => import("./FavoritesPage.vue") },
  { path: "carrinho", name: "StoreCart", component: () => import("./CartPage.vue") },
  { path: "checkout/:pedidoId?", name: "StoreCheckout", component: () => import("./checkout/CheckoutPage.vue") },
  { path: "pedido/:pedidoId", name: "StoreOrder", component: () => import("./checkout/OrderConfirmation.vue") },
  { path: ":rest(.*)*", name: "StoreNowhere", component: () => import("./NowherePage.vue") },
];

export function createShopRouter(): Router {
  const isOwnDomain = window.__ORG_DOMAIN_RESOLUTION__?.usage === "DOMAIN_USAGE_TYPE_STORE";
  const store: RouteRecordRaw = {
    path: isOwnDomain ? "/" : "/loja/:slug",
    component: StoreLayout,
    meta: { isCustomDomainStore: isOwnDomain },
    children: pages,
  };
  const router = createRouter({
    history: createWebHistory(),
    routes: [
      { path: "/checkout/:org/:pedidoId", name: "OrgCheckout", component: () => import("./checkout/CheckoutPage.vue") },
      // The address lacks the store's name.
      ...(isOwnDomain ? [] : [{ path: "/loja", component: () => import("./NoStorePage.vue") }]),
      { path: "/rastreio/:code", name: "TrackingPage", component: () => import("./TrackingPage.vue") },
      store,
    ],
    scrollBehavior: (to, from, saved) => saved ?? (to.path === from.path ? false : { top: 0 }),
  });
  // What is being designed stays a preview, wherever its links lead.
  router.beforeEach((to, from) =>
    from.query.preview === "1" && to.query.preview !== "1" ? { ...to, query: { ...to.query, preview: "1" } } : true,
  );
  return router;
}
