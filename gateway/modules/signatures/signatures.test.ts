/*
 * Runs electronic signing end to end against one test company: orders, quotes, receipts, daily
 * reports, legal texts and uploads are sent, signed, cancelled and reminded of. Most tests take
 * the same path: an employee makes a record through the gateway's routes and sends it, the token
 * is read from the outbox, and a visitor without a login opens or signs by it. Some steps write to
 * the store directly to change a record behind an open envelope. Records, mails and settings stay
 * from one test to the next, so the tests run in order and mostly keep apart by using different
 * addresses.
 */
import "../../core/zone.ts";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { PDFDocument } from "@cantoo/pdf-lib";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type {
  DocumentResponseJson,
  EnvelopeJson,
  OpenSigningResponseJson,
  SendRequestJson,
  SendResultJson,
  SignResponseJson,
  VerifyResponseJson,
} from "#schema/esign/esign_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { LegalDocumentSchema, type LegalDocumentJson } from "#schema/legaldocs/documents_pb.js";
import type { ImportTextResponseJson, PreviewResponseJson } from "#schema/legaldocs/text_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { ReciboJson } from "#schema/recibo/recibo_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import type { RdoJson } from "#schema/rdo/rdo_pb.js";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { workOfMorning } from "../../core/starting.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { tellOrigin } from "./origins.ts";
import { resolve } from "./texts.ts";

/**
 * Built once for the whole run and not reset between tests. Whoever adds a test should use a new
 * e-mail address where the number of mails matters, because earlier mails are still in the outbox.
 */
let shop: TestCompanies;
let ana: Context;
let visitor: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja", endCidade: "Belo Horizonte" }]);
  ana = shop.as("loja.admin");
  // Built from the store alone, so it carries no user. The constructor is taken from the running
  // system because Context is imported here as a type only.
  visitor = new (shop.system.constructor as typeof Context)(shop.store);
  // The fixed ids "cafe" and "rita" are what the later requests refer to. The price of 310 comes
  // back in the expected texts, as R$ 310,00 and as "trezentos e dez reais".
  ana.records(ServicoSchema).create({ nome: "Café", valorUnitario: 310 }, "cafe");
  ana.records(PersonSchema).create({ name: "Rita Prado", cpfCnpj: "52998224725" }, "rita");
});
afterAll(() => shop.close());

const post = <T>(path: string, body: object = {}, who = ana) => shop.call<T>(who, "POST", path, body);
const get = <T>(path: string, who = ana) => shop.call<T>(who, "GET", path);
/**
 * Gives no price, so the line takes the 310 of the service. Each call makes a new order, which
 * keeps the envelopes of the tests apart.
 */
const order = async () =>
  (
    await post<{ pedido: PedidoJson }>("/pedidos", {
      pedido: {
        tipo: "ped",
        pessoa: { id: "rita", nome: "Rita Prado" },
        servicos: [{ servicoId: "cafe", quantidade: 1 }],
      },
    })
  ).pedido;
/**
 * Has the same CPF as the stored person "rita". An empty address is allowed here, for the tests of
 * a missing e-mail and of WhatsApp.
 */
const signer = (email: string) => ({
  name: "Rita Prado",
  email,
  cpf: "52998224725",
  role: "SIGNER_ROLE_PARTY" as const,
});
/**
 * What is in more comes last and so can replace the e-mail channel. A refused item does not reject
 * the call: its reason stands in the error of its own result.
 */
const send = async (items: SendRequestJson["items"], more: SendRequestJson = {}) =>
  (await post<{ results: SendResultJson[] }>("/esign/send", { items, channel: "CHANNEL_EMAIL", ...more })).results;
/**
 * The outbox lists the newest mail first, so this is the token of the latest link sent to that
 * address. It throws if there is no mail, or if the newest one has no action.
 */
const tokenOf = (email: string) => mailsTo(shop.store, email)[0]!.action!.path.split("/").pop()!;

it("sends each document apart, and freezes it as it was sent until all have signed", async () => {
  const orders = [await order(), await order(), await order()];
  const item = (index: number, email: string) => ({
    module: "ORIGIN_MODULE_ORDER" as const,
    recordId: orders[index]!.id,
    signers: [signer(email)],
  });
  // The second signer has no address, which must fail that item alone and leave the results in the
  // order of the items. João is added to each document, so he gets a separate link for every one
  // that goes out.
  const results = await send([item(0, "rita@x.example"), item(1, ""), item(2, "r3@x.example")], {
    extraSigners: [{ name: "João", email: "joao@x.example" }],
  });
  expect(results.map(({ error }) => error ?? "")).toEqual(["", "Rita Prado está sem e-mail.", ""]);
  // A colleague had the same list open: the link that the customer has got stays good.
  const { id: bia = "" } = shop.system.users.create({ ...ana.user, id: "", name: "Bia", username: "bia@x.example" });
  const again = { items: [item(2, "r3@x.example")], channel: "CHANNEL_EMAIL" };
  const second = await shop.call<{ results: SendResultJson[] }>(shop.as(bia), "POST", "/esign/send", again);
  expect(second.results[0]!.error).toContain("acabou de enviar este documento");
  const { envelopeId = "" } = results[0]!;
  // Taken before the order is changed. The visitor must later get exactly these bytes, which shows
  // that the document is not drawn again from the changed order.
  const before = await get<DocumentResponseJson>(`/esign/${envelopeId}/document`);
  await shop.call(ana, "PUT", `/pedidos/${orders[0]!.id}`, {
    pedido: { obs: "Mudou depois" },
    updateMask: { paths: ["obs"] },
  });

  const token = tokenOf("rita@x.example");
  const page = await get<OpenSigningResponseJson>(`/public/esign/${token}`, visitor);
  // The signers see each other's CPF only in part: 52998224725 becomes ***.982.247-**. João was
  // added without one, so his stays empty.
  expect([page.signerName, page.signers?.map(({ cpf }) => cpf)]).toEqual(["Rita Prado", ["***.982.247-**", ""]]);
  expect((await get<DocumentResponseJson>(`/public/esign/${token}/document`, visitor)).pdfBase64).toBe(
    before.pdfBase64,
  );
  // Sends back the hash of the term that was shown on the page. The one hash serves both signers,
  // and more can override a field to try a refusal.
  const sign = (who: string, more = {}) =>
    post<SignResponseJson>(
      `/public/esign/${who}/sign`,
      {
        termAccepted: true,
        termTextHash: page.termTextHash,
        signatureType: "SIGNATURE_TYPE_TYPED",
        typedName: "Rita Prado",
        ...more,
      },
      visitor,
    );
  // outcome turns a rejected call into its error text and a successful one into "done", so
  // refusals can be compared like values.
  expect(await outcome(sign(token, { termAccepted: false }))).toContain("Aceite o termo");
  // Signing a second time with the same link changes nothing and gives the same answer. The
  // envelope stays partial because João has yet to sign.
  expect([(await sign(token)).envelopeStatus, (await sign(token)).envelopeStatus]).toEqual([
    "ENVELOPE_STATUS_PARTIAL",
    "ENVELOPE_STATUS_PARTIAL",
  ]);
  // Once somebody has signed, sending the order again would throw that signature away, so it is
  // refused.
  expect((await send([item(0, "rita@x.example")]))[0]!.error).toContain("Rita Prado já assinou");
  // João has a mail for each document that went out. With the newest first, the last entry belongs
  // to the first document, the one that Rita has signed.
  const joao = mailsTo(shop.store, "joao@x.example").at(-1)!.action!.path.split("/").pop()!;
  expect((await sign(joao)).envelopeStatus).toBe("ENVELOPE_STATUS_COMPLETED");

  // A stop came between the last signature and its seal.
  rmSync(join(shop.store.folder, "esign", `${envelopeId}.signed.pdf`));
  const { envelope } = await get<{ envelope: EnvelopeJson }>(`/esign/${envelopeId}`);
  const [original, signed] = await Promise.all(
    [before, await get<DocumentResponseJson>(`/esign/${envelopeId}/document`)].map(({ pdfBase64 = "" }) =>
      PDFDocument.load(Buffer.from(pdfBase64, "base64")),
    ),
  );
  // The signed PDF has the pages of the original and one more, so a one-page order comes back with
  // two.
  expect(signed!.getPageCount()).toBe(original!.getPageCount() + 1);
  // People type the code from paper, so it has to be found in small letters and without its
  // hyphens as well.
  const check = await get<VerifyResponseJson>(
    `/public/esign/verify/${envelope.verificationCode!.toLowerCase().replaceAll("-", "")}`,
    visitor,
  );
  // Every address in this test ends in "example", so the missing word shows that the public check
  // gives away no signer's e-mail.
  expect([check.status, check.hash, JSON.stringify(check).includes("example")]).toEqual([
    "ENVELOPE_STATUS_COMPLETED",
    envelope.hash,
    false,
  ]);
});

it("a signed quote is an approved one, and whoever sent it hears of that", async () => {
  const { pedido: quote } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "orc",
      pessoa: { id: "rita", nome: "Rita Prado" },
      servicos: [{ servicoId: "cafe", quantidade: 1 }],
    },
  });
  await send([{ module: "ORIGIN_MODULE_QUOTE", recordId: quote.id, signers: [signer("rita@x.example")] }]);
  const token = tokenOf("rita@x.example");
  const { termTextHash } = await get<OpenSigningResponseJson>(`/public/esign/${token}`, visitor);
  const signature = { termAccepted: true, termTextHash, signatureType: "SIGNATURE_TYPE_TYPED", typedName: "Rita" };
  const sign = () => post(`/public/esign/${token}/sign`, signature, visitor);
  // Its prices hold as long as the quote says, as on its own page.
  const until = (validade: string) =>
    changeOrder(ana, quote.id!, (stored) => ({ ...stored, validade }), { right: null });
  // Two days back rather than one, so the quote has expired whatever the time of day.
  until(new Date(Date.now() - 2 * 86_400_000).toISOString());
  expect(await outcome(sign())).toContain("Este orçamento venceu em");
  // This moment has already passed when the signatures arrive, yet they are accepted: a quote
  // holds through the whole of its last day.
  until(new Date().toISOString());
  // Two signatures at once stand for a double click. Both may succeed, but the approval must be
  // told once, hence the 1 below.
  await Promise.all([sign(), sign()]);
  const told = inboxOf(ana, ana.user.id!).filter(({ title }) => /^Orçamento.*todos assinaram/.test(title!));
  expect([told.length, orders(ana).get(quote.id!).respostaCliente]).toEqual([1, "RESPOSTA_CLIENTE_APROVADO"]);
});

it("takes back what waits for signatures once its sale is another one, cancelled or deleted", async () => {
  // Sends a fresh order, applies the step and returns the envelope's status with what the visitor
  // gets. The address is the same each time, which works because tokenOf takes the newest mail.
  const statusAfter = async (step: (id: string) => Promise<unknown>) => {
    const { id = "" } = await order();
    const [{ envelopeId = "" } = {}] = await send([
      { module: "ORIGIN_MODULE_ORDER", recordId: id, signers: [signer("muda@x.example")] },
    ]);
    await step(id);
    const opened = await outcome(get(`/public/esign/${tokenOf("muda@x.example")}`, visitor));
    return [(await get<{ envelope: EnvelopeJson }>(`/esign/${envelopeId}`)).envelope.status, opened];
  };
  // The link has to explain that the sender cancelled it, rather than look like an unknown one.
  const gone = ["ENVELOPE_STATUS_CANCELED", expect.stringContaining("foi cancelado por quem o enviou")];
  const service = { servicoId: "cafe", quantidade: 1 };
  expect(await statusAfter((id) => post(`/pedidos/${id}/servicos`, { serviceId: "novo", service }))).toEqual(gone);
  expect(await statusAfter((id) => post(`/pedidos/${id}/cancel`, { reason: "Desistiu" }))).toEqual(gone);
  // The two direct writes show that the envelope is taken back by the change of the order itself,
  // and not by one particular route. A discount changes the price, a recurrence the terms.
  const cheaper = (stored: PedidoJson): PedidoJson => ({ ...stored, descontoValor: 10 });
  expect(await statusAfter(async (id) => changeOrder(ana, id, cheaper, { right: null }))).toEqual(gone);
  const yearly = (stored: PedidoJson): PedidoJson => ({ ...stored, contract: { recurrenceType: "YEARLY" } });
  expect(await statusAfter(async (id) => changeOrder(ana, id, yearly, { right: null }))).toEqual(gone);
  // The envelope outlives its order: its status can still be read after the order is gone.
  expect(await statusAfter((id) => shop.call(ana, "DELETE", `/pedidos/${id}`))).toEqual(gone);
});

it("sends no text that was changed while its PDF was drawn", async () => {
  const { id: recordId = "" } = await order();
  // Deliberately not awaited. The order is changed while the PDF is still being made, which is the
  // gap that this test is about; with an await here the envelope would already be out.
  const sending = send([{ module: "ORIGIN_MODULE_ORDER", recordId, signers: [signer("antes@x.example")] }]);
  changeOrder(ana, recordId, (stored) => ({ ...stored, contract: { recurrenceType: "YEARLY" } }), { right: null });
  expect((await sending)[0]!.error).toContain("mudou enquanto o PDF era feito");
  // The check has to come before the mail, since a link that has gone out cannot be called back
  // from an inbox.
  expect(mailsTo(shop.store, "antes@x.example")).toEqual([]);
});

it("leaves nothing to whoever got the link by mistake, once the address was corrected", async () => {
  const [{ envelopeId = "" } = {}] = await send([
    { module: "ORIGIN_MODULE_ORDER", recordId: (await order()).id, signers: [signer("engano@x.example")] },
  ]);
  const open = (email: string) => outcome(get(`/public/esign/${tokenOf(email)}`, visitor));
  const { envelope } = await get<{ envelope: EnvelopeJson }>(`/esign/${envelopeId}`);
  // The address in the request replaces the one that the signer had. Passing the same address is a
  // plain resend.
  const resend = (email: string) =>
    post(`/esign/${envelopeId}/resend`, { signerId: envelope.signers![0]!.id, email, channel: "CHANNEL_EMAIL" });
  // A resend to the same address must leave it with a working link. This also rules out that the
  // failure below comes from resending as such.
  await resend("engano@x.example");
  expect(await open("engano@x.example")).toBe("done");
  await resend("certa@x.example");
  // The old link is not found at all, instead of being shown as cancelled, so the wrong recipient
  // learns nothing about the document.
  expect([await open("engano@x.example"), await open("certa@x.example")]).toEqual([
    expect.stringContaining("NOT_FOUND"),
    "done",
  ]);
});

it("hands the user's own WhatsApp a message for each signer, with a link of his own", async () => {
  const item = {
    module: "ORIGIN_MODULE_ORDER" as const,
    recordId: (await order()).id,
    signers: [{ ...signer(""), phone: "(31) 98888-7777" }],
  };
  // With the integration "local" the gateway sends nothing itself: it returns the texts in the
  // result, for the user to send from his own WhatsApp.
  const [result] = await send([item], {
    channel: "CHANNEL_WHATSAPP",
    whatsappIntegrationId: "local",
    extraSigners: [{ name: "João", phone: "55 9 9999-1111" }],
  });
  const messages = result!.whatsappWebMessages ?? [];
  // Numbers are reduced to their digits. João's 55 is an area code here, although it is also
  // Brazil's country code: with eleven digits in all the number is complete, and cutting the 55
  // off would spoil it.
  expect(messages.map(({ name, phone }) => [name, phone])).toEqual([
    ["Rita Prado", "31988887777"],
    ["João", "55999991111"],
  ]);
  // The set holds the tokens found in the texts. Two messages with the same link, or both without
  // one, would give a size of 1.
  expect(new Set(messages.map(({ text }) => /assinar\/(\S+)/.exec(text!)?.[1])).size).toBe(2);
  // Meta would let no such text through to somebody who has not written.
  const status = "INTEGRATION_STATUS_CONNECTED" as const;
  ana.records(IntegrationSchema).create({ name: "Oficial", channel: "CHANNEL_WHATSAPP_OFFICIAL", status }, "meta");
  // The request names the plain WhatsApp channel in both cases. It is the kind of the stored
  // integration that decides whether free text may go out.
  const official = { channel: "CHANNEL_WHATSAPP", whatsappIntegrationId: "meta" } as const;
  expect((await send([item], official))[0]).toMatchObject({ error: expect.stringContaining("modelos aprovados") });
});

it("whose name was signed by a link that a colleague could open hears of it", async () => {
  const cpf = "11144477735";
  // The address on the person's own record is where the notice goes, whatever address the link was
  // sent to.
  const contacts = [{ id: "1", email: "bia@x.example" }];
  const { id } = ana.records(PersonSchema).create({ name: "Bia Reis", cpfCnpj: cpf, contacts });
  // Sends a document to the given address, signs it as Bia Reis and returns how many notices her
  // own address has had so far. The count grows from call to call.
  const sign = async (email: string, tipo = "ped") => {
    const pedido = { tipo, pessoa: { id, nome: "Bia Reis" }, servicos: [{ servicoId: "cafe", quantidade: 1 }] };
    const { id: recordId } = (await post<{ pedido: PedidoJson }>("/pedidos", { pedido })).pedido;
    const item = {
      module: tipo === "orc" ? ("ORIGIN_MODULE_QUOTE" as const) : ("ORIGIN_MODULE_ORDER" as const),
      recordId,
    };
    await send([{ ...item, signers: [{ ...signer(email), name: "Bia Reis", cpf }] }]);
    const token = mailsTo(shop.store, email).at(-1)!.action!.path.split("/").pop();
    const { termTextHash } = await get<OpenSigningResponseJson>(`/public/esign/${token}`, visitor);
    const typed = { termAccepted: true, termTextHash, signatureType: "SIGNATURE_TYPE_TYPED", typedName: "Bia Reis" };
    await post(`/public/esign/${token}/sign`, typed, visitor);
    return mailsTo(shop.store, "bia@x.example").filter(({ text }) => /assinado (em seu nome|por)/.test(text!)).length;
  };
  // The order matters because the count adds up. A link sent to her own address needs no notice,
  // so 0; one sent to a colleague's address gives the first, so 1.
  expect([await sign("bia@x.example"), await sign("colega@x.example")]).toEqual([0, 1]);
  // A quote's customer hears of it once.
  expect(await sign("outro@x.example", "orc")).toBe(2);
});

it("tells no colleague the link with which a customer signs", async () => {
  ana
    .records(IntegrationSchema)
    .create({ name: "Balcão", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED" }, "zap");
  const item = { module: "ORIGIN_MODULE_ORDER" as const, recordId: (await order()).id };
  const signers = [{ ...signer("zap@x.example"), phone: "31988886666" }];
  // The first round goes by WhatsApp; the empty one keeps the e-mail channel that send sets. Both
  // ways leave an entry in the message list that colleagues can read.
  for (const way of [{ channel: "CHANNEL_WHATSAPP" as const, whatsappIntegrationId: "zap" }, {}])
    await send([{ ...item, signers }], way);
  const { messageList = [] } = await post<{ messageList?: { participantIds?: string[] }[] }>("/messages/list");
  // Picks the entries by the end of the phone number or the start of the address, which sets them
  // apart from the messages of the other tests.
  const told = messageList.filter(({ participantIds = [] }) => /88886666|zap@/.test(participantIds.join()));
  // Asking for exactly two entries keeps the second check from passing on an empty list.
  expect([told.length, JSON.stringify(told)]).toEqual([2, expect.not.stringContaining("/assinar/")]);
  // The signer himself does get the link. The outbox finds him although the number is written
  // differently here than in the request.
  expect(mailsTo(shop.store, "(31) 98888-6666")[0]?.action?.path).toMatch("/assinar/");
});

it("reminds who has not signed, at the company's interval, and nobody else", async () => {
  // The interval stays in the company's settings after this test, and the next one counts on it.
  await post("/config", { config: { nome: "Loja do Centro", esign: { reminderIntervalDays: 3 } } });
  const { id: recordId } = await order();
  await send([{ module: "ORIGIN_MODULE_ORDER", recordId, signers: [signer("lembra@x.example")] }]);
  const quote = { tipo: "orc", pessoa: { id: "rita", nome: "Rita Prado" }, servicos: [{ servicoId: "cafe" }] };
  const { id: refused = "" } = (await post<{ pedido: PedidoJson }>("/pedidos", { pedido: quote })).pedido;
  await send([{ module: "ORIGIN_MODULE_QUOTE", recordId: refused, signers: [signer("recusou@x.example")] }]);
  const answer = { respostaCliente: "RESPOSTA_CLIENTE_RECUSADO" } as const;
  // A refusal by the customer ends the wait for a signature, so this quote must get no reminder.
  // The direct write stands in for his answer.
  changeOrder(ana, refused, (stored) => ({ ...stored, ...answer }), { right: null });
  const mails = () => mailsTo(shop.store, "lembra@x.example");
  const first = mails()[0]!.action!.path;
  const start = Date.now();
  try {
    // Each pair holds the days since the sending and the mails expected by then, the request
    // itself included. Day 3 brings the first reminder; day 4 is one day after that and brings
    // none; day 6 brings the second.
    for (const [days, count] of [
      [2, 1],
      [3, 2],
      [4, 2],
      [6, 3],
      // The request has expired.
      [60, 3],
    ] as const) {
      // Only Date is replaced. Real timers go on, so the awaited work can still finish.
      vi.useFakeTimers({ toFake: ["Date"], now: start + days * 86_400_000 });
      await workOfMorning(shop.store);
      expect(mails()).toHaveLength(count);
    }
  } finally {
    // Must run even when an expectation fails, or the later tests would go on in a future in which
    // their links have expired.
    vi.useRealTimers();
  }
  expect(mailsTo(shop.store, "recusou@x.example")).toHaveLength(1);
  // The link that he has goes on.
  expect(mails()[0]).toMatchObject({ action: { path: first }, subject: expect.stringContaining("Lembrete") });
});

it("sends no reminder to an address that has replaced the signer's a few days ago", async () => {
  // Replaces the whole list of contacts on the stored person, so that the old address is gone from
  // the record while the envelope still has it.
  const reach = (email: string) =>
    ana.records(PersonSchema).update("rita", { ...ana.records(PersonSchema).get("rita"), contacts: [{ email }] });
  reach("engano@y.example");
  const { id: recordId } = await order();
  await send([{ module: "ORIGIN_MODULE_ORDER", recordId, signers: [signer("engano@y.example")] }]);
  reach("rita@y.example");
  // Three days is the interval set in the test before, so a reminder would be due on this morning.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3 * 86_400_000 });
  await workOfMorning(shop.store).finally(() => vi.useRealTimers());
  // Counts only mails with a link. The old address keeps its one request and gets no reminder, and
  // the new one is not sent a link without somebody deciding so.
  const asked = (to: string) => mailsTo(shop.store, to).filter(({ action }) => action).length;
  expect(["engano@y.example", "rita@y.example"].map(asked)).toEqual([1, 0]);
});

it("ends the signed contract that a termination names, once all have signed that", () => {
  const documents = ana.records(LegalDocumentSchema);
  const contract = documents.create({ number: 90, status: "DOCUMENT_STATUS_SIGNED" });
  const end = documents.create({ number: 91, kind: "DOCUMENT_KIND_TERMINATION", terminatesId: contract.id });
  // tellOrigin is called directly with a bare envelope, so no PDF, mail or signature is needed to
  // see what it does to the documents.
  const envelope: EnvelopeJson = { id: "e", module: "ORIGIN_MODULE_LEGAL_DOCUMENT", recordId: end.id };
  tellOrigin(ana, envelope);
  // Without completedAt somebody has yet to sign, and a termination that is only partly signed
  // must leave the contract in force.
  expect(documents.get(contract.id!).status).toBe("DOCUMENT_STATUS_SIGNED");
  tellOrigin(ana, { ...envelope, completedAt: new Date().toISOString() });
  // The reason carries the number of the termination, 91, and not that of the contract it ends,
  // 90.
  expect(documents.get(contract.id!)).toMatchObject({
    status: "DOCUMENT_STATUS_TERMINATED",
    statusReason: "Distrato nº 91",
  });
});

it("keeps a receipt as it is while people sign it", async () => {
  const { recibo = {} } = await post<{ recibo: ReciboJson }>("/recibo/create", {
    recibo: { tipo: "r", pessoaId: "rita", pessoaNome: "Rita Prado", valor: 80.5, referente: "Aulas" },
  });
  const path = `/recibo/${recibo.id}`;
  const [sent] = await send([
    { module: "ORIGIN_MODULE_RECEIPT", recordId: recibo.id, signers: [signer("recibo@x.example")] },
  ]);
  // The same request is used before and after the cancellation, so that only the envelope can make
  // the difference.
  const change = () =>
    shop.call(ana, "PUT", path, { id: recibo.id, recibo: { valor: 805 }, updateMask: { paths: ["valor"] } });
  // A changed order takes its envelope back, but a receipt works the other way round: the open
  // envelope blocks both change and deletion until it is cancelled.
  expect(await outcome(change())).toMatch("foi enviado para assinatura");
  expect(await outcome(shop.call(ana, "DELETE", path, { id: recibo.id }))).toMatch("foi enviado para assinatura");
  await post(`/esign/${sent!.envelopeId}/cancel`, { id: sent!.envelopeId, reason: "Valor errado" });
  // Cancelling also clears the mark on the receipt. If it stayed, the receipt would remain locked
  // without an envelope to cancel.
  expect((await get<{ recibo: ReciboJson }>(path)).recibo.assinatura).toBeUndefined();
  expect(await outcome(change())).toBe("done");
});

it("takes real PDFs only", async () => {
  // latin1 maps each byte to one character and back, so the binary PDF below survives the way
  // through a string; UTF-8 would change the bytes above 127.
  const upload = (content: string) =>
    send([
      {
        module: "ORIGIN_MODULE_UPLOAD",
        title: "Anexo",
        upload: { fileName: "a.pdf", base64Content: Buffer.from(content, "latin1").toString("base64") },
        signers: [signer("r@x.example")],
      },
    ]);
  // The file name ends in .pdf, so the refusal rests on the content.
  expect((await upload("<html>"))[0]!.error).toContain("não é um PDF");
  const document = await PDFDocument.create();
  document.addPage();
  expect((await upload(Buffer.from(await document.save()).toString("latin1")))[0]!.error ?? "").toBe("");
});

// Each row gives a key, its value and the words expected. The words agree in gender ("duas
// semanas") and the first of a month is an ordinal. Undefined marks a value that cannot be written
// out, such as a street name that merely begins with a number.
it.each([
  ["geral.prazo", "12 meses", "doze meses"],
  ["geral.prazo", "2 semanas", "duas semanas"],
  ["geral.multa", "10%", "dez por cento"],
  ["geral.multa", "R$ 1.500,50", "mil e quinhentos reais e cinquenta centavos"],
  ["geral.prazo", "01/12/2026", "primeiro de dezembro de 2026"],
  ["geral.foro", "Belo Horizonte/MG", undefined],
  ["pessoa.endereco", "10 de Maio, 12", undefined],
])("writes %s %s out", (key, value, words) => {
  const { lines, issues } = resolve([{ id: "a", text: `{{${key}|extenso}}` }], { [key]: value });
  // A value without words stays in the text as it is and raises one issue, so the text is not left
  // with a gap. "Belo Horizonte/MG" gives ["Belo Horizonte/MG", 1].
  expect([lines[0]!.text, issues.length]).toEqual([words ?? value, words ? 0 : 1]);
});

it("approves what was read, with its data of that day", async () => {
  const source = { type: "pedido", id: (await order()).id! };
  const { legalDocument: page } = await post<{ legalDocument: LegalDocumentJson }>("/legaldocs", {
    legalDocument: {
      title: "Fornecimento",
      source,
      blocks: [{ id: "a", type: "BLOCK_TYPE_CLAUSE", title: "Preço", text: "O cliente paga {{documento.valor}}." }],
      parties: [{ id: "1", name: "Rita Prado", email: "rita@z.example", role: "PARTY_ROLE_CONTRACTOR" }],
    },
  });
  // Sends along the version that the user had on the screen, so that the gateway can tell whether
  // it is still the current one.
  const approve = (shown: LegalDocumentJson) =>
    post<{ legalDocument: LegalDocumentJson }>(`/legaldocs/${page.id}/approve`, { shown });
  // Lets the clock move on, so that the change below does not fall in the same millisecond as the
  // creation.
  await new Promise((resolve) => setTimeout(resolve, 5));
  const { legalDocument: newer } = await shop.call<{ legalDocument: LegalDocumentJson }>(
    ana,
    "PUT",
    `/legaldocs/${page.id}`,
    {
      legalDocument: { value: 100 },
      updateMask: { paths: ["value"] },
    },
  );
  // The page was read before the value changed. Approving it would approve something that the user
  // has not seen.
  expect(await outcome(approve(page))).toMatch(/^CHANGED_MEANWHILE: O contrato mudou/);
  await approve(newer);
  const [line] = orders(ana).get(source.id).servicos!;
  // Changes the price after the approval. The order must then total 930 while the approved text
  // keeps 310.
  changeOrder(ana, source.id, (sale) => ({ ...sale, servicos: [{ ...line, valorUnitario: 930 }] }));
  // The documentId ties the preview to the approved document and thereby to the data of its
  // approval.
  const { html } = await post<PreviewResponseJson>("/legaldocs/text/preview", {
    blocks: newer.blocks,
    sourceType: source.type,
    recordId: source.id,
    documentId: page.id,
  });
  expect([
    html!.replace(/\s/g, " ").includes("O cliente paga R$ 310,00."),
    orders(ana).get(source.id).valorTotal,
  ]).toEqual([true, 930]);
});

it("keeps a daily report as it is while people sign it", async () => {
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "os", pessoa: { id: "rita", nome: "Rita Prado" } },
  });
  const { rdo } = await post<{ rdo: RdoJson }>("/rdo", {
    rdo: { pedidoId: pedido.id, dataExecucao: "2026-11-16T03:00:00Z", servicoRealizado: "Troca de filtro" },
  });
  await post(`/rdo/${rdo.id}/finaliza`);
  const [{ envelopeId }] = await send([
    { module: "ORIGIN_MODULE_DAILY_REPORT", recordId: rdo.id, signers: [signer("rita@w.example")] },
  ]);
  // Reopening would let the report be edited while people sign it, so it waits until the envelope
  // is cancelled.
  expect(await outcome(post(`/rdo/${rdo.id}/reabre`))).toContain("foi enviado para assinatura");
  await post(`/esign/${envelopeId}/cancel`, { reason: "Faltou a foto" });
  expect(await outcome(post(`/rdo/${rdo.id}/reabre`))).toBe("done");
});

it("fills a text from its record, names what is missing, and locks it when it is approved", async () => {
  // The two headings differ in case, dash and numbering style, and both must be recognised. The
  // last line is there to see that pasted markup does not reach the page as a tag.
  const { blocks } = await post<ImportTextResponseJson>("/legaldocs/text/import", {
    content:
      "CLÁUSULA 1ª - DO OBJETO\nA empresa fornece café a {{pessoa.nome}}.\n§ 1º O valor é de {{documento.valor|extenso}}.\nCláusula 2ª – DO FORO\nFica eleito o foro de {{geral.foro}}.\n<script>alert(1)</script>",
  });
  const source = { type: "pedido", id: (await order()).id! };
  const preview = (values = {}) =>
    post<PreviewResponseJson>("/legaldocs/text/preview", {
      blocks,
      sourceType: source.type,
      recordId: source.id,
      values,
    });
  const { html = "", issues } = await preview();
  // The clause has one paragraph, so its "§ 1º" comes out as "Parágrafo único". The amount is
  // written in words because of the |extenso in the placeholder.
  expect([
    html.includes("café a Rita Prado"),
    html.includes("trezentos e dez reais"),
    html.includes("<script"),
    html.includes("Parágrafo único"),
  ]).toEqual([true, true, false, true]);
  expect(issues).toMatchObject([{ key: "geral.foro", text: "Falta: Foro" }]);

  const draft = {
    title: "Fornecimento",
    source,
    blocks,
    parties: [{ id: "1", name: "Rita Prado", email: "rita@y.example", role: "PARTY_ROLE_CONTRACTOR" }],
  };
  const { legalDocument: made } = await post<{ legalDocument: LegalDocumentJson }>("/legaldocs", {
    legalDocument: draft,
  });
  const approve = () => post<{ legalDocument: LegalDocumentJson }>(`/legaldocs/${made.id}/approve`);
  // The mask is made from the keys given, so fields that are left out stay as they are.
  const update = (legalDocument: LegalDocumentJson) =>
    shop.call(ana, "PUT", `/legaldocs/${made.id}`, {
      legalDocument,
      updateMask: { paths: Object.keys(legalDocument) },
    });
  expect(await outcome(approve())).toContain("Falta: Foro");
  // The copy of another customer's contract, of which only the record was changed.
  await update({ values: { "geral.foro": "Belo Horizonte/MG" }, parties: [{ id: "1", name: "Bia Reis" }] });
  // The text takes its name from the order, the signature from the parties. When the two disagree
  // the contract would bind the wrong person, so the approval stops.
  expect(await outcome(approve())).toContain("são de Rita Prado, e quem assina é Bia Reis");
  await update({ parties: draft.parties as LegalDocumentJson["parties"] });
  expect((await approve()).legalDocument.status).toBe("DOCUMENT_STATUS_APPROVED");
  expect(await outcome(update({ value: 5 }))).toContain("não mudam mais");
  const [result] = await send([{ module: "ORIGIN_MODULE_LEGAL_DOCUMENT", recordId: made.id }]);
  expect(result!.error ?? "").toBe("");
  // Nobody signs a price that is no longer agreed on.
  await post(`/pedidos/${source.id}/servicos`, { service: { servicoId: "cafe", quantidade: 1 } });
  expect(await outcome(get(`/public/esign/${tokenOf("rita@y.example")}`, visitor))).toContain(
    "cancelado por quem o enviou",
  );
  const again = () => send([{ module: "ORIGIN_MODULE_LEGAL_DOCUMENT", recordId: made.id }]);
  // The text is locked with the old amount while the order has a new one. Sending it again would
  // offer a price that no longer holds, so it first has to be reopened and approved anew.
  expect((await again())[0]!.error).toContain("aprovado com dados que mudaram depois");
  const reopen = () => post(`/legaldocs/${made.id}/reopen`, { reason: "Corrigir" });
  await reopen();
  await approve();
  expect((await again())[0]!.error ?? "").toBe("");
  // Reopened, nobody can sign the old text.
  await reopen();
  expect(await outcome(get(`/public/esign/${tokenOf("rita@y.example")}`, visitor))).toContain(
    "cancelado por quem o enviou",
  );
});

it("lets nobody sign a contract whose sale turned out to be somebody else's, or to begin on another day", async () => {
  ana.records(PersonSchema).create({ name: "Rita Prado Lima" }, "rita-lima");
  const begins = "2027-04-05T03:00:00Z";
  // Makes a sale with a monthly contract, sends its text and applies the change only then. What
  // comes back is "done" while the link still works, or the reason why it does not.
  const linkAfter = async (change: (stored: PedidoJson) => PedidoJson) => {
    const { id = "" } = await order();
    const contract = { recurrenceType: "MONTHLY", startDate: begins } as const;
    changeOrder(ana, id, (stored) => ({ ...stored, contract }), { right: null });
    // The text uses just the customer's name and the start date, so these are the data whose
    // change must take the link back.
    const legalDocument = {
      source: { type: "contrato", id },
      blocks: [{ id: "1", type: "BLOCK_TYPE_CLAUSE", title: "{{pessoa.nome}}", text: "Desde {{contrato.inicio}}." }],
      parties: [{ id: "1", name: "Rita Prado", email: "engano@x.example", role: "PARTY_ROLE_CONTRACTOR" }],
    } as const;
    const made = (await post<{ legalDocument: LegalDocumentJson }>("/legaldocs", { legalDocument })).legalDocument;
    await post(`/legaldocs/${made.id}/approve`);
    await send([{ module: "ORIGIN_MODULE_LEGAL_DOCUMENT", recordId: made.id }]);
    changeOrder(ana, id, change, { right: null });
    return outcome(get(`/public/esign/${tokenOf("engano@x.example")}`, visitor));
  };
  // The note on the order does not appear in the text, so the link survives it. This shows that
  // not every change of a sale cancels its contract.
  expect([
    await linkAfter((stored) => ({ ...stored, obs: "Entregar cedo" })),
    await linkAfter((stored) => ({ ...stored, pessoa: { id: "rita-lima", nome: "Rita Prado Lima" } })),
    await linkAfter((stored) => ({ ...stored, contract: { ...stored.contract, startDate: "2027-05-05T03:00:00Z" } })),
  ]).toEqual(["done", expect.stringContaining("foi cancelado"), expect.stringContaining("foi cancelado")]);
});

it("a contract's text names the price at which it goes on, also after its month was paid", async () => {
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }, "pix");
  const services = (valorUnitario: number) => [{ servicoId: "cafe", quantidade: 1, valorUnitario }];
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      ...{ tipo: "TIPO_CONTRACT", pessoa: { id: "rita", nome: "Rita Prado" }, servicos: services(310) },
      contract: { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", startDate: new Date().toISOString() },
    },
  });
  // Paying the current month must not fix the text at 310, since the contract goes on at whatever
  // price is agreed next.
  await post(`/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "pix", valorPago: 310 }] });
  const text = {
    source: { type: "contrato", id: pedido.id },
    blocks: [{ id: "1", type: "BLOCK_TYPE_CLAUSE", title: "Preço", text: "São {{contrato.valor}} por mês." }],
    parties: [{ id: "1", name: "Rita Prado", email: "preco@x.example", role: "PARTY_ROLE_CONTRACTOR" }],
  } as const;
  // Both kinds of text are made from the first sale of the contract, also when they are sent after
  // it was cloned for the next month.
  const sendText = async (email: string, kind: LegalDocumentJson["kind"] = "DOCUMENT_KIND_CONTRACT") => {
    const legalDocument = { ...text, kind, parties: [{ ...text.parties[0], email }] };
    const { id } = (await post<{ legalDocument: LegalDocumentJson }>("/legaldocs", { legalDocument })).legalDocument;
    await post(`/legaldocs/${id}/approve`);
    await send([{ module: "ORIGIN_MODULE_LEGAL_DOCUMENT", recordId: id }]);
  };
  const open = (email: string) => outcome(get(`/public/esign/${tokenOf(email)}`, visitor));
  await sendText("preco@x.example");
  await post(`/pedidos/${pedido.id}/contract-services`, { services: services(350) });
  expect(await open("preco@x.example")).toContain("foi cancelado");
  const shown = { blocks: text.blocks, sourceType: "contrato", recordId: pedido.id };
  // No documentId is given here, so the preview reads today's data and shows the new price.
  expect((await post<PreviewResponseJson>("/legaldocs/text/preview", shown)).html).toMatch(/350,00 por mês/);
  // Who has left in his second month is asked for no signature but that of his termination.
  const start = Date.now();
  // Counts from the same start each time: after(35) is day 35, not 20 days plus 35.
  const after = (days: number) => vi.useFakeTimers({ toFake: ["Date"], now: start + days * 86_400_000 });
  try {
    after(20);
    const { pedido: next } = await post<{ pedido: PedidoJson }>(`/pedidos/${pedido.id}/clone`);
    await sendText("novo@x.example");
    await sendText("distrato@x.example", "DOCUMENT_KIND_TERMINATION");
    after(35);
    // The status is set on the second month's sale, while the texts name the first one. The
    // cancellation must reach them across the whole contract.
    await post(`/pedidos/${next.id}/contract-status`, { status: "CONTRACT_STATUS_CANCELED", reason: "Desistiu" });
    // The termination stays open because it is the very text that a customer who leaves still has
    // to sign.
    expect([await open("novo@x.example"), await open("distrato@x.example")]).toEqual([
      expect.stringContaining("foi cancelado"),
      "done",
    ]);
  } finally {
    vi.useRealTimers();
  }
});
