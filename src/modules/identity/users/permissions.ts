/** The permissions of a group as a tree: module, resource, action. */
import type { PermissionConditionJson, PermissionJson, UserGroupJson } from "#schema/user_group/user_group_pb.js";
import { SHORT_WEEKDAYS } from "@/core/format/calendar";
import { plainText } from "@/core/kit/fields/options";
import { formatDatetime } from "@/core/format/dates";

/** By permission key. */
export type Grants = NonNullable<UserGroupJson["permissions"]>;

/**
 * permissionTree makes a node only where an entry exists, so its `actions` are never empty. After
 * a search they are just the matching ones.
 */
export interface ResourceNode {
  name: string;
  description: string;
  actions: PermissionJson[];
}

export interface ModuleNode {
  name: string;
  resources: ResourceNode[];
}

/**
 * A Map keeps the order in which keys first appear, so the catalogue's order survives: keys A, B,
 * A give A with two entries, then B with one.
 */
function groupBy<Entry>(entries: readonly Entry[], keyOf: (entry: Entry) => string): Map<string, Entry[]> {
  const groups = new Map<string, Entry[]>();
  for (const entry of entries) groups.set(keyOf(entry), [...(groups.get(keyOf(entry)) ?? []), entry]);
  return groups;
}

/** The catalogue in its order; with a search text only what speaks of it. */
export function permissionTree(catalog: readonly PermissionJson[], search = ""): ModuleNode[] {
  // An empty search leaves no words, and `every` holds for an empty list, so the whole catalogue
  // passes.
  const words = plainText(search).split(/\s+/).filter(Boolean);
  const speaksOf = (entry: PermissionJson) => {
    // The words are looked for in all four texts joined: "alterar tag" matches an entry whose name
    // holds one word and whose resource holds the other.
    const text = plainText(`${entry.groupName} ${entry.resource} ${entry.description} ${entry.name}`);
    return words.every((word) => text.includes(word));
  };
  const modules = groupBy(catalog.filter(speaksOf), ({ groupName = "" }) => groupName);
  return [...modules].map(([name, entries]) => ({
    name,
    resources: [...groupBy(entries, ({ resource = "" }) => resource)].map(([resource, actions]) => ({
      name: resource,
      description: actions[0]!.description ?? "",
      actions,
    })),
  }));
}

export type Share = "all" | "some" | "none";

/**
 * A permission is granted when its key exists, whatever the value, since `{}` is a grant without a
 * condition. Zero is tested first, so an empty list gives "none" and not "all".
 */
export function shareOf(entries: readonly PermissionJson[], grants: Grants): Share {
  const count = entries.filter(({ code }) => code! in grants).length;
  return count === 0 ? "none" : count === entries.length ? "all" : "some";
}

/**
 * The action that opens a resource is known by the end of its code alone, as in
 * "cadastros.tag.consulta".
 */
const isLook = ({ code }: PermissionJson) => code!.endsWith(".consulta");

/** Grants or revokes actions. Granting any of them grants "consulta" too, and revoking "consulta" revokes them all. */
export function grant(grants: Grants, resource: ResourceNode, codes: readonly string[], isOn: boolean): Grants {
  // A shallow copy: the caller's grants keep their keys, while the grant objects inside are shared
  // with the result.
  const next = { ...grants };
  // Undefined where the resource has no such action; then exactly the given codes change.
  const look = resource.actions.find(isLook)?.code;
  // With "consulta" and "altera" granted, revoking "consulta" widens the codes to all of the
  // resource and removes both; revoking "altera" leaves "consulta".
  const affected = !isOn && look && codes.includes(look) ? resource.actions.map(({ code }) => code!) : codes;
  for (const code of isOn && look ? [look, ...affected] : affected) {
    // `??=` leaves an existing grant alone, together with its condition.
    if (isOn) next[code] ??= {};
    else delete next[code];
  }
  return next;
}

/**
 * Each resource starts from the result of the one before. Keys outside the given resources pass
 * through unchanged.
 */
export const grantAll = (grants: Grants, resources: readonly ResourceNode[], isOn: boolean): Grants =>
  resources.reduce(
    (next, resource) =>
      grant(
        next,
        resource,
        resource.actions.map(({ code }) => code!),
        isOn,
      ),
    grants,
  );

/** The condition under which a resource is open; all that is granted of it shares one. */
export const conditionOf = (grants: Grants, { actions }: ResourceNode): PermissionConditionJson =>
  actions.map(({ code }) => grants[code!]?.condition).find((condition) => condition) ?? {};

/**
 * Touches only what is already granted, so setting a condition never grants anything. The new
 * entries are spread last to replace the old ones; without a condition they become `{}`.
 */
export function setCondition(grants: Grants, { actions }: ResourceNode, condition?: PermissionConditionJson): Grants {
  const own = actions.map(({ code }) => code!).filter((code) => code in grants);
  return { ...grants, ...Object.fromEntries(own.map((code) => [code, condition ? { condition } : {}])) };
}

/** "seg, ter" or "até 31/01/2026"; empty while the permission always holds. */
export function conditionText({ conditionType, day = "", timeFrom, timeTo }: PermissionConditionJson): string {
  // `day` holds numbers separated by commas, each an index into SHORT_WEEKDAYS.
  if (conditionType === "WEEKDAY")
    return day
      .split(",")
      .map((number) => SHORT_WEEKDAYS[Number(number)])
      .join(", ");
  if (conditionType !== "PERIOD") return "";
  // A period may be open at either end: an end without text drops out along with its "de" or
  // "até".
  const [from, to] = [timeFrom, timeTo].map((moment) => formatDatetime(moment, "DD/MM/YYYY HH:mm"));
  return [from && `de ${from}`, to && `até ${to}`].filter(Boolean).join(" ");
}
