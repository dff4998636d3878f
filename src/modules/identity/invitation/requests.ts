import { InvitationService } from "#schema/org/invitation_calls.js";
import type { GetInvitationResponseJson, InvitationAcceptResponseJson } from "#schema/org/invitation_pb.js";
import { ServiceTransport } from "@/core/services/ServiceTransport";

const requests = new Map<string, Promise<unknown>>();

/** Each request goes out once while the page lives; one that failed may be tried again. */
export function once<Answer>(key: string, send: () => Promise<Answer>): Promise<Answer> {
  const known = requests.get(key) as Promise<Answer> | undefined;
  if (known) return known;
  const request = send();
  requests.set(key, request);
  request.catch(() => requests.delete(key));
  return request;
}

/** The token of an e-mailed link, and the company that invites. */
export interface InvitationLink {
  inviteId: string;
  orgId: string;
}

export const loadInvitation = (link: InvitationLink): Promise<GetInvitationResponseJson> =>
  once(`get ${link.inviteId}`, () => new ServiceTransport().call(InvitationService.getInvitation, link));

export function answerInvitation(link: InvitationLink, isAccepted: boolean): Promise<InvitationAcceptResponseJson> {
  const call = isAccepted ? InvitationService.accept : InvitationService.reject;
  return once(`answer ${link.inviteId}`, () => new ServiceTransport().call(call, link));
}
