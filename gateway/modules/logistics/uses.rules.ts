import { PersonSchema } from "#schema/person/person_pb.js";
import { ShipmentConfigSchema } from "#schema/shipment/shipment_pb.js";
import { emptiedWith } from "../../core/names.ts";

/** New deliveries go without a carrier until another one is chosen. */
emptiedWith({ of: PersonSchema, by: ShipmentConfigSchema, at: "defaultCarrierPersonId" });
