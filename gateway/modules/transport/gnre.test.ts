/*
 * Drives the guide routes from making a guide out of notes to issuing, asking and printing it,
 * with a portal whose behaviour can be switched. The tests share one set of companies and one
 * store, so a state's configuration cached by one test is there for the next. Each test makes its
 * own notes, writing them straight into the records, and then works mostly through the routes as
 * one user. The portal is set back to "ok" before each test.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import {
  ConfigUfSchema,
  GnreSchema,
  type ConfigUfResponseJson,
  type GeraDeNfeResponseJson,
  type GnreJson,
} from "#schema/gnre/gnre_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import type { Content } from "../../core/content.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { inboxOf } from "../../core/notifications.ts";
import { outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { tellFollowers } from "../nfe/shared/orders.ts";
import { settleGuides } from "./guides.ts";
import { keyFor, makeCarriers } from "./testing.ts";

let companies: TestCompanies;
type Answer = { gnre: GnreJson; mensagem: string };
/**
 * The type defaults to the answer of emitir and recibo; calls with another answer name theirs.
 */
const ask = <T = Answer>(verb: string, path: string, body?: object) =>
  companies.call<T>(companies.as("frota.admin"), verb, path, body);
/**
 * "silent" leaves an issued guide in SITUACAO_PROCESSANDO; "down" makes the configuration fall
 * back on the cached one.
 */
const be = (mode: "ok" | "silent" | "down") => switchCounterpart(companies.store, "gnre", { mode, seconds: 0 });

/**
 * Gives each note its own number and thereby its own key. After a call of note it still holds that
 * note's number, which the first test compares with nfeNumero.
 */
let number = 0;
/** 1,000.00 to a consumer of another state: 17 % there, of which 12 % were paid here. */
function note(endUf: string, valor = 50, more: NfeJson = {}): string {
  const numero = ++number;
  // The default tax fits the rates: 1000 × (17 − 12) / 100 = 50. The tax is a parameter of its
  // own, so passing another valor leaves base and rates as they are.
  const produtos = [
    {
      total: 1000,
      impostos: {
        icms: {
          interestadualBaseValor: 1000,
          interestadualAliquota: 12,
          interestadualAliquotaDestino: 17,
          interestadualValorDestino: valor,
        },
      },
    },
  ];
  const pessoa = { nome: "Marta Schmitt", cpfCnpj: "52998224725", endUf };
  // The extra fields are spread last and replace whole values: a note given its own produtos loses
  // the default product, and valor with it.
  return companies
    .as("frota.admin")
    .records(NfeSchema)
    .create({
      tipo: "nfe",
      situacao: "AUTORIZADA",
      numero,
      chave: keyFor("55", numero, "12345678000276"),
      total: 1000,
      pessoa,
      produtos,
      ...more,
    }).id!;
}
const guideOf = (...nfeIds: string[]) => ask<GeraDeNfeResponseJson>("POST", "/gnre/gera-de-nfe", { nfeIds });

beforeAll(async () => void (companies = await makeCarriers()));
// Needed because some tests switch the portal to "down" or "silent".
beforeEach(() => be("ok"));
afterAll(() => companies.close());

it("makes one guide of a note, which Santa Catarina takes with the note's key alone", async () => {
  const id = note("SC");
  const { gnre, config } = await guideOf(id);
  expect(gnre).toMatchObject({
    ufFavorecida: "SC",
    valorTotal: 50,
    nfeNumero: number,
    itens: [{ receita: "100102", valores: [{ tipo: "11", valor: 50 }] }],
  });
  // Takes the required field from the state's configuration, so the test does not depend on its
  // code.
  const [field] = config!.camposAdicionais!.filter(({ obrigatorio }) => obrigatorio);

  // The first try goes out without that field. The portal refuses, and the guide stays open for
  // the correction that follows.
  const refused = await ask("POST", `/gnre/${gnre!.id}/emitir`);
  expect(refused.gnre).toMatchObject({
    situacao: "SITUACAO_REJEITADA",
    situacaoProcessamento: "403 Processado com pendencia",
  });
  expect(refused.mensagem).toMatch(/Chave de Acesso da NF-e/);

  const itens = gnre!.itens!.map((item) => ({
    ...item,
    camposExtras: [{ codigo: field!.codigo, valor: gnre!.nfeChave }],
  }));
  // The mask limits the change to the items; the rest of the guide stays as stored.
  await ask("PUT", "/gnre", { id: gnre!.id, gnre: { itens }, updateMask: { paths: ["itens"] } });
  const issued = await ask("POST", `/gnre/${gnre!.id}/emitir`);
  expect(issued.gnre).toMatchObject({
    situacao: "SITUACAO_EMITIDA",
    situacaoProcessamento: "402 Lote Processado com sucesso",
  });
  // 44 digits: 858, one digit, the amount in cents on eleven places (00000005000 is 50.00) and 29
  // more.
  expect(issued.gnre.codigoBarras).toMatch(/^858\d00000005000\d{29}$/);
  // The typed line has the 44 digits in four blocks of eleven, each followed by a dash and one
  // more digit, 48 in all.
  expect(issued.gnre.linhaDigitavel).toMatch(/^(\d{11}-\d ?){4}$/);

  // The same choice of notes finds its guide again, even once issued; a choice that merely
  // overlaps with it is refused.
  const again = await guideOf(id);
  expect([again.gnre!.id, again.gnre!.linhaDigitavel]).toEqual([gnre!.id, issued.gnre.linhaDigitavel]);
  expect(await outcome(guideOf(id, note("SC")))).toMatch(/já está em outra guia/);
  expect(await outcome(ask("PUT", "/gnre", { id: gnre!.id, gnre: { ufFavorecida: "PR" } }))).toMatch(
    /não pode mais ser alterada/,
  );
  const token = issued.gnre.pdfLink!.split("/").pop();
  expect((await ask<Content>("GET", `/public/guias/${token}`)).type).toBe("application/pdf");
});

it("adds up notes of one state, and refuses those of two or with nothing to pay", async () => {
  // This product replaces the default one, so its tax is 31.4 + 2.6 = 34. Together with the 50 of
  // the other note it makes the 84 expected below.
  const withSubstitution = note("PR", 0, { produtos: [{ impostos: { icms: { stValor: 31.4, stFcpValor: 2.6 } } }] });
  const { gnre } = await guideOf(note("PR"), withSubstitution);
  expect(gnre).toMatchObject({ valorTotal: 84, tipoGnre: 2 });
  expect(await outcome(guideOf(note("PR"), note("RS")))).toMatch(/estados diferentes \(PR, RS\)/);
  // This note carries 50 of tax like the default, so the refusal comes from the state; the next
  // one, for RS, is refused for its amount of 0.
  expect(await outcome(guideOf(note("MG")))).toMatch(/não há guia a gerar/);
  expect(await outcome(guideOf(note("RS", 0)))).toMatch(/não há guia a gerar/);
  expect(await outcome(guideOf(note("RS", 50, { situacao: "DIGITADA" })))).toMatch(/AUTORIZADAS/);
  expect(await outcome(guideOf())).toMatch(/ao menos uma NF-e/);
});

it("pays for no cancelled note, and on no day that has passed", async () => {
  const ids = [note("RS"), note("RS")];
  // Both guides are made while their notes are still authorised.
  const [kept, gone] = await Promise.all(ids.map((id) => guideOf(id)));
  const notes = companies.as("frota.admin").records(NfeSchema);
  // Changed directly in the records, with no follower told, so the refusal shows that issuing
  // looks at the note itself.
  notes.update(ids[1]!, { ...notes.get(ids[1]!), situacao: "CANCELADA" });
  expect(await outcome(ask("POST", `/gnre/${gone!.gnre!.id}/emitir`))).toMatch(
    /está CANCELADA, e por ela não se paga imposto/,
  );
  // Sets a payment day long past. Issuing has to move it forward instead of sending it.
  await ask("PUT", "/gnre", {
    id: kept!.gnre!.id,
    gnre: { dataPagamento: "2020-01-31T03:00:00Z" },
    updateMask: { paths: ["dataPagamento"] },
  });
  const { gnre } = await ask("POST", `/gnre/${kept!.gnre!.id}/emitir`);
  expect(Date.now() - Date.parse(gnre.dataPagamento!)).toBeLessThan(86_400_000);
});

it("is one for each note, also when a deleted one comes back", async () => {
  const id = note("PR");
  const { gnre: first } = await guideOf(id);
  // Deleted without hard, so the guide can still be restored further down.
  await ask("DELETE", `/gnre/${first!.id}`);
  const { gnre: second } = await guideOf(id);
  const context = companies.as("frota.admin");
  // While the second guide holds the note, restoring the first must fail; after the second is
  // deleted it must work.
  const restore = () => context.transaction(() => context.records(GnreSchema).restore(first!.id!));
  expect(restore).toThrow("já está em outra guia");
  await ask("DELETE", `/gnre/${second!.id}`);
  expect(restore).not.toThrow();
});

it("is issued anew for today once its day is over, and tells whoever pays that its note was cancelled", async () => {
  const id = note("RS");
  const { gnre } = await guideOf(id);
  // Fakes Date alone, so real timers keep running and the awaited calls can finish.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-12-29T15:00:00Z") });
  const emit = async () => (await ask("POST", `/gnre/${gnre!.id}/emitir`)).gnre;
  await ask("PUT", "/gnre", {
    id: gnre!.id,
    gnre: { dataPagamento: "2026-12-29T03:00:00Z" },
    updateMask: { paths: ["dataPagamento"] },
  });
  const first = await emit();
  // On the same day a second issue gives back the same barcode, so a double click does not make a
  // second payment.
  expect((await emit()).codigoBarras).toBe(first.codigoBarras);
  // One day later the payment day has passed: the guide is issued anew, with the new day and
  // another barcode.
  vi.setSystemTime(new Date("2026-12-30T15:00:00Z"));
  const second = await emit();
  expect([second.dataPagamento!.slice(0, 10), second.situacao]).toEqual(["2026-12-30", "SITUACAO_EMITIDA"]);
  expect(second.codigoBarras).not.toBe(first.codigoBarras);
  // Back to real time before the notices, and so that later tests don't run on the faked date.
  vi.useRealTimers();

  const context = companies.as("frota.admin");
  const cancelled = context
    .records(NfeSchema)
    .update(id, { ...context.records(NfeSchema).get(id), situacao: "CANCELADA" });
  // Told twice on purpose: the inbox must still hold a single notice.
  for (let i = 0; i < 2; i++) tellFollowers(context, cancelled);
  const told = inboxOf(context, "frota.admin").filter(({ title }) => title?.includes("não pague a guia de RS"));
  expect(told).toHaveLength(1);
});

it("gives way to one of the notes that are left when another of its notes is cancelled", async () => {
  // 50 and 34, so the common guide comes to 84.
  const ids = [note("PR"), note("PR", 34)];
  const { gnre: both } = await guideOf(...ids);
  expect((await ask("POST", `/gnre/${both!.id}/emitir`)).gnre).toMatchObject({ valorTotal: 84 });
  // As long as both notes stand, one of them can't get a guide of its own.
  expect(await outcome(guideOf(ids[0]!))).toMatch(/já está em outra guia/);

  const context = companies.as("frota.admin");
  const notes = context.records(NfeSchema);
  // Here the followers are told, as they would be of a real cancellation; the common guide then
  // shows notaCancelada and the note that is left becomes free.
  tellFollowers(context, notes.update(ids[1]!, { ...notes.get(ids[1]!), situacao: "CANCELADA" }));
  expect((await ask("GET", `/gnre/${both!.id}`)).gnre).toMatchObject({ notaCancelada: true });
  expect(inboxOf(context, "frota.admin").at(-1)?.body).toContain("Gere outra guia só delas");
  const { gnre: left } = await guideOf(ids[0]!);
  expect(left).toMatchObject({ valorTotal: 50, situacao: "SITUACAO_DIGITADA" });
  // Asking again must find the new guide, not the common one that also contains this note.
  expect((await guideOf(ids[0]!)).gnre!.id).toBe(left!.id);
});

it("learns after a day, or a refusal, what a state has begun to ask for", async () => {
  const configs = companies.as("frota.admin").records(ConfigUfSchema);
  const fields = async () =>
    (await ask<ConfigUfResponseJson>("POST", "/gnre/config-uf", { uf: "SC" })).config!.camposAdicionais?.length ?? 0;
  // Rewrites the cached configuration of SC with no additional fields and a chosen age. A count of
  // 0 then means the cached one was used, and 1 that the portal was asked.
  const keep = (age: number) => {
    const atualizadoEm = new Date(Date.now() - age).toISOString();
    configs.update("SC", { ...configs.get("SC"), camposAdicionais: [], atualizadoEm });
  };
  // Loads the configuration once, since keep can only update a record that exists.
  await fields();
  // 90,000,000 ms are 25 hours, just past the day for which the cache holds.
  keep(90_000_000);
  be("down");
  // The cache is too old but the portal is down, so the old configuration still answers.
  expect(await fields()).toBe(0);
  be("ok");
  expect(await fields()).toBe(1);
  keep(0);
  // With an age of 0 the portal is not asked, although it would answer again.
  expect(await fields()).toBe(0);
  const { gnre } = await guideOf(note("SC"));
  expect((await ask("POST", `/gnre/${gnre!.id}/emitir`)).gnre.situacao).toBe("SITUACAO_REJEITADA");
  // The cache was still fresh, so the field can only be back because the refusal forced a reload.
  expect(await fields()).toBe(1);
});

it("asks a silent portal later, and issues nothing twice", async () => {
  const { gnre } = await guideOf(note("RS"));
  be("silent");
  expect((await ask("POST", `/gnre/${gnre!.id}/emitir`)).gnre.situacao).toBe("SITUACAO_PROCESSANDO");
  // The portal stays silent, yet the route answers with the stored guide and a message, not with
  // an error.
  expect((await ask("POST", `/gnre/${gnre!.id}/recibo`)).mensagem).toMatch(/ainda está processando/);
  be("ok");
  // Settles the waiting guides by hand, so the test need not wait for a timer.
  await settleGuides(companies.store);
  const { gnre: issued } = await ask("POST", `/gnre/${gnre!.id}/recibo`);
  expect(issued.situacao).toBe("SITUACAO_EMITIDA");
  // Issuing a settled guide once more returns the barcode it already has.
  expect((await ask("POST", `/gnre/${gnre!.id}/emitir`)).gnre.codigoBarras).toBe(issued.codigoBarras);
});

it("holds codes to their length", async () => {
  // Sends a guide with one item, to which each case adds the code under test.
  const typed = (item: object) =>
    ask("POST", "/gnre", { gnre: { ufFavorecida: "SC", itens: [{ receita: "100102", ...item }] } });
  expect(await outcome(typed({ valores: [{ tipo: "1", valor: 5 }] }))).toMatch(/pelo menos 2/);
  expect(await outcome(typed({ documentoOrigem: { tipo: "100", numero: "1" } }))).toMatch(/limite de 2/);
  // The counterpart to the refusals above: two characters are accepted, and outcome reports
  // "done".
  expect(await outcome(typed({ valores: [{ tipo: "11", valor: 5 }] }))).toBe("done");
  expect(await outcome(ask("POST", "/gnre/config-uf", { uf: "S" }))).toMatch(/pelo menos 2/);
  // "ZZ" has the right length and so passes that check; configOf refuses it because it is no
  // state.
  expect(await outcome(ask("POST", "/gnre/config-uf", { uf: "ZZ" }))).toMatch(/Escolha a UF/);
});
