/** Generic calls for the files of a record. Modules with more than a list of files have their own. */
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import type { Context } from "../../core/context.ts";
import { forbidden } from "../../core/errors.ts";
import { once } from "../../core/once.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { path } from "../../core/rules.ts";
import {
  demandOpenFiles,
  filesOf,
  findOwner,
  mayUse,
  removeOwnerFiles,
  uploadOwnerFiles,
} from "./shared/ownerFiles.ts";

function open(context: Context, body: JsonObject) {
  const [resource, id] = [[body.area, body.resource].filter(Boolean).join("/"), String(body.id)];
  const { register } = findOwner(context, resource, id);
  if (!mayUse(context, resource, id, "altera")) throw forbidden();
  demandOpenFiles(context, { resource, id });
  // The file manager uses the register's module key, such as "person", as the origin.
  return { resource, id, pathTable: register.names[1] };
}

const answer = (context: Context, id: string): JsonObject => ({
  record: { id, files: filesOf(context, id) as JsonObject[] },
});

// Routes for all registers; the path of some has two parts, such as "crm/deals".
for (const address of ["/{resource}/{id}", "/{area}/{resource}/{id}"]) {
  path("POST", `${address}/files`, (body, context) => {
    const run = async () => {
      const owner = open(context, body);
      await uploadOwnerFiles(context, owner, (body.files ?? []) as FileJson[], body.skipUpload === true);
      return answer(context, owner.id);
    };
    if (!context.caller.requestId) return run();
    return once(context, { content: [address, body], run, mayWait: true, finish: (files) => files });
  });

  path("POST", `${address}/files/remove`, (body, context) => {
    const owner = open(context, body);
    removeOwnerFiles(context, owner, { fileIds: body.fileIds as string[], paths: body.paths as string[] });
    return answer(context, owner.id);
  });
}
