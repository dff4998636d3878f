/*
 * Answers the client listing from what `clientsOf` gives for the context, filtered, with the
 * request's own ids added to those of the filter.
 */
import { ClientService } from "#schema/org/client_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { clientsOf } from "../clients.ts";
import { applyFilter } from "../filter.ts";
import type { JsonObject } from "../messages.ts";
import { rule } from "../rules.ts";

rule(ClientService.method.listClients, ({ ids = [], filter = {} }, context) => ({
  orgList: applyFilter(OrgSchema, clientsOf(context) as JsonObject[], {
    ...filter,
    ids: [...(filter.ids ?? []), ...ids],
  }),
}));
