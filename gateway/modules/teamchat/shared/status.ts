/** The status that users set in the team chat: whether they are available, and why not. */
import type { TeamStatusJson } from "#schema/teamchat/teamchat_pb.js";
import type { Context } from "../../../core/context.ts";

const KIND = "teamchat.Status";

export const statusOf = ({ store, orgId }: Context, userId: string): TeamStatusJson => ({
  availability: "AVAILABLE",
  message: "",
  ...store.get(KIND, orgId, userId)?.data,
});

export const saveStatus = (
  { store, orgId }: Context,
  userId: string,
  { availability = "AVAILABLE", message = "" }: TeamStatusJson,
): void => store.put(KIND, orgId, { id: userId, data: { availability, message } });
