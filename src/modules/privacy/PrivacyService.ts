import { TermsService as calls } from "#schema/privacy/privacy_calls.js";
import type {
  AcceptRequestJson,
  GetCurrentResponseJson,
  GetTermResponseJson,
  RevokeRequestJson,
  TermJson,
} from "#schema/privacy/privacy_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { OnceKeys } from "@/core/services/once";

/** The legal texts in force, what a person has accepted of them, and his requests about personal data. */
export class PrivacyService extends BaseService<TermJson> {
  override filterModule = "terms";
  /** Idempotency keys: repeating a request after a lost answer makes no second one. */
  private readonly requests = new OnceKeys();

  getCurrent(slug: string): Promise<GetCurrentResponseJson> {
    return this.call(calls.getCurrent, { slug });
  }

  /** The text with all its versions. */
  getTerm(slug: string): Promise<GetTermResponseJson> {
    return this.call(calls.getTerm, { slug });
  }

  accept(acceptance: AcceptRequestJson) {
    return this.call(calls.accept, acceptance);
  }

  revoke(request: RevokeRequestJson) {
    return this.call(calls.revoke, request);
  }

  getAcceptances(subjectId: string, termSlug = "") {
    return this.call(calls.getAcceptances, { subjectId, termSlug });
  }

  notifyPrivacy(requestType: string, description = "") {
    const once = this.requests.of(requestType, description);
    return this.call(calls.notifyPrivacy, { requestType, description }, { once });
  }

  /** Texts that wait for the person's answer; `requiredOnly` leaves out those that he is free to refuse. */
  checkPending(subjectId: string, requiredOnly = false) {
    return this.call(calls.checkPending, { subjectId, requiredOnly });
  }
}

export const privacyService = new PrivacyService();
