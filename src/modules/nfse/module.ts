/*
 * Registers the screens for notes of services, service codes and operation indicators, plus one
 * component under `screens` that goes by name. Each component sits behind an `import()`, so its
 * code loads on first use and not with this list.
 */
import { defineModule, screen } from "@/core/module";

/**
 * Shared by the two tables of codes, so both open with one permission; the screen of notes goes by
 * `right` instead.
 */
const permission = "fiscal.nfse_servico.consulta";

export default defineModule({
  key: "nfse",
  pages: [
    screen("Nfse", {
      path: "/nfse",
      title: "NFS-e",
      icon: "ri-bill-line",
      right: "fiscal.nfse",
      group: "fiscal",
      description: "Notas de serviços, da emissão ao XML do mês",
      searchText: "nota fiscal de serviço prefeitura",
      load: () => import("./Nfse.vue"),
    }),
    screen("NfseServico", {
      path: "/servicos-nfse",
      title: "Códigos de serviço",
      icon: "ri-price-tag-2-line",
      permission: permission,
      group: "fiscal",
      description: "Códigos com que os serviços vão na NFS-e",
      searchText: "lc 116 iss",
      load: () => import("./NfseServico.vue"),
    }),
    screen("NfseIndOperacao", {
      path: "/indicadores-nfse",
      title: "Indicadores de operação",
      icon: "ri-map-pin-2-line",
      permission: permission,
      group: "fiscal",
      description: "Onde contam o IBS e a CBS de um serviço",
      load: () => import("./NfseIndOperacao.vue"),
    }),
  ],
  screens: { CodigoServicoNFse: () => import("./shared/CodigoServicoNFse.vue") },
});
