/** Keeps agreements with members, and the people behind agreements, from being deleted. */
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { livesOn } from "../../core/uses.ts";

// Only members with a `contractId` hold the agreement back; one whose members have no contract
// doesn't count as in use here. That is why the remedy speaks of contracts.
livesOn({
  of: PartnershipSchema,
  by: PartnershipContactSchema,
  at: "partnershipId",
  words: ["o titular", "titulares que pagam por ele"],
  only: [{ fieldName: "contractId", operator: "NOT_NULL" }],
  remedy: "Cancele os contratos",
});
// Without `only`, an agreement holds its person back whatever its state.
livesOn({
  of: PersonSchema,
  by: PartnershipSchema,
  at: "personId",
  words: ["o convênio", "convênios"],
  remedy: "Exclua o convênio",
});
