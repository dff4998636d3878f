/*
 * Describes the legal document record as a catalog with no fields and an empty filter.
 */
import { LegalDocumentSchema } from "#schema/legaldocs/documents_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = { module: "legaldocs", record: LegalDocumentSchema, fields: [], where: () => ({}) };
export default catalog;
