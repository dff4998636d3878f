/** An answer that does not reach its customer is none: he waits again, also where the conversation was ended right after it. */
import { addLine, casesOf, getCase } from "./cases.ts";
import { handOver } from "./assistant.ts";
import { followFailures } from "./events.ts";
import { tellAbsent } from "./inbound.ts";
import { wake } from "./merging.ts";

followFailures((context, { caseId, authorName, channelMetadata = {} }) => {
  const item = getCase(context, caseId);
  if (channelMetadata.automatic === "true" || item.spam || !wake(context, item.id!)) return;
  const line = `A resposta de ${authorName || "Sistema"} não chegou ao cliente. ${channelMetadata.delivery_detail ?? ""}`;
  const waiting = addLine(context, casesOf(context).get(item.id!), line.trim());
  if (waiting.botActive) handOver(context, waiting, "A resposta não chegou ao cliente.");
  else tellAbsent(context, waiting);
});
