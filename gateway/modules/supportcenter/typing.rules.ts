import { CaseService } from "#schema/supportcenter/case/case_pb.js";
import { rule } from "../../core/rules.ts";
import { tellVisitor } from "./calls/calls.ts";
import { getCase } from "./cases.ts";
import { tellTeam } from "./events.ts";

/** Sends the typing indicator to the customer. Consoles get it too, and ignore it. */
rule(CaseService.method.sendTyping, ({ caseId }, context) => {
  const item = getCase(context, caseId);
  const { id, name } = context.user;
  tellTeam(context, "typing", { case_id: item.id, operator_id: id, operator_name: name, state: "typing" });
  if (item.channelOrigin === "CHANNEL_WEB") tellVisitor(context, item.visitorId!, "typing", { name });
  return {};
});
