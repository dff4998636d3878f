/** For which months the accountant has got the XML files of a company. */
import { newId } from "../../../core/records.ts";
import type { Store } from "../../../core/store.ts";

const KIND = "gateway.XmlDelivery";

/**
 * Called before the files are read; what it answers, once they are on their way. A month that changes while they are packed is
 * not delivered.
 */
export function beginXmlDelivery(store: Store, orgId: string, competencia: string): () => void {
  const known = () => store.get(KIND, orgId, competencia)?.data;
  const packing = newId();
  store.put(KIND, orgId, { id: competencia, data: { ...known(), packing } });
  return () => {
    if (known()?.packing === packing)
      store.put(KIND, orgId, { id: competencia, data: { at: new Date().toISOString() } });
  };
}

export const xmlDeliveredAt = (store: Store, orgId: string, competencia: string): string | undefined =>
  store.get(KIND, orgId, competencia)?.data.at as string | undefined;

/** The files have changed since: the month is to be delivered again. */
export function endXmlDelivery(store: Store, orgId: string, competencia: string): boolean {
  const isDelivered = Boolean(store.get(KIND, orgId, competencia));
  if (isDelivered) store.remove(KIND, orgId, competencia);
  return isDelivered;
}
