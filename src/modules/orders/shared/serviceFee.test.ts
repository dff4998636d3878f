/*
 * Lets four guests of one table settle their own part of a 10 % fee through toggledFee, and checks
 * when asksForFee still asks for one.
 */
import { expect, it } from "vitest";
import { asksForFee, toggledFee } from "./serviceFee";

/** Four guests, each with goods for 42.00; the usual fee is 10 %. */
const bill = (acrescimoValor: number, ...paid: number[]) => ({
  situacao: "PENDENTE",
  valorSubtotal: 168,
  acrescimoValor,
  acrescimoPercentual: acrescimoValor && 10,
  valorTotal: 168 + acrescimoValor,
  pagamentos: paid.map((valorPago) => ({ valorPago, situacao: "EFETIVADO" })),
});

// With 46.20 open, 10/110 of it is refused: 16.80 - 4.20 = 12.60. Once he has paid 42.00, the open
// 4.20 is itself the refused part.
it.each([
  ["all refuse it", bill(16.8), false, 0],
  ["the last of them refuses it, and pays 42.00", bill(16.8, 46.2, 46.2, 46.2), false, 12.6],
  ["he has paid his 42.00 already", bill(16.8, 46.2, 46.2, 46.2, 42), false, 12.6],
  ["the first one has refused it, the others pay theirs", bill(0, 42), true, 12.6],
  ["one has paid it, one has refused it, the others pay theirs", bill(4.2, 46.2, 42), true, 12.6],
  ["all take it", bill(0), true, 16.8],
])("of the service fee of four guests, each pays his own: %s", (_what, sale, isOn, fee) => {
  expect(toggledFee(sale, isOn, 10).acrescimoValor).toBe(fee);
});

// A refusal ends the asking only together with a payment, so 8.00 on an unpaid bill still counts.
it("the fee that others have paid is refused by who is left, and one that a joined bill brought along can be", () => {
  const refused = (sale: object) => asksForFee({ ...sale, consumptionControl: { semTaxa: true } });
  expect([refused(bill(12.6, 46.2, 46.2, 46.2)), refused(bill(8)), asksForFee(bill(16.8, 46.2))]).toEqual([
    false,
    true,
    true,
  ]);
});
