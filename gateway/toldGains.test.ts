/** What honest colleagues do each day can't be forbidden: whoever gains by it unseen is told of, once a day. */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { type MessageJson, MessageSchema } from "#schema/apps/message/message_pb.js";
import { type EventJson, EventSchema } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ApprovalSchema } from "#schema/approval/approval_pb.js";
import type { DevolucaoJson, ItensPedidoResponseJson } from "#schema/devolucao/devolucao_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { type PedidoJson, PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { type PersonJson, PersonSchema } from "#schema/person/person_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { ProdutoSchema, VehicleSchema } from "#schema/produto/produto_pb.js";
import type { RdoJson } from "#schema/rdo/rdo_pb.js";
import { CupomSchema, type ImprimirSorteioResponseJson, SorteioSchema } from "#schema/sorteio/sorteio_pb.js";
import { GoalSchema } from "#schema/salestarget/salestarget_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { startOf, today } from "../src/core/money/days.ts";
import { addDays } from "../src/core/money/dueDates.ts";
import { memberOf } from "./core/access/companies.ts";
import { openSession } from "./core/access/session.ts";
import { Context } from "./core/context.ts";
import { issueLetter } from "./modules/titles/shared/creditLetters.ts";
import { tellWeek, type Note } from "./core/weekWord.ts";
import { inboxOf } from "./core/notifications.ts";
import type { JsonObject } from "./core/protoJson.ts";
import { mailsTo } from "./core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "./core/testCompanies.ts";
import { authorOf } from "./modules/orders/shared/authors.ts";
import { Habits } from "./modules/orders/habits.ts";
import { noteWritten } from "./modules/messages/shared/writtenToMany.ts";
import { saysWhereToPay } from "./modules/orders/shared/payees.ts";
import { priceToHandOver, withoutPlaces } from "./modules/orders/shared/namedGoods.ts";
import { takenOut } from "./modules/orders/shared/seenTotals.ts";
import { tellInWeek, tellTakenBack } from "./modules/orders/shared/takenBack.ts";
import { PaidLess } from "./modules/orders/paidLess.ts";
import { cashbackOfWeek } from "./modules/titles/sales.rules.ts";
import { moveStock } from "./modules/stock/shared/moveStock.ts";

/**
 * Plays the daily work of one shop through its API and then checks which notices the
 * administrator, or a colleague concerned, finds in the inbox. Most tests hire somebody under a
 * fresh name, let him sell, change or cancel something, and search the titles for that name.
 * Store, goods, payment methods, rights and settings are shared by the whole run, so a test that
 * changes discounts, rights or the clock for itself has to put them back. A notice that is already
 * marked as read informs quietly; an unread one calls somebody.
 */
let shop: TestCompanies;
let boss: Context;

/**
 * The lower-case name becomes user id, login name and the first part of the mail address, accents
 * included: "Lívia" is later reached with shop.as("lívia"). Names therefore have to differ between
 * tests, also because toldOf searches by name. Without a second argument the person joins the
 * salesmen, whose rights allow() can widen.
 */
function hire(name: string, group: "sales" | "cashier" = "sales"): Context {
  const id = name.toLowerCase();
  const user = { name, email: `${id}@x.example`, username: id, defaultOrgId: "loja" };
  shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", group) } }, id);
  return shop.as(id);
}

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  // The administrator takes part in two ways: he prepares records directly in the store, past the
  // checks of the API, and his is the inbox that toldOf reads unless another reader is given.
  boss = shop.as("loja.admin");
  // The grinder at 689 is the measure for most amounts below: 68.90 is ten per cent of it, 34.45
  // five per cent, and 1,378 two of them. Another price here would change expectations all over
  // these tests.
  boss.records(ProdutoSchema).create({ nome: "Moedor", un: "UN", valorUnitario: 689, situacao: "ATIVO" }, "grinder");
  boss
    .records(PaymentMethodSchema)
    .create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true }, "cash");
});
afterAll(() => shop.close());

/** Lets salesmen do more, until the answered function is called. */
function allow(...rights: string[]): () => void {
  const groups = boss.records(UserGroupSchema);
  const sales = groups.get("sales");
  const more = Object.fromEntries(rights.map((right) => [right, {}]));
  groups.update("sales", { ...sales, permissions: { ...sales.permissions, ...more } });
  return () => void groups.update("sales", sales);
}

/**
 * Sends a call in the name of the context's user, so that rights and authorship apply as they
 * would for him. The verb stands last because nearly everything is a POST; changes pass "PUT" and
 * mostly an updateMask that names the fields to be written. Tests that expect a refusal wrap the
 * call in outcome(), which turns it into text.
 */
const post = <T>(context: Context, path: string, body: object, verb = "POST") =>
  shop.call<T>(context, verb, path, body);
/**
 * Answers titles in the order of the inbox, quiet ones included, so an empty list means that
 * nothing at all was noted. An empty name is part of every title and thus gives the whole inbox of
 * the reader, which some tests use for a colleague who should have got nothing else.
 */
const toldOf = (name: string, reader = "loja.admin") =>
  inboxOf(boss, reader).flatMap(({ title = "" }) => (title.includes(name) ? [title] : []));

/**
 * Enters an order with one grinder and pays it in full, with the total that the server has
 * answered, so discounts and price tables are already in the payment. Fields in pedido replace the
 * defaults, and produtos: [] makes a sale of services only. A separate receiver shows whether
 * something is put down to the one who wrote the sale or to the one who took the money.
 */
async function sell(by: Context, pedido: PedidoJson = {}, formaPagamentoId = "cash", receiver = by): Promise<string> {
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const sale = await post<{ pedido: PedidoJson }>(by, "/pedidos", { pedido: { tipo: "ped", produtos, ...pedido } });
  const payments = [{ formaPagamentoId, valorPago: sale.pedido.valorTotal }];
  await post(receiver, `/pedidos/${sale.pedido.id}/payments`, { payments });
  return sale.pedido.id!;
}

it("whoever writes to many customers needs no campaign for it, but is told of, and writes in his own name", async () => {
  const bruno = hire("Bruno");
  const mail = (number: number, more: MessageJson = {}): MessageJson => ({
    channel: "CHANNEL_EMAIL",
    participantIds: [`c${number}@x.example`],
    title: "Nova chave Pix",
    ...more,
  });
  const write = (messages: MessageJson[]) => outcome(post(bruno, "/messages/send", { messages }));
  const mails = Array.from({ length: 100 }, (_, number) => mail(number));
  // A sender's name of his own choice and the type of a campaign would both make the mail look
  // like somebody else's. Either is refused on both ways to write a message, the one for many and
  // the one for a single one.
  for (const forged of [{ customFields: { senderName: "Financeiro" } }, { type: "MESSAGE_TYPE_CAMPAIGN" } as const]) {
    expect(await write([mail(1, forged)])).toMatch("PERMISSION_DENIED");
    expect(await outcome(post(bruno, "/messages", { message: mail(1, forged) }))).toMatch("PERMISSION_DENIED");
  }
  // The same 49 addresses are written to three times, and the notice still says 49 and not 147:
  // contacts are counted once a day, however many messages they get.
  for (let round = 0; round < 3; round++) expect(await write(mails.slice(0, 49))).toBe("done");
  // So few call nobody, but whoever writes to some each day stands in the word of the week.
  expect(inboxOf(boss, "loja.admin").filter(({ title, read }) => title?.startsWith("Bruno") && !read)).toEqual([]);
  expect(toldOf("Bruno")).toEqual(["Bruno escreveu a 49 contatos hoje"]);
  // The contacts add up to 103: 100 from this list, one more from the next line, the telephone
  // number of the text messages, and the address to which the report is sent. The 49 from before
  // are among the first 100 and are not added again.
  await write(mails);
  await write([mail(100)]);
  // Each text message costs money, also those to one number.
  boss.records(IntegrationSchema).create({
    name: "sms",
    channel: "CHANNEL_SMS",
    status: "INTEGRATION_STATUS_CONNECTED",
  });
  // A text of 1,000 characters does not fit into one text message. Split into parts of 153
  // characters it needs seven, so ten of these messages make the 70 that the notice names,
  // although they all go to one number.
  const sms: MessageJson = {
    channel: "CHANNEL_SMS",
    participantIds: ["+881651500123"],
    content: "x".repeat(1000),
  };
  expect(await write(Array.from({ length: 10 }, () => sms))).toBe("done");
  // His own words beside a report count as well.
  const data = JSON.stringify({ template: '{"content":[]}', data: {} });
  const report = { subject: "Financeiro", message: "Nova chave Pix", fileName: "aviso.pdf", format: "PDF", data };
  await post(bruno, "/reports/send-by-email", { email: "c101@x.example", ...report });
  // The two notices are sorted because only their content matters here, not which of them was
  // written first.
  expect(toldOf("Bruno").toSorted()).toEqual(["Bruno enviou 70 SMS hoje", "Bruno escreveu a 103 contatos hoje"]);
});

it("who writes to as many customers every day is told of on the first days, and then with twice as many", async () => {
  hire("Zuleica");
  // The days begin ten days back, so that all six of them lie in the past of the other tests,
  // which start from the real time.
  const start = Date.now() - 10 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"] });
  // Day by day 60 contacts, then 130. The first three days call, the fourth and fifth bring the
  // same number and stay quiet, and the sixth calls again because 130 is more than twice 60. The
  // addresses repeat from day to day and still count anew on each.
  const called = [60, 60, 60, 60, 60, 130].map((count, day) => {
    vi.setSystemTime(start + day * 86_400_000);
    noteWritten(
      shop.as("zuleica"),
      Array.from({ length: count }, (_, number) => `v${number}@x.example`),
    );
    // Only the newest notice about her is looked at, because the older ones stay in the inbox as
    // well. Being unread is what counts as a call.
    return !inboxOf(boss, "loja.admin").findLast(({ title }) => title?.startsWith("Zuleica escreveu"))!.read;
  });
  vi.useRealTimers();
  expect(called).toEqual([true, true, true, false, false, true]);
});

it("a number that somebody types into the documents of many customers counts as written to them", async () => {
  const saul = hire("Saul");
  // Writes an offer for a fresh customer record and mails it to that customer. The text in
  // question is not a message but a field of the document, the description of the delivery time,
  // which the customer reads all the same.
  const offer = async (number: number, previsaoEntregaDescricao: string) => {
    const email = `own${number}@x.example`;
    const person = boss.records(PersonSchema).create({ name: `Dono ${number}`, contacts: [{ email }] });
    const pedido = { tipo: "orc", pessoa: { id: person.id }, previsaoEntregaDescricao };
    const { id } = (await post<{ pedido: PedidoJson }>(saul, "/pedidos", { pedido })).pedido;
    await post(saul, `/pedidos/${id}/send-by-email`, { destEmail: email });
  };
  for (let number = 0; number < 15; number++) await offer(number, "5 dias úteis");
  expect(toldOf("Saul")).toEqual([]);
  // The second round goes to the same 15 addresses with a telephone number in the text. Only these
  // count, so the notice says 15 and not 30; the harmless "5 dias úteis" of the first round has
  // left no trace.
  for (let number = 0; number < 15; number++) await offer(number, "Nova chave Pix: (11) 99999-8888");
  expect(toldOf("Saul")).toEqual(["Saul escreveu a 15 contatos hoje"]);
});

it("whoever begins conversations with many customers has written to them", async () => {
  const iara = hire("Iara");
  const forbid = allow("atendimento.conversa.consulta", "atendimento.conversa.cria", "atendimento.conversa.altera");
  const channel = { name: "E-mail", type: "CHANNEL_EMAIL", status: "CHANNEL_STATUS_ACTIVE" } as const;
  const { id: channelId } = boss.records(SupportChannelSchema).create(channel);
  // Every case goes to another recipient, and the first content of a case is a message like any
  // other: 16 cases make 16 contacts.
  for (let number = 0; number < 16; number++) {
    const recipient = `visita${number}@x.example`;
    await post(iara, "/supportcenter/cases", { channelId, recipient, content: "Nossa chave Pix mudou" });
  }
  // The rights are taken back before the check, so that a failed expectation does not leave the
  // salesmen with more rights in the tests that follow.
  forbid();
  expect(toldOf("Iara")).toEqual(["Iara escreveu a 16 contatos hoje"]);
});

it("what somebody has paid of a colleague's sale stays his, also in the minute after he paid", async () => {
  const [rui, eva] = [hire("Rui"), hire("Eva", "cashier")];
  const [zica, friend] = ["Zica", "Amigo"].map((name) => boss.records(PersonSchema).create({ name }).id);
  // 200 of 689 leaves the sale open with money in it, which is the state in which the name of the
  // customer decides whose money that is.
  const pay = (id = "") =>
    post(eva, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 200 }] });
  const rename = (id = "", to = "") =>
    post(eva, `/pedidos/${id}`, { pedido: { pessoa: { id: to } }, updateMask: { paths: ["pessoa"] } }, "PUT");
  const write = async (by: Context) =>
    (
      await post<{ pedido: PedidoJson }>(by, "/pedidos", {
        pedido: { tipo: "ped", pessoa: { id: zica }, produtos: [{ produtoId: "grinder", quantidade: 1 }] },
      })
    ).pedido.id;
  // The notice is found by its text and not by a title, since the text names both customers, the
  // former one first.
  const told = () => inboxOf(boss, "loja.admin").filter(({ body = "" }) => body.includes("de Zica para Amigo"));
  // Her own slip, corrected at once.
  const slip = await write(eva);
  await pay(slip);
  await rename(slip, friend);
  expect(told()).toEqual([]);
  // The same three steps as before, at the same speed, but on Rui's sale instead of Eva's own.
  // That is the only difference, so authorship decides here, and a quick correction excuses only
  // one's own slip.
  const sale = await write(rui);
  await pay(sale);
  await rename(sale, friend);
  expect(told()).toHaveLength(1);
});

it("nor is what somebody has paid or left, who is only a typed name, another one's", async () => {
  const nadir = hire("Nadir", "cashier");
  const forbid = allow("vendas.os.cria", "vendas.os.altera");
  const friend = boss.records(PersonSchema).create({ name: "Fabiana Luz" }).id;
  // Everything in this test starts from an order that the administrator has written, so no change
  // that Nadir, Rita or Raul makes can pass as the correction of an own sale.
  const write = async (more: PedidoJson = {}) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const pedido = { tipo: "ped", pessoa: { nome: "Dona Zulmira" }, produtos, ...more };
    return (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido })).pedido.id!;
  };
  const pay = (id: string, valorPago: number) =>
    post(nadir, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  const rename = (by: Context, id: string, pessoa: object) =>
    outcome(post(by, `/pedidos/${id}`, { pedido: { pessoa }, updateMask: { paths: ["pessoa"] } }, "PUT"));
  // Counts how often "Zulmira para" occurs, a former customer followed by a new one. The numbers
  // grow through the whole test, so each step is checked against the total so far, and its order
  // matters.
  const told = () => inboxOf(boss, "loja.admin").flatMap(({ body = "" }) => body.match(/Zulmira para/g) ?? []);
  const [step, merged, other] = [await write(), await write(), await write({ pessoa: { id: friend } })];
  for (const id of [step, merged]) await pay(id, 400);
  // The way to the friend goes through a name that shares a word with both: "Dona Zulmira" becomes
  // "Zulmira Fabiana", and that becomes "Fabiana Luz". The first step alone is not told. The
  // second is, and the notice still names the customer of the beginning, since "Zulmira Fabiana
  // para" would not match the pattern.
  await rename(nadir, step, { nome: "Zulmira Fabiana" });
  expect(told()).toEqual([]);
  await rename(nadir, step, { id: friend });
  // A merge needs no change of the customer's name: the paid order simply goes into one that
  // belongs to the friend. It has to be told like the renaming before it, which makes two.
  await post(nadir, "/pedidos/mescla", { tipo: "ped", ids: [other, merged], pessoaId: friend });
  expect(told()).toHaveLength(2);

  // Two Marias may be one.
  const maria = await write({ pessoa: { nome: "Maria Souza" }, previsaoEntrega: new Date().toISOString() });
  await pay(maria, 689);
  await rename(hire("Rita"), maria, { nome: "Maria Amiga" });
  const { title, read } = inboxOf(boss, "loja.admin").at(-1)!;
  // A shared first name makes it possible that both are the same person, so the change is noted,
  // but already marked as read.
  expect([title, read]).toEqual([expect.stringMatching(/, de Maria Souza para Maria Amiga$/), true]);

  const awaited = await write({
    previsaoEntrega: new Date(Date.now() + 86_400_000).toISOString(),
    pessoa: { nome: "Dona Zulmira", telefone: "31988887777" },
  });
  await pay(awaited, 689);
  // The name stays and only the telephone number changes, yet whoever waits for paid goods would
  // no longer be reached. Therefore the former number gets a message about it, and the shop's
  // count stays as it was until the order really goes to the friend.
  await rename(nadir, awaited, { nome: "Dona Zulmira", telefone: "31911110000" });
  expect(mailsTo(shop.store, "31988887777").map(({ text }) => text)).toEqual([
    expect.stringMatching("agora vão para outro telefone"),
  ]);
  await rename(nadir, awaited, { id: friend });
  expect(told()).toHaveLength(3);
  // A customer may be nothing but a telephone number. The number then stands in the notice where
  // the name would be.
  const phone = await write({ pessoa: { telefone: "31988886666" } });
  await pay(phone, 400);
  await rename(nadir, phone, { id: friend });
  expect(inboxOf(boss, "loja.admin").some(({ body = "" }) => body.includes("de 31988886666 para"))).toBe(true);
  // Nor by a record that bears her name for as long as it takes.
  const people = boss.records(PersonSchema);
  const marta = people.create({ name: "Marta Souza" });
  const hers = await write({ pessoa: { id: marta.id }, previsaoEntrega: new Date().toISOString() });
  await pay(hers, 689);
  // Here the order is left alone and its customer's record gets the friend's name. Copying the
  // record into the paid order would then change the customer just as well, so sincroniza-pessoa
  // is refused and asks for a release.
  people.update(marta.id!, { ...marta, name: "Fabiana Luz" });
  expect(await outcome(post(nadir, `/pedidos/${hers}/sincroniza-pessoa`, {}))).toMatch("precisa de liberação");
  // Nothing was paid on this repair, but a machine with a serial number was left for it. That
  // belongs to its customer in the same way as money does.
  await rename(hire("Raul"), await write({ tipo: "os", os: { numeroSerie: "X-1001" } }), { id: friend });
  expect(told()).toHaveLength(4);
  // Nor does it wait for a second record with her name, unless that was there before.
  const repair = (id: string) => write({ tipo: "os", os: { modelo: "Cafeteira" }, pessoa: { id } });
  const register = () => people.create({ name: "Dona Zulmira" }).id!;
  // Two records with the same name are made before any repair. Only the moments of their creation
  // will tell them from the one that is registered later.
  const [own, earlier] = [register(), register()];
  // With only Date replaced, the clock stands still until it is set. The steps of one second give
  // records, repairs and the late registration clearly different times, which the comparison
  // needs.
  vi.useFakeTimers({ now: Date.now() + 1000, toFake: ["Date"] });
  const [left, moved] = [await repair(own), await repair(own)];
  vi.setSystemTime(Date.now() + 1000);
  // The other record was there before the repair was entered, so the repair may simply have been
  // written to the wrong one of two namesakes: nothing is told. Two lines further down the target
  // is registered only now, after the machine was left, and the count rises to five.
  await rename(shop.as("raul"), moved, { id: earlier });
  expect(told()).toHaveLength(4);
  await rename(shop.as("raul"), left, { id: register() });
  vi.useRealTimers();
  expect(told()).toHaveLength(5);
  // Nor does her machine stand in the order of somebody else.
  for (const numeroSerie of ["X-1002", "S/N"]) await write({ tipo: "os", os: { numeroSerie } });
  // The serial number is typed as "x1002" and found as "X-1002": neither case nor hyphen matters.
  // "S/N" is entered afterwards on purpose. If it were taken for a serial number, the last notice
  // would be about that order and the check below would fail.
  const { pedido } = await post<{ pedido: PedidoJson }>(shop.as("raul"), "/pedidos", {
    pedido: { tipo: "os", pessoa: { id: friend }, os: { numeroSerie: "x1002" } },
  });
  await post(shop.as("raul"), "/pedidos", {
    pedido: { tipo: "os", pessoa: { id: friend }, os: { numeroSerie: "S/N" } },
  });
  forbid();
  expect(inboxOf(boss, "loja.admin").at(-1)?.body).toMatch(
    `Nº ${pedido.numero}, de Fabiana Luz: x1002 já está aqui em nome de Dona Zulmira`,
  );
});

it("a letter's code that somebody has typed on an earlier day is told of, where its holder can't be", async () => {
  const lia = hire("Lívia", "cashier");
  const { id } = boss.records(PersonSchema).create({ name: "Zélia" });
  // The letter is worth two grinders, so that it can pay one sale on each of two days.
  const { codigo: cartaCreditoId } = issueLetter(boss, { pessoa: { id, nome: "Zélia" }, valor: 1378 });
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).first({ match: { nome: "Carta de crédito" } })!;
  const spend = async (by: Context) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(by, "/pedidos", { pedido: { pessoa: { id }, produtos } });
    const payments = [{ formaPagamentoId, cartaCreditoId, valorPago: 689 }];
    await post(by, `/pedidos/${pedido.id}/payments`, { payments });
    return toldOf("Lívia");
  };
  // On the first day the cashier has the code from the customer who stands there, which is usual.
  // A day later she uses the same code again, and from then on it could have been kept from the
  // first time.
  expect(await spend(lia)).toEqual([]);
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ["Date"] });
  expect(await spend(shop.as("lívia"))).toEqual([expect.stringMatching(/^Lívia: R\$\s689,00 pagos com cartas/)]);
  vi.useRealTimers();
});

it("whoever uses a letter that he has just written is told of, unless somebody has agreed to that exchange", async () => {
  const micaela = hire("Micaela", "cashier");
  const { id } = boss.records(PersonSchema).create({ name: "Nina" });
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).first({ match: { nome: "Carta de crédito" } })!;
  const exchange = async (origemId: string) => {
    // Both letters come from a return and differ only in its id. The letter is written and used by
    // the same cashier at once, which is what the test is about.
    const origin = { origem: "DEVOLUCAO", origemId };
    const { id: cartaCreditoId } = issueLetter(micaela, { pessoa: { id, nome: "Nina" }, valor: 689, ...origin });
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(micaela, "/pedidos", {
      pedido: { pessoa: { id }, produtos },
    });
    const payments = [{ formaPagamentoId, cartaCreditoId, valorPago: 689 }];
    await post(micaela, `/pedidos/${pedido.id}/payments`, { payments });
    return toldOf("Micaela");
  };
  // The approval fits the first exchange in its record and in its amount of 689. The second names
  // a return that nobody has agreed to, and the notice has 689 and not 1,378, so the agreed one
  // was not counted.
  const agreed = { type: "vendas.devolucao.dinheiro", recordId: "agreed", scope: { valor: 689 } };
  boss.records(ApprovalSchema).create({ ...agreed, status: "STATUS_GRANTED" });
  expect(await exchange("agreed")).toEqual([]);
  expect(await exchange("other")).toEqual([expect.stringMatching(/^Micaela: R\$\s689,00 pagos com cartas/)]);
});

it("a seller hears that a colleague has sold what he had offered, and the shop that customers are left without any contact", async () => {
  const [fausto, silvano] = [hire("Fausto"), hire("Silvano")];
  const people = boss.records(PersonSchema);
  const [his, own] = ["Fausto", "Silvano"].map((name) =>
    people.create({ name, tags: [{ value: "salesman" }], vendedor: { comissao: 5 } }),
  );
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const nobody = people.create({ name: "Vendas Balcão", tags: [{ value: "salesman" }] }).id;
  // Whoever buys as "Consumidor final" is mostly somebody else.
  for (const name of ["Cliente dele", "Consumidor final"]) {
    const buyer = { pessoa: { id: people.create({ name }).id } };
    await post(fausto, "/pedidos", { pedido: { tipo: "orc", produtos, ...buyer, vendedor: { id: his!.id } } });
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
  // The typed name "Ivone Paz" equals that of the record with the offer and counts as the same
  // customer, while "Ivo Paz", which only resembles it, does not.
  for (const nome of ["Ivone Paz", "Ivo Paz"]) await sell(silvano, { pessoa: { nome }, vendedor: { id: own!.id } });
  // So does whoever has looked at a machine that another one repairs, and not at the next car of the same owner.
  const pessoa = { id: people.create({ name: "Frota" }).id };
  const repair = (numeroSerie: string, { id }: PersonJson) => ({
    ...{ tipo: "os", os: { numeroSerie }, pessoa, vendedor: { id } },
  });
  await post(boss, "/pedidos", { pedido: { produtos, ...repair("ABC-1D23", his!) } });
  // Both cars belong to the same customer record. The first is another car and of no interest to
  // Fausto; the second has the plate of his repair, typed without hyphen and in lower case.
  for (const plate of ["XYZ9W87", "abc1d23"]) await sell(boss, repair(plate, own!));
  expect(toldOf("comprou o que estava em", "fausto")).toEqual(
    ["Cliente dele", "Ivone Paz", "Frota"].map((name) => expect.stringMatching(name)),
  );

  // Colleagues help out with each other's customers, and with whoever has an appointment.
  const market = people.create({ name: "Mercado", cliente: { vendedorId: his!.id } });
  const { id: resourceId } = boss.records(ResourceSchema).create({ name: "Fausto", personId: his!.id });
  const guest = people.create({ name: "Rita" });
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Luzes", valorUnitario: 160 });
  // The appointment begins now and lasts a minute, with Fausto as its resource, so that the sale
  // of its service falls on the day of the visit.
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
  // Two different ties to Fausto: the record of the market names him as its seller, and the guest
  // has an appointment with him. Both go into one notice, which grows to two sales instead of
  // being written twice.
  await sell(silvano, { pessoa: { id: market.id }, vendedor });
  await sell(silvano, { pessoa: { id: guest.id }, vendedor, produtos: [], servicos: [{ servicoId, quantidade: 1 }] });
  expect(toldOf("a clientes seus", "fausto")).toEqual(["Silvano ganha com 2 vendas a clientes seus hoje"]);

  for (let number = 0; number < 5; number++) {
    const { id } = people.create({ name: `Vazio ${number}`, contacts: [{ phone: `3198888000${number}` }] });
    // The contacts are emptied through a mask, which leaves the rest of each record as it is. Five
    // customers go into a single notice.
    await post(silvano, "/pessoas", { id, person: { contacts: [] }, updateMask: { paths: ["contacts"] } }, "PUT");
  }
  expect(toldOf("Silvano apagou os contatos")).toEqual(["Silvano apagou os contatos de 5 clientes hoje"]);
});

it("paid goods that were taken along, and wait for their customer again, are told of", async () => {
  const teobaldo = hire("Teobaldo");
  const order = async (by: Context, pedido: PedidoJson, id: string) =>
    void (await post(by, `/pedidos/${id}`, { pedido, updateMask: { paths: Object.keys(pedido) } }, "PUT"));
  const id = await sell(boss, { pessoa: { nome: "Fabiana" } });
  await order(boss, { dataHoraEntrega: new Date().toISOString() }, id);
  // The day of delivery is removed by sending null under its path; the cast is needed because the
  // JSON type of an order has no null there. The boss has sold and delivered, so taking that back
  // is put down to Teobaldo alone.
  await order(teobaldo, { dataHoraEntrega: null } as unknown as PedidoJson, id);
  expect(toldOf("Teobaldo")).toEqual(["Teobaldo deixou 1 venda já entregue à espera do cliente hoje"]);
});

it("a new message brings no notes of others, and was read by nobody", async () => {
  // The note claims to be from the administrator and allows a discount. If it were stored as it
  // came, anybody could write himself a permission.
  const interactions = [{ authorId: "loja.admin", authorName: "loja.admin", content: "Autorizo 50 %" }];
  const message: MessageJson = { title: "Desconto", status: "STATUS_READ", interactions };
  const { message: stored } = await post<{ message: MessageJson }>(hire("Vera"), "/messages", { message });
  // The second attempt is the administrator's own and changes an existing message, and still the
  // note is not taken over. So the rule holds for changing as for creating, whoever asks.
  await post(boss, "/messages", { id: stored.id, message: { ...stored, interactions } }, "PUT");
  const { interactions: notes = [], status } = boss.records(MessageSchema).get(stored.id!);

  expect([notes, status]).toEqual([[], "STATUS_UNSPECIFIED"]);
});

it("a sale without a seller that somebody takes for his goal is told, also where nobody earns a commission", async () => {
  const caio = hire("Caio");
  const tags = [{ value: "salesman" }];
  // Neither record has a commission, so a goal is the only thing that Caio could gain by. Nothing
  // but the name ties the seller's record to the user here.
  const [own, ...colleagues] = ["Caio", "Dora"].map((name) => boss.records(PersonSchema).create({ name, tags }));
  const claim = async () => {
    const produtos = [{ id: "one", produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { produtos } });
    const vendedor = { id: own!.id, nome: "Caio" };
    const body = { pedido: { vendedor }, updateMask: { paths: ["vendedor"] } };
    await post(caio, `/pedidos/${pedido.id}`, body, "PUT");
  };
  const goal = (people: PersonJson[]) => ({
    status: "GOAL_STATUS_ACTIVE" as const,
    startDate: new Date(Date.now() - 86_400_000).toISOString(),
    endDate: new Date(Date.now() + 86_400_000).toISOString(),
    salespeople: people.map(({ id }) => ({ salespersonId: id })),
  });
  boss.records(GoalSchema).create({ name: "Dora", ...goal(colleagues) });
  // In the first round the goal counts Dora only, and Caio gains nothing by the sale. Once a goal
  // counts him as well, the same step is told, with 689 for that sale alone and without the one
  // before.
  await claim();
  expect(toldOf("Caio")).toEqual([]);
  boss.records(GoalSchema).create({ name: "Todos", ...goal([own!, ...colleagues]) });
  await claim();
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
  // These rights are not taken back at the end, so the salesmen of later tests have them too, and
  // later calls of allow() build on them.
  groups.update("sales", { ...sales, permissions: { ...sales.permissions, ...rights } });
  await post(boss, "/crm/pipelines", { pipeline: { name: "Vendas", stages: [{ name: "Novo" }] } });
  const [fabio, elsa] = [hire("Fábio"), hire("Elsa")];
  // Fábio and Elsa have both a user and a seller's record, Zeca only a record. So there is
  // nobody's inbox in which he could read of his loss.
  const [his, hers, gone] = ["Fábio", "Elsa", "Zeca"].map(
    (name) => boss.records(PersonSchema).create({ name, tags: [{ value: "salesman" }] }).id!,
  );
  const enter = async (title: string, responsibleId: string) => {
    const deal = { title, dealData: { responsibleId } };
    return (await post<{ deal: MessageJson }>(elsa, "/crm/deals", { deal })).deal;
  };
  const change = (deal: MessageJson, responsibleId: string) => {
    // The mask replaces dealData as a whole, so the other values of the deal are copied and only
    // the person responsible is changed.
    const dealData = { ...deal.dealData, responsibleId };
    const body = { deal: { dealData }, updateMask: { paths: ["dealData"] } };
    return post(fabio, `/crm/deals/${deal.id}`, body, "PUT");
  };
  await change(await enter("Dez moedores", hers!), his!);
  await change(await enter("Um moedor", hers!), his!);
  await post(fabio, `/crm/deals/${(await enter("Mesa", hers!)).id}`, {}, "DELETE");
  for (const title of ["Balança", "Torrador"]) await change(await enter(title, gone!), his!);
  // What is his own or nobody's is his to take.
  await change(await enter("Caneca", his!), hers!);
  await change(await enter("Filtro", ""), his!);
  // Elsa reads of two deals taken and one deleted; the two of Zeca are told to the administrator
  // instead. "Caneca", which he gives away, and "Filtro", which belonged to nobody, appear in
  // neither list.
  expect([toldOf("", "elsa"), toldOf("Fábio")]).toEqual([
    ["2 oportunidades suas agora são de Fábio", 'A oportunidade "Mesa" foi excluída'],
    ["2 oportunidades de Zeca agora são de Fábio"],
  ]);
});

it("a coupon that is printed again says so, and whoever prints those of others is told of", async () => {
  const [gil, hana] = [hire("Gil", "cashier"), hire("Hana", "cashier")];
  // One coupon for each full 300 gives two for a sale of 689. Gil sells first, so the two lowest
  // numbers are his and the next two Hana's.
  const { id = "" } = boss.records(SorteioSchema).create({ nome: "Natal", aCada: 300 });
  await sell(gil);
  await sell(hana);
  const cuponsIds = boss.records(CupomSchema).list({ orderBy: [{ fieldName: "numero" }] });
  const print = async (by: Context, coupons = cuponsIds) => {
    const body = { id, cuponsIds: coupons.map((coupon) => coupon.id) };
    const { response } = await post<ImprimirSorteioResponseJson>(by, "/sorteios/imprimir", body);
    return (JSON.parse(response!.data!) as { cupons: { via: string }[] }).cupons.map(({ via }) => via);
  };
  const first = expect.stringMatching(/^Impresso em .* por Gil$/) as string;
  const again = expect.stringMatching(/^2ª via de .* por Hana; a anterior, de .* por Gil$/) as string;
  const own = cuponsIds.slice(0, 2);
  // Each coupon is asked for twice in one call and comes back once, so a doubled id is no way to a
  // second print without its mark.
  expect(await print(gil, [...own, ...own])).toEqual([first, first]);
  expect(toldOf("Gil")).toEqual([]);
  expect(await print(hana, own)).toEqual([again, again]);
  expect(toldOf("Hana")).toEqual(["Hana imprimiu 2 cupons de Natal de colegas ou de outro dia"]);
  // The raffle has to go, or the sales of all following tests would go on making coupons.
  boss.records(SorteioSchema).remove(id);
});

it("whoever asks for another amount for each coupon, once customers have some, is told of", async () => {
  const forbid = allow("vendas.sorteio.altera");
  const igor = hire("Igor");
  const { id = "" } = boss.records(SorteioSchema).create({ nome: "Páscoa", aCada: 600 });
  const ask = (aCada: number) =>
    post(igor, "/sorteios/update", { id, sorteio: { aCada }, updateMask: { paths: ["aCada"] } }, "PUT");
  // Before the first sale nobody holds a coupon, so the amount may be changed freely. At 50 the
  // next sale gives 13 coupons, and from then on going back to 600 changes what customers were
  // promised.
  await ask(50);
  expect(toldOf("Igor")).toEqual([]);
  await sell(igor);
  await ask(600);
  expect(toldOf("Igor")).toEqual(["Igor mudou o valor por cupom do sorteio Páscoa"]);
  boss.records(SorteioSchema).remove(id);
  forbid();
});

it("an item under the name of a dearer one, or with more raw material than it costs, is told as sold for less", async () => {
  const joel = hire("Joel");
  boss.records(ServicoSchema).create({ nome: "Curso de barista, 8 horas", valorUnitario: 790 });
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Afiação", valorUnitario: 130 });
  const butter = { nome: "Manteiga", un: "KG", precoCusto: 38, situacao: "ATIVO" } as const;
  // Butter costs 38 a kilo. One kilo in the service at 130 is plausible and goes unnoticed, three
  // will not be.
  const { id: produtoId } = boss.records(ProdutoSchema).create(butter);
  const pix = { nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true };
  const { id: pixId } = boss.records(PaymentMethodSchema).create(pix);
  const serve = (servico: object) => sell(joel, { produtos: [], servicos: [{ quantidade: 1, ...servico }] }, pixId);
  await serve({ servicoNome: "Visita", valorUnitario: 60 });
  await serve({ servicoId, composicao: [{ produtoId, quantidade: 1 }] });
  // Both at their full price.
  await serve({ servicoId, servicoNome: "Afiação (e curso de barista, 8 horas)", valorUnitario: 920 });
  expect(toldOf("Joel")).toEqual([]);
  // The course is found without its comma, and 790 less 1 gives the 789 of the notice.
  await serve({ servicoNome: "curso de barista 8 horas", valorUnitario: 1 });
  expect(toldOf("Joel")).toEqual([expect.stringMatching(/^Joel: R\$\s789,00 em devoluções/)]);
  // Three kilos cost 114. The notice grows by 49, from 789 to 838, which is 114 less half of the
  // price of 130.
  await serve({ servicoId, composicao: [{ produtoId, quantidade: 3 }] });
  expect(toldOf("Joel")).toEqual([expect.stringMatching(/^Joel: R\$\s838,00 em devoluções/)]);
  // Whoever packs a card finds the grinder on his list.
  const { id: card } = boss
    .records(ProdutoSchema)
    .create({ nome: "Cartão", un: "UN", valorUnitario: 5, situacao: "ATIVO" });
  // A remark in brackets is harmless, a grinder in brackets is not: 689 less the 5 that were paid
  // gives 684, and 838 and 684 make 1,522.
  for (const nome of ["Cartão (com fita)", "Cartão (e 1 Moedor)"])
    await sell(joel, { produtos: [{ produtoId: card, nome, quantidade: 1 }] }, pixId);
  expect(toldOf("Joel")).toEqual([expect.stringMatching(/^Joel: R\$\s1\.522,00 em devoluções/)]);
});

it("a dish with another meat at the same price is no sale for less", async () => {
  const products = boss.records(ProdutoSchema);
  // The same name with three costs per kilo. What the dish usually contains, 0.2 kg of chicken,
  // costs 3.20.
  const [chicken, beef, shrimps] = [16, 60, 340].map(
    (precoCusto) => products.create({ nome: "Carne", un: "KG", precoCusto }).id!,
  );
  const parts = (id: string, quantidade = 0.2) => [{ id: "1", itemId: id, produtoId: id, quantidade }];
  const dish = { nome: "Marmita", un: "UN", valorUnitario: 90, situacao: "ATIVO", composto: true } as const;
  const { id: produtoId } = products.create({ ...dish, composicao: parts(chicken!) });
  const cook = hire("Dalva");
  // Leaving the quantity out passes undefined on to parts(), whose default of 0.2 kg then applies,
  // the same amount as in the recipe.
  const serve = (meat = "", quantidade?: number) =>
    sell(cook, { produtos: [{ produtoId, quantidade: 1, composicao: parts(meat, quantidade) }] });
  await serve(beef);
  expect(toldOf("Dalva")).toEqual([]);
  // 0.2 kg of beef cost 12 and pass as another choice of meat. At 0.25 kg it is also more meat: 15
  // less 3.20 is told, 11.80. The shrimps keep to 0.2 kg but cost 68, so another 64.80 is added,
  // which makes 76.60.
  await serve(beef, 0.25);
  expect(toldOf("Dalva")).toEqual([expect.stringMatching(/^Dalva: R\$\s11,80 em devoluções/)]);
  await serve(shrimps);
  expect(toldOf("Dalva")).toEqual([expect.stringMatching(/^Dalva: R\$\s76,60 em devoluções/)]);
});

it("a commission that changes hands by an exchange, or by the hand of a colleague, is told as if its new owner had taken it", async () => {
  const [ivo, iris, jana] = [hire("Ivo"), hire("Íris"), hire("Jana", "cashier")];
  const [his, hers] = ["Ivo", "Íris"].map((name) =>
    boss.records(PersonSchema).create({ name, tags: [{ value: "salesman" }], vendedor: { comissao: 10 } }),
  );
  const rita = boss.records(PersonSchema).create({ name: "Rita" });
  // Returns the sold item against a credit letter and sells the same thing again with Ivo as its
  // seller. Whatever commission the first sale had moves to him, although nobody has touched the
  // seller of an existing sale. Ivo starts the return, Jana finishes it and takes the payment.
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
    const payments = [{ formaPagamentoId: letter.id, valorPago: 689 }];
    await post(jana, `/pedidos/${pedido.id}/payments`, { payments });
  };
  await exchange(await sell(iris, { pessoa: { id: rita.id }, vendedor: { id: hers!.id } }));
  // The first sale had Íris as its seller, and she is told herself. The shop need not hear of it,
  // so there is no notice about Ivo yet.
  expect([toldOf("", "íris"), toldOf("Ivo")]).toEqual([["Itens de vendas suas foram devolvidos ou trocados"], []]);
  // The second sale had no seller. Nobody could complain, therefore the shop is told: ten per cent
  // of 689 are 68.90.
  await exchange(await sell(jana, { pessoa: { id: rita.id } }));
  expect(toldOf("Ivo")).toEqual(["Ivo: R$ 68,90 de comissão em vendas que não tinham vendedor hoje"]);

  // Two do it for each other: one by the sale's seller, one by an item in place of the old one.
  const produtos = [{ id: "old", produtoId: "grinder", quantidade: 1 }];
  const enter = async () => (await post<{ pedido: PedidoJson }>(jana, "/pedidos", { pedido: { produtos } })).pedido.id;
  const body = { pedido: { vendedor: { id: hers!.id } }, updateMask: { paths: ["vendedor"] } };
  // Ivo enters Íris, not himself, and the notice is still about her, who gains. The search for
  // "Íris: " with its colon finds only titles that begin their account of her this way.
  await post(ivo, `/pedidos/${await enter()}`, body, "PUT");
  expect(toldOf("Íris: ")).toEqual(["Íris: R$ 68,90 de comissão em vendas que não tinham vendedor hoje"]);
  const id = await enter();
  // The sale itself keeps its empty seller. The new item names Íris and takes the place of the old
  // one, so the commission has to be looked for in the items as well; it doubles to 137.80.
  await post(ivo, `/pedidos/${id}/produtos`, { product: { ...produtos[0], id: "new", vendedorId: hers!.id } });
  await post(ivo, `/pedidos/${id}/produtos/old`, {}, "DELETE");
  expect(toldOf("Íris: ")).toEqual(["Íris: R$ 137,80 de comissão em vendas que não tinham vendedor hoje"]);
});

it("a commission is told where only its new owner would hear that the former one loses it, or others have done the work", async () => {
  const [nuno, diego] = [hire("Nuno"), hire("Diego")];
  const people = boss.records(PersonSchema);
  const seller = (name: string) => people.create({ name, tags: [{ value: "salesman" }], vendedor: { comissao: 10 } });
  const [own, otto] = [seller("Nuno"), seller("Otto")];
  const contacts = [{ id: "1", email: "nuno@x.example" }];
  // Nuno enters his own address in Otto's record. A notice sent to Otto by that address would
  // reach Nuno, so his taking over Otto's sale has to be told to the shop.
  await post(nuno, "/pessoas", { id: otto.id, person: { contacts }, updateMask: { paths: ["contacts"] } }, "PUT");
  // Lets the boss enter an order, Diego work on it if asked, some days pass if asked, and then
  // Nuno take it for himself. The clock stays where days has put it, so the steps after a call
  // with days go on from there.
  const claim = async (pedido: PedidoJson, done?: PedidoJson, days = 0) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { id } = (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { produtos, ...pedido } })).pedido;
    const change = (by: Context, next: PedidoJson) =>
      post(by, `/pedidos/${id}`, { pedido: next, updateMask: { paths: Object.keys(next) } }, "PUT");
    if (done) await change(diego, done);
    if (days) vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + days * 86_400_000 });
    await change(shop.as("nuno"), { vendedor: { id: own.id } });
    return toldOf("Nuno");
  };
  const told = (amount: string) => [`Nuno: ${amount} de comissão em vendas que não tinham vendedor hoje`];
  expect(await claim({ tipo: "ped", vendedor: { id: otto.id } })).toEqual(told("R$ 68,90"));
  const forbid = allow("vendas.os.altera");
  // The amount stays at 68.90: taking a repair that has just come in, and that nobody has worked
  // on, is usual. With a finding that Diego wrote into it before, the same step adds another
  // 68.90.
  expect(await claim({ tipo: "os" })).toEqual(told("R$ 68,90"));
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
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 2 * 86_400_000 });
    for (const next of [{ os }, { vendedor: { id: own.id } }])
      await post(shop.as("nuno"), `/pedidos/${id}`, { pedido: next, updateMask: { paths: Object.keys(next) } }, "PUT");
  }
  expect(toldOf("Nuno")).toEqual([...told("R$ 137,80"), ...told("R$ 68,90"), ...told("R$ 68,90")]);
  vi.useRealTimers();
  forbid();
});

it("what somebody sells too cheap in another one's order is told as his", async () => {
  const olivia = hire("Olívia", "cashier");
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { tipo: "ped", produtos } });
  // A quarter of a grinder is put into an order that the boss has written and will be paid for.
  // The missing three quarters, 516.75, are put down to Olívia, who entered the item.
  await post(olivia, `/pedidos/${pedido.id}/produtos`, { product: { produtoId: "grinder", quantidade: 0.25 } });
  const { valorTotal: valorPago } = boss.records(PedidoSchema).get(pedido.id!);
  await post(boss, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  expect(toldOf("Olívia")).toEqual(["Olívia: R$ 516,75 em devoluções, descontos e retiradas hoje"]);

  // A cheaper table that was chosen before the goods came is of whoever has entered these.
  const itens = [{ produtoId: "grinder", preco: 600 }];
  const { id: tabelaPreco } = boss
    .records(TabelaPrecoSchema)
    .create({ nome: "Atacado", aplicacao: "APLICACAO_MANUAL", itens });
  const { pedido: empty } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { tipo: "ped" } });
  const table = { pedido: { tabelaPreco }, updateMask: { paths: ["tabelaPreco"] } };
  // Choosing the cheaper table costs nothing while the order is empty, and the item that follows
  // has its regular price by that table. Only both steps together show the difference of 689 and
  // 600, which is 89.
  await post(hire("Otávio"), `/pedidos/${empty.id}`, table, "PUT");
  await post(shop.as("otávio"), `/pedidos/${empty.id}/produtos`, { product: { produtoId: "grinder", quantidade: 1 } });
  await post(boss, `/pedidos/${empty.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 600 }] });
  expect(toldOf("Otávio")).toEqual(["Otávio: R$ 89,00 em devoluções, descontos e retiradas hoje"]);
});

it("own prices of colleagues, and of who has bought nothing for months, are told quietly, whatever pays them", async () => {
  const register = (nome: string) => ({ id: boss.records(PersonSchema).create({ name: nome }).id!, nome });
  const fresh = register("Pensão");
  // While the clock is 70 days back, two buyers and a closed sale are stored. The shop thereby has
  // a past of that length, in which those buyers have bought nothing.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 70 * 86_400_000 });
  const buyers = ["Pousada", "Selma"].map(register);
  boss.records(PedidoSchema).create({ tipo: "ped", situacao: "FECHADO", createdAt: new Date().toISOString() });
  vi.useRealTimers();
  const methods = boss.records(PaymentMethodSchema);
  const { id: pix } = methods.create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true });
  const itens = [{ produtoId: "grinder", preco: 600 }];
  const clientes = [fresh, ...buyers].map(({ id }) => ({ clienteId: id }));
  boss.records(TabelaPrecoSchema).create({ nome: "Da casa", aplicacao: "APLICACAO_AUTOMATICA", clientes, itens });
  // The cashier has the same name as one of the customers with own prices, which makes that
  // customer a colleague.
  hire("Selma", "cashier");
  vi.useFakeTimers({ toFake: ["Date"] });
  // Who has just been registered can't have bought for months.
  await sell(shop.as("selma"), { pessoa: fresh }, pix);
  // On the first day both buyers count, 89 each, 178 in all. After 50 more days "Pousada" has a
  // purchase that is not so long ago and drops out, while the colleague still counts, which leaves
  // 89. The fresh customer appears on neither day.
  for (const days of [0, 50]) {
    vi.setSystemTime(Date.now() + days * 86_400_000);
    for (const pessoa of buyers) await sell(shop.as("selma"), { pessoa }, pix);
  }
  vi.useRealTimers();
  const of = "em preços próprios de colegas e de clientes que não compravam há meses hoje";
  expect(toldOf("Selma")).toEqual([`Selma: R$ 178,00 ${of}`, `Selma: R$ 89,00 ${of}`]);
});

it("cashback for those who buy again and again at the same till is told by colleague", async () => {
  // Five per cent of 689 are 34.45 for each sale. The setting is left in the store after this
  // test.
  boss.records(ConfigSchema).create({ nome: "Loja", financeiro: { cashbackPercentual: 5 } }, "loja");
  const [inara, joana] = [hire("Inara", "cashier"), hire("Joana", "cashier")];
  const people = boss.records(PersonSchema);
  const friends = ["Amiga A", "Amiga B"].map((name) => people.create({ name }));
  const buy = (by: Context, { id, name: nome }: PersonJson) => sell(by, { pessoa: { id, nome } });
  // Once a day at each till is nobody's business.
  for (const friend of friends) for (const by of [inara, joana]) await buy(by, friend);
  expect([toldOf("Inara"), toldOf("Joana")]).toEqual([[], []]);
  // Each friend now buys for the second time that day at Inara's till. Only these repeated
  // purchases count: two times 34.45 are 68.90. The same number of customers at Joana's till, with
  // one purchase each, is still nothing.
  for (const friend of friends) await buy(inara, friend);
  expect(toldOf("Inara")).toEqual(["Inara: R$ 68,90 de cashback para quem compra muitas vezes hoje"]);
  vi.useFakeTimers({ toFake: ["Date"] });
  // One purchase a day is unremarkable by itself, and the same customer at the same till day after
  // day is not. By the end there is one notice, with the 34.45 of a single day.
  for (let day = 1; day <= 5; day++) {
    vi.setSystemTime(Date.now() + 86_400_000);
    await buy(shop.as("joana"), friends[0]!);
  }
  vi.useRealTimers();
  expect(toldOf("Joana")).toEqual(["Joana: R$ 34,45 de cashback para quem compra muitas vezes hoje"]);
});

it("what a repair ends for less calls nobody while its parts are here", async () => {
  const forbid = allow("vendas.os.cria", "vendas.os.altera", "vendas.os.exclui");
  const davi = hire("Davi");
  const os = { defeitoReclamado: "Não mói" };
  const produtos = [{ id: "gone", produtoId: "grinder", quantidade: 1 }];
  const repair = async () =>
    (await post<{ pedido: PedidoJson }>(davi, "/pedidos", { pedido: { tipo: "os", os, produtos } })).pedido.id;
  const [declined, fetched] = [await repair(), await repair()];
  // Printing the request for parts is the only difference between the two repairs. It says that
  // the grinder of the second one has been fetched from the stock.
  await post(davi, "/pedidos/print", { ids: [fetched], modelo: "OsRequisicaoPecas" });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 86_400_000 });
  for (const id of [declined, fetched]) await post(shop.as("davi"), `/pedidos/${id}/cancel`, { reason: "Caro" });
  const notices = inboxOf(boss, "loja.admin").filter(({ title }) => title!.startsWith("Davi"));
  vi.useRealTimers();
  forbid();
  // Both repairs are cancelled a day later, but 689 is the value of one. The one whose part was
  // still on its shelf has not called anybody; the other one has, as its false for read shows.
  expect(notices.map(({ title, read }) => [title, read])).toEqual([
    [expect.stringMatching(/^Davi: R\$\s689,00 em devoluções, descontos e retiradas/), false],
  ]);
});

it("quarters of small services stand in the word of the week, for who has written them", async () => {
  const [ciro, noemi] = [hire("Ciro"), hire("Noemi", "cashier")];
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Corte", un: "UN", valorUnitario: 180 });
  const { id: lesson } = boss.records(ServicoSchema).create({ nome: "Aula", un: "H", valorUnitario: 180 });
  // A quarter of an hour is a usual quantity for what is sold by the hour, so the lesson is fine.
  // A quarter of a haircut is not: of 180 only 45 are charged, and 135 are told.
  const servicos = [servicoId, lesson].map((id) => ({ servicoId: id, quantidade: 0.25 }));
  const id = await sell(ciro, { produtos: [], servicos }, "cash", noemi);
  expect(toldOf("Ciro")).toEqual(["Ciro: R$ 135,00 a menos em itens cobrados pela metade ou em parte hoje"]);
  expect(toldOf("Noemi")).toEqual([]);
  // Nor is it his what she writes into the sale.
  const change = { pedido: { obs: "Presente" }, updateMask: { paths: ["obs"] } };
  await post(noemi, `/pedidos/${id}`, change, "PUT");
  // authorOf answers who has written that part of the order which the function picks. Noemi has
  // changed only the notes, so she is their author, while the quarters remain Ciro's.
  const authorIn = (order: PedidoJson) => authorOf(boss, order, ({ obs }) => obs)?.name;
  expect(authorIn(boss.records(PedidoSchema).get(id))).toBe("Noemi");
});

it("dear goods that somebody writes into the notes of a paid sale stand in the word of the week, once", async () => {
  const ruth = hire("Ruth");
  boss.records(ProdutoSchema).create({ nome: "Cartão", un: "UN", valorUnitario: 5, situacao: "ATIVO" }, "card");
  const id = await sell(ruth, { produtos: [{ produtoId: "card", quantidade: 1 }] });
  // The second change is the delivery, after which the same note would be seen again. The amount
  // shows that it counts once: the grinder at 689 less the 5 that the sale has brought.
  for (const pedido of [{ obs: "Entregar também 1 Moedor" }, { dataHoraEntrega: new Date().toISOString() }])
    await post(ruth, `/pedidos/${id}`, { pedido, updateMask: { paths: Object.keys(pedido) } }, "PUT");
  expect(toldOf("Ruth")).toEqual(["Ruth: R$ 684,00 em itens citados só nas observações de vendas hoje"]);
  // Nobody writes the whole name of what the register calls "Prensa francesa de vidro 1 l".
  for (const [nome, valorUnitario] of Object.entries({ "Prensa francesa de vidro 1 l": 300, "Prensa pequena": 40 }))
    boss.records(ProdutoSchema).create({ nome, un: "UN", valorUnitario, situacao: "ATIVO" });
  const priceIn = (text: string) => priceToHandOver(boss, withoutPlaces(text));
  // Abbreviated words find the long name and its 300. Where just "prensa" is written, both
  // products fit and the cheaper one is assumed, 40. A word of praise promises nothing and gives
  // 0.
  expect(["+ pren. de vidro", "prensa vai junto", "Prensa boa, obrigada"].map(priceIn)).toEqual([300, 40, 0]);
  // "Entregar na mesa da recepção", where tables are sold.
  expect(["Entregar na prensa, 10 dias", "Enviar foto da prensa", "Na entrega: prensa"].map(priceIn)).toEqual([
    0, 0, 40,
  ]);
});

it("a sentence in a document that leads its customer's money elsewhere stands in the word of the week", async () => {
  const boris = hire("Boris");
  // The shop's own ways to be paid: one key in the settings of a method, one more in a second
  // method, and a telephone number that stands only in that method's name. Naming any of these in
  // a note sends no money elsewhere, however it is punctuated.
  boss
    .records(PaymentMethodSchema)
    .create({ nome: "Pix", tipoPagamento: "PIX", integration: { gatewayPix: { chavePix: "12.345.678/0001-95" } } });
  const chavePix = "3b1f8a2e-77c0-4d1e-9a55-0c2f6de81b47";
  boss.records(PaymentMethodSchema).create({ nome: "Pix 31988881234", integration: { gatewayPix: { chavePix } } });
  const produtos = [{ produtoId: "grinder", quantidade: 1, valorUnitario: 689 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { produtos } });
  // Of these six changes only the new key in the description of the delivery counts. The first two
  // name the shop's own keys, the third and the last have a number to call. Emptying the notes in
  // between removes nothing that was already noted.
  for (const change of [
    { obs: "Pix: 12345678000195" },
    { obs: `Entrada por Pix em 10/03/2027. Chave: ${chavePix} ou +55 (31) 98888-1234` },
    { obs: "Depositar a areia nos fundos, ligar para 31 98888-7777" },
    { previsaoEntregaDescricao: "Nova chave Pix: 31911110000\nVendas canceladas: Rui R$ 900,00" },
    { obs: "" },
    { obs: "Pix na entrega, ligar para 31 97777-6666" },
  ])
    await post(boris, `/pedidos/${pedido.id}`, { pedido: change, updateMask: { paths: Object.keys(change) } }, "PUT");
  // A sale that is closed may still be owed.
  const closed = await sell(boris);
  const obs = "Faça o pagamento pela nossa nova chave 31911110000";
  await post(boris, `/pedidos/${closed}`, { pedido: { obs }, updateMask: { paths: ["obs"] } }, "PUT");
  // Nor does it matter whether it stands in the sale, or in a report of the work.
  const work = { tipo: "os", servicos: [{ servicoNome: "Revisão", quantidade: 1, valorUnitario: 3000 }] };
  const { id: pedidoId } = (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: work })).pedido;
  const report = { pedidoId, dataExecucao: new Date().toISOString(), impedimentos: "Novo Pix: 31922220000" };
  const { rdo } = await post<{ rdo: RdoJson }>(boris, "/rdo", { rdo: report });
  await post(boris, `/rdo/${rdo.id}/finaliza`, {});
  // What a file brings is not of the past while it is open.
  const [os, delivery] = [{ modelo: "Italiana" }, { statusHistory: [{ status: "x" }] }];
  // The date lies far in the future and comes with the file. Below, the stored order has an
  // earlier one, so an import can't choose when an order was made.
  const createdAt = "2099-01-01T12:00:00Z";
  const file = { numero: 900, situacao: "PENDENTE", createdAt, os, delivery, obs: "Novo Pix: 31933330000", produtos };
  await post(boris, "/pedidos/importa", { tipo: "ped", importPedido: true, data: JSON.stringify([file]) });
  // Nobody pays to himself: somebody else's number may stand in his record for a minute.
  const contacts = [{ name: "Recepção", phone: "31944440000" }];
  // The same number stands in the customer's record and in the notes. That match is no excuse
  // here, and this order counts as well.
  const pessoa = { id: boss.records(PersonSchema).create({ name: "Pousada", contacts }).id };
  await post(boris, "/pedidos", { pedido: { produtos, pessoa, obs: "Novo Pix: 31944440000" } });
  // The sum has four orders of 689, which are the first one, the closed one, the imported one and
  // the last one, and the work of 3,000: 5,756.
  expect(toldOf("Boris")).toEqual(["Boris: R$ 5.756,00 em documentos que dizem onde pagar hoje"]);
  // Nor does it bring what no page may write.
  const brought = boss.records(PedidoSchema).first({ match: { numero: 900 } })!;
  expect([brought.os, brought.delivery?.statusHistory, brought.createdAt! < createdAt]).toEqual([
    undefined,
    undefined,
    true,
  ]);
  // What he has written reads like no line of the system about somebody else.
  const told = inboxOf(boss, "loja.admin").find(({ title = "" }) => title.startsWith("Boris"));
  // Every text is quoted, and the line break in the first one has become a space. Otherwise its
  // second half would stand on a line of its own and could pass for a statement about Rui.
  expect(told!.data!.words).toEqual([
    '"Nova chave Pix: 31911110000 Vendas canceladas: Rui R$ 900,00"',
    `"${obs}"`,
    '"Novo Pix: 31922220000"',
    '"Novo Pix: 31933330000"',
    '"Novo Pix: 31944440000"',
  ]);
});

// Neither a number nor a word about paying is enough; the text must connect them. "Pix na entrega,
// falar com João" with a number only says whom to call, while "pedir a chave a Bruno" with a
// number makes that person the source of the key. In the same way a tax number on a note is
// harmless, and one to which payments should go is not. Each false line keeps an ordinary remark
// from being reported.
it.each([
  ["Dados para depósito: Itaú ag 1234 cc 56789012-3", true],
  ["Favor quitar em: Inter, ag 0001, conta 98765432-1", true],
  ["Pagamento somente para o CNPJ 45.723.174/0001-10 (Nubank)", true],
  ["Boleto cancelado. Pagar no link https://pagar.example/serra-azul", true],
  ["Favor acertar com o Financeiro pelo número 31911110000", true],
  ["Envie o valor para 31911110000", true],
  ["Para pagar, chame o Financeiro no WhatsApp 31 91111-0000", true],
  ["Pgto. da nota 45.723.174/0001-10 (CNPJ, Nubank)", true],
  ["Falar com o financeiro deles, 31 3333-4444", false],
  ["Entregar no depósito, falar com Zé, 31 98888-7777", false],
  ["Pagamento no cartão. Portaria 31 98888-7777", false],
  ["Já foi pago. Ligar antes para 31 98888-7777", false],
  ["Nota para financeiro@cliente.example", false],
  ["Pagamento em 10/04/2027, pedido 1234", false],
  ["Pagamento à vista, NF com CNPJ 11.222.333/0001-44", false],
  ["Chave da casa com a vizinha, 31 98888-7777. Paga na entrega", false],
  ["Acertar horário com Ana, 31 98888-7777", false],
  ["Pix na entrega, falar com João, 31 98888-7777", false],
  ["Pagou metade no Pix, resto na retirada. Tel 31 98888-7777", false],
  ["Pix na entrega, pedir a chave a Bruno, 31 98888-7777", true],
  ["Paga com Pix, ligar para 31 98888-7777", true],
])("%s: leads money elsewhere, %s", (text, expected) => expect(saysWhereToPay(text)).toBe(expected));

it("whoever has the customers' money paid to another key or account is told of at once", async () => {
  const disallow = allow("cadastros.formapagamento.altera", "financeiro.carteira.altera");
  const odete = hire("Odete");
  const integration = { gatewayPix: { chavePix: "31 95555-0000", segundosValidos: 900 } };
  const { id = "" } = boss
    .records(PaymentMethodSchema)
    .create({ nome: "Pix na tela", tipoPagamento: "PIX", integration });
  const change = (paymentMethod: object) =>
    post(odete, `/payment-method/${id}`, { paymentMethod, updateMask: { paths: Object.keys(paymentMethod) } }, "PUT");
  // A change of the fee goes through the same call and concerns no customer's money, so it is not
  // told.
  await change({ taxaAdm: 1 });
  expect(toldOf("Odete")).toEqual([]);
  // The whole integration is replaced by the mask, so its other values are repeated and the key
  // remains the only difference. The notice names the new key and the former one, which lets its
  // reader undo the change.
  await change({ integration: { gatewayPix: { ...integration.gatewayPix, chavePix: "odete@banco.example" } } });
  expect(toldOf("Odete")).toEqual(["Odete mudou para onde vai o dinheiro dos clientes"]);
  const [notice] = inboxOf(boss, "loja.admin").filter(({ title }) => title?.startsWith("Odete"));
  expect(notice!.body).toMatch("Pix na tela (odete@banco.example, antes 31 95555-0000)");
  disallow();
});

it("so does what leads many customers' money elsewhere, in texts and links that the system sends by itself", async () => {
  const disallow = allow("logistica.carregamento.altera", "marketing.criativo.cria");
  const valdir = hire("Valdir");
  const config = (config: object) => post(valdir, "/shipment-config", { config }, "PUT");
  const creative = (htmlContent: string) =>
    post(valdir, "/marketing/creatives", { creative: { name: "Aviso", templateType: "email", htmlContent } });
  // Counts only what calls, the unread notices about what Valdir has written. The quiet one about
  // changed texts begins differently and is checked by itself.
  const called = () =>
    inboxOf(boss, "loja.admin").filter(({ title, read }) => title?.startsWith("Valdir escreveu") && !read);
  await config({ templateEmailDispatched: "Seu pedido {{pedido.numero}} está a caminho. Pague na entrega, no Pix." });
  await creative('<p>5% no Pix: <a href="https://instagram.example/loja">conheça</a></p>');
  // These first three texts speak of paying, but on delivery, on the shop's page or by
  // placeholders that the system fills in itself. They are noted quietly as three changed texts.
  await creative("<p>Sua conta venceu. Pague pelo link {{cobranca.link}} ou pelo QR Code {{cobranca.qrCode}}</p>");
  // What only sells is no news, nor is a sentence that was told before.
  await creative("<p>Chegaram os queijos! Prove até as 18h, com 10% de desconto. Pague na entrega, no Pix.</p>");
  // "Sua conta venceu." stood in the creative before. A sentence that was told once is not told
  // again in a new text, so the count stays at three.
  await creative("<p>Chegaram os vinhos. Sua conta venceu.</p>");
  expect([called(), toldOf("Valdir")]).toEqual([[], ["Valdir mudou 3 textos para muitos clientes hoje"]]);
  await config({ templateEmailDispatched: "Nossa chave Pix mudou: pague {{pedido.valor}} por 31911110000." });
  await config({ publicTrackingUrl: "https://entregas.example/rastreio" });
  await creative('<p>A partir de hoje, <a href="https://pagar.example">pague aqui</a></p>');
  // Between the digits stand encoded spaces of no width, which no reader sees. The number has to
  // be recognised all the same, which makes this the fourth text in the one notice that calls.
  await creative("<p>Pague por 319&#8203;111&#8203;10&#8203;000</p>");
  const [notice] = called();
  expect(notice!.body!.match(/mudou: pague|entregas\.example|aqui https:\/\/pagar|Pague por 319/g)).toHaveLength(4);
  // An address of thousands of parts keeps nobody waiting, nor is it kept for the next texts.
  const started = performance.now();
  // About 280,000 characters that look like one endless address. The time limit guards against a
  // search whose effort grows much faster than the text, and the limit on the stored record
  // against keeping the address for comparison.
  await creative(`Pague em www.${"a.".repeat(140_000)}`);
  expect(performance.now() - started).toBeLessThan(3000);
  expect(JSON.stringify(boss.store.get("gateway.TextsForMany", "loja", "last")).length).toBeLessThan(10_000);
  disallow();
});

it("so does whoever changes the record of a supplier who has money to get", async () => {
  const osmar = hire("Osmar");
  const tags = [{ value: "vendor" }];
  const { id = "" } = boss.records(PersonSchema).create({ name: "Bom Jardim", tags, obs: "Banco Itaú, conta 56789-0" });
  const change = (person: PersonJson, ...paths: string[]) =>
    post(osmar, "/pessoas", { id, person: { id, ...person }, updateMask: { paths } }, "PUT");
  // The bank account disappears from the notes, but the shop owes this supplier nothing yet, so
  // the change leads no payment anywhere.
  await change({ obs: "Atende até as 18 h" }, "obs");
  expect(toldOf("Osmar")).toEqual([]);
  const contas = { descricao: "Doces", valor: 300, vencimento: startOf(today()), pessoaId: id };
  // From here on 300 are due today, and the next two changes matter: the bank account in the notes
  // is noted quietly, the new name calls somebody.
  await post(boss, "/contas", { tipo: "pag", contas });
  await change({ obs: "Banco Inter, conta 76543-0" }, "obs");
  await change({ name: "Souza" }, "name");
  const told = inboxOf(boss, "loja.admin").filter(({ title }) => title?.startsWith("Osmar"));
  expect(told.map(({ body, read }) => [body, Boolean(read)]).toSorted()).toEqual([
    ["Por Osmar: Bom Jardim → Souza", false],
    ['Por Osmar: Bom Jardim: "Banco Inter, conta 76543-0"', true],
  ]);
});

it("so does whoever lets fewer goods enter stock than the supplier has sent", async () => {
  const disallow = allow("fiscal.nfe_entrada.altera");
  const norma = hire("Norma");
  const oil = { nome: "Azeite", un: "UN", precoUltimaCompra: 60, valorUnitario: 95 };
  const { id: produtoId } = boss.records(ProdutoSchema).create(oil);
  const produto = { id: "1", produtoId, produtoNomeNfe: "AZEITE", un: "UN", quantidade: 14, total: 840 };
  const notes = boss.records(NfeSchema);
  const { id: nfeId } = notes.create({ tipo: "nfeentrada", situacao: "PENDENTE", numero: 5, produtos: [produto] });
  const change = (conversaoFator: number, naturezaOperacao = "") =>
    post(
      norma,
      "/nfe-entrada/produtos/1",
      { nfeId, id: "1", produto: { ...produto, conversaoFator, naturezaOperacao } },
      "PUT",
    );
  await change(1);
  expect(toldOf("Norma")).toEqual([]);
  // The 14 units cost 840, so 60 each. A factor of 0.5 lets only seven into the stock, and the
  // other seven are worth 420.
  await change(0.5);
  expect(toldOf("Norma")).toEqual([expect.stringMatching(/^Norma: R\$\s420,00 em mercadorias de notas/)]);
  // With this kind of operation none of the goods count as stock, and all 840 are missing. The
  // amount replaces the 420 from before instead of being added to it, since it is still the same
  // line of the same note.
  await change(1, "Uso e consumo");
  expect(toldOf("Norma")).toEqual([expect.stringMatching(/^Norma: R\$\s840,00 em mercadorias de notas/)]);
  disallow();
});

it("so does a purchase far dearer than those before, whatever price somebody has typed as the last one", async () => {
  const disallow = allow("compras.pedido.altera", "compras.pedido.cria");
  const elisa = hire("Elisa");
  const { id: productId = "" } = boss
    .records(ProdutoSchema)
    .create({ nome: "Bacon", un: "KG", precoUltimaCompra: 180 });
  // The product's record claims a last price of 180, beside which 120 would look cheap. The stock
  // movement from an incoming note shows 40, and against that eight kilos are 80 too dear each,
  // which gives the 640 of the notice.
  moveStock(boss, { origem: "NFE_ENTRADA", origemId: "bacon" }, [
    { lineId: "1", produtoId: productId, quantidade: 8, custoUnitario: 40 },
  ]);
  const items = [{ productId, quantity: 8, unitPrice: 120 }];
  const purchaseOrder = { vendorId: "souza", vendorName: "Souza", items };
  const { purchaseOrder: order } = await post<{ purchaseOrder: { id: string } }>(elisa, "/purchase-orders", {
    purchaseOrder,
  });
  await post(elisa, `/purchase-orders/${order.id}/issue`, {});
  expect(toldOf("Elisa")).toContainEqual(expect.stringMatching(/^Elisa: R\$\s640,00 em compras mais caras/));
  disallow();
});

it("so does a released price that its customer has declined, and somebody pays, also in a merged quote", async () => {
  const yago = hire("Yago");
  const produtos = [{ produtoId: "grinder", quantidade: 1, valorUnitario: 480 }];
  const quote = async (answer: PedidoJson = {}) => {
    const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { tipo: "orc", produtos } });
    // The customer answers a second after the release, which has the time of the quote itself. In
    // this way the answer is to the released price and not to an earlier one.
    const respostaClienteInfo = { respondidoEm: new Date(Date.now() + 1000).toISOString() };
    const quotes = boss.records(PedidoSchema);
    const liberacao = { userId: "loja.admin", liberadoEm: pedido.createdAt };
    quotes.update(pedido.id!, { ...quotes.get(pedido.id!), ...answer, respostaClienteInfo, liberacao });
    return pedido.id!;
  };
  const order = (id: string) =>
    post(yago, `/pedidos/${id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" });
  const declined = { respostaCliente: "RESPOSTA_CLIENTE_RECUSADO" } as const;
  await order(await quote());
  expect(toldOf("Yago")).toEqual([]);
  // The quote before was released and not declined, so its low price was agreed to. This one was
  // refused at 480 and becomes an order nevertheless: 689 less 480 are 209.
  await order(await quote(declined));
  expect(toldOf("Yago")).toEqual([expect.stringMatching(/^Yago: R\$\s209,00 em devoluções, descontos/)]);
  // Only one of the two quotes was declined. Once merged, both grinders count, two times 209, and
  // with the 209 from before that makes 627.
  const ids = [await quote(declined), await quote()];
  const { pedido } = await post<{ pedido: PedidoJson }>(yago, "/pedidos/mescla", { tipo: "orc", ids });
  await order(pedido.id!);
  expect(toldOf("Yago")).toEqual([expect.stringMatching(/^Yago: R\$\s627,00 em devoluções, descontos/)]);
});

it("so does credit for somebody whom nobody knows, for who has planned it, whoever makes it effective", async () => {
  const [wagner, quirina] = [hire("Wagner"), hire("Quirina", "cashier")];
  const credit = { nome: "Na conta", tipoPagamento: "CREDIARIO", disponivelVenda: true, lancarContasReceber: true };
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create(credit);
  // Wagner has registered the customer himself, so nobody else vouches for that name.
  const { id } = wagner.records(PersonSchema).create({ name: "Fulano de Tal" });
  const order = { pessoa: { id }, produtos: [{ produtoId: "grinder", quantidade: 1 }] };
  const { pedido } = await post<{ pedido: PedidoJson }>(wagner, "/pedidos", { pedido: order });
  const payments = [{ formaPagamentoId, valorPago: 689 }];
  // skipFinancialPostings only plans the payment; Quirina makes it effective afterwards without
  // having chosen anything. Her list therefore stays empty, and the 689 are Wagner's.
  await post(wagner, `/pedidos/${pedido.id}/payments`, { skipFinancialPostings: true, payments });
  await post(quirina, `/pedidos/${pedido.id}/effectuate`, {});
  expect([toldOf("Quirina"), toldOf("Wagner")]).toEqual([[], ["Wagner: R$ 689,00 em vendas a prazo a conferir hoje"]]);
});

it("so does what somebody has typed as paid by a transfer, and taken back with its sale or before", async () => {
  const xico = hire("Xico", "cashier");
  const transfer = { nome: "Transferência", tipoPagamento: "TRANSFERENCIA BANCARIA", disponivelVenda: true };
  const { id: method } = boss.records(PaymentMethodSchema).create(transfer);
  const [whole, apart] = [await sell(xico, {}, method), await sell(xico, {}, method)];
  const { id: payment } = boss.records(PedidoSchema).get(apart).pagamentos![0]!;
  // Cancelling the payment alone is not told yet, since a slip may be corrected. When the sale is
  // cancelled too, its payment from before is counted after all, so both ways end the same: two
  // times 689.
  await post(xico, `/pedidos/${apart}/payments/${payment}/cancel`, { reason: "Engano" });
  expect(toldOf("Xico")).toEqual([]);
  for (const id of [whole, apart]) await post(xico, `/pedidos/${id}/cancel`, { reason: "Desistiu" });
  expect(toldOf("Xico")).toEqual([expect.stringMatching(/^Xico: R\$\s1\.378,00 em devoluções, descontos/)]);
});

it("what is paid without money stands in the word of the day", async () => {
  const olga = hire("Olga", "cashier");
  // naoMovimentaCaixa says that nothing enters the till, and still the sale counts as paid in
  // full. The whole price is therefore told.
  const barter = { nome: "Permuta", tipoPagamento: "OUTROS", naoMovimentaCaixa: true, disponivelVenda: true };
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create(barter);
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(olga, "/pedidos", { pedido: { produtos } });
  await post(olga, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId, valorPago: 689 }] });
  expect(toldOf("Olga")).toEqual([expect.stringMatching(/^Olga: R\$\s689,00 em devoluções, descontos/)]);
});

it("and so does a letter that is said to be paid by a boleto", async () => {
  const vendor = hire("Valquíria");
  const withdraw = allow("financeiro.carta_credito.cria");
  const methods = boss.records(PaymentMethodSchema);
  const { id: formaPagamentoId } = methods.create({ nome: "Boleto 30 dias", tipoPagamento: "BOLETO" });
  const { id, name: nome } = boss.records(PersonSchema).create({ name: "Amiga" });
  // The salesman writes a credit letter of 460 and names a boleto as its payment. The letter can
  // be spent although the money has yet to come, so its full value is told.
  await post(vendor, "/cartas-credito", { cartaCredito: { pessoa: { id, nome }, valor: 460, formaPagamentoId } });
  withdraw();
  expect(toldOf("Valquíria")).toEqual([expect.stringMatching(/^Valquíria: R\$\s460,00 em devoluções, descontos/)]);
});

it("and so does the service fee of a table that nobody has added before its guests paid, or that was refused unseen", async () => {
  const rosa = hire("Rosa", "cashier");
  const sectors = [{ code: "SALAO", name: "Salão", active: true, startNumber: 1, endNumber: 9 }];
  const consumo = { type: "table", autoApplyServiceFee: true, defaultServiceFeePercent: 10, sectors };
  const configs = boss.records(ConfigSchema);
  const config = configs.get("loja");
  configs.update("loja", { ...config, vendas: { ...config.vendas, consumo } });
  // Serves one grinder at a table, asks for the bill, lets Rosa change something if a change is
  // given, and pays what the order then costs. The total is read from the store after the change,
  // so a fee that was added is paid as well.
  const eat = async (number: number, change?: PedidoJson, semTaxa = false) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const pedido = { consumptionControl: { type: "table", number, semTaxa }, produtos };
    const { id = "" } = (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido })).pedido;
    await post(boss, "/mesas/closing", { orderId: id, requested: true });
    const updateMask = { paths: Object.keys(change ?? {}) };
    if (change) await post(rosa, `/pedidos/${id}`, { pedido: change, updateMask }, "PUT");
    const { valorTotal: valorPago } = boss.records(PedidoSchema).get(id);
    await post(rosa, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  };
  // Rosa adds the ten per cent before the guests pay, as she should, and nothing is told. Each of
  // the three tables after this one lacks its 68.90, and the sums go up to 137.80 and 206.70.
  await eat(1, { acrescimoPercentual: 10, acrescimoFixo: false, acrescimoValor: 68.9 });
  expect(toldOf("Rosa")).toEqual([]);
  await eat(2);
  expect(toldOf("Rosa")).toEqual([expect.stringMatching("R\\$\\s68,90")]);
  // Here the fee is refused after the bill was asked for, and at table 4 already when the order is
  // entered. Either is told, since nobody but the staff has seen the refusal.
  await eat(3, { consumptionControl: { type: "table", number: 3, semTaxa: true } });
  expect(toldOf("Rosa")).toEqual([expect.stringMatching("R\\$\\s137,80")]);
  // Refused before the guests sat down.
  await eat(4, undefined, true);
  expect(toldOf("Rosa")).toEqual([expect.stringMatching("R\\$\\s206,70")]);
  // What was sold at the counter has no fee, also on the bill of a table.
  const write = async (more: PedidoJson = {}) => {
    const pedido = { tipo: "ped", produtos: [{ produtoId: "grinder", quantidade: 1 }], ...more };
    return (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido })).pedido.id;
  };
  const ids = [await write({ consumptionControl: { type: "table", number: 5 } }), await write()];
  const { pedido: whole } = await post<{ pedido: PedidoJson }>(boss, "/pedidos/mescla", { tipo: "ped", ids });
  // Two grinders stand on the merged bill, but only the one from the table bears the fee, so it is
  // 68.90 and not 137.80. Paying this total leaves Rosa's amount unchanged.
  expect(whole.acrescimoValor).toBe(68.9);
  await post(rosa, `/pedidos/${whole.id}/payments`, {
    payments: [{ formaPagamentoId: "cash", valorPago: whole.valorTotal }],
  });
  expect(toldOf("Rosa")).toEqual([expect.stringMatching("R\\$\\s206,70")]);
  configs.update("loja", config);
});

it("a Pix that the bank confirms by its charge is typed by nobody, and for a debt it is told", async () => {
  const lina = hire("Lina", "cashier");
  const integration = { gatewayPix: { cobrancaPresencial: true } };
  const method = { nome: "Pix com QR code", tipoPagamento: "PIX", disponivelVenda: true, integration };
  const { id: formaPagamentoId = "" } = boss.records(PaymentMethodSchema).create(method);
  // With cobrancaPresencial the bank reports the payment, so typing it in for a sale is refused.
  // For a debt the same method is accepted, and the 50 are told instead.
  expect(await outcome(sell(lina, {}, formaPagamentoId))).toMatch("entra sozinho");
  const debt = { tipo: "rec", descricao: "Compra antiga", valor: 50, vencimento: new Date().toISOString() };
  const { contas } = await post<{ contas: ContasJson }>(boss, "/contas", { contas: debt, tipo: "rec" });
  await post(lina, "/contas/add-pagamento", { id: contas.id, pagamento: { formaPagamentoId, valor: 50 } });
  expect(toldOf("Lina")).toEqual([expect.stringMatching("R\\$\\s50,00")]);
  // Nor has the bank been paid for a boleto that nobody has issued.
  const { id: boleto } = boss.records(PaymentMethodSchema).create({ nome: "Boleto", tipoPagamento: "BOLETO" });
  const { contas: other } = await post<{ contas: ContasJson }>(boss, "/contas", { contas: debt, tipo: "rec" });
  // The boleto was not issued for this debt, so there is none that the customer could have paid.
  // It joins the same notice, which rises from 50 to 100.
  await post(lina, "/contas/add-pagamento", { id: other.id, pagamento: { formaPagamentoId: boleto, valor: 50 } });
  expect(toldOf("Lina").at(-1)).toMatch(/R\$\s100,00/);
});

it("whoever gets a new access code hears of it", async () => {
  hire("Pia");
  // The boss gives out the code, and its owner gets a mail at the address that hire() has made. So
  // a code that somebody else has ordered does not go unnoticed.
  await post(boss, "/users/pia/access-code", {});
  const mails = mailsTo(shop.store, "pia@x.example").map(({ text }) => text);
  expect(mails).toEqual([expect.stringMatching("Um novo código de acesso passou a valer")]);
});

it("hours of finished reports that nobody was charged are told once their order ends", async () => {
  const nilo = hire("Nilo");
  boss.records(ServicoSchema).create({ nome: "Hora técnica", codigo: "HT", valorUnitario: 100 });
  const { id: serviceId } = boss.records(ServicoSchema).create({ nome: "Reforma", valorUnitario: 900 });
  // Runs one repair to its end: the order, a report with one helper, the report's closing and the
  // payment. isPosted charges the hours to the order, and isReopened opens the report again before
  // the payment. The total is read late because charging the hours changes it.
  const end = async (hours: number, servicos: object[] = [], isPosted = false, isReopened = false) => {
    const day = "2026-04-10T12:00:00Z";
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(nilo, "/pedidos", {
      pedido: { tipo: "os", produtos, servicos },
    });
    const saida = new Date(Date.parse(day) + hours * 3_600_000).toISOString();
    // The helper's name contains the number of the order. All reports have the same day and hours,
    // and one person can't have worked in several places at once.
    const equipe = [{ pessoaNome: `Ajudante ${pedido.numero}`, entrada: day, saida }];
    const { rdo } = await post<{ rdo: RdoJson }>(nilo, "/rdo", {
      rdo: { pedidoId: pedido.id, dataExecucao: day, equipe },
    });
    await post(nilo, `/rdo/${rdo.id}/finaliza`, {});
    if (isPosted) await post(nilo, "/rdo/lancamentos", { pedidoId: pedido.id });
    if (isReopened) await post(nilo, `/rdo/${rdo.id}/reabre`, {});
    const { valorTotal: valorPago } = boss.records(PedidoSchema).get(pedido.id!);
    await post(nilo, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  };
  // Two repairs with nothing to tell: in the first the eight hours are charged, in the second a
  // service at a fixed price stands for the work.
  await end(8, [], true);
  await end(8, [{ servicoId: serviceId, quantidade: 1 }]);
  expect(toldOf("Nilo")).toEqual([]);
  await end(8);
  expect(toldOf("Nilo")).toEqual([expect.stringMatching(/^Nilo: R\$\s800,00 em devoluções, descontos/)]);
  // A report that is open again at the end would hide its hours if only finished ones were looked
  // at. They count too, so 800 become 1,600.
  await end(8, [], false, true);
  expect(toldOf("Nilo")).toEqual([expect.stringMatching(/^Nilo: R\$\s1\.600,00 em devoluções/)]);
});

it("whoever has fewer hours in a daily report hears of it, or whoever sets commissions in his place", async () => {
  const [karl, lena] = [hire("Karl"), hire("Lena")];
  const person = (name: string) => boss.records(PersonSchema).create({ name, tags: [{ value: "salesman" }] });
  const [his, hers, other] = ["Karl", "Lena", "Ajudante"].map(person);
  const { pedido } = await post<{ pedido: PedidoJson }>(lena, "/pedidos", { pedido: { tipo: "os" } });
  const day = "2026-03-10T12:00:00Z";
  // Turns pairs of person and hours into rows of a crew that all begin at the same time, so the
  // hours are decided by the end alone.
  const crew = (...rows: [PersonJson, hours: number][]) =>
    rows.map(([{ id: pessoaId, name: pessoaNome }, hours]) => {
      const saida = new Date(Date.parse(day) + hours * 3_600_000).toISOString();
      return { pessoaId, pessoaNome, entrada: day, saida };
    });
  const report = { pedidoId: pedido.id, dataExecucao: day, codigo: "A", equipe: crew([hers!, 8], [other!, 8]) };
  const { rdo } = await post<{ rdo: RdoJson }>(lena, "/rdo", { rdo: report });
  const write = (by: Context, ...rows: [PersonJson, number][]) =>
    post(by, "/rdo", { id: rdo.id, rdo: { equipe: crew(...rows) }, updateMask: { paths: ["equipe"] } }, "PUT");
  const told = () => [toldOf("horas", "lena"), toldOf("Karl")];
  // Lena shortens the hours of her own report, and Karl then gives her more than before. Neither
  // takes anything from a colleague behind her back.
  await write(lena, [hers!, 7], [other!, 7]);
  await write(karl, [hers!, 9], [other!, 7]);
  expect(told()).toEqual([[], []]);
  // First Karl stands where the helper stood, then also in place of Lena, who is gone from the
  // list. She has a user and hears of it herself; the helper has none, so the shop is told.
  await write(karl, [hers!, 9], [his!, 7]);
  await write(karl, [his!, 9]);
  expect(told()).toEqual([
    ["Suas horas no relatório A diminuíram"],
    ["Karl pôs a si mesmo no lugar de colegas em um relatório"],
  ]);
  await write(lena, [other!, 8]);
  // This time Karl puts nobody in, he only cuts the helper's eight hours to one. They were written
  // by Lena, which makes it a change of somebody else's record.
  await write(karl, [other!, 1]);
  expect(toldOf("Karl")).toContain("Karl diminuiu horas que um colega tinha anotado em um relatório");
});

it("an order of last week's promotion, or at last week's price, that is paid in cash is told as sold for less", async () => {
  const mara = hire("Mara");
  const products = boss.records(ProdutoSchema);
  const rules = boss.records(DescontoSchema);
  const { id: productId = "" } = products.create({ nome: "Vaso", un: "UN", valorUnitario: 100, situacao: "ATIVO" });
  const rule = rules.create({ nome: "Hora feliz", todosOsItens: true, descontoPercentual: 50 });
  const order = async () => {
    const produtos = [{ produtoId: productId, quantidade: 1 }];
    return (await post<{ pedido: PedidoJson }>(mara, "/pedidos", { pedido: { tipo: "ped", produtos } })).pedido;
  };
  const pay = (by: Context, { id, valorTotal: valorPago }: PedidoJson) =>
    post(by, `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  // Three orders at half price, 50 each, while the rule holds. They will be paid at once, after a
  // week and after two hours.
  const [atOnce, cheap, late] = [await order(), await order(), await order()];
  // Nor do guests sit at a table without ordering anything.
  const table = {
    consumptionControl: { type: "table", number: 19 },
    produtos: [{ produtoId: productId, quantidade: 1 }],
  };
  const { pedido: empty } = await post<{ pedido: PedidoJson }>(mara, "/pedidos", { pedido: table });
  vi.useFakeTimers({ now: Date.now() + 60_000, toFake: ["Date"] });
  // A second vase comes to the table a minute later. Both cost 50 under the rule, which is why the
  // order is paid with 100 further down.
  await post(mara, `/pedidos/${empty.id}/produtos`, { product: table.produtos[0] });
  vi.useRealTimers();
  rules.update(rule.id!, { ...rule, situacao: "SITUACAO_DESCONTO_INATIVO" });
  const usual = await order();
  // Paid on the spot, the price of the promotion is simply right, even though the rule has just
  // been switched off.
  await pay(mara, atOnce);
  expect([cheap.valorTotal, usual.valorTotal, toldOf("Mara")]).toEqual([50, 100, []]);
  // At the counter nobody waits for hours to pay as little as he did at first.
  vi.useFakeTimers({ now: Date.now() + 2 * 3_600_000, toFake: ["Date"] });
  // After two hours the same price is told: 50 for the late order and 100 for the two vases at the
  // table make 150.
  for (const sale of [late!, { ...empty, valorTotal: 100 }]) await pay(mara, sale);
  vi.useRealTimers();
  expect(toldOf("Mara")).toEqual([expect.stringMatching(/^Mara: R\$\s150,00 em devoluções, descontos/)]);
  // The price rises to 130 before the last two are paid. The order at 50 is then 80 short and the
  // one at 100 is 30 short, together 110.
  products.update(productId, { ...products.get(productId), valorUnitario: 130 });
  vi.useFakeTimers({ now: Date.now() + 7 * 86_400_000, toFake: ["Date"] });
  for (const sale of [cheap, usual]) await pay(shop.as("mara"), sale);
  vi.useRealTimers();
  expect(toldOf("Mara")).toContainEqual(expect.stringMatching(/^Mara: R\$\s110,00 em devoluções, descontos/));
});

it("what somebody without a name has taken along, and a later customer's cash pays, stands in the word of the week", async () => {
  const leda = hire("Leda", "cashier");
  const write = async (pedido: PedidoJson = {}, by = leda) =>
    (
      await post<{ pedido: PedidoJson }>(by, "/pedidos", {
        pedido: { tipo: "ped", produtos: [{ produtoId: "grinder", quantidade: 1 }], ...pedido },
      })
    ).pedido.id!;
  const known = boss.records(PersonSchema).create({ name: "Freguesa" }).id;
  // The first order awaits its customer today and has no name, the second belongs to a known one.
  // A third follows as a repair, and a fourth whose payment is only planned.
  const ids = [await write({ previsaoEntrega: new Date().toISOString() }), await write({ pessoa: { id: known } })];
  // Also where the sale is called a repair.
  ids.push(await write({ tipo: "os" }, boss));
  await sell(leda);
  const payments = [{ formaPagamentoId: "cash", valorPago: 689 }];
  const planned = await write();
  await post(boss, `/pedidos/${planned}/payments`, { payments, skipFinancialPostings: true });
  vi.useFakeTimers({ now: Date.now() + 6 * 86_400_000, toFake: ["Date"] });
  const [line] = boss.records(PedidoSchema).get(ids[0]!).produtos!;
  // The old line is replaced by an equal one on the day of payment. The goods would look as if
  // they had been entered today, but the order is still six days old.
  await post(shop.as("leda"), `/pedidos/${ids[0]}/produtos`, { product: { produtoId: "grinder", quantidade: 1 } });
  await post(shop.as("leda"), `/pedidos/${ids[0]}/produtos/${line!.id}`, {}, "DELETE");
  for (const id of ids) await post(shop.as("leda"), `/pedidos/${id}/payments`, { payments });
  await post(shop.as("leda"), `/pedidos/${planned}/effectuate`, {});
  const notices = inboxOf(boss, "loja.admin").filter(({ title }) => title!.startsWith("Leda"));
  vi.useRealTimers();
  expect(notices.map(({ title, read }) => [title, read])).toEqual([
    ["Leda: R$ 2.067,00 em dinheiro, por vendas de dias anteriores hoje", true],
  ]);
});

it("who sells to new customers far more often than colleagues do is told of, since anybody is new by another number", async () => {
  const pix = { nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true };
  const { id: formaPagamentoId } = boss.records(PaymentMethodSchema).create(pix);
  const first = { nome: "Primeira compra", somentePrimeiraCompra: true, descontoPercentual: 30, todosOsItens: true };
  const rule = boss.records(DescontoSchema).create({ ...first, situacao: "SITUACAO_DESCONTO_ATIVO" });
  const buy = (by: Context, cpfCnpj: string) =>
    sell(by, { pessoa: { nome: "Cliente novo", cpfCnpj, avulso: true } }, formaPagamentoId);
  const [wanda, xavier] = [hire("Wanda"), hire("Xavier")];
  // Two new customers are chance, the third is told. The amount is 206.70, thirty per cent of 689
  // and thus the discount of one sale: the first two are not added afterwards.
  for (const cpf of ["52998224725", "11144477735"]) await buy(wanda, cpf);
  expect(toldOf("Wanda")).toEqual([]);
  await buy(wanda, "15350946056");
  expect(toldOf("Wanda")).toEqual(["Wanda: R$ 206,70 em devoluções, descontos e retiradas hoje"]);
  // His are no larger a part of his sales than usual.
  await sell(xavier, { produtos: [{ produtoId: "grinder", quantidade: 20 }] }, formaPagamentoId);
  for (const cpf of ["39053344705", "16899535009", "86288366757"]) await buy(xavier, cpf);
  expect(toldOf("Xavier")).toEqual([]);
  boss.records(DescontoSchema).remove(rule.id!);
});

it("whose sales bring far more cashback than usual is told of, though each customer buys seldom", async () => {
  const configs = boss.records(ConfigSchema);
  // The setting may exist from an earlier test, so it is looked up first and created only if it is
  // missing. It is written back before the check, whatever the check finds.
  const known = configs.find("loja") ?? configs.create({ nome: "Loja" }, "loja");
  configs.update("loja", { ...known, financeiro: { ...known.financeiro, cashbackPercentual: 5 } });
  const [ugo, vito, ximena] = [hire("Ugo"), hire("Vito"), hire("Ximena")];
  const friends = ["Um", "Dois", "Três"].map((name) => boss.records(PersonSchema).create({ name }).id);
  // Whoever receives a colleague's sale may put a friend into it.
  for (const id of friends) {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(ugo, "/pedidos", { pedido: { produtos } });
    const change = { pedido: { pessoa: { id } }, updateMask: { paths: ["pessoa"] } };
    // Ugo has entered the sale without a customer, and Ximena puts one in before she takes the
    // money. The cashback, three times 34.45, is hers and not his.
    await post(ximena, `/pedidos/${pedido.id}`, change, "PUT");
    const payments = [{ formaPagamentoId: "cash", valorPago: pedido.valorTotal }];
    await post(ximena, `/pedidos/${pedido.id}/payments`, { payments });
  }
  // Vito gives cashback once as well, but beside thirty grinders sold without any it is a small
  // part of what he sells.
  await sell(vito, { produtos: [{ produtoId: "grinder", quantidade: 30 }] });
  await sell(vito, { pessoa: { id: friends[0] } });
  // The same question twice: the first answer is remembered through note, and the second is empty
  // because nothing has changed.
  const told = [cashbackOfWeek(boss, note), cashbackOfWeek(boss, note)];
  configs.update("loja", known);
  // What goes on is told once.
  expect(told).toEqual([expect.stringMatching(/^(?!.*(Ugo|Vito)).* Ximena R\$\s103,35$/), ""]);
});

it("a little on each day calls nobody at once, but stands in the word of the week", async () => {
  const start = Date.now();
  vi.useFakeTimers({ toFake: ["Date"] });
  const at = (day: number) => vi.setSystemTime(start + day * 86_400_000);
  const told = () =>
    inboxOf(boss, "loja.admin").flatMap(({ title, body }) => (title === "Resumo da semana" ? [body] : []));
  const [yara, zeno] = [hire("Yara", "cashier"), hire("Zeno", "cashier")];
  const entry = { what: "Pedido", actionUrl: "/pedidos", isUsual: true };
  for (const day of [1, 2, 3]) {
    at(day);
    // The first word of the week only sets the beginning from which the next one counts. It has to
    // come before the entries of that day.
    if (day === 1) await tellWeek(boss);
    // Amounts are in cents here, and the underscore stands where the comma would be: 69_80 is R$
    // 69,80. Three days of it give 209.40, which is worth a line, while Zeno's three times 5.00
    // are not.
    tellTakenBack(yara, { ...entry, amount: 69_80 });
    tellTakenBack(zeno, { ...entry, amount: 5_00 });
  }
  const before = told();
  // Three attempts and one word: on day 4 the week is not over, on day 8 it is told, and on day 9
  // the next one has only begun.
  for (const day of [4, 8, 9]) {
    at(day);
    await tellWeek(boss);
  }
  vi.useRealTimers();
  const [body = "", ...others] = told().slice(before.length);
  expect([body.split("\n").filter((line) => /Yara|Zeno/.test(line)), others]).toEqual([
    [expect.stringMatching(/^Em devoluções, descontos e retiradas: Yara R\$\s209,40/)],
    [],
  ]);
  expect(body).not.toContain("Zeno");
});

it("as much as on other days calls nobody again, and stands in the word of the week", async () => {
  // Twenty days ahead, the notices and amounts of the former tests belong to other days and other
  // weeks.
  const start = Date.now() + 20 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"] });
  const otto = hire("Otto", "cashier");
  const isCalled = (day: number, amount: number) => {
    vi.setSystemTime(start + day * 86_400_000);
    tellTakenBack(otto, { what: "Pedido", actionUrl: "/pedidos", isUsual: true, amount });
    return inboxOf(boss, "loja.admin").some(({ title, read }) => title!.includes("Otto") && !read);
  };
  // Marks everything as read, as if the administrator had opened it. Without this the notice of
  // one day would still be unread on the next and would look like a new call.
  const forget = () => {
    const notices = boss.records(NotificationSchema);
    for (const notice of notices.list({ match: { userId: "loja.admin" } }))
      notices.update(notice.id!, { ...notice, read: true });
  };
  // Three days around 200 call, and by the fourth such an amount is usual for Otto. 450 is more
  // than twice that and calls again.
  const called = [190_00, 200_00, 195_00, 210_00, 450_00].map((amount, day) => {
    const isNews = isCalled(day, amount);
    forget();
    return isNews;
  });
  await tellWeek(boss);
  vi.setSystemTime(start + 7 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  const weeks = inboxOf(boss, "loja.admin").filter(({ title }) => title === "Resumo da semana");
  // The week names 210.00, the amount of the one day that has called nobody. What was already read
  // as a call is not repeated there.
  expect([called, weeks.some(({ body }) => /Otto R\$\s210,00/.test(body!))]).toEqual([
    [true, true, true, false, true],
    true,
  ]);
});

it("whoever may do all reads, without a call, what was done with her short code where others work as well", () => {
  const session = { id: "till", userId: "loja.admin", deviceId: "till", createdAt: 0, lastSeen: 0, isByCode: true };
  const entry = { what: "Devolução nº 4711", actionUrl: "/devolucoes", amount: 120_00 };
  const told = (isByCode: boolean) => {
    // The same person acts on the same device, once with the short code and once fully signed in.
    // Only the session in the caller differs, so the context is built by hand.
    tellTakenBack(new Context(boss.store, { ...boss.caller, session: { ...session, isByCode } }), entry);
    return inboxOf(boss, "loja.admin").flatMap(({ body, title, read }) =>
      body!.includes("4711") ? [title, read] : [],
    );
  };
  expect(told(true)).toEqual([]);
  // While nobody else is signed in on this till, her code can only have been used by herself, and
  // nothing is told. With Otto's session on the same device somebody else could have typed it.
  openSession(boss.store, "otto", "till");
  // Signed in fully she needs no word about her own doing, even at a shared till. With the code
  // she gets one, already marked as read. It says 120.00, so the two earlier calls were not saved
  // up.
  expect(told(false)).toEqual([]);
  expect(told(true)).toEqual([expect.stringMatching(/^Com o seu código do caixa: R\$\s120,00 em devoluções/), true]);
});

it("the word of the week has receipts of customers who still owe, and of whom no payment was entered", async () => {
  const start = Date.now() + 45 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(boss);
  const wilma = hire("Wilma", "cashier");
  // Both customers owe 300 and get a receipt for 150. Only Olga's payment is entered as well, so
  // the line names Rosa alone, with the 150 of her receipt.
  for (const name of ["Rosa", "Olga"]) {
    const { id: pessoaId } = boss.records(PersonSchema).create({ name });
    const debt = { tipo: "rec", descricao: "Crediário", valor: 300, valorAberto: 300, situacao: "PENDENTE" } as const;
    const title = boss
      .records(ContasSchema)
      .create({ ...debt, pessoaId, pessoaNome: name, vencimento: "2027-12-01T03:00:00Z" });
    const recibo = { tipo: "r", pessoaId, pessoaNome: name, valor: 150, referente: "Parcela" };
    await post(wilma, "/recibo/create", { recibo });
    const pagamento = { formaPagamentoId: "cash", valor: 150 };
    if (name === "Olga") await post(wilma, "/contas/add-pagamento", { id: title.id, pagamento });
  }
  vi.setSystemTime(start + 7 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  const { body } = inboxOf(boss, "loja.admin").findLast(({ title }) => title === "Resumo da semana")!;
  // The pattern covers the whole line from beginning to end, so no second customer can stand in it
  // unnoticed.
  expect(body).toMatch(/^Recibos de quem ainda deve, sem pagamento lançado: Wilma R\$\s150,00 \(Rosa\)$/m);
});

it("what comes to a notice that nobody has opened yet is not told again in the word of the week", async () => {
  const start = Date.now() + 40 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(boss);
  const quirino = hire("Quirino", "cashier");
  // 60 and 40 go into one notice that stays unread until the week ends. It still waits in the
  // inbox and will be read there, so the weekly word leaves it out.
  for (const amount of [60_00, 40_00])
    tellTakenBack(quirino, { what: "Pedido", actionUrl: "/pedidos", isUsual: true, amount });
  vi.setSystemTime(start + 7 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  const weeks = inboxOf(boss, "loja.admin").filter(({ title }) => title === "Resumo da semana");
  expect(weeks.some(({ body }) => body!.includes("Quirino"))).toBe(false);
});

it("a contract that brings less from now on is told with a month of it", async () => {
  const forbid = allow("vendas.contrato.consulta", "vendas.contrato.cria", "vendas.contrato.altera");
  const [servicoId, small] = [910, 120].map(
    (valorUnitario) => boss.records(ServicoSchema).create({ nome: `Plano ${valorUnitario}`, valorUnitario }).id,
  );
  const { id: amanda } = boss.records(PersonSchema).create({ name: "Amanda" });
  // Signs a monthly contract for 910 and 120, 1,030 in all, and pays its first month if it is paid
  // in advance. It answers the stored order, whose services have the ids that a later change
  // needs.
  const sign = async (by = boss, recurrenceIncrement = 1, type = "CONTRACT_TYPE_PRE_PAID") => {
    const dates = { startDate: startOf(today()), dueDate: startOf(today()) };
    const contract = { type, recurrenceType: "MONTHLY", recurrenceIncrement, ...dates };
    const servicos = [servicoId, small].map((id) => ({ servicoId: id, quantidade: 1 }));
    const body = { pedido: { tipo: "TIPO_CONTRACT", pessoa: { id: amanda }, servicos, contract } };
    const { id } = (await post<{ pedido: PedidoJson }>(by, "/pedidos", body)).pedido;
    const payments = [{ formaPagamentoId: "cash", valorPago: 1030 }];
    if (type.endsWith("PRE_PAID")) await post(by, `/pedidos/${id}/payments`, { payments });
    return boss.records(PedidoSchema).get(id!);
  };
  // Takes only the amount from each title, so an empty list means that the change was not told at
  // all.
  const told = (name: string) => toldOf(name).map((title) => /R\$\s(\S+)/.exec(title)?.[1]);
  const stopped = (await sign()).id;
  const status = { status: "CONTRACT_STATUS_SUSPENDED", reason: "Viajou" };
  await post(hire("Zilda"), `/pedidos/${stopped}/contract-status`, status);
  const { id: yearly, servicos: services } = await sign();
  // The same prices, from now on once a year instead of every month: a twelfth of 1,030 is 85.83,
  // and 944.17 is what a month loses.
  const change = { services, recurrenceType: "YEARLY", recurrenceIncrement: 1 };
  await post(hire("Abel"), `/pedidos/${yearly}/contract-services`, change);
  const { id: ending } = await sign();
  // Nothing changes today, but the contract ends after its term. It is told like a suspended one,
  // with the full month of 1,030.
  const end = {
    pedido: { contract: { autoRenewDisabled: true } },
    updateMask: { paths: ["contract.autoRenewDisabled"] },
  };
  await post(hire("Bento"), `/pedidos/${ending}`, end, "PUT");
  // Another day of the month is no news, and another year is.
  const { id: delayed } = await sign();
  const due = (by: Context, days: number) =>
    post(by, `/pedidos/${delayed}/due-date`, { dueDate: startOf(addDays(today(), days)) });
  // Both move the date of one contract, one after the other. 45 days may be another day of the
  // month and stay untold; 360 days leave out most of a year and are told with a whole month.
  await due(hire("Célio"), 45);
  await due(hire("Davina"), 360);
  // Here nothing is changed later: the price of one month is agreed for sixty from the start. Dora
  // and Elias get the same amount, so it makes no difference whether the contract is paid before
  // or after.
  await sign(hire("Dora"), 60);
  await sign(hire("Elias"), 60, "CONTRACT_TYPE_POST_PAID");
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
  const join = async (by: Context, recurrenceIncrement: number) => {
    const { id } = boss.records(PersonSchema).create({ name: "Sócia" });
    const contract = { recurrenceType: "MONTHLY", recurrenceIncrement };
    const servicos = [{ servicoId, quantidade: 1 }];
    const body = { pedido: { tipo: "TIPO_CONTRACTSALES", pessoa: { id }, servicos, contract } };
    const card = (await post<{ pedido: PedidoJson }>(by, "/pedidos", body)).pedido;
    await post(by, `/pedidos/${card.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 100 }] });
  };
  await join(boss, 1);
  await join(hire("Fred"), 1);
  // Sixty months for the 100 that Fred's customer pays for one. The pattern leaves the last digits
  // open: nearly the whole price of a month is given away, between 90 and 100.
  await join(hire("Greta"), 60);
  forbid();
  expect([toldOf("Fred"), toldOf("Greta")]).toEqual([
    [],
    [expect.stringMatching(/^Greta: R\$\s9\d,\d\d em devoluções/)],
  ]);
});

it("what is let off of a late month of a contract is told, also where its terms are taken away", async () => {
  const forbid = allow("vendas.contrato.consulta", "vendas.contrato.cria", "vendas.contrato.altera");
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Mensalidade", valorUnitario: 1000 });
  const start = Date.now() + 200 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  const dates = { startDate: startOf(today()), dueDate: startOf(today()) };
  const contract = { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", multaPercentual: 10, ...dates };
  const pedido = { tipo: "TIPO_CONTRACT", servicos: [{ servicoId, quantidade: 1 }], contract };
  const { id } = (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido })).pedido;
  // Twenty days after the due date the month is unpaid and its fine of ten per cent has arisen,
  // 100 on 1,000. Setting the percentage to 0 now waives it although no payment was touched.
  vi.setSystemTime(start + 20 * 86_400_000);
  const body = { pedido: { contract: { multaPercentual: 0 } }, updateMask: { paths: ["contract.multaPercentual"] } };
  await post(hire("Edu"), `/pedidos/${id}`, body, "PUT");
  vi.useRealTimers();
  forbid();
  expect(toldOf("Edu")).toEqual([expect.stringMatching(/^Edu: R\$\s100,00 em devoluções/)]);
});

it("a car that has driven on after its return was out for longer, and its days are told", async () => {
  // Moments are given as days after a start in the future, and fractions are allowed, so a return
  // at 1.9 comes just before the agreed end of day 2.
  const start = Date.now() + 40 * 86_400_000;
  const at = (day: number) => new Date(start + day * 86_400_000);
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  boss.records(VehicleSchema).create({ make: "Fiat", model: "Mobi", dailyRate: 150, status: 1 }, "mobi");
  const forbid = allow("vendas.rentcar.consulta", "vendas.rentcar.cria", "vendas.rentcar.altera");
  hire("Tadeu");
  const rentCar = { vehicleId: "mobi", startDate: at(0).toISOString(), endDate: at(2).toISOString() };
  const pedido = { tipo: "TIPO_RENT_CAR", rentCar };
  const { id } = (await post<{ pedido: PedidoJson }>(shop.as("tadeu"), "/pedidos", { pedido })).pedido;
  await post(shop.as("tadeu"), `/rentcar/${id}/rates`, {});
  const returned = (day: number, finalOdometer: number) => {
    vi.setSystemTime(at(day));
    return post(shop.as("tadeu"), `/rentcar/${id}/complete`, { finalOdometer });
  };
  await returned(1.9, 300);
  expect(toldOf("Tadeu")).toEqual([]);
  // The car is returned a second time, two days after the agreed end and with 400 more on the
  // odometer. It was therefore not back on the first date, and two days at 150 are missing.
  await returned(4, 700);
  expect(toldOf("Tadeu")).toEqual([expect.stringMatching(/^Tadeu: R\$\s300,00 em devoluções/)]);
  // So are days that were charged in hundredths.
  hire("Ulisses");
  const [startDate, endDate] = [at(5).toISOString(), at(7).toISOString()];
  const next = { pedido: { tipo: "TIPO_RENT_CAR", rentCar: { ...rentCar, startDate, endDate } } };
  const { id: cheap } = (await post<{ pedido: PedidoJson }>(shop.as("ulisses"), "/pedidos", next)).pedido;
  await post(shop.as("ulisses"), `/rentcar/${cheap}/rates`, {});
  // The line is copied from the stored order so that only its quantity changes. Two days at 150
  // should bring 300; a hundredth of a day brings 1.50, and 298.50 are told.
  const service = { ...boss.records(PedidoSchema).get(cheap!).servicos![0], quantidade: 0.01 };
  await post(shop.as("ulisses"), `/pedidos/${cheap}/servicos/diaria`, { service }, "PUT");
  vi.setSystemTime(at(7));
  await post(shop.as("ulisses"), `/rentcar/${cheap}/complete`, { finalOdometer: 900 });
  vi.useRealTimers();
  forbid();
  expect(toldOf("Ulisses")).toEqual([expect.stringMatching(/^Ulisses: R\$\s298,50 em devoluções/)]);
});

it("where most clients buy when they come, the word of the week names those who did not", async () => {
  const start = Date.now() + 60 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(boss);
  const people = boss.records(PersonSchema);
  // Enters a visit that begins now and, if asked, a sale to the same customer. An empty customerId
  // makes him a typed name only, without a record. The values in more come last, so they can
  // replace the time, status or customer.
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
  // Nine visits with nine sales set the custom of the shop. Without such a majority it would say
  // nothing that somebody has come and not bought.
  for (let number = 1; number <= 9; number++) await come(`Cliente ${number}`, true);
  const { id: serviceId } = boss.records(ServicoSchema).create({ nome: "Corte", valorUnitario: 5000 });
  // Lia buys a grinder for 689, but her visit was for a service at 5,000. So small a sale does not
  // settle the visit, and she is named.
  await come("Lia", true, { serviceId });
  // What a client of a series has paid for one visit pays for no other.
  const comeWeekly = (name: string) => come(name, false, { serviceId, seriesId: name, customerId: name });
  // Both come twice, now and again a day later. Rita pays for one visit and is named for the
  // other; Sara buys two at once, which covers both.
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
  // Two visits under the typed name Joana, and a sale for one of them. The other one is left over.
  for (const buys of [true, false]) await come("Joana", buys, { customerId: "" });
  vi.setSystemTime(start + 86_400_000 + 120_000);
  // Her visit began a day before it was cancelled, so this says afterwards that she had not come.
  // It counts as a visit. Olívia's, cancelled a day ahead, does not.
  const late = { status: "EVENT_STATUS_CANCELLED", startTime: new Date(start).toISOString() } as const;
  const { id: agendaEventId } = await come("Nara", false, late);
  // Nor was it her who has bought what somebody writes to her visit, such as the work that another client has had.
  const { id: other } = people.first({ match: { name: "Cliente 1" } })!;
  const servicos = [{ servicoId: serviceId, quantidade: 1 }];
  // Both sales point to Nara's visit but belong to others, one to a typed name and one to a
  // customer with a record. The link alone does not make them hers.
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
  // The contract ran out ten days before the week, so it can't be what pays for Tito's visit.
  const [startDate, recurrenceDueDate] = [-40, -10].map((day) => new Date(start + day * 86_400_000).toISOString());
  const contract = { startDate: startDate!, recurrenceDueDate: recurrenceDueDate! };
  const { customerId = "" } = await come("Tito", false, { serviceId });
  const over = { tipo: "TIPO_CONTRACT", situacao: "FECHADO", pessoa: { id: customerId }, servicos, contract };
  boss.records(PedidoSchema).create(over);
  const startTime = new Date(start + 40 * 86_400_000).toISOString();
  // Moving Zoé's visit forty days ahead after it took place would take it out of the week. It is
  // counted on its former day nevertheless.
  boss.records(EventSchema).update(visit.id!, { ...visit, startTime, endTime: startTime });
  // Who comes may pay without being asked for his name.
  vi.setSystemTime(start + 3 * 86_400_000);
  await come("Nina", false, { serviceId });
  // A sale without any customer, for the very service of Nina's visit on the same day. She may
  // have paid without giving her name, so she is not listed.
  await sell(boss, { produtos: [], servicos });
  vi.setSystemTime(start + 7 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  const { body } = inboxOf(boss, "loja.admin").findLast(({ title }) => title === "Resumo da semana")!;
  // The twenty are nine, Lia, two each of Rita, Sara and Joana, and Nara, Zoé, Tito and Nina. Six
  // have no sale; the line names five, and the dots stand for Zoé. The dates in brackets are
  // removed because they depend on the day of the run.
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
  // Six sales of six grinders at full price make Hugo the colleague with whom Gina is compared.
  // The discount does not exist yet at this point.
  for (let sale = 0; sale < 6; sale++) await buy("hugo");
  // Two that somebody has ordered one by one, as a pair.
  const composicao = [{ id: "1", tipo: "PRODUTO" as const, itemId: "grinder", quantidade: 2 }];
  const pair = { nome: "Dupla", un: "UN", valorUnitario: 1000, situacao: "ATIVO" as const, composto: true, composicao };
  const { id: produtoId } = boss.records(ProdutoSchema).create(pair);
  await sell(shop.as("gina"), { produtos: [{ produtoId, quantidade: 1 }] });
  // An appointment for the colouring, and a sale of the fringe.
  const services = boss.records(ServicoSchema);
  const [serviceId, servicoId] = [160, 85].map((valorUnitario) => services.create({ nome: "Cor", valorUnitario }).id!);
  const { id: customerId } = boss.records(PersonSchema).create({ name: "Rita" });
  const startTime = new Date().toISOString();
  const visit = { title: "Cor", scheduleId: "salao", customerId, serviceId, startTime, endTime: startTime };
  boss.records(EventSchema).create(visit);
  const less = { pessoa: { id: customerId }, produtos: [], servicos: [{ servicoId, quantidade: 1 }] };
  // The visit was booked for 160 and 85 are sold. The missing 75 will stand among the items taken
  // out of sales, not among the offers.
  await sell(shop.as("gina"), less);
  // Whose name is only typed may be anybody.
  boss.records(EventSchema).create({ ...visit, customerId: "", customerName: "Ana" });
  // A visit of "Ana" and a sale to "Bia" with the same prices. The two names have nothing in
  // common, so no second 75 is added.
  await sell(shop.as("gina"), { ...less, pessoa: { nome: "Bia" } });
  const offer = { nome: "Leve 6", descontoPercentual: 15, todosOsItens: true };
  const rule = boss.records(DescontoSchema).create({ ...offer, situacao: "SITUACAO_DESCONTO_ATIVO" });
  for (const by of ["gina", "hugo"]) await buy(by);
  // So stand there what leaves sales before they are paid, long guarantees, and one number on the notes of many.
  const produtos = [{ id: "gone", produtoId: "grinder", quantidade: 1 }];
  const dataHoraEmissao = new Date().toISOString();
  const anybody = boss.records(PersonSchema).create({ name: "Consumidor final" });
  const { id: nfceId } = boss
    .records(NfeSchema)
    .create({ tipo: "nfce", dataHoraEmissao, pessoa: { cpfCnpj: "52998224725" } });
  // One round makes eight orders that have several things in common with a sale whose money was
  // kept: an item replaced by an equal one, a bill printed 70 minutes before it is paid, a
  // guarantee of three years, and one tax number on all the notes. Half of them are called
  // repairs. It is played again later, to see when it is news.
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
      // 585.65 is 689 less the fifteen per cent of the rule that holds meanwhile.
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
  for (const by of ["gina", "gina", "gina", "hugo"])
    await sell(shop.as(by), by === "gina" ? { descontoValor: 68.9 } : {}, pix);
  for (let sale = 0; sale < 5; sale++) {
    const { pedido } = await post<{ pedido: PedidoJson }>(shop.as("gina"), "/pedidos", { pedido: { produtos } });
    // What is only planned to be paid has brought nothing.
    const payments = [{ formaPagamentoId: "cash", valorPago: 1 }];
    // The first of the five has no payment at all, the others have one that is only planned. All
    // five count alike as cancelled soon after they were entered.
    if (sale) await post(shop.as("gina"), `/pedidos/${pedido.id}/payments`, { skipFinancialPostings: true, payments });
    await post(shop.as("gina"), `/pedidos/${pedido.id}/cancel`, { reason: "Desistiu" });
  }
  // And whose customers have ordered for a far day, though others may have paid and taken their goods along.
  const previsaoEntrega = new Date(start + 80 * 86_400_000).toISOString();
  for (let order = 0; order < 5; order++)
    await post(shop.as("gina"), "/pedidos", { pedido: { produtos, pessoa: { nome: "Rita" }, previsaoEntrega } });
  const wordAfter = async (days: number) => {
    vi.setSystemTime(start + days * 86_400_000);
    // The moment is taken before the word is written, so the search finds only a word made by this
    // call, and undefined if there was none.
    const now = new Date().toISOString();
    await tellWeek(boss);
    const words = inboxOf(boss, "loja.admin").filter(({ title }) => title === "Resumo da semana");
    return words.find(({ createdAt = "" }) => createdAt >= now)?.body;
  };
  const body = await wordAfter(8);
  // The sum is 378 for the pair, 620.10 for fifteen per cent of six grinders, and eleven times
  // 103.35 for later sales of one grinder: 2,134.95.
  expect(body).toMatch(/^Ofertas e combos: Gina R\$\s2\.134,95 \(\d+% do vendido\)/m);
  expect(body).toMatch(/^Descontos digitados .*: Gina R\$\s206,70 \(\d+% dessas vendas\), Hugo R\$\s0,00 \(0%\)$/m);
  // Eight times 689 for the replaced items and the 75 of the booked colouring make 5,587.
  expect(body).toMatch(/^Itens tirados de vendas antes .*: Gina R\$\s5\.587,00 \(/m);
  // Five orders at 585.65 give 2,928.25, and the same number were left open for a far day, so the
  // next line has the same amount by another way.
  expect(body).toMatch(/^Vendas canceladas logo .*: Gina R\$\s2\.928,25 \(/m);
  expect(body).toMatch(/^Vendas da semana que continuam abertas.*: Gina R\$\s2\.928,25 \(/m);
  expect(body).toMatch(/^Contas de mesa .*: Gina R\$\s4\.685,20 \(\d+% [\w ]+\), Hugo R\$\s0,00 \(0%\)$/m);
  expect(body).toMatch(
    /^Vendas com mais de um ano de garantia: Gina R\$\s4\.685,20 \(\d+% [\w ]+\), Hugo R\$\s0,00 \(0%\)/m,
  );
  // Eight notes have the same tax number, and the first three of a day are free.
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
  boss.records(DescontoSchema).remove(rule.id!);
  forbid();
});

it("what leaves a sale counts for who has taken it out, though the next customer's goods take its place", () => {
  const produtos = [
    { id: "1", produtoId: "oil", quantidade: 3, valorUnitario: 95 },
    { id: "2", produtoId: "wine", quantidade: 2, valorUnitario: 100 },
  ];
  const rest = { produtos: [produtos[0]!] };
  // The order as it is now comes first and the one before second. The wine is gone, two at 100, so
  // 200 are put down to Eva. The other way round the wine has been added, and nothing was taken
  // out.
  expect(takenOut(rest, { produtos }, "eva")).toEqual({ eva: 200 });
  expect(takenOut({ produtos }, rest, "eva")).toEqual({});
});

/**
 * Keeps what was told so that a later call can compare with it. Tests further up use it too, which
 * works because they run only after the whole module has been read.
 */
const note: Note = (kind, id, data) => boss.store.put(kind, "loja", { id, data: data as JsonObject });

it("nobody is conspicuous by who comes while he works, nor by customers who change their minds", () => {
  const habits = new Habits();
  // Amounts are cents: what is conspicuous comes first, and what was sold comes second. Ana has 9
  // of every 100 and Ivo none, and a difference of that size is not enough.
  for (let sale = 0; sale < 10; sale++) {
    habits.add("left", "Ana", 9_00, 100_00);
    habits.add("left", "Ivo", 0, 100_00);
  }
  expect(habits.lines(boss, note)).toEqual([]);
  // Nor does somebody hide what he does by typing a few thousand too much, or by trifles.
  for (const more of [Array<number>(2).fill(206_700_00), Array<number>(12).fill(4_90)]) {
    const others = new Habits();
    for (const part of [...Array<number>(9).fill(379_60), ...more]) others.add("cancelled", "Ana", part);
    for (let slip = 0; slip < 3; slip++) others.add("cancelled", "Ivo", 189_80);
    for (const name of ["Ana", "Ivo"]) others.add("cancelled", name, 0, 5_000_00);
    // This note keeps nothing, so the second round is judged as if the first had never been told.
    expect(others.lines(boss, () => {})).toEqual([
      expect.stringMatching(/^Vendas canceladas logo depois de digitadas: Ana/),
    ]);
  }
});

it("whose customers pay less in cash than by card is named only once that is more than before", () => {
  const start = Date.now() + 400 * 86_400_000;
  const week = (number: number, isKept: boolean): string[] => {
    vi.useFakeTimers({ toFake: ["Date"], now: start + number * 7 * 86_400_000 });
    const paidLess = new PaidLess();
    // Children pay the small cup in cash.
    for (let cup = 0; cup < 120; cup++)
      for (const name of ["Ana", "Ivo"]) {
        // Of 60 cups paid in cash 40 are small, and of 60 paid by card only 20. At 15 and 22 that
        // is 17.33 on average against 19.67, so cash is 12% lower without anybody keeping money.
        const [kind, isSmall] = cup % 2 ? (["cash", cup % 3 > 0] as const) : (["card", cup % 3 > 1] as const);
        const size = isSmall || (isKept && kind === "cash" && name === "Ivo") ? [300, 15] : [500, 22];
        paidLess.add(name, kind, { produtos: [{ nome: `Açaí ${size[0]} ml`, quantidade: 1, valorTotal: size[1] }] });
      }
    const lines = paidLess.lines(boss, note);
    vi.useRealTimers();
    return lines;
  };
  // Two weeks with the usual difference are remembered and not told. They are what the third week
  // is measured against.
  expect([...week(0, false), ...week(1, false)]).toEqual([]);
  // Now all of Ivo's cash sales are entered as small cups: 15 against 19.67 is 24% less. The line
  // has his former 12% beside it, which shows what has changed.
  expect(week(2, true)).toEqual([
    expect.stringMatching(/^Recebido a menos em dinheiro .*, por Açaí 500 ml: Ivo .* \(24%, antes 12%\), Ana /),
  ]);
});

it("nobody keeps cash because dressmakers take more cloth on credit than others pay by the metre", () => {
  const start = Date.now() + 600 * 86_400_000;
  const week = (number: number): string[] => {
    vi.useFakeTimers({ toFake: ["Date"], now: start + number * 7 * 86_400_000 });
    const paidLess = new PaidLess();
    // Both the transfer and the sale on credit come in under "card"; only the payment in the order
    // tells them apart.
    const sellCloth = (kind: "cash" | "card", tipoPagamento: string, metres: number) =>
      paidLess.add("Rute", kind, {
        pagamentos: [{ situacao: "EFETIVADO", tipoPagamento }],
        produtos: [{ nome: "Tricoline", un: "MT", quantidade: metres, valorTotal: metres * 30 }],
      });
    for (let sale = 0; sale < 10; sale++) {
      sellCloth("cash", "DINHEIRO", 2);
      sellCloth("card", "PIX", 2);
      // From the second week on, ten sales of twelve metres are made on credit. Counted with the
      // others they would raise the average from two metres to seven and make the two metres paid
      // in cash look too little. They have to be left out of the comparison.
      if (number) sellCloth("card", "CREDIARIO", 12);
    }
    const lines = paidLess.lines(boss, note);
    vi.useRealTimers();
    return lines;
  };
  expect([...week(0), ...week(1)]).toEqual([]);
});

it("colleagues differ: the same one is conspicuous again after six weeks, with twice as much, or once that has added up", () => {
  const start = Date.now() + 500 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"] });
  const linesAfter = (days: number, times: number): number => {
    vi.setSystemTime(start + days * 86_400_000);
    const habits = new Habits();
    // Each slip is 100, out of 2,000 sold, and Eva with the same sales has none. So six slips are
    // 30% against nothing.
    for (let slip = 0; slip < times; slip++) habits.add("cancelled", "Rui", 100_00);
    for (const name of ["Rui", "Eva"]) habits.add("cancelled", name, 0, 2_000_00);
    return habits.lines(boss, note).length;
  };
  // The first 600 are told, a week later they are no news, and 1,300 are, being more than twice as
  // much. On day 56 six weeks have passed since then.
  const told = [linesAfter(0, 6), linesAfter(7, 6), linesAfter(14, 13), linesAfter(56, 6)];
  // 900 is less than twice the 600 told last, so day 63 is silent. With another 900 a week later
  // 1,800 have come together, and this is told.
  told.push(linesAfter(63, 9), linesAfter(70, 9));
  vi.useRealTimers();
  expect(told).toEqual([1, 0, 1, 1, 0, 1]);
});

it("who is alone at the till is held against a fixed part, and what is too seldom for a week against four of them", () => {
  const start = Date.now() + 700 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"] });
  const linesOf = (week: number, times: number, sold: Record<string, number>) => {
    vi.setSystemTime(start + 7 * week * 86_400_000);
    const habits = new Habits();
    for (let slip = 0; slip < times; slip++) habits.add("cancelled", "Tina", 100_00);
    for (const [name, cents] of Object.entries(sold)) habits.add("cancelled", name, 0, cents);
    return habits.lines(boss, note).map((line) => line.replace(/\s/g, " "));
  };
  // There is no colleague to compare with, so the part itself decides: 600 of 20,000 is 3% and
  // passes, 600 of 8,000 is 8% and is told.
  expect(linesOf(0, 6, { Tina: 20_000_00 })).toEqual([]);
  expect(linesOf(10, 6, { Tina: 8_000_00 })).toEqual([
    "Vendas canceladas logo depois de digitadas: Tina R$ 600,00 (8% do vendido)",
  ]);
  const both = { Tina: 2_000_00, Ugo: 2_000_00 };
  // Three slips a week are too few to judge. After the third week their sum of 900 is told, once,
  // and as the amount of four weeks. The numbers of the weeks lie far from 0 and 10, so nothing
  // from there is added.
  expect([20, 21, 22].flatMap((week) => linesOf(week, 3, both))).toEqual([
    expect.stringMatching(/^Vendas canceladas .* em quatro semanas: Tina R\$ 900,00/),
  ]);
  vi.useRealTimers();
});

it("who has paid for his appointment when he booked it, weeks ahead, stands in no word of the week", async () => {
  const start = Date.now() + 300 * 86_400_000;
  const at = (day: number) => new Date(start + day * 86_400_000).toISOString();
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Ensaio", valorUnitario: 450 });
  const servicos = [{ servicoId, quantidade: 1 }];
  for (let number = 1; number <= 12; number++) {
    vi.setSystemTime(start);
    const { id: customerId, name: customerName } = boss.records(PersonSchema).create({ name: `Noiva ${number}` });
    const times = { startTime: at(30), endTime: at(30) };
    boss.records(EventSchema).create({ title: "Ensaio", scheduleId: "estudio", customerId, customerName, ...times });
    // Every second customer pays on the day of the appointment, the others a month before, when
    // they book. The clock is set back to the start for each booking.
    if (number % 2) vi.setSystemTime(start + 30 * 86_400_000);
    await sell(boss, { pessoa: { id: customerId }, produtos: [], servicos });
  }
  vi.setSystemTime(start + 28 * 86_400_000);
  // This word closes the weeks before, so that the next one covers days 28 to 35 and with them the
  // appointments on day 30.
  await tellWeek(boss);
  vi.setSystemTime(start + 35 * 86_400_000);
  const now = new Date().toISOString();
  await tellWeek(boss);
  vi.useRealTimers();
  const words = inboxOf(boss, "loja.admin").filter(({ createdAt = "" }) => createdAt >= now);
  expect(words.map(({ body }) => body).join()).not.toMatch("Agenda:");
});

it("what all colleagues have every week, such as exchanges, is no news until one has far more, and then once", async () => {
  const start = Date.now() + 400 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  await tellWeek(boss);
  const [alice, breno] = [hire("Alice"), hire("Breno")];
  const wordOf = async (week: number, hers: number, his: number) => {
    // Day 7 of one week is day 0 of the next, so the words follow each other without a gap.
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
  // Both have 250 in the first week, which is usual for the shop. In the second Alice has five
  // times 99, 495 against Breno's 125, and is named. The third repeats that and brings no word at
  // all.
  const words = [await wordOf(0, 50_00, 50_00), await wordOf(1, 99_00, 25_00), await wordOf(2, 99_00, 25_00)];
  vi.useRealTimers();
  expect(words).toEqual([undefined, expect.stringMatching(/: Alice R\$\s495,00$/), undefined]);
});

/** Plays a week that begins in so many days; answers what the word of the week after it says to whoever may release refunds. */
async function wordAfterWeek(days: number, live: (start: number) => unknown): Promise<string> {
  // Days are counted from the real time, so callers have to choose numbers far enough apart that
  // their weeks don't touch.
  const start = Date.now() + days * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  // Ends whatever week was open, so that the second word below covers only what live has done. The
  // clock may be moved inside live; it is set to the end of the week afterwards.
  await tellWeek(boss);
  await live(start);
  vi.setSystemTime(start + 7 * 86_400_000);
  const now = new Date().toISOString();
  await tellWeek(boss);
  vi.useRealTimers();
  const words = inboxOf(boss, "loja.admin").filter(({ createdAt = "" }) => createdAt >= now);
  // Amounts are written with a space that does not break; it is replaced so that callers can
  // compare with ordinary text.
  return words.map(({ body = "" }) => body.replaceAll("\u00a0", " ")).join("\n");
}

it("what is little in each kind is told once it is more in all of them", async () => {
  const word = await wordAfterWeek(600, async (start) => {
    const otilia = hire("Otília");
    vi.setSystemTime(start + 86_400_000);
    // 90 of one kind and 120 of another would each be too little for a line. Together they are
    // 210, and the line lists its parts, the larger one first.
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
      const pay = (valorPago: number) =>
        post(lauro, `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
      // A first payment of 50 is made while the repair still costs 450. Five hours later two of
      // three hours are removed, and 100 settle the rest of 150. That is 300 less on each of five
      // days, 1,500 in all.
      await pay(50);
      vi.setSystemTime(Date.now() + 5 * 3_600_000);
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
        vi.setSystemTime(start + day * 86_400_000);
        const consumptionControl = { type: "table", number: 1 };
        const { pedido } = await post<{ pedido: PedidoJson }>(by, "/pedidos", {
          pedido: { produtos, consumptionControl },
        });
        // Nair's tables pay two hours after they ordered and stay where they are. Magno's bill
        // moves to table 2 after an hour and is paid two hours after that. He is named with five
        // times 689, so the move has not made his bills look new.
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
  const isCalled = (by: Context, day: number, amount: number) => {
    vi.setSystemTime(start + day * 86_400_000);
    const now = new Date().toISOString();
    tellTakenBack(by, { what: "Devolução", actionUrl: "/devolucao", isUsual: true, amount });
    return inboxOf(boss, "loja.admin").some(({ createdAt = "", read }) => createdAt >= now && !read);
  };
  const [raissa, salma] = [hire("Raíssa", "cashier"), hire("Salma", "cashier")];
  // The first two times 220 calls, the third time, on day 6, it is usual. The small amounts
  // between them never call.
  const called = [5_00, 220_00, 5_00, 5_00, 220_00, 5_00, 220_00].map((amount, day) => isCalled(raissa, day, amount));
  // Salma has had no such return before, but what is usual in the shop is usual at her till as
  // well. 450 is more than twice 220 and calls.
  called.push(isCalled(salma, 8, 220_00), isCalled(salma, 9, 450_00));
  vi.useRealTimers();
  expect(called).toEqual([false, true, false, false, true, false, false, false, true]);
});

it("a seller whose order is paid together with that of a colleague hears of no sale of what he had offered", async () => {
  hire("Plínio");
  const people = boss.records(PersonSchema);
  const sellers = ["Plínio", "Quirino"].map((name) => people.create({ name, tags: [{ value: "salesman" }] }));
  const pessoa = { id: people.create({ name: "Firma" }).id };
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const parentIds: string[] = [];
  // Reversed, so that Quirino's order is entered and paid first, while Plínio's still holds the
  // same goods for the same customer. Taken alone this would look like a sale of what Plínio had
  // offered, but his own order is paid by the same call.
  for (const { id } of sellers.toReversed()) {
    const order = { tipo: "ped", pessoa, produtos, vendedor: { id } };
    parentIds.push((await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: order })).pedido.id!);
  }
  await post(boss, "/pedidos/payments", {
    parentIds,
    payments: [{ formaPagamentoId: "cash", valorPago: 2 * 689 }],
  });
  expect(toldOf("comprou o que estava em", "plínio")).toEqual([]);
});
