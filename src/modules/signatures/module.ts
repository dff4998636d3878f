import { defineModule } from "@/core/module";

const LegalDocuments = () => import("./LegalDocuments.vue");
const LegalTemplate = () => import("./LegalTemplate.vue");
const LegalClause = () => import("./LegalClause.vue");
const Envelopes = () => import("./Envelopes.vue");

export default defineModule({
  key: "signatures",
  routes: [
    {
      path: "/juridico/contratos",
      name: "LegalDocuments",
      component: LegalDocuments,
      meta: { title: "Contratos gerados", iconClass: "ri-draft-line" },
    },
    {
      path: "/juridico/modelos",
      name: "LegalTemplate",
      component: LegalTemplate,
      meta: { title: "Modelos de contrato", iconClass: "ri-file-copy-2-line" },
    },
    {
      path: "/juridico/clausulas",
      name: "LegalClause",
      component: LegalClause,
      meta: { title: "Cláusulas", iconClass: "ri-book-2-line" },
    },
    {
      path: "/assinaturas",
      name: "Envelopes",
      component: Envelopes,
      meta: { title: "Assinaturas", iconClass: "ri-quill-pen-line" },
    },
  ],
  menu: {
    signatures: () => ({
      name: "juridico",
      text: "Jurídico",
      description: "Contratos gerados e assinaturas eletrônicas",
      iconClass: "ri-scales-3-line",
      order: 42,
      items: [
        {
          permission: "juridico.documento.consulta",
          description: "Contratos, aditivos e distratos",
          route: "/juridico/contratos",
          order: 10,
        },
        {
          permission: "juridico.assinatura.consulta",
          description: "O que foi enviado, e quem já assinou",
          route: "/assinaturas",
          order: 20,
        },
        {
          permission: "juridico.documento.consulta",
          description: "Textos prontos para novos contratos",
          route: "/juridico/modelos",
          order: 30,
        },
        {
          permission: "juridico.documento.consulta",
          description: "Cláusulas para usar em qualquer texto",
          route: "/juridico/clausulas",
          order: 40,
        },
      ],
    }),
  },
  screens: { LegalDocuments, LegalTemplate, LegalClause, Envelopes },
});
