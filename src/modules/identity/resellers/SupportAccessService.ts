import { SupportAccessService as calls } from "#schema/org/support_access_calls.js";
import type { SupportAccessJson, SupportAccessStatusJson, SupportTargetJson } from "#schema/org/support_access_pb.js";
import { orAsItStands } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { ServiceTransport } from "@/core/services/ServiceTransport";

interface SupportRequest {
  orgId: string;
  /** The client's user who answers; empty under a waiver. */
  targetUserId: string;
  reason: string;
  /** Goes in without an answer; only sent when set. */
  waiver?: true;
}

/** Accesses of support to client companies: asking for one, answering, and the log of all. */
export class SupportAccessService extends ServiceTransport {
  private readonly once = new OnceKeys();

  requestAccess(request: SupportRequest): Promise<{ id?: string; status?: SupportAccessStatusJson }> {
    return this.call(calls.request, request, { once: this.once.of("request", JSON.stringify(request)) });
  }

  requestStatus(id: string, orgId: string): Promise<{ status?: SupportAccessStatusJson }> {
    return this.call(calls.getStatus, { id, orgId });
  }

  /** Accesses into the current company, and of its own people into others; newest first. */
  async listAccesses(orgId?: string): Promise<SupportAccessJson[]> {
    return (await this.call(calls.listAccesses, { orgId })).accesses ?? [];
  }

  /** The client's users who can be asked, those with most rights first. */
  async listTargets(orgId: string): Promise<SupportTargetJson[]> {
    return (await this.call(calls.listTargets, { orgId })).targets ?? [];
  }

  /** Asked again when the answer was lost: the access is open by then, and no second click may meet the button that ends it. */
  answer(id: string, granted: boolean) {
    const once = this.once.of("answer", id, String(granted));
    const send = () => this.call(calls.answer, { id, granted }, { once });
    return orAsItStands(send, send);
  }

  end(id: string) {
    return this.call(calls.end, { id });
  }
}
