/** Benefit agreements: rules for their lists, and what is deleted with them. */
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { PartnershipService } from "#schema/partnership/partnership_pb.js";
import {
  PartnershipContactSchema,
  PartnershipContactService,
} from "#schema/partnershipcontact/partnershipcontact_pb.js";
import {
  PartnershipProfessionalSchema,
  PartnershipProfessionalService,
  type PartnershipProfessionalJson,
} from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import {
  PartnershipServiceSchema,
  PartnershipServiceService,
  type PartnershipServiceJson,
} from "#schema/partnershipservice/partnershipservice_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { showOthers } from "../../core/guards.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";

/**
 * Missing numbers count as 0, and the comparison applies only to an amount above 0. An equal
 * commission passes: with amount 120, a commission of 120 is accepted and 130 is refused.
 */
function checkPrice({ amount = 0, commission = 0, serviceName = "" }: PartnershipServiceJson = {}): void {
  // `Number` keeps the comparison numeric when a value arrives as text, since as strings "90"
  // would be greater than "120".
  if (Number(amount) > 0 && Number(commission) > Number(amount))
    throw invalid(`O repasse de ${serviceName} não pode ser maior que o valor.`, "partnershipService.commission");
}

/** Checks own prices and shares; a missing one is taken from the agreement. */
function checkOwnPrices(
  context: Context,
  { partnershipId, serviceId, amount, commission }: PartnershipServiceJson,
): void {
  // The professionals of the agreement are checked as well, because a new agreed value also
  // becomes the value of those who have only one of the two themselves.
  for (const { personName, prices = [] } of context
    .records(PartnershipProfessionalSchema)
    .iterate({ match: { partnershipId } })) {
    const own = prices.find((price) => price.serviceId === serviceId);
    // Professionals without a price for this service are skipped. An own 0 counts as a value,
    // since `??` falls back only on a missing one. With an own commission of 78 and no own amount,
    // an agreed amount of 75 is refused and 90 passes.
    if (own)
      checkPrice({
        serviceName: `${own.serviceName} a ${personName}`,
        amount: own.amount ?? amount,
        commission: own.commission ?? commission,
      });
  }
}

rule(PartnershipServiceService.method.create, (request, _context, generic) => {
  checkPrice(request.partnershipService);
  return generic(request);
});
rule(PartnershipServiceService.method.update, (request, context, generic) => {
  const { id = "", partnershipService = {}, updateMask } = request;
  // The check needs the record as it will be after the update, not as the form sent it. With 80
  // stored, a request that changes only the commission to 100 is refused, even if its unmasked
  // amount still says 120.
  const stored = context.records(PartnershipServiceSchema).find(id);
  const next = stored ? changed(PartnershipServiceSchema, stored, partnershipService, updateMask) : partnershipService;
  checkPrice(next);
  // Takes the merged record, which also supplies the `partnershipId` and `serviceId` used to find
  // the professionals.
  checkOwnPrices(context, next);
  return generic(request);
});

/** As `checkOwnPrices`, for a professional, whose missing values are those of the agreement. */
function checkPrices(context: Context, { partnershipId, prices = [] }: PartnershipProfessionalJson = {}): void {
  for (const { serviceId, serviceName, amount, commission } of prices) {
    // `checkPrice` compares nothing when the amount is not above 0, so negative values must be
    // refused here first.
    if (Number(amount ?? 0) < 0 || Number(commission ?? 0) < 0)
      throw invalid("O valor não pode ser negativo.", "partnershipProfessional.prices");
    // Without an agreed price for this service `agreed` is undefined, and a value missing on both
    // sides then counts as 0 in `checkPrice`.
    const agreed = context.records(PartnershipServiceSchema).first({ match: { partnershipId, serviceId } });
    checkPrice({ serviceName, amount: amount ?? agreed?.amount, commission: commission ?? agreed?.commission });
  }
}

rule(PartnershipProfessionalService.method.create, (request, context, generic) => {
  checkPrices(context, request.partnershipProfessional);
  return generic(request);
});
rule(PartnershipProfessionalService.method.update, (request, context, generic) => {
  checkPrices(context, request.partnershipProfessional);
  return generic(request);
});

/**
 * A page size from this number upwards is read as a wish for all rows, not as a real page.
 */
const ALL = 1000;

interface ListRequest {
  ids?: string[];
  pageSize?: number;
  filter?: FilterJson;
}

/** Removes the page limit for forms that need all rows, and for requests by ids. */
function wholeList<Request extends ListRequest>(request: Request): Request {
  // A limit of 0 lifts the cap, and page 1 starts from the first row. Thirty ids with a page size
  // of 20 thus return all thirty; a request with neither ids nor a large page size is passed on
  // unchanged.
  const { ids = [], pageSize = 0, filter = {} } = request;
  return ids.length || pageSize >= ALL ? { ...request, filter: { ...filter, limit: 0, page: 1 } } : request;
}

// Users who work with authorizations need these members, but must not see who has which benefit.
showOthers(PartnershipContactSchema, {
  permissions: ["vendas.convenio.consulta", "vendas.autorizacao.consulta", "vendas.autorizacao.cria"],
  members: ["id", "partnershipId", "personId"],
});

rule(PartnershipContactService.method.list, (request, _context, generic) => generic(wholeList(request)));
rule(PartnershipServiceService.method.list, (request, _context, generic) => generic(wholeList(request)));
// `situation` is taken out here, so the generic list receives it only as a condition on
// `inactive`.
rule(PartnershipProfessionalService.method.list, ({ situation = "all", ...request }, _context, generic) => {
  const { filter = {}, ...wanted } = wholeList(request);
  // The values are strings, so "false" is truthy and "active" does add its condition. "all" has no
  // entry, gives undefined and adds none.
  const wantsInactive = { active: "false", inactive: "true" }[situation];
  // The caller's own conditions stay, and the one for the situation is added after them.
  const conditions = [
    ...(filter.conditions ?? []),
    ...(wantsInactive ? [{ fieldName: "inactive", operator: "EQUALS" as const, value: wantsInactive }] : []),
  ];
  return generic({ ...wanted, filter: { ...filter, conditions } });
});

/** Soft delete keeps the agreement's lists for a restoration; deleting it for good removes them. */
rule(PartnershipService.method.delete, (request, context, generic) =>
  context.transaction(() => {
    // The rows go before the agreement itself, in the same transaction, so both removals belong
    // together.
    if (request.hard)
      for (const schema of [PartnershipContactSchema, PartnershipServiceSchema, PartnershipProfessionalSchema]) {
        const records = context.records(schema);
        const query = { match: { partnershipId: request.id } };
        // Rows from `hidden` are included, so those that `list` does not return go too. Both
        // results are copied into one array before the first removal, so removing cannot disturb
        // the reading.
        for (const { id } of [...records.list(query), ...records.hidden(query)]) records.remove(id!);
      }
    return generic(request);
  }),
);
