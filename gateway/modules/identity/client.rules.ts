/*
 * Lists the companies that clientsOf finds for the caller's company, narrowed by the request's
 * filter; ids sent beside the filter are joined to the filter's own.
 */
import { ClientService } from "#schema/org/client_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { clientsOf } from "./clients.ts";
import { applyFilter } from "../../core/filter.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";

rule(ClientService.method.listClients, ({ ids = [], filter = {} }, context) => ({
  orgList: applyFilter(OrgSchema, clientsOf(context) as JsonObject[], {
    ...filter,
    ids: [...(filter.ids ?? []), ...ids],
  }),
}));
