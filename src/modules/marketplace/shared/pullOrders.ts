import { $alert, $showMessage } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";

const TITLE = "Pedidos do Marketplace";
const work = useWork(TITLE);

/** Brings in what was bought on the channels, and tells what became of it. Answers whether there are new orders. */
export const pullMarketplaceOrders = (): Promise<boolean> =>
  work.run(
    async () => {
      const { default: MarketplaceService } = await import("./MarketplaceService");
      const { imported = 0, skipped = 0, failed = 0, errors = [] } = await new MarketplaceService().pullOrders();
      const told = `${imported} pedido(s) importado(s), ${skipped} já existia(m).`;
      const reasons = errors.map(({ message = "" }) => message);
      if (failed > 0) void $alert({ title: TITLE, text: [told, ...reasons].join("\n\n"), icon: "warning" });
      else $showMessage({ title: TITLE, message: told, type: "success" });
      return imported > 0;
    },
    { failed: "O canal não respondeu." },
  );
