/** By what the reports on conversations can be filtered: first of all by when they began. */
import type { Catalog } from "../../core/catalogs.ts";
import cases from "./supportcenter.catalog.ts";

export const reportCatalog = (module: string): Catalog => ({
  ...cases,
  module,
  fields: cases.fields.map((field) => (field.fieldName === "createdAt" ? { ...field, pin: true } : field)),
});
