import type { DescMessage, MessageJsonType } from "@bufbuild/protobuf";
import type { FieldMaskJson } from "#schema/metadata/metadata_pb.js";
import { joinChanges } from "../../src/core/services/bothChanged.ts";
import { wholeBesideColleagues, withOthersParts } from "./colleagues.ts";
import type { Context } from "./context.ts";
import type { JsonObject } from "./protoJson.ts";
import { changed } from "./registers.ts";

const DAY = 86_400_000;

/** Whether the page was opened before there were any settings, and a colleague has saved the first ones since. */
function isFirstToo(context: Context, desc: DescMessage, { id, updatedAt }: JsonObject): boolean {
  const first = updatedAt ? undefined : context.records(desc).versions(String(id)).at(-1);
  return first !== undefined && first.userId !== context.caller.user?.id && Date.now() - Date.parse(first.at) < DAY;
}

/**
 * Stores settings that are one record of the company and no register: what others have changed since the page read them
 * stays. Their message needs an `updated_at`, which the page sends back.
 */
export function keepSettings<Desc extends DescMessage>(
  context: Context,
  desc: Desc,
  id: string,
  settings: MessageJsonType<Desc>,
  mask?: FieldMaskJson,
): MessageJsonType<Desc> {
  const records = context.records(desc);
  const stored = records.find(id) as JsonObject | undefined;
  const sent = { ...(settings as JsonObject), id };
  const isPart = Boolean(mask?.paths?.length);
  const beside = () =>
    isFirstToo(context, desc, sent)
      ? joinChanges({}, sent, stored!)
      : isPart
        ? withOthersParts(context, desc, sent, mask!)
        : wholeBesideColleagues(context, desc, sent);
  const next = !stored ? sent : isPart ? changed(desc, stored, beside(), mask) : beside();
  const kept = next as MessageJsonType<Desc>;
  return stored ? records.update(id, kept) : records.create(kept, id);
}
