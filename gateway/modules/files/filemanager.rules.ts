/** The company's files: who sees which, and how their contents are reached. */
import { FileManagerService, FileSchema, type FileJson } from "#schema/filemanager/filemanager_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { Context } from "../../core/context.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { applyFilter } from "../../core/filter.ts";
import { guardRecords, isGuarded, mayReach } from "../../core/guards.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { path, rule } from "../../core/rules.ts";
import { registers } from "../../core/schema.ts";
import { everyMinute } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";
import { demandUnused } from "../../core/uses.ts";
import {
  dropLeftovers,
  MAX_FILE,
  MAX_TOTAL,
  readContent,
  removeFile,
  noteDownload,
  signedAddress,
  storeUploads,
  usedBytes,
} from "./shared/contents.ts";
import { demandOpenFiles, doorOf, mayUse } from "./shared/ownerFiles.ts";

/**
 * Whether the user may see or delete a file. Files of a record need the permission for that; of all others each user has his
 * own, and needs a permission for colleagues'.
 */
function mayTouch(context: Context, file: FileJson, action: "consulta" | "exclui"): boolean {
  const door = doorOf(file.ownerResource);
  if (door) return door(context, file.ownerId ?? "");
  if (file.ownerResource)
    return mayUse(context, file.ownerResource, file.ownerId ?? "", action === "consulta" ? "consulta" : "altera");
  return file.fields?.userId === context.user.id || context.can(`sistema.arquivo.${action}`);
}

/** The same check for deleted files and the history. */
guardRecords(FileSchema, (context, right) => {
  const action = right === "consulta" ? "consulta" : "altera";
  const isForAll = context.can(`sistema.arquivo.${right === "consulta" ? "consulta" : "exclui"}`);
  const names = [...registers.values()]
    // Where the kind of a record decides who sees it, nobody can tell it from its file.
    .filter(({ record }) => record !== FileSchema && (isForAll || !isGuarded(record)))
    .filter((register) => mayReach(context, register, action))
    .flatMap((register) => register.names);
  const ofOpenRecord: FilterConditionJson = {
    fieldName: "ownerResource",
    operator: "IN",
    value: names.join(",") || "-",
  };
  const ofNoRecord: FilterConditionJson = { fieldName: "ownerResource", operator: "NULL" };
  const own: FilterConditionJson = { fieldName: "fields.userId", value: context.user.id };
  return {
    orConditions: [
      ofOpenRecord,
      ofNoRecord,
      ...(isForAll ? [] : [{ ...ofOpenRecord, filterOperator: "AND_GROUP" as const }, own]),
    ],
  };
});

/** Whether the content is open to the user: anybody who knows the file's id can load it, unless it is restricted. */
const isKnown = (context: Context, file: FileJson) => !file.restricted || mayTouch(context, file, "consulta");

function findFile(context: Context, id: string, action: "consulta" | "exclui" = "consulta"): FileJson {
  const file = context.records(FileSchema).get(id);
  // Answer a file of another user as if it did not exist.
  if (!mayTouch(context, file, "consulta")) throw notFound();
  if (!mayTouch(context, file, action))
    throw forbidden("Este arquivo é de outra pessoa, ou de um cadastro que você não pode alterar.");
  if (action === "exclui") demandOpenFiles(context, { resource: file.ownerResource, id: file.ownerId });
  return file;
}

const withLink = (file: FileJson): FileJson =>
  file.link || file.restricted ? file : { ...file, link: `/api/filemanager/${file.id}` };

/** Drops a given owner: files of a record are uploaded by its own path, which checks the permission. */
const ofNobody = ({ ownerId: _id, ownerResource: _resource, ...file }: FileJson): FileJson => file;

rule(FileManagerService.method.create, async ({ file = {}, skipUpload }, context) => ({
  file: (await storeUploads(context, [ofNobody(file)], skipUpload))[0],
}));

rule(FileManagerService.method.batchSave, async ({ files = [], skipUpload }, context) => ({
  files: await storeUploads(context, files.map(ofNobody), skipUpload),
}));

rule(FileManagerService.method.update, ({ id = "", file = {} }, context) => {
  const stored = findFile(context, id, "exclui");
  // Only name and folder of a file can change, not its content or owner.
  const { name = stored.name, pathTable = stored.pathTable } = file;
  return { file: context.records(FileSchema).update(id, { ...stored, name, pathTable }) };
});

rule(FileManagerService.method.delete, ({ id = "", hard }, context) => {
  findFile(context, id, "exclui");
  demandUnused(context, FileSchema, id);
  removeFile(context, id, hard);
  return { id };
});

rule(FileManagerService.method.get, ({ id = "" }, context) => {
  const file = findFile(context, id);
  const isElsewhere = /^https?:/.test(file.link ?? "");
  const content = isElsewhere ? undefined : readContent(context.store, id, tokenOf(signedAddress(context, id)));
  return { file: withLink(file), base64Content: content && Buffer.from(content.bytes).toString("base64") };
});

const tokenOf = (address: string) => new URL(address, "http://localhost").searchParams.get("token") ?? "";

rule(FileManagerService.method.list, ({ ids = [], fileIds = [], filter = {} }, context) => {
  const ofOwners = fileIds.length ? { match: { ownerId: fileIds } } : {};
  const wanted = context
    .records(FileSchema)
    .list(ids.length ? { ids } : ofOwners)
    .filter((file) => (ids.length ? isKnown(context, file) : mayTouch(context, file, "consulta")));
  return { fileList: (applyFilter(FileSchema, wanted as JsonObject[], filter) as FileJson[]).map(withLink) };
});

rule(FileManagerService.method.getSignedUrl, ({ ids = [], links = [] }, context) => {
  const named = [...ids, ...links.map((link) => /\/api\/filemanager\/(\w+)/.exec(link)?.[1] ?? "")];
  return { results: named.map((id) => ({ fileId: findFile(context, id).id, signedUrl: signedAddress(context, id) })) };
});

rule(FileManagerService.method.downloadFile, ({ id, path: place }, context) => {
  if (!id && !place) throw invalid("A chamada não diz qual é o arquivo.", "path");
  const records = context.records(FileSchema);
  const file = id ? records.find(id) : records.list({ conditions: [{ fieldName: "path", value: place }] })[0];
  if (!file) throw notFound();
  findFile(context, file.id!);
  const token = tokenOf(signedAddress(context, file.id!));
  const { bytes, type, name } = readContent(context.store, file.id!, token);
  noteDownload(context.store, file.id!, token);
  return { data: Buffer.from(bytes).toString("base64"), fileName: name, contentType: type };
});

rule(FileManagerService.method.getStorageUsage, (_request, context) => ({
  usedBytes: String(usedBytes(context)),
  maxTotalBytes: String(MAX_TOTAL),
  maxFileBytes: String(MAX_FILE),
}));

// Contents are loaded without a session, as pictures in a page need it: the file's unguessable id is the secret.
path(
  "GET",
  "/filemanager/{id}",
  ({ id, token, size }, { store }) => {
    const content = readContent(store, String(id), String(token ?? ""), size === "small");
    // Do not count small copies, which lists show.
    if (token && size !== "small") noteDownload(store, String(id), String(token));
    return content;
  },
  { public: true },
);

const tidied = new WeakSet<Store>();
// Delete leftover files, once after each start.
everyMinute((store) => {
  if (tidied.has(store)) return;
  tidied.add(store);
  return dropLeftovers(store);
});
