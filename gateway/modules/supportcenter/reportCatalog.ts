/** Filter fields for reports on conversations. */
import type { Catalog } from "../../core/catalogs.ts";
import cases from "./supportcenter.catalog.ts";

/**
 * Only createdAt gets pinned, on a copy of the field, so the shared catalog stays as it is.
 */
export const reportCatalog = (module: string): Catalog => ({
  ...cases,
  module,
  fields: cases.fields.map((field) => (field.fieldName === "createdAt" ? { ...field, pin: true } : field)),
});
