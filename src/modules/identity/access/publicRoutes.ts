/*
 * Maps the addresses for sign-up, e-mail confirmation, password recovery and the OAuth return to
 * their pages. Each page sits behind a dynamic import, so its code is loaded when the route is
 * visited and not when this array is read.
 */
import type { RouteRecordRaw } from "vue-router";

const routes: RouteRecordRaw[] = [
  { path: "/register", name: "Register", component: () => import("./Register.vue"), meta: { title: "Criar conta" } },
  {
    path: "/confirmacao",
    name: "Confirmacao",
    component: () => import("./Confirmation.vue"),
    meta: { title: "Confirmar e-mail" },
  },
  {
    path: "/esqueci-a-senha",
    name: "ForgotPassword",
    component: () => import("./ForgotPassword.vue"),
    meta: { title: "Esqueci a senha" },
  },
  {
    path: "/nova-senha",
    name: "NewPassword",
    component: () => import("./NewPassword.vue"),
    meta: { title: "Nova senha" },
  },
  {
    path: "/oauth/callback",
    name: "OAuthCallback",
    component: () => import("./OAuthCallback.vue"),
    meta: { title: "Autorização" },
  },
];
export default routes;
