/** Sample card sales reported by the acquirer: most match payments at the tills, one a day was rung up as cash. */
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, percentOf, toCents } from "../../../src/core/money/money.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { makeDice } from "../../core/samples/dice.ts";
import { knownAcquirers, matchDay, takeSale } from "./cardSales.ts";
import { during } from "./shared/balances.ts";

/**
 * Turns card movements of the last days into sales as an acquirer would report them, and then has
 * each day with such movements matched. It reads a payment method with an acquirer and the till's
 * movements without creating either, so both must exist before it runs; with no such method it
 * does nothing. The dice are seeded with the organisation's id, and one counter numbers the sales
 * across all days.
 */
export const after = ["paymentMethods", "soldDocuments", "till"];

const sample: Sample = (context, size) => {
  const dice = makeDice(`${context.orgId} cards`);
  const acquirer = context
    .records(PaymentMethodSchema)
    .list()
    .find(({ adquirenteCnpj }) => adquirenteCnpj);
  if (!acquirer) return;
  const { adquirenteNome, adquirenteCnpj } = acquirer;
  const taking = { origem: "ORIGEM_ARQUIVO", known: knownAcquirers(context), sellers: new Map() } as const;
  let nsu = 410_200;
  const take = (dataHora: string, tipoPagamento: string, cents: number, parcelas = 1) => {
    // The fee depends on card and instalments: 100.00 on credit in one instalment costs 2.89, in
    // three 3.00.
    const percent = tipoPagamento === "CARTAO DEBITO" ? 1.49 : parcelas > 1 ? 3 : 2.89;
    takeSale(
      context,
      {
        adquirenteNome,
        adquirenteCnpj,
        dataHora,
        tipoPagamento,
        parcelas,
        nsu: String(nsu++),
        bandeira: dice.pick(["VISA", "MASTERCARD", "ELO"]),
        terminal: "MAQ-02",
        valorBruto: fromCents(cents),
        valorTaxa: fromCents(percentOf(cents, percent)),
        codigoAutorizacao: String(dice.between(100_000, 999_999)),
        cartao: String(dice.between(1000, 9999)),
      },
      false,
      taking,
    );
  };
  const days = size === "full" ? 10 : 2;
  const first = new Date(`${addDays(today(), -days)}T00:00:00`);
  const found = new Set<string>();
  const match = { source: ["MANUAL", "PEDIDO"], tipoPagamento: ["CARTAO DEBITO", "CARTAO CREDITO"] };
  for (const { createdAt, valor, tipoPagamento = "" } of context
    .records(MovimentoCaixaSchema)
    .list({ match, conditions: during(["GTE", first]) })) {
    // Same amount and type as the movement, but 40 seconds earlier, so the two times differ
    // slightly.
    take(new Date(Date.parse(createdAt!) - 40_000).toISOString(), tipoPagamento, toCents(valor));
    found.add(dayOf(createdAt!));
  }
  for (const day of found) {
    // Between 60.00 and 120.00, with no movement made for it here. The minimum keeps today's sale
    // out of the future when it is not yet that time.
    take(
      new Date(Math.min(Date.parse(`${day}T10:${dice.between(10, 59)}:00`), Date.now())).toISOString(),
      "CARTAO CREDITO",
      dice.between(6, 12) * 10_00,
      3,
    );
    // Comes last, when all sales of the day are taken.
    matchDay(context, day);
  }
};
export default sample;
