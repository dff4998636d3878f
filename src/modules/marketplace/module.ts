/*
 * Registers the marketplace with the app: a screen, a command on products, a command on orders and
 * a tab on the product page. The screen, the order command and the tab share one permission for
 * viewing, while publishing asks for the right to create. The components and the order pull are
 * imported only when they are used.
 */
import type { Command } from "@/core/commands";
import { defineModule, screen } from "@/core/module";
import { useAppStore } from "@/core/stores/app";
import type { SaleSubject } from "@/modules/orders/shared/SaleSubject";
import type { ProductSubject } from "@/modules/products/shared/ProductSubject";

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
  commands: {
    Produto: [
      {
        cmd: "publicarMarketplace",
        text: "Publicar no Marketplace",
        icon: "store",
        group: "Canais de venda",
        when: ({ may }) => may("vendas.marketplace.cria"),
        // The wizard takes a single product by its id, so a selection or a product not yet stored
        // switches the command off.
        isOff: ({ isSelection, product }) => isSelection || !product?.id,
        component: () => import("./MarketplaceWizard.vue"),
        props: ({ product }) => ({ productId: product?.id }),
      },
    ] satisfies Command<ProductSubject>[],
    Pedido: [
      {
        cmd: "puxarPedidosMarketplace",
        text: "Puxar pedidos do marketplace",
        icon: "ri-download-cloud-2-line",
        order: 75,
        when: ({ inDetail, type, may, hasPermission }) =>
          !inDetail && type.tipo === "ped" && may("cria") && hasPermission(permission),
        run: async ({ reload }) => {
          const { pullMarketplaceOrders } = await import("./shared/pullOrders");
          // A pull that brought nothing new answers false, and the list is then left as it is.
          if (await pullMarketplaceOrders()) await reload();
        },
      },
    ] satisfies Command<SaleSubject>[],
  },
  guests: {
    "Produto:tabs": [
      {
        key: "listings",
        text: "Anúncios",
        component: () => import("./ProductListings.vue"),
        order: 90,
        // The store is read when the tab's visibility is asked for, not on import, when Pinia may
        // not be active yet.
        visible: () => useAppStore().hasPermission(permission),
      },
    ],
  },
});
