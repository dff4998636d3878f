/** The people register: roles as a filter, and what follows from a person's data. */
import { PersonService } from "#schema/person/person_pb.js";
import { rule } from "../rules.ts";

rule(PersonService.method.list, ({ type = "", ...request }, _context, generic) => {
  if (!type) return generic(request);
  const conditions = [...(request.filter?.conditions ?? []), { fieldName: "tags[*].value", value: type }];
  return generic({ ...request, filter: { ...request.filter, conditions } });
});
