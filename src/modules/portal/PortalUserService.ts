import { PortalUsageService as usageCalls } from "#schema/portal/usage_calls.js";
import { PortalUserService as calls } from "#schema/portal/users_calls.js";
import type { PortalUserJson } from "#schema/portal/users_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { OnceKey, OnceKeys } from "@/core/services/once";
import { portalUserFields } from "./shared/fields";

export class PortalUserService extends BaseCrudService<PortalUserJson> {
  private readonly batch = new OnceKey();
  private readonly once = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "portalUser",
      filterModule: "portal-users",
      fields: portalUserFields,
      findGridColumns: gridColumns(portalUserFields, {
        name: { width: "*" },
        email: { width: 260 },
        cpfCnpj: { width: 160 },
        status: { width: 170, cellTemplate: "custom-column-status" },
        lastAccessAt: { width: 160 },
      }),
      findFilters: [{ name: "main", label: "Buscar cliente", type: "textbox" }],
    });
    this.setRecord();
  }

  listCandidates = (search = "") => this.call(calls.listCandidates, { search });
  /** Each access takes a moment. */
  createUsersInBatch = (personIds: string[], sendInvites: boolean) =>
    this.call(calls.createBatch, { personIds, sendInvites }, { once: this.batch, timeout: 120_000 });
  blockUser = ({ id }: PortalUserJson, blocked: boolean) => this.call(calls.block, { id, blocked });
  getUsage = (from: string, to: string) => this.call(usageCalls.getUsage, { from, to });
  invite = ({ id }: PortalUserJson) => this.call(calls.invite, { id }, { once: this.once.ofMessage("invite", id) });
  approve = ({ id }: PortalUserJson) => this.call(calls.approve, { id });
  generatePassword = async ({ id }: PortalUserJson) => (await this.call(calls.generatePassword, { id })).password ?? "";
}
