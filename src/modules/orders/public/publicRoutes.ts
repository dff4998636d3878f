import type { RouteRecordRaw } from "vue-router";

const Acompanhamento = () => import("./Acompanhamento.vue");

/** For customers who got a link or read a QR code. */
export default [
  {
    path: "/documento/:token",
    name: "DocumentoPublico",
    component: Acompanhamento,
    meta: { title: "Documento", public: true },
  },
  {
    path: "/acompanhamento/:org/:id",
    name: "AcompanhamentoPublico",
    component: Acompanhamento,
    meta: { title: "Acompanhamento", public: true },
  },
  {
    path: "/recebimento/:org/:id/:token?",
    name: "RecebimentoPublico",
    component: () => import("./Recebimento.vue"),
    meta: { title: "Recebimento", public: true },
  },
] satisfies RouteRecordRaw[];
