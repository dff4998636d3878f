/** What calls nobody on its day stands in the word of the week. */
import { afterAll, expect, it, vi } from "vitest";
import { type EventJson, EventSchema } from "#schema/agenda/event/event_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { type PedidoJson, PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { openSession } from "./core/access/session.ts";
import { Context } from "./core/context.ts";
import { tellWeek } from "./core/weekWord.ts";
import { inboxOf } from "./core/notifications.ts";
import { authorOf } from "./modules/orders/shared/authors.ts";
import { priceToHandOver, withoutPlaces } from "./modules/orders/shared/namedGoods.ts";
import { tellInWeek, tellTakenBack } from "./modules/orders/shared/takenBack.ts";
import { openShop } from "./gainsShop.ts";

/**
 * Checks the weekly summary, "Resumo da semana", that tellWeek leaves in the owner's inbox, and
 * which events call the owner at once instead. Entries arrive either through real requests or
 * directly through tellTakenBack and tellInWeek; tellWeek then turns what has gathered into one
 * text. The shop, its inbox and its records are shared by all tests, so later ones use names of
 * their own and move the clock far ahead. Many call tellWeek once at their start, so that older
 * entries are dealt with before their own week begins, and again seven days later.
 */
const { shop, boss, hire, allow, post, toldOf, sell } = await openShop();
afterAll(() => shop.close());

it("quarters of small services stand in the word of the week, for who has written them", async () => {
  const [ciro, noemi] = [hire("Ciro"), hire("Noemi", "cashier")];
  // Same price, different units. A quarter of something counted in pieces is short by 180 x 0.75 =
  // 135, while a quarter of an hour is an ordinary amount. The 135,00 expected below therefore
  // covers the haircut alone and not 270,00 for both lines.
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Corte", un: "UN", valorUnitario: 180 });
  const { id: lesson } = boss.records(ServicoSchema).create({ nome: "Aula", un: "H", valorUnitario: 180 });
  const servicos = [servicoId, lesson].map((id) => ({ servicoId: id, quantidade: 0.25 }));
  const id = await sell(ciro, { produtos: [], servicos }, "cash", noemi);
  expect(toldOf("Ciro")).toEqual(["Ciro: R$ 135,00 a menos em itens cobrados pela metade ou em parte hoje"]);
  expect(toldOf("Noemi")).toEqual([]);
  // Nor is it his what she writes into the sale.
  const change = { pedido: { obs: "Presente" }, updateMask: { paths: ["obs"] } };
  await post(noemi, `/pedidos/${id}`, change, "PUT");
  // Asks for the author of one field rather than of the whole sale. Noemi wrote the note, so she
  // is its author, although the shortened services are still told of Ciro.
  const authorIn = (order: PedidoJson) => authorOf(boss, order, ({ obs }) => obs)?.name;
  expect(authorIn(boss.records(PedidoSchema).get(id))).toBe("Noemi");
});

it("dear goods that somebody writes into the notes of a paid sale stand in the word of the week, once", async () => {
  const ruth = hire("Ruth");
  boss.records(ProdutoSchema).create({ nome: "Cartão", un: "UN", valorUnitario: 5, situacao: "ATIVO" }, "card");
  const id = await sell(ruth, { produtos: [{ produtoId: "card", quantidade: 1 }] });
  // Two separate changes, each with a mask for its own field. The second touches only the delivery
  // time and must not tell the note again.
  for (const pedido of [{ obs: "Entregar também 1 Moedor" }, { dataHoraEntrega: new Date().toISOString() }])
    await post(ruth, `/pedidos/${id}`, { pedido, updateMask: { paths: Object.keys(pedido) } }, "PUT");
  // The grinder named in the note costs 689 and the sale has brought 5 for the card, which leaves
  // 684.
  expect(toldOf("Ruth")).toEqual(["Ruth: R$ 684,00 em itens citados só nas observações de vendas hoje"]);
  // Nobody writes the whole name of what the register calls "Prensa francesa de vidro 1 l".
  for (const [nome, valorUnitario] of Object.entries({ "Prensa francesa de vidro 1 l": 300, "Prensa pequena": 40 }))
    boss.records(ProdutoSchema).create({ nome, un: "UN", valorUnitario, situacao: "ATIVO" });
  // Follows the path of a note: places are taken out first, then what remains is searched for
  // goods to hand over.
  const priceIn = (text: string) => priceToHandOver(boss, withoutPlaces(text));
  // "pren. de vidro" is enough to find the dear press at 300. The bare word fits both presses and
  // counts as the cheaper one, 40. Praise for a press names nothing that is to be handed over, so
  // it gives 0.
  expect(["+ pren. de vidro", "prensa vai junto", "Prensa boa, obrigada"].map(priceIn)).toEqual([300, 40, 0]);
  // "Entregar na mesa da recepção", where tables are sold.
  expect(["Entregar na prensa, 10 dias", "Enviar foto da prensa", "Na entrega: prensa"].map(priceIn)).toEqual([
    0, 0, 40,
  ]);
});

it("what somebody without a name has taken along, and a later customer's cash pays, stands in the word of the week", async () => {
  const leda = hire("Leda", "cashier");
  // Writes an order for one grinder and returns its id. The fields passed in are spread last and
  // so can replace the type or add a customer.
  const write = async (pedido: PedidoJson = {}, by = leda) =>
    (
      await post<{ pedido: PedidoJson }>(by, "/pedidos", {
        pedido: { tipo: "ped", produtos: [{ produtoId: "grinder", quantidade: 1 }], ...pedido },
      })
    ).pedido.id!;
  const known = boss.records(PersonSchema).create({ name: "Freguesa" }).id;
  // The first order has a delivery time but no customer, the second belongs to a registered one.
  const ids = [await write({ previsaoEntrega: new Date().toISOString() }), await write({ pessoa: { id: known } })];
  // Also where the sale is called a repair.
  ids.push(await write({ tipo: "os" }, boss));
  // An ordinary sale that is paid on the same day, and so must add nothing to the cash for older
  // ones.
  await sell(leda);
  const payments = [{ formaPagamentoId: "cash", valorPago: 689 }];
  const planned = await write();
  // The payment is entered but not posted yet. Only Leda's effectuate request six days later makes
  // it count.
  await post(boss, `/pedidos/${planned}/payments`, { payments, skipFinancialPostings: true });
  vi.useFakeTimers({ now: Date.now() + 6 * 86_400_000, toFake: ["Date"] });
  // The old line is read before the new one is added, because its id is needed to delete it
  // afterwards. The order so ends up with a different line for the same article, which must not
  // make it look like a sale of today.
  const [line] = boss.records(PedidoSchema).get(ids[0]!).produtos!;
  await post(shop.as("leda"), `/pedidos/${ids[0]}/produtos`, { product: { produtoId: "grinder", quantidade: 1 } });
  await post(shop.as("leda"), `/pedidos/${ids[0]}/produtos/${line!.id}`, {}, "DELETE");
  for (const id of ids) await post(shop.as("leda"), `/pedidos/${id}/payments`, { payments });
  await post(shop.as("leda"), `/pedidos/${planned}/effectuate`, {});
  const notices = inboxOf(boss, "loja.admin").filter(({ title }) => title!.startsWith("Leda"));
  vi.useRealTimers();
  // Four older orders are settled for 689 each, yet the sum is 3 x 689 = 2.067,00, so one of them
  // stays out. The notice must also be marked as read already: it is kept for the week and calls
  // nobody.
  expect(notices.map(({ title, read }) => [title, read])).toEqual([
    ["Leda: R$ 2.067,00 em dinheiro, por vendas de dias anteriores hoje", true],
  ]);
});

it("cash for a supplier's driver isn't told of the cashier any more, once the owner has said which bill it has paid", async () => {
  const jussara = hire("Jussara", "cashier");
  await sell(jussara);
  // The amounts are object keys and therefore strings, which is why they are turned back into
  // numbers for the request. Together they make the 168,00 of the first check.
  for (const [valor, motivo] of Object.entries({ 103.2: "Leite", 64.8: "Sacos" }))
    await post(jussara, "/fechamento-caixa/sangria", { valor: Number(valor), motivo });
  expect(toldOf("Jussara")).toEqual(["Jussara: R$ 168,00 em devoluções, descontos e retiradas hoje"]);
  const conta = { tipo: "pag", descricao: "Leite", valor: 103.2, vencimento: new Date().toISOString() };
  const { contas } = await post<{ contas: { id: string } }>(boss, "/contas", { contas: conta });
  const pagamento = { formaPagamentoId: "cash", valor: 103.2 };
  // withdrawnBefore says that the money for this bill left the till earlier. That explains the
  // withdrawal of 103,20, and only the 64,80 for the sacks stay with Jussara.
  await post(boss, "/contas/add-pagamento", { id: contas.id, pagamento, withdrawnBefore: true });
  expect(toldOf("Jussara")).toEqual(["Jussara: R$ 64,80 em devoluções, descontos e retiradas hoje"]);
});

it("a little on each day calls nobody at once, but stands in the word of the week", async () => {
  const start = Date.now();
  // No time is given here; at() sets it before each step. Only Date is faked, so that awaited work
  // goes on.
  vi.useFakeTimers({ toFake: ["Date"] });
  const at = (day: number) => vi.setSystemTime(start + day * 86_400_000);
  const told = () =>
    inboxOf(boss, "loja.admin").flatMap(({ title, body }) => (title === "Resumo da semana" ? [body] : []));
  const [yara, zeno] = [hire("Yara", "cashier"), hire("Zeno", "cashier")];
  const entry = { what: "Pedido", actionUrl: "/pedidos", isUsual: true };
  for (const day of [1, 2, 3]) {
    at(day);
    // Closes what earlier tests have left behind before the first entry of this one is made.
    if (day === 1) await tellWeek(boss);
    // Amounts are in cents. Yara reaches 3 x 69,80 = 209,40 in three days and is told, while
    // Zeno's 3 x 5,00 = 15,00 is too little for the summary.
    tellTakenBack(yara, { ...entry, amount: 69_80 });
    tellTakenBack(zeno, { ...entry, amount: 5_00 });
  }
  const before = told();
  // The summary is asked for three times, but only one may come of it. The empty list of others
  // below proves that days 4, 8 and 9 don't each produce their own.
  for (const day of [4, 8, 9]) {
    at(day);
    await tellWeek(boss);
  }
  vi.useRealTimers();
  // Summaries of earlier tests are still in the inbox. Cutting off as many as there were before
  // leaves the new ones, as they stand at the end.
  const [body = "", ...others] = told().slice(before.length);
  expect([body.split("\n").filter((line) => /Yara|Zeno/.test(line)), others]).toEqual([
    [expect.stringMatching(/^Em devoluções, descontos e retiradas: Yara R\$\s209,40/)],
    [],
  ]);
  expect(body).not.toContain("Zeno");
});

it("as much as on other days calls nobody again, and stands in the word of the week", async () => {
  const start = Date.now() + 20 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"] });
  const otto = hire("Otto", "cashier");
  // Answers whether an unread notice about Otto exists after the entry. This tells something about
  // the present day only because forget() marks everything as read between the days.
  const isCalled = (day: number, amount: number) => {
    vi.setSystemTime(start + day * 86_400_000);
    tellTakenBack(otto, { what: "Pedido", actionUrl: "/pedidos", isUsual: true, amount });
    return inboxOf(boss, "loja.admin").some(({ title, read }) => title!.includes("Otto") && !read);
  };
  const forget = () => {
    const notices = boss.records(NotificationSchema);
    for (const notice of notices.list({ match: { userId: "loja.admin" } }))
      notices.update(notice.id!, { ...notice, read: true });
  };
  // The index serves as the day. The first three sums, around 2000, are new and call. The fourth,
  // 2100, is by then as usual as they were and stays quiet, and 4500 is more than twice that and
  // calls again.
  const called = [1900_00, 2000_00, 1950_00, 2100_00, 4500_00].map((amount, day) => {
    const isNews = isCalled(day, amount);
    forget();
    return isNews;
  });
  await tellWeek(boss);
  vi.setSystemTime(start + 7 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  const weeks = inboxOf(boss, "loja.admin").filter(({ title }) => title === "Resumo da semana");
  // The summary has 2.100,00 for Otto, the one amount that has called nobody, and not the total of
  // all five days.
  expect([called, weeks.some(({ body }) => /Otto R\$\s2.100,00/.test(body!))]).toEqual([
    [true, true, true, false, true],
    true,
  ]);
});

it("whoever may do all reads, without a call, what was done with her short code where others work as well", () => {
  const session = { id: "till", userId: "loja.admin", deviceId: "till", createdAt: 0, lastSeen: 0, isByCode: true };
  const entry = { what: "Devolução nº 4711", actionUrl: "/devolucoes", amount: 120_00 };
  const told = (isByCode: boolean) => {
    // Builds the boss's context again with another session, so that the same entry can be made
    // with the short code and without it.
    tellTakenBack(new Context(boss.store, { ...boss.caller, session: { ...session, isByCode } }), entry);
    return inboxOf(boss, "loja.admin").flatMap(({ body, title, read }) =>
      body!.includes("4711") ? [title, read] : [],
    );
  };
  // The order of these steps matters. At first nobody else has a session on this till, so even the
  // short code is no news. After Otto has one there, the full login still leaves nothing, and only
  // the short code does. The notice shows 120,00, so the two earlier entries aren't added to it,
  // and it is marked as read.
  expect(told(true)).toEqual([]);
  openSession(boss.store, "otto", "till");
  expect(told(false)).toEqual([]);
  expect(told(true)).toEqual([expect.stringMatching(/^Com o seu código do caixa: R\$\s120,00 em devoluções/), true]);
});

it("the word of the week has receipts of customers of whom no payment was entered, whether they still owe or nothing was sold", async () => {
  const start = Date.now() + 45 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  // Ends the week before, so that the next summary covers only Wilma's receipts.
  await tellWeek(boss);
  const wilma = hire("Wilma", "cashier");
  for (const name of ["Rosa", "Olga"]) {
    const { id: pessoaId } = boss.records(PersonSchema).create({ name });
    // Both customers owe 300 and get a receipt for 150. Only Olga's payment is also entered, so
    // only Rosa may appear as somebody who still owes.
    const debt = { tipo: "rec", descricao: "Crediário", valor: 300, valorAberto: 300, situacao: "PENDENTE" } as const;
    const title = boss
      .records(ContasSchema)
      .create({ ...debt, pessoaId, pessoaNome: name, vencimento: "2027-12-01T03:00:00Z" });
    const recibo = { tipo: "r", pessoaId, pessoaNome: name, valor: 150, referente: "Parcela" };
    await post(wilma, "/recibo/create", { recibo });
    const pagamento = { formaPagamentoId: "cash", valor: 150 };
    if (name === "Olga") await post(wilma, "/contas/add-pagamento", { id: title.id, pagamento });
  }
  // Who has paid at the till gives his name for the paper only.
  for (const [pessoaNome, valor] of Object.entries({ Davi: 689, Ivo: 900, Noel: 689 })) {
    // The one sale of 689 stands behind Davi's receipt. Noel's receipt has the same amount, but a
    // sale can explain only one of them, so Ivo's 900 and Noel's 689 remain: 1.589,00.
    if (pessoaNome === "Davi") await sell(wilma);
    await post(wilma, "/recibo/create", { recibo: { tipo: "r", pessoaNome, valor, referente: "Compra" } });
  }
  vi.setSystemTime(start + 7 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  // The latest summary is the one wanted, as those of earlier tests have the same title.
  const { body } = inboxOf(boss, "loja.admin").findLast(({ title }) => title === "Resumo da semana")!;
  expect(body).toMatch(/^Recibos de quem ainda deve, sem pagamento lançado: Wilma R\$\s150,00 \(Rosa\)$/m);
  expect(body).toMatch(/^Recibos sem venda nem pagamento lançado: Wilma R\$\s1\.589,00 \(Ivo, Noel\)$/m);
});

it("what comes to a notice that nobody has opened yet is not told again in the word of the week", async () => {
  const start = Date.now() + 40 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(boss);
  const quirino = hire("Quirino", "cashier");
  // Two entries of one day, 100,00 together. Nobody opens the notice between them or before the
  // week ends, so the summary must leave Quirino out.
  for (const amount of [60_00, 40_00])
    tellTakenBack(quirino, { what: "Pedido", actionUrl: "/pedidos", isUsual: true, amount });
  vi.setSystemTime(start + 7 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  const weeks = inboxOf(boss, "loja.admin").filter(({ title }) => title === "Resumo da semana");
  // Looks through all summaries, not only the newest, so it holds whichever of the two calls would
  // have written one.
  expect(weeks.some(({ body }) => body!.includes("Quirino"))).toBe(false);
});

it("where most clients buy when they come, the word of the week names those who did not", async () => {
  const start = Date.now() + 60 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(boss);
  const people = boss.records(PersonSchema);
  // Creates a visit at the present faked time and, if asked, a sale to the same client. An empty
  // customerId stands for somebody who is only a typed name, and no person is created then. The
  // extra fields are spread over the event last, so a series can put its own customer id in place
  // of the new one.
  const come = async (name: string, buys: boolean, more: EventJson = {}) => {
    const { id } = more.customerId === "" ? { id: "" } : people.create({ name });
    const startTime = new Date().toISOString();
    const event = {
      customerId: id,
      customerName: name,
      title: "Corte",
      scheduleId: "salao",
      startTime,
      endTime: startTime,
    };
    const made = boss.records(EventSchema).create({ ...event, ...more });
    if (buys) await sell(boss, { pessoa: { id, nome: name } });
    return made;
  };
  vi.setSystemTime(start + 86_400_000);
  for (let number = 1; number <= 9; number++) await come(`Cliente ${number}`, true);
  const { id: serviceId } = boss.records(ServicoSchema).create({ nome: "Corte", valorUnitario: 5000 });
  // Lia buys, but only the usual article, while her visit was for a service of 5000. She therefore
  // counts among those without a matching sale.
  await come("Lia", true, { serviceId });
  // What a client of a series has paid for one visit pays for no other.
  const comeWeekly = (name: string) => come(name, false, { serviceId, seriesId: name, customerId: name });
  // Both come twice, today and a day later. Rita pays for one visit, so her second is open; Sara
  // pays for two, and both are covered.
  for (const [name, quantidade] of [
    ["Rita", 1],
    ["Sara", 2],
  ] as const) {
    people.create({ name }, name);
    await comeWeekly(name);
    await sell(boss, { pessoa: { id: name }, produtos: [], servicos: [{ servicoId: serviceId, quantidade }] });
  }
  // Who is only a typed name buys by it, or without any.
  vi.setSystemTime(start + 86_400_000 + 60_000);
  // Two visits under the same typed name and one sale leave exactly one of them open.
  for (const buys of [true, false]) await come("Joana", buys, { customerId: "" });
  vi.setSystemTime(start + 86_400_000 + 120_000);
  // Nara's visit began a day before the present time and is cancelled only now, so it still
  // counts. Olívia cancels below almost a day ahead, and hers doesn't.
  const late = { status: "EVENT_STATUS_CANCELLED", startTime: new Date(start).toISOString() } as const;
  const { id: agendaEventId } = await come("Nara", false, late);
  // Nor was it her who has bought what somebody writes to her visit, such as the work that another client has had.
  const { id: other } = people.first({ match: { name: "Cliente 1" } })!;
  const servicos = [{ servicoId: serviceId, quantidade: 1 }];
  // Both sales are linked to Nara's visit, but one is made out to another name and the other to a
  // registered client. The link alone must not cover her.
  for (const sale of [{ pessoa: { nome: "Otacílio" } }, { pessoa: { id: other }, produtos: [], servicos }])
    await sell(boss, { ...sale, agendaEventId });
  await come("Olívia", false, {
    status: "EVENT_STATUS_CANCELLED",
    startTime: new Date(start + 2 * 86_400_000).toISOString(),
  });
  // Nor was a visit another day's because somebody says so afterwards.
  const visit = await come("Zoé", false);
  vi.setSystemTime(start + 2 * 86_400_000);
  for (const name of ["Rita", "Sara"]) await comeWeekly(name);
  // Nor does a contract pay for anything once it is over.
  vi.setSystemTime(start + 2 * 86_400_000 + 60_000);
  // The contract ran from forty to ten days before the start, so it had ended well before Tito's
  // visit and can't pay for it.
  const [startDate, recurrenceDueDate] = [-40, -10].map((day) => new Date(start + day * 86_400_000).toISOString());
  const contract = { startDate: startDate!, recurrenceDueDate: recurrenceDueDate! };
  const { customerId = "" } = await come("Tito", false, { serviceId });
  const over = { tipo: "TIPO_CONTRACT", situacao: "FECHADO", pessoa: { id: customerId }, servicos, contract };
  boss.records(PedidoSchema).create(over);
  const startTime = new Date(start + 40 * 86_400_000).toISOString();
  boss.records(EventSchema).update(visit.id!, { ...visit, startTime, endTime: startTime });
  // Who comes may pay without being asked for his name.
  vi.setSystemTime(start + 3 * 86_400_000);
  await come("Nina", false, { serviceId });
  // A sale without any customer, on the same day and for the same service as Nina's visit, covers
  // her.
  await sell(boss, { produtos: [], servicos });
  vi.setSystemTime(start + 7 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  const { body } = inboxOf(boss, "loja.admin").findLast(({ title }) => title === "Resumo da semana")!;
  // Olívia's visit left out, there are 9 numbered clients, Lia, two each of Rita, Sara and Joana,
  // Nara, Zoé, Tito and Nina: 20. Open are Nara, Lia, one of Joana, one of Rita, Tito and Zoé: 6.
  // The line names five and ends in an ellipsis. The dates in brackets depend on the day of the
  // run and are removed first.
  expect(body!.replace(/ \(\d\d\/\d\d\)/g, "").split("\n")).toContain(
    "Agenda: 6 de 20 horários sem venda ao cliente: Nara, Lia, Joana, Rita, Tito …",
  );
});

it("the word of the week has who gives offers for cash far more than colleagues", async () => {
  const start = Date.now() + 120 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(boss);
  hire("Gina");
  hire("Hugo");
  const forbid = allow("vendas.os.cria", "vendas.os.altera");
  vi.setSystemTime(start + 86_400_000);
  const consumptionControl = { type: "table", number: 1 };
  const buy = (by: string) =>
    sell(shop.as(by), { produtos: [{ produtoId: "grinder", quantidade: 6 }], consumptionControl });
  // Hugo's six large sales come before the offer exists. They give Gina a colleague with a good
  // turnover and hardly any reductions to be compared with.
  for (let sale = 0; sale < 6; sale++) await buy("hugo");
  // Two that somebody has ordered one by one, as a pair.
  const composicao = [{ id: "1", tipo: "PRODUTO" as const, itemId: "grinder", quantidade: 2 }];
  // Two grinders cost 2 x 689 = 1378 one by one. As a pair for 1000 they bring 378 less, which
  // counts towards the offers.
  const pair = { nome: "Dupla", un: "UN", valorUnitario: 1000, situacao: "ATIVO" as const, composto: true, composicao };
  const { id: produtoId } = boss.records(ProdutoSchema).create(pair);
  await sell(shop.as("gina"), { produtos: [{ produtoId, quantidade: 1 }] });
  // An appointment for the colouring, and a sale of the fringe.
  const services = boss.records(ServicoSchema);
  // Booked for 160, sold for 85: the missing 75 are told together with items taken out of sales
  // before payment.
  const [serviceId, servicoId] = [160, 85].map((valorUnitario) => services.create({ nome: "Cor", valorUnitario }).id!);
  const { id: customerId } = boss.records(PersonSchema).create({ name: "Rita" });
  const startTime = new Date().toISOString();
  const visit = { title: "Cor", scheduleId: "salao", customerId, serviceId, startTime, endTime: startTime };
  boss.records(EventSchema).create(visit);
  const less = { pessoa: { id: customerId }, produtos: [], servicos: [{ servicoId, quantidade: 1 }] };
  await sell(shop.as("gina"), less);
  // Whose name is only typed may be anybody.
  boss.records(EventSchema).create({ ...visit, customerId: "", customerName: "Ana" });
  await sell(shop.as("gina"), { ...less, pessoa: { nome: "Bia" } });
  const offer = { nome: "Leve 6", descontoPercentual: 15, todosOsItens: true };
  // The offer takes 15 percent off everything from here on, so a grinder costs 585,65 instead of
  // 689. It has to come after Hugo's first sales and the pair, or the sums below would change.
  const rule = boss.records(DescontoSchema).create({ ...offer, situacao: "SITUACAO_DESCONTO_ATIVO" });
  for (const by of ["gina", "hugo"]) await buy(by);
  // So stand there what leaves sales before they are paid, long guarantees, and one number on the notes of many.
  const produtos = [{ id: "gone", produtoId: "grinder", quantidade: 1 }];
  const dataHoraEmissao = new Date().toISOString();
  const anybody = boss.records(PersonSchema).create({ name: "Consumidor final" });
  // One fiscal note with one CPF, which is later attached to all eight sales.
  const { id: nfceId } = boss
    .records(NfeSchema)
    .create({ tipo: "nfce", dataHoraEmissao, pessoa: { cpfCnpj: "52998224725" } });
  // Makes eight sales that each show several signs at once: a guarantee of three years, a line
  // taken out and replaced, a bill printed for a table, and payment 70 minutes later. Orders and
  // repairs take turns, so that the type makes no difference. Each round moves the clock on, and
  // the next one starts from there.
  const sellLess = async () => {
    for (let sale = 0; sale < 8; sale++) {
      const tipo = sale % 2 ? "os" : "ped";
      const order = { tipo, produtos, diasGarantia: 1095, pessoa: { id: anybody.id }, consumptionControl };
      const { pedido } = await post<{ pedido: PedidoJson }>(shop.as("gina"), "/pedidos", { pedido: order });
      // The goods of the next customer take their place, and a table's next guests get the same bill.
      await post(shop.as("gina"), `/pedidos/${pedido.id}/produtos/gone`, {}, "DELETE");
      await post(shop.as("gina"), `/pedidos/${pedido.id}/produtos`, { product: { ...produtos[0], id: "next" } });
      await post(shop.as("gina"), "/pedidos/print", { ids: [pedido.id], modelo: "PedidoBobina" });
      vi.setSystemTime(Date.now() + 70 * 60_000);
      const payments = [{ formaPagamentoId: "cash", valorPago: 585.65 }];
      await post(shop.as("gina"), `/pedidos/${pedido.id}/payments`, { payments });
      boss.records(PedidoSchema).update(pedido.id!, { ...boss.records(PedidoSchema).get(pedido.id!), nfceId });
    }
  };
  await sellLess();
  // And who takes as much off as he may when friends pay by Pix.
  const { id: pix } = boss
    .records(PaymentMethodSchema)
    .create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true });
  // Gina takes 68,90 off in three sales, 206,70 in all. Hugo's sale with the same payment method
  // has no discount and gives the 0% beside hers.
  for (const by of ["gina", "gina", "gina", "hugo"])
    await sell(shop.as(by), by === "gina" ? { descontoValor: 68.9 } : {}, pix);
  for (let sale = 0; sale < 5; sale++) {
    const { pedido } = await post<{ pedido: PedidoJson }>(shop.as("gina"), "/pedidos", { pedido: { produtos } });
    // What is only planned to be paid has brought nothing.
    const payments = [{ formaPagamentoId: "cash", valorPago: 1 }];
    // The first of the five is cancelled without any payment, the others with one that is only
    // planned. All five must count alike.
    if (sale) await post(shop.as("gina"), `/pedidos/${pedido.id}/payments`, { skipFinancialPostings: true, payments });
    await post(shop.as("gina"), `/pedidos/${pedido.id}/cancel`, { reason: "Desistiu" });
  }
  // And whose customers have ordered for a far day, though others may have paid and taken their goods along.
  const previsaoEntrega = new Date(start + 80 * 86_400_000).toISOString();
  for (let order = 0; order < 5; order++)
    await post(shop.as("gina"), "/pedidos", { pedido: { produtos, pessoa: { nome: "Rita" }, previsaoEntrega } });
  // Runs the summary on the given day and returns its text, or undefined if none was written.
  // Comparing the creation time with the moment just before the call keeps older summaries out.
  const wordAfter = async (days: number) => {
    vi.setSystemTime(start + days * 86_400_000);
    const now = new Date().toISOString();
    await tellWeek(boss);
    const words = inboxOf(boss, "loja.admin").filter(({ title }) => title === "Resumo da semana");
    return words.find(({ createdAt = "" }) => createdAt >= now)?.body;
  };
  const body = await wordAfter(8);
  // 378 for the pair, 15 percent of 4134 for the six grinders (620,10), and 103,35 for each of the
  // 8 sales and the 3 with a typed discount: 378 + 620,10 + 826,80 + 310,05 = 2.134,95.
  expect(body).toMatch(/^Ofertas e combos: Gina R\$\s2\.134,95 \(\d+% do vendido\)/m);
  expect(body).toMatch(/^Descontos digitados .*: Gina R\$\s206,70 \(\d+% dessas vendas\), Hugo R\$\s0,00 \(0%\)$/m);
  // Eight grinders at the full 689 make 5512, and the 75 from the cheaper appointment bring it to
  // 5.587,00. Ana's visit and Bia's sale, both with typed names only, add nothing.
  expect(body).toMatch(/^Itens tirados de vendas antes .*: Gina R\$\s5\.587,00 \(/m);
  // Five orders at the reduced 585,65 are 2.928,25. The five for a far day have the same value and
  // appear in the line about open sales.
  expect(body).toMatch(/^Vendas canceladas ou esvaziadas logo .*: Gina R\$\s2\.928,25 \(/m);
  expect(body).toMatch(/^Vendas que continuam abertas.*: Gina R\$\s2\.928,25 \(/m);
  // Eight sales at 585,65 make 4.685,20, here as table bills paid late and below as long
  // guarantees.
  expect(body).toMatch(/^Contas de mesa .*: Gina R\$\s4\.685,20 \(\d+% [\w ]+\), Hugo R\$\s0,00 \(0%\)$/m);
  expect(body).toMatch(
    /^Vendas com mais de um ano de garantia: Gina R\$\s4\.685,20 \(\d+% [\w ]+\), Hugo R\$\s0,00 \(0%\)/m,
  );
  // Eight sales share the CPF. The first three are let pass, which leaves five.
  expect(body).toMatch(/^Gina: 5 vendas com um CPF que já tinha 3 no dia$/m);
  // What goes on as it was told is no news for six weeks, and beside a colleague who has hardly sold anything a fixed part decides.
  for (const [days, isTold] of [
    [16, false],
    [51, true],
  ] as const) {
    await sell(shop.as("hugo"), { produtos: [{ produtoId: "grinder", quantidade: 1 }] });
    await sellLess();
    expect(/^Itens tirados de vendas antes.*: Gina/m.test((await wordAfter(days)) ?? "")).toBe(isTold);
  }
  vi.useRealTimers();
  // The shop is shared, and a later test counts grinders at the full price of 689. With the offer
  // still active its sum would be smaller.
  boss.records(DescontoSchema).remove(rule.id!);
  forbid();
});

it("who has paid for his appointment when he booked it, weeks ahead, stands in no word of the week", async () => {
  const start = Date.now() + 300 * 86_400_000;
  const at = (day: number) => new Date(start + day * 86_400_000).toISOString();
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Ensaio", valorUnitario: 450 });
  const servicos = [{ servicoId, quantidade: 1 }];
  for (let number = 1; number <= 12; number++) {
    // Sets the clock back for each client, because the odd ones below move it to the day of the
    // appointment.
    vi.setSystemTime(start);
    const { id: customerId, name: customerName } = boss.records(PersonSchema).create({ name: `Noiva ${number}` });
    const times = { startTime: at(30), endTime: at(30) };
    boss.records(EventSchema).create({ title: "Ensaio", scheduleId: "estudio", customerId, customerName, ...times });
    // Six clients pay on the day itself and six when booking, thirty days before. If only payments
    // near the visit counted, half of the twelve visits would seem unpaid.
    if (number % 2) vi.setSystemTime(start + 30 * 86_400_000);
    await sell(boss, { pessoa: { id: customerId }, produtos: [], servicos });
  }
  // The two summaries on days 28 and 35 enclose the appointments on day 30, so the second one is
  // where a line about them would show.
  vi.setSystemTime(start + 28 * 86_400_000);
  await tellWeek(boss);
  vi.setSystemTime(start + 35 * 86_400_000);
  const now = new Date().toISOString();
  await tellWeek(boss);
  vi.useRealTimers();
  const words = inboxOf(boss, "loja.admin").filter(({ createdAt = "" }) => createdAt >= now);
  // Joins all texts written since then and looks for the heading of the line, so that no number at
  // all is accepted.
  expect(words.map(({ body }) => body).join()).not.toMatch("Agenda:");
});

it("who has bought three treatments, and books each when it suits him, has paid for three", async () => {
  const start = Date.now() + 340 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  const { id: serviceId } = boss.records(ServicoSchema).create({ nome: "Peeling", valorUnitario: 200 });
  const clients = Array.from({ length: 16 }, (_, number) => boss.records(PersonSchema).create({ name: `P${number}` }));
  const buy = (id = "", quantidade = 1) =>
    sell(boss, { pessoa: { id }, produtos: [], servicos: [{ servicoId: serviceId, quantidade }] });
  // Six of the sixteen clients pay for three treatments at the start. The other ten pay at every
  // visit and keep most visits covered.
  const packages = clients.slice(0, 6);
  for (const { id } of packages) await buy(id, 3);
  const words: string[] = [];
  for (const week of [1, 2, 3, 4]) {
    vi.setSystemTime(start + 7 * week * 86_400_000);
    const startTime = new Date().toISOString();
    for (const client of clients) {
      const visit = { title: "Peeling", scheduleId: "salao", serviceId, startTime, endTime: startTime };
      boss.records(EventSchema).create({ ...visit, customerId: client.id, customerName: client.name });
      if (!packages.includes(client)) await buy(client.id);
    }
    vi.setSystemTime(start + (7 * week + 4) * 86_400_000);
    const now = new Date().toISOString();
    await tellWeek(boss);
    const told = inboxOf(boss, "loja.admin").filter(({ createdAt = "" }) => createdAt >= now);
    // Keeps only the number of open visits. A summary without that line adds nothing, so the array
    // also shows in how many weeks something was told.
    words.push(...told.flatMap(({ body = "" }) => /Agenda: \d+/.exec(body) ?? []));
  }
  vi.useRealTimers();
  // The packages last for weeks 1 to 3. In week 4 the six have used them up and come without a
  // sale, which gives the only entry.
  expect(words).toEqual(["Agenda: 6"]);
});

it("what all colleagues have every week, such as exchanges, is no news until one has far more, and then once", async () => {
  const start = Date.now() + 400 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(boss);
  const [alice, breno] = [hire("Alice"), hire("Breno")];
  // Plays five days of returns for both colleagues and answers with the summary of that week, or
  // undefined. Day 7 of one week is day 0 of the next, so the weeks follow each other without a
  // gap.
  const wordOf = async (week: number, hers: number, his: number) => {
    const at = (day: number) => vi.setSystemTime(start + (7 * week + day) * 86_400_000);
    const entry = { what: "Devolução", actionUrl: "/devolucao", isUsual: true };
    for (let day = 1; day <= 5; day++) {
      at(day);
      tellTakenBack(alice, { ...entry, amount: hers });
      tellTakenBack(breno, { ...entry, amount: his });
    }
    at(7);
    const now = new Date().toISOString();
    await tellWeek(boss);
    const notices = inboxOf(boss, "loja.admin").filter(({ createdAt = "" }) => createdAt >= now);
    return notices.find(({ title }) => title === "Resumo da semana")?.body;
  };
  // The calls have to run in this order, as each builds on what was told before. Equal sums of
  // 250,00 are no news. Then Alice has 5 x 99 = 495,00 against Breno's 125,00 and is told. The
  // same again a week later is not.
  const words = [await wordOf(0, 50_00, 50_00), await wordOf(1, 99_00, 25_00), await wordOf(2, 99_00, 25_00)];
  vi.useRealTimers();
  expect(words).toEqual([undefined, expect.stringMatching(/: Alice R\$\s495,00 \(Devolução\)$/), undefined]);
});

/** Plays a week that begins in so many days; answers what the word of the week after it says to whoever may release refunds. */
async function wordAfterWeek(days: number, live: (start: number) => unknown): Promise<string> {
  const start = Date.now() + days * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  // Settles everything up to the beginning, so that the second summary has only what live() does.
  await tellWeek(boss);
  await live(start);
  vi.setSystemTime(start + 7 * 86_400_000);
  // Taken after the clock has moved, so that just the notices of the closing summary pass the
  // filter below.
  const now = new Date().toISOString();
  await tellWeek(boss);
  vi.useRealTimers();
  const words = inboxOf(boss, "loja.admin").filter(({ createdAt = "" }) => createdAt >= now);
  // No-break spaces become plain ones, so that callers can write amounts such as "R$ 210,00" as
  // ordinary text.
  return words.map(({ body = "" }) => body.replaceAll("\u00a0", " ")).join("\n");
}

it("what is little in each kind is told once it is more in all of them", async () => {
  const word = await wordAfterWeek(600, async (start) => {
    const otilia = hire("Otília");
    vi.setSystemTime(start + 86_400_000);
    // Neither 90,00 nor 120,00 is told by itself. Their sum of 210,00 is, with the larger part
    // named first.
    tellTakenBack(otilia, { what: "Desconto", actionUrl: "/pedidos", isUsual: true, amount: 90_00 });
    tellInWeek(otilia, { tipo: "ped" }, "a menos em meias porções", 120_00);
  });
  expect(word).toBe(
    "Em pequenos valores de vários tipos: Otília R$ 210,00 (R$ 120,00 a menos em meias porções; R$ 90,00 em devoluções, descontos e retiradas)",
  );
});

it("hours that leave a repair just before its cash comes stand in the word of the week, also of a salesman who is alone", async () => {
  const word = await wordAfterWeek(800, async (start) => {
    const lauro = hire("Lauro");
    const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Hora", valorUnitario: 150 });
    for (let day = 1; day <= 5; day++) {
      vi.setSystemTime(start + day * 86_400_000);
      const repair = { tipo: "os", os: { defeitoReclamado: "Não liga" }, servicos: [{ servicoId, quantidade: 3 }] };
      const { pedido } = await post<{ pedido: PedidoJson }>(lauro, "/pedidos", { pedido: repair });
      const [line] = pedido.servicos!;
      // Pays 50 in advance. After the hours are cut five hours later, the remaining 100 complete
      // the 150 of the single hour left.
      const pay = (valorPago: number) =>
        post(lauro, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
      await pay(50);
      vi.setSystemTime(Date.now() + 5 * 3_600_000);
      // Three hours become one, 2 x 150 = 300 less on each repair. Over five days that makes the
      // 1.500 expected, with no colleague needed for comparison.
      await post(lauro, `/pedidos/${pedido.id}/servicos/${line!.id}`, { service: { ...line, quantidade: 1 } }, "PUT");
      await pay(100);
    }
  });
  expect(word).toMatch(/^Ordens de serviço diminuídas pouco antes.*: Lauro R\$ 1\.500/m);
});

it("a bill that has moved to another table, and is paid long after by whoever sits there, counts like a late one", async () => {
  const word = await wordAfterWeek(820, async (start) => {
    const [magno, nair] = [hire("Magno", "cashier"), hire("Nair", "cashier")];
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    for (let day = 1; day <= 5; day++)
      for (const by of [magno, nair]) {
        // Puts the clock back to the same time of day for each cashier, as the steps below move it
        // on by hours.
        vi.setSystemTime(start + day * 86_400_000);
        const consumptionControl = { type: "table", number: 1 };
        const { pedido } = await post<{ pedido: PedidoJson }>(by, "/pedidos", {
          pedido: { produtos, consumptionControl },
        });
        // Only Magno moves his bill, an hour after opening it, and is paid two hours later at the
        // new table. The transfer must not make the late payment disappear: 5 x 689 = 3.445,00.
        if (by === magno) {
          vi.setSystemTime(Date.now() + 3_600_000);
          await post(by, "/mesas/transfer", { orderId: pedido.id, toNumber: 2 });
        }
        vi.setSystemTime(Date.now() + 2 * 3_600_000);
        const payments = [{ formaPagamentoId: "cash", valorPago: pedido.valorTotal }];
        await post(by, `/pedidos/${pedido.id}/payments`, { payments });
      }
  });
  expect(word).toMatch(/^Contas de mesa pagas uma hora depois.*: Magno R\$ 3\.445,00/m);
});

it("dear pieces come back now and then: what has called twice is usual from then on, also at a colleague's till", async () => {
  const start = Date.now() + 900 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"] });
  // Nothing is marked as read here, so notices of earlier days stay unread. Only those created
  // since this entry may count.
  const isCalled = (by: Context, day: number, amount: number) => {
    vi.setSystemTime(start + day * 86_400_000);
    const now = new Date().toISOString();
    tellTakenBack(by, { what: "Devolução", actionUrl: "/devolucao", isUsual: true, amount });
    return inboxOf(boss, "loja.admin").some(({ createdAt = "", read }) => createdAt >= now && !read);
  };
  const [raissa, salma] = [hire("Raíssa", "cashier"), hire("Salma", "cashier")];
  // The first two sums of 2200 call, the third no longer does. The small 5,00 entries between them
  // never call and don't make the large ones new again.
  const called = [5_00, 2200_00, 5_00, 5_00, 2200_00, 5_00, 2200_00].map((amount, day) =>
    isCalled(raissa, day, amount),
  );
  // Salma has had no such return yet, but 2200 is already usual in this shop and stays quiet.
  // About twice as much, 4500, still calls.
  called.push(isCalled(salma, 8, 2200_00), isCalled(salma, 9, 4500_00));
  vi.useRealTimers();
  expect(called).toEqual([false, true, false, false, true, false, false, false, true]);
});

it("a cashier reads in the word of the week what somebody has given back with her short code", async () => {
  const start = Date.now() + 900 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(boss);
  const carla = hire("Carla", "cashier");
  const userId = carla.user.id!;
  const session = { id: "till 2", userId, deviceId: "till 2", createdAt: 0, lastSeen: 0 };
  const told: string[][] = [];
  // The first week uses the full login and the second the short code, with the same entries and
  // another user's session on the same till. The second list can hold only one text because the
  // first week has left none.
  for (const isByCode of [false, true]) {
    openSession(boss.store, "caio", "till 2");
    const atTill = new Context(boss.store, { ...carla.caller, session: { ...session, isByCode } });
    // The clock moves on after each entry, also after the last, so tellWeek runs exactly seven
    // days after the week began. Seven entries of 120,00 make the 840,00 expected.
    for (let day = 0; day < 7; day++, vi.setSystemTime(Date.now() + 86_400_000))
      tellTakenBack(atTill, { what: "Devolução nº 9", actionUrl: "/devolucoes", amount: 120_00, isUsual: true });
    await tellWeek(boss);
    told.push(inboxOf(boss, userId).flatMap(({ title, body }) => (title === "Resumo da semana" ? body! : [])));
  }
  vi.useRealTimers();
  expect(told).toEqual([[], [expect.stringMatching(/Com o seu código do caixa R\$\s840,00/)]]);
});
