/*
 * Describes to the catalog layer how integrations can be filtered: by name, service, activation,
 * and the pinned status and provider category, with no fixed condition from where.
 */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { integrationFields } from "../../../src/modules/integrations/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "integrations",
  record: IntegrationSchema,
  where: () => ({}),
  fields: filterFields(integrationFields, {
    name: {},
    service: {},
    status: { pin: true },
    "providerInfo.category": { pin: true },
    activationStatus: {},
  }),
};
export default catalog;
