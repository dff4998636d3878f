/*
 * Describes envelope records as a catalog, without extra fields or conditions.
 */
import { EnvelopeSchema } from "#schema/esign/esign_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = { module: "esign", record: EnvelopeSchema, fields: [], where: () => ({}) };
export default catalog;
