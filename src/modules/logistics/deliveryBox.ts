/** What a driver has entered, on his phone: it outlives a reload and a day without signal, until the server has it. */
import type { GeoLocationJson } from "#schema/shipment/shipment_pb.js";

export interface KeptDelivery {
  /** User, company, shipment, order and whether it was delivered. */
  key: string;
  shipmentId: string;
  orderId: string;
  orderNumber?: number;
  status: "DELIVERED" | "DELIVERY_FAILED";
  entry: { recipientName: string; recipientDocument: string; failureReason: string; photo: string; signature: string };
  location?: GeoLocationJson;
  /** Confirmed, and waiting for the connection. */
  confirmedAt?: string;
  /** Idempotency key: the server records the delivery once under this id. */
  requestId: string;
  /** How many entries of this delivery showed when it was confirmed. */
  seenAttempts?: number;
  /** Why the server refused it. */
  problem?: string;
}

const [DATABASE, STORE] = ["orbiva-entregas", "entregas"];

let opening: Promise<IDBDatabase> | undefined;
function open(): Promise<IDBDatabase> {
  opening ??= new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(STORE, { keyPath: "key" });
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error!);
  });
  return opening;
}

/** Fallback in memory for browsers that store nothing, such as in private windows. */
const here = new Map<string, KeptDelivery>();

async function inStore<T>(
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T | undefined> {
  try {
    const database = await open();
    return await new Promise<T>((resolve, reject) => {
      const transaction = database.transaction(STORE, mode);
      const request = work(transaction.objectStore(STORE));
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () => reject(transaction.error!);
    });
  } catch {
    return undefined;
  }
}

export async function keepDelivery(delivery: KeptDelivery): Promise<void> {
  // A plain copy: the store takes no proxies.
  const copy = JSON.parse(JSON.stringify(delivery)) as KeptDelivery;
  here.set(copy.key, copy);
  await inStore("readwrite", (store) => store.put(copy));
}

export async function dropDelivery(key: string): Promise<void> {
  here.delete(key);
  await inStore("readwrite", (store) => store.delete(key));
}

/** The kept deliveries of one user in one company. */
export async function keptDeliveries(owner: string): Promise<KeptDelivery[]> {
  const stored = (await inStore<KeptDelivery[]>(
    "readonly",
    (store) => store.getAll() as IDBRequest<KeptDelivery[]>,
  )) ?? [...here.values()];
  return stored.filter(({ key }) => key.startsWith(`${owner}|`));
}
