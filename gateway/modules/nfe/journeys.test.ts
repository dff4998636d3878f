/*
 * Takes notes through their whole life by way of the routes: created, issued, opened by the
 * customer, cancelled, and mailed to the accountant. The tests share one company, "shop", set up
 * once with a certificate, its settings and two tax profiles, so notes, mails and notifications
 * pile up from test to test. Checks therefore pick out their own keys, addresses or months. Rules
 * imported without a name are loaded for their effect. The clock is faked and stands in December
 * 2026 until the last two tests carry it over New Year and leave it there, so tests that count on
 * December belong before them.
 */
import type { Content } from "../../core/content.ts";
import { xmlAddress } from "./links.ts";
import "../../core/zone.ts";
import "./documents.rules.ts";
import "./emission.rules.ts";
import "./nfe.rules.ts";
import { readFileSync, truncateSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { strFromU8, unzipSync } from "fflate";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { TributacaoSchema, type TributacaoJson } from "#schema/tributacao/tributacao_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { findRoute } from "../../core/routes.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { seal } from "../../core/vault.ts";
import { at, readXml } from "../../core/xml.ts";
import { issue, pack } from "../settings/shared/certificateSamples.ts";
import { accountOf } from "../cash/shared/accounts.ts";
import { balanceOf } from "../cash/shared/balances.ts";
import { createOrder } from "../orders/shared/orders.ts";
import { xmlDeliveredAt } from "../partner/shared/deliveries.ts";
import { bookPayment } from "../titles/shared/titles.ts";
import { signedPart } from "./document.ts";
import { makeNote } from "./shared/notes.ts";
import { keepXml } from "./shared/xmlFiles.ts";
import { signerOfXml } from "./shared/signature.ts";
import { installCertificate } from "../settings/shared/installedCertificate.ts";

const address = {
  endCep: "30112010",
  endEndereco: "Rua Pernambuco",
  endNumero: "850",
  endBairro: "Savassi",
  endCidade: "Belo Horizonte",
  endUf: "MG",
};
/**
 * Same state and city code as the shop, with a state registration: sales to it stay inside MG.
 */
const reseller = {
  nome: "Mercearia",
  cpfCnpj: "11444777000161",
  ie: "0623079040081",
  revenda: true,
  endCidadeCod: "3106200",
  ...address,
};
/**
 * The state and city come after the spread and so replace those of the shared address. With a CPF
 * and no state registration, this is a final consumer in another state.
 */
const consumer = {
  nome: "Ana Reis",
  cpfCnpj: "52998224725",
  endCidadeCod: "3550308",
  ...address,
  endUf: "SP",
  endCidade: "São Paulo",
};

let companies: TestCompanies;
/**
 * Calls a route as the shop's administrator. Most routes here answer with a note, hence the
 * default type. Calls from outside, such as those of a customer, use companies.call with
 * companies.system instead.
 */
const ask = <T = { nfe: NfeJson }>(verb: string, path: string, body?: object) =>
  companies.call<T>(companies.as("shop.admin"), verb, path, body);

// Only Date is faked, so timers keep running and calls that wait for them still end. Tests move
// the clock with vi.setSystemTime.
beforeAll(() => {
  // The rates of IBS and CBS are those of this year.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-12-21T15:00:00Z") });
  companies = makeTestCompanies(
    [
      {
        id: "shop",
        name: "Loja",
        cpfCnpj: "12345678000276",
        ie: "0623079040162",
        endCidadeCodigo: "3106200",
        ...address,
      },
    ],
    findRoute,
  );
  const context = companies.as("shop.admin");
  installCertificate(context, pack([issue({ name: "LOJA:12345678000276" })]), "senha-a1");
  const config = newConfig();
  context.records(ConfigSchema).create(
    {
      ...config,
      nome: "Loja",
      dfe: {
        ...config.dfe,
        regimeTributario: "NORMAL",
        nfceConfig: { csc: seal(companies.store, "settings", "SEGREDO"), cscId: "1" },
      },
    },
    "shop",
  );
  // The id is also the name, and it is what the items give as tributacaoId. Whatever is in more
  // replaces the defaults, since it is spread last.
  const profile = (id: string, more: TributacaoJson) =>
    context.records(TributacaoSchema).create(
      {
        nome: id,
        cfopSaida: "5102",
        pisCofinsPorRegime: { NORMAL: { cst: "01", pisAliquota: 1.65, cofinsAliquota: 7.6 } },
        ...more,
      },
      id,
    );
  profile("plain", {});
  // Adds 10% IPI and, within MG, ICMS collected in advance for the later sale, on a value raised
  // by 40%.
  profile("substituted", { ipiAliquota: 10, icmsStMargemValorAdicional: 40, icmsPorUf: { MG: { cst: "10" } } });
});
afterAll(() => {
  companies.close();
  vi.useRealTimers();
});

/**
 * Creates a note and issues it by two separate calls, and returns the note as it is after the
 * second. It doesn't check the result, so a test that depends on authorisation has to look at
 * situacao itself.
 */
async function issueTo(pessoa: object, produtos: object[]): Promise<NfeJson> {
  const { nfe } = await ask("POST", "/nfe", { nfe: { pessoa, naturezaOperacao: "VENDA", produtos } });
  return (await ask("POST", `/nfe/${nfe.id}/emitir`)).nfe;
}
/**
 * Has no price and no tax profile; each test adds what it needs.
 */
const goods = { produtoNomeNfe: "Queijo", un: "UN", quantidade: 1, ncm: "04069020" };

it("a reseller in the same state gets all taxes to the cent", async () => {
  const note = await issueTo(reseller, [
    { ...goods, valorUnitario: 1000, tributacaoId: "plain" },
    { ...goods, valorUnitario: 500, tributacaoId: "substituted" },
  ]);
  // ICMS is 18% of 1500. For the second item, IPI is 50, and the advance ICMS is 18% of (500 + 50)
  // × 1.4 = 138.60, less its own 90, so 48.60. PIS and COFINS are reckoned without the ICMS, on
  // 820 and 410. IBS shows that rounding is done per item: 0.1% of 744.15 and of 372.07 gives 0.74
  // + 0.37 = 1.11, where the sum rounded once would give 1.12.
  expect(note).toMatchObject({
    situacao: "AUTORIZADA",
    valorIcms: 270,
    valorIpi: 50,
    valorIcmsSt: 48.6,
    valorPis: 20.3,
    valorCofins: 93.48,
    valorIbs: 1.11,
    valorCbs: 10.05,
    total: 1598.6,
  });
});

it("a consumer in another state pays for both states", async () => {
  const note = await issueTo(consumer, [{ ...goods, valorUnitario: 1000, tributacaoId: "plain" }]);
  // The interstate rate of 12% gives 120 to the state of origin, and the difference to the 18% of
  // the destination gives it 60. The profile's CFOP 5102 is for sales inside the state, so the
  // note must replace it.
  expect(note).toMatchObject({
    situacao: "AUTORIZADA",
    valorIcms: 120,
    valorIcmsIntereDestino: 60,
    produtos: [{ cfop: "6108" }],
  });
});

it("the customer opens his note behind a link, and no other", async () => {
  const note = await issueTo(reseller, [{ ...goods, valorUnitario: 10, tributacaoId: "plain" }]);
  const other = await issueTo(reseller, [{ ...goods, valorUnitario: 10, tributacaoId: "plain" }]);
  // The token is the last part of the link's path, and all that the customer needs: the calls
  // below run without a user of the shop.
  const token = note.urlDanfe!.split("/").at(-1);
  const open = (body: object) =>
    companies.call<{ notas: object[]; arquivo?: { nome: string; contentType: string } }>(
      companies.system,
      "POST",
      "/public/notas",
      body,
    );
  expect((await open({ token })).notas).toHaveLength(1);
  const { arquivo } = await open({ token, id: note.id, tipo: "TIPO_ARQUIVO_LINK_DOWNLOAD_PDF" });
  expect(arquivo).toMatchObject({ contentType: "application/pdf", nome: `nfe-${note.chave}.pdf` });
  // The other note has the same shop and the same buyer, so what is refused here depends on the
  // link alone.
  expect(await outcome(open({ token, id: other.id }))).toContain("não faz parte do link");
  // The address holds the full path, while the test calls routes without the part up to "/api".
  const xml = await companies.call<Content>(companies.system, "GET", xmlAddress(note.urlDanfe).split("/api")[1]!);
  expect(String(xml.bytes)).toContain(note.chave);
  expect(await outcome(open({ token: "x" }))).toContain("não vale mais");
});

// Each row names the copies to be lost. All of them include "authorised", the one that reading the
// note depends on; the other two are where it might be recovered from, lost one by one and
// together.
it.each([["authorised"], ["authorised", "sent"], ["authorised", "authority"], ["authorised", "sent", "authority"]])(
  "the XML of a note that the disk has lost comes back from the authority: %s",
  async (...lost) => {
    const { id, chave = "" } = await issueTo(reseller, [{ ...goods, valorUnitario: 10, tributacaoId: "plain" }]);
    const read = async () => (await ask("GET", `/nfe/${id}`)).nfe.xmlAutorizacao;
    const before = await read();
    for (const kind of lost) {
      const owner = kind === "authority" ? "public" : "shop";
      // The files are emptied, not deleted, so an empty file has to count as missing. Characters 2
      // to 5 of the key are the year and month, such as 2612, and name the folder.
      truncateSync(join(companies.store.folder, "notes", owner, kind, chave.slice(2, 6), `${chave}.xml`), 0);
    }
    // Proves that the loss is noticed. Without this, the comparison below could pass with a file
    // that was never damaged.
    expect(await read()).toBeFalsy();
    const { nfe } = await ask("POST", `/nfe/${id}/protocolo`);
    // Comparing the answer and a fresh read with the first text shows that the XML came back
    // unchanged and was also stored again.
    expect([nfe.xmlAutorizacao, await read()]).toEqual([before, before]);
  },
);

it("what the note adds to its sale is owed once, also when another note takes its place", async () => {
  const shop = companies.as("shop.admin");
  const people = shop.records(PersonSchema);
  const { id: buyer } = people.create({ name: "Mercearia" });
  const { id: sale = "" } = createOrder(shop, {
    pessoa: { id: buyer, nome: "Mercearia" },
    produtos: [{ id: "cheese", nome: "Queijo", quantidade: 1, valorUnitario: 500 }],
    pagamentos: [{ id: "before", situacao: "EFETIVADO", tipoPagamento: "DINHEIRO", valorPago: 500 }],
  });
  // Each call makes a new note for the same sale. IPI of 50 and advance ICMS of 48.60 raise its
  // 500 to 598.60, so 98.60 is owed beyond what the order has already received.
  const issueSale = async () => {
    const { id } = makeNote(shop, "nfe", {
      pessoa: reseller,
      naturezaOperacao: "VENDA",
      origens: [`pedido:${sale}`],
      // An older note, whose items name no lines.
      produtos: [{ ...goods, produtoNome: "Queijo", valorUnitario: 500, tributacaoId: "substituted" }],
      pagamentos: [{ tipoPagamento: "DINHEIRO", valor: 598.6 }],
    });
    return (await ask("POST", `/nfe/${id}/emitir`)).nfe;
  };
  const owed = () =>
    shop
      .records(ContasSchema)
      .list({ match: { situacao: "PENDENTE" } })
      .map(({ valor }) => valor);
  const first = await issueSale();
  expect([first.total, owed()]).toEqual([598.6, [98.6]]);
  const { id: titleId } = shop.records(ContasSchema).first({ match: { situacao: "PENDENTE" } })!;
  // Paid in two parts: first 50, then, with no amount given, the remaining 48.60. Till balances
  // are in cents, unlike the amounts of titles, hence 598_60 below.
  bookPayment(shop, titleId!, { valor: 50 });
  bookPayment(shop, titleId!, {});
  const inTill = () => balanceOf(shop, accountOf(shop).id!);
  expect([inTill(), owed()]).toEqual([598_60, []]);
  // What was paid stays where it is, and pays for the next note.
  const letter = () => shop.records(CartaCreditoSchema).first({ match: { "pessoa.id": buyer } })?.saldo;
  // Cancelling takes no money out of the till. The 98.60 paid for the note becomes the buyer's
  // credit, which the next note uses up, so nothing is owed a second time.
  await ask("POST", `/nfe/${first.id}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" });
  expect([inTill(), owed(), letter()]).toEqual([598_60, [], 98.6]);
  expect([(await issueSale()).situacao, owed(), letter() ?? 0]).toEqual(["AUTORIZADA", [], 0]);
  expect(moneyFaults(shop)).toEqual([]);
});

it("accountants get cancelled notes apart from the others, with the events that cancelled them", async () => {
  const keys = [
    await issueTo(reseller, [{ ...goods, valorUnitario: 10, tributacaoId: "plain" }]),
    await issueTo(reseller, [{ ...goods, valorUnitario: 20, tributacaoId: "plain" }]),
  ].map(({ id, chave }) => ({ id, chave }));
  // The quotes and the ampersand are there on purpose: they have to be escaped in the event's XML,
  // and the signature checked below must still fit the text.
  await ask("POST", `/nfe/${keys[1].id}/cancelar`, { motivoCancelamento: 'Cliente "trocou" de loja & desistiu' });
  await ask("POST", "/nfe/envia-xmls-periodo", {
    email: "contador@exemplo.com.br",
    dataInicial: "2026-12-01T00:00:00Z",
    dataFinal: "2026-12-31T23:59:59Z",
  });
  const [mail] = mailsTo(companies.store, "contador@exemplo.com.br");
  const files = unzipSync(readFileSync(join(companies.store.folder, "mail", mail.files![0].id)));
  // The period also covers notes of earlier tests, so files are picked by key. The search goes
  // over full paths, so a copy in a wrong folder would show up as well.
  const named = (name: string) => Object.keys(files).filter((file) => file.includes(name));
  expect([named(keys[0].chave!), named(keys[1].chave!)]).toEqual([
    [`nfe/nfe-${keys[0].chave}.xml`],
    [`nfe/canceladas/nfe-${keys[1].chave}.xml`, `nfe/canceladas/nfe-${keys[1].chave}-cancelamento.xml`],
  ]);
  const event = strFromU8(files[`nfe/canceladas/nfe-${keys[1].chave}-cancelamento.xml`]);
  const signature = at(readXml(event), "procEventoNFe.evento.Signature");
  // The signed part is found by its Id, which joins the event code, the note's key and the
  // sequence 01.
  expect(signerOfXml(signedPart(event, "infEvento"), `ID110111${keys[1].chave}01`, signature)).toBeDefined();
});

it("accountants get the notes of whole days, by the clock of the shop", async () => {
  const records = companies.as("shop.admin").records(NfeSchema);
  // In UTC, the first and the third fall into the following month: 23:30 on 31 October at the shop
  // is 02:30 on 1 November. By the shop's clock, the second and third belong to November.
  const times = [
    "2026-10-31T23:30:00-03:00",
    "2026-11-01T00:30:00-03:00",
    "2026-11-30T23:30:00-03:00",
    "2026-12-01T01:00:00-03:00",
  ];
  const keys: string[] = [];
  for (const dataHoraEmissao of times) {
    const { id = "", chave = "" } = await issueTo(reseller, [{ ...goods, valorUnitario: 10, tributacaoId: "plain" }]);
    // The time is changed after issuing, so the keys still carry December. The selection therefore
    // has to go by dataHoraEmissao and not by the key.
    records.update(id, { ...records.get(id), dataHoraEmissao });
    keys.push(chave);
  }
  // Purchases are booked when they were accepted; those that nobody has accepted lie apart.
  const purchases = [
    { chave: "1".repeat(44), situacao: "ACEITA", entradaDataHoraAceiteRejeicao: "2026-11-01T09:00:00-03:00" },
    { chave: "2".repeat(44), situacao: "ACEITA", entradaDataHoraAceiteRejeicao: "2026-12-01T09:00:00-03:00" },
    { chave: "3".repeat(44), situacao: "PENDENTE" },
  ].map((note, index) => ({ ...note, tipo: "nfeentrada", dataHoraEmissao: times[index === 0 ? 0 : 2] }));
  for (const note of purchases) {
    records.create(note);
    keepXml(companies.store, "shop", "received", note.chave, "<nfeProc/>");
  }
  await ask("POST", "/nfe/envia-xmls-periodo", {
    email: "noturno@exemplo.com.br",
    dataInicial: "2026-11-01T00:00:00.000-03:00",
    dataFinal: "2026-11-30T23:59:59.000-03:00",
  });
  const [mail] = mailsTo(companies.store, "noturno@exemplo.com.br");
  expect(mail.files![0].name).toBe("xmls_12345678000276_2026-11-01_2026-11-30.zip");
  const files = unzipSync(readFileSync(join(companies.store.folder, "mail", mail.files![0].id)));
  // The complete list is compared, so a file too many fails as well. Both sides are sorted, since
  // the order inside the archive doesn't matter.
  expect(Object.keys(files).toSorted()).toEqual(
    [
      ...keys.slice(1, 3).map((key) => `nfe/nfe-${key}.xml`),
      `nfeentrada/nfe-${purchases[0]!.chave}.xml`,
      `nfeentrada/nao-aceitas/nfe-${purchases[2]!.chave}.xml`,
    ].toSorted(),
  );
});

it("a month whose files the accountant has got is to be sent again once a note of it is cancelled", async () => {
  const { id } = await issueTo(reseller, [{ ...goods, valorUnitario: 10, tributacaoId: "plain" }]);
  const month = { dataInicial: "2026-12-01T00:00:00-03:00", dataFinal: "2026-12-31T23:59:00-03:00" };
  await ask("POST", "/nfe/envia-xmls-periodo", { email: "contador@exemplo.com.br", ...month });
  // A function, because the state is read twice: the files count as delivered after the mail, and
  // no longer after the cancellation.
  const delivered = () => Boolean(xmlDeliveredAt(companies.store, "shop", "2026-12"));
  expect(delivered()).toBe(true);
  await ask("POST", `/nfe/${id}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" });
  expect([delivered(), inboxOf(companies.as("shop.admin"), "shop.admin").at(-1)?.title]).toEqual([
    false,
    "Os XMLs de 12/2026 mudaram depois de enviados",
  ]);
});

it("a long note stays quick and exact", async () => {
  const produtos = Array.from({ length: 990 }, () => ({ ...goods, valorUnitario: 1.99, tributacaoId: "plain" }));
  const { nfe } = await ask("POST", "/nfe", { nfe: { pessoa: reseller, produtos } });
  // 990 × 1.99 is exactly 1970.10. Adding up fractions 990 times could drift from it, and toBe
  // allows no tolerance.
  expect(nfe.subtotal).toBe(1970.1);
});

it("a note that goes another way because no answer came before midnight stays of its day, with the taxes of then", async () => {
  // Switches both the usual authority and its substitute, as with one of them up the note could
  // still be answered.
  const outage = (mode: "ok" | "down") =>
    ["sefaz", "sefaz-svc"].forEach((name) => switchCounterpart(companies.store, name, { mode, seconds: 0 }));
  vi.setSystemTime("2027-01-01T02:59:50Z");
  const produtos = [{ ...goods, valorUnitario: 1000, tributacaoId: "plain" }];
  const { nfe } = await ask("POST", "/nfe", { nfe: { pessoa: reseller, naturezaOperacao: "VENDA", produtos } });
  outage("down");
  // Deliberately not awaited: the clock has to pass midnight, 03:00 UTC for the shop, while the
  // emission is under way. Awaiting here would end it in the old year.
  const emission = ask("POST", `/nfe/${nfe.id}/emitir`);
  vi.setSystemTime("2027-01-01T03:00:20Z");
  const sent = (await emission).nfe;
  expect(sent).toMatchObject({ situacao: "PENDENTE", formaEmissao: "6", dataHoraEmissao: "2027-01-01T02:59:50.000Z" });
  // The key keeps December 2026. A CBS above zero shows the old rates in use, as those of 2027 are
  // not known yet and would have stopped the emission.
  expect([sent.chave!.slice(2, 6), sent.valorCbs! > 0]).toEqual(["2612", true]);
  // The company is shared, so the authorities have to answer again for the next test.
  outage("ok");
});

it("what was rejected in December goes out by the rates of January, as soon as somebody has given them", async () => {
  // Sets the clock back to 23:50 on 31 December at the shop, so that the first attempt still falls
  // into the old year.
  vi.setSystemTime("2027-01-01T02:50:00Z");
  const nfe = makeNote(companies.as("shop.admin"), "nfe", {
    pessoa: reseller,
    naturezaOperacao: "VENDA",
    origens: ["pedido:1"],
    produtos: [{ ...goods, ncm: "99999999", valorUnitario: 1000, tributacaoId: "plain" }],
    duplicatas: [
      { numero: "1", vencimento: "2027-01-01T12:00:00Z", valor: 500 },
      { numero: "2", vencimento: "2027-02-01T12:00:00Z", valor: 500 },
    ],
  });
  const emit = () => ask("POST", `/nfe/${nfe.id}/emitir`);
  expect(await outcome(emit())).toContain("778");
  const [line] = nfe.produtos!;
  // Corrects the code that caused the rejection, so the next refusal can only come from the
  // missing rate.
  await ask("PUT", `/nfe/produtos/${line.id}`, { nfeId: nfe.id, id: line.id, produto: { ...line, ncm: "04069020" } });

  vi.setSystemTime("2027-01-01T03:10:00Z");
  expect(await outcome(emit())).toContain("A alíquota da CBS em 2027 ainda não está no sistema.");
  vi.stubEnv("ORBIVA_CBS", "8,8");
  // The base is 1000 less 180 of ICMS: 8.8% of 820 is 72.16, and 0.1% is 0.82. Of the two
  // instalments, the one due on the new day of issue is gone, and that of February takes number 1;
  // toMatchObject also compares the length of the list.
  expect((await emit()).nfe).toMatchObject({
    situacao: "AUTORIZADA",
    valorIbs: 0.82,
    valorCbs: 72.16,
    total: 1000,
    duplicatas: [{ numero: "1", vencimento: "2027-02-01T12:00:00.000Z" }],
  });
  vi.unstubAllEnvs();
});
