/** Folders, which all users share. */
import { FolderSchema } from "#schema/folder/folder_pb.js";
import { openRecords } from "../../core/guards.ts";

openRecords(FolderSchema);
