/*
 * Checks how lines of a bank statement become entries in the books. A typical case creates debts,
 * sales or earlier movements, feeds lines to a test bank, launches a line once to read the
 * question that comes back, launches it again with "SIM" to accept that reading, and then compares
 * what is paid and the account's balance in cents. Nearly all cases share one company and one
 * context made in beforeAll, and nothing is reset between them, so people, debts and credits of
 * earlier cases are still there for later ones. One case halfway checks the books that the cases
 * above it have left, which makes their order matter.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { ConferirResponseJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { ReportResponseJson } from "#schema/financial/financial_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import { FechamentoCaixaSchema, type FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { VendaCartaoJson } from "#schema/vendacartao/venda_cartao_pb.js";
import { dayOf, dayText, startOf } from "../../../src/core/money/days.ts";
import { sum, toCents } from "../../../src/core/money/money.ts";
import { owedCents } from "../../../src/modules/orders/shared/totals.ts";
import { moneyFaults } from "../../checkMoney.ts";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { issueLetter } from "../titles/shared/creditLetters.ts";
import { gatherTitles, INVOICE } from "../titles/shared/gather.ts";
import { priceOfFound } from "../titles/shared/soldLetters.ts";
import { notes } from "../nfe/shared/notes.ts";
import { isLatest } from "../contracts/shared/cycles.ts";
import { renew } from "../contracts/shared/renewal.ts";
import { changeOrder, createOrder, orders } from "../orders/shared/orders.ts";
import { receivePayments } from "../orders/shared/receiving.ts";
import {
  bookPayment,
  cancelPayment,
  dateBack,
  keepTitle,
  lowerPayable,
  makeTitles,
  removeTitle,
  titles,
  toPay,
} from "../titles/shared/titles.ts";
import { postMovement, reverseMovement, transferMoney } from "./shared/movements.ts";
import { accountOf } from "./shared/accounts.ts";
import { balanceOf } from "./shared/balances.ts";
import { openBooks } from "./shared/standardChart.ts";
import { movementsOfLine } from "./shared/statementLines.ts";
import { joinTurn, turns } from "./shared/turns.ts";
import { ago, testBank, type TestBank } from "./testBank.ts";

/**
 * Filled once before the first case and kept until the last. A debt that a case leaves open stays
 * in the store and can be a candidate for a line of a later case, so new cases need names and
 * amounts that fit nothing else, or have to cancel or remove what they leave behind.
 */
let shop: TestCompanies;
/**
 * The administrator's context of the first company. Helpers such as owe, sell and isPaid are bound
 * to it, so a case that works in another company has to call makeTitles, createOrder or titles
 * with a context of its own.
 */
let ana: Context;
beforeAll(async () => {
  // The first company carries almost all cases. The other three serve those that need books
  // without foreign entries, such as the one that expects no open title at all in its company.
  shop = await makeWholeCompanies([
    { id: "loja", name: "Loja" },
    { id: "salao", name: "Salão" },
    { id: "oficina", name: "Oficina" },
    { id: "clinica", name: "Clínica" },
  ]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

/**
 * Gives a case an account of its own. The balances expected below start from zero and hold only
 * what the case itself brings in, and several banks in one case stand for several accounts of the
 * company.
 */
const makeBank = () => testBank(shop, ana);
/**
 * Creates one open debt, due today unless told otherwise, and returns its id. A new person is
 * registered on each call, even if `more` brings a pessoaId: two debts of one customer therefore
 * need the pessoaId of the first, since the same name alone makes two people.
 */
const owe = (tipo: "rec" | "pag", pessoaNome: string, valor: number, more: object = {}) => {
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: pessoaNome });
  // `more` is spread last so that it can replace any default, including the person just created;
  // some cases pass an empty pessoaId to get a bill that names nobody. The constant key is enough
  // because each debt gets a fresh origemId.
  const line = { key: "1", descricao: "Conta", valor, vencimento: startOf(ago(0)), pessoaId, pessoaNome, ...more };
  return makeTitles(ana, { tipo, origem: "ENTRADA", origemId: newId() }, [line])[0]!.id!;
};
/**
 * Creates an order with a single service, so its total is just valorUnitario, and returns its id.
 * It also registers a Pix method that pays into the given bank, and a new person, so two calls
 * with one name give two customers.
 */
const sell = (bank: TestBank, nome: string, valorUnitario: number) => {
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId });
  const pessoa = { id: ana.records(PersonSchema).create({ name: nome }).id, nome };
  const servicos = [{ id: "1", servicoNome: "Pintura", quantidade: 1, valorUnitario }];
  return createOrder(ana, { tipo: "ped", pessoa, servicos }).id!;
};
/**
 * Launches the first pending line with exactly this signed amount. Comparing with === works
 * because a case passes the same number that it gave to the bank. Where two pending lines have the
 * same amount the first one listed is taken, so such cases pick their line by its text or id
 * instead.
 */
const launched = async (bank: TestBank, valor: number, answer = "") =>
  bank.launches((await bank.lines("PENDENTE")).find((line) => line.valor === valor)?.id, answer);
/**
 * True just for a title that is settled in full. One that is paid in part stays PENDENTE and
 * counts as unpaid here, which is why cases about partial payments look at valorAberto, divida or
 * totalPago.
 */
const isPaid = (id: string) => titles(ana).get(id).situacao === "QUITADO";

it("whoever follows the notice about a sale that was entered a week after its Pix was launched has its money once", async () => {
  const bank = makeBank();
  // The first number is how many days ago the line is dated. The money comes 15 days ago and the
  // sale is entered as of 8 days ago, so the two lie a week apart and are not joined by
  // themselves.
  await bank.says([15, 22, "PIX RECEBIDO BRUNA ALVES"]);
  const [line] = await bank.lines("PENDENTE");
  await bank.launches(line!.id);
  bank.books(8, 22, { source: "PEDIDO", descricao: "Pedido Nº 35: Pix", tipoPagamento: "PIX" });
  // The notice about the older pair comes with the reading of another file. Its own line has
  // nothing to do with it and stays pending, which is why its 9.00 are not in the final balance.
  const { avisos } = await bank.says([1, 9, "PIX RECEBIDO ANA REIS"]);
  expect(avisos?.join()).toContain("desfaça essa linha e lance-a de novo");
  // The line has to be undone before it can be launched anew, because a line that is already
  // matched is refused.
  await bank.call("desconciliar", { lancamentoIds: [line!.id] });
  expect(await bank.launches(line!.id)).toMatch(/^MESMO_DINHEIRO: R\$.22,00 já estão em .+: Pedido Nº 35: Pix/);
  // The launched 22.00 and the sale's 22.00 would make 44.00. Accepting the question leaves only
  // one of them, hence 22_00.
  expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", 22_00]);
});

it("a deposit that was launched before its sale was entered counts once, with the rest or against what is still owed", async () => {
  const bank = makeBank();
  await bank.says([9, 130, "PIX RECEBIDO NOEMI SERRANO"], [9, 140, "PIX RECEBIDO ABEL TORRES"]);
  // Launched without an answer, both deposits go in as new money, since neither sale is known yet.
  // That is the state from which the double counting could arise.
  for (const { id } of await bank.lines("PENDENTE")) await bank.launches(id);
  const sale = { source: "PEDIDO", descricao: "Pedido Nº 41: Pix", pessoaNome: "Noemi Serrano" } as const;
  // The whole price of 450 is booked as received, although 130 of it are already in the books from
  // the launched line. The later 320 are the rest: 130 + 320 = 450.
  bank.books(2, 450, { ...sale, tipoPagamento: "PIX" });
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: "Abel Torres" });
  const rest = { key: "1", descricao: "Venda", valor: 140, pessoaId, pessoaNome: "Abel Torres" };
  // A negative number of days lies in the future, so this debt is due in 28 days. It is still
  // recognised as the one that the launched 140 may have paid.
  makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [{ ...rest, vencimento: startOf(ago(-28)) }]);
  const { avisos } = await bank.says([2, 320, "PIX RECEBIDO NOEMI SERRANO"]);
  expect(avisos?.join()).toMatch(/Abel Torres, está em aberto, mas R\$.140,00 já estão lançados/);
  expect(await launched(bank, 320)).toMatch(/450,00 já estão.*130,00 vieram em .* deixam de contar como dinheiro novo/);
  // 590.00 is the sale of 450 plus the other deposit of 140. Without the replacement of the first
  // deposit the balance would be 130 higher.
  expect([await launched(bank, 320, "SIM"), bank.balance()]).toEqual(["done", 590_00]);
});

it("money of somebody whom the company has only paid is proposed as less of that cost, and no sale", async () => {
  const bank = makeBank();
  // Two expense categories, so that the case can tell money spent on goods from money paid to
  // staff. Only the first may be proposed when money comes back from the same party.
  const [costs, wages] = ["Tábuas", "Salários"].map((nome) => ({
    planoContaId: ana.records(PlanoContaSchema).create({ nome, tipo: "D" }).id,
    planoContaNome: nome,
  }));
  await bank.says(
    [9, -802, "PIX ENVIADO SERRARIA JACARANDA"],
    [9, 61, "PIX RECEBIDO LIA MORETTI"],
    [9, -1903, "PIX ENVIADO NEI BATISTA"],
  );
  // The line of -802 gets the cost category and the other outgoing one the wages. For the incoming
  // 61 the expression `valor < 0 && wages` is false, and spreading false adds nothing, so that
  // line is launched without a category.
  for (const { id: lancamentoId, valor = 0 } of await bank.lines("PENDENTE"))
    await bank.call("lancar", {
      ...{ lancamentoId, descricao: "Extrato" },
      ...(valor === -802 ? costs : valor < 0 && wages),
    });
  await bank.says(
    [2, 120, "PIX RECEBIDO SERRARIA JACARANDA"],
    [2, 62, "PIX RECEBIDO LIA MORETTI"],
    [2, 63, "PIX RECEBIDO NEI BATISTA"],
  );
  // Asks "conferir" what it would propose for a line and compares the category. The line is not
  // launched by this, so it can still be looked up as pending afterwards.
  const isCost = async (amount: number) => {
    const { id: lancamentoId } = (await bank.lines("PENDENTE")).find(({ valor }) => valor === amount)!;
    const { planoContaId } = await bank.call<ConferirResponseJson>("conferir", { lancamentoId });
    return planoContaId === costs!.planoContaId;
  };
  expect([await isCost(120), await isCost(62)]).toEqual([true, false]);
  // A colleague buys here, and gives nothing of his wage back.
  const nei = (await bank.lines("PENDENTE")).find(({ valor }) => valor === 63)!;
  // Falsy rather than undefined, so both an absent category and an empty id count as no proposal.
  expect((await bank.call<ConferirResponseJson>("conferir", { lancamentoId: nei.id })).planoContaId).toBeFalsy();
});

it("money that went from one account of the company to another is neither expense nor income", async () => {
  // Three accounts, for two transfers out of one: the first is launched as an expense before its
  // other side is known, the second is set aside as ignored. Both have to turn into transfers when
  // the other side arrives.
  const [from, to, other] = [makeBank(), makeBank(), makeBank()];
  await from.says([1, -1041, "TED ENVIADA"], [1, -77, "TED ENVIADA"]);
  expect(await launched(from, -1041)).toBe("done");
  const [ignored] = await from.lines("PENDENTE");
  await from.call("ignorar", { lancamentoIds: [ignored!.id], motivo: "Entre contas" });
  await to.says([0, 1041, "TED RECEBIDA"]);
  await other.says([0, 77, "TED RECEBIDA"]);
  expect(await launched(to, 1041)).toMatch(/R\$.1\.041,00 saíram de "Banco/);
  // Accepting the incoming lines rewrites the outgoing side as well: the expense of 1041 becomes a
  // transfer, and the ignored line of 77 enters the books for the first time.
  expect([await launched(to, 1041, "SIM"), await launched(other, 77, "SIM")]).toEqual(["done", "done"]);
  // -1118.00 is -1041 - 77 on the first account, and the same sums stand on the other two, so the
  // three together come to zero.
  expect([from.balance(), to.balance(), other.balance()]).toEqual([-1118_00, 1041_00, 77_00]);
  const [line] = await to.lines("CONCILIADO");
  // Undoing one side takes the whole transfer away. The first account falls back to -77.00, the
  // receiving one to 0, and the outgoing line of 1041 is pending again and can be launched as
  // something else.
  await to.drops(line!);
  expect([from.balance(), to.balance(), (await from.lines("PENDENTE")).length]).toEqual([-77_00, 0, 1]);
});

// Both rows pay more than is owed: 155 for a bill of 105 leaves 50 as new money, and 104.20 for
// card sales of 103 leaves 1.20. The question has to name both parts, as the regular expressions
// require.
it.each([
  ["pag" as const, "Fábrica Zimbo", 105, -155, "PIX ENVIADO FABRICA ZIMBO", /105,00 em aberto.*50,00 são lançados/],
  ["rec" as const, "Getnet", 103, 104.2, "GETNET VISA", /Getnet tem R\$.103,00 em aberto.*1,20 são lançados/],
])("who is paid or pays more than is known has paid what was open: %s", async (tipo, name, owed, paid, text, asked) => {
  const bank = makeBank();
  // Another company's sales are none of it.
  const card = { tipoPagamento: "CARTAO CREDITO" };
  // A debt to a different card company that stays open next to the one being paid. A payout may
  // use only the sales of the company that its line names.
  const others = owe("rec", "Cielo", 300, card);
  const debt = owe(tipo, name, owed, tipo === "rec" ? card : {});
  await bank.says([0, paid, text]);
  expect(await launched(bank, paid)).toMatch(asked);
  expect(await launched(bank, paid, "SIM")).toBe("done");
  // Math.round guards against a product such as paid * 100 that is not a whole number in floating
  // point, since the balance is an exact count of cents.
  expect([isPaid(debt), isPaid(others), bank.balance()]).toEqual([true, false, Math.round(paid * 100)]);
  const [line] = await bank.lines("CONCILIADO");
  // Undoing the line has to reopen the debt and also remove the extra amount, which is why the
  // balance goes back to 0 and not to the surplus.
  await bank.drops(line!);
  expect([isPaid(debt), bank.balance()]).toEqual([false, 0]);
});

// The bill is 4550 and the party's own claims are 260, 195 and 80. The first two make 455, and
// 4550 - 455 = 4095 is what moves. The rows swap the roles of payable and receivable, so the same
// settling is tested in both directions.
it.each([
  [
    "rec" as const,
    "pag" as const,
    "Agência Ondina",
    4095,
    /4\.550,00 em aberto.*455,00 que não vieram são o que tem a receber/,
  ],
  ["pag" as const, "rec" as const, "Gráfica Marola", -4095, /455,00 que não saíram são o que deve/],
])("who sends a bill less what he is owed has settled both: %s", async (bill, commission, name, paid, asked) => {
  const bank = makeBank();
  const debt = owe(bill, name, 4550);
  const { pessoaId } = titles(ana).get(debt);
  // The pessoaId of the bill is passed on, because netting works between titles of one person and
  // owe would otherwise register somebody new for each.
  const others = [260, 195, 80].map((valor) => owe(commission, name, valor, { pessoaId }));
  await bank.says([0, paid, `TRANSF ${name}`]);
  // The second round undoes the match first and then expects the very same question and result.
  // That holds only if undoing has reopened the bill and the two claims completely.
  for (const isAgain of [false, true]) {
    if (isAgain) await bank.call("desconciliar", { lancamentoIds: [(await bank.lines("CONCILIADO"))[0]!.id] });
    expect(await launched(bank, paid)).toMatch(asked);
    expect(await launched(bank, paid, "SIM")).toBe("done");
    // The claim of 80 has to stay open: with it the difference would be 535 and not the 455 that
    // the line shows.
    expect([[debt, ...others].map(isPaid), bank.balance()]).toEqual([[true, true, true, false], paid * 100]);
  }
  await bank.drops((await bank.lines("CONCILIADO"))[0]!);
  expect([[debt, ...others].map(isPaid), bank.balance()]).toEqual([[false, false, false, false], 0]);
});

it("a hotel that pays its late bill less a tablecloth that was lost has settled both: only the fine is left", async () => {
  const bank = makeBank();
  // Twelve days late with a fine of 2 %, which is 11.25 on 562.50. The hotel ignores the fine and
  // deducts the 90 it is owed: 562.50 - 90 = 472.50.
  const late = { vencimento: startOf(ago(12)), multaPercentual: 2 };
  const bill = owe("rec", "Pousada Ondina", 562.5, late);
  const { pessoaId } = titles(ana).get(bill);
  const cloth = owe("pag", "Pousada Ondina", 90, { pessoaId });
  await bank.says([0, 472.5, "PIX RECEBIDO POUSADA ONDINA"]);
  expect(await launched(bank, 472.5)).toMatch(
    /90,00 que não vieram são o que tem a receber.*11,25 continuam em aberto/,
  );
  expect(await launched(bank, 472.5, "SIM")).toBe("done");
  // toPay counts in cents, hence 11_25 for the fine alone. The payable of 90 is settled although
  // no money moved for it.
  expect([isPaid(cloth), toPay(titles(ana).get(bill)), bank.balance()]).toEqual([true, 11_25, 472_50]);
  // Waives the fine, so that no open remainder of this bill stays behind for later cases.
  lowerPayable(ana, bill, { id: newId(), amount: 11_25, reason: "Multa dispensada" });
});

// The shares add up to 1355, and 1355 - 600 of rent = 755, the amount sent. A part of the shares
// also makes 755 (195 + 195 + 150 + 75 + 50 + 45 + 45), so two readings exist, and netting the
// rent has to be asked about first.
it("who rents a chair is paid her many shares less the rent, though some of them come to that amount", async () => {
  const bank = makeBank();
  const rent = owe("rec", "Vera Ondina", 600);
  const { pessoaId } = titles(ana).get(rent);
  // Each share is due one day after the one before, from 20 to 10 days ago. All belong to the
  // person who owes the rent.
  const shares = [150, 45, 45, 75, 195, 150, 150, 50, 150, 195, 150].map((valor, place) =>
    owe("pag", "Vera Ondina", valor, { pessoaId, vencimento: startOf(ago(20 - place)) }),
  );
  await bank.says([0, -755, "PIX ENVIADO VERA ONDINA"]);
  expect(await launched(bank, -755)).toMatch(/600,00 que não saíram são o que deve.*\n.*755,00 faltam em/);
  expect(await launched(bank, -755, "SIM")).toBe("done");
  // Accepting without naming a question takes the first one, so both the shares and the rent are
  // settled, and not just the seven shares that happen to fit.
  expect([[...shares, rent].every(isPaid), bank.balance()]).toEqual([true, -755_00]);
});

it("a Pix that was planned in its order, and comes by the bank, pays the order at the price with the discount of Pix", async () => {
  const bank = makeBank();
  const id = sell(bank, "Bianca Torquato", 200);
  // The method takes 5 % off, so the order of 200 costs 190 when it is paid this way. The plain
  // Pix method that sell registers has no discount, and the order must not be received through
  // that one.
  const method = { nome: "Pix com desconto", tipoPagamento: "PIX", descontoPercentual: 5, caixaId: bank.caixaId };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create({ ...method, disponivelVenda: true });
  // skipFinancialPostings records the payment in the order as planned and posts no money, so the
  // bank's line is the first time that it enters an account.
  const planned = { payments: [{ formaPagamentoId, valorPago: 190 }], skipFinancialPostings: true };
  await shop.call(ana, "POST", `/pedidos/${id}/payments`, planned);
  await bank.says([0, 190, "PIX RECEBIDO BIANCA TORQUATO"]);
  expect([await launched(bank, 190, "SIM"), bank.balance()]).toEqual(["done", 190_00]);
  const { situacao, valorTotal, pagamentos } = orders(ana).get(id);
  // The total has become 190, and there is one payment: the planned one was used rather than
  // joined by a second.
  expect([situacao, valorTotal, pagamentos?.length]).toEqual(["FECHADO", 190, 1]);
});

it("a forgotten sale that is entered after its Pix was launched does not stand twice in silence", async () => {
  const bank = makeBank();
  await bank.says([9, 46.47, "PIX RECEBIDO"]);
  expect(await launched(bank, 46.47)).toBe("done");
  // The sale is booked as of 6 days ago, after the same amount was launched with a line of 9 days
  // ago. At this point 46.47 stands in the books twice.
  const sale = bank.books(6, 46.47, { source: "PEDIDO", tipoPagamento: "PIX", descricao: "Pedido nº 42: Pix" });
  const { avisos } = await bank.says([2, -43, "TARIFA"]);
  // An exact list: one notice and no other. It speaks of the booked sale, for which the statement
  // has no line left.
  expect(avisos).toEqual([expect.stringContaining('"Pedido nº 42: Pix" não está no extrato')]);
  const [line] = await bank.lines("CONCILIADO");
  await bank.call("desconciliar", { lancamentoIds: [line!.id] });
  expect([await bank.launches(line!.id, "SIM"), bank.balance()]).toEqual(["done", 46_47]);
  // The line now points to the sale's own movement. The entry that launching had made is gone,
  // which is why the balance is 46_47 although both had been booked.
  expect(movementsOfLine((await bank.lines("CONCILIADO"))[0]!)).toEqual([sale.id]);
});

it("who enters a bill whose money was launched before hears that it may be paid", async () => {
  const bank = makeBank();
  await bank.says([9, -352, "PIX ENVIADO HORTA SERRANA"], [9, -41, "TARIFA"]);
  expect(await launched(bank, -352)).toBe("done");
  // The offsets give a bill due 8 days ago and one due 17 days ahead, both of 352. Only the nearer
  // one may be mentioned, since the single launched payment can explain one bill at most.
  const [bill, next] = [0, 25].map((days) => owe("pag", "Horta Serrana", 352, { vencimento: startOf(ago(8 - days)) }));
  const { avisos } = await bank.says([2, -42, "TARIFA"]);
  expect(avisos).toEqual([
    expect.stringContaining(`A conta nº ${titles(ana).get(bill!).numero}, de Horta Serrana, está`),
  ]);
  // The notice by itself pays nothing. The launched money stays as it is until somebody undoes the
  // line and launches it again.
  expect([isPaid(bill!), isPaid(next!)]).toEqual([false, false]);
});

it("what goes to an account that the line names is there, though its own statement comes later or never", async () => {
  const [bank, savings] = [makeBank(), makeBank()];
  const { nome = "" } = accountOf(ana, savings.caixaId);
  // The target account is recognised by its name inside the line's text, here in capitals as a
  // bank would print it.
  await bank.says([2, -1507, `TRANSF PARA ${nome.toUpperCase()}`]);
  expect(await launched(bank, -1507)).toContain(`ir para "${nome}"`);
  expect(await launched(bank, -1507, "SIM")).toBe("done");
  await savings.says([1, 1507, "TRANSF RECEBIDA"]);
  // The other side was already booked when the first line was accepted, so the savings account's
  // own line is only matched to it. Launching it as new would have given 3014.00 there.
  await savings.matches(await savings.suggests());
  expect([bank.balance(), savings.balance(), await savings.lines("PENDENTE")]).toEqual([-1507_00, 1507_00, []]);
  // It was there before the first line of its statement, and is there once.
  expect(await savings.call("resumo", { caixaId: savings.caixaId })).toMatchObject({ saldoBanco: 1507, diferenca: 0 });
});

it("a boleto that the bank credits less its fee pays its debt", async () => {
  const bank = makeBank();
  // The bank credits 410.50 for a boleto of 413, keeping 2.50. The debt is settled in full, while
  // the account holds only what came; the difference is a cost and not a rest that the customer
  // owes.
  const id = owe("rec", "Padaria Centeio", 413, { tipoPagamento: "BOLETO" });
  await bank.says([0, 410.5, "CREDITO COBRANCA"]);
  expect(await launched(bank, 410.5)).toMatch(/2,50 não vieram/);
  expect([await launched(bank, 410.5, "SIM"), isPaid(id), bank.balance()]).toEqual(["done", true, 410_50]);
});

it("a boleto that was booked without its fine and interest is no second payment", async () => {
  const bank = makeBank();
  // Six days late with a fine of 2 %: 3760 + 75.20 = 3835.20. Booking just 3760 leaves the title
  // open for the fine, which the next expectation checks before the bank's line is read.
  const slip = { tipoPagamento: "BOLETO", vencimento: startOf(ago(6)), multaPercentual: 2 };
  const id = owe("rec", "Padaria Cevada", 3760, slip);
  bookPayment(ana, id, { id: newId(), valor: 3760, tipoPagamento: "BOLETO", caixaId: bank.caixaId });
  expect(isPaid(id)).toBe(false);
  await bank.says([0, 3835.2, "COBRANCA LIQUIDACAO"]);
  // Who owes just this has paid it.
  const other = owe("rec", "Padaria Centeio", 3835.2, { ...slip, vencimento: startOf(ago(0)) });
  expect(await launched(bank, 3835.2)).toMatch(/^MESMO_DINHEIRO: R\$.3\.835,20 estão em aberto na .+Padaria Centeio/);
  removeTitle(ana, titles(ana).get(other));
  expect(await launched(bank, 3835.2)).toMatch(/3\.760,00 já estão em .+75,20 são a multa e os juros/);
  // The earlier 3760 is replaced or completed rather than added to, so the account ends with
  // 3835.20 and the title is settled with its fine.
  expect([await launched(bank, 3835.2, "SIM"), isPaid(id), bank.balance()]).toEqual(["done", true, 3835_20]);
});

it("who pays two boletos at once, one of them late, is told to owe its fine", async () => {
  const bank = makeBank();
  const pessoaId = ana.records(PersonSchema).create({ name: "Cantina Bela" }).id;
  const terms = { pessoaId, tipoPagamento: "BOLETO", multaPercentual: 2 };
  const slip = (days: number) => ({ ...terms, vencimento: startOf(ago(days)) });
  // Three equal slips: one seven days late, one due today, one due in 14 days. The money covers
  // two of them, 2 × 186.20 = 372.40, so the case shows which two are chosen.
  const [late, now, next] = [7, 0, -14].map((days) => owe("rec", "Cantina Bela", 186.2, slip(days)));
  await bank.says([0, 372.4, "PIX RECEBIDO CANTINA BELA"]);
  expect(await launched(bank, 372.4)).toMatch(
    /372,40 faltam em .+ e .+ Multa e juros de R\$\s3,72 continuam em aberto/,
  );
  expect([await launched(bank, 372.4, "SIM"), isPaid(now!), isPaid(next!)]).toEqual(["done", true, false]);
  // The late slip has received its full 186.20 and is still PENDENTE, because 2 % of it, 3.72,
  // remain to be paid.
  expect(titles(ana).get(late)).toMatchObject({ totalPago: 186.2, situacao: "PENDENTE" });
});

it("boletos that the bank credits in one sum pay their debts, also without a wallet here", async () => {
  const bank = makeBank();
  const slip = { tipoPagamento: "BOLETO" };
  // 703 + 261 = 964, while the third slip of 95 fits no such sum. The line gives no customer's
  // name, so the pair has to be found by amount among boletos.
  const [one, two, open] = [
    owe("rec", "Padaria Trigal", 703, slip),
    owe("rec", "Caio Vilaça", 261, slip),
    owe("rec", "Nair Fontoura", 95, slip),
  ];
  await bank.says([0, 964, "CREDITO COBRANCA"]);
  expect(await launched(bank, 964)).toMatch(/964,00 faltam em .+ e .+\(Padaria Trigal\)/);
  expect(await launched(bank, 964, "SIM")).toBe("done");
  expect([isPaid(one), isPaid(two), isPaid(open), bank.balance()]).toEqual([true, true, false, 964_00]);
});

it("boletos of a day are found among many others, also where one was paid weeks late", async () => {
  const bank = makeBank();
  const slip = (days: number) => ({ tipoPagamento: "BOLETO", vencimento: startOf(ago(days)) });
  // 1557.60 + 369.91 = 1927.51, and the two slips are 20 and 9 days old, so neither date helps
  // much.
  const paid = [owe("rec", "Padaria Trigal", 1557.6, slip(20)), owe("rec", "Caio Vilaça", 369.91, slip(9))];
  // Fourteen distractors with the same cents. Two of them end in .34 and so can't give 1927.51,
  // and three come to more than 2409, so the pair above stays the only combination made of one
  // kind.
  const others = Array.from({ length: 14 }, (_, place) => owe("rec", `Cliente ${place}`, 803.17 + place ** 3, slip(1)));
  await bank.says([0, 1927.51, "LIQUIDACAO COBRANCA"]);
  expect(await launched(bank, 1927.51)).toMatch(/1.927,51 faltam em .+ e .+/);
  expect(await launched(bank, 1927.51, "SIM")).toBe("done");
  expect([paid.every(isPaid), others.some(isPaid)]).toEqual([true, false]);
  // Takes the unpaid slips away, because so many open boletos would otherwise join the search in
  // later cases.
  for (const id of others) removeTitle(ana, titles(ana).get(id));
});

it("money that went to another account has the line that names it, though somebody was sent as much on that day", async () => {
  const bank = makeBank();
  const savings = ana.records(CaixaSchema).create({ nome: "Reserva Ipê", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" });
  // The transfer is in the books before the statement is read. Amounts here are in cents, so
  // 1000_00 is the 1000 of the two lines below, which fall on the same day and differ only in
  // their words.
  transferMoney(ana, {
    ...{ from: bank.caixaId, to: savings.id!, source: "TRANSFERENCIA", sourceId: "ipe" },
    items: [{ amount: 1000_00, tipoPagamento: "PIX" }],
  });
  await bank.says([0, -1000, "TRANSFERENCIA PIX DES: CARLOS MOURA"], [0, -1000, "TRANSF RESERVA IPE"]);
  // Nobody launches anything here: reading the file already joins the line that names the account,
  // with "IPE" found for "Ipê". The Pix to a person remains for the user.
  expect((await bank.lines("CONCILIADO")).map(({ descricao }) => descricao)).toEqual(["TRANSF RESERVA IPE"]);
});

it("a card company pays what is due today, and not a sale of nearly that amount days ahead", async () => {
  const bank = makeBank();
  const sold = (days: number) => ({ tipoPagamento: "CARTAO CREDITO", vencimento: startOf(ago(days)) });
  // The two sales due today make 125.74 × 2 = 251.48, exactly what the single sale four days ahead
  // is worth. The amount alone can't decide, so the due date has to.
  const due = [125.74, 125.74].map((valor) => owe("rec", "Quasar Card", valor, sold(0)));
  const ahead = owe("rec", "Quasar Card", 251.48, sold(-4));
  await bank.says([0, 251.48, "QUASAR CARD VENDAS CREDITO"]);
  // With two readings nothing is proposed for matching by itself; the line has to go through the
  // question.
  expect(await bank.suggests()).toEqual([]);
  expect(await launched(bank, 251.48, "SIM")).toBe("done");
  expect([...due, ahead].map(isPaid)).toEqual([true, true, false]);
  // The sale ahead is still open, as the case wants, and is removed so that it can't explain
  // another payout of the same card company below.
  removeTitle(ana, titles(ana).get(ahead));
});

// The customer owes 369.72 since 38 days ago and 297.43 today, and sends 295. That is close to
// today's debt, so it goes there and leaves 2.43, instead of following the rule that the oldest
// debt is paid first.
it("who rounds down what is due today pays that, and no part of what he has owed for weeks", async () => {
  const bank = makeBank();
  const customer = { pessoaId: ana.records(PersonSchema).create({ name: "Ivo Tranquilino" }).id };
  const [old, now] = [
    owe("rec", "Ivo Tranquilino", 369.72, { ...customer, vencimento: startOf(ago(38)) }),
    owe("rec", "Ivo Tranquilino", 297.43, customer),
  ];
  await bank.says([0, 295, "PIX RECEBIDO IVO TRANQUILINO"]);
  expect(await launched(bank, 295)).toMatch(/297,43 faltam em .+ 295,00 pagam uma parte/);
  expect(await launched(bank, 295, "SIM")).toBe("done");
  expect([old, now].map((id) => titles(ana).get(id).totalPago ?? 0)).toEqual([0, 295]);
  // The old debt was never touched and is taken out of the way.
  removeTitle(ana, titles(ana).get(old));
});

it.each([
  ["her own Pix", "Cida Moreira", [21.4], "PIX RECEBIDO CIDA MOREIRA"],
  ["one for the whole week", "Zilda Quintanilha", [22.13, 16.34], "PIX RECEBIDO ZILDA QUINTANILHA"],
  ["her son's", "Neide Rabelo", [34.7], "PIX RECEBIDO LUCAS RABELO"],
])(
  "what was sent for a debt that a neighbour then paid again in cash is her credit: %s",
  async (_, name, owed, text) => {
    const bank = makeBank();
    const pessoaId = ana.records(PersonSchema).create({ name }).id!;
    const debts = owed.map((valor) => owe("rec", name, valor, { pessoaId }));
    // The debts are dated 12 days back so that they existed when the Pix came 10 days ago. Without
    // this they would be younger than the money that was sent for them.
    for (const debt of debts) dateBack(ana, debt, startOf(ago(12)));
    const sent = sum(owed);
    // The line is read while the debts are still open, and the cash is booked afterwards. That
    // order makes the line the second payment of the same debts, although it carries the earlier
    // date.
    await bank.says([10, sent, text]);
    debts.forEach((debt, place) =>
      bookPayment(ana, debt, { id: newId(), situacao: "EFETIVADO", valor: owed[place]!, tipoPagamento: "DINHEIRO" }),
    );
    expect(await launched(bank, sent)).toMatch(/pagou duas vezes/);
    expect(await launched(bank, sent, "SIM")).toBe("done");
    // The whole amount becomes the customer's credit. For two debts that is 22.13 + 16.34 = 38.47;
    // in the last row the sender is a relative, and the credit still belongs to the person who
    // owed.
    expect(ana.records(CartaCreditoSchema).first({ match: { "pessoa.id": pessoaId } })?.saldo).toBe(sent);
  },
);

it("a payout from which a machine's rent was taken pays what was due by then, rather than what was sold later", async () => {
  const bank = makeBank();
  const sold = { tipoPagamento: "CARTAO DEBITO" };
  // Each row is the amount, the days since the sale and the days since it was due. The first two
  // make 113.42, of which 49.90 were kept, so 63.52 came. The third, 65.50, is nearer to that
  // amount but was sold a day after the payout.
  const sales = [
    [50.38, 27, 25],
    [63.04, 27, 25],
    [65.5, 24, 23],
  ].map(([valor, soldAgo, dueAgo]) => {
    const id = owe("rec", "Maquininha Jequitibá", valor!, { ...sold, vencimento: startOf(ago(dueAgo!)) });
    dateBack(ana, id, startOf(ago(soldAgo!)));
    return id;
  });
  await bank.says([25, 63.52, "MAQUININHA JEQUITIBA PAG DEBITO"]);
  // The pattern forbids a line break before the amount, so the two older sales have to be in the
  // first question and not in some later one.
  expect(await launched(bank, 63.52)).toMatch(/^MESMO_DINHEIRO: [^\n]*113,42 em aberto/);
  expect([await launched(bank, 63.52, "SIM"), isPaid(sales[2]!)]).toEqual(["done", false]);
});

// The flag does two things: with "SIM" the customer also has an open quote, and it is the answer
// given to the deposit. Without it the deposit must go through unasked; with it the money is kept
// as the customer's credit.
it.each(["", "SIM"])(
  "a deposit that the bank tells after its sale was cancelled goes back once%s",
  async (asCredit) => {
    const bank = makeBank();
    const nome = asCredit ? "Marina Duarte" : "Helena Prates";
    const pessoa = { id: ana.records(PersonSchema).create({ name: nome }).id, nome };
    const servicos = [{ id: "1", servicoNome: "Bancada", quantidade: 1, valorUnitario: 874 }];
    if (asCredit) createOrder(ana, { tipo: "orc", pessoa, servicos });
    const paid = { source: "PEDIDO", tipoPagamento: "PIX", pessoaId: pessoa.id, pessoaNome: nome } as const;
    // The payment is booked and reversed at once, so the two cancel out in the account. The bank
    // then shows the money that really came, which has to count again, once.
    reverseMovement(ana, bank.books(3, 437, paid).id!, "Cliente desistiu");
    await bank.says([3, 437, `PIX RECEBIDO ${nome}`]);
    expect([await launched(bank, 437, asCredit), bank.balance()]).toEqual(["done", 437_00]);
    const letter = () => ana.records(CartaCreditoSchema).first({ match: { "pessoa.id": pessoa.id } })?.saldo;
    expect(letter()).toBe(asCredit ? 437 : undefined);
    await bank.says([0, -437, `PIX ENVIADO ${nome}`]);
    // The refund finds the credit letter if there is one, and otherwise the deposit itself. In
    // both ways the account ends at 0.
    expect(await launched(bank, -437)).toContain(asCredit ? "são o saldo da carta de crédito" : "e voltam agora");
    expect([await launched(bank, -437, "SIM"), bank.balance()]).toEqual(["done", 0]);
    expect(letter()).toBe(asCredit ? 0 : undefined);
  },
);

it("who has paid twice gets all of it back and owes nothing again, though a fine had been taken from it", async () => {
  const bank = makeBank();
  // 80 of the 81.65 are paid in cash, leaving 1.65. The Pix of 80 first settles those 1.65 and the
  // other 78.35 become credit, which is how the later refund splits.
  const debt = owe("rec", "Rosa Alvim", 81.65);
  bookPayment(ana, debt, { id: newId(), situacao: "EFETIVADO", valor: 80, tipoPagamento: "DINHEIRO" });
  await bank.says([3, 80, "PIX RECEBIDO ROSA ALVIM"]);
  expect(await launched(bank, 80, "SIM")).toBe("done");
  await bank.says([1, -80, "PIX ENVIADO ROSA ALVIM"]);
  const asked = await launched(bank, -80);
  expect(asked).toMatch(/78,35 são o saldo da carta de crédito .+ Os outros R\$\s1,65 também voltam/);
  // The refund must not reopen the debt: of the 80 going back, 78.35 come from the credit, and the
  // 1.65 are given back without being claimed again.
  expect(asked).not.toContain("de novo em aberto");
  expect(await launched(bank, -80, "SIM")).toBe("done");
  const letter = ana.records(CartaCreditoSchema).first({ match: { "pessoa.nome": "Rosa Alvim" } });
  expect([letter?.saldo, await bank.lines("PENDENTE")]).toEqual([0, []]);
  // Who has a credit of about as much, and gets back what he had paid in cash, keeps the credit.
  const { pessoaId = "" } = titles(ana).get(debt);
  // A new credit of 78 bought in cash, beside a debt of 82 also paid in cash. A refund of 82 fits
  // the cash payment exactly and the credit only roughly, so the cash payment has to be named.
  const price = priceOfFound(ana, { valor: 78, pessoa: { id: pessoaId, nome: "Rosa Alvim" } });
  const next = owe("rec", "Rosa Alvim", 82, { pessoaId });
  for (const [id, valor] of [[price, 78] as const, [next, 82] as const])
    bookPayment(ana, id, { id: newId(), situacao: "EFETIVADO", valor, tipoPagamento: "DINHEIRO" });
  await bank.says([0, -82, "PIX ENVIADO ROSA ALVIM"]);
  expect(await launched(bank, -82)).toMatch(/82,00 vieram de Rosa Alvim em dinheiro/);
});

// Each sale comes with about 0.14 % less: 98.60 gives 98.46, 621.18 gives 620.31 and 207.06 gives
// 206.77. The lines come in a different order than the sales were created.
it("card sales that come in a line each are paid one by one, though their company keeps more than was agreed", async () => {
  const bank = makeBank();
  const sold = { tipoPagamento: "CARTAO DEBITO", vencimento: startOf(ago(0)) };
  const sales = [207.06, 98.6, 621.18].map((valor) => owe("rec", "Quasar Card", valor, sold));
  const come = [98.46, 620.31, 206.77];
  await bank.says(...come.map((valor): [number, number, string] => [0, valor, "QUASAR CARD VENDAS"]));
  const paid: boolean[][] = [];
  for (const valor of come) {
    expect(await launched(bank, valor, "SIM")).toBe("done");
    paid.push(sales.map(isPaid));
  }
  // One row after each line, with the sales in the order in which they were created. Exactly one
  // more is settled each time, so no line has taken a neighbour's sale or a part of it.
  expect(paid).toEqual([
    [false, true, false],
    [false, true, true],
    [true, true, true],
  ]);
});

// The same line is launched twice, with an opposite line of the same amount read in between. The
// second attempt must stop at the line's own state and leave the new line pending, rather than
// pair the two.
it("a line that somebody else has matched meanwhile takes no other line with it", async () => {
  const bank = makeBank();
  owe("rec", "Olavo Pinho", 127.3);
  await bank.says([1, 127.3, "PIX RECEBIDO OLAVO PINHO"]);
  const [line] = await bank.lines("PENDENTE");
  await bank.launches(line!.id, "SIM");
  await bank.says([0, -127.3, "PIX ENVIADO OLAVO PINHO"]);
  expect(await bank.launches(line!.id, "SIM")).toContain("já está conciliada");
  expect(await bank.lines("PENDENTE")).toHaveLength(1);
});

it("what a customer gets back is no expense, and his sale or letter is no longer paid", async () => {
  const bank = makeBank();
  // The sale is paid once by the first Pix. The second one finds nothing owed and becomes credit,
  // so the account holds 212.20 before anything goes back.
  const sale = sell(bank, "Gustavo Moura", 106.1);
  await bank.says([3, 106.1, "PIX RECEBIDO GUSTAVO MOURA"]);
  await launched(bank, 106.1, "SIM");
  // He pays once more, and gets it back; then all.
  await bank.says([2, 106.1, "PIX RECEBIDO GUSTAVO MOURA"]);
  await launched(bank, 106.1, "SIM");
  const letter = () => ana.records(CartaCreditoSchema).first({ match: { "pessoa.nome": "Gustavo Moura" } })?.saldo ?? 0;
  expect([letter(), bank.balance()]).toEqual([106.1, 212_20]);
  await bank.says([1, -106.1, "PIX ENVIADO GUSTAVO MOURA"]);
  const asked = await launched(bank, -106.1);
  expect(asked).toMatch(/106,10 são o saldo da carta de crédito/);
  // The first refund is covered by the credit alone, so the sale stays paid. Only the second one,
  // when no credit is left, undoes the sale's payment.
  expect(asked).not.toContain("de novo em aberto");
  expect([await launched(bank, -106.1, "SIM"), letter(), bank.balance()]).toEqual(["done", 0, 106_10]);
  await bank.says([0, -106.1, "PIX ENVIADO GUSTAVO MOURA"]);
  expect(await launched(bank, -106.1)).toMatch(/vieram de Gustavo Moura .+, e voltam agora/);
  expect([await launched(bank, -106.1, "SIM"), bank.balance()]).toEqual(["done", 0]);
  // After both refunds the order is open again and no line is waiting, while the balance is back
  // at 0.
  expect([orders(ana).get(sale).situacao, await bank.lines("PENDENTE")]).toEqual(["PENDENTE", []]);
});

it("money that is booked already is found though the bank has kept a fee of it, or is days late", async () => {
  const bank = makeBank();
  // Booked with the full 108 although the bank will show 106.92: the 1.08 are its fee of 1 %. The
  // second receipt is dated five days ago and its line today, which tests the distance in time
  // instead of the amount.
  bank.books(0, 108, { tipoPagamento: "PIX", pessoaNome: "Iris Campos" });
  bank.books(5, 59, { tipoPagamento: "PIX" });
  await bank.says([0, 106.92, "PIX RECEBIDO IRIS CAMPOS"], [0, 59, "PIX RECEBIDO"]);
  expect(await launched(bank, 106.92)).toMatch(/108,00 já estão em .+ 1,08 fica como tarifa/);
  expect([await launched(bank, 106.92, "SIM"), await launched(bank, 59, "SIM")]).toEqual(["done", "done"]);
  // 106.92 + 59 = 165.92: the accounts follow what the bank has credited and not the 108 that were
  // typed.
  expect(bank.balance()).toBe(165_92);
});

it("what a customer has sent together with money that is booked already pays what he owes, and is there once", async () => {
  const bank = makeBank();
  bank.books(0, 100, { tipoPagamento: "PIX", pessoaNome: "Nelson Braga" });
  const debt = owe("rec", "Nelson Braga", 45);
  await bank.says([0, 150, "PIX RECEBIDO NELSON BRAGA"]);
  // One line of 150 splits in three: 100 that were already booked, 45 that settle the debt, and 5
  // left over as new money.
  expect(await launched(bank, 150)).toMatch(
    /100,00 já estão .+ 50,00 pagam o que está em aberto .+, e R\$.5,00 são lança/,
  );
  expect([await launched(bank, 150, "SIM"), isPaid(debt), bank.balance()]).toEqual(["done", true, 150_00]);

  // Another one sends it in two parts, of which the second has yet to come.
  bank.books(1, 200, { tipoPagamento: "PIX", pessoaNome: "Olga Pires" });
  await bank.says([1, 130, "PIX RECEBIDO OLGA PIRES"]);
  // The question is only asked here and not answered, so the 130 stay pending. When the other 70
  // arrive, both lines together explain the booked 200 and can be proposed.
  expect(await launched(bank, 130)).toMatch(/200,00 já estão .+ 70,00 a menos/);
  await bank.says([0, 70, "TED OLGA PIRES"]);
  // Both lines are matched to the single receipt in one go. The balance of 350.00 is the 150 from
  // before plus these 200.
  expect(await bank.matches(await bank.suggests())).toMatchObject({ conciliados: "2", erros: [] });
  expect(bank.balance()).toBe(350_00);
});

it("a sale or debt of just this amount is asked about whoever has paid it, and proposed for nobody else's money", async () => {
  const bank = makeBank();
  const sale = sell(bank, "Amanda Torres", 101.11);
  ana.records(PersonSchema).create({ name: "Pedro Almeida" });
  const debt = owe("rec", "Quincas Borba", 111);
  await bank.says([0, 101.11, "PIX RECEBIDO"], [0, 111, "PIX RECEBIDO PEDRO ALMEIDA"]);
  // Nothing is proposed by itself: one line names nobody, and the other names a registered person
  // who isn't the debtor. The exact amount is only enough for a question.
  expect(await bank.suggests()).toEqual([]);
  expect([await launched(bank, 101.11), await launched(bank, 111)]).toEqual([
    expect.stringContaining("de Amanda Torres"),
    expect.stringContaining("(Quincas Borba)"),
  ]);
  expect([await launched(bank, 101.11, "SIM"), await launched(bank, 111, "SIM")]).toEqual(["done", "done"]);
  expect([orders(ana).get(sale).situacao, isPaid(debt), bank.balance()]).toEqual(["FECHADO", true, 212_11]);
});

it("a bill that a customer's wife pays once more is his credit, and no sale", async () => {
  const bank = makeBank();
  const bill = owe("rec", "Auto Center Juruá Ltda", 696.9);
  await bank.says([5, 696.9, "LIQ COBRANCA AUTO CENTER JURUA"], [4, 696.9, "PIX RECEBIDO MARLI TENDAL"]);
  const itens = await bank.suggests();
  // Both lines have the amount of the bill, and only the proposal that belongs to it is accepted.
  // What is left pending is the payment by the other person, which launched then picks by its
  // amount.
  await bank.call("conciliar", { itens: itens.filter(({ contaId }) => contaId === bill) });
  expect(await launched(bank, 696.9)).toMatch(/Juruá Ltda já pagou R\$.696,90 em .+ paga por outra pessoa/);
  expect(await launched(bank, 696.9, "SIM")).toBe("done");
  const letter = ana.records(CartaCreditoSchema).first({ match: { "pessoa.nome": "Auto Center Juruá Ltda" } });
  // The credit goes to the customer whose bill it was and not to the person who sent the money.
  expect([isPaid(bill), letter?.saldo]).toEqual([true, 696.9]);
});

it("a supplier's bill that was paid once more is to come back, and no expense", async () => {
  const bank = makeBank();
  const bill = owe("pag", "Ortocama Indústria de Colchões", 3240);
  const words = "PAG BOLETO ORTOCAMA IND COLCHOES";
  await bank.says([6, -3240, words], [4, -3240, words], [1, 3240, "PIX RECEBIDO ORTOCAMA IND COLCHOES"]);
  const itens = await bank.suggests();
  // slice(0, 1) accepts one line even if both are proposed for the one bill, so that the second
  // payment is left for the question.
  await bank.call("conciliar", { itens: itens.filter(({ contaId }) => contaId === bill).slice(0, 1) });
  expect(isPaid(bill)).toBe(true);
  expect(await launched(bank, -3240)).toMatch(/já recebeu R\$.3\.240,00 em .+ foi pago duas vezes/);
  expect(await launched(bank, -3240, "SIM")).toBe("done");
  const back = () => titles(ana).first({ match: { origem: "PAGO_DUAS_VEZES" } });
  // Paying twice creates a receivable of its own with the marker PAGO_DUAS_VEZES. It keeps the
  // bill's category, so what comes back reduces the same cost.
  expect([back()?.valorAberto, back()?.planoContaId]).toEqual([3240, titles(ana).get(bill).planoContaId]);
  const [came] = (await bank.suggests()).filter(({ contaId }) => contaId === back()!.id);
  await bank.call("conciliar", { itens: [came] });
  // Two payments out and one back: -3240 - 3240 + 3240 = -3240, the price of one bill.
  expect([isPaid(back()!.id!), bank.balance()]).toEqual([true, -3240_00]);
});

it("what a supplier had let off and got all the same is to come back, and no expense", async () => {
  const bank = makeBank();
  const bill = owe("pag", "Florestal Ipoema SA", 4400);
  // Lowers the bill from 4400 to 3960, passing the new state and the former one. The bank then
  // takes the old price, so 440 were paid although they had been let off.
  keepTitle(ana, { ...titles(ana).get(bill), valor: 3960 }, titles(ana).get(bill));
  await bank.says([0, -4400, "PAG BOLETO FLORESTAL IPOEMA"]);
  expect(await launched(bank, -4400)).toMatch(/Os outros R\$.440,00 tinham sido descontados dela/);
  expect(await launched(bank, -4400, "SIM")).toBe("done");
  const back = titles(ana).first({ match: { origem: "PAGO_DUAS_VEZES", pessoaNome: "Florestal Ipoema SA" } });
  // The bill is settled at 3960 and the other 440 become a claim on the supplier. The check of the
  // books is empty at this point, so the cases before have to leave them consistent as well.
  expect([isPaid(bill), back?.valorAberto, bank.balance(), moneyFaults(ana)]).toEqual([true, 440, -4400_00, []]);
});

it("who pays for a relative or a friend pays no part of his own debts, and no money comes twice", async () => {
  const bank = makeBank();
  // The payer has a debt of her own of 400, which both transfers could reduce in part. Each of
  // them fits somebody else's entry exactly, and that has to win.
  const own = owe("rec", "Neusa Prado", 400);
  const husbands = owe("rec", "Davi Prado", 261.5);
  bank.books(0, 203.7, { tipoPagamento: "PIX", pessoaNome: "Saulo Reis" });
  await bank.says([0, 261.5, "PIX RECEBIDO NEUSA PRADO"], [0, 203.7, "PIX RECEBIDO NEUSA PRADO"]);
  expect([await launched(bank, 261.5), await launched(bank, 203.7)]).toEqual([
    expect.stringContaining("(Davi Prado)"),
    expect.stringMatching(/203,70 já estão em .+Saulo Reis/),
  ]);
  expect([await launched(bank, 261.5, "SIM"), await launched(bank, 203.7, "SIM")]).toEqual(["done", "done"]);
  // 261.50 + 203.70 = 465.20: the booked receipt is counted once, and nothing was put towards her
  // own debt.
  expect([isPaid(husbands), titles(ana).get(own).totalPago ?? 0, bank.balance()]).toEqual([true, 0, 465_20]);

  // Or the rest of a work that he ordered months ago.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse(startOf(ago(60))) });
  const order = sell(bank, "Davi Prado", 500);
  vi.useRealTimers();
  // Takes the first Pix method in the store, which may belong to the bank of another case. The
  // balance isn't checked after this point, so its account doesn't matter here.
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).first({ match: { tipoPagamento: "PIX" } })!;
  await shop.call(ana, "POST", `/pedidos/${order}/payments`, { payments: [{ formaPagamentoId, valorPago: 313 }] });
  await bank.says([0, 187, "PIX RECEBIDO NEUSA PRADO"]);
  // 500 - 313 = 187 is what the order still lacks. The match is by this rest and not by the
  // order's total.
  expect(await launched(bank, 187)).toMatch(/187,00 faltam em .+, de Davi Prado/);
  expect([await launched(bank, 187, "SIM"), orders(ana).get(order).situacao]).toEqual(["done", "FECHADO"]);

  // Or for both at once.
  const next = owe("rec", "Davi Prado", 141.5);
  await bank.says([0, 541.5, "PIX RECEBIDO NEUSA PRADO"]);
  // 400 + 141.50 = 541.50: one transfer for a debt of the payer and one of a relative.
  expect(await launched(bank, 541.5)).toMatch(/541,50 faltam em .+\(Davi Prado\) e .+\(Neusa Prado\)/);
  expect([await launched(bank, 541.5, "SIM"), isPaid(next), isPaid(own)]).toEqual(["done", true, true]);

  // Or this month for both children, rather than two months for one of them.
  const children = ["Ivo Taborda", "Lia Taborda"].map((name) => {
    const first = owe("rec", name, 183.3);
    owe("rec", name, 183.3, { vencimento: startOf(ago(-30)), pessoaId: titles(ana).get(first).pessoaId });
    return first;
  });
  await bank.says([0, 366.6, "PIX RECEBIDO RENATO TABORDA"]);
  expect([await launched(bank, 366.6, "SIM"), children.map(isPaid)]).toEqual(["done", [true, true]]);
});

it("what was entered for a relative is found, though others have sent as much some days before", async () => {
  const bank = makeBank();
  owe("rec", "Yara Furtado", 345);
  bank.books(0, 345, { tipoPagamento: "PIX", pessoaNome: "Raul Furtado" });
  await bank.says([2, 345, "PIX RECEBIDO NILO BRAGA"], [0, 345, "PIX RECEBIDO YARA FURTADO"]);
  // Two lines have the same amount, so launched can't be used: it would take whichever is listed
  // first.
  const line = (await bank.lines("PENDENTE")).find(({ descricao }) => descricao?.includes("YARA"));
  // The receipt of today carries a relative's name. It has to be found for this sender, although
  // the debtor of the same amount is the sender herself and an older line of 345 exists.
  expect(await bank.launches(line?.id)).toMatch(/345,00 já estão em .+Raul Furtado/);
});

it("who has sent the deposit and the rest for somebody else is found, though the rest is read first", async () => {
  const bank = makeBank();
  const order = sell(bank, "Jonas Lacerda", 690);
  // An order of exactly 390, which would fit the second transfer alone. The transfer of 300 from
  // the same sender makes 690 with it, and that reading has to come first.
  sell(bank, "Heitor Esteves", 390);
  await bank.says([6, 300, "PIX RECEBIDO LORENA PIRES"], [1, 390, "PIX RECEBIDO LORENA PIRES"]);
  expect(await launched(bank, 390)).toMatch(
    /^\w+: R\$\s690,00 faltam em .+, de Jonas Lacerda\. R\$\s390,00 e os R\$\s300,00 do extrato de .+ pagam tudo/,
  );
  // Answering for one line settles the other as well: nothing is pending afterwards, although the
  // 300 were never launched.
  expect([await launched(bank, 390, "SIM"), await bank.lines("PENDENTE")]).toEqual(["done", []]);
  expect([orders(ana).get(order).situacao, bank.balance()]).toEqual(["FECHADO", 690_00]);
});

it("a sale is received where its money came, whichever account its payment method names", async () => {
  const bank = makeBank();
  // The order's payment method is tied to another bank, created in the same expression. The sale
  // has to be received in the account whose statement shows the money.
  const order = sell(makeBank(), "Querubim Lopes", 912.7);
  await bank.says([0, 912.7, "PIX RECEBIDO QUERUBIM LOPES"]);
  expect([await launched(bank, 912.7, "SIM"), orders(ana).get(order).situacao]).toEqual(["done", "FECHADO"]);
  expect(bank.balance()).toBe(912_70);
});

it("the bill of the company's own card is no second expense beside its purchases", async () => {
  const [bank, card] = [makeBank(), makeBank()];
  // Turns a test bank into a credit card account, so that its negative balance is what the company
  // owes on the card.
  ana.records(CaixaSchema).update(card.caixaId, { nome: "Cartão Azul", tipo: "TIPO_CAIXA_CARTAO", tipoMoeda: "BRL" });
  card.books(20, -480);
  card.books(12, -1970);
  // A second card without any purchases, to show that the bill is attributed by what is owed on a
  // card and that an empty card explains nothing.
  const other = makeBank();
  ana.records(CaixaSchema).update(other.caixaId, { nome: "Cartão Verde", tipo: "TIPO_CAIXA_CARTAO", tipoMoeda: "BRL" });
  // A supplier's bill of exactly the card bill's amount, 480 + 1970 = 2450. The line's words speak
  // of a card, so it must not be proposed for this.
  owe("pag", "Vidraçaria Norte", 2450);
  await bank.says(
    [0, -2450, "PAGTO FATURA CARTAO VISA"],
    [0, -77, "FATURA ENERGIA"],
    [0, -31, "CARTAO DEBITO PADARIA"],
  );
  expect(await bank.suggests()).toEqual([]);
  expect(await launched(bank, -2450)).toMatch(/2\.450,00 pagam a fatura de .Cartão Azul.: as compras já são despesas/);
  for (const valor of [-77, -31]) expect(await launched(bank, valor)).toBe("done");
  // Paying the card moves money between accounts: the card goes to 0. The bank holds -2450 - 77 -
  // 31 = -2558, where only the last two are expenses of their own.
  expect([await launched(bank, -2450, "SIM"), card.balance(), bank.balance()]).toEqual(["done", 0, -2558_00]);

  // What nobody has entered of it is new.
  card.books(3, -100);
  await bank.says([0, -160, "GASTOS CARTAO DE CREDITO"], [0, -95, "PAGTO FATURA CARTAO VERDE"]);
  expect(await launched(bank, -95)).toBe("done");
  // The card owes 100 and its bill is 160. The 100 clear the card, and the remaining 60 are
  // purchases nobody had entered, so they become an expense now.
  expect(await launched(bank, -160)).toMatch(/100,00 pagam a fatura .+ Os outros R\$.60,00 são lançados/);
  // -2558 - 95 - 160 = -2813. The line for the other card went through unasked, since there is no
  // debt on that card to clear.
  expect([await launched(bank, -160, "SIM"), card.balance(), bank.balance()]).toEqual(["done", 0, -2813_00]);
});

it("bills that were paid with the company's card are no second expense once its own bill is paid", async () => {
  // Works in a company of its own. The case about card money typed as cash uses it again and
  // expects no open title there, so the bills made here have to be paid when this case ends.
  const own = shop.as("clinica.admin");
  const bank = testBank(shop, own);
  // At the till its money goes to the bank.
  const method = { nome: "Cartão", tipoPagamento: "CARTAO CREDITO", caixaId: bank.caixaId };
  const formaPagamentoId = own.records(PaymentMethodSchema).create(method).id;
  for (const valor of [300, 250]) {
    const [bill] = makeTitles(own, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [
      { key: "1", descricao: "Farinha", valor, vencimento: startOf(ago(9)) },
    ]);
    bookPayment(own, bill!.id!, { id: newId(), formaPagamentoId, valor });
  }
  await bank.says([0, -550, "PAGTO FATURA CARTAO"]);
  expect(await launched(bank, -550)).toMatch(
    /550,00 pagam a fatura de .Cartão da empresa.: as compras já são despesas/,
  );
  expect([await launched(bank, -550, "SIM"), bank.balance()]).toEqual(["done", -550_00]);
  // Both bills, 300 + 250, were collected in a separate card account, and the payment of 550 has
  // brought it back to zero.
  expect(balanceOf(own, accountOf(own, "Cartão da empresa").id!)).toBe(0);

  // With several cards, each way of paying may name its own.
  const blue = own.records(CaixaSchema).create({ nome: "Azul", tipo: "TIPO_CAIXA_CARTAO", tipoMoeda: "BRL" }).id!;
  const byBlue = own.records(PaymentMethodSchema).create({ ...method, nome: "Cartão Azul", caixaId: blue }).id;
  const [bill] = makeTitles(own, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [
    { key: "1", descricao: "Farinha", valor: 80, vencimento: startOf(ago(9)) },
  ]);
  bookPayment(own, bill!.id!, { id: newId(), formaPagamentoId: byBlue, valor: 80 });
  // A method that itself names a card account is booked there and not in the general card account.
  expect(balanceOf(own, blue)).toBe(-80_00);
});

it("an advance that was launched before its bill or order was entered counts in it", async () => {
  const bank = makeBank();
  // Two advances of 1500 and 500, one of them 100 days old, for a bill of 6000 that is entered
  // later. 1500 + 500 + 4000 = 6000, and the age of the first must not keep it out.
  await bank.says([100, -1500, "PIX ENVIADO LAURO FARIA"], [9, -500, "PIX ENVIADO LAURO FARIA"]);
  await bank.says([9, 700, "PIX RECEBIDO IRIS DANTAS"]);
  for (const valor of [-1500, -500, 700]) expect(await launched(bank, valor)).toBe("done");
  // Both the bill and the order are entered after their advances have been launched as new money,
  // so the advances have to be converted instead of counted again.
  const [bill, order] = [owe("pag", "Lauro Faria", 6000), sell(bank, "Iris Dantas", 3000)];
  await bank.says([0, -4000, "PIX ENVIADO LAURO FARIA"], [0, 2300, "PIX RECEBIDO IRIS DANTAS"]);
  expect(await launched(bank, -4000)).toMatch(/4\.000,00, os R\$.500,00 .+ e os R\$.1\.500,00 .+ pagam tudo/);
  expect([await launched(bank, -4000, "SIM"), await launched(bank, 2300, "SIM")]).toEqual(["done", "done"]);
  expect([isPaid(bill), orders(ana).get(order).situacao, bank.balance()]).toEqual([true, "FECHADO", -3000_00]);
  // Until today the account held what the bank had said.
  expect(balanceOf(ana, bank.caixaId, startOf(ago(1)))).toBe(-1300_00);

  // Or in the first stage of a work.
  await bank.says([8, 500, "PIX RECEBIDO OTTO MELLO"]);
  expect(await launched(bank, 500)).toBe("done");
  const work = sell(bank, "Otto Mello", 2000);
  await bank.says([0, 100, "PIX RECEBIDO OTTO MELLO"]);
  // Several readings come back, one in each line of text. This picks the one that joins the
  // earlier 500, to be handed back as the chosen question.
  const question = (await launched(bank, 100)).split("\n").find((one) => one.includes("que foram lançados"));
  expect(question).toMatch(/100,00 e os R\$.500,00 .+ pagam o que vence primeiro/);
  const { id = "" } = (await bank.lines("PENDENTE")).find(({ valor }) => valor === 100)!;
  await bank.call("lancar", { lancamentoId: id, descricao: "Pix", mesmoDinheiro: "SIM", pergunta: question });
  // 2000 - 500 - 100 = 1400 are still owed. The balance grew by 600 from -3000 to -2400, which
  // shows that the 500 were not booked twice.
  expect([owedCents(orders(ana).get(work)), bank.balance()]).toEqual([1400_00, -2400_00]);
});

it("a line that was matched with the wrong debt leaves its account as the bank said on each day", async () => {
  const bank = makeBank();
  // Two debts of the same amount under similar names, so that the wrong one can be matched and
  // then replaced.
  const [wrong, right] = ["Celso Pires", "Celina Pires"].map((name) => owe("rec", name, 333));
  await bank.says([9, 333, "PIX RECEBIDO"]);
  const [{ id: lancamentoId }] = await bank.lines("PENDENTE");
  await bank.call("conciliar", { itens: [{ lancamentoId, contaId: wrong }] });
  await bank.call("desconciliar", { lancamentoIds: [lancamentoId] });
  await bank.call("conciliar", { itens: [{ lancamentoId, contaId: right }] });
  expect([isPaid(wrong!), isPaid(right!), bank.balance()]).toEqual([false, true, 333_00]);
  // The money was dated nine days ago, so five days ago it had to be in the account. Undoing and
  // matching anew must keep the bank's date and not put the correction on today.
  expect(balanceOf(ana, bank.caixaId, startOf(ago(5)))).toBe(333_00);
});

it("asks nothing about what is new, though somebody else got as much on that day", async () => {
  const bank = makeBank();
  for (const name of ["Wilma Costa", "Walter Nunes"]) ana.records(PersonSchema).create({ name });
  // Somebody else's bill is overdue, and is none of it.
  owe("pag", "Torrefação Mata", 109, { vencimento: startOf(ago(9)) });
  owe("pag", "Gráfica Veloz", 60);
  await bank.says(
    ...([
      [0, 113, "PIX RECEBIDO WILMA COSTA"],
      [0, -113, "PIX ENVIADO WALTER NUNES"],
      [0, -111, "COMPRA CARTAO DROGARIA"],
      [0, -60, "SAQUE 24H"],
      [0, 60, "PIX RECEBIDO WILMA COSTA"],
    ] as [number, number, string][]),
  );
  expect(await bank.suggests()).toEqual([]);
  for (const valor of [113, -113, -111, -60, 60]) expect(await launched(bank, valor)).toBe("done");
});

it("money of whom the bank names is nobody else's, though its amount fits others", async () => {
  const bank = makeBank();
  // Two buildings owe the same 907 and differ by one word. The bank writes both of the other words
  // shortened, so the remaining name has to decide.
  const [, solar] = ["Aurora", "Solar"].map((name) => owe("rec", `Condomínio Edifício ${name}`, 907));
  // 310 + 191 = 501 would explain the second line by amount. The named customer owes 1002, of
  // which 501 are half, and that has to be asked about instead.
  for (const valor of [310, 191]) owe("rec", "Cielo", valor, { tipoPagamento: "CARTAO CREDITO" });
  sell(bank, "Heitor Lopes", 1002);
  await bank.says([0, 907, "TED COND EDIF SOLAR"], [0, 501, "PIX RECEBIDO HEITOR LOPES"]);
  expect((await bank.suggests()).map(({ contaId }) => contaId)).toEqual([solar]);
  expect(await launched(bank, 501)).toMatch(/Heitor Lopes tem R\$.1\.002,00 em aberto/);
});

it("cash that is carried to the bank or fetched there changes its place, and is no income or expense", async () => {
  const bank = makeBank();
  const till = accountOf(ana).id!;
  // The shared drawer carries cash of other cases, so its balance is measured first and compared
  // afterwards rather than expected as a fixed number.
  const inTill = balanceOf(ana, till);
  bank.books(3, 840, { account: till, tipoPagamento: "DINHEIRO" });
  // Somebody owes just as much, and has not come to the bank with it.
  owe("rec", "Norma Vidal", 840);
  await bank.says([1, 840, "DP DINH AG 0123"]);
  expect(await bank.suggests()).toEqual([]);
  const [carried] = await bank.lines("PENDENTE");
  // The 840 that were put into the drawer after measuring have left it again for the bank, so it
  // is back at the amount measured.
  expect([await bank.launches(carried!.id, "SIM"), balanceOf(ana, till), bank.balance()]).toEqual([
    "done",
    inTill,
    840_00,
  ]);
  await bank.drops(carried!);
  expect(bank.balance()).toBe(0);

  const cofre = ana.records(CaixaSchema).create({ nome: "Cofre", tipo: "TIPO_CAIXA_DINHEIRO", tipoMoeda: "BRL" }).id!;
  bank.books(3, 840, { account: cofre, tipoPagamento: "DINHEIRO" });
  await bank.says([0, 500, "DEPÓSITO EM DINHEIRO"]);
  const [line] = await bank.lines("PENDENTE");
  // 500 is less than the 840 in the strongbox. A deposit of a part still has to be seen as coming
  // from there.
  expect(await bank.launches(line!.id)).toMatch(/500,00 em dinheiro parecem vir de "Cofre"/);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect([balanceOf(ana, cofre), bank.balance()]).toEqual([340_00, 500_00]);
  await bank.drops(line!);
  expect([balanceOf(ana, cofre), bank.balance()]).toEqual([840_00, 0]);
  await bank.says([0, -300, "SAQUE 24H"]);
  const [fetched] = await bank.lines("PENDENTE");
  // After the deposit was undone the box holds 840 again. Fetching 300 from the bank puts them
  // into it: 840 + 300 = 1140, while the bank stands at -300.
  expect([await bank.launches(fetched!.id, "SIM"), balanceOf(ana, cofre), bank.balance()]).toEqual([
    "done",
    1140_00,
    -300_00,
  ]);
});

it("cash that a drawer has given for the bank leaves it once, also where nobody had said where it goes", async () => {
  const bank = makeBank();
  const till = accountOf(ana).id!;
  await shop.call(ana, "POST", "/fechamento-caixa/suprimento", { valor: 700 });
  // Taking the cash out of the drawer is already in its books before the bank tells of the
  // deposit. The balance is measured after this step for that reason.
  await shop.call(ana, "POST", "/fechamento-caixa/sangria", { valor: 610, motivo: "Depósito" });
  const inTill = balanceOf(ana, till);
  await bank.says([0, 610, "DEP DINHEIRO ATM"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/610,00 saíram do caixa em .+: Sangria de caixa: Depósito/);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  // The drawer stays at the measured amount: the deposit uses the 610 that had left it and takes
  // no second 610.
  expect([balanceOf(ana, till), bank.balance()]).toEqual([inTill, 610_00]);
  await bank.drops(line!);
  // Undoing the line removes the bank's side only. The cash was taken out of the drawer all the
  // same, so that stays as it was.
  expect([balanceOf(ana, till), bank.balance()]).toEqual([inTill, 0]);
});

it("what a customer sends beyond his debts stays his, and is no income beside them", async () => {
  const bank = makeBank();
  const pessoa = ana.records(PersonSchema).create({ name: "Quitanda Sol Ltda" });
  // Origin PEDIDO marks the debt as coming from a sale. The customer sends 149.40 for 124.50, and
  // the other 24.90 become a credit letter.
  const [debt] = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [
    { key: "1", descricao: "Venda", valor: 124.5, pessoaId: pessoa.id, pessoaNome: pessoa.name },
  ]);
  await bank.says([0, 149.4, "PIX RECEBIDO QUITANDA SOL"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/R\$.124,50 em aberto em 1 conta\. R\$.24,90 vieram a mais/);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  const letter = () => ana.records(CartaCreditoSchema).first({ match: { "pessoa.id": pessoa.id } });
  expect([titles(ana).get(debt!.id!).situacao, letter()?.saldo, bank.balance()]).toEqual(["QUITADO", 24.9, 149_40]);
  await bank.drops(line!);
  const owed = titles(ana).list({ match: { pessoaId: pessoa.id, situacao: "PENDENTE" } });
  // Undoing has to reverse both halves: the debt is open with its full 124.50, and the letter is
  // cancelled so that it can't be spent.
  expect([owed.map(({ divida }) => divida), letter()?.situacao, bank.balance()]).toEqual([[124.5], "CANCELADA", 0]);
});

it.each([
  [
    "rec" as const,
    "CHEQUE",
    "DEP CHEQUE ROLAMENTOS VAZ",
    "CHQ DEVOLVIDO MOT 11",
    /entraram em cheque de Rolamentos Vaz/,
  ],
  ["pag" as const, "PIX", "PIX ENVIADO ROLAMENTOS VAZ", "PIX DEVOLVIDO ROLAMENTOS VAZ", /foram pagos a Rolamentos Vaz/],
])(
  "what was paid in vain is owed again, and is neither expense nor income (%s)",
  async (tipo, tipoPagamento, ...told) => {
    // `told` collects the two texts of the bank and the expected question, in that order. The sign
    // of the first line follows from the kind of debt, and the second line has the opposite one.
    const bank = makeBank();
    const valor = tipo === "rec" ? 377.9 : 288.4;
    const { id: pessoaId } = ana.records(PersonSchema).create({ name: "Rolamentos Vaz Ltda" });
    const debt = { descricao: "Peças", valor, vencimento: startOf(ago(4)), pessoaNome: "Rolamentos Vaz Ltda" };
    const [title] = makeTitles(ana, { tipo, origem: "NFE", origemId: newId() }, [{ key: newId(), pessoaId, ...debt }]);
    bookPayment(ana, title!.id!, {
      id: newId(),
      valor,
      caixaId: bank.caixaId,
      tipoPagamento,
      situacao: "LANCADO",
    });
    const amount = tipo === "rec" ? valor : -valor;
    const [came, back, question] = told as [string, string, RegExp];
    await bank.says([1, amount, came], [0, -amount, back]);
    const line = (await bank.lines("PENDENTE")).find(({ descricao }) => descricao === back);
    expect(await bank.launches(line!.id)).toMatch(question);
    expect(await bank.launches(line!.id, "SIM")).toBe("done");
    // The debt is open again and the two movements cancel out. One answer settles both lines,
    // since none is pending afterwards.
    expect([titles(ana).get(title!.id!).situacao, bank.balance()]).toEqual(["PENDENTE", 0]);
    expect(await bank.lines("PENDENTE")).toEqual([]);
  },
);

it("whoever launches a line chooses what it is, and is asked anew about nothing but what came since", async () => {
  const bank = makeBank();
  const booked = bank.books(1, 331, { tipoPagamento: "PIX", descricao: "Venda sem nome" });
  const own = owe("rec", "Zeno Aranha", 331);
  await bank.says([0, 331, "PIX RECEBIDO ZENO ARANHA"], [0, 331, "PIX RECEBIDO ZENO ARANHA"]);
  // Splits the answer into its single readings and strips the prefix, so that each element can be
  // passed back unchanged as the question that the user has chosen.
  const asked = async (id = "", ...answer: string[]) =>
    (await bank.launches(id, ...answer)).replace("MESMO_DINHEIRO: ", "").split("\n");
  const [one, two] = await bank.lines("PENDENTE");
  const possible = await asked(one!.id);
  expect(possible).toEqual([expect.stringContaining("Venda sem nome"), expect.stringContaining("(Zeno Aranha)")]);
  // The second reading is chosen, so the money goes to the debt and the booked receipt stays free
  // for the other line.
  expect([await bank.launches(one!.id, "SIM", possible[1]), isPaid(own)]).toEqual(["done", true]);

  // A yes to what a colleague has settled books nothing else, and a no is none to what he has entered since.
  expect(await asked(two!.id, "SIM", possible[1])).toEqual([possible[0]]);
  const next = owe("rec", "Zeno Aranha", 331);
  // A refusal covers only the reading that was shown. The debt entered in the meantime is new to
  // the user and is asked about before the line may go in as new money.
  expect(await asked(two!.id, "NAO", possible[0])).toEqual([expect.stringContaining("(Zeno Aranha)")]);
  expect(await bank.launches(two!.id, "SIM", possible[0])).toBe("done");
  expect([movementsOfLine((await bank.lines("CONCILIADO")).find(({ id }) => id === two!.id)!), isPaid(next)]).toEqual([
    [booked.id],
    false,
  ]);
  // 331 × 2: one line paid the debt and the other stands for the receipt that was already booked,
  // so two lines give exactly two amounts.
  expect(bank.balance()).toBe(662_00);
});

it("money that was launched as new, and is a customer's, pays what he owes once its line is undone", async () => {
  const bank = makeBank();
  await bank.says([0, 317, "PIX RECEBIDO"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toBe("done");
  const debt = owe("rec", "Marta Vidal", 317);
  await bank.call("desconciliar", { lancamentoIds: [line!.id] });
  expect(await bank.launches(line!.id)).toMatch(/317,00 estão em aberto na conta nº .*Marta Vidal/);
  // Undoing the match leaves the launched 317 in the account while the line is pending again.
  // Accepting the question then turns that entry into the debt's payment, so the balance doesn't
  // change.
  expect([isPaid(debt), bank.balance()]).toEqual([false, 317_00]);
  expect([await bank.launches(line!.id, "SIM"), isPaid(debt), bank.balance()]).toEqual(["done", true, 317_00]);
});

it("a father who pays a part of the wedding leaves no income beside what the bride owes", async () => {
  const bank = makeBank();
  const order = sell(bank, "Marina Toledo", 9720);
  await bank.says([0, 3000, "PIX RECEBIDO JORGE TOLEDO"]);
  // No amount fits here: 3000 is only a part of 9720. The shared family name is what leads to the
  // question, and 6720 are left to pay.
  expect(await launched(bank, 3000)).toMatch(/9\.720,00 faltam em .*, de Marina Toledo. R\$.3\.000,00 pagam uma parte/);
  expect([await launched(bank, 3000, "SIM"), orders(ana).get(order).divida, bank.balance()]).toEqual([
    "done",
    6720,
    3000_00,
  ]);
});

it("boletos are recognised though the bank has kept its fee, whether they were paid here before or not", async () => {
  const bank = makeBank();
  const slip = { tipoPagamento: "BOLETO", vencimento: startOf(ago(1)) };
  const debts = [812, 177].map((valor) => owe("rec", `Bazar ${valor}`, valor, slip));
  // Two receipts were booked as 1500 + 310 = 1810, of which the bank credits 1803. The two open
  // debts make 812 + 177 = 989 and come as 984.10. Both lines are short by a fee, one against
  // receipts and one against debts.
  bank.books(2, 1500);
  bank.books(2, 310);
  await bank.says([1, 1803, "CREDITO COBRANCA"], [0, 984.1, "LIQUIDACAO COBRANCA"]);
  expect(await launched(bank, 1803)).toMatch(/1\.810,00 já estão em .+ 7,00 não vieram/);
  expect(await launched(bank, 984.1)).toMatch(/989,00 faltam em .+ 4,90 não vieram/);
  expect([await launched(bank, 1803, "SIM"), await launched(bank, 984.1, "SIM")]).toEqual(["done", "done"]);
  expect([debts.map(isPaid), bank.balance()]).toEqual([[true, true], 2787_10]);
  for (const line of await bank.lines("CONCILIADO")) await bank.drops(line);
  // After undoing, the receipts booked by hand remain with their full 1810, while the debts are
  // open again and both fees are gone.
  expect([debts.map(isPaid), bank.balance()]).toEqual([[false, false], 1810_00]);
});

it("boletos of the system in which the company worked before are credited less a fee as well", async () => {
  const bank = makeBank();
  // importadaEm marks debts taken over from elsewhere, and they carry no way of paying. They still
  // have to be recognised as boletos: 99.90 - 2.50 = 97.40.
  const importadaEm = startOf(ago(5));
  const debts = [99.9, 241.45].map((valor) =>
    owe("rec", `Empório ${valor}`, valor, { importadaEm, vencimento: startOf(ago(1)) }),
  );
  await bank.says([0, 97.4, "LIQ COBRANCA SIMPLES"]);
  expect(await launched(bank, 97.4)).toMatch(/99,90 faltam em .+ 2,50 não vieram/);
  expect([await launched(bank, 97.4, "SIM"), debts.map(isPaid)]).toEqual(["done", [true, false]]);
});

it("credit for returned goods that a customer gets in money is worth nothing more", async () => {
  const bank = makeBank();
  const pessoa = ana.records(PersonSchema).create({ name: "Ludmila Sá Couto" });
  // A letter for returned goods, so no money has come in for it. Paying it out therefore leaves
  // the account at -218.30, with the letter at 0.
  const { id = "" } = issueLetter(ana, {
    ...{ pessoa: { id: pessoa.id, nome: pessoa.name }, valor: 218.3 },
    ...{ origem: "DEVOLUCAO", origemId: newId() },
  });
  const letter = () => ana.records(CartaCreditoSchema).get(id).saldo;
  await bank.says([0, -218.3, "PIX ENVIADO LUDMILA SA COUTO"]);
  expect(await launched(bank, -218.3)).toMatch(/218,30 são o saldo da carta de crédito/);
  expect([await launched(bank, -218.3, "SIM"), letter(), bank.balance()]).toEqual(["done", 0, -218_30]);
  // The money was somebody else's: she is owed it still, until that is cancelled, too.
  await bank.drops((await bank.lines("CONCILIADO"))[0]!);
  const rest = titles(ana).first({ match: { pessoaId: pessoa.id, situacao: "PENDENTE" } });
  // Undoing the payout doesn't refill the letter. The amount is still owed to the customer in
  // money as an open title, and only cancelling that title gives the credit back.
  expect([letter(), rest?.divida, bank.balance()]).toEqual([0, 218.3, 0]);
  await shop.call(ana, "POST", "/contas/cancelar", { id: rest!.id, motivo: "Fica com o crédito" });
  expect(letter()).toBe(218.3);
});

it("what is sent for returned goods belongs to their return, which pays nothing a second time", async () => {
  const bank = makeBank();
  const returns = ana.records(DevolucaoSchema);
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Marta Quaresma" }).id, nome: "Marta Quaresma" };
  const finished = { situacao: "FINALIZADA", dataHoraFinalizacao: startOf(ago(1)) };
  const { id = "" } = returns.create({ ...finished, numero: 71, total: 36.9, pessoa });
  // A second return of the same total without a customer. The number in the question shows that
  // the right one of the two was found.
  returns.create({ ...finished, numero: 72, total: 36.9 });
  await bank.says([0, -36.9, "PIX ENVIADO - MARTA QUARESMA"]);
  expect(await launched(bank, -36.9)).toMatch(/36,90 são da devolução nº 71, de Marta Quaresma/);
  expect([await launched(bank, -36.9, "SIM"), bank.balance()]).toEqual(["done", -36_90]);
  const [line] = await bank.lines("CONCILIADO");
  const { valorDinheiro, movimentoCaixaId } = returns.get(id);
  // The return records the amount paid in money and the movement that paid it. This link is what
  // stops a second payout for the same return.
  expect([valorDinheiro, movimentoCaixaId]).toEqual([36.9, ...movementsOfLine(line!)]);
  // It was somebody else's, and hers is sent later.
  await bank.drops(line!);
  // Undoing the line also frees the return again, which the next line shows by getting the same
  // question.
  expect(bank.balance()).toBe(0);
  await bank.says([0, -36.9, "PIX MARTA QUARESMA"]);
  expect(await launched(bank, -36.9)).toMatch(/36,90 são da devolução nº 71/);
});

it("whoever gets his freight back with what he had returned owes nothing for the sale, and has no credit left", async () => {
  const told: unknown[] = [];
  // The first round has a return without a letter, the second one with a letter for it, because
  // `place` is 0 and then 1. In both, 390 for the goods and 20 of freight go back in one transfer
  // of 410.
  for (const [place, name] of ["Odila Fontoura", "Zulmira Prestes"].entries()) {
    const bank = makeBank();
    const sale = orders(ana).get(sell(bank, name, 410));
    const { pessoa = {} } = sale;
    await bank.says([2, 410, `PIX RECEBIDO ${name}`]);
    await launched(bank, 410, "SIM");
    const finished = { situacao: "FINALIZADA", dataHoraFinalizacao: startOf(ago(1)) };
    const record = { ...finished, numero: 80 + place, vendaId: sale.id, total: 390, pessoa };
    const { id: origemId } = ana.records(DevolucaoSchema).create(record);
    const letter = place ? issueLetter(ana, { pessoa, valor: 390, origem: "DEVOLUCAO", origemId }) : undefined;
    if (letter) ana.records(DevolucaoSchema).update(origemId!, { ...record, cartaCreditoId: letter.id });
    await bank.says([0, -410, `PIX ENVIADO ${name}`]);
    told.push(await launched(bank, -410), await launched(bank, -410, "SIM"), bank.balance());
    if (letter) expect(ana.records(CartaCreditoSchema).get(letter.id!).saldo).toBe(0);
  }
  // Three results per round: the question, the answer and the balance. The patterns are anchored
  // at both ends, so no further reading may follow.
  expect(told).toEqual([
    expect.stringMatching(
      /^MESMO_DINHEIRO: R\$\s390,00 são da devolução nº 80.* Os outros R\$\s20,00 também voltam ao cliente\.$/,
    ),
    ...["done", 0],
    expect.stringMatching(
      /^MESMO_DINHEIRO: R\$\s390,00 são o saldo da carta.* Os outros R\$\s20,00 também voltam ao cliente\.$/,
    ),
    ...["done", 0],
  ]);
  // Finished as paid back by Pix, the return is known, and the freight is no bank's fee.
  const bank = makeBank();
  const pessoaNome = ana.records(PersonSchema).create({ name: "Iracema Dutra" }).name;
  // Here the 390 are already booked as the return's payment. The bank shows 410, and the extra 20
  // must be explained as going back to the customer and not as a fee.
  bank.books(1, -390, { source: "DEVOLUCAO", tipoPagamento: "PIX", descricao: "Devolução nº 82: Pix", pessoaNome });
  await bank.says([0, -410, "PIX ENVIADO IRACEMA DUTRA"]);
  expect(await launched(bank, -410)).toMatch(/^[^\n]*Devolução nº 82[^\n]* Os outros R\$\s20,00[^\n]*$/);
});

it("a likely possibility hides no other one: an unnamed sale, or the bill that was paid with the least interest", async () => {
  const bank = makeBank();
  bank.books(3, 263.4, { tipoPagamento: "PIX", descricao: "Outra venda" });
  const sale = sell(bank, "Balcão", 263.4);
  // Two overdue bills below the 741.30 that the bank took: 727 would mean 14.30 of interest and
  // 690 would mean 51.30. Both are offered, the one with the smaller surplus first.
  const [much, little] = [690, 727].map((valor) =>
    owe("pag", `Gráfica ${valor}`, valor, { vencimento: startOf(ago(9)) }),
  );
  await bank.says([0, 263.4, "PIX RECEBIDO GERALDO MAIA"], [0, -741.3, "INT PAG TIT BANCO 033"]);
  const asked = async (valor: number) => (await launched(bank, valor)).split("\n");
  expect(await asked(263.4)).toEqual([expect.stringContaining("Outra venda"), expect.stringContaining("Balcão")]);
  expect(await asked(-741.3)).toEqual([expect.stringContaining("Gráfica 727"), expect.stringContaining("Gráfica 690")]);
  // Accepting without naming a reading follows the first, so the bill of 727 is paid and the other
  // stays open.
  expect([await launched(bank, -741.3, "SIM"), isPaid(little!), isPaid(much!)]).toEqual(["done", true, false]);
  expect(orders(ana).get(sale).situacao).toBe("PENDENTE");
});

it("what a stranger has sent by mistake and gets back is neither income nor expense", async () => {
  const bank = makeBank();
  await bank.says([9, 251.5, "PIX RECEBIDO CARLA FONTES"]);
  const [came] = await bank.lines("PENDENTE");
  // Launched directly and without an answer, as money of somebody who isn't in the register. The
  // later refund can therefore only be found by the words of the line.
  const launch = { lancamentoId: came!.id, descricao: came!.descricao };
  await bank.call("lancar", launch);
  await bank.says([1, -251.5, "PIX ENVIADO CARLA FONTES"]);
  expect(await launched(bank, -251.5)).toMatch(/251,50 vieram de PIX RECEBIDO CARLA FONTES .+ voltam agora/);
  expect([await launched(bank, -251.5, "SIM"), bank.balance()]).toEqual(["done", 0]);
});

// Runs in its place in the file and so checks the books as the cases above have left them; what is
// added below isn't covered by it.
it("leaves books that add up", () => expect(moneyFaults(ana)).toEqual([]));

it("a little more than a share need not be the bank's fee", async () => {
  const bank = makeBank();
  // 140 were booked and 150 left the account. The 10 may be a fee or new money, so both readings
  // have to be offered, each in a line of its own.
  bank.books(1, -140, { tipoPagamento: "PIX", pessoaNome: "Tânia Melo" });
  await bank.says([1, -150, "PIX ENVIADO TANIA MELO"]);
  expect(await launched(bank, -150)).toMatch(
    /10,00 fica como tarifa do banco\.\n.*10,00 são lançados como dinheiro novo/,
  );
});

it("shares that were paid together are known in the bank's line, though the tips went with them", async () => {
  const bank = makeBank();
  const pessoaId = ana.records(PersonSchema).create({ name: "Rosa Prado" }).id;
  const share = { tipoPagamento: "PIX", pessoaId, pessoaNome: "Rosa Prado" };
  // The four shares make 502 and the bank shows 512, so 10 went along as tips.
  for (const amount of [-30, -125, -130, -217]) bank.books(1, amount, share);
  // A further commission of 130, equal to one of the paid shares. It must stay open, since the
  // line is explained by what was already booked.
  const next = makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, [
    { key: "next", descricao: "Comissão", valor: 130, pessoaId, vencimento: new Date().toISOString() },
  ])[0]!;
  await bank.says([1, -512, "PIX ENVIADO ROSA PRADO"]);
  expect(await launched(bank, -512)).toMatch(/502,00 já estão em .*4 movimentos de Rosa Prado.*10,00 são lançados/);
  expect(await launched(bank, -512, "SIM")).toBe("done");
  expect([isPaid(next.id!), bank.balance()]).toEqual([false, -512_00]);
});

it("who pays a whole instalment, though goods of it went back, pays this one before the next", async () => {
  const bank = makeBank();
  const first = owe("rec", "Zulmira Abreu", 87.7, { vencimento: startOf(ago(-1)) });
  const { pessoaId, pessoaNome } = titles(ana).get(first);
  const next = { key: "2", descricao: "Conta", valor: 87.7, vencimento: startOf(ago(-8)), pessoaId, pessoaNome };
  const [{ id: second = "" }] = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: newId() }, [next]);
  // Returned goods take 30 off the first instalment, which leaves 57.70. The id starts with the
  // kind of origin, followed by a fresh id.
  lowerPayable(ana, first, { id: `devolucao-${newId()}:1`, amount: 30_00, reason: "Devolução" });
  await bank.says([0, 87.7, "PIX ZULMIRA ABREU"]);
  expect(await bank.suggests()).toEqual([]);
  expect(await launched(bank, 87.7)).toMatch(/145,40 em aberto em 2 contas.*vence primeiro/);
  expect(await launched(bank, 87.7, "SIM")).toBe("done");
  // The 87.70 settle the 57.70 first, and the other 30 go to the second instalment: 87.70 - 30 =
  // 57.70 stay open there. Matching the second one by its exact amount would have left the earlier
  // one unpaid.
  expect([isPaid(first), titles(ana).get(second).valorAberto]).toEqual([true, 57.7]);
});

it("a supplier takes what he owes for returned goods off his next boleto, though the bank names nobody", async () => {
  const bank = makeBank();
  const bill = owe("pag", "Borracha Aurora", 1469.33, { vencimento: startOf(ago(0)) });
  const { pessoaId, pessoaNome } = titles(ana).get(bill);
  // The bank's line for this one is read later.
  const before = { key: "2", descricao: "Conta", valor: 1469.32, vencimento: startOf(ago(14)), pessoaId, pessoaNome };
  const [earlier] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [before]);
  const [credit] = makeTitles(ana, { tipo: "rec", origem: "DEVOLUCAO_COMPRA", origemId: newId() }, [
    { key: "credito", descricao: "Mercadorias devolvidas", valor: 192, pessoaId, pessoaNome },
  ]);
  await bank.says([0, -1277.33, "PAGAMENTO DE BOLETO"]);
  // The line names no supplier. The bill and the claim are found because their difference is the
  // amount that left the account.
  expect(await launched(bank, -1277.33)).toMatch(/192,00 que não saíram são o que deve/);
  expect(await launched(bank, -1277.33, "SIM")).toBe("done");
  expect([isPaid(bill), isPaid(credit!.id!), bank.balance()]).toEqual([true, true, -1277_33]);
  expect(isPaid(earlier!.id!)).toBe(false);
});

it("wages come with the commissions of the month before, however many sales brought them", async () => {
  const bank = makeBank();
  const wage = owe("pag", "Caio Marola", 1900);
  const { pessoaId, pessoaNome } = titles(ana).get(wage);
  // Forty commissions of 1.07, 1.08 and so on, each due a day after the one before. The first
  // thirty come to 32.10 + 4.35 = 36.45, so the wage of 1900 with them is 1936.45.
  const earned = Array.from({ length: 40 }, (_, place) => {
    const line = { key: "1", descricao: "Comissão", valor: 1.07 + place / 100, vencimento: startOf(ago(39 - place)) };
    return makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, [{ ...line, pessoaId, pessoaNome }]);
  }).map(([title]) => title!.id!);
  await bank.says([0, -1936.45, "PIX ENVIADO CAIO MAROLA"]);
  expect(await launched(bank, -1936.45, "SIM")).toBe("done");
  // Exactly the thirty oldest are paid. The ten later ones stay open, which shows that the set is
  // cut off by date and not filled up with whatever fits.
  expect([wage, ...earned].map(isPaid)).toEqual([true, ...earned.map((_, place) => place < 30)]);
});

it("commissions that are due on one day of each month are paid by the month in which they were earned", async () => {
  const bank = makeBank();
  const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: "Eva Marola" });
  // Each row is days since the sale, days since it was due and the amount. The last two are due on
  // the same day, 26 days ago, but were earned 45 and 29 days ago.
  const earned = [
    [57, 54, 20],
    [45, 26, 80],
    [29, 26, 3],
  ].map(([sold = 0, due = 0, valor = 0]) => {
    const line = { key: "1", descricao: "Comissão", valor, vencimento: startOf(ago(due)), pessoaId, pessoaNome };
    const [title] = makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, [line]);
    // The date of origin decides here and not the due date: 20 + 80 = 100 belong to the older
    // months, and the 3 are left for the next payment. Without dateBack all three would look as if
    // they had arisen today.
    dateBack(ana, title!.id!, startOf(ago(sold)));
    return title!.id!;
  });
  await bank.says([25, -2000, "PIX ENVIADO EVA MAROLA"]);
  expect(await launched(bank, -2000)).toMatch(/100,00 em aberto em 2 comissões\. Os outros R\$.1\.900,00 são lançados/);
  expect([await launched(bank, -2000, "SIM"), ...earned.map(isPaid)]).toEqual(["done", true, true, false]);
});

it("a wage that nobody has entered leaves the commissions of the month open that has just begun", async () => {
  const bank = makeBank();
  const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: "Dora Marola" });
  // 1902.70 is 1800 and the older commission of 102.70. The younger one was also due before the
  // payment, 29 days ago against 27, so its date alone would not keep it out.
  const [before, since] = [102.7, 7.84].map((valor, place) => {
    const line = { key: "1", descricao: "Comissão", valor, vencimento: startOf(ago([31, 29][place]!)) };
    const sale = { tipo: "pag", origem: "COMISSAO", origemId: newId() } as const;
    return makeTitles(ana, sale, [{ ...line, pessoaId, pessoaNome }])[0]!.id!;
  });
  await bank.says([27, -1902.7, "PIX ENVIADO DORA MAROLA"]);
  expect(await launched(bank, -1902.7)).toMatch(
    /102,70 em aberto em 1 comissão\. Os outros R\$.1\.800,00 são lançados/,
  );
  expect([await launched(bank, -1902.7, "SIM"), isPaid(before!), isPaid(since!)]).toEqual(["done", true, false]);
});

it("a wage pays no commission that was earned after it, also in a company's first month", async () => {
  const bank = makeBank();
  const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: "Lucas Marola" });
  // The commissions are due 26 and 22 days ago, and the wage went out 24 days ago. Only the first
  // can be in it: 1900 - 31.18 = 1868.82 are new.
  const [before, since] = [31.18, 20.52].map((valor, place) => {
    const line = { key: "1", descricao: "Comissão", valor, vencimento: startOf(ago([26, 22][place]!)) };
    const sale = { tipo: "pag", origem: "COMISSAO", origemId: newId() } as const;
    return makeTitles(ana, sale, [{ ...line, pessoaId, pessoaNome }])[0]!.id!;
  });
  await bank.says([24, -1900, "PIX ENVIADO LUCAS MAROLA"]);
  expect(await launched(bank, -1900)).toMatch(/31,18 em aberto em 1 comissão\. Os outros R\$.1\.868,82 são lançados/);
  expect([await launched(bank, -1900, "SIM"), isPaid(before!), isPaid(since!)]).toEqual(["done", true, false]);
});

it("commissions are paid by their own transfer, though one more came up on the same day, by a payment in the same file", async () => {
  const bank = makeBank();
  const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: "Iago Marola" });
  // All five are due on the same day and make 21.95. The transfer is 15.48, which is all of them
  // but the 6.47, so the sum has to be found by leaving one out.
  const earned = [6.47, 2, 3.65, 7.18, 2.65].map((valor) => {
    const line = { key: "1", descricao: "Comissão", valor, vencimento: startOf(ago(1)), pessoaId, pessoaNome };
    return makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, [line])[0]!.id!;
  });
  await bank.says([1, -15.48, "PIX ENVIADO IAGO MAROLA"]);
  expect(await launched(bank, -15.48)).toMatch(/15,48 faltam em conta nº/);
  expect([await launched(bank, -15.48, "SIM"), ...earned.map(isPaid)]).toEqual(["done", false, true, true, true, true]);
});

it("a seller's commissions are found in his wage, though his bank calls him otherwise", async () => {
  const bank = makeBank();
  const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: "Beto Ramalhete" });
  const earned = [310.4, 153.61].map((valor) => {
    const line = { key: "1", descricao: "Comissão", valor, vencimento: startOf(ago(3)), pessoaId, pessoaNome };
    return makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, [line])[0]!.id!;
  });
  // The bank writes a longer first name than the register has, and the family name is the same.
  // The first transfer of 1800 has no match; the second is the same 1800 plus 310.40 + 153.61 =
  // 464.01.
  await bank.says([2, -1800, "PIX ENVIADO ROBERTO RAMALHETE"], [1, -2264.01, "PIX ENVIADO ROBERTO RAMALHETE"]);
  expect(await launched(bank, -1800)).toBe("done");
  expect(await launched(bank, -2264.01)).toMatch(
    /464,01 em aberto em 2 comissões\. Os outros R\$.1\.800,00 são lançados/,
  );
  expect([await launched(bank, -2264.01, "SIM"), ...earned.map(isPaid)]).toEqual(["done", true, true]);
});

it("an instalment of which the card company pays a cent more or less is proposed, and nothing of it stays open", async () => {
  const bank = makeBank();
  const due = { tipoPagamento: "CARTAO CREDITO", vencimento: startOf(ago(0)) };
  const sales = [643.53, 651.7].map((valor) => owe("rec", "Quasar Card", valor, due));
  // Each card line differs by one cent from its sale, in one case less and in one more. The third
  // line is also a cent off, but its text names no card company, so it gets no proposal.
  await bank.says([0, 643.52, "QUASAR CARD CREDITO"], [0, 651.71, "QUASAR CARD CREDITO"], [0, 643.54, "DEPOSITO"]);
  const itens = await bank.suggests();
  // Compared after sorting, because the order of the proposals is of no matter here. The cent
  // counts as settled, while the balance follows the bank: 643.52 + 651.71 = 1295.23.
  expect(itens.map(({ contaId }) => contaId).toSorted()).toEqual(sales.toSorted());
  await bank.call("conciliar", { itens });
  expect([sales.map(isPaid), bank.balance()]).toEqual([[true, true], 1295_23]);
});

it("a card company that pays a sale in more parts than were typed pays that one, and not an earlier day's", async () => {
  const bank = makeBank();
  // Sales under a company's name without a registered person, so matching has to work with
  // pessoaNome alone. Two spellings that share their first word occur below.
  const sold = (valor: number, days: number, pessoaNome = "Ondina Visa") => {
    const line = { key: "1", descricao: "Venda", valor, vencimento: startOf(ago(days)), pessoaNome };
    const sale = { tipo: "rec", origem: "PEDIDO", origemId: newId() } as const;
    return makeTitles(ana, sale, [{ ...line, tipoPagamento: "CARTAO CREDITO" }])[0]!.id!;
  };
  // 215.52 were due 14 days ago and 448.47 five days ago. The payout of 148.26 comes four days ago
  // and is put on the nearer sale, which keeps 448.47 - 148.26 = 300.21.
  const [earlier, inParts] = [sold(215.52, 14), sold(448.47, 5)];
  await bank.says([4, 148.26, "ONDINA VISA ELO"]);
  expect(await launched(bank, 148.26)).toMatch(/448,47 em aberto em 1 conta.*148,26 pagam/);
  expect(await launched(bank, 148.26, "SIM")).toBe("done");
  expect([earlier, inParts].map((id) => titles(ana).get(id).divida)).toEqual([215.52, 300.21]);
  // Its rest hides nothing of what a weekend brings in one line.
  const weekend = [sold(183.21, 2, "Ondina Elo"), sold(339.71, 1)];
  await bank.says([0, 520.11, "ONDINA VISA ELO"]);
  expect(await launched(bank, 520.11)).toMatch(/522,92 em aberto em 2 contas.*2,81 a menos/);
  expect([await launched(bank, 520.11, "SIM"), ...weekend.map(isPaid)]).toEqual(["done", true, true]);
});

it.each([true, false])(
  "wages that were entered in one sum and sent to each by a line of his own are paid once: paid before %s",
  async (isPaidBefore) => {
    const bank = makeBank();
    // Eighteen wages from 1301 to 1318, which come to 23571. They are entered as one bill, while
    // the bank shows a line for each.
    const wages = Array.from({ length: 18 }, (_, place) => 1301 + place);
    const valor = wages.reduce((sum, wage) => sum + wage, 0);
    const line = { key: "1", descricao: "Salários", valor, vencimento: startOf(ago(0)) };
    const { id = "" } = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [line])[0]!;
    if (isPaidBefore) bookPayment(ana, id, { id: newId(), situacao: "EFETIVADO", valor, caixaId: bank.caixaId });
    await bank.says([0, -75, "POSTO"], ...wages.map((wage): [number, number, string] => [0, -wage, `PIX N${wage}`]));
    // Launching one line explains all eighteen, either by the payment already booked or by the
    // open bill together with the 17 other outgoing lines.
    expect(await launched(bank, -1301)).toMatch(isPaidBefore ? /já estão/ : /17 outras saídas/);
    expect(await launched(bank, -1301, "SIM")).toBe("done");
    // Just the fuel line of 75 is left pending: the other seventeen wage lines were settled by the
    // same answer, and the balance is the sum of the wages.
    expect([isPaid(id), bank.balance(), (await bank.lines("PENDENTE")).length]).toEqual([true, -valor * 100, 1]);
  },
);

it("a wage that is sent with the commissions pays its part of the bill for all wages", async () => {
  const bank = makeBank();
  for (const name of ["Nara Quintela", "Olavo Quirino"])
    ana.records(PersonSchema).create({ name, tags: [{ value: "employee" }] });
  const nara = ana.records(PersonSchema).first({ match: { name: "Nara Quintela" } })!;
  const [pessoaId, pessoaNome] = [nara.id, nara.name];
  const line = { key: "1", descricao: "Salários", valor: 2709, vencimento: startOf(ago(0)) };
  const wages = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [line])[0]!.id!;
  const earned = { ...line, descricao: "Comissão", valor: 340.57, vencimento: startOf(ago(35)), pessoaId, pessoaNome };
  const [commission, latest] = [earned, { ...earned, valor: 7, vencimento: startOf(ago(0)) }].map(
    (one) => makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, [one])[0]!.id!,
  );
  // The wages of 2709 are sent as 1809 and 900. The second transfer also carries the commission of
  // 340.57, which gives 1240.57.
  await bank.says([0, -1809, "PIX ENVIADO OLAVO QUIRINO"], [0, -1240.57, "PIX ENVIADO NARA QUINTELA"]);
  expect(await launched(bank, -1809)).toMatch(/1\.809,00 pagam uma parte da conta/);
  expect(await launched(bank, -1809, "SIM")).toBe("done");
  expect(await launched(bank, -1240.57)).toMatch(
    /340,57 em aberto.*900,00 pagam a conta.*\n.*347,57 em aberto em 2 comissões/,
  );
  expect(await launched(bank, -1240.57, "SIM")).toBe("done");
  expect([isPaid(wages), isPaid(commission!), isPaid(latest!)]).toEqual([true, true, false]);
});

it("a month that a stranger pays is found, though it bears a fine by now", async () => {
  const bank = makeBank();
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId });
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Ulda Quitéria" }).id, nome: "Ulda Quitéria" };
  const servicos = [{ id: "1", servicoNome: "Vaga", quantidade: 1, valorUnitario: 223 }];
  const monthly = { recurrenceType: "MONTHLY", recurrenceIncrement: 1 } as const;
  // The month is three days late, and 2.07 % of 223 are 4.62. The stranger pays the plain 223
  // without it.
  const contract = { ...monthly, startDate: startOf(ago(3)), dueDate: startOf(ago(3)), multaPercentual: 2.07 };
  const { id = "" } = createOrder(ana, { tipo: "TIPO_CONTRACT", pessoa, servicos, contract });
  await bank.says([1, 223, "PIX RECEBIDO CLARA MENDES"]);
  expect(await launched(bank, 223)).toMatch(/223,00 faltam em .*Ulda Quitéria, sem R\$\s4,62 de multa/);
  // The fine that wasn't paid is let go together with the payment, so the month closes instead of
  // staying open for 4.62.
  expect([await launched(bank, 223, "SIM"), orders(ana).get(id).situacao]).toEqual(["done", "FECHADO"]);
});

it("who pays some months of his contract ahead isn't asked for them again", async () => {
  const bank = makeBank();
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Vicente Quaresma" }).id, nome: "Vicente Quaresma" };
  const servicos = [{ id: "1", servicoNome: "Vaga", quantidade: 1, valorUnitario: 221 }];
  const monthly = { recurrenceType: "MONTHLY", recurrenceIncrement: 1 } as const;
  const contract = { ...monthly, startDate: startOf(ago(3)), dueDate: startOf(ago(3)) };
  const { id = "" } = createOrder(ana, { tipo: "TIPO_CONTRACT", pessoa, servicos, contract });
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId });
  // 221 for the present month and 663 = 3 × 221 for the coming ones. The contract has no such
  // months yet when the money arrives.
  await bank.says([1, 221, "PIX RECEBIDO VICENTE QUARESMA"], [0, 663, "PIX RECEBIDO VICENTE QUARESMA"]);
  expect(await launched(bank, 221, "SIM")).toBe("done");
  expect(orders(ana).get(id).situacao).toBe("FECHADO");
  expect(await launched(bank, 663)).toMatch(/663,00 pagam adiantado as próximas 3 cobranças/);
  expect(await launched(bank, 663, "SIM")).toBe("done");
  const cycles = () => orders(ana).list({ match: { "pessoa.id": pessoa.id } });
  // Paying ahead has created three further cycles, each of them closed, beside the one that was
  // paid first.
  expect(cycles().map(({ situacao }) => situacao)).toEqual(Array(4).fill("FECHADO"));
  // The same with a month that is open.
  renew(ana, cycles().find(isLatest)!.id!);
  await bank.says([0, 442, "PIX RECEBIDO VICENTE QUARESMA"]);
  expect(await launched(bank, 442)).toMatch(/221,00 em aberto .* Mais R\$.221,00 pagam adiantado a próxima cobrança/);
  expect([await launched(bank, 442, "SIM"), cycles().length]).toEqual(["done", 6]);
  expect(cycles().every(({ situacao }) => situacao === "FECHADO")).toBe(true);
});

it("who pays for a sale that was cancelled meanwhile has credit, unless he has ordered the same anew", async () => {
  const bank = makeBank();
  const sale = sell(bank, "Odila Serpa", 147);
  await shop.call(ana, "POST", `/pedidos/${sale}/cancel`, { reason: "Não pagou" });
  await bank.says([0, 147, "PIX RECEBIDO ODILA SERPA"]);
  expect(await launched(bank, 147)).toMatch(/147,00 são o valor do Pedido.*Odila Serpa, cancelado.*ficam como crédito/);
  const { pessoa, servicos } = orders(ana).get(sale);
  const { id } = createOrder(ana, { tipo: "ped", pessoa, servicos });
  // The pattern allows a single sentence: as soon as an open order of 147 exists, the cancelled
  // one is no longer mentioned.
  expect(await launched(bank, 147)).toMatch(/^MESMO_DINHEIRO: R\$\s147,00 faltam em [^.]*\.$/);
  await shop.call(ana, "DELETE", `/pedidos/${id}`);
  // The new order is deleted first, so that the old one is the only explanation again. `hard`
  // removes the cancelled order itself, and the question must still know the customer and tell
  // that it was deleted.
  await shop.call(ana, "DELETE", `/pedidos/${sale}`, { hard: true });
  expect(await launched(bank, 147)).toMatch(/Odila Serpa, excluído em/);
  expect(await launched(bank, 147, "SIM")).toBe("done");
  expect(ana.records(CartaCreditoSchema).first({ match: { "pessoa.id": pessoa!.id } })?.saldo).toBe(147);
});

it("who has got back a part of a cancelled sale has no credit for what he had paid, though his refund was typed by hand", async () => {
  const bank = makeBank();
  const sale = sell(bank, "Otília Bragança", 147);
  await shop.call(ana, "POST", `/pedidos/${sale}/cancel`, { reason: "Desistiu" });
  // The refund is typed by hand without a customer's name or any link to the sale. The bank's line
  // of -97 is matched to it in the next step.
  bank.books(0, -97, { descricao: "Devolução" });
  await bank.says([3, 147, "PIX RECEBIDO OTILIA BRAGANCA"], [0, -97, "PIX ENVIADO OTILIA BRAGANCA"]);
  await bank.matches(await bank.suggests());
  // The 147 go in without a question and leave 147 - 97 = 50 with the company. Offering them as
  // credit would ignore the part that has already gone back.
  expect([await launched(bank, 147), bank.balance()]).toEqual(["done", 50_00]);
});

it("a cancelled sale explains one payment, and its credit goes back to nobody who had paid as much for herself", async () => {
  const bank = makeBank();
  const cancelled = sell(bank, "Jonas Quaresma", 121.3);
  await shop.call(ana, "POST", `/pedidos/${cancelled}/cancel`, { reason: "Não pagou" });
  await bank.says([7, 121.3, "PIX RECEBIDO JONAS QUARESMA"]);
  expect(await launched(bank, 121.3, "SIM")).toBe("done");
  await bank.says([6, 121.3, "PIX RECEBIDO JONAS QUARESMA"]);
  // The cancelled order was used up by the first payment of the same amount, so the second one
  // must not be explained by it again. Answering "NAO" lets it in as new money.
  expect(await launched(bank, 121.3)).not.toContain("cancelado");
  expect(await launched(bank, 121.3, "NAO")).toBe("done");
  sell(bank, "Marina Quaresma", 121.3);
  await bank.says([5, 121.3, "PIX RECEBIDO MARINA QUARESMA"], [1, -121.3, "PIX ENVIADO MARINA QUARESMA"]);
  expect(await launched(bank, 121.3, "SIM")).toBe("done");
  // The refund names another customer of the same family name, who had paid the same amount. Her
  // own payment has to be found first, ahead of the relative's credit.
  expect(await launched(bank, -121.3)).toMatch(/^MESMO_DINHEIRO: R\$\s121,30 vieram de Marina Quaresma/);
});

it("who pays two months in one transfer, without the fine of the late one, pays each of them once", async () => {
  const bank = makeBank();
  const late = owe("rec", "Condomínio Edifício Lagoa Vista", 1980, {
    vencimento: startOf(ago(25)),
    multaPercentual: 2,
  });
  const { pessoaId, pessoaNome } = titles(ana).get(late);
  const line = { key: "1", descricao: "Mês", valor: 1980, vencimento: startOf(ago(-5)), pessoaId, pessoaNome };
  const next = makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: newId() }, [line])[0]!.id!;
  // 2 × 1980 = 3960, sent without the fine of 39.60 on the late month. What is open comes to
  // 3999.60.
  await bank.says([0, 3960, "PIX RECEBIDO COND EDIF LAGOA VISTA"]);
  expect(await launched(bank, 3960)).toMatch(/3\.999,60 em aberto em 2 contas.*3\.960,00 pagam o que vence primeiro/);
  expect(await launched(bank, 3960, "SIM")).toBe("done");
  // The late month takes its full 2019.60 with the fine, and the rest goes to the next one, which
  // keeps 39.60. Each month is touched once, and the shortfall isn't lost.
  expect([isPaid(late), titles(ana).get(next).valorAberto]).toEqual([true, 39.6]);
});

it("who has paid his boleto and sends as much once more has credit, also where the bank shortens his name", async () => {
  const bank = makeBank();
  const debt = owe("rec", "Condomínio Edifício Pedra Azul", 1983);
  // The bill is already paid in the books, and the first line is the bank's credit of that
  // payment. The second line of the same amount comes by Pix and finds nothing open, so it is the
  // customer's credit.
  bookPayment(ana, debt, { id: newId(), situacao: "EFETIVADO", valor: 1983, caixaId: bank.caixaId });
  await bank.says([0, 1983, "LIQ COBRANCA"]);
  await bank.says([0, 1983, "PIX RECEBIDO COND EDIF PEDRA AZUL"]);
  expect(await launched(bank, 1983)).toMatch(/Pedra Azul.*crédito/);
});

it("the bill of a company that banks call CIA is paid by its line, though they take a little more", async () => {
  const bank = makeBank();
  owe("pag", "Companhia de Saneamento", 600);
  await bank.says([0, -612.4, "DEB AUT CIA SANEAMENTO"]);
  // 612.40 against 600: the name is enough for a question although the amount is higher. The bill
  // is left open, as this line is never confirmed.
  expect(await launched(bank, -612.4)).toMatch(/Companhia de Saneamento tem R\$\s600,00 em aberto/);
  const power = owe("pag", "Companhia de Energia", 401);
  await bank.says([0, -388.9, "DEB AUT CIA ENERGIA"]);
  // 388.90 against 401. The missing 12.10 are let go, and the pattern ends there, so the bill
  // closes without a rest.
  expect(await launched(bank, -388.9)).toMatch(/12,10 a menos deixam de ser devidos\.$/);
  expect([await launched(bank, -388.9, "SIM"), isPaid(power)]).toEqual(["done", true]);
});

it("a wage that is paid less an advance, which was a bill of its own, is no discount", async () => {
  const bank = makeBank();
  const planoContaId = ana.records(PlanoContaSchema).create({ codigo: "677", nome: "Salários", tipo: "D" }).id!;
  const [pessoa, due] = [{ pessoaId: "", pessoaNome: "" }, startOf(ago(0))];
  // The advance is a bill without a person; only its description carries the first name. It has to
  // be linked to the wage by that name and the common category.
  const advance = owe("pag", "Taís", 200, { ...pessoa, planoContaId, descricao: "Vale Taís", vencimento: due });
  const wage = owe("pag", "Taís Murici", 1650, { planoContaId, descricao: "Salário Taís" });
  bookPayment(ana, advance, { id: newId(), situacao: "EFETIVADO", valor: 200, tipoPagamento: "DINHEIRO" });
  await bank.says([0, -1450, "PIX ENVIADO TAIS MURICI"]);
  expect(await launched(bank, -1450)).toMatch(/Já recebeu .*200,00 em .*"Vale Taís".* pagam o resto/);
  // 1650 - 200 = 1450. The wage is settled, and the account shows only what was sent by bank, as
  // the advance was paid in cash.
  expect([await launched(bank, -1450, "SIM"), isPaid(wage), bank.balance()]).toEqual(["done", true, -1450_00]);
  // So does what was sent without a bill.
  bank.books(3, -400, { tipoPagamento: "PIX", descricao: "Vale Olavo", planoContaId });
  const next = owe("pag", "Olavo Bueno", 1650, { planoContaId, descricao: "Salário Olavo" });
  await bank.says([0, -1250, "PIX ENVIADO OLAVO BUENO"]);
  expect(await launched(bank, -1250)).toMatch(/Já recebeu .*400,00 em .*"Vale Olavo".* pagam o resto/);
  expect([await launched(bank, -1250, "SIM"), isPaid(next)]).toEqual(["done", true]);
  // Weekly ones come off the many small bills of a month, in cash or not.
  for (const [days, tipoPagamento] of [
    [9, "PIX"],
    [2, "DINHEIRO"],
  ] as const)
    bank.books(days, -100, { tipoPagamento, descricao: "Vale Ciro" });
  const first = owe("pag", "Ciro Dantas", 130);
  const { pessoaId } = titles(ana).get(first);
  // Three bills of 130 + 130 + 60 = 320. Two advances of 100, one by Pix and one in cash, leave
  // 120 to send.
  const small = [first, ...[130, 60].map((valor) => owe("pag", "Ciro Dantas", valor, { pessoaId }))];
  await bank.says([0, -120, "PIX ENVIADO CIRO DANTAS"]);
  expect(await launched(bank, -120)).toMatch(
    /320,00 em aberto em 3 contas. Já recebeu .*Vale Ciro.* e .*120,00 pagam o resto/,
  );
  expect([await launched(bank, -120, "SIM"), ...small.map(isPaid)]).toEqual(["done", true, true, true]);
  // Without money, it comes off the wages themselves.
  const lowered = titles(ana)
    .get(wage)
    .pagamentos!.filter(({ valorDesconto }) => valorDesconto);
  expect(lowered.map(({ valor = 0, valorDesconto }) => [valor, valorDesconto])).toEqual([[0, 200]]);
});

it("a wage is paid less an advance and a fine that the driver has to bear", async () => {
  const bank = makeBank();
  const planoContaId = ana.records(PlanoContaSchema).create({ codigo: "679", nome: "Salários", tipo: "D" }).id!;
  bank.books(9, -600, { tipoPagamento: "PIX", descricao: "Adiantamento Davi", planoContaId });
  // The wage of 3127.50 is reduced by an advance of 600 and a fine of 195.23 that the driver owes:
  // 2332.27 remain.
  const wage = owe("pag", "Davi Motta", 3127.5, { planoContaId, descricao: "Salário Davi" });
  const { pessoaId } = titles(ana).get(wage);
  const fine = owe("rec", "Davi Motta", 195.23, { pessoaId, descricao: "Multa de velocidade" });
  // A further debt of the same person that doesn't belong in the sum. It has to stay open, as
  // including it would give 2300.87.
  const lunch = owe("rec", "Davi Motta", 31.4, { pessoaId });
  await bank.says([0, -2332.27, "PIX ENVIADO DAVI MOTTA"]);
  expect(await launched(bank, -2332.27)).toMatch(/Já recebeu .*600,00 .*, devia .*195,23 .* pagam o resto/);
  const others = [wage, fine, lunch];
  expect([await launched(bank, -2332.27, "SIM"), ...others.map(isPaid)]).toEqual(["done", true, true, false]);
  expect(bank.balance()).toBe(-2932_27);
  // By hand, the next one is paid less what he still owes.
  const id = owe("pag", "Davi Motta", 2000, { pessoaId, planoContaId, descricao: "Salário Davi" });
  const pix = { nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(pix);
  const pagamento = { formaPagamentoId, valor: 2000, dataHora: new Date().toISOString() };
  await expect(shop.call(ana, "POST", "/contas/add-pagamento", { id, tipo: "pag", pagamento })).rejects.toThrow(
    /deve à empresa .*31,40 .* pagar agora .*1\.968,60/,
  );
  // Books the wage directly, without the route that refuses it, so that no open bill of this
  // person remains.
  bookPayment(ana, id, { id: newId(), situacao: "EFETIVADO", valor: 2000, tipoPagamento: "DINHEIRO" });
});

it("an advance that was a bill of its own comes off several small commissions", async () => {
  const bank = makeBank();
  const planoContaId = ana.records(PlanoContaSchema).create({ codigo: "678", nome: "Comissões", tipo: "D" }).id!;
  const advance = owe("pag", "Maicon Juruá", 100, { planoContaId, descricao: "Vale Maicon" });
  const { pessoaId } = titles(ana).get(advance);
  bookPayment(ana, advance, { id: newId(), situacao: "EFETIVADO", valor: 100, tipoPagamento: "DINHEIRO" });
  const line = {
    descricao: "Comissão",
    vencimento: startOf(ago(0)),
    pessoaId,
    pessoaNome: "Maicon Juruá",
    planoContaId,
  };
  // Seven shares that make 259.90. The advance of 100 spreads over several of them, since no
  // single one is as large, and 159.90 are sent.
  const shares = [38.75, 37.25, 36.5, 38.75, 35.75, 34, 38.9].map((valor, place) => ({
    ...line,
    key: `${place}`,
    valor,
  }));
  const made = makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, shares);
  await bank.says([0, -159.9, "PIX ENVIADO MAICON JURUA"]);
  expect(await launched(bank, -159.9)).toMatch(/259,90 em aberto em 7 comissões. Já recebeu R\$.100,00 em/);
  expect([await launched(bank, -159.9, "SIM"), bank.balance()]).toEqual(["done", -159_90]);
  expect(made.every(({ id }) => isPaid(id!))).toBe(true);
  await bank.drops((await bank.lines("CONCILIADO"))[0]!);
  // Undoing gives each share its original amount back, so the reduction by the advance is reversed
  // together with the payment.
  expect(made.map(({ id }) => titles(ana).get(id!).valorAberto)).toEqual(shares.map(({ valor }) => valor));
});

// The planned amount is 186.40. In the first row the bank takes 17.37 more, which is booked as
// new, and in the second 26.00 less, which is let go.
it.each([
  [203.77, /186,40 estão em aberto .*17,37 são lançados/],
  [160.4, /26,00 a menos deixam de ser devidos/],
])("a bill that was planned with about the amount that the bank takes is paid by it: %s", async (amount, asked) => {
  const bank = makeBank();
  const planoContaId = ana
    .records(PlanoContaSchema)
    .create({ codigo: `6${amount}`, nome: `Luz ${amount}`, tipo: "D" }).id!;
  const line = { key: "1", descricao: "Luz", valor: 186.4, vencimento: startOf(ago(0)), planoContaId };
  const { id = "" } = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [line])[0]!;
  await bank.says([0, -amount, "DEB AUT COPEL DIST"]);
  const [{ id: lancamentoId }] = await bank.lines("PENDENTE");
  // Launches with the category that the user has chosen. That the line and the unnamed bill have
  // this category in common is what allows the question, because the line's text says something
  // else.
  const launch = (mesmoDinheiro = "") =>
    outcome(bank.call("lancar", { lancamentoId, descricao: "Luz", planoContaId, mesmoDinheiro }));
  expect(await launch()).toMatch(asked);
  expect([await launch("SIM"), isPaid(id), bank.balance()]).toEqual(["done", true, Math.round(-amount * 100)]);
  // Next month the bank's words tell the account.
  const next = { ...line, key: "2", vencimento: startOf(ago(-25)) };
  makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [next]);
  await bank.says([-25, -190.01, "DEB AUT COPEL DIST"]);
  // launched passes no category. The bill is still found, so the link between these words and the
  // category must have been learnt from the first launching.
  expect(await launched(bank, -190.01)).toMatch(/186,40 estão em aberto/);
});

it("what the bank takes by itself pays the bill that was planned for it, though nobody says in which account it stands", async () => {
  const bank = makeBank();
  const line = { key: "1", descricao: "Energia", valor: 330, vencimento: startOf(ago(70)) };
  const { id = "" } = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [line])[0]!;
  // The second line of 290 is also near the bill's 330, but it pays a titled boleto for something
  // else and must go through unasked. The automatic debit is 82.60 above the bill and still
  // belongs to it.
  await bank.says([70, -412.6, "DEB AUT LUZ E FORCA"], [70, -290, "PAGTO TITULO CURSO"]);
  expect(await launched(bank, -290)).toBe("done");
  expect(await launched(bank, -412.6)).toMatch(/330,00 estão em aberto .*82,60 são lançados/);
  expect([await launched(bank, -412.6, "SIM"), isPaid(id)]).toEqual(["done", true]);
});

it("a payout of cards whose fee is not known pays the sales of its day, though those of another come nearer", async () => {
  const bank = makeBank();
  const owner = { pessoaNome: "Maré Visa", tipoPagamento: "CARTAO CREDITO" };
  // 992 is nearer to the payout of 990 than 1000 is, but was due three days earlier. The sale of
  // the payout's own day has to be chosen, with 10 as the fee.
  const [other, own] = [
    [992, 4],
    [1000, 1],
  ].map(([valor, days]) => owe("rec", "Maré Visa", valor!, { ...owner, vencimento: startOf(ago(days!)) }));
  await bank.says([1, 990, "MARE VISA"]);
  expect(await launched(bank, 990, "SIM")).toBe("done");
  expect([isPaid(other!), isPaid(own!)]).toEqual([false, true]);
});

it("a day's sales that come in a line for each brand are paid by these lines, and none is taken for a fee", async () => {
  const bank = makeBank();
  const due = { tipoPagamento: "CARTAO CREDITO", vencimento: startOf(ago(60)) };
  const sales = [700, 250, 50].map((valor) => owe("rec", "Cartão Seguro", valor, due));
  // 700 + 250 + 50 = 1000 come as 940 + 57 = 997. The first line alone lacks 60, which must not be
  // written off as a fee, since the second line is still to pay it.
  await bank.says([60, 940, "CIELO VISA CREDITO"], [60, 57, "CIELO MASTER CREDITO"]);
  expect(await launched(bank, 940)).toMatch(/940,00 pagam o que vence primeiro/);
  expect([await launched(bank, 940, "SIM"), await launched(bank, 57, "SIM")]).toEqual(["done", "done"]);
  expect([sales.every(isPaid), bank.balance()]).toEqual([true, 997_00]);
});

it("a day's sales that come in a line for each brand are paid by these, though one more was never entered", async () => {
  const bank = makeBank();
  const sold = { tipoPagamento: "CARTAO DEBITO" };
  // The first three are due on the day of the payouts and the last one a day later. 414.14 lies
  // close to the line of 411.13, so the amount alone would lead to the wrong sale.
  const [first, second, third, next] = [212.3, 187.45, 640.9, 414.14].map((valor, place) =>
    owe("rec", "Tarumã Cartões", valor, { ...sold, vencimento: startOf(ago(place < 3 ? 75 : 74)) }),
  );
  await bank.says([75, 411.13, "TARUMA VISA DEBITO"], [75, 829.52, "TARUMA MASTER DEBITO"]);
  // The two lines make 1240.65 while the three sales make 1040.65, so 200 were never entered. The
  // sales have to be settled all the same, and the surplus is new money.
  expect([await launched(bank, 411.13, "SIM"), await launched(bank, 829.52, "SIM")]).toEqual(["done", "done"]);
  expect([first, second, third, next].map((id) => isPaid(id!))).toEqual([true, true, true, false]);
  expect(bank.balance()).toBe(1240_65);
});

it("a card company that stands in the register pays its sales less a fee that is not known here", async () => {
  const bank = makeBank();
  ana.records(PersonSchema).create({ name: "Jangada Adquirente" });
  // The sales carry a general name and not that of the card company in the bank's text. The first
  // payout links the two, with 7340 - 7310 = 30 left as the fee.
  const sold = { tipoPagamento: "CARTAO CREDITO", pessoaNome: "Cartão", vencimento: startOf(ago(9)) };
  const sale = owe("rec", "Cartão", 7340, sold);
  await bank.says([9, 7310, "JANGADA ADQUIRENTE"]);
  expect(await launched(bank, 7310)).toMatch(/30,00 a menos, que ficam como taxa/);
  expect([await launched(bank, 7310, "SIM"), isPaid(sale)]).toEqual(["done", true]);
  // From then on its words are known, also where a sale was typed with too few parts.
  const inParts = owe("rec", "Cartão", 9100, { ...sold, vencimento: startOf(ago(2)) });
  await bank.says([2, 3010, "JANGADA ADQUIRENTE"]);
  expect(await launched(bank, 3010)).toMatch(/9\.100,00 em aberto.*pagam o que vence primeiro/);
  expect([await launched(bank, 3010, "SIM"), titles(ana).get(inParts).divida]).toEqual(["done", 6090]);
});

/** A line that pays all these sales, once its question is answered. */
async function expectPayout(
  bank: TestBank,
  line: [daysAgo: number, valor: number, text: string],
  question: RegExp,
  sales: readonly string[],
) {
  const [, valor] = line;
  await bank.says(line);
  expect(await launched(bank, valor)).toMatch(question);
  expect([await launched(bank, valor, "SIM"), ...sales.map(isPaid)]).toEqual(["done", ...sales.map(() => true)]);
  expect(bank.balance()).toBe(toCents(valor));
}

it("a card sale that was typed as that of the other machine is found in the payout of its own", async () => {
  const bank = makeBank();
  const sold = { tipoPagamento: "CARTAO DEBITO", vencimento: startOf(ago(20)) };
  const right = owe("rec", "Quasar Card", 691.6, sold);
  // Sold for 450 and expected as 443.30 from the other machine. The payout of 1136.20 has 444.60
  // beyond the right sale, which is 450 less 1.2 %, so the sale is recognised by its gross price
  // and not by its expected net.
  const wrong = owe("rec", "Ventania Pagamentos", 443.3, { ...sold, valorVendido: 450 });
  const question = /691,60 em aberto.*444,60 parecem ser.*Ventania/;
  await expectPayout(bank, [20, 1136.2, "QUASAR CARD REPASSE"], question, [right, wrong]);
});

it("a receipt that waits for its own line doesn't come before the sales that explain a whole payout", async () => {
  const bank = makeBank();
  // A booked receipt of the same company that waits for its own line. The two sales make 223.52
  // and explain the payout of 221.29 with a fee of 2.23, so they have to come first and the
  // receipt is left alone.
  bank.books(4, 53.41, { pessoaNome: "Quasar Card" });
  const sold = { tipoPagamento: "CARTAO CREDITO", vencimento: startOf(ago(0)) };
  const sales = [146.03, 77.49].map((valor) => owe("rec", "Quasar Card", valor, sold));
  await bank.says([0, 221.29, "QUASAR CARD VENDAS"]);
  expect(await launched(bank, 221.29)).toMatch(/^MESMO_DINHEIRO: Quasar Card tem R\$.223,52 em aberto em 2 contas/);
  expect([await launched(bank, 221.29, "SIM"), ...sales.map(isPaid)]).toEqual(["done", true, true]);
});

it("a card company that rounds its fees otherwise has paid yesterday's small sale too, and not more for the large one", async () => {
  const bank = makeBank();
  // Each row is the net amount, the gross price and the days since it was due. 4.85 + 489.37 =
  // 494.22 and the bank pays 494.23, a cent more than expected.
  const sales = [
    [4.85, 5, 1],
    [489.37, 504.51, 0],
  ].map(([valor, valorVendido, days]) =>
    owe("rec", "Quasar Card", valor!, {
      ...{ tipoPagamento: "CARTAO CREDITO", valorVendido, vencimento: startOf(ago(days!)) },
    }),
  );
  await bank.says([0, 494.23, "QUASAR CARD VENDAS"]);
  expect([await launched(bank, 494.23, "SIM"), ...sales.map(isPaid)]).toEqual(["done", true, true]);
});

it("a delivery app's sale that was typed as paid by credit card is found in the app's payout", async () => {
  const bank = makeBank();
  const tipoPagamento = "CARTAO CREDITO";
  // The app keeps about 15 %: 57.90 becomes 49.21. The other sale of 28 was expected as 27.10 by
  // card in 30 days, but at the app's rate it is 23.80, and 49.21 + 23.80 = 73.01.
  const right = owe("rec", "Leva Logo Entregas", 49.21, {
    tipoPagamento,
    valorVendido: 57.9,
    vencimento: startOf(ago(-4)),
  });
  const wrong = owe("rec", "Quasar Card", 27.1, { tipoPagamento, valorVendido: 28, vencimento: startOf(ago(-30)) });
  const question = /49,21 em aberto.*23,80 parecem ser.*Quasar/;
  await expectPayout(bank, [0, 73.01, "TED RECEBIDA LEVA LOGO ENTREGAS"], question, [right, wrong]);
});

it("a Pix that was typed as a card sale is no new money, and the card company pays all others", async () => {
  const bank = makeBank();
  const sold = { tipoPagamento: "CARTAO DEBITO", vencimento: startOf(ago(29)) };
  // The amounts are net of 1.5 %, so the gross prices are 28, 38 and 9. The first was really a Pix
  // and will never come from the card company.
  const sales = [27.58, 37.43, 8.86].map((valor) => {
    const id = owe("rec", "Piranema Card", valor, { ...sold, valorVendido: Math.round(valor / 0.985) });
    dateBack(ana, id, startOf(ago(30)));
    return id;
  });
  // The till's count found 28 more by Pix and 28 less by card. That is the evidence which ties the
  // Pix of 28 to the card sale of the same price.
  const apuracoes = [
    { modalidade: "PIX", diferenca: 28 },
    { modalidade: sold.tipoPagamento, diferenca: -28 },
  ];
  ana.records(FechamentoCaixaSchema).create({ situacao: "ACEITO", dataHoraFinal: startOf(ago(30)), apuracoes });
  await bank.says([30, 28, "PIX RECEBIDO NAIR BORGES"], [29, 46.29, "PIRANEMA CARD"], [30, 9, "PIX RECEBIDO RAUL"]);
  // The last sale costs just that, and was paid by card.
  expect(await launched(bank, 9)).toBe("done");
  expect(await launched(bank, 46.29)).toMatch(/46,29 em aberto em 2 contas/);
  expect(await launched(bank, 46.29, "SIM")).toBe("done");
  expect(await launched(bank, 28)).toMatch(/28,00 são o preço/);
  expect([await launched(bank, 28, "SIM"), ...sales.map(isPaid)]).toEqual(["done", true, true, true]);
  // 28 + 46.29 + 9 = 83.29. The first sale is settled by the Pix at its full price, as no card fee
  // applies to it.
  expect(bank.balance()).toBe(83_29);
});

/** Sales by card of forty days ago; a till's count has found so much more of one kind, and less of the other. */
function soldByCard(more: string, less: string) {
  const apuracoes = [
    { modalidade: more, diferenca: 189.8 },
    { modalidade: less, diferenca: -189.8 },
  ];
  ana.records(FechamentoCaixaSchema).create({ situacao: "ACEITO", dataHoraFinal: startOf(ago(40)), apuracoes });
  return (valor: number, valorVendido: number, tipoPagamento: string, due: number) => {
    const id = owe("rec", "Piranema Card", valor, { tipoPagamento, valorVendido, vencimento: startOf(ago(due)) });
    dateBack(ana, id, startOf(ago(40)));
    return id;
  };
}

it("a debit card that was typed as a credit card comes with the others of its day, and next month's payout is found without it", async () => {
  const bank = makeBank();
  const sell = soldByCard("CARTAO DEBITO", "CARTAO CREDITO");
  const right = [195.8, 374.5].map((valor) => sell(valor, valor / 0.9861, "CARTAO DEBITO", 39));
  // Sold for 189.80 and entered by credit card as 183.16, due 29 days after the debit sales. As a
  // debit sale it is 189.80 × 0.9861 = 187.16, and 570.30 + 187.16 = 757.46.
  const wrong = sell(183.16, 189.8, "CARTAO CREDITO", 10);
  // With this one a higher fee would explain the payout, too.
  sell(198.4, 201.2, "CARTAO DEBITO", 38);
  const later = [52.88, 120.43].map((valor) => sell(valor, valor / 0.965, "CARTAO CREDITO", 10));
  await bank.says([39, 757.46, "PIRANEMA CARD VENDAS DEBITO"], [10, 173.31, "PIRANEMA CARD VENDAS CREDITO"]);
  expect(await launched(bank, 173.31)).toMatch(/173,31 em aberto em 2 contas/);
  expect(await launched(bank, 757.46)).toMatch(/570,30 em aberto em 2 contas.*187,16 parecem ser/);
  expect([await launched(bank, 757.46, "SIM"), isPaid(wrong), ...right.map(isPaid)]).toEqual([
    "done",
    true,
    true,
    true,
  ]);
  // The credit payout pays exactly the two sales that are left, 52.88 + 120.43 = 173.31. It would
  // not fit if the wrongly typed sale were still among them.
  expect([await launched(bank, 173.31, "SIM"), ...later.map(isPaid)]).toEqual(["done", true, true]);
  expect(bank.balance()).toBe(930_77);
});

it("a credit card that was typed as a debit card comes a month later, with the others of its day", async () => {
  const bank = makeBank();
  const sell = soldByCard("CARTAO CREDITO", "CARTAO DEBITO");
  const right = [195.8, 374.5].map((valor) => sell(valor, valor / 0.9861, "CARTAO DEBITO", 39));
  // The mirror case: entered by debit card as 187.16 but paid with the credit sales, where 3.5 %
  // come off: 183.16. The debit payout is complete without it.
  const wrong = sell(187.16, 189.8, "CARTAO DEBITO", 39);
  const later = [52.88, 120.43].map((valor) => sell(valor, valor / 0.965, "CARTAO CREDITO", 10));
  await bank.says([39, 570.3, "PIRANEMA CARD VENDAS DEBITO"], [10, 356.47, "PIRANEMA CARD VENDAS CREDITO"]);
  expect(await launched(bank, 570.3)).toMatch(/570,30 em aberto em 2 contas/);
  expect([await launched(bank, 570.3, "SIM"), ...right.map(isPaid)]).toEqual(["done", true, true]);
  // 173.31 + 183.16 = 356.47. The wrongly typed sale was due 29 days before this payout and is
  // still drawn into it, because the count speaks for it.
  expect(await launched(bank, 356.47)).toMatch(/173,31 em aberto em 2 contas.*183,16 parecem ser/);
  expect([await launched(bank, 356.47, "SIM"), isPaid(wrong), ...later.map(isPaid)]).toEqual([
    "done",
    true,
    true,
    true,
  ]);
});

it("a stranger's money may be for a customer who owes that amount twice, and sends it once himself", async () => {
  const bank = makeBank();
  const first = owe("rec", "Iracema Quixaba", 21.37, { vencimento: startOf(ago(3)) });
  const { pessoaId } = titles(ana).get(first);
  const second = owe("rec", "Iracema Quixaba", 21.37, { vencimento: startOf(ago(2)), pessoaId });
  await bank.says([2, 21.37, "PIX RECEBIDO WXYZ COMERCIO"], [1, 21.37, "PIX RECEBIDO IRACEMA QUIXABA"]);
  // Taken in reverse order and by id, as both lines have the same amount. The description is part
  // of each expectation only to show which line has failed.
  for (const { id, descricao } of (await bank.lines("PENDENTE")).toReversed())
    expect([descricao, await bank.launches(id), await bank.launches(id, "SIM")]).toEqual([
      descricao,
      expect.stringMatching(/21,37 estão em aberto/),
      "done",
    ]);
  expect([first, second].map(isPaid)).toEqual([true, true]);
});

it.each([0, 1])(
  "a Pix under another name is not taken for that of somebody whose own comes days later: %i",
  async (place) => {
    const bank = makeBank();
    // Two receipts of the same amount and day. One line comes that day under an unknown name, the
    // other four days later with the name of one of the two customers.
    const paid = ["Quitéria Xavante", "Ubirajara Tapajós"].map((pessoaNome) =>
      bank.books(8, 23.91, { pessoaNome, tipoPagamento: "PIX", descricao: "Almoço" }),
    );
    const { id, pessoaNome } = paid[place]!;
    await bank.says([8, 23.91, "PIX RECEBIDO K P LTDA"], [4, 23.91, `PIX RECEBIDO ${pessoaNome!}`]);
    await bank.matches(await bank.suggests());
    const own = (await bank.lines("CONCILIADO")).find(({ descricao = "" }) => descricao.includes(pessoaNome!));
    // The named line must have the receipt of its own customer, in whichever place that was
    // booked. Then the unknown one gets the other, and nothing is pending.
    expect([own?.movimentoCaixaId, (await bank.lines("PENDENTE")).length]).toEqual([id, 0]);
  },
);

it("who pays the same by Pix each day has paid those days on which it came", async () => {
  const bank = makeBank();
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: "Zuleica Marimbondo" });
  const paid = [6, 5, 4, 3, 2].map((days) =>
    bank.books(days, 19.37, { pessoaId, pessoaNome: "Zuleica Marimbondo", tipoPagamento: "PIX", descricao: "Almoço" }),
  );
  // Five receipts but only four lines: nothing came five days ago. Equal amounts and the same name
  // leave only the date to tell them apart.
  const came = [6, 4, 3, 2];
  await bank.says(...came.map((days) => [days, 19.37, "PIX RECEBIDO ZULEICA MARIMBONDO"] as [number, number, string]));
  const matched = (await bank.lines("CONCILIADO")).map(({ movimentoCaixaId }) => movimentoCaixaId);
  // Just the receipt of the day without a line stays free. Pairing in sequence instead of by day
  // would have left out the last one.
  expect(paid.map(({ id }) => matched.includes(id))).toEqual([true, false, true, true, true]);
});

it("card sales that were typed as cash come with the others of their day, and pay none that was sold later", async () => {
  const [bank, till] = [makeBank(), makeBank()];
  const sold = { tipoPagamento: "CARTAO DEBITO", vencimento: startOf(ago(19)) };
  // The payout is 73.87: 49.25 from this sale, and 15 + 10 that were typed as cash and stand in
  // the till. Together 74.25, less a fee of 0.38.
  const sale = owe("rec", "Ondina Card", 49.25, sold);
  dateBack(ana, sale, startOf(ago(20)));
  const later = owe("rec", "Ondina Card", 75.9, { ...sold, vencimento: startOf(ago(17)) });
  dateBack(ana, later, startOf(ago(18)));
  const counted = {
    source: "ACERTO",
    tipoPagamento: sold.tipoPagamento,
    descricao: "Outra forma de pagamento",
  } as const;
  till.books(20, 15, counted);
  // This count was accepted days later.
  const closing = ana.records(FechamentoCaixaSchema).create({ situacao: "ACEITO", dataHoraFinal: startOf(ago(20)) });
  // Booked 17 days ago, but its closing ended 20 days ago. The day of the closing counts, since by
  // its own date the money would be younger than the payout.
  till.books(17, 10, { ...counted, sourceId: closing.id });
  await bank.says([19, 73.87, "ONDINA CARD"]);
  expect(await launched(bank, 73.87)).toMatch(
    /: R\$.15,00 já estão em .* R\$.10,00 já estão em .* 49,25 em aberto .* 0,38 ficam como taxa/,
  );
  expect(await launched(bank, 73.87, "SIM")).toBe("done");
  // The 25 have moved from the till to the bank, which is why the till is at 0. The sale that was
  // made after that day is untouched.
  expect([isPaid(sale), isPaid(later), bank.balance(), till.balance()]).toEqual([true, false, 73_87, 0]);
});

it("a payout with a card sale that nobody has entered pays all others of its day, and none that was sold later", async () => {
  const bank = makeBank();
  const sell = (valor: number, days: number) => {
    const sold = { tipoPagamento: "CARTAO DEBITO", valorVendido: valor / 0.985, vencimento: startOf(ago(days - 1)) };
    const id = owe("rec", "Jurema Card", valor, sold);
    dateBack(ana, id, startOf(ago(days)));
    return id;
  };
  // Two sales of 80 days ago, 1480 + 1250 = 2730, and two of 78 days ago, 110 + 104 = 214. The
  // first payout is 200 more than its sales, which is close to the later pair.
  const [own, next] = [[1480, 1250].map((valor) => sell(valor, 80)), [110, 104].map((valor) => sell(valor, 78))];
  await bank.says([79, 2930, "JUREMA CARD"], [77, 214, "JUREMA CARD"]);
  expect(await launched(bank, 2930)).toMatch(/2\.730,00 em aberto em 2 contas. Os outros R\$.200,00 são lançados/);
  // The 200 are booked as new, because the later sales didn't exist when the payout came. They are
  // then paid in full by their own line of 214.
  expect([await launched(bank, 2930, "SIM"), ...[...own, ...next].map(isPaid)]).toEqual([
    ...["done", true, true, false, false],
  ]);
  expect([await launched(bank, 214, "SIM"), ...next.map(isPaid)]).toEqual(["done", true, true]);
});

it("taxes that were entered one by one and paid at once are paid", async () => {
  const bank = makeBank();
  // Bills without a person, told apart by their descriptions only. 1012.07 + 1583.26 = 2595.33 is
  // the single payment.
  const taxes = [1012.07, 1583.26].map((valor, place) => {
    const line = { key: "1", descricao: `Guia ${place}`, valor, vencimento: startOf(ago(0)) };
    return makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [line])[0]!.id!;
  });
  await bank.says([0, -2595.33, "PAG ELETRONICO TRIBUTOS"]);
  expect(await launched(bank, -2595.33)).toMatch(/2\.595,33 estão em aberto em Guia . .* e Guia ./);
  expect([await launched(bank, -2595.33, "SIM"), ...taxes.map(isPaid)]).toEqual(["done", true, true]);
});

it("what is kept of a wage isn't owed any more, also after an advance", async () => {
  const bank = makeBank();
  const wage = owe("pag", "Anselmo Vidigal", 1980, { descricao: "Salário" });
  await bank.says([1, -792, "PIX ENVIADO ANSELMO VIDIGAL"], [0, -912.2, "PIX ENVIADO ANSELMO VIDIGAL"]);
  // The first 792 are an advance, so the bill has to stay open with 1188. The second transfer of
  // 912.20 is 275.80 short of that, and only then is the difference let go as kept from the wage.
  expect([await launched(bank, -792, "SIM"), isPaid(wage)]).toEqual(["done", false]);
  expect(await launched(bank, -912.2)).toMatch(/^MESMO_DINHEIRO: .*275,80 a menos deixam de ser devidos/);
  expect([await launched(bank, -912.2, "SIM"), isPaid(wage)]).toEqual(["done", true]);
});

it("an advance in cash pays its part of the next wage, and stays in its month", async () => {
  const [bank, safe] = [makeBank(), makeBank()];
  // Cash given 35 days ago from another account. 1400 + 300 = 1700 settles the wage, although no
  // line of this bank tells of the 300.
  safe.books(35, -300, { tipoPagamento: "DINHEIRO", descricao: "Vale do Belmiro" });
  const wage = owe("pag", "Belmiro Quadros", 1700, { descricao: "Salário" });
  await bank.says([0, -1400, "PIX ENVIADO BELMIRO QUADROS"]);
  expect(await launched(bank, -1400)).toMatch(/1.400,00 e os R\$.300,00 em dinheiro .*Vale do Belmiro.* pagam tudo/);
  expect([await launched(bank, -1400, "SIM"), isPaid(wage), bank.balance()]).toEqual(["done", true, -1400_00]);
  // The advance still lies in its own account and at its own date: 30 days ago the balance already
  // included it. Counting it towards the wage doesn't move it to today.
  expect([safe.balance(), balanceOf(ana, safe.caixaId, startOf(ago(30)))]).toEqual([-300_00, -300_00]);
});

it("what was sent in advance comes off one wage, also where another part was given in cash", async () => {
  const [bank, safe] = [makeBank(), makeBank()];
  // Two advances, 200 in cash and 300 by bank, and 1500 sent: together the 2000 of the first wage.
  safe.books(30, -200, { tipoPagamento: "DINHEIRO", descricao: "Vale do Ubirajara" });
  bank.books(25, -300, { tipoPagamento: "PIX", descricao: "Vale Ubirajara" });
  const wage = owe("pag", "Ubirajara Quadros", 2000, { descricao: "Salário", vencimento: startOf(ago(14)) });
  await bank.says([25, -300, "PIX ENVIADO UBIRAJARA QUADROS"], [14, -1500, "PIX ENVIADO UBIRAJARA QUADROS"]);
  expect([await launched(bank, -1500, "SIM"), isPaid(wage)]).toEqual(["done", true]);
  const { pessoaId } = titles(ana).get(wage);
  const id = owe("pag", "Ubirajara Quadros", 2000, { descricao: "Salário", pessoaId });
  await bank.says([0, -1700, "PIX ENVIADO UBIRAJARA QUADROS"]);
  // A second wage of 2000 is paid with 1700. The 300 that lack here equal the earlier advance, but
  // that was used for the first wage and must not be taken off again.
  expect(await launched(bank, -1700)).not.toMatch(/Vale Ubirajara/);
  await shop.call(ana, "POST", "/contas/cancelar", { id, motivo: "Lançado por engano" });
});

it("what a colleague had spent, and gets back, is no part of the wage that he gets weeks later", async () => {
  const bank = makeBank();
  const vencimento = startOf(ago(-26));
  const wage = owe("pag", "Edmar Salgueiro", 2400, { descricao: "Salário", vencimento });
  await bank.says([1, -86.4, "PIX ENVIADO EDMAR SALGUEIRO"]);
  const [line] = await bank.lines("PENDENTE");
  // The wage is due 26 days after today, so the 86.40 sent yesterday are no advance on it, and
  // nothing is asked.
  expect((await bank.call<ConferirResponseJson>("conferir", { lancamentoId: line!.id })).perguntas ?? []).toEqual([]);
  // Moves the due date to today with everything else unchanged. Now the same line is asked about,
  // so it was the distance in time that had kept the question away.
  titles(ana).update(wage, { ...titles(ana).get(wage), vencimento: startOf(ago(0)) });
  expect(await bank.launches(line!.id)).toMatch(/86,40 pagam o que vence primeiro/);
});

it("what somebody gets beside his wage, and in time, is for overtime and no interest", async () => {
  const bank = makeBank();
  const wage = owe("pag", "Jandira Ramalho", 1750);
  await bank.says([0, -1840, "PIX ENVIADO JANDIRA RAMALHO"]);
  // 1840 - 1750 = 90. The bill was due today, so there is no delay that could explain the surplus
  // as interest.
  expect(await launched(bank, -1840)).toMatch(/90,00 são lançados como dinheiro novo/);
  expect([await launched(bank, -1840, "SIM"), isPaid(wage)]).toEqual(["done", true]);
});

it("a rent that has risen is rent, also what the bill did not know of", async () => {
  const bank = makeBank();
  const rent = ana.records(PlanoContaSchema).create({ codigo: "2.9", nome: "Aluguel", tipo: "D" });
  const bill = owe("pag", "Imobiliária Quintal", 2800, { planoContaId: rent.id });
  await bank.says([0, -2914.6, "PAGTO BOLETO IMOBILIARIA QUINTAL"]);
  expect([await launched(bank, -2914.6, "SIM"), isPaid(bill)]).toEqual(["done", true]);
  // The 114.60 above the bill are a movement of their own, 2914.60 - 2800. Looking it up by the
  // category proves that the surplus is booked as rent too.
  const moved = ana.records(MovimentoCaixaSchema).list({ match: { planoContaId: rent.id } });
  expect(moved.map(({ valor }) => valor)).toContain(-114.6);
});

it("boletos that were paid on their day bear no fine, though the bank credits them on the next one", async () => {
  // Due two days ago with fine and interest. The bank's line is of yesterday and brings just the
  // nominal amounts, as the customer had paid a day before the credit.
  const late = { tipoPagamento: "BOLETO", vencimento: startOf(ago(2)), multaPercentual: 2, jurosMesPercentual: 1 };
  const alone = makeBank();
  const one = owe("rec", "Cantina Bela", 615.6, late);
  await alone.says([1, 615.6, "LIQUIDACAO COBRANCA 1 TIT"]);
  const [proposal] = await alone.suggests();
  // First a single boleto, matched by its proposal, in a bank of its own. The second bank then has
  // two at once, 874.44 + 390.11 = 1264.55, which go through the question.
  await alone.call("conciliar", { itens: [{ lancamentoId: proposal!.lancamentoId, contaId: proposal!.contaId }] });
  expect(isPaid(one)).toBe(true);
  const bank = makeBank();
  const both = [owe("rec", "Pousada Clara", 874.44, late), owe("rec", "Hotel Norte", 390.11, late)];
  await bank.says([1, 1264.55, "LIQUIDACAO COBRANCA 2 TIT"]);
  expect(await launched(bank, 1264.55)).toMatch(/1.264,55 faltam em .*Pousada Clara/);
  expect([await launched(bank, 1264.55, "SIM"), ...both.map(isPaid)]).toEqual(["done", true, true]);
});

it("a boleto that was paid late is paid by its line, though the bank's interest differs by a cent", async () => {
  const bank = makeBank();
  const terms = { tipoPagamento: "BOLETO", vencimento: startOf(ago(9)), multaPercentual: 2, jurosMesPercentual: 1 };
  const debt = owe("rec", "Hotel Aurora", 1850, terms);
  // 1891.36 - 1850 = 41.36, of which 37.00 are the fine of 2 % and the rest is interest as the
  // bank has counted it. The difference to the amount computed here must not leave the debt open.
  await bank.says([1, 1891.36, "LIQUIDACAO COBRANCA"]);
  expect(await launched(bank, 1891.36)).toMatch(/1.850,00 estão em aberto .*41,36 são a multa e os juros/);
  expect([await launched(bank, 1891.36, "SIM"), isPaid(debt), bank.balance()]).toEqual(["done", true, 1891_36]);
});

it("who pays what he was told the day before owes no cents of interest", async () => {
  const bank = makeBank();
  const terms = { vencimento: startOf(ago(12)), multaPercentual: 2, jurosMesPercentual: 1 };
  const debt = owe("rec", "Tadeu Figueira", 3761, terms);
  // Asks for the amount as of yesterday and pays that today. One more day of interest at 1 % a
  // month on 3761 is about 1.25, which the question names as the part that is let go.
  const told = toPay(titles(ana).get(debt), ago(1)) / 100;
  await bank.says([0, told, "PIX RECEBIDO TADEU FIGUEIRA"]);
  expect(await launched(bank, told)).toMatch(/sem R\$\s1,2\d de juros dos últimos dias/);
  expect([await launched(bank, told, "SIM"), isPaid(debt)]).toEqual(["done", true]);
});

it("who pays a late month as he was told the day before owes no cents of interest", async () => {
  const bank = makeBank();
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId });
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Nilo Quintela" }).id, nome: "Nilo Quintela" };
  const servicos = [{ id: "1", servicoNome: "Mensalidade", quantidade: 1, valorUnitario: 3120 }];
  const late = { startDate: startOf(ago(12)), dueDate: startOf(ago(12)), multaPercentual: 2, jurosMesPercentual: 1 };
  const contract = { recurrenceType: "MONTHLY", recurrenceIncrement: 1, ...late } as const;
  const { id = "" } = createOrder(ana, { tipo: "TIPO_CONTRACT", pessoa, servicos, contract });
  // 2 % and eleven days.
  const told = 3120 + 62.4 + 11.44;
  await bank.says([0, told, "PIX RECEBIDO NILO QUINTELA"]);
  expect(await launched(bank, told)).toMatch(/sem R\$\s1,04 de juros dos últimos dias/);
  // The month closes although 1.04 were not paid. This is the same rule as for a single debt, here
  // for an order that a contract has made.
  expect([await launched(bank, told, "SIM"), orders(ana).get(id).situacao]).toEqual(["done", "FECHADO"]);
});

it("a late boleto is paid by whom its line names, though a neighbour's is due for nearly as much", async () => {
  const bank = makeBank();
  const terms = { tipoPagamento: "BOLETO", multaPercentual: 2, jurosMesPercentual: 1 };
  // The neighbour's slip of 420 is twelve days late and has grown to about 430, near the 428.54 of
  // the line. The right one has a fine of 8.40 and 0.14 of interest, and the line names its
  // customer.
  const other = owe("rec", "Júlia Prado", 420, { ...terms, vencimento: startOf(ago(12)) });
  const own = owe("rec", "Ivone Castro", 420, { ...terms, vencimento: startOf(ago(2)) });
  await bank.says([1, 428.54, "LIQUIDACAO BOLETO IVONE CASTRO"]);
  expect(await launched(bank, 428.54)).toMatch(/: R\$.420,00 estão em aberto .*Ivone.*8,54 são a multa e os juros/);
  expect([await launched(bank, 428.54, "SIM"), isPaid(own), isPaid(other)]).toEqual(["done", true, false]);
});

it("where all pupils owe the same each month, a mother pays for her own child", async () => {
  const bank = makeBank();
  // Two equal fees. The other child's is due nearer to the payment, but the sender has this
  // child's family name, and exactly one proposal is expected.
  const son = owe("rec", "Nelson Braga", 427, { vencimento: startOf(ago(11)) });
  owe("rec", "Júlia Prado", 427, { vencimento: startOf(ago(1)) });
  await bank.says([4, 427, "PIX RECEBIDO ALINE BRAGA"]);
  expect((await bank.suggests()).map(({ contaId }) => contaId)).toEqual([son]);
});

it("of many families with a common name, a mother's is that with both of her names", async () => {
  const bank = makeBank();
  // The sender has two family names, and each alone fits several of these people. Only one of them
  // has both, so the proposal is a single one and the first question names that person.
  const names = ["Rui Costa Tavora", "Davi Tavora", "Lia Tavora Pimenta", "Alice Pimenta", "Ivo Pimenta", "Gil Tavora"];
  const owing = Object.fromEntries(names.map((name) => [name, owe("rec", name, 318.6)]));
  await bank.says([0, 318.6, "PIX RECEBIDO SIMONE TAVORA PIMENTA"]);
  expect((await bank.suggests()).map(({ contaId }) => contaId)).toEqual([owing["Lia Tavora Pimenta"]]);
  expect((await launched(bank, 318.6)).split("\n")[0]).toContain("Lia Tavora Pimenta");
  expect([await launched(bank, 318.6, "SIM"), isPaid(owing["Lia Tavora Pimenta"]!)]).toEqual(["done", true]);
});

it("where all pupils owe the same, a mother pays for those whom the register names as hers, whatever their family name", async () => {
  const bank = makeBank();
  for (const name of ["Otávio Lacerda", "Lara Bittar", "Ciro Menezes", "Duda Falcão"]) owe("rec", name, 327.9);
  const [son, daughter] = ["Joel Siqueira", "Inês Siqueira"].map((name) => owe("rec", name, 327.9));
  // Links both children to the mother by the ids of their debts' people. Their family name differs
  // from hers, so this entry in the register is the only tie.
  const dependents = [son!, daughter!].map((id, place) => {
    const { pessoaId: personId, pessoaNome: personName } = titles(ana).get(id);
    return { id: String(place), personId, personName };
  });
  ana.records(PersonSchema).create({ name: "Carla Vilela", dependents });
  await bank.says([0, 327.9, "PIX RECEBIDO CARLA VILELA"]);
  // Takes the names in brackets out of the answer, skipping brackets that begin with "vence". The
  // four other pupils with the same fee must not be among them.
  expect((await launched(bank, 327.9)).match(/\((?!vence).+?\)/g)?.sort()).toEqual([
    "(Inês Siqueira)",
    "(Joel Siqueira)",
  ]);
  await bank.says([0, 655.8, "PIX RECEBIDO CARLA VILELA"]);
  expect([await launched(bank, 655.8, "SIM"), isPaid(son!), isPaid(daughter!)]).toEqual(["done", true, true]);

  // Who rounds it pays for both as well, and not for one of them with the rest as his credit.
  const next = [21.7, 34.1].map((valor, place) =>
    owe("rec", dependents[place]!.personName!, valor, { pessoaId: dependents[place]!.personId }),
  );
  await bank.says([0, 60, "PIX RECEBIDO CARLA VILELA"]);
  expect(await launched(bank, 60)).toMatch(
    /^MESMO_DINHEIRO: .+Siqueira e .+Siqueira têm R\$.55,80 .+ R\$.4,20 vieram a mais/,
  );
  expect([await launched(bank, 60, "SIM"), next.every(isPaid)]).toEqual(["done", true]);
});

it("a union pays at once for its members, but not for those who have left it", async () => {
  const bank = makeBank();
  ana.records(PersonSchema).create({ name: "Sindicato dos Vidreiros", cpfCnpj: "11444777000242" });
  // The members are tied to the union only by the name of their payment method, which has the
  // union's last word in it. The method's id is new on each call and so can't be the link.
  const buy = (...values: number[]) => {
    const formaPagamentoPadrao = { formaPagamentoId: newId(), formaPagamentoNome: "Convênio Vidreiros" };
    return values.map((valor, place) =>
      owe("rec", `Membro ${"ABCDE"[place]}${valor}`, valor, { formaPagamentoPadrao }),
    );
  };
  const members = buy(571.3, 571.3, 203.15, 498.7);
  // Takes the last of the four out of the list: the three others make 571.30 + 571.30 + 203.15 =
  // 1345.75, and the one of 498.70 is named in the question as still open.
  const left = members.pop()!;
  const pays = (valor: number) => bank.says([0, valor, "PIX RECEBIDO SINDICATO DOS VIDREIROS"]);
  await pays(1345.75);
  expect(await launched(bank, 1345.75)).toMatch(/1\.345,75 pagam 3 contas .+ Continua em aberto: Membro D498\.7 /);
  expect([await launched(bank, 1345.75, "SIM"), members.every(isPaid), isPaid(left)]).toEqual(["done", true, false]);

  // Nobody can tell which of two equal debts is left out. Those that somebody settles himself are found.
  const [first, second, third] = buy(612.4, 612.4, 377.9);
  await pays(990.3);
  // 612.40 + 377.90 = 990.30, but two debts have the 612.40. Even with a yes nothing is booked;
  // the answer asks the user to settle the right debts by hand.
  expect(await launched(bank, 990.3, "SIM")).toMatch("dê baixa nas contas que vieram");
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId }, "union-pix");
  const ids = [second, third];
  // Settles the second and the third in one joint payment. After that the line is found against
  // this booked sum, and the first debt stays open.
  await shop.call(ana, "POST", "/contas/faturamento-conjunto", { ids, formaPagamentoId: "union-pix", tipo: "rec" });
  expect(await launched(bank, 990.3)).toMatch(/990,30 já estão em/);
  // 1345.75 + 990.30 = 2336.05: the joint payment and the bank's line are counted once.
  expect([await launched(bank, 990.3, "SIM"), isPaid(first!), bank.balance()]).toEqual(["done", false, 2336_05]);

  // Of one member's equal instalments the first is paid.
  const formaPagamentoPadrao = { formaPagamentoId: newId(), formaPagamentoNome: "Convênio Vidreiros" };
  const pessoaId = ana.records(PersonSchema).create({ name: "Membro X" }).id;
  // One member's two equal instalments, 8 and 1 days old. 88.80 + 301.10 = 389.90 contains one of
  // them, and since both are the same person's, the older one can be taken without asking which.
  const own = [8, 1].map((days) =>
    owe("rec", "Membro X", 88.8, { formaPagamentoPadrao, pessoaId, vencimento: startOf(ago(days)) }),
  );
  owe("rec", "Membro Y", 301.1, { formaPagamentoPadrao });
  await pays(389.9);
  expect([await launched(bank, 389.9, "SIM"), ...own.map(isPaid)]).toEqual(["done", true, false]);

  // What a stranger sends is no sum of round debts by chance, nor all that is owed of them.
  for (const [valor, values] of [
    [820, [400, 300, 250, 150, 120]],
    [180, [40, 60, 80]],
  ] as const) {
    const others = { formaPagamentoPadrao: { formaPagamentoId: newId(), formaPagamentoNome: "A prazo" } };
    const bought = values.map((own) => owe("rec", `Freguês R${own}`, own, others));
    await bank.says([0, valor, "PIX RECEBIDO MARCOS TAVARES"]);
    expect(await launched(bank, valor)).not.toMatch(/pagam \d contas de/);
    for (const id of bought) await shop.call(ana, "POST", "/contas/cancelar", { id, motivo: "Lançado por engano" });
  }

  // What it has sent twice is its credit, and not that of a member, until it gets that back.
  await shop.call(ana, "POST", "/contas/cancelar", { id: own[1], motivo: "Lançado por engano" });
  await bank.says([1, 389.9, "PIX RECEBIDO SINDICATO DOS VIDREIROS"]);
  expect(await launched(bank, 389.9)).toMatch(/pagou duas vezes, e o dinheiro fica como crédito de Sindicato dos V/);
  expect(await launched(bank, 389.9, "SIM")).toBe("done");
  await bank.says([0, -389.9, "PIX ENVIADO SINDICATO DOS VIDREIROS"]);
  // The refund finds the credit by the name of the union, which shows that it was given to the
  // sender and not to one of the members.
  expect(await launched(bank, -389.9)).toMatch(/389,90 são o saldo da carta de crédito/);
});

it("what a stranger pays isn't the coming instalments of several customers, whatever their sum is", async () => {
  const bank = makeBank();
  const formaPagamentoPadrao = { formaPagamentoId: newId(), formaPagamentoNome: "Crediário da casa" };
  // Five coming instalments for each of two customers. 4 × 320 + 3 × 290 = 2150, the amount of the
  // line, so a search for any fitting sum would succeed by chance.
  for (const [name, valor] of [
    ["Helena", 320],
    ["Ivo", 290],
  ] as const) {
    const { id: pessoaId } = ana.records(PersonSchema).create({ name });
    for (const month of [0, 1, 2, 3, 4]) {
      const vencimento = startOf(ago(-10 - month * 30));
      const line = {
        key: "1",
        descricao: "Parcela",
        valor,
        vencimento,
        pessoaId,
        pessoaNome: name,
        formaPagamentoPadrao,
      };
      makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: `${name}-${month + 1}` }, [line]);
    }
  }
  await bank.says([0, 2150, "TED RECEBIDA SEGURADORA SINISTRO 4471"]);
  expect(await launched(bank, 2150)).toBe("done");
});

it("who pays half an instalment that is late with its fine has not paid half of the next one", async () => {
  const bank = makeBank();
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: "Helena Souza" });
  // The late instalment has grown by its fine of 2 % to 399.84, so 196 is no longer half of it,
  // but exactly half of the next one. The money still has to go to the late one.
  const [late, next] = [7, -24].map((days) =>
    owe("rec", "Helena Souza", 392, { pessoaId, multaPercentual: 2, vencimento: startOf(ago(days)) }),
  );
  await bank.says([0, 196, "PIX RECEBIDO HELENA SOUZA"]);
  expect(await launched(bank, 196, "SIM")).toBe("done");
  expect([late, next].map((id) => titles(ana).get(id!).totalPago)).toEqual([196, undefined]);
});

it("a father pays all that his children have bought in a month, however many small debts that is, and nothing since", async () => {
  const bank = makeBank();
  const children = ["Pedro Bandeira", "Aurora Bandeira"].map((name) => ana.records(PersonSchema).create({ name }));
  // Creates the same purchase for both children. The five days give 10.37, 9.87, 9.37, 8.87 and
  // 8.37, which is 46.85 for each child and 93.70 for both.
  const buy = (days: number, valor: number) =>
    children.map(({ name, id: pessoaId }) => owe("rec", name!, valor, { vencimento: startOf(ago(days)), pessoaId }));
  const month = [30, 25, 20, 15, 10].flatMap((days) => buy(days, 7.37 + days / 10));
  // Bought yesterday, a day after the father's transfer of two days ago, so these two debts can't
  // be what he paid.
  const since = buy(1, 2617.9);
  await bank.says([2, 93.7, "PIX RECEBIDO VALDIR BANDEIRA"]);
  expect(await launched(bank, 93.7, "SIM")).toBe("done");
  expect([month.every(isPaid), since.some(isPaid)]).toEqual([true, false]);

  // Whoever sends it again, their mother or he, has paid twice.
  for (const id of since) await shop.call(ana, "POST", "/contas/cancelar", { id, motivo: "Lançado por engano" });
  for (const sender of ["SONIA BANDEIRA", "VALDIR BANDEIRA"]) {
    await bank.says([1, 93.7, `PIX RECEBIDO ${sender}`]);
    expect(await launched(bank, 93.7)).toMatch(
      /93,70 de .*Bandeira e .*Bandeira já foram pagos em .*, e o dinheiro fica como crédito/,
    );
    expect(await launched(bank, 93.7, "SIM")).toBe("done");
  }

  // What goes back to him is this credit, which lies with one of the children, and no expense.
  const credits = () => ana.records(CartaCreditoSchema).list({ match: { situacao: "ABERTA", saldo: 93.7 } }).length;
  const before = credits();
  await bank.says([0, -93.7, "PIX ENVIADO VALDIR BANDEIRA"]);
  expect(await launched(bank, -93.7)).toMatch(/93,70 são o saldo da carta de crédito/);
  expect([await launched(bank, -93.7, "SIM"), credits()]).toEqual(["done", before - 1]);
});

it("what is left of all credits that a mother has bought for her daughter goes back to her at once", async () => {
  const bank = makeBank();
  const daughter = ana.records(PersonSchema).create({ name: "Bia Fontoura" });
  // Ties the daughter to the mother in the register. The letters are in the daughter's name, while
  // the refund goes to the mother, and the family names differ.
  const dependents = [{ id: "1", personId: daughter.id, personName: daughter.name }];
  ana.records(PersonSchema).create({ name: "Renata Guedes", dependents });
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" });
  const pessoa = { id: daughter.id, nome: daughter.name };
  // Three letters of 18.30 + 50.40 + 100.20 = 168.90. A single transfer has to empty them
  // together, after which none is open.
  for (const valor of [18.3, 50.4, 100.2])
    await shop.call(ana, "POST", "/cartas-credito", { cartaCredito: { pessoa, valor, formaPagamentoId } });
  await bank.says([0, -168.9, "PIX ENVIADO RENATA GUEDES"]);
  expect(await launched(bank, -168.9)).toMatch(/168,90 são o saldo das cartas de crédito nº .+, de Bia Fontoura/);
  const left = () => ana.records(CartaCreditoSchema).list({ match: { situacao: "ABERTA", "pessoa.id": daughter.id } });
  expect([await launched(bank, -168.9, "SIM"), left(), bank.balance()]).toEqual(["done", [], -168_90]);
});

it("who has paid somebody's instalment before, and sends less now, pays a part of the next one", async () => {
  const bank = makeBank();
  const pupil = ana.records(PersonSchema).create({ name: "Gisele Tavares" });
  const about = { pessoaId: pupil.id };
  const [first, next] = [11, 4].map((days) =>
    owe("rec", "Gisele Tavares", 433, { ...about, vencimento: startOf(ago(days)) }),
  );
  // The first payment of the full 433 teaches who pays for this pupil. The names have nothing in
  // common, so without it the 350 would be a stranger's money that fits no debt.
  await bank.says([11, 433, "PIX RECEBIDO RENATO QUEIROGA"]);
  expect([await launched(bank, 433, "SIM"), isPaid(first!)]).toEqual(["done", true]);
  await bank.says([3, 350, "PIX RECEBIDO RENATO QUEIROGA"]);
  expect(await launched(bank, 350)).toMatch(/Gisele Tavares tem R\$.433,00 em aberto/);
  // 433 - 350 = 83 remain on the next instalment.
  expect([await launched(bank, 350, "SIM"), titles(ana).get(next!).valorAberto]).toEqual(["done", 83]);
});

it("a mother who pays for each of her children by itself is asked about them next month, whatever their names", async () => {
  const bank = makeBank();
  const children = ["Ugo Sampaio", "Bel Fontes"].map((name) => {
    const { id: pessoaId } = ana.records(PersonSchema).create({ name });
    return [name, { pessoaId, vencimento: startOf(ago(25)) }] as const;
  });
  // The index serves as an offset in days, so the two payments of last month lie 25 and 24 days
  // back. Each one links the mother to one more child.
  for (const [days, [name, more]] of children.entries()) {
    owe("rec", name, 331.7, more);
    await bank.says([25 - days, 331.7, "PIX RECEBIDO OLGA TRINDADE"]);
    await launched(bank, 331.7, "SIM");
  }
  for (const [name, { pessoaId }] of children) owe("rec", name, 331.7, { pessoaId });
  for (const name of ["Aldo Quirino", "Ester Bastos"]) owe("rec", name, 331.7);
  await bank.says([0, 331.7, "PIX RECEBIDO OLGA TRINDADE"]);
  const [first, second] = (await launched(bank, 331.7)).split("\n");
  // Four pupils owe the same amount, and the first two questions have to be about the children for
  // whom she has paid before. Their order between themselves is left open.
  expect([first, second].join()).toMatch(/Ugo Sampaio.*Bel Fontes|Bel Fontes.*Ugo Sampaio/);
});

it("of equal instalments, that of whom the same sender has paid for before is asked about first", async () => {
  const bank = makeBank();
  const pupil = ana.records(PersonSchema).create({ name: "Alan Vidigal" });
  const about = { pessoaId: pupil.id };
  // An earlier instalment of another amount, paid by the same sender. It only serves to link her
  // to this pupil before the five equal debts of 431 are created.
  owe("rec", "Alan Vidigal", 311.18, { ...about, vencimento: startOf(ago(20)) });
  await bank.says([20, 311.18, "PIX RECEBIDO VERA LUCIA QUEIROGA"]);
  await launched(bank, 311.18, "SIM");
  for (const days of [4, 1, 0]) owe("rec", "Alan Vidigal", 431, { ...about, vencimento: startOf(ago(days)) });
  for (const days of [5, 2]) owe("rec", "Gisele Tavares", 431, { vencimento: startOf(ago(days)) });
  await bank.says([4, 431, "PIX RECEBIDO VERA LUCIA QUEIROGA"]);
  // The other pupil has a debt due a day before the line, and this one a debt due on the same day.
  // The anchor requires this pupil in the very first question.
  expect(await launched(bank, 431)).toMatch(/^MESMO_DINHEIRO: R\$.431,00 .*\(Alan Vidigal\)/);
});

/** A bill as it was typed, perhaps without naming anybody, and the line that pays it. */
const enter = (descricao: string, valor: number, more: object = {}) => {
  const line = { key: "1", descricao, valor, vencimento: startOf(ago(200)), ...more };
  return makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [line])[0]!.id!;
};
/**
 * Gives the line the date of enter's default and launches it, answering yes if there is a
 * question. The result is "done" in both cases, so what was matched has to be checked by the bills
 * themselves.
 */
const pays = async (bank: TestBank, text: string, valor: number, planoContaId?: string) => {
  await bank.says([200, valor, text]);
  const { id: lancamentoId } = (await bank.lines("PENDENTE")).find((line) => line.valor === valor)!;
  const launch = (mesmoDinheiro = "") =>
    outcome(bank.call("lancar", { lancamentoId, descricao: text, planoContaId, mesmoDinheiro }));
  const asked = await launch();
  return asked === "done" ? asked : launch("SIM");
};

it.each([
  ["an estimated tax", ["Simples Nacional"], [1290], "PAGTO DAS SIMPLES NACIONAL", [-1322.55]],
  ["boletos of several suppliers at once", ["Massa Leve", "Trigo Bom"], [533.1, 994.79], "PAGTO BOLETOS", [-1527.89]],
  ["a supplier under another name, less a discount", ["Forno Quente"], [873], "BOLETO J S COM ALIM", [-846.81]],
  ["wages that were estimated in one sum", ["Folha de pagamento"], [4900], "TRANSF SALARIO", [-2301.4, -2689.12]],
])("bills are paid by lines that tell them otherwise: %s", async (_, names, amounts, text, lines) => {
  const bank = makeBank();
  // For several lines the bill is entered without a person, as one estimate for all wages;
  // otherwise it carries the name that stands in the table.
  const bills = names.map((name, place) => enter(name, amounts[place]!, lines.length > 1 ? {} : { pessoaNome: name }));
  for (const valor of lines) expect(await pays(bank, text, valor)).toBe("done");
  expect(bills.map(isPaid)).toEqual(bills.map(() => true));
});

it.each([1143.9, 1068.2])(
  "energy of %d pays this month's bill, though the next one stands there already",
  async (paid) => {
    const bank = makeBank();
    const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: `Cooperluz ${paid}` });
    // Two equal bills, one due on the day of the line and one 31 days later. The amount is once
    // above and once below the planned 1100, and both times the first bill has to take it whole.
    const [bill, next] = [200, 169].map((days) =>
      enter("Energia", 1100, { pessoaId, pessoaNome, vencimento: startOf(ago(days)) }),
    );
    expect(await pays(bank, `DEB AUT COOPERLUZ ${paid}`, -paid)).toBe("done");
    expect([isPaid(bill!), titles(ana).get(next!).valorAberto]).toEqual([true, 1100]);
  },
);

it("a tax that is paid a month late, with its fine, is no new expense", async () => {
  const bank = makeBank();
  // The first tax was due 21 days before the line and the second ten days after it. 1503.20 - 1410
  // = 93.20 is the price of the delay, so it points to the late one.
  const [tax, next] = [221, 190].map((days) => enter("DAS", 1410, { vencimento: startOf(ago(days)) }));
  expect(await pays(bank, "PAGTO DAS SIMPLES NACIONAL", -1503.2)).toBe("done");
  expect([tax, next].map((id) => isPaid(id!))).toEqual([true, false]);
});

it("two of three shops' phone bills are paid by what lacks a whole one", async () => {
  const bank = makeBank();
  // Three equal bills, of which 190 can't pay all. Two make 200 with 10 less, and which two is
  // left open: the check only counts them.
  const bills = [1, 2, 3].map((shopNumber) => enter(`Internet da loja ${shopNumber}`, 100));
  expect(await pays(bank, "DEB AUT VIVO", -190)).toBe("done");
  expect(bills.filter(isPaid)).toHaveLength(2);
});

it("what is bought or drawn out pays no bill of about this amount, and energy none for water", async () => {
  const bank = makeBank();
  // 296.40 is near the first bill and 508.13 near the second. A purchase by card and a debit for
  // energy tell what they are, so closeness alone must not pay a repair or the water.
  const bills = [enter("Conserto da porta", 300), enter("Conta de água", 512)];
  for (const [text, valor] of [
    ["COMPRA CARTAO MERCADO", -296.4],
    ["DEB AUT ENERGIA", -508.13],
  ] as const)
    expect(await pays(bank, text, valor)).toBe("done");
  expect(bills.map(isPaid)).toEqual([false, false]);
});

// The transfer is the wage of 1900, last month's commissions and 14.60 more. If returned goods had
// lowered those commissions by 14.60 since, the surplus comes off the next ones: 107.61 - 14.60 =
// 93.01. Otherwise it is new money and the 107.61 stay.
it.each([
  ["Raul Ondina", 501.4, "for goods that went back since", -14.6, /saem das próximas comissões/, 93.01],
  ["Ciro Lontra", 161.4, "for goods that went back since", -14.6, /: [^\n]*saem das próximas comissões/, 93.01],
  ["Enzo Quadros", 501.4, "for something else", 0, /14,60 são lançados/, 107.61],
])("%s gets his wage, last month's commissions of %d and more: %s", async (name, last, _, lost, asks, left) => {
  const bank = makeBank();
  const { id: pessoaId } = ana.records(PersonSchema).create({ name });
  const his = { pessoaId, pessoaNome: name };
  const earned = [
    [33, last],
    [29, 107.61],
  ].map(([days = 0, valor = 0]) => {
    const line = { key: "1", descricao: "Comissão", valor, vencimento: startOf(ago(days)), ...his };
    return makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, [line])[0]!.id!;
  });
  // A change dated two days before the payment. With -14.60 it means that more had been owed
  // earlier than now; with 0 nothing explains the surplus.
  const mudancas = [{ em: startOf(ago(28)), valor: lost }];
  titles(ana).update(earned[0]!, { ...titles(ana).get(earned[0]!), mudancas });
  const wage = enter("Salário", 1900, { ...his, vencimento: startOf(ago(26)) });
  // Kept negative, as money that leaves: for commissions of 501.40 it is -2416.00.
  const come = -1914.6 - last;
  await bank.says([26, come, `PIX ENVIADO ${name.toUpperCase()}`]);
  expect(await launched(bank, come)).toMatch(asks);
  expect([await launched(bank, come, "SIM"), ...[wage, ...earned].map(isPaid)]).toEqual(["done", true, true, false]);
  expect(titles(ana).get(earned[1]!).valorAberto).toBe(left);
});

it("a deposit for what was only offered is the customer's credit, and pays the order with its rest", async () => {
  const bank = makeBank();
  const order = sell(bank, "Rute Quaresma", 2100);
  const { id = "", ...sold } = orders(ana).get(order);
  // Until he agrees, it is a quote.
  orders(ana).update(id, { ...sold, tipo: "orc" });
  await bank.says([5, 1000, "PIX RECEBIDO RUTE QUARESMA"]);
  expect(await launched(bank, 1000)).toMatch(/Rute Quaresma não deve nada .*Orçamento.* ficam como crédito do cliente/);
  expect(await launched(bank, 1000, "SIM")).toBe("done");
  const made = sell(bank, "Rute Quaresma", 2100);
  // sell has registered a second person of the same name, so the new order is given to the first
  // one, who holds the credit. The old quote is cancelled after that.
  orders(ana).update(made, { ...orders(ana).get(made), pessoa: sold.pessoa });
  orders(ana).update(id, { ...sold, situacao: "CANCELADO" });
  await bank.says([0, 1100, "PIX RECEBIDO RUTE QUARESMA"]);
  expect(await launched(bank, 1100)).toMatch(/1\.100,00 e os R\$.1\.000,00 .* pagam tudo/);
  expect([await launched(bank, 1100, "SIM"), orders(ana).get(made).situacao]).toEqual(["done", "FECHADO"]);
  const letters = ana
    .records(CartaCreditoSchema)
    .list({ match: { "pessoa.nome": "Rute Quaresma", situacao: "ABERTA" } });
  // No letter is left open: the 1000 were used with the 1100 for the order of 2100, and the
  // account holds that sum once.
  expect([letters, bank.balance()]).toEqual([[], 2100_00]);
});

it("where the bank tells only a first name, all who have it are asked about, and whose debt comes nearest is first", async () => {
  const bank = makeBank();
  const [, own] = [610, 433.35].map((valor, place) => owe("rec", `Zenaide ${["Quadros", "Valadão"][place]}`, valor));
  // The date is glued to the first name, as some banks print it. The name has to be recognised
  // without it, and then fits two customers.
  await bank.says([0, 433, "PIX TRANSF ZENAIDE31/03"]);
  expect(await launched(bank, 433)).toMatch(/^MESMO_DINHEIRO: Zenaide Valadão tem.*\nZenaide Quadros tem/);
  // 433.35 is nearest to the 433 that came, so that customer is asked about first. The 0.35 stay
  // open and aren't let go.
  expect([await launched(bank, 433, "SIM"), titles(ana).get(own!).divida]).toEqual(["done", 0.35]);
});

it("the deposit of whom the bank doesn't name is asked about, and a stranger's money for a debt of next month", async () => {
  const bank = makeBank();
  const order = sell(bank, "Quirino Tavora", 7406);
  const debt = owe("rec", "Otília Quintão", 1213.4, { vencimento: startOf(ago(-30)) });
  // 3703 is just half of 7406, the usual deposit. The other sender is a company without any tie to
  // the customer whose debt of 1213.40 is due in 30 days.
  await bank.says([0, 3703, "PIX RECEBIDO"], [0, 1213.4, "PIX RECEBIDO JR REFORMAS LTDA"]);
  expect(await launched(bank, 3703)).toMatch(/7\.406,00 faltam em .*Quirino Tavora.*3\.703,00 pagam uma parte/);
  // Of most prices people round the half.
  sell(bank, "Quirina Boaventura", 9427.9);
  await bank.says([0, 4714, "PIX RECEBIDO ZELIA CARNEIRO"]);
  expect(await launched(bank, 4714)).toMatch(/Quirina Boaventura/);
  expect(await launched(bank, 1213.4)).toMatch(/\(Otília Quintão\)/);
  expect([await launched(bank, 3703, "SIM"), await launched(bank, 1213.4, "SIM")]).toEqual(["done", "done"]);
  expect([orders(ana).get(order).divida, isPaid(debt)]).toEqual([3703, true]);
});

it("where all deposits are of one amount, a stranger's is asked about, and pays nothing of whom another line names", async () => {
  const bank = makeBank();
  sell(bank, "Kalil Brandão", 1471);
  // 1471 is half of this order and the whole of the other one. The customer of the other one has
  // sent his own line, so the stranger's money is only asked about for this order.
  const order = sell(bank, "Pérola Dourado", 2942);
  await bank.says([0, 1471, "PIX RECEBIDO SILVANA M COSTA"], [0, 1471, "PIX RECEBIDO KALIL BRANDAO"]);
  const line = (await bank.lines("PENDENTE")).find(({ descricao }) => descricao?.includes("SILVANA"));
  expect(await bank.launches(line!.id)).toMatch(/^MESMO_DINHEIRO: [^\n]*Pérola Dourado[^\n]* pagam uma parte\.$/);
  expect([await bank.launches(line!.id, "SIM"), orders(ana).get(order).divida]).toEqual(["done", 1471]);
  // She brings the rest as well; it may also be somebody's deposit.
  sell(bank, "Aldo Pimentel", 1471);
  sell(bank, "Zulmira Prates", 2942);
  await bank.says([-1, 1471, "PIX RECEBIDO SILVANA M COSTA"]);
  const rest = (await bank.lines("PENDENTE")).find(({ descricao }) => descricao?.includes("SILVANA"));
  expect(await bank.launches(rest!.id)).toMatch(
    /^MESMO_DINHEIRO: [^\n]*Pérola Dourado[^\n]*\n.*Aldo Pimentel.*\n.*Zulmira Prates/,
  );
});

it("of equal deposits that were typed, each is found in the line of the customer's family", async () => {
  const bank = makeBank();
  const people = ["Karina Junqueira", "Caio Hoffmann", "Dalva Trindade"];
  for (const pessoaNome of people) bank.books(0, 100, { pessoaNome, tipoPagamento: "PIX" });
  // The lines come in another order than the receipts were typed, and the senders have only the
  // family name in common with the customers.
  await bank.says([0, 100, "PIX HEITOR HOFFMANN"], [0, 100, "PIX IVO TRINDADE"], [0, 100, "PIX SELMA JUNQUEIRA"]);
  await bank.matches(await bank.suggests());
  const found = (await bank.lines("CONCILIADO")).map(({ descricao, movimentoCaixaId }) => [
    descricao!.split(" ").at(-1),
    ana.records(MovimentoCaixaSchema).get(movimentoCaixaId!).pessoaNome!.split(" ").at(-1)!.toUpperCase(),
  ]);
  // Lists the pairs whose last names differ and expects none, besides the count of three. Amount
  // and day are equal for all, so pairing them by position would show up here.
  expect([found.length, found.filter(([sender, customer]) => sender !== customer)]).toEqual([3, []]);
});

it("whoever pays half of what he owes pays no other customer's deposit of that amount", async () => {
  const bank = makeBank();
  // A receipt of the amount that the other customer now sends. The line names him, and 733 is half
  // of his 1466, so the receipt of somebody else must not come first.
  bank.books(0, 733, { pessoaNome: "Bela Quintela", tipoPagamento: "PIX" });
  sell(bank, "Rufino Sardinha", 1466);
  await bank.says([0, 733, "PIX RECEBIDO RUFINO SARDINHA"]);
  expect(await launched(bank, 733)).toMatch(/^MESMO_DINHEIRO: Rufino Sardinha tem/);
});

it("what a monthly bill costs less than planned is no discount", async () => {
  const bank = makeBank();
  const monthly = { periodicidade: "MENSAL" };
  const bill = owe("pag", "Energia do Sul", 1100, monthly);
  const { pessoaId } = titles(ana).get(bill);
  const vencimento = startOf(ago(-30));
  // Next month's bill in the same series. periodicidadeInicioId points to the first one, so the
  // two are known as a recurring cost whose amount may vary.
  owe("pag", "Energia do Sul", 1100, { ...monthly, vencimento, pessoaId, periodicidadeInicioId: bill });
  await bank.says([0, -1068.2, "DEB AUT ENERGIA DO SUL"]);
  // The date of the next bill must not appear in the answer: paying less this month has nothing to
  // do with it.
  expect(await launched(bank, -1068.2)).not.toContain(dayText(ago(-30)));
  expect([await launched(bank, -1068.2, "SIM"), isPaid(bill), bank.balance()]).toEqual(["done", true, -1068_20]);
  const payments = titles(ana).get(bill).pagamentos!;
  // The 31.80 that were not needed are recorded as a reduction without money, beside the payment
  // of 1068.20. Together they make the planned 1100.
  expect(payments.map(({ valor, valorDesconto }) => [valor ?? 0, valorDesconto ?? 0])).toEqual([
    [0, 31.8],
    [1068.2, 0],
  ]);
});

it("a mother's one Pix stands for what was entered for her children, and pays what else they owe", async () => {
  const bank = makeBank();
  // 360 + 440 = 800 would explain the whole transfer by amount. The children's entries do so as
  // well: 2 × 220 already booked and 2 × 180 still open.
  const stranger = [360, 440].map((valor) => owe("rec", "Gilda Quintanilha", valor));
  const months = ["Caio Vilarinho", "Bela Vilarinho"].map((name) => {
    bank.books(0, 220, { tipoPagamento: "PIX", pessoaNome: name, descricao: `Limpeza de ${name}` });
    return owe("rec", name, 180);
  });
  await bank.says([0, 800, "PIX RECEBIDO RENATA VILARINHO"]);
  expect(await launched(bank, 800)).toMatch(/^MESMO_DINHEIRO: [^\n]*Limpeza de Caio/);
  expect([await launched(bank, 800, "SIM"), ...[...months, ...stranger].map(isPaid)]).toEqual([
    ...["done", true, true],
    ...[false, false],
  ]);
  expect(bank.balance()).toBe(800_00);
});

// Each row has a company of its own, because the checks at the end look at all titles, fees and
// the drawer of the company and allow nothing else in them.
it.each([
  ["salao", "in each payment of the sale"],
  ["oficina", "by the card company's list"],
  ["clinica", "in the customer's debt"],
])(
  "card money that was typed as cash, and is corrected after its payout was read, is paid by that: %s, %s",
  async (company, where) => {
    const boss = shop.as(`${company}.admin`);
    openBooks(boss);
    const bank = testBank(shop, boss);
    const post = <T>(path: string, body: object) => shop.call<T>(boss, "POST", path, body);
    const methods = boss.records(PaymentMethodSchema);
    const [cash, debit] = [`${company}-cash`, `${company}-debit`];
    methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, cash);
    // A fee of 2 % and a receivable in the name of the card company. 40 become 39.20 and 60 would
    // become 58.80, which together are the 98 of the payout.
    const later = { lancarContasReceber: true, taxaAdm: 2, adquirenteNome: "Marfim Card" };
    methods.create({ nome: "Débito", tipoPagamento: "CARTAO DEBITO", ...later }, debit);
    const pay = (id: string, key: string, formaPagamentoId: string, valorPago: number) =>
      post(`/pedidos/${id}/payments`, { payments: [{ id: key, formaPagamentoId, valorPago }] });
    const [typed, other] = [60, 40].map((valorUnitario) => {
      const servicos = [{ id: "1", servicoNome: "Corte", quantidade: 1, valorUnitario }];
      return createOrder(boss, { tipo: "ped", servicos }).id!;
    }) as [string, string];
    const line = { key: "1", descricao: "Conta", valor: 60, pessoaNome: "Iara Ondina" };
    const parts = [35, 25];
    const isDebt = where.includes("debt");
    // The second text of the row selects the way: as a debt, or as a sale with two payments of 35
    // and 25. The two payments matter, since each one has to be corrected by itself.
    const debt = isDebt ? makeTitles(boss, { tipo: "rec", origem: "ENTRADA", origemId: newId() }, [line])[0]!.id! : "";
    if (isDebt) bookPayment(boss, debt, { id: "typed", formaPagamentoId: cash });
    else for (const valor of parts) await pay(typed, `typed-${valor}`, cash, valor);
    await pay(other, "other", debit, 40);
    const dataHora = new Date().toISOString();
    // The count finds no cash and 100 by debit card, although 60 were typed as cash. Accepting it
    // is what makes the payout readable before the payments are corrected.
    const { fechamentoCaixa } = await post<{ fechamentoCaixa: FechamentoCaixaJson }>("/fechamento-caixa/rapido", {
      dinheiro: 0,
      cartaoDebito: 100,
    });
    await post("/fechamento-caixa/aceita", { id: fechamentoCaixa.id });
    await bank.says([0, 98, "MARFIM CARD DEBITO"]);
    const [payout] = await bank.lines("PENDENTE");
    // At this point the 60 are only known from the count, and the 39.20 are the receivable of the
    // sale that was typed correctly.
    expect(await bank.launches(payout!.id)).toMatch(/60,00 já estão em .* 39,20 em aberto/);
    expect(await bank.launches(payout!.id, "SIM")).toBe("done");

    // The three ways of correcting: cancelling and booking anew in the debt, through the card
    // company's list, or payment by payment in the order. All have to end in the same books.
    if (isDebt) {
      cancelPayment(boss, debt, "typed", "Foi no débito");
      bookPayment(boss, debt, { id: "corrected", formaPagamentoId: debit });
    } else if (where.includes("list")) {
      const tipoPagamento = "CARTAO DEBITO";
      const sale = { dataHora, tipoPagamento, valorBruto: 60, valorTaxa: 1.2, adquirenteNome: "Marfim Card" };
      const { vendaCartao } = await post<{ vendaCartao: VendaCartaoJson }>("/vendas-cartao", { vendaCartao: sale });
      const formas = [{ tipoPagamento, formaPagamentoId: debit }];
      const vendaIds = [vendaCartao.id];
      await post("/vendas-cartao/acerta", { data: dataHora, usuarioCaixaId: `${company}.admin`, vendaIds, formas });
    } else {
      for (const valor of parts) {
        await post(`/pedidos/${typed}/payments/typed-${valor}/cancel`, { reason: "Foi no débito" });
        await pay(typed, `corrected-${valor}`, debit, valor);
      }
    }
    // The corrected payments would create a new receivable of 58.80. It has to be settled by the
    // payout that was already read, so none may stay open.
    expect(titles(boss).list({ match: { situacao: "PENDENTE" } })).toEqual([]);
    const fees = boss.records(MovimentoCaixaSchema).sum("valor", { match: { planoContaNome: "Taxas de cartão" } });
    // The fees are 2 % of the whole 100, the bank has 98.00 and the drawer nothing. Without the
    // link to the payout the 60 would be counted once from the count and once from the correction.
    expect([fees, bank.balance(), balanceOf(boss, accountOf(boss).id!)]).toEqual([-2, 98_00, 0]);
    expect([(await bank.lines("CONCILIADO")).length, moneyFaults(boss)]).toEqual([1, []]);
  },
);

it("a sale of a Friday that was typed as cash comes on Monday with the card sales of Saturday", async () => {
  const [bank, till] = [makeBank(), makeBank()];
  // The latest Monday.
  const monday = [0, 1, 2, 3, 4, 5, 6]
    .map((days) => days + 30)
    .find((days) => new Date(`${ago(days)}T12:00`).getDay() === 1)!;
  const sale = owe("rec", "Zaratana Card", 196.54, {
    tipoPagamento: "CARTAO DEBITO",
    vencimento: startOf(ago(monday + 1)),
  });
  dateBack(ana, sale, startOf(ago(monday + 2)));
  // The cash entry is of Friday and the other sale of Saturday, due on Sunday. On Monday both come
  // together: 37.70 + 196.54 = 234.24, less 0.52.
  till.books(monday + 3, 37.7, { source: "ACERTO", tipoPagamento: "CARTAO DEBITO", descricao: "Contado no caixa" });
  await bank.says([monday, 233.72, "ZARATANA CARD DEBITO"]);
  expect(await launched(bank, 233.72)).toMatch(/37,70 já estão em .*196,54 em aberto.* 0,52 ficam como taxa/);
});

it("card sales that come to a payout to the cent are paid by it, and not a later one less a fee", async () => {
  const bank = makeBank();
  const sold = { tipoPagamento: "CARTAO DEBITO" };
  // place >> 1 gives 0, 0 and 1, so the first two are due 52 days ago and the small one a day
  // later. 1660.06 + 436.06 = 2096.12 is the payout exactly, and adding 4.85 would need an
  // invented fee.
  const [first, second, later] = [1660.06, 436.06, 4.85].map((valor, place) =>
    owe("rec", "Quartzo Card", valor, { ...sold, vencimento: startOf(ago(52 - (place >> 1))) }),
  );
  await bank.says([51, 2096.12, "QUARTZO CARD"]);
  expect(await launched(bank, 2096.12, "SIM")).toBe("done");
  expect([first, second, later].map((id) => isPaid(id!))).toEqual([true, true, false]);
});

it("a payout pays what its line names: no other company's sales, no other kind of card, and none that was sold later", async () => {
  const bank = makeBank();
  const due = (days: number) => ({ vencimento: startOf(ago(days)) });
  // Two traps for the lines below: this sale is 90 less than the payout that names its payer, and
  // the debit sale was due three days after a payout that speaks of credit.
  const batch = { key: "1", descricao: "Venda", valor: 945, ...due(60), tipoPagamento: "CARTEIRA DIGITAL" };
  const [{ id: insurer = "" }] = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [
    { ...batch, pessoaNome: "Convênio Dental Zircônia" },
  ]) as [ContasJson];
  const card = owe("rec", "Topázio Card", 219.51, { ...due(60), tipoPagamento: "CARTAO DEBITO" });
  await bank.says([60, 1035, "TED RECEBIDA DENTAL ZIRCONIA OPERADORA"], [63, 268.33, "TOPAZIO CARD VENDAS CREDITO"]);
  // The line names the right card company but another kind of card, and it is older than the
  // sale's due date. It therefore goes in as new money and the sale stays open.
  expect(await launched(bank, 268.33)).toBe("done");
  expect(await launched(bank, 1035)).toMatch(/945,00 em aberto em 1 conta. Os outros R\$.90,00/);
  expect([await launched(bank, 1035, "SIM"), isPaid(insurer), isPaid(card)]).toEqual(["done", true, false]);
});

it("a delivery app's commission for orders that were paid at the door comes off its payout, and leaves no sale open for good", async () => {
  const bank = makeBank();
  const app = { pessoaNome: "Marmita Turquesa", tipoPagamento: "CARTEIRA DIGITAL" };
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: app.pessoaNome });
  /** A sale a day, from a Monday to a Sunday. */
  const week = (last: number, valor: number) =>
    Array.from({ length: 7 }, (_, day) => {
      const vencimento = startOf(ago(last + 6 - day));
      const line = { ...app, key: "1", descricao: "Venda", valor, pessoaId, vencimento };
      const [{ id = "" }] = makeTitles(ana, { tipo: "rec", origem: "PEDIDO", origemId: newId() }, [line]) as [
        ContasJson,
      ];
      dateBack(ana, id, vencimento);
      return id;
    });
  const sales = [31, 24, 17, 10, 3].flatMap((last) => week(last, 100));
  // Each week has sales of 700, and the payouts make 2688 of 3500. The share that is kept differs
  // from week to week, so no fixed fee could explain them.
  const payouts = [590, 588, 480, 560, 470];
  for (const [place, valor] of payouts.entries()) {
    await bank.says([28 - 7 * place, valor, "TED RECEBIDA MARMITA TURQUESA"]);
    expect(await launched(bank, valor, "SIM")).toBe("done");
  }
  // After the last payout no sale is open, although the single payouts don't pay whole weeks to
  // the cent. A rest that stayed open would grow with every week.
  expect([sales.filter((id) => !isPaid(id)).length, bank.balance()]).toEqual([0, 2688_00]);
});

it("a Pix that a count has found is there once, though its closing was accepted days later", async () => {
  const bank = makeBank();
  const closing = ana.records(FechamentoCaixaSchema).create({ situacao: "ACEITO", dataHoraFinal: startOf(ago(44)) });
  const found = { source: "ACERTO", sourceId: closing.id, tipoPagamento: "PIX", descricao: "Contado" } as const;
  // Booked 39 days ago, five days after the money, but with the closing as its source. The end of
  // the closing, 44 days ago, is the day that fits the line.
  bank.books(39, 38.47, found);
  await bank.says([44, 38.47, "PIX RECEBIDO ZORAIDE FLORES"]);
  expect(await launched(bank, 38.47)).toMatch(/38,47 já estão em .*Contado/);
  expect([await launched(bank, 38.47, "SIM"), bank.balance()]).toEqual(["done", 38_47]);
});

it("a customer's Pix pays the sale of just its amount, however many of her months are open before it", async () => {
  const bank = makeBank();
  const sale = sell(bank, "Rita Quintanilha", 10.01);
  const { id: pessoaId, nome: pessoaNome } = orders(ana).get(sale).pessoa!;
  // Five overdue months of 303.80. By the rule that the oldest debt comes first, the 10.01 would
  // vanish in one of them; the exact amount of the sale has to win.
  for (const month of [1, 2, 3, 4, 5])
    owe("rec", "Mensalidade", 303.8, { pessoaId, pessoaNome, vencimento: startOf(ago(30 * month)) });
  await bank.says([0, 10.01, "PIX RECEBIDO RITA QUINTANILHA"]);
  expect([await launched(bank, 10.01, "SIM"), orders(ana).get(sale).situacao]).toEqual(["done", "FECHADO"]);
});

it("a supplier's boleto pays his bill of that day, though some of the goods hadn't come, or many were withered", async () => {
  const bank = makeBank();
  const bill = owe("pag", "Pescados Marulho", 680);
  await bank.says([0, -642, "PAGTO BOLETO PESCADOS MARULHO"]);
  // 680 - 642 = 38 are let go. For the roses it is 1130 - 960 = 170, or 15 %, and still the bill
  // is closed, because a boleto is paid as it was issued.
  expect(await launched(bank, -642)).toMatch(/680,00 em aberto.*38,00 a menos deixam de ser devidos/);
  expect([await launched(bank, -642, "SIM"), isPaid(bill)]).toEqual(["done", true]);
  const roses = owe("pag", "Roseiral Jacinto", 1130);
  await bank.says([0, -960, "PAGTO BOLETO ROSEIRAL JACINTO"]);
  expect([await launched(bank, -960, "SIM"), isPaid(roses)]).toEqual(["done", true]);
  // A Pix of as much less is a part, and nothing is let off.
  const other = owe("pag", "Pescados Marulho", 1000);
  await bank.says([0, -900, "PIX ENVIADO PESCADOS MARULHO"]);
  expect([await launched(bank, -900, "SIM"), titles(ana).get(other).divida]).toEqual(["done", 100]);
});

it("a supplier's boleto pays his bill of that day, though he has charged more than was agreed", async () => {
  const bank = makeBank();
  const bill = owe("pag", "Operadora Marulho", 7216);
  // 7396 - 7216 = 180 more than the bill. It is paid in full, with the surplus booked besides.
  await bank.says([0, -7396, "PAGTO BOLETO OPERADORA MARULHO"]);
  expect(await launched(bank, -7396)).toMatch(/7\.216,00 em aberto/);
  expect([await launched(bank, -7396, "SIM"), isPaid(bill)]).toEqual(["done", true]);
});

// The columns are what was paid in cash, what by Pix, what goes back and what the question must
// say of a rest. In the last row 1000 + 2200 - 2560 = 640 stay with the company.
it.each([
  ["a sale that was paid in cash", 890, 0, -890, ""],
  ["one that was paid in cash and by Pix", 1000, 2200, -3200, ""],
  ["a part of one", 1000, 2200, -2560, "640,00 ficam com a empresa"],
])("a refund by Pix leaves the cash in the drawer: %s", async (_, cash, pix, back, kept) => {
  const bank = makeBank();
  // The name contains a fresh id, so that the three rows don't find each other's payments.
  const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: `Eulália ${newId()}` });
  const [sourceId, turn] = [newId(), joinTurn(ana)];
  const drawer = accountOf(ana).id!;
  const held = () => balanceOf(ana, drawer, undefined, { tipoPagamento: "DINHEIRO" });
  // Measured before the payments, and only the cash in the drawer. The difference to this value is
  // what the refund has left there.
  const before = held();
  const pay = (account: string, amount: number, tipoPagamento: string) =>
    postMovement(ana, {
      ...{ account, amount: toCents(amount), tipoPagamento, source: "PEDIDO", sourceId, key: newId() },
      ...{ pessoaId, pessoaNome, descricao: "Pedido Nº 7", turnoId: turn.id },
    });
  const payments = [pay(drawer, cash, "DINHEIRO"), ...(pix ? [pay(bank.caixaId, pix, "PIX")] : [])];
  // Both payments are reversed, which takes the cash out of the drawer in the books. Since the
  // money really went back by Pix, that cash has to be put back when the line is accepted.
  for (const { id } of payments) reverseMovement(ana, id!, "Desistiu");
  await bank.says([0, back, `PIX ENVIADO ${pessoaNome}`]);
  expect(await launched(bank, back)).toMatch(new RegExp(`o dinheiro ficou no caixa.*${kept}`));
  // The drawer keeps the cash, and the bank bears the whole refund. In the second row that is 2200
  // - 3200 = -1000 there and +1000 in the drawer.
  expect([await launched(bank, back, "SIM"), held() - before, bank.balance()]).toEqual([
    "done",
    toCents(cash),
    toCents(pix + back),
  ]);
  await bank.says([1, back, `PIX ENVIADO ${pessoaNome}`]);
  // A second refund of the same amount can't be explained by the same cancelled payments again.
  expect(await launched(bank, back)).not.toMatch(/ficou no caixa/);
});

it("cash that goes back by Pix before its payment is cancelled stays in the drawer, and is owed again", async () => {
  const bank = makeBank();
  const debt = owe("rec", `Eulália ${newId()}`, 890);
  const { pessoaId, pessoaNome } = titles(ana).get(debt);
  // An earlier debt of the same amount, paid in cash nine days ago. The refund has to undo today's
  // payment and leave this one alone.
  const former = owe("rec", "Outra", 890, { pessoaId, pessoaNome });
  joinTurn(ana);
  const inCash = { valor: 890, tipoPagamento: "DINHEIRO", caixaId: accountOf(ana).id };
  bookPayment(ana, former, { id: newId(), ...inCash, dataHora: startOf(ago(9)) });
  const held = () => balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento: "DINHEIRO" });
  const before = held();
  bookPayment(ana, debt, { id: newId(), ...inCash });
  await bank.says([0, -890, `PIX ENVIADO ${pessoaNome}`]);
  const letters = ana.records(CartaCreditoSchema);
  const pessoa = { id: pessoaId, nome: pessoaNome };
  // While the customer has a letter of the same amount, the refund is taken from that and no debt
  // is reopened. The letter is removed again to reach the other reading.
  const letter = letters.create({ pessoa, saldo: 890, situacao: "ABERTA", formaPagamentoId: "1" });
  expect(await launched(bank, -890)).not.toContain("de novo em aberto");
  letters.remove(letter.id!);
  expect(await launched(bank, -890)).toMatch(/em dinheiro.*de novo em aberto, e o dinheiro fica no caixa/);
  // The cash stays in the drawer and the refund leaves the bank, so the two changes are +890 and
  // -890. The debt is owed again, because the payment is no longer there.
  expect([await launched(bank, -890, "SIM"), held() - before, bank.balance()]).toEqual(["done", 890_00, -890_00]);
  expect([isPaid(former), isPaid(debt)]).toEqual([true, false]);
});

it("a boleto of a known supplier pays no part of another bill, and half of one is paid by a transfer", async () => {
  const bank = makeBank();
  const bill = owe("pag", "Embalagens Quixaba", 1429.32);
  // Both amounts are below the bill of 1429.32. A boleto of 801.39 is a document of its own and
  // goes in as new, while the Pix of 714.66 is exactly half and pays a part.
  await bank.says([0, -801.39, "PAGTO BOLETO EMBALAGENS QUIXABA"], [0, -714.66, "PIX ENVIADO EMBALAGENS QUIXABA"]);
  expect(await launched(bank, -801.39)).toBe("done");
  expect([await launched(bank, -714.66, "SIM"), titles(ana).get(bill).valorAberto]).toEqual(["done", 714.66]);
});

it("a stranger's exact money is asked about weeks after the sale, and what only a namesake has sent isn't", async () => {
  const bank = makeBank();
  // Both orders are made as of 24 days ago by faking only Date, and the clock is put back before
  // the lines are read.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse(startOf(ago(24))) });
  sell(bank, "Uriel Jatobá", 697.56);
  sell(bank, "Quésia Umburana", 1203.4);
  vi.useRealTimers();
  await bank.says([0, 697.56, "PIX RECEBIDO WANDA CORISCO"], [0, 276.17, "PIX RECEBIDO QUESIA"]);
  expect(await launched(bank, 697.56)).toMatch(/697,56 faltam em .*, de Uriel Jatobá/);
  // The sender shares only a first name with the second customer, and 276.17 fits nothing she
  // owes. That is too little for a question.
  expect(await launched(bank, 276.17)).toBe("done");
});

it("a deposit that was taken for new money pays its sale with the rest, and is there once", async () => {
  const bank = makeBank();
  const order = sell(bank, "Iracema Tavora", 1187.35);
  await bank.says([9, 350, "PIX RECEBIDO"], [1, 837.35, "PIX RECEBIDO"]);
  // The first 350 are deliberately let in as new money by a no. The later 837.35 lack exactly
  // these 350 for the order: 1187.35 - 837.35 = 350.
  await launched(bank, 350, "NAO");
  expect(await launched(bank, 837.35)).toMatch(/1\.187,35 faltam em .+Iracema Tavora.+350,00 do extrato de/);
  expect([await launched(bank, 837.35, "SIM"), orders(ana).get(order).situacao]).toEqual(["done", "FECHADO"]);
  expect(bank.balance()).toBe(1187_35);
});

it("who pays for two children is found by a first name, and a namesake with another family name is no customer", async () => {
  const bank = makeBank();
  const children = ["Bento Quaresma", "Alice Quaresma"].map((name) => owe("rec", name, 417.3));
  owe("rec", "Dalva Cristina Portela", 880);
  // The first line has nothing but a first name that no customer bears, and its amount is 2 ×
  // 417.30. The second shares two given names with a customer, but the family name differs.
  await bank.says([0, 834.6, "PIX TRANSF OTONIEL"], [0, 237.45, "PIX RECEBIDO DALVA CRISTINA ROLIM"]);
  expect(await launched(bank, 834.6)).toMatch(/834,60 faltam em .+Quaresma.+Quaresma/);
  expect([await launched(bank, 834.6, "SIM"), children.map(isPaid)]).toEqual(["done", [true, true]]);
  expect(await launched(bank, 237.45)).toBe("done");
});

it("of two customers of one first name who owe the same, none is taken for the payer without a look", async () => {
  const bank = makeBank();
  ["Anselmo Pinho", "Anselmo Varela"].forEach((name) => owe("rec", name, 605.15));
  await bank.says([0, 605.15, "PIX TRANSF ANSELMO"]);
  // One proposal with a confidence below 0.9. It may be shown, but two customers fit equally well,
  // so it must not look certain.
  expect((await bank.suggests()).map(({ confianca }) => confianca! < 0.9)).toEqual([true]);
});

it("a rent that differs each month is asked about, though nobody has said whose it is, and a wage's usual advance", async () => {
  const bank = makeBank();
  // The person is emptied, so only the recurring kind of the bill and its amount are left: 5097.44
  // is about 3 % less than the 5257.20 planned.
  const own = { pessoaId: "", pessoaNome: "", periodicidade: "MENSAL" };
  const rent = owe("pag", "Ninguém", 5257.2, { ...own, descricao: "Aluguel" });
  const wage = owe("pag", "Gaspar Milhomem", 4730, { descricao: "Salário", vencimento: startOf(ago(-15)) });
  await bank.says([0, -5097.44, "PIX ENVIADO ZULMIRA"], [0, -1892, "PIX ENVIADO"]);
  expect(await launched(bank, -5097.44)).toMatch(/5\.257,20 estão em aberto na .+Aluguel/);
  // 1892 is 40 % of the wage of 4730, which is due in 15 days. The line names nobody, and the wage
  // keeps 4730 - 1892 = 2838.
  expect(await launched(bank, -1892)).toMatch(/Gaspar Milhomem tem .+1\.892,00 pagam o que vence primeiro/);
  expect([await launched(bank, -5097.44, "SIM"), await launched(bank, -1892, "SIM")]).toEqual(["done", "done"]);
  expect([isPaid(rent), titles(ana).get(wage).valorAberto]).toEqual([true, 2838]);
});

it("cash that was typed as Pix, as the till's count has found, is nobody's Pix of the days before", async () => {
  const bank = makeBank();
  const { id: turnoId } = turns(ana).create({});
  bank.books(30, 99.83, { tipoPagamento: "PIX", turnoId });
  // The count found 99.83 more in cash and the same less by Pix, so the entry typed as Pix was
  // cash. It must not be matched with a Pix that somebody sent two days earlier.
  const apuracoes = [
    { modalidade: "DINHEIRO", diferenca: 99.83 },
    { modalidade: "PIX", diferenca: -99.83 },
  ];
  ana
    .records(FechamentoCaixaSchema)
    .create({ situacao: "ACEITO", turnoId, dataHoraFinal: startOf(ago(29)), apuracoes });
  // The other Pix of that day is what it seems.
  bank.books(30, 12.97, { tipoPagamento: "PIX", turnoId });
  await bank.says([32, 99.83, "PIX RECEBIDO WILMAR BORBOREMA"], [30, 12.97, "PIX RECEBIDO ODETE FARIAS"]);
  // The other Pix of the same turn isn't covered by the difference. It is still matched by itself
  // when the file is read.
  expect((await bank.lines("CONCILIADO")).map(({ valor }) => valor)).toEqual([12.97]);
  expect(await launched(bank, 99.83)).toBe("done");
  // Nor are three that were typed so.
  const { id: other } = turns(ana).create({});
  for (const valor of [10.51, 20.32, 33.17]) bank.books(30, valor, { tipoPagamento: "PIX", turnoId: other });
  // The same two kinds with a difference of 64, the sum of the three entries: 10.51 + 20.32 +
  // 33.17. None of them alone equals the difference, so the sum has to be recognised.
  const theirs = apuracoes.map(({ modalidade }, index) => ({ modalidade, diferenca: index ? -64 : 64 }));
  ana
    .records(FechamentoCaixaSchema)
    .create({ situacao: "ACEITO", turnoId: other, dataHoraFinal: startOf(ago(29)), apuracoes: theirs });
  await bank.says([32, 10.51, "PIX RECEBIDO JOANA PIMENTEL"]);
  expect(await launched(bank, 10.51)).toBe("done");
});

it("goods that were paid when they came are no part of their supplier's open bill, whose boleto is known though a part of it was paid", async () => {
  const bank = makeBank();
  const bill = owe("pag", "Química Jurema", 860);
  const pessoa = { id: titles(ana).get(bill).pessoaId, nome: "Química Jurema" };
  // An accepted note over 240 from the same supplier. It explains the first Pix exactly, so this
  // payment doesn't reduce the open bill of 860.
  notes(ana).create({
    tipo: "nfeentrada",
    situacao: "ACEITA",
    numero: 1840,
    total: 240,
    pessoa,
    dataHoraEmissao: startOf(ago(3)),
  });
  await bank.says([2, -240, "PIX ENVIADO QUIMICA JUREMA"], [1, -250, "PIX ENVIADO QUIMICA JUREMA"]);
  expect(await launched(bank, -240)).toMatch(/^[^\n]*240,00 são da NF-e 1840 de Química Jurema/);
  expect([await launched(bank, -240, "SIM"), titles(ana).get(bill).valorAberto]).toEqual(["done", 860]);
  // 250 fits no note, so it is a part of the bill and leaves 610. The first payment has not
  // touched the bill, as the check above shows.
  expect(await launched(bank, -250)).toMatch(/250,00 pagam o que vence primeiro/);
  await launched(bank, -250, "SIM");
  await bank.says([0, -860, "PAGTO BOLETO QUIMICA JUREMA"]);
  // The boleto takes the original 860 although only 610 are open. The bill is closed, and the 250
  // too many are booked as new money.
  expect(await launched(bank, -860)).toMatch(/610,00 em aberto.* Os outros R\$.250,00 são lançados como dinheiro novo/);
  expect([await launched(bank, -860, "SIM"), isPaid(bill), bank.balance()]).toEqual(["done", true, -1350_00]);
});

it("late boletos of a day pay their debts also where the bank credits them on that day", async () => {
  const bank = makeBank();
  const terms = { tipoPagamento: "BOLETO", multaPercentual: 2, jurosMesPercentual: 3 };
  const slips = [812.35, 1234.5].map((valor, place) =>
    owe("rec", `Cliente atrasado ${place}`, valor, { ...terms, vencimento: startOf(ago(6 + place)) }),
  );
  // Adds up what each slip costs today with fine and interest, in a helper that keeps the cents
  // exact. The line has today's date, so no earlier day has to be assumed for the payment.
  const paid = sum(slips.map((id) => titles(ana).get(id).divida));
  await bank.says([0, paid, "LIQUIDACAO COBRANCA"]);
  expect(await launched(bank, paid)).toMatch(/faltam em .*Cliente atrasado 0.* e .*Cliente atrasado 1/);
  expect([await launched(bank, paid, "SIM"), ...slips.map(isPaid)]).toEqual(["done", true, true]);
});

it("cash that was paid in comes from a safe, though the books have less in it", async () => {
  const bank = makeBank();
  const safe = ana
    .records(CaixaSchema)
    .create({ nome: "Cofre pequeno", tipo: "TIPO_CAIXA_DINHEIRO", tipoMoeda: "BRL" });
  bank.books(3, 250, { account: safe.id, tipoPagamento: "DINHEIRO" });
  // The deposit is far above the 250 that the books show in the box. The question still comes, so
  // a low balance there doesn't rule out the origin.
  await bank.says([0, 98_000, "DEPÓSITO EM DINHEIRO"]);
  expect(await launched(bank, 98_000)).toMatch(/98\.000,00 em dinheiro parecem vir de/);
  await bank.drops((await bank.lines("PENDENTE"))[0]!);
});

it("who names the customer whose bill a relative has paid again is told that it was paid twice", async () => {
  const bank = makeBank();
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: "Yara Quixaba" });
  const bill = owe("rec", "Yara Quixaba", 495.49, { pessoaId });
  bookPayment(ana, bill, { id: newId(), valor: 495.49, tipoPagamento: "PIX", caixaId: bank.caixaId });
  await bank.says([1, 495.49, "PIX RECEBIDO YARA QUIXABA"]);
  await bank.says([0, 495.49, "PIX RECEBIDO OLAVO TENDAL"]);
  const [line] = await bank.lines("PENDENTE");
  // The line's text names another person. The customer is given with the request, and from that
  // the double payment is recognised.
  const said = { lancamentoId: line!.id, descricao: "Pix", pessoaId };
  expect(await outcome(bank.call("lancar", said))).toMatch(/Yara Quixaba já pagou .* pagou duas vezes/);
});

it("a fee that a relative has paid again isn't offered for strangers' equal fees alone", async () => {
  const bank = makeBank();
  for (const name of ["Iara Bandolim", "Ugo Sarrafo"]) owe("rec", name, 1458.37, { vencimento: startOf(ago(0)) });
  // Three customers have each paid the same fee. The new sender shares two names with the first,
  // one with the second and none with the third, while two strangers still owe that amount.
  const payers = ["Fausta Lastro Quirera", "Nuno Quirera", "Breno Malagueta"].map((name) =>
    ana.records(PersonSchema).create({ name }),
  );
  for (const { id: pessoaId, name } of payers) {
    const bill = owe("rec", name!, 1458.37, { pessoaId });
    bookPayment(ana, bill, { id: newId(), valor: 1458.37, tipoPagamento: "PIX", caixaId: bank.caixaId });
    await bank.says([1, 1458.37, `PIX RECEBIDO ${name!.toUpperCase()}`]);
  }
  await bank.says([0, 1458.37, "PIX RECEBIDO MARCOS LASTRO QUIRERA"]);
  // The first question has to be about the customer who shares both names, ahead of the open debts
  // that fit by amount alone.
  expect(await launched(bank, 1458.37)).toMatch(/: Fausta Lastro Quirera já pagou/);
});

it("commissions that were paid as they were open on some day are found, though sales came back since then", async () => {
  const bank = makeBank();
  const { id: pessoaId, name: pessoaNome } = ana.records(PersonSchema).create({ name: "Ivo Marola" });
  const [earned] = [93, 41.2].map((valor, place) => {
    const line = { key: "1", descricao: "Comissão", valor, vencimento: startOf(ago([40, 20][place]!)) };
    const sale = { tipo: "pag", origem: "COMISSAO", origemId: newId() } as const;
    return makeTitles(ana, sale, [{ ...line, pessoaId, pessoaNome }])[0]!;
  });
  // One return was before the payment of 26 days ago and one after it. On that day 93 + 6.30 =
  // 99.30 were open, which is what was sent.
  const mudancas = [
    { em: startOf(ago(28)), valor: -5 },
    { em: startOf(ago(10)), valor: -6.3 },
  ];
  titles(ana).update(earned!.id!, { ...titles(ana).get(earned!.id!), mudancas });
  await bank.says([26, -99.3, "PIX ENVIADO IVO MAROLA"]);
  expect(await launched(bank, -99.3)).toMatch(/93,00 em aberto .*6,30 são de vendas que voltaram depois/);
});

it("cash that was taken out on two days and paid in at once leaves the till no second time", async () => {
  const bank = makeBank();
  const till = accountOf(ana).id!;
  await shop.call(ana, "POST", "/fechamento-caixa/suprimento", { valor: 900 });
  // Taken out as 310 and 485, deposited as 795. The drawer is measured only after both, so any
  // further movement in it would show.
  for (const valor of [310, 485])
    await shop.call(ana, "POST", "/fechamento-caixa/sangria", { valor, motivo: "Depósito" });
  const inTill = balanceOf(ana, till);
  await bank.says([0, 795, "DEPOSITO EM DINHEIRO"]);
  const [line] = await bank.lines("PENDENTE");
  expect(await bank.launches(line!.id)).toMatch(/795,00 saíram do caixa em/);
  expect(await bank.launches(line!.id, "SIM")).toBe("done");
  expect([balanceOf(ana, till), bank.balance()]).toEqual([inTill, 795_00]);
  await bank.drops(line!);
  // Undoing the deposit leaves the drawer at the same amount, because the cash had been taken out
  // before and independently of the bank's line.
  expect([balanceOf(ana, till), bank.balance()]).toEqual([inTill, 0]);
});

it("what went back leaves the books on the day of the bank's line, and not when somebody reads it", async () => {
  const bank = makeBank();
  sell(bank, "Célia Toledo", 2050.6);
  owe("rec", "Marcenaria Ipê", 733.15);
  for (const [amount, name] of [
    [2050.6, "CELIA TOLEDO"],
    [733.15, "MARCENARIA IPE"],
  ] as const) {
    // The money comes 40 days ago and goes back 35 days ago, once for an order and once for a
    // plain debt. Both are read today, so the date of the refund could easily become today's.
    await bank.says([40, amount, `PIX RECEBIDO ${name}`], [35, -amount, `PIX ENVIADO ${name}`]);
    expect([await launched(bank, amount, "SIM"), await launched(bank, -amount, "SIM")]).toEqual(["done", "done"]);
  }
  const back = ana.records(MovimentoCaixaSchema).list({ match: { caixa: bank.caixaId, valor: [-2050.6, -733.15] } });
  // Two refunds with two dates each, therefore four values. The day of creation and the day for
  // the results both have to be that of the bank's line.
  expect(back.flatMap(({ createdAt, competence }) => [dayOf(createdAt!), dayOf(competence!)])).toEqual(
    Array(4).fill(ago(35)),
  );
});

it("a sale for which two people have paid stays paid when one of them gets his money back", async () => {
  const bank = makeBank();
  const sale = sell(bank, "Marina Sarmento", 5170);
  await bank.says([9, 5170, "PIX RECEBIDO CELIA SARMENTO"]);
  await launched(bank, 5170, "SIM");
  await bank.says([9, 5170, "PIX RECEBIDO CAIO PRADO"]);
  const [caio] = await bank.lines("PENDENTE");
  // The second payer's money is launched without an answer, so it stands in the books under the
  // words of the line and without a link to the sale.
  await bank.call("lancar", { lancamentoId: caio!.id, descricao: caio!.descricao });
  await bank.says([7, -5170, "PIX ENVIADO CELIA SARMENTO"]);
  const [line] = await bank.lines("PENDENTE");
  const { perguntas = [] } = await bank.call<ConferirResponseJson>("conferir", { lancamentoId: line!.id });
  // Looks for the reading that mentions the second payer among those that "conferir" returns. It
  // is passed back below, since it need not be the first one.
  const question = perguntas.map(({ texto }) => texto!).find((one) => one.includes("CAIO PRADO"));
  expect(question).toMatch(/vieram também de PIX RECEBIDO CAIO PRADO .* continua pago\.$/);
  expect([await bank.launches(line!.id, "SIM", question), bank.balance()]).toEqual(["done", 5170_00]);
  // One payment remains of two, 5170.00, and it now stands for the sale. That is why the order
  // stays closed although its original payment went back.
  expect([orders(ana).get(sale).situacao, await bank.lines("PENDENTE")]).toEqual(["FECHADO", []]);
});

it("a cheque without funds is owed again, though only the bank had told that it was one", async () => {
  const bank = makeBank();
  const debt = owe("rec", "Marcenaria Ipê", 512.35);
  // The debt itself has no way of paying; only this text says that a cheque was deposited. The
  // returned cheque has no name either and is found by its amount.
  await bank.says([4, 512.35, "DEPOSITO CHEQUE"]);
  expect([await launched(bank, 512.35, "SIM"), isPaid(debt)]).toEqual(["done", true]);
  await bank.says([1, -512.35, "CHEQUE DEVOLVIDO MOTIVO 11"]);
  expect(await launched(bank, -512.35)).toMatch(/Marcenaria Ipê .* voltam agora: a conta fica de novo em aberto/);
  expect([await launched(bank, -512.35, "SIM"), isPaid(debt)]).toEqual(["done", false]);
});

// The cheque lies in the till or is already booked in the bank, and the user starts with the
// deposit or with the returned line. All four ways have to end with the debt open and nothing in
// either account.
it.each([
  ["the till", 1],
  ["the till", -1],
  ["the bank", 1],
  ["the bank", -1],
])(
  "a cheque dated ahead, in %s until then, is owed again if it bounces before anybody reads the file (%s)",
  async (place, first) => {
    const bank = makeBank();
    const till = accountOf(ana).id!;
    const inTill = balanceOf(ana, till);
    const debt = owe("rec", "Marcos Jatobá", 1107.3);
    const payment = { id: newId(), valor: 1107.3, tipoPagamento: "CHEQUE", situacao: "LANCADO" as const };
    const caixaId = place === "the bank" ? bank.caixaId : till;
    // Dated 34 days ago, while the deposit is of three days ago. The long gap is natural for a
    // cheque dated ahead and must not hide the payment.
    bookPayment(ana, debt, { ...payment, caixaId, dataHora: `${ago(34)}T15:00:00Z` });
    await bank.says([3, 1107.3, "DEPOSITO CHEQUE"], [1, -1107.3, "CHEQUE DEVOLVIDO MOTIVO 11"]);
    expect(await launched(bank, first * 1107.3)).not.toContain("foram e voltaram");
    expect(await launched(bank, first * 1107.3, "SIM")).toBe("done");
    // Only needed if the deposit was launched first. Starting with the returned cheque settles
    // both lines with one answer, as the check for pending lines shows.
    if (first > 0) expect(await launched(bank, -1107.3, "SIM")).toBe("done");
    expect([isPaid(debt), await bank.lines("PENDENTE")]).toEqual([false, []]);
    expect([balanceOf(ana, till), bank.balance()]).toEqual([inTill, 0]);
  },
);

it("cheques are deposited together, from the till or as they were owed, and one that bounces is owed again", async () => {
  const bank = makeBank();
  const till = accountOf(ana).id!;
  const inTill = balanceOf(ana, till);
  // One cheque has been taken into the till, the other is only promised by the debt's way of
  // paying. 611.40 + 288.20 = 899.60 is the deposit of both.
  const [taken, dated] = [
    owe("rec", "Olaria Cedro", 611.4),
    owe("rec", "Viveiro Jacu", 288.2, { tipoPagamento: "CHEQUE" }),
  ];
  const payment = { id: newId(), valor: 611.4, tipoPagamento: "CHEQUE", situacao: "LANCADO" as const };
  bookPayment(ana, taken, { ...payment, dataHora: `${ago(6)}T15:00:00Z` });
  await bank.says([4, 899.6, "DEP CHEQUE 24H"]);
  expect(await launched(bank, 899.6)).toMatch(/são os cheques de .*Olaria Cedro.* e .*Viveiro Jacu/);
  expect([await launched(bank, 899.6, "SIM"), isPaid(dated), balanceOf(ana, till)]).toEqual(["done", true, inTill]);
  // Half of somebody's bill is no cheque.
  owe("pag", "Tornearia Mogno", 1222.8);
  await bank.says([1, -611.4, "CHEQUE DEVOLVIDO MOT 11"]);
  expect(await launched(bank, -611.4)).toMatch(
    /^MESMO_DINHEIRO: .*Olaria Cedro.* voltam agora: a conta fica de novo em aberto\.$/,
  );
  expect([await launched(bank, -611.4, "SIM"), isPaid(taken), isPaid(dated)]).toEqual(["done", false, true]);
  // 899.60 - 611.40 = 288.20: the second cheque stays in the bank and its debt stays paid.
  expect([balanceOf(ana, till), bank.balance()]).toEqual([inTill, 288_20]);
});

// The second column is what lies in the box and the third what was paid in with the cheque. In the
// middle row 551.30 - 500 = 51.30 have to stay there.
it.each([
  ["all the cash", 551.3, 551.3],
  ["a part of the cash", 551.3, 500],
  ["no cash", 0, 0],
])(
  "cheques that were paid in with %s are no new money, and leave in the safe what lies there",
  async (_, there, cash) => {
    const bank = makeBank();
    const till = accountOf(ana).id!;
    const inTill = balanceOf(ana, till);
    const safe = ana.records(CaixaSchema).create({ nome: newId(), tipo: "TIPO_CAIXA_DINHEIRO", tipoMoeda: "BRL" }).id!;
    if (there) bank.books(3, there, { account: safe, tipoPagamento: "DINHEIRO" });
    const debt = owe("rec", "Selaria Buriti", 60_610.4);
    const payment = { id: newId(), valor: 60_610.4, tipoPagamento: "CHEQUE", situacao: "LANCADO" as const };
    bookPayment(ana, debt, { ...payment, dataHora: `${ago(2)}T15:00:00Z` });
    // Rounded to cents, because the sum of two decimal numbers may carry a tiny error, and the
    // line is later found by comparing the amount with ===.
    const paid = Math.round((60_610.4 + cash) * 100) / 100;
    await bank.says([1, paid, "DEPOSITO EM CONTA"]);
    expect(await launched(bank, paid)).toMatch(/60\.610,40/);
    expect([await launched(bank, paid, "SIM"), bank.balance()]).toEqual(["done", toCents(paid)]);
    expect([balanceOf(ana, till), balanceOf(ana, safe)]).toEqual([inTill, toCents(there) - toCents(cash)]);
  },
);

it("a loan that is paid off early for less leaves no instalment open, and some goods' instalments stay as they are", async () => {
  const bank = makeBank();
  // Enters ten instalments through the route and returns a function that counts how many are still
  // open, so the count can be read after the launching.
  const owed = async (descricao: string, valor: number) => {
    const contas = { descricao, valor, parcelas: 10, vencimento: startOf(ago(-20)) };
    await shop.call(ana, "POST", "/contas", { tipo: "pag", contas });
    return () => titles(ana).list({ match: { descricao, situacao: "PENDENTE" } }).length;
  };
  // Both sets of ten are above the 9875.50 that left the account, and the boards at 11000 are
  // nearer than the loan at 11200. The line speaks of an early settlement of capital, which has to
  // decide.
  const [loan, boards] = [await owed("Empréstimo da reforma", 11_200), await owed("Tábuas de cedro", 11_000)];
  await bank.says([0, -9875.5, "LIQ ANTECIPADA CAPITAL GIRO"]);
  expect(await launched(bank, -9875.5)).toMatch(
    /^MESMO_DINHEIRO: Faltam 10 parcelas de Empréstimo da reforma, que somam R\$.11\.200,00\. .* R\$.1\.324,50 deixam de ser devidos\.$/,
  );
  // The loan's instalments are all closed, with 11200 - 9875.50 = 1324.50 let go. The ten for
  // goods are untouched.
  expect([await launched(bank, -9875.5, "SIM"), loan(), boards(), bank.balance()]).toEqual(["done", 0, 10, -9875_50]);
});

it("the company's own cheque is cleared weeks after it was given, and is no second expense", async () => {
  const bank = makeBank();
  // One cheque is already booked as given 28 days ago; the other bill is only open, with no cheque
  // recorded. Clearing the first finds the booked payment, and clearing the second pays the bill.
  const [entered, open] = [
    owe("pag", "Resinas Ipê", 451.7),
    owe("pag", "Colas Jatobá", 616.3, { vencimento: startOf(ago(33)) }),
  ];
  const payment = { id: newId(), tipoPagamento: "CHEQUE", situacao: "LANCADO" as const, caixaId: bank.caixaId };
  bookPayment(ana, entered, { ...payment, dataHora: `${ago(28)}T15:00:00Z` });
  await bank.says([2, -451.7, "CHEQUE COMPENSADO 000123"], [1, -616.3, "CH COMPENSADO 000124"]);
  expect(await launched(bank, -451.7)).toMatch(/451,70 já estão em .*Resinas Ipê/);
  expect(await launched(bank, -616.3)).toMatch(/616,30 faltam em .*Colas Jatobá/);
  expect([await launched(bank, -451.7, "SIM"), await launched(bank, -616.3, "SIM")]).toEqual(["done", "done"]);
  // -451.70 - 616.30 = -1068.00. A second expense for the booked cheque would add another 451.70.
  expect([isPaid(open), bank.balance()]).toEqual([true, -1068_00]);
});

it("a customer's cheque that bounced at the supplier who had got it is owed again, and the supplier is paid once", async () => {
  const bank = makeBank();
  const till = accountOf(ana).id!;
  const inTill = balanceOf(ana, till);
  const [debt, bill] = [owe("rec", "Ceramista Lobo", 453.8), owe("pag", "Serraria Angico", 453.8)];
  const payment = { tipoPagamento: "CHEQUE", situacao: "LANCADO" as const, dataHora: `${ago(12)}T15:00:00Z` };
  // The same cheque is received from the customer and handed to the supplier, so the till gains
  // and loses 453.80. When it bounces, the supplier gets a Pix instead.
  for (const id of [debt, bill]) bookPayment(ana, id, { ...payment, id: newId() });
  await bank.says([1, -453.8, "PIX ENVIADO SERRARIA ANGICO"]);
  expect(await launched(bank, -453.8)).toMatch(/Serraria Angico recebeu o cheque de Ceramista Lobo/);
  // The customer's debt is open again and the supplier's bill stays paid, now by the Pix. The till
  // is unchanged, as the cheque had only passed through it.
  expect([await launched(bank, -453.8, "SIM"), isPaid(debt), isPaid(bill)]).toEqual(["done", false, true]);
  expect([balanceOf(ana, till), bank.balance()]).toEqual([inTill, -453_80]);
});

it("what a supplier has got twice is his debt, and his bill stays paid when he sends it back", async () => {
  const bank = makeBank();
  // Remembers what the check of the books says before this case, so that the end can be compared
  // with it and depends on nothing that earlier cases have left.
  const known = moneyFaults(ana);
  const bill = owe("pag", "Embalagens Jatobá", 733.21);
  const claims = () =>
    titles(ana).list({ match: { tipo: "rec", pessoaNome: "Embalagens Jatobá", situacao: "PENDENTE" } });
  await bank.says([9, -733.21, "PIX ENVIADO EMBALAGENS JATOBA"], [6, -733.21, "PIX ENVIADO EMBALAGENS JATOBA"]);
  expect([await launched(bank, -733.21, "SIM"), isPaid(bill)]).toEqual(["done", true]);
  expect(await launched(bank, -733.21)).toMatch(/já recebeu .*733,21 .*: foi pago duas vezes/);
  expect([await launched(bank, -733.21, "SIM"), claims().length]).toEqual(["done", 1]);
  // Finds the second of two equal lines by the text of its counterpart, as both have the same
  // amount and words.
  const twice = (await bank.lines("CONCILIADO")).find(({ contrapartida }) => contrapartida?.startsWith("Pago duas"))!;
  await bank.drops(twice);
  // Undoing the second payment also removes the claim on the supplier that it had created.
  // Launching the line anew brings it back, for the repayment to settle.
  expect(claims()).toEqual([]);
  await bank.call("desconciliar", { lancamentoIds: [twice.id] });
  expect(await launched(bank, -733.21, "SIM")).toBe("done");
  await bank.says([2, 733.21, "PIX RECEBIDO EMBALAGENS JATOBA"]);
  expect(await launched(bank, 733.21, "SIM")).toBe("done");
  expect([claims(), isPaid(bill), bank.balance()]).toEqual([[], true, -733_21]);
  expect(moneyFaults(ana)).toEqual(known);
});

it("what had been paid twice and turns out to pay the next bill leaves last month's result as it was", async () => {
  const bank = makeBank();
  // Asks for the result of one fixed month. The case only compares the answer before and after, so
  // the value itself and what other cases add to it don't matter.
  const february = async () => {
    const conditions = ["2027-02-01", "2027-02-28"].map((value, place) => ({
      ...{ fieldName: "periodo", operator: place ? "LTE" : "GTE", value },
    }));
    const request = { reportType: "REPORT_TYPE_DRE", filter: { conditions } };
    return (await shop.call<ReportResponseJson>(ana, "POST", "/financial/report", request)).dre?.result;
  };
  const words = "PIX ENVIADO ENERGIA JEQUITIBA";
  const { pessoaId } = titles(ana).get(owe("pag", "Energia Jequitibá", 1317.2));
  await bank.says([33, -1317.2, words], [32, -1317.2, words]);
  // The first round pays the bill, and the second turns the same amount into a claim for a double
  // payment.
  for (const _ of [1, 2]) expect(await launched(bank, -1317.2, "SIM")).toBe("done");
  const before = await february();
  const next = owe("pag", "Energia Jequitibá", 1427.5, { pessoaId });
  // 1317.20 + 110.30 = 1427.50: the claim and the small transfer together are the new bill. Using
  // the claim this way must not change the earlier month again.
  await bank.says([1, -110.3, words]);
  const { id: lancamentoId } = (await bank.lines("PENDENTE")).find(({ valor }) => valor === -110.3)!;
  const { perguntas = [] } = await bank.call<ConferirResponseJson>("conferir", { lancamentoId });
  const { texto } = perguntas.find((one) => one.texto?.includes("pagam tudo"))!;
  expect([await bank.launches(lancamentoId, "SIM", texto), isPaid(next)]).toEqual(["done", true]);
  expect(await february()).toBe(before);
});

it("a supplier who brings as much every week has got nothing twice, though his last note is yet to be entered", async () => {
  const bank = makeBank();
  const { pessoaId } = titles(ana).get(owe("pag", "Laticínios Buriti", 186.4));
  // Two bills of the same amount exist, and two transfers pay them a week apart. The third, again
  // a week later, has no bill yet; the steady rhythm tells that it is no double payment.
  owe("pag", "Laticínios Buriti", 186.4, { pessoaId });
  for (const day of [16, 9]) {
    await bank.says([day, -186.4, "PIX ENVIADO LATICINIOS BURITI"]);
    expect(await launched(bank, -186.4, "SIM")).toBe("done");
  }
  await bank.says([2, -186.4, "PIX ENVIADO LATICINIOS BURITI"]);
  expect(await launched(bank, -186.4)).toBe("done");
});

// The sale was booked with 87. One customer sent 13.00 more and another 1.00 less, and in both
// cases the account ends with what the bank shows.
it.each([
  [100, /13,00 a mais/],
  [86, /1,00 a menos/],
])("a sale of 87.00 for which somebody has sent %d is there once", async (sent, told) => {
  const bank = makeBank();
  bank.books(3, 87, { tipoPagamento: "PIX", descricao: "Pedido Nº 9: Pix" });
  await bank.says([3, sent, "PIX RECEBIDO CLAUDIA REZENDE"]);
  expect(await launched(bank, sent)).toMatch(told);
  expect([await launched(bank, sent, "SIM"), bank.balance()]).toEqual(["done", sent * 100]);
});

it("money between accounts of the company that the bank tells by the company's own name is no expense", async () => {
  const bank = makeBank();
  const org = ana.orgs.get(ana.orgId);
  // Renames the shared company for this case, since the line is recognised by the company's own
  // name. It is put back at the end because the cases below use the same company.
  ana.orgs.update(ana.orgId, { ...org, name: "Floricultura Manacá Ltda" });
  await bank.says([2, -4321, "PIX ENVIADO FLORICULTURA MANACA"]);
  expect(await launched(bank, -4321)).toMatch(/4\.321,00 parecem ir para ".+", outra conta da empresa/);
  expect([await launched(bank, -4321, "SIM"), bank.balance()]).toEqual(["done", -4321_00]);
  ana.orgs.update(ana.orgId, org);
});

it("a company that keeps a tax of what it owes leaves nothing open, but a person who pays as much still owes the rest", async () => {
  const bank = makeBank();
  const debt = owe("rec", "Construtora Angico", 3456.78);
  await bank.says([1, 3283.94, "PIX RECEBIDO CONSTRUTORA ANGICO"]);
  // As long as the debtor has no company number, the shortfall of 172.84 is just a rest. After the
  // update the same line is read as a debt less 5 % of taxes.
  expect(await launched(bank, 3283.94)).not.toContain("impostos");
  const { pessoaId = "" } = titles(ana).get(debt);
  ana.records(PersonSchema).update(pessoaId, { name: "Construtora Angico", cpfCnpj: "11222333000181" });
  expect(await launched(bank, 3283.94)).toMatch(/sem .*172,84 de impostos retidos/);
  expect([await launched(bank, 3283.94, "SIM"), isPaid(debt)]).toEqual(["done", true]);
});

it("a town or the Union leaves nothing open either, though it keeps taxes of goods that nobody else does", async () => {
  const bank = makeBank();
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId });
  const sell = (nome: string, valorUnitario: number) => {
    const { id } = ana.records(PersonSchema).create({ name: nome, cpfCnpj: "11222333000181" });
    // Goods and not services, unlike the helper of the same name outside, because the case is
    // about taxes kept from goods. Each buyer also gets a company number.
    const produtos = [{ id: "1", nome: "Papel", quantidade: 1, valorUnitario }];
    return createOrder(ana, { tipo: "ped", pessoa: { id, nome }, produtos }).id!;
  };
  const sales = [sell("Municipio de Angico", 2300), sell("Universidade Federal do Sertao", 8760)];
  const name = "Prefeitura de Umbuzeiro";
  const { id: pessoaId } = ana.records(PersonSchema).create({ name, cpfCnpj: "11222333000181" });
  const bills = [560, 840].map((amount) => owe("rec", name, amount, { pessoaId }));
  // The first buyer keeps 27.60 of 2300, the second 512.46 of 8760. The third pays two bills of
  // 560 + 840 = 1400 at once, less 16.80.
  await bank.says(
    [2, 2272.4, "TED RECEBIDA MUNICIPIO DE ANGICO"],
    [1, 8247.54, "ORDEM BANCARIA UNIVERSIDADE FEDERAL DO SERTAO"],
    [1, 1383.2, "TED RECEBIDA PREFEITURA DE UMBUZEIRO"],
  );
  for (const amount of [2272.4, 8247.54, 1383.2]) expect(await launched(bank, amount, "SIM")).toBe("done");
  expect(sales.map((id) => orders(ana).get(id).situacao)).toEqual(["FECHADO", "FECHADO"]);
  expect(bills.map(isPaid)).toEqual([true, true]);
});

it("a company that keeps a tax of its contract's month leaves nothing open there either", async () => {
  const bank = makeBank();
  const settings = ana.records(ConfigSchema);
  // Stores a tax rate for the company under its own id. It counts towards what the customer keeps
  // and is removed at the end, so that later cases work without it.
  settings.create({ nome: "Loja", dfe: { nfseConfig: { iss: 2.79 } } }, ana.orgId);
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId });
  const { id } = ana.records(PersonSchema).create({ name: "Tecelagem Jurema", cpfCnpj: "11222333000181" });
  const servicos = [{ id: "1", servicoNome: "Aulas", quantidade: 1, valorUnitario: 1946 }];
  const contract = { recurrenceType: "MONTHLY", recurrenceIncrement: 1, startDate: startOf(ago(3)) } as const;
  const pessoa = { id, nome: "Tecelagem Jurema" };
  const month = createOrder(ana, { tipo: "TIPO_CONTRACT", pessoa, servicos, contract });
  // The goods that it bought since are paid with the month, whole.
  const produtos = [{ id: "1", nome: "Cloro", quantidade: 10, valorUnitario: 24 }];
  const goods = createOrder(ana, { tipo: "ped", pessoa, produtos });
  // 1946 for the month and 240 for goods make 2186. The 144.78 are kept from the month alone, 7.44
  // % of 1946, which leaves 2041.22.
  await bank.says([1, 2041.22, "PIX RECEBIDO TECELAGEM JUREMA"]);
  expect(await launched(bank, 2041.22)).toMatch(/sem .*144,78 de impostos retidos/);
  expect([await launched(bank, 2041.22, "SIM"), bank.balance()]).toEqual(["done", 2041_22]);
  const { situacao, valorTotal, divida } = orders(ana).get(month.id!);
  // The price of the month stays 1946 and nothing is owed. The tax is therefore recorded as
  // settled and not as a lower price.
  expect([situacao, valorTotal, Number(divida ?? 0)]).toEqual(["FECHADO", 1946, 0]);
  expect(orders(ana).get(goods.id!).situacao).toBe("FECHADO");
  settings.remove(ana.orgId);
});

it("a company that pays 4% less for wreaths alone still owes the rest: nobody keeps taxes of goods", async () => {
  const bank = makeBank();
  const { id } = ana.records(PersonSchema).create({ name: "Funerária Umburana", cpfCnpj: "11222333000181" });
  const produtos = [{ id: "1", nome: "Coroa", quantidade: 2, valorUnitario: 1234 }];
  createOrder(ana, { tipo: "ped", pessoa: { id, nome: "Funerária Umburana" }, produtos });
  // 2 × 1234 = 2468, less 4 % is 2369.28. The order has goods only and the buyer is an ordinary
  // company, so the shortfall remains owed.
  await bank.says([1, 2369.28, "PIX RECEBIDO FUNERARIA UMBURANA"]);
  expect(await launched(bank, 2369.28)).toMatch(/2\.369,28 pagam .*o resto continua em aberto/);
});

it("a company that has paid a deposit keeps the taxes of the whole sale with the rest, which leaves nothing open", async () => {
  const bank = makeBank();
  const methods = ana.records(PaymentMethodSchema);
  const pix = methods.create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId });
  const credit = methods.create({ nome: "Boleto", tipoPagamento: "BOLETO", lancarContasReceber: true });
  const { id } = ana.records(PersonSchema).create({ name: "Fiação Umbuzeiro", cpfCnpj: "11222333000181" });
  const servicos = [{ id: "1", servicoNome: "Festa", quantidade: 100, valorUnitario: 120 }];
  const feast = createOrder(ana, { tipo: "ped", pessoa: { id, nome: "Fiação Umbuzeiro" }, servicos });
  // The order is split into 3600 that are paid now and 8400 that become a receivable. Taxes are 3
  // % of the whole 12000, so 360 come off the second part: 8040.
  changeOrder(ana, feast.id!, (order) =>
    receivePayments(ana, order, [
      { id: "umbu-1", formaPagamentoId: pix.id, valorPago: 3600 },
      { id: "umbu-2", formaPagamentoId: credit.id, valorPago: 8400 },
    ]),
  );
  await bank.says([0, 8040, "TED RECEBIDA FIACAO UMBUZEIRO"]);
  expect(await launched(bank, 8040)).toMatch(/sem .*360,00 de impostos retidos/);
  expect(await launched(bank, 8040, "SIM")).toBe("done");
  expect(titles(ana).list({ match: { pessoaId: id!, situacao: "PENDENTE" } })).toEqual([]);
});

it("a company that pays a part of one instalment owes the rest of it, though taxes of the whole sale were as much", async () => {
  const bank = makeBank();
  const methods = ana.records(PaymentMethodSchema);
  const pix = methods.create({ nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId }).id;
  const credit = methods.create({ nome: "Boleto", tipoPagamento: "BOLETO", lancarContasReceber: true }).id;
  const servicos = [{ id: "1", servicoNome: "Reforma", quantidade: 1, valorUnitario: 13200 }];
  // Makes an order of 13200 in the given parts, reads a line for its customer and returns the
  // question. What it is asked about is one instalment of 3300 each time.
  const toldOf = async (nome: string, valor: number, ...parts: [formaPagamentoId: string, valorPago: number][]) => {
    const { id } = ana.records(PersonSchema).create({ name: nome, cpfCnpj: "11222333000181" });
    const work = createOrder(ana, { tipo: "ped", pessoa: { id, nome }, servicos });
    const payments = parts.map(([formaPagamentoId, valorPago]) => ({ id: newId(), formaPagamentoId, valorPago }));
    changeOrder(ana, work.id!, (order) => receivePayments(ana, order, payments));
    await bank.says([0, valor, `TED RECEBIDA ${nome}`]);
    return launched(bank, valor);
  };
  const part = [credit!, 3300] as [string, number];
  // 3300 - 2640 = 660 are 5 % of the whole order, but three other instalments are open and can
  // still bear it. In the second call half of the only open instalment comes, which is no tax
  // either.
  expect(await toldOf("CERAMICA SUCUPIRA", 2640, part, part, part, part)).not.toContain("impostos");
  expect(await toldOf("GRANITOS JATOBA", 1650, [pix!, 9900], part)).not.toContain("impostos");
});

it("what may be a debt less taxes may be a part of it, too: the user chooses, and then the rest is still owed", async () => {
  const bank = makeBank();
  const name = "Usina Sapucaia";
  const { id: pessoaId } = ana.records(PersonSchema).create({ name, cpfCnpj: "11222333000181" });
  const id = owe("rec", name, 1000, { pessoaId });
  await bank.says([0, 880, "TED RECEBIDA USINA SAPUCAIA"]);
  const [taxes, part] = (await launched(bank, 880)).replace("MESMO_DINHEIRO: ", "").split("\n");
  // Both readings come back, the one with taxes first. Choosing the second by its text keeps 1000
  // - 880 = 120 owed, so the first is an offer and not a rule.
  expect([taxes, part]).toEqual([expect.stringContaining("impostos"), expect.stringContaining("continua em aberto")]);
  const [line] = await bank.lines("PENDENTE");
  expect([await bank.launches(line!.id, "SIM", part), titles(ana).get(id).divida]).toEqual(["done", 120]);
});

it("what a company with many debts pays on account is no sum of some of them less taxes", async () => {
  const bank = makeBank();
  const name = "Mineração Baraúna";
  const { id: pessoaId } = ana.records(PersonSchema).create({ name, cpfCnpj: "11222333000181" });
  // Two hundred debts between about 100 and 190. With so many, some group less some rate would fit
  // almost any amount, so no such sum may be offered for the 7000, nor a single debt for the 150.
  for (let day = 0; day < 200; day++)
    owe("rec", name, 100 + ((day * 37) % 90) + 0.37, { pessoaId, vencimento: startOf(ago(200 - day)) });
  await bank.says([0, 7000, "TED RECEBIDA MINERACAO BARAUNA"]);
  expect(await launched(bank, 7000)).not.toContain("impostos");
  // Nor is it a single one of them.
  await bank.says([0, 150, "TED RECEBIDA MINERACAO BARAUNA"]);
  expect(await launched(bank, 150)).not.toContain("impostos");
});

it("whoever launches a line hears first what its money may be, and finds the category that the same words had before", async () => {
  const bank = makeBank();
  const conta = ana.records(PlanoContaSchema).create({ codigo: "91", nome: "Combustível da entrega", tipo: "D" });
  owe("pag", "Gráfica Buriti", 261.4);
  await bank.says(
    [9, -150, "COMPRA CARTAO POSTO LAGOA"],
    [2, -90, "COMPRA CARTAO POSTO LAGOA"],
    [1, -261.4, "PIX ENVIADO GRAFICA BURITI"],
  );
  const lineOf = async (valor: number) => (await bank.lines("PENDENTE")).find((line) => line.valor === valor)!.id;
  const said = {
    lancamentoId: await lineOf(-150),
    descricao: "Posto",
    planoContaId: conta.id,
    planoContaNome: conta.nome,
  };
  await bank.call("lancar", said);
  // Only asks what a line may be. That nothing is booked by it shows in the last check, where both
  // lines are still pending.
  const ask = async (valor: number) => bank.call("conferir", { lancamentoId: await lineOf(valor) });
  // No question, but a proposed category: the words are the same as those of the line that was
  // launched with it before.
  expect(await ask(-90)).toMatchObject({ perguntas: [], planoContaNome: "Combustível da entrega" });
  const { perguntas } = (await ask(-261.4)) as { perguntas: { texto: string }[] };
  expect(perguntas[0]!.texto).toMatch(/261,40 estão em aberto/);
  expect((await bank.lines("PENDENTE")).length).toBe(2);
});

it("a cancelled deposit goes back, and not what the same customer had paid the week before", async () => {
  const bank = makeBank();
  const debt = owe("rec", "Raul Serpa", 437);
  await bank.says([12, 437, "PIX RECEBIDO RAUL SERPA"]);
  expect([await launched(bank, 437, "SIM"), isPaid(debt)]).toEqual(["done", true]);
  const { pessoaId } = titles(ana).get(debt);
  const paid = { source: "PEDIDO", tipoPagamento: "PIX", pessoaId, pessoaNome: "Raul Serpa" } as const;
  // A payment of 437 is booked and reversed, the same amount that the customer's debt was paid
  // with twelve days ago. The refund belongs to this one, and the older debt stays paid.
  reverseMovement(ana, bank.books(3, 437, paid).id!, "Cliente desistiu");
  await bank.says([0, -437, "PIX ENVIADO RAUL SERPA"]);
  expect(await launched(bank, -437)).toMatch(/^MESMO_DINHEIRO: R\$.437,00 já estão em .+: Estorno/);
  // The line is matched to the reversal that is already in the books. The balance is the first
  // payment of 437 and nothing of the cancelled one.
  expect([await launched(bank, -437, "SIM"), isPaid(debt), bank.balance()]).toEqual(["done", true, 437_00]);
});

it("a third payment is one too many, though both bills of that amount were paid on one day", async () => {
  const bank = makeBank();
  const { pessoaId } = titles(ana).get(owe("pag", "Papelaria Aroeira", 233.4));
  owe("pag", "Papelaria Aroeira", 233.4, { pessoaId });
  const text = "PIX ENVIADO PAPELARIA AROEIRA";
  await bank.says([5, -233.4, text], [5, -233.4, text]);
  // The first two transfers pay a bill each. The third, a day later, finds none open, and two
  // payments on one day are no regular rhythm that would explain it.
  for (const _ of [1, 2]) expect(await launched(bank, -233.4, "SIM")).toBe("done");
  await bank.says([4, -233.4, text]);
  expect(await launched(bank, -233.4)).toContain("foi pago duas vezes");
});

it("last month's payment to a supplier isn't this month's a second time, though its file is read later", async () => {
  const bank = makeBank();
  owe("pag", "Contabilidade Ingá", 618.4);
  // The later month is read first and pays the only bill. The line of 32 days ago then goes in
  // unasked, although the same amount to the same supplier is already paid.
  for (const day of [2, 32]) {
    await bank.says([day, -618.4, "PIX ENVIADO CONTABILIDADE INGA"]);
    expect(await launched(bank, -618.4, day === 2 ? "SIM" : "")).toBe("done");
  }
});

it("money for a branch with its own CNPJ, or for its bills, is neither an expense nor another account of the company", async () => {
  const name = "Bela Flor Perfumaria Ltda";
  // A group of two companies with the same name and related numbers. It needs a system of its own,
  // apart from the companies shared by the other cases, and is closed at the end.
  const group = await makeWholeCompanies([
    { id: "matriz", name, cpfCnpj: "11444777000161" },
    { id: "filial", name, name2: "Bela Flor Centro", cpfCnpj: "11444777000242" },
  ]);
  const { users } = group.system;
  const [owner, other] = ["matriz.admin", "filial.admin"].map((id) => users.get(id));
  // Gives one user access to both companies. Only companies of the same user are named as his own
  // in the questions below, so this has to happen before the context is made.
  users.update(owner!.id!, { ...owner, orgs: { ...owner!.orgs, ...other!.orgs } });
  const context = group.as("matriz.admin");
  openBooks(context);
  context.records(CaixaSchema).create({ nome: "Poupança", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" });
  const bank = testBank(group, context);
  await bank.says([2, -5000, `PIX ENVIADO ${name.toUpperCase()}`], [1, -300, "TED 11444777000242"]);
  for (const { id } of await bank.lines("PENDENTE")) {
    // One line names the common company name and the other the branch's number. The savings
    // account created above would be a candidate too, but the branch has to be named for both.
    expect(await bank.launches(id)).toMatch(/^MESMO_DINHEIRO: .+ parecem ir para Bela Flor Centro, outra empresa sua/);
    expect(await bank.launches(id, "SIM")).toBe("done");
  }
  // A bill of the branch that was paid from here, since there was money.
  const branch = group.as("matriz.admin", "filial");
  branch.records(CaixaSchema).create({ nome: "Banco", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" });
  const bill = {
    key: "1",
    descricao: "Luz",
    valor: 437.22,
    vencimento: startOf(ago(3)),
    pessoaNome: "Cemig Distribuição",
  };
  makeTitles(branch, { tipo: "pag", origem: "ENTRADA", origemId: "1" }, [bill]);
  await bank.says([1, -437.22, "PAGTO CEMIG DISTRIBUICAO"], [1, -437.22, "PIX ENVIADO JOSE TORRES"]);
  // Sorts by the text in descending order, because both lines have the same amount. The one that
  // starts with "PIX" comes first and the other with "PAGTO" second.
  const [jose, cemig] = (await bank.lines("PENDENTE")).toSorted((a, b) => b.descricao!.localeCompare(a.descricao!));
  expect(await bank.launches(cemig!.id)).toMatch(
    /parecem ser de Bela Flor Centro, .+ Luz \(Cemig.+Registre lá o pagamento/,
  );
  // The bill belongs to the branch, so here the payment is booked as a loan to it. The transfer to
  // a person of the same amount isn't drawn into that and goes in unasked.
  expect([await bank.launches(cemig!.id, "SIM"), await bank.launches(jose!.id)]).toEqual(["done", "done"]);
  // Who has the other company's page before him reads its statement into the wrong one.
  const lines = ["-1277.00", "-386.79", "54.81"].map(
    (valor, place) =>
      `<STMTTRN><DTPOSTED>${ago(place + 1).replaceAll("-", "")}<TRNAMT>${valor}<FITID>n${place}<MEMO>PIX</STMTTRN>`,
  );
  // A minimal statement file with three entries, encoded as the import expects it. Reading it into
  // the branch gives no notice, and reading the same one into the other company says whose
  // statement it is.
  const arquivo = Buffer.from(`<OFX><BANKTRANLIST>${lines.join("")}</BANKTRANLIST></OFX>`).toString("base64");
  const [account] = branch.records(CaixaSchema).list();
  const read = (company: Context, caixaId?: string) =>
    group.call<{ avisos?: string[] }>(company, "POST", "/conciliacao/importar", { caixaId, arquivo });
  expect((await read(branch, account!.id)).avisos ?? []).toEqual([]);
  expect((await read(context, bank.caixaId)).avisos!.join()).toContain('O extrato é de "Banco" de Bela Flor Centro');
  const booked = context.records(MovimentoCaixaSchema).list();
  // The same list shows two things: what went to the branch or for its bill is a loan, and only
  // the unrelated payment is an expense. Nothing of the second statement has been booked here.
  expect(booked.map(({ valor, planoContaNome }) => [valor, planoContaNome]).toSorted()).toEqual([
    [-300, "Empréstimos"],
    [-437.22, "Empréstimos"],
    [-437.22, "Outras despesas"],
    [-5000, "Empréstimos"],
  ]);
  // What she has sold is paid in parts, whenever there is money.
  const sold = {
    key: "2",
    descricao: "Perfumes",
    valor: 900,
    vencimento: startOf(ago(3)),
    pessoaNome: "Bela Flor Centro",
  };
  // The branch is now an ordinary supplier with an open bill of 900. The 700 pay a part of it and
  // are no loan, so 200 remain.
  const [perfumes] = makeTitles(context, { tipo: "pag", origem: "ENTRADA", origemId: "2" }, [sold]);
  await bank.says([1, -700, "PIX ENVIADO BELA FLOR CENTRO"]);
  const [part] = await bank.lines("PENDENTE");
  expect(await bank.launches(part!.id)).toMatch(/^MESMO_DINHEIRO: Bela Flor Centro tem .+ pagam o que vence primeiro/);
  expect(await bank.launches(part!.id, "SIM")).toBe("done");
  expect(titles(context).get(perfumes!.id!).valorAberto).toBe(200);
  group.close();
});

it("who pays himself what his reseller was billed for takes it off her bill", async () => {
  const bank = makeBank();
  const customers = ["Saulo Quintela", "Tânia Quadros"].map((name) => ana.records(PersonSchema).create({ name }));
  // Two debts in the reseller's name, each with the customer for whom it was billed as its
  // reference. The fixed pessoaId joins them to one person, so that they can be gathered into one
  // invoice.
  const parts = customers.map(({ id: pessoaReferenciaId, name: pessoaReferenciaNome }) =>
    titles(ana).get(owe("rec", "Zélia Revende", 210, { pessoaReferenciaId, pessoaReferenciaNome, pessoaId: "zelia" })),
  );
  const { id = "" } = gatherTitles(ana, parts, { origem: INVOICE, descricao: "Fatura de revenda" });
  await bank.says([0, 210, "PIX RECEBIDO SAULO QUINTELA"]);
  const [saulo] = await bank.lines("PENDENTE");
  expect(await bank.launches(saulo!.id)).toContain("em nome de Zélia Revende");
  expect(await bank.launches(saulo!.id, "SIM")).toBe("done");
  // The invoice is 2 × 210 = 420, and one customer's payment takes off his half. It is found by
  // the reference inside the gathered titles, as the invoice itself is in another name.
  expect(titles(ana).get(id).valorAberto).toBe(210);
});
