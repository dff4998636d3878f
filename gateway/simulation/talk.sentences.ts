import type { ListCaseResponseJson } from "#schema/supportcenter/case/case_pb.js";
import { findVisitor } from "../modules/supportcenter/contacts.ts";
import { customerCases, customerMessages } from "../modules/supportcenter/shared/customerView.ts";
import { sentence } from "./story.ts";
import { lines, lineOf, onDuty, talks } from "./talk.ts";
import type { Colleague } from "./town.ts";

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

export const served = sentence(
  "Who waits for an answer stands with somebody on duty, or in the queue",
  async (town, compare) => {
    if (!talks(town).size) return;
    const waitingIn = async (who: Colleague, queue: string) => {
      const list = { queue, filter: { limit: 100 } };
      const { caseList = [] } = await town.call<ListCaseResponseJson>(who, "POST", "/supportcenter/cases/list", list);
      return caseList.filter(({ waitingSince }) => waitingSince);
    };
    const seen = new Set<string>();
    for (const who of onDuty(town))
      for (const queue of ["inbox", "mine"]) for (const { id } of await waitingIn(who, queue)) seen.add(id!);
    const lost = (await waitingIn("Ana", "all")).filter(({ id }) => !seen.has(id!));
    compare("waits with nobody", "", lost.map(({ visitorName }) => visitorName).join(", "));
  },
);
