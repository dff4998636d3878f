/** Tells the staff what the portal refuses: a holder whom the agreement does not cover on the day of the attendance. */
import { PartnershipService } from "#schema/partnership/partnership_pb.js";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { CARD, isPaid } from "../../../src/modules/membershipcards/shared/cards.ts";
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

/** So long the bank may take to tell of a boleto that was paid on its day. */
const DAYS_TO_TELL = 3;
const isLate = (due = ""): boolean => Boolean(due) && isPast(startOf(addDays(dayOf(due), DAYS_TO_TELL)));

rule(PartnershipService.method.access, ({ partnershipId, personId = "", agendaEventId }, context) => {
  const agreement = agreements(context).find(({ partnership }) => partnership.id === partnershipId);
  if (!agreement || !personId) return {};
  const event = agendaEventId ? unlessRefused(() => getEvent(context, agendaEventId)) : undefined;
  const day = event?.startTime ? dayOf(event.startTime) : today();
  const { access, cardEnds, unpaid } = accessOf(context, agreement, personId, day);
  const taken = takenFor(context, agreement, personId);
  // A month of a contract that goes on is open, and not the contract itself.
  const openMonth = unpaid?.tipo !== CARD && taken.some(isPaid) ? unpaid : undefined;
  if (access === "ready" || openMonth) {
    // What was sold on credit counts as paid, also for whoever has stopped paying his instalments.
    const debts = taken.flatMap((order) => openDebtsOfSale(context, order)).map(({ vencimento }) => vencimento);
    const owes = [openMonth?.contract?.dueDate, ...debts].some(isLate);
    return { warning: owes ? "Há parcelas vencidas deste convênio." : "" };
  }
  return {
    warning: cardEnds
      ? `A carteirinha vale só até ${dayText(cardEnds)}.`
      : (warnings[access] ?? "Não está entre os titulares deste convênio."),
  };
});
