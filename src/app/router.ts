import { createRouter, createWebHistory, type RouteRecordRaw, type Router } from "vue-router";
import { useAppStore } from "./stores/app";
import { useMenuStore } from "./stores/menu";

declare module "vue-router" {
  interface RouteMeta {
    /** Exactly false: public, with or without a session. */
    requiresAuth?: boolean;
    /** Exactly false: the screen stands alone, without menu and tabs. */
    carregaApp?: boolean;
    /** Caption and icon of the page's tab. */
    title?: string;
    iconClass?: string;
    /** True: all addresses of the route share one tab (a console that changes its parameters). */
    singleTab?: boolean;
  }
}

const NOT_FOUND = "NotFound";

const routes: RouteRecordRaw[] = [
  { path: "/", name: "Home", component: () => import("./home/Home.vue"), meta: { title: "Início", iconClass: "ri-home-5-line" } },
  { path: "/login", name: "Login", component: () => import("./login/Login.vue"), meta: { requiresAuth: false, title: "Entrar" } },
  // All controls at a glance, for developers.
  ...(import.meta.env.DEV
    ? [{ path: "/dev/galeria", component: () => import("./gallery/GalleryPage.vue"), meta: { requiresAuth: false } }]
    : []),
  {
    path: "/:path(.*)*",
    name: NOT_FOUND,
    component: () => import("./NotFoundPage.vue"),
    meta: { title: "Página não encontrada", iconClass: "ri-compass-3-line" },
  },
];

let modulesReady: Promise<void> | undefined;

/** Brings in the modules, once. The sign-in page never asks for them. */
export function startModules(router: Router): Promise<void> {
  modulesReady ??= import("./modules").then(async ({ installModules }) => {
    await installModules(router);
    useMenuStore().routeExists = (route) => router.resolve(route).name !== NOT_FOUND;
  });
  return modulesReady;
}

export function createAppRouter(): Router {
  const router = createRouter({ history: createWebHistory(), routes });

  router.beforeEach(async (to) => {
    const store = useAppStore();
    const unknown = to.name === NOT_FOUND;
    if (!modulesReady && (store.isAuthenticated ? to.meta.requiresAuth !== false : unknown)) {
      await startModules(router);
      // The modules may have brought the route that the address asks for.
      if (unknown) return { path: to.fullPath, replace: true };
    }
    if (to.meta.requiresAuth === false || store.isAuthenticated) return true;
    return { name: "Login", query: to.fullPath === "/" ? {} : { redirect: to.fullPath } };
  });

  return router;
}
