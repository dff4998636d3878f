/** A supplier's bill that was paid a second time: its money is to come back, and nobody would ask for it if it were one more expense. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { toCents } from "../../../../src/core/money/money.ts";
import { titleSourceFacts } from "../../../../src/modules/titles/shared/titleSources.ts";
import { newId } from "../../../core/records.ts";
import { paidTwiceBack } from "../../titles/shared/paidTwice.ts";
import { titles } from "../../titles/shared/titles.ts";
import { isBoleto } from "../shared/statementLines.ts";
import { onDay, type Recogniser } from "./asked.ts";
import { standingAround } from "./counterparts.ts";
import { namesNobody } from "./names.ts";
import { launch } from "./paying.ts";
import { ofSender } from "./people.ts";
import { AGAIN_DAYS, dayNumber } from "./reach.ts";

/** Whether just this was owed once. What somebody gets each week or month comes again. */
const isOnce = ({ tipo, origem, periodicidade }: ContasJson): boolean =>
  tipo === "pag" && !periodicidade && titleSourceFacts(origem).countsItself;

/** How far back one sees how often somebody is paid as much. */
const TWO_MONTHS = 62;

/** As much as a bill of whom the line names has cost lately, though nothing more is open. Few banks name who gets a boleto's money. */
export const billPaidTwice: Recogniser = (asked) => {
  const { context, line, told, paid } = asked;
  const alike = standingAround(context, line, { valor: line.valor, source: "TITULO" }, TWO_MONTHS, AGAIN_DAYS);
  const apart = (one: { createdAt?: string }, day = line.data) => dayNumber(day) - dayNumber(one.createdAt);
  const paidAlike = alike.filter((one) => apart(one) <= AGAIN_DAYS);
  // Who brings as much every week is paid for the next one, though its note is yet to be entered.
  const isNext = ({ pessoaId }: ContasJson): boolean => {
    const [first, last] = alike.filter((one) => one.pessoaId === pessoaId).slice(-2);
    // Two that were paid on one day tell nothing of the next.
    const rhythm = last ? apart(first!, last.createdAt) : 0;
    return rhythm > 0 && 2 * apart(last!) > rhythm;
  };
  const named = ofSender(context, told, paidAlike, ({ pessoaNome }) => pessoaNome);
  // Round amounts go by Pix to many.
  const isUnnamed = namesNobody(told.descricao ?? "") && paid % (isBoleto(told.descricao) ? 50_00 : 10_00) !== 0;
  for (const before of named.length || !isUnnamed ? named : paidAlike) {
    const bill = titles(context).find(before.sourceId ?? "");
    if (!bill?.pessoaId || !isOnce(bill) || toCents(bill.valor) > paid || isNext(bill)) continue;
    const { pessoaId, pessoaNome, planoContaId, planoContaNome, descricao = "" } = bill;
    return {
      question:
        `${pessoaNome} já recebeu ${asked.money()} em ${onDay(before.createdAt)} ("${descricao}"), e nada mais está em aberto:` +
        " foi pago duas vezes, e o valor fica a receber de volta.",
      about: [before.id],
      agree() {
        const said = { pessoaId, pessoaNome, planoContaId, planoContaNome, descricao: `Pago duas vezes: ${descricao}` };
        const { id = "" } = launch(context, line, said, { key: `${line.id}-${newId()}` });
        paidTwiceBack(context, bill, line);
        asked.match({ movimentoCaixaIds: [id] });
      },
    };
  }
  return undefined;
};
