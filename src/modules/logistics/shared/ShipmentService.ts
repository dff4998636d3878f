/*
 * Serves the work on shipments: the grid, the orders loaded, the dispatch steps, delivery results,
 * invoices and prints. Calls that change the open shipment and get it back pass it through `take`,
 * which merges it into the record. Cuts, invoices, delivery results and dispatch steps carry a key
 * from `keys`, so that a repeated request can be recognised. Cancelling a dispatch forgets the
 * keys of its steps.
 */
import type {
  AddOrderItemInputJson,
  InvoiceOrdersResponseJson,
  OrderDeliveryStatusJson,
  ShipmentJson,
} from "#schema/shipment/shipment_pb.js";
import { ShipmentService as calls } from "#schema/shipment/shipment_calls.js";
import type { ResponseJson } from "#schema/report/report_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { OnceKeys } from "@/core/services/once";
import { shipmentFields } from "./fields";
import { dispatchStatuses, dispatchText } from "./statuses";

/**
 * A missing status, or one without an entry in dispatchStatuses, gives "Rascunho" in the default
 * tone.
 */
export const dispatchBadge = (status?: ShipmentJson["dispatchStatus"]): string =>
  statusBadgeHtml(dispatchText(status), (status && dispatchStatuses[status]?.kind) || "default");

/**
 * The three calls that need nothing but the shipment's id, so that one method can run them.
 */
type StepCall = typeof calls.check | typeof calls.startTransit | typeof calls.complete;

/** Orders that leave together. */
export class ShipmentService extends BaseCrudService<ShipmentJson> {
  /**
   * Idempotency keys, found by the action and the values that make a request what it is.
   */
  private readonly keys = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "shipment",
      filterModule: "shipment",
      fields: shipmentFields,
      findGridColumns: gridColumns(shipmentFields, {
        number: { width: 80, alignment: "right" },
        dispatchStatus: { width: 125 },
        carrierName: { width: "*", minWidth: 160 },
        driverName: { width: 180 },
        vehiclePlate: { width: 100 },
        orderCount: { width: 85, alignment: "right" },
        dispatchedAt: { width: 150 },
        completedAt: { width: 150 },
      }),
      findFilters: [{ name: "main", label: "Número, transportadora, motorista ou placa", type: "textbox", width: 360 }],
    });
    this.setRecord();
  }

  /**
   * Gives HTML for the status column and undefined for the others, which get no styling from here.
   */
  styleCell = (field: string, { dispatchStatus }: ShipmentJson): string | undefined =>
    field === "dispatchStatus" ? dispatchBadge(dispatchStatus) : undefined;

  override getModel(): ShipmentJson {
    return {
      carrierPersonId: "",
      carrierName: "",
      driverPersonId: "",
      driverName: "",
      vehiclePlate: "",
      externalShipmentCode: "",
      notes: "",
    };
  }

  /**
   * Returns the open record whether or not something was merged, and an answer without a shipment
   * changes nothing.
   */
  private take(shipment: ShipmentJson | undefined): ShipmentJson {
    // An answer that comes after another record was opened is not for this one.
    if (shipment && shipment.id === this.record.id) this.mergeRecord(shipment);
    return this.record;
  }

  /**
   * Independent of the open record, which it neither reads nor changes.
   */
  async listByOrdersIds(ordersIds: string[]): Promise<ShipmentJson[]> {
    return (await this.call(calls.list, { ordersIds })).shipmentList ?? [];
  }

  /**
   * `id` may name a shipment other than the open one. Its answer is then not merged, and what
   * comes back is still the open record.
   */
  async addOrders(ordersIds: string[], items: AddOrderItemInputJson[], id = this.record.id): Promise<ShipmentJson> {
    return this.take((await this.call(calls.addOrders, { id, ordersIds, items })).shipment);
  }

  async removeOrders(ordersIds: string[]): Promise<void> {
    this.take((await this.call(calls.removeOrders, { id: this.record.id, ordersIds })).shipment);
  }

  /**
   * The shipment comes from the argument, not from the record. The quantity is part of the key, so
   * cutting 2 and then 3 of a product makes two different requests.
   */
  async cutProduct({ id = "", productId = "", quantity = 0 }): Promise<void> {
    this.take(
      (
        await this.call(
          calls.cutProduct,
          { id, productId, quantity },
          { once: this.keys.of("cut", id, productId, String(quantity)) },
        )
      ).shipment,
    );
  }

  async settlementReport(detailed: boolean): Promise<ResponseJson | undefined> {
    return (await this.call(calls.settlementReport, { id: this.record.id, detailed }, { skipDedup: true })).response;
  }

  /** Issues notes for all orders of the shipment, hence the long time-out. */
  invoiceOrders(): Promise<InvoiceOrdersResponseJson> {
    // The key depends on the shipment alone, so that trying again after a time-out names the same
    // request and not a second issue of notes.
    return this.call(
      calls.invoiceOrders,
      { id: this.record.id },
      { once: this.keys.of("invoice", this.record.id), timeout: 300_000 },
    );
  }

  /** Reads what drivers and colleagues have recorded since the shipment was opened. */
  async renew(): Promise<void> {
    const { id } = this.record;
    // A record that was never saved has no id and nothing to read. If another shipment is opened
    // while this one is read, `take` finds a different id and drops the answer.
    if (id) this.take(await this.crudGet(id));
  }

  async synchronizeOrder(): Promise<void> {
    this.take((await this.call(calls.synchronizeOrder, { id: this.record.id }, { skipDedup: true })).shipment);
  }

  /**
   * Leaves the record as it was; renew reads the new state. The status is part of the key, so
   * DELIVERED after DELIVERY_FAILED for the same order is a request of its own.
   */
  async updateOrderDeliveryStatus(given: {
    orderId: string;
    newStatus: OrderDeliveryStatusJson;
    recipientName?: string;
    failureReason?: string;
    seenAttempts: number;
  }): Promise<void> {
    const { id } = this.record;
    await this.call(
      calls.updateOrderDeliveryStatus,
      { id, ...given },
      { once: this.keys.of("delivery", id, given.orderId, given.newStatus) },
    );
  }

  async cancelDispatch(reason: string): Promise<void> {
    // Read before the call, so that the keys forgotten below belong to the cancelled shipment even
    // if another one is opened meanwhile.
    const { id } = this.record;
    this.take((await this.call(calls.cancelDispatch, { id, reason })).shipment);
    // Without this, a step taken again after the cancellation would carry its old key and look
    // like a repeat. The names have to match those given to `step`. A failed call throws before
    // this line, and the keys stay.
    for (const step of ["check", "startTransit", "complete"]) this.keys.forget(step, id);
  }

  /**
   * The common path of the dispatch steps. `name` goes into the key, so two steps must not share
   * one.
   */
  private async step(name: string, call: StepCall): Promise<void> {
    const { id } = this.record;
    this.take((await this.call(call, { id }, { once: this.keys.of(name, id) })).shipment);
  }
  /**
   * Arrow functions in fields keep `this` when they are handed on as callbacks, which methods
   * would not.
   */
  check = () => this.step("check", calls.check);
  startTransit = () => this.step("startTransit", calls.startTransit);
  complete = () => this.step("complete", calls.complete);

  proof(orderId: string) {
    return this.call(calls.getDeliveryProof, { id: this.record.id, orderId }, { skipDedup: true });
  }

  /** Address of the page on which the customer follows this order. */
  async deliveryTrackingLink(orderId: string): Promise<string> {
    return (await this.call(calls.getTrackingLink, { id: this.record.id, orderId }, { skipDedup: true })).link ?? "";
  }

  /**
   * Works on the given ids, not on the open record, and returns an empty string where the answer
   * has no data.
   */
  async print(ids: string[], withOrders: boolean): Promise<string> {
    return (await this.call(withOrders ? calls.printOrders : calls.print, { ids }, { skipDedup: true })).data ?? "";
  }
}
