import type { ListInboxResponseJson } from "#schema/notification/notification_pb.js";
import { quotes } from "./quotes.ts";
import { sentence } from "./story.ts";

export const acceptedQuotes = sentence("A seller hears once of each quote that was accepted", async (town, compare) => {
  for (const seller of ["Bruna", "Lia"] as const) {
    const own = quotes(town).filter((quote) => quote.seller === seller);
    if (!own.length) continue;
    const { notifications = [] } = await town.call<ListInboxResponseJson>(seller, "POST", "/notifications/inbox", {
      pageSize: 100,
    });
    for (const { number, isAccepted } of own) {
      const heard = notifications.filter(({ title }) => title?.startsWith(`Orçamento Nº ${number}: o cliente aprovou`));
      compare(`notices to ${seller} of quote ${number}`, isAccepted ? "1" : "0", String(heard.length));
    }
  }
});
