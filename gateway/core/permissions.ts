/** The list of permissions: plain data, one `<name>.permissions.ts` for each area. */
import type { PermissionJson } from "#schema/user_group/user_group_pb.js";
import { collect } from "./collect.ts";

export interface Resource {
  name: string;
  description?: string;
  /** Captions by action; missing: list, create, update and delete. */
  actions?: Record<string, string>;
  /** Actions in addition to those four. */
  further?: Record<string, string>;
}

export interface PermissionModule {
  /** Heading in the group's form; files of the same name stand together there. */
  name: string;
  /** Resources by the prefix of their permission keys, such as "cadastros.tag". */
  resources: Record<string, Resource>;
}

const register = { consulta: "Consultar", cria: "Incluir", altera: "Alterar", exclui: "Excluir" };

const files = (await collect("permissions")) as { default: PermissionModule }[];

/** Every permission, none of them granted. */
export const permissionCatalog: PermissionJson[] = files.flatMap((file) =>
  Object.entries(file.default.resources).flatMap(
    ([prefix, { name: resource, description, actions = register, further }]) =>
      Object.entries({ ...actions, ...further }).map(([action, name]) => ({
        code: `${prefix}.${action}`,
        name,
        description,
        groupName: file.default.name,
        resource,
      })),
  ),
);
