/*
 * Compares whom each campaign had to reach with the mailboxes that hold its subject.
 */
import { mailsTo } from "../core/outbox.ts";
import { campaigns, mailOf } from "./mailings.ts";
import { sentence } from "./story.ts";
import { customers, type Customer } from "./town.ts";

export const readers = sentence(
  "A campaign reaches everybody once, but for those who wished to leave",
  (town, compare) => {
    const names = Object.keys(customers) as Customer[];
    for (const [subject, wanted] of campaigns(town)) {
      // A name is repeated for each matching mail, so a second copy shows as a difference.
      const found = names.flatMap((name) =>
        mailsTo(town.store, mailOf(name)).flatMap((mail) => (mail.subject === subject ? name : [])),
      );
      compare(`readers of “${subject}”`, wanted.join(", "), found.join(", "));
    }
  },
);
