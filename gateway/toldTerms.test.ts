/** Whoever lets the company earn less with contracts and rentals is told of. */
import { afterAll, expect, it, vi } from "vitest";
import { type PedidoJson, PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { VehicleSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { startOf, today } from "../src/core/money/days.ts";
import { addDays } from "../src/core/money/dueDates.ts";
import { Context } from "./core/context.ts";
import { openShop } from "./gainsShop.ts";

/**
 * Plays gateway requests against one shop that lives through all four tests and checks what the
 * owner is told when an employee changes a contract, card or rental so that it brings less. The
 * boss's own requests set up the normal case. Somebody hired under a fresh name then makes the
 * change, so toldOf can pick out that person's notices although the tests share one inbox.
 * Permissions are opened with allow at the start of a test and taken back through the function it
 * returns. Where lateness matters, the tests move the clock themselves.
 */
const { shop, boss, hire, allow, post, toldOf } = await openShop();
afterAll(() => shop.close());

it("a contract that brings less from now on is told with a month of it", async () => {
  const forbid = allow("vendas.contrato.consulta", "vendas.contrato.cria", "vendas.contrato.altera");
  // Two services make a month worth 910 + 120 = 1030, so the expected sums can only come out right
  // if all lines of the contract are added up.
  const [servicoId, small] = [910, 120].map(
    (valorUnitario) => boss.records(ServicoSchema).create({ nome: `Plano ${valorUnitario}`, valorUnitario }).id,
  );
  const { id: amanda } = boss.records(PersonSchema).create({ name: "Amanda" });
  // Signs a contract that starts and falls due today, and returns it as the store has it
  // afterwards, with its service lines as the change request further down needs them. The defaults
  // describe the harmless contract, a monthly one by the boss; only Dora and Elias sign on other
  // terms.
  const sign = async (by = boss, recurrenceIncrement = 1, type = "CONTRACT_TYPE_PRE_PAID") => {
    const dates = { startDate: startOf(today()), dueDate: startOf(today()) };
    const contract = { type, recurrenceType: "MONTHLY", recurrenceIncrement, ...dates };
    const servicos = [servicoId, small].map((id) => ({ servicoId: id, quantidade: 1 }));
    const body = { pedido: { tipo: "TIPO_CONTRACT", pessoa: { id: amanda }, servicos, contract } };
    const { id } = (await post<{ pedido: PedidoJson }>(by, "/pedidos", body)).pedido;
    const payments = [{ formaPagamentoId: "cash", valorPago: 1030 }];
    // Only a prepaid contract is paid on signing. Elias's postpaid one gets no payment and must
    // still be told with the same sum as Dora's.
    if (type.endsWith("PRE_PAID")) await post(by, `/pedidos/${id}/payments`, { payments });
    return boss.records(PedidoSchema).get(id!);
  };
  // Reduces each notice to its amount. The space after R$ is matched with \s because currency
  // formatting may put a no-break space there.
  const told = (name: string) => toldOf(name).map((title) => /R\$\s(\S+)/.exec(title)?.[1]);
  const stopped = (await sign()).id;
  const status = { status: "CONTRACT_STATUS_SUSPENDED", reason: "Viajou" };
  await post(hire("Zilda"), `/pedidos/${stopped}/contract-status`, status);
  const { id: yearly, servicos: services } = await sign();
  // The same services at the same price, but for a year instead of a month: 1030 / 12 = 85,83 a
  // month, which leaves 1030 - 85,83 = 944,17 less for Abel.
  const change = { services, recurrenceType: "YEARLY", recurrenceIncrement: 1 };
  await post(hire("Abel"), `/pedidos/${yearly}/contract-services`, change);
  const { id: ending } = await sign();
  // The mask names the one field that is to change, so the rest of the contract isn't meant to be
  // touched by this partial body.
  const end = {
    pedido: { contract: { autoRenewDisabled: true } },
    updateMask: { paths: ["contract.autoRenewDisabled"] },
  };
  await post(hire("Bento"), `/pedidos/${ending}`, end, "PUT");
  // Another day of the month is no news, and another year is.
  const { id: delayed } = await sign();
  // Both calls move the same contract, one after the other. 45 days must stay silent, while 360
  // days cost a whole month of 1030.
  const due = (by: Context, days: number) =>
    post(by, `/pedidos/${delayed}/due-date`, { dueDate: startOf(addDays(today(), days)) });
  await due(hire("Célio"), 45);
  await due(hire("Davina"), 360);
  await sign(hire("Dora"), 60);
  await sign(hire("Elias"), 60, "CONTRACT_TYPE_POST_PAID");
  // The order of the names matches that of the sums. Célio's empty list is the counterexample: he
  // has changed a contract too, but nothing worth telling.
  expect(["Zilda", "Abel", "Bento", "Célio", "Davina", "Dora", "Elias"].map(told)).toEqual([
    ["1.030,00"],
    ["944,17"],
    ["1.030,00"],
    [],
    ["1.030,00"],
    ["1.027,16"],
    ["1.027,16"],
  ]);
  forbid();
});

it("a membership card for years at the price of a month is told", async () => {
  const forbid = allow("vendas.carteirinha.consulta", "vendas.carteirinha.cria", "vendas.carteirinha.altera");
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Sócio", valorUnitario: 100 });
  // Each card gets a customer of its own and is paid with 100, however many months it runs, so
  // only the length differs between the three.
  const join = async (by: Context, recurrenceIncrement: number) => {
    const { id } = boss.records(PersonSchema).create({ name: "Sócia" });
    const contract = { recurrenceType: "MONTHLY", recurrenceIncrement };
    const servicos = [{ servicoId, quantidade: 1 }];
    const body = { pedido: { tipo: "TIPO_CONTRACTSALES", pessoa: { id }, servicos, contract } };
    const card = (await post<{ pedido: PedidoJson }>(by, "/pedidos", body)).pedido;
    await post(by, `/pedidos/${card.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 100 }] });
  };
  // The boss sells a card for one month first, and Fred repeats exactly that, which must not be
  // told. Greta gives sixty months for the same 100.
  await join(boss, 1);
  await join(hire("Fred"), 1);
  await join(hire("Greta"), 60);
  forbid();
  // The pattern leaves the last digits open: any sum from 90,00 to 99,99 passes, which is nearly
  // the whole price of 100.
  expect([toldOf("Fred"), toldOf("Greta")]).toEqual([
    [],
    [expect.stringMatching(/^Greta: R\$\s9\d,\d\d em devoluções/)],
  ]);
});

it("what is let off of a late month of a contract is told, also where its terms are taken away", async () => {
  const forbid = allow("vendas.contrato.consulta", "vendas.contrato.cria", "vendas.contrato.altera");
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Mensalidade", valorUnitario: 1000 });
  const start = Date.now() + 200 * 86_400_000;
  // Only Date is faked, so that real timers go on running and the awaited requests can finish.
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  const dates = { startDate: startOf(today()), dueDate: startOf(today()) };
  const contract = { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", multaPercentual: 10, ...dates };
  const pedido = { tipo: "TIPO_CONTRACT", servicos: [{ servicoId, quantidade: 1 }], contract };
  const { id } = (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido })).pedido;
  // Twenty days after the due date the month of 1000 is late, and the fine of 10 percent comes to
  // 100. Edu sets the percentage to 0 only now, so those 100,00 are what he has let off.
  vi.setSystemTime(start + 20 * 86_400_000);
  const body = { pedido: { contract: { multaPercentual: 0 } }, updateMask: { paths: ["contract.multaPercentual"] } };
  await post(hire("Edu"), `/pedidos/${id}`, body, "PUT");
  vi.useRealTimers();
  forbid();
  expect(toldOf("Edu")).toEqual([expect.stringMatching(/^Edu: R\$\s100,00 em devoluções/)]);
});

it("a car that has driven on after its return was out for longer, and its days are told", async () => {
  const start = Date.now() + 40 * 86_400_000;
  // Days are counted from the faked start and may be fractions: 1.9 is shortly before the agreed
  // end on day 2.
  const at = (day: number) => new Date(start + day * 86_400_000);
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  boss.records(VehicleSchema).create({ make: "Fiat", model: "Mobi", dailyRate: 150, status: 1 }, "mobi");
  const forbid = allow("vendas.rentcar.consulta", "vendas.rentcar.cria", "vendas.rentcar.altera");
  hire("Tadeu");
  const rentCar = { vehicleId: "mobi", startDate: at(0).toISOString(), endDate: at(2).toISOString() };
  const pedido = { tipo: "TIPO_RENT_CAR", rentCar };
  const { id } = (await post<{ pedido: PedidoJson }>(shop.as("tadeu"), "/pedidos", { pedido })).pedido;
  await post(shop.as("tadeu"), `/rentcar/${id}/rates`, {});
  // Moves the clock to the day of the return before completing the rental, since the request
  // carries only the odometer and no time.
  const returned = (day: number, finalOdometer: number) => {
    vi.setSystemTime(at(day));
    return post(shop.as("tadeu"), `/rentcar/${id}/complete`, { finalOdometer });
  };
  // A return within the agreed two days is no news. The same rental is then completed again on day
  // 4 with 700 instead of 300 on the odometer: two more days at 150 make the 300,00 told.
  await returned(1.9, 300);
  expect(toldOf("Tadeu")).toEqual([]);
  await returned(4, 700);
  expect(toldOf("Tadeu")).toEqual([expect.stringMatching(/^Tadeu: R\$\s300,00 em devoluções/)]);
  // So are days that were charged in hundredths.
  hire("Ulisses");
  const [startDate, endDate] = [at(5).toISOString(), at(7).toISOString()];
  const next = { pedido: { tipo: "TIPO_RENT_CAR", rentCar: { ...rentCar, startDate, endDate } } };
  const { id: cheap } = (await post<{ pedido: PedidoJson }>(shop.as("ulisses"), "/pedidos", next)).pedido;
  await post(shop.as("ulisses"), `/rentcar/${cheap}/rates`, {});
  // The quantity of the daily rate falls to 0.01. Two days are worth 300, 0.01 of a day only 1,50,
  // and the difference is the 298,50 expected below.
  const service = { ...boss.records(PedidoSchema).get(cheap!).servicos![0], quantidade: 0.01 };
  await post(shop.as("ulisses"), `/pedidos/${cheap}/servicos/diaria`, { service }, "PUT");
  vi.setSystemTime(at(7));
  await post(shop.as("ulisses"), `/rentcar/${cheap}/complete`, { finalOdometer: 900 });
  vi.useRealTimers();
  forbid();
  expect(toldOf("Ulisses")).toEqual([expect.stringMatching(/^Ulisses: R\$\s298,50 em devoluções/)]);
});
