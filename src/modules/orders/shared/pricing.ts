/** By which prices a sales document charges: one answer for the screens that show them and the gateway that settles them. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ResolvePrecosRequestJson } from "#schema/tabelapreco/tabelapreco_pb.js";
import { isFromStore } from "./documentTypes.ts";

export interface Pricing {
  /** The products' own prices: "avista", "aprazo" or "atacado". A price table stands in its place where one was chosen. */
  list: string;
  /** What the company's price tables are asked with; `tabelaId` names a table or a list. */
  sale: Pick<ResolvePrecosRequestJson, "tabelaId" | "clienteId" | "canal">;
}

/** `usual` is the company's price list for sales that name none. */
export function pricingOf(
  { tabelaPreco = "", pessoa, ...order }: Pick<PedidoJson, "tabelaPreco" | "pessoa" | "tipo" | "deviceInfo">,
  usual?: string,
): Pricing {
  // The online store ignores a customer's own prices: anybody could type his CPF.
  return isFromStore(order)
    ? { list: tabelaPreco || "avista", sale: { tabelaId: tabelaPreco, canal: "CANAL_LOJA_VIRTUAL" } }
    : {
        list: tabelaPreco || usual || "avista",
        sale: { tabelaId: tabelaPreco || usual, clienteId: pessoa?.id, canal: "CANAL_LOJA_FISICA" },
      };
}
