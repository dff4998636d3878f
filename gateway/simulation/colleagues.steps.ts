/** Nina is invited to work here, and leaves again. */
import type { UserJson } from "#schema/user/user_pb.js";
import { mailsTo } from "../core/outbox.ts";
import { colleague } from "./colleagues.ts";
import { step } from "./story.ts";
import { NINA } from "./town.ts";

export const invite = step<object>({
  weight: 2,
  draw: (choice, town) => {
    // The list holds the town only while Nina isn't here, so there is something to choose only
    // then. An open invitation doesn't hinder another one.
    choice.one([town].filter(() => colleague(town).state !== "here"));
    return {};
  },
  says: () => "Ana invites Nina to work at the till.",
  take: async (_, town) => {
    await town.call("Ana", "POST", "/users", {
      ...{ user: { name: "Nina", email: NINA }, groupId: "till" },
    });
    colleague(town).state = "invited";
  },
});

/** The last letter counts. */
export const acceptInvitation = step<object>({
  weight: 4,
  draw: (choice, town) => {
    choice.one([town].filter(() => colleague(town).state === "invited"));
    return {};
  },
  says: () => "Nina accepts the invitation.",
  take: async (_, town) => {
    const { path } = mailsTo(town.store, NINA)[0]!.action!;
    // The token is the `id` in the query of the letter's link: "/page?id=abc" gives "abc".
    const token = new URLSearchParams(path.split("?")[1]).get("id");
    await town.call("stranger", "POST", `/invitations/${token}/accept`);
    colleague(town).state = "here";
  },
});

export const dismiss = step<object>({
  weight: 1,
  draw: (choice, town) => {
    // Only the empty state is left out, so Ana can also remove her while the invitation is still
    // open.
    choice.one([town].filter(() => colleague(town).state));
    return {};
  },
  says: () => "Nina is to work here no longer, and Ana removes her.",
  take: async (_, town) => {
    const { userList = [] } = await town.call<{ userList?: UserJson[] }>("Ana", "POST", "/users/list");
    // The invitation's answer isn't kept, so her id is looked up by her address each time.
    await town.call("Ana", "DELETE", `/users/${userList.find(({ email }) => email === NINA)!.id}`);
    colleague(town).state = "";
  },
});
