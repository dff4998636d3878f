/** Files of sales documents. */
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import type { PedidoFileJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { pick } from "../../../core/pick.ts";
import { addOwnerFiles, type Owner } from "../../files/shared/ownerFiles.ts";

export const ownerOf = (id: string): Owner => ({ resource: "pedidos", id, pathTable: "pedido" });

export const entryOf = (file: FileJson): PedidoFileJson =>
  pick(file, [
    "id",
    "name",
    "fileName",
    "fileExtension",
    "contentType",
    "fileSize",
    "path",
    "pathTable",
    "link",
    "createdAt",
    "userName",
  ]);

/** Adds files to a document. An uploaded file may name its folder in `path`; its address is set by the file store. */
export function withUploads(
  context: Context,
  order: PedidoJson,
  files: readonly FileJson[],
  skipUpload = false,
): PedidoJson {
  const placed = files.map((file) => ({ ...file, pathTable: file.pathTable || (skipUpload ? "" : file.path) }));
  return {
    ...order,
    files: [...(order.files ?? []), ...addOwnerFiles(context, ownerOf(order.id!), placed, skipUpload).map(entryOf)],
  };
}
