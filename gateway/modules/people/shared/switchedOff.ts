/** People who become inactive: what goes on for them elsewhere is told to whoever has switched them off. */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { Context } from "../../../core/context.ts";
import { followRecords } from "../../../core/records.ts";
import type { Author } from "../../../core/store.ts";

/** Calls back once for each person who has just become inactive. */
export const whenSwitchedOff = (follow: (context: Context, person: PersonJson, author: Author) => void): void =>
  followRecords((store, { typeName }, { org, id, action, author }) => {
    if (typeName !== PersonSchema.typeName || action !== "UPDATE") return;
    const context = new Context(store, { orgId: org });
    const people = context.records(PersonSchema);
    const person = people.find(id);
    if (person?.status !== "PERSON_STATUS_INACTIVE") return;
    const [, before] = people.versions(id);
    if (before?.data.status !== "PERSON_STATUS_INACTIVE") follow(context, person, author);
  });
