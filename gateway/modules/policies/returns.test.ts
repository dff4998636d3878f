/*
 * Puts sales, payments and returns through the gateway's routes for one test company and checks
 * what the returns do to stock, cash, credit letters, debts, commissions and reports. The usual
 * path is a paid sale, a return opened from it, then a finish that pays out cash, issues a letter
 * or does neither, and often a cancel that must undo all of it. Small helpers post these steps and
 * unwrap the answers, while the tests read the records directly to see the effects. Company,
 * products, payment methods and settings are shared and are not reset between tests, so letter
 * numbers, balances and configuration carry over and the order of the tests matters. That is why
 * stock, cash and report figures are often compared with a reading taken just before.
 */
import "../../core/zone.ts";
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type {
  DevolucaoJson,
  GeraFromPedidoResponseJson,
  ItensPedidoResponseJson,
  VendaDoClienteResponseJson,
} from "#schema/devolucao/devolucao_pb.js";
import type { DreJson } from "#schema/financial/financial_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { GoalJson } from "#schema/salestarget/salestarget_pb.js";
import type { DashboardVendasResponseJson, SalesAttributionResponseJson } from "#schema/pedido/tools_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { makeAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { round, sum } from "../../../src/core/money/money.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { EVENT, sefaz } from "../nfe/shared/authority.ts";
import { cancelNote } from "../nfe/shared/cancellation.ts";
import { keptOf } from "../nfe/shared/kept.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { notes } from "../nfe/shared/notes.ts";
import { settleNoteDebts } from "../nfe/shared/noteDebts.ts";
import { tools } from "../ai/shared/tools.ts";
import { copyText } from "../orders/printing.rules.ts";
import { orders } from "../orders/shared/orders.ts";
import { creditCashback, findAccount, spendCashback } from "../titles/shared/cashback.ts";
import { issueLetter, spendLetter } from "../titles/shared/creditLetters.ts";
import { bookPayment, cancelPayment, titles, titlesOf } from "../titles/shared/titles.ts";
import { correctMovements } from "../stock/shared/corrections.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { returns } from "./shared/returns.ts";

/**
 * Both are filled in beforeAll. The helpers below read them when they are called, not when they
 * are defined, so they may be declared before the company exists.
 */
let shop: TestCompanies;
let ana: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja", cpfCnpj: "11222333000181" }]);
  ana = shop.as("loja.admin");
  const products = ana.records(ProdutoSchema);
  // The second argument fixes the record's id, so tests can name products by plain words. No
  // starting stock is given here, which is why the tests on these goods look at differences from
  // an earlier reading.
  products.create({ nome: "Café", un: "UN", valorUnitario: 18.9, situacao: "ATIVO" }, "cafe");
  products.create({ nome: "Queijo", un: "KG", valorUnitario: 64, situacao: "ATIVO" }, "queijo");
  products.create({ nome: "Caneca", un: "UN", valorUnitario: 10, situacao: "ATIVO" }, "caneca");
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  methods.create({ nome: "Carta de crédito", tipoPagamento: "CARTA CREDITO" }, "letter");
  ana.records(PersonSchema).create({ name: "Rita Prado" }, "rita");
});
afterAll(() => shop.close());

const post = <T = { pedido: PedidoJson }>(path: string, body: object) => shop.call<T>(ana, "POST", path, body);
/**
 * Posts below /devolucao and unwraps the record. It serves creating, opening from a sale,
 * finishing and cancelling alike, since these answers carry the return under the same key. An
 * empty path creates a return from the body.
 */
const back = async (path: string, body: object) =>
  (await post<{ devolucao: DevolucaoJson }>(`/devolucao${path}`, body)).devolucao;
/**
 * A product without a recorded quantity counts as 0, so a product that has had no movement yet can
 * be compared like the others.
 */
const stockOf = (id: string) => Number(ana.records(ProdutoSchema).get(id).quantidadeEstoqueTotal ?? 0);
const letters = () => ana.records(CartaCreditoSchema).list();
const pay = (id: string, payment: object) =>
  post<{ pedido: PedidoJson }>(`/pedidos/${id}/payments`, { payments: [payment] });

async function sale(
  produtos: object[],
  descontoValor = 0,
  pessoa: object = { id: "rita", nome: "Rita Prado" },
): Promise<string> {
  const { pedido } = await post("/pedidos", { pedido: { tipo: "ped", pessoa, produtos, descontoValor } });
  // Pays the total that the server worked out, discounts included, so the sale is settled exactly.
  // This step can't be left out: a return is refused for a sale that is still open, as a later
  // test shows.
  await pay(pedido.id!, { formaPagamentoId: "cash", valorPago: pedido.valorTotal });
  return pedido.id!;
}

// Sixteen mugs make 160,00, paid with 60,00 in cash and two cheques of 50,00. Four mugs (40,00)
// are covered by the cash. Of the next seven (70,00) only 20,00 of cash is left, so one whole
// cheque of 50,00 is dropped from the debt and 20,00 is handed out.
it("gives back money for goods that were paid partly with cheques dated ahead, or a cheque as a whole", async () => {
  const cheque = { nome: "Cheque", tipoPagamento: "CHEQUE", lancarContasReceber: true };
  const formaPagamentoId = ana.records(PaymentMethodSchema).create(cheque).id;
  const produtos = [{ id: "l1", produtoId: "caneca", quantidade: 16 }];
  const pessoa = { id: "rita", nome: "Rita Prado" };
  const { pedido } = await post("/pedidos", { pedido: { tipo: "ped", pessoa, produtos } });
  // The due month is 4 plus the instalment number, giving 05 and 06. The fixed leading zero holds
  // only while that sum stays below ten.
  const parcelas = [1, 2].map((numeroParcela) => ({
    numeroParcela,
    valor: 50,
    vencimento: `2027-0${4 + numeroParcela}-05T12:00:00Z`,
  }));
  const payments = [
    { formaPagamentoId: "cash", valorPago: 60 },
    { formaPagamentoId, valorPago: 100, numeroParcelas: 2, parcelas },
  ];
  await post(`/pedidos/${pedido.id}/payments`, { payments });
  const match = { tipoPagamento: "CHEQUE", situacao: "PENDENTE" };
  // Looks at the pending cheque titles of the whole company, not just of this sale. The expected
  // lists hold because no other test has left a pending cheque by then.
  const open = () =>
    titles(ana)
      .list({ match })
      .map(({ valorAberto }) => valorAberto);
  // Opens and finishes one return, then gives the cash paid out together with the cheques still
  // open. The array is built from left to right, so the titles are read after the finish has been
  // awaited.
  const bring = async (quantidade: number) => {
    const { devolucao } = await post<GeraFromPedidoResponseJson>("/devolucao/gera-from-pedido", {
      ...{ pedidoId: pedido.id, itens: [{ vendaItemId: "l1", quantidade }] },
    });
    return [(await back(`/${devolucao!.id}/finaliza`, { devolverDinheiro: true })).valorDinheiro, open()];
  };
  expect([await bring(4), await bring(7)]).toEqual([
    [40, [50, 50]],
    [20, [50]],
  ]);
});

// The lines come to 55,00 for coffee (3 × 18,90 less 1,70) and 80,00 for cheese. The 13,50 off the
// sale is a tenth of 135,00, so a coffee was paid at 55,00 × 0,9 / 3 = 16,50 and a kilo of cheese
// at 80,00 × 0,9 / 1,25 = 57,60. Two coffees are worth 33,00.
it("gives back two of three coffees at what was paid, once, whatever is asked again", async () => {
  const id = await sale(
    [
      { id: "l1", produtoId: "cafe", quantidade: 3, descontoValor: 1.7 },
      { id: "l2", produtoId: "queijo", quantidade: 1.25 },
    ],
    13.5,
  );
  const stock = stockOf("cafe");
  const { itens = [] } = await post<ItensPedidoResponseJson>("/devolucao/itens-pedido", { pedidoId: id });
  expect(itens.map(({ quantidadeDisponivel, valorUnitario }) => [quantidadeDisponivel, valorUnitario])).toEqual([
    [3, 16.5],
    [1.25, 57.6],
  ]);
  const wanted = { pedidoId: id, itens: [{ vendaItemId: "l1", quantidade: 2 }] };
  // Two equal requests run at the same time, like a double click. One makes the return and the
  // other is handed the same pending record with jaExistia set, so no second return competes for
  // the same coffees.
  const [first, second] = await Promise.all([
    post<GeraFromPedidoResponseJson>("/devolucao/gera-from-pedido", wanted),
    post<GeraFromPedidoResponseJson>("/devolucao/gera-from-pedido", wanted),
  ]);
  expect([
    first.jaExistia,
    second.jaExistia,
    first.devolucao!.id === second.devolucao!.id,
    first.devolucao!.total,
  ]).toEqual([false, true, true, 33]);
  const devolucaoId = first.devolucao!.id!;
  // Finishing is repeatable: the second call answers with the same letter and total. The check
  // after the loop proves that nothing was done twice, with one letter of 33,00 and only two
  // coffees back in stock. Number 1 also relies on no letter having been issued in the company
  // before.
  for (let time = 0; time < 2; time++) {
    expect(await back(`/${devolucaoId}/finaliza`, { gerarCartaCredito: true })).toMatchObject({
      situacao: "FINALIZADA",
      total: 33,
      cartaCreditoNumero: 1,
    });
  }
  expect([letters().map(({ saldo }) => saldo), stockOf("cafe")]).toEqual([[33], stock + 2]);
  // Two of the three coffees are back, so the same request for two now exceeds the one that is
  // left. The sale itself can't be cancelled either, because part of it has already been refunded.
  expect(await outcome(back("/gera-from-pedido", wanted))).toMatch('De "Café" restam 1 UN');
  expect(await outcome(post(`/pedidos/${id}/cancel`, { reason: "Tudo" }))).toMatch("VENDA_DEVOLVIDA");
  // An old page that still shows it as pending.
  expect(
    await outcome(
      shop.call(ana, "PUT", `/devolucao/${devolucaoId}`, { devolucao: { situacao: "PENDENTE", produtos: [] } }),
    ),
  ).toMatch("DEVOLUCAO_ENCERRADA");

  // The letter pays, and then nobody takes the return back.
  const { pedido } = await post("/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: { id: "rita", nome: "Rita Prado" },
      produtos: [{ produtoId: "caneca", quantidade: 4 }],
    },
  });
  // The payment gets the id "p" so that it can be cancelled by name further down. The letter is
  // given as "1", the number that the finish returned. Of 40,00 for four mugs it covers 33,00,
  // which leaves a debt of 7,00 and an empty letter.
  const paid = await pay(pedido.id!, { id: "p", formaPagamentoId: "letter", valorPago: 33, cartaCreditoId: "1" });
  expect([paid.pedido.divida, letters()[0]!.saldo]).toEqual([7, 0]);
  expect(await outcome(back(`/${devolucaoId}/cancela`, { motivo: "Engano" }))).toMatch("já foi usada");
  // Cancelling the payment puts the 33,00 back on the letter. Only then can the return be
  // cancelled, since a letter that has been spent can no longer be withdrawn. The cancel is run
  // twice to show that the two coffees leave stock once.
  await post(`/pedidos/${pedido.id}/payments/p/cancel`, { reason: "Troca" });
  for (let time = 0; time < 2; time++)
    expect((await back(`/${devolucaoId}/cancela`, { motivo: "Engano" })).situacao).toBe("CANCELADA");
  expect([letters()[0]!.situacao, stockOf("cafe")]).toEqual(["CANCELADA", stock]);
});

// A sale points to one pending return. The first is deleted and a second takes its place, so
// restoring the first is refused until the second is deleted too. Afterwards the order's
// devolucaoId must name the restored record again.
it("comes back from the bin only where no other return of the sale is open", async () => {
  const id = await sale([{ id: "l", produtoId: "cafe", quantidade: 2 }]);
  const begin = () => back("/gera-from-pedido", { pedidoId: id, itens: [{ vendaItemId: "l", quantidade: 1 }] });
  const restore = (recordId = "") => post("/audit/restore", { module: "devolucao", recordId });
  const first = await begin();
  await shop.call(ana, "DELETE", `/devolucao/${first.id}`);
  const second = await begin();
  expect(await outcome(restore(first.id))).toMatch(`já tem a devolução nº ${second.numero} pendente`);
  await shop.call(ana, "DELETE", `/devolucao/${second.id}`);
  await restore(first.id);
  expect(orders(ana).get(id).devolucaoId).toBe(first.id);
});

// The two shirts in stock are sold, then the product gets a variation with 4 pieces. The sale's
// line knows no variation, yet one shirt comes back, so the product's total must go from 4 to 5.
it("takes back what was sold before the product had variations", async () => {
  const { produto } = await post<{ produto: ProdutoJson }>("/produtos", {
    produto: { nome: "Camisa", valorUnitario: 50 },
    quantidadeInicial: 2,
  });
  const pedidoId = await sale([{ id: "l1", produtoId: produto.id, quantidade: 2 }]);
  const variations = { p: { attributes: { Tamanho: "P" }, quantity: 4 } };
  // Sends the product as it was when created, plus the variations. The sale was made in between,
  // so the line sold earlier refers to the product without any variation.
  await shop.call(ana, "PUT", "/produtos", { id: produto.id, produto: { ...produto, variations } });
  const { devolucao } = await post<GeraFromPedidoResponseJson>("/devolucao/gera-from-pedido", {
    pedidoId,
    itens: [{ vendaItemId: "l1", quantidade: 1 }],
  });
  await back(`/${devolucao!.id}/finaliza`, { gerarCartaCredito: true });
  expect(stockOf(produto.id!)).toBe(5);
});

it("leaves nothing to fetch of what came back before", async () => {
  const id = await sale([{ id: "f", produtoId: "caneca", quantidade: 2 }]);
  // Each call takes back one of the two mugs and finishes before the next one opens. A return left
  // pending would be handed out again instead of a new one.
  const giveBack = async () => {
    const itens = [{ vendaItemId: "f", quantidade: 1 }];
    const { devolucao } = await post<GeraFromPedidoResponseJson>("/devolucao/gera-from-pedido", {
      pedidoId: id,
      itens,
    });
    await back(`/${devolucao!.id}/finaliza`, { gerarCartaCredito: true });
  };
  await giveBack();
  // The pattern is anchored at the end, so the printed copy must close with the returned goods.
  // After the second mug nothing of the sale is left with the customer, and confirming that he
  // received it is refused.
  expect(copyText(ana, orders(ana).get(id))).toMatch(/Devolvido: 1 × Caneca$/);
  await giveBack();
  expect(await outcome(post(`/pedidos/${id}/confirma-recebimento`, {}))).toMatch("já foi devolvido");
});

// Three mugs for 30,00 less 20,00 cost 10,00 together, which doesn't divide into equal cents. The
// first two pieces give 3,33 and the last one the remaining 3,34, so the parts add up to exactly
// what was paid.
it("gives the odd cents back with the last piece, and knows its own totals", async () => {
  const id = await sale([{ id: "c", produtoId: "caneca", quantidade: 3 }], 20);
  const parts: unknown[] = [];
  for (let piece = 0; piece < 3; piece++) {
    // The request claims a total and unit price of 999 and a finished status. The total in the
    // answer must come from the sale instead, otherwise a caller could set his own refund.
    const { id: devolucaoId, total } = await back("", {
      devolucao: {
        vendaId: id,
        total: 999,
        situacao: "FINALIZADA",
        produtos: [{ id: "1", produtoId: "caneca", quantidade: 1, valorUnitario: 999 }],
      },
    });
    await back(`/${devolucaoId}/finaliza`, {});
    parts.push(total);
  }
  expect(parts).toEqual([3.33, 3.33, 3.34]);
  expect(
    await outcome(back("", { devolucao: { vendaId: id, produtos: [{ produtoId: "caneca", quantidade: 1 }] } })),
  ).toMatch("tudo já foi devolvido");
});

// The goods add up to 100,00 and the fee of 10% to 10,00. The returns give 58,90 + 5,89, then
// 33,33 + 3,33, then 7,77 with the last 0,78. The fee kept falls from 10,00 to 4,11, 0,78 and 0,
// and the three refunds add up to the 110,00 paid.
it("gives back the service fee of what comes back, and leaves the rest of it on the note", async () => {
  const produtos = [58.9, 33.33, 7.77].map((valorUnitario, index) => ({
    id: String(index),
    produtoId: "caneca",
    quantidade: 1,
    valorUnitario,
  }));
  const { pedido } = await post("/pedidos", {
    pedido: { tipo: "ped", produtos, acrescimoPercentual: 10, acrescimoValor: 10 },
  });
  await pay(pedido.id!, { formaPagamentoId: "cash", valorPago: 110 });
  const given: unknown[] = [];
  for (const vendaItemId of ["0", "1", "2"]) {
    const itens = [{ vendaItemId, quantidade: 1 }];
    const { id } = await back("/gera-from-pedido", { pedidoId: pedido.id, itens });
    // valorVisto is the amount that the caller saw on the screen. As 1 is not what the return is
    // worth, the finish is refused and the return stays pending, so the same return can be
    // finished by the next call.
    expect(await outcome(back(`/${id}/finaliza`, { devolverDinheiro: true, valorVisto: 1 }))).toMatch("mudou enquanto");
    const { valorDinheiro } = await back(`/${id}/finaliza`, { devolverDinheiro: true });
    given.push([valorDinheiro, keptOf(ana, orders(ana).get(pedido.id!)).acrescimoValor]);
  }
  expect(given).toEqual([
    [64.79, 4.11],
    [36.66, 0.78],
    [8.55, 0],
  ]);
  expect(moneyFaults(ana)).toEqual([]);
});

// Cheese at 64,00 and four mugs at 40,00, less 4,00, make 100,00. A commission of 5% gives 5,00,
// and the order carries 10,00 of cashback. A mug counts for 10,00 × 100 / 104 = 9,62, and
// commission and cashback shrink in that proportion.
it("leaves customer and seller no earnings from what came back", async () => {
  ana.records(PersonSchema).create({ name: "João", vendedor: { comissao: 5 } }, "joao");
  const { pedido } = await post("/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: { id: "rita", nome: "Rita Prado" },
      vendedor: { id: "joao" },
      produtos: [
        { id: "q", produtoId: "queijo", quantidade: 1 },
        { id: "n", produtoId: "caneca", quantidade: 4 },
      ],
      descontoValor: 4,
    },
  });
  const id = pedido.id!;
  // The cashback is written on the order before it is paid. The balance of 10 right after the
  // payment shows that the payment is what credits it to the customer's account.
  orders(ana).update(id, { ...orders(ana).get(id), cashbackValor: 10 });
  await pay(id, { formaPagamentoId: "cash", valorPago: 100 });
  const earned = () => [orders(ana).get(id).comissaoValor, findAccount(ana, "rita")!.balance];
  expect(earned()).toEqual([5, 10]);
  // Amounts of cashback are given in cents here, so 300 takes 3,00 off the balance. It is spent
  // under another origin, to see that a return takes back its own share from an account that is no
  // longer full.
  spendCashback(ana, { personId: "rita" }, { originId: "outra", amount: 300 });
  const give = async (quantidade: number) => {
    const { id: devolucaoId } = await back("/gera-from-pedido", {
      pedidoId: id,
      itens: [{ vendaItemId: "n", quantidade }],
    });
    await back(`/${devolucaoId}/finaliza`, {});
    return devolucaoId;
  };
  const first = await give(1);
  // One mug back leaves 90,38 of the sale, and 5% of it is 4,52. From the cashback 0,96 is taken,
  // so the balance is 10,00 − 3,00 − 0,96 = 6,04. With all four mugs back, 61,54 is left, which
  // gives 3,08 of commission and a balance of 10,00 − 3,00 − 3,85 = 3,15.
  expect(earned()).toEqual([4.52, 6.04]);
  await give(3);
  expect(earned()).toEqual([3.08, 3.15]);
  // A recalculation that includes closed sales must start from what the customer kept. Starting
  // from the full 100,00 would bring the commission back to 5,00. Cancelling the return of one mug
  // then raises the kept value to about 71,15, of which 5% is 3,56.
  await post("/pedidos/recalcular-comissao", { ids: [id], incluirFechados: true });
  expect(earned()[0]).toBe(3.08);
  await back(`/${first}/cancela`, { motivo: "Engano" });
  expect(earned()[0]).toBeCloseTo(3.56, 2);
});

it("puts goods back into their batch, and takes the pieces that are named", async () => {
  const products = ana.records(ProdutoSchema);
  products.create({ nome: "Iogurte", un: "UN", valorUnitario: 5, situacao: "ATIVO", hasBatchControl: true }, "iogurte");
  products.create(
    { nome: "Moinho", un: "UN", valorUnitario: 500, situacao: "ATIVO", hasSerialControl: true },
    "moinho",
  );
  const bought = { origem: "MANUAL" as const, origemId: "compra" };
  // Stock comes in by a manual movement, which creates the batch I1 with 10 pieces and the three
  // serials. The sale below needs them, as it names its two mills by serial id and not by number
  // alone.
  moveStock(ana, bought, [
    { lineId: "1", produtoId: "iogurte", quantidade: 10, batch: { batchNumber: "I1" } },
    { lineId: "2", produtoId: "moinho", quantidade: 3, serial: { serialNumbers: ["M1", "M2", "M3"] } },
  ]);
  const batch = () => ana.records(BatchSchema).first({ match: { batchNumber: "I1" } })!.quantity;
  // The list is sorted by serial number, so index 0 is M1 and index 1 is M2. The status checks
  // below rely on that order.
  const serials = ana
    .records(SerialSchema)
    .list({ match: { productId: "moinho" }, orderBy: [{ fieldName: "serialNumber" }] });
  const id = await sale([
    { id: "i", produtoId: "iogurte", quantidade: 4 },
    {
      id: "m",
      produtoId: "moinho",
      quantidade: 2,
      serial: { ids: [serials[0]!.id, serials[1]!.id], serialNumbers: ["M1", "M2"] },
    },
  ]);
  expect(batch()).toBe(6);
  // Yogurts need no choice of batch, but a mill does need its serial: two were sold and one comes
  // back, so the system can't tell which. An empty list is refused before any return is made.
  const wanted = (serialIds: string[]) => ({
    pedidoId: id,
    itens: [
      { vendaItemId: "i", quantidade: 3 },
      { vendaItemId: "m", quantidade: 1, serialIds },
    ],
  });
  expect(await outcome(back("/gera-from-pedido", wanted([])))).toMatch("Escolha os números de série");
  const { id: devolucaoId } = await back("/gera-from-pedido", wanted([serials[1]!.id!]));
  await back(`/${devolucaoId}/finaliza`, {});
  const statusOf = (index: number) => ana.records(SerialSchema).get(serials[index]!.id!).status;
  // The batch goes from 6 to 9, and only the named M2 becomes available while M1 stays sold. The
  // cancel below must take back the same piece, not just any mill, and bring the batch to 6 again.
  expect([batch(), statusOf(0), statusOf(1)]).toEqual([9, "SERIAL_STATUS_SOLD", "SERIAL_STATUS_AVAILABLE"]);
  await back(`/${devolucaoId}/cancela`, { motivo: "Engano" });
  expect([batch(), statusOf(1)]).toEqual([6, "SERIAL_STATUS_SOLD"]);
});

// Two mugs less 5,00 were paid at 7,50 apiece, while the return without a sale asks for 10,00. It
// is held up as long as a sale of the customer could explain the goods, since refunding it loose
// would pay too much and leave the sale open to a second refund.
it("goods of a known sale come back by that sale, at what was paid and once", async () => {
  ana.records(PersonSchema).create({ name: "Bruno Reis" }, "bruno");
  const pessoa = { id: "bruno", nome: "Bruno Reis" };
  const id = await sale([{ id: "c", produtoId: "caneca", quantidade: 2 }], 5, pessoa);
  const produtos = [{ id: "1", produtoId: "caneca", quantidade: 1, valorUnitario: 10 }];
  const offered = () =>
    post<VendaDoClienteResponseJson>("/devolucao/venda-do-cliente", { pessoaId: "bruno", produtos });
  expect(await offered()).toMatchObject({ vendaId: id, produtoNome: "Caneca", valorUnitario: 7.5 });

  const loose = await back("", { devolucao: { pessoa, produtos } });
  // outcome turns a call into "done" or the text of its refusal, so both can be compared as
  // strings. The empty default only satisfies the optional id of the record type.
  const finish = (devolucaoId = "") => outcome(back(`/${devolucaoId}/finaliza`, { devolverDinheiro: true }));
  // \s also matches a no-break space between the currency sign and the amount, and the s flag lets
  // the dot cross line breaks in the message.
  expect(await finish(loose.id)).toMatch(/DEVOLUCAO_COM_VENDA.*R\$\s7,50/s);
  // Another cup left with a note of the system that the company had before.
  const parts = { ufCode: "31", issuedAt: "2026-12-20", model: "55", series: 1, number: 1512, code: "12345678" };
  // The access key carries the company's own CNPJ, as a note issued by it would. With such a key
  // the return is accepted at the 10,00 asked for, although a sale of the same product exists. It
  // is cancelled afterwards so that it doesn't count in the steps that follow.
  const chaveNfeOrigem = makeAccessKey({ ...parts, issuer: issuerOf(ana).cnpj });
  const older = await back("", { devolucao: { pessoa, produtos, chaveNfeOrigem } });
  expect([older.total, await finish(older.id)]).toEqual([10, "done"]);
  await back(`/${older.id}/cancela`, { motivo: "Engano" });
  // Naming the sale on the pending return changes its value from 10,00 to the 7,50 paid, and the
  // refusal is gone. One mug of the sale is then left for the return that follows.
  const linked = await shop.call<{ devolucao: DevolucaoJson }>(ana, "PUT", `/devolucao/${loose.id}`, {
    devolucao: { ...loose, vendaId: id, produtos },
  });
  expect([linked.devolucao.total, await finish(loose.id)]).toEqual([7.5, "done"]);

  const rest = await back("/gera-from-pedido", { pedidoId: id, itens: [{ vendaItemId: "c", quantidade: 1 }] });
  expect(await finish(rest.id)).toBe("done");
  // What he bought elsewhere, or before there was a system, has no sale.
  expect(await offered()).toMatchObject({ vendaId: "" });
  // With both mugs of the sale back, there is no sale left to offer, so the same kind of loose
  // return that was refused at first is now finished without a question.
  const other = await back("", { devolucao: { pessoa, produtos } });
  expect(await finish(other.id)).toBe("done");
  await back(`/${other.id}/cancela`, { motivo: "Engano" });
});

// The imported sale took nothing out of stock here, yet two mugs really arrive, so stock grows by
// 2. Their 20,00 come off the imported debt of 25,00, which leaves 5,00 and no cash to hand out.
// The cancel restores both figures.
it("what another system had sold comes into stock when it comes back, and off the debt that was brought along", async () => {
  // Product and payment rows share the same leading columns, which is how they belong to one sale.
  // The empty fields of the payment row keep its value under the total column.
  const lines = ["Produto;Caneca;3;10;30", "Pagamento;Dinheiro;;;30"].map(
    (line) => `7512;Fechado;20/12/2026;20/12/2026;Rita Prado;${line}`,
  );
  const data = ["Número;Situação;Emissão;Fechamento;Cliente;Linha;Item;Quantidade;Valor unitário;Total", ...lines];
  const before = stockOf("caneca");
  await post("/pedidos/importa", { tipo: "ped", importPedido: true, data: data.join("\n") });
  const { id: pedidoId = "", produtos = [] } = orders(ana).first({ match: { numero: 7512 } })!;
  const itens = [{ vendaItemId: produtos[0]!.id, quantidade: 2 }];
  // The debt arrives in a separate import. Its document 007512/1 carries the sale's number 7512
  // with leading zeros, and the return must find it all the same.
  const debts = "Cliente;Nota fiscal;Emissão;Vencimento;Valor\nRita Prado;007512/1;20/12/2026;20/04/2027;25,00";
  await post("/contas/importa", { tipo: "rec", fileContent: debts, importAccount: true });
  const owed = () => titles(ana).first({ match: { numDocumento: "007512/1" } })!.divida;
  const { id } = await back("/gera-from-pedido", { pedidoId, itens });
  const { valorDinheiro = 0 } = await back(`/${id}/finaliza`, {});
  expect([stockOf("caneca") - before, owed(), valorDinheiro]).toEqual([2, 5, 0]);
  await back(`/${id}/cancela`, { motivo: "Engano" });
  expect([stockOf("caneca"), owed()]).toEqual([before, 25]);
});

// The bag is a composed product holding 15 kg of the loose goods, and stock is kept on the part.
// Finishing twice adds 15 once and leaves the bag itself at 0, and the cancel takes the 15 out
// again.
it("a bag that comes back without its receipt can be sold loose again", async () => {
  const products = ana.records(ProdutoSchema);
  products.create({ nome: "Ração a granel", un: "KG" }, "loose");
  products.create(
    {
      nome: "Ração 15 kg",
      un: "UN",
      valorUnitario: 240,
      composto: true,
      composicao: [{ id: "1", itemId: "loose", quantidade: 15 }],
    },
    "bag",
  );
  const { id } = await back("", {
    devolucao: {
      pessoa: { id: "rita", nome: "Rita Prado" },
      produtos: [{ id: "1", produtoId: "bag", quantidade: 1, valorUnitario: 240 }],
    },
  });
  for (const _ of [1, 2]) await back(`/${id}/finaliza`, {});
  expect([stockOf("loose"), stockOf("bag")]).toEqual([15, 0]);
  await back(`/${id}/cancela`, { motivo: "Engano" });
  expect(stockOf("loose")).toBe(0);
});

// Three products change after their sale: one becomes a set, one stops being a set and one is
// hidden. The return has to reverse what left stock at the sale. Going by the present composition,
// the basket would bring back three mugs that had not left and the trio would bring back none.
it("what was sold comes back as what had left stock, though it is put together of other goods since", async () => {
  const products = ana.records(ProdutoSchema);
  const ofMugs = { composto: true, composicao: [{ id: "1", itemId: "caneca", quantidade: 3 }] };
  const plain = { un: "UN", valorUnitario: 30, situacao: "ATIVO" } as const;
  products.create({ ...plain, nome: "Cesta" }, "basket");
  products.create({ ...plain, nome: "Trio", ...ofMugs }, "trio");
  products.create({ ...plain, nome: "Trio de Natal", ...ofMugs }, "xmas");
  const stock = () => ["basket", "trio", "caneca"].map(stockOf);
  const before = stock();
  const sold: string[] = [];
  // The sales are awaited one after another and take place before the products change, so the
  // order of the ids in the list matches the order of the products.
  for (const produtoId of ["basket", "trio", "xmas"]) sold.push(await sale([{ id: "l", produtoId, quantidade: 1 }]));
  products.update("basket", { ...products.get("basket"), ...ofMugs });
  products.update("trio", { ...products.get("trio"), composto: false, composicao: [] });
  products.hide("xmas");
  for (const pedidoId of sold) {
    const { id } = await back("/gera-from-pedido", { pedidoId, itens: [{ vendaItemId: "l", quantidade: 1 }] });
    await back(`/${id}/finaliza`, { devolverDinheiro: true });
  }
  expect(stock()).toEqual(before);
});

// The buyer has a name but no customer record, which is enough for cash. Two of three mugs give
// 20,00, and the repeated finish reports the same 20 while the cash movements fall by it once. A
// letter on top is refused, because the return has been paid already.
it("gives cash back to whoever bought, once, and takes it back with the return", async () => {
  const cash = () => ana.records(MovimentoCaixaSchema).sum("valor", { match: { tipoPagamento: "DINHEIRO" } });
  const id = await sale([{ id: "c", produtoId: "caneca", quantidade: 3 }], 0, { nome: "Balcão" });
  // Read after the sale, so its 30,00 are included and the difference shows the refund alone.
  const before = cash();
  const { id: devolucaoId } = await back("/gera-from-pedido", {
    pedidoId: id,
    itens: [{ vendaItemId: "c", quantidade: 2 }],
  });
  for (const _ of [1, 2])
    expect(await back(`/${devolucaoId}/finaliza`, { devolverDinheiro: true })).toMatchObject({
      situacao: "FINALIZADA",
      valorDinheiro: 20,
    });
  expect(cash()).toBe(before - 20);
  expect(await outcome(back(`/${devolucaoId}/carta-credito`, {}))).toMatch("já recebeu");
  await back(`/${devolucaoId}/cancela`, { motivo: "Engano" });
  expect(cash()).toBe(before);
});

it.each([
  ["devolverDinheiro", "entregue"],
  ["gerarCartaCredito", "já foi emitida"],
])("tells a colleague that %s was done, and by whom", async (refund, reason) => {
  const system = shop.system.users;
  // This test runs once for either kind of refund and the users outlive a run, so the second run
  // has to reuse the colleague instead of creating him again.
  if (!system.find("davi"))
    system.create(
      {
        name: "Davi",
        username: "davi",
        email: "davi@x.example",
        defaultOrgId: "loja",
        orgs: { loja: memberOf("loja", "admin") },
      },
      "davi",
    );
  const davi = shop.as("davi");
  const id = await sale([{ id: "c", produtoId: "caneca", quantidade: 3 }]);
  const itens = [{ vendaItemId: "c", quantidade: 2 }];
  const { id: devolucaoId } = await back("/gera-from-pedido", { pedidoId: id, itens });
  // The computed key makes the table's first column the field that is sent, so both rows go
  // through the same steps with another refund.
  const finish = (who: Context) =>
    outcome(shop.call(who, "POST", `/devolucao/${devolucaoId}/finaliza`, { [refund]: true }));
  // The same person may repeat the finish and hears "done", as after a double click. Somebody else
  // is told that it has happened and by whom, so he doesn't hand out the money a second time. The
  // (?!Davi) makes sure that the name given is not his own.
  expect([await finish(ana), await finish(ana)]).toEqual(["done", "done"]);
  expect(await finish(davi)).toMatch(new RegExp(`${reason} por (?!Davi).*Nada foi feito de novo`));
  // His dialog was open as well, and he chooses otherwise.
  const other = refund === "gerarCartaCredito" ? "devolverDinheiro" : "gerarCartaCredito";
  expect(await outcome(shop.call(davi, "POST", `/devolucao/${devolucaoId}/finaliza`, { [other]: true }))).toMatch(
    new RegExp(`${reason} por (?!Davi).*Nada foi feito de novo`),
  );
  // Cancelling follows the same rule with the roles swapped: the colleague cancels and may repeat
  // it, and the first user is told his name. Cancelling the sale below is checked in the same way.
  const cancel = (who: Context) =>
    outcome(shop.call(who, "POST", `/devolucao/${devolucaoId}/cancela`, { motivo: "Engano" }));
  expect([await cancel(davi), await cancel(davi), await cancel(ana)]).toEqual([
    "done",
    "done",
    expect.stringContaining("por Davi"),
  ]);
  // The customer of a cancelled sale gets his money from one of them.
  const undo = (who: Context) => outcome(shop.call(who, "POST", `/pedidos/${id}/cancel`, { reason: "Desistiu" }));
  expect([await undo(ana), await undo(ana), await undo(davi)]).toEqual([
    "done",
    "done",
    expect.stringContaining("já foi cancelado por"),
  ]);
});

// Each of the three mugs gets a return of its own. The first has its letter, so cash is refused.
// The second is finished without a refund and paid later, once. The third meets the rule that a
// cashier needs consent to pay out.
it("gives cash back only once and only with consent, where refunds need it", async () => {
  const cash = () => ana.records(MovimentoCaixaSchema).sum("valor", { match: { tipoPagamento: "DINHEIRO" } });
  const id = await sale([{ id: "c", produtoId: "caneca", quantidade: 3 }], 0);
  const made = async (quantidade: number) =>
    (await back("/gera-from-pedido", { pedidoId: id, itens: [{ vendaItemId: "c", quantidade }] })).id!;
  const first = await made(1);
  const before = cash();
  expect(await back(`/${first}/finaliza`, { gerarCartaCredito: true })).toHaveProperty("cartaCreditoNumero");
  expect(await outcome(back(`/${first}/finaliza`, { devolverDinheiro: true }))).toMatch("já recebeu a carta");

  const second = await made(1);
  await back(`/${second}/finaliza`, {});
  for (const _ of [1, 2])
    expect(await back(`/${second}/finaliza`, { devolverDinheiro: true })).toMatchObject({ valorDinheiro: 10 });
  expect(cash()).toBe(before - 10);

  const configs = ana.records(ConfigSchema);
  // The setting is switched on only after the admin's refunds are done. It belongs to the whole
  // company, so it is taken off again at the end, or it would apply to the tests that follow. The
  // record "loja" and the cashier are used again by a later test.
  configs.create({ nome: "Loja", vendas: { estornoPagamentoExigeLiberacao: true } }, "loja");
  shop.system.users.create(
    {
      name: "Caio",
      email: "caio@x.example",
      username: "caio",
      defaultOrgId: "loja",
      orgs: { loja: memberOf("loja", "cashier") },
    },
    "caio",
  );
  const third = await made(1);
  const asked = (devolucaoId: string, body: object) =>
    outcome(shop.call(shop.as("caio"), "POST", `/devolucao/${devolucaoId}/finaliza`, body));
  expect(await asked(third, { devolverDinheiro: true })).toMatch("APPROVAL_REQUIRED");
  // A refusal for lack of consent must leave the return pending and untouched. That is what allows
  // the cashier to finish the same return with a letter right after.
  expect(returns(ana).get(third).situacao).toBe("PENDENTE");
  expect(await asked(third, { gerarCartaCredito: true })).toBe("done");
  // Without a sale nobody knows what was paid, so a letter needs it too.
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Nina Reis" }).id, nome: "Nina Reis" };
  // The customer has just been created and so has no sale that these goods could belong to. The
  // price of 10,00 is then merely what the return says, which is why even a letter is held back.
  const produtos = [{ id: "1", produtoId: "caneca", quantidade: 1, valorUnitario: 10 }];
  const loose = await back("", { devolucao: { pessoa, produtos } });
  expect(await asked(loose.id!, { gerarCartaCredito: true })).toMatch("sem o pedido da venda precisa de liberação");
  configs.update("loja", { nome: "Loja" });
});

/** Four mugs of 10,00 for Rita. */
async function soldMugs(payments: object[]): Promise<string> {
  const { pedido } = await post("/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: { id: "rita", nome: "Rita Prado" },
      produtos: [{ id: "c", produtoId: "caneca", quantidade: 4 }],
    },
  });
  // Payments are booked one after another because what one of them still has to cover depends on
  // those before it.
  for (const payment of payments) await pay(pedido.id!, payment);
  return pedido.id!;
}
/**
 * Works only for sales whose line has the id "c", as soldMugs makes them. The record returned is
 * the finished one, so it holds the cash and the letter that were given.
 */
const giveBack = async (pedidoId: string, quantidade: number, body: object) => {
  const { id } = await back("/gera-from-pedido", { pedidoId, itens: [{ vendaItemId: "c", quantidade }] });
  return back(`/${id}/finaliza`, body);
};
/**
 * Gives the value of the return's letter, or undefined where it has none, so undefined in an
 * expectation means that no letter was issued.
 */
const letterOf = ({ cartaCreditoId = "" }: DevolucaoJson) =>
  ana.records(CartaCreditoSchema).find(cartaCreditoId)?.valor;

// Consent is asked for while one mug is returned, so it covers 10,00. Raising the return to four
// mugs makes it 40,00 and the consent no longer fits; back at one mug, the same consent is
// accepted.
it("a consent to pay out holds for the amount that it was asked for", async () => {
  const configs = ana.records(ConfigSchema);
  configs.update("loja", { nome: "Loja", vendas: { estornoPagamentoExigeLiberacao: true } });
  const caio = shop.as("caio");
  const sold = await soldMugs([{ formaPagamentoId: "cash", valorPago: 40 }]);
  const made = await back("/gera-from-pedido", { pedidoId: sold, itens: [{ vendaItemId: "c", quantidade: 1 }] });
  const payOut = () => outcome(shop.call(caio, "POST", `/devolucao/${made.id}/finaliza`, { devolverDinheiro: true }));
  // Changes the pending return directly in the records, with the items as first made and another
  // quantity. This stands for an edit that happens after the consent was given.
  const quantity = (quantidade: number) =>
    returns(ana).update(made.id!, {
      ...returns(ana).get(made.id!),
      produtos: made.produtos!.map((item) => ({ ...item, quantidade })),
    });
  // Asked for before anything was refused.
  const approval = {
    type: "vendas.devolucao.dinheiro",
    recordId: made.id,
    text: "Só R$ 1,00",
    scope: { valor: 1_000_000 },
  };
  // The request claims a scope of 1.000.000 and a text of 1,00. What the approver sees and grants
  // must be worked out from the return itself, hence 10 and "R$ 10,00".
  const asked = (await shop.call<{ approval: ApprovalJson }>(caio, "POST", "/approvals", { approval })).approval;
  expect([asked.scope, asked.recordFields!.at(-1)!.value]).toEqual([{ valor: 10 }, "R$ 10,00"]);
  await shop.call(ana, "POST", `/approvals/${asked.id}/decide`, { id: asked.id, approved: true });
  quantity(4);
  expect(await payOut()).toMatch("Devolver R$ 40,00 em dinheiro precisa de liberação");
  quantity(1);
  expect(await payOut()).toBe("done");
  configs.update("loja", { nome: "Loja" });
});

it("gives in cash no more than was paid in money: letters and cashback come back as a letter", async () => {
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Cashback", tipoPagamento: "CARTEIRA DIGITAL", usarCarteiraCashback: true }, "wallet");
  // Cashback counts in cents, so 10_00 is 10,00, while the letter in the next step takes its value
  // as 12 in full units.
  creditCashback(ana, { personId: "rita" }, { originId: "presente", amount: 10_00 });
  const { id: cartaCreditoId } = issueLetter(ana, { pessoa: { id: "rita" }, valor: 12 });
  // The payments come to 42,00 for goods of 40,00, so after letter and cashback only 18,00 of the
  // cash belongs to the sale. The first mug takes 10,00 of it. The next two are worth 20,00 and
  // get the last 8,00 in cash and 12,00 as a letter. For the fourth no cash is left, and paying it
  // out is refused.
  const id = await soldMugs([
    { formaPagamentoId: "letter", cartaCreditoId, valorPago: 12 },
    { formaPagamentoId: "wallet", valorPago: 10 },
    { formaPagamentoId: "cash", valorPago: 20 },
  ]);
  const cash = () => ana.records(MovimentoCaixaSchema).sum("valor", { match: { tipoPagamento: "DINHEIRO" } });
  const before = cash();
  const first = await giveBack(id, 1, { devolverDinheiro: true });
  const second = await giveBack(id, 2, { devolverDinheiro: true });
  expect([first, second].map((record) => [record.valorDinheiro, letterOf(record)])).toEqual([
    [10, undefined],
    [8, 12],
  ]);
  expect(await outcome(giveBack(id, 1, { devolverDinheiro: true }))).toMatch("Devolva o valor em carta de crédito");
  expect(cash()).toBe(before - 18);
  // The cancel has to undo both halves of the split refund: 8,00 return to the cash and the letter
  // of 12,00 is cancelled. The 10,00 of the first return stay paid out.
  await back(`/${second.id}/cancela`, { motivo: "Engano" });
  expect([cash(), ana.records(CartaCreditoSchema).get(second.cartaCreditoId!).situacao]).toEqual([
    before - 10,
    "CANCELADA",
  ]);
  expect(moneyFaults(ana)).toEqual([]);
});

// Each row tells what happens to the debt of 40,00 before the goods come back, then what is given
// when cash or a letter is asked for. A number is the amount; a text is part of the reason for
// refusing.
it.each<[string, (title: ContasJson) => unknown, [cash: number | string, letter: number | string]]>([
  [
    "was paid in cash, with interest",
    ({ id = "" }) => {
      // The due date is moved 40 days back with a fine of 10%, so settling the title costs more
      // than 40,00. The refund stays at 40, the price of the goods, because a charge for paying
      // late is not part of it.
      titles(ana).update(id, {
        ...titles(ana).get(id),
        vencimento: new Date(Date.now() - 40 * 86_400_000).toISOString(),
        multaPercentual: 10,
      });
      bookPayment(ana, id, { formaPagamentoId: "cash" });
    },
    [40, 40],
  ],
  [
    "was paid with a letter",
    ({ id = "" }) => {
      // The letter covers 30,00 and the cash payment, given without an amount, the 10,00 that
      // remain. Cash can therefore return 10 at most, while a letter may stand for the full 40.
      const { id: cartaCreditoId } = issueLetter(ana, { pessoa: { id: "rita" }, valor: 30 });
      bookPayment(ana, id, { formaPagamentoId: "letter", cartaCreditoId, valor: 30 });
      bookPayment(ana, id, { formaPagamentoId: "cash" });
    },
    [10, 40],
  ],
  [
    "was given up",
    ({ id }) => post("/contas/cancelar", { id, motivo: "O cliente não vai pagar" }),
    ["não pagou", "não pagou"],
  ],
  [
    "moved into new instalments, one of them paid",
    ({ id }) =>
      post("/contas/mescla", { ids: [id], parcelas: 2, vencimento: new Date().toISOString() }).then(() => {
        // The debt is replaced by two new titles of 20,00 with another origin, and one is paid.
        // The refund has to follow the debt into these titles: 20 was really paid, and the other
        // 20 is still owed.
        bookPayment(ana, titles(ana).first({ match: { origem: "RENEGOCIACAO", situacao: "PENDENTE" } })!.id!, {
          formaPagamentoId: "cash",
        });
      }),
    [20, 20],
  ],
])("a sale on credit whose debt %s", async (_, settle, [cash, letter]) => {
  const methods = ana.records(PaymentMethodSchema);
  // The method is made by the first row and found by the others. Later tests also sell on credit
  // with "book".
  if (!methods.find("book"))
    methods.create({ nome: "Caderneta", tipoPagamento: "CREDIARIO", lancarContasReceber: true }, "book");
  const id = await soldMugs([{ id: newId(), formaPagamentoId: "book", valorPago: 40 }]);
  // A sale's first instalment is numbered with the order's number and "/1", which is how the title
  // is found here. The row's step may give a promise or nothing, and awaiting it covers both.
  await settle(titles(ana).first({ match: { numDocumento: `${orders(ana).get(id).numero}/1` } })!);
  /** What the customer gets, or why not. */
  const refund = async (body: object, amount: (record: DevolucaoJson) => number | undefined) => {
    // Returns all four mugs, notes what was given and cancels the return again, so cash and letter
    // are tried on the same sale in the same state. After a refusal the return stays pending and
    // the next request gets it back.
    const { id: devolucaoId = "" } = await back("/gera-from-pedido", {
      pedidoId: id,
      itens: [{ vendaItemId: "c", quantidade: 4 }],
    });
    const answer = await outcome(back(`/${devolucaoId}/finaliza`, body));
    const given = amount(returns(ana).get(devolucaoId));
    if (answer === "done") await back(`/${devolucaoId}/cancela`, { motivo: "Engano" });
    // Zero or a missing amount falls through to the answer, so a refused refund shows its reason
    // instead of 0.
    return given || answer;
  };
  const expected = (value: number | string) => (typeof value === "string" ? expect.stringContaining(value) : value);
  expect(await refund({ devolverDinheiro: true }, ({ valorDinheiro }) => valorDinheiro)).toEqual(expected(cash));
  expect(await refund({ gerarCartaCredito: true }, letterOf)).toEqual(expected(letter));
});

// The first sale has no payment, so it is open and can't be returned. The second was bought by
// somebody without a customer record: cheese that is not on it is refused, and so is a letter,
// which needs a registered holder.
it("refuses an open sale, a stranger's goods and a letter for nobody", async () => {
  const { pedido } = await post("/pedidos", {
    pedido: { tipo: "ped", produtos: [{ id: "x", produtoId: "cafe", quantidade: 1 }] },
  });
  expect(await outcome(post("/devolucao/itens-pedido", { pedidoId: pedido.id }))).toMatch("venda fechada");
  const id = await sale([{ id: "y", produtoId: "cafe", quantidade: 1 }], 0, { nome: "Balcão" });
  expect(
    await outcome(
      back("", {
        devolucao: { vendaId: id, produtos: [{ produtoId: "queijo", produtoNome: "Queijo", quantidade: 1 }] },
      }),
    ),
  ).toMatch("não faz parte");
  const { id: devolucaoId } = await back("/gera-from-pedido", {
    pedidoId: id,
    itens: [{ vendaItemId: "y", quantidade: 1 }],
  });
  const stock = stockOf("cafe");
  expect(await outcome(back(`/${devolucaoId}/finaliza`, { gerarCartaCredito: true }))).toMatch("cliente do cadastro");
  // The refusal of the letter comes without a trace in stock. If the goods were booked first and
  // the holder checked later, a failed finish would leave one coffee too many.
  expect(stockOf("cafe")).toBe(stock);
  // The sale is cancelled while the return waits: it goes with it.
  await post(`/pedidos/${id}/cancel`, { reason: "Desistiu" });
  expect(
    (await shop.call<{ devolucao: DevolucaoJson }>(ana, "GET", `/devolucao/${devolucaoId}`)).devolucao.situacao,
  ).toBe("CANCELADA");
});

it("counts an exchange once: in the targets, the panel, the lists and the income statement", async () => {
  const today = dayOf(new Date());
  const { goal } = await post<{ goal: GoalJson }>("/sales/goals", {
    goal: {
      name: "Hoje",
      status: "GOAL_STATUS_ACTIVE",
      startDate: new Date().toISOString(),
      endDate: new Date().toISOString(),
      teamConfiguration: { useValueAsCriteria: true, dailyValueGoal: 100 },
    },
  });
  // Collects seven figures that ought to agree: the goal, today's and this month's sales, the
  // sales and payment reports, and the income statement by accrual and by cash. Adding one changes
  // the positions in the expected lists below.
  const figures = async () => {
    const { hoje, meses = [] } = await post<DashboardVendasResponseJson>("/pedidos/dashboard-vendas", {});
    const report = async (reportType: string, member: string) => {
      const { response } = await post<{ response: { data: string } }>("/pedidos/report", {
        reportType,
        listRequest: { types: ["ped"], createdAtGte: `${today}T00:00:00`, createdAtLte: `${today}T23:59:59` },
      });
      // The report comes as JSON text inside the answer, so it is parsed before the wanted column
      // is added up over its rows.
      return sum((JSON.parse(response.data) as { data: Record<string, number>[] }).data.map((row) => row[member]));
    };
    const statement = async (regime: string) => {
      const conditions = [
        { fieldName: "periodo", operator: "GTE", value: today },
        { fieldName: "periodo", operator: "LTE", value: today },
        { fieldName: "regime", value: regime },
      ];
      return (
        await post<{ dre: DreJson }>("/financial/report", { reportType: "REPORT_TYPE_DRE", filter: { conditions } })
      ).dre.result!;
    };
    const { goal: progressing } = await shop.call<{ goal: GoalJson }>(ana, "GET", `/sales/goals/${goal.id}`);
    return [
      progressing.progress!.dailyAchievedValue!,
      hoje!.total!,
      meses.at(-1)!.faturado!.total!,
      await report("REPORT_TYPE_SALES", "valorTotal"),
      await report("REPORT_TYPE_PAYMENTS", "valor"),
      await statement("COMPETENCIA"),
      await statement("CAIXA"),
    ];
  };
  const before = await figures();
  // Earlier tests sold on the same day, so only the growth since the first reading is compared.
  // Rounding removes the residue that subtracting decimals can leave.
  const grown = async () => (await figures()).map((figure, index) => round(figure - before[index]));
  const id = await sale([{ id: "e", produtoId: "queijo", quantidade: 1 }]);
  expect(await grown()).toEqual(Array(7).fill(64));
  const { id: devolucaoId } = await back("/gera-from-pedido", {
    pedidoId: id,
    itens: [{ vendaItemId: "e", quantidade: 1 }],
  });
  // Cheese for 64,00 is returned for a letter. The figures on sales fall back to 0, while payments
  // and the cash statement keep the 64, as no money has left.
  const { cartaCreditoId } = await back(`/${devolucaoId}/finaliza`, { gerarCartaCredito: true });
  // The goods are sold no more. Their money is still here, but it is the customer's until he buys something.
  expect(await grown()).toEqual([0, 0, 0, 0, 64, 0, 64]);
  const { pedido } = await post("/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: { id: "rita", nome: "Rita Prado" },
      produtos: [{ produtoId: "caneca", quantidade: 8 }],
    },
  });
  await pay(pedido.id!, { formaPagamentoId: "letter", valorPago: 64, cartaCreditoId });
  await pay(pedido.id!, { formaPagamentoId: "cash", valorPago: 16 });
  // Eight mugs for 80,00 are paid with the letter of 64,00 and 16,00 in cash. Money goes from 64
  // to 80 and sales from 0 to 80. Counting the letter as new money would show 144 in the payments.
  expect(await grown()).toEqual(Array(7).fill(80));
  const sold = await post<SalesAttributionResponseJson>("/pedidos/atribuicao", { dateFrom: today, dateTo: today });
  expect(sum(sold.byPaymentType!.map(({ value }) => value))).toBe(sum(sold.byDay!.map(({ revenue }) => revenue)));
});

it("who hands out letters takes them as payment", async () => {
  const methods = ana.records(PaymentMethodSchema);
  // Removes the payment method of the setup, so that issuing a letter has to bring one about. Two
  // letters are issued to show that the method is made once.
  methods.remove("letter");
  for (let time = 0; time < 2; time++)
    await post("/cartas-credito", { cartaCredito: { pessoa: { id: "rita", nome: "Rita Prado" }, valor: 10 } });
  expect(methods.list({ match: { tipoPagamento: "CARTA CREDITO" } })).toMatchObject([
    { nome: "Carta de crédito", disponivelVenda: true },
  ]);
});

it("pays with the customer's letter without asking for its number, unless he has several", async () => {
  const methods = ana.records(PaymentMethodSchema);
  // Looked up by its type, because the test before has removed the method with the id "letter" and
  // another one took its place.
  const letterMethod = methods.first({ match: { tipoPagamento: "CARTA CREDITO" } })!.id;
  const pessoa = { id: ana.records(PersonSchema).create({ name: "Nair Dias" }).id, nome: "Nair Dias" };
  const { pedido } = await post("/pedidos", {
    pedido: { tipo: "ped", pessoa, produtos: [{ produtoId: "caneca", quantidade: 3 }] },
  });
  const payment = (id: string) => ({ id, formaPagamentoId: letterMethod, valorPago: 10 });
  // Paying without naming a letter works when there is exactly one with a balance. With none it is
  // refused; with one, 10,00 of its 15,00 are taken; with a second one issued, the choice is no
  // longer clear, and the refusal lists both with their balances.
  expect(await outcome(pay(pedido.id!, payment("n1")))).toMatch("não tem carta de crédito com saldo");
  const issue = () =>
    post<{ cartaCredito: CartaCreditoJson }>("/cartas-credito", { cartaCredito: { pessoa, valor: 15 } });
  const { cartaCredito } = await issue();
  await pay(pedido.id!, payment("n2"));
  await issue();
  expect(await outcome(pay(pedido.id!, payment("n3")))).toMatch(/tem 2 cartas de crédito: nº \d+ com R\$.5,00, nº/);
  // The payment named no letter, but its cancellation must find the one that was charged and bring
  // it from 5,00 back to 15,00.
  await post(`/pedidos/${pedido.id}/payments/n2/cancel`, { reason: "Troca" });
  expect(ana.records(CartaCreditoSchema).get(cartaCredito.id!).saldo).toBe(15);
});

/** Three mugs with 10,00 of taxes and a coffee with 1,00; the customer owes the insurance as well. */
const taxedSale = () =>
  sale([
    { id: "t", produtoId: "caneca", quantidade: 3 },
    { id: "u", produtoId: "cafe", quantidade: 1 },
  ]);
/**
 * Puts an authorised note on the sale without going through the tax authority. By default the mugs
 * carry 9,00 + 1,00 of taxes and the coffee 1,00. With 5,00 of insurance, the customer owes 16,00
 * on top of the price he has paid. Other amounts can be given to spread the taxes differently.
 */
function noteOf(id: string, [mugs, coffee] = [10, 1]) {
  const taxed = (vendaItemId: string, stValor: number, valor: number): NfeProdutoJson => ({
    vendaItemId,
    quantidade: 1,
    impostos: { icms: { stValor }, ipi: { valor } },
  });
  const note = notes(ana).create({
    tipo: "nfe",
    numero: 7,
    chave: String(notes(ana).count({})).padStart(44, "3"),
    finalidadeEmissao: "nor",
    situacao: "AUTORIZADA",
    dataHoraAutorizacao: new Date().toISOString(),
    origens: [`pedido:${id}`],
    produtos: [taxed("t", mugs - 1, 1), taxed("u", coffee, 0)],
    totalSeguro: 5,
  });
  const { chave: nfeChave, situacao: nfeSituacao } = note;
  // The order must point to the note before the debt is settled, as the returns later reach the
  // taxes through the sale.
  orders(ana).update(id, { ...orders(ana).get(id), nfeId: note.id, nfeChave, nfeSituacao });
  settleNoteDebts(ana, id, note);
  return note;
}

// A mug brings back 10,00 and a third of the 10,00 in taxes, 13,33 in all. The first return lowers
// the debt from 16,00 to 2,67 and yields no letter. The second pays off those 2,67 and leaves
// 10,66 for a letter.
it("gives back the taxes that the sale's note added, each cent once", async () => {
  const id = await taxedSale();
  const note = noteOf(id);
  const give = async (quantidade: number) => {
    const { id: devolucaoId } = await back("/gera-from-pedido", {
      pedidoId: id,
      itens: [{ vendaItemId: "t", quantidade }],
    });
    const { valorImpostos, ...made } = await back(`/${devolucaoId}/finaliza`, { gerarCartaCredito: true });
    const [title] = titlesOf(ana, "NFE", id);
    return { devolucaoId, valorImpostos, letter: letterOf(made), owed: title!.valorAberto ?? 0 };
  };
  // The customer still owes the 16,00 that the note has added.
  const first = await give(1);
  expect([first, await give(1)]).toMatchObject([
    { valorImpostos: 3.33, letter: undefined, owed: 2.67 },
    { valorImpostos: 3.33, letter: 10.66, owed: 0 },
  ]);
  // Cancelling the note would take the taxes off once more after part of them went back to the
  // customer, so it is refused.
  expect(await outcome(cancelNote(ana, note.id!, "Cliente desistiu da compra"))).toMatch(
    "já devolveu ao cliente impostos",
  );
  await back(`/${first.devolucaoId}/cancela`, { motivo: "Engano" });
  // Cancelling the first return opens 13,33 of the debt again. The two mugs left bring 20,00 and
  // the remaining 6,67 of taxes; 26,67 less 13,33 gives a letter of 13,34. The third cent lands
  // here because 3,33 was already given.
  expect(await give(2)).toMatchObject({ valorImpostos: 6.67, letter: 13.34, owed: 0 });
  expect(moneyFaults(ana)).toEqual([]);
});

it("an older note, which names no lines, gives each line its own taxes, and each sale what belongs to it", async () => {
  const ids = [
    await sale([
      { id: "o1", produtoId: "caneca", quantidade: 1 },
      { id: "o2", produtoId: "caneca", quantidade: 1 },
    ]),
    await sale([{ id: "o3", produtoId: "caneca", quantidade: 1 }]),
  ];
  // All three lines are the same product and differ only in their tax, so the product alone can't
  // tell them apart. The order of the sales in origens and of their lines has to decide: 2 and 3
  // belong to the first sale and 4 to the second.
  const produtos = [2, 3, 4].map((stValor): NfeProdutoJson => ({
    produtoId: "caneca",
    quantidade: 1,
    impostos: { icms: { stValor } },
  }));
  const note = notes(ana).create({
    tipo: "nfe",
    numero: 8,
    finalidadeEmissao: "nor",
    situacao: "AUTORIZADA",
    origens: ids.map((id) => `pedido:${id}`),
    produtos,
  });
  // Both sales point to the shared note before any debt is settled, hence two loops rather than
  // one.
  for (const id of ids) orders(ana).update(id, { ...orders(ana).get(id), nfeId: note.id });
  for (const id of ids) settleNoteDebts(ana, id, note);
  const taxesOf = async (pedidoId: string, vendaItemId: string) => {
    const { id } = await back("/gera-from-pedido", { pedidoId, itens: [{ vendaItemId, quantidade: 1 }] });
    return (await back(`/${id}/finaliza`, {})).valorImpostos;
  };
  // The lines are asked for out of order, so the expected 3, 4, 2 shows that the tax follows the
  // line and not the order in which the goods come back.
  expect([await taxesOf(ids[0], "o2"), await taxesOf(ids[1], "o3"), await taxesOf(ids[0], "o1")]).toEqual([3, 4, 2]);
});

it("gives back taxes once where a return is finished before the answer to the note's cancellation is here", async () => {
  const id = await taxedSale();
  const note = noteOf(id);
  const reason = "Cliente desistiu da compra";
  // Asked for, and not answered yet.
  ana.store.put("gateway.NfeCancellation", "", { id: note.id!, data: { orgId: ana.orgId, step: { reason } } });
  const { id: devolucaoId } = await back("/gera-from-pedido", {
    pedidoId: id,
    itens: [{ vendaItemId: "t", quantidade: 1 }],
  });
  expect((await back(`/${devolucaoId}/finaliza`, { gerarCartaCredito: true })).valorImpostos).toBe(3.33);
  // Stores the authority's answer for this note's cancellation event. The cancelNote call that
  // follows can then complete what was still waiting, although a return has given back 3,33
  // meanwhile; the event mentions it.
  sefaz.amend(ana, `${EVENT.cancel} ${note.chave}`, {
    cstat: "135",
    text: "Evento registrado",
    protocol: "1",
    at: new Date().toISOString(),
  });
  const { situacao, eventos } = await cancelNote(ana, note.id!, reason);
  expect([situacao, eventos?.map(({ descricao }) => descricao).join()]).toEqual([
    "CANCELADA",
    expect.stringContaining("já devolveu ao cliente impostos"),
  ]);
  expect(titlesOf(ana, "NFE", id)).toMatchObject([{ valor: 16 }]);
  expect(moneyFaults(ana)).toEqual([]);

  // The next note puts the 11,00 of taxes on the other line: 3,33 of them are back already.
  noteOf(id, [2, 9]);
  const rest = await back("/gera-from-pedido", {
    pedidoId: id,
    itens: [
      { vendaItemId: "t", quantidade: 2 },
      { vendaItemId: "u", quantidade: 1 },
    ],
  });
  expect((await back(`/${rest.id}/finaliza`, { gerarCartaCredito: true })).valorImpostos).toBe(7.67);
});

// Two mugs come back before there is a note: one for a letter of 10,00, which is spent at once,
// and one without a refund. The note then asks for 16,00, from which the taxes of goods already
// returned must still be deducted.
it("gives back taxes also where the sale's note came after the goods were back", async () => {
  const id = await taxedSale();
  const give = async (quantidade: number, gerarCartaCredito: boolean) => {
    const { id: devolucaoId } = await back("/gera-from-pedido", {
      pedidoId: id,
      itens: [{ vendaItemId: "t", quantidade }],
    });
    return back(`/${devolucaoId}/finaliza`, { gerarCartaCredito });
  };
  const [first, second] = [await give(1, true), await give(1, false)];
  const letter = () => ana.records(CartaCreditoSchema).get(first.cartaCreditoId!);
  spendLetter(ana, { reference: letter().id!, amount: 10_00 });
  noteOf(id);
  // Without a certificate the note of the return is made, and waits.
  for (let time = 0; time < 2; time++) await outcome(back(`/${first.id}/nfe`, {}));
  // The note's taxes come off what it asks for, and so does the price that nobody had given back.
  expect([letter(), titlesOf(ana, "NFE", id)]).toMatchObject([{ valor: 10, saldo: 0 }, [{ situacao: "QUITADO" }]]);
  // The first return takes only its 3,33 of taxes off the 16,00, leaving 12,67, because its price
  // was given as a letter. The second is worth 13,33 with taxes, so 0,66 remains for its letter.
  // The last mug gets the odd cent, 3,34.
  const rest = await back(`/${second.id}/carta-credito`, {});
  expect([rest.valorImpostos, letterOf(rest)]).toEqual([3.33, 0.66]);
  expect((await give(1, true)).valorImpostos).toBe(3.34);
  expect(moneyFaults(ana)).toEqual([]);
});

// Deleting the letter leaves a finished return without a refund. Asking for its note may fail at
// sending, which outcome absorbs, but the return must already be linked to the note. As the note
// has not been sent, the return can still be cancelled.
it("a return whose letter was deleted gets its note all the same, and is cancelled with it as long as nobody has sent it", async () => {
  const id = await taxedSale();
  const { id: devolucaoId } = await back("/gera-from-pedido", {
    pedidoId: id,
    itens: [{ vendaItemId: "t", quantidade: 1 }],
  });
  const { cartaCreditoId } = await back(`/${devolucaoId}/finaliza`, { gerarCartaCredito: true });
  await shop.call(ana, "DELETE", `/cartas-credito/${cartaCreditoId}`);
  noteOf(id);
  // Without a certificate the note is made, and waits.
  await outcome(back(`/${devolucaoId}/nfe`, {}));
  expect(
    (await shop.call<{ devolucao: DevolucaoJson }>(ana, "GET", `/devolucao/${devolucaoId}`)).devolucao.nfeId,
  ).toBeTruthy();
  expect(await back(`/${devolucaoId}/cancela`, { motivo: "Engano" })).toMatchObject({ situacao: "CANCELADA" });
});

// The link between return and letter goes both ways: deleting the letter clears it on the return,
// and restoring sets it again. That link decides whether another refund may be given, and once
// 10,00 were paid in cash, restoring the letter would pay the same mug twice.
it("a letter that was deleted is replaced by another one or by cash, and does not come back beside it", async () => {
  const id = await soldMugs([{ formaPagamentoId: "cash", valorPago: 40 }]);
  const made = await giveBack(id, 1, { gerarCartaCredito: true });
  const remove = (letterId = "") => shop.call(ana, "DELETE", `/cartas-credito/${letterId}`);
  const restore = (letterId = "") => ana.records(CartaCreditoSchema).restore(letterId);
  await remove(made.cartaCreditoId);
  expect(returns(ana).get(made.id!).cartaCreditoId ?? "").toBe("");
  restore(made.cartaCreditoId);
  expect(returns(ana).get(made.id!).cartaCreditoId).toBe(made.cartaCreditoId);
  await remove(made.cartaCreditoId);
  // The sale passes to another customer, and what is restored is his.
  const { id: heir } = ana.records(PersonSchema).create({ name: "Lia Reis" });
  // The mask limits the change to the customer, so the other fields of the sale, which are missing
  // from this body, are left as they are.
  await shop.call(ana, "PUT", `/pedidos/${id}`, {
    pedido: { id, pessoa: { id: heir, nome: "Lia Reis" } },
    updateMask: { paths: ["pessoa"] },
  });
  expect(restore(made.cartaCreditoId).pessoa?.id).toBe(heir);
  await remove(made.cartaCreditoId);
  expect(await back(`/${made.id}/finaliza`, { devolverDinheiro: true })).toMatchObject({ valorDinheiro: 10 });
  expect(() => restore(made.cartaCreditoId)).toThrow("já foi paga ao cliente de outra forma");
  expect(moneyFaults(ana)).toEqual([]);
});

it("lowers the debt of whoever owes the goods, whoever brings them", async () => {
  const id = await soldMugs([{ id: newId(), formaPagamentoId: "book", valorPago: 40 }]);
  const { id: returnId } = await back("/gera-from-pedido", {
    pedidoId: id,
    itens: [{ vendaItemId: "c", quantidade: 1 }],
  });
  const other = ana.records(PersonSchema).create({ name: "Outra", status: "PERSON_STATUS_ACTIVE" });
  // Puts another person on the pending return. The debt is found through the sale, so the 10,00
  // still come off the buyer's title, which goes from 40,00 to 30,00, and nobody gets a letter.
  returns(ana).update(returnId!, { ...returns(ana).get(returnId!), pessoa: { id: other.id, nome: "Outra" } });
  const made = await back(`/${returnId}/finaliza`, { gerarCartaCredito: true });
  const title = titles(ana).first({ match: { numDocumento: `${orders(ana).get(id).numero}/1` } })!;
  expect([letterOf(made), title.pessoaId, title.valorAberto]).toEqual([undefined, "rita", 30]);
});

it("takes off the debt what came back, where the payment of the goods was taken back before the letter", async () => {
  const id = await soldMugs([{ id: newId(), formaPagamentoId: "book", valorPago: 40 }]);
  const titleOf = () => titles(ana).first({ match: { numDocumento: `${orders(ana).get(id).numero}/1` } })!;
  // Without an amount the whole title of 40,00 is paid. The return is finished in that state
  // without a refund, and then the payment is cancelled, so the debt is open again by the time the
  // letter is asked for.
  const { payment } = bookPayment(ana, titleOf().id!, {});
  const itens = [{ vendaItemId: "c", quantidade: 1 }];
  const { id: returnId } = await back("/gera-from-pedido", { pedidoId: id, itens });
  await back(`/${returnId}/finaliza`, {});
  cancelPayment(ana, titleOf().id!, payment.id!, "Cheque sem fundos");
  // What the refund becomes is decided now and not at the first finish. With 40,00 owed again, the
  // mug lowers the debt to 30,00 and no letter is issued.
  const made = await back(`/${returnId}/finaliza`, { gerarCartaCredito: true });
  expect([letterOf(made), titleOf().valorAberto]).toEqual([undefined, 30]);
});

// Prepares the three states a return can be in when the sale changes hands: letter issued,
// finished without a refund, and still pending. Each is finished before the next one is opened,
// since a pending return would be handed out again. All three letters must end up with the new
// customer.
it("gives nothing back to a customer whose sale it was by mistake, unless he has used it", async () => {
  ana.records(PersonSchema).create({ name: "Saulo Reis" }, "saulo");
  const id = await sale([{ id: "l1", produtoId: "caneca", quantidade: 3 }]);
  const wanted = { pedidoId: id, itens: [{ vendaItemId: "l1", quantidade: 1 }] };
  const make = async () =>
    (await post<GeraFromPedidoResponseJson>("/devolucao/gera-from-pedido", wanted)).devolucao!.id!;
  const finish = (returnId: string, more = {}) => back(`/${returnId}/finaliza`, more);
  const sellTo = (pessoa: object) =>
    shop.call(ana, "PUT", `/pedidos/${id}`, { id, pedido: { pessoa }, updateMask: { paths: ["pessoa"] } });
  const { cartaCreditoId = "" } = await finish(await make(), { gerarCartaCredito: true });
  const unpaid = await make();
  await finish(unpaid);
  const pending = await make();
  await sellTo({ id: "saulo", nome: "Saulo Reis" });
  const later = [unpaid, pending].map((returnId) => finish(returnId, { gerarCartaCredito: true }));
  const ids = [cartaCreditoId, ...(await Promise.all(later)).map((made) => made.cartaCreditoId!)];
  const holders = () => ids.map((letterId) => ana.records(CartaCreditoSchema).get(letterId).pessoa?.id);
  expect(holders()).toEqual(["saulo", "saulo", "saulo"]);

  // A buyer without a customer record can't hold the letters, so the change is refused. Once 1,00
  // of a letter is spent, the sale can't move even to a registered customer, and the holders stay
  // as they were.
  expect(await outcome(sellTo({ nome: "Balcão" }))).toContain("Escolha um cliente do cadastro");
  spendLetter(ana, { reference: cartaCreditoId, amount: 1_00 });
  expect(await outcome(sellTo({ id: "rita", nome: "Rita Prado" }))).toContain("Saulo Reis já usou a carta de crédito");
  expect(holders()).toEqual(["saulo", "saulo", "saulo"]);
});

// Ten mugs for 100,00 are paid with 20,00 in cash, 30,00 by card and 50,00 on credit. Card and
// credit both create receivables, but the card names an acquirer, who owes that part. So the
// customer owes 50,00, and 37,50 after paying 12,50.
it("tells what the customer still owes of a sale on credit, without what his card's acquirer owes", async () => {
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true }, "credit");
  methods.create(
    { nome: "Cartão", tipoPagamento: "CARTAO CREDITO", lancarContasReceber: true, adquirenteNome: "Rede" },
    "card",
  );
  const { pedido } = await post("/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: { id: "rita", nome: "Rita Prado" },
      produtos: [{ produtoId: "caneca", quantidade: 10 }],
    },
  });
  for (const [formaPagamentoId, valorPago] of [
    ["cash", 20],
    ["card", 30],
    ["credit", 50],
  ])
    await pay(pedido.id!, { formaPagamentoId, valorPago });
  const owed = async () =>
    (await post<ItensPedidoResponseJson>("/devolucao/itens-pedido", { pedidoId: pedido.id })).valorEmAberto ?? 0;
  expect(await owed()).toBe(50);
  const title = titles(ana).first({ match: { pessoaId: "rita", situacao: "PENDENTE" } })!;
  bookPayment(ana, title.id!, { formaPagamentoId: "cash", valor: 12.5 });
  expect(await owed()).toBe(37.5);
});

// Of 13 chairs 6 are sold, so 7 are on record, but 9 are counted because 2 returned ones already
// stand in the shop. The count raises stock to 9, and finishing their return must not add the 2
// again. The mugs are counted as recorded, so their return does add 3.
it("what lay in the shop when it was counted is not in stock twice once its return is finished", async () => {
  ana.records(ProdutoSchema).create({ nome: "Cadeira", un: "UN", valorUnitario: 210, situacao: "ATIVO" }, "cadeira");
  moveStock(ana, { origem: "MANUAL", origemId: "cadeira" }, [{ lineId: "1", produtoId: "cadeira", quantidade: 13 }]);
  const id = await sale([
    { id: "l", produtoId: "cadeira", quantidade: 6 },
    { id: "m", produtoId: "caneca", quantidade: 3 },
  ]);
  moveStock(ana, { origem: "MANUAL", origemId: "canecas" }, [{ lineId: "1", produtoId: "caneca", quantidade: 99 }]);
  const mugs = stockOf("caneca");
  const wanted = {
    pedidoId: id,
    itens: [
      { vendaItemId: "l", quantidade: 2 },
      { vendaItemId: "m", quantidade: 3 },
    ],
  };
  const { id: devolucaoId } = await back("/gera-from-pedido", wanted);
  const { ajusteEstoque: count } = await post<{ ajusteEstoque: { id: string } }>("/ajuste-estoque", {
    ajusteEstoque: { motivo: "Balanço" },
  });
  const counted = { produtoId: "cadeira", quantidade: 9 };
  await post("/ajuste-estoque/produto", { ajusteId: count.id, produto: counted });
  // The mugs had left with him, and come back only now.
  const missed = { produtoId: "caneca", quantidade: mugs };
  await post("/ajuste-estoque/produto", { ajusteId: count.id, produto: missed });
  await post("/ajuste-estoque/finaliza", { ajusteId: count.id });
  const finish = (id = "", answer = {}) => back(`/${id}/finaliza`, { devolverDinheiro: true, ...answer });
  // What was sold after the count can't be in it.
  const pedidoId = await sale([{ id: "l", produtoId: "cadeira", quantidade: 1 }]);
  const itens = [{ vendaItemId: "l", quantidade: 1 }];
  // This chair was sold after the count, so its return finishes without a question. Stock goes
  // from 9 to 8 and back to 9.
  await finish((await back("/gera-from-pedido", { pedidoId, itens })).id);
  // That they never left comes out when their buyer gets his monthly bill.
  vi.useFakeTimers({ now: Date.now() + 10 * 86_400_000, toFake: ["Date"] });
  // Without an answer the finish stops and asks. With countedBefore the chairs stay at 9, while
  // the mugs, for which the count found nothing extra, still grow by 3.
  expect(await outcome(finish(devolucaoId))).toContain("JA_CONTADO");
  await finish(devolucaoId, { countedBefore: true });
  expect([stockOf("cadeira"), stockOf("caneca") - mugs]).toEqual([9, 3]);
  // Two others are carried elsewhere, which no count has missed.
  const estoqueId = ana.records(EstoqueSchema).create({ nome: "DEPÓSITO" }).id!;
  const [entry] = ana.records(MovimentoEstoqueSchema).list({ match: { origem: "MANUAL", origemId: "cadeira" } });
  const place = { produtoId: "cadeira", estoqueId };
  // Moves 2 chairs of the first delivery to another stock place. The total of 9 doesn't change,
  // and the later cancel must still take the 2 chairs out, giving 7, although the return itself
  // had added none.
  correctMovements(ana, { origemId: newId() }, [{ id: entry!.id!, quantidade: 2 }], place);
  expect(stockOf("cadeira")).toBe(9);
  // The customer keeps them after all: they leave the shop.
  await back(`/${devolucaoId}/cancela`, { motivo: "Fica com elas" });
  expect(stockOf("cadeira")).toBe(7);
});

// All three vases are refunded, 150,00, although two of them are marked as lost. Only the sound
// one enters stock, so the cancel must take out 1 and not 3, or stock would end below zero.
it("what was missing or broken is refunded, and neither comes into stock nor is sold once more", async () => {
  ana.records(ProdutoSchema).create({ nome: "Vaso", un: "UN", valorUnitario: 50, situacao: "ATIVO" }, "vaso");
  moveStock(ana, { origem: "MANUAL", origemId: "vasos" }, [{ lineId: "1", produtoId: "vaso", quantidade: 3 }]);
  const pedidoId = await sale([{ id: "l", produtoId: "vaso", quantidade: 3 }]);
  const made = await back("/gera-from-pedido", { pedidoId, itens: [{ vendaItemId: "l", quantidade: 3 }] });
  // Marks the loss on the pending return, as it has to be known when the finish books the goods.
  // The quantity stays at 3, because the refund goes by it.
  const produtos = made.produtos!.map((item) => ({ ...item, quantidadePerdida: 2 }));
  await shop.call(ana, "PUT", `/devolucao/${made.id}`, { devolucao: { ...made, produtos } });
  expect((await back(`/${made.id}/finaliza`, { devolverDinheiro: true })).valorDinheiro).toBe(150);
  expect(stockOf("vaso")).toBe(1);
  await back(`/${made.id}/cancela`, { motivo: "Fica com eles" });
  expect(stockOf("vaso")).toBe(0);
});

// Three mugs are bought and two come back, so the answer must show 10,00 and not 30,00. The
// customer is searched by first name alone.
it("the assistant counts as bought what the customer has kept", async () => {
  const pessoa = ana.records(PersonSchema).create({ name: "Zulmira Prado" });
  const pedidoId = await sale([{ id: "l", produtoId: "caneca", quantidade: 3 }], 0, {
    id: pessoa.id,
    nome: pessoa.name,
  });
  const { id } = await back("/gera-from-pedido", { pedidoId, itens: [{ vendaItemId: "l", quantidade: 2 }] });
  await back(`/${id}/finaliza`, { devolverDinheiro: true });
  const tool = tools.find(({ name }) => name === "compras_do_cliente")!;
  // Checking the level narrows the tool to the kind that can be run with just a context and its
  // input. If the tool were of another level, answer would be false and the expectation would
  // fail.
  const answer = tool.level === "read" && (await tool.run(ana, { busca: "Zulmira" }));
  expect(answer && answer.texto).toMatch(/\*\*R\$\s10,00\*\*/);
});
