/*
 * Drives the manifest calls by path, as a client would, against test companies and a simulated
 * authority. `be` sets how that authority behaves, `made` stores a draft trip, and `sent` issues
 * it. Waiting work is finished by calling the settle functions directly, so no test waits for a
 * timer. All tests share one store, and an authorised manifest blocks the next one of its plate
 * until it is closed, so most tests use a plate of their own.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { CteSchema } from "#schema/cte/cte_pb.js";
import type { MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import type { AbreLinkDownloadResponseJson, EnviaEmailWhatsappResponseJson } from "#schema/mdfe/service_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { STATE } from "../../../src/modules/transport/shared/ladingCodes.ts";
import { validaMdfe } from "../../../src/modules/transport/shared/manifestChecks.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import type { Refusal } from "../../core/errors.ts";
import { mailsTo } from "../../core/outbox.ts";
import { outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { readXml, textAt } from "../../core/xml.ts";
import { inboxOf } from "../../core/notifications.ts";
import { readXmlFile } from "../nfe/shared/xmlFiles.ts";
import { knownManifest, rememberManifest } from "./manifestAuthority.ts";
import { settleManifestSteps, settleManifests } from "./manifestEmission.ts";
import { keyFor, makeCarriers } from "./testing.ts";

/**
 * Set once for all tests, so records pile up: the vehicle test at the end looks for a plate that
 * the first test has stored.
 */
let companies: TestCompanies;
type Answer = { mdfe: MdfeJson };
/**
 * Calls as the admin of the company, which is frota unless a test names another. The tests use
 * loja to act as a stranger to the manifest.
 */
const ask = <T = Answer>(verb: string, path: string, body?: object, org = "frota") =>
  companies.call<T>(companies.as(`${org}.admin`), verb, path, body);
/**
 * Zero seconds keep the switched modes from slowing down the tests.
 */
const be = (mode: "ok" | "silent" | "down") => switchCounterpart(companies.store, "mdfe", { mode, seconds: 0 });
/**
 * Notes are stored for the first two keys only. The third stands for a document that isn't on
 * file.
 */
const [first, second, elsewhere] = [keyFor("55", 1), keyFor("55", 2), keyFor("55", 3)];

beforeAll(async () => {
  companies = await makeCarriers();
  // The two notes cover both sources of weight: 82.5 stands on the first note itself, while the
  // second has only volumes, 30 + 7.5 = 37.5.
  const notes = companies.as("frota.admin").records(NfeSchema);
  notes.create({ tipo: "nfe", chave: first, total: 1000, transpPesoBruto: 82.5 });
  notes.create({ tipo: "nfe", chave: second, total: 640, volumes: [{ pesoBruto: 30 }, { pesoBruto: 7.5 }] });
});
// Some tests leave the authority silent or down when they fail halfway, so each one starts from an
// authority that answers.
beforeEach(() => be("ok"));
afterAll(() => companies.close());

/**
 * A complete trip that can be issued as it is. `more` replaces whole top-level fields and isn't
 * merged into them, so a test that changes one field of rodoviario has to spread the rest itself.
 * The first key is written in groups of four, which shows that keys are cleaned on storing.
 */
const trip = (plate: string, more: MdfeJson = {}): MdfeJson => ({
  serie: 1,
  tipoEmitente: 2,
  modalidade: 1,
  ufCarregamento: "MG",
  ufDescarregamento: "SP",
  codigoUnidade: "01",
  formaEmissao: "1",
  calculaTotalBaseadoNotas: true,
  rodoviario: {
    tracaoPlaca: plate,
    tracaoUf: "MG",
    tracaoTara: 7500,
    tracaoCapacidadeKg: 14000,
    tracaoCapacidadeM3: 45,
    tracaoTipoRodado: "01",
    tracaoTipoCarroceria: "02",
  },
  condutores: [{ nome: "Geraldo Nunes", cpf: "529.982.247-25" }],
  carregamentos: [{ uf: "MG", municipio: "Belo Horizonte", municipioCodigo: "3106200" }],
  descarregamentos: [
    {
      uf: "SP",
      municipio: "São Paulo",
      municipioCodigo: "3550308",
      nfes: [{ chave: first.replace(/(....)/g, "$1 ") }, { chave: second }],
    },
  ],
  produtoPredominante: { tipoCarga: "05", nome: "Café torrado" },
  ...more,
});
const made = async (plate: string, more?: MdfeJson) => (await ask("POST", "/mdfe", { mdfe: trip(plate, more) })).mdfe;
/**
 * With the full manifest the form is stored before it is issued; with just an id, the stored one
 * goes out unchanged.
 */
const sent = (mdfe: MdfeJson) => ask("POST", "/mdfe/emitir", { mdfe });

describe("a manifest", () => {
  it("is worth and weighs what the notes on file do, and names the others", async () => {
    const mdfe = await made("ABC1D23");
    // 1000 + 640 = 1640, and 82.5 + 37.5 = 120 in kilograms.
    expect(mdfe).toMatchObject({ valorCarga: 1640, pesoBrutoTotal: 120, situacao: "DIGITADO" });
    // The key was typed with spaces and comes back as bare digits, without which the note wouldn't
    // have been found.
    expect(mdfe.descarregamentos![0]!.nfes![0]!.chave).toBe(first);
    // The same plate can be used twice here, because drafts don't block each other.
    const other = await made("ABC1D23", {
      codigoUnidade: "02",
      descarregamentos: [
        { uf: "SP", municipio: "Santos", municipioCodigo: "3548500", nfes: [{ chave: first }, { chave: elsewhere }] },
      ],
    });
    // Only the first note is on file, so the value is 1000 and its 82.5 kg are 0.0825 t. The
    // unknown key adds nothing but is reported.
    expect(other).toMatchObject({
      valorCarga: 1000,
      pesoBrutoTotal: 0.0825,
      documentosSemCadastro: [{ chaveAcesso: elsewhere }],
    });
  });

  it("leaves for one state", async () => {
    // The usual place in SP stays, so that only the added one in PR can be at fault.
    const [place] = trip("UFS1A23").descarregamentos!;
    const other = { uf: "PR", municipio: "Curitiba", municipioCodigo: "4106902", nfes: [{ chave: elsewhere }] };
    const { id } = await made("UFS1A23", { descarregamentos: [place!, other] });
    expect(await outcome(sent({ id }))).toContain("Curitiba/PR fica fora da UF de destino, SP");
  });

  it("tells of a carrier's only freight what the authority asks of transports that are paid for", async () => {
    const chave = keyFor("57", 9);
    // One postal code has a hyphen and the other hasn't; the XML has to show digits alone.
    const parties = { remetente: { cep: "30112-010" }, destinatario: { cep: "01310100" } };
    companies
      .as("frota.admin")
      .records(CteSchema)
      .create({ chave, situacao: STATE.authorised, valorCarga: 9, ...parties });
    const place = { uf: "SP", municipio: "São Paulo", municipioCodigo: "3550308" };
    const seguro = { seguradora: "Segura", seguradoraCnpj: "11444777000161", numApolice: "1", averbacoes: "2" };
    const hired = { tracaoProprietarioNome: "João", tracaoProprietarioCpfCnpj: "52998224725" };
    // The lading is on file without a weight, so the sum is zero and the typed 10 is kept.
    const mdfe = await made("PAG1A23", {
      ...{ tipoEmitente: 1, seguro, pesoBrutoTotal: 10, descarregamentos: [{ ...place, ctes: [{ chave }] }] },
      rodoviario: { ...trip("PAG1A23").rodoviario, ...hired, tracaoProprietarioRntrc: "12345678" },
    });
    // A call that passes gives an empty list, which fails the comparison below and so can't go
    // unnoticed.
    const faults = await sent({ id: mdfe.id }).then(
      () => [],
      ({ details }: Refusal) => details.map(({ reason }) => reason),
    );
    // Each fault is reduced to its key word, and their order counts. CEP is searched for too but
    // must not turn up, as the lading supplies the postal codes.
    expect(faults.map((text) => /NCM|Pagamento|CIOT|CEP/.exec(text ?? "")?.[0])).toEqual(["NCM", "Pagamento", "CIOT"]);
    // The single component equals the contract's value of 900. The bank is given as 1 to see it
    // padded.
    const pagamento = {
      ...{ responsavelPagamentoNome: "Frota", responsavelPagamentoCpfCnpj: "12345678000276", formaPagamento: "0" },
      ...{
        valorContrato: 900,
        componentesPagamento: [{ tipo: "04", valor: 900 }],
        numeroBanco: "1",
        numeroAgencia: "9",
      },
    };
    // The missing data goes along with emitir itself, which stores the form before issuing, so no
    // separate update is needed.
    const { mdfe: out } = await sent({
      ...{ ...mdfe, pagamento, produtoPredominante: { tipoCarga: "05", nome: "Café", ncm: "09012100" } },
      rodoviario: { ...mdfe.rodoviario, ciot: "123456789012", ciotCpfCnpj: "12345678000276" },
    });
    const manifest = "mdfeProc.MDFe.infMDFe";
    const read = readXml(out.xmlAutorizacao!);
    // The postal code has lost its hyphen, and bank 1 has become 001.
    expect(
      ["ide.tpTransp", "prodPred.infLotacao.infLocalCarrega.CEP", "infModal.rodo.infANTT.infPag.infBanc.codBanco"].map(
        (name) => textAt(read, `${manifest}.${name}`),
      ),
    ).toEqual(["2", "30112010", "001"]);
  });

  it("says that the driver is missing, and goes out once he is there; the next trip waits until it is closed", async () => {
    const mdfe = await made("TRP1A23", { condutores: [] });
    expect(await outcome(sent({ id: mdfe.id }))).toBe("INCONSISTENT: Nenhum condutor informado");
    // The refused manifest is still open, so the driver can be added in the same call that issues
    // it.
    const { mdfe: out } = await sent({ ...mdfe, condutores: [{ nome: "Geraldo Nunes", cpf: "52998224725" }] });
    expect(out).toMatchObject({ situacao: "AUTORIZADO", valorCarga: 1640, pesoBrutoTotal: 120 });
    const xml = readXml(out.xmlAutorizacao!);
    expect(textAt(xml, "mdfeProc.MDFe.infMDFe.tot.vCarga")).toBe("1640.00");
    expect(textAt(xml, "mdfeProc.MDFe.infMDFe.infModal.rodo.veicTracao.condutor.xNome")).toBe("Geraldo Nunes");
    expect((await ask<{ response: { data: string } }>("POST", `/mdfe/${out.id}/imprimir`)).response.data).toContain(
      "SEM VALOR FISCAL",
    );
    // The form is complete, so it is the state alone that makes the update fail.
    expect(await outcome(ask("PUT", "/mdfe", { id: out.id, mdfe: trip("TRP1A23") }))).toMatch(
      /AUTORIZADO e não pode mais ser alterado/,
    );

    // Without documents the sums are zero and fall back to the typed values, which are zero as
    // well. That is why the check below misses the value.
    const clone = await made("TRP1A23", { descarregamentos: [], valorCarga: 0, pesoBrutoTotal: 0 });
    expect(validaMdfe(clone).map(({ text }) => text)).toEqual([
      "Valor total da mercadoria não informado",
      "Nenhum local de descarregamento informado",
    ]);
    // Now the trip is complete, but its plate is still on the road with the first manifest.
    const next = { ...clone, descarregamentos: trip("TRP1A23").descarregamentos };
    const refusal = await outcome(sent(next));
    expect(refusal).toMatch(/^REJECTED: Rejeicao 611: /);
    // The refusal names the key and protocol of the manifest in the way, so the user knows which
    // one to close.
    expect(refusal).toContain(`${out.chave}][NroProtocolo: ${out.protocolo}`);
    const rejected = (await ask("GET", `/mdfe/${clone.id}`)).mdfe;
    // The rejection is stored with the manifest, not just returned, which explainRejection relies
    // on.
    expect(rejected).toMatchObject({ situacao: "REJEITADO", rejeicoes: [{ cstat: "611" }] });

    expect((await ask("POST", "/mdfe/encerrar", { id: out.id })).mdfe).toMatchObject({ situacao: "ENCERRADO" });
    // Closing again gives the same state and no error, so a retry does no harm.
    expect((await ask("POST", "/mdfe/encerrar", { id: out.id })).mdfe.situacao).toBe("ENCERRADO");
    // Once the first trip is closed, the rejected manifest goes out by its id alone and keeps the
    // number it had.
    expect((await sent({ id: clone.id })).mdfe).toMatchObject({ situacao: "AUTORIZADO", numero: rejected.numero });
  });

  it("leaves with the note that a colleague has added since its page was opened", async () => {
    // This copy stands for a page left open: it knows one note and a value of 1000, and is sent
    // again further down.
    const page = await made("COL1A23", {
      descarregamentos: [{ uf: "SP", municipio: "São Paulo", municipioCodigo: "3550308", nfes: [{ chave: first }] }],
    });
    const [place] = page.descarregamentos!;
    // A second user of the same company, with the rights of the admin, since the merge is about
    // changes by somebody else.
    const rui = companies.system.users.create({ ...companies.system.users.get("frota.admin"), name: "Rui" }, "rui");
    // Puts a few milliseconds between creating the manifest and the colleague's change, so their
    // times differ.
    await new Promise((resolve) => setTimeout(resolve, 5));
    await companies.call(companies.as(rui.id!, "frota"), "PUT", "/mdfe", {
      id: page.id,
      mdfe: { ...page, descarregamentos: [{ ...place, nfes: [...place.nfes!, { chave: second }] }] },
    });
    // The old copy is sent with one note only, yet the colleague's note must survive beside the
    // sender's own remark.
    const { mdfe } = await sent({ ...page, infAdicionalFisco: "Carga seca" });
    // 1640 shows that the totals were calculated after the merge, from both notes.
    expect(mdfe).toMatchObject({ situacao: "AUTORIZADO", valorCarga: 1640, infAdicionalFisco: "Carga seca" });
    expect(mdfe.descarregamentos![0]!.nfes!.map(({ chave }) => chave)).toEqual([first, second]);
  });

  // The expected city is that of the loading place, 3106200, if the vehicle turned round, and else
  // the one named in the call. The plates differ, so the cases don't depend on each other.
  it.each([
    ["where it was loaded, when the vehicle turned round", "VOL1A23", { voltou: true }, "3106200"],
    ["where it broke down", "VOL1A24", { municipioCodigo: "3143302", uf: "MG" }, "3143302"],
  ])("ends %s", async (_, plate, end, city) => {
    const { mdfe } = await sent({ id: (await made(plate)).id });
    await ask("POST", "/mdfe/encerrar", { id: mdfe.id, ...end });
    // The closing isn't part of the manifest's own XML. It is kept as a file of its own, named
    // after the key.
    const proof = readXmlFile(companies.store, "frota", "corrected", `${mdfe.chave}-encerramento`);
    expect(proof).toContain(`<cMun>${city}</cMun>`);
  });

  it("leaves with no document that was cancelled, waits for the authority, or has got another key since", async () => {
    const context = companies.as("frota.admin");
    // Makes keys that were issued by the company itself, for which a missing authorisation can be
    // noticed in its own records.
    const own = "12345678000276";
    const nfes = [9, 10].map((number) => keyFor("55", number, own));
    const ctes = [11, 12].map((number) => keyFor("57", number, own));
    const [notes, ladings] = [context.records(NfeSchema), context.records(CteSchema)];
    // Each record stands for one reason to refuse: a cancelled note, a rejected note, and a lading
    // that still waits for the authority.
    notes.create({ tipo: "nfe", chave: nfes[0], numero: 9, situacao: "CANCELADA", total: 10 });
    notes.create({ tipo: "nfe", chave: nfes[1], numero: 10, situacao: "REJEITADA", total: 10 });
    ladings.create({ chave: ctes[0], serie: 1, numero: 11, situacao: STATE.pending });
    // It was refused in December, and taken in January.
    ladings.create({ chave: ctes[1]!.replace("2612", "2701"), serie: 1, numero: 12, situacao: STATE.authorised });
    const place = { uf: "SP", municipio: "São Paulo", municipioCodigo: "3550308" };
    const named = (keys: string[]) => keys.map((chave) => ({ chave }));
    const mdfe = await made("GON1A23", {
      descarregamentos: [{ ...place, nfes: named([first, ...nfes]), ctes: named(ctes) }],
    });
    // The refusal is caught and kept as a value, because the single faults stand in its details
    // and not just in its message.
    const refusal = await ask("POST", "/mdfe/emitir", { mdfe: { id: mdfe.id } }).catch((error: Refusal) => error);
    // All four faults must come at once and in this order, so the user can mend them in one go.
    expect(JSON.stringify(refusal)).toMatch(
      /A NF-e 9 foi cancelada.*A NF-e 10 ainda não foi autorizada.*O CT-e 11 ainda não foi autorizado.*O CT-e 12 tem outra chave/,
    );
  });

  it("waits for a silent authority: a second click sends nothing, and a minute later it is authorised", async () => {
    const mdfe = await made("SIL1A23");
    be("silent");
    // Both calls run at the same time. That both return the same key shows that the second didn't
    // issue another manifest.
    const [one, two] = await Promise.all([sent({ id: mdfe.id }), sent({ id: mdfe.id })]);
    expect([one.mdfe.situacao, two.mdfe.chave]).toEqual(["PENDENTE", one.mdfe.chave]);
    // PENDENTE is no longer open, so the typed value of 1 is ignored and 1640 stays. The call only
    // asks for the result.
    expect((await sent({ ...mdfe, valorCarga: 1 })).mdfe).toMatchObject({ situacao: "PENDENTE", valorCarga: 1640 });
    be("ok");
    // Does at once what would otherwise happen after a wait. The key must not change, since the
    // authority may know it already.
    await settleManifests(companies.store);
    expect((await ask("GET", `/mdfe/${mdfe.id}`)).mdfe).toMatchObject({
      situacao: "AUTORIZADO",
      chave: one.mdfe.chave,
    });
  });

  it("leaves under contingency while the authority is down, and keeps the key that the driver has on paper", async () => {
    const mdfe = await made("CTG1A23");
    be("down");
    // Contingency isn't chosen by the program: the call is refused with the advice, and the user
    // has to decide.
    expect(await outcome(sent({ id: mdfe.id }))).toMatch(/escolha a emissão em contingência/);
    const { mdfe: out } = await sent({ ...mdfe, formaEmissao: "2" });
    // The key's 35th digit, at index 34, tells the form of emission, so the key had to be built
    // anew for contingency.
    expect([out.situacao, out.chave![34]]).toEqual(["PENDENTE", "2"]);
    // The sheet has to be printable before the authorisation, because the driver leaves with it.
    // It must show the contingency notice and a signed link.
    const { response } = await ask<{ response: { data: string } }>("POST", `/mdfe/${out.id}/imprimir`);
    expect(response.data).toContain("EMISSÃO EM CONTINGÊNCIA");
    expect(response.data).toContain("&sign=");
    be("ok");
    await settleManifests(companies.store);
    // The key on paper and the authorised one must be equal, or the sheet would refer to no
    // manifest.
    expect((await ask("GET", `/mdfe/${mdfe.id}`)).mdfe).toMatchObject({ situacao: "AUTORIZADO", chave: out.chave });
  });

  it("tells who sent it when the authority refuses it after the vehicle has left", async () => {
    // This trip is never closed, so the next one with its plate is bound to be refused with 611.
    await sent(await made("TAR1A23"));
    const mdfe = await made("TAR1A23", { formaEmissao: "2" });
    be("down");
    // Accepted for now, as the authority can't be asked. The refusal comes only on settling, when
    // nobody waits for an answer.
    await sent({ id: mdfe.id });
    be("ok");
    await settleManifests(companies.store);
    // The newest message is the last one. It links to the manifest, so the sender can find it
    // without knowing its number.
    expect(inboxOf(companies.as("frota.admin"), "frota.admin").at(-1)).toMatchObject({
      title: expect.stringMatching(/^MDF-e \d+: recusa/),
      body: expect.stringContaining("611"),
      actionUrl: `/mdfe?id=${mdfe.id}`,
    });
  });

  it("takes in that another system has closed it", async () => {
    const { mdfe } = await sent(await made("FOR1A23"));
    // Changes only what the authority knows. The manifest on file still counts as authorised, as
    // it would if another system had closed it.
    rememberManifest(companies.store, { ...knownManifest(companies.store, mdfe.chave!)!, state: "closed" });
    expect(
      await outcome(ask("POST", `/mdfe/${mdfe.id}/cancelar`, { motivoCancelamento: "A viagem foi desmarcada" })),
    ).toMatch(/609/);
    // The cancellation was refused with 609, but closing succeeds, because the state it aims for
    // has been reached already.
    expect((await ask("POST", "/mdfe/encerrar", { id: mdfe.id })).mdfe).toMatchObject({ situacao: "ENCERRADO" });
  });

  it("is cancelled or closed once, also when the answer is lost", async () => {
    const { mdfe } = await sent(await made("CAN1A23"));
    // The authority gets the request but its answer is lost, so the user sees an error although
    // the cancellation may have been filed.
    be("silent");
    expect(
      await outcome(ask("POST", `/mdfe/${mdfe.id}/cancelar`, { motivoCancelamento: "A viagem foi desmarcada" })),
    ).toMatch(/não respondeu/);
    be("ok");
    // Settling finds the step that was left open and completes it with the reason given at first.
    await settleManifestSteps(companies.store);
    expect((await ask("GET", `/mdfe/${mdfe.id}`)).mdfe).toMatchObject({
      situacao: "CANCELADO",
      motivoCancelamento: "A viagem foi desmarcada",
    });
    // Cancelling again returns the cancelled manifest, while closing it is refused: the two ends
    // exclude each other.
    expect(
      (await ask("POST", `/mdfe/${mdfe.id}/cancelar`, { motivoCancelamento: "A viagem foi desmarcada" })).mdfe.situacao,
    ).toBe("CANCELADO");
    expect(await outcome(ask("POST", "/mdfe/encerrar", { id: mdfe.id }))).toMatch(/CANCELADO/);
  });

  it("is cancelled for the reason that was filed, whatever is typed after a lost answer", async () => {
    const { mdfe } = await sent(await made("MOT1A23"));
    const cancel = (motivoCancelamento: string) => ask("POST", `/mdfe/${mdfe.id}/cancelar`, { motivoCancelamento });
    be("silent");
    expect(await outcome(cancel("A viagem foi desmarcada"))).toMatch(/não respondeu/);
    be("ok");
    // The retry brings another reason, but the filed one must be kept, or the record would differ
    // from what the authority holds.
    expect((await cancel("O motorista ficou doente")).mdfe).toMatchObject({
      situacao: "CANCELADO",
      motivoCancelamento: "A viagem foi desmarcada",
    });
  });

  it("is either cancelled or closed by two people at once", async () => {
    const { mdfe } = await sent(await made("DOI1A23"));
    // A delay of 20 ms keeps the first request under way while the second arrives. With instant
    // answers they might just run one after the other.
    switchCounterpart(companies.store, "mdfe", { mode: "slow", seconds: 0.02 });
    const both = await Promise.all([
      outcome(ask("POST", "/mdfe/encerrar", { id: mdfe.id })),
      outcome(ask("POST", `/mdfe/${mdfe.id}/cancelar`, { motivoCancelamento: "A viagem foi desmarcada" })),
    ]);
    be("ok");
    // Closing is started first and wins; the cancellation is told what stands in its way. So the
    // order in the array above matters.
    expect(both).toEqual(["done", expect.stringContaining("O encerramento do MDF-e")]);
    expect((await ask("GET", `/mdfe/${mdfe.id}`)).mdfe.situacao).toBe("ENCERRADO");
  });

  it("comes in from its XML, and is closed by its key alone, if it is the company's own", async () => {
    // Both numbers are typed with punctuation, which must be gone when they come back from the
    // XML.
    const unidadesTransporte = [
      { tipo: "2", idUnidade: "QNK-9J70", unidadesCarga: [{ tipo: "1", idUnidade: "MSKU 123456-7", pesoBruto: 82.5 }] },
    ];
    const { mdfe } = await sent(
      await made("XML1A23", {
        descarregamentos: [
          {
            uf: "SP",
            municipio: "São Paulo",
            municipioCodigo: "3550308",
            nfes: [{ chave: first, unidadesTransporte }],
          },
        ],
      }),
    );
    const arquivoBase64 = Buffer.from(mdfe.xmlAutorizacao!).toString("base64");
    // Kept aside, because the record is removed below and later calls have only these two to go
    // by.
    const [chave, protocolo] = [mdfe.chave!, mdfe.protocolo!];
    expect(await outcome(ask("POST", "/mdfe/importa-xml", { arquivoBase64 }))).toMatch(/já está no sistema/);
    // To another company the file and the key are of no use: the import fails, and so does closing
    // by key and protocol.
    expect(await outcome(ask("POST", "/mdfe/importa-xml", { arquivoBase64 }, "loja"))).toMatch(/não é da empresa/);
    expect(await outcome(ask("POST", "/mdfe/encerrar", { chave, protocolo }, "loja"))).toMatch(/outro CNPJ/);
    // Removed straight from the store, as the delete call refuses authorised manifests. From here
    // on the authority knows the manifest but the company's records don't.
    companies.store.remove("mdfe.Mdfe", "frota", mdfe.id!);
    // Another plate, or the authorisation of another manifest.
    for (const [from, to] of [
      ["XML1A23", "XML9Z99"],
      [`<chMDFe>${chave}`, `<chMDFe>${chave.slice(0, -2)}${chave.endsWith("00") ? 11 : "00"}`],
    ]) {
      // Each round changes one thing in the signed file. For the key, the last two digits become
      // 00, or 11 if they were 00 already, so the result always differs from the original.
      const forged = Buffer.from(mdfe.xmlAutorizacao!.replace(from!, to!)).toString("base64");
      expect(await outcome(ask("POST", "/mdfe/importa-xml", { arquivoBase64: forged }))).toMatch(/alterado depois/);
    }
    // The untouched file is taken in, which shows that the refusals above were due to the changes
    // alone.
    const { mdfe: back } = await ask("POST", "/mdfe/importa-xml", { arquivoBase64 });
    expect(back).toMatchObject({
      informadoExternamente: true,
      chave,
      numero: mdfe.numero,
      condutores: [{ cpf: "52998224725" }],
      rodoviario: { tracaoPlaca: "XML1A23" },
    });
    // QNK-9J70 has come back as QNK9J70, and the container has lost its space and hyphen.
    expect(back.descarregamentos![0]!.nfes![0]!.unidadesTransporte).toMatchObject([
      { tipo: "2", idUnidade: "QNK9J70", unidadesCarga: [{ tipo: "1", idUnidade: "MSKU1234567", pesoBruto: 82.5 }] },
    ]);
    // Removed once more, so that recovering has to rebuild the manifest from its key alone,
    // without any XML.
    companies.store.remove("mdfe.Mdfe", "frota", back.id!);
    expect((await ask("POST", "/mdfe/recupera-protocolo", { chave })).mdfe).toMatchObject({
      protocolo,
      situacao: "AUTORIZADO",
    });
    // Closed by key and protocol, without an id.
    expect((await ask("POST", "/mdfe/encerrar", { chave, protocolo })).mdfe).toMatchObject({
      situacao: "ENCERRADO",
      chave,
    });
    // Recovering afterwards must report the closing and not bring the manifest back as authorised.
    expect((await ask("POST", "/mdfe/recupera-protocolo", { chave })).mdfe.situacao).toBe("ENCERRADO");
  });

  it("reaches people by mail and behind a link that opens this one alone", async () => {
    const { mdfe } = await sent(await made("LNK1A23"));
    const { publicDownloadLink = "" } = await ask<EnviaEmailWhatsappResponseJson>("POST", `/mdfe/${mdfe.id}/enviar`, {
      email: "portaria@destino.example",
    });
    // The two files are the XML and the PDF.
    expect(mailsTo(companies.store, "portaria@destino.example")[0]!.files).toHaveLength(2);
    // The token is the last part of the link's path.
    const token = publicDownloadLink.split("/").pop();
    // Opens the link with its own token unless another is given, and asks for no file unless tipo
    // is set.
    const open = (tipo?: string, key = token) =>
      ask<AbreLinkDownloadResponseJson>("POST", "/public/manifesto", { token: key, tipo });
    expect(await open()).toMatchObject({ mdfe: { id: mdfe.id, chave: mdfe.chave } });
    const { arquivo } = await open("TIPO_ARQUIVO_LINK_DOWNLOAD_XML");
    expect(Buffer.from(arquivo!.conteudo!, "base64").toString()).toContain(mdfe.protocolo);
    expect((await open("TIPO_ARQUIVO_LINK_DOWNLOAD_PDF")).arquivo!.contentType).toBe("application/pdf");
    // A made-up token is refused, although the manifest itself exists.
    expect(await outcome(open(undefined, "outro"))).toMatch(/não vale mais/);
    await ask("POST", `/mdfe/${mdfe.id}/cancelar`, { motivoCancelamento: "A carga não saiu do depósito" });
    // The link outlives the cancellation, so whoever received it learns that the manifest no
    // longer holds.
    expect((await open()).mdfe!.cancelado).toBe(true);
  });

  it("knows vehicles from earlier trips, and from the registered carriers", async () => {
    // Relies on the trips that the first test stored for this plate, so it can't run alone. The
    // plate is in small letters, and the tare comes back as text.
    expect((await ask<{ veiculo: object }>("GET", "/mdfe/veiculos/abc1d23")).veiculo).toMatchObject({
      placa: "ABC1D23",
      tara: "7500",
      tipoRodado: "01",
    });
    // Registered with a hyphen and asked for without one. No manifest has this plate, so the
    // answer has to come from the carrier.
    companies
      .as("frota.admin")
      .records(PersonSchema)
      .create({ name: "Expresso", carrier: { vehicles: [{ plate: "HNB-4471", uf: "RJ", rntc: "44556677" }] } });
    expect(await ask("GET", "/mdfe/veiculos/HNB4471")).toMatchObject({
      veiculo: { placa: "HNB4471", uf: "RJ" },
      rntrc: "44556677",
    });
    // A plate that is found nowhere gives an answer without a vehicle, not an error.
    expect(await ask("GET", "/mdfe/veiculos/ZZZ0Z00")).not.toHaveProperty("veiculo");
    const { veiculos } = await ask<{ veiculos: { tracaoPlaca: string }[] }>("POST", "/mdfe/veiculos");
    // A set drops repeated plates, so equal sizes mean that each plate is listed once, although
    // some made several trips.
    expect(new Set(veiculos.map(({ tracaoPlaca }) => tracaoPlaca)).size).toBe(veiculos.length);
  });
});
