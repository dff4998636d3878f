/*
 * Drives bills of lading (CT-e) through drafting, pricing, issue, correction, cancellation,
 * replacement, import and printing, and checks both the answers and the authorised XML. Requests
 * go through `ask` as the admin of a test company, while `be` and `switchCounterpart` decide how
 * the simulated authority reacts. `draft` gives the fields, and `ready` stores them and adds price
 * components and a referenced invoice, after which a test can issue the result. All tests share
 * one store and one running invoice number, so documents of earlier tests are still there in later
 * ones. Refusals are read as text through `outcome`, which gives "done" when a call succeeds.
 */
import "../../core/zone.ts";
import { unzipSync } from "fflate";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { CteJson, ParteJson, TomadorServicoJson } from "#schema/cte/cte_pb.js";
import { MdfeSchema } from "#schema/mdfe/mdfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { readXml, textAt } from "../../core/xml.ts";
import { readXmlFile } from "../nfe/shared/xmlFiles.ts";
import { periodXmls } from "../nfse/shared/periodXmls.ts";
import { settleLadings } from "./ladingEmission.ts";
import { keyFor, makeCarriers } from "./testing.ts";
import { unfitLadings } from "./travelling.ts";

let companies: TestCompanies;
type Answer = { cte: CteJson; mensagem: string };
/**
 * The part of the login before the dot is the company, so passing "loja" as `org` repeats a
 * request as another company on the same store. A refused request rejects, which is why expected
 * refusals are wrapped in `outcome`.
 */
const ask = <T = Answer>(verb: string, path: string, body?: object, org = "frota") =>
  companies.call<T>(companies.as(`${org}.admin`), verb, path, body);
/**
 * Zero seconds keeps the simulated authority from slowing the tests. The modes "refusing" and
 * "slow" need a code or a delay of their own, so tests that use them call `switchCounterpart`
 * directly.
 */
const be = (mode: "ok" | "silent" | "down") => switchCounterpart(companies.store, "cte", { mode, seconds: 0 });

beforeAll(async () => void (companies = await makeCarriers()));
// Both settings outlive a test: one ends with the CBS rate emptied, and a failed expectation can
// leave the authority silent or refusing. Setting them again here keeps that from reaching the
// next test.
beforeEach(() => {
  be("ok");
  vi.stubEnv("ORBIVA_CBS", "8,8");
});
afterAll(() => companies.close());

const party = (nome: string, documento: string): ParteJson => ({
  nome,
  documento,
  ie: "ISENTO",
  endereco: "Rua das Flores",
  numero: "10",
  bairro: "Centro",
  cidade: "Belo Horizonte",
  cidadeCodigo: 3106200,
  uf: "MG",
  cep: "30112010",
});
/**
 * Raised by each call of `ready`, so every lading refers to an invoice of its own and the question
 * about a shared invoice stays away. Tests that rebuild the key with `keyFor("55", number)` must
 * do so before the next `ready`, as they would otherwise get the key of a later lading.
 */
let number = 500;

/**
 * `more` is spread last and replaces whole fields without merging them: `tomador: {}` removes the
 * payer's role instead of keeping the sender. The price is left out on purpose of the components,
 * which `ready` adds; a test that passes `valorPrestacao` types it by hand.
 */
const draft = (more: CteJson = {}): CteJson => ({
  serie: 1,
  cfop: "6353",
  naturezaOperacao: "Prestação de serviço de transporte",
  municipioInicioCodigo: 3106200,
  municipioInicioNome: "Belo Horizonte",
  ufInicio: "MG",
  municipioFimCodigo: 3550308,
  municipioFimNome: "São Paulo",
  ufFim: "SP",
  produtoPredominante: "Café",
  valorCarga: 1640,
  pesoTotal: 120,
  rntrc: "12345678",
  icmsCst: "00",
  icmsPIcms: 12,
  tomador: { servico: "TOMADOR_SERVICO_REMETENTE" },
  remetente: party("Torrefação Boa Vista", "11444777000161"),
  destinatario: party("Mercearia Paulista", "11222333000181"),
  ...more,
});

/** Ready to go out: 800.00 freight, 45.00 toll and 55.00 collection. */
async function ready(more?: CteJson, org = "frota"): Promise<CteJson> {
  // The lading has to be stored first, because components and documents are attached by its id.
  // The additions are awaited one after the other, so each one works on the price that the
  // previous one left.
  const { cte } = await ask("POST", "/cte", { cte: draft(more) }, org);
  const id = cte.id!;
  for (const [tipo, valor] of [
    [2, 800],
    [3, 45],
    [4, 55],
  ])
    await ask("POST", "/cte/componentes-prestacao", { cteId: id, componente: { tipo, valor } }, org);
  // The key is sent with a space after every four digits, as people copy it from print: 44 digits
  // become eleven groups. The first test expects it back without spaces. The answer to this last
  // addition is returned because it already holds the components and the document with their ids.
  return (
    await ask(
      "POST",
      "/cte/documentos-referenciados",
      { cteId: id, documento: { chave: keyFor("55", ++number).replace(/(....)/g, "$1 ") } },
      org,
    )
  ).cte;
}

// The expectations below use `situacao` as a number: 1 can still be changed, 2 was sent and waits
// for an answer, 3 is authorised, 4 was refused and can be changed again, 5 is cancelled.
describe("a bill of lading", () => {
  it("costs what its components add up to, and owes ICMS of it", async () => {
    // 800 + 45 + 55 gives the price of 900, and 12 % of that is the ICMS of 108.
    const cte = await ready();
    expect(cte).toMatchObject({
      valorPrestacao: 900,
      valorReceber: 900,
      valorPedagio: 45,
      icmsVBc: 900,
      icmsVIcms: 108,
      situacao: 1,
    });
    expect(cte.componentesPrestacao?.map(({ nome, valor }) => [nome, valor])).toEqual([
      ["Frete valor", 800],
      ["Pedágio", 45],
      ["Coleta", 55],
    ]);
    expect(cte.documentosReferenciados?.[0]).toMatchObject({ modelo: "55", chave: keyFor("55", number) });
    // A reduction of 20 % lowers the tax base alone: 900 × 0.80 = 720, and 12 % of 720 is 86.40,
    // while the price stays at 900.
    expect(
      (await ask("PUT", `/cte/${cte.id}`, { cte: { icmsPRedBc: 20 }, updateMask: { paths: ["icmsPRedBc"] } })).cte,
    ).toMatchObject({ icmsVBc: 720, icmsVIcms: 86.4, valorPrestacao: 900 });
    // Index 1 is the toll, as `ready` adds it second. A zero amount may be absent from the JSON,
    // hence the fallback to 0.
    const toll = cte.componentesPrestacao![1]!;
    expect((await ask("DELETE", `/cte/${cte.id}/componentes-prestacao/${toll.id}`)).cte.valorPedagio ?? 0).toBe(0);
    // The same draft with its 12 % owes no ICMS in the other company, so the tax depends on who
    // issues and not just on the fields of the lading.
    expect(await ready({}, "loja")).toMatchObject({ valorPrestacao: 900, icmsVIcms: 0 });
  });

  it("keeps the typed freight when a toll is added to it", async () => {
    // This price has no component behind it. The toll is added on top, 980 + 42.80 = 1022.80;
    // summing the components alone would cut the price down to 42.80.
    const { cte: typed } = await ask("POST", "/cte", { cte: draft({ valorPrestacao: 980 }) });
    const toll = { cteId: typed.id, componente: { tipo: 3, valor: 42.8 } };
    const { cte } = await ask("POST", "/cte/componentes-prestacao", toll);
    expect(cte).toMatchObject({ valorPrestacao: 1022.8, valorReceber: 1022.8, valorPedagio: 42.8 });
  });

  it("goes out once, with what is stored, and takes no changes afterwards", async () => {
    const { id } = await ready();
    // Both requests are under way together, as with a double click. Each must succeed and give the
    // same key, so the second neither fails nor uses up another number.
    const [first, second] = await Promise.all([ask("POST", `/cte/${id}/emitir`), ask("POST", `/cte/${id}/emitir`)]);
    // Number 1 holds because no test above issues anything in this company. A new test that issues
    // in series 1 has to come after this one, or the expectation moves.
    expect(first.cte).toMatchObject({ situacao: 3, numero: 1 });
    expect(second.cte.chave).toBe(first.cte.chave);
    const xml = readXml(first.cte.xmlAutorizacao!);
    expect(textAt(xml, "cteProc.CTe.infCte.vPrest.vTPrest")).toBe("900.00");
    expect(textAt(xml, "cteProc.CTe.infCte.imp.ICMS.ICMS00.vICMS")).toBe("108.00");
    expect(textAt(xml, "cteProc.protCTe.infProt.nProt")).toBe(first.cte.protocolo);
    // One pattern serves for three ways of changing an authorised lading: its fields, its
    // components and its removal.
    const refused = /está AUTORIZADO e não pode mais ser alterado/;
    expect(await outcome(ask("PUT", `/cte/${id}`, { cte: { cfop: "5353" }, updateMask: { paths: ["cfop"] } }))).toMatch(
      refused,
    );
    expect(
      await outcome(ask("POST", "/cte/componentes-prestacao", { cteId: id, componente: { tipo: 5, valor: 1 } })),
    ).toMatch(refused);
    expect(await outcome(ask("DELETE", `/cte/${id}`))).toMatch(refused);
  });

  it("is asked about where another one carries the same note", async () => {
    const first = await ready();
    await ask("POST", `/cte/${first.id}/emitir`);
    // `number` still belongs to the lading just issued, so this second one refers to the same
    // invoice.
    const { cte } = await ask("POST", "/cte", {
      cte: draft({ valorPrestacao: 900, documentosReferenciados: [{ chave: keyFor("55", number) }] }),
    });
    // `visto` carries the lading as the user saw it. `maisUm` is the answer to the question: with
    // it the same request goes through although the invoice is already carried.
    const send = (more = {}) => outcome(ask("POST", `/cte/${cte.id}/emitir`, { visto: cte, ...more }));
    expect(await send()).toMatch(/^NOTA_IGUAL: .* R\$\s900,00 para Torrefação Boa Vista, já leva a NF-e/);
    expect(await send({ maisUm: true })).toBe("done");
  });

  it("goes out at the price that the user has seen, and at no colleague's", async () => {
    const shown = await ready();
    // Lets the clock move on, so that the changes below are later than the copy held in `shown`.
    await new Promise((resolve) => setTimeout(resolve, 5));
    const typed = { cte: { observacao: "Frágil" }, updateMask: { paths: ["observacao"] } };
    await ask("PUT", `/cte/${shown.id}`, typed);
    const [freight] = shown.componentesPrestacao!;
    const path = `/cte/componentes-prestacao/${freight!.id}`;
    // The freight falls from 800 to 80, which makes the price 80 + 45 + 55 = 180 while `shown`
    // still says 900.
    await ask("PUT", path, { cteId: shown.id, id: freight!.id, componente: { ...freight, valor: 80 } });
    const emit = (visto: CteJson) => ask("POST", `/cte/${shown.id}/emitir`, { visto });
    expect(await outcome(emit(shown))).toMatch(/CHANGED_MEANWHILE: O CT-e mudou.*Torrefação Boa Vista, R\$.180,00/);
    // Only the price in the copy is brought up to date, and that is enough, although its remark is
    // still the old one. The issued lading bears the stored "Frágil", so `visto` is compared and
    // not saved.
    expect((await emit({ ...shown, valorPrestacao: 180 })).cte).toMatchObject({ situacao: 3, observacao: "Frágil" });
  });

  it("waits for a lost answer, and is not issued a second time", async () => {
    const { id } = await ready();
    // With no answer, the lading may or may not have been authorised. The call therefore succeeds
    // with `situacao` 2, and a second attempt keeps the number instead of taking a new one.
    be("silent");
    const sent = await ask("POST", `/cte/${id}/emitir`);
    expect(sent.cte.situacao).toBe(2);
    expect((await ask("POST", `/cte/${id}/emitir`)).cte).toMatchObject({ situacao: 2, numero: sent.cte.numero });
    be("ok");
    // Settling looks up what became of the waiting lading once the authority answers again. The
    // unchanged key shows that it is the same document and not a new issue.
    await settleLadings(companies.store);
    expect((await ask("GET", `/cte/${id}`)).cte).toMatchObject({ situacao: 3, chave: sent.cte.chave });
  });

  it("can be changed again when the authority was down, or has refused it", async () => {
    const { id } = await ready();
    // Unlike a lost answer, an authority that is down leaves nothing in doubt: the lading goes
    // back to 1 and can be changed.
    be("down");
    expect(await outcome(ask("POST", `/cte/${id}/emitir`))).toMatch(/fora do ar/);
    expect((await ask("GET", `/cte/${id}`)).cte.situacao).toBe(1);
    switchCounterpart(companies.store, "cte", { mode: "refusing", code: "215" });
    expect(await outcome(ask("POST", `/cte/${id}/emitir`))).toMatch(/Rejeicao 215: Falha no Schema XML/);
    be("ok");
    const { cte } = await ask("PUT", `/cte/${id}`, {
      cte: { observacao: "Corrigido" },
      updateMask: { paths: ["observacao"] },
    });
    // The change is accepted but does not clear the refusal. Issuing again uses the number that
    // the lading already has, so a refusal leaves no gap in the numbering.
    expect(cte.situacao).toBe(4);
    expect((await ask("POST", `/cte/${id}/emitir`)).cte).toMatchObject({ situacao: 3, numero: cte.numero });
  });

  it("gets the next number once another system turns out to have used its own", async () => {
    const { id } = await ready();
    const refuse = (code: string) => switchCounterpart(companies.store, "cte", { mode: "refusing", code });
    refuse("215");
    // The first refusal is there to give the lading a number, which is then read back. `outcome`
    // takes up the rejection, which would otherwise end the test here.
    await outcome(ask("POST", `/cte/${id}/emitir`));
    const { numero = 0 } = (await ask("GET", `/cte/${id}`)).cte;
    // This refusal means that the number itself is taken, so trying again with it could not
    // succeed. The next attempt moves on to `numero + 1`, whereas after code 215 the number is
    // kept.
    refuse("539");
    expect(await outcome(ask("POST", `/cte/${id}/emitir`))).toContain(`O número ${numero} é de um documento de outro`);
    be("ok");
    expect((await ask("POST", `/cte/${id}/emitir`)).cte).toMatchObject({ situacao: 3, numero: numero + 1 });
  });

  it("names everything that it lacks before a number is used", async () => {
    const { cte } = await ask("POST", "/cte", { cte: { serie: 1 } });
    expect(await outcome(ask("POST", `/cte/${cte.id}/emitir`))).toBe("INCONSISTENT: Informe o CFOP da prestação.");
    // The check comes before numbering, so an incomplete draft does not use up a number.
    expect((await ask("GET", `/cte/${cte.id}`)).cte.numero ?? 0).toBe(0);
  });

  it("names the address of somebody else who pays", async () => {
    const tomador = { servico: "TOMADOR_SERVICO_OUTROS" as const, nome: "Pagadora", documento: "11222333000262" };
    // Name and document alone are not enough for a payer outside the lading's own parties, because
    // the XML needs an address. The `id` of a registered person supplies it further down.
    expect(await outcome(ask("POST", `/cte/${(await ready({ tomador })).id}/emitir`))).toMatch(
      /Escolha no cadastro quem paga/,
    );
    const { id } = companies
      .as("frota.admin")
      .records(PersonSchema)
      .create({
        name: "Pagadora",
        cpfCnpj: "11222333000262",
        address: [{ address: "Rua do Ouro", city: "Contagem", cityCode: "3118601", state: "MG" }],
      });
    const { cte } = await ask("POST", `/cte/${(await ready({ tomador: { ...tomador, id } })).id}/emitir`);
    expect(textAt(readXml(cte.xmlAutorizacao!), "cteProc.CTe.infCte.ide.toma4.enderToma.xLgr")).toBe("Rua do Ouro");
  });

  it("is cancelled with a reason of 15 characters, unless it was corrected", async () => {
    const { id } = await ready();
    await ask("POST", `/cte/${id}/emitir`);
    // The reason has 14 characters, full stop included, one below the limit.
    expect(await outcome(ask("POST", `/cte/${id}/cancelar`, { motivo: "14 caracteres." }))).toMatch(/pelo menos 15/);
    // A cancellation without an answer is reported as an error, whereas issuing would succeed with
    // `situacao` 2. The same request can be sent again and then completes.
    be("silent");
    expect(await outcome(ask("POST", `/cte/${id}/cancelar`, { motivo: "Frete desfeito pelo cliente" }))).toMatch(
      /não respondeu/,
    );
    be("ok");
    expect((await ask("POST", `/cte/${id}/cancelar`, { motivo: "Frete desfeito pelo cliente" })).cte).toMatchObject({
      situacao: 5,
      cancelamento: { motivo: "Frete desfeito pelo cliente" },
    });

    const other = await ready();
    await ask("POST", `/cte/${other.id}/emitir`);
    const letter = { correcao: "A placa do veículo é “ABC1D23”" };
    await ask("POST", `/cte/${other.id}/corrigir`, letter);
    // Sending the same letter twice leaves one correction, so a repeated click does not file a
    // second event.
    expect((await ask("POST", `/cte/${other.id}/corrigir`, letter)).cte.correcoes).toHaveLength(1);
    expect(await outcome(ask("POST", `/cte/${other.id}/cancelar`, { motivo: "Frete desfeito pelo cliente" }))).toMatch(
      /já foi corrigido/,
    );
    const { store } = companies.as("frota.admin");
    // The stored XML has straight quotes where the user typed curly ones. The suffix `-1` is the
    // sequence number of the correction.
    expect(readXmlFile(store, "frota", "corrected", `${(await ask("GET", `/cte/${other.id}`)).cte.chave}-1`)).toMatch(
      /é "ABC1D23".*<xCondUso>A Carta de Correcao e disciplinada pelo Art. 58-B/,
    );
    // The accountant gets both, with what became of them.
    const today = new Date().toISOString().slice(0, 10);
    // `today` is the date in UTC, which can be a day ahead of the local one. Starting a day
    // earlier keeps documents issued just now within the period.
    const { content } = await periodXmls(companies.as("frota.admin"), addDays(today, -1), today);
    const names = Object.keys(unzipSync(content)).join("\n");
    const chave = async (cteId?: string) => (await ask("GET", `/cte/${cteId}`)).cte.chave!;
    // A cancelled lading is filed in a folder of its own, while a corrected one stays among the
    // valid ones with its letter beside it.
    expect(names).toContain(`cte/canceladas/cte-${await chave(id)}-cancelamento.xml`);
    expect(names).toContain(`cte/cte-${await chave(other.id)}-correcao-1.xml`);
  });

  it("is either corrected or cancelled by two people at once", async () => {
    const { id } = await ready();
    await ask("POST", `/cte/${id}/emitir`);
    // The delay keeps the cancellation open while the correction arrives. Without it the first
    // request could be over before the second one starts.
    switchCounterpart(companies.store, "cte", { mode: "slow", seconds: 0.02 });
    const both = await Promise.all([
      outcome(ask("POST", `/cte/${id}/cancelar`, { motivo: "Frete desfeito pelo cliente" })),
      outcome(ask("POST", `/cte/${id}/corrigir`, { correcao: "A placa do veículo é ABC1D23" })),
    ]);
    be("ok");
    // `Promise.all` keeps the order of its input, so the cancellation, sent first, wins and the
    // correction is told why it has to stand back.
    expect(both).toEqual(["done", expect.stringContaining("O cancelamento do CT-e")]);
    expect((await ask("GET", `/cte/${id}`)).cte).toMatchObject({ situacao: 5 });
  });

  it("is replaced once, and stands for its successor from then on", async () => {
    const { cte } = await ask("POST", `/cte/${(await ready()).id}/emitir`);
    // Each call issues a fresh lading of the given type that refers to the original. An empty
    // `chave` leaves the reference out; `undefined` would bring back the default.
    const issue = async (tipoCte: number, chave = cte.chave) => {
      const { id } = await ready({ tipoCte });
      if (chave) await ask("POST", "/cte/documentos-referenciados", { cteId: id, documento: { chave } });
      return outcome(ask("POST", `/cte/${id}/emitir`));
    };
    const [COMPLEMENT, SUBSTITUTE] = [2, 4];
    expect(await issue(SUBSTITUTE, "")).toMatch(/também a chave do CT-e que este substitui/);
    expect(await issue(SUBSTITUTE)).toBe("done");
    // Once replaced, the original takes neither a second substitute nor a complement, since both
    // would build on a document that no longer counts.
    for (const type of [SUBSTITUTE, COMPLEMENT]) expect(await issue(type)).toMatch(/já foi substituído pelo CT-e/);
    const cancel = ask("POST", `/cte/${cte.id}/cancelar`, { motivo: "Frete desfeito pelo cliente" });
    expect(await outcome(cancel)).toMatch(/foi substituído pelo CT-e \d+\. Cancele antes/);
    const { cteList } = await ask<{ cteList: CteJson[] }>("POST", "/cte/list", { ids: [cte.id] });
    expect(cteList[0]!.substituidoPor).toBeGreaterThan(cte.numero!);
    // A replaced lading is also unfit for a manifest, and the message asks for the document to be
    // exchanged.
    const unfit = unfitLadings(companies.as("frota.admin"), [cte.chave!], "manifesto", () => false);
    expect(unfit).toEqual([expect.stringMatching(/foi substituído pelo \d+\. Troque o documento/)]);
  });

  it("says to the authority when another one pays than for the freight that it replaces", async () => {
    // The original is always paid by the sender, as in `draft`. Only the substitute's payer
    // varies, so the flag is absent for the same payer and "1" for another.
    const changed = async (servico: TomadorServicoJson) => {
      const { cte } = await ask("POST", `/cte/${(await ready()).id}/emitir`);
      const { id } = await ready({ tipoCte: 4, tomador: { servico } });
      await ask("POST", "/cte/documentos-referenciados", { cteId: id, documento: { chave: cte.chave } });
      const { xmlAutorizacao = "" } = (await ask("POST", `/cte/${id}/emitir`)).cte;
      return textAt(readXml(xmlAutorizacao), "cteProc.CTe.infCte.infCTeNorm.infCteSub.indAlteraToma");
    };
    expect(await changed("TOMADOR_SERVICO_REMETENTE")).toBe("");
    expect(await changed("TOMADOR_SERVICO_DESTINATARIO")).toBe("1");
  });

  it("that adds to the price of another one is for the same payer", async () => {
    const { cte: original } = await ask("POST", `/cte/${(await ready()).id}/emitir`);
    // Sender and recipient are dropped and the payer is left empty. The issued complement still
    // names them, so they come from the original that it refers to. Its price is typed, as it has
    // no components.
    const { remetente: _, destinatario: __, ...rest } = draft({ tipoCte: 2, valorPrestacao: 350, tomador: {} });
    const { cte } = await ask("POST", "/cte", { cte: rest });
    const issue = () => ask("POST", `/cte/${cte.id}/emitir`);
    const documento = { chave: original.chave };
    await ask("POST", "/cte/documentos-referenciados", { cteId: cte.id, documento });
    expect((await issue()).cte).toMatchObject({
      situacao: 3,
      valorPrestacao: 350,
      tomador: { nome: "Torrefação Boa Vista" },
      destinatario: { nome: "Mercearia Paulista" },
    });
  });

  it("says its rate where its tax situation has one", async () => {
    // The draft has ICMS situation "00", which needs a rate, so 0 counts as missing.
    const { id } = await ready({ icmsPIcms: 0 });
    expect(await outcome(ask("POST", `/cte/${id}/emitir`))).toContain("Informe a alíquota do ICMS");
  });

  it("is not cancelled while it travels in an open manifest", async () => {
    const { cte } = await ask("POST", `/cte/${(await ready()).id}/emitir`);
    const manifests = companies.as("frota.admin").records(MdfeSchema);
    // The manifest is written straight into the records, as only its state and the key of the
    // lading matter here.
    const { id = "" } = manifests.create({
      situacao: "AUTORIZADO",
      numero: 77,
      descarregamentos: [{ ctes: [{ chave: cte.chave }] }],
    });
    const cancel = () => ask("POST", `/cte/${cte.id}/cancelar`, { motivo: "Frete desfeito pelo cliente" });
    expect(await outcome(cancel())).toMatch(/viaja no MDF-e 77/);
    // Closing the manifest is the only change between the two attempts, so the open state is what
    // held the cancellation back.
    manifests.update(id, { ...manifests.get(id), situacao: "ENCERRADO" });
    expect((await cancel()).cte.situacao).toBe(5);
    const { cteList } = await ask<{ cteList: CteJson[] }>("POST", "/cte/list", {
      filter: { conditions: [{ fieldName: "situacao", operator: "IN", value: "'5'" }] },
    });
    // Earlier tests leave cancelled ladings in the same store, so the list is checked for this one
    // and not for its length.
    expect(cteList.map(({ id: one }) => one)).toContain(cte.id);
  });

  it("comes in from its XML once, if the company issued it", async () => {
    const { id } = await ready();
    const { cte } = await ask("POST", `/cte/${id}/emitir`);
    const xml = cte.xmlAutorizacao!;
    expect(await outcome(ask("POST", "/cte/importa-xml", { xml }))).toMatch(/já está no sistema/);
    expect(await outcome(ask("POST", "/cte/importa-xml", { xml }, "loja"))).toMatch(/não é da empresa/);
    expect(await outcome(ask("POST", "/cte/importa-xml", { xml: "<nada>nada aqui</nada>" }))).toMatch(
      /não é o XML de um CT-e/,
    );
    // An authorised lading cannot be deleted by request, so it is taken out of the store directly.
    // Otherwise the import would stop at the duplicate before it looks at the signature.
    companies.store.remove("cte.Cte", "frota", id!);
    // A string pattern replaces just the first match; one changed amount is enough to break the
    // signature.
    const forged = { xml: xml.replace("900.00", "90.00") };
    expect(await outcome(ask("POST", "/cte/importa-xml", forged))).toMatch(/alterado depois de assinado/);
    // Price, tax and payer are read back from the XML, and `importado` tells the lading apart from
    // one issued here.
    expect((await ask("POST", "/cte/importa-xml", { xml })).cte).toMatchObject({
      chave: cte.chave,
      situacao: 3,
      valorPrestacao: 900,
      importado: true,
      icmsVIcms: 108,
      tomador: { documento: "11444777000161" },
    });
  });

  it("does not stand beside the one that it was meant to replace", async () => {
    const { cte: original } = await ask("POST", `/cte/${(await ready()).id}/emitir`);
    const { id } = await ready();
    // The lading keeps the ordinary type although it refers to another CT-e. Issued like that,
    // both would charge for the same freight, so the user has to choose the type first.
    await ask("POST", "/cte/documentos-referenciados", { cteId: id, documento: { chave: original.chave } });
    expect(await outcome(ask("POST", `/cte/${id}/emitir`))).toContain("escolha o tipo em Outros dados");
  });

  it("names the freight of the carrier for whom it is done", async () => {
    const { id } = await ready({ tipoServico: 2 });
    const issue = () => ask("POST", `/cte/${id}/emitir`);
    expect(await outcome(issue())).toContain("a chave do CT-e da transportadora anterior");
    // A CT-e key (model 57) contains the issuer's CNPJ but no name. This CNPJ is also the
    // recipient's in `draft`, and the XML is expected to bear that party's name.
    const chave = keyFor("57", 40, "11222333000181");
    await ask("POST", "/cte/documentos-referenciados", { cteId: id, documento: { chave } });
    expect((await issue()).cte.xmlAutorizacao).toContain(
      `<docAnt><emiDocAnt><CNPJ>11222333000181</CNPJ><xNome>Mercearia Paulista</xNome><idDocAnt><idDocAntEle><chCTe>${chave}<`,
    );
  });

  it("names the one that it replaces also after it came in from its XML", async () => {
    const { cte: original } = await ask("POST", `/cte/${(await ready()).id}/emitir`);
    const { id } = await ready({ tipoCte: 4 });
    await ask("POST", "/cte/documentos-referenciados", { cteId: id, documento: { chave: original.chave } });
    const { cte } = await ask("POST", `/cte/${id}/emitir`);
    // The substitute leaves the store and returns through its XML, so the original has to be
    // linked to the imported document as well.
    companies.store.remove("cte.Cte", "frota", id!);
    await ask("POST", "/cte/importa-xml", { xml: cte.xmlAutorizacao });
    expect((await ask("GET", `/cte/${original.id}`)).cte.substituidoPor).toBe(cte.numero);
  });

  it("owes its ICMS to the state in which it begins", async () => {
    // The freight begins in SP instead of MG. That calls for CFOP 5932 and moves the ICMS to the
    // group for another state with CST 90, although the draft says "00".
    const away = { ufInicio: "SP", municipioInicioCodigo: 3550308, municipioInicioNome: "São Paulo" };
    expect(await outcome(ask("POST", `/cte/${(await ready(away)).id}/emitir`))).toContain("use o CFOP 5932");
    const { id } = await ready({ ...away, cfop: "5932" });
    const { xmlAutorizacao } = (await ask("POST", `/cte/${id}/emitir`)).cte;
    expect(xmlAutorizacao).toContain("<ICMSOutraUF><CST>90</CST><vBCOutraUF>900.00</vBCOutraUF>");
  });

  it("bears IBS and CBS of its price without ICMS, and their total", async () => {
    const { cte } = await ask("POST", `/cte/${(await ready()).id}/emitir`);
    const taxes = "cteProc.CTe.infCte.imp";
    const told = ["IBSCBS.gIBSCBS.vBC", "IBSCBS.gIBSCBS.vIBS", "IBSCBS.gIBSCBS.gCBS.vCBS", "vTotDFe"];
    const read = readXml(cte.xmlAutorizacao!);
    // The base is the price without ICMS, 900 − 108 = 792. CBS at 8.8 % is 69.696, rounded to
    // 69.70. The total adds both taxes to the price: 900 + 0.80 + 69.70 = 970.50.
    expect(told.map((name) => textAt(read, `${taxes}.${name}`))).toEqual(["792.00", "0.80", "69.70", "970.50"]);
    // Without a configured rate issuing is refused, so no lading goes out with a CBS of zero by
    // accident.
    vi.stubEnv("ORBIVA_CBS", "");
    expect(await outcome(ask("POST", `/cte/${(await ready()).id}/emitir`))).toContain("A alíquota da CBS em 2027");
  });

  it("prints and is found by its whole key", async () => {
    const { id } = await ready();
    const { cte } = await ask("POST", `/cte/${id}/emitir`);
    const { response } = await ask<{ response: { data: string } }>("POST", `/cte/${id}/imprimir`);
    expect(response.data).toContain("SEM VALOR FISCAL");
    const { cteList, total } = await ask<{ cteList: CteJson[]; total: number }>("POST", "/cte/list", {
      filter: { main: cte.chave },
      main: cte.chave,
    });
    // A whole key belongs to a single lading, so the total is 1 however many ladings earlier tests
    // have left behind.
    expect([total, cteList[0]?.id]).toEqual([1, id]);
    expect((await ask<{ status: string }>("POST", "/cte/ws-status", { uf: "MG", ambiente: "1" })).status).toBe("107");
    expect(await outcome(ask("POST", "/cte/ws-status", { uf: "M" }))).toMatch(/pelo menos 2/);
  });
});
