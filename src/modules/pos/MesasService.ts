/*
 * Sends each table operation to the server as one remote call and hands back its promise, keeping
 * no state of its own. The two lookups pass skipDedup and the calls that change something do not.
 * Some operations address a table by number and sector, others by the id of its order.
 */
import { MesasService as calls } from "#schema/mesas/mesas_calls.js";
import type { MergeRequestJson, ReserveRequestJson, TransferRequestJson } from "#schema/mesas/mesas_pb.js";
import { ServiceTransport } from "@/core/services/ServiceTransport";

export { ConsumptionStatus, ConsumptionType } from "./shared/tables";

/** What is done with tables and consumption cards; the server keeps their state. */
export class MesasService extends ServiceTransport {
  getStatus(sector: string) {
    return this.call(calls.getStatus, { sector }, { skipDedup: true });
  }

  getByNumber(number: number, sector: string) {
    return this.call(calls.getByNumber, { number, sector }, { skipDedup: true });
  }

  transfer(request: TransferRequestJson) {
    return this.call(calls.transfer, request);
  }

  reserve(request: ReserveRequestJson) {
    return this.call(calls.reserve, request);
  }

  /**
   * The reservation's own id goes along with the table, so the request says which reservation is
   * meant.
   */
  cancelReservation(number: number, sector: string, reservationId: string) {
    return this.call(calls.cancelReservation, { number, sector, reservationId });
  }

  merge(request: MergeRequestJson) {
    return this.call(calls.merge, request);
  }

  /**
   * Serves both ways: true marks the order as asking to close, false takes that back.
   */
  updateClosingRequested(orderId: string, requested: boolean) {
    return this.call(calls.closing, { orderId, requested });
  }

  release(orderId: string) {
    return this.call(calls.release, { orderId });
  }

  reassign(orderId: string) {
    return this.call(calls.reassign, { orderId });
  }
}
