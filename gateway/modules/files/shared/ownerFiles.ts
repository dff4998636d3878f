/** Files of a record, such as those of an order: whoever may see the record sees them, whoever may change it adds and removes. */
import { FileSchema, type FileJson } from "#schema/filemanager/filemanager_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { mayReach, reachable } from "../../../core/guards.ts";
import { followRecords, Records } from "../../../core/records.ts";
import { findRegister } from "../../../core/schema.ts";
import { copyFile, removeFile, storeFile, storeUploads } from "./contents.ts";

export interface Owner {
  /** Path of its register, such as "pedidos". */
  resource: string;
  id: string;
  /** Origin key of its files, such as "pedido". */
  pathTable?: string;
}

/** Whether the user may look at the record's register, or change it. */
export function mayUse(context: Context, resource: string, action: "consulta" | "altera"): boolean {
  const register = findRegister(resource);
  return register !== undefined && mayReach(context, register, action);
}

type Door = (context: Context, ownerId: string) => boolean;
const doors = new Map<string, Door>();

/** Files whose owner is no register: `opens` says who may see and change them, and nobody else does. */
export const guardFiles = (resource: string, opens: Door): void => void doors.set(resource, opens);
export const doorOf = (resource = ""): Door | undefined => doors.get(resource);

type Lock = (context: Context, ownerId: string) => void;
const locks = new Map<string, Lock>();

/** Files are part of what a record says: where it may no longer change, `demand` refuses new ones and the loss of old ones. */
export const lockFiles = (resource: string, demand: Lock): void => void locks.set(resource, demand);
export const demandOpenFiles: (context: Context, owner: { resource?: string; id?: string }) => void = (
  context,
  { resource = "", id = "" },
) => locks.get(resource)?.(context, id);

export const filesOf = (context: Context, ownerId: string): FileJson[] =>
  context.records(FileSchema).list({ conditions: [{ fieldName: "ownerId", value: ownerId }] });

/** The files of a record that went into another one of its register. */
export function passFiles(context: Context, from: string, to: string): void {
  for (const file of filesOf(context, from))
    context.records(FileSchema).update(file.id!, { ...file, ownerId: to }, { version: false });
}

/** Copies of a record's files for another one of its register, by the ids of the originals. */
export const copyFiles = (context: Context, from: string, to: string): Map<string, FileJson> =>
  new Map(filesOf(context, from).map((file) => [file.id!, copyFile(context, file, to)]));

const ownedBy = ({ resource, id, pathTable = "" }: Owner, files: readonly FileJson[]): FileJson[] =>
  files.map((file) => ({ ...file, pathTable: file.pathTable || pathTable, ownerId: id, ownerResource: resource }));

/** Stored in one go: more would keep everybody waiting. */
const MOST_AT_ONCE = 200;

/** Stores files and gives the entries that the record keeps in its own list, if it has one. */
export function addOwnerFiles(
  context: Context,
  owner: Owner,
  files: readonly FileJson[],
  skipUpload = false,
): FileJson[] {
  if (files.length > MOST_AT_ONCE) throw invalid(`Envie até ${MOST_AT_ONCE} arquivos por vez.`, "files");
  return context.transaction(() => ownedBy(owner, files).map((file) => storeFile(context, file, skipUpload)));
}

/** The same for what somebody uploads to a record that keeps no list: others get their turn between. */
export const uploadOwnerFiles = (
  context: Context,
  owner: Owner,
  files: readonly FileJson[],
  skipUpload = false,
): Promise<FileJson[]> => storeUploads(context, ownedBy(owner, files), skipUpload);

/** The files that went into the bin with their record: they alone come back with it. */
const GONE_WITH = "filemanager.GoneWith";

// Files go the way of their record, whoever deletes that.
followRecords((store, { typeName }, { org, id, action, author }) => {
  if (typeName === FileSchema.typeName || !/^(DELETE|RESTORE|REMOVE)$/.test(action)) return;
  // The records of all companies may have files in each of them.
  for (const orgId of org ? [org] : store.list(OrgSchema.typeName, "").map((entry) => entry.id)) {
    const files = new Records(store, FileSchema, orgId, author);
    if (action === "RESTORE") {
      for (const file of (store.get(GONE_WITH, orgId, id)?.data.ids ?? []) as string[])
        if (store.get(FileSchema.typeName, orgId, file)) files.restore(file);
      store.remove(GONE_WITH, orgId, id);
      continue;
    }
    const isOwn = { conditions: [{ fieldName: "ownerId", value: id }] };
    const own = (action === "REMOVE" ? files.listWithHidden(isOwn) : files.list(isOwn)).filter(
      ({ ownerResource = "" }) => findRegister(ownerResource)?.record.typeName === typeName,
    );
    for (const file of own) files[action === "REMOVE" ? "remove" : "hide"](file.id!);
    if (action === "REMOVE") store.remove(GONE_WITH, orgId, id);
    else if (own.length) store.put(GONE_WITH, orgId, { id, data: { ids: own.map((file) => file.id!) } });
  }
});

/** Takes files away by id, or by path where an entry has no id. One that is gone already counts as removed. */
export function removeOwnerFiles(
  context: Context,
  owner: Owner,
  { fileIds = [], paths = [] }: { fileIds?: string[]; paths?: string[] },
): void {
  const own = filesOf(context, owner.id);
  for (const { id = "", path = "" } of own)
    if (fileIds.includes(id) || (path && paths.includes(path))) removeFile(context, id);
}

/** The register and the record behind a path of files. */
export function findOwner(context: Context, resource: string, id: string) {
  const register = findRegister(resource);
  // One record may stand in several registers: a deal is a message, and not every message is a deal.
  const record =
    register && context.records(register.record).first({ ids: [id], ...reachable(context, register, "consulta") });
  if (!register || !record) throw notFound("O registro destes arquivos não existe mais.");
  return { register, record: record as Record<string, unknown> };
}
