import type { ListCaseResponseJson } from "#schema/supportcenter/case/case_pb.js";
import { findVisitor } from "../modules/supportcenter/contacts.ts";
import { customerCases, customerMessages } from "../modules/supportcenter/shared/customerView.ts";
import { sentence } from "./story.ts";
import { lines, lineOf, talks } from "./talk.ts";

export const words = sentence(
  "Each message reaches whom it is meant for once, where he has written, and nobody else",
  (town, compare) => {
    for (const [customer, talk] of talks(town)) {
      const context = lineOf(town);
      const contacts = Object.values(lines).flatMap(
        ({ type, addressOf }) => findVisitor(context, type, addressOf(customer))?.id ?? [],
      );
      const read = [...new Set(contacts)].flatMap((visitorId) =>
        customerCases(context, { visitorId }).flatMap(({ id = "" }) =>
          customerMessages(context, { visitorId }, id).messages.map(
            ({ channel, content }) => `${channel === "CHANNEL_EMAIL" ? "mail" : "zap"}: ${content}`,
          ),
        ),
      );
      compare(`words of ${customer}`, talk.words.toSorted().join("; "), read.toSorted().join("; "));
    }
  },
);

export const waiting = sentence(
  "Who waits for an answer stands in the queue, and nobody else",
  async (town, compare) => {
    if (!talks(town).size) return;
    const { caseList = [] } = await town.call<ListCaseResponseJson>("Ana", "POST", "/supportcenter/cases/list", {
      queue: "all",
      filter: { limit: 100 },
    });
    const shown = caseList.flatMap(({ waitingSince, visitorName = "" }) => (waitingSince ? visitorName : []));
    const wanted = [...talks(town)].flatMap(([customer, { waits }]) => (waits ? customer : []));
    compare("who waits", wanted.toSorted().join(", "), [...new Set(shown)].toSorted().join(", "));
  },
);
