/*
 * Exports the catalog that describes how cases are filtered. The built-in fields are set up once
 * when the module loads, while the custom fields and the base condition are functions, worked out
 * when they are called.
 */
import { CaseSchema } from "#schema/supportcenter/case/case_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { caseFields } from "../../../src/modules/supportcenter/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";
import { customFilterFields } from "../customFields/shared/customFilters.ts";
import { listed } from "./listing.ts";

const catalog: Catalog = {
  module: "supportcenter.case",
  record: CaseSchema,
  fields: filterFields(caseFields, {
    status: { pin: true },
    channelOrigin: { pin: true },
    priority: {},
    operatorName: {},
    departmentName: {},
    lastMessageChannel: {},
    tags: { fieldType: "MULTI_SELECT", operator: "IN", lookupUrl: "/tags/CASE" },
    csatRating: {},
    createdAt: {},
    resolvedAt: {},
  }),
  // Takes the context because custom fields are looked up for it.
  ownFields: (context) => customFilterFields(context, "case"),
  where: () => ({ conditions: [listed] }),
};
export default catalog;
