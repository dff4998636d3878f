/** Updates copies of names in agreements, which lists show and search. */
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { followRecords } from "../../core/records.ts";

/**
 * These three types hold a copy of the name in `personName` beside `personId`; the loop below
 * builds both keys from the word "person".
 */
const ofPeople = [PartnershipSchema, PartnershipContactSchema, PartnershipProfessionalSchema];

followRecords((store, { typeName }, { org, id, action }) => {
  if (action !== "UPDATE") return;
  const context = new Context(store, { orgId: org });
  // Picks the new name, the prefix of the copied fields and the types that carry them, so
  // "service" leads to `serviceId` and `serviceName`. Any other type gives an empty array and
  // leaves all three undefined.
  const [name, member, bearers] =
    typeName === PersonSchema.typeName
      ? [context.records(PersonSchema).find(id)?.name, "person", ofPeople]
      : typeName === ServicoSchema.typeName
        ? [context.records(ServicoSchema).find(id)?.nome, "service", [PartnershipServiceSchema]]
        : [];
  // Stops for other types, for a record that is not found and for an empty name, so copies are
  // never overwritten with a blank.
  if (!name) return;
  for (const bearer of bearers ?? []) {
    // Only rows that refer to the changed record are read, and those already showing the new name
    // are not written again.
    const found = context.records(bearer).list({ match: { [`${member}Id`]: id } }) as JsonObject[];
    // Write directly, without changing date or history, since no user has changed these records.
    for (const record of found)
      if (record[`${member}Name`] !== name)
        store.put(bearer.typeName, org, { id: String(record.id), data: { ...record, [`${member}Name`]: name } });
  }
});
