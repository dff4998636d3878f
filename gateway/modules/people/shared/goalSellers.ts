/** Whose sales count for a goal. */
import { GoalSchema, type GoalJson, type SalespersonJson } from "#schema/salestarget/salestarget_pb.js";
import { TeamSchema, type TeamJson } from "#schema/sales/team/team_pb.js";
import type { Context } from "../../../core/context.ts";
import { localDay } from "../../../core/zone.ts";

/** The goal's team; for a finished goal, with the members on its last day. */
function teamOf(context: Context, { teamId = "", endDate }: GoalJson): TeamJson | undefined {
  const teams = context.records(TeamSchema);
  const end = endDate ? new Date(localDay(Date.parse(endDate)).end).toISOString() : "";
  const team = teams.find(teamId);
  if (!team || !end || (team.updatedAt ?? "") <= end) return team;
  return (teams.versions(teamId).find(({ at }) => at <= end)?.data as TeamJson | undefined) ?? team;
}

/** Sellers who count: those of the goal, else the team's members, else everybody. A deleted team has none. */
export function sellersOf(context: Context, goal: GoalJson): SalespersonJson[] | undefined {
  const { salespeople = [], teamId = "" } = goal;
  if (salespeople.length) return salespeople;
  if (!teamId) return undefined;
  const { members = [] } = teamOf(context, goal) ?? {};
  return members.map(({ personId, personName }) => ({ salespersonId: personId, salespersonName: personName }));
}

export const isOver = ({ endDate }: GoalJson, now = Date.now()): boolean =>
  Boolean(endDate) && localDay(Date.parse(endDate!)).end < now;

export const stateOf = (goal: GoalJson) =>
  goal.status === "GOAL_STATUS_ACTIVE" && isOver(goal) ? "GOAL_STATUS_FINISHED" : goal.status;

/** Tells whether somebody's sales of today count for a goal. The goals are read when it is first asked. */
export function goalsNow(context: Context): (sellerId: string) => boolean {
  let running: (readonly SalespersonJson[] | undefined)[] | undefined;
  return (sellerId) => {
    running ??= context
      .records(GoalSchema)
      .list({ match: { status: "GOAL_STATUS_ACTIVE" } })
      .filter((goal) => Date.parse(goal.startDate ?? "") <= Date.now() && !isOver(goal))
      .map((goal) => sellersOf(context, goal));
    return running.some((sellers) => !sellers || sellers.some(({ salespersonId }) => salespersonId === sellerId));
  };
}
