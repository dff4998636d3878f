/*
 * Drives the fuel-station features through their requests: an agent reports fill-ups and tank
 * readings, tills turn them into sales, fleets buy on account, and the fuel book closes its days.
 * The helpers follow that path: pump() reports, reserve() and add() bring a fill-up into a sale,
 * pay() closes it, and stateOf() tells what became of it. All tests share one company made in
 * beforeAll, so records pile up. Tests keep apart by nozzle numbers, dates or a shifted clock of
 * their own, and some rely on what earlier ones left.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import type { AbastecimentoJson, ResumoPorBicoResponseJson } from "#schema/abastecimento/abastecimento_pb.js";
import { AgenteSchema } from "#schema/pista/pista_pb.js";
import { BicoSchema } from "#schema/bico/bico_pb.js";
import { ComandoSchema, type ComandoJson } from "#schema/comando/comando_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ConvenioSchema, type ExtratoResponseJson } from "#schema/convenio/convenio_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { ReportResponseJson } from "#schema/financial/financial_pb.js";
import { LmcSchema, type LmcJson } from "#schema/lmc/lmc_pb.js";
import { MedicaoSchema } from "#schema/medicao/medicao_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import type { BicoJson } from "#schema/bico/bico_pb.js";
import type { BombaJson } from "#schema/bomba/bomba_pb.js";
import type { TanqueJson } from "#schema/tanque/tanque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { VeiculoSchema } from "#schema/veiculo/veiculo_pb.js";
import { VendaCartaoSchema, type WebhooksResponseJson } from "#schema/vendacartao/venda_cartao_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import { memberOf } from "../../core/access/companies.ts";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { changeOrder } from "../orders/shared/orders.ts";
import { receivePayments } from "../orders/shared/receiving.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { tellUnsoldFuel } from "./unsold.rules.ts";

/**
 * Set once in beforeAll: ana is the company's admin, rosa a second admin at another till, and
 * agent the paired program that reports for the pumps.
 */
let station: TestCompanies;
let ana: Context;
let rosa: Context;
let agent: Context;
let diesel = "";
let gasoline = "";
let cash = "";
/**
 * Gives each report of pump() an origemId of its own: f1, f2 and so on. One test reads it ahead to
 * use the next number before pump() does.
 */
let fillUpNumber = 0;

const post = <T = Record<string, never>>(who: Context, path: string, body: object = {}) =>
  station.call<T>(who, "POST", path, body);

beforeAll(async () => {
  station = await makeWholeCompanies([{ id: "posto", name: "Posto" }]);
  ana = station.as("posto.admin");
  station.system.users.create(
    {
      name: "Rosa",
      email: "rosa@x.example",
      username: "rosa",
      defaultOrgId: "posto",
      orgs: { posto: memberOf("posto", "admin") },
    },
    "rosa",
  );
  rosa = station.as("rosa", "posto");
  // As strict as a company can be: none of it may stop what is in the car.
  ana
    .records(ConfigSchema)
    .create({ nome: "Posto", vendas: { bloquearEstoqueNegativo: true, agruparItensIguais: true } }, "posto");
  // Creates a fuel priced per litre and gives its id. No stock is booked, so a test that needs
  // some has to move it in.
  const fuel = (nome: string, codigoAnp: string, valorUnitario: number) =>
    ana.records(ProdutoSchema).create({ nome, codigoAnp, valorUnitario, un: "LT", situacao: "ATIVO" }).id!;
  diesel = fuel("Diesel S10", "820101034", 5.799);
  gasoline = fuel("Gasolina comum", "320102001", 6.1);
  cash = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", naoMovimentaCaixa: true }).id!;
  // Nozzle 1 gives diesel and nozzle 2 gasoline, both on pump 1 and each at the tank of its own
  // number. Many tests below count on that.
  for (const [numero, produtoId] of [
    [1, diesel],
    [2, gasoline],
  ] as const)
    await post(ana, "/bicos/create", { bico: { numero, numBomba: "1", numTanque: String(numero), produtoId } });
  // Pairing has two halves: the admin's request gives a code, and handing it in gives a token. The
  // agent's Context is built from that token alone. A code is good for one use, so the second try
  // is refused.
  const { codigo } = await post<{ codigo: string }>(ana, "/posto/pista/pareamento/inicia");
  const { token } = await post<{ token: string }>(station.system, "/posto/pista/pareamento/conclui", { codigo });
  agent = new Context(station.store, { token });
  expect(await outcome(post(station.system, "/posto/pista/pareamento/conclui", { codigo }))).toContain("não vale mais");
});
afterAll(() => station.close());
// Many tests put the clock forward. Real time is back before each test, but records that were
// stored at a shifted time stay.
beforeEach(() => void vi.useRealTimers());

/** Pumps out fuel, and answers the fill-up as it was stored. */
async function pump(
  numBico: number,
  volume: number,
  precoUnitario: number,
  valorTotal: number,
  more: AbastecimentoJson = {},
): Promise<AbastecimentoJson> {
  const origemId = `f${++fillUpNumber}`;
  // more is spread last, so a test can override whatever stands before it, such as the time of the
  // fill-up.
  const answer = await post<{ aceitos: string[] }>(agent, "/posto/abastecimentos/recebe", {
    marca: "X",
    abastecimentos: [
      { origemId, numBico, volume, precoUnitario, valorTotal, dataHora: new Date().toISOString(), ...more },
    ],
  });
  expect(answer.aceitos).toEqual([origemId]);
  // The agent's answer holds just the accepted numbers. The fill-up is read back as the admin sees
  // it, with what the gateway has added, such as its id and product.
  const { abastecimentoList } = await post<{ abastecimentoList: AbastecimentoJson[] }>(
    ana,
    "/posto/abastecimentos/list",
    { filter: { conditions: [{ fieldName: "origemId", value: origemId }] } },
  );
  return abastecimentoList[0]!;
}
/**
 * Claims a fill-up for the caller's till. It isn't required: add() also takes a fill-up that
 * nobody has reserved.
 */
const reserve = async (who: Context, { id }: AbastecimentoJson) =>
  (await post<{ abastecimento: AbastecimentoJson }>(who, `/posto/abastecimentos/${id}/reserva`, { frentistaId: "" }))
    .abastecimento;
const sale = async (who: Context, more: PedidoJson = {}) =>
  (await post<{ pedido: PedidoJson }>(who, "/pedidos", { pedido: { tipo: "ped", ...more } })).pedido;
/**
 * Quantity 1 and price 0 are not what gets sold: the gateway takes litres and amount from the
 * fill-up named in postoAbastecimentoIds. The line's id is built from the fill-up's, which the
 * test of returns uses to name the line.
 */
const add = async (who: Context, order: PedidoJson, fillUp: AbastecimentoJson) =>
  (
    await post<{ pedido: PedidoJson }>(who, `/pedidos/${order.id}/produtos`, {
      product: {
        id: `l-${fillUp.id}`,
        produtoId: fillUp.produtoId,
        quantidade: 1,
        valorUnitario: 0,
        postoAbastecimentoIds: [fillUp.id],
      },
    })
  ).pedido;
/**
 * Sends one payment, whose id follows from the order. Paying an order a second time therefore
 * needs another payment id, as the fleet test does.
 */
const pay = async (who: Context, order: PedidoJson, valor: unknown, method = cash, tipoPagamento = "DINHEIRO") =>
  post<{ pedido: PedidoJson }>(who, `/pedidos/${order.id}/payments`, {
    payments: [{ id: `p-${order.id}`, formaPagamentoId: method, tipoPagamento, valorPago: valor }],
  });
/**
 * Read as the admin, whichever till has handled the fill-up.
 */
const stateOf = async ({ id }: AbastecimentoJson) =>
  (await station.call<{ abastecimento: AbastecimentoJson }>(ana, "GET", `/posto/abastecimentos/${id}`)).abastecimento
    .situacao;

it("two fill-ups become one sale for what the pumps showed, and the shift knows each litre", async () => {
  const from = new Date(Date.now() - 60_000).toISOString();
  // 20.003 × 5.899 is 117.998, which rounds to the 118.00 that the pump shows, so this line needs
  // no correction.
  const first = await pump(1, 20.003, 5.899, 118, { encerranteInicial: 1000, encerranteFinal: 1020.003 });
  // 35.412 × 6.199 is 219.519 and would round to 219.52, but the pump shows 219.51. The sale has
  // to follow the pump, so the line gets a discount of 0.01 and the total is 118.00 + 219.51 =
  // 337.51.
  const second = await pump(2, 35.412, 6.199, 219.51, { encerranteInicial: 500, encerranteFinal: 535.412 });
  let order = await sale(ana);
  for (const fillUp of [first, second]) order = await add(ana, order, await reserve(ana, fillUp));
  expect(order).toMatchObject({
    valorTotal: 337.51,
    produtos: [
      { quantidade: 20.003, valorUnitario: 5.899, valorTotal: 118 },
      { descontoValor: 0.01, valorTotal: 219.51, postoNumBico: "2", postoEncerranteFinal: 535.412 },
    ],
  });
  // In a sale that is still open the fuel counts as being sold; payment makes it sold.
  expect(await stateOf(first)).toBe("SITUACAO_EM_VENDA");
  await pay(ana, order, 337.51);
  expect([await stateOf(first), await stateOf(second)]).toEqual(["SITUACAO_VENDIDO", "SITUACAO_VENDIDO"]);
  const { bicos = [], avisos } = await post<ResumoPorBicoResponseJson>(ana, "/posto/abastecimentos/resumo-por-bico", {
    dataHoraInicial: from,
    dataHoraFinal: new Date(Date.now() + 1000).toISOString(),
  });
  // 20.003 + 35.412 = 55.415 litres, compared to three decimals because the sum is a float. A
  // diferenca of 0 means that the meter readings account for the litres of each nozzle.
  expect(bicos.reduce((sum, { litrosVendidos }) => sum + Number(litrosVendidos), 0)).toBeCloseTo(55.415, 3);
  expect([bicos.map(({ diferenca }) => diferenca), avisos]).toEqual([[0, 0], []]);
});

it("of two cashiers one gets the fill-up, and it waits again when no sale has taken it", async () => {
  const fillUp = await pump(1, 10, 5.899, 58.99, { encerranteInicial: 1020.003, encerranteFinal: 1030.003 });
  // Reserving twice at the same till is no conflict, whereas the other till is refused and told
  // who has it.
  await reserve(ana, fillUp);
  await reserve(ana, fillUp);
  expect(await outcome(reserve(rosa, fillUp))).toContain("em venda com posto.admin");
  // After 121 seconds the first reservation no longer holds, and the second till gets the fill-up.
  // Just Date is faked, so real timers go on running.
  vi.useFakeTimers({ now: Date.now() + 121_000, toFake: ["Date"] });
  await reserve(rosa, fillUp);
  const order = await add(rosa, await sale(rosa), fillUp);
  // The first one is slow, and comes too late.
  expect(await outcome(add(ana, await sale(ana), fillUp))).toContain(`já está na venda nº ${order.numero}`);
  // Taking the line out of the sale sets the fill-up free, and the first till can sell it after
  // all.
  await station.call(rosa, "DELETE", `/pedidos/${order.id}/produtos/${order.produtos![0]!.id}`);
  expect(await stateOf(fillUp)).toBe("SITUACAO_PENDENTE");
  const again = await add(ana, await sale(ana), fillUp);
  // The same fill-up under another line id: the check has to go by the fill-up, or one sale would
  // charge the litres twice.
  const twice = {
    id: "de-novo",
    produtoId: fillUp.produtoId,
    quantidade: 1,
    valorUnitario: 0,
    postoAbastecimentoIds: [fillUp.id],
  };
  expect(await outcome(post(ana, `/pedidos/${again.id}/produtos`, { product: twice }))).toContain(
    "já está nesta venda",
  );
  // Cancelling the whole sale frees the fill-up just as removing its line does.
  await post(ana, `/pedidos/${again.id}/cancel`, { reason: "Engano no lançamento" });
  expect(await stateOf(fillUp)).toBe("SITUACAO_PENDENTE");
  // Reserved by a till that was closed since.
  await reserve(rosa, fillUp);
  // A day later the forgotten reservation doesn't stop the admin from marking the fuel as a test.
  // From then on it can't be reserved for a sale.
  vi.setSystemTime(Date.now() + 86_400_000);
  await post(ana, `/posto/abastecimentos/${fillUp.id}/afericao`);
  expect(await outcome(reserve(ana, fillUp))).toContain("aferição");
});

it("fuel of a merged sale goes back to its own sale when the merged one ends", async () => {
  const pessoa = { nome: "Rita" };
  // Leaves the sale open and gives its id with the fill-up. Both sales are for the same customer
  // and are merged unpaid.
  const sell = async (litres: number) => {
    const fillUp = await pump(1, litres, 5.8, litres * 5.8);
    const { id } = await add(ana, await sale(ana, { pessoa }), await reserve(ana, fillUp));
    return { id, fillUp };
  };
  const parts = [await sell(10), await sell(20)];
  const merge = async () =>
    (await post<{ pedido: PedidoJson }>(ana, "/pedidos/mescla", { tipo: "ped", ids: parts.map(({ id }) => id) }))
      .pedido;
  // Asks each fill-up for the sale that it belongs to now, in the order of parts, so that the
  // result can be compared with the list of sales.
  const sales = () =>
    Promise.all(
      parts.map(async ({ fillUp: { id } }) => {
        const path = `/posto/abastecimentos/${id}`;
        return (await station.call<{ abastecimento: AbastecimentoJson }>(ana, "GET", path)).abastecimento.pedidoId;
      }),
    );
  const own = parts.map(({ id }) => id);
  // Merging moves both fill-ups to the new sale. When that is cancelled, each has to return to the
  // sale it came from, not to the waiting ones.
  const cancelled = await merge();
  expect(await sales()).toEqual([cancelled.id, cancelled.id]);
  await post(ana, `/pedidos/${cancelled.id}/cancel`, { reason: "Engano" });
  expect(await sales()).toEqual(own);
  // Deleting the merged sale has to do the same as cancelling it. This also shows that the two
  // sales can be merged a second time.
  await station.call(ana, "DELETE", `/pedidos/${(await merge()).id}`);
  expect(await sales()).toEqual(own);
});

it("fuel that is returned waits for the sale to whom it belongs, and its return stands once it is sold again", async () => {
  const fillUp = await pump(2, 10, 6.1, 61);
  const wrong = await add(ana, await sale(ana), fillUp);
  await pay(ana, wrong, 61);
  // Returns all 10 litres of the first sale with the money, and gives back a function that cancels
  // this return. The line id is the one that add() has made.
  const giveBack = async () => {
    const itens = [{ vendaItemId: `l-${fillUp.id}`, quantidade: 10 }];
    const { devolucao } = await post<{ devolucao: DevolucaoJson }>(ana, "/devolucao/gera-from-pedido", {
      pedidoId: wrong.id,
      itens,
    });
    await post(ana, `/devolucao/${devolucao.id}/finaliza`, { devolverDinheiro: true });
    return () => post(ana, `/devolucao/${devolucao.id}/cancela`, { motivo: "Engano" });
  };
  // While the return stands, the fill-up waits for a sale. Cancelling the return makes it sold
  // again by the sale that had it.
  const takeBack = await giveBack();
  expect(await stateOf(fillUp)).toBe("SITUACAO_PENDENTE");
  await takeBack();
  expect(await stateOf(fillUp)).toBe("SITUACAO_VENDIDO");
  // This time the fuel is paid in another sale before the return is cancelled. Cancelling now has
  // to fail, or the same 10 litres would stand in two paid sales.
  const late = await giveBack();
  const right = await add(ana, await sale(ana), fillUp);
  await pay(ana, right, 61);
  expect([await stateOf(fillUp), await outcome(late())]).toEqual([
    "SITUACAO_VENDIDO",
    expect.stringMatching(`já foi vendido na venda nº ${right.numero}`),
  ]);
});

it("what was sold by hand takes its fill-up when the pump reports it, once", async () => {
  moveStock(ana, { origem: "AJUSTE", origemId: "entrega" }, [{ lineId: "1", produtoId: diesel, quantidade: 5000 }]);
  const order = await sale(ana);
  // The line names no fill-up, just the nozzle. Nozzle, fuel and litres are what the report can be
  // matched by later.
  const line = { id: "direta", produtoId: diesel, quantidade: 8, valorUnitario: 5.799, postoNumBico: "1" };
  const { pedido } = await post<{ pedido: PedidoJson }>(ana, `/pedidos/${order.id}/produtos`, { product: line });
  // The price sent is the product's own, so the line isn't marked as priced by hand.
  expect(pedido.produtos![0]!.precoManual).toBeFalsy();
  // Two equal reports for one line of 8 litres: the first takes the line, and the second is
  // another car's fuel and waits. 8 × 5.799 is 46.392, hence 46.39.
  const [mine, next] = [await pump(1, 8, 5.799, 46.39), await pump(1, 8, 5.799, 46.39)];
  expect([await stateOf(mine), await stateOf(next)]).toEqual(["SITUACAO_EM_VENDA", "SITUACAO_PENDENTE"]);

  // A sale that is closed stays as it was paid, and the shift has what it brought.
  const until = new Date(Date.now() + 3_600_000).toISOString();
  // The value sold at the first nozzle listed, in cents. Earlier tests have sold there too, so the
  // test compares it before and after.
  const value = async () => {
    const { bicos = [] } = await post<ResumoPorBicoResponseJson>(ana, "/posto/abastecimentos/resumo-por-bico", {
      dataHoraInicial: new Date(Date.now() - 3_600_000).toISOString(),
      dataHoraFinal: until,
    });
    return toCents(bicos[0]!.valorVendido);
  };
  const before = await value();
  const closed = await sale(ana);
  const { pedido: paid } = await post<{ pedido: PedidoJson }>(ana, `/pedidos/${closed.id}/produtos`, {
    product: { ...line, id: "direta2", quantidade: 12 },
  });
  await pay(ana, paid, paid.valorTotal);
  // The report comes after payment and at a higher price: 12 × 5.899 is 70.79, while the customer
  // paid 12 × 5.799 = 69.59. The sale stays at 69.59, and the shift's value grows by that and not
  // by the pump's figure.
  const late = await pump(1, 12, 5.899, 70.79);
  expect([
    await stateOf(late),
    toCents(ana.records(PedidoSchema).get(closed.id!).valorTotal),
    (await value()) - before,
  ]).toEqual(["SITUACAO_VENDIDO", 69_59, 69_59]);
});

it("fuel sold by hand at its nozzle is in the car, whatever the stock says", async () => {
  // Enters 900 litres by hand and, if that is accepted, raises the line to 950, so that the stock
  // check is tried on adding and on changing. The answer is the outcome of the last step reached.
  const enter = async (produtoId: string, postoNumBico: string) => {
    const order = await sale(ana);
    const product = { id: `h-${order.id}`, produtoId, quantidade: 900, valorUnitario: 6.1, postoNumBico };
    const path = `/pedidos/${order.id}/produtos`;
    const added = await outcome(post(ana, path, { product }));
    return added === "done"
      ? outcome(station.call(ana, "PUT", `${path}/${product.id}`, { product: { ...product, quantidade: 950 } }))
      : added;
  };
  // beforeAll has forbidden negative stock, and no gasoline was ever booked in. Nozzle 2 gives
  // gasoline, so the fuel has already left and the sale goes through.
  expect(await enter(gasoline, "2")).toBe("done");
  // Neither another nozzle nor none opens the way for goods that are not there.
  expect(await enter(gasoline, "1")).toContain("Estoque insuficiente");
  expect(await enter(gasoline, "")).toContain("Estoque insuficiente");
});

it("a batch is taken one by one, twice if need be; an unknown nozzle sells nothing until it is registered", async () => {
  const sent = { numBico: 7, volume: 5, precoUnitario: 6, valorTotal: 30, dataHora: new Date().toISOString() };
  // Just the first entry is good. The others have no litres, a time without "T" and zone, litres
  // written as text with a comma, and an origemId of 121 characters. A bad entry must not hold up
  // the good one beside it.
  const batch = {
    abastecimentos: [
      { ...sent, origemId: "a" },
      { ...sent, origemId: "b", volume: 0 },
      { ...sent, origemId: "c", dataHora: "2026-12-25 09:25:39" },
      { ...sent, origemId: "d", volume: "10,5" },
      { ...sent, origemId: "x".repeat(121) },
    ],
  };
  // Sent twice, as when an answer was lost on the way. The second time the good entry is accepted
  // again, so that the agent can drop it, but it is stored once.
  const answers = [
    await post(agent, "/posto/abastecimentos/recebe", batch),
    await post(agent, "/posto/abastecimentos/recebe", batch),
  ];
  for (const answer of answers)
    expect(answer).toMatchObject({
      aceitos: ["a"],
      recusas: [{ origemId: "b" }, { origemId: "c" }, { origemId: "d" }, {}],
    });
  const { abastecimentoList } = await post<{ abastecimentoList: AbastecimentoJson[] }>(
    ana,
    "/posto/abastecimentos/list",
    { filter: { conditions: [{ fieldName: "numBico", value: "7" }] } },
  );
  expect(abastecimentoList).toHaveLength(1);
  // The report of the unknown nozzle is kept, though it can't be sold. Registering nozzle 7 gives
  // the waiting fill-up its product, and the same reservation works.
  expect(await outcome(reserve(ana, abastecimentoList[0]!))).toContain("não está cadastrado");
  await post(ana, "/bicos/create", { bico: { numero: 7, numBomba: "2", numTanque: "1", produtoId: diesel } });
  expect(await reserve(ana, abastecimentoList[0]!)).toMatchObject({ produtoNome: "Diesel S10" });
  // The same batch without the token of a paired agent is refused as a whole.
  expect(await outcome(post(station.system, "/posto/abastecimentos/recebe", batch))).toContain("não está pareado");
});

it("a nozzle that gets another fuel gets its price", async () => {
  const { bico } = await post<{ bico: BicoJson }>(ana, "/bicos/create", {
    bico: { numero: 21, numBomba: "8", numTanque: "2", produtoId: gasoline },
  });
  // The body still carries the gasoline price in precoAvista, along with the new product. The
  // gateway has to put the diesel price in its place, or the nozzle would sell diesel at 6.10.
  const { bico: moved } = await station.call<{ bico: BicoJson }>(ana, "PUT", "/bicos/update", {
    id: bico.id,
    bico: { ...bico, numTanque: "1", produtoId: diesel },
  });
  const { valorUnitario } = ana.records(ProdutoSchema).get(diesel);
  expect([bico.precoAvista === valorUnitario, moved.precoAvista]).toEqual([false, valorUnitario]);
  // Removed, because the next test counts the nozzles with diesel, which are then 1 and 7.
  await station.call(ana, "DELETE", `/bicos/${bico.id}`);
});

it("a price waits for the agent, and a pump command does not", async () => {
  const send = () =>
    post<{ comando: ComandoJson }>(ana, "/posto/comandos/envia", { tipo: "TIPO_LIBERA", numeroBico: 1 });
  // The agent hasn't reported the state of the pumps yet, so a command that needs it at once is
  // refused. A price change is accepted and kept for later.
  expect(await outcome(send())).toContain("não responde");
  // Makes one command for each nozzle with diesel, 1 and 7, to be handed out in a minute.
  const { comandos: first } = await post<{ comandos: ComandoJson[] }>(ana, "/posto/comandos/troca-preco", {
    produtoId: diesel,
    precoAvista: 5.949,
    aplicarEm: new Date(Date.now() + 60_000).toISOString(),
  });
  // A second change for the same fuel before the first is due. Just this one comes out below: two
  // commands at 5.999 and none at 5.949.
  await post(ana, "/posto/comandos/troca-preco", {
    produtoId: diesel,
    precoAvista: 5.999,
    aplicarEm: new Date(Date.now() + 120_000).toISOString(),
  });
  const fetch = async () => (await post<{ comandos: ComandoJson[] }>(agent, "/posto/comandos/pendentes")).comandos;
  expect([first.length, await fetch()]).toEqual([2, []]);
  // Ten minutes on, the prices are due. The agent then reports its state and that it takes
  // commands, which makes it possible to release a pump.
  vi.useFakeTimers({ now: Date.now() + 600_000, toFake: ["Date"] });
  await post(agent, "/posto/pista/estado", { aceitaComandos: true, bicos: [{ numero: 1, preco: 5.899 }] });
  const { comando } = await send();
  // 31 seconds are too long for a release: nobody may be standing at the pump any more, so it is
  // not handed out and ends as expired. The price commands, which have waited for minutes, still
  // are.
  vi.setSystemTime(Date.now() + 31_000);
  const due = await fetch();
  expect(due.map(({ tipo, precoAvista }) => [tipo, precoAvista])).toEqual([
    ["TIPO_PRECO", 5.999],
    ["TIPO_PRECO", 5.999],
  ]);
  const known = await post<{ comandoList: ComandoJson[] }>(ana, "/posto/comandos/list", {
    filter: { ids: [comando.id] },
  });
  expect(known.comandoList[0]).toMatchObject({ situacao: "SITUACAO_EXPIRADO" });
  const [good, bad] = due;
  // After a restart the agent asks for its open commands.
  const { comandos: again } = await post<{ comandos: ComandoJson[] }>(agent, "/posto/comandos/repassa");
  // Commands that were handed out but not answered are given again, both of them. The ids are
  // sorted, as the order doesn't matter here.
  expect(again.map(({ id }) => id).toSorted()).toEqual(due.map(({ id }) => id).toSorted());
  // One nozzle takes the price and the other reports a fault. Both are answers, so nothing stays
  // open for the agent.
  await post(agent, "/posto/comandos/resultado", { id: good!.id, executado: true });
  await post(agent, "/posto/comandos/resultado", { id: bad!.id, executado: false, erro: "Bomba ocupada" });
  expect(await post(agent, "/posto/comandos/repassa")).toEqual({ comandos: [] });
  // A release made at the pump itself is recorded afterwards. Sent twice with the same id, it has
  // to be stored once, and the fuel is filled in from the nozzle. The admin's own session may not
  // record one.
  const byHand = { id: "65f000000000000000000001", tipo: "TIPO_LIBERA", numeroBico: 1 };
  for (let time = 0; time < 2; time++) await post(agent, "/posto/comandos/registra", { comando: byHand });
  expect(ana.records(ComandoSchema).list({ match: { tipo: "TIPO_LIBERA", situacao: "SITUACAO_EXECUTADO" } })).toEqual([
    expect.objectContaining({ id: byHand.id, produtoId: diesel }),
  ]);
  expect(await outcome(post(ana, "/posto/comandos/registra", { comando: byHand }))).not.toBe("done");
  // A credit price of 0 is none: an older one would stay behind the new cash price.
  expect(ana.records(ProdutoSchema).get(diesel)).toMatchObject({ valorUnitario: 5.999, precoVendaAprazo: 0 });
  const prices = ana
    .records(BicoSchema)
    .list()
    .map(({ numero, precoAvista }) => [numero, precoAvista]);
  // The nozzle that reported success has 5.999, and the one with the fault stays at 5.799, which
  // is what its pump still charges.
  expect(Object.fromEntries(prices)).toMatchObject({ [good!.numeroBico!]: 5.999, [bad!.numeroBico!]: 5.799 });
  expect(ana.records(AgenteSchema).list()).toHaveLength(1);
});

it("a price belongs to its fuel, days later and when an answer comes late", async () => {
  // The two prices, 4 and 7, tell below which fuel a nozzle has.
  const [ethanol, biodiesel] = [4, 7].map(
    (valorUnitario) =>
      ana
        .records(ProdutoSchema)
        .create({ nome: `F${valorUnitario}`, codigoAnp: "810101001", valorUnitario, un: "LT", situacao: "ATIVO" }).id!,
  );
  const place = async (numero: number, produtoId?: string) =>
    (
      await post<{ bico: BicoJson }>(ana, "/bicos/create", {
        bico: { numero, numBomba: "5", numTanque: "5", produtoId },
      })
    ).bico;
  // Both nozzles are created, but just the first is named, as it changes its fuel later.
  const [moved] = [await place(51, ethanol), await place(52, ethanol)];
  const change = async (precoAvista: number, aplicarEm?: string) =>
    post(ana, "/posto/comandos/troca-preco", { produtoId: ethanol, precoAvista, ...(aplicarEm && { aplicarEm }) });
  const fetch = async () => (await post<{ comandos: ComandoJson[] }>(agent, "/posto/comandos/pendentes")).comandos;
  const tell = async (list: ComandoJson[]) => {
    for (const { id } of list) await post(agent, "/posto/comandos/resultado", { id, executado: true });
  };
  const prices = () =>
    [51, 52, 53].map((numero) => ana.records(BicoSchema).first({ match: { numero } })?.precoAvista).join();
  // Planned while nozzles 51 and 52 have ethanol. Before it is due, 51 turns to the other fuel and
  // 53 is added with ethanol.
  await change(4.5, new Date(Date.now() + 3_600_000).toISOString());
  await station.call(ana, "PUT", "/bicos/update", { id: moved.id, bico: { ...moved, produtoId: biodiesel } });
  await place(53, ethanol);
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ["Date"] });
  await tell(await fetch());
  // The price goes to the nozzles that have the fuel when it falls due: 51 keeps the 7 of its new
  // fuel, while 52 and 53 get 4.5.
  expect(prices()).toBe("7,4.5,4.5");
  await change(4.6);
  // Fetched, but not yet answered. The clock then moves on by a second, so the change to 4.7 is
  // clearly the later one.
  const older = await fetch();
  vi.setSystemTime(Date.now() + 1000);
  await change(4.7);
  await tell(await fetch());
  // The answers for 4.6 arrive after those for 4.7. They must set neither the nozzles nor the
  // product back to the older price.
  await tell(older);
  expect([prices(), ana.records(ProdutoSchema).get(ethanol!).valorUnitario]).toEqual(["7,4.7,4.7", 4.7]);
  // Takes the three nozzles away again, so that they don't show up in later tests.
  for (const { id, numero } of ana.records(BicoSchema).list()) if (numero! > 50) ana.records(BicoSchema).remove(id!);
});

it("two tills can't both take what is left of a limit, and a km is that of the last sale that stands", async () => {
  const customer = ana.records(PersonSchema).create({ name: "Vale Cargas" });
  const method = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Convênio", tipoPagamento: "CREDIARIO", lancarContasReceber: true, naoMovimentaCaixa: true });
  // At most 100 litres a day, and the km has to be given. The km checks below and the count of
  // litres both go by this agreement.
  ana.records(ConvenioSchema).create({
    pessoaId: customer.id,
    pessoaNome: customer.name,
    ativo: true,
    formaPagamentoId: method.id,
    limiteLitrosDia: 100,
    exigeKm: true,
  });
  const { veiculo } = await post<{ veiculo: { id: string } }>(ana, "/posto/veiculos/create", {
    veiculo: { placa: "ABC1D23", pessoaId: customer.id },
  });
  // Opens a sale for the fleet's vehicle and puts fuel at 5.00 a litre into it, without closing
  // it. The limits are checked when close() pays it on account.
  const fleetSale = async (who: Context, litres: number, postoKm: number) => {
    const order = await sale(who, {
      pessoa: { id: customer.id, nome: customer.name },
      postoVeiculoId: veiculo.id,
      postoPlaca: "ABC1D23",
      postoKm,
    });
    const fillUp = await pump(1, litres, 5, litres * 5);
    return add(who, order, fillUp);
  };
  const close = (who: Context, order: PedidoJson) => outcome(pay(who, order, order.valorTotal, method.id, "CREDIARIO"));
  // Uses up 70 of the 100 litres for the day.
  const first = await fleetSale(ana, 70, 1000);
  expect(await close(ana, first)).toBe("done");
  // 70 + 30 makes exactly 100, so either sale fits alone and both together would make 130. Paid at
  // the same moment, one has to fail. Sorting puts the error first, since capitals come before
  // small letters.
  const [one, other] = [await fleetSale(ana, 30, 1500), await fleetSale(rosa, 30, 1500)];
  expect(
    (await Promise.all([close(ana, one), close(rosa, other)])).map((result) => result.slice(0, 40)).sort(),
  ).toEqual([expect.stringContaining("INVALID_ARGUMENT"), "done"]);
  // 1400 is less than the 1500 km of the sale that went through, so it is refused.
  expect(await close(ana, await fleetSale(ana, 1, 1400))).toContain("menor que o último km do veículo (1500)");
  // Paid the wrong way, it is paid anew on the next day, when the vehicle has been here again.
  const { id, pagamentos = [], valorTotal } = ana.records(PedidoSchema).get(first.id!);
  // The next day has 60 litres and 1600 km before the first sale is paid anew. That sale has 70
  // litres and 1000 km, so it would fail both checks if it were measured against today. It has to
  // be judged by its own day.
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ["Date"] });
  expect(await close(ana, await fleetSale(ana, 60, 1600))).toBe("done");
  await post(ana, `/pedidos/${id}/payments/${pagamentos[0]!.id}/cancel`, { reason: "Forma de pagamento errada" });
  const payments = [{ id: "outra", formaPagamentoId: method.id, tipoPagamento: "CREDIARIO", valorPago: valorTotal }];
  expect(await outcome(post(ana, `/pedidos/${id}/payments`, { payments }))).toBe("done");
  // 800.00 wait for the next invoice.
  const agreements = ana.records(ConvenioSchema);
  const agreement = agreements.first({ match: { pessoaId: customer.id } })!;
  // The limit in litres is switched off with 0, and 900.00 for an invoice takes its place.
  agreements.update(agreement.id!, { ...agreement, limiteLitrosDia: 0, limiteValorFatura: 900 });
  // Whom the customer has taken off the list drives no more.
  const vehicles = ana.records(VeiculoSchema);
  const known = vehicles.get(veiculo.id);
  vehicles.update(known.id!, { ...known, motoristas: [{ nome: "João Souza" }] });
  // Writes the driver straight into the stored order and asks whether the vehicle may fill up,
  // without paying. The 0.001 litre keeps the amount next to nothing.
  const driven = async (postoMotoristaNome: string) => {
    const order = await fleetSale(ana, 0.001, 1600);
    ana.records(PedidoSchema).update(order.id!, { ...order, postoMotoristaNome });
    return outcome(station.call(ana, "POST", "/posto/veiculos/autoriza", { pedidoId: order.id }));
  };
  expect(await driven("Pedro")).toContain(
    "Pedro não está entre os motoristas do veículo ABC1D23. Pode abastecer: João",
  );
  // Accents, capitals and extra spaces in the typed name make no difference, so this driver is
  // found on the list.
  expect(await driven(" joao  souza ")).not.toContain("motorista");
  vehicles.update(known.id!, known);
  // 900.00 less the 800.00 already open leaves 100.00. 21 litres at 5.00 are 105.00 and too much;
  // 20 litres are exactly 100.00 and pass.
  expect(await close(ana, await fleetSale(ana, 21, 1600))).toMatch(/restam R\$\s100,00, e esta venda tem R\$\s105,00/);
  expect(await close(ana, await fleetSale(ana, 20, 1600))).toBe("done");
  // Without its vehicle the sale would go to the customer's account unseen.
  const nobody = await sale(ana, { pessoa: { id: customer.id, nome: customer.name } });
  const unnamed = await add(ana, nobody, await pump(1, 1, 5, 5));
  expect(await close(ana, unnamed)).toContain("Informe o km");
  // Nor does a cashier get around its limits, and the invoice, by other credit.
  const owing = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Fiado", tipoPagamento: "CREDIARIO", disponivelVenda: true });
  // Tries to pay the same order with another credit method, which doesn't belong to the agreement.
  const loose = (who: Context) => outcome(pay(who, unnamed, unnamed.valorTotal, owing.id, "CREDIARIO"));
  const orgs = { posto: memberOf("posto", "cashier") };
  station.system.users.create(
    { name: "Jair", email: "j@x.example", username: "jair", defaultOrgId: "posto", orgs },
    "jair",
  );
  expect(await loose(station.as("jair", "posto"))).toContain("Vale Cargas abastece a prazo pelo convênio");
  // His own boleto, which the bank has received, pays it all the same.
  const bank = new Context(station.store, { orgId: "posto" });
  const slip = ana.records(PaymentMethodSchema).create({ nome: "Boleto", tipoPagamento: "BOLETO" });
  const { id: filled = "", valorTotal: valorPago } = await fleetSale(ana, 1, 1600);
  const paid = { formaPagamentoId: slip.id, tipoPagamento: "BOLETO", valorPago };
  const take = (order: PedidoJson) => receivePayments(bank, order, [paid]);
  // The payment comes in through receivePayments and not from a till, with no right asked for. The
  // agreement doesn't hold it up, and the order is closed.
  expect(changeOrder(bank, filled, take, { right: null }).situacao).toBe("FECHADO");
  // Nobody can pay by an agreement that was switched off.
  const { exigeKm: _, ...lax } = agreement;
  // exigeKm is left out as well, so that the refusal comes from the inactive agreement and not
  // from the missing km.
  agreements.update(agreement.id!, { ...lax, ativo: false });
  expect(await close(ana, unnamed)).toContain("O convênio de Vale Cargas está inativo");
});

it("a repair goes on a fleet's account, though the till asks it for km and driver", async () => {
  const customer = ana.records(PersonSchema).create({ name: "Frota Rápida" });
  const pessoa = { id: customer.id, nome: customer.name };
  const method = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Fatura", tipoPagamento: "CREDIARIO", lancarContasReceber: true, naoMovimentaCaixa: true });
  // All three demands are on, so that each kind of order shows which of them applies to it.
  const asked = { exigeKm: true, exigeMotorista: true, exigeVeiculoCadastrado: true };
  const terms = { pessoaId: customer.id, pessoaNome: customer.name, ativo: true, formaPagamentoId: method.id };
  const convenioId = ana.records(ConvenioSchema).create({ ...terms, ...asked }).id;
  await post(ana, "/posto/veiculos/create", { veiculo: { placa: "FRO1A23", pessoaId: customer.id } });
  // Writes an order with one service of 120.00 and no fuel; more decides whether it is a repair
  // order or a sale.
  const write = async (more: PedidoJson) => {
    const servicos = [{ servicoNome: "Alinhamento", quantidade: 1, valorUnitario: 120 }];
    return (await post<{ pedido: PedidoJson }>(ana, "/pedidos", { pedido: { pessoa, servicos, ...more } })).pedido;
  };
  const onAccount = (order: PedidoJson) => outcome(pay(ana, order, order.valorTotal, method.id, "CREDIARIO"));
  const repair = async (more: PedidoJson) => onAccount(await write(more));
  // The vehicle comes from the repair order itself. "fro-1a23" finds the registered plate in spite
  // of small letters and the hyphen, and no driver is asked for.
  expect(await repair({ tipo: "os", os: { numeroSerie: "fro-1a23", km: "43.500 km" } })).toBe("done");
  // Km and driver aren't asked for here, but the plate still has to be a registered one.
  expect(await repair({ tipo: "os", os: { numeroSerie: "ABC9Z99" } })).toContain("só aceita veículos cadastrados");
  // The same service as a plain sale gets no such allowance: km and driver are both missing.
  expect(await repair({ tipo: "ped" })).toContain("Informe o km do veículo. Informe o motorista.");
  // One of the two plates isn't registered, yet the merged repair order for both cars can go on
  // the account.
  const cars = [
    await write({ tipo: "os", os: { numeroSerie: "FRO1A23" } }),
    await write({ tipo: "os", os: { numeroSerie: "FRO4B56" } }),
  ];
  const ids = cars.map(({ id }) => id);
  expect(
    await onAccount((await post<{ pedido: PedidoJson }>(ana, "/pedidos/mescla", { tipo: "os", ids })).pedido),
  ).toBe("done");
  const { response } = await post<ExtratoResponseJson>(ana, "/convenios-frota/extrato", { convenioId });
  // The statement shows the plate as it was typed and reads "43.500 km" as 43500. The merged order
  // is one entry of 240.00 with both plates and no km, since there is no single vehicle to which
  // one would belong.
  expect(JSON.parse(response!.data!).titulos).toMatchObject([
    { placa: "fro-1a23", km: 43500, valor: 120 },
    { placa: "FRO1A23, FRO4B56", km: "", valor: 240 },
  ]);
});

it("a fleet's limits hold without a plate, once its vehicle is registered, and after its agreement has ended", async () => {
  const customer = ana.records(PersonSchema).create({ name: "Rota Sul" });
  const method = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Frota", tipoPagamento: "CREDIARIO", lancarContasReceber: true, naoMovimentaCaixa: true });
  const agreements = ana.records(ConvenioSchema);
  const agreement = agreements.create({
    pessoaId: customer.id,
    pessoaNome: customer.name,
    ativo: true,
    formaPagamentoId: method.id,
    limiteLitrosDia: 100,
  });
  // Sells litres at 5.00 on the fleet's account and gives the outcome of the payment; more may
  // name the vehicle.
  const buy = async (litres: number, more: PedidoJson = {}) => {
    const order = await sale(ana, { pessoa: { id: customer.id, nome: customer.name }, ...more });
    const filled = await add(ana, order, await pump(1, litres, 5, litres * 5));
    return outcome(pay(ana, filled, filled.valorTotal, method.id, "CREDIARIO"));
  };
  // Neither sale names a vehicle. They are counted together, and 60 + 60 is more than 100.
  expect([await buy(60), await buy(60)]).toEqual(["done", expect.stringContaining("já abasteceu 60 L")]);
  // A plate has a count of its own: 70 litres pass although 60 were sold without one.
  expect(await buy(70, { postoPlaca: "rot-1a11", postoKm: 5000 })).toBe("done");
  const { veiculo } = await post<{ veiculo: { id: string; ultimoKm: number } }>(ana, "/posto/veiculos/create", {
    veiculo: { placa: "ROT1A11", pessoaId: customer.id },
  });
  // The vehicle was registered after that sale, and starts with the km that the sale has left.
  expect(veiculo.ultimoKm).toBe(5000);
  // 70 litres under the typed plate and 40 for the registered vehicle make 110. Registering it
  // must not start the count anew.
  expect(await buy(40, { postoPlaca: "ROT1A11", postoVeiculoId: veiculo.id })).toContain("já abasteceu 70 L");
  // Once the agreement is taken off the register, even 5 litres can't go on its account.
  agreements.hide(agreement.id!);
  expect(await buy(5)).toContain("O convênio de frota de Rota Sul foi excluído");
});

it("fuel that waits is what its tank held, once its nozzle is put right", async () => {
  await post(ana, "/posto/tanques/create", { tanque: { numero: 61, nome: "T61", produtoId: diesel } });
  // Registered by mistake with gasoline, though tank 61 holds diesel.
  const { bico } = await post<{ bico: BicoJson }>(ana, "/bicos/create", {
    bico: { numero: 61, numBomba: "61", numTanque: "61", produtoId: gasoline },
  });
  // Pumped while the nozzle still has the wrong fuel, and not yet sold when that is corrected.
  const fillUp = await pump(61, 10, 5.8, 58);
  await station.call(ana, "PUT", "/bicos/update", { id: bico.id, bico: { ...bico, produtoId: diesel } });
  // The line asks for diesel and gets it: correcting the nozzle has to reach a fill-up that still
  // waits.
  const order = await add(ana, await sale(ana), { ...fillUp, produtoId: diesel });
  expect(order.produtos![0]!.nome).toBe("Diesel S10");
});

it("what was paid at the attendant's card machine is sold, unless two could be meant", async () => {
  const configs = ana.records(ConfigSchema);
  // Switches the company's rule for fill-ups that were paid at an attendant's card machine, and
  // leaves its other sales settings as they are.
  const choose = (
    abastecimentoPagoNaMaquininha:
      "ABASTECIMENTO_PAGO_NA_MAQUININHA_NAO_VENDE" | "ABASTECIMENTO_PAGO_NA_MAQUININHA_FATURA",
  ) => {
    const config = configs.get("posto");
    configs.update("posto", { ...config, vendas: { ...config.vendas, abastecimentoPagoNaMaquininha } });
  };
  // Card sales and fill-ups meet in this person: the machine stands on his record, and the code F9
  // of the next line comes with the pump's reports.
  const davi = ana.records(PersonSchema).create({
    name: "Davi",
    tags: [{ value: "salesman" }],
    vendedor: { maquininhas: ["M-07"] },
  }).id!;
  await post(ana, "/posto/frentistas/create", { frentista: { pessoaId: davi, codigo: "F9" } });
  ana.records(PaymentMethodSchema).create({
    nome: "Débito",
    tipoPagamento: "CARTAO DEBITO",
    naoMovimentaCaixa: true,
    // The machine knows nothing of it, and has taken the whole.
    descontoPercentual: 3,
    adquirenteNome: "Rede Sul",
    adquirenteCnpj: "12345678000195",
  });
  const card = (valorBruto: number, tipoPagamento = "CARTAO DEBITO") =>
    ana.records(VendaCartaoSchema).create({
      vendedorId: davi,
      valorBruto,
      tipoPagamento,
      dataHora: new Date().toISOString(),
      situacao: "SITUACAO_PENDENTE",
      chave: `c${valorBruto}`,
    });
  // A fill-up by this attendant a minute ago. Litres follow from the amount at 5.00 each, so the
  // amount is what a card sale is matched by.
  const served = (valor: number) =>
    pump(1, valor / 5, 5, valor, { frentistaCodigo: "F9", dataHora: new Date(Date.now() - 60_000).toISOString() });
  // Before the rule is switched on, a card sale of the same amount changes nothing.
  const only = await served(61);
  card(61);
  expect(await stateOf(only)).toBe("SITUACAO_PENDENTE");
  choose("ABASTECIMENTO_PAGO_NA_MAQUININHA_FATURA");
  // One candidate for 71.00 and two for 81.00. The single card sale of 81.00 could mean either of
  // them, so both go on waiting.
  const [paid, one, other] = [await served(71), await served(81), await served(81)];
  card(71);
  card(81);
  expect(await Promise.all([paid, one, other].map(stateOf))).toEqual([
    "SITUACAO_VENDIDO",
    "SITUACAO_PENDENTE",
    "SITUACAO_PENDENTE",
  ]);
  // The card sale is reported before the fill-up.
  card(91);
  expect(await stateOf(await served(91))).toBe("SITUACAO_VENDIDO");
  // One card sale pays one fill-up, though another of the same amount comes in late.
  expect(await stateOf(await served(91))).toBe("SITUACAO_PENDENTE");
  // Sold by hand while the pump was silent, it is not sold once more by the card that has paid that sale.
  const byHand = await sale(ana);
  const line = { id: "silencio", produtoId: diesel, quantidade: 12.4, valorUnitario: 5, postoNumBico: "1" };
  await post(ana, `/pedidos/${byHand.id}/produtos`, { product: line });
  // Paid by hand before anything is reported. Then both the card sale and the fill-up of 62.00
  // come in, and there must still be one sale of that amount.
  await pay(ana, byHand, 62);
  card(62);
  await served(62);
  expect(ana.records(PedidoSchema).count({ match: { valorTotal: 62 } })).toBe(1);
  // What can't be sold by itself is told: he has paid, and nobody would know.
  const told = () => inboxOf(ana, ana.user.id!).map(({ title, body }) => `${title} ${body}`);
  // The undecided cases so far, such as the two fill-ups of 81.00, have raised no notice.
  expect(told()).toEqual([]);
  // Paid by credit card, for which the company has no payment method yet.
  const refused = await served(93);
  card(93, "CARTAO CREDITO");
  ana
    .records(PaymentMethodSchema)
    .create({ nome: "Crédito", tipoPagamento: "CARTAO CREDITO", naoMovimentaCaixa: true, valorVendaMaiorQue: 500 });
  // Now there is a credit method, but it needs a sale of more than 500.00. Neither fill-up is
  // sold, and each notice gives its own reason.
  const tooSmall = await served(94);
  card(94, "CARTAO CREDITO");
  expect(await Promise.all([refused, tooSmall].map(stateOf))).toEqual(["SITUACAO_PENDENTE", "SITUACAO_PENDENTE"]);
  expect(told()).toEqual([
    expect.stringMatching(/93,00.+não vendido Bico 1, .+Nenhuma forma de pagamento/),
    expect.stringMatching(/94,00.+não vendido Bico 1, .+500,00/),
  ]);
  // The card sale is typed in with no attendant, but with the machine's number, which leads to
  // him.
  const typedLater = await served(96);
  await post(ana, "/vendas-cartao", {
    vendaCartao: {
      vendedorId: "",
      terminal: "M-07",
      adquirenteNome: "Rede Sul",
      valorBruto: 96,
      tipoPagamento: "CARTAO DEBITO",
      dataHora: new Date().toISOString(),
      nsu: "96",
    },
  });
  expect(await stateOf(typedLater)).toBe("SITUACAO_VENDIDO");
  // What the acquirer sends names the machine, and nobody else.
  const named = await served(147.35);
  const { webhooks } = await post<WebhooksResponseJson>(ana, "/vendas-cartao/webhooks", {});
  // Just the path of the webhook's address is needed for the call, without its /api prefix.
  const address = new URL(webhooks![0]!.url!).pathname.replace("/api", "");
  await post(ana, address, {
    nsu: "97",
    terminal: "m-07",
    valorBruto: 147.35,
    tipoPagamento: "debit",
    dataHora: new Date().toISOString(),
  });
  expect(await stateOf(named)).toBe("SITUACAO_VENDIDO");
  // Whoever has read the address reports nothing once it was renewed.
  await post(ana, "/vendas-cartao/webhooks/renova", { url: webhooks![0]!.url });
  await expect(post(ana, address, { nsu: "98" })).rejects.toThrow("não existe");
  // Switched off again, because the tests that follow use the same company.
  choose("ABASTECIMENTO_PAGO_NA_MAQUININHA_NAO_VENDE");
});

it("a fill-up that waits is put right or deleted, and does not come back with the pump's next report", async () => {
  const fillUp = await pump(1, 10, 5, 50);
  // The mask names exactly the members that are sent, so the rest of the fill-up stays.
  const change = (abastecimento: AbastecimentoJson, who = ana) =>
    station.call<{ abastecimento: AbastecimentoJson }>(who, "PUT", `/posto/abastecimentos/${fillUp.id}`, {
      abastecimento,
      updateMask: { paths: Object.keys(abastecimento) },
    });
  // The amount follows the litres: 12 × 5 = 60. The state sent along is ignored, so a correction
  // can't make a fill-up count as sold.
  expect((await change({ volume: 12, situacao: "SITUACAO_VENDIDO" })).abastecimento).toMatchObject({
    volume: 12,
    valorTotal: 60,
    situacao: "SITUACAO_PENDENTE",
  });
  const order = await add(ana, await sale(ana), await reserve(ana, fillUp));
  // Once it is in a sale, a fill-up can't be corrected, as the sale has already taken its litres
  // over.
  expect(await outcome(change({ volume: 13 }))).toContain("espera pela venda");
  await station.call(ana, "DELETE", `/pedidos/${order.id}/produtos/${order.produtos![0]!.id}`);
  await station.call(ana, "DELETE", `/posto/abastecimentos/${fillUp.id}`);
  // The same number and nozzle as the deleted fill-up, with the litres that the pump had shown.
  // The pump's next report must not bring it back among the waiting ones.
  const report = { origemId: fillUp.origemId, numBico: 1, volume: 10, dataHora: new Date().toISOString() };
  await post(agent, "/posto/abastecimentos/recebe", { marca: "X", abastecimentos: [report] });
  const { abastecimentoList = [] } = await post<{ abastecimentoList?: AbastecimentoJson[] }>(
    ana,
    "/posto/abastecimentos/pendentes",
  );
  expect(abastecimentoList.map((one) => one.origemId)).not.toContain(fillUp.origemId);
});

it("litres count as the fuel that they were, whatever the nozzle is registered for since", async () => {
  // A past day of its own, which no other test fills, with times in the zone of the station.
  const day = "2025-02-03";
  const at = (time: string) => `${day}T${time}:00-03:00`;
  const [ethanol, diesel] = ["Etanol de ontem", "Diesel de hoje"].map(
    (nome) =>
      ana.records(ProdutoSchema).create({ nome, codigoAnp: "810101001", valorUnitario: 4, un: "LT", situacao: "ATIVO" })
        .id!,
  );
  const { bico } = await post<{ bico: BicoJson }>(ana, "/bicos/create", {
    bico: { numero: 31, numBomba: "9", numTanque: "9", produtoId: ethanol },
  });
  await pump(31, 100, 4, 400, { dataHora: at("10:00"), encerranteInicial: 1000, encerranteFinal: 1100 });
  // The summary of that day for nozzle 31, reduced to fuel, readings and litres by the meter.
  const closing = async () => {
    const { bicos = [] } = await post<ResumoPorBicoResponseJson>(ana, "/posto/abastecimentos/resumo-por-bico", {
      dataHoraInicial: at("00:00"),
      dataHoraFinal: at("23:59"),
    });
    return bicos
      .filter(({ numBico }) => numBico === 31)
      .map((line) => [line.produtoNome, line.encerranteInicial, line.encerranteFinal, line.litrosEncerrante]);
  };
  // The nozzle is given diesel after the ethanol was pumped. The earlier 100 litres have to stay
  // ethanol.
  await station.call(ana, "PUT", "/bicos/update", { id: bico.id, bico: { ...bico, produtoId: diesel } });
  expect(await closing()).toEqual([["Etanol de ontem", 1000, 1100, 100]]);
  // Changed within the day: one line for each fuel.
  await pump(31, 50, 4, 200, { dataHora: at("15:00"), encerranteInicial: 1100, encerranteFinal: 1150 });
  const both = [
    ["Etanol de ontem", 1000, 1100, 100],
    ["Diesel de hoje", 1100, 1150, 50],
  ];
  // Two lines for one nozzle, and the readings join at 1100: the first fuel ends where the second
  // begins.
  expect(await closing()).toEqual(both);
  const sold = async (produtoId: string) =>
    (await post<{ lmc: LmcJson }>(ana, "/posto/lmc/preenche", { data: day, produtoId })).lmc.vendasDiaQtde;
  // The sheets of the fuel book are split the same way, 100 litres and 50.
  expect([await sold(ethanol), await sold(diesel)]).toEqual([100, 50]);
  // With the nozzle gone from the register, the past day still has both lines and the ethanol
  // sheet its 100 litres.
  ana.records(BicoSchema).remove(bico.id!);
  expect([await closing(), await sold(ethanol)]).toEqual([both, 100]);
});

it("a tank that gets another fuel leaves the book of yesterday as it was", async () => {
  const [day, before] = ["2025-02-18", "2025-02-17"];
  const at = (time: string, date = day) => `${date}T${time}:00-03:00`;
  const fuel = { codigoAnp: "810101001", valorUnitario: 4, un: "LT", situacao: "ATIVO" } as const;
  const [common, added] = ["Gasolina de ontem", "Gasolina de hoje"].map(
    (nome) => ana.records(ProdutoSchema).create({ ...fuel, nome }).id!,
  );
  const { bico } = await post<{ bico: BicoJson }>(ana, "/bicos/create", {
    bico: { numero: 81, numBomba: "8", numTanque: "8", produtoId: common },
  });
  const { tanque } = await post<{ tanque: TanqueJson }>(ana, "/posto/tanques/create", {
    tanque: { numero: 8, nome: "T8", produtoId: common, capacidade: 30_000 },
  });
  // The reading of the evening before is the day's opening stock, and that of its own evening the
  // closing stock.
  for (const [dataHora, volume] of [
    [at("23:30", before), 5000],
    [at("23:30"), 4900],
  ] as const)
    await post(agent, "/posto/medicoes/recebe", { leituras: [{ tanqueNumero: 8, volume, dataHora }] });
  await pump(81, 100, 4, 400, { dataHora: at("10:00"), encerranteInicial: 1000, encerranteFinal: 1100 });
  // Tank and nozzle are given the new fuel now, long after the day that is to be closed.
  for (const [register, name, record] of [
    ["/posto/tanques", "tanque", tanque],
    ["/bicos", "bico", bico],
  ] as const)
    await station.call(ana, "PUT", `${register}/update`, { id: record.id, [name]: { ...record, produtoId: added } });
  // The day gives one sheet, for the former fuel: 5000 less 100 sold is the 4900 measured. The new
  // fuel must get no sheet for a day on which it wasn't there.
  const { lmcs } = await post<{ lmcs: LmcJson[] }>(ana, "/posto/lmc/fecha-dia", { data: day });
  expect(lmcs.filter(({ produtoId }) => [common, added].includes(produtoId!))).toMatchObject([
    { produtoId: common, estoqueAbertura: 5000, vendasDiaQtde: 100, estoqueFechamento: 4900 },
  ]);
});

it("a pump that names one tank for all its nozzles doesn't take it out of the book of its fuel", async () => {
  const fuel = { codigoAnp: "810101001", valorUnitario: 4, un: "LT", situacao: "ATIVO" } as const;
  const ids = ["Etanol do tanque 84", "Etanol do tanque 85"].map(
    (nome) => ana.records(ProdutoSchema).create({ ...fuel, nome }).id!,
  );
  // Two nozzles, 84 and 85, each with a fuel and a tank of its own number.
  for (const [place, produtoId] of ids.entries()) {
    const numero = 84 + place;
    const bico = { numero, numBomba: "8", numTanque: String(numero), produtoId };
    await post(ana, "/bicos/create", { bico });
    await post(ana, "/posto/tanques/create", { tanque: { numero, nome: `T${numero}`, produtoId, capacidade: 9000 } });
    const dataHora = `2025-02-20T1${place}:00:00-03:00`;
    // The pump reports tank 84 for both nozzles, which is wrong for the second.
    await pump(numero, 100, 4, 400, { numTanque: "84", dataHora, encerranteInicial: 1000, encerranteFinal: 1100 });
  }
  const { lmcs } = await post<{ lmcs: LmcJson[] }>(ana, "/posto/lmc/fecha-dia", { data: "2025-02-20" });
  const tanks = ids.map((id) => lmcs.find(({ produtoId }) => produtoId === id)?.tanques?.map(({ numero }) => numero));
  // The sheet of the second fuel has to list tank 85, where the nozzle is registered, and not the
  // tank that the pump named.
  expect(tanks).toEqual([[84], [85]]);
});

it("the book closes a day once, with what pumps, gauges and readings say", async () => {
  const day = "2025-03-10";
  const at = (time: string, date = day) => `${date}T${time}:00-03:00`;
  const ethanol = ana.records(ProdutoSchema).create({
    nome: "Etanol",
    codigoAnp: "810101001",
    valorUnitario: 4,
    precoCusto: 3.4,
    un: "LT",
    situacao: "ATIVO",
  }).id!;
  for (const numero of [11, 12])
    await post(ana, "/bicos/create", { bico: { numero, numBomba: "9", numTanque: "9", produtoId: ethanol } });
  await post(ana, "/posto/tanques/create", {
    tanque: { numero: 9, nome: "T9", produtoId: ethanol, capacidade: 30_000 },
  });
  // 12,000 litres on the evening before open the day, and 17,742 close it.
  for (const [dataHora, volume] of [
    [at("23:00", "2025-03-09"), 12_000],
    [at("23:30"), 17_742],
  ] as const)
    await post(agent, "/posto/medicoes/recebe", { leituras: [{ tanqueNumero: 9, volume, dataHora }] });
  await pump(11, 2330.5, 4, 9322, {
    dataHora: at("10:00"),
    encerranteInicial: 1_500_000,
    encerranteFinal: 1_502_330.5,
  });
  // A test of 20 litres runs through the meter but is no sale. The day's sales are 2330.5 + 1900 =
  // 4230.5.
  await pump(11, 20, 4, 80, {
    dataHora: at("11:00"),
    encerranteInicial: 1_502_330.5,
    encerranteFinal: 1_502_350.5,
    tipo: "TIPO_AFERICAO",
  });
  await pump(12, 1900, 4, 7600, { dataHora: at("12:00"), encerranteInicial: 890_100, encerranteFinal: 892_000 });
  const { lmc } = await post<{ lmc: LmcJson }>(ana, "/posto/lmc/preenche", { data: day, produtoId: ethanol });
  // The delivery is typed onto the filled-in sheet, since no note was entered for it.
  const typed = { ...lmc, entradas: [{ numeroNf: "77", dataNf: day, numeroTanque: 9, volumeRecebido: 10_000 }] };
  const { lmc: stored } = await post<{ lmc: LmcJson }>(ana, "/posto/lmc/create", { lmc: typed });
  // 12,000 + 10,000 - 4230.5 gives a book stock of 17,769.5. Measured were 17,742, hence a loss of
  // 27.5.
  expect(stored).toMatchObject({
    numero: 1,
    estoqueAbertura: 12_000,
    totalRecebido: 10_000,
    vendasDiaQtde: 4230.5,
    estoqueEscritural: 17_769.5,
    estoqueFechamento: 17_742,
    perdaSobra: -27.5,
  });
  // Two people close the same day at once. Both have to get the same sheets, and the one saved
  // before keeps its id and the typed delivery.
  const closings = await Promise.all(
    [ana, rosa].map((who) => post<{ lmcs: LmcJson[] }>(who, "/posto/lmc/fecha-dia", { data: day })),
  );
  for (const { lmcs } of closings)
    expect(lmcs.find(({ produtoId }) => produtoId === ethanol)).toMatchObject({ id: stored.id, totalRecebido: 10_000 });
  expect(closings[0]!.lmcs.map(({ id }) => id)).toEqual(closings[1]!.lmcs.map(({ id }) => id));
  // A loss has to be explained, also on a sheet that was there before.
  let sheet = stored;
  // Saves another closing stock and keeps the answer in sheet, so the next change starts from the
  // latest version.
  const measured = async (estoqueFechamento: number) => {
    const lmc = { ...sheet, estoqueFechamento };
    ({ lmc: sheet } = await station.call<{ lmc: LmcJson }>(ana, "PUT", "/posto/lmc/update", { id: stored.id, lmc }));
  };
  // 17,000 against a book stock of 17,769.5 is a loss of 769.5 litres, which closing the day has
  // to report.
  await measured(17_000);
  const { avisos } = await post<{ avisos: string[] }>(ana, "/posto/lmc/fecha-dia", { data: day });
  expect(avisos.join()).toContain("Etanol: perda de 769,500 L");
  // Put back, as the next day's opening and the report at the end rest on this stock.
  await measured(17_742);

  // Without a program that reads the pumps, somebody types what the totaliser shows in the evening.
  const { lmc: next } = await post<{ lmc: LmcJson }>(ana, "/posto/lmc/preenche", {
    data: "2025-03-11",
    produtoId: ethanol,
  });
  // The new sheet opens with the last stock and the last meter readings. Nozzle 11 goes on from
  // 1,502,350.5, after the test, because the test has moved the meter too.
  expect(next).toMatchObject({
    estoqueAbertura: 17_742,
    vendasDiaQtde: 0,
    vendas: [{ abertura: 1_502_350.5 }, { abertura: 892_000 }],
  });
  // The meter has moved by 100.25 litres, of which 20 were a test, so 80.25 are sold. 17,742 less
  // 80.25 leaves 17,661.75 in the book.
  next.vendas![0]!.fechamento = 1_502_450.75;
  next.vendas![0]!.afericao = 20;
  expect((await post<{ lmc: LmcJson }>(ana, "/posto/lmc/create", { lmc: next })).lmc).toMatchObject({
    vendasDiaQtde: 80.25,
    estoqueEscritural: 17_661.75,
  });

  // What was lost had been paid for with the rest: it moves to the account of such losses, and the result stays.
  const [goods, losses] = ["Compra para revenda", "Perdas de combustível"].map(
    (nome, index) => ana.records(PlanoContaSchema).create({ codigo: `9.${index}`, nome, tipo: "D" }).id,
  );
  const config = ana.records(ConfigSchema).get("posto");
  ana
    .records(ConfigSchema)
    .update("posto", { ...config, vendas: { ...config.vendas, planoContaPerdaCombustivelId: losses } });
  // Asks for the income statement of that one day, by the date on which things happened and not by
  // payment.
  const conditions = [
    { fieldName: "periodo", operator: "GTE", value: day },
    { fieldName: "periodo", operator: "LTE", value: day },
    { fieldName: "regime", value: "COMPETENCIA" },
  ];
  const { dre } = await post<ReportResponseJson>(ana, "/financial/report", {
    reportType: "REPORT_TYPE_DRE",
    filter: { conditions },
  });
  // 27.5 lost litres at a cost of 3.40 are 93.50. The amount leaves one account and enters the
  // other, so the result is 0.
  expect(dre).toMatchObject({
    result: 0,
    items: [
      { chartOfAccountId: goods, realized: 93.5 },
      { chartOfAccountId: losses, realized: -93.5 },
    ],
  });
});

it("a tank that is measured in the morning loses nothing by that, and an unmeasured day hands its book stock on", async () => {
  const ethanol = ana
    .records(ProdutoSchema)
    .create({ nome: "Etanol aditivado", codigoAnp: "810101002", valorUnitario: 4, un: "LT", situacao: "ATIVO" }).id!;
  await post(ana, "/bicos/create", { bico: { numero: 46, numBomba: "4", numTanque: "46", produtoId: ethanol } });
  await post(ana, "/posto/tanques/create", { tanque: { numero: 46, nome: "T46", produtoId: ethanol } });
  const measure = (dataHora: string, volume: number) =>
    post(agent, "/posto/medicoes/recebe", { leituras: [{ tanqueNumero: 46, volume, dataHora }] });
  // Opening stock, closing stock and loss of each day, in the order in which the days are closed.
  const losses: (number | undefined)[][] = [];
  // A delivery of 5000 litres, accepted on the last day at ten, four hours after the tank was
  // measured.
  const note = ana.records(NfeSchema).create({
    tipo: "nfeentrada",
    situacao: "ACEITA",
    entradaDataHoraAceiteRejeicao: "2025-05-08T10:00:00-03:00",
    produtos: [{ id: "1", produtoId: ethanol, quantidade: 5000 }],
  });
  // Of the second day nobody knows more than what the pumps gave; on the last one fuel comes after the tank was measured.
  for (const [day, measured, sold] of [
    ["2025-05-05", 10_000, 300],
    ["2025-05-06", 0, 500],
    ["2025-05-07", 9190, 100],
    ["2025-05-08", 9085, 50],
  ] as const) {
    // A 0 stands for a day without a measurement. The others are measured at six, nine hours
    // before the fuel is sold.
    if (measured) await measure(`${day}T06:00:00-03:00`, measured);
    await pump(46, sold, 4, sold * 4, { dataHora: `${day}T15:00:00-03:00` });
    const { lmcs } = await post<{ lmcs: LmcJson[] }>(ana, "/posto/lmc/fecha-dia", { data: day });
    const sheet = lmcs.find(({ produtoId }) => produtoId === ethanol)!;
    losses.push([sheet.estoqueAbertura, sheet.estoqueFechamento, sheet.perdaSobra]);
  }
  // A morning value is carried to the evening: 9190 - 100 = 9090, and 9085 + 5000 - 50 = 14,035.
  // The second day has no closing stock and no loss; its book stock, 9700 - 500 = 9200, opens the
  // third. The losses of 10 and 5 are what the gauge lacked in the morning.
  expect(losses).toEqual([
    [10_000, 9700, 0],
    [9700, 0, 0],
    [9200, 9090, -10],
    [9090, 14_035, -5],
  ]);
  // The note's acceptance is undone, and repeated once its litres are right.
  for (const [situacao, quantidade, received] of [
    ["PENDENTE", 5000, 0],
    ["ACEITA", 4990, 4990],
  ] as const) {
    const produtos = [{ id: "1", produtoId: ethanol, quantidade }];
    // Undone, the note brings no litres; accepted again, it brings 4990. The delivery counts in
    // the book stock and in the closing stock alike, so the loss stays at 5 both times.
    ana.records(NfeSchema).update(note.id!, { ...note, situacao, produtos });
    const { lmcs } = await post<{ lmcs: LmcJson[] }>(ana, "/posto/lmc/fecha-dia", { data: "2025-05-08" });
    expect(lmcs.find(({ produtoId }) => produtoId === ethanol)).toMatchObject({
      totalRecebido: received,
      perdaSobra: -5,
    });
  }
});

it("a book that begins with a measurement in the evening gains nothing, and no delivery is lost in it", async () => {
  const losses: (number | undefined)[][] = [];
  // The same evening twice, once without a delivery and once with one of 5000 litres in the
  // morning.
  for (const [numero, received] of [
    [147, 0],
    [148, 5000],
  ] as const) {
    const fuel = {
      nome: `Etanol ${numero}`,
      codigoAnp: "810101001",
      valorUnitario: 4,
      un: "LT",
      situacao: "ATIVO",
    } as const;
    const produtoId = ana.records(ProdutoSchema).create(fuel).id!;
    await post(ana, "/bicos/create", { bico: { numero, numBomba: "4", numTanque: String(numero), produtoId } });
    await post(ana, "/posto/tanques/create", { tanque: { numero, nome: `T${numero}`, produtoId } });
    if (received)
      ana.records(NfeSchema).create({
        tipo: "nfeentrada",
        situacao: "ACEITA",
        entradaDataHoraAceiteRejeicao: "2025-06-02T07:00:00-03:00",
        produtos: [{ id: "1", produtoId, quantidade: received }],
      });
    // Nothing was measured before this day, so there is no opening stock to take over.
    await pump(numero, 128, 4, 512, { dataHora: "2025-06-02T10:00:00-03:00" });
    const leituras = [{ tanqueNumero: numero, volume: 7872, dataHora: "2025-06-02T22:00:00-03:00" }];
    await post(agent, "/posto/medicoes/recebe", { leituras });
    const { lmc } = await post<{ lmc: LmcJson }>(ana, "/posto/lmc/preenche", { data: "2025-06-02", produtoId });
    losses.push([lmc.estoqueAbertura, lmc.totalRecebido, lmc.vendasDiaQtde, lmc.estoqueFechamento, lmc.perdaSobra]);
  }
  // The opening stock is worked back from the evening: 7872 + 128 sold = 8000, and 3000 when 5000
  // of that came in during the day. Either way the first sheet shows no gain.
  expect(losses).toEqual([
    [8000, 0, 128, 7872, 0],
    [3000, 5000, 128, 7872, 0],
  ]);
});

it("fuel that was measured before its note was accepted is not in stock twice", async () => {
  const fuel = ana
    .records(ProdutoSchema)
    .create({ nome: "Diesel S500", codigoAnp: "820101012", valorUnitario: 5, un: "LT", situacao: "ATIVO" }).id!;
  await post(ana, "/posto/tanques/create", { tanque: { numero: 47, produtoId: fuel } });
  // The note was issued an hour ago and is still pending, although its fuel is already in the
  // tank.
  const issued = new Date(Date.now() - 3_600_000).toISOString();
  const produtos = [{ id: "1", produtoId: fuel, cfop: "5655", quantidade: 5000, valorUnitario: 4 }];
  const note = { tipo: "nfeentrada", situacao: "PENDENTE", numero: 47, dataHoraEmissao: issued, produtos };
  const { id } = ana.records(NfeSchema).create(note);
  // Measures 4985 litres, which include the delivery. The next line sets the stock to that.
  const { medicao } = await post<{ medicao: { id: string } }>(ana, "/posto/medicoes/create", {
    medicao: { tanqueNumero: 47, volume: 4985 },
  });
  await post(ana, `/posto/medicoes/${medicao.id}/ajusta`);
  const accept = (mesmaEntrega?: string) =>
    outcome(post(ana, "/nfe-entrada/aceitar", { id, naturezaOperacao: "Compra para revenda", mesmaEntrega }));
  // Accepting the note now would add its 5000 litres once more, so the gateway refuses and names
  // the adjustment that has counted them.
  expect(await accept()).toContain("já foram contadas no ajuste de estoque nº");
  // Told that it is the same delivery, it accepts the note and leaves the stock at 4985; added up,
  // it would be 9985.
  expect(await accept("SIM")).toBe("done");
  expect(ana.records(ProdutoSchema).get(fuel).quantidadeEstoqueTotal).toBe(4985);
});

it("another program changes one member of a nozzle, and its reading of a tank counts once", async () => {
  const nozzle = ana.records(BicoSchema).first({ match: { numero: 1 } })!;
  // The body holds one member and the mask names it. Number and product have to stay, though they
  // weren't sent.
  const body = { id: nozzle.id, bico: { precoAvista: 5.99 }, updateMask: { paths: ["precoAvista"] } };
  const { bico } = await station.call<{ bico: object }>(ana, "PUT", "/bicos/update", body);
  expect(bico).toMatchObject({ numero: 1, produtoId: diesel, precoAvista: 5.99, userName: ana.user.name });
  // Puts the nozzle back as it was, as later tests work with its price.
  ana.records(BicoSchema).update(nozzle.id!, nozzle);

  await post(ana, "/posto/tanques/create", { tanque: { numero: 31, produtoId: diesel } });
  const reading = { tanqueNumero: 31, volume: 100, dataHora: new Date(Date.now() - 60_000).toISOString() };
  // The same reading three times, with the same time, is one measurement.
  for (let time = 0; time < 3; time++) await post(agent, "/posto/medicoes/recebe", { leituras: [reading] });
  expect(ana.records(MedicaoSchema).count({ match: { tanqueNumero: 31 } })).toBe(1);
});

it("nozzles and measurements follow the number of their tank and pump", async () => {
  const { tanque } = await post<{ tanque: TanqueJson }>(ana, "/posto/tanques/create", {
    tanque: { numero: 71, produtoId: diesel },
  });
  const { bomba } = await post<{ bomba: BombaJson }>(ana, "/bombas/create", { bomba: { numero: "7" } });
  await post(ana, "/bicos/create", { bico: { numero: 71, numBomba: "7", numTanque: "71", produtoId: diesel } });
  // The measurement refers to its tank by number, so a new number would cut it off if it weren't
  // carried along.
  await post(ana, "/posto/medicoes/create", { medicao: { tanqueNumero: 71, volume: 800 } });
  const put = (path: string, body: object) => station.call<{ tanque: TanqueJson }>(ana, "PUT", path, body);
  // The whole record is sent with another number: tank 71 becomes 72, and in the next line pump 7
  // becomes 8.
  const renumbered = await put("/posto/tanques/update", { id: tanque.id, tanque: { ...tanque, numero: 72 } });
  await put("/bombas/update", { id: bomba.id, bomba: { ...bomba, numero: "8" } });
  // The last measurement of 800 litres is still found under the new number.
  expect(renumbered.tanque.ultima?.volume).toBe(800);
  // The nozzle keeps its own number 71 and points to the new numbers of pump and tank.
  expect(ana.records(BicoSchema).first({ match: { numero: 71 } })).toMatchObject({ numBomba: "8", numTanque: "72" });
});

it("a measurement sets the stock to what all tanks held then, and leaves what was sold since", async () => {
  const s500 = ana
    .records(ProdutoSchema)
    .create({ nome: "Diesel S500", codigoAnp: "820101012", valorUnitario: 5, un: "LT", situacao: "ATIVO" }).id!;
  // The books begin with 12,500 litres in two tanks.
  moveStock(ana, { origem: "AJUSTE", origemId: "início" }, [{ lineId: "1", produtoId: s500, quantidade: 12_500 }]);
  for (const numero of [21, 22])
    await post(ana, "/posto/tanques/create", {
      tanque: { numero, nome: `T${numero}`, produtoId: s500, capacidade: 15_000 },
    });
  const measure = async (tanqueNumero: number, volume: number) =>
    (await post<{ medicao: { id: string } }>(ana, "/posto/medicoes/create", { medicao: { tanqueNumero, volume } }))
      .medicao.id;
  const id = await measure(21, 4980);
  // Stock is kept for the fuel, not for a tank. With just one of its two tanks measured, the sum
  // is unknown, so the adjustment is refused and names the other tank.
  expect(await outcome(post(ana, `/posto/medicoes/${id}/ajusta`))).toContain("tanque 22");
  await measure(22, 7450);
  // Waits in real time, so that the 300 litres leave the stock at a later moment than the
  // measurement.
  await new Promise((done) => setTimeout(done, 5));
  moveStock(ana, { origem: "VENDA", origemId: "depois" }, [{ lineId: "1", produtoId: s500, quantidade: -300 }]);
  await post(ana, `/posto/medicoes/${id}/ajusta`);
  await post(ana, `/posto/medicoes/${id}/ajusta`);
  // 4980 + 7450 = 12,430 were measured, and 300 left afterwards, which makes 12,130. The
  // adjustment was sent twice, and the second one must change nothing.
  expect(ana.records(ProdutoSchema).get(s500).quantidadeEstoqueTotal).toBe(12_130);
});

it("a car that pays after the tank was measured takes its fuel from stock once", async () => {
  const fuel = { nome: "Diesel S10 B", codigoAnp: "820101034", valorUnitario: 5, un: "LT", situacao: "ATIVO" } as const;
  const produtoId = ana.records(ProdutoSchema).create(fuel).id!;
  await post(ana, "/bicos/create", { bico: { numero: 149, numBomba: "4", numTanque: "149", produtoId } });
  await post(ana, "/posto/tanques/create", { tanque: { numero: 149, produtoId } });
  moveStock(ana, { origem: "AJUSTE", origemId: "início" }, [{ lineId: "1", produtoId, quantidade: 1000 }]);
  const sell = async (fillUp: AbastecimentoJson) => {
    const order = await add(ana, await sale(ana), await reserve(ana, fillUp));
    await pay(ana, order, order.valorTotal);
  };
  // The time of a fill-up, so many minutes ago. All three were pumped before the tank is measured.
  const at = (minutes: number) => ({ dataHora: new Date(Date.now() - minutes * 60_000).toISOString() });
  await sell(await pump(149, 100, 5, 500, at(9)));
  // Both are in their cars, but not yet paid, when the tank is measured. One is paid before the
  // stock is adjusted and the other after it.
  const [late, later] = [await pump(149, 30, 5, 150, at(8)), await pump(149, 20, 5, 100, at(7))];
  await new Promise((done) => setTimeout(done, 5));
  const { medicao } = await post<{ medicao: { id: string } }>(ana, "/posto/medicoes/create", {
    medicao: { tanqueNumero: 149, volume: 845 },
  });
  await new Promise((done) => setTimeout(done, 5));
  await sell(late);
  await post(ana, `/posto/medicoes/${medicao.id}/ajusta`);
  await sell(later);
  // 150 of the 1000 litres were pumped, and the gauge shows 845, which already lacks them all.
  // Neither of the late payments may take its litres from that figure again.
  expect(ana.records(ProdutoSchema).get(produtoId).quantidadeEstoqueTotal).toBe(845);
});

it("a number that the pumps use anew is another fill-up; the same one comes once, also when its clock was put right", async () => {
  const send = async (marca: string, abastecimento: AbastecimentoJson) =>
    (
      await post<{ aceitos: string[] }>(agent, "/posto/abastecimentos/recebe", {
        marca,
        abastecimentos: [abastecimento],
      })
    ).aceitos;
  // 30 hours ago, so that the last report of this test, sent with the present time, is far enough
  // away to be a new fill-up.
  const at = Date.now() - 30 * 3_600_000;
  const first = { origemId: "000123", numBico: 1, volume: 10, precoUnitario: 5.899, valorTotal: 58.99 };
  // The same report twice, and once more with its time moved by 59 minutes. All three are one
  // fill-up, so each is accepted and none is added.
  for (const minutes of [0, 0, 59])
    expect(await send("A", { ...first, dataHora: new Date(at + minutes * 60_000).toISOString() })).toEqual(["000123"]);
  // Another brand uses the same number at the same time for another nozzle and amount. That is a
  // fill-up of its own, and it is sent twice as well.
  const next = { ...first, numBico: 2, volume: 50, valorTotal: 309.95, dataHora: new Date(at).toISOString() };
  for (let time = 0; time < 2; time++) expect(await send("B", next)).toEqual(["000123"]);
  // The same brand counts anew.
  expect(await send("A", { ...first, dataHora: new Date().toISOString() })).toEqual(["000123"]);
  const { abastecimentoList } = await post<{ abastecimentoList: AbastecimentoJson[] }>(
    ana,
    "/posto/abastecimentos/list",
    { filter: { conditions: [{ fieldName: "origemId", value: "000123" }] } },
  );
  // Six reports have left three fill-ups.
  expect(abastecimentoList.map(({ valorTotal }) => valorTotal)).toEqual([58.99, 309.95, 58.99]);
});

it("the next car's fuel is not paid by the sale of the car before", async () => {
  // Ten days ahead, out of reach of the sales that earlier tests made at nozzle 1.
  vi.useFakeTimers({ now: Date.now() + 10 * 86_400_000, toFake: ["Date"] });
  // Types a sale at nozzle 1 for an amount at 5.00 a litre and leaves it open; whoever calls
  // decides whether it is paid.
  const byHand = async (valor: number) => {
    const { id } = await sale(ana);
    const product = { id: `m-${id}`, produtoId: diesel, quantidade: valor / 5, valorUnitario: 5, postoNumBico: "1" };
    return (await post<{ pedido: PedidoJson }>(ana, `/pedidos/${id}/produtos`, { product })).pedido;
  };
  const later = (minutes: number) => void vi.setSystemTime(Date.now() + minutes * 60_000);
  // Calculated once, so this time stays fixed while later() moves the clock on.
  const earlier = { dataHora: new Date(Date.now() - 60_000).toISOString() };
  const order = await byHand(100);
  await pay(ana, order, 100);
  // Some drops more than were asked for are the same fuel.
  later(1);
  expect(await stateOf(await pump(1, 20.006, 5, 100.03, earlier))).toBe("SITUACAO_VENDIDO");
  // One sale of 50.00 that is paid and one of 70.00 that stays open, since a report can find
  // either kind.
  const [paid, left] = [await byHand(50), await byHand(70)];
  await pay(ana, paid, 50);
  later(1);
  // 55 and 77 are a tenth more than 50 and 70. That is no longer the same fuel, so neither sale
  // takes them. They are deleted so as not to be in the way below.
  for (const valor of [55, 77]) {
    const double = await pump(1, valor / 5, 5, valor, earlier);
    expect(await stateOf(double)).toBe("SITUACAO_PENDENTE");
    await station.call(ana, "DELETE", `/posto/abastecimentos/${double.id}`);
  }
  later(20);
  // Now the amounts fit exactly, but the fuel was pumped 20 minutes after the sales were typed. It
  // is the next car's.
  for (const valor of [50, 70]) expect(await stateOf(await pump(1, valor / 5, 5, valor))).toBe("SITUACAO_PENDENTE");
  await post(ana, `/pedidos/${left.id}/cancel`, { reason: "Engano no lançamento" });

  // As many litres of something cheaper are another sale.
  const cheap = ana.records(ProdutoSchema).create({ nome: "Arla", un: "LT", valorUnitario: 3, situacao: "ATIVO" });
  moveStock(ana, { origem: "AJUSTE", origemId: "arla" }, [{ lineId: "1", produtoId: cheap.id!, quantidade: 90 }]);
  // A paid sale of 9 litres at nozzle 1, but of another product at 3.00. The 9 litres of fuel for
  // 45.00 must not count as paid by it.
  const { id: other } = await sale(ana);
  const litres = { id: "a1", produtoId: cheap.id, quantidade: 9, valorUnitario: 3, postoNumBico: "1" };
  await pay(
    ana,
    (await post<{ pedido: PedidoJson }>(ana, `/pedidos/${other}/produtos`, { product: litres })).pedido,
    27,
  );
  expect(await stateOf(await pump(1, 9, 5, 45))).toBe("SITUACAO_PENDENTE");

  // Fuel that waited when it was sold by hand has had its sale, whatever became of its report.
  later(60);
  // Reported first and then typed by hand for the same 80.00 a minute later, so the typed sale
  // belongs to this fill-up.
  const waits = await pump(1, 16, 5, 80);
  later(1);
  await pay(ana, await byHand(80), 80);
  await station.call(ana, "DELETE", `/posto/abastecimentos/${waits.id}`);
  later(5);
  // An equal fill-up six minutes later still waits. The typed sale can't pay for it, even though
  // the report that it covered was deleted.
  expect(await stateOf(await pump(1, 16, 5, 80))).toBe("SITUACAO_PENDENTE");
});

it("after an outage each report finds the sale that was paid while its fuel flowed", async () => {
  // A stretch of time of its own again, clear of the other sales at nozzle 1.
  vi.useFakeTimers({ now: Date.now() + 15 * 86_400_000, toFake: ["Date"] });
  const filled: [number, string][] = [];
  // Each customer pays first, his fill-up is dated two minutes later, and the next one comes after
  // six.
  for (const valor of [100, 60, 45]) {
    const order = await sale(ana);
    const product = { id: `o-${valor}`, produtoId: diesel, quantidade: valor / 5, valorUnitario: 5, postoNumBico: "1" };
    await post(ana, `/pedidos/${order.id}/produtos`, { product });
    await pay(ana, order, valor);
    filled.push([valor, new Date(Date.now() + 2 * 60_000).toISOString()]);
    vi.setSystemTime(Date.now() + 6 * 60_000);
  }
  // The reports arrive after all three sales. Each has to be matched by the time of its fill-up;
  // by the time of arrival the older sales would look too old.
  for (const [valor, dataHora] of filled)
    expect(await stateOf(await pump(1, valor / 5, 5, valor, { dataHora }))).toBe("SITUACAO_VENDIDO");
});

it("what was typed while the pump was silent is the fuel that its report tells of later", async () => {
  vi.useFakeTimers({ now: Date.now() + 20 * 86_400_000, toFake: ["Date"] });
  // Typed by the admin instead of being reported: 20 litres at 5.00, then sold and paid like any
  // other fill-up.
  const { abastecimento: typed } = await post<{ abastecimento: AbastecimentoJson }>(ana, "/posto/abastecimentos", {
    abastecimento: { numBico: 1, volume: 20, precoUnitario: 5 },
  });
  const order = await add(ana, await sale(ana), await reserve(ana, typed));
  await pay(ana, order, order.valorTotal);
  vi.setSystemTime(Date.now() + 30 * 60_000);
  // The next car's fuel is its own, though its report is here first.
  expect((await pump(1, 20, 5, 100)).id).not.toBe(typed.id);
  // 32 minutes ago is two minutes before the fill-up was typed. This is its real report, a few
  // drops more than what was typed.
  const told = await pump(1, 20.006, 5, 100.03, {
    dataHora: new Date(Date.now() - 32 * 60_000).toISOString(),
    encerranteInicial: 7000,
    encerranteFinal: 7020.006,
  });
  // The typed record takes over the meter readings and keeps its id. It was sold for 100.00 and
  // stays so, although the pump says 100.03.
  expect(told).toMatchObject({
    id: typed.id,
    situacao: "SITUACAO_VENDIDO",
    valorVendido: 100,
    encerranteFinal: 7020.006,
  });
});

it("what was marked as a test or deleted by mistake waits for its sale again", async () => {
  const fillUp = await pump(1, 40, 5.899, 235.96);
  // Marks the fill-up as a test, or takes the mark back when called with true.
  const test = async (desfaz?: boolean) => post(ana, `/posto/abastecimentos/${fillUp.id}/afericao`, { desfaz });
  await test();
  await test(true);
  expect(await stateOf(fillUp)).toBe("SITUACAO_PENDENTE");
  await station.call(ana, "DELETE", `/posto/abastecimentos/${fillUp.id}`);
  // Restored from the history after being deleted, the fill-up can be reserved and sold for its
  // old amount.
  await post(ana, "/audit/restore", { module: "abastecimento", recordId: fillUp.id });
  const order = await add(ana, await sale(ana), await reserve(ana, fillUp));
  expect(order.valorTotal).toBe(235.96);
  // Taking back a mark that isn't there must not pull the fill-up out of the sale that it is in by
  // now.
  await test(true);
  expect(await stateOf(fillUp)).toBe("SITUACAO_EM_VENDA");
});

it("closing a day again brings what came after its sheet, and the next day goes on from there", async () => {
  const [day, next] = ["2025-05-08", "2025-05-09"];
  const ethanol = ana
    .records(ProdutoSchema)
    .create({ nome: "Etanol", codigoAnp: "810101001", valorUnitario: 4, un: "LT", situacao: "ATIVO" }).id!;
  const old = ana
    .records(ProdutoSchema)
    .create({ nome: "Diesel S500", codigoAnp: "820101012", valorUnitario: 5, un: "LT", situacao: "ATIVO" }).id!;
  // Nozzles 41 and 42 have the ethanol; 43 has a product that is then taken off the register,
  // which closing the day has to mention.
  for (const [numero, produtoId] of [
    [41, ethanol],
    [42, ethanol],
    [43, old],
  ] as const)
    await post(ana, "/bicos/create", { bico: { numero, numBomba: "14", numTanque: "14", produtoId } });
  ana.records(ProdutoSchema).hide(old);
  await post(ana, "/posto/tanques/create", { tanque: { numero: 14, nome: "T14", produtoId: ethanol } });
  const level = (dataHora: string, volume: number) =>
    post(agent, "/posto/medicoes/recebe", { leituras: [{ tanqueNumero: 14, volume, dataHora }] });
  // Reports a fill-up with its readings: it starts at from, and the meter goes on by the volume.
  const give = (nozzle: number, dataHora: string, from: number, volume: number) =>
    pump(nozzle, volume, 4, volume * 4, { dataHora, encerranteInicial: from, encerranteFinal: from + volume });
  // Closes a day and picks out the sheet of the ethanol, since the answer covers the other fuels
  // too.
  const close = async (data: string) => {
    const { lmcs, avisos = [] } = await post<{ lmcs: LmcJson[]; avisos?: string[] }>(ana, "/posto/lmc/fecha-dia", {
      data,
    });
    return { sheet: lmcs.find(({ produtoId }) => produtoId === ethanol)!, avisos: avisos.join() };
  };
  const save = async (lmc: LmcJson) =>
    (await station.call<{ lmc: LmcJson }>(ana, "PUT", "/posto/lmc/update", { id: lmc.id, lmc })).lmc;

  // Saved at noon, with a receipt that somebody typed.
  await level("2025-05-07T23:00:00-03:00", 5000);
  await level(`${day}T12:00:00-03:00`, 4900);
  await give(41, `${day}T10:00:00-03:00`, 1000, 100);
  // At noon the sheet knows the 100 litres sold so far and the reading of 4900.
  const { lmc: noon } = await post<{ lmc: LmcJson }>(ana, "/posto/lmc/preenche", { data: day, produtoId: ethanol });
  const entradas = [{ numeroNf: "9", dataNf: day, numeroTanque: 14, volumeRecebido: 1000 }];
  await post(ana, "/posto/lmc/create", { lmc: { ...noon, entradas, observacoes: "Descarga às 15 h" } });
  // After the sheet was saved, 300 more litres are sold and the evening's measurement comes in.
  await give(41, `${day}T18:00:00-03:00`, 1100, 300);
  await level(`${day}T23:00:00-03:00`, 5600);
  await give(41, `${next}T10:00:00-03:00`, 1400, 50);
  const first = await close(day);
  // Closing brings the sheet up to date and keeps what was typed: 5000 + 1000 - 400 = 5600, just
  // what was measured, so there is no loss.
  expect(first.sheet).toMatchObject({
    vendasDiaQtde: 400,
    totalRecebido: 1000,
    estoqueFechamento: 5600,
    perdaSobra: 0,
    observacoes: "Descarga às 15 h",
  });
  expect(first.avisos).toContain("Diesel S500: o produto não está mais no cadastro");
  const following = await close(next);
  expect(following.sheet).toMatchObject({ estoqueAbertura: 5600, vendasDiaQtde: 50 });

  // A pump that was silent reports: whoever keeps the book hears of it once.
  const told = () => inboxOf(ana, ana.user.id!).filter(({ title }) => title?.startsWith("LMC de 08/05/2025")).length;
  // Counted before, as the late reports are expected to add exactly one notice.
  const before = told();
  // Two late reports for the day that was closed, 30 and 40 litres, from the nozzle that had been
  // silent.
  await give(42, `${day}T20:00:00-03:00`, 700, 30);
  await give(42, `${day}T21:00:00-03:00`, 730, 40);
  expect(told()).toBe(before + 1);
  // 400 + 30 + 40 = 470 litres leave 5530 in the book. Measured were 5600, so the sheet shows a
  // gain of 70 until somebody corrects the stock.
  expect((await close(day)).sheet).toMatchObject({ vendasDiaQtde: 470, perdaSobra: 70 });

  // What somebody types stays, and a corrected stock is that of the next morning.
  const typed = await save({ ...(await close(day)).sheet, estoqueFechamento: 5530 });
  expect(typed).toMatchObject({ estoqueFechamento: 5530, perdaSobra: 0 });
  // The number of stored versions of the sheet. It tells whether closing the day again has written
  // anything.
  const versions = () => ana.records(LmcSchema).versions(typed.id!).length;
  const count = versions();
  // Closing again keeps the typed 5530 over the measured 5600, and without news it writes no new
  // version.
  expect([(await close(day)).sheet.estoqueFechamento, versions()]).toEqual([5530, count]);
  // The next day had opened with 5600. Closed again, it follows the corrected stock.
  const { sheet: after } = await close(next);
  expect(after.estoqueAbertura).toBe(5530);

  // Made again, a sheet has its place in the book.
  await station.call(ana, "DELETE", `/posto/lmc/${typed.id}`);
  // Deleted and made anew, the sheet gets its old number back, so the numbering of the book has no
  // gap.
  expect((await close(day)).sheet.numero).toBe(typed.numero);
});

it("fuel that asks for no sale is told of, and who may not correct it types no price of his own", async () => {
  // May enter fill-ups and mark them as tests, but has no right to correct them.
  const permissions = { "posto.abastecimento.cria": {}, "posto.abastecimento.afere": {} };
  const { id: groupId } = ana.records(UserGroupSchema).create({ name: "Pista", permissions });
  const orgs = { posto: { ...memberOf("posto", "cashier"), groupId } };
  station.system.users.create(
    { name: "Caio", email: "c@x.example", username: "caio", defaultOrgId: "posto", orgs },
    "caio",
  );
  const caio = station.as("caio");
  const told = () => inboxOf(ana, ana.user.id!).map(({ title = "", body = "" }) => `${title} ${body}`);
  // 100 litres for 1.00 in all. Whoever lacks the right to correct can't set a price per litre
  // himself, so this is refused.
  const typed = { numBico: 2, volume: 100, precoUnitario: 0.01 };
  expect(await outcome(post(caio, "/posto/abastecimentos/registra", { abastecimento: typed }))).toContain("O litro");

  const sold = await pump(1, 10, 5.899, 58.99);
  await pay(ana, await add(ana, await sale(ana), sold), 58.99);
  const [test, waiting] = [await pump(1, 40, 5.899, 235.96), await pump(1, 31, 5.899, 182.87)];
  // A test takes 40 litres out of the sales. The admin is told who marked it, and what it was
  // worth: 40 × 5.899 = 235.96.
  await post(caio, `/posto/abastecimentos/${test.id}/afericao`);
  expect(told().join()).toMatch(/Caio: R\$\s235,96 .*Aferição, bico 1: 40,000 L/);
  // Seven hours later the 31 litres are still unsold. The rule runs twice and has to tell of them
  // once.
  vi.useFakeTimers({ now: Date.now() + 7 * 3_600_000, toFake: ["Date"] });
  tellUnsoldFuel(ana);
  tellUnsoldFuel(ana);
  const notices = told().filter((text) => text.includes("sem venda"));
  expect(notices).toHaveLength(1);
  expect(notices[0]).toContain("31,000 L");
  // The notice changes nothing about the fill-up, which goes on waiting for a sale.
  expect(await stateOf(waiting)).toBe("SITUACAO_PENDENTE");
});

it("what somebody reports with the agent's token, to pay less, takes the place of no genuine report", async () => {
  // The agent's report says that nozzle 1 charges 0.01. Such a price must not open the way for a
  // fill-up that is typed at 0.01.
  await post(agent, "/posto/pista/estado", { bicos: [{ numero: 1, preco: 0.01 }] });
  const typed = { numBico: 1, volume: 100, precoUnitario: 0.01 };
  expect(await outcome(post(station.as("caio"), "/posto/abastecimentos/registra", { abastecimento: typed }))).toContain(
    "O litro",
  );
  // The number that pump() will give to its next report, taken here before pump() uses it.
  const next = `f${fillUpNumber + 1}`;
  const report = { origemId: next, numBico: 1, volume: 50, dataHora: new Date().toISOString() };
  // Two reports under that number come first, one marked as a test and one at 0.01 a litre. The
  // genuine report has the same nozzle and litres and must not be taken for a repetition of
  // either.
  for (const forged of [{ tipo: "TIPO_AFERICAO", valorTotal: 294.95 }, { precoUnitario: 0.01 }])
    await post(agent, "/posto/abastecimentos/recebe", {
      marca: "Digitado",
      abastecimentos: [{ ...report, ...forged }],
    });
  await pump(1, 50, 5.899, 294.95);
  const { abastecimentoList = [] } = await post<{ abastecimentoList?: AbastecimentoJson[] }>(
    ana,
    "/posto/abastecimentos/pendentes",
  );
  // 50 litres at 0.01 are 0.50, and at 5.899 they are 294.95. Both wait side by side; their order
  // doesn't matter.
  expect(abastecimentoList.filter(({ origemId }) => origemId === next).map(({ valorTotal }) => valorTotal)).toEqual(
    expect.arrayContaining([0.5, 294.95]),
  );
});

it("what was typed by hand for less than the pump shows is told, whether the sale is paid before its report or after", async () => {
  const user = { name: "Ciro", email: "ciro@x.example", username: "ciro", defaultOrgId: "posto" };
  station.system.users.create({ ...user, orgs: { posto: memberOf("posto", "cashier") } }, "ciro");
  const ciro = station.as("ciro", "posto");
  // Unlike the cash method of beforeAll, this one isn't exempt from the cash drawer.
  const { id: money } = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Gaveta", tipoPagamento: "DINHEIRO", disponivelVenda: true });
  const fuels = ana.records(ProdutoSchema);
  // Sets a known price of 5.799 for the litre, since an earlier test has changed it, and adds a
  // wholesale price of 5.20.
  fuels.update(diesel, { ...fuels.get(diesel), valorUnitario: 5.799, precoVendaAtacado: 5.2 });
  // Picks the admin's notices about this cashier by how their title begins, and keeps just the
  // titles.
  const told = () => inboxOf(ana, "posto.admin").flatMap(({ title }) => (title!.startsWith("Ciro") ? title! : []));
  const sell = (quantidade: number, tabelaPreco = "") =>
    sale(ciro, { tabelaPreco, produtos: [{ produtoId: diesel, quantidade, postoNumBico: "1" }] });
  // At the wholesale price 100 litres cost 520.00, while the pump shows 579.90. The report is
  // there before the payment, and the difference of 59.90 is told.
  const cheap = await sell(100, "atacado");
  await pump(1, 100, 5.799, 579.9);
  await pay(ciro, cheap, 520, money);
  expect(told()).toEqual(["Ciro: R$ 59,90 em devoluções, descontos e retiradas hoje"]);
  // This time the sale is paid first: 200 × 5.799 = 1159.80. The report then shows 1179.80, which
  // is 20.00 more. The day's one notice goes up to 59.90 + 20.00 = 79.90.
  await pay(ciro, await sell(200), 1159.8, money);
  await pump(1, 200, 5.899, 1179.8);
  expect(told()).toEqual(["Ciro: R$ 79,90 em devoluções, descontos e retiradas hoje"]);
  // Some pumps show the credit price to those who pay the cash price.
  const { precoAvista = 0 } = ana.records(BicoSchema).first({ match: { numero: 1 } })!;
  const produtos = [{ produtoId: diesel, quantidade: 300, valorUnitario: precoAvista, postoNumBico: "1" }];
  // Paid at the nozzle's own cash price. The pump then shows 0.10 more for each of the 300 litres,
  // 30.00 in all, which is no loss, so the notice stays at 79.90.
  await pay(ciro, await sale(ciro, { produtos }), 300 * precoAvista, money);
  await pump(1, 300, precoAvista + 0.1, 300 * precoAvista + 30);
  expect(told()).toEqual(["Ciro: R$ 79,90 em devoluções, descontos e retiradas hoje"]);
});
