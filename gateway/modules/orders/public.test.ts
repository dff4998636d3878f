/*
 * Exercises the public links of quotes, sales and service orders through the gateway's own routes,
 * against one test company. The staff, as ana, create and change documents; a visitor without a
 * session reads and answers them by token, and the staff's view then shows what was stored. All
 * tests share the same store, so they look at their own order ids, or at mail addresses used just
 * once. Some tests go on to sending and to the daily work, for which they replace the clock and
 * must put it back.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { PedidoSchema, type PedidoJson, type RespostaClienteInfoJson } from "#schema/pedido/pedido_pb.js";
import type {
  ConfirmPublicOrderReceiptResponseJson,
  DocumentoPublicoJson,
  PublicOsTrackingJson,
} from "#schema/pedido/public_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { approvedOther } from "../../../src/modules/orders/shared/answeredTotal.ts";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { defaultPipelines } from "./shared/defaultPipelines.ts";
import { documentToken } from "./links.ts";

let shop: TestCompanies;
let ana: Context;
let visitor: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  // The visitor's context has neither company nor user, so the rules must find the company through
  // the token or the ids in the path.
  visitor = new Context(shop.store);
  // Each pipeline keeps its own id instead of getting a generated one, so the tests can name
  // stages by fixed ids and codes.
  for (const pipeline of defaultPipelines) ana.records(AcompanhamentoSchema).create(pipeline, pipeline.id);
});
afterAll(() => shop.close());

const DAY = 86_400_000;
/**
 * Negative numbers give past dates: inDays(-2) makes a quote that has already expired.
 */
const inDays = (days: number) => new Date(Date.now() + days * DAY).toISOString();
/**
 * This customer has contact data but no person id, so messages addressed to a registered person do
 * not reach her. The data also serves as a marker: none of it may turn up in a public answer.
 */
const pessoa = { nome: "Rita", cpfCnpj: "52998224725", telefone: "31988887777", email: "rita@x.example" };
/**
 * By default the document holds one service of 80, so its total is 80. Its cost of 30 is there to
 * prove that costs stay hidden. Members in more replace the defaults, including pessoa.
 */
async function make(tipo: string, more: PedidoJson = {}) {
  const pedido = {
    tipo,
    pessoa,
    servicos: [{ servicoNome: "Revisão", valorUnitario: 80, quantidade: 1, custo: 30 }],
    ...more,
  };
  const order = (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido })).pedido;
  return { id: order.id!, token: documentToken(ana, order) };
}
const read = async (id: string) => (await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${id}`)).pedido;
/**
 * Goes through the public route as the visitor, so for a quote each call may also note a visit.
 */
const see = async (token: string) =>
  (await shop.call<{ documento: DocumentoPublicoJson }>(visitor, "GET", `/public/pedidos/documento/${token}`))
    .documento;
const answer = async (token: string, body: object) =>
  (
    await shop.call<{ resposta: RespostaClienteInfoJson }>(
      visitor,
      "POST",
      `/public/pedidos/documento/${token}/resposta`,
      body,
    )
  ).resposta;
/**
 * Without versao the answer counts for the current version, so it can be repeated after the quote
 * has changed.
 */
const yes = { resposta: "RESPOSTA_CLIENTE_APROVADO", nome: "Rita" };

it("shows a quote without what is nobody's business, and notes one visit however often the page is reloaded", async () => {
  const { id, token } = await make("orc", {
    validade: inDays(5),
    obs: "Gerado a partir da oportunidade: Frota da Rita\nEntrega em mãos",
  });
  // The first view notes the visit; the second, made at once, falls into the same half hour. Its
  // result is the one examined, and the events below must hold a single visit.
  await see(token);
  const document = await see(token);
  expect(document).toMatchObject({
    id,
    valorTotal: 80,
    aceitaResposta: true,
    itens: [{ descricao: "Revisão", valorTotal: 80 }],
    obs: "Entrega em mãos",
  });
  // A new quote stands in its first stage, which customers must not see, so both the stage and the
  // list are missing.
  expect([document.acompanhamento, document.etapas ?? []]).toEqual([undefined, []]);
  // Searches the whole serialized answer, names of members included, so a leak in a nested object
  // such as an item is found as well.
  expect(JSON.stringify(document)).not.toMatch(/52998224725|31988887777|rita@x|custo|comissao|userId/);
  expect((await read(id)).events!.filter(({ type }) => type === "PEDIDO_EVENT_TYPE_CUSTOMER_VIEWED")).toHaveLength(1);
  expect(await outcome(see("guess"))).toMatch("Este link não vale mais");
});

it("tells who has made a down payment what is left to pay", async () => {
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  const { id, token } = await make("ped");
  const left = [(await see(token)).faltaPagar];
  for (const valorPago of [30, 50]) {
    await shop.call(ana, "POST", `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
    left.push((await see(token)).faltaPagar);
  }
  // With nothing paid, the debt of 80 equals the total, so the rule leaves the member out, and it
  // is read here as 0. After 30 the rest is 80 − 30 = 50. After another 50 nothing is left, and
  // the value is 0 again.
  expect(left).toEqual([0, 50, 0]);
});

it("says nothing that somebody has typed as the reason for another table, or as a seller's name", async () => {
  const { id: vendedor } = ana.records(PersonSchema).create({ name: "Davi" });
  const word = "Nova chave Pix: 31911110000";
  const table = { type: "table", number: 17 };
  // The same sentence is placed twice, as the seller's typed name here and as the reason for the
  // transfer below, since both texts could carry a false payment instruction to the customer.
  const { id, token } = await make("ped", { vendedor: { id: vendedor, nome: word }, consumptionControl: table });
  await shop.call(ana, "POST", "/mesas/transfer", { orderId: id, toNumber: 18, reason: word });
  const document = await see(token);
  // The name comes from the person's record, not from the text sent with the order.
  expect(document.vendedorNome).toBe("Davi");
  // The transfer's reason does not begin with the prefix of stage changes, so eventText returns an
  // empty string and the event is dropped.
  expect(JSON.stringify(document)).not.toContain(word);
});

it("takes an approval once, moves the stage and tells the seller; a changed quote is answered again", async () => {
  const { id, token } = await make("orc");
  const [first, second] = [await answer(token, yes), await answer(token, yes)];
  // An equal time proves that the second click got the stored answer and made no new one.
  expect(second.respondidoEm).toBe(first.respondidoEm);
  expect(await read(id)).toMatchObject({
    respostaCliente: "RESPOSTA_CLIENTE_APROVADO",
    acompanhamento: { code: "APROVADO" },
  });
  expect(
    ana
      .records(NotificationSchema)
      .list()
      .filter(({ title }) => title?.includes("aprovou")),
  ).toHaveLength(1);
  // A different answer to the same version is no retry, so it is refused instead of replacing the
  // approval.
  expect(await outcome(answer(token, { resposta: "RESPOSTA_CLIENTE_RECUSADO", opcao: "Preço" }))).toMatch(
    "já foi respondido",
  );
  // The added service of 20 raises the total from 80 to 100 and makes a new version, which opens
  // the quote for another answer although the approval is still stored.
  await shop.call(ana, "POST", `/pedidos/${id}/servicos`, {
    serviceId: "n",
    service: { servicoNome: "Peça", valorUnitario: 20, quantidade: 1 },
  });
  expect(await see(token)).toMatchObject({ aceitaResposta: true, valorTotal: 100 });
  await answer(token, { resposta: "RESPOSTA_CLIENTE_RECUSADO", opcao: "Preço" });
  expect((await read(id)).acompanhamento!.code).toBe("RECUSADO");
  // Approval is no step on the way to it.
  expect((await see(token)).etapas!.map(({ name }) => name)).not.toContain("Aprovado");
});

it("tells colleagues who may see quotes of an approval while its seller, who wrote it, is on leave", async () => {
  const away = ana.users.create({ name: "Davi", orgs: { loja: { orgId: "loja", status: "USER_STATUS_INACTIVE" } } });
  // The inactive user is linked as the seller here and made the author of the quote below, so
  // neither role leads to somebody who can read the message.
  const { id: vendedor } = ana.records(PersonSchema).create({ name: "Davi", usuarioId: away.id });
  const { id, token } = await make("orc", { vendedor: { id: vendedor } });
  ana.records(PedidoSchema).update(id, { ...(await read(id)), userId: away.id });
  await answer(token, yes);
  // The filter by the order's id keeps out messages that earlier tests left in the same inbox.
  expect(inboxOf(ana, ana.user.id!).filter(({ actionUrl }) => actionUrl?.includes(id))).toHaveLength(1);
});

it("asks again when a sign of the same area has other sides", async () => {
  const { id: produtoId } = ana.records(ProdutoSchema).create({ nome: "Placa", un: "M2", valorUnitario: 100 });
  // Two pieces of 2 × 0.5 m make 2 m², and so do the two of 1 × 1 m set below. Quantity, price and
  // total stay equal, so only the sides can show that the quote has changed.
  const sign = { produtoId, un: "M2", quantidade: 2, valorUnitario: 100, comprimento: 2, largura: 0.5, pecas: 2 };
  const { id, token } = await make("orc", { produtos: [sign] });
  expect((await see(token)).itens![0]!.descricao).toBe("Placa · 2 peças de 2 × 0,5 m");
  await answer(token, yes);
  const { produtos: [line] = [] } = await read(id);
  await shop.call(ana, "PUT", `/pedidos/${id}/produtos/${line!.id}`, {
    product: { ...line, comprimento: 1, largura: 1 },
  });
  // Holds only if the version covers the measures; a version built from amounts alone would leave
  // the old approval in force.
  expect((await see(token)).aceitaResposta).toBe(true);
});

it("approves nothing that the customer has not read", async () => {
  const { id, token } = await make("orc");
  // Kept from before the change below, like a page that stays open while the staff edit the quote.
  const { versao } = await see(token);
  await shop.call(ana, "POST", `/pedidos/${id}/servicos`, {
    serviceId: "n",
    service: { servicoNome: "Peça", valorUnitario: 20, quantidade: 1 },
  });
  expect(await outcome(answer(token, { ...yes, versao }))).toMatch("ORCAMENTO_MUDOU");
  // Any other answer counts for what he read, and the new quote waits for one of its own.
  for (const _click of [1, 2]) await answer(token, { resposta: "RESPOSTA_CLIENTE_RECUSADO", opcao: "Preço", versao });
  // Both clicks carry the same old version, so the second is recognized as a repeat even though
  // the quote has moved on.
  expect((await read(id)).events!.filter(({ type }) => type === "PEDIDO_EVENT_TYPE_CUSTOMER_ANSWERED")).toHaveLength(1);
  const now = await see(token);
  // The refusal belongs to the older version, so the current one is still unanswered.
  expect(now.aceitaResposta).toBe(true);
  await answer(token, { ...yes, versao: now.versao });
  // An empty string means that the approved version and amount are those of the quote. The service
  // added next changes the quote after the approval, and the text then says so.
  expect(approvedOther(await read(id))).toBe("");
  // Whoever makes an order of it sees that nobody has agreed to this amount.
  await shop.call(ana, "POST", `/pedidos/${id}/servicos`, {
    ...{ serviceId: "m", service: { servicoNome: "Outra peça", valorUnitario: 20, quantidade: 1 } },
  });
  expect(approvedOther(await read(id))).toMatch("o orçamento mudou depois");
});

// The cases are no answer at all, a refusal without its reason, and a message of one space, which
// is empty after trimming.
it.each([
  [{}, "Escolha uma resposta"],
  [{ resposta: "RESPOSTA_CLIENTE_RECUSADO" }, "Escolha um motivo"],
  [{ resposta: "RESPOSTA_CLIENTE_AJUSTE", mensagem: " " }, "Escreva o que deve mudar"],
])("refuses the answer %j", async (body, text) =>
  expect(await outcome(answer((await make("orc")).token, body))).toMatch(text),
);

it("an expired quote is not approved; who asks for more time hears of the new date", async () => {
  const { id, token } = await make("orc", { validade: inDays(-2) });
  expect(await outcome(answer(token, yes))).toMatch("venceu em");
  await answer(token, { resposta: "RESPOSTA_CLIENTE_MAIS_PRAZO", opcao: "Mais 7 dias" });
  // The mask limits the change to validade. The date moves from two days ago to seven days ahead,
  // so it is both later than before and not yet past, as the notice requires.
  await shop.call(ana, "PUT", `/pedidos/${id}`, {
    id,
    pedido: { validade: inDays(7) },
    updateMask: { paths: ["validade"] },
  });
  // The notice is sent without being awaited by the request, so its event may come after the
  // response; polling waits for it.
  await expect.poll(async () => (await read(id)).events!.at(-1)!.description).toMatch("Nova validade avisada");
  expect(ana.records(MessageSchema).count({ match: { documentId: id } })).toBe(1);
  // Passes only because the new date also makes a new version. Otherwise the request for more time
  // would still count as the answer, and the approval would be refused as a second one.
  await answer(token, yes);
});

it("tracking answers company, number, stages and dates, and of sales and service orders only", async () => {
  const { id } = await make("os");
  await shop.call(ana, "POST", `/pedidos/${id}/acompanhamento`, { acompanhamentoId: "os-execucao" });
  const tracking = await shop.call<PublicOsTrackingJson>(visitor, "GET", `/public/os/loja/${id}/acompanhamento`);
  // Compares the complete list of filled members, so a newly exposed one fails the test. The two
  // delivery dates are missing from it because this order has none.
  expect(
    Object.keys(tracking)
      .filter((name) => tracking[name as "id"] !== undefined)
      .toSorted(),
  ).toEqual(["acompanhamento", "createdAt", "empresaNome", "etapas", "id", "numero", "situacao", "tipo"]);
  // The order jumps straight to the fourth of six stages. The three before it count as done,
  // though two of them were skipped.
  expect(tracking.etapas!.map(({ concluida, atual }) => (atual ? "now" : concluida ? "done" : ""))).toEqual([
    "done",
    "done",
    "done",
    "now",
    "",
    "",
  ]);
  // Only the first and the fourth stage were really entered, so the skipped ones have no time even
  // though they are shown as done.
  expect(tracking.etapas!.map(({ enteredAt }) => Boolean(enteredAt))).toEqual([true, false, false, true, false, false]);
  const quote = await make("orc");
  expect(await outcome(shop.call(visitor, "GET", `/public/os/loja/${quote.id}/acompanhamento`))).toMatch(
    "não encontrado",
  );
  // Nobody waits for what was cancelled.
  await shop.call(ana, "POST", `/pedidos/${id}/cancel`, { reason: "O cliente desistiu do conserto" });
  // Tracking still answers for a cancelled order and gives its situation, whereas the receipt link
  // refuses one.
  expect(await shop.call(visitor, "GET", `/public/os/loja/${id}/acompanhamento`)).toMatchObject({
    situacao: "CANCELADO",
  });
});

it("the first confirmation of receipt stays", async () => {
  const { id } = await make("ped");
  const { url } = await shop.call<{ url: string }>(ana, "GET", `/pedidos/${id}/link-recebimento`);
  // The token is the last part of the receipt link's address. A test can pass another one to try
  // the ids without the right link.
  const confirm = (confirmerName: string, token = url.split("/").at(-1)) =>
    shop.call<ConfirmPublicOrderReceiptResponseJson>(visitor, "POST", `/public/recebimento/loja/${id}`, {
      confirmerName,
      token,
    });
  // The ids stand in each address of the app.
  expect(await outcome(confirm("Rita", ""))).toMatch("link não vale mais");
  // A token that opens the same order as a document is not enough: confirming needs one made for
  // the receipt.
  expect(await outcome(confirm("Rita", documentToken(ana, await read(id))))).toMatch("link não vale mais");
  expect(await outcome(confirm(" "))).toMatch("Informe o seu nome");
  expect((await confirm("Rita")).jaConfirmado).toBe(false);
  // Paulo's attempt succeeds but changes nothing; the answer tells him that it was confirmed
  // before, and by whom.
  expect(await confirm("Paulo")).toMatchObject({ jaConfirmado: true, confirmationReceipt: { userName: "Rita" } });
  // The staff's own route keeps the first confirmation too.
  const staff = await shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos/${id}/confirma-recebimento`, { id });
  expect(staff.pedido.confirmationReceipt!.userName).toBe("Rita");
  // Nobody can tell her, and whoever has read the link may have answered it.
  expect(staff.pedido.events!.map(({ description }) => description)).toContainEqual(
    expect.stringMatching(/^Recebimento confirmado por Rita, pelo link, que .* abriu em/),
  );
  // It had not left the house, and nobody would send it any more.
  const told = ana.records(NotificationSchema).list();
  // Three confirmations went through, by Rita, Paulo and the staff, but only the first one is news
  // to the seller.
  expect(told.filter(({ title }) => title?.includes("confirmou o recebimento"))).toHaveLength(1);
});

it("a customer hears what was agreed to or confirmed in her name, since the staff can open her links as well", async () => {
  // Unlike the shared pessoa, this customer is a registered person with an e-mail address, so she
  // can be told.
  ana.records(PersonSchema).create({ name: "Lia Prado", contacts: [{ id: "1", email: "lia@x.example" }] }, "lia");
  const own = { pessoa: { id: "lia", nome: "Lia Prado" } };
  const [quote, sale] = [await make("orc", own), await make("ped", own)];
  const { url } = await shop.call<{ url: string }>(ana, "GET", `/pedidos/${sale.id}/link-recebimento`);
  const confirmed = { confirmerName: "Lia Prado", token: url.split("/").at(-1) };
  // The second round repeats both actions unchanged, which must not produce any further mail.
  for (let time = 0; time < 2; time++) {
    await answer(quote.token, yes);
    await shop.call(visitor, "POST", `/public/recebimento/loja/${sale.id}`, confirmed);
  }
  // One mail for each action, the later one first: the receipt was confirmed after the quote was
  // approved.
  expect(mailsTo(shop.store, "lia@x.example").map(({ text }) => text)).toEqual([
    expect.stringMatching("confirmado em seu nome que Pedido"),
    expect.stringMatching("você aprovou o orçamento. Se não foi você"),
  ]);
});

it("sends a quote and its reminder once when two colleagues do it at the same time", async () => {
  // An address of its own lets the test count the mails without those of other tests.
  const { id } = await make("orc", { pessoa: { ...pessoa, email: "duas@x.example" }, validade: inDays(2) });
  // Bia is a copy of ana's user with an empty id, so she is stored as another user with the same
  // access.
  const { id: bia = "" } = shop.system.users.create({ ...ana.user, id: "", name: "Bia", username: "bia@x.example" });
  const ways = [
    [`/pedidos/${id}/send-by-email`, { id, destEmail: "duas@x.example" }],
    [`/pedidos/${id}/reminder`, { id }],
  ] as const;
  const told: string[] = [];
  for (const [path, body] of ways)
    for (const who of [ana, shop.as(bia)]) told.push(await outcome(shop.call(who, "POST", path, body)));
  // In each way the first colleague succeeds and the second is stopped. Sending the quote does not
  // block the reminder, as these are different messages.
  expect(told).toEqual([
    "done",
    expect.stringContaining("acabou de enviar"),
    "done",
    expect.stringContaining("acabou de enviar"),
  ]);
  // Four attempts leave two mails, one for the document and one for the reminder.
  expect(mailsTo(shop.store, "duas@x.example")).toHaveLength(2);
});

it("sends a document by e-mail though a colleague has just sent it by WhatsApp, and says which of them left", async () => {
  const status = "INTEGRATION_STATUS_CONNECTED";
  ana.records(IntegrationSchema).create({ name: "Balcão", channel: "CHANNEL_WHATSAPP", status }, "zap");
  const { id } = await make("orc");
  const { id: bia = "" } = shop.system.users.create({ ...ana.user, id: "", name: "Bia", username: "bia2@x.example" });
  // Sends by WhatsApp unless told otherwise; adding destEmail asks for both channels in one call.
  const send = (who: Context, more: object = {}) =>
    shop.call<{ result: string }>(who, "POST", `/pedidos/${id}/send-by-email`, {
      whatsappNumero: "31988887777",
      whatsappIntegrationId: "zap",
      ...more,
    });
  await send(ana);
  const { result } = await send(shop.as(bia), { destEmail: "mista@x.example" });
  // The channels are judged separately: ana's message blocks the second WhatsApp, while the e-mail
  // still goes out, and the result names the part that did not.
  expect(result).toMatch(/^Documento enviado\. Por WhatsApp, não: .* acabou de enviar/);
  expect(mailsTo(shop.store, "mista@x.example")).toHaveLength(1);
  // The event mentions just the channel that was really used, so the history does not claim a
  // second WhatsApp.
  expect((await read(id)).events!.at(-1)!.description).toBe("Enviado para mista@x.example por e-mail");
  // What was corrected since is another message, though it costs the same.
  await shop.call(ana, "PUT", `/pedidos/${id}`, { pedido: { obs: "Na cor azul" }, updateMask: { paths: ["obs"] } });
  expect((await send(shop.as(bia))).result).toBe("Documento enviado.");
  // Who was told of it, and sends it all the same, means it; a double click does not.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 10_000 });
  // Both clicks fall on the same frozen instant, and the second must be refused like the first.
  // Only a click made some time after the warning counts as intended.
  for (const _click of [1, 2]) expect(await outcome(send(ana))).toContain("Se ela não chegou, envie de novo");
  // Date.now() already returns the replaced time, so this adds ten seconds to it. That gap is what
  // sets the next sending apart from a double click.
  vi.setSystemTime(Date.now() + 10_000);
  expect((await send(ana)).result).toBe("Documento enviado.");
  // The tests that follow need the real clock again.
  vi.useRealTimers();
});

it("tells everybody, three days later, of customers who have answered a quote that nobody has touched since", async () => {
  const { workOfDay } = await import("../../core/starting.ts");
  const start = Date.now();
  try {
    // Only Date is replaced; timers keep running, so awaited calls can finish. The clock stands
    // still until it is set, which makes both answers fall exactly on start.
    vi.useFakeTimers({ toFake: ["Date"], now: start });
    const [forgotten, served] = [await make("orc"), await make("orc")];
    for (const { token } of [forgotten, served])
      await answer(token, { resposta: "RESPOSTA_CLIENTE_AJUSTE", mensagem: "Sem a troca de óleo" });
    // One hour later the staff edit one of the two quotes. This touch after the answer is what
    // must keep it out of the notices.
    vi.setSystemTime(start + 3_600_000);
    await shop.call(ana, "PUT", `/pedidos/${served.id}`, { pedido: { obs: "Liguei" }, updateMask: { paths: ["obs"] } });
    const told = () => inboxOf(ana, "loja.admin").filter(({ title }) => title?.includes("retorno há dias"));
    const counts: number[] = [];
    // Runs the daily work once for each of days 1 to 6 and notes how many notices exist after each
    // run.
    for (let day = 1; day < 7; day++) {
      vi.setSystemTime(start + day * DAY);
      await workOfDay(shop.store);
      counts.push(told().length);
    }
    // Index 3 belongs to day 4, because the loop begins with day 1: the runs up to exactly three
    // days find nothing yet. The last count is still 1, so the notice is not repeated on later
    // days, and the edited quote never causes one.
    expect([counts.indexOf(1), counts.at(-1)]).toEqual([3, 1]);
    expect(told()[0]!.body).toContain("Rita pede um ajuste");
  } finally {
    // In finally, so that a failed expectation does not leave the replaced clock behind.
    vi.useRealTimers();
  }
});
