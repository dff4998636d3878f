import { FileManagerService as calls } from "#schema/filemanager/filemanager_calls.js";
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import { getBase64 } from "@/core/format/files";
import { BaseService } from "@/core/services/BaseService";

interface StoreOptions {
  /** The area that owns the file, such as "org_logo". */
  pathTable?: string;
  /** Everybody may load it, such as the pictures of a store. */
  isPublic?: boolean;
}

/** The company's stored files. */
export class FileManagerService extends BaseService<FileJson> {
  override calls = calls;
  override entityKey = "file";

  /** Stores a content given as base64 text without the prefix of a data address. */
  async uploadBase64(
    base64Content: string,
    { fileName, contentType, ...owner }: StoreOptions & { fileName?: string; contentType?: string } = {},
  ): Promise<FileJson> {
    const { file = {} } = await this.call(calls.create, { file: { base64Content, fileName, contentType, ...owner } });
    return file;
  }

  async upload(file: File, owner: StoreOptions = {}): Promise<FileJson> {
    return this.uploadBase64(await getBase64(file), { fileName: file.name, contentType: file.type, ...owner });
  }

  /** Makes an outside address a file of the company, without its content. */
  async registerExternalUrl({ url, ...owner }: StoreOptions & { url: string }): Promise<FileJson> {
    const { file = {} } = await this.call(calls.create, { file: { link: url, ...owner }, skipUpload: true });
    return file;
  }
}

/** The address of a stored file; empty for an answer that names none. */
export const fileAddress = ({ link, id }: Pick<FileJson, "link" | "id">): string => link || (id ? `/api/filemanager/${id}` : "");
