/** Keeps teams with goals from being deleted. */
import { GoalSchema } from "#schema/salestarget/salestarget_pb.js";
import { TeamSchema } from "#schema/sales/team/team_pb.js";
import { livesOn } from "../../core/uses.ts";

livesOn({ of: TeamSchema, by: GoalSchema, at: "teamId", words: ["a meta", "metas"] });
