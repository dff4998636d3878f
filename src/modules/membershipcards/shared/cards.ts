/** Membership cards: each cycle of a card is a sales document of its own. For client and gateway. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoFileJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, today } from "../../../core/money/days.ts";
import { addDays, type Day } from "../../../core/money/dueDates.ts";
import { toCents } from "../../../core/money/money.ts";
import { nextCycleDay } from "../../orders/shared/recurrence.ts";

export const CARD = "TIPO_CONTRACTSALES";

/** Where the holders' photos lie among the files. */
export const PHOTO_FOLDER = "carteirinhas";

/** So many days before its end a card can be renewed. */
export const RENEWAL_DAYS = 30;

/** A card lasts a year, unless it says otherwise. */
export const cycleOf = ({
  recurrenceType,
  recurrenceIncrement,
}: ContractJson): Required<Pick<ContractJson, "recurrenceType" | "recurrenceIncrement">> => ({
  recurrenceType: recurrenceType && recurrenceType !== "RECURRENCE_UNSPECIFIED" ? recurrenceType : "YEARLY",
  recurrenceIncrement: recurrenceIncrement || 1,
});

interface CardPeriod {
  begin: Day;
  /** The last day on which the card is valid. */
  end: Day;
}

/** A period that has begun and would be over, or due for renewal, at once: nobody pays for days that have passed. */
export const isSpent = ({ begin, end }: CardPeriod, now = today()): boolean =>
  begin < now && addDays(end, -RENEWAL_DAYS) <= now;

/** A cycle goes on where the last one ended; one that would be spent by now begins today. */
export function nextPeriod(contract: ContractJson, lastDue?: string | null, now = today()): CardPeriod {
  const after = (begin: Day) => ({ begin, end: nextCycleDay(cycleOf(contract), begin) });
  const following = lastDue ? after(dayOf(lastDue)) : undefined;
  return following && !isSpent(following, now) ? following : after(now);
}

/** True also for a card that costs nothing. */
export const isPaid = ({ situacao, divida }: PedidoJson): boolean =>
  situacao === "FECHADO" || (situacao === "PENDENTE" && toCents(divida) <= 0);

export const isValid = (card: PedidoJson, now = today()): boolean =>
  isPaid(card) && Boolean(card.contract?.recurrenceDueDate) && dayOf(card.contract!.recurrenceDueDate!) >= now;

export const photoOf = ({ files = [] }: PedidoJson): PedidoFileJson | undefined =>
  files.filter(({ pathTable }) => pathTable === PHOTO_FOLDER).at(-1);

export interface CardFacts {
  /** The last day on which it is good. */
  validade: Day | "";
  prazoPagamento: Day | "";
  renovacaoId: string;
  renovacaoDisponivelEm: Day | "";
  podeRenovar: boolean;
}

export function cardFacts(card: PedidoJson, now = today()): CardFacts {
  const { recurrenceDueDate, dueDate, recurrenceCreatedId = "" } = card.contract ?? {};
  const validade = recurrenceDueDate ? dayOf(recurrenceDueDate) : "";
  const opens = validade && addDays(validade, -RENEWAL_DAYS);
  return {
    validade,
    prazoPagamento: dueDate ? dayOf(dueDate) : "",
    renovacaoId: recurrenceCreatedId,
    renovacaoDisponivelEm: opens,
    podeRenovar: Boolean(opens) && isPaid(card) && !recurrenceCreatedId && now >= opens,
  };
}
