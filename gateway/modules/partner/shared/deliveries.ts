/** Records which months' XML files a company's accountant has received. */
import { whileRunning } from "../../../core/starting.ts";
import type { Store } from "../../../core/store.ts";

const KIND = "gateway.XmlDelivery";

/** Months whose files are being packed, by delivery, until a file of the month changes. */
const packing = whileRunning(new Map<symbol, string>());
const monthOf = (orgId: string, competencia: string) => `${orgId} ${competencia}`;

/**
 * Packs and delivers the files of a month. If they change while being packed, the month does not count as delivered. Nothing is
 * stored before they are sent, so that they can be asked for again after a stop.
 */
export async function deliverXmls<Packed, Sent>(
  store: Store,
  orgId: string,
  competencia: string,
  pack: () => Promise<Packed>,
  send: (packed: Packed) => Sent,
): Promise<Sent> {
  const delivery = Symbol(competencia);
  packing.set(delivery, monthOf(orgId, competencia));
  try {
    const packed = await pack();
    return store.transaction(() => {
      const sent = send(packed);
      if (packing.has(delivery)) store.put(KIND, orgId, { id: competencia, data: { at: new Date().toISOString() } });
      return sent;
    });
  } finally {
    packing.delete(delivery);
  }
}

export const xmlDeliveredAt = (store: Store, orgId: string, competencia: string): string | undefined =>
  store.get(KIND, orgId, competencia)?.data.at as string | undefined;

/** Marks a month as undelivered, because its files have changed. Answers whether it was delivered, or is just being packed. */
export function endXmlDelivery(store: Store, orgId: string, competencia: string): boolean {
  const month = monthOf(orgId, competencia);
  const underWay = [...packing].filter(([, packed]) => packed === month).map(([delivery]) => delivery);
  store.afterwards(() => underWay.forEach((delivery) => packing.delete(delivery)));
  const isDelivered = Boolean(xmlDeliveredAt(store, orgId, competencia));
  if (isDelivered) store.remove(KIND, orgId, competencia);
  return isDelivered || underWay.length > 0;
}
