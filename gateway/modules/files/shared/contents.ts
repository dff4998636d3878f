/** What stored files hold: files in the data folder, named by a secret that the address of each repeats. */
import { copyFileSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { FileSchema, type FileJson } from "#schema/filemanager/filemanager_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { Content } from "../../../core/content.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import type { Store } from "../../../core/store.ts";
import { seal, unseal } from "../../../core/vault.ts";

/** What the address of a content needs to know; it asks for no company. */
const KIND = "filemanager.Content";

export const MAX_FILE = 50 * 1024 * 1024;
export const MAX_TOTAL = 5 * 1024 * 1024 * 1024;

const fileOf = (store: Store, id: string) => join(store.folder, "files", id);
const smallOf = (store: Store, id: string) => `${fileOf(store, id)}.small`;

/** Pictures only, and small ones: the copy counts for no one's space. */
const SMALL_COPY = /^data:(image\/(?:webp|png|jpeg));base64,(.+)$/;
const MAX_SMALL = 1024 * 1024;

function decode(base64: string): Buffer {
  const damaged = () => invalid("O conteúdo do arquivo não chegou inteiro.", "file.base64Content");
  const bytes = Buffer.from(base64, "base64");
  // Node skips what is no base64; a damaged upload must not be kept as if it were whole. Four signs stand for three bytes.
  const signs = base64.length - (base64.endsWith("==") ? 2 : base64.endsWith("=") ? 1 : 0);
  if (!bytes.length || signs % 4 === 1 || bytes.length !== Math.floor((signs * 3) / 4)) throw damaged();
  return bytes;
}

export const usedBytes = (context: Context): number => context.records(FileSchema).sum("fileSize");

/** Keeps a file of the company: its record, and its content unless that lies elsewhere. */
export function storeFile(
  context: Context,
  { base64Content = "", smallCopy = "", ...given }: FileJson,
  skipUpload = false,
): FileJson {
  const fileName = given.fileName || given.name || "arquivo";
  const known: FileJson = {
    ...given,
    fileName,
    name: given.name || fileName,
    fileExtension: given.fileExtension || (/\.([^.]+)$/.exec(fileName)?.[1] ?? ""),
    pathTable: given.pathTable || "uploads",
    userName: context.caller.user?.name ?? "Sistema",
    createdAt: context.caller.user ? new Date().toISOString() : given.createdAt,
  };
  const records = context.records(FileSchema);
  if (skipUpload) {
    if (!/^https?:\/\//.test(given.link ?? ""))
      throw invalid("O endereço do arquivo deve começar com http.", "file.link");
    return records.create(known);
  }
  const bytes = decode(base64Content);
  if (bytes.length > MAX_FILE) throw invalid(`O arquivo "${fileName}" passa do limite de 50 MB.`, "file.base64Content");
  if (usedBytes(context) + bytes.length > MAX_TOTAL)
    throw invalid("O espaço da empresa para arquivos acabou. Exclua o que não usa mais.");
  const id = newId();
  mkdirSync(join(context.store.folder, "files"), { recursive: true, mode: 0o700 });
  writeFileSync(fileOf(context.store, id), bytes);
  const [, smallType = "", smallContent = ""] = SMALL_COPY.exec(smallCopy) ?? [];
  const small = smallContent ? decode(smallContent) : undefined;
  const hasSmall = small !== undefined && small.length <= MAX_SMALL;
  if (hasSmall) writeFileSync(smallOf(context.store, id), small);
  return context.transaction(() => {
    const { contentType = "", restricted = false } = given;
    context.store.put(KIND, "", {
      id,
      data: { contentType, fileName, restricted, orgId: context.orgId, ...(hasSmall && { smallType }) },
    });
    // A restricted file is loaded from an address that is made for the moment.
    const link = restricted ? "" : `/api/filemanager/${id}`;
    return records.create({ ...known, fileSize: bytes.length, path: id, link }, id);
  });
}

/** The same file for another record, which keeps it whatever becomes of the first one. */
export function copyFile(context: Context, { id = "", ...file }: FileJson, ownerId: string): FileJson {
  const records = context.records(FileSchema);
  const content = context.store.get(KIND, "", id);
  if (!content) return records.create({ ...file, ownerId });
  const copy = newId();
  copyFileSync(fileOf(context.store, id), fileOf(context.store, copy));
  if (content.data.smallType) copyFileSync(smallOf(context.store, id), smallOf(context.store, copy));
  context.store.put(KIND, "", { id: copy, data: content.data });
  return records.create({ ...file, ownerId, path: copy, link: file.link && `/api/filemanager/${copy}` }, copy);
}

function dropFiles(store: Store, id: string): void {
  for (const file of [fileOf(store, id), smallOf(store, id)]) rmSync(file, { force: true });
}

export function removeFile(context: Context, id: string, hard = false): void {
  const records = context.records(FileSchema);
  if (!hard) return records.hide(id);
  records.remove(id);
  context.store.remove(KIND, "", id);
  dropFiles(context.store, id);
}

const MINUTES = 5;

/** An address that leads to the content for five minutes. */
export function signedAddress({ store }: Context, id: string): string {
  const token = seal(store, JSON.stringify({ id, until: Date.now() + MINUTES * 60_000 }));
  return `/api/filemanager/${id}?token=${encodeURIComponent(token)}`;
}

function isOpen(store: Store, id: string, token: string): boolean {
  try {
    const pass = JSON.parse(unseal(store, token)) as { id: string; until: number };
    return pass.id === id && pass.until > Date.now();
  } catch {
    return false;
  }
}

/** What is known of a content. That of a deleted file waits for its return, and is out of reach until then. */
function findContent(store: Store, id: string) {
  const known = store.get(KIND, "", id);
  if (!known) return undefined;
  // Contents of the first days do not name their company.
  const companies = known.data.orgId
    ? [String(known.data.orgId)]
    : store.list(OrgSchema.typeName, "").map((org) => org.id);
  return companies.some((orgId) => store.get(FileSchema.typeName, orgId, id)?.deletedAt) ? undefined : known;
}

/** One more download, for whoever came by an address that was made for it. */
export function noteDownload(store: Store, id: string, token: string): void {
  if (!isOpen(store, id, token)) return;
  const orgId = String(store.get(KIND, "", id)?.data.orgId ?? "");
  const file = store.get(FileSchema.typeName, orgId, id);
  if (!file) return;
  const { downloadCount = 0 } = file.data as FileJson;
  store.put(FileSchema.typeName, orgId, { ...file, data: { ...file.data, downloadCount: downloadCount + 1 } });
}

/** The content for whoever knows its address; of a restricted file the address must be a fresh one. */
export function readContent(store: Store, id: string, token = "", isSmall = false): Content {
  const known = findContent(store, id);
  if (!known) throw notFound("Arquivo não encontrado.");
  const { contentType, fileName, restricted, smallType } = known.data;
  if (restricted && !isOpen(store, id, token))
    throw notFound("Este endereço não vale mais. Baixe o arquivo de novo pelo sistema.");
  // Files of the first days, and pictures that are small themselves, have no copy.
  if (isSmall && smallType)
    return new Content(readFileSync(smallOf(store, id)), String(smallType), String(fileName), restricted === true);
  return new Content(readFileSync(fileOf(store, id)), String(contentType), String(fileName), restricted === true);
}

/** Whether everybody who knows the address can load the content. */
export function isOpenContent(store: Store, id: string): boolean {
  const known = findContent(store, id);
  return (
    known !== undefined &&
    !known.data.restricted &&
    statSync(fileOf(store, id), { throwIfNoEntry: false }) !== undefined
  );
}

/** Removes what a company has stored; its records of the files go elsewhere. */
export function dropContents({ store }: Context, orgId: string): void {
  const files = [false, true].flatMap((deleted) => store.list(FileSchema.typeName, orgId, { deleted }));
  for (const { id } of files) {
    store.remove(KIND, "", id);
    dropFiles(store, id);
  }
}
