/** Settings for deliveries: messages to customers, and the required proofs. */
import { ShipmentConfigSchema, ShipmentService } from "#schema/shipment/shipment_pb.js";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { keepSettings } from "../../core/settings.ts";
import { CONFIG } from "./shipments.ts";

const channels = new Set(["EMAIL", "SMS", "WHATSAPP"]);
const steps = new Set(["DISPATCHED", "DELIVERED", "FAILED"]);

rule(ShipmentService.method.getShipmentConfig, (_request, context) => ({
  config: context.records(ShipmentConfigSchema).find(CONFIG),
}));

rule(ShipmentService.method.updateShipmentConfig, ({ config = {}, updateMask }, context) => {
  if (config.notificationChannels?.some((channel) => !channels.has(channel)))
    throw invalid("Este canal de aviso não existe.", "config.notificationChannels");
  if (config.notifyOnStatus?.some((step) => !steps.has(step)))
    throw invalid("Este aviso não existe.", "config.notifyOnStatus");
  const address = config.publicTrackingUrl?.trim() ?? "";
  if (address && !(URL.canParse(address) && /^https?:$/.test(new URL(address).protocol)))
    throw invalid("O endereço de rastreio precisa começar com http:// ou https://.", "config.publicTrackingUrl");
  const clean = { ...config, publicTrackingUrl: address };
  return { config: context.transaction(() => keepSettings(context, ShipmentConfigSchema, CONFIG, clean, updateMask)) };
});
