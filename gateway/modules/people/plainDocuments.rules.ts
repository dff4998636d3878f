/** People whom imports had stored with dots and slash in their CPF or CNPJ are found by it like all others. */
import { OrgSchema } from "#schema/org/org_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { Context } from "../../core/context.ts";
import { atStart } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";

const DONE = "gateway.PlainDocuments";

export function plainDocuments(store: Store): void {
  if (store.get(DONE, "", "done")) return;
  store.transaction(() => {
    for (const { id: orgId } of store.list(OrgSchema.typeName, "")) {
      const people = new Context(store, { orgId }).records(PersonSchema);
      for (const person of people.list({
        orConditions: [".", "-"].map((value) => ({ fieldName: "cpfCnpj", operator: "CONTAINS", value })),
      })) {
        const cpfCnpj = onlyCpfCnpj(person.cpfCnpj);
        // Who was registered a second time under the same number stays apart: both may have sales and accounts by now.
        if (!people.exists({ match: { cpfCnpj } })) people.update(person.id!, { ...person, cpfCnpj });
      }
    }
    store.put(DONE, "", { id: "done", data: {} });
  });
}
atStart(plainDocuments);
