/** What sellers and technicians are owed, after whatever happens to a sale or to what they were paid for it. */
import "../../core/zone.ts";
import fc from "fast-check";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { startOf } from "../../../src/core/money/days.ts";
import { sum } from "../../../src/core/money/money.ts";
import { commissionFaults } from "../../checkMoney.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { readSource } from "../reports/shared/sources.ts";
import { bookPayment, cancelPayment, titles } from "../titles/shared/titles.ts";
import { orders } from "./shared/orders.ts";

let shop: TestCompanies;
let ana: Context;
const rates = { bruna: 2, lia: 3, otto: 4, tiao: 10 };

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  ana.records(ProdutoSchema).create({ nome: "Peça", un: "UN", valorUnitario: 100, situacao: "ATIVO" }, "peca");
  ana.records(ServicoSchema).create({ nome: "Mão de obra", valorUnitario: 100 }, "obra");
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  methods.create({ nome: "Vale", tipoPagamento: "OUTROS", naoGeraComissao: true }, "voucher");
  const config = newConfig();
  const vendas = { ...config.vendas, geraComissaoProduto: true, geraComissaoServico: true };
  ana.records(ConfigSchema).create({ ...config, nome: "Loja", vendas } as ConfigJson, "loja");
  for (const id of Object.keys(rates)) ana.records(PersonSchema).create({ name: id }, id);
});
beforeEach(() => {
  for (const title of titles(ana).list()) titles(ana).remove(title.id!);
  for (const [id, rate] of Object.entries(rates)) setRate(id, rate);
});
afterEach(() => void vi.useRealTimers());
afterAll(() => shop.close());

const setRate = (id: string, comissao: number) =>
  ana.records(PersonSchema).update(id, { ...ana.records(PersonSchema).get(id), vendedor: { comissao } });
const post = <T>(path: string, body: object = {}) => shop.call<T>(ana, "POST", path, body);
const goods = (...prices: number[]): PedidoProdutoJson[] =>
  prices.map((valorUnitario) => ({ produtoId: "peca", quantidade: 1, valorUnitario, precoManual: true }));
const work = (valorUnitario: number, tecnicoId = ""): PedidoServicoJson => ({
  servicoId: "obra",
  quantidade: 1,
  valorUnitario,
  tecnicoId,
});

/** An order that is still open. */
const enter = async (seller: string, produtos: PedidoProdutoJson[], more: PedidoJson = {}) =>
  (
    await post<{ pedido: PedidoJson }>("/pedidos", {
      pedido: { tipo: "ped", vendedor: { id: seller, nome: seller }, produtos, ...more },
    })
  ).pedido;
const pay = async ({ id = "" }: PedidoJson, valorPago = orders(ana).get(id).divida, formaPagamentoId = "cash") =>
  void (await post(`/pedidos/${id}/payments`, { payments: [{ formaPagamentoId, valorPago }] }));
const sell = async (seller: string, ...prices: number[]) => {
  const order = await enter(seller, goods(...prices));
  await pay(order);
  return orders(ana).get(order.id!);
};
const reopen = ({ id = "" }: PedidoJson) =>
  post(`/pedidos/${id}/payments/${orders(ana).get(id).pagamentos!.at(-1)!.id}/cancel`, { reason: "Engano do caixa" });
const takeBack = async ({ id: pedidoId, produtos }: PedidoJson, line = 0) => {
  const itens = [{ vendaItemId: produtos![line]!.id, quantidade: 1 }];
  const { devolucao } = await post<{ devolucao: { id: string } }>("/devolucao/gera-from-pedido", { pedidoId, itens });
  await post(`/devolucao/${devolucao.id}/finaliza`, { devolverDinheiro: true });
  return () => post(`/devolucao/${devolucao.id}/cancela`, { motivo: "Engano na devolução" });
};
const recalculate = ({ id = "" }: PedidoJson, more = {}) =>
  post("/pedidos/recalcular-comissao", { ids: [id], incluirFechados: true, ...more });

const open = (person: string) =>
  titles(ana).list({
    match: { tipo: "pag", pessoaId: person, situacao: "PENDENTE" },
    orderBy: [{ fieldName: "numero" }],
  });
const payOut = (person: string) => open(person).map(({ id }) => bookPayment(ana, id!, { formaPagamentoId: "cash" }));
const join = (person: string) => post("/contas/mescla", { ids: open(person).map(({ id }) => id) });
/** What the person is owed, and what is still to be taken off his next commissions. */
const owed = (person = "lia") => [
  sum(open(person).map(({ valorAberto }) => valorAberto)),
  sum(
    titles(ana)
      .list({ match: { tipo: "pag", pessoaId: person } })
      .map(({ aDescontar }) => aDescontar),
  ),
];

it("pays whoever has sold, also where the sale gets another seller while it is open", async () => {
  const seller = (order: PedidoJson, id: string) =>
    shop.call(ana, "PUT", `/pedidos/${order.id}`, {
      pedido: { vendedor: { id, nome: id } },
      updateMask: { paths: ["vendedor"] },
    });
  const first = await enter("bruna", goods(224.91));
  await seller(first, "lia");
  await pay(first);
  expect([owed("lia"), owed("bruna")]).toEqual([
    [6.75, 0],
    [0, 0],
  ]);
  expect(orders(ana).get(first.id!).produtos).toMatchObject([{ vendedorId: "lia", vendedorNome: "lia" }]);

  const [own, colleagues] = goods(100, 50);
  const mixed = await enter("bruna", [own!, { ...colleagues, vendedorId: "lia", vendedorNome: "lia" }]);
  await seller(mixed, "otto");
  await pay(mixed);
  expect([owed("otto"), owed("lia"), owed("bruna")]).toEqual([
    [4, 0],
    [8.25, 0],
    [0, 0],
  ]);
});

it("pays the right technician once he is corrected in a closed sale, whose price and payments stay", async () => {
  const { id, servicos } = await enter("", [], { servicos: [work(200, "tiao"), work(100)] });
  await pay({ id });
  payOut("tiao");
  const correct = (place: number, changes: PedidoServicoJson, by = ana) => {
    const known = servicos![place]!;
    return shop.call(by, "PUT", `/pedidos/${id}/servicos/${known.id}`, { service: { ...known, ...changes }, known });
  };
  await correct(0, { tecnicoId: "lia", tecnicoNome: "lia" });
  await correct(0, { tecnicoId: "lia", tecnicoNome: "lia" });
  await correct(1, { tecnicoId: "otto", tecnicoNome: "otto" });
  expect([owed("tiao"), owed("lia"), owed("otto")]).toEqual([
    [0, 20],
    [6, 0],
    [4, 0],
  ]);
  await expect(correct(0, { tecnicoId: "otto", valorUnitario: 150 })).rejects.toThrow(/já está fechado/);
  expect(orders(ana).get(id!)).toMatchObject({ situacao: "FECHADO", valorTotal: 300, valorTotalPago: 300 });
});

it("a corrected technician changes nobody else's commission, also of a sale that was closed before its day was noted", async () => {
  const { id = "", servicos } = await enter("bruna", goods(100), { servicos: [work(200), work(300)] });
  await pay({ id });
  orders(ana).update(id, { ...orders(ana).get(id), primeiroFechamento: undefined });
  setRate("bruna", 0);
  const correct = (tecnicoId: string) => {
    const [known] = servicos!;
    return shop.call(ana, "PUT", `/pedidos/${id}/servicos/${known!.id}`, { service: { ...known, tecnicoId }, known });
  };
  ana.records(PersonSchema).create({ name: "Aprendiz" }, "apprentice");
  await correct("apprentice");
  expect(owed("bruna")).toEqual([12, 0]);
  await correct("tiao");
  expect([owed("bruna"), owed("tiao")]).toEqual([
    [8, 0],
    [20, 0],
  ]);
});

it("pays each seller for what he has sold of a merged sale", async () => {
  const parts = [
    await enter("bruna", goods(100), { servicos: [work(200)], pessoa: { nome: "Rita" } }),
    await enter("lia", goods(100), { servicos: [work(200), work(100, "tiao")], pessoa: { nome: "Rita" } }),
  ];
  const ids = parts.map(({ id }) => id);
  await pay((await post<{ pedido: PedidoJson }>("/pedidos/mescla", { tipo: "ped", ids })).pedido);
  expect([owed("bruna"), owed("lia"), owed("tiao")]).toEqual([
    [6, 0],
    [9, 0],
    [10, 0],
  ]);
});

it("nobody earns with what nobody has sold of a merged sale, and a table's services stay with its waiter", async () => {
  const at = (number: number): PedidoJson => ({ consumptionControl: { type: "table", number }, servicos: [work(100)] });
  const stay = await enter("lia", [], { servicos: [work(200)] });
  const bar = await enter("", goods(100), { servicos: [work(100), work(100, "tiao")] });
  await pay((await post<{ pedido: PedidoJson }>("/pedidos/mescla", { tipo: "ped", ids: [bar.id, stay.id] })).pedido);
  expect([owed("lia"), owed("tiao")]).toEqual([
    [6, 0],
    [10, 0],
  ]);

  const tables = [
    await enter("bruna", goods(100), at(1)),
    await enter("otto", goods(100), at(2)),
    await enter("", goods(100), at(3)),
  ];
  const sources = tables.map(({ id: orderId }, index) => ({ orderId, number: index + 1 }));
  await post("/mesas/merge", { sources, targetNumber: 1 });
  await pay(tables[0]!);
  expect([owed("bruna"), owed("otto")]).toEqual([
    [4, 0],
    [8, 0],
  ]);
});

it("the copy of a merged sale is sold by somebody as a whole", async () => {
  const ids = [(await enter("lia", goods(100))).id, (await enter("", goods(200))).id];
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos/mescla", { ids, tipo: "ped" });
  const copy = await post<{ pedido: PedidoJson }>(`/pedidos/${pedido.id}/clone`, {});
  expect([pedido, copy.pedido].map(({ comissaoValor }) => comissaoValor)).toEqual([3, 9]);
  // What nobody was to earn with by itself, such as a delivery, stays so.
  const servicos = [{ servicoNome: "Entrega", quantidade: 1, valorUnitario: 50, comissaoManual: true }];
  const { id } = await enter("lia", [], { servicos });
  const again = await post<{ pedido: PedidoJson }>(`/pedidos/${id}/clone`, {});
  expect(again.pedido.comissaoValor ?? 0).toBe(0);
});

it("leaves each line of joined orders with its seller", async () => {
  const ids = [(await enter("lia", goods(100))).id, (await enter("bruna", goods(200))).id];
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos/mescla", { ids, tipo: "ped" });
  await pay(pedido);
  expect([owed("lia"), owed("bruna")]).toEqual([
    [3, 0],
    [4, 0],
  ]);
});

it("takes off what came back, from the next commissions where it was paid out", async () => {
  const unpaid = await sell("lia", 189.9, 59.9);
  expect(owed()).toEqual([7.5, 0]);
  await takeBack(unpaid);
  expect(owed()).toEqual([1.8, 0]);
  payOut("lia");

  const sale = await sell("lia", 189.9, 59.9);
  payOut("lia");
  const undo = await takeBack(sale);
  expect(owed()).toEqual([0, 5.7]);
  await sell("lia", 70);
  expect(owed()).toEqual([0, 3.6]);
  await sell("lia", 400);
  expect(owed()).toEqual([8.4, 0]);
  payOut("lia");
  await undo();
  expect(owed()).toEqual([5.7, 0]);
});

it("gives back what was taken off when the goods stay with the customer after all", async () => {
  const sale = await sell("lia", 189.9, 59.9);
  payOut("lia");
  const undo = await takeBack(sale);
  await sell("lia", 70);
  await undo();
  expect(owed()).toEqual([2.1, 0]);
});

it("takes off the commission of a sale whose payment was taken back, until it is paid again", async () => {
  const sale = await sell("lia", 250);
  payOut("lia");
  await sell("lia", 200);
  await reopen(sale);
  expect(owed()).toEqual([0, 1.5]);
  await pay(sale);
  expect(owed()).toEqual([6, 0]);
  await post(`/pedidos/${sale.id}/cancel`, { reason: "O cliente desistiu" });
  expect(owed()).toEqual([0, 1.5]);
});

it("a corrected payment leaves the seller the rate with which the sale was closed, or recalculated since", async () => {
  const correct = async (sale: PedidoJson) => {
    await reopen(sale);
    await pay(sale);
  };
  const sale = await sell("lia", 1000);
  setRate("lia", 5);
  await correct(sale);
  expect(owed()).toEqual([30, 0]);
  await recalculate(sale);
  setRate("lia", 3);
  await correct(sale);
  expect(owed()).toEqual([50, 0]);
});

it("lowers a payable into which others were joined, and takes off what is open again when it is taken apart", async () => {
  const sale = await sell("lia", 189.9, 60.1);
  await sell("lia", 750);
  await join("lia");
  await takeBack(sale);
  expect(owed()).toEqual([24.3, 0]);
  const [joined] = open("lia");
  await post("/contas/cancelar", { id: joined!.id, motivo: "Juntadas por engano" });
  expect([open("lia").length, ...owed()]).toEqual([2, 24.3, 0]);
});

it("pays the difference to new rates, and takes off what was paid too much", async () => {
  for (const [rate, expected] of [
    [5, [20, 0]],
    [2, [0, 10]],
  ] as const) {
    setRate("lia", 3);
    const sale = await sell("lia", 1000);
    payOut("lia");
    setRate("lia", rate);
    for (let time = 0; time < 2; time++) await recalculate(sale);
    expect(owed()).toEqual(expected);
    payOut("lia");
  }
});

it("calculates anew only what the customer has kept", async () => {
  const sale = await sell("lia", 500, 500);
  payOut("lia");
  await takeBack(sale);
  expect(owed()).toEqual([0, 15]);
  setRate("lia", 5);
  await recalculate(sale);
  expect(owed()).toEqual([0, 5]);
});

it("keeps typed percentages until they are to be replaced as well", async () => {
  const sale = await enter("lia", [{ ...goods(1000)[0], comissaoManual: true, comissaoPercentual: 1 }]);
  await pay(sale);
  expect(owed()).toEqual([10, 0]);
  await recalculate(sale);
  expect(owed()).toEqual([10, 0]);
  await recalculate(sale, { sobrescreverManuais: true });
  expect(owed()).toEqual([30, 0]);
});

it("a technician keeps his work in closed sales when he has no rate any more", async () => {
  const sale = await enter("lia", [], { tipo: "os", servicos: [work(500, "tiao")] });
  await pay(sale);
  payOut("tiao");
  setRate("tiao", 0);
  await recalculate(sale);
  expect([owed("tiao"), owed("lia")]).toEqual([
    [0, 0],
    [0, 0],
  ]);
  setRate("tiao", 12);
  await recalculate(sale);
  expect([owed("tiao"), owed("lia")]).toEqual([
    [10, 0],
    [0, 0],
  ]);
});

it("pays for what was charged, by payments that earn commission", async () => {
  await pay(await enter("lia", goods(100, 300), { descontoValor: 40 }));
  expect(owed()).toEqual([10.8, 0]);
  payOut("lia");
  const sale = await enter("lia", goods(146.7), { tipo: "os", servicos: [work(275)] });
  await pay(sale, 221.7, "voucher");
  await pay(sale);
  expect(open("lia").map(({ valor }) => valor)).toEqual([2.09, 3.91]);
});

it("does not make a payable again that somebody has cancelled, nor asks for its money", async () => {
  const sale = await sell("lia", 189.9, 59.9);
  await post("/contas/cancelar", { id: open("lia")[0]!.id, motivo: "Lia abriu mão da comissão" });
  await (
    await takeBack(sale)
  )();
  expect(owed()).toEqual([0, 0]);
  await reopen(sale);
  await pay(sale);
  expect(owed()).toEqual([0, 0]);
});

it("asks for what was paid too much as soon as a payment to the seller is taken back", async () => {
  const sale = await sell("lia", 189.9, 59.9);
  const [paid] = payOut("lia");
  await takeBack(sale);
  cancelPayment(ana, paid!.title.id!, paid!.payment.id!, "Pago por engano");
  expect(owed()).toEqual([1.8, 0]);
});

it("follows what a contract's cycle was really charged", async () => {
  const cycle = (proporcional: number, servicos: PedidoServicoJson[]): PedidoJson => {
    const pagamentos = [{ situacao: "EFETIVADO", valorPago: 1 }];
    return { situacao: "FECHADO", vendedor: { id: "lia" }, servicos, pagamentos, contract: { proporcional } };
  };
  const { commissionsOf } = await import("./shared/commissions.ts");
  const { withCommissions } = await import("./shared/orders.ts");
  const earned = (order: PedidoJson) =>
    commissionsOf({ ...withCommissions(ana, { ...order, situacao: "PENDENTE" }), situacao: "FECHADO" }, () => true).map(
      ({ cents }) => cents,
    );
  expect(earned(cycle(-142.58, [work(260)]))).toEqual([352]);
  expect(earned(cycle(92.9, [work(480)]))).toEqual([1719]);
  expect(earned(cycle(100, [work(310), work(155, "tiao")]))).toEqual([1130, 1883]);
});

it.each([
  [false, [4.2, 0]],
  [true, [0, 5.1]],
])(
  "takes off the part of a cycle that was paid back beside it (commission paid out: %s)",
  async (isPaidOut, expected) => {
    const at = (day: string) => vi.useFakeTimers({ toFake: ["Date"], now: new Date(`${day}T12:00:00-03:00`) });
    at("2027-03-10");
    const contract = {
      type: "CONTRACT_TYPE_PRE_PAID",
      recurrenceType: "MONTHLY",
      recurrenceIncrement: 1,
      startDate: startOf("2027-03-10"),
    } as const;
    const cycle = await enter("lia", [], { tipo: "TIPO_CONTRACT", contract, servicos: [work(310)] });
    await pay(cycle);
    expect(owed()).toEqual([9.3, 0]);
    if (isPaidOut) payOut("lia");
    at("2027-03-24");
    await post(`/pedidos/${cycle.id}/contract-status`, { status: "CONTRACT_STATUS_SUSPENDED", reason: "Viagem" });
    await post(`/pedidos/${cycle.id}/contract-balance`);
    expect(orders(ana).get(cycle.id!).contract?.acertado).toBe(170);
    expect(owed()).toEqual(expected);
  },
);

it("takes off the commissions of all months paid ahead that were paid back", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2027-03-10T12:00:00-03:00") });
  const contract = { recurrenceType: "MONTHLY", recurrenceIncrement: 1, startDate: startOf("2027-03-10") } as const;
  let cycle = await enter("lia", [], { tipo: "TIPO_CONTRACT", contract, servicos: [work(310)] });
  await pay(cycle);
  for (let ahead = 0; ahead < 2; ahead++) {
    cycle = (await post<{ pedido: PedidoJson }>(`/pedidos/${cycle.id}/clone`)).pedido;
    await pay(cycle);
  }
  expect(owed()).toEqual([27.9, 0]);
  await post(`/pedidos/${cycle.id}/contract-status`, { status: "CONTRACT_STATUS_CANCELED", reason: "Parou" });
  await post(`/pedidos/${cycle.id}/contract-balance`);
  expect(owed()).toEqual([9.3, 0]);
});

it("a report leaves the month of the sale as it was, and counts what came back on its own day", async () => {
  const at = (day: string) => vi.useFakeTimers({ toFake: ["Date"], now: new Date(`${day}T12:00:00-03:00`) });
  at("2027-01-20");
  const sale = await sell("lia", 150, 150);
  at("2027-02-03");
  await takeBack(sale);
  expect(owed()).toEqual([4.5, 0]);
  const rows = (await readSource(ana, "vendasVendedores", {
    conditions: [{ fieldName: "id", value: sale.id }],
  })) as PedidoJson[];
  expect(rows.map(({ createdAt, comissaoValor }) => [createdAt?.slice(0, 7), comissaoValor])).toEqual([
    ["2027-01", 9],
    ["2027-02", -4.5],
  ]);
});

/** The rows of a sale in the sellers' report of a month. */
async function reportOf(sale: PedidoJson, month: string): Promise<PedidoJson[]> {
  const conditions = [
    { fieldName: "id", value: sale.id },
    { fieldName: "createdAt", operator: "GTE" as const, value: `${month}-01T00:00:00-03:00` },
    { fieldName: "createdAt", operator: "LTE" as const, value: `${month}-28T23:59:59-03:00` },
  ];
  return (await readSource(ana, "vendasVendedores", { conditions })) as PedidoJson[];
}

it("a report has a sale that was entered in one month and paid in the next one where it was earned", async () => {
  const at = (day: string) => vi.useFakeTimers({ toFake: ["Date"], now: new Date(`${day}T12:00:00-03:00`) });
  at("2027-01-20");
  const sale = await enter("lia", goods(150));
  at("2027-02-03");
  await pay(sale);
  const earnedIn = async (month: string) => (await reportOf(sale, month)).map((row) => row.comissaoValor);
  expect([await earnedIn("2027-01"), await earnedIn("2027-02")]).toEqual([[], [4.5]]);
});

it.each([
  ["lowered", [9, 0], [-1.5, 0]],
  ["cancelled", [9, 0], [-9, 0]],
  ["another one's", [9, 0], [-9, 6]],
  ["given back in part", [9, 0], [-4.5, 0]],
])(
  "a report leaves the month whose commission was paid out as it was: the sale is %s later",
  async (what, january, february) => {
    const at = (day: string) => vi.useFakeTimers({ toFake: ["Date"], now: new Date(`${day}T12:00:00-03:00`) });
    at("2027-01-20");
    const sale = await sell("lia", 150, 150);
    const path = `/pedidos/${sale.id}`;
    payOut("lia");
    at("2027-02-03");
    if (what === "given back in part") await takeBack(sale);
    else await reopen(sale);
    if (what === "cancelled") await post(`${path}/cancel`, { reason: "Desistência do cliente" });
    if (what === "lowered") {
      const [known] = orders(ana).get(sale.id!).produtos!;
      const product = { ...known, valorUnitario: 100 };
      await shop.call(ana, "PUT", `${path}/produtos/${known!.id}`, { known, product });
      await pay(sale);
    }
    if (what === "another one's") {
      const pedido = { vendedor: { id: "bruna", nome: "bruna" } };
      await shop.call(ana, "PUT", path, { pedido, updateMask: { paths: ["vendedor"] } });
      await pay(sale);
    }
    const earnedIn = async (month: string) => {
      const rows = await reportOf(sale, month);
      return ["lia", "bruna"].map((id) =>
        sum(rows.filter(({ vendedor }) => vendedor?.id === id).map(({ comissaoValor }) => comissaoValor)),
      );
    };
    expect([await earnedIn("2027-01"), await earnedIn("2027-02")]).toEqual([january, february]);
  },
);

it("goods that are exchanged at the counter stay sold by whoever had sold them, and what is bought beside them by nobody", async () => {
  ana.records(PersonSchema).create({ name: "Rui" }, "rui");
  const pessoa = { id: "rui", nome: "Rui" };
  const { id: pedidoId = "", produtos = [] } = await enter("lia", goods(200), { pessoa });
  await pay({ id: pedidoId });
  const itens = [{ vendaItemId: produtos[0]!.id, quantidade: 1 }];
  const { devolucao } = await post<{ devolucao: { id: string } }>("/devolucao/gera-from-pedido", { pedidoId, itens });
  await post(`/devolucao/${devolucao.id}/finaliza`, { gerarCartaCredito: true });
  expect(owed()).toEqual([0, 0]);
  const [letter] = ana.records(CartaCreditoSchema).list();
  const method = ana.records(PaymentMethodSchema).list({ match: { tipoPagamento: "CARTA CREDITO" } })[0]!;
  const other = await enter("", goods(210, 500), { pessoa });
  const payments = [
    { formaPagamentoId: method.id, cartaCreditoId: letter!.codigo, valorPago: 200 },
    { formaPagamentoId: "cash", valorPago: 510 },
  ];
  await post(`/pedidos/${other.id}/payments`, { payments });
  expect(owed()).toEqual([6.3, 0]);
});

it("a return that is cancelled a month later leaves the day on which the seller gets his money", async () => {
  const first = await sell("bruna", 50);
  payOut("bruna");
  await (
    await takeBack(first)
  )();
  await takeBack(first);
  const sale = await sell("bruna", 300, 40);
  const days = () => open("bruna").map(({ vencimento }) => vencimento);
  const before = days();
  const undo = await takeBack(sale);
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 31 * 86_400_000 });
  await undo();
  expect(days()).toEqual(before);
});

it("gives everybody what he has earned, whatever happens in whatever order", async () => {
  const people = Object.keys(rates);
  const at = <T>(list: readonly T[], place: number): T => {
    if (!list.length) throw new Refusal(404, "NONE", "There is none yet.");
    return list[place % list.length]!;
  };
  const undoing: (() => unknown)[] = [];
  const sales = () => orders(ana).list({ orderBy: [{ fieldName: "numero" }] });
  const payables = () => titles(ana).list({ match: { tipo: "pag" }, orderBy: [{ fieldName: "numero" }] });
  const steps: ((place: number, other: number) => unknown)[] = [
    async (place, other) => {
      const [first, second] = goods(189.9 + place, 59.9);
      const colleague = at(people, other);
      const produtos = [first!, { ...second, vendedorId: colleague, vendedorNome: colleague }];
      await pay(
        await enter(at(people, place), produtos, { tipo: "os", servicos: [work(33.33 * (place + 1), colleague)] }),
      );
    },
    (place) => payOut(at(people, place)),
    (place) => payOut(at(people, place)),
    (place) => join(at(people, place)),
    (place) => post("/contas/cancelar", { id: at(payables(), place).id, motivo: "Cancelada por engano" }),
    async (place, other) => void undoing.push(await takeBack(at(sales(), place), other % 2)),
    (place) => at(undoing, place)(),
    (place) => reopen(at(sales(), place)),
    (place) => pay(at(sales(), place)),
    (place, other) => setRate(at(people, place), other),
    (place, other) => recalculate(at(sales(), place), { sobrescreverManuais: other % 2 > 0 }),
    (place) => post(`/pedidos/${at(sales(), place).id}/cancel`, { reason: "Desistência do cliente" }),
    (place, other) => {
      const sale = at(sales(), place);
      const known = sale.servicos![0]!;
      const service = { ...known, tecnicoId: at(people, other), tecnicoNome: at(people, other) };
      return shop.call(ana, "PUT", `/pedidos/${sale.id}/servicos/${known.id}`, { service, known });
    },
    (place, other) => {
      const title = at(
        payables().filter(({ pagamentos }) => pagamentos?.length),
        place,
      );
      cancelPayment(ana, title.id!, at(title.pagamentos!, other).id!, "Engano");
    },
  ];
  const step = fc.tuple(fc.nat(steps.length - 1), fc.nat(6), fc.nat(6));
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 8, maxLength: 25 }), async (walk) => {
      for (const { id } of titles(ana).list()) titles(ana).remove(id!);
      for (const { id } of orders(ana).list()) orders(ana).remove(id!);
      for (const [id, rate] of Object.entries(rates)) setRate(id, rate);
      undoing.length = 0;
      await steps[0]!(0, 1);
      for (const [kind, place, other] of walk) {
        try {
          await steps[kind]!(place, other);
        } catch (error) {
          if (!(error instanceof Refusal)) throw error;
        }
        expect(commissionFaults(ana)).toEqual([]);
      }
    }),
    { seed: 1, numRuns: 15 },
  );
});
