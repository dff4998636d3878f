import type { ShipmentConfigJson, ShipmentJson, UpdateOrderDeliveryStatusRequestJson } from "#schema/shipment/shipment_pb.js";
import { ShipmentService as calls } from "#schema/shipment/shipment_calls.js";
import { BaseService } from "@/core/services/BaseService";
import { hasErrorCode } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";

/** What a driver sees and records, often with a poor connection. */
class DriverService extends BaseService {
  private readonly keys = new OnceKeys();

  async shipments(): Promise<ShipmentJson[]> {
    const found: ShipmentJson[] = [];
    let pageToken = "";
    do {
      const answer = await this.call(calls.myShipments, { dispatchStatuses: ["IN_TRANSIT"], pageSize: 50, pageToken }, { skipDedup: true });
      found.push(...(answer.shipmentList ?? []));
      pageToken = answer.nextPageToken ?? "";
    } while (pageToken);
    return found;
  }

  async config(): Promise<ShipmentConfigJson> {
    return (await this.call(calls.getShipmentConfig, {})).config ?? {};
  }

  /** A second try after a lost answer is still the same delivery. */
  async report(request: UpdateOrderDeliveryStatusRequestJson): Promise<void> {
    try {
      await this.call(calls.updateOrderDeliveryStatus, request, { once: this.keys.of(request.id, request.orderId, request.newStatus), timeout: 60_000 });
    } catch (failure) {
      if (!hasErrorCode(failure, "ALREADY_DONE")) throw failure;
    }
  }
}

export const driver = new DriverService();
