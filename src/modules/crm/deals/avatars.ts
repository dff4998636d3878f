/*
 * Finds the pictures of salespeople in two steps, from person to user and from user to picture.
 * Each step goes through `fill`, which asks only for ids its map does not hold yet, so a second
 * list with the same people needs no call.
 */
import { UserService } from "#schema/user/user_calls.js";
import { BaseService } from "@/core/services/BaseService";
import { PersonService } from "@/modules/people/shared/PersonService";

/** Kept while the page stays open: an empty text says that there is none, also after a failure. */
const userOf = new Map<string, string>();
const pictureOf = new Map<string, string>();

async function fill(
  known: Map<string, string>,
  ids: readonly string[],
  read: (ids: string[]) => Promise<(readonly [id: string | undefined, value: string | undefined])[]>,
): Promise<void> {
  // Whatever was noted before, even as empty, is not asked for again.
  const asked = ids.filter((id) => !known.has(id));
  if (!asked.length) return;
  // A failed call counts as an empty answer, so a list can be drawn without its pictures.
  const found = new Map(await read(asked).catch(() => []));
  for (const id of asked) known.set(id, found.get(id) ?? "");
}

/**
 * Drops missing and empty ids as well as duplicates; people without a user therefore never reach
 * the second call.
 */
const distinct = (ids: readonly (string | undefined)[]) => [...new Set(ids.filter((id): id is string => Boolean(id)))];

/** The pictures of salespeople, by their person; whoever has none is left out. */
export async function avatarsOf(responsibleIds: readonly (string | undefined)[]): Promise<Map<string, string>> {
  const people = distinct(responsibleIds);
  await fill(userOf, people, async (ids) =>
    (await new PersonService().crudListByIds(ids)).map(({ id, usuarioId }) => [id, usuarioId]),
  );
  const users = distinct(people.map((id) => userOf.get(id)));
  await fill(pictureOf, users, async (ids) =>
    ((await new BaseService().call(UserService.listUser, { ids })).userList ?? []).map(({ id, avatarLink }) => [
      id,
      avatarLink,
    ]),
  );
  return new Map(
    people.flatMap((id) => {
      // An empty text stands for no user or no picture, and either way the person is left out.
      const picture = pictureOf.get(userOf.get(id) ?? "");
      return picture ? [[id, picture] as const] : [];
    }),
  );
}
