import type { DescMessage, MessageJsonType } from "@bufbuild/protobuf";
import type { FieldMaskJson } from "#schema/metadata/metadata_pb.js";
import { wholeBesideColleagues, withOthersParts } from "./colleagues.ts";
import type { Context } from "./context.ts";
import type { JsonObject } from "./protoJson.ts";
import { changed } from "./registers.ts";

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
  const next = !stored
    ? sent
    : mask?.paths?.length
      ? changed(desc, stored, withOthersParts(context, desc, sent, mask), mask)
      : wholeBesideColleagues(context, desc, sent);
  const kept = next as MessageJsonType<Desc>;
  return stored ? records.update(id, kept) : records.create(kept, id);
}
