/*
 * Loads groups and users as plain pairs of value and text, sorted by text. Each load makes its own
 * transport and one call; missing lists become empty, and missing ids or names become empty
 * strings.
 */
import { UserGroupService } from "#schema/user_group/user_group_calls.js";
import { UserService } from "#schema/user/user_calls.js";
import { ServiceTransport } from "@/core/services/ServiceTransport";

export interface Target {
  value: string;
  text: string;
}

/**
 * Portuguese order keeps accents beside their plain letters: "Érica" comes before "Fábio", not
 * after "Zeca".
 */
const byText = (a: Target, b: Target) => a.text.localeCompare(b.text, "pt-BR");

/** The company's user groups, to choose from. */
export async function loadGroups(): Promise<Target[]> {
  const { userGroupList = [] } = await new ServiceTransport().call(UserGroupService.list, {});
  return userGroupList.map(({ id = "", name = "" }) => ({ value: id, text: name })).sort(byText);
}

/** The company's users, to choose from. */
export async function loadUsers(): Promise<Target[]> {
  // A user without a name is shown, and sorted, by e-mail.
  const answer = await new ServiceTransport().call(UserService.listUser, {});
  return (answer.userList ?? [])
    .map(({ id = "", name = "", email = "" }) => ({ value: id, text: name || email }))
    .sort(byText);
}
