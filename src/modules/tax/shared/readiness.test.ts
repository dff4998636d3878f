/*
 * Checks the issuing checklist and the message to the accountant against a company whose data is
 * complete. A table of cases changes the company or the options a little and names the texts that
 * must then fail, in the order of the checklist. The day is fixed, so the certificate cases give
 * the same result whenever they run. The message is compared as text, once with data and once from
 * an empty configuration.
 */
import { describe, expect, it } from "vitest";
import type { ConfigJson } from "#schema/config/config_pb.js";
import { conferenciaEmissao, mensagemContador, type ReadinessOptions } from "./readiness.ts";

const hoje = new Date("2026-06-15T12:00:00Z");
/**
 * Holds no servicoPadrao, yet passes for NFS-e because servicosSemCodigo counts as 0 when left
 * out.
 */
const ready: ConfigJson = {
  cpfCnpj: "12.ABC.345/01DE-35",
  nome: "Loja",
  im: "1",
  ie: "2",
  endCep: "3",
  endEndereco: "R",
  endNumero: "4",
  endBairro: "B",
  endCidade: "BH",
  endCidadeCodigo: "5",
  endUf: "MG",
  dfe: {
    regimeTributario: "NORMAL",
    cnaePrincipal: { codigo: "4712-1/00" },
    tributacaoId: "t",
    tributacaoNome: "Tributada",
    certificado: { arquivoNome: "a.pfx", validade: "2027-01-01T00:00:00Z" },
    nfceConfig: { cscCadastrado: true },
    nfseConfig: { iss: 5 },
  },
};
/**
 * Merges one level deep: a nested object given here replaces the old one whole. So nfseConfig: {
 * regApTribSn: 2 } also drops iss: 5, which is why that case lacks the ISS rate.
 */
const withDfe = (dfe: ConfigJson["dfe"]): ConfigJson => ({ ...ready, dfe: { ...ready.dfe, ...dfe } });
const missing = (config: ConfigJson, tipo: string, options: ReadinessOptions = {}) =>
  conferenciaEmissao(config, tipo, { hoje, ...options })
    .filter(({ ok }) => !ok)
    .map(({ texto }) => texto);

const city = { provedor: "nao_suportado" };
/**
 * Seven digits of CNAE and nine of NBS, the lengths the check asks for; the short case cuts the
 * last digit of the NBS.
 */
const service = { codigoServicoCodigo: "1.01", cnaeCodigo: "6201501", codigoNbs: "115013000" };
/**
 * Title, company, kind, options, texts expected to be missing. The expired certificate ends at
 * noon UTC, so that its day prints as 14/06/2026 in Brazilian time zones too.
 */
const cases: [string, ConfigJson, string, ReadinessOptions, string[]][] = [
  ["ready for NFC-e, with letters in the CNPJ", ready, "nfce", {}, []],
  ["ready for NFS-e", ready, "nfse", {}, []],
  ["a CPF", { ...ready, cpfCnpj: "12345678909" }, "nfce", {}, ["CNPJ"]],
  ["no CSC", withDfe({ nfceConfig: {} }), "nfce", {}, ["CSC e ID do token da NFC-e"]],
  [
    "a certificate without date",
    withDfe({ certificado: { arquivoNome: "a" } }),
    "nfce",
    {},
    ["Certificado digital A1"],
  ],
  [
    "one that ended yesterday",
    withDfe({ certificado: { arquivoNome: "a", validade: "2026-06-14T12:00:00Z" } }),
    "nfce",
    {},
    ["Certificado digital vencido em 14/06/2026"],
  ],
  ["a city without service", ready, "nfse", city, ["Prefeitura do município atendida pelo sistema"]],
  ["the same in the Simples", withDfe({ regimeTributario: "SIMPLES" }), "nfse", city, []],
  [
    "ISS apart from the Simples",
    withDfe({ regimeTributario: "SIMPLES", nfseConfig: { regApTribSn: 2 } }),
    "nfse",
    {},
    ["Alíquota do ISS"],
  ],
  ["a service without code", ready, "nfse", { servicosSemCodigo: 1 }, ["Código de serviço padrão, com CNAE e NBS"]],
  ["a whole code", withDfe({ nfseConfig: { iss: 5, servicoPadrao: service } }), "nfse", { servicosSemCodigo: 1 }, []],
  [
    "a short NBS",
    withDfe({ nfseConfig: { iss: 5, servicoPadrao: { ...service, codigoNbs: "11501300" } } }),
    "nfse",
    {},
    ["Código de serviço padrão, com CNAE e NBS"],
  ],
  [
    "what the city asks for",
    ready,
    "nfse",
    { exigeUsuario: true, exigeSenha: true },
    ["Usuário do webservice da prefeitura", "Senha do webservice da prefeitura"],
  ],
];

describe("readiness", () => {
  it.each(cases)("%s", (_, config, tipo, options, expected) => {
    expect(missing(config, tipo, options)).toEqual(expected);
  });

  it("writes to the accountant", () => {
    expect(mensagemContador(withDfe({ contador: { nome: "Otávio" } }), "nfce", { cnpj: "12.ABC.345/01DE-35" }))
      .toBe(`Olá, Otávio!

Estou configurando a emissão de NFC-e (cupom fiscal eletrônico) da Loja, CNPJ 12.ABC.345/01DE-35 e preciso que você confirme estes dados:

1. Regime tributário: Regime normal (lucro presumido ou real)
2. Inscrição estadual: 2
3. Tributação padrão dos produtos (CST ou CSOSN): Tributada
4. CSC e ID do token da NFC-e (gerados no portal da SEFAZ do estado): já cadastrados

Se algum estiver errado, me passe o certo. Obrigado!`);
    const unknown = mensagemContador({}, "nfse", { exigeSenha: true }).split("\n");
    expect(unknown.slice(0, 3)).toEqual([
      "Olá!",
      "",
      "Estou configurando a emissão de NFS-e (nota fiscal de serviço) e preciso que você confirme estes dados:",
    ]);
    // Without a regime the ISS line is left out, so five lines of data come before this question.
    // It stands third from the end, ahead of a blank line and the closing.
    expect(unknown.at(-3)).toBe(
      "6. A prefeitura exige usuário e senha do webservice: você tem esse acesso ou sabe onde cadastrar?",
    );
  });
});
