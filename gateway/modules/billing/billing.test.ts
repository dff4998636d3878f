/*
 * Plays billing from end to end through the gateway's routes: boletos are issued from titles, go
 * to the bank in a remittance, and come back in a return file that books payments; charges and
 * plans follow the same pattern with messages. The cases share one company, one user and one
 * customer, and what they store stays, so they use distinct title keys and often retire their
 * wallets at the end. Return files come from the route that answers a remittance, or are built by
 * hand with returned and written. Cases that depend on the day replace Date alone and restore it
 * before they finish.
 */
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { BillingSchema, type BillingJson, type ClaimPaymentResponseJson } from "#schema/billing/billing_pb.js";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { BillingPlanSchema, type BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";
import {
  BoletoSchema,
  type BoletoJson,
  type LerRetornoResponseJson,
  type RemessaJson,
} from "#schema/boleto/boleto_pb.js";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import { ExtratoLancamentoSchema, type SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, percentOf, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { ago, testBank } from "../cash/testBank.ts";
import { returned, written } from "./bankFiles.ts";
import { isClaimed } from "./shared/charges.ts";
import { whyOutdated } from "./shared/validity.ts";
import { debtOn } from "../titles/shared/debt.ts";
import { bookPayment, keepTitle, makeTitles, titles } from "../titles/shared/titles.ts";

let shop: TestCompanies;
let ana: Context;
// The customer, the service and the WhatsApp integration get fixed ids, which the cases below use
// as literals. The service costs 100, and the contract and order cases derive their expected
// amounts from that.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  ana
    .records(PersonSchema)
    .create(
      { name: "Rita Prado", cpfCnpj: "52998224725", contacts: [{ email: "rita@x.example", phone: "31988887777" }] },
      "rita",
    );
  ana.records(ServicoSchema).create({ nome: "Limpeza", valorUnitario: 100 }, "limpeza");
  ana
    .records(IntegrationSchema)
    .create(
      { name: "zap", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED", isDefault: true },
      "zap",
    );
});
afterAll(() => shop.close());

/**
 * Calls a route as the shared user unless another context is given, as for a colleague or a
 * visitor without a login.
 */
const post = <T>(path: string, body: object = {}, who = ana) => shop.call<T>(who, "POST", path, body);
/**
 * Makes one receivable, due in five days and worth 100 unless told otherwise. The key serves both
 * as the origin's id and as the item's key, so each case brings keys of its own to get a debt of
 * its own.
 */
const title = (key: string, valor = 100) =>
  makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: key }, [
    {
      key,
      descricao: "Manutenção",
      valor,
      vencimento: startOf(addDays(today(), 5)),
      pessoaId: "rita",
      pessoaNome: "Rita Prado",
      pessoaCpfCnpj: "52998224725",
    },
  ])[0]!;

it("tells the bank of each boleto in one file, and books what the bank's file says once", async () => {
  const { carteira } = await post<{ carteira: { id: string } }>("/carteiras", {
    carteira: { nome: "Principal", banco: "341", agencia: "1234", conta: "56789", numero: "109" },
  });
  const [paid, elsewhere] = [title("a"), title("b")];
  // Called twice for the same debts. The second call has to give back the boletos of the first
  // instead of making new ones, which the comparison of ids shows.
  const issue = async () =>
    (
      await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", {
        carteiraId: carteira.id,
        contaIds: [paid.id, elsewhere.id],
      })
    ).boletoList;
  const first = await issue();
  expect((await issue()).map(({ id }) => id)).toEqual(first.map(({ id }) => id));
  // Their customers pay at this bank, whichever one the company has next.
  const change = (more: object) =>
    outcome(
      shop.call(ana, "PUT", `/carteiras/${carteira.id}`, { id: carteira.id, carteira: { ...carteira, ...more } }),
    );
  // With boletos issued, the wallet can't move to another bank, but its instructions may still
  // change.
  expect([await change({ banco: "756" }), await change({ instrucoes: "Não receber após 30 dias" })]).toEqual([
    expect.stringContaining("cadastre outra carteira"),
    "done",
  ]);
  // Two debts of 100 make a remittance of 2 boletos and 200. They count as told from then on, so
  // asking again finds nothing to send and is refused.
  const { remessa } = await post<{ remessa: RemessaJson }>("/boletos/remessas");
  expect([remessa.quantidade, remessa.valor, await outcome(post("/boletos/remessas"))]).toEqual([
    2,
    200,
    expect.stringContaining("Nenhum boleto"),
  ]);
  // The file is kept with the remittance, so fetching it later gives the same content as when it
  // was made.
  expect(
    (await shop.call<{ remessa: RemessaJson }>(ana, "GET", `/boletos/remessas/${remessa.id}`)).remessa.conteudo,
  ).toBe(remessa.conteudo);

  // Plays the bank: it turns a remittance into a return file, in which the numbers in pagos are
  // paid. With an empty list both boletos come back as registered.
  const bank = (pagos: string[]) =>
    post<{ conteudo: string }>("/public/banco/remessa", { conteudo: remessa.conteudo, pagos });
  const read = (conteudo: string) => post<LerRetornoResponseJson>("/boletos/retorno", { nome: "x.ret", conteudo });
  expect(await read((await bank([])).conteudo)).toMatchObject({ registrados: 2, problemas: [] });
  const { conteudo } = await bank([first[0]!.nossoNumero!]);
  // The second file pays one boleto and registers the other once more, which counts as repeated.
  // Reading the same file again finds both repeated, and the debt still has a single payment.
  expect(await read(conteudo)).toMatchObject({ pagos: 1, repetidos: 1, problemas: [] });
  expect(await read(conteudo)).toMatchObject({ pagos: 0, repetidos: 2 });
  expect([titles(ana).get(paid.id!).situacao, titles(ana).get(paid.id!).pagamentos?.length]).toEqual(["QUITADO", 1]);
  expect(ana.records(MovimentoCaixaSchema).first({ match: { sourceId: paid.id } })?.walletId).toBe(
    first[0]!.carteiraId,
  );
  // Valid base64, but the decoded text doesn't begin with 02RETORNO, which is what readReturn
  // demands of the first line.
  expect(await outcome(read(btoa("qualquer coisa")))).toContain("não é um retorno");
});

it("prints and sends the boletos that can be paid, with the wallet's own terms", async () => {
  const { carteira } = await post<{ carteira: { id: string } }>("/carteiras", {
    carteira: {
      nome: "Com multa",
      banco: "237",
      agencia: "1",
      conta: "2",
      numero: "9",
      multaPercentual: 2,
      jurosMesPercentual: 3,
      instrucoes: "Não receber em cheque.",
    },
  });
  const [mine, foreign] = [title("rita"), title("ninguem")].map(({ id }) => id!);
  // The second debt loses its link to a customer, so there is no record from which an e-mail
  // address could come. This is why one of the two boletos is sent and the other is reported.
  titles(ana).update(foreign!, { ...titles(ana).get(foreign!), pessoaId: "", pessoaNome: "Sem Cadastro" });
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", {
    carteiraId: carteira.id,
    contaIds: [mine, foreign],
  });
  const ids = boletoList.map(({ id }) => id!);
  const { response } = await post<{ response: { data: string } }>("/boletos/imprimir", { ids });
  expect(JSON.parse(response.data)).toMatchObject({
    boletos: [{ instrucoesCarteira: "Não receber em cheque." }, { instrucoes: expect.stringContaining("multa de 2%") }],
  });
  // The mailbox is shared with the other cases, so the count before is taken and the difference is
  // compared.
  const before = mailsTo(shop.store, "rita@x.example").length;
  expect(await post("/boletos/enviar", { ids })).toEqual({
    enviados: 1,
    problemas: ["Sem Cadastro está sem e-mail no cadastro."],
  });
  const mails = mailsTo(shop.store, "rita@x.example");
  expect([mails.length - before, mails[0]!.files?.length]).toEqual([1, 1]);
  // A colleague had the same list open; somebody else pays while his boleto is drawn.
  const { id: bia = "" } = shop.system.users.create({ ...ana.user, id: "", name: "Bia", username: "bia@x.example" });
  // The same boleto went to the same address a moment ago, so the colleague's request is refused
  // with the name of who sent it. The other boleto fails as before, for want of an address.
  expect(await post("/boletos/enviar", { ids }, shop.as(bia))).toMatchObject({
    enviados: 0,
    problemas: ["loja.admin acabou de enviar para rita@x.example.", expect.anything()],
  });
  // Both press the button at the same moment.
  const atOnce = { ids: [ids[0]], email: "rita@outra.example" };
  // Uses a new address, or the earlier sending would already block both. Promise.all keeps the
  // order of the users, so the expected result says that the first request wins and the second
  // sends nothing.
  const both = await Promise.all([ana, shop.as(bia)].map((who) => post("/boletos/enviar", atOnce, who)));
  expect(both).toMatchObject([{ enviados: 1 }, { enviados: 0 }]);
  // Deliberately not awaited yet: the payment on the next line is booked while the request is
  // still under way. The boleto must be seen as paid before the mail leaves, so nothing reaches
  // the address.
  const sending = post("/boletos/enviar", { ids: [ids[1]], email: "pagou@x.example" });
  bookPayment(ana, foreign!, { id: "agora", valor: 100, tipoPagamento: "PIX", situacao: "EFETIVADO" });
  expect([await sending, mailsTo(shop.store, "pagou@x.example")]).toMatchObject([{ enviados: 0 }, []]);
  // The bank shows the debt to whoever has the number, so one that was put right meanwhile counts.
  const people = ana.records(PersonSchema);
  // Changed after the boleto was issued and before the remittance is made, so the file shows which
  // of the two documents is taken.
  people.update("rita", { ...people.get("rita"), cpfCnpj: "11144477735" });
  const { remessa } = await post<{ remessa: RemessaJson }>("/boletos/remessas", { carteiraId: carteira.id });
  // Element 0 is the header, so element 1 is the first boleto. Slices count from 0 and the bank's
  // columns from 1: slice(65, 70) is columns 66 to 70, a 2 for a fine in percent and then 2 × 100
  // as 0200. The interest is 10000 cents × 3 / 100 / 30 = 10 cents a day.
  const line = Buffer.from(remessa.conteudo!, "base64").toString("latin1").split("\r\n")[1]!;
  // 2 % of fine, and 10 cents of interest a day.
  expect([line.slice(65, 70), line.slice(160, 173), line.slice(220, 234)]).toEqual([
    "20200",
    "0000000000010",
    "00011144477735",
  ]);
  // The wallet stays in the shared records, with a fine and interest of its own. It is made
  // inactive before the cases that issue boletos without naming a wallet.
  const wallets = ana.records(CarteiraSchema);
  wallets.update(carteira.id, { ...wallets.get(carteira.id), inativa: true });
});

// Follows a discount from the debt to the boleto, through the remittance, and back as a smaller
// payment that still settles the debt.
it("a boleto lets off what its debt does for early payment, and the bank takes the rest", async () => {
  const due = addDays(today(), 10);
  const [early, late] = ["antes", "depois"].map((key) => {
    const own = title(key);
    // The discount of 5 % ends five days before the due date. With the debt due in ten days, it
    // still runs for five days, so a payment made today gets it.
    const terms = { descontoDiaPercentual: 5, descontoDiasAteVencimento: 5, vencimento: startOf(due) };
    return keepTitle(ana, { ...own, ...terms }, own);
  });
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", {
    contaIds: [early!.id, late!.id],
  });
  // In cents: 5 % of 10000 is 500. The boleto asks for 100.00 and lets off 5.00.
  const value = toCents(early!.valor);
  const off = percentOf(value, 5);
  expect(boletoList[0]).toMatchObject({
    valor: fromCents(value),
    descontoValor: fromCents(off),
    descontoAte: startOf(addDays(due, -5)),
  });
  const { remessa } = await post<{ remessa: RemessaJson }>("/boletos/remessas", {});
  const answer = await post<{ conteudo: string }>("/public/banco/remessa", {
    conteudo: remessa.conteudo,
    pagos: [boletoList[0]!.nossoNumero],
  });
  expect(await post("/boletos/retorno", { conteudo: answer.conteudo })).toMatchObject({ pagos: 1, problemas: [] });
  const paid = titles(ana).get(early!.id!);
  // The bank took 9500 cents. The debt counts as settled although 100.00 was its value, because
  // the discount covers the rest.
  expect([paid.situacao, toCents(paid.pagamentos![0]!.valor)]).toEqual(["QUITADO", value - off]);
  // Another agreement needs another boleto.
  const other = titles(ana).get(late!.id!);
  // An empty text means that the boleto still fits its debt. It holds while both have 5 %, and
  // gives a reason about the discount once the debt has 10 %.
  expect(whyOutdated(boletoList[1]!, other)).toBe("");
  expect(whyOutdated(boletoList[1]!, { ...other, descontoDiaPercentual: 10 })).toContain("desconto");
  // One that asks for the amount of its due date, and names no discount, can still be paid.
  const { descontoValor: _1, descontoAte: _2, ...plain } = boletoList[1]!;
  expect(whyOutdated(plain, other)).toBe("");
  // Without a number of days the discount still holds on the due date, so what the debt costs then
  // is 100.00 − 5.00 = 95.00. A boleto for that amount fits although it names no discount.
  expect(
    whyOutdated({ ...plain, valor: fromCents(value - off) }, { ...other, descontoDiasAteVencimento: undefined }),
  ).toBe("");
});

it("a boleto that the bank refused bears the document that its payer has got since", async () => {
  const people = ana.records(PersonSchema);
  const pessoaId = people.create({ name: "Yuki Yamada" }).id!;
  const own = title("yuki");
  // The debt is stored without a document, and its customer gets one only afterwards. The boleto
  // must take it from the customer's record, as the debt's own field is still empty.
  const debt = keepTitle(ana, { ...own, pessoaId, pessoaNome: "Yuki Yamada", pessoaCpfCnpj: "" }, own);
  people.update(pessoaId, { ...people.get(pessoaId), cpfCnpj: "11144477735" });
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { contaIds: [debt.id] });
  expect(boletoList[0]!.pessoaCpfCnpj).toBe("11144477735");
});

it("asks for what is still owed, and takes no other company's file for its own", async () => {
  const part = title("part", 100);
  const issue = async () =>
    (await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { contaIds: [part.id] })).boletoList[0]!;
  const whole = await issue();
  // Made while the first boleto asks for 100. Its content is used further down to play a customer
  // who pays that boleto after it was replaced.
  const { remessa } = await post<{ remessa: RemessaJson }>("/boletos/remessas");
  // With 40 paid, a new boleto for 60 replaces the first one, which becomes BAIXADO. Giving back
  // the first one, as for an unchanged debt, would ask for 40 too much.
  bookPayment(ana, part.id!, { valor: 40 });
  const rest = await issue();
  expect([rest.id === whole.id, rest.valor, ana.records(BoletoSchema).get(whole.id!).situacao]).toEqual([
    false,
    60,
    "BAIXADO",
  ]);
  // Paid in part at the bank, the rest gets a boleto of its own as well.
  const file = async (pagos: string[], conteudo = remessa.conteudo) =>
    (await post<{ conteudo: string }>("/public/banco/remessa", { conteudo, pagos })).conteudo;
  // The id is sought in capitals, since line writes texts through plain, which raises them. With
  // zeros in its place the entry names an unknown boleto while its nossoNumero is still one of
  // ours, so the number alone must not be enough to book the payment.
  const foreign = Buffer.from(await file([whole.nossoNumero!]), "base64")
    .toString("latin1")
    .replaceAll(whole.id!.toUpperCase(), "0".repeat(24));
  const read = (conteudo: string) => post<LerRetornoResponseJson>("/boletos/retorno", { nome: "x.ret", conteudo });
  expect(await read(Buffer.from(foreign, "latin1").toString("base64"))).toMatchObject({
    pagos: 0,
    problemas: [expect.stringContaining("não existe aqui")],
  });
  // The one payment is the 40 from before; the foreign file has added nothing.
  expect([titles(ana).get(part.id!).situacao, titles(ana).get(part.id!).pagamentos?.length]).toEqual(["PENDENTE", 1]);
  // The customer paid the outdated boleto: the surplus is reported and kept.
  expect(await read(await file([whole.nossoNumero!]))).toMatchObject({
    pagos: 1,
    problemas: [expect.stringContaining("pagos a mais")],
  });
  expect([titles(ana).get(part.id!).situacao, titles(ana).get(part.id!).totalPago]).toEqual(["QUITADO", 100]);
});

it("tells the bank once which boletos nobody has to pay any more, and settles late ones with what it has asked for", async () => {
  const { carteira } = await post<{ carteira: { id: string } }>("/carteiras", {
    carteira: { nome: "Multa", banco: "341", agencia: "1", conta: "2", numero: "3", multaPercentual: 2 },
  });
  const [gone, late, double] = [title("gone"), title("late"), title("double")];
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", {
    carteiraId: carteira.id,
    contaIds: [gone.id, late.id, double.id],
  });
  const send = async () =>
    (await post<{ remessa: RemessaJson }>("/boletos/remessas", { carteiraId: carteira.id })).remessa;
  // Gives the bank's answer as bytes, so that the case can look at its columns and alter amounts
  // before the file is read.
  const bank = async ({ conteudo }: RemessaJson, pagos: unknown[] = []) =>
    Buffer.from((await post<{ conteudo: string }>("/public/banco/remessa", { conteudo, pagos })).conteudo, "base64");
  const read = (file: Buffer) =>
    post<LerRetornoResponseJson>("/boletos/retorno", { nome: "x.ret", conteudo: file.toString("base64") });
  // The first remittance registers three boletos and is kept, since the bank answers it a second
  // time below.
  const first = await send();
  await read(await bank(first));
  // An empty payment settles the full amount. As the boleto is registered at the bank but the debt
  // was paid without it, the bank has to be told to end it.
  bookPayment(ana, gone.id!, {});
  // The bank hears of it also when the wallet is used no more.
  const wallets = ana.records(CarteiraSchema);
  wallets.update(carteira.id, { ...wallets.get(carteira.id), inativa: true });
  const second = await send();
  // The second remittance holds just the ended boleto. It is told once, so a third attempt finds
  // nothing.
  expect([second.quantidade, await outcome(send())]).toEqual([1, expect.stringContaining("Nenhum boleto")]);
  // Columns 109 and 110 hold the occurrence. The bank answers the end of a boleto with 09, written
  // off.
  expect((await bank(second)).toString("latin1").split("\r\n")[1]!.slice(108, 110)).toBe("09");
  // Who has the old one in his hands can't pay it any more; the other one is paid after its day, with the fine of the wallet.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 12 * 86_400_000 });
  const file = (
    await bank(
      first,
      boletoList.map(({ nossoNumero }) => nossoNumero),
    )
  ).toString("latin1");
  // With a text as its pattern, replace changes just the first match, so the second call reaches
  // the next amount. One boleto is now paid with 102.00, its value and 2 % of fine, and the other
  // with 202.00, which is 100.00 more than the 102.00 owed.
  const paid = file.replace("0000000010000", "0000000010200").replace("0000000010000", "0000000020200");
  const answer = await read(Buffer.from(paid, "latin1"));
  // The real date comes back before the checks, so a failing one leaves no shifted clock to the
  // cases after it.
  vi.useRealTimers();
  // Whoever pays twice has paid no interest with it.
  expect(answer).toMatchObject({ pagos: 2, problemas: [expect.stringContaining("100,00 pagos a mais")] });
  // Both debts end at 102: the fine is taken as owed, and the surplus of the second is not booked
  // on it as interest.
  for (const { id = "" } of [late, double])
    expect(titles(ana).get(id)).toMatchObject({ situacao: "QUITADO", totalPago: 102 });
});

it("a debt has one boleto, either of a wallet or online, since a customer may pay all that he holds", async () => {
  const [first, second] = [title("wallet first"), title("online first")];
  // The convenio is what sets a method that can issue boletos online apart from one that merely
  // carries terms of payment.
  const integration = { convenioCobranca: "123456" };
  const methods = ana.records(PaymentMethodSchema);
  const method = methods.create({ nome: "Boleto", tipoPagamento: "BOLETO", integration });
  const terms = methods.create({ nome: "Boleto 14/28", tipoPagamento: "BOLETO" });
  // The debt comes from the first argument and the method from the second, which is the one with a
  // convenio unless another is given.
  const online = ({ id }: ContasJson, { id: formaPagamentoId } = method) =>
    post(`/contas/${id}/boleto`, { formaPagamentoId });
  // What only says when a sale is due would make one that no bank knows.
  await expect(online(first, terms)).rejects.toThrow("não tem convênio");
  const ofWallet = ({ id }: ContasJson) => post("/boletos/gerar", { contaIds: [id] });
  // Tried in both orders: a boleto of the wallet keeps an online one away, and an online one keeps
  // the wallet's away. The first is refused as an error, the second is listed under problemas of a
  // request that goes through.
  expect(await ofWallet(first)).toMatchObject({ boletoList: [{ contaId: first.id }] });
  await expect(online(first)).rejects.toThrow("Não há outro boleto");
  await online(second);
  expect(await ofWallet(second)).toMatchObject({ problemas: [expect.stringContaining("Não há outro boleto")] });
  bookPayment(ana, second.id!, { situacao: "EFETIVADO", tipoPagamento: "PIX" });
});

it("a boleto's fine and interest are owed whichever way it is paid, unless the debt has terms of its own", async () => {
  const { carteira } = await post<{ carteira: { id: string } }>("/carteiras", {
    carteira: {
      nome: "Juros",
      banco: "341",
      agencia: "1",
      conta: "2",
      numero: "3",
      multaPercentual: 2,
      jurosMesPercentual: 1,
    },
  });
  const [plain, own] = [title("terms"), title("own-terms")];
  // A fine of its own on the debt sets the wallet's terms aside altogether, interest included, as
  // the amounts below show.
  keepTitle(ana, { ...own, multaPercentual: 5 }, own);
  await post("/boletos/gerar", { carteiraId: carteira.id, contaIds: [plain.id, own.id] });
  // Debts are due in five days, so day 35 is 30 days late. The plain one owes 100 + 2 % fine + 1 %
  // interest for a month = 103.00. The other owes 100 + its own 5 % = 105.00, without interest
  // from the wallet.
  const due = (id = "") => debtOn(titles(ana).get(id), addDays(today(), 35)).total;
  expect([due(plain.id), due(own.id)]).toEqual([103_00, 105_00]);
  // Removed, so that cases which name no wallet can't take over its fine and interest.
  ana.records(CarteiraSchema).remove(carteira.id);
});

it("has no boleto for the day or the customer that a debt had before", async () => {
  ana.records(PersonSchema).create({ name: "Bia", contacts: [{ email: "bia@x.example" }] }, "bia");
  const [later, others] = [title("later"), title("others")];
  const issue = async ({ id }: { id?: string }) =>
    (await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { contaIds: [id] })).boletoList[0]!;
  const [first, second] = [await issue(later), await issue(others)];
  // The update mask lists exactly the fields that were passed, so the others stay as they are. The
  // result is the notice about the boleto, undefined when the change doesn't touch what it says.
  const change = async ({ id }: { id?: string }, contas: object) => {
    const request = { contas, updateMask: { paths: Object.keys(contas) } };
    return (await shop.call<{ contas: ContasJson }>(ana, "PUT", `/contas/${id}`, request)).contas.avisoBoleto;
  };
  const vencimento = startOf(addDays(today(), 30));
  // A new description leaves the boleto as good as before. A new due date or another customer
  // makes it one that nobody should pay.
  expect(await change(later, { descricao: "Adiada" })).toBeUndefined();
  expect(await change(later, { vencimento })).toContain("emita outro boleto");
  await change(others, { pessoaId: "bia", pessoaNome: "Bia" });
  // Both boletos are outdated by now, one by its day and one by its customer, so nothing is left
  // to send and the whole request fails.
  expect(await outcome(post("/boletos/enviar", { ids: [first.id, second.id] }))).toContain("ninguém mais deve pagar");
  // Issuing again gives boletos with the new day and the new customer, instead of the earlier ones
  // that issuing gives back for an unchanged debt.
  const [again, hers] = [await issue(later), await issue(others)];
  expect([again.vencimento, hers.pessoaNome]).toEqual([vencimento, "Bia"]);
  // Whoever cancels one himself needs no other.
  await post(`/boletos/${again.id}/cancelar`, { motivo: "Paga em dinheiro" });
  expect(await change(later, { vencimento: startOf(addDays(today(), 40)) })).toBeUndefined();
});

it("keeps the wallet that is the usual one by now, when the one before comes out of the bin", () => {
  const wallets = ana.records(CarteiraSchema);
  // Each wallet is created as the usual one. The first is hidden before the second is made, so it
  // goes to the bin with its mark and would bring it back.
  const add = (nome: string) =>
    wallets.create({ nome, banco: "341", agencia: "1", conta: "2", numero: "3", padrao: true }).id!;
  const before = add("Antiga");
  wallets.hide(before);
  const now = add("Nova");
  wallets.restore(before);
  // Two usual wallets would leave it open which one serves a request that names none. The restored
  // wallet therefore gives up its mark and the newer one keeps it.
  expect([before, now].map((id) => Boolean(wallets.get(id).padrao))).toEqual([false, true]);
  for (const id of [before, now]) wallets.remove(id);
});

it("money of an old boleto pays what its debt has become, and what nobody owed is the customer's credit", async () => {
  const [moved, paid] = [title("moved", 90), title("twice", 30)];
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", {
    contaIds: [moved.id, paid.id],
  });
  const { remessa } = await post<{ remessa: RemessaJson }>("/boletos/remessas");
  // The debt of 90 becomes three instalments after its boleto went to the bank. The boleto's money
  // has to find its way to these three.
  await post("/contas/mescla", { ids: [moved.id], parcelas: 3, vencimento: startOf(addDays(today(), 30)) });
  // This debt is settled before the bank's file arrives, so the 30 of its boleto are owed by
  // nobody.
  bookPayment(ana, paid.id!, {});
  const pagos = boletoList.map(({ nossoNumero }) => nossoNumero);
  const { conteudo } = await post<{ conteudo: string }>("/public/banco/remessa", { conteudo: remessa.conteudo, pagos });
  expect(await post<LerRetornoResponseJson>("/boletos/retorno", { nome: "x.ret", conteudo })).toMatchObject({
    pagos: 2,
    problemas: [expect.stringContaining("30,00 pagos a mais. O valor está na carta de crédito")],
  });
  // The 90 are spread over three instalments of 30, and each one is settled.
  expect(titles(ana).count({ match: { origem: "RENEGOCIACAO", situacao: "QUITADO" } })).toBe(3);
  // The credit keeps the boleto's id as its origin, and its balance is the full 30 that had no
  // debt to go to.
  expect(ana.records(CartaCreditoSchema).first({ match: { origemId: boletoList[1]!.id } })).toMatchObject({
    saldo: 30,
  });
});

it("takes the payment that was typed before the bank's file came for the same one, once", async () => {
  const [typed, cash] = [title("typed-first"), title("in-cash")];
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { contaIds: [typed.id, cash.id] });
  // The two debts differ in how the typed payment was made. One says BOLETO, so it may be the very
  // money that the bank reports later; the other says cash, which a boleto's payment can't be.
  bookPayment(ana, typed.id!, { tipoPagamento: "BOLETO" });
  bookPayment(ana, cash.id!, { tipoPagamento: "DINHEIRO" });
  // Builds a file in which both boletos are paid on the day so many days from today. The amount
  // 100_00 is in cents, that is 100.00.
  const read = (days: number) => {
    const [day, reason] = [addDays(today(), days), ""];
    const lines = boletoList.map(({ id, nossoNumero }) => ({
      ...{ boletoId: id!, nossoNumero: nossoNumero!, occurrence: "06", day, paid: 100_00, reason },
    }));
    const conteudo = written(returned(boletoList[0]!.banco!, lines, today()));
    return post<LerRetornoResponseJson>("/boletos/retorno", { nome: "x.ret", conteudo });
  };
  // Paid yesterday according to the bank: the payment typed as BOLETO is recognised as the same
  // one and raises no problem. The one in cash is a second payment, so its boleto is reported.
  expect((await read(-1)).problemas).toEqual([expect.stringContaining(`nº ${boletoList[1]!.numero}`)]);
  // The same amounts on another day are new payments. The typed one was matched already and can't
  // answer for a second, so both are reported now.
  expect((await read(0)).problemas).toHaveLength(2);
});

it("a payment that was typed later than the boleto was paid, or in full in spite of its discount, gives way to the bank's word", async () => {
  const [late, early] = [title("typed-late"), title("typed-full")];
  // The discount ends three days before the due date, which is two days from today. The bank's
  // payment of today is therefore complete with 95.
  keepTitle(ana, { ...early, descontoDiaPercentual: 5, descontoDiasAteVencimento: 3 }, early);
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { contaIds: [late.id, early.id] });
  const day = today();
  // Moves the clock five days ahead, so that the payments are typed after the day on which the
  // bank says they were made. That day was noted above, before the move.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 5 * 86_400_000 });
  for (const { id = "" } of [late, early]) bookPayment(ana, id, { tipoPagamento: "BOLETO", valor: 100 });
  // The first boleto brings 100.00 and the second 95.00, its discount taken off. The typed payment
  // of the second says 100, so amount and day both differ from the bank's.
  const lines = boletoList.map(({ id, nossoNumero }, index) => ({
    ...{ boletoId: id!, nossoNumero: nossoNumero!, occurrence: "06", day, paid: index ? 95_00 : 100_00, reason: "" },
  }));
  const conteudo = written(returned(boletoList[0]!.banco!, lines, today()));
  const { problemas } = await post<LerRetornoResponseJson>("/boletos/retorno", { nome: "x.ret", conteudo });
  vi.useRealTimers();
  // Its statement has the money on the same day.
  const conditions = [{ fieldName: "createdAt", fieldType: "DATE", value: day } as const];
  // Sums the cash movements of each debt on the bank's day alone. A payment left on the day it was
  // typed would give less, and one booked twice would give more.
  const booked = [late, early].map(({ id: sourceId }) =>
    ana.records(MovimentoCaixaSchema).sum("valor", { match: { sourceId }, conditions }),
  );
  expect([problemas, booked, titles(ana).get(early.id!).situacao]).toEqual([[], [100, 95], "QUITADO"]);
});

it("books all that the bank says was paid: at a notary's office, in part, twice, and each payment once", async () => {
  const [late, part, twice] = [title("protested"), title("less"), title("double-pay")];
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", {
    contaIds: [late.id, part.id, twice.id],
  });
  // Makes an entry for the boleto at this index with an occurrence, an amount in cents and a day,
  // which is today unless given.
  const paid = (index: number, occurrence: string, cents: number, day = today()) => ({
    ...{ boletoId: boletoList[index]!.id!, nossoNumero: boletoList[index]!.nossoNumero!, reason: "" },
    ...{ occurrence, day, paid: cents },
  });
  const read = (...lines: ReturnType<typeof paid>[]) =>
    post<LerRetornoResponseJson>("/boletos/retorno", {
      ...{ nome: "x.ret", conteudo: written(returned(boletoList[0]!.banco!, lines, today())) },
    });
  // Code 09 without money: the bank has written the boleto off, and the debt says so from then on.
  // The payment with code 08 that follows must be booked all the same.
  await read(paid(0, "09", 0));
  const { contas } = await shop.call<{ contas: ContasJson }>(ana, "GET", `/contas/${late.id}`);
  expect(contas.avisoBoleto).toContain("O banco não recebe mais o boleto");
  // Codes 08, 07 and 06 all count as payments here. The last two entries are identical, yet they
  // are two payments within one file, not a repetition.
  const first = [paid(0, "08", 100_00), paid(1, "07", 70_00), paid(2, "06", 100_00), paid(2, "06", 100_00)];
  // 70 of 100 leaves 30.00, for which another boleto is needed. The boleto paid twice brings
  // 200.00 for a debt of 100.00, so 100.00 is too much.
  expect(await read(...first)).toMatchObject({
    pagos: 4,
    problemas: [expect.stringContaining("30,00. Gere outro boleto"), expect.stringContaining("100,00 pagos a mais")],
  });
  // Reading the same four entries again books nothing, the identical pair included. So a repeated
  // file has to be told from a double payment within one file.
  expect(await read(...first)).toMatchObject({ pagos: 0, repetidos: 4, problemas: [] });
  // The remaining 30.00 comes for the same boleto on a later day and is taken as a new payment,
  // which brings the debt to 70 + 30 = 100.
  expect(await read(paid(1, "06", 30_00, addDays(today(), 1)))).toMatchObject({ pagos: 1, problemas: [] });
  expect([late, part, twice].map(({ id }) => titles(ana).get(id!).totalPago)).toEqual([100, 100, 100]);
  // The boleto records the 200 that it brought in, while the debt above stops at the 100 that was
  // owed.
  expect(ana.records(BoletoSchema).get(boletoList[2]!.id!).valorPago).toBe(200);
});

it("boletos begin after those of the system that the company has left, since the bank takes each number once", async () => {
  const wallets = ana.records(CarteiraSchema);
  const { id: carteiraId = "" } = wallets.create({
    nome: "Herdada",
    banco: "341",
    agencia: "1",
    conta: "2",
    numero: "3",
  });
  const make = async (key: string) =>
    (await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { carteiraId, contaIds: [title(key).id] })).boletoList;
  // The wallet begins at 5001. The two boletos are issued in separate requests, so the second one
  // shows that the count moves on to 5002 instead of starting at the set number again.
  wallets.update(carteiraId, { ...wallets.get(carteiraId), proximoNumero: 5001 });
  const issued = [...(await make("after-old-1")), ...(await make("after-old-2"))];
  expect(issued.map(({ nossoNumero }) => Number(nossoNumero))).toEqual([5001, 5002]);
  wallets.update(carteiraId, { ...wallets.get(carteiraId), inativa: true });
});

it("a boleto of the system that the company has left pays the debt that was brought along", async () => {
  const due = addDays(today(), -9);
  // Two debts with the same amount and due date, told apart by their document alone. importadaEm
  // marks them as brought along from elsewhere.
  const brought = ["1470", "1471"].map((numDocumento) => {
    const made = title(`from-file-${numDocumento}`, 612.4);
    return keepTitle(ana, { ...made, numDocumento, importadaEm: startOf(due), vencimento: startOf(due) }, made);
  });
  // Issued here for an unrelated debt. Its nossoNumero is used below for an entry of the former
  // system, so a match by that number alone would pay the wrong debt.
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", {
    contaIds: [title("same-number").id],
  });
  // Carries no boleto id, as that system gave none. Document, due date and original value are what
  // can identify the debt; the 626.10 paid is more than the 612.40 asked for, since the payment
  // came late.
  const entry = (document: string, nossoNumero: string) => ({
    ...{ boletoId: "", nossoNumero, occurrence: "06", day: addDays(today(), -1), paid: 626_10, reason: "" },
    ...{ document, due, value: 612_40 },
  });
  // The first document is written 1.470/1 and has to be found as 1470. The second, 2.099, belongs
  // to no debt here, so its entry is reported and not booked.
  const lines = [entry("1.470/1", boletoList[0]!.nossoNumero!), entry("2.099", "88002")];
  const read = () =>
    post<LerRetornoResponseJson>("/boletos/retorno", {
      ...{ nome: "x.ret", conteudo: written(returned("341", lines, today())) },
    });
  // Another debt has the second one's amount and day, but not its document.
  expect(await read()).toMatchObject({ pagos: 1, problemas: [expect.stringMatching(/626,10 .*documento 2.099/)] });
  // The entry that was booked counts as repeated on the second reading, though it has no boleto id
  // by which to know it.
  expect(await read()).toMatchObject({ pagos: 0, repetidos: 1 });
  expect(brought.map(({ id }) => titles(ana).get(id!).situacao)).toEqual(["QUITADO", "PENDENTE"]);
  // Who pays the same boleto again, which names no document, has not paid another debt.
  const again = [{ ...entry("", boletoList[0]!.nossoNumero!), day: today() }];
  const file = { nome: "x.ret", conteudo: written(returned("341", again, today())) };
  expect(await post("/boletos/retorno", file)).toMatchObject({ pagos: 0, problemas: [expect.any(String)] });
  // Money that the statement has brought for one debt is not that of its neighbour.
  const line = { id: "linhadaoutra", data: startOf(today()), valor: 626.1, descricao: "COBRANCA" };
  ana.records(ExtratoLancamentoSchema).create(line);
  const [first] = brought;
  const paid = titles(ana).get(first!.id!);
  // Gives the first debt's payment an id made from that of the statement's line, which ties the
  // two together. The entry for the second debt has the same amount and must still be booked.
  const pagamentos = paid.pagamentos!.map((payment) => ({ ...payment, id: `extrato-${line.id}` }));
  titles(ana).update(paid.id!, { ...paid, pagamentos });
  const other = [entry("1471", "88003")];
  const next = { nome: "y.ret", conteudo: written(returned("341", other, today())) };
  expect(await post("/boletos/retorno", next)).toMatchObject({ pagos: 1 });
  expect(titles(ana).get(brought[1]!.id!).situacao).toBe("QUITADO");
});

it("who pays the boleto that he had before his order grew owes the rest", async () => {
  // A single instalment after 28 days, so a payment by this method leaves one open debt in the
  // receivables.
  const terms = {
    lancarContasReceber: true,
    disponivelVenda: true,
    parcelas: [{ id: "1", numeroParcela: 1, dias: 28 }],
  };
  ana.records(PaymentMethodSchema).create({ nome: "Boleto 28", tipoPagamento: "BOLETO", ...terms }, "boleto28");
  const make = { pessoa: { id: "rita" }, servicos: [{ servicoId: "limpeza", quantidade: 1 }] };
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", { pedido: { tipo: "os", ...make } });
  const path = `/pedidos/${pedido.id}`;
  const pay = (id: string, valorPago: number) =>
    post(`${path}/payments`, { payments: [{ id, formaPagamentoId: "boleto28", valorPago }] });
  // The customer's open boleto debts under any origin. The checks below count on there being just
  // one, so this case relies on the earlier ones having left none behind.
  const owed = () => titles(ana).list({ match: { pessoaId: "rita", tipoPagamento: "BOLETO", situacao: "PENDENTE" } });
  await pay("before", 100);
  const [{ id: contaId }] = owed() as [{ id: string }];
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { contaIds: [contaId] });
  // Paying for 100, cancelling that, adding a second service and paying again for 200 replaces the
  // debt, while the customer still holds the boleto of 100.
  await post(`${path}/payments/before/cancel`, { reason: "Pediu mais" });
  await post(`${path}/servicos`, { service: { servicoId: "limpeza", quantidade: 1 } });
  await pay("after", 200);
  const [{ id: boletoId = "", nossoNumero = "", banco = "" }] = boletoList as [BoletoJson];
  const line = { boletoId, nossoNumero, occurrence: "06", day: today(), paid: 100_00, reason: "" };
  await post("/boletos/retorno", { nome: "x.ret", conteudo: written(returned(banco, [line], today())) });
  // The old boleto's 100.00 goes to the new debt of 200, which leaves 100 owed.
  expect(owed().map(({ valor, divida }) => [valor, divida])).toEqual([[200, 100]]);

  // The company has given the rest up. What comes after all is no credit for more goods.
  const [rest] = owed();
  const { boletoList: second } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { contaIds: [rest!.id] });
  const pagamento = { situacao: "CANCELADO", motivoCancelamento: "O banco estornou" };
  // The payment already booked has to be cancelled first, and then the debt itself can be given
  // up. The boleto issued for the rest is still in the customer's hands.
  await post("/contas/update-pagamento", { id: rest!.id, pagamentoId: rest!.pagamentos![0]!.id, pagamento });
  await post("/contas/cancelar", { id: rest!.id, motivo: "Não vai pagar, segundo o cartório" });
  const late = { ...line, boletoId: second[0]!.id!, nossoNumero: second[0]!.nossoNumero! };
  expect(
    await post("/boletos/retorno", { nome: "x.ret", conteudo: written(returned(banco, [late], today())) }),
  ).toMatchObject({ pagos: 1, problemas: [] });
  // With the debt cancelled, the late 100 gets a title of its own that is settled at once and has
  // the boleto as its origin.
  expect(titles(ana).first({ match: { origem: "BOLETO", origemId: late.boletoId } })).toMatchObject({
    ...{ situacao: "QUITADO", totalPago: 100 },
  });
});

it("keeps a charge for each document, goes on with a failed one, and leaves in peace who says that he has paid", async () => {
  const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", {
    pedido: {
      tipo: "TIPO_CONTRACT",
      pessoa: { id: "rita", nome: "Rita Prado" },
      servicos: [{ servicoId: "limpeza", quantidade: 1 }],
      contract: {},
    },
  });
  const charge = (channel: string) =>
    post("/pedidos/send-payment-link", {
      ids: [pedido.id],
      channel,
      email: "rita@x.example",
      whatsappIntegrationId: "zap",
    });
  // The visible list of charges shows whether a second attempt has added one or gone on with the
  // first.
  const list = async () => (await post<{ billingList: BillingJson[] }>("/billings/list")).billingList;
  await charge("email");
  // The charge is for the one service of 100, and the link in the mail leads to the page on which
  // the customer can say that he has paid.
  const [sent] = (await list()) as [BillingJson];
  expect([sent.originId, sent.value, mailsTo(shop.store, "rita@x.example")[0]!.action?.path]).toEqual([
    pedido.id,
    100,
    `/ja-paguei/loja/${sent.id}`,
  ]);
  ana.records(BillingSchema).update(sent.id!, { ...sent, status: "BILLING_STATUS_FAILED" });
  // Reads the same charges through the order, which must show the state that the charge itself has
  // now.
  const own = async () =>
    (await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${pedido.id}`)).pedido.billing?.history?.map(
      ({ id, status }) => [id, status],
    );
  expect(await own()).toEqual([[sent.id, "BILLING_STATUS_FAILED"]]);
  await charge("email");
  // Charging again after a failure keeps the id, so the link in the first message stays good, and
  // there is still one charge.
  expect((await list()).map(({ id, status }) => [id, status === "BILLING_STATUS_FAILED"])).toEqual([[sent.id, false]]);

  // A context without a user, as for someone who opens the public page. Context is imported as a
  // type alone, so the class is taken from an existing instance.
  const visitor = new (shop.system.constructor as typeof Context)(shop.store);
  const claim = () => post<ClaimPaymentResponseJson>(`/public/billings/loja/${sent.id}/claim`, {}, visitor);
  const first = await claim();
  // Claiming twice keeps the time of the first claim.
  expect([first.status, (await claim()).paymentClaim?.claimedAt]).toEqual([
    "BILLING_STATUS_PAYMENT_CLAIMED",
    first.paymentClaim!.claimedAt,
  ]);
  expect([isClaimed(ana, pedido.id!), await own()]).toEqual([true, [[sent.id, "BILLING_STATUS_PAYMENT_CLAIMED"]]]);
  expect(await outcome(post("/public/billings/outra/x/claim", {}, visitor))).toContain("não existe mais");
  // A user found no payment, and charged him again.
  await charge("email");
  expect(isClaimed(ana, pedido.id!)).toBe(false);
  const page = () => shop.call(visitor, "GET", `/public/billings/loja/${sent.id}`);
  // It was put on a boleto, which nobody has paid yet.
  const method = { nome: "Boleto", tipoPagamento: "BOLETO", lancarContasReceber: true };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(method);
  // The order is paid by a method that opens a receivable, so the money is promised but not there.
  // The page must not call it paid.
  await post(`/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId, valorPago: 100 }] });
  expect(await page()).toMatchObject({ paid: false, cancelled: false });
  // The order has another customer now, so he owes nothing.
  const order = ana.records(PedidoSchema).get(pedido.id!);
  ana.records(PedidoSchema).update(order.id!, { ...order, pessoa: { id: "outra", nome: "Outra" } });
  expect(await page()).toMatchObject({ paid: false, cancelled: true });
  // A cancelled order was not paid.
  ana.records(PedidoSchema).update(order.id!, { ...order, situacao: "CANCELADO" });
  expect(await page()).toMatchObject({ paid: false, cancelled: true });
  expect(await post("/billings/dashboard")).toMatchObject({ pagos: 0, valorPago: 0 });
});

it("a charge that waits for its turn stays back once its customer owes less, or his contract rests", async () => {
  // A fixed Monday. The messages of one recipient leave one after another, so the later steps move
  // the clock by hand instead of waiting.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2027-06-07T13:00:00Z") });
  const { runPlan } = await import("../orders/billing.rules.ts");
  const { followUp } = await import("../messages/shared/sending.ts");
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }, "part");
  const made: PedidoJson[] = [];
  // The contract is due on this very day, and the plan below sends on day 0, so the four contracts
  // are charged at once.
  const contract = { startDate: startOf(addDays(today(), -5)), dueDate: startOf(today()) };
  while (made.length < 4) {
    const pedido = {
      ...{ tipo: "TIPO_CONTRACT", pessoa: { id: "rita", nome: "Rita Prado" }, contract },
      servicos: [{ servicoId: "limpeza", quantidade: 1 }],
    };
    made.push((await post<{ pedido: PedidoJson }>("/pedidos", { pedido })).pedido);
  }
  const { billingPlan } = await post<{ billingPlan: object }>("/billing-plans", {
    billingPlan: { name: "Zap", pessoaId: "rita", canais: ["CANAL_WHATSAPP"], diasDeEnvio: [0] },
  });
  // Four charges are made, though their messages need not have left yet. What changes next happens
  // while some still wait.
  expect((await runPlan(ana, billingPlan)).sent).toBe(4);
  // Each of the first three contracts gets its own reason: 30 of 100 paid for the second, a
  // suspension for the third, and a newer charge by hand for the first. The fourth is left alone
  // for comparison.
  await post(`/pedidos/${made[1]!.id}/payments`, { payments: [{ formaPagamentoId: "part", valorPago: 30 }] });
  await post(`/pedidos/${made[2]!.id}/contract-status`, { status: "CONTRACT_STATUS_SUSPENDED", reason: "Férias" });
  // A user has not seen that it is on its way.
  vi.setSystemTime(new Date("2027-06-07T13:00:01Z"));
  await post("/pedidos/send-payment-link", { ids: [made[0]!.id], channel: "whatsapp", whatsappIntegrationId: "zap" });
  // Four hours later the queue is worked through, and each waiting message is checked against what
  // its order owes by now.
  vi.setSystemTime(new Date("2027-06-07T17:00:00Z"));
  followUp(ana);
  const { billingList } = await post<{ billingList: BillingJson[] }>("/billings/list");
  /** Why it stayed back. Some of the played recipients block what has left. */
  const heldBack = ({ status, history }: BillingJson) => {
    const end = status === "BILLING_STATUS_FAILED" ? history!.at(-1)!.description : "";
    return end === "Bloqueada pelo destinatário." ? "" : end;
  };
  const why = ({ id }: PedidoJson) => billingList.filter(({ originId }) => originId === id).map(heldBack);
  // Worked out before the charges by hand below change anything, and compared at the end of the
  // case.
  const first = made.map(why);
  // What stayed back is charged again by hand, and leaves whatever has held it back.
  const again = { ids: [1, 2, 0].map((index) => made[index]!.id), channel: "whatsapp", whatsappIntegrationId: "zap" };
  await post("/pedidos/send-payment-link", again);
  vi.setSystemTime(new Date("2027-06-07T19:00:00Z"));
  followUp(ana);
  const { billingList: now } = await post<{ billingList: BillingJson[] }>("/billings/list");
  expect(now.filter((one) => again.ids.includes(one.originId) && heldBack(one))).toEqual([]);
  vi.useRealTimers();
  // One list for each contract, with an entry for each of its charges. The first contract has two:
  // the newer one went out, and the plan's was held back because of it.
  expect(first).toEqual([
    ["", expect.stringContaining("mais nova")],
    [expect.stringContaining("deve menos")],
    [expect.stringContaining("foi suspenso")],
    [""],
  ]);
});

it("a plan that somebody switches off charges nobody whose message still waits", async () => {
  // Another fixed Monday, and a customer with a phone number of his own, so that messages of the
  // case before don't stand in his queue.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2027-06-21T13:00:00Z") });
  const { runPlan } = await import("../orders/billing.rules.ts");
  const { followUp } = await import("../messages/shared/sending.ts");
  const { id } = ana.records(PersonSchema).create({ name: "Lia Reis", contacts: [{ phone: "31988886666" }] });
  const contract = { startDate: startOf(addDays(today(), -5)), dueDate: startOf(today()) };
  const pedido = { tipo: "TIPO_CONTRACT", pessoa: { id }, contract, servicos: [{ servicoId: "limpeza" }] };
  for (let count = 0; count < 3; count++) await post("/pedidos", { pedido });
  const { billingPlan } = await post<{ billingPlan: BillingPlanJson }>("/billing-plans", {
    billingPlan: { name: "Errado", pessoaId: id, canais: ["CANAL_WHATSAPP"], diasDeEnvio: [0] },
  });
  // Three charges for one recipient: the first goes to the provider at once and the other two wait
  // for their turn.
  await runPlan(ana, billingPlan);
  const plans = ana.records(BillingPlanSchema);
  // Switched off in the records while two messages wait. The plan is not run again, so it is the
  // queue that must notice.
  plans.update(billingPlan.id!, { ...plans.get(billingPlan.id!), situacao: "SITUACAO_INATIVO" });
  vi.setSystemTime(new Date("2027-06-21T17:00:00Z"));
  followUp(ana);
  // Follows each charge of the plan to its message and takes the source of the first tracking
  // event. One ended at the provider and two in the queue; they are sorted because the order of
  // the list doesn't matter.
  const ends = ana
    .records(BillingSchema)
    .list({ match: { billingPlanId: billingPlan.id! } })
    .map(({ messageId }) => ana.records(MessageSchema).get(messageId!).trackingEvents?.[0]?.source);
  vi.useRealTimers();
  expect(ends.toSorted()).toEqual(["provider", "queue", "queue"]);
});

it("asks on the customer's page for what is still owed", async () => {
  const { id = "" } = title("parte");
  await post("/contas/send-payment-link", { ids: [id], channel: "email" });
  const sent = ana.records(BillingSchema).first({ match: { originId: id } })!;
  // The charge was sent for 100. The page subtracts what was paid since, 100 − 36 = 64, instead of
  // repeating the amount of the message.
  bookPayment(ana, id, { valor: 36 });
  const visitor = new (shop.system.constructor as typeof Context)(shop.store);
  expect(await shop.call(visitor, "GET", `/public/billings/loja/${sent.id}`)).toMatchObject({ value: 64 });
});

it("leaves out who has paid meanwhile, and charges the others", async () => {
  // Contracts of customers with a name and no record of their own. The address therefore comes
  // with the request, in pessoa.email.
  const make = async (nome: string) =>
    (
      await post<{ pedido: PedidoJson }>("/pedidos", {
        pedido: {
          tipo: "TIPO_CONTRACT",
          pessoa: { nome },
          servicos: [{ servicoId: "limpeza", quantidade: 1 }],
          contract: {},
        },
      })
    ).pedido;
  const [paid, open] = [await make("Ivo Paz"), await make("Lia Reis")];
  ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }, "pix");
  await post(`/pedidos/${paid.id}/payments`, { payments: [{ formaPagamentoId: "pix", valorPago: 100 }] });
  const charge = (...pedidos: PedidoJson[]) =>
    post<{ pedidos: PedidoJson[]; falhas: string[] }>("/pedidos/send-payment-link", {
      pedidos: pedidos.map(({ id }) => ({ id, pessoa: { email: "caixa@x.example" } })),
      channel: "email",
    });
  // A request for several orders goes through when at least one can be charged. The paid one is
  // named under falhas, and one mail leaves for the other.
  const { pedidos, falhas } = await charge(paid, open);
  expect([pedidos.map(({ id }) => id), falhas, mailsTo(shop.store, "caixa@x.example")]).toEqual([
    [open.id],
    [expect.stringMatching(/\(Ivo Paz\) não tem valor a receber/)],
    [expect.anything()],
  ]);
  // With the paid order alone nothing is left to send, so the request as a whole fails with the
  // same reason.
  expect(await outcome(charge(paid))).toContain("não tem valor a receber");
});

it("whoever changes what a boleto asks for hears that the customer needs another one, once", async () => {
  const { carteira } = await post<{ carteira: { id: string } }>("/carteiras", {
    carteira: { nome: "Boletos", banco: "341", agencia: "1", conta: "2", numero: "109" },
  });
  const [billed, plain] = [title("billed"), title("plain")].map(({ id }) => id!);
  await post("/boletos/gerar", { carteiraId: carteira.id, contaIds: [billed] });
  // Changes both debts together in each call, though just one of them has a boleto, and gives back
  // the notices.
  const change = async (alteracao: object) =>
    (
      await post<{ avisos?: string[] }>("/contas/alteracao-conjunta", {
        tipo: "rec",
        listContasRequest: { ids: [billed, plain] },
        alteracao,
      })
    ).avisos;
  // The account in the books isn't printed on a boleto, so no notice comes. The first new amount
  // makes the one boleto outdated; at the second it is outdated already, and no further notice
  // comes.
  expect(await change({ planoContaId: "p1" })).toEqual([]);
  expect(await change({ valor: 90 })).toEqual([expect.stringContaining("1 boleto não vale mais")]);
  expect(await change({ valor: 80 })).toEqual([]);
});

it("asks whether a single boleto is for what its payer owes already, so that he doesn't go on owing it", async () => {
  const { id: pessoaId = "" } = ana.records(PersonSchema).create({ name: "Otto Reis", cpfCnpj: "11144477735" });
  const vencimento = startOf(addDays(today(), 5));
  const owe = (key: string, valor: number) =>
    makeTitles(ana, { tipo: "rec", origem: "NFE", origemId: key }, [
      { key, descricao: "Manutenção", valor, vencimento, pessoaId, pessoaNome: "Otto Reis" },
    ])[0]!;
  const [first] = [owe("otto-1", 200), owe("otto-2", 130)];
  // mesmaDivida is the user's answer to the question whether the boleto is for an existing debt.
  // Left out, it means that he hasn't been asked yet.
  const issue = async (valor: number, mesmaDivida?: boolean, payer = pessoaId) =>
    (
      await post<{ boleto: BoletoJson }>("/boletos/avulso", {
        ...{ pessoaId: payer, valor, mesmaDivida, vencimento },
        carteiraId: ana.records(CarteiraSchema).list()[0]!.id,
      })
    ).boleto;
  // 200 is exactly what one debt asks for, so the route refuses until it gets an answer. True ties
  // the boleto to that debt, false makes a separate one, and 90, which fits nothing, needs no
  // question.
  expect(await outcome(issue(200))).toContain("O boleto é desta conta?");
  expect(await issue(200, true)).toMatchObject({ contaId: first!.id, valor: 200 });
  expect(await issue(200, false)).toMatchObject({ origem: "AVULSO" });
  expect(await issue(90)).toMatchObject({ origem: "AVULSO" });
  // Sums are compared as well: 200 + 130 = 330. On yes, the two debts are merged into one of 330,
  // so that a single boleto can settle them.
  expect(await outcome(issue(330))).toContain("em 2 contas");
  const { contaId = "" } = await issue(330, true);
  expect(titles(ana).get(contaId)).toMatchObject({ origem: "MESCLAGEM", valor: 330 });
  // A contract that owes 75 but has no title yet. The question names the contract, and a yes is
  // refused with a pointer to the way in which its boleto is made.
  ana
    .records(PedidoSchema)
    .create({ tipo: "TIPO_CONTRACT", situacao: "PENDENTE", pessoa: { id: pessoaId }, divida: 75 });
  expect(await outcome(issue(75))).toContain("Contrato");
  expect(await outcome(issue(75, true))).toContain("Gerar boletos");

  // A union pays for its members.
  const union = ana.records(PersonSchema).create({ name: "Sindicato", cpfCnpj: "11444777000242" }).id;
  const formaPagamentoPadrao = { formaPagamentoId: "union", formaPagamentoNome: "Convênio" };
  // Three members with debts under one payment method. 571.30 + 203.15 = 774.45 is found among
  // them, with the 180 of the third left out.
  for (const [key, valor] of Object.entries({ Davi: 571.3, Gil: 203.15, Hugo: 180 }))
    makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: key }, [
      { key, descricao: "Óculos", valor, vencimento, pessoaId: key, pessoaNome: key, formaPagamentoPadrao },
    ]);
  expect(await outcome(issue(774.45, undefined, union))).toContain('em 2 contas de "Convênio"');
  // The debts belong to the members and not to the payer, so a yes isn't enough: the user is told
  // to change their customer first.
  expect(await outcome(issue(774.45, true, union))).toContain("troque o cliente por Sindicato");
});

it("who has paid his boleto is known by the bank's file, though its statement was taken for somebody else who owes as much", async () => {
  const bank = testBank(shop, ana);
  const { id: carteiraId = "" } = ana
    .records(CarteiraSchema)
    .create({ nome: "Escola", banco: "341", agencia: "1", conta: "2", numero: "3", contaCaixaId: bank.caixaId });
  // Three debts of 151 each. Amounts can't tell them apart, so the statement alone leaves open who
  // has paid.
  const pupils = ["Lia", "Noé", "Zeca"].map((name) => {
    const pessoaId = ana.records(PersonSchema).create({ name, cpfCnpj: "52998224725" }).id!;
    const own = title(name, 151);
    return keepTitle(ana, { ...own, pessoaId, pessoaNome: name }, own).id!;
  });
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { carteiraId, contaIds: pupils });
  // Two identical lines for three debts. The suggestions pick two of them, and both are accepted,
  // although one will prove to be a guess.
  await bank.says([1, 151, "LIQUIDACAO DE COBRANCA"], [1, 151, "LIQUIDACAO DE COBRANCA"]);
  const itens = (await bank.suggests()).map(({ lancamentoId, contaId }) => ({ lancamentoId, contaId }));
  await bank.call("conciliar", { itens });
  const taken = new Set(itens.map(({ contaId }) => contaId));
  // One of the two has paid, and the third one, whom nobody had thought of.
  const paid = boletoList.filter(({ contaId }) => !taken.has(contaId) || contaId === itens[0]!.contaId);
  const lines = paid.map(({ id, nossoNumero }) => ({
    ...{ boletoId: id!, nossoNumero: nossoNumero!, occurrence: "06", day: ago(1), paid: 151_00, reason: "" },
  }));
  const file = { nome: "x.ret", conteudo: written(returned("341", lines, today())) };
  // The debt that was settled by mistake is opened again and reported, as its money belongs to the
  // payer whom the file names.
  expect(await post("/boletos/retorno", file)).toMatchObject({
    problemas: [expect.stringContaining("em aberto de novo")],
  });
  const quit = pupils.filter((id) => titles(ana).get(id).situacao === "QUITADO");
  // Exactly the two debts of the file are settled. The balance is 2 × 151 = 302.00; booking the
  // file on top of the statement would have made it more.
  expect([quit.toSorted(), bank.balance()]).toEqual([paid.map(({ contaId }) => contaId).toSorted(), 302_00]);
  const wallets = ana.records(CarteiraSchema);
  wallets.update(carteiraId, { ...wallets.get(carteiraId), inativa: true });
});

it("a paid boleto takes nothing from another debt while a line of as much still waits on the statement", async () => {
  const bank = testBank(shop, ana);
  const { id: carteiraId = "" } = ana
    .records(CarteiraSchema)
    .create({ nome: "Clube", banco: "341", agencia: "1", conta: "2", numero: "4", contaCaixaId: bank.caixaId });
  const contaIds = ["Rui", "Eva"].map((name) => title(name, 152).id!);
  const { boletoList } = await post<{ boletoList: BoletoJson[] }>("/boletos/gerar", { carteiraId, contaIds });
  await bank.says([1, 152, "LIQUIDACAO DE COBRANCA"], [1, 152, "LIQUIDACAO DE COBRANCA"]);
  // Two lines wait, but just the first suggestion is accepted, so the other line of 152 is still
  // free.
  const [{ lancamentoId, contaId }] = (await bank.suggests()) as [SugestaoJson];
  await bank.call("conciliar", { itens: [{ lancamentoId, contaId }] });
  // The bank's file of the other one comes tomorrow.
  const { id, nossoNumero } = boletoList.find((one) => one.contaId !== contaId)!;
  const line = { boletoId: id!, nossoNumero: nossoNumero!, occurrence: "06", day: ago(1), paid: 152_00, reason: "" };
  await post("/boletos/retorno", { nome: "x.ret", conteudo: written(returned("341", [line], today())) });
  // Both stay settled. Had the paid boleto claimed the line that was already reconciled, as in the
  // case before, the other debt would be open again.
  expect(contaIds.map((one) => titles(ana).get(one).situacao)).toEqual(["QUITADO", "QUITADO"]);
  const wallets = ana.records(CarteiraSchema);
  wallets.update(carteiraId, { ...wallets.get(carteiraId), inativa: true });
});
