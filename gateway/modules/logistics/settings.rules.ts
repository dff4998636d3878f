/** Settings for deliveries: messages to customers, and the required proofs. */
import { PersonSchema } from "#schema/person/person_pb.js";
import { ShipmentConfigSchema, ShipmentService } from "#schema/shipment/shipment_pb.js";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { keepSettings } from "../../core/settings.ts";
import { unknownPlaceholder } from "./notices.ts";
import { CONFIG } from "./shipments.ts";

const channels = new Set(["EMAIL", "SMS", "WHATSAPP"]);
const steps = new Set(["DISPATCHED", "DELIVERED", "FAILED"]);

const texts = (["Email", "Sms", "Whatsapp"] as const).flatMap((channel) =>
  (["Dispatched", "Delivered", "Failed"] as const).map((step) => `template${channel}${step}` as const),
);

rule(ShipmentService.method.getShipmentConfig, (_request, context) => ({
  config: context.records(ShipmentConfigSchema).find(CONFIG),
}));

rule(ShipmentService.method.updateShipmentConfig, ({ config = {}, updateMask }, context) => {
  if (config.notificationChannels?.some((channel) => !channels.has(channel)))
    throw invalid("Este canal de aviso não existe.", "config.notificationChannels");
  if (config.notifyOnStatus?.some((step) => !steps.has(step)))
    throw invalid("Este aviso não existe.", "config.notifyOnStatus");
  const stored = context.records(ShipmentConfigSchema).find(CONFIG);
  for (const name of texts) {
    const token = config[name] === stored?.[name] ? "" : unknownPlaceholder(context, config[name] ?? "");
    if (token) throw invalid(`O cliente leria ${token} assim mesmo: este campo não existe.`, `config.${name}`);
  }
  const address = config.publicTrackingUrl?.trim() ?? "";
  if (address && !(URL.canParse(address) && /^https?:$/.test(new URL(address).protocol)))
    throw invalid("O endereço de rastreio precisa começar com http:// ou https://.", "config.publicTrackingUrl");
  // An open page still names a carrier that was deleted meanwhile.
  const carrier = context.records(PersonSchema).find(config.defaultCarrierPersonId ?? "");
  const clean = { ...config, publicTrackingUrl: address, defaultCarrierPersonId: carrier?.id ?? "" };
  return { config: context.transaction(() => keepSettings(context, ShipmentConfigSchema, CONFIG, clean, updateMask)) };
});
