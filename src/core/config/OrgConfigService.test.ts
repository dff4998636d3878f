import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ConfigJson } from "#schema/config/config_pb.js";
import { settings } from "@/core/settings";
import { startTestServer, type TestAnswer } from "@/core/services/testServer";
import { OrgConfigService } from "./OrgConfigService";

let answer: TestAnswer;
let server: Awaited<ReturnType<typeof startTestServer>>;
let service: OrgConfigService;
const config = { id: "org1", nome: "Loja", dfe: { regimeTributario: "SIMPLES" } };

beforeEach(async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  answer = { body: { config } };
  server = await startTestServer(() => answer);
  settings.serverUrl = server.address;
  service = new OrgConfigService();
});
afterEach(() => {
  vi.restoreAllMocks();
  server.close();
});

it("loads the company's settings, or the model where there are none yet", async () => {
  expect(await service.loadConfig("org 2")).toBe(service.record);
  expect(server.requests[0].url).toBe("/api/config/org%202");
  // Every section that a screen writes into is there, and none of it counts as a change.
  expect(service.record).toMatchObject({ ...config, smtp: {}, vendas: { otica: { validadeReceitaMeses: 12 } } });
  expect(service.recordChanged()).toBe(false);

  answer = { body: { config: null } };
  await service.loadConfig();
  expect(service.record.vendas.precoVendaPadrao).toBe("avista");
  answer = { text: "" };
  await expect(service.loadConfig()).rejects.toMatchObject({ message: "Resposta inválida do servidor" });
});

it.each([
  ["no", false],
  ["a list of errors", { isValid: false, errors: [] }],
])("sends nothing while the form says %s", async (_, verdict) => {
  service.formValidation = { validate: () => verdict };
  expect(await service.saveConfig()).toBeUndefined();
  expect(server.requests).toHaveLength(0);
});

it("takes over what was stored after a save, and leaves the record alone after a test of the mail settings", async () => {
  await service.loadConfig();
  service.record.nome = "Loja do Centro";
  answer = { body: { config: { ...config, nome: "LOJA DO CENTRO" } } };
  expect(await service.testSmtp()).toEqual({ success: true });
  expect(service.record.nome).toBe("Loja do Centro");
  // One call: the gateway merges in what others have saved since the settings were opened.
  expect(server.requests.map(({ url }) => url)).toEqual(["/api/config", "/api/config"]);
  expect(server.requests.at(-1)!.body).toMatchObject({ config: { nome: "Loja do Centro" } });
  expect(await service.saveConfig()).toBe(service.record);
  expect(service.record.nome).toBe("LOJA DO CENTRO");
});

it("covers whole days with the documents that it has sent", async () => {
  const day = new Date("2026-03-31T15:00:00-03:00");
  await service.enviarXmls("contador@exemplo.com.br", day, day);
  expect(server.requests[0].body).toEqual({
    email: "contador@exemplo.com.br",
    dataInicial: "2026-03-31T00:00:00.000-03:00",
    dataFinal: "2026-03-31T23:59:59.000-03:00",
  });
});

const cnae = (codigo: string) => ({ codigo, nome: `Atividade ${codigo}` });
it.each<[string, ConfigJson, object, object]>([
  [
    "keeps what a person has typed",
    { nome: "Loja" },
    { nome: "OUTRA LTDA", nome2: "Outra" },
    { nome: "Loja", nome2: "Outra" },
  ],
  ["takes nothing from gaps", { email: "" }, { email: "" }, { email: "" }],
  [
    "sees a small entrepreneur first",
    {},
    { regime: "MEI", simples: true },
    { dfe: { regimeTributario: "INDIVIDUAL" } },
  ],
  ["sees Simples Nacional", {}, { regime: "", simples: true }, { dfe: { regimeTributario: "SIMPLES" } }],
  ["else takes the normal regime", {}, { simples: false }, { dfe: { regimeTributario: "NORMAL" } }],
  [
    "keeps the regime",
    { dfe: { regimeTributario: "SIMPLES" } },
    { regime: "MEI" },
    { dfe: { regimeTributario: "SIMPLES" } },
  ],
  [
    "adds activities where there are none",
    { dfe: { cnaeSecundarios: [cnae("1")] } },
    { cnaePrincipal: { ...cnae("2"), grupo: "x" }, cnaeSecundarios: [cnae("3")] },
    { dfe: { cnaePrincipal: cnae("2"), cnaeSecundarios: [cnae("1")] } },
  ],
])("company lookup: %s", (_, record, lookup, expected) => {
  service.setRecord({ id: "x", ...record } as never);
  service.preencheDadosDoCnpj(lookup);
  expect(service.record).toMatchObject(expected);
});

it("completes the optics settings without touching the stored lead times", () => {
  const stored = { prazoLaboratorioDiasUteis: { LAB: 5 }, validadeReceitaMeses: 0, validadeReceitaMesesCrianca: 3 };
  service.setRecord({ id: "x", vendas: { otica: stored } } as never);
  const { otica } = service.record.vendas;
  otica.prazoLaboratorioDiasUteis!.LAB = 9;
  expect(otica).toMatchObject({ validadeReceitaMeses: 12, validadeReceitaMesesCrianca: 3, diasAdaptacao: 30 });
  expect(stored.prazoLaboratorioDiasUteis.LAB).toBe(5);
});
