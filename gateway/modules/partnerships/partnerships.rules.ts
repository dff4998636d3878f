/** Benefit agreements: what their lists may hold, and what goes with them. */
import { PartnershipService } from "#schema/partnership/partnership_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema, PartnershipServiceService, type PartnershipServiceJson } from "#schema/partnershipservice/partnershipservice_pb.js";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";

function checkPrice({ amount = 0, commission = 0, serviceName = "" }: PartnershipServiceJson = {}): void {
  if (Number(amount) > 0 && Number(commission) > Number(amount)) throw invalid(`O repasse de ${serviceName} não pode ser maior que o valor.`, "partnershipService.commission");
}

rule(PartnershipServiceService.method.create, (request, _context, generic) => {
  checkPrice(request.partnershipService);
  return generic(request);
});
rule(PartnershipServiceService.method.update, (request, _context, generic) => {
  checkPrice(request.partnershipService);
  return generic(request);
});

rule(PartnershipService.method.delete, (request, context, generic) =>
  context.transaction(() => {
    for (const schema of [PartnershipContactSchema, PartnershipServiceSchema, PartnershipProfessionalSchema]) {
      const records = context.records(schema);
      for (const { id } of records.list({ match: { partnershipId: request.id } })) records.hide(id!);
    }
    return generic(request);
  }),
);
