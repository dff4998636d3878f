import { ShipmentService } from "#schema/shipment/shipment_calls.js";
import type { ShipmentConfigJson } from "#schema/shipment/shipment_pb.js";
import { BaseService } from "@/core/services/BaseService";

type Config = { [Member in keyof ShipmentConfigJson]?: ShipmentConfigJson[Member] | null };

/** How deliveries are told to customers, and what proves them. */
export class ShipmentConfigService extends BaseService<Config> {
  constructor() {
    super();
    this.record = this.getModel();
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

  private take(answer: { config?: Config }): Config {
    if (answer.config) this.record = { ...this.getModel(), ...answer.config };
    return this.record;
  }

  async load(): Promise<Config> {
    return this.take(await this.call(ShipmentService.getShipmentConfig, {}));
  }

  async update(): Promise<Config> {
    return this.take(
      await this.call(ShipmentService.updateShipmentConfig, { config: this.record as ShipmentConfigJson }),
    );
  }
}
