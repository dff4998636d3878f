import { dayOf } from "../../src/core/money/days.ts";
import { mailsTo } from "../core/outbox.ts";
import { MAIL, rents } from "./rents.ts";
import { sentence } from "./story.ts";

export const reminders = sentence("Who has not paid in time is reminded once, and nobody else", (town, compare) => {
  const late = rents(town).filter(({ due, paidOn = dayOf(new Date()) }) => due < paidOn);
  compare("reminders to the tenant", String(late.length), String(mailsTo(town.store, MAIL).length));
});
