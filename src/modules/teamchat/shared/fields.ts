/*
 * Gives the captions for the fields of the group and status forms, each set tied through `OF` to
 * the name of its schema message.
 */
import type { GroupFormJson, TeamStatusJson } from "#schema/teamchat/teamchat_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

export const teamGroupFields = {
  [OF]: "teamchat.GroupForm",
  name: { caption: "Nome do grupo" },
  description: { caption: "Sobre o que é" },
} satisfies Fields<GroupFormJson>;

export const teamStatusFields = {
  [OF]: "teamchat.TeamStatus",
  message: { caption: "Recado para os colegas" },
} satisfies Fields<TeamStatusJson>;
