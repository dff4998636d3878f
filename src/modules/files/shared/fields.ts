/*
 * Caption for a folder's name, checked against the schema's JSON type.
 */
import type { FolderJson } from "#schema/folder/folder_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const folderFields = {
  [OF]: "folder.Folder",
  name: { caption: "Nome" },
} satisfies Fields<FolderJson>;
