import { UserService as calls } from "#schema/user/user_calls.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { BaseService, type GridColumn, type ListParams, type ServiceOptions } from "@/core/services/BaseService";
import { userStatusBadgeHtml } from "../userStatus";

export interface OrgUserRow {
  id: string | null;
  createdAt: string | null;
  status: string | null;
  name: string | null;
  email: string | null;
  confirmationCode: string | null;
  tempPassword: string | null;
  dateTimeConfirmed: string | null;
  lastAccess: string | null;
  /** When the user came into the company. */
  joinTime?: string;
}

const toRow = (model: OrgUserRow, { id, name, email, lastAccess, org }: UserJson): OrgUserRow => ({
  ...model,
  id: id ?? null,
  name: name ?? null,
  email: email ?? null,
  lastAccess: lastAccess ?? null,
  status: org?.status ?? null,
  joinTime: org?.joinTime,
});

/** The users of one company, as its reseller and the maker see them. */
export class OrgUserService extends BaseService<OrgUserRow> {
  /** The company whose users the list shows. */
  orgId = "";
  model: OrgUserRow;
  override findGridColumns: GridColumn[] = [
    {
      name: "status",
      sortBy: "org.status",
      caption: "Status",
      width: 130,
      cellTemplate: (_cell, { data }) => (data.status ? userStatusBadgeHtml(data.status) : ""),
    },
    { name: "name", caption: "Nome usuário", width: "*" },
    { name: "email", caption: "E-mail", width: "*" },
    { name: "joinTime", sortBy: "org.joinTime", caption: "Criado em", type: "datetime", width: 175 },
    { name: "lastAccess", caption: "Último acesso", type: "datetime", width: 175 },
    { name: "detalhes", caption: "", width: 110, cellTemplate: "custom-column-detalhes", allowSorting: false },
  ];

  constructor(options?: ServiceOptions) {
    super(options);
    this.model = this.getModel();
  }

  override getModel(): OrgUserRow {
    return {
      id: null,
      createdAt: null,
      status: null,
      name: null,
      email: null,
      confirmationCode: null,
      tempPassword: null,
      dateTimeConfirmed: null,
      lastAccess: null,
    };
  }

  override async crudList(params: ListParams = {}): Promise<OrgUserRow[]> {
    const { userList = [] } = await this.call(calls.listUser, {
      ...this.buildListRequest(params),
      orgsIdentification: [this.orgId],
    });
    return userList.map((user) => toRow(this.getModel(), user));
  }

  /** Lets a user try again after too many wrong passwords; false when nothing held him up. */
  async desbloquearLogin(userId: string, orgId: string): Promise<boolean> {
    return (await this.call(calls.unlockLogin, { id: userId, orgId })).wasLocked === true;
  }
}
