/*
 * Describes the list of portal users for the catalog mechanism: which records it reads, which
 * permission it asks for and which fields can be filtered, with status pinned.
 */
import { PortalUserSchema } from "#schema/portal/users_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { portalUserFields } from "../../../src/modules/portal/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "portal-users",
  record: PortalUserSchema,
  permission: "sistema.portal.consulta",
  fields: filterFields(portalUserFields, { status: { pin: true }, name: {}, email: {}, lastAccessAt: {} }),
};
export default catalog;
