/**
 * Cash that was typed as Pix or card lacks in no drawer, and in no closing either: who counts the till takes both as the system says them. Where
 * somebody reads the bank's statement, it is missed there. Elsewhere only whoever looks at the bank's application and the card machine can see it, so
 * the word of the week asks now and then to hold one ordinary evening against them.
 */
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { sum, toCents } from "../../../src/core/money/money.ts";
import { isCard, passedOnTypes } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { WORTH_A_LOOK } from "../../core/dayNotices.ts";
import { between } from "../../core/filter.ts";
import { isUntold } from "../../core/notifications.ts";
import { ASKED_FOR_DAYS, joinWeek, questionsAbout } from "../../core/weekWord.ts";
import { titles } from "../titles/shared/titles.ts";
import { closings } from "./shared/drawer.ts";
import { lines } from "./shared/statementLines.ts";

const permission = "financeiro.fechamento_caixa.aceita";
const ASKED = "gateway.UnreadPayments";
const DAYS = 28;

/** What came otherwise than in cash: of cards nothing, where somebody enters what their companies have paid. */
function sentIn({ apuracoes = [] }: FechamentoCaixaJson, areCardsRead: boolean): [what: string, amount: number][] {
  const total = (isMeant: (modality?: string) => boolean) =>
    sum(apuracoes.flatMap(({ modalidade, apurado }) => (isMeant(modalidade) ? Number(apurado) : [])));
  const cards = areCardsRead ? 0 : total(isCard);
  const kinds: [string, number][] = [
    ["Pix", total((modality) => modality === "PIX")],
    ["cartões", cards],
  ];
  return kinds.filter(([, amount]) => amount > 0);
}

/** Whether somebody has received money in this turn who doesn't read the word of the week himself. */
const isByStaff = (context: Context, { turnoId }: FechamentoCaixaJson): boolean =>
  Array.from(context.records(MovimentoCaixaSchema).parts(["userId"], { match: { turnoId } })).some(({ userId }) =>
    isUntold(context, permission, userId),
  );

function questionOf(context: Context, from: string, until: string): string {
  const lately = startOf(addDays(today(), -ASKED_FOR_DAYS));
  const since = (fieldName: string) => [{ fieldName, operator: "GTE", value: lately }] as const;
  if (lines(context).exists({ conditions: [...since("data")] })) return "";
  const areCardsRead = titles(context).exists({
    match: { tipo: "rec", tipoPagamento: passedOnTypes, situacao: "QUITADO" },
    conditions: [...since("ultimoPagamentoEm")],
  });
  const evenings = closings(context)
    .list({ match: { situacao: ["PENDENTE", "ACEITO"] }, conditions: between("dataHoraFinal", from, until) })
    .map((closing) => ({ closing, sent: sentIn(closing, areCardsRead) }))
    .map((one) => ({ ...one, total: sum(one.sent.map(([, amount]) => amount)) }))
    .filter(({ closing, total }) => toCents(total) >= WORTH_A_LOOK && isByStaff(context, closing))
    .toSorted((one, other) => one.total - other.total);
  // The busiest one has too many payments to look through.
  const evening = evenings[Math.floor((evenings.length - 1) / 2)];
  if (!evening) return "";
  const { numero, dataHoraInicial = "", dataHoraFinal = "" } = evening.closing;
  const days = [...new Set([dataHoraInicial, dataHoraFinal].map((moment) => dayText(dayOf(moment)).slice(0, 5)))];
  const amounts = evening.sent.map(([what, amount]) => `${formataDinheiro(amount)} em ${what}`);
  return `Confira no banco e na maquininha o caixa de ${days.join(" a ")} (fechamento nº ${numero}): ${amounts.join(" e ")}`;
}

joinWeek({
  permission,
  textOf: (context, from, until, note) =>
    questionsAbout(context, note, ASKED, ["payments"], () => questionOf(context, from, until), DAYS),
});
