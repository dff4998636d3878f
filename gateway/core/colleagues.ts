/**
 * Edit conflicts between two people (optimistic locking): a page saves what it read some time ago, or repeats a step that a
 * colleague has done already.
 */
import type { DescMessage, MessageJsonType } from "@bufbuild/protobuf";
import type { FieldMaskJson } from "#schema/metadata/metadata_pb.js";
import { dayOf, dayText, today } from "../../src/core/money/days.ts";
import { isAlike, joinChanges } from "../../src/core/services/bothChanged.ts";
import { captionOf } from "./captions.ts";
import type { Context } from "./context.ts";
import { Refusal } from "./errors.ts";
import { type JsonObject, readMessage } from "./protoJson.ts";
import { nameOf } from "./uses.ts";

const changedAt = ({ fields, basicFields, updatedAt }: JsonObject): number =>
  Date.parse(String(((fields ?? basicFields) as JsonObject | undefined)?.updatedAt ?? updatedAt ?? ""));

/** The version of the record that the page has read, if somebody has written it since. `orgId` is for records of no company. */
export function asRead<Row extends object>(
  context: Context,
  desc: DescMessage,
  stored: Row,
  sent: Row,
  orgId?: string,
): Row | undefined {
  const readAt = changedAt(sent as JsonObject);
  if (!(readAt < changedAt(stored as JsonObject))) return undefined;
  const versions = context.records(desc, orgId).versions(String((stored as JsonObject).id));
  const read = versions.find(({ data }) => changedAt(data) <= readAt);
  return read && (readMessage(desc, read.data) as Row);
}

/**
 * Merges a whole record sent by a page with what colleagues have changed since the page read it (three-way merge). Where
 * both changed the same member, the later change wins.
 */
export function wholeBesideColleagues(context: Context, desc: DescMessage, sent: JsonObject): JsonObject {
  const stored = context.records(desc).find(String(sent.id)) as JsonObject | undefined;
  const read = stored && asRead(context, desc, stored, sent);
  if (!read) return sent;
  // Some changes leave no version, such as those of an order's items. With an older one, a colleague's rows would seem added by
  // both: then only members that have stayed the same until the page read them follow what came later.
  const joined =
    changedAt(read) === changedAt(sent)
      ? joinChanges(read, sent, stored)
      : Object.fromEntries(
          Object.keys({ ...stored, ...sent }).map((name) => [
            name,
            (isAlike(sent[name], read[name]) ? stored : sent)[name],
          ]),
        );
  // It still says when the page read it: some registers refuse what a colleague has changed as well.
  const { fields, basicFields, updatedAt } = sent;
  return { ...joined, fields, basicFields, updatedAt };
}

function changedMeanwhile(userName: string, captions: ReadonlySet<string>): Refusal {
  const text = `${userName || "Sistema"} gravou outro valor em ${[...captions].join(", ")} enquanto você escrevia. O que você digitou continua na tela, ainda sem gravar: salve de novo para ficar com ele, ou saia sem salvar para ficar com o outro.`;
  return new Refusal(409, "CHANGED_MEANWHILE", text);
}

const emptyPart = (desc: DescMessage) => (desc.typeName.startsWith("google.") ? undefined : readMessage(desc, {}));

/**
 * Merges the parts and lists in the mask with what was changed in them since the page read them, also in another tab of the
 * same user: each is sent whole, and would undo that. Where both changed the same member, the later change wins; a list whose
 * rows can't be told apart is refused.
 */
export function withOthersParts(
  context: Context,
  desc: DescMessage,
  sent: JsonObject,
  mask: FieldMaskJson,
): JsonObject {
  const parts = desc.fields.filter(
    ({ name, jsonName, fieldKind }) =>
      !["scalar", "enum"].includes(fieldKind) && mask.paths?.some((path) => path === name || path === jsonName),
  );
  const now = parts.length ? (context.records(desc).find(String(sent.id)) as JsonObject | undefined) : undefined;
  const read = now && asRead(context, desc, now, sent);
  // Merge only with exactly the version that was read: with an older one, others' rows would seem added by both.
  if (!read || changedAt(read) !== changedAt(sent)) return sent;
  const both = new Set<string>();
  const onBoth = (path: string[], isList = false) => isList && both.add(captionAt(desc, path));
  const joined = parts.map((field) => {
    const name = field.jsonName;
    // A part that was missing was read with its defaults: options that nobody touched are no change.
    const before = read[name] ?? (field.fieldKind === "message" ? emptyPart(field.message) : undefined);
    return [name, joinChanges(before, sent[name], now[name], onBoth, [name])];
  });
  const [{ userId, userName }] = context.records(desc).versions(String(sent.id));
  if (both.size && userId !== context.caller.user?.id) throw changedMeanwhile(userName, both);
  return { ...sent, ...Object.fromEntries(joined) };
}

function captionAt(record: DescMessage, path: readonly string[]): string {
  let [fields, caption] = [record.fields, ""];
  for (const name of path) {
    const field = fields.find(({ jsonName }) => jsonName === name);
    if (!field) break;
    caption = captionOf(field, record);
    fields = field.message?.fields ?? [];
  }
  return caption;
}

/** The mask with all fields of a record, for pages that send it whole. */
export const wholeRecord = (desc: DescMessage): FieldMaskJson => ({ paths: desc.fields.map(({ name }) => name) });

/**
 * Merges the fields of the mask with what others have changed in them meanwhile. Where both changed the same, the save is
 * refused, so that no work is overwritten unseen. `apart` names members that are merged in another way.
 */
export function besideColleagues<Desc extends DescMessage>(
  context: Context,
  desc: Desc,
  stored: MessageJsonType<Desc>,
  sent: MessageJsonType<Desc>,
  mask: FieldMaskJson | undefined,
  apart: readonly string[] = [],
): MessageJsonType<Desc> {
  const [now, mine] = [stored as JsonObject, sent as JsonObject];
  const readAt = changedAt(mine);
  if (!mask?.paths?.length || !(readAt < changedAt(now))) return sent;
  const versions = context.records(desc).versions(String(now.id));
  const known = versions.findIndex(({ data }) => changedAt(data) <= readAt);
  const colleague = versions.slice(0, Math.max(known, 0)).find(({ userId }) => userId !== context.caller.user?.id);
  // Changes from another tab of the same user: what he typed last wins, and the rest of the block is merged.
  const isOwnTab = !colleague && known > 0 && changedAt(versions[known]!.data) === readAt;
  if (!colleague && !isOwnTab) return sent;
  // Fill in defaults, as the page has read them: an option that nobody touched is no change.
  const before = readMessage(desc, versions[known].data);
  const both = new Set<string>();
  const named = desc.fields.filter(
    ({ name, jsonName }) =>
      !apart.includes(jsonName) &&
      (colleague || typeof mine[jsonName] === "object") &&
      mask.paths!.some((path) => path === name || path === jsonName),
  );
  const joined = named.map(({ jsonName }) => [
    jsonName,
    joinChanges(before[jsonName], mine[jsonName], now[jsonName], (path) => both.add(captionAt(desc, path)), [jsonName]),
  ]);
  if (colleague && both.size) throw changedMeanwhile(colleague.userName, both);
  return { ...mine, ...Object.fromEntries(joined) } as MessageJsonType<Desc>;
}

const written = new Map<string, readonly string[]>();
/**
 * Marks registers whose records take long to write, such as contracts or mails: a save that would overwrite a colleague's
 * change is refused. `apart` names members that are merged in another way.
 */
export const tellsWriters = (desc: DescMessage, ...apart: string[]): void => void written.set(desc.typeName, apart);

/** The record as an update stores it: merged with colleagues' changes for registers marked by `tellsWriters`, otherwise as sent. */
export function besideWriters(
  context: Context,
  desc: DescMessage,
  stored: JsonObject,
  sent: JsonObject,
  mask: FieldMaskJson,
): JsonObject {
  const apart = written.get(desc.typeName);
  return apart ? (besideColleagues(context, desc, stored as never, sent as never, mask, apart) as JsonObject) : sent;
}

/**
 * For steps that cannot be undone, such as issuing or approving: refuses if the stored record differs from the one on the
 * user's screen. `contents` names the members that he must have seen. True if the page holds the newest record, so that any
 * difference was typed there.
 */
export function demandSeen<Row extends object>(
  stored: Row,
  sent: Row,
  contents: (row: Row) => unknown,
  { what, now = "" }: { what: string; now?: string },
): boolean {
  if (!(changedAt(sent as JsonObject) < changedAt(stored as JsonObject))) return true;
  if (isAlike(contents(stored), contents(sent))) return false;
  const text = `${what} mudou desde que esta tela foi aberta${now && `: agora é ${now}`}. Nada foi feito: confira o que vale agora e repita.`;
  throw new Refusal(409, "CHANGED_MEANWHILE", text);
}

/** Who has written a document: whoever began it, and each colleague who has changed it since. */
export function writersOf({ caller }: Context, known = ""): string {
  const names = known.split(", ").filter(Boolean);
  return [...new Set([...names, caller.user?.name ?? "Sistema"])].join(", ");
}

/** For joint changes: which of the chosen records are deleted by now, one sentence each. `unnamed`: "Um produto". */
export function goneOf(context: Context, desc: DescMessage, ids: readonly string[], unnamed: string): string[] {
  return ids
    .filter((id) => !context.records(desc).find(id))
    .map((id) => {
      const name = nameOf(context.store.get(desc.typeName, context.orgId, id)?.data ?? {});
      return `${name || unnamed} não está mais no cadastro.`;
    });
}

/**
 * For steps that hand out money, goods or a voucher, and are done already: who did it gets the answer again, since he may
 * have lost it. Anybody else is told whose work it was. `what`: "A devolução nº 3 já foi finalizada".
 */
export function demandOwnWork<Desc extends DescMessage>(
  context: Context,
  desc: Desc,
  id: string,
  isDone: (record: MessageJsonType<Desc>) => unknown,
  what: string,
): void {
  const versions = context.records(desc).versions(id);
  const undone = versions.findIndex(({ data }) => !isDone(data as MessageJsonType<Desc>));
  const done = versions[(undone < 0 ? versions.length : undone) - 1];
  if (!done || done.userId === (context.caller.user?.id ?? "")) return;
  const isToday = dayOf(done.at) === today();
  const time = new Date(done.at).toLocaleTimeString("pt-BR", { hour: "2-digit", minute: "2-digit" });
  const moment = isToday ? `às ${time}` : `em ${dayText(dayOf(done.at))}, às ${time}`;
  throw new Refusal(
    409,
    "DONE_BY_OTHER",
    `${what} por ${done.userName || "Sistema"} ${moment}. Nada foi feito de novo.`,
  );
}
