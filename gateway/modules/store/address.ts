import { ConfigSchema } from "#schema/config/config_pb.js";
import type { Context } from "../../core/context.ts";

/** Where the company's goods are picked up. */
export function companyAddress(context: Context): string {
  const { endEndereco, endNumero, endBairro, endCidade, endUf } =
    context.records(ConfigSchema).find(context.orgId) ?? {};
  return [[endEndereco, endNumero].filter(Boolean).join(", "), endBairro, [endCidade, endUf].filter(Boolean).join("/")]
    .filter(Boolean)
    .join(" · ");
}
