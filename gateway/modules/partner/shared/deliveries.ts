/** Records which months' XML files a company's accountant has received. */
import { addDays, addMonths, type Day } from "../../../../src/core/money/dueDates.ts";
import { whileRunning } from "../../../core/starting.ts";
import type { Store } from "../../../core/store.ts";

const KIND = "gateway.XmlDelivery";

interface Packing {
  orgId: string;
  competencia: string;
}
/** Months whose files are being packed, until a file of the month changes. */
const packing = whileRunning(new Set<Packing>());

/** The months that lie in a period as a whole: accountants take a quarter at once, too. */
export function wholeMonths(first: Day, last: Day): string[] {
  const start = first.endsWith("-01") ? first : addMonths(`${first.slice(0, 7)}-01`, 1);
  const next = addMonths(start, 1);
  return addDays(next, -1) <= last ? [start.slice(0, 7), ...wholeMonths(next, last)] : [];
}

/**
 * Packs and delivers the files of months. If they change while being packed, their month does not count as delivered. Nothing is
 * stored before they are sent, so that they can be asked for again after a stop.
 */
export async function deliverXmls<Packed, Sent>(
  store: Store,
  orgId: string,
  months: readonly string[],
  pack: () => Promise<Packed>,
  send: (packed: Packed) => Sent,
): Promise<Sent> {
  const own = months.map((competencia): Packing => ({ orgId, competencia }));
  for (const month of own) packing.add(month);
  try {
    const packed = await pack();
    return store.transaction(() => {
      const sent = send(packed);
      for (const month of own)
        if (packing.has(month))
          store.put(KIND, orgId, { id: month.competencia, data: { at: new Date().toISOString() } });
      return sent;
    });
  } finally {
    for (const month of own) packing.delete(month);
  }
}

export const xmlDeliveredAt = (store: Store, orgId: string, competencia: string): string | undefined =>
  store.get(KIND, orgId, competencia)?.data.at as string | undefined;

/** Marks a month as undelivered, because its files have changed. Answers whether it was delivered, or is just being packed. */
export function endXmlDelivery(store: Store, orgId: string, competencia: string): boolean {
  const underWay = [...packing].filter((month) => month.orgId === orgId && month.competencia === competencia);
  store.afterwards(() => underWay.forEach((month) => packing.delete(month)));
  const isDelivered = Boolean(xmlDeliveredAt(store, orgId, competencia));
  if (isDelivered) store.remove(KIND, orgId, competencia);
  return isDelivered || underWay.length > 0;
}
