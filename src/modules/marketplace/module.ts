import { defineModule, screen } from "@/core/module";
import { useAppStore } from "@/core/stores/app";

const permission = "vendas.marketplace.consulta";

export default defineModule({
  key: "marketplace",
  pages: [
    screen("Marketplace", {
      path: "/marketplace",
      title: "Marketplaces",
      icon: "ri-store-2-line",
      permission: permission,
      group: "sales",
      order: 95,
      description: "Anúncios no Mercado Livre, com preço e estoque",
      searchText: "anúncio mercado livre",
      load: () => import("./Marketplace.vue"),
    }),
  ],
  screens: { PublicarMarketplace: () => import("./MarketplaceWizard.vue") },
  guests: {
    "Produto:tabs": [
      {
        key: "listings",
        text: "Anúncios",
        component: () => import("./ProductListings.vue"),
        order: 90,
        visible: () => useAppStore().hasPermission(permission),
      },
    ],
  },
});
