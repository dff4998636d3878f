import { $alert, $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";

const TITLE = "Pedidos do Marketplace";
let isRunning = false;

/** Brings in what was bought on the channels, and tells what became of it. Answers whether there are new orders. */
export async function pullMarketplaceOrders(): Promise<boolean> {
  if (isRunning) return false;
  isRunning = true;
  try {
    const { default: MarketplaceService } = await import("./MarketplaceService");
    const { imported = 0, skipped = 0, failed = 0, errors = [] } = await new MarketplaceService().pullOrders();
    const told = `${imported} pedido(s) importado(s), ${skipped} já existia(m).`;
    if (failed > 0)
      void $alert({
        title: TITLE,
        text: [told, ...errors.map(({ message = "" }) => message)].join("\n\n"),
        icon: "warning",
      });
    else $showMessage({ title: TITLE, message: told, type: "success" });
    return imported > 0;
  } catch (failure) {
    void $alert({ title: TITLE, text: getErrorMessage(failure, "O canal não respondeu."), icon: "error" });
    return false;
  } finally {
    isRunning = false;
  }
}
