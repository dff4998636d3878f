import { $showMessage } from "@/core/dialogs";
import { toCents } from "@/core/money/money";
import type { PedidoService } from "./PedidoService";

/** Items follow the price tables of their customer: whoever has just read out the total has to know. */
export function tellNewPrices(
  { record: { produtos = [], valorSubtotal } }: PedidoService,
  before: number | undefined,
): void {
  if (!produtos.length || toCents(before) === toCents(valorSubtotal)) return;
  $showMessage({
    title: "Preços atualizados",
    type: "info",
    message: "Os itens passaram aos preços deste cliente. Confira o total.",
  });
}
