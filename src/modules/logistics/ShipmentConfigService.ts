/*
 * Loads and saves the delivery settings, which are edited in `record`, while `oldRecord` holds the
 * state last known to be stored. Answers are laid over getModel, so that members left out of an
 * answer get their defaults.
 */
import { ShipmentService } from "#schema/shipment/shipment_calls.js";
import type { ShipmentConfigJson } from "#schema/shipment/shipment_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { cloneDeep, rebase } from "@/core/services/records";

/**
 * Allows null beside the schema's types, since getModel uses it for an id and a carrier that are
 * not set.
 */
type Config = { [Member in keyof ShipmentConfigJson]?: ShipmentConfigJson[Member] | null };

/** How deliveries are told to customers, and what proves them. */
export class ShipmentConfigService extends BaseService<Config> {
  constructor() {
    super();
    this.record = this.getModel();
    this.syncBaseline();
  }

  override getModel(): Config {
    return {
      id: null,
      notifyRecipient: false,
      notificationChannels: [],
      notifyOnStatus: [],
      templateEmailDispatched: "",
      templateEmailDelivered: "",
      templateEmailFailed: "",
      templateSmsDispatched: "",
      templateSmsDelivered: "",
      templateSmsFailed: "",
      templateWhatsappDispatched: "",
      templateWhatsappDelivered: "",
      templateWhatsappFailed: "",
      requireProofPhoto: false,
      requireRecipientName: false,
      requireRecipientDocument: false,
      requireSignature: false,
      requireGeolocation: false,
      slaDeliveryMinutes: 0,
      slaLongHaulDays: 0,
      defaultCarrierPersonId: null,
      publicTrackingUrl: "",
    };
  }

  async load(): Promise<Config> {
    const { config } = await this.call(ShipmentService.getShipmentConfig, {});
    // The order of the spreads lets the answer win over the defaults. An answer without settings
    // leaves the record as it is.
    if (config) this.record = { ...this.getModel(), ...config };
    this.syncBaseline();
    return this.record;
  }

  /** What is typed while this is saved stays, and is not saved yet. */
  async update(): Promise<Config> {
    // A copy, because the record can change during the call, and rebase needs the state that was
    // sent to tell later edits from it.
    const sent = cloneDeep(this.record);
    const { config } = await this.call(ShipmentService.updateShipmentConfig, { config: sent as ShipmentConfigJson });
    if (config) {
      const stored = { ...this.getModel(), ...config };
      this.record = rebase(this.record, sent, stored);
      // The baseline is what the server stored, not the merged record. If "Chegou" was sent and
      // "Chegou hoje" typed meanwhile, the record keeps the longer text, and the difference from
      // oldRecord shows that it is still to be saved.
      this.oldRecord = cloneDeep(stored);
    }
    return this.record;
  }
}
