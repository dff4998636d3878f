/*
 * Declares the filter offered for domain records: one pinned field that matches status against
 * several chosen values. These must stay equal to the status names that the domain rules store, or
 * a choice finds nothing.
 */
import { DomainSchema } from "#schema/domain/domain_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "domain",
  record: DomainSchema,
  fields: [
    {
      fieldName: "status",
      label: "Situação",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      pin: true,
      values: [
        { value: "DOMAIN_STATUS_PENDING", label: "Aguarda validação" },
        { value: "DOMAIN_STATUS_VERIFIED", label: "Validado" },
        { value: "DOMAIN_STATUS_ACTIVE", label: "No ar" },
        { value: "DOMAIN_STATUS_INACTIVE", label: "Inativo" },
        { value: "DOMAIN_STATUS_ERROR", label: "Com problema" },
      ],
    },
  ],
};
export default catalog;
