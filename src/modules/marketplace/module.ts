import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { useAppStore } from "@/core/stores/app";

const Marketplace = () => import("./Marketplace.vue");
const permission = "vendas.marketplace.consulta";

export default defineModule({
  key: "marketplace",
  routes: [
    {
      path: "/marketplace",
      name: "Marketplace",
      component: Marketplace,
      meta: { title: "Marketplaces", iconClass: "ri-store-2-line", permission },
    },
  ],
  menu: {
    marketplace: () => ({
      ...menuGroups.sales,
      items: [
        {
          route: "/marketplace",
          order: 95,
          description: "Anúncios no Mercado Livre, com preço e estoque",
          searchText: "anúncio mercado livre",
        },
      ],
    }),
  },
  screens: { Marketplace, PublicarMarketplace: () => import("./MarketplaceWizard.vue") },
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
