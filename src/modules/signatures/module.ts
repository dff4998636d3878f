import { defineModule, screen } from "@/core/module";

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
});
