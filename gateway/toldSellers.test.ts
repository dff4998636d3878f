/** Who earns what another one had sold or done is told of. */
import { afterAll, expect, it, vi } from "vitest";
import { type MessageJson } from "#schema/apps/message/message_pb.js";
import { EventSchema } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import type { DevolucaoJson, ItensPedidoResponseJson } from "#schema/devolucao/devolucao_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { type PedidoJson, PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { type PersonJson, PersonSchema } from "#schema/person/person_pb.js";
import type { RdoJson } from "#schema/rdo/rdo_pb.js";
import { GoalSchema } from "#schema/salestarget/salestarget_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { Context } from "./core/context.ts";
import { outcome } from "./core/testCompanies.ts";
import { openShop } from "./gainsShop.ts";

/**
 * One shop serves all the tests, so what one test records or has told is still there in the next.
 * New tests need names of their own, because toldOf picks lines by name and the expected lists and
 * sums are exact. The product "grinder" and the payment method "cash" come with the shop; one
 * grinder sells for 689, the figure behind the amounts below.
 */
const { shop, boss, hire, allow, post, toldOf, sell } = await openShop();
afterAll(() => shop.close());

it("a seller hears that a colleague has sold what he had offered, and the shop that customers are left without any contact", async () => {
  // Logins and person records are made apart. What hire returns is who sends a request, while the
  // records created below supply the ids that orders name as vendedor.
  const [fausto, silvano] = [hire("Fausto"), hire("Silvano")];
  const people = boss.records(PersonSchema);
  const [his, own] = ["Fausto", "Silvano"].map((name) =>
    people.create({ name, tags: [{ value: "salesman" }], vendedor: { comissao: 5 } }),
  );
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  // This salesman has a record but no login is hired for him, so he stands for a counter that
  // several people may sell under.
  const nobody = people.create({ name: "Vendas Balcão", tags: [{ value: "salesman" }] }).id;
  // Whoever buys as "Consumidor final" is mostly somebody else.
  for (const name of ["Cliente dele", "Consumidor final"]) {
    const buyer = { pessoa: { id: people.create({ name }).id } };
    await post(fausto, "/pedidos", { pedido: { tipo: "orc", produtos, ...buyer, vendedor: { id: his!.id } } });
    // Fausto's offer is followed by a hundred newer ones without products for the same buyer,
    // fifty under Silvano (odd numbers) and fifty under the counter (even numbers). The offer must
    // still be found behind them, so a lookup that reads just the latest few would fail here.
    for (let more = 0; more < 100; more++)
      await post(silvano, "/pedidos", {
        pedido: { tipo: "orc", ...buyer, vendedor: { id: more % 2 ? own!.id : nobody } },
      });
    await sell(silvano, { ...buyer, vendedor: { id: own!.id } });
  }
  // Nor is a customer somebody else whose name is only typed.
  const typed = people.create({ name: "Ivone Paz" });
  const vendedorDele = { id: his!.id };
  await post(fausto, "/pedidos", {
    pedido: { tipo: "orc", produtos, pessoa: { id: typed.id }, vendedor: vendedorDele },
  });
  // Neither sale carries a customer id. "Ivone Paz" equals the name on the record that Fausto's
  // offer points to and is told; "Ivo Paz" merely resembles it and must stay silent.
  for (const nome of ["Ivone Paz", "Ivo Paz"]) await sell(silvano, { pessoa: { nome }, vendedor: { id: own!.id } });
  // So does whoever has looked at a machine that another one repairs, and not at the next car of the same owner.
  const pessoa = { id: people.create({ name: "Frota" }).id };
  // The owner is the same in each repair, so the serial number alone tells the machines apart.
  const repair = (numeroSerie: string, { id }: PersonJson) => ({
    ...{ tipo: "os", os: { numeroSerie }, pessoa, vendedor: { id } },
  });
  await post(boss, "/pedidos", { pedido: { produtos, ...repair("ABC-1D23", his!) } });
  // The first plate is another car of the same owner and yields nothing. The second equals
  // ABC-1D23 once case and hyphen are disregarded, so that sale counts as one of the machine
  // Fausto had.
  for (const plate of ["XYZ9W87", "abc1d23"]) await sell(boss, repair(plate, own!));
  // The list is exact in length and order. A line for "Consumidor final", for "Ivo Paz" or for the
  // other car would break it just as a lost one would.
  expect(toldOf("comprou o que estava em", "fausto")).toEqual(
    ["Cliente dele", "Ivone Paz", "Frota"].map((name) => expect.stringMatching(name)),
  );

  // Colleagues help out with each other's customers, and with whoever has an appointment.
  const market = people.create({ name: "Mercado", cliente: { vendedorId: his!.id } });
  // The appointment below names a resource, not a person; personId is what leads from it to
  // Fausto.
  const { id: resourceId } = boss.records(ResourceSchema).create({ name: "Fausto", personId: his!.id });
  const guest = people.create({ name: "Rita" });
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Luzes", valorUnitario: 160 });
  // The visit starts now and lasts one minute (60,000 ms), so it is current when the sale to Rita
  // is made.
  const [startTime, endTime] = [0, 60_000].map((more) => new Date(Date.now() + more).toISOString());
  const visit = {
    title: "Luzes",
    scheduleId: "salao",
    customerId: guest.id,
    serviceId: servicoId,
    resources: [{ resourceId }],
  };
  boss.records(EventSchema).create({ ...visit, startTime, endTime });
  const vendedor = { id: own!.id };
  await sell(silvano, { pessoa: { id: market.id }, vendedor });
  // The service sold is the very one the appointment was booked for, and no product goes with it.
  // Together with the sale to the customer assigned to Fausto this makes the two that the next
  // line expects in a single message.
  await sell(silvano, { pessoa: { id: guest.id }, vendedor, produtos: [], servicos: [{ servicoId, quantidade: 1 }] });
  expect(toldOf("a clientes seus", "fausto")).toEqual(["Silvano ganha com 2 vendas a clientes seus hoje"]);

  for (let number = 0; number < 5; number++) {
    const { id } = people.create({ name: `Vazio ${number}`, contacts: [{ phone: `3198888000${number}` }] });
    // The mask names contacts, so the empty list is a change in itself and wipes the phone number.
    // Without that path an empty list could pass for a field left alone.
    await post(silvano, "/pessoas", { id, person: { contacts: [] }, updateMask: { paths: ["contacts"] } }, "PUT");
  }
  // Five separate requests end up as one line with a running count, not as five lines.
  expect(toldOf("Silvano apagou os contatos")).toEqual(["Silvano apagou os contatos de 5 clientes hoje"]);
});

it("nor is an offer out of the way because a colleague has merged it, or made it out to somebody else", async () => {
  const [olga, bento] = [hire("Olga"), hire("Bento")];
  const [hers, his] = ["Olga", "Bento"].map((name) => ({
    id: boss.records(PersonSchema).create({ name, tags: [{ value: "salesman" }] }).id!,
  }));
  const buyer = (name: string) => ({ id: boss.records(PersonSchema).create({ name }).id! });
  const quote = async (by: Context, vendedor: { id: string }, pessoa: { id: string }) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const pedido = { tipo: "orc", produtos, vendedor, pessoa };
    return (await post<{ pedido: PedidoJson }>(by, "/pedidos", { pedido })).pedido.id!;
  };
  const [nara, hugo] = [buyer("Nara Pires"), buyer("Hugo Vaz")];
  // Both sellers have an offer open for Nara. Merging them under Bento takes Olga's offer out of
  // its place before the sale, and she must hear of the sale all the same.
  const ids = [await quote(bento, his!, nara), await quote(olga, hers!, nara)];
  await post(bento, "/pedidos/mescla", { tipo: "orc", ids, pessoaId: nara.id, vendedorId: his!.id });
  await sell(bento, { pessoa: nara, vendedor: his });
  const body = { pedido: { pessoa: buyer("Lia Melo") }, updateMask: { paths: ["pessoa"] } };
  // Here nothing is sold. Changing the customer on Olga's offer from Hugo to Lia is what she is
  // told of, since a later sale to Hugo would no longer meet an offer of hers.
  await post(bento, `/pedidos/${await quote(olga, hers!, hugo)}`, body, "PUT");
  expect(toldOf("", "olga")).toEqual([
    expect.stringMatching("Nara Pires comprou o que estava em"),
    expect.stringMatching("agora é para Lia Melo"),
  ]);
});

it("a sale without a seller that somebody takes for his goal is told, also where nobody earns a commission", async () => {
  const caio = hire("Caio");
  const tags = [{ value: "salesman" }];
  // These records have no vendedor.comissao, unlike those in the first test, so a goal is the one
  // thing Caio could gain by.
  const [own, ...colleagues] = ["Caio", "Dora"].map((name) => boss.records(PersonSchema).create({ name, tags }));
  const claim = async () => {
    const produtos = [{ id: "one", produtoId: "grinder", quantidade: 1 }];
    // The boss enters the order without a seller; Caio then puts himself on it through a masked
    // update that touches nothing else.
    const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { produtos } });
    const vendedor = { id: own!.id, nome: "Caio" };
    const body = { pedido: { vendedor }, updateMask: { paths: ["vendedor"] } };
    await post(caio, `/pedidos/${pedido.id}`, body, "PUT");
  };
  // The goal runs from one day before now to one day after (86,400,000 ms each way), so a sale
  // made during the test falls inside it.
  const goal = (people: PersonJson[]) => ({
    status: "GOAL_STATUS_ACTIVE" as const,
    startDate: new Date(Date.now() - 86_400_000).toISOString(),
    endDate: new Date(Date.now() + 86_400_000).toISOString(),
    salespeople: people.map(({ id }) => ({ salespersonId: id })),
  });
  // With a goal that lists Dora alone, Caio gains nothing by the claim and nobody is told.
  boss.records(GoalSchema).create({ name: "Dora", ...goal(colleagues) });
  await claim();
  expect(toldOf("Caio")).toEqual([]);
  boss.records(GoalSchema).create({ name: "Todos", ...goal([own!, ...colleagues]) });
  await claim();
  // The amount is one grinder, not two: the first claim came before Caio had a goal and is not
  // added afterwards.
  expect(toldOf("Caio")).toEqual(["Caio: R$ 689,00 para a própria meta em vendas que não tinham vendedor hoje"]);
  // Nor does he get out of it as somebody whom nobody knows as a seller.
  expect(await outcome(post(caio, "/pessoas", { id: own!.id, person: { ...own, tags: [] } }, "PUT"))).toMatch(
    "PERMISSION_DENIED",
  );
});

it("a seller hears who has taken his deals, and whoever sets commissions if he has left", async () => {
  const groups = boss.records(UserGroupSchema);
  const sales = groups.get("sales");
  const rights = { "crm.deal.consulta": {}, "crm.deal.cria": {}, "crm.deal.altera": {}, "crm.deal.exclui": {} };
  // The old permissions are spread first so that the group keeps them beside the four deal rights.
  // The group belongs to the shared shop, so the tests below run with the wider rights too.
  groups.update("sales", { ...sales, permissions: { ...sales.permissions, ...rights } });
  await post(boss, "/crm/pipelines", { pipeline: { name: "Vendas", stages: [{ name: "Novo" }] } });
  const [fabio, elsa] = [hire("Fábio"), hire("Elsa")];
  // Zeca has a person record but no login is hired for him, which makes him the seller who has
  // left.
  const [his, hers, gone] = ["Fábio", "Elsa", "Zeca"].map(
    (name) => boss.records(PersonSchema).create({ name, tags: [{ value: "salesman" }] }).id!,
  );
  const enter = async (title: string, responsibleId: string) => {
    const deal = { title, dealData: { responsibleId } };
    return (await post<{ deal: MessageJson }>(elsa, "/crm/deals", { deal })).deal;
  };
  const change = (deal: MessageJson, responsibleId: string) => {
    // The mask replaces dealData as a whole, so the other fields are copied along and only the
    // responsible person differs.
    const dealData = { ...deal.dealData, responsibleId };
    const body = { deal: { dealData }, updateMask: { paths: ["dealData"] } };
    return post(fabio, `/crm/deals/${deal.id}`, body, "PUT");
  };
  await change(await enter("Dez moedores", hers!), his!);
  await change(await enter("Um moedor", hers!), his!);
  await post(fabio, `/crm/deals/${(await enter("Mesa", hers!)).id}`, {}, "DELETE");
  // Zeca can't be told himself, so these two moves are expected as one line with the count 2 for
  // whoever sets commissions.
  for (const title of ["Balança", "Torrador"]) await change(await enter(title, gone!), his!);
  // What is his own or nobody's is his to take.
  await change(await enter("Caneca", his!), hers!);
  await change(await enter("Filtro", ""), his!);
  // Elsa's two lost deals share one line and the deleted one has its own. "Caneca", which Fábio
  // gave away, and "Filtro", which belonged to nobody, must not raise either count.
  expect([toldOf("", "elsa"), toldOf("Fábio")]).toEqual([
    ["2 oportunidades suas agora são de Fábio", 'A oportunidade "Mesa" foi excluída'],
    ["2 oportunidades de Zeca agora são de Fábio"],
  ]);
});

it("a commission that changes hands by an exchange, or by the hand of a colleague, is told as if its new owner had taken it", async () => {
  const [ivo, iris, jana] = [hire("Ivo"), hire("Íris"), hire("Jana", "cashier")];
  // At 10 percent, one grinder of 689 earns 68.90, and two earn 137.80.
  const [his, hers] = ["Ivo", "Íris"].map((name) =>
    boss.records(PersonSchema).create({ name, tags: [{ value: "salesman" }], vendedor: { comissao: 10 } }),
  );
  const rita = boss.records(PersonSchema).create({ name: "Rita" });
  // One full exchange: the items of the sold order are looked up, Ivo returns the first of them,
  // the cashier settles the return as store credit, and Ivo enters a new order in his own name
  // that this credit pays. The steps depend on each other, as each takes its id from the one
  // before.
  const exchange = async (sold: string) => {
    const { itens } = await post<ItensPedidoResponseJson>(jana, "/devolucao/itens-pedido", { pedidoId: sold });
    const back = { pedidoId: sold, itens: [{ vendaItemId: itens![0]!.vendaItemId, quantidade: 1 }] };
    const { devolucao } = await post<{ devolucao: DevolucaoJson }>(ivo, "/devolucao/gera-from-pedido", back);
    await post(jana, `/devolucao/${devolucao.id}/finaliza`, { gerarCartaCredito: true });
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(ivo, "/pedidos", {
      pedido: { produtos, pessoa: { id: rita.id }, vendedor: { id: his!.id } },
    });
    const letter = boss.records(PaymentMethodSchema).first({ match: { tipoPagamento: "CARTA CREDITO" } })!;
    // The credit of 689 covers the new order exactly, so it is paid in full without other money.
    const payments = [{ formaPagamentoId: letter.id, valorPago: 689 }];
    await post(jana, `/pedidos/${pedido.id}/payments`, { payments });
  };
  await exchange(await sell(iris, { pessoa: { id: rita.id }, vendedor: { id: hers!.id } }));
  // Íris had sold the first order, so she hears of the return herself and nothing about Ivo is
  // reported. The next sale has no seller who could be told, and there the 68.90 that passes to
  // Ivo is reported.
  expect([toldOf("", "íris"), toldOf("Ivo")]).toEqual([["Itens de vendas suas foram devolvidos ou trocados"], []]);
  await exchange(await sell(jana, { pessoa: { id: rita.id } }));
  expect(toldOf("Ivo")).toEqual(["Ivo: R$ 68,90 de comissão em vendas que não tinham vendedor hoje"]);

  // Two do it for each other: one by the sale's seller, one by an item in place of the old one.
  const produtos = [{ id: "old", produtoId: "grinder", quantidade: 1 }];
  const enter = async () => (await post<{ pedido: PedidoJson }>(jana, "/pedidos", { pedido: { produtos } })).pedido.id;
  const body = { pedido: { vendedor: { id: hers!.id } }, updateMask: { paths: ["vendedor"] } };
  await post(ivo, `/pedidos/${await enter()}`, body, "PUT");
  expect(toldOf("Íris: ")).toEqual(["Íris: R$ 68,90 de comissão em vendas que não tinham vendedor hoje"]);
  const id = await enter();
  // The new item has the same product and quantity and differs in its id and its seller. It goes
  // in before the old one is deleted, so the order is never empty and its total ends where it
  // began.
  await post(ivo, `/pedidos/${id}/produtos`, { product: { ...produtos[0], id: "new", vendedorId: hers!.id } });
  await post(ivo, `/pedidos/${id}/produtos/old`, {}, "DELETE");
  // The second 68.90 joins the first in the same line, which shows that both ways of helping Íris
  // are added up under her name.
  expect(toldOf("Íris: ")).toEqual(["Íris: R$ 137,80 de comissão em vendas que não tinham vendedor hoje"]);
});

it("a commission is told where only its new owner would hear that the former one loses it, or others have done the work", async () => {
  const [nuno, diego] = [hire("Nuno"), hire("Diego")];
  const people = boss.records(PersonSchema);
  const seller = (name: string) => people.create({ name, tags: [{ value: "salesman" }], vendedor: { comissao: 10 } });
  const [own, otto] = [seller("Nuno"), seller("Otto")];
  const contacts = [{ id: "1", email: "nuno@x.example" }];
  // Nuno himself writes the contact on Otto's record. A message to Otto would thus go to an
  // address of Nuno's choosing, which is why the first claim below is told elsewhere too.
  await post(nuno, "/pessoas", { id: otto.id, person: { contacts }, updateMask: { paths: ["contacts"] } }, "PUT");
  // The boss enters an order, Diego may work on it, days may pass, and then Nuno takes it. The
  // result is all that has been told about Nuno so far, so later calls also show the lines of
  // earlier ones.
  const claim = async (pedido: PedidoJson, done?: PedidoJson, days = 0) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { id } = (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { produtos, ...pedido } })).pedido;
    const change = (by: Context, next: PedidoJson) =>
      post(by, `/pedidos/${id}`, { pedido: next, updateMask: { paths: Object.keys(next) } }, "PUT");
    if (done) await change(diego, done);
    // Only Date is replaced. Real timers keep running, so the awaited requests can still finish.
    if (days) vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + days * 86_400_000 });
    await change(shop.as("nuno"), { vendedor: { id: own.id } });
    return toldOf("Nuno");
  };
  const told = (amount: string) => [`Nuno: ${amount} de comissão em vendas que não tinham vendedor hoje`];
  expect(await claim({ tipo: "ped", vendedor: { id: otto.id } })).toEqual(told("R$ 68,90"));
  const forbid = allow("vendas.os.altera");
  // Nuno takes a service order at once and nobody else has worked on it, so the sum stays at 68.90
  // from the claim before.
  expect(await claim({ tipo: "os" })).toEqual(told("R$ 68,90"));
  // Diego's technical opinion means that another has done the work, so this claim adds its 68.90
  // and the line reads 137.80.
  expect(await claim({ tipo: "os" }, { os: { parecerTecnico: "Lâmina gasta" } })).toEqual(told("R$ 137,80"));
  // Nor does whoever does the work take it days after it came.
  expect(await claim({ tipo: "os" }, undefined, 2)).toEqual([...told("R$ 137,80"), ...told("R$ 68,90")]);
  // Or names himself its technician before, but not where the boss has done that.
  for (const isNamed of [false, true]) {
    const os = { responsavelTecnicoId: own.id };
    const { id } = (
      await post<{ pedido: PedidoJson }>(shop.as("loja.admin"), "/pedidos", {
        pedido: { tipo: "os", produtos: [{ produtoId: "grinder", quantidade: 1 }], ...(isNamed && { os }) },
      })
    ).pedido;
    // Date.now() already returns the moved time, so each round goes two more days on from the
    // last. The round where Nuno names himself technician therefore gets a line of its own, the
    // third in the list below, while the round where the admin had named him adds none.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 86_400_000 });
    for (const next of [{ os }, { vendedor: { id: own.id } }])
      await post(shop.as("nuno"), `/pedidos/${id}`, { pedido: next, updateMask: { paths: Object.keys(next) } }, "PUT");
  }
  expect(toldOf("Nuno")).toEqual([...told("R$ 137,80"), ...told("R$ 68,90"), ...told("R$ 68,90")]);
  // The real clock has to be back before the next test, which would otherwise run days ahead.
  vi.useRealTimers();
  forbid();
});

it("hours of finished reports that nobody was charged are told once their order ends", async () => {
  const nilo = hire("Nilo");
  boss.records(ServicoSchema).create({ nome: "Hora técnica", codigo: "HT", valorUnitario: 100 });
  const { id: serviceId } = boss.records(ServicoSchema).create({ nome: "Reforma", valorUnitario: 900 });
  // The order gets a finished report and is then paid in full, which ends it. isPosted charges the
  // reported hours to the order before that; isReopened opens the finished report again before
  // payment.
  const end = async (hours: number, servicos: object[] = [], isPosted = false, isReopened = false) => {
    const day = "2026-04-10T12:00:00Z";
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(nilo, "/pedidos", {
      pedido: { tipo: "os", produtos, servicos },
    });
    const saida = new Date(Date.parse(day) + hours * 3_600_000).toISOString();
    // The order number in the helper's name keeps the crews apart, since all these reports cover
    // the same hours of the same day.
    const equipe = [{ pessoaNome: `Ajudante ${pedido.numero}`, entrada: day, saida }];
    const { rdo } = await post<{ rdo: RdoJson }>(nilo, "/rdo", {
      rdo: { pedidoId: pedido.id, dataExecucao: day, equipe },
    });
    await post(nilo, `/rdo/${rdo.id}/finaliza`, {});
    if (isPosted) await post(nilo, "/rdo/lancamentos", { pedidoId: pedido.id });
    if (isReopened) await post(nilo, `/rdo/${rdo.id}/reabre`, {});
    // The total is read after the hours may have been posted, so the payment covers them as well
    // and leaves nothing due.
    const { valorTotal: valorPago } = boss.records(PedidoSchema).get(pedido.id!);
    await post(nilo, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  };
  // Neither order is told: one has its hours posted, the other charges a service of 900 in which 8
  // hours at 100 find room.
  await end(8, [], true);
  await end(8, [{ servicoId: serviceId, quantidade: 1 }]);
  expect(toldOf("Nilo")).toEqual([]);
  await end(8);
  // 8 hours at the hourly service's 100 make 800. The \s in the pattern also accepts a no-break
  // space after the currency sign.
  expect(toldOf("Nilo")).toEqual([expect.stringMatching(/^Nilo: R\$\s800,00 em devoluções, descontos/)]);
  // Reopening the report just before payment doesn't hide its hours; another 800 brings the same
  // line to 1,600.
  await end(8, [], false, true);
  expect(toldOf("Nilo")).toEqual([expect.stringMatching(/^Nilo: R\$\s1\.600,00 em devoluções/)]);
});

it("whoever has fewer hours in a daily report hears of it, or whoever sets commissions in his place", async () => {
  const [karl, lena] = [hire("Karl"), hire("Lena")];
  const person = (name: string) => boss.records(PersonSchema).create({ name, tags: [{ value: "salesman" }] });
  const [his, hers, other] = ["Karl", "Lena", "Ajudante"].map(person);
  const { pedido } = await post<{ pedido: PedidoJson }>(lena, "/pedidos", { pedido: { tipo: "os" } });
  const day = "2026-03-10T12:00:00Z";
  const crew = (...rows: [PersonJson, hours: number][]) =>
    rows.map(([{ id: pessoaId, name: pessoaNome }, hours]) => {
      const saida = new Date(Date.parse(day) + hours * 3_600_000).toISOString();
      return { pessoaId, pessoaNome, entrada: day, saida };
    });
  const report = { pedidoId: pedido.id, dataExecucao: day, codigo: "A", equipe: crew([hers!, 8], [other!, 8]) };
  const { rdo } = await post<{ rdo: RdoJson }>(lena, "/rdo", { rdo: report });
  // The mask replaces the crew as a whole, so whoever is missing from the rows is removed from the
  // report.
  const write = (by: Context, ...rows: [PersonJson, number][]) =>
    post(by, "/rdo", { id: rdo.id, rdo: { equipe: crew(...rows) }, updateMask: { paths: ["equipe"] } }, "PUT");
  const told = () => [toldOf("horas", "lena"), toldOf("Karl")];
  // Lena lowers hours that she wrote herself, and Karl then raises hers from 7 to 9 and leaves the
  // helper's alone. Neither is told.
  await write(lena, [hers!, 7], [other!, 7]);
  await write(karl, [hers!, 9], [other!, 7]);
  expect(told()).toEqual([[], []]);
  // Karl first takes the helper's 7 hours and then also drops Lena, whose 9 hours become his. She
  // hears of her loss, while the two steps count as one report in the line about Karl.
  await write(karl, [hers!, 9], [his!, 7]);
  await write(karl, [his!, 9]);
  expect(told()).toEqual([
    ["Suas horas no relatório A diminuíram"],
    ["Karl pôs a si mesmo no lugar de colegas em um relatório"],
  ]);
  await write(lena, [other!, 8]);
  // Karl cuts the helper from the 8 hours that Lena has just noted to 1 without gaining any
  // himself. The earlier line about him remains, hence toContain instead of an exact list.
  await write(karl, [other!, 1]);
  expect(toldOf("Karl")).toContain("Karl diminuiu horas que um colega tinha anotado em um relatório");
});

it("a seller whose order is paid together with that of a colleague hears of no sale of what he had offered", async () => {
  hire("Plínio");
  const people = boss.records(PersonSchema);
  const sellers = ["Plínio", "Quirino"].map((name) => people.create({ name, tags: [{ value: "salesman" }] }));
  const pessoa = { id: people.create({ name: "Firma" }).id };
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const parentIds: string[] = [];
  // Quirino's order is entered first and so leads parentIds. If the orders are settled in that
  // sequence, his sale closes while Plínio's order for the same customer and product is still
  // open, the moment at which it could be mistaken for an offer lost to a colleague.
  for (const { id } of sellers.toReversed()) {
    const order = { tipo: "ped", pessoa, produtos, vendedor: { id } };
    parentIds.push((await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: order })).pedido.id!);
  }
  // One payment of 1,378 covers both orders, so Plínio's is sold as well and he has lost nothing.
  await post(boss, "/pedidos/payments", {
    parentIds,
    payments: [{ formaPagamentoId: "cash", valorPago: 2 * 689 }],
  });
  expect(toldOf("comprou o que estava em", "plínio")).toEqual([]);
});
