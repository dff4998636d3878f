import { ApprovalService as calls } from "#schema/approval/approval_calls.js";
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import { BaseService, type CallOptions } from "@/core/services/BaseService";

interface RecordApprovals {
  pending?: ApprovalJson;
  granted?: ApprovalJson;
  refused?: ApprovalJson;
}

/** Requests for the consent of a user with more authority. */
export class ApprovalService extends BaseService<ApprovalJson> {
  override calls = calls;
  override entityKey = "approval";
  /** Missing: the company of the page. */
  private readonly orgId?: string;

  constructor(orgId?: string) {
    super();
    this.orgId = orgId;
  }

  override getGrpcOption(options: CallOptions = {}) {
    return super.getGrpcOption(this.orgId ? { ...options, HEADERS: { org: this.orgId } } : options);
  }

  async solicitar(
    approval: Pick<ApprovalJson, "type" | "text" | "recordId" | "recordLabel" | "scope">,
  ): Promise<ApprovalJson> {
    return (await this.call(calls.create, { approval })).approval!;
  }

  async buscar(id: string): Promise<ApprovalJson> {
    return (await this.call(calls.get, { id })).approval!;
  }

  /** Grants or refuses a request. */
  async decidir(id: string, aprovado: boolean, nota = ""): Promise<ApprovalJson> {
    return (await this.call(calls.decide, { id, approved: aprovado, note: nota })).approval!;
  }

  /** Names of those who may decide requests of a type. */
  async quemLibera(type: string): Promise<string[]> {
    return (await this.call(calls.listApprovers, { type })).names ?? [];
  }

  /** The pending, the last granted and the last refused request of one record. */
  async listarPorRegistro(type: string, recordId: string): Promise<RecordApprovals> {
    const { approvalList = [] } = await this.call(calls.list, { type, recordId });
    const last = (status: ApprovalJson["status"]) => approvalList.find((approval) => approval.status === status);
    return { pending: last("STATUS_PENDING"), granted: last("STATUS_GRANTED"), refused: last("STATUS_REFUSED") };
  }
}
