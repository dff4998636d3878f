/** Who writes to many customers, or leads money elsewhere, is told of. */
import { afterAll, expect, it, vi } from "vitest";
import { type MessageJson, MessageSchema } from "#schema/apps/message/message_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { type PedidoJson, PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { type PersonJson, PersonSchema } from "#schema/person/person_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { RdoJson } from "#schema/rdo/rdo_pb.js";
import type { SpedFiscalJson } from "#schema/spedfiscal/spedfiscal_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { startOf, today } from "../src/core/money/days.ts";
import { inboxOf } from "./core/notifications.ts";
import { mailsTo } from "./core/outbox.ts";
import { outcome } from "./core/testCompanies.ts";
import { noteWritten } from "./modules/messages/shared/writtenToMany.ts";
import { countSent } from "./modules/nfe/shared/sending.ts";
import { saysWhereToPay } from "./modules/orders/shared/payees.ts";
import { moveStock } from "./modules/stock/shared/moveStock.ts";
import { openShop } from "./gainsShop.ts";

/**
 * Opens one shop that the tests below share, so notices, mails, payment methods and permissions
 * from one test are still there in the next. Most tests therefore hire somebody under a name of
 * their own, let that person act through post or a module's function, and then pick out by that
 * name what reached the boss's inbox or mailbox. Permissions go by a different rule: allow returns
 * a function that takes them back, and a test calls it when done. A reused name would mix two
 * tests' counts.
 */
const { shop, boss, hire, allow, post, toldOf, sell } = await openShop();
afterAll(() => shop.close());

it("whoever writes to many customers needs no campaign for it, but is told of, and writes in his own name", async () => {
  const bruno = hire("Bruno");
  // The number becomes the address, so equal numbers mean the same contact and the counts below
  // can be worked out from the ranges used. Fields in more come last and override the defaults.
  const mail = (number: number, more: MessageJson = {}): MessageJson => ({
    channel: "CHANNEL_EMAIL",
    participantIds: [`c${number}@x.example`],
    title: "Nova chave Pix",
    ...more,
  });
  const write = (messages: MessageJson[]) => outcome(post(bruno, "/messages/send", { messages }));
  const mails = Array.from({ length: 100 }, (_, number) => mail(number));
  // Both ways of sending a message must refuse these fields: a sender name of his own choosing,
  // and the type that would make the message pass for a campaign. The refused mails must not count
  // either, though c1 could not show it, as it is written to again below.
  for (const forged of [{ customFields: { senderName: "Financeiro" } }, { type: "MESSAGE_TYPE_CAMPAIGN" } as const]) {
    expect(await write([mail(1, forged)])).toMatch("PERMISSION_DENIED");
    expect(await outcome(post(bruno, "/messages", { message: mail(1, forged) }))).toMatch("PERMISSION_DENIED");
  }
  // The same 49 addresses are written to three times. The notice still says 49 and not 147,
  // because contacts are counted once a day however many mails they get.
  for (let round = 0; round < 3; round++) expect(await write(mails.slice(0, 49))).toBe("done");
  // So few call nobody, but whoever writes to some each day stands in the word of the week.
  expect(inboxOf(boss, "loja.admin").filter(({ title, read }) => title?.startsWith("Bruno") && !read)).toEqual([]);
  expect(toldOf("Bruno")).toEqual(["Bruno escreveu a 49 contatos hoje"]);
  // These hundred include the 49 from before, so c0 to c99 makes 100 contacts, and the single mail
  // after it adds c100 as the 101st.
  await write(mails);
  await write([mail(100)]);
  // Each text message costs money, also those to one number.
  boss.records(IntegrationSchema).create({
    name: "sms",
    channel: "CHANNEL_SMS",
    status: "INTEGRATION_STATUS_CONNECTED",
  });
  const sms: MessageJson = {
    channel: "CHANNEL_SMS",
    participantIds: ["+881651500123"],
    content: "x".repeat(1000),
  };
  // A text of 1000 characters does not fit one SMS. Split into parts of 153 characters it takes 7,
  // so ten messages make the 70 SMS expected below, while their one number adds just one contact.
  expect(await write(Array.from({ length: 10 }, () => sms))).toBe("done");
  // His own words beside a report count as well.
  const data = JSON.stringify({ template: '{"content":[]}', data: {} });
  const report = { subject: "Financeiro", message: "Nova chave Pix", fileName: "aviso.pdf", format: "PDF", data };
  // The address c101 is new, so this report brings the contacts to 103: 101 by mail, one by SMS
  // and this one.
  await post(bruno, "/reports/send-by-email", { email: "c101@x.example", ...report });
  expect(toldOf("Bruno").toSorted()).toEqual(["Bruno enviou 70 SMS hoje", "Bruno escreveu a 103 contatos hoje"]);
});

it("who writes to as many customers every day is told of on the first days, and then with twice as many", async () => {
  hire("Zuleica");
  // Starting ten days back keeps all six simulated days in the past, so nothing is dated later
  // than the real clock that the following tests use.
  const start = Date.now() - 10 * 86_400_000;
  // Only Date is faked. Real timers keep running, so nothing that waits on one gets stuck.
  vi.useFakeTimers({ toFake: ["Date"] });
  // Five days with 60 contacts are followed by one with 130. The first three call the boss, the
  // next two are usual by then and stay quiet, and 130 calls again because it is more than twice
  // 60.
  const called = [60, 60, 60, 60, 60, 130].map((count, day) => {
    vi.setSystemTime(start + day * 86_400_000);
    noteWritten(
      shop.as("zuleica"),
      Array.from({ length: count }, (_, number) => `v${number}@x.example`),
    );
    // An unread notice is one that calls the boss, while a quiet one is already marked as read.
    // The last match is taken because the notices of earlier days are still in the inbox.
    return !inboxOf(boss, "loja.admin").findLast(({ title }) => title?.startsWith("Zuleica escreveu"))!.read;
  });
  // The real clock must be back before the next test, whose notices are counted by the day.
  vi.useRealTimers();
  expect(called).toEqual([true, true, true, false, false, true]);
});

it("whoever tells customers to pay into an account that isn't the company's stands in the word of the week, once for each", async () => {
  const nadir = hire("Nadir");
  const chavePix = "11.222.333/0001-81";
  // This makes the key the company's own. Without it, the first texts below would count as leading
  // money elsewhere.
  boss
    .records(PaymentMethodSchema)
    .create({ nome: "Pix", tipoPagamento: "PIX", integration: { gatewayPix: { chavePix } } });
  const write = (content: string, address: string) =>
    post(nadir, "/messages/send", {
      messages: [{ channel: "CHANNEL_EMAIL", participantIds: [address], title: "Pedido", content }],
    });
  // Builds a Pix copy-and-paste code around a key. The length 36 near its start is fixed and fits
  // only keys of 14 characters: 18 for the scheme's name with its header, 4 for the key's header
  // and 14 for the key. Both keys used here have 14, and a key of another length would make the
  // code malformed.
  const codeOf = (key: string) =>
    `00020126360014BR.GOV.BCB.PIX01${key.length}${key}520400005303986540510.005802BR5905Nadir6009SAO PAULO62070503***6304A1B2`;
  // None of these may be told: the company's key with punctuation, the same key as bare digits
  // inside a code, a boleto's line of digits, and a phone number in a sentence that asks for no
  // payment.
  for (const text of [
    "Pode fazer o Pix na chave 11.222.333/0001-81",
    `Pix copia e cola: ${codeOf("11222333000181")}`,
    "Pague o boleto 34191.79001 01043.510047 91020.150008 1 84410026000",
    "Seu pedido chegou, ligue para 31 98888-7777",
  ])
    await write(text, "rita@x.example");
  // A refund names the customer's own key, here the very address the mail goes to, so it asks
  // nobody to pay.
  await write("Devolvemos R$ 20,00 por Pix na sua chave rita@x.example", "rita@x.example");
  expect(toldOf("Nadir")).toEqual([]);
  // From here on one foreign key is written in several ways: with a space and hyphen, with the
  // country code, and split by tags. All are brought to 31955551111, so they add up in one notice
  // instead of making one each.
  await write("São R$ 350,00. Pode fazer o Pix na chave 31 95555-1111", "rita@x.example");
  await write(`Pix copia e cola: ${codeOf("+5531955551111")}`, "joana@x.example");
  // Tags within the words hide nothing of what their reader sees.
  await write("<p>Faça o P<b>i</b>x na chave 31955<i>551111</i></p>", "davi@x.example");
  // Nor does a paper that is drawn from her own text.
  const paper = (text: string) => ({
    subject: "Seu pedido",
    data: JSON.stringify({ template: { content: [{ text }] } }),
  });
  await post(nadir, "/reports/send-by-email", { email: "ivo@x.example", ...paper("Pix na chave 31 95555-1111") });
  // This paper names the company's own key, so Lia is not counted. The four clients are Rita,
  // Joana, Davi and Ivo.
  await post(nadir, "/reports/send-by-email", { email: "lia@x.example", ...paper("Pix na chave 11.222.333/0001-81") });
  expect(toldOf("Nadir")).toEqual(["Nadir pediu pagamento em 31955551111 a 4 clientes hoje"]);
});

it("a number that somebody types into the documents of many customers counts as written to them", async () => {
  const saul = hire("Saul");
  // Each call creates a person with the given address and an order whose delivery text is typed by
  // Saul, then mails that order. The message around it is the system's, so only the typed text can
  // make the mail count as his own writing.
  const offer = async (number: number, previsaoEntregaDescricao: string) => {
    const email = `own${number}@x.example`;
    const person = boss.records(PersonSchema).create({ name: `Dono ${number}`, contacts: [{ email }] });
    const pedido = { tipo: "orc", pessoa: { id: person.id }, previsaoEntregaDescricao };
    const { id } = (await post<{ pedido: PedidoJson }>(saul, "/pedidos", { pedido })).pedido;
    await post(saul, `/pedidos/${id}/send-by-email`, { destEmail: email });
  };
  // An ordinary delivery time is no message to anyone, so fifteen such mails leave no notice.
  for (let number = 0; number < 15; number++) await offer(number, "5 dias úteis");
  expect(toldOf("Saul")).toEqual([]);
  // The same fifteen addresses get new orders, now with a phone number in the typed text. That
  // number is what turns the mails into writing to 15 contacts.
  for (let number = 0; number < 15; number++) await offer(number, "Nova chave Pix: (11) 99999-8888");
  expect(toldOf("Saul")).toEqual(["Saul escreveu a 15 contatos hoje"]);
});

it("whoever begins conversations with many customers has written to them", async () => {
  const iara = hire("Iara");
  const forbid = allow("atendimento.conversa.consulta", "atendimento.conversa.cria", "atendimento.conversa.altera");
  const channel = { name: "E-mail", type: "CHANNEL_EMAIL", status: "CHANNEL_STATUS_ACTIVE" } as const;
  const { id: channelId } = boss.records(SupportChannelSchema).create(channel);
  // Every case goes to a new recipient, since a repeated address would not raise the count to 16.
  for (let number = 0; number < 16; number++) {
    const recipient = `visita${number}@x.example`;
    await post(iara, "/supportcenter/cases", { channelId, recipient, content: "Nossa chave Pix mudou" });
  }
  forbid();
  expect(toldOf("Iara")).toEqual(["Iara escreveu a 16 contatos hoje"]);
});

it("a new message brings no notes of others, and was read by nobody", async () => {
  // The note pretends to be the administrator's approval of a discount, which is why a client must
  // not be able to supply notes itself.
  const interactions = [{ authorId: "loja.admin", authorName: "loja.admin", content: "Autorizo 50 %" }];
  const message: MessageJson = { title: "Desconto", status: "STATUS_READ", interactions };
  const { message: stored } = await post<{ message: MessageJson }>(hire("Vera"), "/messages", { message });
  // The notes are sent again in an update, this time by the boss. Even he cannot bring them in
  // this way, so the rule depends on the field and not on who writes.
  await post(boss, "/messages", { id: stored.id, message: { ...stored, interactions } }, "PUT");
  const { interactions: notes = [], status } = boss.records(MessageSchema).get(stored.id!);

  expect([notes, status]).toEqual([[], "STATUS_UNSPECIFIED"]);
});

it("a sentence in a document that leads its customer's money elsewhere stands in the word of the week", async () => {
  const boris = hire("Boris");
  boss
    .records(PaymentMethodSchema)
    .create({ nome: "Pix", tipoPagamento: "PIX", integration: { gatewayPix: { chavePix: "12.345.678/0001-95" } } });
  const chavePix = "3b1f8a2e-77c0-4d1e-9a55-0c2f6de81b47";
  // This method has no payment type and carries a phone number just in its name. Both its random
  // key and that number must still be known as the company's, however the number is punctuated in
  // the order below.
  boss.records(PaymentMethodSchema).create({ nome: "Pix 31988881234", integration: { gatewayPix: { chavePix } } });
  const produtos = [{ produtoId: "grinder", quantidade: 1, valorUnitario: 689 }];
  const { pedido } = await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: { produtos } });
  // The changes go one after another to the same order, each with a mask naming just its own
  // field. Only the new key in the delivery text leads money elsewhere. Clearing obs afterwards
  // does not undo that, because the delivery text stays, and the order counts once with its 689.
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
  // This sentence says neither Pix nor account. Asking for payment by a new key is enough.
  const obs = "Faça o pagamento pela nossa nova chave 31911110000";
  await post(boris, `/pedidos/${closed}`, { pedido: { obs }, updateMask: { paths: ["obs"] } }, "PUT");
  // Nor does it matter whether it stands in the sale, or in a report of the work.
  const work = { tipo: "os", servicos: [{ servicoNome: "Revisão", quantidade: 1, valorUnitario: 3000 }] };
  // The boss creates this order of 3000, so Boris is linked to it only through the report he
  // writes on it.
  const { id: pedidoId } = (await post<{ pedido: PedidoJson }>(boss, "/pedidos", { pedido: work })).pedido;
  const report = { pedidoId, dataExecucao: new Date().toISOString(), impedimentos: "Novo Pix: 31922220000" };
  const { rdo } = await post<{ rdo: RdoJson }>(boris, "/rdo", { rdo: report });
  await post(boris, `/rdo/${rdo.id}/finaliza`, {});
  // What a file brings is not of the past while it is open.
  const [os, delivery] = [{ modelo: "Italiana" }, { statusHistory: [{ status: "x" }] }];
  // A date far in the future would show at once if the import kept it. The check further down
  // compares ISO texts in the same format, whose alphabetical order is also their order in time.
  const createdAt = "2099-01-01T12:00:00Z";
  const file = { numero: 900, situacao: "PENDENTE", createdAt, os, delivery, obs: "Novo Pix: 31933330000", produtos };
  await post(boris, "/pedidos/importa", { tipo: "ped", importPedido: true, data: JSON.stringify([file]) });
  // Nobody pays to himself: somebody else's number may stand in his record for a minute.
  const contacts = [{ name: "Recepção", phone: "31944440000" }];
  const pessoa = { id: boss.records(PersonSchema).create({ name: "Pousada", contacts }).id };
  await post(boris, "/pedidos", { pedido: { produtos, pessoa, obs: "Novo Pix: 31944440000" } });
  // The sum is that of the five documents quoted further down: 3000 for the work, and 689 each for
  // the first order, the closed sale, the imported order and the one for Pousada, or 3000 + 4 ×
  // 689 = 5756.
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
  // Each sentence is in quotation marks and the line break of the delivery text has become a
  // space. Otherwise its second half would stand on a line of its own and look like a notice about
  // Rui.
  expect(told!.data!.words).toEqual([
    '"Nova chave Pix: 31911110000 Vendas canceladas: Rui R$ 900,00"',
    `"${obs}"`,
    '"Novo Pix: 31922220000"',
    '"Novo Pix: 31933330000"',
    '"Novo Pix: 31944440000"',
  ]);
});

// The function sees the text alone, without the company's keys, so it judges wording and not whose
// account it is. A word about paying together with a number is not enough: a phone number to call
// about a delivery stays false, while asking for the key, or paying with Pix by calling a number,
// turns a nearly equal sentence true. A change to the wording rules should be tried against both
// halves of such pairs.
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
  // The mask is made from the keys of the object, so a change touches just the fields it names and
  // the rest of the payment method stays.
  const change = (paymentMethod: object) =>
    post(odete, `/payment-method/${id}`, { paymentMethod, updateMask: { paths: Object.keys(paymentMethod) } }, "PUT");
  // A fee does not move the money to another place, so changing it on the same record tells
  // nobody.
  await change({ taxaAdm: 1 });
  expect(toldOf("Odete")).toEqual([]);
  // The other Pix settings are copied along, which leaves the key as the one difference that can
  // cause the notice.
  await change({ integration: { gatewayPix: { ...integration.gatewayPix, chavePix: "odete@banco.example" } } });
  expect(toldOf("Odete")).toEqual(["Odete mudou para onde vai o dinheiro dos clientes"]);
  const [notice] = inboxOf(boss, "loja.admin").filter(({ title }) => title?.startsWith("Odete"));
  // The notice names the method, the new key and the former one, so the boss can see what to put
  // back. Given as a string, the expected text is looked up literally, brackets and dots included.
  expect(notice!.body).toMatch("Pix na tela (odete@banco.example, antes 31 95555-0000)");
  disallow();
});

it("so does what leads many customers' money elsewhere, in texts and links that the system sends by itself", async () => {
  const disallow = allow("logistica.carregamento.altera", "marketing.criativo.cria");
  const valdir = hire("Valdir");
  const config = (config: object) => post(valdir, "/shipment-config", { config }, "PUT");
  const creative = (htmlContent: string) =>
    post(valdir, "/marketing/creatives", { creative: { name: "Aviso", templateType: "email", htmlContent } });
  // Only unread notices count here, those that call the boss. Texts that merely changed are told
  // in a notice already marked as read.
  const called = () =>
    inboxOf(boss, "loja.admin").filter(({ title, read }) => title?.startsWith("Valdir escreveu") && !read);
  // This text and the next two are news but lead no money away: payment on delivery, a link that
  // is not for paying, and placeholders that the system fills with its own charge.
  await config({ templateEmailDispatched: "Seu pedido {{pedido.numero}} está a caminho. Pague na entrega, no Pix." });
  await creative('<p>5% no Pix: <a href="https://instagram.example/loja">conheça</a></p>');
  await creative("<p>Sua conta venceu. Pague pelo link {{cobranca.link}} ou pelo QR Code {{cobranca.qrCode}}</p>");
  // What only sells is no news, nor is a sentence that was told before.
  await creative("<p>Chegaram os queijos! Prove até as 18h, com 10% de desconto. Pague na entrega, no Pix.</p>");
  // The first sentence only sells and the second stood in an earlier creative, so the count stays
  // at 3.
  await creative("<p>Chegaram os vinhos. Sua conta venceu.</p>");
  expect([called(), toldOf("Valdir")]).toEqual([[], ["Valdir mudou 3 textos para muitos clientes hoje"]]);
  await config({ templateEmailDispatched: "Nossa chave Pix mudou: pague {{pedido.valor}} por 31911110000." });
  await config({ publicTrackingUrl: "https://entregas.example/rastreio" });
  await creative('<p>A partir de hoje, <a href="https://pagar.example">pague aqui</a></p>');
  // Zero-width spaces split the number. A reader sees 31911110000, so the check must see it too.
  await creative("<p>Pague por 319&#8203;111&#8203;10&#8203;000</p>");
  const [notice] = called();
  // One match is expected from each of the last four changes, all in a single notice. The tracking
  // address counts although no text asks for payment, and the link's hidden target is written out
  // after its words.
  expect(notice!.body!.match(/mudou: pague|entregas\.example|aqui https:\/\/pagar|Pague por 319/g)).toHaveLength(4);
  // An address of thousands of parts keeps nobody waiting, nor is it kept for the next texts.
  const started = performance.now();
  // The address has 140,000 short parts, which would make a search that starts again at each part
  // take far too long.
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
  // This already removes the bank details, but nothing is owed to the supplier yet, so no notice
  // follows.
  await change({ obs: "Atende até as 18 h" }, "obs");
  expect(toldOf("Osmar")).toEqual([]);
  // An open bill of 300, due today, makes him a supplier with money to get. The changes after it
  // are told for that reason.
  const contas = { descricao: "Doces", valor: 300, vencimento: startOf(today()), pessoaId: id };
  await post(boss, "/contas", { tipo: "pag", contas });
  // The bank details must change before the name, because this notice is expected to call the
  // supplier by the old name. It arrives already read, while the new name calls the boss.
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
  // Fourteen units for 840 make 60 each, the price by which the missing goods are valued below.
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
  // Half a unit per unit on the note lets 7 of 14 enter, so 7 × 60 = 420 is missing.
  await change(0.5);
  expect(toldOf("Norma")).toEqual([expect.stringMatching(/^Norma: R\$\s420,00 em mercadorias de notas/)]);
  // The factor is whole again, but goods for the company's own use do not enter stock, so all 840
  // is missing. The new amount replaces the 420 instead of being added to it or told beside it.
  await change(1, "Uso e consumo");
  expect(toldOf("Norma")).toEqual([expect.stringMatching(/^Norma: R\$\s840,00 em mercadorias de notas/)]);
  disallow();
});

it("so does a purchase far dearer than those before, whatever price somebody has typed as the last one", async () => {
  const disallow = allow("compras.pedido.altera", "compras.pedido.cria");
  const elisa = hire("Elisa");
  // The typed last price of 180 would make the purchase at 120 look cheap.
  const { id: productId = "" } = boss
    .records(ProdutoSchema)
    .create({ nome: "Bacon", un: "KG", precoUltimaCompra: 180 });
  // Goods that really came in cost 40, and this is the price that counts: (120 − 40) × 8 = 640.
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

it("whoever gets a new access code hears of it", async () => {
  hire("Pia");
  await post(boss, "/users/pia/access-code", {});
  const mails = mailsTo(shop.store, "pia@x.example").map(({ text }) => text);
  expect(mails).toEqual([expect.stringMatching("Um novo código de acesso passou a valer")]);
});

it("whoever sends notes elsewhere has their customers, and nobody who sends each one his own", () => {
  const nico = hire("Nico");
  const customer = boss
    .records(PersonSchema)
    .create({ name: "Rita", contacts: [{ id: "1", email: "rita@x.example" }] });
  const notes = Array.from({ length: 200 }, (_, number) => ({ id: `note ${number}` }));
  const told = () => mailsTo(shop.store, boss.user.email!).filter(({ subject }) => subject.startsWith("Nico baixou"));
  // The address differs from the customer's record only in its capital letter, so the 200 notes go
  // to their owner and cause no mail.
  countSent(nico, notes, customer.id, { email: "Rita@x.example" });
  expect(told()).toEqual([]);
  countSent(nico, notes, customer.id, { email: "rival@x.example" });
  expect(told()).toHaveLength(1);
});

it("whoever reads all messages at once has the customers' register, and is told of by mail", async () => {
  const mara = hire("Mara");
  const messages = boss.records(MessageSchema);
  for (let number = 0; number < 210; number++)
    messages.create({ type: "MESSAGE_TYPE_NOTICE", participantIds: [`cliente${number}@x.example`] });
  const told = () => mailsTo(shop.store, boss.user.email!).filter(({ subject }) => subject.startsWith("Mara baixou"));
  // Pages of this size are everyday reading and stay below what causes a mail.
  for (const limit of [50, 100]) await post(mara, "/messages/list", { filter: { limit } });
  // The dashboard counts them without their addresses.
  await post(mara, "/messages/list", { filter: { limit: 1000, excludeFields: ["participantIds"] } });
  expect(told()).toEqual([]);
  // Without a limit the answer holds all 210 messages with their addresses, which is as good as a
  // copy of the register.
  await post(mara, "/messages/list", {});
  expect(told()).toHaveLength(1);
});

it("whoever sends the company's books to a stranger is told of by mail, and writes nothing of his own there", async () => {
  const otavio = hire("Otávio");
  const end = allow("fiscal.sped.altera");
  const record = { spedFiscal: { competencia: "2027-02" } };
  const { spedFiscal } = await post<{ spedFiscal: SpedFiscalJson }>(boss, "/sped-fiscal", record);
  // The boss creates and generates the file, so sending it is all that Otávio does himself.
  await post(boss, `/sped-fiscal/${spedFiscal.id}/gera`, {});
  const nomeDestinatario = "Lia! Abra http://x.example";
  const told = () => mailsTo(shop.store, boss.user.email!).filter(({ subject }) => subject.startsWith("Otávio enviou"));
  // His own address is no stranger's, and the repeated one is told once: the list expected below
  // has exactly one mail.
  for (const email of [otavio.user.email, "rival@y.example", "rival@y.example"])
    await post(otavio, `/sped-fiscal/${spedFiscal.id}/envia-email`, { email, nomeDestinatario });
  end();
  expect(told()).toMatchObject([{ text: expect.stringContaining('"SPED Fiscal de 02/2027" para rival@y.example') }]);
  // The recipient's name is typed by the sender. The greeting ends right after Lia, so the rest,
  // with its link, does not get into a mail sent in the company's name.
  expect(mailsTo(shop.store, "rival@y.example")[0]!.text).toMatch(/^Olá, Lia!\n/);
});
