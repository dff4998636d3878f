/*
 * Drives titles, credit letters and cashback through their public functions for one test company,
 * and checks the stored records and the account balance after each step. Documents make titles,
 * payments settle them, and cancelling a payment gives back money or credit. The tests share that
 * company and its default account, so each uses document ids and persons of its own, and compares
 * the balance with an earlier reading instead of a fixed sum.
 */
import "../../../core/zone.ts";
import { afterAll, expect, it } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays } from "../../../../src/core/money/dueDates.ts";
import { fromCents } from "../../../../src/core/money/money.ts";
import { findRoute } from "../../../core/routes.ts";
import { makeTestCompanies } from "../../../core/testCompanies.ts";
import { accountOf } from "../../cash/shared/accounts.ts";
import { balanceOf } from "../../cash/shared/balances.ts";
import { creditCashback, findAccount, settledAccount, spendCashback } from "./cashback.ts";
import { findLetter, issueLetter } from "./creditLetters.ts";
import { creditLeft } from "./creditLimit.ts";
import { bookPayment, cancelPayment, makeTitles, outstandingBalance, takeBackTitles, titles } from "./titles.ts";

const { as, close } = makeTestCompanies([{ id: "loja", name: "Loja" }], findRoute);
afterAll(close);
const context = as("loja.admin");
const balance = () => fromCents(balanceOf(context, accountOf(context).id!));
/**
 * The limit of 500 is what the remaining credit is reckoned from further down.
 */
const newPerson = (name: string) => context.records(PersonSchema).create({ name, cliente: { limiteCredito: 500 } });
/**
 * Makes 150.50 in two instalments. They name no payment type, so they count as the customer's own
 * debt.
 */
const sale = (origemId: string, pessoaId?: string) =>
  makeTitles(context, { tipo: "rec", origem: "PEDIDO", origemId }, [
    { key: "1", descricao: "Venda 1/2", valor: 100, vencimento: startOf(today()), pessoaId },
    { key: "2", descricao: "Venda 2/2", valor: 50.5, vencimento: startOf(addDays(today(), 30)), pessoaId },
  ]);

it("makes the titles of a document once, and again after they were taken back", () => {
  const first = sale("p1");
  // The second call finds the stored key, such as "PEDIDO:p1:1", and answers the same titles.
  expect(sale("p1").map(({ id }) => id)).toEqual(first.map(({ id }) => id));
  takeBackTitles(context, { origem: "PEDIDO", origemId: "p1" }, "Venda cancelada por engano");
  expect(titles(context).get(first[0].id!)).toMatchObject({ situacao: "CANCELADO", situacaoDias: "Cancelada" });
  // Taking back empties the key of the cancelled title, so the lookup finds nothing and a new
  // title is made.
  expect(sale("p1")[0].id).not.toBe(first[0].id);
});

it("moves money once for each payment, and back when it is cancelled", () => {
  const person = newPerson("Ana");
  const [title, later] = sale("p2", person.id);
  const before = balance();
  // The fixed id is the idempotency key: the second call answers the known payment before it
  // checks or moves anything.
  const pay = () => bookPayment(context, title.id!, { id: "pay-1", valor: 40 });
  pay();
  pay();
  expect(Number(balance()) - Number(before)).toBe(40);
  expect(context.records(MovimentoCaixaSchema).count({ match: { sourceId: title.id } })).toBe(1);
  // 60 left of the first instalment and 50.50 of the second.
  expect(outstandingBalance(context, person.id!)).toBe(110.5);
  const debtor = context.records(PersonSchema).get(person.id!);
  // Storing a title also updates the debt kept with the person. The credit left is in cents:
  // 500.00 - 110.50 = 389.50.
  expect([debtor.cliente?.saldoDevedor, creditLeft(context, debtor)]).toEqual([110.5, 389_50]);
  expect(() => takeBackTitles(context, { origem: "PEDIDO", origemId: "p2" }, "Venda cancelada")).toThrow(
    "tem pagamentos",
  );
  // One paid instalment blocks the whole document, so the unpaid one must not end up cancelled
  // alone.
  expect(titles(context).get(later.id!).situacao).toBe("PENDENTE");

  expect(() => bookPayment(context, title.id!, { valor: 60.01 })).toThrow("passa da dívida de R$ 60,00");
  // Without an amount the payment takes all that is open, here 60, which makes 100 with the
  // earlier 40.
  expect(bookPayment(context, title.id!, {}).title).toMatchObject({ situacao: "QUITADO", totalPago: 100 });
  expect(() => bookPayment(context, title.id!, { valor: 1 })).toThrow("já está quitada");
  cancelPayment(context, title.id!, "pay-1", "Cheque devolvido");
  // The payment is no longer booked, so the repeated call returns the title without a second
  // reversal.
  cancelPayment(context, title.id!, "pay-1", "Cheque devolvido");
  // Of the 100 received only the 40 of "pay-1" went back; the later payment of 60 stays booked.
  expect(Number(balance()) - Number(before)).toBe(60);
  expect(titles(context).get(title.id!)).toMatchObject({ situacao: "PENDENTE", divida: 40 });
});

it("counts what the acquirer of a card or voucher owes as nobody's own debt", () => {
  const acquirer = newPerson("Adquirente");
  const rows = ["CARTAO CREDITO", "VALE REFEICAO", "BOLETO", "OUTROS"].map((tipoPagamento) => ({
    key: tipoPagamento,
    descricao: "Venda",
    valor: 100,
    pessoaId: acquirer.id,
    tipoPagamento,
  }));
  makeTitles(context, { tipo: "rec", origem: "PEDIDO", origemId: "acquired" }, rows);
  // Card and voucher are left out by their payment type; boleto and "OUTROS" remain, 100 each.
  expect(outstandingBalance(context, acquirer.id!)).toBe(200);
});

it("spends a credit letter up to its balance, for its holder alone, and gives back what a cancelled payment took", () => {
  const [ana, bia] = [newPerson("Ana"), newPerson("Bia")];
  const letter = issueLetter(context, {
    pessoa: { id: ana.id, nome: "Ana" },
    valor: 150,
    origem: "DEVOLUCAO",
    origemId: "d1",
  });
  // The same origin and origin id answer the letter that exists, so a repeated return of goods
  // gives no second credit.
  expect(issueLetter(context, { pessoa: { id: ana.id }, valor: 150, origem: "DEVOLUCAO", origemId: "d1" }).id).toBe(
    letter.id,
  );
  const [hers] = sale("p3", ana.id);
  const [other] = sale("p4", bia.id);
  const before = balance();
  expect(() => bookPayment(context, other.id!, { valor: 10, cartaCreditoId: String(letter.numero) })).toThrow(
    "não é deste cliente",
  );
  const { payment } = bookPayment(context, hers.id!, { valor: 60, cartaCreditoId: letter.codigo });
  expect(findLetter(context, letter.id!)).toMatchObject({ saldo: 90, situacao: "ABERTA" });
  // One real more than the 90 left on the letter, and paid without an amount, so the whole 91 is
  // asked of it.
  const [more] = makeTitles(context, { tipo: "rec", origem: "PEDIDO", origemId: "p5" }, [
    { key: "1", descricao: "Venda", valor: 91, pessoaId: ana.id },
  ]);
  expect(() => bookPayment(context, more.id!, { cartaCreditoId: letter.id })).toThrow("R$ 90,00 de saldo");
  // The letter is spent before the title is stored, so a refusal leaves no payment behind.
  expect(titles(context).get(more.id!).pagamentos ?? []).toEqual([]);
  cancelPayment(context, hers.id!, payment.id!, "Engano");
  expect(findLetter(context, letter.id!)).toMatchObject({ saldo: 150 });
  // Paying by letter makes no movement in an account, and neither does cancelling such a payment.
  expect(balance()).toBe(before);
});

it("a letter that was bought, such as a gift, pays for whoever brings its code", () => {
  const [mother, daughter] = [newPerson("Gilda"), newPerson("Helô")];
  const gift = issueLetter(context, { pessoa: { id: mother.id, nome: "Gilda" }, valor: 150, formaPagamentoId: "pix" });
  const [debt] = sale("gift", daughter.id);
  // Id and number don't prove that somebody holds the letter; for another person only its code
  // does.
  for (const known of [gift.id, String(gift.numero)])
    expect(() => bookPayment(context, debt.id!, { valor: 20, cartaCreditoId: known })).toThrow("não é deste cliente");
  bookPayment(context, debt.id!, { valor: 20, cartaCreditoId: gift.codigo!.toLowerCase() });
  // 150 - 20: the two refused attempts have taken nothing.
  expect(findLetter(context, gift.id!)).toMatchObject({ saldo: 130 });
});

it("cashback can be spent until the end of the day on which it expires", () => {
  context.records(ConfigSchema).create({ nome: "Loja", financeiro: { cashbackDiasExpira: 10 } }, "loja");
  // 21:30 at -03:00 is already the next day in UTC. The ten days must count from the local day,
  // the 21st, to end on the 31st.
  const { personId } = creditCashback(
    context,
    { personId: newPerson("Nina").id! },
    { originId: "v1", amount: 1000 },
    new Date("2040-12-21T21:30:00-03:00"),
  );
  const { credits, ...account } = findAccount(context, personId!)!;
  const at = (time: string) => settledAccount({ ...account, credits }, new Date(time).toISOString());
  expect(at("2040-12-31T23:59:00-03:00")).toMatchObject({ balance: 10 });
  expect(dayOf(credits![0].expiresAt!)).toBe("2040-12-31");
  expect(at("2041-01-01T00:00:00-03:00")).toMatchObject({ balance: 0 });
  // The other tests use the same company, and would get its expiry too.
  context.records(ConfigSchema).remove("loja");
});

it("takes cashback from the oldest credit first", () => {
  const holder = { personId: newPerson("Caio").id! };
  creditCashback(context, holder, { originId: "v1", amount: 1000 });
  // Same origin id, so it is credited once: 10 + 5 = 15, not 25.
  creditCashback(context, holder, { originId: "v1", amount: 1000 });
  creditCashback(context, holder, { originId: "v2", amount: 500 });
  expect(findAccount(context, holder.personId)).toMatchObject({ balance: 15 });
  spendCashback(context, holder, { originId: "u1", amount: 1200 });
  spendCashback(context, holder, { originId: "u1", amount: 1200 });
  const { credits, balance: left } = findAccount(context, holder.personId)!;
  // 12 takes all 10 of the first credit and 2 of the second, which keeps 3. Amounts go in as
  // cents, balances come out in reais.
  expect([left, ...credits!.map((credit) => credit.balance ?? 0)]).toEqual([3, 0, 3]);
  expect(() => spendCashback(context, holder, { originId: "u2", amount: 301 })).toThrow("R$ 3,00 de cashback");
});
