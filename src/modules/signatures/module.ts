import type { OriginModuleJson } from "#schema/esign/esign_pb.js";
import type { Command } from "@/core/commands";
import { defineModule, screen } from "@/core/module";
import type { SaleSubject } from "@/modules/orders/shared/SaleSubject";

const signedAs: Record<string, OriginModuleJson> = {
  os: "ORIGIN_MODULE_SERVICE_ORDER",
  orc: "ORIGIN_MODULE_QUOTE",
  TIPO_CONTRACT: "ORIGIN_MODULE_CONTRACT",
};

export default defineModule({
  key: "signatures",
  pages: [
    screen("LegalDocuments", {
      path: "/juridico/contratos",
      title: "Contratos gerados",
      icon: "ri-draft-line",
      right: "juridico.documento",
      group: "legal",
      description: "Contratos, aditivos e distratos",
      searchText: "documento advogado",
      order: 10,
      load: () => import("./LegalDocuments.vue"),
    }),
    screen("Envelopes", {
      path: "/assinaturas",
      title: "Assinaturas",
      icon: "ri-quill-pen-line",
      right: "juridico.assinatura",
      group: "legal",
      description: "O que foi enviado, e quem já assinou",
      searchText: "assinar documento digital",
      order: 20,
      load: () => import("./Envelopes.vue"),
    }),
    screen("LegalTemplate", {
      path: "/juridico/modelos",
      title: "Modelos de contrato",
      icon: "ri-file-copy-2-line",
      right: "juridico.documento",
      group: "legal",
      description: "Textos prontos para novos contratos",
      searchText: "minuta",
      order: 30,
      load: () => import("./LegalTemplate.vue"),
    }),
    screen("LegalClause", {
      path: "/juridico/clausulas",
      title: "Cláusulas",
      icon: "ri-book-2-line",
      right: "juridico.documento",
      group: "legal",
      description: "Cláusulas para usar em qualquer texto",
      order: 40,
      load: () => import("./LegalClause.vue"),
    }),
  ],
  commands: {
    Pedido: [
      {
        cmd: "enviarAssinatura",
        text: "Enviar para assinatura",
        icon: "ri-quill-pen-line",
        group: "Cliente",
        order: 40,
        when: ({ inDetail, order, hasPermission }) =>
          inDetail && order.situacao !== "CANCELADO" && hasPermission("juridico.assinatura.cria"),
        component: () => import("./shared/SendForSignatureDialog.vue"),
        props: ({ service, order, orders, renew }) => ({
          service,
          originModule: signedAs[order.tipo ?? ""] ?? "ORIGIN_MODULE_ORDER",
          ids: orders.flatMap(({ id }) => id || []),
          onSent: renew,
        }),
      },
    ] satisfies Command<SaleSubject>[],
  },
});
