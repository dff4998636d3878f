import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const Nfse = () => import("./Nfse.vue");
const NfseServico = () => import("./NfseServico.vue");
const NfseIndOperacao = () => import("./NfseIndOperacao.vue");
const permission = "fiscal.nfse_servico.consulta";

export default defineModule({
  key: "nfse",
  routes: [
    { path: "/nfse", name: "Nfse", component: Nfse, meta: { title: "NFS-e", iconClass: "ri-bill-line" } },
    {
      path: "/servicos-nfse",
      name: "NfseServico",
      component: NfseServico,
      meta: { title: "Códigos de serviço", permission, iconClass: "ri-price-tag-2-line" },
    },
    {
      path: "/indicadores-nfse",
      name: "NfseIndOperacao",
      component: NfseIndOperacao,
      meta: { title: "Indicadores de operação", permission, iconClass: "ri-map-pin-2-line" },
    },
  ],
  menu: {
    serviceNotes: () => ({
      ...menuGroups.fiscal,
      items: [
        {
          route: "/nfse",
          description: "Notas de serviços, da emissão ao XML do mês",
          permission: "fiscal.nfse.consulta",
        },
        { route: "/servicos-nfse", description: "Códigos com que os serviços vão na NFS-e", permission },
        { route: "/indicadores-nfse", description: "Onde contam o IBS e a CBS de um serviço", permission },
      ],
    }),
  },
  screens: { Nfse, NfseServico, NfseIndOperacao, CodigoServicoNFse: () => import("./shared/CodigoServicoNFse.vue") },
});
