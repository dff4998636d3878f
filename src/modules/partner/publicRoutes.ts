import type { NavigationGuard, RouteRecordRaw } from "vue-router";

const signedIn: NavigationGuard = async (to) => {
  const [{ loginRoute }, { useParceiroAuthStore }] = await Promise.all([
    import("./ParceiroService"),
    import("./session"),
  ]);
  return useParceiroAuthStore().token ? true : loginRoute(to.fullPath);
};

/** The accountants' own site. Nothing of the staff's modules comes along. */
export default [
  {
    path: "/parceiro/login",
    name: "ParceiroLogin",
    component: () => import("./ParceiroLogin.vue"),
    meta: { title: "Portal do Parceiro" },
  },
  {
    path: "/parceiro/convite/:convite",
    name: "ParceiroConvite",
    component: () => import("./ParceiroConvite.vue"),
    meta: { title: "Convite" },
  },
  {
    path: "/parceiro/redefinir-senha/:token?",
    name: "ParceiroRedefinirSenha",
    component: () => import("./ParceiroRedefinirSenha.vue"),
    meta: { title: "Nova senha" },
  },
  {
    path: "/parceiro",
    component: () => import("./ParceiroLayout.vue"),
    beforeEnter: signedIn,
    children: [
      {
        path: "",
        name: "ParceiroVisaoGeral",
        component: () => import("./ParceiroVisaoGeral.vue"),
        meta: { title: "Visão geral", hasPeriod: true },
      },
      {
        path: "uso",
        name: "ParceiroUso",
        component: () => import("./ParceiroUso.vue"),
        meta: { title: "Uso do sistema", hasPeriod: true },
      },
      {
        path: "sped",
        name: "ParceiroSped",
        component: () => import("./ParceiroSped.vue"),
        meta: { title: "SPED dos clientes", hasPeriod: true },
      },
      {
        path: "contadores",
        name: "ParceiroContadores",
        component: () => import("./ParceiroContadores.vue"),
        meta: { title: "Contadores" },
      },
      {
        path: "convites",
        name: "ParceiroConvites",
        component: () => import("./ParceiroConvites.vue"),
        meta: { title: "Convites" },
      },
      {
        path: "perfil",
        name: "ParceiroPerfil",
        component: () => import("./ParceiroPerfil.vue"),
        meta: { title: "Perfil" },
      },
    ],
  },
] satisfies RouteRecordRaw[];
