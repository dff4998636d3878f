/*
 * Loads and edits user groups through the generated calls, on top of BaseCrudService. It adds what
 * is particular to groups: the blank group, the gaps to fill in a loaded one, and the unpacking of
 * replies. Members can also be added and removed one at a time, by calls of their own that leave
 * the record held here untouched.
 */
import { UserGroupService as calls } from "#schema/user_group/user_group_calls.js";
import type { PermissionJson, UserGroupJson } from "#schema/user_group/user_group_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { ListParams } from "@/core/services/BaseService";

/** Groups of users who share permissions and access hours. */
export class GroupService extends BaseCrudService<UserGroupJson> {
  constructor() {
    super({
      calls,
      entityKey: "UserGroup",
      filterModule: "user_group",
      findGridColumns: [
        { name: "name", caption: "Grupo", width: 240 },
        { name: "description", caption: "Descrição", width: "*" },
        {
          name: "users",
          caption: "Usuários",
          width: 100,
          type: "number",
          allowSorting: false,
          // Counts the members that came with the group; a group without the field shows 0.
          calculateCellValue: (group) => group.users?.length ?? 0,
        },
      ],
      findFilters: [{ name: "main", label: "Buscar grupo", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): UserGroupJson {
    return {
      name: "",
      description: "",
      administrator: false,
      permissions: {},
      accessSchedule: { enabled: false, ranges: [] },
      users: [],
    };
  }

  /**
   * Protobuf JSON may leave out empty fields, so a loaded group can lack these. The gaps are
   * filled in the object passed in. The group's own schedule is spread last and wins: `{ enabled:
   * true }` becomes `{ enabled: true, ranges: [] }`.
   */
  override setModel(group: UserGroupJson): void {
    group.permissions ??= {};
    group.users ??= [];
    group.accessSchedule = { enabled: false, ranges: [], ...group.accessSchedule };
  }

  /** A user is in one group only: the copy would take the members away from the group that it was made of. */
  override cloneRecord(): void {
    // Must come first: the line below empties the members of whatever `record` holds by then.
    super.cloneRecord();
    this.record.users = [];
  }

  override async crudList(params: ListParams = {}): Promise<UserGroupJson[]> {
    return (await this.call(calls.list, this.buildListRequest(params))).userGroupList ?? [];
  }

  /** Everything that can be granted to a group. */
  async listPermissions(): Promise<PermissionJson[]> {
    return (await this.call(calls.listPermissions, {})).permissions ?? [];
  }

  addUser(groupId: string, userId: string) {
    return this.call(calls.addUser, { groupId, userId });
  }

  removeUser(groupId: string, userId: string) {
    return this.call(calls.removeUser, { groupId, userId });
  }
}
