/** Services, whose names are copied to agreements and to those who do them. */
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { bearsName } from "../../core/names.ts";

bearsName({ of: ServicoSchema, by: PartnershipServiceSchema, at: "serviceId", name: "serviceName" });
bearsName({
  of: ServicoSchema,
  by: PartnershipProfessionalSchema,
  at: "prices[*].serviceId",
  name: "serviceName",
  empties: true,
});
bearsName({ of: ServicoSchema, by: PersonSchema, at: "contractServiceId", name: "contractServiceName" });
bearsName({ of: ServicoSchema, by: PersonSchema, at: "performedServices[*].id", name: "name" });
