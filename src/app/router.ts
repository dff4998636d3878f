import { createRouter, createWebHistory, loadRouteLocation, type RouteRecordRaw, type Router } from "vue-router";
import { useWhiteLabel } from "@/core/brand/whiteLabel";
import { backClosesWindow } from "@/core/pages/backClosesWindow";
import { setPageTitle } from "@/core/pages/pageTitle";
import { NOT_FOUND } from "@/core/pages/tabs";
import { joinOtherTab } from "@/core/session/otherTabs";
import { useAppStore } from "@/core/stores/app";
import { useMenuStore } from "@/core/stores/menu";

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
    /** Permission key without which the page shows a notice only, and its menu entry is missing. Missing: that of the entry. */
    permission?: string;
    /** For people of the system's maker alone. */
    makerOnly?: boolean;
  }
}

/** Pages for visitors, `publicRoutes.ts` of a module: they open at once, without waiting for all modules. */
const visitorPages = Object.values(
  import.meta.glob<{ default: RouteRecordRaw[] }>("../modules/**/publicRoutes.ts", { eager: true }),
).flatMap((file) => file.default);
for (const page of visitorPages) {
  page.meta = { ...page.meta, requiresAuth: false };
  // Public pages load the icons here; all others get them with the modules.
  page.beforeEnter ??= () => void import("virtual:icons/used.css");
}

const routes: RouteRecordRaw[] = [
  {
    path: "/",
    name: "Home",
    component: () => import("./home/Home.vue"),
    meta: { title: "Início", iconClass: "ri-home-5-line" },
  },
  {
    path: "/login",
    name: "Login",
    component: () => import("@/modules/identity/login/Login.vue"),
    meta: { requiresAuth: false, title: "Entrar" },
  },
  ...visitorPages,
  // All controls at a glance, for developers.
  ...(import.meta.env.DEV
    ? [{ path: "/dev/galeria", component: () => import("./gallery/GalleryPage.vue"), meta: { requiresAuth: false } }]
    : []),
  {
    path: "/preferencias",
    name: "VisualPreferences",
    component: () => import("@/core/preferences/VisualPreferences.vue"),
    meta: { title: "Preferências visuais", iconClass: "ri-palette-line" },
  },
  {
    path: "/:path(.*)*",
    name: NOT_FOUND,
    component: () => import("./NotFoundPage.vue"),
    meta: { title: "Página não encontrada", iconClass: "ri-compass-3-line" },
  },
];

let modulesReady: Promise<void> | undefined;

/** Brings in the modules, once. The sign-in page never asks for them. */
function startModules(router: Router): Promise<void> {
  modulesReady ??= import("./modules")
    .then(async ({ installModules }) => {
      await installModules(router);
      useMenuStore().routeMeta = (route) => {
        const { name, meta } = router.resolve(route);
        return name === NOT_FOUND ? undefined : meta;
      };
    })
    .catch((error) => {
      // Forget the failed attempt, so that the next page tries again; without modules there would be no menu.
      modulesReady = undefined;
      throw error;
    });
  return modulesReady;
}

/** Start pages of companies' own addresses, by the purpose of the address. */
const ownHomes: Record<string, string> = {
  DOMAIN_USAGE_TYPE_CUSTOMER_PORTAL: "/portal",
  DOMAIN_USAGE_TYPE_PARTNER_PORTAL: "/parceiro",
};

export function createAppRouter(): Router {
  const router = createRouter({ history: createWebHistory(), routes });
  backClosesWindow(router);

  router.beforeEach(({ path, query, hash }) => {
    const home = path === "/" ? ownHomes[window.__ORG_DOMAIN_RESOLUTION__?.usage ?? ""] : undefined;
    // Keep the query: it may name the seller to whom a visitor's registration belongs.
    return home ? { path: home, query, hash } : true;
  });

  router.beforeEach(async (to) => {
    const store = useAppStore();
    const isPublic = to.meta.requiresAuth === false;
    const isUnknown = to.name === NOT_FOUND;
    if (to.name === "Login" || to.matched.some(({ name }) => name && visitorPages.some((page) => page.name === name)))
      return true;
    if (!modulesReady && (store.isAuthenticated || isPublic || isUnknown)) {
      await startModules(router);
      // The modules may have brought the route that the address asks for.
      if (isUnknown) return to.fullPath;
    }
    if (isPublic || (isUnknown && !store.isAuthenticated)) return true;
    if (!store.isAuthenticated) {
      if (await joinOtherTab()) return to.fullPath;
      return { name: "Login", query: to.fullPath === "/" ? {} : { redirect: to.fullPath } };
    }
    // Load the screen's files meanwhile. A failure is ignored here, since the navigation reports it.
    loadRouteLocation(to).catch(() => undefined);
    const { openSession } = await import("@/core/session/open");
    await openSession(router);
    return true;
  });

  router.afterEach((to) => {
    const { systemName } = useWhiteLabel();
    setPageTitle(() => [to.meta.title, systemName.value].filter(Boolean).join(" · "));
  });

  return router;
}
