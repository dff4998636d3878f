/** Settings for deliveries: messages to customers, and the required proofs. */
import { ShipmentConfigSchema, ShipmentService, type ShipmentConfigJson } from "#schema/shipment/shipment_pb.js";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { memberOf } from "../../../src/core/format/text.ts";
import { CONFIG } from "./shipments.ts";

const channels = new Set(["EMAIL", "SMS", "WHATSAPP"]);
const steps = new Set(["DISPATCHED", "DELIVERED", "FAILED"]);

rule(ShipmentService.method.getShipmentConfig, (_request, context) => ({
  config: context.records(ShipmentConfigSchema).find(CONFIG),
}));

rule(ShipmentService.method.updateShipmentConfig, ({ config = {}, updateMask }, context) => ({
  config: context.transaction(() => {
    const records = context.records(ShipmentConfigSchema);
    const stored = records.find(CONFIG);
    const paths = (Array.isArray(updateMask?.paths) ? updateMask.paths : []).map(memberOf);
    const next: ShipmentConfigJson = paths.length
      ? { ...stored, ...Object.fromEntries(paths.map((name) => [name, config[name as keyof ShipmentConfigJson]])) }
      : config;
    if (next.notificationChannels?.some((channel) => !channels.has(channel)))
      throw invalid("Este canal de aviso não existe.", "config.notificationChannels");
    if (next.notifyOnStatus?.some((step) => !steps.has(step)))
      throw invalid("Este aviso não existe.", "config.notifyOnStatus");
    const address = next.publicTrackingUrl?.trim() ?? "";
    if (address && !(URL.canParse(address) && /^https?:$/.test(new URL(address).protocol)))
      throw invalid("O endereço de rastreio precisa começar com http:// ou https://.", "config.publicTrackingUrl");
    const clean = { ...next, publicTrackingUrl: address };
    return stored ? records.update(CONFIG, clean) : records.create(clean, CONFIG);
  }),
}));
