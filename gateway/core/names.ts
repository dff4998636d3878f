/**
 * Names that other records keep a copy of, to show and search them: an account bears its customer's name.
 *
 *     bearsName({ of: PersonSchema, by: ContasSchema, at: "pessoaId", name: "pessoaNome", only: [pending] });
 *
 * A new name is passed on to them, also in companies that share the register. Finished documents keep the name that they
 * were made with: `only` leaves them out.
 */
import type { DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { companiesWith } from "./access/orgGroups.ts";
import { Context } from "./context.ts";
import { apart } from "./once.ts";
import { inPieces } from "./pieces.ts";
import type { JsonObject } from "./protoJson.ts";
import { followRecords } from "./records.ts";
import { messages } from "./schema.ts";
import { everyMinute } from "./starting.ts";
import type { Store } from "./store.ts";
import { inReaderThread } from "./threads.ts";
import { nameOf } from "./uses.ts";

interface Copy {
  of: DescMessage;
  by: DescMessage;
  /** Path of the reference, such as "itens[*].categoriaId". */
  at: string;
  /** The member beside it that holds the name, if one does. */
  name?: string;
  /** A row in which this member is filled bears the name of that record instead, such as a variation's. */
  unless?: string;
  /** Conditions for the records that follow, such as open documents. */
  only?: readonly FilterConditionJson[];
  /** Bears no name while the record is deleted, as what lay in a folder. Others go on showing the last one. */
  endsWithIt?: true;
  /** The reference is emptied when the record is deleted; a row that names it goes. */
  empties?: true;
}

export const copies: Copy[] = [];
export const bearsName = (copy: Copy & { name: string }): void => void copies.push(copy);
/** For references without a name, of which nothing may stay when the record is deleted. */
export const emptiedWith = (reference: Omit<Copy, "name">): void => void copies.push({ ...reference, empties: true });

type Change = { org: string; kind: string; id: string };
const copiesOf = (kind: string) => copies.filter(({ of }) => of.typeName === kind);

type Follow = (holder: JsonObject, key: string) => JsonObject | undefined;

/** Changes what holds a reference to the record; the same object if nothing does. Rows for which nothing comes back go. */
function follow(
  holder: JsonObject,
  [step = "", ...rest]: string[],
  id: string,
  change: Follow,
): JsonObject | undefined {
  const key = step.replace("[*]", "");
  const value = holder[key];
  if (!rest.length) return value === id || (Array.isArray(value) && value.includes(id)) ? change(holder, key) : holder;
  if (!value) return holder;
  const rows = (Array.isArray(value) ? value : [value]) as JsonObject[];
  const next = rows.flatMap((row): JsonObject[] => [follow(row, rest, id, change) ?? []].flat());
  if (next.length === rows.length && next.every((row, place) => row === rows[place])) return holder;
  return { ...holder, [key]: Array.isArray(value) ? next : next[0] };
}

/** The bearer with the present name of the record, or without what goes with it. */
function settled(data: JsonObject, copy: Copy, id: string, present?: string): JsonObject {
  const { at, name, unless = "", empties, endsWithIt } = copy;
  const change: Follow = (holder, key) => {
    if (holder[unless]) return holder;
    const value = holder[key];
    if (present === undefined && empties) {
      if (Array.isArray(value)) return { ...holder, [key]: value.filter((one) => one !== id) };
      return at.includes("[*]") ? undefined : { ...holder, [key]: "", ...(name && { [name]: "" }) };
    }
    const next = present ?? (endsWithIt && "");
    return !name || next === undefined || holder[name] === next ? holder : { ...holder, [name]: next };
  };
  return follow(data, at.split("."), id, change) ?? data;
}

/** The records that bear the name, each as its place in `copies` and its id. */
function bearersOf(context: Context, { kind, id }: Change): string[] {
  const isGone = !context.records(messages.get(kind)!).find(id);
  // The others keep the name of what is gone.
  const copies = copiesOf(kind).filter(({ endsWithIt, empties }) => !isGone || endsWithIt || empties);
  return copies.flatMap(({ by, at, only = [] }) => {
    const query = { conditions: [...only, { fieldName: at, value: id }] };
    const found = context.records(by).iterate(query) as Iterable<JsonObject>;
    return Array.from(found, (bearer) => `${by.typeName} ${String(bearer.id)}`);
  });
}
const findBearers = inReaderThread("bearers of a name", bearersOf);

/** Writes the present name, or empties the reference, without a version or a new date, since nobody has changed these records. */
const rename = inPieces("copiedNames", "Troca de nome", (context, { kind, id }: Change) => {
  const record = context.records(messages.get(kind)!).find(id) as JsonObject | undefined;
  return (bearer) => {
    const [by = "", key = ""] = bearer.split(" ");
    const entry = context.store.get(by, context.orgId, key);
    if (!entry) return;
    const own = copiesOf(kind).filter((copy) => copy.by.typeName === by);
    const data = own.reduce((data, copy) => settled(data, copy, id, record && nameOf(record)), entry.data);
    if (data !== entry.data) context.store.put(by, context.orgId, { ...entry, data });
  };
});

const logged = (error: unknown) => console.error("A new name was not passed on:", error);
const WAITING = "gateway.NewName";

/** Passes a new name on in a large company, where finding its bearers takes long. */
async function passOn(store: Store, key: string): Promise<void> {
  const change = store.get(WAITING, "", key)?.data as Change | undefined;
  if (!change) return;
  const context = new Context(store, { orgId: change.org });
  // Twice: whoever had a bearer open may have saved it with the old name meanwhile.
  for (let round = 0; round < 2; round++) await rename(context, await findBearers(context, change), change);
  if (store.isOpen) store.remove(WAITING, "", key);
}

followRecords((store, { typeName: kind }, { org, id, action }) => {
  const own = copiesOf(kind);
  if (!own.length || action === "CREATE") return;
  const [now, before] = store.versions(kind, org, id, 2);
  const isRenamed = before && nameOf(now!.data) !== nameOf(before.data);
  if (action === "UPDATE" ? !isRenamed : !own.some(({ endsWithIt, empties }) => endsWithIt || empties)) return;
  for (const orgId of companiesWith(store, own[0]!.of, org)) {
    const change = { org: orgId, kind, id };
    const context = new Context(store, { orgId });
    if (own.some(({ by }) => store.isLarge(by.typeName))) {
      const key = `${orgId} ${kind} ${id}`;
      store.put(WAITING, "", { id: key, data: change });
      store.afterwards(() => void apart(() => passOn(store, key)).catch(logged));
    } else apart(() => rename(context, bearersOf(context, change), change)).catch(logged);
  }
});

// What a stop has interrupted.
everyMinute(async (store) => {
  for (const { id } of store.list(WAITING, "")) await passOn(store, id).catch(logged);
});
