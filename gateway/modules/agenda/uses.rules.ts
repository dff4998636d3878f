/** People with coming appointments cannot be deleted; these are moved or cancelled first. */
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { livesOn } from "../../core/uses.ts";

livesOn({
  of: PersonSchema,
  by: ResourceSchema,
  at: "personId",
  words: ["o recurso da agenda", "recursos da agenda"],
  remedy: "Exclua o recurso",
});
