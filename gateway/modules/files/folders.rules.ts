/** Folders sort the records of all; nobody owns one. */
import { FolderSchema } from "#schema/folder/folder_pb.js";
import { openRecords } from "../../core/guards.ts";

openRecords(FolderSchema);
