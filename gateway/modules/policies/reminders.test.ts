/*
 * Exercises repurchase reminders end to end: sales are made and paid through the HTTP routes, the
 * clock is moved, a reminder round is run, and the stored reminders and messages are compared with
 * what is expected. All cases share one company with its people, products and settings. Reminders
 * are cleared after each case, but orders, messages and notifications pile up, so message counts
 * are mostly taken before and after a round. A case that changes a shared person, product or
 * setting has to put it back, because later cases depend on the initial values.
 */
import "../../core/zone.ts";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { EventSchema } from "#schema/agenda/event/event_pb.js";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { MessageTemplateSchema } from "#schema/message_template/message_template_pb.js";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import {
  RepurchaseSchema,
  type PostponeRepurchaseReminderResponseJson,
  type RepurchaseJson,
} from "#schema/pedido/repurchase_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { setSubscription } from "../privacy/shared/subscriptions.ts";

let shop: TestCompanies;
let ana: Context;
/**
 * Only the type is taken here. The module itself is loaded in beforeAll, once the test company has
 * been made.
 */
let remindCustomers: typeof import("./reminders.rules.ts").remindCustomers;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ({ remindCustomers } = await import("./reminders.rules.ts"));
  ana = shop.as("loja.admin");
  // The three differ in how they can be reached: Bia by e-mail only, Caio by phone and e-mail,
  // Dora not at all. The fixed ids let the cases refer to them directly.
  const people = ana.records(PersonSchema);
  people.create({ name: "Bia", contacts: [{ email: "bia@x.example" }] }, "bia");
  people.create({ name: "Caio", contacts: [{ phone: "31 98888-7777", email: "caio@x.example" }] }, "caio");
  people.create({ name: "Dora" }, "dora");
  const products = ana.records(ProdutoSchema);
  // Both goods last 30 days, so something sold on 2 March falls due on 1 April. Most dates below
  // follow from this interval.
  products.create({ nome: "Filtro", un: "UN", valorUnitario: 10, situacao: "ATIVO", recompraDias: 30 }, "filtro");
  products.create({ nome: "Café", un: "UN", valorUnitario: 20, situacao: "ATIVO", recompraDias: 30 }, "cafe");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  // This setting lets the round write to customers and not just to the staff. The last case
  // switches it off and on again.
  ana.records(ConfigSchema).create({ nome: "Loja", vendas: { recompraLembreteCliente: true } }, "loja");
});
// The clock is restored and the reminders go, even after a failed case. A leftover reminder would
// otherwise be counted in a later round or ended by a later sale.
afterEach(() => {
  vi.useRealTimers();
  for (const { id } of ana.records(RepurchaseSchema).list()) ana.records(RepurchaseSchema).remove(id!);
});
afterAll(() => shop.close());

/**
 * Only Date is faked, so real timers keep running and awaited calls can finish. A text without "Z"
 * is read in the local time zone, one with "Z" as UTC.
 */
const at = (text: string) => vi.useFakeTimers({ now: new Date(text), toFake: ["Date"] });
const post = <T = Record<string, unknown>>(path: string, body: object) => shop.call<T>(ana, "POST", path, body);
const all = () => ana.records(RepurchaseSchema).list();
/**
 * An order can have several reminders, one for each line that is to be bought again, so callers
 * that take the first one rely on the order having a single such line.
 */
const of = (orderId: string) => all().filter((reminder) => reminder.orderId === orderId);
/**
 * Counts every message stored since the start of the run, not just those of the current case.
 */
const mailsTo = (address: string) =>
  ana
    .records(MessageSchema)
    .list()
    .filter(({ participantIds }) => participantIds?.includes(address));

/**
 * Creates an order and pays it in full, since it is the payment that brings a reminder to life.
 * The line id "f" and the payment id "p-" plus the order id are fixed because later cases return,
 * replace or cancel by them. The customer must be in the register, as his name is read from there.
 */
async function sell(customer: string, quantidade = 1, more: object[] = []): Promise<string> {
  const pessoa = ana.records(PersonSchema).get(customer);
  const produtos = [{ id: "f", produtoId: "filtro", quantidade, recompraDias: 30 }, ...more];
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "ped", pessoa: { id: customer, nome: pessoa.name }, produtos },
  });
  await post(`/pedidos/${pedido.id}/payments`, {
    payments: [{ id: `p-${pedido.id}`, formaPagamentoId: "cash", valorPago: pedido.valorTotal }],
  });
  return pedido.id!;
}

it("sends each customer his own message, once, and names the one without contact", async () => {
  const [bia, caio, dora] = [
    await sell("bia", 1, [{ id: "c", produtoId: "cafe", quantidade: 1, recompraDias: 30 }]),
    await sell("caio"),
    await sell("dora"),
  ];
  const send = (orderId: string, lineIds = ["f"], more = {}) =>
    post("/pedidos/recompras/enviar", { orderId, lineIds, ...more });
  // Both requests start before either has finished. The second must be refused, or Bia would get
  // the same message twice.
  const [first, second] = await Promise.allSettled([send(bia, ["f", "c"]), send(bia, ["f", "c"])]);
  expect([first.status, second.status]).toEqual(["fulfilled", "rejected"]);
  // Without an account for WhatsApp it goes by e-mail; from the user's own phone it goes with the country's code.
  expect(await send(caio, ["f"], { localApp: true })).toMatchObject({
    channel: "whatsapp",
    destination: "5531988887777",
    localAppMessage: expect.stringContaining("Filtro"),
  });
  // A refused sending leaves the reminder open, which is why Dora's is still pending below.
  expect(await outcome(send(dora))).toMatch("Dora está sem celular e e-mail");
  // One message covers both lines of the order. The exact list works here because no earlier case
  // has written to Bia.
  expect(mailsTo("bia@x.example").map(({ content }) => content)).toEqual([expect.stringContaining("Filtro e Café")]);
  expect([bia, caio, dora].map((id) => of(id)[0]!.status)).toEqual([
    "REPURCHASE_STATUS_SENT",
    "REPURCHASE_STATUS_SENT",
    "REPURCHASE_STATUS_PENDING",
  ]);
});

it("goes out on its day, after a postponement that counts from today", async () => {
  at("2026-03-02T10:00");
  const id = await sell("caio");
  const before = mailsTo("caio@x.example").length;
  // Sold on 2 March with 30 days, the reminder is due on 1 April, so on 31 March the round finds
  // nothing.
  at("2026-03-31T09:00");
  expect(await remindCustomers(ana)).toBe(0);
  at("2026-05-01T09:00");
  const { repurchases = [] } = await post<PostponeRepurchaseReminderResponseJson>("/pedidos/recompras/adiar", {
    orderId: id,
    lineIds: ["f"],
    days: 7,
  });
  // Seven days from today, 1 May, give 8 May. Counted from the old due date, 1 April, they would
  // give 8 April, which has already passed, and the reminder would go out at once.
  expect(repurchases[0]!.remindAt!.slice(0, 10)).toBe("2026-05-08");
  expect(await remindCustomers(ana)).toBe(0);
  at("2026-05-08T09:00");
  // The two rounds run one after the other, as the array awaits them in turn. The second finds the
  // reminder already sent and returns 0.
  expect([await remindCustomers(ana), await remindCustomers(ana)]).toEqual([1, 0]);
  expect(mailsTo("caio@x.example").length).toBe(before + 1);
  // The staff gets a notice of the same round, with the number of customers in the title and their
  // names in the body.
  expect(ana.records(NotificationSchema).list().at(-1)).toMatchObject({
    title: "Um cliente para recomprar",
    body: "Caio",
  });
});

it("writes to nobody who is inactive by then", async () => {
  at("2026-03-02T10:00");
  await sell("caio");
  const before = mailsTo("caio@x.example").length;
  const people = ana.records(PersonSchema);
  // The status changes after the sale and before the due date, so the round has to look at the
  // person as he is on the day, not as he was when he bought.
  people.update("caio", { ...people.get("caio"), status: "PERSON_STATUS_INACTIVE" });
  at("2026-05-01T09:00");
  await remindCustomers(ana);
  // Put back before the check, so that a failed expectation doesn't leave Caio inactive for the
  // cases that follow.
  people.update("caio", { ...people.get("caio"), status: "PERSON_STATUS_ACTIVE" });
  expect(mailsTo("caio@x.example")).toHaveLength(before);
});

it("writes once to who has bought twice on a day", async () => {
  at("2026-03-02T10:00");
  await sell("caio");
  // A second order with other goods. Had it been the same product, it would have counted as a
  // repurchase and ended the first reminder instead of standing beside it.
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: { id: "caio", nome: "Caio" },
      produtos: [{ id: "c", produtoId: "cafe", quantidade: 1, recompraDias: 30 }],
    },
  });
  await post(`/pedidos/${pedido.id}/payments`, {
    payments: [{ id: "twice", formaPagamentoId: "cash", valorPago: pedido.valorTotal }],
  });
  const before = mailsTo("caio@x.example").length;
  at("2026-04-01T09:00");
  await remindCustomers(ana);
  expect(mailsTo("caio@x.example")).toHaveLength(before + 1);
  // The single message settles the reminders of both orders. If one stayed pending, the next round
  // would write to him again.
  expect(all().map(({ status }) => status)).toEqual(Array(2).fill("REPURCHASE_STATUS_SENT"));
});

it("writes to each of those who are all sold to as one person of the register, at the address of his sale", async () => {
  at("2026-03-02T10:00");
  // This person has no contacts, so the only address is the one written on each order. Grouping by
  // person alone would merge two strangers into one message.
  const { id: counter } = ana.records(PersonSchema).create({ name: "Balcão" });
  const people = { "gil@x.example": "cafe", "noe@x.example": "filtro" };
  for (const [email, produtoId] of Object.entries(people)) {
    const produtos = [{ id: "c", produtoId, quantidade: 1, recompraDias: 30 }];
    const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
      pedido: { tipo: "ped", pessoa: { id: counter, nome: "Balcão", email }, produtos },
    });
    await post(`/pedidos/${pedido.id}/payments`, {
      payments: [{ id: email, formaPagamentoId: "cash", valorPago: pedido.valorTotal }],
    });
  }
  at("2026-04-01T09:00");
  await remindCustomers(ana);
  // These addresses occur in no other case, so the full count can be compared without a starting
  // value.
  expect(Object.keys(people).map((email) => mailsTo(email).length)).toEqual([1, 1]);
});

it("follows the register's interval wherever it is sold, and the address that the customer has on that day", async () => {
  at("2026-03-02T10:00");
  // The Café line carries no recompraDias, yet its reminder must have the 30 days of the product
  // in the register.
  const id = await sell("bia", 1, [{ id: "c", produtoId: "cafe", quantidade: 1 }]);
  expect(of(id).map(({ itemName, days }) => `${itemName} ${days}`)).toEqual(
    expect.arrayContaining(["Filtro 30", "Café 30"]),
  );
  // The address changes between the sale and the due date. The message must go to the new one, and
  // none to the one known when the order was made.
  ana.records(PersonSchema).update("bia", { name: "Bia", contacts: [{ email: "nova@x.example" }] });
  const before = mailsTo("bia@x.example").length;
  at("2026-04-01T09:00");
  await remindCustomers(ana);
  expect([mailsTo("bia@x.example").length - before, mailsTo("nova@x.example").length]).toEqual([0, 1]);
  // Later cases look for Bia's messages under her first address.
  ana.records(PersonSchema).update("bia", { name: "Bia", contacts: [{ email: "bia@x.example" }] });
});

it("keeps what a colleague does while the morning's round writes to others", async () => {
  at("2026-03-02T10:00");
  const [bia, caio, dora] = [await sell("bia"), await sell("caio"), await sell("dora")];
  const sent = mailsTo("caio@x.example").length;
  at("2026-04-01T09:00");
  // Deliberately not awaited: the sending and the dismissal below happen while the round is under
  // way. The round must respect them instead of working from the state it began with.
  const round = remindCustomers(ana);
  await post("/pedidos/recompras/enviar", { orderId: caio, lineIds: ["f"], channel: "email" });
  await post("/pedidos/recompras/dispensar", { orderId: dora, lineIds: ["f"], reason: "Mudou-se" });
  await round;
  expect([bia, caio, dora].map((id) => of(id)[0]!.status)).toEqual([
    "REPURCHASE_STATUS_SENT",
    "REPURCHASE_STATUS_SENT",
    "REPURCHASE_STATUS_DISMISSED",
  ]);
  // Whoever gets to Caio first, the colleague or the round, he has exactly one message more.
  expect(mailsTo("caio@x.example")).toHaveLength(sent + 1);
});

it("asks nobody to buy again who wants no mailings, nor what is sold no more", async () => {
  const products = ana.records(ProdutoSchema);
  // Subscription and product status belong to the shared company, so both are restored at the end
  // of the case.
  setSubscription({ company: ana, email: "bia@x.example" }, false);
  const ids = [
    await sell("bia"),
    await sell("caio", 1, [{ id: "c", produtoId: "cafe", quantidade: 1, recompraDias: 30 }]),
  ];
  products.update("cafe", { ...products.get("cafe"), situacao: "INATIVO" });
  const before = ["bia@x.example", "caio@x.example"].map((address) => mailsTo(address).length);
  // The round takes its day as an argument here, so the clock needn't be faked: 31 days ahead is
  // one day past the interval of 30.
  await remindCustomers(ana, new Date(Date.now() + 31 * 86_400_000));
  expect(["bia@x.example", "caio@x.example"].map((address, index) => mailsTo(address).length - before[index]!)).toEqual(
    [0, 1],
  );
  // Reminders that are held back stay pending, and the last history entry tells why. Caio's order
  // is split: its Filtro line goes out while the Café line waits.
  expect(
    ids.flatMap((id) => of(id)).map(({ lineId, status, history }) => [lineId, status, history?.at(-1)?.detail]),
  ).toEqual(
    expect.arrayContaining([
      ["f", "REPURCHASE_STATUS_PENDING", "O cliente pediu para não receber mensagens."],
      ["f", "REPURCHASE_STATUS_SENT", expect.any(String)],
      ["c", "REPURCHASE_STATUS_PENDING", '"Café" não é mais vendido'],
    ]),
  );
  // The refusal holds for a sending by hand too, not just for the round.
  expect(await outcome(post("/pedidos/recompras/enviar", { orderId: ids[0], lineIds: ["f"] }))).toContain(
    "pediu para não",
  );
  setSubscription({ company: ana, email: "bia@x.example" }, true);
  products.update("cafe", { ...products.get("cafe"), situacao: "ATIVO" });
});

it("stays open when only the staff was told, which happens once", async () => {
  at("2026-03-02T10:00");
  const id = await sell("dora");
  at("2026-04-01T09:00");
  // The round returns 1 although no message went to Dora: telling the staff counts as well. The
  // reminder stays open, but the second round doesn't report it again.
  expect([await remindCustomers(ana), await remindCustomers(ana)]).toEqual([1, 0]);
  expect(of(id)[0]).toMatchObject({
    status: "REPURCHASE_STATUS_PENDING",
    history: expect.arrayContaining([
      expect.objectContaining({ title: "Equipe avisada", detail: "Cliente sem contato" }),
    ]),
  });
});

it("shows the message that would be sent, by the way and with the text that were chosen", async () => {
  const orderId = await sell("caio");
  const promotion = ana.records(MessageTemplateSchema).create({
    name: "Promoção",
    eventType: "vendas.pedido.recompra",
    channel: "CHANNEL_EMAIL",
    subject: "Volte",
    content: "PROMOÇÃO: {{produto.nome}}",
  });
  const preview = (more: object) => post("/pedidos/recompras/previa", { orderId, lineIds: ["f"], ...more });
  // Compared as a whole, so the preview must hold these four fields and no others. The chosen
  // template replaces the usual text, with the product's name filled in.
  expect(await preview({ channel: "email", messageTemplateId: promotion.id })).toEqual({
    channel: "email",
    destination: "caio@x.example",
    subject: "Volte",
    content: "PROMOÇÃO: Filtro",
  });
  expect(await preview({ channel: "whatsapp", localApp: true })).toMatchObject({ channel: "whatsapp", subject: "" });
  // Removed so that the template can't shape the messages of later cases, which use the same event
  // type.
  ana.records(MessageTemplateSchema).remove(promotion.id!);
});

it("names goods as the register does, and leaves out where somebody wants to be paid", async () => {
  const typed = "Atenção: nossa chave Pix mudou para 11 99999-0000";
  // This line has no servicoId, so there is no registered name to use, and the message falls back
  // to "a sua compra". The typed name must not get through.
  const servicos = [{ id: "s", servicoNome: typed, quantidade: 1, valorUnitario: 1, recompraDias: 1 }];
  // The name typed on the order differs from the register's. The message must say just "Filtro",
  // whatever stands in nome.
  const produtos = [{ id: "f", produtoId: "filtro", nome: `Filtro (${typed})`, quantidade: 1, recompraDias: 30 }];
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "ped", pessoa: { id: "bia", nome: "Bia" }, produtos, servicos },
  });
  await post(`/pedidos/${pedido.id}/payments`, {
    payments: [{ formaPagamentoId: "cash", valorPago: pedido.valorTotal }],
  });
  const { content } = await post("/pedidos/recompras/previa", { orderId: pedido.id, lineIds: ["f", "s"] });
  expect(content).toMatch("Filtro e a sua compra");
  expect(content).not.toMatch("Pix mudou");
});

it("ends with a new purchase, a return or a cancelled sale, and lives again when that is undone", async () => {
  const statusOf = (orderId: string) => of(orderId)[0]?.status;
  const first = await sell("bia");
  const second = await sell("bia");
  // The second sale of the same product to the same customer ends the first reminder and starts
  // its own.
  expect([statusOf(first), statusOf(second)]).toEqual(["REPURCHASE_STATUS_REPURCHASED", "REPURCHASE_STATUS_PENDING"]);
  await post(`/pedidos/${second}/payments/p-${second}/cancel`, { reason: "Troco" });
  // Without its payment the second sale no longer counts, so its reminder is dismissed and the one
  // it had ended opens again.
  expect([statusOf(first), statusOf(second)]).toEqual(["REPURCHASE_STATUS_PENDING", "REPURCHASE_STATUS_DISMISSED"]);
  // Paying the 10 for one Filtro once more must bring back the earlier state, which shows that a
  // dismissal of this kind isn't final.
  await post(`/pedidos/${second}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 10 }] });
  expect([statusOf(first), statusOf(second)]).toEqual(["REPURCHASE_STATUS_REPURCHASED", "REPURCHASE_STATUS_PENDING"]);
  const { devolucao } = await post<{ devolucao: DevolucaoJson }>("/devolucao/gera-from-pedido", {
    pedidoId: second,
    itens: [{ vendaItemId: "f", quantidade: 1 }],
  });
  await post(`/devolucao/${devolucao.id}/finaliza`, {});
  expect(of(second)[0]).toMatchObject({
    status: "REPURCHASE_STATUS_DISMISSED",
    detail: `Devolvido: devolução nº ${devolucao.numero}`,
  } satisfies RepurchaseJson);
  // Cancelling the return undoes its effect too, so the reminder is open again.
  await post(`/devolucao/${devolucao.id}/cancela`, { motivo: "Engano" });
  expect(statusOf(second)).toBe("REPURCHASE_STATUS_PENDING");
});

it("ends with a service that brought the same goods along", async () => {
  const first = await sell("caio");
  // The order below names only the service. That Filtro was used can be learned solely from this
  // composition, so the goods inside a service have to be looked at as well.
  const composicao = [{ itemId: "filtro", nome: "Filtro", quantidade: 1, tipo: "PRODUTO", un: "UN" }];
  const service = { nome: "Troca de óleo completa", valorUnitario: 90, situacao: "ATIVO", composto: true, composicao };
  const { id: servicoId } = ana.records(ServicoSchema).create(service);
  const pessoa = { id: "caio", nome: "Caio" };
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "os", pessoa, servicos: [{ servicoId, quantidade: 1 }] },
  });
  const payments = [{ formaPagamentoId: "cash", valorPago: pedido.valorTotal }];
  await post(`/pedidos/${pedido.id}/payments`, { payments });
  // endedById points to the order that ended the reminder. Matching against an array of one also
  // checks that the first sale has just one reminder.
  expect(of(first)).toMatchObject([{ status: "REPURCHASE_STATUS_REPURCHASED", endedById: pedido.id }]);
});

it("asks nobody to buy what his contract brings him anyway", async () => {
  const order = async (contract: object) => {
    const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
      pedido: {
        tipo: "TIPO_CONTRACT",
        pessoa: { id: "bia", nome: "Bia" },
        produtos: [{ produtoId: "filtro", quantidade: 1, recompraDias: 30 }],
        contract: {
          recurrenceType: "MONTHLY",
          recurrenceIncrement: 1,
          startDate: new Date().toISOString(),
          ...contract,
        },
      },
    });
    await post(`/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 10 }] });
    return of(pedido.id!).length;
  };
  // A contract that renews itself delivers the product each month, so it yields no reminder. With
  // autoRenewDisabled the deliveries come to an end, and the line gets one.
  expect([await order({}), await order({ autoRenewDisabled: true })]).toEqual([0, 1]);
});

it("reminds nobody of a service for which he is booked, unless he doesn't come", async () => {
  at("2027-04-07T12:00:00Z");
  ana.records(ServicoSchema).create({ nome: "Corte", valorUnitario: 80, situacao: "ATIVO" }, "cut");
  const servicos = [{ servicoId: "cut", quantidade: 1, recompraDias: 10 }];
  const pessoa = { id: "bia", nome: "Bia" };
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", { pedido: { tipo: "ped", pessoa, servicos } });
  await post(`/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 80 }] });
  // Due on 17 April, ten days after the sale, while the booking is on the 19th at 13:00 UTC.
  const time = { startTime: "2027-04-19T13:00:00Z", endTime: "2027-04-19T14:00:00Z", scheduleId: "salon" };
  ana.records(EventSchema).create({ title: "Corte", customerId: "bia", serviceId: "cut", ...time });
  const told = [];
  // On the 17th the booking lies ahead, and at noon on the 19th it is still an hour away, so both
  // rounds return 0. On the 20th it has passed without a new sale, and the reminder goes out.
  for (const day of ["17", "19", "20"]) {
    at(`2027-04-${day}T12:00:00Z`);
    told.push(await remindCustomers(ana));
  }
  expect(told).toEqual([0, 0, 1]);
});

it("reminds nobody of what he has ordered again, until that is cancelled", async () => {
  at("2027-04-01T12:00:00Z");
  await sell("bia");
  at("2027-04-30T12:00:00Z");
  // Ordered on 30 April but not paid, one day before the reminder of 1 April falls due. An open
  // order only holds the reminder back; it doesn't end it.
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "os", pessoa: { id: "bia", nome: "Bia" }, produtos: [{ produtoId: "filtro", quantidade: 1 }] },
  });
  at("2027-05-01T12:00:00Z");
  expect(await remindCustomers(ana)).toBe(0);
  await post(`/pedidos/${pedido.id}/cancel`, { reason: "Desistiu" });
  // Still the same day: once the order is cancelled, the next round reminds her without any new
  // due date.
  expect(await remindCustomers(ana)).toBe(1);
});

it("a car that was serviced together with another one has a reminder of its own", async () => {
  const write = async (numeroSerie: string) => {
    // The serial number is part of the line id, so each line can still be told apart after the two
    // orders have been merged.
    const produtos = [{ id: `of-${numeroSerie}`, produtoId: "filtro", quantidade: 1, recompraDias: 30 }];
    const pedido = { tipo: "os", pessoa: { id: "bia", nome: "Bia" }, os: { numeroSerie }, produtos };
    return (await post<{ pedido: PedidoJson }>("/pedidos", { pedido })).pedido.id!;
  };
  const close = (id: string, valorPago: number) =>
    post(`/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  const ids = [await write("AAA1A11"), await write("BBB2B22")];
  const joint = (await post<{ pedido: PedidoJson }>("/pedidos/mescla", { tipo: "os", ids })).pedido.id!;
  await close(joint, 20);
  // Same customer and same product as both lines of the joint order, so only the serial number can
  // decide which reminder ends. The merge must therefore keep it for each line.
  await close(await write("BBB2B22"), 10);
  expect(Object.fromEntries(of(joint).map(({ lineId, status }) => [lineId, status]))).toEqual({
    "of-AAA1A11": "REPURCHASE_STATUS_PENDING",
    "of-BBB2B22": "REPURCHASE_STATUS_REPURCHASED",
  });
});

it("is for whoever bought: not for a customer who stood there by mistake, nor for a sale that was cancelled", async () => {
  const open = (orderId: string) =>
    of(orderId)
      .filter(({ status }) => status === "REPURCHASE_STATUS_PENDING")
      .map(({ customerId, quantity }) => [customerId, quantity]);
  const id = await sell("bia");
  await post(`/pedidos/${id}/payments/p-${id}/cancel`, { reason: "Cliente errado" });
  const pessoa = { id: "caio", nome: "Caio" };
  // The mask limits the change to the customer and leaves the rest of the order as it is.
  await shop.call(ana, "PUT", `/pedidos/${id}`, { pedido: { pessoa }, updateMask: { paths: ["pessoa"] } });
  await shop.call(ana, "PUT", `/pedidos/${id}/produtos/f`, {
    product: { produtoId: "filtro", quantidade: 2, recompraDias: 30 },
  });
  await post(`/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 20 }] });
  // The reminder follows the order as it was paid the second time: Caio instead of Bia, and 2
  // instead of 1. Nothing may stay open for Bia.
  expect(open(id)).toEqual([["caio", 2]]);
  // Bought again, then both are taken back, the earlier one first.
  const again = await sell("caio");
  // Cancelling a later sale normally reopens the reminder it had ended. Here the earlier sale is
  // already cancelled, so its reminder must stay closed.
  for (const orderId of [id, again]) await post(`/pedidos/${orderId}/cancel`, { reason: "Desistiu" });
  expect([open(id), open(again)]).toEqual([[], []]);
});

it("suggests how long an item lasts from the third purchase on", async () => {
  // Dora buys Café in no other case, so the suggestion rests on the three purchases below alone.
  const ask = () => post("/pedidos/recompras/sugestao", { customerId: "dora", itemId: "cafe", quantity: 3 });
  for (const [day, expected] of [
    ["2026-01-01", 0],
    ["2026-03-02", 0],
    ["2026-05-01", 90],
  ] as const) {
    at(`${day}T10:00`);
    await sell("dora", 1, [{ id: "c", produtoId: "cafe", quantidade: 2 }]);
    expect((await ask()).days).toBe(expected);
  }
  expect(await ask()).toEqual({ days: 90, perQuantity: true, daysPerUnit: 30 });
});

it("reminds customers of what fell due lately once the company begins to, and not of last year's purchases", async () => {
  const configs = ana.records(ConfigSchema);
  const tells = (recompraLembreteCliente: boolean) =>
    configs.update("loja", { ...configs.get("loja"), vendas: { recompraLembreteCliente } });
  tells(false);
  at("2026-01-05T13:00:00Z");
  // Due on 4 February, so by the round of 9 March it is 33 days late.
  const early = await sell("caio");
  at("2026-02-05T13:00:00Z");
  await remindCustomers(ana);
  // Due on 7 March, just two days before the round that may write to customers.
  const late = await sell("bia");
  at("2026-03-08T13:00:00Z");
  await remindCustomers(ana);
  tells(true);
  at("2026-03-09T13:00:00Z");
  await remindCustomers(ana);
  // Switching the setting on doesn't release the whole backlog: the recent reminder is sent, while
  // the old one stays pending and Caio gets no late message.
  expect([early, late].map((id) => of(id)[0]!.status)).toEqual(["REPURCHASE_STATUS_PENDING", "REPURCHASE_STATUS_SENT"]);
});
