/*
 * Tests the settings by running their route handlers directly, without an HTTP server, on a store
 * in a temporary folder. Before each test a reseller and a company that belongs to it are created,
 * and `owner` becomes the context of a user of that company. The helpers load and save go through
 * call, which reads `owner` when it runs. The store and its folder are shared by all tests, so it
 * is the new company that keeps the settings of one test out of the next.
 */
import "../../core/zone.ts";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeEach, expect, it } from "vitest";
import { type DescField, type DescMessage, getOption, ScalarType } from "@bufbuild/protobuf";
import { read_only, secret } from "#schema/api/options_pb.js";
import { type ConfigJson, ConfigSchema, type DownloadCertificateResponseJson } from "#schema/config/config_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { issue, pack } from "./shared/certificateSamples.ts";
import { Context } from "../../core/context.ts";
import type { Json, JsonObject } from "../../core/protoJson.ts";
import { mailsTo, sendMail } from "../../core/outbox.ts";
import { Store } from "../../core/store.ts";
import { noteUsedRps } from "../nfse/shared/numbers.ts";
import "./config.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-config-"));
const store = new Store(folder);
const { findRoute } = await import("../../core/routes.ts");
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

let owner: Context;
/**
 * Makes identifications differ within the shared store: loja-1 for the first test, loja-2 for the
 * second.
 */
let count = 0;
beforeEach(() => {
  const orgs = new Context(store).records(OrgSchema, "");
  // The support text reaches the company's settings through revendaId, as licenca.dadosSuporte.
  const reseller = orgs.create({ name: "Revenda Sul", revenda: { supportInfo: "Ligue (51) 3333-0000" } });
  const org = orgs.create({
    name: "Loja do Centro",
    identification: `loja-${++count}`,
    revendaId: reseller.id,
    endCidade: "Canoas",
  });
  owner = new Context(store, { user: { id: "u", name: "Ana", email: "ana@loja.example" }, orgId: org.id });
});

async function call<T>(verb: string, path: string, body: object = {}): Promise<T> {
  // A path without a route makes the destructuring throw, so a mistyped path fails the test at
  // once.
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, owner)) as T;
}
const load = async () => (await call<{ config: ConfigJson }>("GET", "/config")).config;
/**
 * Returns the settings from the answer to the save, so that a test can compare them with what a
 * later load brings.
 */
const save = async (config: ConfigJson) => (await call<{ config: ConfigJson }>("POST", "/config", { config })).config;

it("starts from the company's own record and sensible defaults", async () => {
  expect(await load()).toMatchObject({
    id: owner.orgId,
    nome: "Loja do Centro",
    endCidade: "Canoas",
    licenca: { dadosSuporte: "Ligue (51) 3333-0000" },
    vendas: { vendeProduto: true, precoVendaPadrao: "avista" },
  });
});

it("keeps sections and secrets that a save does not bring, and hands no secret out", async () => {
  const first = await save({
    ...(await load()),
    slackToken: "xoxb-1",
    modulosEmUso: { estoque: false },
    smtp: { host: "smtp.loja.example", password: "s3nha-smtp" },
    dfe: {
      regimeTributario: "SIMPLES",
      nfceConfig: { csc: "CSC-SECRETO" },
      nfseConfig: { webserviceSenha: "s3nha-prefeitura" },
    },
  });
  // In place of a secret, the answer has a flag that one is registered.
  expect(first.dfe).toMatchObject({
    nfceConfig: { cscCadastrado: true },
    nfseConfig: { webserviceSenhaCadastrada: true },
  });

  // The second save omits values in three ways: smtp is missing as a section, nfseConfig is
  // missing inside a dfe that is sent, and csc is sent empty. The stored values must outlast each
  // of them.
  const { smtp: _smtp, ...rest } = await load();
  await save({ ...rest, dfe: { regimeTributario: "NORMAL", nfceConfig: { csc: "", cscId: "1" } } });
  const last = await load();
  expect(last).toMatchObject({
    smtp: { host: "smtp.loja.example", passwordCadastrada: true },
    modulosEmUso: { estoque: false },
    dfe: {
      regimeTributario: "NORMAL",
      nfceConfig: { cscId: "1", cscCadastrado: true },
      nfseConfig: { webserviceSenhaCadastrada: true },
    },
  });

  // The part "s3nha" covers both passwords, the one for mail and the one for the web service.
  const secrets = /xoxb-1|s3nha|CSC-SECRETO/;
  expect(JSON.stringify([first, last])).not.toMatch(secrets);
  // Latin-1 turns each byte into one character, so even binary files can be searched for a secret
  // written in plain text.
  for (const file of readdirSync(folder)) expect(readFileSync(join(folder, file), "latin1")).not.toMatch(secrets);
});

it("keeps what was stored, and which numbers were used, since a page has read the settings", async () => {
  const opened = await load();
  // What is written in the millisecond of the reading counts as read.
  await pause(2);
  // From here on `opened` is out of date, like a page that was left open: it knows neither this
  // telephone number nor the used number 40.
  owner.orgs.update(owner.orgId, { ...owner.orgs.get(owner.orgId), telefone: "(51) 3333-1111" });
  noteUsedRps(owner, "1", 40);
  const withSeries = (seriePadrao: number) => {
    const nfseConfig = { ...opened.dfe?.nfseConfig, seriePadrao };
    return save({ ...opened, dfe: { ...opened.dfe, nfseConfig } });
  };
  // The save sends the old state, yet the new telephone number stays, and the next number is 41,
  // one after the last one used in series 1.
  expect(await withSeries(1)).toMatchObject({ telefone: "(51) 3333-1111", dfe: { nfseConfig: { proximoNumero: 41 } } });
  // Nobody has typed the number of the former series.
  expect(await withSeries(2)).toMatchObject({ dfe: { nfseConfig: { seriePadrao: 2, proximoNumero: 1 } } });
});

it("shows what the settings refer to under its present name", async () => {
  const profiles = owner.records(TributacaoSchema);
  const { id: tributacaoId } = profiles.create({ nome: "Revenda" });
  await save({ ...(await load()), dfe: { tributacaoId, tributacaoNome: "Revenda" } });
  profiles.update(tributacaoId!, { nome: "Revenda com ST" });
  // The settings were not saved again after the renaming, so the new name can only come from
  // looking up the profile by its id.
  expect((await load()).dfe).toMatchObject({ tributacaoId, tributacaoNome: "Revenda com ST" });
});

it("sends the company's mails in the name that it has set, but no codes", async () => {
  await save({ ...(await load()), smtp: { senderName: "Loja Azul", senderEmail: "oi@azul.example" } });
  const mail = { to: "cliente@x.example", subject: "", text: "" };
  sendMail(owner, mail, { ...mail, code: "123" }, { ...mail, channel: "SMS" });
  // The list runs against the order of sending: SMS, code, plain mail. Only the plain mail, sent
  // first and listed last, bears the company's sender.
  expect(mailsTo(store, mail.to).map(({ from }) => from)).toEqual([
    undefined,
    undefined,
    "Loja Azul <oi@azul.example>",
  ]);
});

it("writes the identity into the company's record, but not its code", async () => {
  await save({
    ...(await load()),
    nome: "Loja do Bairro",
    orgCodinome: "Bairro",
    identification: "outra",
    dfe: { regimeTributario: "SIMPLES" },
  });
  // The names are carried over and "SIMPLES" becomes the flag simples, while the identification
  // "outra" is ignored without an error.
  expect(owner.orgs.get(owner.orgId)).toMatchObject({
    name: "Loja do Bairro",
    orgCodinome: "Bairro",
    identification: `loja-${count}`,
    simples: true,
  });
});

// The values lie just outside the rules: 2 letters where 3 are needed, 61 where 60 are allowed,
// and check digits 99 where this CNPJ has 81.
it.each([
  ["a name that is too short", { nome: "Li" }, "pelo menos 3"],
  ["a name that is too long", { nome: "L".repeat(61) }, "60 caracteres"],
  ["a CNPJ with wrong check digits", { cpfCnpj: "11.222.333/0001-99" }, "CNPJ ou CPF válido"],
  ["the settings of another company", { id: "outra" }, "outra empresa"],
])("refuses %s", async (_, change, reason) => {
  await expect(save({ ...(await load()), ...change })).rejects.toThrow(reason);
  // A refused save must leave the stored settings as they were.
  expect((await load()).nome).toBe("Loja do Centro");
});

// Both values are written straight into the company's record, past the checks of a save. Sent back
// unchanged they must pass, although 120 letters exceed the limit of 60; otherwise such a company
// could not save even a new telephone number.
it("goes on with the long name and the old document with which the company signed up", async () => {
  const name = "L".repeat(120);
  owner.orgs.update(owner.orgId, { ...owner.orgs.get(owner.orgId), name, cpfCnpj: "123" });
  await save({ ...(await load()), telefone: "3133224400" });
  expect(await load()).toMatchObject({ nome: name, cpfCnpj: "123", telefone: "3133224400" });
});

it("installs a certificate and hands it back against a code sent by e-mail", async () => {
  // Branches sign with the certificate of their head office.
  owner.orgs.update(owner.orgId, { ...owner.orgs.get(owner.orgId), cpfCnpj: "12345678000276" });
  // The sample certificate is issued to 12345678000195. It shares its first eight digits,
  // 12345678, with the company's 12345678000276, and these name the same enterprise.
  const file = pack([issue()]);
  // The changed nome2 is a marker: if it shows up after a refused upload, part of the save went
  // through.
  const withUpload = async (senha: string, content = file) => {
    const conteudoUpload = `data:application/x-pkcs12;base64,${content.toString("base64")}`;
    const config = await load();
    return {
      ...config,
      nome2: "Nova fachada",
      dfe: { ...config.dfe, certificado: { arquivoNome: "loja.pfx", conteudoUpload, senha } },
    };
  };

  await expect(save(await withUpload("errada"))).rejects.toThrow("incorreta");
  // This file opens with the same password, so it is refused only for its owner, whose CNPJ begins
  // with 11444777.
  const other = pack([issue({ name: "OUTRA LOJA:11444777000161" })]);
  await expect(save(await withUpload("senha-a1", other))).rejects.toThrow("é de 11.444.777/0001-61");
  expect(await load()).not.toMatchObject({ nome2: "Nova fachada" });
  await expect(call("POST", "/config/certificado/download/codigo")).rejects.toThrow("não tem um certificado");

  await save(await withUpload("senha-a1"));
  // The next save comes without the file, under the name of one that was chosen and never sent.
  const config = await load();
  const { dfe } = await save({ ...config, dfe: { ...config.dfe, certificado: { arquivoNome: "outro.pfx" } } });
  // toEqual allows no further members, so an uploaded content or password in the answer would fail
  // here. The name stays loja.pfx because outro.pfx came without a file.
  expect(dfe?.certificado).toEqual({
    arquivoNome: "loja.pfx",
    titular: "EMPORIO SERRA AZUL LTDA",
    titularCnpj: "12345678000195",
    validade: expect.stringMatching(/^\d{4}-/),
  });

  expect(await call("POST", "/config/certificado/download/codigo")).toEqual({
    sentTo: "ana@loja.example",
    expiresInMinutes: 10,
  });
  const { code } = mailsTo(store, "ana@loja.example")[0];
  const download = (typed: string) =>
    call<DownloadCertificateResponseJson>("POST", "/config/certificado/download", { code: typed });
  // A wrong code is refused but does not use up the right one, which works in the next step and
  // then only once.
  await expect(download("12")).rejects.toThrow("incorreto");
  const answer = await download(code!);
  expect(answer.fileName).toBe("loja.pfx");
  expect(Buffer.from(answer.content!, "base64").equals(file)).toBe(true);
  await expect(download(code!)).rejects.toThrow("já não vale");
});

/** A value for every member that a screen may write; `on` says whether it differs from the default. */
function filled(desc: DescMessage, on: boolean): JsonObject {
  // Works depth first through nested messages, and ends only because no message it enters contains
  // itself. Texts carry their field number, such as "texto 3", so that two swapped texts of a
  // message are noticed; numbers are 7 throughout.
  const valueOf = (field: DescField): Json => {
    if (field.message) return filled(field.message, on);
    if (field.enum) return field.enum.values[on ? 1 : 0].name;
    if (field.scalar === ScalarType.BOOL) return on;
    return field.scalar === ScalarType.STRING ? (on ? `texto ${field.number}` : "") : on ? 7 : 0;
  };
  // These members do not come back as they were sent, so they cannot take part in a comparison of
  // saved and loaded values.
  const ownRules = (field: DescField) =>
    getOption(field, read_only) || getOption(field, secret) || field.message?.typeName === "config.CertificadoModel";
  const entries = desc.fields
    .filter((field) => !ownRules(field))
    .map((field) => {
      const value = field.fieldKind === "list" ? (on ? [valueOf(field)] : []) : valueOf(field);
      return [field.jsonName, field.fieldKind === "map" ? (on ? { a: valueOf(field) } : {}) : value];
    });
  return Object.fromEntries(entries);
}

// The run with false shows that false, 0 and empty lists are kept as choices and not replaced by
// defaults such as vendeProduto, which starts as true. Name and document are set by hand, since
// generated ones would break their own rules.
it.each([true, false])("keeps every member as it was saved, switched on: %s", async (on) => {
  const config: JsonObject = {
    ...filled(ConfigSchema, on),
    nome: "Loja do Centro",
    cpfCnpj: on ? "11222333000181" : "",
  };
  await save(config as ConfigJson);
  const dfe = config.dfe as JsonObject;
  // Notes are counted here: their next number is the real one, and that is never 0.
  const counted = Object.fromEntries(
    ["nfeConfig", "nfceConfig", "nfseConfig", "cteConfig", "mdfeConfig"].map((name) => [
      name,
      { ...(dfe[name] as JsonObject), proximoNumero: on ? 7 : 1 },
    ]),
  );
  expect(await load()).toMatchObject({ ...config, dfe: { ...dfe, ...counted } });
});
