/** Contents of stored files, in the data folder. Their names are random, and part of their address. */
import { FileSchema, type FileJson } from "#schema/filemanager/filemanager_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { Content } from "../../../core/content.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, notFound } from "../../../core/errors.ts";
import { Draft } from "../../../core/keptFiles.ts";
import { inPortions } from "../../../core/pieces.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { followRecords, newId } from "../../../core/records.ts";
import type { Store } from "../../../core/store.ts";
import { seal, unseal } from "../../../core/vault.ts";

/** Record with the company and type of a content, which is loaded without naming a company. */
const KIND = "filemanager.Content";

export const MAX_FILE = 50 * 1024 * 1024;
export const MAX_TOTAL = 5 * 1024 * 1024 * 1024;

const FOLDER = "files";
const fileOf = (id: string) => `${FOLDER}/${id}`;
const smallOf = (id: string) => `${fileOf(id)}.small`;

/** Format of a small copy, which only pictures have. */
const SMALL_COPY = /^data:(image\/(?:webp|png|jpeg));base64,(.+)$/;
const MAX_SMALL = 1024 * 1024;

function decode(base64: string): Buffer {
  const damaged = () => invalid("O conteúdo do arquivo não chegou inteiro.", "file.base64Content");
  const bytes = Buffer.from(base64, "base64");
  // Node ignores characters that are no base64: check the length, so that a damaged upload is not stored. Four characters
  // stand for three bytes.
  const signs = base64.length - (base64.endsWith("==") ? 2 : base64.endsWith("=") ? 1 : 0);
  if (!bytes.length || signs % 4 === 1 || bytes.length !== Math.floor((signs * 3) / 4)) throw damaged();
  return bytes;
}

/** Record with the space that a company's files take on the disk, deleted ones included. */
const SPACE = "filemanager.Space";

/** The stored size of a file; 0 if its content lies elsewhere, or if its record has no size. */
function bytesOf(store: Store, id: string): number {
  const content = store.get(KIND, "", id);
  return content ? Number(content.data.size ?? store.files.size(fileOf(id))) : 0;
}

function spaceOf(store: Store, orgId: string): number {
  const known = store.get(SPACE, orgId, "used");
  if (known) return Number(known.data.bytes);
  const files = [false, true].flatMap((deleted) => store.list(FileSchema.typeName, orgId, { deleted }));
  return files.reduce((sum, file) => sum + bytesOf(store, file.id), 0);
}

const changeSpace = (store: Store, orgId: string, bytes: number): void =>
  store.put(SPACE, orgId, { id: "used", data: { bytes: Math.max(0, spaceOf(store, orgId) + bytes) } });

export const usedBytes = ({ store, orgId }: Context): number => spaceOf(store, orgId);

/** Frees space by removing the oldest deleted files for good. */
function makeRoom(context: Context, bytes: number): void {
  const { store, orgId } = context;
  let missing = spaceOf(store, orgId) + bytes - MAX_TOTAL;
  if (missing <= 0) return;
  const records = context.records(FileSchema);
  const going: string[] = [];
  for (const file of records.hidden().toReversed()) {
    if (missing <= 0) break;
    const size = bytesOf(store, file.id);
    if (!size) continue;
    going.push(file.id);
    missing -= size;
  }
  if (missing > 0) throw invalid("O espaço da empresa para arquivos acabou. Exclua o que não usa mais.");
  for (const id of going) records.remove(id);
}

function keepContent(
  { store, orgId }: Context,
  id: string,
  data: JsonObject,
  [content, small]: [Uint8Array | Draft, (Uint8Array | undefined)?],
): void {
  const size = sizeOf(content) + (small ? sizeOf(small) : 0);
  store.put(KIND, "", { id, data: { ...data, orgId, size } });
  changeSpace(store, orgId, size);
  store.files.write(fileOf(id), content);
  if (small) store.files.write(smallOf(id), small);
}

const sizeOf = (content: Uint8Array | Draft): number => (content instanceof Draft ? content.size : content.length);

/** Decodes an upload, and checks size and type. */
function contentOf({ base64Content = "", fileName, name }: FileJson): Buffer {
  const bytes = decode(base64Content);
  if (bytes.length > MAX_FILE)
    throw invalid(`O arquivo "${fileName || name || "arquivo"}" passa do limite de 50 MB.`, "file.base64Content");
  return bytes;
}

/** Stores a company's file: its record, and its content unless that lies elsewhere. */
export function storeFile(
  context: Context,
  file: FileJson,
  skipUpload = false,
  content: Uint8Array | Draft | undefined = skipUpload ? undefined : contentOf(file),
): FileJson {
  const { base64Content: _, smallCopy = "", fileSize: _size, ...given } = file;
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
  if (!content) {
    if (!/^https?:\/\//.test(given.link ?? ""))
      throw invalid("O endereço do arquivo deve começar com http.", "file.link");
    return records.create(known);
  }
  const [, smallType = "", smallContent = ""] = SMALL_COPY.exec(smallCopy) ?? [];
  const decoded = smallContent ? decode(smallContent) : undefined;
  const small = decoded && decoded.length <= MAX_SMALL ? decoded : undefined;
  return context.transaction(() => {
    const id = newId();
    makeRoom(context, sizeOf(content) + (small?.length ?? 0));
    const { contentType = "", restricted = false } = given;
    keepContent(context, id, { contentType, fileName, restricted, ...(small && { smallType }) }, [content, small]);
    // Restricted files get no permanent address, but signed ones that expire.
    const link = restricted ? "" : `/api/filemanager/${id}`;
    return records.create({ ...known, fileSize: sizeOf(content), path: id, link }, id);
  });
}

/** Stores uploads, all or none, without holding up other calls while large or many files are written. */
export async function storeUploads(
  context: Context,
  files: readonly FileJson[],
  skipUpload = false,
): Promise<FileJson[]> {
  const drafts: (Uint8Array | Draft | undefined)[] = [];
  const stored: FileJson[] = [];
  try {
    for (const file of files) drafts.push(skipUpload ? undefined : await context.store.files.prepare(contentOf(file)));
    await inPortions(
      files.entries(),
      ([place, file]) => stored.push(storeFile(context, file, skipUpload, drafts[place])),
      (turn) => context.transaction(turn),
    );
    return stored;
  } catch (error) {
    const records = context.records(FileSchema);
    await inPortions(stored, ({ id = "" }) => records.find(id) && records.remove(id));
    throw error;
  } finally {
    for (const draft of drafts) if (draft instanceof Draft) draft.discard();
  }
}

/** Copies a file to another record, independent of the first one. */
export function copyFile(context: Context, { id = "", ...file }: FileJson, ownerId: string): FileJson {
  const { store } = context;
  const records = context.records(FileSchema);
  const known = store.get(KIND, "", id);
  const content = known && store.files.read(fileOf(id));
  if (!known || !content) return records.create({ ...file, ownerId });
  const small = known.data.smallType ? store.files.read(smallOf(id)) : undefined;
  return context.transaction(() => {
    const copy = newId();
    makeRoom(context, content.length + (small?.length ?? 0));
    keepContent(context, copy, known.data, [content, small]);
    return records.create({ ...file, ownerId, path: copy, link: file.link && `/api/filemanager/${copy}` }, copy);
  });
}

function dropContent(store: Store, orgId: string, id: string): void {
  const bytes = bytesOf(store, id);
  if (!store.get(KIND, "", id)) return;
  changeSpace(store, orgId, -bytes);
  store.remove(KIND, "", id);
  for (const name of [fileOf(id), smallOf(id)]) store.files.remove(name);
}

// Delete the content when its record is removed.
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName === FileSchema.typeName && action === "REMOVE") dropContent(store, org, id);
});

/** Deletes files on the disk that have no record. */
export async function dropLeftovers(store: Store): Promise<void> {
  await inPortions(store.files.namesIn(FOLDER), (name) => {
    const id = /^files\/(\w+)/.exec(name)?.[1] ?? "";
    if (!store.get(KIND, "", id)) store.files.remove(name);
  });
}

export function removeFile(context: Context, id: string, hard = false): void {
  const records = context.records(FileSchema);
  if (hard) records.remove(id);
  else records.hide(id);
}

const MINUTES = 5;

/** A signed address for the content, valid for five minutes. */
export function signedAddress({ store }: Context, id: string): string {
  const token = seal(store, "file", JSON.stringify({ id, until: Date.now() + MINUTES * 60_000 }));
  return `/api/filemanager/${id}?token=${encodeURIComponent(token)}`;
}

function isOpen(store: Store, id: string, token: string): boolean {
  try {
    const pass = JSON.parse(unseal(store, "file", token)) as { id: string; until: number };
    return pass.id === id && pass.until > Date.now();
  } catch {
    return false;
  }
}

/** Finds a content; that of a deleted file is kept, but cannot be loaded. */
function findContent(store: Store, id: string) {
  const known = store.get(KIND, "", id);
  if (!known) return undefined;
  // Older records do not name their company, so look in all.
  const companies = known.data.orgId
    ? [String(known.data.orgId)]
    : store.list(OrgSchema.typeName, "").map((org) => org.id);
  return companies.some((orgId) => store.get(FileSchema.typeName, orgId, id)?.deletedAt) ? undefined : known;
}

/** Counts a download by a signed address. */
export function noteDownload(store: Store, id: string, token: string): void {
  if (!isOpen(store, id, token)) return;
  const orgId = String(store.get(KIND, "", id)?.data.orgId ?? "");
  const file = store.get(FileSchema.typeName, orgId, id);
  if (!file) return;
  const { downloadCount = 0 } = file.data as FileJson;
  store.put(FileSchema.typeName, orgId, { ...file, data: { ...file.data, downloadCount: downloadCount + 1 } });
}

/** Reads a content by its address; restricted files need a valid signed one. */
export function readContent(store: Store, id: string, token = "", isSmall = false): Content {
  const known = findContent(store, id);
  if (!known) throw notFound("Arquivo não encontrado.");
  const { contentType, fileName, restricted, smallType } = known.data;
  if (restricted && !isOpen(store, id, token))
    throw notFound("Este endereço não vale mais. Baixe o arquivo de novo pelo sistema.");
  // Use the original if there is no small copy.
  const small = isSmall && smallType ? store.files.read(smallOf(id)) : undefined;
  const bytes = small ?? store.files.read(fileOf(id));
  if (!bytes?.length) throw notFound("O conteúdo deste arquivo se perdeu. Envie-o de novo.");
  return new Content(bytes, String(small ? smallType : contentType), String(fileName), restricted === true);
}

/** Whether the content can be loaded without a signed address. */
export function isOpenContent(store: Store, id: string): boolean {
  const known = findContent(store, id);
  return known !== undefined && !known.data.restricted && store.files.size(fileOf(id)) > 0;
}

/** Deletes all contents of a company; the records are deleted elsewhere. */
export function dropContents({ store }: Context, orgId: string): void {
  const files = [false, true].flatMap((deleted) => store.list(FileSchema.typeName, orgId, { deleted }));
  for (const { id } of files) dropContent(store, orgId, id);
}
