import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Nfe = () => import("./Nfe.vue");
const Nfce = () => import("./Nfce.vue");
const NfeEntrada = () => import("./NfeEntrada.vue");
const Inutilizacao = () => import("./Inutilizacao.vue");
const Cce = () => import("./Cce.vue");
const icons = {
  inutilizacao: "ri-file-forbid-line",
  cce: "ri-edit-box-line",
  nfe: "ri-file-text-line",
  nfce: "ri-receipt-line",
  entrada: "ri-file-download-line",
};

export default defineModule({
  key: "nfe",
  routes: [
    { path: "/nfe", name: "Nfe", component: Nfe, meta: { title: "NF-e", iconClass: icons.nfe } },
    { path: "/nfce", name: "Nfce", component: Nfce, meta: { title: "NFC-e", iconClass: icons.nfce } },
    {
      path: "/inutilizacoes",
      name: "Inutilizacao",
      component: Inutilizacao,
      meta: { title: "Inutilizações", iconClass: icons.inutilizacao },
    },
    {
      path: "/nfe-entrada",
      name: "NfeEntrada",
      component: NfeEntrada,
      meta: { title: "NF-e de entrada", iconClass: icons.entrada },
    },
    {
      path: "/cartas-correcao",
      name: "Cce",
      component: Cce,
      meta: { title: "Cartas de correção", permission: "fiscal.cce.consulta", iconClass: icons.cce },
    },
  ],
  menu: {
    notes: () => ({
      ...menuGroups.fiscal,
      items: [
        {
          permission: "fiscal.nfe.consulta",
          text: "NF-e",
          description: "Notas emitidas para empresas e pessoas",
          route: "/nfe",
          iconClass: icons.nfe,
        },
        {
          permission: "fiscal.nfce.consulta",
          text: "NFC-e",
          description: "Notas de venda no balcão",
          route: "/nfce",
          iconClass: icons.nfce,
        },
        {
          permission: "fiscal.nfe_entrada.consulta",
          text: "NF-e de entrada",
          description: "Notas de fornecedores, do aceite ao estoque",
          route: "/nfe-entrada",
          iconClass: icons.entrada,
        },
        {
          permission: "fiscal.inutilizacao.consulta",
          text: "Inutilizações",
          description: "Números que nenhuma nota vai ter",
          route: "/inutilizacoes",
          iconClass: icons.inutilizacao,
        },
        {
          permission: "fiscal.cce.consulta",
          text: "Cartas de correção",
          description: "O que estava errado em NF-e já autorizadas",
          route: "/cartas-correcao",
          iconClass: icons.cce,
        },
      ],
    }),
  },
  screens: {
    Nfe,
    Nfce,
    NfeEntrada,
    Inutilizacao,
    Cce,
    GerarNfDialog: () => import("./dialogs/GerarNfDialog.vue"),
    VincularNf: () => import("./dialogs/VincularNf.vue"),
  },
});
