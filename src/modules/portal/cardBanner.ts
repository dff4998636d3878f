/** What the page of the membership card says first. */
import { dayOf, dayText, today } from "@/core/money/days";
import { daysBetween, type Day } from "@/core/money/dueDates";
import { countText } from "@/core/format/numbers";
import type { PortalContract } from "./records";

interface CardBanner {
  kind: "danger" | "pending" | "warning" | "ok";
  icon: string;
  title: string;
  text: string;
}

/** So many days before its end a card counts as about to end. */
const CLOSE = 30;

interface Validity {
  kind: "danger" | "warning" | "ok";
  label: string;
}

export function validityOf(validade: Date | null, now: Day = today()): Validity {
  if (!validade) return { kind: "ok", label: "" };
  const days = daysBetween(now, dayOf(validade));
  if (days < 0) return { kind: "danger", label: `Há ${countText(-days, "dia", "dias")}` };
  if (days > CLOSE) return { kind: "ok", label: "" };
  return { kind: "warning", label: days === 0 ? "Vence hoje" : days === 1 ? "Vence amanhã" : `Vence em ${days} dias` };
}

type Card = Pick<
  PortalContract,
  "situacao" | "prazoPagamento" | "renovacaoId" | "validade" | "podeRenovar" | "renovacaoDisponivelEm"
> & { divida?: number };

export const isUnpaid = ({ situacao, divida = 0 }: Pick<Card, "situacao" | "divida">): boolean =>
  situacao === "PENDENTE" && divida > 0;

const date = (value: Date) => dayText(dayOf(value));

/** The first rule that holds. */
export function cardBanner(card: Card, areaLabel: string, now: Day = today()): CardBanner {
  const { situacao, prazoPagamento, renovacaoId, validade, podeRenovar, renovacaoDisponivelEm } = card;
  if (situacao === "CANCELADO")
    return {
      kind: "danger",
      icon: "ri-close-circle-line",
      title: "Cancelado",
      text: "Entre em contato com o atendimento para mais informações.",
    };
  if (isUnpaid(card)) {
    return {
      kind: "pending",
      icon: "ri-time-line",
      title: "Aguardando pagamento",
      text: prazoPagamento
        ? `Realize o pagamento até ${date(prazoPagamento)} para liberar o uso.`
        : "Realize o pagamento para liberar o uso.",
    };
  }
  if (renovacaoId)
    return {
      kind: "pending",
      icon: "ri-refresh-line",
      title: "Renovação já gerada",
      text: "O próximo período está aguardando pagamento.",
    };
  const validity = validityOf(validade, now);
  if (validity.kind === "danger")
    return {
      kind: "danger",
      icon: "ri-error-warning-line",
      title: `Validade vencida (${validity.label.toLowerCase()})`,
      text: "Renove agora para voltar a usar o convênio.",
    };
  if (validity.kind === "warning" && podeRenovar)
    return {
      kind: "warning",
      icon: "ri-alarm-line",
      title: validity.label,
      text: "Renove agora para não perder o acesso ao convênio.",
    };
  return {
    kind: "ok",
    icon: "ri-checkbox-circle-line",
    title: validade ? `Válido até ${date(validade)}` : `${areaLabel} em dia`,
    text: renovacaoDisponivelEm
      ? `A renovação fica disponível a partir de ${date(renovacaoDisponivelEm)}.`
      : "Tudo certo por aqui. Você será avisado quando estiver perto de vencer.",
  };
}

/** Of several cycles the one that is good the longest, else the newest that was not cancelled. */
export function currentCard<Item extends Card>(cards: readonly Item[], now: Day = today()): Item | undefined {
  const good = cards.filter(
    (card) => card.situacao !== "CANCELADO" && !isUnpaid(card) && card.validade && dayOf(card.validade) >= now,
  );
  return (
    good.toSorted((a, b) => Number(b.validade) - Number(a.validade))[0] ??
    cards.find(({ situacao }) => situacao !== "CANCELADO") ??
    cards[0]
  );
}
