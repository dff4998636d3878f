import { UserSchema } from "#schema/user/user_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { listedUsers, seenBy } from "./shared/members.ts";

const status = (value: string, label: string) => ({ value, label });

const catalog: Catalog = {
  module: "user",
  record: UserSchema,
  permission: "sistema.usuario.consulta",
  fields: [
    { fieldName: "name", label: "Nome", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "email", label: "E-mail", fieldType: "STRING", operator: "CONTAINS" },
    {
      fieldName: "org.status",
      label: "Situação",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      pin: true,
      values: [
        status("USER_STATUS_ACTIVE", "Ativo"),
        status("USER_STATUS_PENDING", "Convite pendente"),
        status("USER_STATUS_INACTIVE", "Inativo"),
        status("USER_STATUS_BLOCKED", "Bloqueado"),
      ],
    },
    {
      fieldName: "org.groupId",
      label: "Grupo",
      fieldType: "LOOKUP",
      lookupComponent: "Group",
      lookupFieldName: "name",
      pin: true,
    },
    { fieldName: "lastAccess", label: "Último acesso", fieldType: "DATE_TIME" },
  ],
  list(context) {
    context.demand("sistema.usuario.consulta");
    return listedUsers(context).map((user) => seenBy(context, user));
  },
};
export default catalog;
