/** What becomes of documents, notes, links and debts when something changes after they were made. */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { outcome } from "../../core/testCompanies.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { newsForBuyer, orders } from "./shared/orders.ts";
import {
  ana,
  ask,
  cancel,
  closeShop,
  free,
  giveBack,
  merge,
  newProduct,
  note,
  openShop,
  order,
  pay,
  remove,
  rita,
  sell,
  sellPaid,
  takeBackPayment,
} from "../logistics/testGoods.ts";
import { debtsOfSale } from "./shared/saleTitles.ts";

/**
 * The tests share this one product at a price of 10, so the usual 5 pieces make a total of 50. Its
 * stock moves on from test to test, so tests compare what is free before and after a step and
 * expect no fixed count.
 */
let pote: string;
// The shop is opened once and what is written here stays for the tests below, so a test that
// removes or changes one of these records has to put it back if a later one needs it.
beforeAll(async () => {
  await openShop();
  pote = newProduct(1000);
  const methods = ana.records(PaymentMethodSchema);
  // The 5 percent are what turns a sale of 50 into one of 47.5 in the tests that pay with it.
  methods.create({ nome: "Pix", tipoPagamento: "PIX", descontoPercentual: 5, disponivelCheckout: true }, "pix");
  // One instalment after 30 days: a payment of 50 becomes a single debt of 50, due 30 days after
  // the payment counts.
  const parcelas = [{ id: "1", numeroParcela: 1, dias: 30 }];
  methods.create({ nome: "Boleto 30 dias", tipoPagamento: "BOLETO", lancarContasReceber: true, parcelas }, "boleto");
  ana.records(PersonSchema).create({ name: "Adriana Lima", contacts: [{ email: "lima@x.example" }] }, "lima");
});
afterAll(() => closeShop());

const type = "TIPO_MOVIMENTACAO_PEDIDO";
/**
 * The spread is shallow and comes last, so a field that is given replaces the usual one whole:
 * produtos: [] makes an order without goods, and another pessoa leaves nothing of Rita in it.
 */
const make = async (pedido: PedidoJson) =>
  (
    await ask("POST", "/pedidos", {
      pedido: { pessoa: rita, produtos: [{ produtoId: pote, quantidade: 5 }], ...pedido },
    })
  ).pedido;
/**
 * Gives "done" or the text of the refusal instead of throwing. A test that doesn't look at the
 * result will notice a refusal only in what the order holds afterwards.
 */
const put = (id: string, pedido: PedidoJson, ...paths: string[]) =>
  outcome(ask("PUT", `/pedidos/${id}`, { pedido, updateMask: { paths } }));
/**
 * What is in more is spread last into the body, so it can add a switch such as
 * skipFinancialPostings and can also replace the payments themselves.
 */
const payBy = (id: string, formaPagamentoId: string, valorPago: number, more: object = {}) =>
  ask("POST", `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId, valorPago }], ...more });

it("a copy is another purchase, with a payment page of its own", async () => {
  const first = await make({
    tipo: "ped",
    customerPurchase: { commitmentNumber: "2025NE000123", orderNumber: "PC-77" },
    transactionsOnline: { maxInstallments: 3, preferredDueDate: new Date().toISOString() },
    externalReference: "MLB-1",
    origem: "marketplace",
    consumptionControl: { type: "table", number: 9 },
    dataFimGarantia: new Date().toISOString(),
  });
  const send = async (id: string) =>
    (await ask<{ pedidos: PedidoJson[] }>("POST", "/pedidos/send-payment-link", { ids: [id], email: "r@x.example" }))
      .pedidos[0]!.transactionsOnline!.checkoutUrl;
  // The link is sent before the copy is made, so that the first order already has a checkoutUrl
  // which the copy could wrongly take over.
  const page = await send(first.id!);
  const { pedido: copy } = await ask("POST", `/pedidos/${first.id}/clone`);
  // The number of instalments is a term of sale and stays. The preferred due date and the
  // checkoutUrl belong to the first purchase, and toEqual fails if either of them comes along.
  expect(copy.transactionsOnline).toEqual({ maxInstallments: 3 });
  // Filtering leaves only what was carried over, so a failure shows the value that got into the
  // copy.
  expect(
    [copy.customerPurchase, copy.externalReference, copy.origem, copy.consumptionControl, copy.dataFimGarantia].filter(
      Boolean,
    ),
  ).toEqual([]);
  const own = await send(copy.id!);
  expect([page, own]).toEqual([expect.stringContaining(first.id!), expect.stringContaining(copy.id!)]);
});

it("the copy of a service order is another visit of the machine, unless the first one was cancelled", async () => {
  const machine = { modelo: "Gol", numeroSerie: "ABC1D23", defeitoReclamado: "Revisão" };
  const visit = { km: "55000", parecerTecnico: "Pastilhas trocadas", osFabricanteNumero: "F-9" };
  const { id } = await make({ tipo: "os", os: { ...machine, ...visit } });
  const copied = async () => (await ask("POST", `/pedidos/${id}/clone`)).pedido.os;
  expect(await copied()).toEqual(machine);
  // The state is written straight into the record, past the cancel call, because only the state
  // matters to the copy.
  orders(ana).update(id!, { ...orders(ana).get(id!), situacao: "CANCELADO" });
  // A cancelled visit is made up for by its copy, so here the mileage, the findings and the
  // manufacturer's number do come along.
  expect(await copied()).toEqual({ ...machine, ...visit });
});

it("a copy at today's prices costs as before where the register has no price", async () => {
  const services = ana.records(ServicoSchema);
  for (const id of ["poda", "adubo"]) services.create({ nome: id, situacao: "ATIVO", valorUnitario: 80 }, id);
  services.create({ nome: "Por hora", situacao: "ATIVO" }, "hora");
  // Four cases in one order: a line without an entry in the register, one whose price will change,
  // one whose service will be hidden, and one whose service has no price there.
  const servicos = [
    { servicoNome: "Visita", quantidade: 1, valorUnitario: 33 },
    { servicoId: "poda" },
    { servicoId: "adubo" },
    { servicoId: "hora", valorUnitario: 45 },
  ];
  const { id } = await make({ tipo: "os", servicos });
  services.update("poda", { ...services.get("poda"), valorUnitario: 90 });
  services.hide("adubo");
  const { pedido } = await ask("POST", `/pedidos/${id}/clone`, { useCurrentPrices: true });
  // Only "poda" has a price to follow and goes from 80 to 90. The free line keeps 33, the hidden
  // "adubo" its 80, and "hora" the 45 that was agreed.
  expect(pedido.servicos!.map(({ valorUnitario }) => valorUnitario)).toEqual([33, 90, 80, 45]);
});

it("the lines of a copy that are chosen follow the list at once, or none of them", async () => {
  const services = ana.records(ServicoSchema);
  for (const id of ["corte", "rega"]) services.create({ nome: id, situacao: "ATIVO", valorUnitario: 50 }, id);
  // The empty produtos is needed: without it make would add 5 pieces for 50, and the totals below
  // would be off.
  const { id } = await make({ tipo: "os", produtos: [], servicos: [{ servicoId: "corte" }, { servicoId: "rega" }] });
  for (const one of ["corte", "rega"]) services.update(one, { ...services.get(one), valorUnitario: 60 });
  // The copy is made without useCurrentPrices, so it starts at the old 50 for each line although
  // the register says 60 by now.
  const { pedido: copy } = await ask("POST", `/pedidos/${id}/clone`);
  const follow = (lineIds: (string | undefined)[]) => ask("POST", `/pedidos/${copy.id}/list-prices`, { lineIds });
  const [first, second] = copy.servicos!;
  expect([copy.valorTotal, (await follow([first!.id])).pedido.valorTotal]).toEqual([100, 110]);
  const { pedido } = await follow([first!.id, second!.id]);
  // The first line has followed already and stays at 60 when it is named again; only the second
  // one moves, from 110 to 120. The two calls together leave two more entries in alteracoes.
  expect([pedido.valorTotal, pedido.alteracoes!.length - copy.alteracoes!.length]).toEqual([120, 2]);
});

it("what was given away in a quote is free in its order and its copies", async () => {
  const { id = "", produtos } = await make({ tipo: "orc", produtos: [{ produtoId: pote }, { produtoId: pote }] });
  // The quote is made at the usual price first, and the second line is then set to 0 by an edit,
  // as someone does who gives it away.
  const product = { ...produtos![1], valorUnitario: 0 };
  await ask("PUT", `/pedidos/${id}/produtos/${product.id}`, { product });
  const { pedido: copy } = await ask("POST", `/pedidos/${id}/clone`);
  const { pedido: made } = await ask("POST", `/pedidos/${id}/generate-from-orcamento`, { id, type });
  const { pedido: today } = await ask("POST", `/pedidos/${id}/clone`, { useCurrentPrices: true });
  // Two lines of one piece each: 10 + 0 in the copy and in the order. With today's prices the gift
  // ends and the line costs 10 again, which makes 20.
  expect([copy, made, today].map(({ valorTotal }) => valorTotal)).toEqual([10, 10, 20]);
});

it("what was for once is named in the copy, and what a customer gets each time is not", async () => {
  const start = Date.now();
  // Only Date is replaced. Timers keep running for real, so that calls which wait for one still
  // come to an end.
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  const copy = (id = "") => {
    // Each copy is made a minute after the one before, so that the purchases of this customer have
    // a clear order in time.
    vi.setSystemTime(Date.now() + 60_000);
    return ask<{ pedido: PedidoJson; gifts?: string[] }>("POST", `/pedidos/${id}/clone`);
  };
  const { pedido: second } = await copy((await make({ tipo: "ped" })).id);
  // Two that replace broken ones, something off for a late delivery, and something more for a Sunday.
  const product = { id: "free", produtoId: pote, quantidade: 2, valorUnitario: 0 };
  await ask("POST", `/pedidos/${second.id}/produtos`, { product });
  await ask("PUT", `/pedidos/${second.id}/produtos/free`, { product });
  await put(second.id!, { descontoValor: 6, acrescimoValor: 3 }, "descontoValor", "acrescimoValor");
  // Three things differ from a usual purchase, and each has an entry in gifts: the free line, the
  // 6 taken off and the 3 added.
  const { pedido, gifts = [] } = await copy(second.id);
  const again = await copy(pedido.id);
  vi.useRealTimers();
  // 5 × 10 + 2 × 0 - 6 + 3 = 47. The copy of the copy costs the same but names nothing, because by
  // then the customer has had these terms more than once.
  expect([pedido.valorTotal, gifts.length, again.pedido.valorTotal, again.gifts ?? []]).toEqual([47, 3, 47, []]);
  // Taking the gifts back removes the free line, the discount and the surcharge together, which
  // leaves the 5 pieces for 50.
  const { pedido: usual } = await ask("POST", `/pedidos/${pedido.id}/take-gifts`, { gifts });
  expect([usual.valorTotal, usual.produtos!.map(({ quantidade }) => quantidade)]).toEqual([50, [5]]);
});

it("a copy keeps what was bought beside a present, also where something lent is still with the customer", async () => {
  const [mug, bottle] = [newProduct(1000), newProduct(1000)];
  // A rule of 100 percent on the mug makes it a present through a discount and not through a price
  // of 0. The mug is new, so the rule, which stays active, touches no other test's goods.
  const itens = [{ itemId: mug, descontoPercentual: 100 }];
  const rule = { nome: "Brinde", tipo: "TIPO_DESCONTO_AUTOMATICO", situacao: "SITUACAO_DESCONTO_ATIVO", itens };
  await ask("POST", "/descontos", { desconto: rule });
  const produtos = [
    { produtoId: bottle, quantidade: 1, comodato: true },
    { produtoId: mug, quantidade: 1 },
  ];
  // A customer of her own, so that no purchase from another test counts as her habit.
  const pessoa = ana.records(PersonSchema).create({ name: "Dora Lima" });
  const { id } = await make({ pessoa, produtos: [...produtos, { produtoId: pote, quantidade: 2 }] });
  const { pedido } = await ask<{ pedido: PedidoJson }>("POST", `/pedidos/${id}/clone`);
  // The lent bottle is left out since the customer still has it. The mug stays, although it costs
  // nothing, and so does what was paid for.
  expect(pedido.produtos?.map(({ produtoId }) => produtoId)).toEqual([mug, pote]);
});

it("a copy asks about no discount that its customer gets on whatever he buys", async () => {
  const customer = ana.records(PersonSchema).create({ name: "Pedreiro João" });
  const buy = async (produtoId: string, quantidade: number, descontoValor: number) => {
    vi.setSystemTime(Date.now() + 60_000);
    const { id = "", produtos } = await make({ pessoa: customer, produtos: [{ produtoId, quantidade }] });
    const [line] = produtos!;
    await ask("PUT", `/pedidos/${id}/produtos/${line!.id}`, { product: { ...line, descontoValor } });
    return (await ask<{ gifts?: string[] }>("POST", `/pedidos/${id}/clone`)).gifts?.length ?? 0;
  };
  vi.useFakeTimers({ toFake: ["Date"] });
  // The calls run one after the other, and each purchase is history for the next. 5 off 100 is 5
  // percent and new, so it is asked about; 2 off 40 is the same 5 percent on another product, so
  // it is not; 50 off 100 is far from the habit and is asked about again.
  const asked = [await buy(pote, 10, 5), await buy(newProduct(1000), 4, 2), await buy(newProduct(1000), 10, 50)];
  vi.useRealTimers();
  expect(asked).toEqual([1, 0, 1]);
});

it("under a note that was sent the total stays, however the sale is paid", async () => {
  const id = await sellPaid(pote, 5);
  await note(id, "nfce");
  const [cash] = order(id).pagamentos!;
  // The sale has to be open again before anything can be tried on its total; the note stays in
  // force meanwhile.
  expect(await takeBackPayment(id, cash!.id!)).toBe("done");
  for (const member of ["descontoValor", "acrescimoValor", "valorFrete"] as const)
    expect(await put(id, { [member]: 2 }, member)).toContain("O total não pode mais mudar");
  const [line] = order(id).produtos!;
  const product = { ...line, descontoValor: 3 };
  expect(await outcome(ask("PUT", `/pedidos/${id}/produtos/${line!.id}`, { product }))).toContain("tem a NFC-e");
  // Without a note, 47.5 by Pix would settle this sale, because the method takes 5 percent off.
  // The note says 50, so the discount is not given and 2.5 stay owed.
  await payBy(id, "pix", 47.5);
  expect(order(id)).toMatchObject({ valorTotal: 50, divida: 2.5, situacao: "PENDENTE" });
  await payBy(id, "cash", 2.5);
  expect(order(id).situacao).toBe("FECHADO");

  // What the method took off is said by the note: it stays when the payment goes.
  const { id: other = "" } = await make({ tipo: "ped" });
  // Here the order is the other way round: the payment comes before the note, so the total is 47.5
  // by the time the note states it.
  await payBy(other, "pix", 47.5);
  await note(other, "nfce");
  expect(await takeBackPayment(other, order(other).pagamentos![0]!.id!)).toBe("done");
  expect(order(other)).toMatchObject({ valorTotal: 47.5, divida: 47.5 });
  // The 5 percent are in the total already and are not taken off a second time: 47.5 closes the
  // sale, not 45.13.
  await payBy(other, "pix", 47.5);
  expect(order(other)).toMatchObject({ valorTotal: 47.5, situacao: "FECHADO" });
});

it("a payment that was entered for later keeps its method's terms, and its days begin when it counts", async () => {
  const { id = "" } = await make({ tipo: "ped" });
  await payBy(id, "boleto", 50, { skipFinancialPostings: true });
  const method = ana.records(PaymentMethodSchema).get("boleto");
  // With the method gone from the register, the 30 days can only come from what the payment itself
  // has kept.
  await ask("DELETE", "/payment-method/boleto");
  vi.useFakeTimers({ now: Date.now() + 45 * 86_400_000, toFake: ["Date"] });
  try {
    await ask("POST", `/pedidos/${id}/effectuate`);
    // The list is expected to hold exactly one debt, so no earlier test may leave a boleto behind.
    const owed = ana.records(ContasSchema).list({ match: { tipoPagamento: "BOLETO" } });
    // today() follows the moved clock, so the debt falls due 30 days after it was effectuated,
    // which is 75 days after it was entered. Counted from the entry it would be overdue at once.
    expect(owed.map(({ valor, vencimento }) => [valor, vencimento?.slice(0, 10)])).toEqual([
      [50, addDays(today(), 30)],
    ]);
  } finally {
    // This has to happen even when the check fails: later tests pay by boleto again and need the
    // real date.
    vi.useRealTimers();
    ana.records(PaymentMethodSchema).restore(method.id!);
  }
});

it("cash that was planned for the door lies in the till from the day on which it comes", async () => {
  const { id = "" } = await make({ tipo: "ped" });
  await payBy(id, "cash", 50, { skipFinancialPostings: true });
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ["Date"] });
  try {
    // A first truck has brought a part of it.
    await ask("POST", `/pedidos/${id}/effectuate`, { valor: 20 });
    // Without a valor the call takes what is left of the plan, here 50 - 20 = 30.
    await ask("POST", `/pedidos/${id}/effectuate`);
    const money = ana.records(MovimentoCaixaSchema).list({ match: { sourceId: id } });
    // Both the day and the turnoId are compared, since the money must belong to the day of
    // delivery and not to the day before, on which it was planned.
    const found = money.map(({ valor, createdAt, turnoId }) => [valor, dayOf(createdAt!), Boolean(turnoId)]);
    expect(found.toSorted()).toEqual([
      [20, today(), true],
      [30, today(), true],
    ]);
  } finally {
    vi.useRealTimers();
  }
});

it("money that is taken at the till is counted there, whatever id its call gives it", async () => {
  const { id = "" } = await make({ tipo: "ped" });
  // The payments in the last argument replace those that payBy builds, which is how the payment
  // gets an id chosen by the caller.
  await payBy(id, "cash", 50, { payments: [{ id: "extrato-1", formaPagamentoId: "cash", valorPago: 50 }] });
  const [money] = ana.records(MovimentoCaixaSchema).list({ match: { sourceId: id } });
  expect(money!.turnoId).toBeTruthy();
});

it("a quote can be sold again once the order that it became has ended", async () => {
  const { id = "" } = await make({ tipo: "orc" });
  const convert = async () => (await ask("POST", `/pedidos/${id}/generate-from-orcamento`, { id, type })).pedido.id!;
  const first = await convert();
  expect(await outcome(convert())).toContain("já virou Pedido");
  // Cancelling the order frees the quote, and so does removing it further down. Both ways have to
  // open it again, or the quote could not be sold any more.
  await cancel(first);
  expect(order(id)).toMatchObject({ situacao: "PENDENTE" });
  const second = await convert();
  await remove(second);
  expect(order(id).situacao).toBe("PENDENTE");
  // Bringing the removed order back binds the quote once more, so that it can't be converted while
  // that order lives.
  orders(ana).restore(second);
  expect([order(id).situacao, await outcome(convert())]).toEqual(["FECHADO", expect.stringContaining("já virou")]);
  await remove(second);
  await convert();
  // A third order has taken the quote by now, so the second may not return beside it. The refusal
  // comes as a plain throw, which is why the call is wrapped in a function.
  expect(() => orders(ana).restore(second)).toThrow("já virou Pedido");
});

it("a customer takes a part of a quote now and the rest later, at the prices of the quote and each with its share of the discount", async () => {
  const vaso = newProduct(9, { nome: "Vaso", valorUnitario: 40 });
  // The id is declared two lines below; that works because the function is first called after
  // that.
  const sellPart = async () => (await ask("POST", `/pedidos/${id}/generate-from-orcamento`, { id, type })).pedido;
  const quoted = [{ produtoId: pote, quantidade: 5 }, { produtoId: vaso }];
  // The quote is worth 5 × 10 + 40 = 90, less 9. That is a tenth, and each part is expected to
  // carry a tenth of its own worth.
  const { id = "" } = await make({ tipo: "orc", produtos: quoted, descontoValor: 9 });
  const first = await sellPart();
  // The first order starts with everything, so nothing is left to sell until lines are taken out
  // of it or reduced.
  expect(await outcome(sellPart())).toContain("já virou Pedido");
  const [potes, vasos] = first.produtos!;
  await ask("DELETE", `/pedidos/${first.id}/produtos/${vasos!.id}`);
  await ask("PUT", `/pedidos/${first.id}/produtos/${potes!.id}`, { product: { ...potes, quantidade: 2 } });
  // Two pieces are 20 of the 90, so their share is 9 × 20 / 90 = 2, and 18 remain.
  expect(order(first.id!)).toMatchObject({ descontoValor: 2, valorTotal: 18 });
  // Whoever gets a lower price as well keeps what was taken off before.
  const [left] = order(first.id!).produtos!;
  // At 8 a piece the share stays at 2 and doesn't shrink with the price: 16 - 2 = 14. The line is
  // then put back as it was.
  await ask("PUT", `/pedidos/${first.id}/produtos/${left!.id}`, { product: { ...left, valorUnitario: 8 } });
  expect(order(first.id!)).toMatchObject({ descontoValor: 2, valorTotal: 14 });
  await ask("PUT", `/pedidos/${first.id}/produtos/${left!.id}`, { product: left });
  // The register moves to 55, so that a rest sold at today's price instead of the quoted 40 would
  // show.
  ana.records(ProdutoSchema).update(vaso, { ...ana.records(ProdutoSchema).get(vaso), valorUnitario: 55 });

  const rest = await sellPart();
  // Three pieces and the vase are 30 + 40 = 70, less their share of 7. With the 2 of the first
  // part, the whole 9 has been given once.
  expect(rest).toMatchObject({ valorTotal: 63, produtos: [{ quantidade: 3 }, { quantidade: 1, valorUnitario: 40 }] });
  expect(await outcome(sellPart())).toContain("já virou Pedido");
  await cancel(rest.id!);
  // The quote falls back on the first order, which still stands, instead of opening altogether;
  // only the cancelled rest can be sold again.
  expect(order(id)).toMatchObject({ situacao: "FECHADO", convertidoParaId: first.id });
  expect((await sellPart()).valorTotal).toBe(63);
});

it("the discount of a quote stays with whoever exchanges all of it, and follows what he takes also at a lower price", async () => {
  const { id = "" } = await make({ tipo: "orc", produtos: [{ produtoId: pote, quantidade: 5 }], descontoValor: 5 });
  const { pedido: sale } = await ask("POST", `/pedidos/${id}/generate-from-orcamento`, { id, type });
  const [potes] = sale.produtos!;
  const change = (product: object) => ask("PUT", `/pedidos/${sale.id}/produtos/${potes!.id}`, { product });
  await change({ ...potes, valorUnitario: 8 });
  // The share follows the quantity, 2 of 5 pieces and so 2 of the 5 taken off, although the price
  // was lowered too: 2 × 8 - 2 = 14.
  await change({ ...potes, valorUnitario: 8, quantidade: 2 });
  expect(order(sale.id!)).toMatchObject({ descontoValor: 2, valorTotal: 14 });
  await ask("DELETE", `/pedidos/${sale.id}/produtos/${potes!.id}`);
  const other = newProduct(9, { nome: "Jarra", valorUnitario: 60 });
  // Nothing of the quoted goods is left, so this is an exchange and the full discount applies
  // again: 60 - 5 = 55.
  await ask("POST", `/pedidos/${sale.id}/produtos`, { product: { produtoId: other, quantidade: 1 } });
  expect(order(sale.id!)).toMatchObject({ descontoValor: 5, valorTotal: 55 });
});

it("what was taken off a line of a quote goes with its first part, and not with the rest once more", async () => {
  const { id = "" } = await make({ tipo: "orc", produtos: [{ produtoId: pote, quantidade: 5, descontoValor: 10 }] });
  const sellPart = async () => (await ask("POST", `/pedidos/${id}/generate-from-orcamento`, { id, type })).pedido;
  const first = await sellPart();
  const [potes] = first.produtos!;
  await ask("PUT", `/pedidos/${first.id}/produtos/${potes!.id}`, { product: { ...potes, quantidade: 2 } });
  const rest = await sellPart();
  // The first part keeps the whole 10 on its line, 2 × 10 - 10 = 10, and the other three pieces go
  // at the plain price of 30.
  expect([order(first.id!).valorTotal, rest.valorTotal]).toEqual([10, 30]);
});

it("whoever got a document by mistake reads nothing of the next customer, and what he answered is gone", async () => {
  const { id = "" } = await make({ tipo: "orc", pessoa: { id: "lima", nome: "Adriana Lima" } });
  const sent = async () =>
    (
      await ask<{ publicDownloadLink: string }>("POST", `/pedidos/${id}/send-by-email`, { destEmail: "a@x.example" })
    ).publicDownloadLink
      .split("/")
      .at(-1)!;
  const read = (token: string) => outcome(ask("GET", `/public/pedidos/documento/${token}`));
  const wrong = await sent();
  // Sending twice to the same customer gives the same token, so a link that he has already keeps
  // working.
  expect([await sent(), await read(wrong)]).toEqual([wrong, "done"]);
  // The change of customer is what ends the old token; the next sending makes a new one.
  await put(id, { pessoa: rita }, "pessoa");
  const right = await sent();
  expect([await read(wrong), await read(right)]).toEqual([expect.stringContaining("não vale mais"), "done"]);
});

it("is not sent to an address that its customer gave up", async () => {
  const people = ana.records(PersonSchema);
  const lia = people.create({ name: "Lia Reis", contacts: [{ id: "1", email: "lia@antigo.example" }] });
  const { id } = await make({ tipo: "orc", pessoa: { id: lia.id, nome: lia.name, email: "lia@antigo.example" } });
  // The contact keeps its id and only the address changes, while the quote still holds the old
  // one. The refusal can therefore name the address that took its place.
  people.update(lia.id!, { ...lia, contacts: [{ id: "1", email: "lia@novo.example" }] });
  const send = (destEmail: string) => outcome(ask("POST", `/pedidos/${id}/send-by-email`, { destEmail }));
  expect([await send("lia@antigo.example"), await send("lia@novo.example")]).toEqual([
    expect.stringContaining("agora tem lia@novo.example"),
    "done",
  ]);
});

it("links to merged documents lead to the whole, where it can be paid", async () => {
  const parts = [await make({ tipo: "ped" }), await make({ tipo: "ped" })].map(({ id = "" }) => id);
  const { publicDownloadLink = "" } = await ask<{ publicDownloadLink?: string }>(
    "POST",
    `/pedidos/${parts[0]}/send-by-email`,
    { destEmail: "r@x.example" },
  );
  const { pedido: whole } = await merge(...parts);
  const token = publicDownloadLink.split("/").at(-1);
  const { documento } = await ask<{ documento: object }>("GET", `/public/pedidos/documento/${token}`);
  // The checkout is asked for by the id of a part that was merged away and still has to answer
  // with the whole, 50 + 50 = 100.
  const { pedido } = await ask("GET", `/public/checkout/loja/${parts[0]}`);
  expect([documento, pedido]).toMatchObject(Array(2).fill({ numero: whole.numero, valorTotal: 100 }));
});

it("the payment page of a sale on credit says what is still owed, and thanks once it is paid", async () => {
  const { id = "", valorTotal = 0 } = await make({ tipo: "ped" });
  const page = () => ask<{ openValue?: number }>("GET", `/public/checkout/loja/${id}`);
  const { pedido } = await payBy(id, "boleto", Number(valorTotal));
  const owed = await page();
  // As far as the sale goes it has been paid, by a boleto, but the debt is open, so the buyer must
  // not be told yet that it is closed.
  expect(newsForBuyer(ana, pedido).pedidoSituacao).toBe("");
  const pagamento = { formaPagamentoId: "pix", valor: Number(valorTotal) };
  await ask("POST", "/contas/add-pagamento", { id: debtsOfSale(ana, pedido)[0]!.id, tipo: "rec", pagamento });
  // A missing openValue counts as 0, since zero may be left out of the answer.
  expect([owed, await page()].map(({ openValue }) => Number(openValue ?? 0))).toEqual([Number(valorTotal), 0]);
  expect(newsForBuyer(ana, pedido).pedidoSituacao).toBe("FECHADO");
});

it("the payment page asks nobody for what his health plan pays", async () => {
  const { id = "", valorTotal } = await make({ tipo: "ped" });
  const { pedido } = await payBy(id, "boleto", Number(valorTotal));
  const [title] = debtsOfSale(ana, pedido);
  const plan = ana.records(PersonSchema).create({ name: "Saúde Vale" });
  const contas = { ...title, pessoaId: plan.id, pessoaNome: plan.name };
  // The debt is handed over to the plan while the sale stays with its customer. The page counts
  // only what he owes himself, which is now nothing.
  await ask("PUT", `/contas/${title!.id}`, { id: title!.id, contas });
  expect((await ask<{ openValue?: number }>("GET", `/public/checkout/loja/${id}`)).openValue ?? 0).toBe(0);
});

it("purchases of one customer come together with their numbers, but for those of different commitments", async () => {
  // Promise.all gives the ids in the order of its arguments, whichever sale is made first, so the
  // joined numbers below have a fixed order.
  const sales = async (...purchases: PedidoJson["customerPurchase"][]) =>
    (await Promise.all(purchases.map((customerPurchase) => make({ tipo: "ped", customerPurchase })))).map(
      ({ id }) => id!,
    );
  const { pedido } = await merge(...(await sales({ orderNumber: "PC-1" }, { orderNumber: "PC-2" })));
  expect(pedido.customerPurchase).toMatchObject({ orderNumber: "PC-1, PC-2" });
  const others = await sales({ commitmentNumber: "2026NE1" }, { commitmentNumber: "2026NE2" });
  // Both ways of joining have to refuse, a merge and one note for several sales, as each would put
  // two commitments on one document.
  for (const joint of [merge(...others), note(others, "nfe", true)])
    expect(await outcome(joint)).toContain("empenhos diferentes: 2026NE1 e 2026NE2");
});

it("names the product that keeps a quote from being sold, and says what an expired one would cost today", async () => {
  const gone = newProduct(0, { nome: "Vaso azul" });
  const { id = "" } = await make({ tipo: "orc", produtos: [{ produtoId: gone, quantidade: 1 }] });
  ana.records(ProdutoSchema).update(gone, { ...ana.records(ProdutoSchema).get(gone), valorUnitario: 19.8 });
  const check = { id, type, onlyCheck: true };
  // With onlyCheck the answer has today's price, but nothing is written: the quote stays at 10 and
  // is not converted.
  expect((await ask("POST", `/pedidos/${id}/generate-from-orcamento`, check)).pedido.valorTotal).toBe(19.8);
  expect(order(id)).toMatchObject({ valorTotal: 10, situacao: "PENDENTE" });
  await put(id, { validade: new Date().toISOString() }, "validade");
  expect(await outcome(ask("DELETE", `/produtos/${gone}`))).toContain("o orçamento nº");
  // Deleting is refused while the quote needs the product, so it is hidden straight in the records
  // to reach the case of a product that is gone.
  ana.records(ProdutoSchema).hide(gone);
  expect(await outcome(ask("POST", `/pedidos/${id}/clone`))).toContain('"Vaso azul" não está mais no cadastro');
});

it("goods of a place that was closed leave from the usual one, and come back there", async () => {
  const places = ana.records(EstoqueSchema);
  const { id: estoqueId = "" } = places.create({ nome: "Depósito" });
  const come = { lineId: "1", produtoId: pote, quantidade: 5, estoqueId };
  // The 5 pieces that come in are those that the sale takes out again, so the place is empty when
  // it is to be closed.
  moveStock(ana, { origem: "MANUAL", origemId: "depósito" }, [come]);
  const { id: sold = "" } = await make({ tipo: "ped", estoqueId });
  await pay(sold);
  const { id: quote = "" } = await make({ tipo: "orc", estoqueId });
  expect(await outcome(ask("DELETE", `/estoques/${estoqueId}`))).toBe("done");
  const before = free(pote);
  await ask("POST", `/pedidos/${quote}/generate-from-orcamento`, { id: quote, type });
  // The elements are evaluated in order, with the return between the two readings: the converted
  // quote takes 5 from the usual place, and the 2 given back arrive there, which leaves 3 less
  // than before.
  expect([free(pote), await giveBack(sold, 2), free(pote)]).toEqual([before - 5, "done", before - 3]);
});

const importFile = (data: string, more: object = {}) =>
  ask<{ report: { success: number; failed: number; htmlReport: string } }>("POST", "/pedidos/importa", {
    data,
    tipo: "ped",
    fileName: "vendas.csv",
    importPedido: true,
    updateIfExists: true,
    ...more,
  });

it("a file that brings open orders up to date leaves their goods, their lines and other customers' orders alone", async () => {
  const id = await sell(pote, 4);
  const { export: file } = await ask<{ export: { fileContent: string } }>("POST", "/pedidos/export", {
    format: "EXPORT_FORMAT_CSV",
    type: "ped",
    filter: { ids: [id] },
  });
  const text = Buffer.from(file.fileContent, "base64").toString("utf8");
  // The line is added after the export, so the file doesn't know it. The import must not take its
  // absence for a removal.
  await ask("POST", `/pedidos/${id}/produtos`, { productId: "late", product: { produtoId: pote, quantidade: 2 } });
  const [there, lines] = [free(pote), order(id).produtos!.map((line) => line.id)];
  expect((await importFile(text)).report).toMatchObject({ success: 1, failed: 0 });
  expect([free(pote), order(id).produtos!.map((line) => line.id)]).toEqual([there, lines]);
  await pay(id);
  // The goods were set aside when the order was made, so paying it after the import must not take
  // them a second time.
  expect(free(pote)).toBe(there);

  const other = await sell(pote, 1);
  // The number is that of Rita's order but the name is another customer's, as happens with a file
  // from another system. The row has to fail as a whole, and its price of 3,00 must not get in
  // either.
  const { report } = await importFile(
    `Número;Cliente;Produto;Quantidade;Preço\n${order(other).numero};Padaria Outra;Pote;1;3,00`,
  );
  expect(report).toMatchObject({ success: 0, failed: 1, htmlReport: expect.stringContaining("Rita Souza") });
  expect(order(other)).toMatchObject({ valorTotal: 10, pessoa: { nome: "Rita Souza" } });
});

it("who has left the company is owed what he had earned", async () => {
  const configs = ana.records(ConfigSchema);
  const config = configs.get("loja");
  // Both spreads are needed: the record is replaced whole, and without them the other settings of
  // the shop would be lost.
  configs.update("loja", { ...config, vendas: { ...config.vendas, geraComissaoProduto: true } });
  const people = ana.records(PersonSchema);
  people.create({ name: "Bruno", vendedor: { comissao: 10 } }, "bruno");
  const { id = "" } = await make({ tipo: "ped", vendedor: { id: "bruno", nome: "Bruno" } });
  await pay(id);
  const owed = () =>
    ana
      .records(ContasSchema)
      .list({ match: { pessoaId: "bruno" } })
      .map(({ valor, situacao }) => [valor, situacao]);
  // 10 percent of the sale of 50.
  expect(owed()).toEqual([[5, "PENDENTE"]]);
  people.hide("bruno");
  // The order is closed by its payment, so incluirFechados is needed for the recalculation to
  // reach it. The debt must neither vanish with the seller nor be entered twice.
  await ask("POST", "/pedidos/recalcular-comissao", { ids: [id], incluirFechados: true });
  expect(owed()).toEqual([[5, "PENDENTE"]]);
});
