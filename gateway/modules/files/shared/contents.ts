/** What stored files hold: files in the data folder, named by a secret that the address of each repeats. */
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

/** What the address of a content needs to know; it asks for no company. */
const KIND = "filemanager.Content";

export const MAX_FILE = 50 * 1024 * 1024;
export const MAX_TOTAL = 5 * 1024 * 1024 * 1024;

const FOLDER = "files";
const fileOf = (id: string) => `${FOLDER}/${id}`;
const smallOf = (id: string) => `${fileOf(id)}.small`;

/** Pictures only, and small ones. */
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

/** How much a company's files take on the disk, those in the bin among them. */
const SPACE = "filemanager.Space";

/** What is stored of a file: nothing where its content lies elsewhere. Those of the first days do not tell. */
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

/** Where the company's space is full, the files that were deleted first end for good. */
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

/** The content of an upload, if it may be kept. */
function contentOf({ base64Content = "", fileName, name }: FileJson): Buffer {
  const bytes = decode(base64Content);
  if (bytes.length > MAX_FILE)
    throw invalid(`O arquivo "${fileName || name || "arquivo"}" passa do limite de 50 MB.`, "file.base64Content");
  return bytes;
}

/** Keeps a file of the company: its record, and its content unless that lies elsewhere. */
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
    // A restricted file is loaded from an address that is made for the moment.
    const link = restricted ? "" : `/api/filemanager/${id}`;
    return records.create({ ...known, fileSize: sizeOf(content), path: id, link }, id);
  });
}

/**
 * What somebody uploads, all of it or nothing: nobody waits while large files go to the disk, nor until thousands of small
 * ones are stored.
 */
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

/** The same file for another record, which keeps it whatever becomes of the first one. */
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

// What a file holds ends with its record, whoever removes that.
followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName === FileSchema.typeName && action === "REMOVE") dropContent(store, org, id);
});

/** The files on the disk whose record was never stored, or is gone. */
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

/** An address that leads to the content for five minutes. */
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
  const small = isSmall && smallType ? store.files.read(smallOf(id)) : undefined;
  const bytes = small ?? store.files.read(fileOf(id));
  if (!bytes?.length) throw notFound("O conteúdo deste arquivo se perdeu. Envie-o de novo.");
  return new Content(bytes, String(small ? smallType : contentType), String(fileName), restricted === true);
}

/** Whether everybody who knows the address can load the content. */
export function isOpenContent(store: Store, id: string): boolean {
  const known = findContent(store, id);
  return known !== undefined && !known.data.restricted && store.files.size(fileOf(id)) > 0;
}

/** Removes what a company has stored; its records of the files go elsewhere. */
export function dropContents({ store }: Context, orgId: string): void {
  const files = [false, true].flatMap((deleted) => store.list(FileSchema.typeName, orgId, { deleted }));
  for (const { id } of files) dropContent(store, orgId, id);
}
