/** Debts in another currency than that of the line's account: the bank has exchanged the money at its own rate. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { formataDinheiro, formataNumero } from "../../../../src/core/format/numbers.ts";
import { dayOfRate, isForeign, isSameCurrency } from "../../../../src/core/money/currencies.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { percentOf } from "../../../../src/core/money/money.ts";
import { newId } from "../../../core/records.ts";
import { bookPayment, canBePaid, ownDebt, titles, toPay } from "../../titles/shared/titles.ts";
import { around } from "../shared/balances.ts";
import { paidOn } from "../shared/statementLines.ts";
import type { Recogniser } from "./asked.ts";
import { ofSender } from "./people.ts";
import { AGAIN_DAYS } from "./reach.ts";

/** So much more or less, in percent, is the bank's rate and no other debt. An old rate of the company's own says less. */
const MOST_APART = 8;
const MOST_APART_OLD = 30;
const OLD_DAYS = 7;

/**
 * Proposes open debts in another currency whose value, converted at the rate stored on the title,
 * comes near what the line brought. It leaves accounts in a foreign currency alone, and books
 * nothing until a proposal is agreed to.
 */
export const inOtherCurrency: Recogniser = (asked) => {
  const { context, line, account, isIncome, paid } = asked;
  if (isForeign(account.tipoMoeda)) return undefined;
  const rates = context.records(ConfigSchema).find(context.orgId)?.geral?.cotacoes;
  // The limit itself still counts as fresh: for a line paid on the 20th, a rate of the 13th is not
  // old, but one of the 12th is.
  const isOld = ({ tipoMoeda }: ContasJson) => dayOfRate(rates, tipoMoeda) < addDays(paidOn(line), -OLD_DAYS);
  // The tolerance is a share of the line's sum, not of the debt: 1,000.00 paid admits debts worth
  // 920.00 to 1,080.00, or 700.00 to 1,300.00 where the rate is old.
  const open = titles(context)
    .list({
      match: { tipo: isIncome ? "rec" : "pag", situacao: "PENDENTE" },
      conditions: [
        ownDebt,
        { fieldName: "cotacaoMoeda", operator: "GT", value: "0" },
        ...around([line.data!], AGAIN_DAYS, AGAIN_DAYS, "vencimento"),
      ],
    })
    .filter((one) => !one.faturaId && !isSameCurrency(one.tipoMoeda, account.tipoMoeda) && canBePaid(one))
    .filter(
      (one) => Math.abs(paid - toPay(one, paidOn(line))) <= percentOf(paid, isOld(one) ? MOST_APART_OLD : MOST_APART),
    );
  return ofSender(context, asked.told, open, ({ pessoaNome }) => pessoaNome).map((title) => {
    const { id = "", numero, descricao, pessoaNome, tipoMoeda, cotacaoMoeda = 0 } = title;
    // Cents of the debt's own currency. The query admits only rates above zero, so this never
    // divides by zero. A debt of 500.00 at 5 is 100.00 abroad; if 520.00 came, the bank's rate is
    // 5.2.
    const owed = toPay(title, paidOn(line)) / cotacaoMoeda;
    const rate = paid / owed;
    return {
      question:
        `${pessoaNome} tem ${formataDinheiro(owed / 100, tipoMoeda)} em aberto na conta nº ${numero}: ${descricao}.` +
        ` ${asked.money()} pagam tudo, à cotação de ${formataNumero(rate, 4)}.`,
      about: [id],
      agree() {
        // Booked at the bank's rate instead of the stored one, the debt comes to just the line's
        // sum.
        const { payment } = bookPayment(context, id, {
          ...{ id: `extrato-${line.id}-${newId()}`, situacao: "EFETIVADO", tipoPagamento: "TRANSFERENCIA BANCARIA" },
          ...{ caixaId: line.caixaId, dataHora: line.data, cotacaoMoeda: rate, isWhole: true },
        });
        // The payment must be booked first, since the line is matched to the movement it creates.
        asked.match({ movimentoCaixaId: payment.movimentoCaixaId });
      },
    };
  });
};
