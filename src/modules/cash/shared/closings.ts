import type { ApuracaoJson, FechamentoCaixaJson, TurnoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";
import { formatDatetime } from "../../../core/format/dates.ts";
import { formataDinheiro, toNumber } from "../../../core/format/numbers.ts";
import { dayOf, today } from "../../../core/money/days.ts";
import { fromCents, sum, toCents } from "../../../core/money/money.ts";
import { isCard, paymentTypeFacts, paymentTypeText } from "../../titles/shared/paymentTypes.ts";
import { isLeftToBank, missingMoney, typeOfModality } from "./counting.ts";

export const closingFields = {
  [OF]: "fechamentocaixa.FechamentoCaixa",
  numero: { caption: "Número", type: "number" },
  situacao: {
    caption: "Situação",
    options: [
      { value: "PENDENTE", label: "Pendente" },
      { value: "ACEITO", label: "Aceito" },
      { value: "REJEITADO", label: "Rejeitado" },
    ],
  },
  dataHoraFinal: { caption: "Fechado em", type: "date" },
  operadorNome: { caption: "Operador" },
  apurado: { caption: "Apurado", type: "currency" },
  informado: { caption: "Informado", type: "currency" },
  diferenca: { caption: "Diferença", type: "currency" },
  motivo: { caption: "Motivo da rejeição" },
  obs: { caption: "Observações" },
} satisfies Fields<FechamentoCaixaJson>;

const LONGEST_SHIFT = 12 * 3_600_000;

/** Whether the turn was left open by an earlier shift. One that goes on through midnight is none. */
export const isOfEarlierShift = ({ inicio = "" }: TurnoCaixaJson): boolean =>
  dayOf(inicio) < today() && Date.now() - Date.parse(inicio) > LONGEST_SHIFT;

/**
 * What somebody still has to answer for, and what the acceptance can post as lost: the missing money, without what the bank shows and what was
 * explained since. Sales on credit whose slips were not counted are still owed.
 */
export function shortageOf({ diferenca, apuracoes = [], pixNoBanco, explicacoes = [] }: FechamentoCaixaJson): number {
  const missing = Math.min(-toCents(diferenca), toCents(missingMoney(apuracoes)));
  const isLeft = apuracoes.some(isLeftToBank);
  const told = explicacoes.filter(({ modalidade }) => !isLeft || modalidade !== "PIX");
  return Math.max(0, missing + toCents(sum(told.map(({ valor }) => valor))) - (isLeft ? 0 : toCents(pixNoBanco))) / 100;
}

const cashLine = ({ apuracoes }: FechamentoCaixaJson) => apuracoes?.find(({ modalidade }) => modalidade === "DINHEIRO");

/** The counted cash of a closing that nobody has used since: so much of it can be taken out of the till. */
export const countedCash = (closing: FechamentoCaixaJson): number =>
  Math.max(0, toCents(cashLine(closing)?.informado) - toCents(closing.trocoMantido)) / 100;

/** Missing cash that the sum does not show, because as much was counted of what lies in no drawer, such as Pix. */
export const cashInOtherKinds = (closing: FechamentoCaixaJson): number =>
  Math.max(0, Math.min(0, toCents(closing.diferenca)) - toCents(cashLine(closing)?.diferenca)) / 100;

/** Whether somebody has used the drawer since, and has not found there what this closing had counted. */
export const isGone = (closing: FechamentoCaixaJson): boolean =>
  closing.situacao === "PENDENTE" && Boolean(closing.separadoPor) && countedCash(closing) > 0;

/** A shop's own vouchers, which no company ever pays. */
const isVoucher = ({ modalidade }: ApuracaoJson): boolean => modalidade === "VALE PRESENTE";

/** Whether nobody has counted it, and no acquirer owes it: only the bank knows that the money came, or the vouchers lie somewhere. */
const isUncounted = (line: ApuracaoJson): boolean => {
  const { countedAs, bringsMoney } = paymentTypeFacts(typeOfModality(line.modalidade));
  return !countedAs && bringsMoney && (!isCard(line.modalidade) || isVoucher(line));
};

const whereTo = (place = ""): string => (place ? `para ${place}` : "e da empresa");

/** What a manager should know of a closing's cash before he decides. */
export function closingNotes(closing: FechamentoCaixaJson): string[] {
  const { situacao, operadorNome, faltouNaAbertura, sangrias = [], explicacoes = [] } = closing;
  const { entradasDeOutros = [], saidasDeOutros = [], voltaram = [], estrangeiro = [], pixNoBanco } = closing;
  const otherwise = situacao === "PENDENTE" ? cashInOtherKinds(closing) : 0;
  const uncounted = (situacao === "PENDENTE" ? (closing.apuracoes ?? []) : []).flatMap((line) => {
    const shown = isLeftToBank(line) ? toCents(pixNoBanco) : 0;
    const isMeant = isUncounted(line) || isLeftToBank(line);
    return isMeant && toCents(line.apurado) > shown ? { line, amount: toCents(line.apurado) - shown } : [];
  });
  return [
    ...(isGone(closing)
      ? [
          `${formataDinheiro(countedCash(closing))} deste fechamento saíram da gaveta antes da abertura seguinte. Antes de aceitar, confira se estão no cofre ou com quem fechou.`,
        ]
      : []),
    ...(otherwise
      ? [
          `Faltam ${formataDinheiro(otherwise)} em dinheiro, informados em outra forma de pagamento. Confira se entraram: se não, corrija o valor informado antes de aceitar.`,
        ]
      : []),
    ...(toNumber(faltouNaAbertura)
      ? [`Na abertura faltavam ${formataDinheiro(faltouNaAbertura)} do que tinha ficado na gaveta.`]
      : []),
    ...sangrias.map(
      ({ em, valor, contaNome, trocoPara, descricao, userName }) =>
        `${formatDatetime(em, "HH:mm")}: ${formataDinheiro(valor)} saíram da gaveta ${whereTo(trocoPara ? `o caixa de ${trocoPara}` : contaNome)} (${descricao})${userName && userName !== operadorNome ? `, por ${userName}` : ""}.`,
    ),
    ...entradasDeOutros.map(
      ({ userName, valor }) => `${userName} recebeu ${formataDinheiro(valor)} em dinheiro para esta gaveta.`,
    ),
    ...saidasDeOutros.map(
      ({ userName, valor, descricao, achada }) =>
        `${userName} pagou ${formataDinheiro(valor)} com dinheiro ${achada ? "de alguma gaveta, e nesta faltava tanto. Confirme de qual foi" : "desta gaveta"}: ${descricao}.`,
    ),
    ...estrangeiro.map(
      ({ valor, moeda, contaNome }) =>
        `${formataDinheiro(valor, moeda)} em dinheiro estão em ${contaNome}, fora desta contagem. Confira as notas.`,
    ),
    ...(pixNoBanco
      ? [`${formataDinheiro(pixNoBanco)} em Pix não foram contados, mas o banco mostra que entraram: isto não falta.`]
      : []),
    ...uncounted.map(
      ({ line, amount }) =>
        `${formataDinheiro(fromCents(amount))} em ${paymentTypeText(line.modalidade)}, que ninguém contou. Confira ${isVoucher(line) ? "os vales" : "no extrato"}.`,
    ),
    ...voltaram.map(
      ({ valor, descricao }) =>
        `${formataDinheiro(valor)} voltaram ao cliente, e o comprovante ainda foi contado: ${descricao}.`,
    ),
    ...explicacoes.map(
      ({ valor, descricao }) => `Explicado depois: ${formataDinheiro(Math.abs(toNumber(valor)))}, ${descricao}.`,
    ),
  ];
}
