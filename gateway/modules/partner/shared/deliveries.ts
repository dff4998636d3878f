/** For which months the accountant has got the XML files of a company. */
import type { Store } from "../../../core/store.ts";

const KIND = "gateway.XmlDelivery";

export const noteXmlDelivery = (store: Store, orgId: string, competencia: string): void =>
  store.put(KIND, orgId, { id: competencia, data: { at: new Date().toISOString() } });

export const xmlDeliveredAt = (store: Store, orgId: string, competencia: string): string | undefined =>
  store.get(KIND, orgId, competencia)?.data.at as string | undefined;

/** The files have changed since: the month is to be delivered again. */
export function endXmlDelivery(store: Store, orgId: string, competencia: string): boolean {
  const isDelivered = Boolean(store.get(KIND, orgId, competencia));
  if (isDelivered) store.remove(KIND, orgId, competencia);
  return isDelivered;
}
