/** Where a sale was made, as its note says it. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { profileIdOf } from "../../../../src/modules/integrations/shared/accountNames.ts";
import type { Context } from "../../../core/context.ts";
import { workingConnection } from "../../integrations/shared/connections.ts";
import { issuerOf } from "./issuer.ts";

/** Of a consumer's note: the goods are brought to his home. */
export const BROUGHT_HOME = "4";

/** Marketplaces by the origin of their sales. */
const marketplaces: Record<string, { cnpj: string; channel: string }> = {
  "MERCADO LIVRE": { cnpj: "03007331000141", channel: "mercadolivre" },
};

/** Whether the order was brought in from a marketplace, and not typed by somebody. */
export const isFromMarketplace = ({ origem = "", userId }: PedidoJson): boolean => !userId && origem in marketplaces;

export function presenceOf(
  context: Context,
  { origem = "", deviceInfo }: PedidoJson,
): Pick<NfeJson, "presenca" | "intermediador"> {
  const marketplace = marketplaces[origem];
  if (marketplace) {
    const account = profileIdOf(workingConnection(context, marketplace.channel));
    const conta = account || issuerOf(context).nome.slice(0, 60);
    return { presenca: "2", intermediador: { cnpj: marketplace.cnpj, conta } };
  }
  if (deviceInfo?.appType === "APP_TYPE_STORE" || origem === "portal") return { presenca: "2" };
  return deviceInfo?.appType === "APP_TYPE_PDV" ? { presenca: "1" } : {};
}
