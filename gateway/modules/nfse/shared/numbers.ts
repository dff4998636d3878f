/** Numbers of declarations, consecutive for each series; the notes' own numbers come from the city hall. */
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import type { Context } from "../../../core/context.ts";

type Settings = NonNullable<ConfigJson["dfe"]>;
const LAST = "gateway.NfseRps";

function after(context: Context, serie: string, { nfseConfig }: Settings = {}, orgId = context.orgId): number {
  const last = Number(context.store.get(LAST, orgId, serie)?.data.last ?? 0);
  return Math.max(
    last + 1,
    serie === String(nfseConfig?.seriePadrao || 1) ? Number(nfseConfig?.proximoNumero ?? 0) : 0,
  );
}

/** Reserves the number of a declaration that is about to be sent. */
export function nextRps(context: Context, serie: string): number {
  const number = after(context, serie, context.records(ConfigSchema).find(context.orgId)?.dfe);
  context.store.put(LAST, context.orgId, { id: serie, data: { last: number } });
  return number;
}

/** Records a number used with another system, so that it is not used again. */
export function noteUsedRps(context: Context, serie: string, number: number): void {
  const last = Number(context.store.get(LAST, context.orgId, serie)?.data.last ?? 0);
  if (serie && Number.isSafeInteger(number) && number > last)
    context.store.put(LAST, context.orgId, { id: serie, data: { last: number } });
}

/** The settings with the actual next number. */
export const withNextRps = (context: Context, dfe: Settings, orgId = context.orgId): Settings =>
  dfe.nfseConfig
    ? {
        ...dfe,
        nfseConfig: {
          ...dfe.nfseConfig,
          proximoNumero: after(context, String(dfe.nfseConfig.seriePadrao || 1), dfe, orgId),
        },
      }
    : dfe;
