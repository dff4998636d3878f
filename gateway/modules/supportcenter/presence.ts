/** Which operators are online, whether they are available, and which case each of them looks at. */
import type { OperatorViewingJson } from "#schema/supportcenter/operator/operator_pb.js";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import type { Context } from "../../core/context.ts";
import { guestsLately, presence, publish } from "../../core/realtime.ts";
import { statusOf } from "../teamchat/shared/status.ts";
import { whileRunning } from "../../core/starting.ts";

interface Screen {
  userId: string;
  isAvailable: boolean;
  caseId: string;
}

const screens = whileRunning(new Map<string, Map<string, Screen>>());

/** Whether a console of the user is connected; replaced in tests. */
export const consoles = {
  isOpen: (orgId: string, userId: string): boolean =>
    presence(channelAddress("supportcenter-operator", { org: orgId, user: userId })).length > 0,
};

/** Whether a visitor has a page of the company's sites open, or had one a moment ago; replaced in tests. */
export const visits = {
  isGoingOn: ({ orgId }: Context, visitorId: string): boolean =>
    guestsLately(channelAddress("supportcenter-visitors-presence", { org: orgId })).has(visitorId),
};

const open = (orgId: string): Screen[] =>
  [...(screens.get(orgId)?.values() ?? [])].filter(({ userId }) => consoles.isOpen(orgId, userId));

export const connectedUsers = ({ orgId }: Context): string[] => [...new Set(open(orgId).map(({ userId }) => userId))];

/** Whether the user is available in one of his consoles, and not marked as unavailable in the team chat. */
export const isAvailable = (context: Context, userId: string): boolean =>
  open(context.orgId).some((screen) => screen.userId === userId && screen.isAvailable) &&
  statusOf(context, userId).availability !== "UNAVAILABLE";

export function viewing({ orgId }: Context): OperatorViewingJson[] {
  const pairs = new Map(
    open(orgId)
      .filter(({ caseId }) => caseId)
      .map(({ userId, caseId }) => [`${userId} ${caseId}`, { operatorId: userId, caseId }]),
  );
  return [...pairs.values()];
}

export const availableCount = (context: Context): number =>
  connectedUsers(context).filter((userId) => isAvailable(context, userId)).length;

export function report(context: Context, screenId: string, screen?: Omit<Screen, "userId">): void {
  const { orgId, user } = context;
  const own = screens.get(orgId) ?? new Map<string, Screen>();
  screens.set(orgId, own);
  const key = `${user.id} ${screenId}`;
  if (screen) own.set(key, { ...screen, userId: user.id! });
  else own.delete(key);
  for (const [id, { userId }] of own) if (id !== key && !consoles.isOpen(orgId, userId)) own.delete(id);
  const state = {
    available_operator_count: availableCount(context),
    viewing: viewing(context),
    online_user_ids: connectedUsers(context),
  };
  context.afterwards(() => publish(channelAddress("supportcenter-operators", { org: orgId }), "viewing", state));
}
