/** Stored files: records like all others, and their contents as files in the data folder. */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { FileManagerService, FileSchema } from "#schema/filemanager/filemanager_pb.js";
import { Content } from "../../core/content.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { path, rule } from "../../core/rules.ts";
import { fileOf, KIND } from "./shared/contents.ts";

function decode(base64: string): Buffer {
  const bytes = Buffer.from(base64, "base64");
  // Node skips what is no base64; a damaged upload must not be kept as if it were whole.
  if (!bytes.length || bytes.toString("base64").replace(/=+$/, "") !== base64.replace(/=+$/, "")) {
    throw invalid("O conteúdo do arquivo não chegou inteiro.", "file.base64Content");
  }
  return bytes;
}

rule(FileManagerService.method.create, ({ file = {}, skipUpload }, context) => {
  const { base64Content = "", ...given } = file;
  const fileName = given.fileName || given.name || "arquivo";
  const known = {
    ...given,
    fileName,
    name: given.name || fileName,
    fileExtension: given.fileExtension || (/\.([^.]+)$/.exec(fileName)?.[1] ?? ""),
    pathTable: given.pathTable || "uploads",
    userName: context.user.name,
    createdAt: new Date().toISOString(),
  };
  const records = context.records(FileSchema);
  if (skipUpload) {
    if (!/^https?:\/\//.test(given.link ?? "")) throw invalid("O endereço do arquivo deve começar com http.", "file.link");
    return { file: records.create(known) };
  }
  const bytes = decode(base64Content);
  const id = newId();
  mkdirSync(join(context.store.folder, "files"), { recursive: true, mode: 0o700 });
  writeFileSync(fileOf(context.store, id), bytes);
  return context.transaction(() => {
    context.store.put(KIND, "", { id, data: { contentType: given.contentType ?? "", fileName } });
    return { file: records.create({ ...known, fileSize: bytes.length, path: id, link: `/api/filemanager/${id}` }, id) };
  });
});

rule(FileManagerService.method.delete, ({ id = "", hard }, context) => {
  const records = context.records(FileSchema);
  records.get(id);
  if (!hard) records.hide(id);
  else {
    records.remove(id);
    context.store.remove(KIND, "", id);
    rmSync(fileOf(context.store, id), { force: true });
  }
  return { id };
});

// Pictures in a page are asked for without a session, so the address itself is the secret: nobody can guess an id.
path(
  "GET",
  "/filemanager/{id}",
  ({ id }, { store }) => {
    const known = store.get(KIND, "", String(id));
    if (!known) throw notFound("Arquivo não encontrado.");
    return new Content(readFileSync(fileOf(store, known.id)), String(known.data.contentType), String(known.data.fileName));
  },
  { public: true },
);
