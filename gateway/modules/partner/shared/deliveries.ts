/** Records which months' XML files a company's accountant has received. */
import type { JsonObject } from "../../../core/protoJson.ts";
import { newId } from "../../../core/records.ts";
import type { Store } from "../../../core/store.ts";

const KIND = "gateway.XmlDelivery";

/** Packs and delivers the files of a month. If they change while being packed, the month does not count as delivered. */
export async function deliverXmls<Sent>(
  store: Store,
  orgId: string,
  competencia: string,
  send: () => Promise<Sent>,
): Promise<Sent> {
  const before = store.get(KIND, orgId, competencia)?.data;
  const packing = newId();
  const end = (data: JsonObject | undefined) => {
    if (store.get(KIND, orgId, competencia)?.data.packing !== packing) return;
    if (data) store.put(KIND, orgId, { id: competencia, data });
    else store.remove(KIND, orgId, competencia);
  };
  store.put(KIND, orgId, { id: competencia, data: { ...before, packing } });
  try {
    const sent = await send();
    end({ at: new Date().toISOString() });
    return sent;
  } catch (failure) {
    end(before);
    throw failure;
  }
}

export const xmlDeliveredAt = (store: Store, orgId: string, competencia: string): string | undefined =>
  store.get(KIND, orgId, competencia)?.data.at as string | undefined;

/** Marks a month as undelivered, because its files have changed. */
export function endXmlDelivery(store: Store, orgId: string, competencia: string): boolean {
  const isDelivered = Boolean(store.get(KIND, orgId, competencia));
  if (isDelivered) store.remove(KIND, orgId, competencia);
  return isDelivered;
}
