/*
 * Runs the notes of services end to end against two made-up companies and a simulated city hall.
 * Oficina is taxed normally with 5% of ISS, and degusta belongs to the Simples with 2%; both have
 * one service, priced 150.00. Most tests type a note or a sale over the API, issue it and read
 * back amounts, XML, debts or messages. The companies, the clock and the city hall's mode are
 * shared by the whole file, so a test that moves the clock or the settings puts them back. Some
 * records made in one test, such as payment methods, are used by later ones, so the order of the
 * tests counts.
 */
import "../../core/zone.ts";
import { strToU8, unzipSync, zipSync } from "fflate";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfseSchema, type NfseJson, type ServicoItemJson } from "#schema/nfse/nfse_pb.js";
import type {
  AbreLinkDownloadResponseJson,
  ConsultarLoteResponseJson,
  DownloadXmlCompetenciaResponseJson,
  EnviaXmlNfseResponseJson,
  ImportaXmlResponseJson,
} from "#schema/nfse/service_pb.js";
import type { ServicoJson as CodeJson } from "#schema/nfseservico/nfseservico_pb.js";
import type { EmissaoAutomaticaJson } from "#schema/pedido/dfe_pb.js";
import type { DevolucaoJson, FinalizaDevolucaoResponseJson } from "#schema/devolucao/devolucao_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import type { Content } from "../../core/content.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { serviceNotesOn } from "../../../src/modules/orders/shared/notes.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { fillCities } from "../cities/cidade.rules.ts";
import { issue, pack } from "../settings/shared/certificateSamples.ts";
import { installCertificate } from "../settings/shared/installedCertificate.ts";
import { deliverXmls, endXmlDelivery, xmlDeliveredAt } from "../partner/shared/deliveries.ts";
import { fillCodes } from "./shared/codes.ts";
import { orders } from "../orders/shared/orders.ts";
import { withSuccessors } from "../titles/shared/successors.ts";
import { bookPayment, titles, titlesOf } from "../titles/shared/titles.ts";
import { debtsOfSale } from "../orders/shared/saleTitles.ts";
import { workOfDay } from "../../core/starting.ts";
import { isDue, issueDue } from "./automatic.rules.ts";
import { cancelNote, settleCancellations } from "./shared/cancellation.ts";
import { settleNotes } from "./shared/emission.ts";
import { serviceDebtNews } from "../../../src/modules/nfe/shared/debtNews.ts";
import { notesFromOrders } from "./shared/fromOrders.ts";

/**
 * The address in the field names of companies and sales. The next constant holds the same place in
 * the names a note uses, so both have to be changed together.
 */
const address = {
  endCep: "30112010",
  endEndereco: "Rua Pernambuco",
  endNumero: "850",
  endBairro: "Savassi",
  endCidade: "Belo Horizonte",
  endCidadeCodigo: "3106200",
  endUf: "MG",
};
/**
 * The note's form of the address above. Tests spread it and change single fields to get a customer
 * who has moved or a broken postcode.
 */
const endereco = {
  cep: "30112010",
  logradouro: "Rua Pernambuco",
  numero: "850",
  bairro: "Savassi",
  codigoMunicipio: "3106200",
  municipio: "Belo Horizonte",
  uf: "MG",
};
/**
 * The usual customer of the notes. It has no id, so it points to no person in the register; tests
 * that need that link add the id themselves.
 */
const tomador = { nome: "Mercearia Boa Esperança", cpfCnpj: "11444777000161", endereco };
/**
 * National code of the shared service as the notes carry it. It is written out where a test mends
 * a line with a wrong code.
 */
const REPAIR = "140101";

/**
 * Filled once in beforeAll and used by every test. Records that one test leaves behind are visible
 * to the next.
 */
let companies: TestCompanies;
/**
 * Calls the API as the administrator of a company, oficina unless another is named. The type
 * parameter only describes the expected answer and checks nothing at run time. A refused request
 * rejects, which is why tests of errors wrap it in outcome.
 */
const ask = <T = { nfse: NfseJson }>(verb: string, path: string, body?: object, org = "oficina") =>
  companies.call<T>(companies.as(`${org}.admin`), verb, path, body);
/**
 * Sets how the city hall behaves: it answers, stays silent or is down. Zero seconds means no
 * delay. The mode stays until the next call, or until the hook before the next test sets it back
 * to ok.
 */
const be = (mode: "ok" | "silent" | "down") => switchCounterpart(companies.store, "nfse", { mode, seconds: 0 });

/**
 * Gives a company its settings, its taxation and its one service. The ids are derived from the
 * company's name, such as oficina-hora, so typed can find the service of whichever company it is
 * asked for.
 */
function settle(org: string, regimeTributario: string, nfseConfig: NonNullable<ConfigJson["dfe"]>["nfseConfig"]): void {
  // The records are written directly through the context, without the API, as they are the ground
  // of the tests and not their subject.
  const context = companies.as(`${org}.admin`);
  const config = newConfig();
  // The defaults of a new configuration are spread first and the test's values laid over them, at
  // three depths. Without the inner spreads, giving only the ISS rate would drop the other
  // defaults of nfseConfig. The record's id is that of the company.
  context.records(ConfigSchema).create(
    {
      ...config,
      nome: org,
      im: "1187420012",
      dfe: { ...config.dfe, regimeTributario, nfseConfig: { ...config.dfe?.nfseConfig, ...nfseConfig } },
    },
    org,
  );
  // One taxation serves both regimes: 0.65% of PIS and 3% of COFINS under the normal one, and a
  // code without rates under the Simples.
  context.records(TributacaoSchema).create(
    {
      nome: "Serviços",
      pisCofinsPorRegime: { NORMAL: { cst: "01", pisAliquota: 0.65, cofinsAliquota: 3 }, SIMPLES: { cst: "49" } },
    },
    `${org}-servicos`,
  );
  // The service names a four-digit code, 1401. The notes made from it carry the national code
  // 140101, and a test that uses an ambiguous four-digit code shows that this step can fail.
  const coding = { tributacaoId: `${org}-servicos`, codigoServicoCodigo: "1401", cnaeCodigo: "3314719" };
  context
    .records(ServicoSchema)
    .create({ nome: "Hora técnica", un: "UN", valorUnitario: 150, tributacao: coding }, `${org}-hora`);
}

beforeAll(async () => {
  // The rates of IBS and CBS are those of this year.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-11-01T15:00:00Z") });
  // The companies differ in their regime, not in their address: one pays ISS by rate, the other
  // charges none of its own unless it is withheld.
  companies = await makeWholeCompanies([
    { id: "oficina", name: "Oficina", cpfCnpj: "12345678000276", ie: "0623079040162", ...address },
    { id: "degusta", name: "Degusta", cpfCnpj: "12345678000195", ie: "0623079040081", simples: true, ...address },
  ]);
  // Cities and service codes are standard tables shared by all companies, so they are filled once
  // and before any note is typed.
  await fillCities(companies.store);
  fillCodes(companies.store);
  // Both certificates are installed while the clock stands in November, so that they are there
  // already for the tests that go back to the end of that month.
  installCertificate(companies.as("oficina.admin"), pack([issue({ name: "OFICINA:12345678000276" })]), "senha-a1");
  installCertificate(companies.as("degusta.admin"), pack([issue()]), "senha-a1");
  // From here the usual present is 21 December 2026, noon in Brazil. Tests that travel return to
  // this moment.
  vi.setSystemTime(new Date("2026-12-21T15:00:00Z"));
  // The settings are written after the clock has moved, so their time is the tests' present.
  settle("oficina", "NORMAL", { iss: 5 });
  settle("degusta", "SIMPLES", { iss: 2, regApTribSn: 1 });
});
// A test may end with the city hall silent or down. Without this reset, the next one would find
// its notes stuck in process.
beforeEach(() => be("ok"));
// The real clock comes back before the store is closed, so nothing after this file sees a faked
// date.
afterAll(() => {
  vi.useRealTimers();
  companies.close();
});

/**
 * Types a note as the page does: first the header, then each service in a request of its own. The
 * shared service is the default of each line, and a line with servicoId "" overrides it and stands
 * without a record. Returns the id, and the note is still a draft.
 */
async function typed(items: ServicoItemJson[], header: NfseJson = {}, org = "oficina"): Promise<string> {
  const { nfse } = await ask("POST", "/nfse", { nfse: { tomador, ...header } }, org);
  // One after the other and not at once, so that the lines stand in the note in the order given.
  for (const servico of items)
    await ask("POST", `/nfse/${nfse.id}/servicos`, { servico: { servicoId: `${org}-hora`, ...servico } }, org);
  return nfse.id!;
}
/**
 * Sends the id alone, so the rule saves no form. With maisUma the question about an equal note is
 * skipped, which most tests need, as they issue the same service to the same customer again and
 * again.
 */
const emit = async (id: string, org = "oficina") =>
  (await ask("POST", "/nfse/emitir", { nfse: { id }, maisUma: true }, org)).nfse;
/**
 * Reads the note anew, for what changed after the last answer or through another request.
 */
const read = async (id: string, org = "oficina") => (await ask("GET", `/nfse/${id}`, {}, org)).nfse;
/** The same note under another key, as if another system had issued it. */
const asOther = ({ xmlAutorizacao = "", chaveAcesso = "" }: NfseJson, number: number) =>
  xmlAutorizacao
    .replaceAll(chaveAcesso, chaveAcesso.slice(0, -1) + ((Number(chaveAcesso.at(-1)) + 1) % 10))
    .replace(/<nNFSe>\d+/, `<nNFSe>${number}`);
/**
 * Sends one XML file as the page does, encoded in base64. The answer counts what was imported,
 * updated, ignored or faulty.
 */
const importXml = (xml: string) =>
  ask<ImportaXmlResponseJson>("POST", "/nfse/importa-xml", {
    arquivoBase64: Buffer.from(xml).toString("base64"),
    extensao: "xml",
  });
/**
 * Gives the text of the first element with that name, or undefined if there is none. As only the
 * first counts, tests cut the XML before a group when the same name also occurs earlier, such as
 * the company's own address.
 */
const xmlValue = (xml: string | undefined, name: string) => new RegExp(`<${name}>([^<]*)`).exec(xml ?? "")?.[1];

describe("taxes", () => {
  // The lines make 1200.00 + 600.00 = 1800.00, less 90.00 gives 1710.00. ISS is 5%, 85.50; PIS
  // 0.65%, 11.115, rounded to 11.12; COFINS 3%, 51.30. IBS and CBS are reckoned on what is left
  // without these three, 1562.08: 0.1% is 1.56 and 0.9% is 14.06.
  it("withholds what the customer pays for the company, and says the same in the document", async () => {
    const id = await typed(
      [
        { servicoNome: "Instalação", quantidade: 1, valorUnitario: 1200 },
        { quantidade: 4, valorUnitario: 150 },
      ],
      {
        descontoGeral: 90,
        impostos: { issReter: true, valorCsll: 17.1, valorIr: 25.65 },
        pisCofins: { tipoRetencao: "3" },
      },
    );
    // All taxes but IBS and CBS are withheld here: 85.50 + 17.10 + 25.65 + 11.12 + 51.30 = 190.67.
    // The customer pays 1710.00 - 190.67 = 1519.33.
    const note = await emit(id);
    expect(note).toMatchObject({
      situacao: "SITUACAO_AUTORIZADA",
      subtotal: 1800,
      descontoIncondicional: 90,
      total: 1710,
      impostos: {
        issValor: 85.5,
        valorPis: 11.12,
        valorCofins: 51.3,
        valorIbs: 1.56,
        valorCbs: 14.06,
        valorRetido: 190.67,
        valorLiquido: 1519.33,
      },
    });
    // The discount is shared out by price: 1200 of 1800 bears 60.00 and 600 of 1800 bears 30.00.
    expect(note.servicos!.map(({ descontoRateado }) => descontoRateado)).toEqual([60, 30]);
    // The document must tell the same amounts as the stored note, written with two decimals.
    expect(["vBC", "vISSQN", "vTotalRet", "vLiq"].map((name) => xmlValue(note.xmlAutorizacao, name))).toEqual([
      "1710.00",
      "85.50",
      "190.67",
      "1519.33",
    ]);
  });

  // Without withholding, the note of 400.00 shows no ISS and is paid in full. Once the customer
  // withholds it, the company's 2% counts: 8.00 is kept back and 392.00 is left.
  it("a company of the Simples charges no ISS of its own, but what is withheld has a rate", async () => {
    const item = { servicoNome: "Degustação", quantidade: 1, valorUnitario: 400 };
    // Read as a draft, so the taxes are already reckoned when the line is typed and not only at
    // issue.
    expect(await read(await typed([item], {}, "degusta"), "degusta")).toMatchObject({
      total: 400,
      impostos: { issValor: 0, valorLiquido: 400 },
    });
    const withheld = await emit(await typed([item], { impostos: { issReter: true } }, "degusta"), "degusta");
    expect(withheld.impostos).toMatchObject({ issValor: 8, valorRetido: 8, valorLiquido: 392 });
  });
});

describe("at the city hall", () => {
  // The line brings its own rate of 2.79%. While nothing is withheld the ISS is 0, but the rate
  // has to stay on the line, or the later change would fall back on the company's 2%.
  it("a typed rate outlives the time in which the note charges no ISS", async () => {
    const item = { quantidade: 1, valorUnitario: 380, impostos: { aliquotaIss: 2.79 } };
    const id = await typed([item], {}, "degusta");
    const before = await read(id, "degusta");
    expect([before.impostos?.issValor, before.servicos?.[0]?.impostos?.aliquotaIss]).toEqual([0, 2.79]);
    // Turning on the withholding brings the typed rate into use: 2.79% of 380.00 is 10.602,
    // rounded to 10.60, which leaves 369.40.
    await ask("PUT", `/nfse/${id}`, { nfse: { ...before, impostos: { issReter: true } } }, "degusta");
    expect((await emit(id, "degusta")).impostos).toMatchObject({
      issAliquota: 2.79,
      issValor: 10.6,
      valorLiquido: 369.4,
    });
  });

  // The service's record has no NBS when the line is typed, and the city hall refuses with E0322.
  // After the record is completed, the same note goes out without being typed again, so issuing
  // has to look at the record once more and not only at the copy in the line.
  it("a note that lacked its NBS goes out once the service's record has it", async () => {
    const services = companies.as("oficina.admin").records(ServicoSchema);
    const tributacao = { tributacaoId: "oficina-servicos", codigoServicoCodigo: "1719" };
    const { id: servicoId = "" } = services.create({ nome: "Consultoria", valorUnitario: 480, tributacao });
    // ibsCbsHabilitado is set on the note itself, so that the missing NBS matters here whatever
    // the settings say.
    const id = await typed([{ servicoId, quantidade: 1, valorUnitario: 480 }], { ibsCbsHabilitado: true });
    expect(await outcome(emit(id))).toContain("E0322");
    services.update(servicoId, { ...services.get(servicoId), tributacao: { ...tributacao, codigoNbs: "113021100" } });
    expect((await emit(id)).situacao).toBe("SITUACAO_AUTORIZADA");
  });

  // The four digits 0401 do not lead to one national code, so issuing stops with a message of its
  // own before the note can be authorised. Correcting the record to 0413, with its NBS, is enough
  // for the waiting note.
  it("a note whose service code stood for several services goes out once the service's record names one", async () => {
    const services = companies.as("oficina.admin").records(ServicoSchema);
    const tributacao = { tributacaoId: "oficina-servicos", codigoServicoCodigo: "0401" };
    const { id: servicoId = "" } = services.create({ nome: "Exame de vista", valorUnitario: 120, tributacao });
    const id = await typed([{ servicoId, quantidade: 1, valorUnitario: 120 }]);
    expect(await outcome(emit(id))).toContain("falta o código de serviço");
    // The stored record is spread first, so that the update changes only the taxation and keeps
    // name and price.
    services.update(servicoId, {
      ...services.get(servicoId),
      tributacao: { ...tributacao, codigoServicoCodigo: "0413", codigoNbs: "123019900" },
    });
    expect((await emit(id)).situacao).toBe("SITUACAO_AUTORIZADA");
  });

  // The note's customer carries the id of a person, and the address is typed as it was then. The
  // person moves while the note waits, and the issued note must show the new street and postcode,
  // not those typed.
  it("a waiting note goes to where its customer has moved", async () => {
    const people = companies.as("oficina.admin").records(PersonSchema);
    const home = { address: "Rua da Bahia", number: "10", city: "Belo Horizonte", cityCode: "3106200", state: "MG" };
    const { id = "" } = people.create({
      name: "Lívia Bastos",
      cpfCnpj: tomador.cpfCnpj,
      address: [{ ...home, zipCode: "30160010" }],
    });
    const lives = { ...endereco, cep: "30160010", logradouro: "Rua da Bahia", numero: "10" };
    // The customer's data are spread before id and address, so that both typed values replace the
    // usual ones.
    const note = await typed([{ quantidade: 1, valorUnitario: 80 }], { tomador: { ...tomador, id, endereco: lives } });
    // The new address is a single entry in place of the old, so there is no doubt which one
    // counts.
    people.update(id, { ...people.get(id), address: [{ ...home, address: "Rua Sergipe", zipCode: "30130170" }] });
    expect((await emit(note)).tomador?.endereco).toMatchObject({ cep: "30130170", logradouro: "Rua Sergipe" });
  });

  // The sum is 2 x 150.00 less 20.00, so 280.00. The deduction of 30.00 lowers only the base of
  // the ISS, to 250.00, of which 5% is 12.50. The code 999999 exists nowhere, so the city hall
  // answers E0310.
  it("a rejected note is mended and keeps its declaration's number", async () => {
    const id = await typed([
      {
        quantidade: 2,
        valorUnitario: 150,
        descontoIncondicional: 20,
        codigoTributacaoNacional: "999999",
        codigoNbs: "120018900",
        impostos: { valorDeducoes: 30 },
      },
    ]);
    expect(await outcome(emit(id))).toContain("REJECTED: E0310");
    // The rejection is stored on the note, with its code, so it can be read after the failed
    // request.
    const rejected = await read(id);
    expect(rejected).toMatchObject({
      situacao: "SITUACAO_REJEITADA",
      total: 280,
      rejeicoes: [{ codigo: "E0310" }],
      servicos: [{ impostos: { baseCalculo: 250, valorIss: 12.5 } }],
    });
    // The mended line is sent whole with its id, so it replaces the rejected one in place and no
    // second line arises.
    const [item] = rejected.servicos!;
    await ask("PUT", `/nfse/${id}/servicos/${item.id}`, { servico: { ...item, codigoTributacaoNacional: REPAIR } });
    // The number of the declaration must be the one used in the rejected attempt, and the list of
    // rejections is emptied by the success.
    expect(await emit(id)).toMatchObject({
      situacao: "SITUACAO_AUTORIZADA",
      rps: { numeroRps: rejected.rps!.numeroRps },
      rejeicoes: [],
    });
  });

  // The typographic apostrophe and dash become plain ones, and the empty district becomes a fixed
  // text because the field needs one. A telephone of four digits is left out altogether. The title
  // is also shortened to readable text: the part before the emoji must survive.
  it("gets copied text in plain characters, and no number that is none", async () => {
    const customer = { ...tomador, fone: "1234", endereco: { ...endereco, logradouro: "Rua D’Ávila", bairro: "" } };
    const { xmlAutorizacao } = await emit(
      await typed([{ servicoNome: "Revisão – motor 🙂", quantidade: 1, valorUnitario: 80 }], { tomador: customer }),
    );
    // Cut at the customer's group, because street and district also stand in the company's group
    // before it.
    expect(
      ["xLgr", "xBairro", "fone"].map((name) =>
        xmlValue(xmlAutorizacao?.slice(xmlAutorizacao.indexOf("<toma>")), name),
      ),
    ).toEqual(["Rua D'Ávila", "Não informado", undefined]);
    expect(xmlValue(xmlAutorizacao, "xDescServ")).toContain("Revisão - motor");
    // A postcode of seven digits is different: it can neither be left out nor guessed, so issuing
    // stops with a message.
    expect(
      await outcome(
        emit(
          await typed([{ quantidade: 1, valorUnitario: 80 }], {
            tomador: { ...tomador, endereco: { ...endereco, cep: "3011201" } },
          }),
        ),
      ),
    ).toContain("não tem 8 dígitos");
  });

  // Half an entry, here a person's number without a name, is refused instead of being dropped from
  // the document. With the name, the acquirer, the amount passed through (35.40) and the deferral
  // (12.50) all stand in the XML.
  it("names who acquires the service and what only passes through, and leaves no half entry out silently", async () => {
    const passed = { tipo: "99", chave: "4711", descricao: "Peças", dataEmissao: "2026-12-10T03:00:00Z" };
    // Builds the group with the two values that differ between the attempts, amount and name. The
    // rest stays the same, so the refusal can only come from them.
    const ibscbs = (valor: number, nome: string) => ({
      adquirente: { nome, cpf: "52998224725" },
      valores: { trib: { gDif: { pDifCbs: 12.5 } }, gReeRepRes: { documentos: [{ ...passed, valor }] } },
    });
    const half = await outcome(emit(await typed([{ quantidade: 1, valorUnitario: 80 }], { ibscbs: ibscbs(0, "") })));
    expect(half).toContain("Falta o nome do adquirente");
    const { xmlAutorizacao } = await emit(
      await typed([{ quantidade: 1, valorUnitario: 80 }], { ibscbs: ibscbs(35.4, "Rita Souza") }),
    );
    // The name IBSCBS may also stand in the part before the declaration. The search therefore
    // begins at infDPS and takes the group that the company itself has sent.
    const group = xmlAutorizacao?.slice(xmlAutorizacao.indexOf("<IBSCBS>", xmlAutorizacao.indexOf("<infDPS")));
    expect(["CPF", "xNome", "vlrReeRepRes", "pDifCBS"].map((name) => xmlValue(group, name))).toEqual([
      "52998224725",
      "Rita Souza",
      "35.40",
      "12.50",
    ]);
  });

  // An acquirer abroad needs a country, and without its code the note is refused. The
  // classification 200034 is enough for the regular taxation: the shorter code is its first three
  // digits, 200.
  it("names an acquirer abroad with his country, and the regular taxation by its classification alone", async () => {
    const ibscbs = (codigoPais = "") => ({
      adquirente: {
        nome: "Anna Schmidt",
        nif: "DE123",
        codigoPais,
        endereco: { logradouro: "Torstr.", municipio: "Berlin" },
      },
      valores: { trib: { gTribRegular: { cClassTribReg: "200034" } } },
    });
    // Without an argument, the default of ibscbs gives an empty country, which is the case to be
    // refused.
    const send = async (codigoPais?: string) =>
      emit(await typed([{ quantidade: 1, valorUnitario: 80 }], { ibscbs: ibscbs(codigoPais) }));
    expect(await outcome(send())).toContain("país do adquirente");
    const { xmlAutorizacao = "" } = await send("0230");
    expect(["CSTReg", "cClassTribReg"].map((name) => xmlValue(xmlAutorizacao, name))).toEqual(["200", "200034"]);
    // The expression also fixes the order: the country has to come before the city inside the
    // group for foreign addresses.
    expect(xmlAutorizacao).toMatch(/<endExt><cPais>0230<.cPais>.*<xCidade>Berlin</);
  });

  // The company owns half of the property. Of a rent of 2000.00 its part would be 1000.00, but the
  // note says 1500.00, so it is refused. Of 3000.00 it is 1500.00, which fits.
  it("a rent names the property, holds the company's part, and comes back whole from its file", async () => {
    // servicoId is empty on purpose: the line is typed freely, with its own codes, and no service
    // record adds anything to it.
    const rent = {
      servicoId: "",
      servicoNome: "Aluguel",
      quantidade: 1,
      valorUnitario: 1500,
      codigoTributacaoNacional: "990301",
      codigoNbs: "110021000",
    };
    const unit = {
      inscImobFisc: "012.345",
      cCib: "AB12CD34",
      ajustesBc: [
        { tipo: "03", valor: 400 },
        { tipo: "99", descricao: "Fundo de reserva", valor: 100 },
      ],
    };
    // Only the total of the operation varies. The share of 50%, the property and the due date are
    // the same in the refused and in the accepted note.
    const imovel = (valorTotalOperacao: number) => ({
      codigoMunicipio: "3106200",
      unidades: [unit],
      locacao: { percentualCopropriedade: 50, valorTotalOperacao, dataVencimentoOriginal: "2026-12-10" },
    });
    const pisCofins = { tipoRetencao: "0" };
    expect(await outcome(emit(await typed([rent], { pisCofins, ibscbs: { imovel: imovel(2000) } })))).toContain(
      "a parte da empresa (50%) é de R$ 1.000,00, e os serviços da nota somam R$ 1.500,00",
    );
    // The two parts beside the rent make 500.00, of which the company's half is 250.00. The base
    // is 1500.00 - 250.00 = 1250.00, which gives 1.25 at 0.1% and 11.25 at 0.9%.
    const note = await emit(await typed([rent], { pisCofins, ibscbs: { imovel: imovel(3000) } }));
    // No ISS; half of the 500.00 beside the rent pays no IBS and CBS.
    expect(note.impostos).toMatchObject({ issValor: 0, valorIbs: 1.25, valorCbs: 11.25 });
    // Cut behind the customer's group, since the customer's address has a city code too. The
    // description checked last is that of the part with type 99.
    expect(
      ["tribISSQN", "cIndOp", "cMun", "pCopropriedade", "vTotOper", "dVencOrig", "cCIB", "xTpAjusteBCLocImoveis"].map(
        (name) => xmlValue(note.xmlAutorizacao?.slice(note.xmlAutorizacao.indexOf("</toma>")), name),
      ),
    ).toEqual(["4", "020101", "3106200", "50.00", "3000.00", "2026-12-10", "AB12CD34", "Fundo de reserva"]);
    // The file is imported under another key and number, so it comes in as a new note and cannot
    // be matched with the stored one. The property must then have come from the XML alone.
    const { nfseList } = await importXml(asOther(note, 901));
    expect(nfseList).toMatchObject([{ numero: "901", ibscbs: { codigoIndop: "020101", imovel: imovel(3000) } }]);
  });

  // Three incomplete properties: one with no city, one known only by its municipal inscription and
  // without an address, and one with a part of type 99 that has no description. Each is refused
  // with the words that name the gap.
  it.each([
    ["Falta a cidade do imóvel", { cCib: "AB12CD34" }],
    ["precisa do endereço com CEP, rua e bairro", { codigoMunicipio: "3106200", inscImobFisc: "012.345" }],
    [
      "parcela 1 fora do IBS e da CBS: falta descrição",
      { codigoMunicipio: "3106200", cCib: "AB12CD34", unidades: [{ ajustesBc: [{ tipo: "99", valor: 10 }] }] },
    ],
  ])("a property is whole or refused: %s", async (text, imovel) => {
    expect(await outcome(emit(await typed([{ quantidade: 1, valorUnitario: 80 }], { ibscbs: { imovel } })))).toContain(
      text,
    );
  });

  // A company of the Simples shows no IBS and CBS unless the note says so. The property belongs to
  // that group, so issuing would lose it; the user is told and has to decide.
  it("leaves nothing out silently where the company shows no IBS and CBS", async () => {
    const id = await typed(
      [{ servicoNome: "Corretagem", quantidade: 1, valorUnitario: 80 }],
      { ibscbs: { imovel: { codigoMunicipio: "3106200", cCib: "AB12CD34" } } },
      "degusta",
    );
    expect(await outcome(emit(id, "degusta"))).toContain("não leva: imóvel");
    // The stored note is spread into the request, so that the property stays and only the choice
    // changes. Afterwards its code stands in the XML.
    await ask("PUT", `/nfse/${id}`, { nfse: { ...(await read(id, "degusta")), ibsCbsHabilitado: true } }, "degusta");
    expect(xmlValue((await emit(id, "degusta")).xmlAutorizacao, "cCIB")).toBe("AB12CD34");
  });

  // Sends groups that are seldom used and then reads them back from the file under another number.
  // What the reader does not know would be missing in the comparison.
  it("work, event and order come back from the file as they were typed", async () => {
    const site = {
      cep: "30112010",
      logradouro: "Rua Pernambuco",
      numero: "9",
      complemento: "Fundos",
      bairro: "Savassi",
    };
    const groups: NfseJson = {
      intermediario: { nome: "Portal de Obras", cpfCnpj: "11444777000161", im: "77" },
      construcaoCivil: { inscricaoImobiliaria: "55", endereco: site },
      atividadeEvento: { nome: "Feira", dataInicio: "2026-12-01", dataFim: "2026-12-02", endereco: site },
      informacoesComplementares: { numeroPedido: "PC 12", itensPedido: ["1", "2"] },
      tributacaoMunicipal: { beneficioMunicipal: { numero: "31062000000001", percentualReducao: 10 } },
    };
    // The document could prove 50.00, but only 30.00 of it is claimed, and the base follows the
    // smaller value.
    const deducoes = {
      documentos: [{ numero: "NF 12", dataEmissao: "2026-12-10T03:00:00Z", valorDedutivel: 50, valorDeducao: 30 }],
    };
    // 80.00 - 30.00 = 50.00, less the benefit of 10%, 5.00, makes 45.00. The ISS of 5% is 2.25.
    const note = await emit(await typed([{ quantidade: 1, valorUnitario: 80 }], { ...groups, deducoes }));
    // 80.00, less what is proven and the benefit.
    expect(note.impostos).toMatchObject({ issBase: 45, issValor: 2.25 });
    expect(xmlValue(note.xmlAutorizacao, "vBC")).toBe("45.00");
    const { nfseList } = await importXml(asOther(note, 902));
    expect(nfseList).toMatchObject([groups]);
  });

  // The request contains only the discount, and the mask names only that path. Without the mask's
  // effect, the missing customer and remarks would count as emptied. The total falls from 80.00 to
  // 75.00.
  it("changes only what a mask names", async () => {
    const id = await typed([{ quantidade: 1, valorUnitario: 80 }], { obs: "Placa ABC1D23" });
    await ask("PUT", `/nfse/${id}`, { nfse: { descontoGeral: 5 }, updateMask: { paths: ["descontoGeral"] } });
    expect(await read(id)).toMatchObject({ obs: "Placa ABC1D23", tomador: { nome: tomador.nome }, total: 75 });
  });

  // The day is far enough away that the test does not depend on its own present. The message shows
  // it as the company's calendar does, three hours behind the UTC moment that was sent.
  it("is issued for no day that is still to come", async () => {
    const id = await typed([{ quantidade: 1, valorUnitario: 10 }], { dataCompetencia: "2062-01-05T03:00:00Z" });
    expect(await outcome(emit(id))).toContain("05/01/2062, um dia que ainda não chegou");
  });

  // The two lines have different codes, 140101 and 080201, and a note takes one. The fault is
  // found before sending, so the note becomes inconsistent, not rejected, and no declaration
  // number is spent on it.
  it("says in plain words what is missing, before a number is used", async () => {
    const id = await typed([
      { quantidade: 1, valorUnitario: 10 },
      { servicoId: "", servicoNome: "Aula", quantidade: 1, valorUnitario: 10, codigoTributacaoNacional: "080201" },
    ]);
    expect(await outcome(emit(id))).toContain("um só código de serviço");
    const note = await read(id);
    expect(note.situacao).toBe("SITUACAO_INCONSISTENTE");
    // An unused number would leave a gap in the series, hence the check that there is none.
    expect(note.rps?.numeroRps).toBeFalsy();
  });

  // Runs once with an answer that gets lost and once with a city hall that cannot be reached. In
  // both cases the user cannot know whether the note exists there, so it stays in process.
  it.each(["silent", "down"] as const)("notes each service once, whatever answer was lost (%s)", async (mode) => {
    const id = await typed([{ quantidade: 1, valorUnitario: 150 }]);
    be(mode);
    // Two clicks at the same time must end in the same state, not in two notes or an error for one
    // of them.
    const [first, second] = await Promise.all([emit(id), emit(id)]);
    expect([first.situacao, second.situacao]).toEqual(["SITUACAO_PROCESSANDO", "SITUACAO_PROCESSANDO"]);
    // While the answer is open the contents are locked, since the city hall may already have them.
    expect(await outcome(ask("PUT", `/nfse/${id}`, { nfse: { tomador } }))).toContain("não pode mais ser alterada");
    be("ok");
    await settleNotes(companies.store);
    const note = await read(id);
    expect(note.situacao).toBe("SITUACAO_AUTORIZADA");
    // The next note's number is exactly one higher. Had the same service been sent twice, a number
    // would be missing between the two.
    const next = await emit(await typed([{ quantidade: 1, valorUnitario: 150 }]));
    expect(Number(next.numero)).toBe(Number(note.numero) + 1);
  });

  // A page opened before a colleague's changes tries to issue. It shows 110.00 for the old
  // customer, while the stored note now has 10 x 110.00 = 1100.00 for the clinic, so the request
  // is refused and names both new facts.
  it("issues only what its page showed, and a page that typed nothing takes no colleague's work away", async () => {
    const id = await typed([{ quantidade: 1, valorUnitario: 110 }]);
    const page = await read(id);
    // Moves the faked clock, which does not run on its own, so that the colleague's changes are
    // later than the page.
    vi.setSystemTime(Date.now() + 5000);
    const other = { nome: "Clínica Beira Rio", cpfCnpj: "11222333000181", endereco };
    // The whole old page is sent, but the mask lets only the customer through.
    await ask("PUT", `/nfse/${id}`, { nfse: { ...page, tomador: other }, updateMask: { paths: ["tomador"] } });
    await ask("PUT", `/nfse/${id}/servicos/${page.servicos![0].id}`, {
      servico: { ...page.servicos![0], quantidade: 10 },
    });
    // Between R$ and the amount stands a character that may be a no-break space, so the pattern
    // takes any single one.
    expect(await outcome(ask("POST", "/nfse/emitir", { nfse: page }))).toMatch(
      /^CHANGED_MEANWHILE: .*Clínica Beira Rio, R\$.1\.100,00/,
    );
    // A page that is read afresh shows what is stored, so the same request now passes and keeps
    // the colleague's work.
    const { nfse } = await ask("POST", "/nfse/emitir", { nfse: await read(id) });
    expect(nfse).toMatchObject({ situacao: "SITUACAO_AUTORIZADA", tomador: other, total: 1100 });
  });

  // Both people opened the line at 1 x 110.00. The first saves the price 200.00, the second the
  // quantity 3, but with the old price in his form. Because seen shows that he did not touch the
  // price, the result is 3 x 200.00 = 600.00.
  it("two people at one line of a note: each keeps what he has changed", async () => {
    const id = await typed([{ quantidade: 1, valorUnitario: 110 }]);
    const [seen] = (await read(id)).servicos!;
    // The line is sent as the form holds it, with one change, and beside it the state in which the
    // form was opened.
    const save = (change: object) =>
      ask("PUT", `/nfse/${id}/servicos/${seen!.id}`, { servico: { ...seen, ...change }, seen });
    await save({ valorUnitario: 200 });
    await save({ quantidade: 3 });
    expect(await read(id)).toMatchObject({ total: 600, servicos: [{ quantidade: 3, valorUnitario: 200 }] });
  });

  // The first note is typed while the company is set to the Simples and shows no ISS. The settings
  // go back to normal before the copy is made, so the copy has 5% of 500.00, 25.00. The customer's
  // name comes from the register, where it has changed since.
  it("a copy is made on the company's terms of today, for the customer as the register has him", async () => {
    const context = companies.as("oficina.admin");
    const person = context.records(PersonSchema).create({
      name: "Ana Prado",
      cpfCnpj: "52998224725",
    });
    const config = context.records(ConfigSchema);
    // The old settings are kept whole, so that they can be written back in one step.
    const before = config.get("oficina");
    const dfe = { ...before.dfe, regimeTributario: "SIMPLES" };
    config.update("oficina", { ...before, dfe });
    const customer = { ...tomador, id: person.id, nome: "Ana Prado", email: "ana@antigo.example" };
    const id = await typed([{ quantidade: 1, valorUnitario: 500 }], { tomador: customer });
    const first = await read(id);
    config.update("oficina", before);
    context.records(PersonSchema).update(person.id!, { ...person, name: "Ana Prado Lima" });
    const { nfse } = await ask("POST", "/nfse/clone", { id });
    // The first note is checked too: had it not been under the Simples, the copy would prove
    // nothing.
    expect([first.optanteSimplesNacional, first.impostos?.issValor ?? 0]).toEqual([true, 0]);
    expect([Boolean(nfse.optanteSimplesNacional), nfse.impostos?.issValor]).toEqual([false, 25]);
    expect(nfse.tomador?.nome).toBe("Ana Prado Lima");
  });

  // The old note of 2 x 140.00 = 280.00 is replaced by one of 2 x 130.00 = 260.00. Both keep
  // existing, and each bears the number of the other.
  it("a note takes the place of another, and each names the other", async () => {
    const old = await emit(await typed([{ quantidade: 2, valorUnitario: 140 }]));
    // The request differs only in its reason, so the refusal of the first one is due to that text
    // and not to the contents.
    const request = (descricaoMotivo: string) =>
      ask<{ nfseOriginal: NfseJson; nfseNova: NfseJson }>("POST", "/nfse/substituir", {
        nfseIdOriginal: old.id,
        codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
        descricaoMotivo,
        novaNfse: { ...old, servicos: old.servicos!.map((item) => ({ ...item, valorUnitario: 130 })) },
      });
    expect(await outcome(request("Preço errado!!"))).not.toBe("done");
    // After the refusal the old note must be untouched, still authorised and still at 280.00.
    expect(await read(old.id!)).toMatchObject({ situacao: "SITUACAO_AUTORIZADA", total: 280 });
    const { nfseOriginal, nfseNova } = await request("O preço da hora estava errado");
    expect(nfseOriginal).toMatchObject({
      situacao: "SITUACAO_SUBSTITUIDA",
      total: 280,
      notaSubstituida: { numeroNfseSubstituta: nfseNova.numero },
    });
    expect(nfseNova).toMatchObject({
      situacao: "SITUACAO_AUTORIZADA",
      total: 260,
      notaSubstituta: { eSubstituidora: true, numeroNfseSubstituida: old.numero },
    });
    expect(nfseNova.id).not.toBe(old.id);
    // The answer was lost: the same request finds what it did.
    expect((await request("O preço da hora estava errado")).nfseNova.id).toBe(nfseNova.id);
  });

  // The old note is issued under the normal regime, with 5% of 998.00, which is 49.90. The company
  // then joins the Simples. A replacement that says it stays outside must show the same ISS and
  // not fall to zero.
  it("a note stays outside the Simples where it says so, also the one that replaces it", async () => {
    const config = companies.as("oficina.admin").records(ConfigSchema);
    const before = config.get("oficina");
    const regime = (regimeTributario: string) =>
      config.update("oficina", { ...before, dfe: { ...before.dfe, regimeTributario } });
    regime("NORMAL");
    const old = await emit(await typed([{ quantidade: 1, valorUnitario: 998 }]));
    regime("SIMPLES");
    const { nfseNova } = await ask<{ nfseNova: NfseJson }>("POST", "/nfse/substituir", {
      nfseIdOriginal: old.id,
      codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
      descricaoMotivo: "A descrição estava errada",
      novaNfse: { ...old, optanteSimplesNacional: false, obs: "Visita técnica" },
    });
    // The same holds for a new note that states its regime itself: the typed false wins over the
    // company's setting.
    const made = await ask<{ nfse: NfseJson }>("POST", "/nfse", { nfse: { tomador, optanteSimplesNacional: false } });
    // Put back before the checks, so that a failed one does not leave the wrong regime to the
    // tests after it.
    config.update("oficina", before);
    expect(Number(old.impostos?.issValor)).toBeGreaterThan(0);
    expect(nfseNova.impostos?.issValor).toBe(old.impostos?.issValor);
    expect([nfseNova, made.nfse].map((note) => Boolean(note.optanteSimplesNacional))).toEqual([false, false]);
  });

  // The regime changes between December and January. Notes of December have to keep the Simples
  // with its rate of 8, whether they were waiting, are typed later or are moved to that month. A
  // note of January gets 5% of 500.00, 25.00.
  it("what was done before the company changed its regime is noted as it was taxed then", async () => {
    const config = companies.as("oficina.admin").records(ConfigSchema);
    const before = config.get("oficina");
    const regime = (regimeTributario: string) =>
      config.update("oficina", {
        ...before,
        dfe: { ...before.dfe, regimeTributario, nfseConfig: { ...before.dfe?.nfseConfig, aliquotaSimplesNacional: 8 } },
      });
    // Reduces a note to the four values that depend on the regime. Missing values count as false
    // or zero, so a field that is left out and one that is empty compare as equal.
    const terms = ({ optanteSimplesNacional, ibsCbsHabilitado, aliquotaSimplesNacional, impostos }: NfseJson) => [
      Boolean(optanteSimplesNacional),
      Boolean(ibsCbsHabilitado),
      Number(aliquotaSimplesNacional ?? 0),
      Number(impostos?.issValor ?? 0),
    ];
    // Taken before the clock moves, so it remains a moment of December when it is used in January.
    const december = new Date().toISOString();
    const services = [{ quantidade: 1, valorUnitario: 500 }];
    regime("SIMPLES");
    // One note is issued in December, so that this month has a note under the old regime; the
    // second only waits as a draft.
    await emit(await typed(services));
    const waiting = await typed(services);
    vi.setSystemTime(new Date("2027-01-05T15:00:00Z"));
    // The clock and the settings are restored in finally, because a failed check here would
    // otherwise move all later tests into January.
    try {
      regime("NORMAL");
      const sent = await emit(waiting);
      // The form proposes today's regime before anybody types the month.
      const late = await read(await typed(services, { dataCompetencia: december, optanteSimplesNacional: false }));
      const today = await read(await typed(services));
      // The whole note of January is sent back with a day in December, and the regime has to
      // follow the month, not the values in the request.
      const { nfse: moved } = await ask("PUT", `/nfse/${today.id}`, { nfse: { ...today, dataCompetencia: december } });
      const inSimples = [true, false, 8, 0];
      expect([sent, late, moved].map(terms)).toEqual([inSimples, inSimples, inSimples]);
      expect(terms(today)).toEqual([false, true, 0, 25]);
    } finally {
      vi.setSystemTime(new Date("2026-12-21T15:00:00Z"));
      config.update("oficina", before);
    }
  });

  // While the replacement is on its way, the same request may be repeated and gives the same note.
  // A request with another price is refused, since the city hall may already hold the first one at
  // 80.00.
  it("takes no second contents for a note that is on its way, and fails for nobody who asks meanwhile", async () => {
    const old = await emit(await typed([{ quantidade: 1, valorUnitario: 91.07 }]));
    // Only the price varies between calls. Equal prices make an equal request.
    const replace = (valorUnitario: number) =>
      ask<{ nfseOriginal: NfseJson; nfseNova: NfseJson }>("POST", "/nfse/substituir", {
        nfseIdOriginal: old.id,
        codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
        descricaoMotivo: "O preço estava errado",
        novaNfse: { ...old, servicos: old.servicos!.map((item) => ({ ...item, valorUnitario })) },
      });
    be("silent");
    const { nfseNova } = await replace(80);
    // The system's own question is under way when people ask.
    const asking = settleNotes(companies.store);
    // The settling has been started but not awaited, so both ask at once. The user must get the
    // waiting note and no error.
    expect((await replace(80)).nfseNova).toMatchObject({ id: nfseNova.id, situacao: "SITUACAO_PROCESSANDO" });
    await asking;
    expect(await outcome(replace(60))).toContain("já está na prefeitura, no valor de R$ 80,00");
    be("ok");
    // With the city hall back, the repeated request completes the replacement under the id given
    // at first.
    expect(await replace(80)).toMatchObject({
      nfseOriginal: { situacao: "SITUACAO_SUBSTITUIDA" },
      nfseNova: { id: nfseNova.id, total: 80 },
    });
  });

  // Two notes are sent into silence, one sound and one with an unknown code. The decision comes
  // minutes later, when nobody is waiting at the page, so it has to reach the sender as a
  // notification.
  it("tells whoever sent a note what the city hall decided much later", async () => {
    be("silent");
    const id = await typed([{ quantidade: 1, valorUnitario: 33 }]);
    const wrong = await typed([
      { quantidade: 1, valorUnitario: 34, codigoTributacaoNacional: "999999", codigoNbs: "120018900" },
    ]);
    await emit(id);
    await emit(wrong);
    be("ok");
    // Five minutes later, as if the settling ran on its own after a while. The clock goes back
    // before the inbox is read.
    vi.setSystemTime(new Date("2026-12-21T15:05:00Z"));
    await settleNotes(companies.store);
    vi.setSystemTime(new Date("2026-12-21T15:00:00Z"));
    const inbox = JSON.stringify(await ask("POST", "/notifications/inbox", {}));
    // The authorised note and the refused one both have their message, and the refusal names its
    // code.
    expect(inbox).toContain("autorizada pela prefeitura");
    expect(inbox).toMatch(/recusada pela prefeitura.*E0310/);
  });

  // The cancellation is sent and its answer is lost. Until it is known, a replacement is refused,
  // because the note may no longer be valid.
  it("a cancellation whose answer was lost is found again, and nothing takes the note's place meanwhile", async () => {
    // The id is taken out of the rest, so that the old contents can be sent as a new note without
    // the old identity.
    const { id = "", ...old } = await emit(await typed([{ quantidade: 1, valorUnitario: 150 }]));
    const context = companies.as("oficina.admin");
    be("silent");
    expect(
      await outcome(cancelNote(context, id, "CODIGO_CANCELAMENTO_OUTROS", "Emitida para o cliente errado")),
    ).toContain("não respondeu ao cancelamento");
    be("ok");
    const replacing = ask("POST", "/nfse/substituir", {
      nfseIdOriginal: id,
      novaNfse: old,
      codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
      descricaoMotivo: "O preço estava errado",
    });
    expect(await outcome(replacing)).toContain("ainda espera a resposta");
    // The system asks again by itself. The cancellation that had got through is then entered with
    // the reason given at first.
    await settleCancellations(companies.store);
    expect(await read(id)).toMatchObject({
      situacao: "SITUACAO_CANCELADA",
      cancelamento: { motivo: "Emitida para o cliente errado" },
    });
  });

  // Runs in both orders. Whoever comes first succeeds, and the other is told what is going on
  // instead of overtaking him.
  it.each(["replaced", "cancelled"])("two people at once: the note that is being %s first stays so", async (first) => {
    const { id = "", ...old } = await emit(await typed([{ quantidade: 1, valorUnitario: 760 }]));
    // The steps are functions, so that each begins only when it is called. This also allows the
    // cancellation to be repeated at the end.
    const steps = {
      replaced: () =>
        outcome(
          ask("POST", "/nfse/substituir", {
            nfseIdOriginal: id,
            novaNfse: { ...old, servicos: [{ ...old.servicos![0], valorUnitario: 670 }] },
            codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
            descricaoMotivo: "O preço estava errado",
          }),
        ),
      cancelled: () =>
        outcome(
          ask("POST", "/nfse/cancelar", {
            id,
            codigoCancelamento: "CODIGO_CANCELAMENTO_OUTROS",
            motivoCancelamento: "Emitida para o cliente errado",
          }),
        ),
    };
    const isReplaced = first === "replaced";
    // A slow city hall keeps the first request open for 50 milliseconds, long enough for the
    // second to arrive in between.
    switchCounterpart(companies.store, "nfse", { mode: "slow", seconds: 0.05 });
    // Neither call is awaited here. The first has to be started before the second, for this order
    // decides who wins.
    const one = isReplaced ? steps.replaced() : steps.cancelled();
    const other = isReplaced ? steps.cancelled() : steps.replaced();
    expect([await one, await other]).toEqual([
      "done",
      expect.stringContaining(isReplaced ? "está sendo substituída" : "ainda espera a resposta"),
    ]);
    be("ok");
    const state = isReplaced ? "SITUACAO_SUBSTITUIDA" : "SITUACAO_CANCELADA";
    expect((await read(id)).situacao).toBe(state);
    // A late cancellation of the replaced note is refused by its state. Repeated on the cancelled
    // one, it ends well, as there is nothing left to do.
    expect(await steps.cancelled()).toMatch(isReplaced ? /Só uma nota AUTORIZADA/ : /^done$/);
  });

  // The first attempt gets no answer and the second completes it with the reason. The third finds
  // the note cancelled and still reports success, so an impatient user sees no error.
  it("cancels with a reason, once", async () => {
    const { id } = await emit(await typed([{ quantidade: 1, valorUnitario: 150 }]));
    const cancel = () =>
      ask("POST", "/nfse/cancelar", {
        id,
        codigoCancelamento: "CODIGO_CANCELAMENTO_SERVICO_NAO_PRESTADO",
        motivoCancelamento: "O cliente desistiu do serviço",
      });
    be("silent");
    expect(await outcome(cancel())).toContain("não respondeu ao cancelamento");
    be("ok");
    expect((await cancel()).nfse).toMatchObject({
      situacao: "SITUACAO_CANCELADA",
      cancelamento: { motivo: "O cliente desistiu do serviço" },
    });
    expect(await outcome(cancel())).toBe("done");
  });

  // The system remembers when a month's files went to the accountant. That mark has to vanish as
  // soon as the month changes, or the accountant would keep an outdated set.
  it("a month whose files the accountant has is to be sent again once a note of it is issued, cancelled or brought in", async () => {
    const known = await emit(await typed([{ quantidade: 1, valorUnitario: 150 }]));
    // Three ways in which a month changes after it was delivered. Each is a function, so that it
    // happens after the delivery made in the loop.
    const changes = {
      issued: async () => emit(await typed([{ quantidade: 1, valorUnitario: 150 }])),
      cancelled: () =>
        ask("POST", "/nfse/cancelar", {
          id: known.id,
          codigoCancelamento: "CODIGO_CANCELAMENTO_SERVICO_NAO_PRESTADO",
          motivoCancelamento: "O cliente desistiu do serviço",
        }),
      "brought in": () => importXml(asOther(known, 903)),
    };
    // Marks the month as delivered, with a packing step that the test provides and a sending step
    // that always reports sent.
    const deliver = (pack: () => Promise<unknown>) =>
      deliverXmls(companies.store, "oficina", ["2026-12"], pack, () => "sent");
    const deliveredAt = () => xmlDeliveredAt(companies.store, "oficina", "2026-12");
    for (const [name, change] of Object.entries(changes)) {
      await deliver(async () => {});
      await change();
      // The name stands in the comparison so that a failure tells which of the three changes left
      // the mark in place.
      expect([name, deliveredAt()]).toEqual([name, undefined]);
    }
    // Here the note is issued while the files are being packed. It may be missing in them, so this
    // delivery must leave no mark either.
    await deliver(changes.issued);
    expect(deliveredAt()).toBeUndefined();
    // What could not be sent leaves nothing that would have to be sent again.
    await outcome(deliver(() => Promise.reject(new Error("no files"))));
    expect(endXmlDelivery(companies.store, "oficina", "2026-12")).toBe(false);
  });
});

// Notes that are made from a sale and not typed. The shared sale has 2 x 150.00 less 10.00 of
// discount, so 290.00, and is read again after the service is added.
describe("from a sale", () => {
  const sale = async (): Promise<PedidoJson> => {
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: { tipo: "ped", pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address } },
    });
    // The line as the page sends it. The request below carries it under two names, service and
    // servico, with the sale's id beside it.
    const service = {
      servicoId: "oficina-hora",
      servicoNome: "Hora técnica",
      quantidade: 2,
      valorUnitario: 150,
      descontoValor: 10,
    };
    await ask("POST", `/pedidos/${pedido.id}/servicos`, {
      pedidoId: pedido.id,
      serviceId: `${pedido.id}1`,
      service,
      servico: service,
    });
    return (await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${pedido.id}`)).pedido;
  };
  // Asks for the note of a sale. With apenasGerar it remains a draft; otherwise it is also sent.
  // The sale comes back with the state of its note.
  const make = async ({ id }: PedidoJson, apenasGerar = false) =>
    (
      await ask<{ pedido: PedidoJson }>("POST", "/pedidos/gera-nf", {
        ids: [id],
        tipo: "nfse",
        apenasGerar,
        maisUma: true,
      })
    ).pedido;

  // The sale has no goods, so there is no other document that could carry the freight. The note
  // bears 290.00 + 35.00 = 325.00.
  it("bears the freight of work alone, which no other note would", async () => {
    const order = await sale();
    await ask("PUT", `/pedidos/${order.id}`, { pedido: { valorFrete: 35 }, updateMask: { paths: ["valorFrete"] } });
    const { nfseId } = await make(order, true);
    expect((await read(nfseId!)).total).toBe(325);
  });

  // The answer is missing at first, and the sale shows its note in process. Asking again must lead
  // to the same note, not to a second one for the same work.
  it("makes one note, whose number follows when the city hall answers late", async () => {
    const order = await sale();
    be("silent");
    const waiting = await make(order);
    expect(waiting).toMatchObject({ nfseSituacao: "PROCESSANDO", dfe: { nfse: { situacao: "PROCESSANDO" } } });
    expect((await make(order)).nfseId).toBe(waiting.nfseId);
    be("ok");
    await settleNotes(companies.store);
    // Nobody touched the sale after the settling, so number and key can only have come from the
    // note itself.
    const { pedido } = await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${order.id}`);
    const note = await read(waiting.nfseId!);
    expect(note.total).toBe(290);
    expect(pedido).toMatchObject({ nfseSituacao: "AUTORIZADA", nfseNumero: note.numero, nfseChave: note.chaveAcesso });
    // A sale with a valid note cannot be cancelled, and the message names the kind of note in the
    // way.
    expect(await outcome(ask("POST", `/pedidos/${order.id}/cancel`, { reason: "Engano" }))).toContain("NFS-e");
  });

  // The first draft is deleted, and a second note is issued for the same sale. If the first is
  // then restored, issuing it is refused, even though emit passes maisUma: this is a duplicate,
  // not a question.
  it("a draft that comes back from the bin says nothing again that another note has said meanwhile", async () => {
    const order = await sale();
    const first = (await make(order, true)).nfseId!;
    await ask("DELETE", `/nfse/${first}`);
    await make(order);
    // Restored through the records directly, as the bin would do it, without passing the rules of
    // the note.
    companies.as("oficina.admin").records(NfseSchema).restore(first);
    expect(await outcome(emit(first))).toContain("da mesma venda");
  });

  // As long as the note is a draft, the sale stays open to changes. With three hours in place of
  // two, it comes to 450.00 - 10.00 = 440.00, and the draft shows this without being made again.
  it("a typed note follows its sale, and blocks nothing", async () => {
    const order = await sale();
    const { nfseId = "", servicos = [] } = await make(order, true);
    const line = { ...servicos[0], quantidade: 3 };
    await ask("PUT", `/pedidos/${order.id}/servicos/${line.id}`, {
      pedidoId: order.id,
      id: line.id,
      serviceId: line.id,
      service: line,
      servico: line,
    });
    expect(await read(nfseId)).toMatchObject({ situacao: "SITUACAO_DIGITADA", total: 440 });
  });
});

// A colleague has issued a typed note of 213.00 for the same customer. The sale's own note has no
// link to it, so the system can only suspect a twin and ask. With maisUma the user confirms, and
// it goes out.
it("a note that a colleague has typed for the same work is asked about before the sale's own", async () => {
  const person = { nome: "Padaria Lua", cpfCnpj: "11222333000181" };
  const line = { servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 213 };
  await emit(await typed([line], { tomador: { ...person, endereco } }));
  const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa: { ...person, ...address }, servicos: [line] },
  });
  const issue = (more = {}) => outcome(ask("POST", "/pedidos/gera-nf", { ids: [pedido.id], tipo: "nfse", ...more }));
  expect(await issue()).toMatch(/^NOTA_IGUAL: .*213,00 para Padaria Lua/);
  expect(await issue({ maisUma: true })).toBe("done");
  // Who gets such notes every few days, as for sessions, is not asked about each of them.
  const session = await typed([line], { tomador: { ...person, endereco } });
  expect(await outcome(ask("POST", "/nfse/emitir", { nfse: { id: session } }))).toBe("done");
});

// The treatment costs 741.00, paid as 247.00 and 494.00. A typed note equal to one instalment may
// stand for part of the sale, so the note of the whole is asked about, and later the other
// instalment too.
it("a treatment whose instalments are noted one by one gets no note of the whole without a question, nor the other way round", async () => {
  const person = { nome: "Ana Prado", cpfCnpj: "52998224725" };
  const line = { servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1 };
  // Types and issues a note of one amount without maisUma, so that the question can appear. It
  // returns the text of the outcome.
  const issuePart = async (valorUnitario: number) => {
    const id = await typed([{ ...line, valorUnitario }], { tomador: { ...person, endereco } });
    return outcome(ask("POST", "/nfse/emitir", { nfse: { id } }));
  };
  const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa: { ...person, ...address }, servicos: [{ ...line, valorUnitario: 741 }] },
  });
  const method = { nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true };
  const { id: formaPagamentoId } = companies.as("oficina.admin").records(PaymentMethodSchema).create(method);
  // The two payments add up to the whole price, 247.00 + 494.00 = 741.00, and their amounts are
  // what a typed note is compared with.
  const payments = [247, 494].map((valorPago) => ({ formaPagamentoId, valorPago }));
  await ask("POST", `/pedidos/${pedido.id}/payments`, { payments });
  // The first instalment passes, as nothing has been noted for this customer that could match.
  expect(await issuePart(247)).toBe("done");
  const whole = (more = {}) => outcome(ask("POST", "/pedidos/gera-nf", { ids: [pedido.id], tipo: "nfse", ...more }));
  // The question names the amount of the instalment that was found, so that the user can recognise
  // it.
  expect(await whole()).toMatch(/^NOTA_IGUAL: .*parcela desta venda para Ana Prado, de R\$\s247,00/);
  expect(await whole({ maisUma: true })).toBe("done");
  // The other way round, the message speaks of the note of the whole sale and its 741.00.
  expect(await issuePart(494)).toMatch(/^NOTA_IGUAL: .*da venda inteira para Ana Prado, de R\$\s741,00/);
});

it("a work that is noted by half in advance gets a note of the rest at its end, once", async () => {
  const { pedido } = await soldHours();
  // Returns every service note of the sale, read afresh, so the number of notes is tested along
  // with their amounts.
  const make = async (apenasGerar = false) => {
    const request = { ids: [pedido.id], tipo: "nfse", apenasGerar, maisUma: true };
    const { pedido: order } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos/gera-nf", request);
    return Promise.all(serviceNotesOn(order).map(({ id }) => read(id)));
  };
  const [draft] = await make(true);
  const [line] = draft!.servicos!;
  const servico = { ...line, quantidade: 1, valorUnitario: 100 };
  await ask("PUT", `/nfse/${draft!.id}/servicos/${line!.id}`, { servico });
  await emit(draft!.id!);
  // A function, because the value has to be read again after each note.
  const left = () => orders(companies.as("oficina.admin")).get(pedido.id!).servicosSemNota;
  expect(left()).toBe(draft!.total! - 100);
  await make();
  // Once nothing is left, the field is absent and not zero.
  expect(left()).toBeUndefined();
  // The third request finds nothing to note and must add nothing: still one note of 100.00 and one
  // of 200.00.
  const notes = await make();
  expect(notes.map(({ situacao, total }) => [situacao, total])).toEqual([
    ["SITUACAO_AUTORIZADA", 100],
    ["SITUACAO_AUTORIZADA", draft!.total! - 100],
  ]);
});

// A discount of 15.00 or a price that is 0.02 lower makes the note smaller than the sale. Neither
// is work still to be noted, unlike a reduced quantity at another price, so the next request finds
// the same single note.
it.each([
  ["a discount", { descontoIncondicional: 15 }],
  ["a rounded price", { quantidade: 1, valorUnitario: -0.02 }],
])("%s in a note leaves nothing for a second one", async (_, typedIn) => {
  const { pedido } = await soldHours();
  const make = async (apenasGerar = false) => {
    const request = { ids: [pedido.id], tipo: "nfse", apenasGerar, maisUma: true };
    return serviceNotesOn((await ask<{ pedido: PedidoJson }>("POST", "/pedidos/gera-nf", request)).pedido);
  };
  const [{ id = "" } = {}] = await make(true);
  const draft = await read(id);
  const [line] = draft.servicos!;
  // The number in the table is a difference and not a price. For the rounded price, 300.00 - 0.02
  // gives 299.98 for a single unit; the discount case leaves the price at zero difference.
  const { valorUnitario = 0, ...more } = { valorUnitario: 0, ...typedIn };
  const servico = {
    ...line,
    ...more,
    valorUnitario: valorUnitario ? draft.total! + valorUnitario : line!.valorUnitario,
  };
  await ask("PUT", `/nfse/${id}/servicos/${line!.id}`, { servico });
  await emit(id);
  expect((await make()).map((note) => note.id)).toEqual([id]);
});

// The customer withholds 5% of 300.00, 15.00. After the cancellation, the new note of the same
// sale must withhold it again without being told, as this is a trait of the customer and not of
// the one document.
it("taxes that a customer withholds stay withheld on the note that follows a cancelled one", async () => {
  const { pedido } = await soldHours();
  const make = async (apenasGerar = false) => {
    const request = { ids: [pedido.id], tipo: "nfse", apenasGerar, maisUma: true };
    return read((await ask<{ pedido: PedidoJson }>("POST", "/pedidos/gera-nf", request)).pedido.nfseId!);
  };
  const draft = await make(true);
  await ask("PUT", `/nfse/${draft.id}`, { nfse: { ...draft, impostos: { issReter: true } } });
  const first = await make();
  // Cancelled through the shared function and not over the API, as the way there has its own
  // tests.
  await cancelNote(companies.as("oficina.admin"), first.id!, "CODIGO_CANCELAMENTO_OUTROS", "O endereço estava errado");
  const next = await make();
  expect(next.id).not.toBe(first.id);
  expect([first, next].map(({ impostos }) => impostos?.valorRetido)).toEqual([
    first.impostos!.issValor,
    first.impostos!.issValor,
  ]);
});

// The first month withholds 5% of 1000.00, 50.00, and 15.00 of income tax, 65.00 together. The
// contract is then renewed twice with no note for the month between. The third month must still
// find these choices, so it has to look further back than to the month before.
it("taxes that the customer of a contract withholds stay withheld after a month without a note", async () => {
  const admin = companies.as("oficina.admin");
  const servicos = [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 1000 }];
  const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: {
      ...{ tipo: "TIPO_CONTRACT", pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address }, servicos },
      contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
    },
  });
  // Makes the next cycle of a contract and gives its id, so that two calls can be nested to skip a
  // month.
  const renew = async (id = "") => (await ask<{ pedido: PedidoJson }>("POST", `/pedidos/${id}/clone`)).pedido.id!;
  const [draft] = notesFromOrders(admin, { ids: [pedido.id!] });
  await ask("PUT", `/nfse/${draft!.id}`, { nfse: { ...draft, impostos: { issReter: true, valorIr: 15 } } });
  await emit(draft!.id!);
  const [next] = notesFromOrders(admin, { ids: [await renew(await renew(pedido.id))] });
  expect(next!.impostos).toMatchObject({ issReter: true, valorIr: 15, valorRetido: 65 });
});

// A sale of hours for 300.00 and of advice for 480.00. The two have different codes, and as one
// note takes a single code, the sale needs two notes.
describe("of services with two codes", () => {
  // Registers the second service only for this group, with its NBS, under the fixed id advice.
  beforeAll(() => {
    const tributacao = { tributacaoId: "oficina-servicos", codigoServicoCodigo: "1719", codigoNbs: "113021100" };
    companies
      .as("oficina.admin")
      .records(ServicoSchema)
      .create({ nome: "Consultoria de cardápio", tributacao }, "advice");
  });
  const sold = async () => {
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: {
        tipo: "ped",
        pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address },
        servicos: [
          { servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 2, valorUnitario: 150 },
          { servicoId: "advice", servicoNome: "Consultoria de cardápio", quantidade: 1, valorUnitario: 480 },
        ],
      },
    });
    return pedido.id!;
  };
  // The sale lists its notes, and the list is read anew with each call.
  const noted = async (id: string) =>
    serviceNotesOn((await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${id}`)).pedido);
  const make = (id: string, apenasGerar = false) =>
    ask<{ pedido: PedidoJson }>("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfse", apenasGerar, maisUma: true });
  // Pairs the state that the sale shows with the total that the note itself has, in the order of
  // the list.
  const totals = async (id: string) =>
    Promise.all((await noted(id)).map(async (note) => [note.situacao, (await read(note.id)).total]));

  // Asking twice leaves two notes, not four. The sale can be cancelled only when neither of them
  // is valid any more.
  it("each gets its note, once, and the sale names both", async () => {
    const id = await sold();
    await make(id);
    await make(id);
    expect(await totals(id)).toEqual([
      ["AUTORIZADA", 300],
      ["AUTORIZADA", 480],
    ]);
    const [first, second] = await noted(id);
    const cancel = { codigoCancelamento: "CODIGO_CANCELAMENTO_OUTROS", motivoCancelamento: "A venda foi desfeita" };
    await ask("POST", "/nfse/cancelar", { id: first.id, ...cancel });
    // With the first one cancelled, the message must name the second, which is the one still in
    // the way.
    expect(await outcome(ask("POST", `/pedidos/${id}/cancel`, { reason: "Engano" }))).toContain(second.numero);
    await ask("POST", "/nfse/cancelar", { id: second.id, ...cancel });
    expect(await outcome(ask("POST", `/pedidos/${id}/cancel`, { reason: "Engano" }))).toBe("done");
  });

  // A further hour joins the draft of its code: 300.00 + 150.00 = 450.00, while the advice stays
  // at 480.00.
  it("a service that is added later goes into the draft of its code, or waits for a note of its own", async () => {
    const id = await sold();
    await make(id, true);
    const line = { servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 150 };
    await ask("POST", `/pedidos/${id}/servicos`, { pedidoId: id, service: line, servico: line });
    expect(await totals(id)).toEqual([
      ["DIGITADA", 450],
      ["DIGITADA", 480],
    ]);
    await make(id);
    expect((await totals(id)).map(([state]) => state)).toEqual(["AUTORIZADA", "AUTORIZADA"]);
    // What is charged once the notes are there goes on a further one.
    await ask("POST", `/pedidos/${id}/servicos`, { pedidoId: id, service: line, servico: line });
    await make(id);
    // After both were issued, another hour can no longer go into them. It gets a third note of
    // 150.00, and the first two keep their amounts.
    expect((await totals(id)).map(([, total]) => total)).toEqual([450, 480, 150]);
    // Whoever takes it off again reads which note to cancel.
    const { servicos = [] } = (await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${id}`)).pedido;
    // The service added last stands on the last note, so that note's number has to appear in the
    // refusal.
    const last = (await noted(id)).at(-1)!;
    expect(await outcome(ask("DELETE", `/pedidos/${id}/servicos/${servicos.at(-1)!.id}`))).toContain(
      `NFS-e ${last.numero} `,
    );
  });

  // A second stage of 900.00 shares the code of the hours and so lands in their draft. Somebody
  // takes it out there, since it is not done yet. A later change of its price in the sale must not
  // put it back.
  it("what is taken out of a draft waits for the next note, whatever else changes in the sale", async () => {
    const id = await sold();
    const stage = { servicoId: "oficina-hora", servicoNome: "Segunda etapa", quantidade: 1, valorUnitario: 900 };
    await ask("POST", `/pedidos/${id}/servicos`, { pedidoId: id, service: stage });
    await make(id, true);
    const [{ id: draft = "" }] = await noted(id);
    const { servicos = [] } = await read(draft);
    const next = servicos.find(({ servicoNome }) => servicoNome === "Segunda etapa")!;
    await ask("DELETE", `/nfse/${draft}/servicos/${next.id}`);
    // vendaItemId is the link from the note's line to the item of the sale. Through it, the price
    // is changed in the sale itself.
    const service = { ...stage, id: next.vendaItemId, valorUnitario: 950 };
    await ask("PUT", `/pedidos/${id}/servicos/${next.vendaItemId}`, { parentId: id, service });
    await make(id);
    // The issued notes do not contain the stage. It appears only with the next request, at its new
    // price of 950.00.
    expect((await totals(id)).map(([, total]) => total)).toEqual([300, 480]);
    await make(id);
    expect((await totals(id)).map(([, total]) => total)).toEqual([300, 480, 950]);
  });

  // The discount of 78.00 is 10% of 780.00, so the notes come to 270.00 and 432.00. An hour added
  // after issue costs its full 150.00: the discount is already used up on the first two, and a
  // share of it here would count twice.
  it("the discount of a sale stays on the notes that have it", async () => {
    const id = await sold();
    await ask("PUT", `/pedidos/${id}`, { id, pedido: { descontoValor: 78 }, updateMask: { paths: ["descontoValor"] } });
    await make(id);
    expect((await totals(id)).map(([, total]) => total)).toEqual([270, 432]);
    const line = { servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 150 };
    await ask("POST", `/pedidos/${id}/servicos`, { pedidoId: id, service: line, servico: line });
    await make(id);
    expect((await totals(id)).map(([, total]) => total)).toEqual([270, 432, 150]);
  });
});

// The valid note says one hour, and the sale still has two. The sale may be brought to one hour,
// and any other quantity is refused because it would contradict the note.
it("under a note that took another one's place, the sale may become what it says, and nothing else", async () => {
  const { pedido } = await soldHours();
  await ask("POST", "/pedidos/gera-nf", { ids: [pedido.id], tipo: "nfse", maisUma: true });
  const sold = () => ask<{ pedido: PedidoJson }>("GET", `/pedidos/${pedido.id}`);
  const old = await read((await sold()).pedido.nfseId!);
  // The service was taken out in the window, and put in again.
  const [{ vendaItemId: _, ...line }] = old.servicos!;
  const { mensagem } = await ask<{ mensagem: string }>("POST", "/nfse/substituir", {
    nfseIdOriginal: old.id,
    codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
    descricaoMotivo: "Foi uma hora, e não duas",
    novaNfse: { ...old, servicos: [{ ...line, quantidade: 1 }] },
  });
  // The message compares what the sale still charges, 300.00, with the note's 150.00.
  expect(mensagem).toMatch(/ainda cobra R\$.300,00 .* é de R\$.150,00/);
  const [own] = (await sold()).pedido.servicos!;
  const change = (quantidade: number) => {
    const service = { ...own, quantidade };
    const request = { pedidoId: pedido.id, id: own.id, serviceId: own.id, service, servico: service };
    return outcome(ask("PUT", `/pedidos/${pedido.id}/servicos/${own.id}`, request));
  };
  // Three hours lead away from the note. One hour matches it, and afterwards two would leave it
  // again.
  expect(await change(3)).toContain("NOTA_VALIDA");
  expect(await change(1)).toBe("done");
  expect(await change(2)).toContain("NOTA_VALIDA");
  expect((await sold()).pedido).toMatchObject({ valorTotal: 150, nfseSituacao: "AUTORIZADA" });
});

// The replacement changes both the customer and the price, to 2 x 120.00 = 240.00. As the city
// hall is silent, the answer to the request cannot tell the consequences, so they have to be found
// in the note later.
it("a note in another one's place says what is left to do in its sale, also when it is authorised later", async () => {
  const { pedido } = await soldHours();
  await ask("POST", "/pedidos/gera-nf", { ids: [pedido.id], tipo: "nfse", maisUma: true });
  const old = await read((await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${pedido.id}`)).pedido.nfseId!);
  be("silent");
  const { nfseNova } = await ask<{ nfseNova: NfseJson }>("POST", "/nfse/substituir", {
    nfseIdOriginal: old.id,
    codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
    descricaoMotivo: "Quem paga é a seguradora",
    novaNfse: {
      ...old,
      tomador: { ...old.tomador, id: "", nome: "Seguradora", cpfCnpj: "11222333000181" },
      servicos: old.servicos!.map((item) => ({ ...item, valorUnitario: 120 })),
    },
  });
  be("ok");
  await settleNotes(companies.store);
  // The text is made from the stored note, as its page would do it. It has to name both amounts
  // and the customer still standing in the sale.
  const news = serviceDebtNews(await read(nfseNova.id!));
  expect(news).toMatch(/ainda cobra R\$.300,00 .* é de R\$.240,00.* continua em nome de .*: troque o cliente/);
});

// The new note says 240.00 and the sale 300.00. A discount of 50.00 would leave 250.00 and is
// refused. One of 60.00 comes to exactly 240.00 and is accepted, though no price in the sale has
// changed.
it("under a note with a lower price the sale may get a discount that comes to the same", async () => {
  const { pedido } = await soldHours();
  await ask("POST", "/pedidos/gera-nf", { ids: [pedido.id], tipo: "nfse", maisUma: true });
  const { nfseId } = (await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${pedido.id}`)).pedido;
  const old = await read(nfseId!);
  await ask("POST", "/nfse/substituir", {
    nfseIdOriginal: old.id,
    codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
    descricaoMotivo: "Uma visita não foi feita",
    novaNfse: { ...old, servicos: old.servicos!.map((item) => ({ ...item, valorUnitario: 120 })) },
  });
  const discount = (descontoValor: number) =>
    outcome(
      ask("PUT", `/pedidos/${pedido.id}`, { pedido: { descontoValor }, updateMask: { paths: ["descontoValor"] } }),
    );
  expect([await discount(50), await discount(60)]).toEqual([expect.stringContaining("NOTA_VALIDA"), "done"]);
});

// The contract's balance has already given back 150.00, entered here directly as acertado. The new
// note is lower by the same 150.00, one hour in place of two, so nothing is left to say and the
// message is empty.
it("asks nobody to give back again what the balance of a contract has given back", async () => {
  const { context, pedido, sell } = await soldHours();
  await sell("contract-month");
  await ask("POST", "/pedidos/gera-nf", { ids: [pedido.id], tipo: "nfse", maisUma: true });
  const stored = orders(context).get(pedido.id!);
  // Written straight into the stored sale, which spares the test the whole settlement of a
  // contract.
  orders(context).update(pedido.id!, { ...stored, contract: { acertado: 150 } });
  const old = await read(stored.nfseId!);
  const { mensagem } = await ask<{ mensagem: string }>("POST", "/nfse/substituir", {
    nfseIdOriginal: old.id,
    codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
    descricaoMotivo: "O contrato acabou antes do fim do mês",
    novaNfse: { ...old, servicos: old.servicos!.map((item) => ({ ...item, quantidade: 1 })) },
  });
  expect(mensagem).toBe("");
});

// One note covers two sales, and its replacement keeps only the first line. The sale left out has
// no valid note, so the message names it and it can be cancelled. The other must remain authorised
// and open.
it("a sale that the new note leaves out has none any more, and can be cancelled", async () => {
  const [kept, left] = [(await soldHours()).pedido, (await soldHours()).pedido];
  await ask("POST", "/pedidos/gera-nf", { ids: [kept.id, left.id], tipo: "nfse" });
  const sold = async ({ id }: PedidoJson) => (await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${id}`)).pedido;
  const old = await read((await sold(left)).nfseId!);
  const { mensagem } = await ask<{ mensagem: string }>("POST", "/nfse/substituir", {
    nfseIdOriginal: old.id,
    codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
    descricaoMotivo: "O cliente não veio à segunda sessão",
    novaNfse: { ...old, servicos: old.servicos!.slice(0, 1) },
  });
  expect(mensagem).toBe(`Sem nota: Pedido Nº ${left.numero}. Cancele o que não foi prestado, ou gere outra nota.`);
  expect((await sold(left)).nfseSituacao).toBe("SUBSTITUIDA");
  await ask("POST", `/pedidos/${left.id}/cancel`, { reason: "Não veio" });
  expect(await sold(kept)).toMatchObject({ nfseSituacao: "AUTORIZADA", situacao: "PENDENTE" });
});

// Two sales are noted together, one of work and one of goods, and a note of each kind is asked for
// with both ids. Each sale must point only to the note that bears something of it; otherwise the
// goods would seem to have a note of services.
it("of sales that are noted together, each stands on the notes that bear something of it", async () => {
  const { context, pedido: work } = await soldHours();
  const { id: produtoId } = context.records(ProdutoSchema).create({ nome: "Filtro", un: "UN", valorUnitario: 90 });
  const { pedido: goods } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa: work.pessoa, produtos: [{ produtoId, quantidade: 1, valorUnitario: 90 }] },
  });
  for (const tipo of ["nfse", "nfe"])
    await ask("POST", "/pedidos/gera-nf", { ids: [goods.id, work.id], tipo, apenasGerar: true, maisUma: true });
  const notesOf = ({ id = "" }: PedidoJson) => {
    const { nfseId, nfeId } = orders(context).get(id);
    return [Boolean(nfseId), Boolean(nfeId)];
  };
  expect([notesOf(work), notesOf(goods)]).toEqual([
    [true, false],
    [false, true],
  ]);
});

it.each([
  ["the goods' note comes first", ["drink", "fee", "nfe", "nfse"], 550],
  ["the services' note comes first", ["drink", "fee", "nfse", "nfe"], 550],
  ["the nights were noted on arrival", ["nfse", "drink", "fee", "nfe"], 500],
  ["and their note was issued anew", ["nfse", "drink", "fee", "nfe", "cancel", "nfse"], 500],
  ["the nights were noted with their fee", ["fee", "nfse", "drink", "fee", "nfe"], 550],
])("a service fee on nights and a bottle is on each note for its part: %s", async (_, story, nights) => {
  const call = <T = { pedido: PedidoJson }>(verb: string, path: string, body: object = {}) =>
    ask<T>(verb, path, body, "degusta");
  const context = companies.as("degusta.admin");
  const bottle = { nome: "Vinho", un: "UN", valorUnitario: 90, ncm: "22042100", situacao: "ATIVO" };
  const { id: produtoId } = context.records(ProdutoSchema).create({
    ...bottle,
    tributacaoId: context.records(TributacaoSchema).create({ nome: "Vinho", cfopSaida: "5102" }).id,
  });
  const pessoa = { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address };
  const servicos = [{ servicoId: "degusta-hora", quantidade: 2, valorUnitario: 250 }];
  const { id = "" } = (await call("POST", "/pedidos", { pedido: { tipo: "ped", pessoa, servicos } })).pedido;
  const issueKind = (tipo: string) => call("POST", "/pedidos/gera-nf", { ids: [id], tipo });
  // The words in the table are names of these steps. A story is a list of them and is run in its
  // order, which is the whole difference between the cases.
  const steps: Record<string, () => Promise<unknown>> = {
    drink: () => call("POST", `/pedidos/${id}/produtos`, { productId: id, product: { produtoId, quantidade: 1 } }),
    fee: async () => {
      // The fee is reckoned from the present subtotal, so the same step gives 50.00 with the
      // nights alone and 59.00 once the bottle is there.
      const acrescimoValor = Number(orders(context).get(id).valorSubtotal) / 10;
      const updateMask = { paths: ["acrescimo_percentual", "acrescimo_valor"] };
      await call("PUT", `/pedidos/${id}`, { id, pedido: { acrescimoPercentual: 10, acrescimoValor }, updateMask });
    },
    nfe: () => issueKind("nfe"),
    nfse: () => issueKind("nfse"),
    cancel: () =>
      cancelNote(context, orders(context).get(id).nfseId!, "CODIGO_CANCELAMENTO_OUTROS", "Emitida com o texto errado"),
  };
  // Each step ends before the next begins, as each relies on the sale that the one before has
  // left.
  for (const step of story) await steps[step]!();
  const { nfeId = "", nfseId = "", valorTotal } = orders(context).get(id);
  const { nfe } = await call<{ nfe: NfeJson }>("GET", `/nfe/${nfeId}`);
  // The two notes must always add up to the sale's 649.00, whatever the order.
  expect([valorTotal, (await read(nfseId, "degusta")).total, nfe.total]).toEqual([649, nights, 649 - nights]);
});

// The meal of 90.00 has its own fee of 9.00. Put on the room's bill, it makes 500.00 + 99.00 =
// 599.00. The fee belongs to the meal, so the note of the nights stays at 500.00.
it("a meal that is put on a room leaves the price of its nights on their note", async () => {
  const call = (path: string, body: object) => ask<{ pedido: PedidoJson }>("POST", path, body, "degusta");
  const wine = { nome: "Vinho", valorUnitario: 90, ncm: "22042100", situacao: "ATIVO" };
  const { id: produtoId } = companies.as("degusta.admin").records(ProdutoSchema).create(wine);
  // Opens a sale at a numbered table or room, so that the two can be merged under one number
  // afterwards.
  const sit = async (number: number, more: PedidoJson) => {
    const pedido = { tipo: "ped", pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address }, ...more };
    return (await call("/pedidos", { pedido: { ...pedido, consumptionControl: { number } } })).pedido.id!;
  };
  const room = await sit(1, { servicos: [{ servicoId: "degusta-hora", quantidade: 2, valorUnitario: 250 }] });
  const fee = { acrescimoPercentual: 10, acrescimoValor: 9 };
  const meal = await sit(2, { produtos: [{ produtoId, quantidade: 1 }], ...fee });
  await call("/mesas/merge", { sources: [room, meal].map((orderId) => ({ orderId })), targetNumber: 1 });
  const { pedido } = await call("/pedidos/gera-nf", { ids: [room], tipo: "nfse", apenasGerar: true });
  expect([pedido.valorTotal, (await read(pedido.nfseId!, "degusta")).total]).toEqual([599, 500]);
});

// A building work has two stages of 9000.00, noted one at a time. Each note must say where the
// site is, and what was typed for one stage has to carry over to the next and to the following
// month of a contract.
it("each stage of a work is noted with its site, and its customer is not alarmed by the next one", async () => {
  const codes = { codigoServicoId: "070501".padStart(24, "0"), codigoServicoCodigo: "0705", codigoNbs: "101021100" };
  const tributacao = { tributacaoId: "oficina-servicos", ...codes };
  const service = { nome: "Reforma", un: "UN", valorUnitario: 9000, tributacao };
  const { id: servicoId } = companies.as("oficina.admin").records(ServicoSchema).create(service);
  const build = async (more = {}) => {
    const pessoa = { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address, ...more };
    // Two equal lines, so that one can be taken from the draft while the other is issued.
    const servicos = [1, 2].map(() => ({ servicoId, quantidade: 1 }));
    return (await ask<{ pedido: PedidoJson }>("POST", "/pedidos", { pedido: { tipo: "os", pessoa, servicos } })).pedido;
  };
  /** Issues a note of the next stage alone. */
  const stage = async ({ id }: PedidoJson, more: NfseJson = {}) => {
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos/gera-nf", {
      ids: [id],
      tipo: "nfse",
      apenasGerar: true,
    });
    const note = await read(pedido.nfseId!);
    // The draft holds what is still to be noted. All lines but the first are taken out, and they
    // wait for a later note.
    for (const line of note.servicos!.slice(1)) await ask("DELETE", `/nfse/${note.id}/servicos/${line.id}`);
    await ask("PUT", `/nfse/${note.id}`, { nfse: { ...note, ...more } });
    return emit(note.id!);
  };
  const records = companies.as("oficina.admin").records(PersonSchema);
  const { id: personId } = records.create({ name: tomador.nome, contacts: [{ email: "obra@x.example" }] });
  const work = await build({ id: personId });
  // The work lies in the customer's own city, so the address of the sale can serve as the site.
  expect((await stage(work)).xmlAutorizacao).toMatch(/<obra><end><CEP>30112010<.*Rua Pernambuco/);

  // The customer hears of the first stage on credit, and of no coming one that he has not paid.
  const method = { nome: "Medição", tipoPagamento: "CREDIARIO", lancarContasReceber: true };
  const { id: formaPagamentoId } = companies.as("oficina.admin").records(PaymentMethodSchema).create(method);
  for (const valorPago of [8000, 1000])
    await ask("POST", `/pedidos/${work.id}/payments`, { payments: [{ formaPagamentoId, valorPago }] });
  vi.setSystemTime(new Date("2026-12-21T20:00:00Z"));
  await ask("PUT", `/pedidos/${work.id}/servicos/${work.servicos![1]!.id}`, {
    service: { ...work.servicos![1], quantidade: 0.8 },
  });
  vi.setSystemTime(new Date("2026-12-21T15:00:00Z"));
  // Although the second stage was changed later that day, exactly one mail has gone out, that of
  // the purchase on credit.
  expect(mailsTo(companies.store, "obra@x.example").map(({ subject }) => subject)).toEqual([
    "Compra a prazo em Oficina",
  ]);

  const away = await build({ endCidade: "Contagem", endCidadeCodigo: "3118601", endCep: "32017900" });
  // This customer lives in another city than the company. The site can no longer be assumed, so
  // the user is asked.
  expect(await outcome(stage(away))).toContain("Onde é a obra?");
  const localPrestacao = { cidade: "Contagem", cidadeCodigo: "3118601", uf: "MG" };
  // City and code of the site are typed once. The next stage, issued without them, must show the
  // same ones.
  await stage(away, { localPrestacao, construcaoCivil: { codigoObra: "900112233475" } });
  expect(await stage(away)).toMatchObject({
    construcaoCivil: { codigoObra: "900112233475" },
    municipioIncidencia: { codigoMunicipio: "3118601" },
  });

  // A contract's next month is served in the same city, and its customer withholds the same taxes.
  const there = { ...address, endCidade: "Contagem", endCidadeCodigo: "3118601", endCep: "32017900" };
  const pessoa = { id: personId, nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...there };
  const contract = { recurrenceType: "MONTHLY", recurrenceIncrement: 1 };
  const { pedido: month } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "TIPO_CONTRACT", pessoa, contract, servicos: [{ servicoId, quantidade: 1 }] },
  });
  const impostos = { issReter: true, valorIr: 1.5 };
  // The amount withheld is taken from the first month's note and not written out, since the next
  // month has only to repeat it.
  const { valorRetido } = (await stage(month, { localPrestacao, impostos })).impostos!;
  const { pedido: next } = await ask<{ pedido: PedidoJson }>("POST", `/pedidos/${month.id}/clone`, {});
  expect(await stage(next)).toMatchObject({
    situacao: "SITUACAO_AUTORIZADA",
    localPrestacao,
    impostos: { ...impostos, valorRetido },
  });
});

// The contract is the child's, but the mother pays and is put on the first month's note by hand.
// The next cycle must propose her again. The contract itself still names the child, so she can
// only come from the earlier note.
it("who pays for a child's braces stands on the notes of all months once somebody has put her on one", async () => {
  const people = companies.as("oficina.admin").records(PersonSchema);
  const { id } = people.create({ name: "Caio Prado" });
  const mother = people.create({ name: "Elza Prado", cpfCnpj: "52998224725" });
  const servicos = [{ servicoId: "oficina-hora", quantidade: 1, valorUnitario: 181 }];
  const contract = { recurrenceType: "MONTHLY", recurrenceIncrement: 1 };
  const { pedido: month } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "TIPO_CONTRACT", pessoa: { id, nome: "Caio Prado", ...address }, contract, servicos },
  });
  const admin = companies.as("oficina.admin");
  const [note] = notesFromOrders(admin, { ids: [month.id!] });
  const tomador = { id: mother.id, nome: mother.name, cpfCnpj: mother.cpfCnpj, endereco };
  await ask("PUT", `/nfse/${note!.id}`, { nfse: { ...note, tomador } });
  // The first note is issued before the contract is renewed, so the choice is on a valid note and
  // not just on a draft.
  expect((await emit(note!.id!)).situacao).toBe("SITUACAO_AUTORIZADA");
  const { pedido: next } = await ask<{ pedido: PedidoJson }>("POST", `/pedidos/${month.id}/clone`, {});
  expect(notesFromOrders(admin, { ids: [next.id!] })[0]!.tomador).toMatchObject({ id: mother.id, nome: "Elza Prado" });
});

// The draft is made on 5 November and issued on 21 December. The note has to belong to the day on
// which its sale asks for it, since the draft's month may be closed by then.
it("the draft of a stage that is done weeks later is noted for the month in which its order asks for it", async () => {
  const pessoa = { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address };
  const servicos = [{ servicoId: "oficina-hora", quantidade: 1, valorUnitario: 90 }];
  const call = (path: string, body: object) => ask<{ pedido: PedidoJson }>("POST", path, body);
  vi.setSystemTime(new Date("2026-11-05T15:00:00Z"));
  const { id } = (await call("/pedidos", { pedido: { tipo: "os", pessoa, servicos } })).pedido;
  await call("/pedidos/gera-nf", { ids: [id], tipo: "nfse", apenasGerar: true });
  vi.setSystemTime(new Date("2026-12-21T15:00:00Z"));
  const { pedido } = await call("/pedidos/gera-nf", { ids: [id], tipo: "nfse" });
  const { situacao, dataCompetencia } = await read(pedido.nfseId!);
  expect([situacao, dayOf(dataCompetencia!)]).toEqual(["SITUACAO_AUTORIZADA", "2026-12-21"]);
});

// Three places at 690.00 are sold and one is given back, at different moments. A note made
// afterwards must bear two places, and a note made before can only be pointed out to the user.
it("of places in a course, the note bears those that were not given back", async () => {
  const context = companies.as("oficina.admin");
  context.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "coins");
  // The course is a product, but it has the code of a service, and so it stands on a note of
  // services. The book has goods' data instead.
  const servicoNfse = { codigoServicoCodigo: "1401", cnaeCodigo: "3314719" };
  const course = { nome: "Curso de solda", valorUnitario: 690, tributacaoId: "oficina-servicos", servicoNfse };
  const { id: produtoId } = context.records(ProdutoSchema).create({ ...course, situacao: "ATIVO" });
  const { id: book } = context.records(ProdutoSchema).create({ nome: "Livro", ncm: "49019900", situacao: "ATIVO" });
  // Sells three places, with further goods and a surcharge if given, and takes the whole price in
  // cash. Paying in full matters, as the return hands money back.
  const sell = async (more: PedidoProdutoJson[] = [], acrescimoValor = 0) => {
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: {
        tipo: "ped",
        pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address },
        produtos: [{ id: "place", produtoId, quantidade: 3 }, ...more],
        ...(acrescimoValor && { acrescimoPercentual: 10, acrescimoValor }),
      },
    });
    await ask("POST", `/pedidos/${pedido.id}/payments`, {
      payments: [{ formaPagamentoId: "coins", valorPago: pedido.valorTotal }],
    });
    return pedido.id!;
  };
  // Gives one place back and asks for its price in money.
  const giveBack = async (pedidoId: string) => {
    const itens = [{ vendaItemId: "place", quantidade: 1 }];
    const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
      pedidoId,
      itens,
    });
    return ask<FinalizaDevolucaoResponseJson>("POST", `/devolucao/${devolucao.id}/finaliza`, {
      devolverDinheiro: true,
    });
  };
  const note = async (id: string) => {
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfse" });
    return read(pedido.nfseId!);
  };
  // 3 x 690.00 less one leaves 1380.00, and 5% of it is 69.00. Returning before the note needs no
  // warning, so the list of notices is empty.
  const early = await sell();
  const { devolucao, avisos } = await giveBack(early);
  expect([devolucao!.valorDinheiro, avisos]).toEqual([690, []]);
  expect(await note(early)).toMatchObject({ total: 1380, impostos: { issValor: 69 } });

  // With the place, the customer gets its part of a percentage back.
  const others = [await sell([], 207), await sell([{ produtoId: book, quantidade: 1, valorUnitario: 90 }], 216)];
  // With 10% on top, a place is worth 690.00 + 69.00 = 759.00, and two make 1518.00. In the second
  // sale the surcharge of 216.00 also covers the book, but its part must neither be given back nor
  // stand on the note.
  for (const id of others)
    expect([(await giveBack(id)).devolucao!.valorDinheiro, (await note(id)).total]).toEqual([759, 1518]);

  const late = await sell();
  const { numero } = await note(late);
  // Now the note came first and still has three places. It cannot change by itself, so the notice
  // names its number and what to do.
  expect((await giveBack(late)).avisos).toEqual([
    `A NFS-e ${numero} ainda tem o que voltou. Cancele-a ou substitua-a.`,
  ]);
});

/** 300.00 of services for Rita, on credit, and their note with 15.00 of ISS withheld. */
async function soldHours() {
  const context = companies.as("oficina.admin");
  const methods = context.records(PaymentMethodSchema);
  // The method and the person have fixed ids and are made at the first call only, so the function
  // can be used by many tests.
  if (!methods.find("house")) {
    const parcelas = [30, 60, 90].map((dias, index) => ({ id: String(index), numeroParcela: index + 1, dias }));
    methods.create({ nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true, parcelas }, "house");
    context.records(PersonSchema).create({ name: "Rita Prado" }, "rita");
  }
  const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: { id: "rita", nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address },
      servicos: [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 2, valorUnitario: 150 }],
    },
  });
  // Returns the sale with functions bound to it, which tests call in the order they need. The
  // order of selling and issuing is just what several of them vary.
  return {
    context,
    pedido,
    // Only open titles. Paid or cancelled ones are left out, so an empty list means that she owes
    // nothing.
    debts: () =>
      debtsOfSale(context, orders(context).get(pedido.id!)).filter(({ situacao }) => situacao === "PENDENTE"),
    // Puts whatever is still owed on the sale into three instalments. The amount is read when
    // called: 300.00 at first, and 285.00 once 15.00 are withheld.
    sell: (id: string) =>
      ask("POST", `/pedidos/${pedido.id}/payments`, {
        payments: [
          {
            id,
            formaPagamentoId: "house",
            valorPago: orders(context).get(pedido.id!).divida,
            numeroParcelas: 3,
          },
        ],
      }),
    // Makes a draft, turns on the withholding of ISS and sends it. fields is taken out of the note
    // that was read, so that the request holds only the note's contents.
    issue: async () => {
      const request = { ids: [pedido.id], tipo: "nfse", apenasGerar: true };
      const id = (await ask<{ pedido: PedidoJson }>("POST", "/pedidos/gera-nf", request)).pedido.nfseId!;
      const { fields: _, ...note } = await read(id);
      await ask("PUT", `/nfse/${id}`, { nfse: { ...note, impostos: { ...note.impostos, issReter: true } } });
      return emit(id);
    },
    // A wrong customer as reason; the tests look at the debts that follow and not at this text.
    cancel: (id: string) =>
      ask("POST", "/nfse/cancelar", {
        id,
        codigoCancelamento: "CODIGO_CANCELAMENTO_OUTROS",
        motivoCancelamento: "Emitida para o cliente errado",
      }),
  };
}

// Three instalments of 100.00 each lose 5.00 when 15.00 are withheld, so 95.00. The result must be
// the same if the sale is put on credit only after the note.
it.each(["debt", "note"])(
  "withheld taxes are no debt of the customer, whether the %s was there first",
  async (first) => {
    const { context, pedido, debts, sell, issue, cancel } = await soldHours();
    const owed = () => debts().map(({ valorAberto }) => valorAberto);
    if (first === "debt") await sell(`a-${first}`);
    // Its boleto would ask for the tax as well.
    const [known] = debts();
    // Gives one instalment a boleto over the old amount. After the note it would ask for too much,
    // so it has to be gone.
    if (known)
      titles(context).update(known.id!, { ...known, boletoUrl: "/pagar/1", boletoVencimento: known.vencimento });
    const { id = "" } = await issue();
    if (first === "note") await sell(`a-${first}`);
    expect(owed()).toEqual([95, 95, 95]);
    expect(debts().map(({ boletoUrl }) => boletoUrl ?? "")).toEqual(["", "", ""]);
    // Sold anew under the same note, the tax is taken off once more, and once only.
    await ask("POST", `/pedidos/${pedido.id}/payments/a-${first}/cancel`, { reason: "Outras parcelas" });
    expect(owed()).toEqual([]);
    await sell(`b-${first}`);
    // The new instalments share 285.00, not 300.00, and the tax must not be taken off a second
    // time, which would give 90.00.
    expect(owed()).toEqual([95, 95, 95]);
    await cancel(id);
    // Sold for 285.00, the instalments stay, and the tax has a title of its own.
    expect([owed(), titlesOf(context, "NFE", pedido.id!).map(({ valor }) => valor)]).toEqual([[95, 95, 95], [15]]);
    expect(moneyFaults(context)).toEqual([]);
  },
);

// The three debts are gathered into one of 300.00, or into two of 150.00. The tax has to be taken
// from the debts that now stand for them, and given back there on cancellation.
it.each([
  ["merged", {}, [300]],
  ["renegotiated", { parcelas: 2, vencimento: "2027-03-10T03:00:00Z" }, [150, 150]],
])(
  "withheld taxes follow a debt that was %s, and who issues the note hears where it was paid",
  async (how, terms, whole) => {
    const gathered = async () => {
      const sold = await soldHours();
      await sold.sell(`${how}-${sold.pedido.id}`);
      const own = sold.debts();
      await ask("POST", "/contas/mescla", { ids: own.map(({ id }) => id), ...terms });
      // Follows the three own debts to what replaced them. The first three entries are those debts
      // themselves, so slicing them off leaves the new ones.
      const standing = () =>
        withSuccessors(
          sold.context,
          own.map(({ id }) => titles(sold.context).get(id!)),
        ).slice(3);
      return { ...sold, standing, owed: () => standing().map(({ valorAberto }) => valorAberto) };
    };
    const open = await gathered();
    expect(open.owed()).toEqual(whole);
    const { id = "" } = await open.issue();
    // 5% less: 285.00 in one debt, or 142.50 in each of two.
    expect(open.owed()).toEqual(whole.map((value) => value * 0.95));
    await open.cancel(id);
    expect(open.owed()).toEqual(whole);

    // Here the gathered debts are paid in full before the note exists. There is no debt left to
    // lower, so the 15.00 paid too much become a credit, told in the note's events.
    const paid = await gathered();
    for (const { id: title = "", valorAberto: valor } of paid.standing())
      bookPayment(paid.context, title, { valor, tipoPagamento: "PIX" });
    const { eventos = [] } = await paid.issue();
    expect(eventos.map(({ descricao }) => descricao).join()).toMatch(
      /O cliente pagou R\$\s15,00 a mais.+ carta de crédito nº/,
    );

    // Whatever is undone, and in whichever order, each debt is worth what she owes.
    const undo = ({ standing }: typeof open) =>
      ask("POST", "/contas/cancelar", { id: standing()[0].id, motivo: "Reunida por engano" });
    const values = (one: typeof open) => one.debts().map(({ valorAberto }) => valorAberto);
    const lowered = await gathered();
    const note = await lowered.issue();
    // Undoing the gathering while the note stands brings back the three old debts, at 95.00 and
    // not at the 100.00 they had when they were gathered.
    await undo(lowered);
    expect(values(lowered)).toEqual([95, 95, 95]);
    // They are gathered again at 285.00. Cancelling the note must then bring the sum back to
    // 300.00, and undoing once more gives three of 100.00.
    await ask("POST", "/contas/mescla", { ids: lowered.debts().map(({ id: title }) => title), ...terms });
    await lowered.cancel(note.id!);
    const cancelled = await read(note.id!);
    expect(cancelled.eventos!.at(-1)!.descricao).toMatch(/volta a dever R\$\s15,00/);
    // Only the sum is compared, since the 15.00 may be shared among the debts in more than one
    // way.
    expect(lowered.owed().reduce((sum, value) => sum! + value!, 0)).toBe(300);
    await undo(lowered);
    expect(values(lowered)).toEqual([100, 100, 100]);
    expect(moneyFaults(paid.context)).toEqual([]);
  },
);

// She paid 300.00 in cash, and the note then withholds 15.00. She has given that much too much and
// gets it as a credit.
it("who paid before his note withheld taxes gets back what he gave too much, also after another note has taken its place", async () => {
  const sold = await soldHours();
  sold.context.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "notes-cash");
  const payments = [{ id: "cash-first", formaPagamentoId: "notes-cash", valorPago: 300 }];
  await ask("POST", `/pedidos/${sold.pedido.id}/payments`, { payments });
  expect((await sold.issue()).eventos!.at(-1)!.descricao).toMatch(
    /O cliente pagou R\$\s15,00 a mais.+ carta de crédito nº/,
  );

  // 285.00 were paid. One hour costs 142.50 without its tax.
  const owing = await soldHours();
  await owing.sell("paid-later");
  const note = await owing.issue();
  for (const { id = "", valorAberto: valor } of owing.debts())
    bookPayment(owing.context, id, { valor, tipoPagamento: "PIX" });
  const { mensagem } = await ask<{ mensagem: string }>("POST", "/nfse/substituir", {
    nfseIdOriginal: note.id,
    codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
    descricaoMotivo: "Foi uma hora, e não duas",
    novaNfse: { ...note, servicos: note.servicos!.map((item) => ({ ...item, quantidade: 1 })) },
  });
  // One hour is 150.00 with 7.50 withheld, so 142.50 is owed. Of the 285.00 paid, 142.50 go back.
  // The message counts the tax as a discount of 7.50 and the return separately.
  expect(mensagem).toMatch(/desconto de R\$\s7,50 nas contas nº .+ Devolva a ele R\$\s142,50/);
});

// Notes that the system issues at a moment chosen in the sale. The first two tests ask isDue
// alone, with made-up sales and days; the others let issueDue run on stored ones.
describe("by themselves", () => {
  // An open sale made on 10 December that falls due on the 30th. The terms are what each case
  // varies.
  const cycle = (emissaoAutomatica: EmissaoAutomaticaJson, more: PedidoJson = {}): PedidoJson => ({
    situacao: "PENDENTE",
    createdAt: "2026-12-10T12:00:00Z",
    contract: { dueDate: "2026-12-30T03:00:00Z" },
    dfe: { emissaoAutomatica },
    ...more,
  });
  // Five days before the 30th is the 25th, so the 24th is too early. Day 20 lies after the sale
  // was made and counts in December. Day 5 had passed by then, so it means 5 January. Without
  // terms, or when waiting for a payment, the date alone makes nothing due.
  it.each([
    ["nothing was said", {}, "2026-12-30", false],
    ["paid", { momento: "MOMENTO_EMISSAO_PAGAMENTO" }, "2026-12-30", false],
    ["begun", { momento: "MOMENTO_EMISSAO_CRIACAO" }, "2026-12-10", true],
    ["too early", { momento: "MOMENTO_EMISSAO_DIAS_ANTES", diasAntes: 5 }, "2026-12-24", false],
    ["days before", { momento: "MOMENTO_EMISSAO_DIAS_ANTES", diasAntes: 5 }, "2026-12-25", true],
    ["day of this month", { momento: "MOMENTO_EMISSAO_DIA_DO_MES", diaDoMes: 20 }, "2026-12-20", true],
    ["day of the next month", { momento: "MOMENTO_EMISSAO_DIA_DO_MES", diaDoMes: 5 }, "2026-12-31", false],
    ["that day", { momento: "MOMENTO_EMISSAO_DIA_DO_MES", diaDoMes: 5 }, "2027-01-05", true],
  ] as [string, EmissaoAutomaticaJson, string, boolean][])("%s", (_, terms, day, due) =>
    expect(isDue(cycle(terms), day)).toBe(due),
  );

  // The cycle runs from 4 January to 4 February but exists since December. Day 25 must therefore
  // mean 25 January, not 25 December, and a note at the beginning waits for the 4th.
  it("the month's note waits for its month, though the cycle was made before", () => {
    const contract = { previousDueDate: "2027-01-04T03:00:00Z", recurrenceDueDate: "2027-02-04T03:00:00Z" };
    // Tries four days and keeps those on which the note would be due, so one comparison shows both
    // the first day and the ones before.
    const days = (terms: EmissaoAutomaticaJson) =>
      ["2026-12-25", "2027-01-03", "2027-01-04", "2027-01-25"].filter((day) => isDue(cycle(terms, { contract }), day));
    expect(days({ momento: "MOMENTO_EMISSAO_DIA_DO_MES", diaDoMes: 25 })).toEqual(["2027-01-25"]);
    expect(days({ momento: "MOMENTO_EMISSAO_CRIACAO" })).toEqual(["2027-01-04", "2027-01-25"]);
    // Changes the same object that each cycle is built from. The contract ends on the 3rd, a day
    // before its month begins, so there is nothing to note.
    Object.assign(contract, { status: "CONTRACT_STATUS_CANCELED", statusChangedAt: "2027-01-03T12:00:00Z" });
    expect(days({ momento: "MOMENTO_EMISSAO_CRIACAO" })).toEqual([]);
  });

  // The page sends an id for a note of goods that it cannot know. It must not be stored, while the
  // chosen moment has to be.
  it("a recurring sale notes its services once, and the page's other notes stay", async () => {
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: {
        tipo: "TIPO_CONTRACT",
        pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address },
        contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
        dfe: { emissaoAutomatica: { momento: "MOMENTO_EMISSAO_CRIACAO" }, nfe: { id: "forged" } },
        servicos: [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 150 }],
      },
    });
    expect(pedido.dfe?.nfe?.id).toBeFalsy();
    // Two rounds, as the system repeats its work. The second finds the note already there.
    for (let i = 0; i < 2; i++) await issueDue(companies.store);
    const { pedido: noted } = await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${pedido.id}`);
    expect(noted).toMatchObject({
      nfseSituacao: "AUTORIZADA",
      dfe: { emissaoAutomatica: { momento: "MOMENTO_EMISSAO_CRIACAO" } },
    });
  });

  // A payment method may say that its sales get no automatic note. This has to hold for a sale
  // paid with it even when the method is hidden afterwards, so it cannot be looked up only among
  // the visible ones.
  it("a month that was paid by a way without notes gets none after that way was deleted", async () => {
    const methods = companies.as("oficina.admin").records(PaymentMethodSchema);
    methods.create({ nome: "Permuta", tipoPagamento: "DINHEIRO", naoEmiteNfseAutomatica: true }, "swap");
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: {
        tipo: "TIPO_CONTRACT",
        pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address },
        contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
        dfe: { emissaoAutomatica: { momento: "MOMENTO_EMISSAO_DIAS_ANTES", diasAntes: 60 } },
        servicos: [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 151 }],
      },
    });
    await ask("POST", `/pedidos/${pedido.id}/payments`, { payments: [{ formaPagamentoId: "swap", valorPago: 151 }] });
    methods.hide("swap");
    await workOfDay(companies.store);
    await issueDue(companies.store);
    expect((await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${pedido.id}`)).pedido.nfseId).toBeFalsy();
  });

  // Somebody has typed and issued a note of 777.00 for the contract's customer. On the last day of
  // December the system would issue its own, but it leaves a draft and asks in the inbox, as it
  // cannot answer the question itself.
  it("a month whose note somebody has typed already gets no second one unasked, also after its draft was deleted", async () => {
    const moment = new Date();
    const admin = companies.as("oficina.admin");
    const pessoa = { nome: "Mercado Lua", cpfCnpj: "19131243000197" };
    const servicos = [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 777 }];
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: {
        ...{ tipo: "TIPO_CONTRACT", pessoa: { ...pessoa, ...address }, servicos },
        contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
        dfe: { emissaoAutomatica: { momento: "MOMENTO_EMISSAO_DIA_DO_MES", diaDoMes: 31 } },
      },
    });
    await emit(await typed([{ valorUnitario: 777, quantidade: 1 }], { tomador: { ...pessoa, endereco } }));
    vi.setSystemTime(new Date("2026-12-31T15:00:00Z"));
    // One round of the daily work. It returns every note for this customer's number, so a second
    // one would show.
    const issue = async () => {
      await workOfDay(companies.store);
      await issueDue(companies.store);
      return admin.records(NfseSchema).list({ match: { "tomador.cpfCnpj": pessoa.cpfCnpj }, limit: 0 });
    };
    const draft = (await issue()).find(({ situacao }) => situacao === "SITUACAO_DIGITADA");
    expect(
      inboxOf(admin, "oficina.admin")
        .map(({ body }) => body)
        .join(),
    ).toContain("Emitir mais uma?");
    // The draft names the sale it came from, which tells it apart from the typed one.
    expect(draft?.origens).toEqual([expect.stringContaining(pedido.id!)]);
    await ask("DELETE", `/nfse/${draft!.id}`);
    vi.setSystemTime(new Date("2027-01-09T15:00:00Z"));
    vi.stubEnv("ORBIVA_CBS", "8,8");
    // Deleting the draft is the user's answer. Days later, in January, only the typed note exists:
    // the system has not proposed it again. The variable is set so that a missing rate for the new
    // year cannot be what holds it back.
    expect(await issue()).toHaveLength(1);
    vi.unstubAllEnvs();
    vi.setSystemTime(moment);
  });

  // The reverse case: the automatic note of 1 December is there, and two weeks later somebody
  // types the same work. The distance of days must not hide it, because the contract's note covers
  // the month.
  it("who types the note of a contract's month that has one already is asked, also days later", async () => {
    const moment = new Date();
    const pessoa = { nome: "Mercado Sol", cpfCnpj: "11222333000181" };
    const servicos = [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 778 }];
    vi.setSystemTime(new Date("2026-12-01T15:00:00Z"));
    await ask("POST", "/pedidos", {
      pedido: {
        ...{ tipo: "TIPO_CONTRACT", pessoa: { ...pessoa, ...address }, servicos },
        contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
        dfe: { emissaoAutomatica: { momento: "MOMENTO_EMISSAO_CRIACAO" } },
      },
    });
    await issueDue(companies.store);
    vi.setSystemTime(new Date("2026-12-15T15:00:00Z"));
    const id = await typed([{ valorUnitario: 778, quantidade: 1 }], { tomador: { ...pessoa, endereco } });
    expect(await outcome(ask("POST", "/nfse/emitir", { nfse: { id } }))).toMatch(/^NOTA_IGUAL/);
    vi.setSystemTime(moment);
  });

  // The customer pays 150.00 and leaves, and the contract's balance gives money back. What was
  // served is no longer what the sale says, so the system makes a draft, leaves the amount to a
  // person and tells how much was returned.
  it("a month of which a part was given back waits as a draft for the amount that was served", async () => {
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: {
        tipo: "TIPO_CONTRACT",
        pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address },
        contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
        dfe: { emissaoAutomatica: { momento: "MOMENTO_EMISSAO_CRIACAO" } },
        servicos: [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 150 }],
      },
    });
    await ask("POST", `/pedidos/${pedido.id}/payments`, {
      payments: [{ formaPagamentoId: "notes-cash", valorPago: 150 }],
    });
    await ask("POST", `/pedidos/${pedido.id}/contract-status`, { status: "CONTRACT_STATUS_SUSPENDED", reason: "Saiu" });
    await ask("POST", `/pedidos/${pedido.id}/contract-balance`);
    await issueDue(companies.store);
    const { pedido: left } = await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${pedido.id}`);
    expect(left.nfseSituacao).toBe("DIGITADA");
    const told = inboxOf(companies.as("oficina.admin"), "oficina.admin").map(({ body }) => body);
    expect(told).toContainEqual(expect.stringMatching(/150,00 deste período foram devolvidos/));
  });

  // On the 11th the boleto is open and no note comes. It is paid on the 14th, and the round of the
  // 15th issues the note with the 14th as its day.
  it("the note of a month that is paid by boleto comes once the boleto is paid, and belongs to that day", async () => {
    const moment = new Date();
    const admin = companies.as("oficina.admin");
    const parcelas = [{ id: "1", numeroParcela: 1, dias: 5 }];
    const method = { nome: "Boleto", tipoPagamento: "BOLETO", lancarContasReceber: true, parcelas };
    admin.records(PaymentMethodSchema).create(method, "notes-boleto");
    const pessoa = admin.records(PersonSchema).create({ name: tomador.nome, cpfCnpj: tomador.cpfCnpj });
    vi.setSystemTime(new Date("2026-12-10T15:00:00Z"));
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: {
        tipo: "TIPO_CONTRACT",
        pessoa: { id: pessoa.id, nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address },
        contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
        dfe: { emissaoAutomatica: { momento: "MOMENTO_EMISSAO_PAGAMENTO" } },
        servicos: [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 150 }],
      },
    });
    const payments = [{ formaPagamentoId: "notes-boleto", valorPago: 150 }];
    const { pedido: billed } = await ask<{ pedido: PedidoJson }>("POST", `/pedidos/${pedido.id}/payments`, {
      payments,
    });
    // Runs the daily work as of that day and gives the day the note belongs to, or an empty value
    // if there is none.
    const issued = async (day: string) => {
      vi.setSystemTime(new Date(`${day}T15:00:00Z`));
      await workOfDay(companies.store);
      await issueDue(companies.store);
      const { nfseId } = (await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${pedido.id}`)).pedido;
      return nfseId && dayOf((await read(nfseId)).dataCompetencia!);
    };
    expect(await issued("2026-12-11")).toBeFalsy();
    vi.setSystemTime(new Date("2026-12-14T15:00:00Z"));
    const [debt] = debtsOfSale(admin, billed);
    // The due day is moved to the 21st with 4% off for paying before it. So 144.00 settle the
    // 150.00.
    const early = { descontoDiaPercentual: 4, vencimento: "2026-12-21T15:00:00Z" };
    await ask("PUT", `/contas/${debt!.id}`, { contas: early, updateMask: { paths: Object.keys(early) } });
    await ask("POST", "/contas/add-pagamento", {
      ...{ id: debt!.id, tipo: "rec" },
      pagamento: { formaPagamentoId: "notes-cash", valor: 144 },
    });
    expect(await issued("2026-12-15")).toBe("2026-12-14");
    // The note tells what the customer has paid in the end.
    const { nfseId } = (await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${pedido.id}`)).pedido;
    // The total stays 150.00. The 6.00 stand as a conditional discount and lower only the net
    // value, to 144.00.
    expect(await read(nfseId!)).toMatchObject({ total: 150, descontoCondicional: 6, impostos: { valorLiquido: 144 } });
    vi.setSystemTime(moment);
  });

  // The sale has 150.00 of services and 50.00 of goods, and 192.00 settle it. Of the 8.00 missing,
  // the services' share is 150 of 200, so 6.00. Without terms for an early payment the same 8.00
  // are no discount, and the note mentions none.
  it.each([
    ["for paying early, of which a part is for goods", { descontoDiaPercentual: 4 }, 6],
    ["of a tax that the customer has kept", {}, undefined],
  ])("a note tells no other discount than that of its services: %s", async (_, terms, told) => {
    const admin = companies.as("oficina.admin");
    const pessoa = admin.records(PersonSchema).create({ name: tomador.nome, cpfCnpj: tomador.cpfCnpj });
    const { id: produtoId } = admin.records(ProdutoSchema).create({ nome: "Filtro", valorUnitario: 50 });
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: {
        ...{ tipo: "os", pessoa: { id: pessoa.id, nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address } },
        produtos: [{ produtoId, quantidade: 1, valorUnitario: 50 }],
        servicos: [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 150 }],
      },
    });
    // Uses the boleto method that the test before has registered.
    const payments = [{ formaPagamentoId: "notes-boleto", valorPago: 200 }];
    const paid = await ask<{ pedido: PedidoJson }>("POST", `/pedidos/${pedido.id}/payments`, { payments });
    const [debt] = debtsOfSale(admin, paid.pedido);
    titles(admin).update(debt!.id!, { ...debt, ...terms });
    // isWhole closes the debt though 8.00 are missing, which makes the gap something the note has
    // to interpret.
    bookPayment(admin, debt!.id!, { formaPagamentoId: "notes-cash", valor: 192, isWhole: true });
    const [note] = notesFromOrders(admin, { ids: [pedido.id!] });
    expect(note!.descontoCondicional || undefined).toBe(told);
  });

  // The sale is paid first and told only afterwards to issue with the payment. That event lies in
  // the past, so the change itself has to make the note due.
  it("a month that was paid before its note was to come with the payment gets it too", async () => {
    const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: {
        tipo: "TIPO_CONTRACT",
        pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address },
        contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
        servicos: [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 150 }],
      },
    });
    const payments = [{ formaPagamentoId: "notes-cash", valorPago: 150 }];
    await ask("POST", `/pedidos/${pedido.id}/payments`, { payments });
    const dfe = { emissaoAutomatica: { momento: "MOMENTO_EMISSAO_PAGAMENTO" } };
    await ask("PUT", `/pedidos/${pedido.id}`, { pedido: { dfe }, updateMask: { paths: ["dfe"] } });
    await issueDue(companies.store);
    const { pedido: noted } = await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${pedido.id}`);
    expect(noted).toMatchObject({ dfe, nfseSituacao: "AUTORIZADA" });
  });

  // The first sale begins at 23:59:40 on 31 December in Brazil, and its note is issued 40 seconds
  // later, in the new year. It has to carry the old day, with the old year's rate.
  it("what became due before midnight belongs to that day, and what lacks the new year's rate waits for it", async () => {
    const moment = new Date();
    const sell = async (at: string, momento = "MOMENTO_EMISSAO_CRIACAO") => {
      vi.setSystemTime(new Date(at));
      const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
        pedido: {
          tipo: "TIPO_CONTRACT",
          pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address },
          contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
          dfe: { emissaoAutomatica: { momento } },
          servicos: [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 150 }],
        },
      });
      return pedido.id!;
    };
    // One round for a sale, returning its note's state and the day in the XML. Both are undefined
    // while there is no note.
    const issued = async (id: string) => {
      await issueDue(companies.store);
      const { pedido } = await ask<{ pedido: PedidoJson }>("GET", `/pedidos/${id}`);
      const note = pedido.nfseId ? await read(pedido.nfseId) : undefined;
      return [note?.situacao, xmlValue(note?.xmlAutorizacao, "dCompet")];
    };
    const late = await sell("2027-01-01T02:59:40Z");
    vi.setSystemTime(new Date("2027-01-01T03:00:20Z"));
    expect(await issued(late)).toEqual(["SITUACAO_AUTORIZADA", "2026-12-31"]);
    const next = await sell("2027-01-01T12:00:00Z");
    // For January no rate is known yet. Two rounds issue nothing, and yet the user hears of it
    // once, not once per round.
    for (let i = 0; i < 2; i++) expect(await issued(next)).toEqual([undefined, undefined]);
    const told = inboxOf(companies.as("oficina.admin"), "oficina.admin").filter(({ title }) =>
      title?.includes("esperam a alíquota"),
    );
    expect(told).toHaveLength(1);
    // Paid and due, but the payment is taken back while the note waits.
    const unpaid = await sell("2027-01-01T13:00:00Z", "MOMENTO_EMISSAO_PAGAMENTO");
    const payments = [{ id: "bounced", formaPagamentoId: "notes-cash", valorPago: 150 }];
    await ask("POST", `/pedidos/${unpaid}/payments`, { payments });
    await ask("POST", `/pedidos/${unpaid}/payments/bounced/cancel`, { reason: "Cheque sem fundos" });
    vi.stubEnv("ORBIVA_CBS", "8,8");
    // As soon as the rate is given, the waiting note goes out with its own day. The sale whose
    // payment bounced was due as well, but must be judged again and gets none.
    expect(await issued(next)).toEqual(["SITUACAO_AUTORIZADA", "2027-01-01"]);
    expect(await issued(unpaid)).toEqual([undefined, undefined]);
    vi.unstubAllEnvs();
    vi.setSystemTime(moment);
  });

  // The certificate ended on 22 December, and two notes fall due on the 23rd. They wait without a
  // state of their own, and both come in the first round after the renewal.
  it("notes that become due without a valid certificate come once it is renewed, and people hear of it once", async () => {
    const moment = new Date();
    const admin = companies.as("oficina.admin");
    // Puts a certificate with the given end in place of the present one, for the same company and
    // with the same password.
    const install = (until: string) => {
      const certificate = issue({ name: "OFICINA:12345678000276", until: new Date(until) });
      installCertificate(admin, pack([certificate]), "senha-a1");
    };
    install("2026-12-22T12:00:00Z");
    vi.setSystemTime(new Date("2026-12-23T15:00:00Z"));
    const servicos = [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 150 }];
    const ids: string[] = [];
    // Two sales, to see that one message covers both, and that neither is forgotten afterwards.
    for (const nome of ["Um", "Dois"]) {
      const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
        pedido: {
          ...{ tipo: "TIPO_CONTRACT", pessoa: { nome, cpfCnpj: tomador.cpfCnpj, ...address }, servicos },
          contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
          dfe: { emissaoAutomatica: { momento: "MOMENTO_EMISSAO_CRIACAO" } },
        },
      });
      ids.push(pedido.id!);
    }
    const issued = async () => {
      await issueDue(companies.store);
      const found = await Promise.all(ids.map((id) => ask<{ pedido: PedidoJson }>("GET", `/pedidos/${id}`)));
      return found.map(({ pedido }) => pedido.nfseSituacao || "");
    };
    // Repeated for the same reason as elsewhere: a round that fails in the same way again must not
    // tell it again.
    for (let i = 0; i < 2; i++) expect(await issued()).toEqual(["", ""]);
    const told = inboxOf(admin, "oficina.admin").filter(({ title }) => title?.includes("esperam o certificado"));
    expect(told).toHaveLength(1);
    vi.setSystemTime(new Date("2026-12-24T15:00:00Z"));
    install("2027-12-22T12:00:00Z");
    expect(await issued()).toEqual(["AUTORIZADA", "AUTORIZADA"]);
    vi.setSystemTime(moment);
  });

  // Simulates a gateway that did not run for a while. The work of the days since 20 November is
  // caught up, so the sales of 2 and 20 December get notes with their own days. The one of 2
  // October lies before that and gets none.
  it("a month gets its note as it begins, or once the gateway runs again, and no month of long ago does", async () => {
    const moment = new Date();
    const made = [];
    for (const day of ["2026-10-02", "2026-12-02", "2026-12-20"]) {
      vi.setSystemTime(new Date(`${day}T15:00:00Z`));
      const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", {
        pedido: {
          tipo: "TIPO_CONTRACT",
          pessoa: { nome: tomador.nome, cpfCnpj: tomador.cpfCnpj, ...address },
          contract: { recurrenceType: "YEARLY", recurrenceIncrement: 1 },
          dfe: { emissaoAutomatica: { momento: "MOMENTO_EMISSAO_CRIACAO" } },
          servicos: [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 150 }],
        },
      });
      // Takes away the entry that marks the sale as due, so that only the catching up can find it.
      companies.store.remove("gateway.NfseDue", "", pedido.id!);
      made.push(pedido.id!);
    }
    // Sets the last day whose work was done, from which the catching up begins.
    companies.store.put("gateway.TitlesDay", "", { id: "oficina", data: { day: "2026-11-20" } });
    vi.setSystemTime(new Date("2026-12-21T15:00:00Z"));
    await workOfDay(companies.store);
    await issueDue(companies.store);
    const orders = await Promise.all(made.map((id) => ask<{ pedido: PedidoJson }>("GET", `/pedidos/${id}`)));
    const notes = orders.map(({ pedido }) => pedido.nfseId && read(pedido.nfseId));
    // Each belongs to the month in which it was due.
    expect((await Promise.all(notes)).map((note) => note && xmlValue(note.xmlAutorizacao, "dCompet"))).toEqual([
      ...[undefined, "2026-12-02", "2026-12-20"],
    ]);
    vi.setSystemTime(moment);
  });
});

// Income tax of 15.00 was typed on a draft of 1000.00. When the price rises to 3000.00, it grows
// with it, 15.00 x 3 = 45.00. The discount of 100.00 is an amount and stays, so the total is
// 2900.00.
it("what the customer withholds on a draft follows the price of its sale", async () => {
  const servicos = [{ servicoId: "oficina-hora", servicoNome: "Hora técnica", quantidade: 1, valorUnitario: 1000 }];
  // A sale without a customer is enough here, as the note is never sent.
  const { pedido } = await ask<{ pedido: PedidoJson }>("POST", "/pedidos", { pedido: { tipo: "os", servicos } });
  const [{ id = "", impostos } = {}] = notesFromOrders(companies.as("oficina.admin"), { ids: [pedido.id!] });
  const nfse = { impostos: { ...impostos, valorIr: 15 }, descontoGeral: 100 };
  await ask("PUT", `/nfse/${id}`, { nfse, updateMask: { paths: Object.keys(nfse) } });
  const service = { ...pedido.servicos![0], valorUnitario: 3000 };
  await ask("PUT", `/pedidos/${pedido.id}/servicos/${service.id}`, { service });
  expect(await read(id)).toMatchObject({ total: 2900, impostos: { valorIr: 45 } });
});

// XML files and what is done with them: a month as a bundle, the import from elsewhere, the print
// and the sending to the customer.
describe("files", () => {
  // Four notes belong to November: 1710.00, 100.00, 70.00 and 30.00. The one of 70.00 is cancelled
  // at once and counts nowhere, so 3 notes with 1840.00 remain.
  it("a month holds what was authorised for it, as preview, file and mail", async () => {
    vi.setSystemTime(new Date("2026-11-30T15:00:00Z"));
    await emit(await typed([{ quantidade: 9, valorUnitario: 190 }]));
    // At 22:30 it is December in Greenwich already.
    vi.setSystemTime(new Date("2026-12-01T01:30:00Z"));
    await emit(await typed([{ quantidade: 1, valorUnitario: 100 }]));
    // Issues a note now and returns a function that cancels it. So one is cancelled at once and
    // the other after the link was made.
    const cancelled = async (valorUnitario: number) => {
      const { id } = await emit(await typed([{ quantidade: 1, valorUnitario }]));
      return () =>
        ask("POST", "/nfse/cancelar", {
          id,
          codigoCancelamento: "CODIGO_CANCELAMENTO_OUTROS",
          motivoCancelamento: "Emitida para o cliente errado",
        });
    };
    await (
      await cancelled(70)
    )();
    const cancelLater = await cancelled(30);
    vi.setSystemTime(new Date("2026-12-21T15:00:00Z"));
    const month = { mes: 11, ano: 2026, formato: "FORMATO_XML_COMPETENCIA_ZIP", incluirPdf: false };
    // The bounds are the first and the last second of November in Brazil, three hours behind UTC.
    // The note of 22:30 must lie within them.
    const { nfseList } = await ask<{ nfseList: NfseJson[] }>("POST", "/nfse/list", {
      situacao: ["SITUACAO_AUTORIZADA"],
      dataCompetenciaGte: "2026-11-01T03:00:00.000Z",
      dataCompetenciaLte: "2026-12-01T02:59:59.000Z",
      filter: { limit: 500 },
    });
    // sort without a comparison orders by text, so 1710 stands before 30.
    expect(nfseList.map(({ total }) => total).sort()).toEqual([100, 1710, 30]);
    const bundle = await ask<DownloadXmlCompetenciaResponseJson>("POST", "/nfse/download-xml-competencia", month);
    expect(bundle).toMatchObject({ quantidadeNfse: 3, valorTotal: 1840 });
    // The link is opened days later.
    await cancelLater();
    // The link's path is called without its first four characters, as the test client adds no
    // prefix. By then one more note is cancelled, and the file holds two: the bundle is made when
    // it is opened, not when it is linked.
    const { bytes } = await ask<Content>("GET", new URL(bundle.link!, "http://x").pathname.slice(4));
    expect(Object.keys(unzipSync(bytes))).toHaveLength(2);
    await ask("POST", "/nfse/envia-xml-competencia", { ...month, email: "contador@x.example" });
    const [mail] = mailsTo(companies.store, "contador@x.example");
    // The mail goes out after the second cancellation: 1840.00 - 30.00 = 1810.00.
    expect(mail.text).toContain("2 notas, no total de R$ 1.810,00");
    expect(await outcome(ask("POST", "/nfse/download-xml-competencia", { ...month, mes: 13 }))).not.toBe("done");
  });

  // Four files in one archive, one for each outcome: a note of the company that is new, one it has
  // already, one issued by another company, and one that is no note at all.
  it("takes its own notes from XML, and no stranger's", async () => {
    const known = await emit(await typed([{ quantidade: 1, valorUnitario: 150 }]));
    const stranger = await emit(await typed([{ quantidade: 1, valorUnitario: 400 }], {}, "degusta"), "degusta");
    // Under its new key the note also gets a person as customer: the number is exchanged first,
    // then its element from company to person.
    const other = asOther(known, 900)
      .replace("11444777000161", "52998224725")
      .replace("<CNPJ>52998224725</CNPJ>", "<CPF>52998224725</CPF>");
    const zip = zipSync({
      "a.xml": strToU8(other),
      "b.xml": strToU8(known.xmlAutorizacao!),
      "c.xml": strToU8(stranger.xmlAutorizacao!),
      "d.xml": strToU8("<a/>"),
    });
    const send = () =>
      ask<ImportaXmlResponseJson>("POST", "/nfse/importa-xml", {
        arquivoBase64: Buffer.from(zip).toString("base64"),
        extensao: "zip",
        importaTomador: true,
      });
    const result = await send();
    expect(result).toMatchObject({ totalImportadas: 1, totalAtualizadas: 1, totalIgnoradas: 1, totalErros: 1 });
    const [imported] = result.nfseList!;
    expect(imported).toMatchObject({
      numero: "900",
      total: 150,
      importada: true,
      tomador: { cpfCnpj: "52998224725", endereco: { municipio: "Belo Horizonte", uf: "MG" } },
    });
    // importaTomador also registers the customer, so the imported note has the id of a person.
    expect(imported.tomador!.id).toBeTruthy();
    // The known note must keep its number and its lines, although its file was read again.
    expect(await read(known.id!)).toMatchObject({ numero: known.numero, servicos: known.servicos });
    // Sent once more, nothing is new: the first file now counts as an update too.
    expect(await send()).toMatchObject({ totalAtualizadas: 2 });
    // A month's file is longer than any typed text may be.
    expect(await importXml(known.xmlAutorizacao + " ".repeat(900_000))).toMatchObject({ totalAtualizadas: 1 });
  });

  // A note waits for its answer, and the user brings its file from the city hall's pages. The
  // import must complete the waiting note instead of adding a second one for the same declaration.
  it("the file of a note whose answer is missing is the answer", async () => {
    const id = await typed([{ quantidade: 1, valorUnitario: 61 }]);
    be("silent");
    await emit(id);
    // The city hall has it, and shows it on its pages.
    const twin = await typed([{ quantidade: 1, valorUnitario: 61 }]);
    be("ok");
    const { rps, serie } = await read(id);
    const other = await emit(twin);
    // The file is made from an equal note by putting in the declaration number of the waiting one,
    // which is what the import has to recognise it by.
    const xml = other.xmlAutorizacao!.replaceAll(`<nDPS>${other.rps!.numeroRps}<`, `<nDPS>${rps!.numeroRps}<`);
    const count = async () => (await ask<{ nfseList: NfseJson[] }>("POST", "/nfse/list", {})).nfseList.length;
    const before = await count();
    expect(await importXml(asOther({ ...other, xmlAutorizacao: xml }, 977))).toMatchObject({ totalAtualizadas: 1 });
    await settleNotes(companies.store);
    // The later settling must not overwrite what the file has brought: number 977 stays.
    expect(await read(id)).toMatchObject({ situacao: "SITUACAO_AUTORIZADA", numero: "977", serie });
    expect(await count()).toBe(before);
  });

  // An old note and its replacement are both imported, the newer first. As soon as the older
  // arrives, the two must be linked, or the same services would count twice.
  it("of two notes for the same services one counts, also when both come from files", async () => {
    const first = await emit(await typed([{ quantidade: 1, valorUnitario: 150 }]));
    const { nfseNova } = await ask<{ nfseNova: NfseJson }>("POST", "/nfse/substituir", {
      nfseIdOriginal: first.id,
      novaNfse: { ...first, servicos: [{ ...first.servicos![0], valorUnitario: 170 }] },
      codigoMotivo: "CODIGO_MOTIVO_SUBSTITUICAO_OUTROS",
      descricaoMotivo: "Valor errado na primeira nota",
    });
    const second = await read(nfseNova.id!);
    const old = asOther(await read(first.id!), 9001).replace(/<nDPS>\d+/, "<nDPS>5000");
    // Takes the key that the old file has under its new number and puts it into the newer file,
    // which names the note it replaces by this key.
    const oldKey = /Id="NFS(\d+)/.exec(old)![1]!;
    const next = asOther(second, 9002).replaceAll(first.chaveAcesso!, oldKey);
    // The later month came first.
    const [b, a] = [await importXml(next), await importXml(old)].map(({ nfseList }) => nfseList![0]!.id!);
    expect(await read(a!)).toMatchObject({
      situacao: "SITUACAO_SUBSTITUIDA",
      notaSubstituida: { nfseIdSubstituta: b, numeroNfseSubstituta: "9002" },
    });
    expect((await read(b!)).notaSubstituta).toMatchObject({ nfseIdSubstituida: a, numeroNfseSubstituida: "9001" });
    // Its own number was used elsewhere.
    expect((await emit(await typed([{ quantidade: 1, valorUnitario: 1 }]))).rps?.numeroRps).toBe("5001");
    // What the file does not know stays, though it is to be replaced.
    await ask("POST", "/nfse/importa-xml", {
      arquivoBase64: Buffer.from(second.xmlAutorizacao!).toString("base64"),
      extensao: "xml",
      modoAtualizacao: "IMPORTA_XML_MODO_SUBSTITUIR",
    });
    const { rps, notaSubstituta, impostos } = second;
    // Even in the replacing mode, what the XML does not contain is kept from the stored note.
    expect(await read(second.id!)).toMatchObject({ rps, notaSubstituta, impostos });
  });

  // Printed before and after the company moves to another city. The two prints must be equal,
  // since a document shows what was true when it was issued.
  it("is printed with the address that the company had when it was issued", async () => {
    const { id } = await emit(await typed([{ quantidade: 1, valorUnitario: 150 }]));
    const print = async () => (await ask<{ data: string }>("POST", "/nfse/imprimir", { ids: [id] })).data;
    const before = await print();
    expect(before).toContain("Rua Pernambuco, 850, Savassi");
    const { orgs, orgId } = companies.as("oficina.admin");
    const org = orgs.get(orgId);
    orgs.update(orgId, { ...org, endEndereco: "Rua Nova", endCidade: "Contagem", endCidadeCodigo: "3118601" });
    expect(await print()).toBe(before);
    // The company gets its address back, because the tests after this one use the same record.
    orgs.update(orgId, org);
  });

  // One note goes out by mail and WhatsApp. The number typed with brackets and dashes is reduced
  // to its digits for the message, but the note's event keeps it as typed.
  it("goes to the customer by mail, and behind a link that opens no other note", async () => {
    const [one, two] = [
      await emit(await typed([{ quantidade: 1, valorUnitario: 150 }])),
      await emit(await typed([{ quantidade: 1, valorUnitario: 99 }])),
    ];
    const sent = await ask<EnviaXmlNfseResponseJson>("POST", "/nfse/envia-xml", {
      ids: [one.id],
      email: "ana@quieto.example",
      whatsappNumero: "(31) 98888-7777",
    });
    expect(sent).toMatchObject({ falhas: [], whatsappWebEnvios: [{ numero: "31988887777" }] });
    vi.setSystemTime(new Date("2026-12-21T15:01:00Z"));
    // Read a minute later, the note shows both ways by which it went, each with its recipient.
    expect((await read(one.id!)).eventos!.map(({ tipo, destinatario }) => [tipo, destinatario])).toEqual([
      ["TIPO_EVENTO_NFSE_WHATSAPP", "(31) 98888-7777"],
      ["TIPO_EVENTO_NFSE_EMAIL_ENVIADO", "ana@quieto.example"],
    ]);
    vi.setSystemTime(new Date("2026-12-21T15:00:00Z"));
    // In his own WhatsApp the user chooses to whom it goes.
    const chat = await ask<EnviaXmlNfseResponseJson>("POST", "/nfse/envia-xml", { ids: [two.id], canal: "whatsapp" });
    // Without a number, the message text with the link is returned for the user to send. The event
    // then has no recipient, as the system does not know him.
    expect(chat.whatsappWebMessage).toContain(chat.publicDownloadLink);
    expect((await read(two.id!)).eventos).toMatchObject([{ tipo: "TIPO_EVENTO_NFSE_WHATSAPP", destinatario: "" }]);
    expect(await outcome(ask("POST", "/nfse/envia-xml", { ids: [two.id] }))).toContain("Informe o e-mail");
    // The address on the note is somebody else's by now.
    const people = companies.as("oficina.admin").records(PersonSchema);
    const bia = people.create({ name: "Bia Reis", contacts: [{ id: "1", email: "bia@antigo.example" }] });
    const hers = await emit(
      await typed([{ quantidade: 1, valorUnitario: 80 }], { tomador: { ...tomador, id: bia.id, nome: bia.name } }),
    );
    people.update(bia.id!, { ...bia, contacts: [{ id: "1", email: "bia@novo.example" }] });
    const astray = { ids: [hers.id], email: "bia@antigo.example" };
    // The address is an old one of this customer, whose record has a new one by now. The mail is
    // held back, and the failure names the present address.
    expect((await ask<EnviaXmlNfseResponseJson>("POST", "/nfse/envia-xml", astray)).falhas).toEqual([
      expect.stringContaining("agora tem bia@novo.example"),
    ]);
    // The token is the last part of the public link. It opens the note it was made for, and with
    // the id of the other note it is refused.
    const token = sent.publicDownloadLink!.split("/").at(-1);
    const open = (id: string) =>
      ask<AbreLinkDownloadResponseJson>("POST", "/public/notas-servico", { token, id, tipo: "TIPO_DOWNLOAD_PDF" });
    expect((await open(one.id!)).arquivo?.contentType).toBe("application/pdf");
    expect(await outcome(open(two.id!))).toContain("não faz parte do link");
  });
});

// The table comes as a spreadsheet writes it: in Latin-1, with semicolons, and with 107 where the
// code was 0107. The zeros have to be restored, and item 1, subitem 7 and part 1 give the national
// code 010701.
it("a table saved by a spreadsheet keeps ids, zeros and accents, and belongs to its company", async () => {
  const table = "CODIGO;NOME;ITEM;SUBITEM;DESDOBRO_NACIONAL;CNAES\n107;Suporte técnico próprio;1;7;1;6209100";
  const send = () =>
    ask<{ result: string }>("POST", "/dfe/nfse-servico/importa", {
      arquivoBase64: Buffer.from(table, "latin1").toString("base64"),
      substituirExistente: true,
    });
  const rows = async (org: string) =>
    (await ask<{ servicoList: CodeJson[] }>("POST", "/dfe/nfse-servico/list", { filter: { main: "010701" } }, org))
      .servicoList;
  const [before] = await rows("oficina");
  expect((await send()).result).toContain("1 linha importada");
  // The row keeps the id it had, so services that refer to it stay valid.
  expect(await rows("oficina")).toMatchObject([
    { id: before.id, codigo: "0107", codigoNacional: "010701", nome: "Suporte técnico próprio" },
  ]);
  // The other company still reads the standard name, so the import has changed only the importer's
  // view.
  expect((await rows("degusta"))[0].nome).toBe(before.nome);
});

// The search takes a code with dots, with or without its leading zero, a national code, part of a
// name, or a seven-digit number. The expected row must come first, as users take the top entry.
it.each([
  ["14.01", "140101"],
  ["1.07", "010701"],
  ["040802", "040802"],
  ["fisio", "040802"],
  ["7112000", "070101"],
])("finds a service code by %s", async (main, national) => {
  const { servicoList } = await ask<{ servicoList: CodeJson[] }>(
    "POST",
    "/dfe/nfse-servico/list",
    { filter: { main, limit: 5 } },
    "degusta",
  );
  expect(servicoList[0].codigoNacional).toBe(national);
});

// The batch is found by its note, by its protocol or by both together. If the protocol belongs to
// another note, the request fails instead of silently preferring one of the two.
it("a batch is asked for by its note or its protocol, and never by that of another note", async () => {
  const [one, other] = [
    await emit(await typed([{ quantidade: 1, valorUnitario: 90 }])),
    await emit(await typed([{ quantidade: 1, valorUnitario: 80 }])),
  ];
  const protocolo = one.rps?.protocolo;
  // Turns both outcomes into one text, the id of the note found or the message of the error, so
  // that they can be compared in the same way.
  const batch = (request: object) =>
    ask<ConsultarLoteResponseJson>("POST", "/nfse/consultar-lote", request).then(
      ({ nfse }) => nfse![0].id,
      ({ message }: Error) => message,
    );
  expect(protocolo).toBeTruthy();
  expect([await batch({ id: one.id }), await batch({ protocolo }), await batch({ id: one.id, protocolo })]).toEqual(
    Array(3).fill(one.id),
  );
  expect(await batch({ id: other.id, protocolo })).toMatch("O protocolo não é o da");
  expect(await batch({})).toMatch("Informe a nota ou o protocolo");
});

// A standard code is missing, another was removed by somebody, and the table is marked as filled
// long ago. Filling again must bring the first and leave the second removed.
it("standard codes that came later reach those who are at work, and removed ones stay away", () => {
  const store = companies.store;
  const [kind, gone] = ["nfseservico.Servico", "990401".padStart(24, "0")];
  const known = store.get(kind, "", gone)!;
  // Marks the row as deleted and keeps it in the store. That is how the filling can tell a removed
  // code from one that never arrived.
  store.put(kind, "", { ...known, deletedAt: new Date().toISOString() });
  store.remove(kind, "", "990301".padStart(24, "0"));
  // An older moment than the present table makes the filling run; with the present mark it would
  // have nothing to do.
  store.put("gateway.FiscalTables", "", { id: kind, data: { at: "2026-11-01T00:00:00Z" } });
  fillCodes(store);
  expect(store.get(kind, "", "990301".padStart(24, "0"))?.data).toMatchObject({ codigoNacional: "990301" });
  expect(store.get(kind, "", gone)?.deletedAt).toBeTruthy();
  // Puts the removed code back, as the store is shared.
  store.put(kind, "", known);
});
