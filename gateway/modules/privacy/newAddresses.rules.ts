/** Whoever gets no mailings gets none at the address or number either that takes the place of his former one. */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { Context } from "../../core/context.ts";
import { followRecords } from "../../core/records.ts";
import { addressKey } from "../messages/shared/lastWord.ts";
import { keepRefusal } from "./shared/subscriptions.ts";

followRecords((store, { typeName }, { org, id, before }) => {
  if (typeName !== PersonSchema.typeName || !before) return;
  const { contacts: earlier = [] } = before as PersonJson;
  const { contacts = [] } = (store.get(typeName, org, id)?.data ?? {}) as PersonJson;
  for (const member of ["email", "phone"] as const) {
    const keysOf = (list: typeof contacts) => list.map((contact) => addressKey(contact[member] ?? ""));
    const [former, now] = [keysOf(earlier), keysOf(contacts)];
    for (const [place, address] of now.entries()) {
      const left = former[place];
      const isReplaced = left && address && !former.includes(address) && !now.includes(left);
      // A company's contact of another name is somebody else.
      if (isReplaced && (contacts[place]!.name ?? "") === (earlier[place]!.name ?? ""))
        keepRefusal(new Context(store, { orgId: org }), left, address);
    }
  }
});
