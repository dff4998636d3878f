import { FileManagerService as calls } from "#schema/filemanager/filemanager_calls.js";
import type {
  FileJson,
  GetStorageUsageResponseJson,
  ImportExternalMediaRequestJson,
  ImportExternalMediaResponseJson,
  ListExternalMediaProvidersResponseJson,
  ListRequestJson,
  SearchExternalMediaRequestJson,
  SearchExternalMediaResponseJson,
} from "#schema/filemanager/filemanager_pb.js";
import { fromBase64, getBase64, smallCopyOf } from "@/core/format/files";
import { BaseService, type DeleteResult, serverUrl } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import type { OnceKey } from "@/core/services/once";
import { formatFileSize } from "./fileKinds";

export * from "./fileKinds";

interface StoreOptions {
  /** The area that owns the file, such as "org_logo". */
  pathTable?: string;
  /** The file can be loaded without a session, such as the pictures of a store. */
  isPublic?: boolean;
}

interface FileOwner {
  /** Path of the register to which the file belongs, such as "pedidos". */
  parentResource: string;
  id: string;
}

export const MAX_UPLOAD = 50 * 1024 * 1024;

/** For a picture that the server fetches from elsewhere. */
const FETCH_TIMEOUT = 120_000;

/** The company's stored files. */
export class FileManagerService extends BaseService<FileJson> {
  override calls = calls;
  override entityKey = "file";

  /** Stores a content given in base64, without the prefix of a data URL. */
  async uploadBase64(
    base64Content: string,
    { fileName, contentType, ...owner }: StoreOptions & { fileName?: string; contentType?: string } = {},
    once?: OnceKey,
  ): Promise<FileJson> {
    // A small preview for public pictures, such as those of a store, whose visitors often have a slow connection.
    const smallCopy =
      owner.isPublic && contentType?.startsWith("image/")
        ? await smallCopyOf(new Blob([fromBase64(base64Content)], { type: contentType }))
        : "";
    const request = { file: { base64Content, fileName, contentType, ...owner, ...(smallCopy && { smallCopy }) } };
    const { file = {} } = await this.call(calls.create, request, { once });
    return file;
  }

  async upload(file: File, owner: StoreOptions = {}, once?: OnceKey): Promise<FileJson> {
    return this.uploadBase64(await this.read(file), { fileName: file.name, contentType: file.type, ...owner }, once);
  }

  /** Adds files to a record, such as an order; the answer is the record with all its files. */
  async uploadToOwner(
    { parentResource, id }: FileOwner,
    files: readonly File[],
    once?: OnceKey,
  ): Promise<{ files?: FileJson[] } | undefined> {
    const contents = await Promise.all(
      files.map(async (file) => ({
        path: "",
        fileName: file.name,
        contentType: file.type,
        base64Content: await this.read(file),
      })),
    );
    const { data } = await this.POST(
      `/${parentResource}/${encodeURIComponent(id)}/files`,
      { id, files: contents },
      { once },
    );
    return data?.pedido ?? data?.record;
  }

  private async read(file: File): Promise<string> {
    if (file.size > MAX_UPLOAD)
      throw errorRecord(`"${file.name}" tem ${formatFileSize(file.size)}. Limite: ${formatFileSize(MAX_UPLOAD)}.`);
    // The server would refuse an empty file as damaged.
    if (!file.size) throw errorRecord(`"${file.name}" está vazio.`);
    return getBase64(file);
  }

  /** Stores a link to an outside address as a file of the company, without its content. */
  async registerExternalUrl({ url, ...owner }: StoreOptions & { url: string }): Promise<FileJson> {
    const { file = {} } = await this.call(calls.create, { file: { link: url, ...owner }, skipUpload: true });
    return file;
  }

  async listFiles(request: ListRequestJson = {}): Promise<FileJson[]> {
    return (await this.call(calls.list, { withLink: true, ...request })).fileList ?? [];
  }

  /** A file that was deleted meanwhile counts as deleted now. */
  override async delete(id?: string): Promise<DeleteResult> {
    try {
      return await super.delete(id);
    } catch (error) {
      if ((error as { code?: unknown }).code !== "NOT_FOUND") throw error;
      return true;
    }
  }

  /** Address for downloading the file; that of a private one is valid for five minutes. */
  async downloadAddress(file: FileJson): Promise<string> {
    if (!file.restricted) return absolute(fileAddress(file));
    const { results = [] } = await this.call(calls.getSignedUrl, { ids: [file.id!] }, { skipDedup: true });
    const address = results[0]?.signedUrl;
    if (!address) throw errorRecord("O servidor não deu um endereço para este arquivo.");
    return absolute(address);
  }

  getStorageUsage(): Promise<GetStorageUsageResponseJson> {
    return this.call(calls.getStorageUsage, {});
  }

  listExternalMediaProviders(): Promise<ListExternalMediaProvidersResponseJson> {
    return this.call(calls.listExternalMediaProviders, {});
  }

  searchExternalMedia(request: SearchExternalMediaRequestJson): Promise<SearchExternalMediaResponseJson> {
    return this.call(calls.searchExternalMedia, request);
  }

  importExternalMedia(request: ImportExternalMediaRequestJson): Promise<ImportExternalMediaResponseJson> {
    return this.call(calls.importExternalMedia, request, { timeout: FETCH_TIMEOUT });
  }
}

/** The address of a stored file; empty if there is none. */
export const fileAddress = ({ link, id }: Pick<FileJson, "link" | "id">): string =>
  link || (id ? `/api/filemanager/${id}` : "");

/** Makes an address on this server absolute. */
const absolute = (address: string) => (address.startsWith("/") ? serverUrl(address) : address);

/** The absolute address of a file, for pictures and new tabs. */
export const fileUrl = (file: Pick<FileJson, "link" | "id">): string => absolute(fileAddress(file));
