/** Files of a record, such as an order: users who may read the record can read them, those who may change it add and remove them. */
import { FileSchema, type FileJson } from "#schema/filemanager/filemanager_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { isGuarded, mayReach, reachable } from "../../../core/guards.ts";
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

/** Whether the user may read or change this record. In some registers each record has a kind that decides, such as wages among bills. */
export function mayUse(context: Context, resource: string, id: string, action: "consulta" | "altera"): boolean {
  const register = findRegister(resource);
  if (!register || !mayReach(context, register, action)) return false;
  const { record } = register;
  return !isGuarded(record) || context.records(record).exists({ ids: [id], ...reachable(context, register, action) });
}

type Door = (context: Context, ownerId: string) => boolean;
const doors = new Map<string, Door>();

/** For owners without a register: `opens` decides who may see and change their files. */
export const guardFiles = (resource: string, opens: Door): void => void doors.set(resource, opens);
export const doorOf = (resource = ""): Door | undefined => doors.get(resource);

type Lock = (context: Context, ownerId: string) => void;
const locks = new Map<string, Lock>();

/** Locks files of records that can no longer change: `demand` refuses adding and removing. */
export const lockFiles = (resource: string, demand: Lock): void => void locks.set(resource, demand);
export const demandOpenFiles: (context: Context, owner: { resource?: string; id?: string }) => void = (
  context,
  { resource = "", id = "" },
) => locks.get(resource)?.(context, id);

export const filesOf = (context: Context, ownerId: string): FileJson[] =>
  context.records(FileSchema).list({ conditions: [{ fieldName: "ownerId", value: ownerId }] });

/** Moves the files of a record to another one, such as after a merge. */
export function passFiles(context: Context, from: string, to: string): void {
  for (const file of filesOf(context, from))
    context.records(FileSchema).update(file.id!, { ...file, ownerId: to }, { version: false });
}

/** Copies a record's files to another one; answers them by the ids of the originals. */
export const copyFiles = (context: Context, from: string, to: string): Map<string, FileJson> =>
  new Map(filesOf(context, from).map((file) => [file.id!, copyFile(context, file, to)]));

const ownedBy = ({ resource, id, pathTable = "" }: Owner, files: readonly FileJson[]): FileJson[] =>
  files.map((file) => ({ ...file, pathTable: file.pathTable || pathTable, ownerId: id, ownerResource: resource }));

/** Most files stored in one call, which others have to wait for. */
const MOST_AT_ONCE = 200;

/** Stores files of a record; answers the entries for the record's own list, if it has one. */
export function addOwnerFiles(
  context: Context,
  owner: Owner,
  files: readonly FileJson[],
  skipUpload = false,
): FileJson[] {
  if (files.length > MOST_AT_ONCE) throw invalid(`Envie até ${MOST_AT_ONCE} arquivos por vez.`, "files");
  return context.transaction(() => ownedBy(owner, files).map((file) => storeFile(context, file, skipUpload)));
}

/** As `addOwnerFiles`, for uploads to records without a list; other calls run in between. */
export const uploadOwnerFiles = (
  context: Context,
  owner: Owner,
  files: readonly FileJson[],
  skipUpload = false,
): Promise<FileJson[]> => storeUploads(context, ownedBy(owner, files), skipUpload);

/** Notes which files were deleted with their record, to restore just those with it. */
const GONE_WITH = "filemanager.GoneWith";

// Delete, restore and remove files together with their record.
followRecords((store, { typeName }, { org, id, action, author }) => {
  if (typeName === FileSchema.typeName || !/^(DELETE|RESTORE|REMOVE)$/.test(action)) return;
  // Records shared by all companies may have files in each of them.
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

/** Removes files by id, or by path for entries without one. Missing ones count as removed. */
export function removeOwnerFiles(
  context: Context,
  owner: Owner,
  { fileIds = [], paths = [] }: { fileIds?: string[]; paths?: string[] },
): void {
  const own = filesOf(context, owner.id);
  for (const { id = "", path = "" } of own)
    if (fileIds.includes(id) || (path && paths.includes(path))) removeFile(context, id);
}

/** Finds register and record for a path of files. */
export function findOwner(context: Context, resource: string, id: string) {
  const register = findRegister(resource);
  // Check the register's own list, since a message, for example, is not always a deal.
  const record =
    register && context.records(register.record).first({ ids: [id], ...reachable(context, register, "consulta") });
  if (!register || !record) throw notFound("O registro destes arquivos não existe mais.");
  return { register, record: record as Record<string, unknown> };
}
