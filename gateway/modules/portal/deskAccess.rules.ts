/** Tells the staff what the portal refuses: a holder whom the agreement does not cover on the day of the attendance. */
import { PartnershipService } from "#schema/partnership/partnership_pb.js";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { unlessRefused } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { getEvent } from "../agenda/shared/events.ts";
import { agreements, takenFor } from "../membershipcards/shared/plans.ts";
import { openDebtsOfSale } from "../orders/shared/saleTitles.ts";
import { isPast } from "../titles/shared/debt.ts";
import { accessOf } from "./agreements.ts";

const warnings: Record<string, string> = {
  ready: "",
  offer: "Ainda não contratou este convênio.",
  payment: "A contratação deste convênio ainda não foi paga.",
  card: "Não tem carteirinha válida neste dia.",
};

rule(PartnershipService.method.access, ({ partnershipId, personId = "", agendaEventId }, context) => {
  const agreement = agreements(context).find(({ partnership }) => partnership.id === partnershipId);
  if (!agreement || !personId) return {};
  const event = agendaEventId ? unlessRefused(() => getEvent(context, agendaEventId)) : undefined;
  const day = event?.startTime ? dayOf(event.startTime) : today();
  const { access, cardEnds } = accessOf(context, agreement, personId, day);
  // What was sold on credit counts as paid, also for whoever has stopped paying his instalments.
  const owes = takenFor(context, agreement, personId)
    .flatMap((order) => openDebtsOfSale(context, order))
    .some(({ vencimento }) => vencimento && isPast(vencimento));
  if (access === "ready" && owes) return { warning: "Há parcelas vencidas deste convênio." };
  return {
    warning: cardEnds
      ? `A carteirinha vale só até ${dayText(cardEnds)}.`
      : (warnings[access] ?? "Não está entre os titulares deste convênio."),
  };
});
