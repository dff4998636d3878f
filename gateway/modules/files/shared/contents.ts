/** The contents of stored files: plain files in the data folder. */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { FileSchema } from "#schema/filemanager/filemanager_pb.js";
import type { Context } from "../../../core/context.ts";
import type { Store } from "../../../core/store.ts";

/** What the address of a content needs to know; it asks for no company. */
export const KIND = "filemanager.Content";

export const fileOf = (store: Store, id: string) => join(store.folder, "files", id);

/** Removes what a company has stored; its records of the files go elsewhere. */
export function dropContents({ store }: Context, orgId: string): void {
  const files = [false, true].flatMap((deleted) => store.list(FileSchema.typeName, orgId, { deleted }));
  for (const { id } of files) {
    store.remove(KIND, "", id);
    rmSync(fileOf(store, id), { force: true });
  }
}
