/*
 * Maps the addresses of the customers' site to its pages, which are loaded on demand. Everything
 * renders inside one root; the pages for entering stand directly below it, while the rest share a
 * layout behind the `signedIn` guard. The guard either lets the visitor through or sends him to
 * the sign-in with the address he wanted. Orders, service orders, contracts and authorizations
 * share a list page and a detail page, told apart by `kind`.
 */
import type { NavigationGuard, RouteRecordRaw } from "vue-router";

/**
 * The services are imported inside the guard, so that reading the route table does not pull them
 * in.
 */
const signedIn: NavigationGuard = async (to) => {
  const { loginRoute, usePortalSession } = await import("./PortalService");
  if (usePortalSession().token) return true;
  // Remember the link's seller, who is not part of the sign-in's address.
  (await import("./portalVendedor")).capturePortalVendedor(to);
  // `fullPath` includes the query, so the sign-in is given the complete address that was asked
  // for.
  return loginRoute(to.fullPath);
};

const documents = () => import("./pages/PortalDocuments.vue");
/**
 * The routes give `props` as a fixed object, so only `kind` arrives as a prop; the page has to
 * take `:id` from the route itself.
 */
const detail = () => import("./pages/PortalDocumentDetail.vue");

/** The customers' own site. Nothing of the staff's modules comes along. */
export default [
  {
    path: "/portal",
    name: "Portal",
    component: () => import("./PortalRoot.vue"),
    children: [
      {
        path: "/p/:identification/:slug",
        name: "PortalEntry",
        // The leading slash makes this path absolute: the address is `/p/...` and not
        // `/portal/p/...`, yet the page still renders inside the root.
        component: () => import("./pages/PortalLogin.vue"),
        meta: { title: "Entrar" },
      },
      {
        path: "login",
        name: "PortalLogin",
        component: () => import("./pages/PortalLogin.vue"),
        meta: { title: "Entrar" },
      },
      {
        path: "cadastro",
        name: "PortalRegister",
        component: () => import("./pages/PortalRegister.vue"),
        meta: { title: "Criar acesso" },
      },
      {
        path: "esqueci-a-senha",
        name: "PortalForgotPassword",
        component: () => import("./pages/PortalForgotPassword.vue"),
        meta: { title: "Esqueci a senha" },
      },
      {
        path: "senha/:token",
        name: "PortalResetPassword",
        component: () => import("./pages/PortalResetPassword.vue"),
        meta: { title: "Escolher senha" },
      },
      {
        path: "convenios",
        name: "PortalPartnership",
        // Stands outside the guarded group, so it opens without a sign-in, though `portalPages`
        // lists the same address as an area.
        component: () => import("./pages/PortalPartnershipEntry.vue"),
        meta: { title: "Convênios" },
      },
      {
        path: "",
        // The empty path adds nothing to the address and serves to put layout and guard around the
        // children. Vue Router runs `beforeEnter` when this group is entered, not on moves between
        // its children.
        component: () => import("./PortalLayout.vue"),
        beforeEnter: signedIn,
        children: [
          {
            path: "",
            name: "PortalDashboard",
            // Both paths above it end empty, so this page answers to `/portal` itself.
            component: () => import("./pages/PortalDashboard.vue"),
            meta: { title: "Início" },
          },
          {
            path: "pedidos",
            name: "PortalOrders",
            component: documents,
            props: { kind: "orders" },
            meta: { title: "Pedidos" },
          },
          {
            path: "pedidos/:id",
            name: "PortalOrderDetail",
            component: detail,
            props: { kind: "orders" },
            meta: { title: "Pedido" },
          },
          {
            path: "os",
            name: "PortalServiceOrders",
            component: documents,
            props: { kind: "serviceOrders" },
            meta: { title: "Ordens de serviço" },
          },
          {
            path: "os/:id",
            name: "PortalServiceOrderDetail",
            component: detail,
            props: { kind: "serviceOrders" },
            meta: { title: "Ordem de serviço" },
          },
          {
            path: "os/:id/rdo/:rdoId?",
            name: "PortalDailyReport",
            // `rdoId` is optional: `/portal/os/7/rdo` and `/portal/os/7/rdo/3` both lead here, and
            // the page has to cope without it.
            component: () => import("./pages/PortalDailyReport.vue"),
            meta: { title: "Relatório diário", keepsPage: true },
          },
          {
            path: "carteirinha",
            name: "PortalCarteirinha",
            component: () => import("./pages/PortalCarteirinha.vue"),
            meta: { title: "Carteirinha" },
          },
          {
            path: "agendamento",
            name: "PortalScheduling",
            component: () => import("./pages/PortalScheduling.vue"),
            meta: { title: "Agendamento" },
          },
          {
            path: "minha-agenda",
            name: "PortalMyAgenda",
            component: () => import("./pages/PortalMyAgenda.vue"),
            meta: { title: "Minha agenda" },
          },
          {
            path: "frota",
            name: "PortalFleet",
            component: () => import("./pages/PortalFleet.vue"),
            meta: { title: "Frota" },
          },
          {
            path: "atendimento",
            name: "PortalSupport",
            component: () => import("./pages/PortalSupport.vue"),
            meta: { title: "Atendimento" },
          },
          {
            path: "contratos",
            name: "PortalContracts",
            component: documents,
            props: { kind: "contracts" },
            meta: { title: "Contratos" },
          },
          {
            path: "contratos/:id",
            name: "PortalContractDetail",
            component: detail,
            props: { kind: "contracts" },
            meta: { title: "Contrato" },
          },
          {
            path: "autorizacoes",
            name: "PortalAuthorizations",
            component: documents,
            props: { kind: "authorizations" },
            meta: { title: "Autorizações" },
          },
          {
            path: "autorizacoes/:id",
            name: "PortalAuthorizationDetail",
            component: detail,
            props: { kind: "authorizations" },
            meta: { title: "Autorização" },
          },
          {
            path: "contas",
            name: "PortalReceivables",
            component: () => import("./pages/PortalReceivables.vue"),
            meta: { title: "Contas a pagar" },
          },
          {
            path: "pagamentos",
            name: "PortalReceipts",
            component: () => import("./pages/PortalReceipts.vue"),
            meta: { title: "Pagamentos feitos" },
          },
          {
            path: "perfil",
            name: "PortalProfile",
            // Has no row in `portalPages`; `visitedPage` recognises this address by its own check
            // and counts it as `profile`.
            component: () => import("./pages/PortalProfile.vue"),
            meta: { title: "Meus dados" },
          },
        ],
      },
    ],
  },
] satisfies RouteRecordRaw[];
