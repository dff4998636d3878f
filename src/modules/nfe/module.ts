import type { Command } from "@/core/commands";
import { defineModule, screen } from "@/core/module";
import type { SaleSubject } from "@/modules/orders/shared/SaleSubject";

const icons = {
  inutilizacao: "ri-file-forbid-line",
  cce: "ri-edit-box-line",
  nfe: "ri-file-text-line",
  nfce: "ri-receipt-line",
  entrada: "ri-file-download-line",
};

export default defineModule({
  key: "nfe",
  pages: [
    screen("Nfe", {
      path: "/nfe",
      title: "NF-e",
      icon: icons.nfe,
      right: "fiscal.nfe",
      group: "fiscal",
      description: "Notas emitidas para empresas e pessoas",
      searchText: "nota fiscal danfe",
      load: () => import("./Nfe.vue"),
    }),
    screen("Nfce", {
      path: "/nfce",
      title: "NFC-e",
      icon: icons.nfce,
      right: "fiscal.nfce",
      group: "fiscal",
      description: "Notas de venda no balcão",
      searchText: "nota fiscal cupom fiscal consumidor",
      load: () => import("./Nfce.vue"),
    }),
    screen("NfeEntrada", {
      path: "/nfe-entrada",
      title: "NF-e de entrada",
      icon: icons.entrada,
      right: "fiscal.nfe_entrada",
      group: "fiscal",
      description: "Notas de fornecedores, do aceite ao estoque",
      searchText: "nota fiscal compra xml manifesto",
      load: () => import("./NfeEntrada.vue"),
    }),
    screen("Inutilizacao", {
      path: "/inutilizacoes",
      title: "Inutilizações",
      icon: icons.inutilizacao,
      right: "fiscal.inutilizacao",
      group: "fiscal",
      description: "Números que nenhuma nota vai ter",
      searchText: "nota fiscal numeração pulada",
      load: () => import("./Inutilizacao.vue"),
    }),
    screen("Cce", {
      path: "/cartas-correcao",
      title: "Cartas de correção",
      icon: icons.cce,
      right: "fiscal.cce",
      group: "fiscal",
      description: "O que estava errado em NF-e já autorizadas",
      searchText: "nota fiscal cc-e corrigir",
      load: () => import("./Cce.vue"),
    }),
  ],
  commands: {
    Pedido: [
      {
        cmd: "gerarNf",
        text: ({ inDetail }) => (inDetail ? "Emitir nota fiscal" : "Emitir notas fiscais"),
        icon: "ri-bill-line",
        order: 20,
        when: ({ inDetail, type, may, mayOnNotes, canHaveNote }) =>
          may("altera") && mayOnNotes("cria") && (inDetail ? canHaveNote : !type.isOffer),
        isOff: ({ inDetail, orders }) => !inDetail && !orders.length && "Escolha na lista",
        component: () => import("./dialogs/GerarNfDialog.vue"),
        props: ({ service, orders, reload, printNote }) => ({
          service,
          pedidos: orders,
          onAtualizar: reload,
          onImprimir: printNote,
        }),
      },
      {
        cmd: "vincularNf",
        text: "Vincular nota fiscal",
        icon: "ri-links-line",
        order: 20,
        when: ({ inDetail, type, may, mayOnNotes }) =>
          inDetail && may("altera") && !type.isOffer && mayOnNotes("consulta"),
        component: () => import("./dialogs/VincularNf.vue"),
        props: ({ service }) => ({ service, tipoDocumento: "pedido" }),
      },
    ] satisfies Command<SaleSubject>[],
  },
});
