import { reactive } from "vue";
import type { ShipmentConfigJson, ShipmentJson } from "#schema/shipment/shipment_pb.js";
import { ShipmentService as calls } from "#schema/shipment/shipment_calls.js";
import { BaseService } from "@/core/services/BaseService";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import { OnceKey } from "@/core/services/once";
import { newUuid } from "@/core/services/records";
import { useAppStore } from "@/core/stores/app";
import { dropDelivery, keepDelivery, keptDeliveries, type KeptDelivery } from "./deliveryBox";

const owner = () => `${useAppStore().infoLogin.userId}|${useAppStore().currentOrg.id}`;

/** What a driver sees and records, often with a poor connection or none. */
class DriverService extends BaseService {
  /** All that was entered here and has not arrived yet, by its key. */
  readonly kept: Map<string, KeptDelivery> = reactive(new Map<string, KeptDelivery>());
  private sending?: Promise<void>;
  private known = "";

  private last?: { of: string; at: Date; shipments: ShipmentJson[]; config: ShipmentConfigJson };

  /** The trips on the road and what proves a delivery. Without a connection it is what was known last, with its time. */
  async trips(): Promise<{ shipments: ShipmentJson[]; config: ShipmentConfigJson; knownSince?: Date }> {
    const of = owner();
    await this.restore();
    try {
      const [found, config] = await Promise.all([this.shipments(), this.config()]);
      this.last = { of, at: new Date(), shipments: found, config };
      await this.tidy(found);
      void this.sendWaiting();
      return { shipments: found, config };
    } catch (failure) {
      if (!hasErrorCode(failure, "NO_RESPONSE") || this.last?.of !== of) throw failure;
      return { shipments: this.last.shipments, config: this.last.config, knownSince: this.last.at };
    }
  }

  /** Drops entries begun for stops that a colleague has closed; confirmed ones stay until they are sent. */
  private async tidy(found: readonly ShipmentJson[]): Promise<void> {
    const open = new Set(
      found.flatMap(({ id, orders = [] }) =>
        orders.filter(({ deliveryStatus }) => deliveryStatus !== "DELIVERED").map(({ orderId }) => `${id}|${orderId}`),
      ),
    );
    for (const delivery of [...this.kept.values()])
      if (!delivery.confirmedAt && !delivery.problem && !open.has(`${delivery.shipmentId}|${delivery.orderId}`))
        await this.forget(delivery);
  }

  private async shipments(): Promise<ShipmentJson[]> {
    const found: ShipmentJson[] = [];
    let pageToken = "";
    do {
      const answer = await this.call(
        calls.myShipments,
        { dispatchStatuses: ["IN_TRANSIT"], pageSize: 50, pageToken },
        { skipDedup: true },
      );
      found.push(...(answer.shipmentList ?? []));
      pageToken = answer.nextPageToken ?? "";
    } while (pageToken);
    return found;
  }

  private async config(): Promise<ShipmentConfigJson> {
    return (await this.call(calls.getShipmentConfig, {})).config ?? {};
  }

  /** Reads what this phone has kept of the user, once for each user and company. */
  private async restore(): Promise<void> {
    const name = owner();
    if (this.known === name) return;
    this.known = name;
    const stored = await keptDeliveries(name);
    this.kept.clear();
    for (const delivery of stored) this.kept.set(delivery.key, delivery);
  }

  /** What was entered for this stop before, or a new entry. */
  entryFor(
    shipmentId: string,
    orderId: string,
    orderNumber: number | undefined,
    status: KeptDelivery["status"],
  ): KeptDelivery {
    const key = [owner(), shipmentId, orderId, status].join("|");
    return (
      this.kept.get(key) ?? {
        key,
        shipmentId,
        orderId,
        orderNumber,
        status,
        requestId: newUuid(),
        entry: { recipientName: "", recipientDocument: "", failureReason: "", photo: "", signature: "" },
      }
    );
  }

  async keep(delivery: KeptDelivery): Promise<void> {
    this.kept.set(delivery.key, delivery);
    await keepDelivery(delivery);
  }

  async forget({ key }: KeptDelivery): Promise<void> {
    this.kept.delete(key);
    await dropDelivery(key);
  }

  /** Confirmed and not sent yet. Those of another company wait until the driver works there again. */
  get waiting(): KeptDelivery[] {
    const own = `${owner()}|`;
    return [...this.kept.values()].filter(
      ({ key, confirmedAt, problem }) => key.startsWith(own) && confirmedAt && !problem,
    );
  }

  /** "sent", or "waiting" for the connection. What the server refuses is thrown, and stays to be mended. */
  async report(delivery: KeptDelivery): Promise<"sent" | "waiting"> {
    const { shipmentId: id, orderId, status: newStatus, entry, location, requestId, seenAttempts } = delivery;
    const confirmed: KeptDelivery = {
      ...delivery,
      confirmedAt: delivery.confirmedAt ?? new Date().toISOString(),
      problem: undefined,
    };
    await this.keep(confirmed);
    const { failureReason, ...proof } = entry;
    const once = Object.assign(new OnceKey(), { id: requestId });
    try {
      await this.call(
        calls.updateOrderDeliveryStatus,
        {
          id,
          orderId,
          newStatus,
          seenAttempts,
          happenedAt: confirmed.confirmedAt,
          ...(newStatus === "DELIVERED" ? { ...proof, location } : { failureReason }),
        },
        { once, timeout: 60_000 },
      );
    } catch (failure) {
      if (hasErrorCode(failure, "NO_RESPONSE") || hasErrorCode(failure, "SESSION_EXPIRED")) return "waiting";
      if (!hasErrorCode(failure, "ALREADY_DONE")) {
        // Refused: once corrected, the delivery is sent as a new request, with a new idempotency key.
        await this.keep({
          ...confirmed,
          confirmedAt: undefined,
          problem: getErrorMessage(failure),
          requestId: newUuid(),
        });
        throw failure;
      }
    }
    await this.forget(confirmed);
    return "sent";
  }

  /** Sends the waiting deliveries one after the other; simultaneous calls share one run. */
  sendWaiting(): Promise<void> {
    this.sending ??= (async () => {
      for (const delivery of this.waiting) {
        // No connection: stop here, instead of waiting for a time-out for each of the others.
        if ((await this.report(delivery).catch(() => "refused")) === "waiting") break;
      }
    })().finally(() => (this.sending = undefined));
    return this.sending;
  }
}

export const driver = new DriverService();
