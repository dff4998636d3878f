import "../../core/zone.ts";
import { afterAll, afterEach, expect, it, vi } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { findRoute } from "../../core/routes.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeTestCompanies } from "../../core/testCompanies.ts";
import { fuelsOn } from "./shared/fuels.ts";
import { ratesOn } from "./shared/rates.ts";
import { warnOfStops } from "./warnings.rules.ts";

const companies = makeTestCompanies(
  [
    { id: "normal", name: "Normal" },
    { id: "simples", name: "Simples" },
  ],
  findRoute,
);
const start = (id: string, regimeTributario: string, validade?: string) => {
  const context = companies.as(`${id}.admin`);
  context.records(ConfigSchema).create({ nome: id, dfe: { regimeTributario, certificado: { validade } } }, id);
  return context;
};
const normal = start("normal", "NORMAL", "2027-06-30T12:00:00Z");
const simples = start("simples", "SIMPLES", "2027-01-10T12:00:00Z");
afterEach(() => vi.unstubAllEnvs());
afterAll(() => companies.close());

/** What the administrator reads after these days have gone by. */
function told(context: typeof normal, ...days: string[]): string[] {
  const before = inboxOf(context, context.user.id!).length;
  for (const day of days) warnOfStops(context, day);
  return inboxOf(context, context.user.id!)
    .slice(before)
    .map(({ title = "" }) => title);
}

it("a missing rate is told before the year begins, a few times, and only to those whom it stops", () => {
  const text = "Sem a alíquota da CBS, a empresa não emite notas a partir de 01/01/2027";
  expect(told(normal, "2026-11-15")).toEqual([]);
  expect(told(normal, "2026-12-03", "2026-12-04")).toEqual([text]);
  expect(told(normal, "2026-12-28", "2026-12-29", "2026-12-31", "2027-01-01", "2027-01-02")).toEqual([
    text,
    text,
    text,
  ]);
  expect(told(simples, "2026-12-04", "2027-01-02").join()).not.toContain("CBS");
});

it("with the rate there is nothing to tell, until the next year needs its own", () => {
  vi.stubEnv("ORBIVA_CBS", "8,8");
  companies.store.remove("gateway.EmissionWarning", "normal", "cbs");
  expect(told(normal, "2026-12-28", "2027-01-02").join()).not.toContain("CBS");
  expect(told(normal, "2027-12-28").join()).toContain("a partir de 01/01/2028");
});

it("who sells fuels that are taxed by the unit is told that their amounts are missing", () => {
  vi.stubEnv("ORBIVA_CBS", "8,8");
  const text = "Sem IBS e CBS por unidade, combustíveis não saem em notas a partir de 01/01/2027";
  const old = "O ICMS fixo dos combustíveis de 2027 ainda não está no sistema";
  expect(told(normal, "2026-12-29").join()).not.toMatch(/combustíveis/);
  const profile = { nome: "Diesel", classificacaoTributaria: "620001" };
  const { id: tributacaoId } = normal.records(TributacaoSchema).create(profile);
  expect(told(normal, "2026-12-29")).toEqual([]);
  normal.records(ProdutoSchema).create({ nome: "Diesel S10", tributacaoId });
  expect(told(normal, "2026-12-29")).toEqual([old, text]);
  const diesel = (day: string) => fuelsOn(day).find(({ codigo }) => codigo === "820101034")!.icmsMonofasico;
  expect(diesel("2027-01-01")).toBe(1.17);
  vi.stubEnv("ORBIVA_COMBUSTIVEIS", "2027:8201=0.05/0.45");
  vi.stubEnv("ORBIVA_ICMS_COMBUSTIVEIS", "2027-01-01=1,60/1,20/1,50");
  expect([diesel("2026-12-31"), diesel("2027-01-01")]).toEqual([1.17, 1.2]);
  expect(told(normal, "2027-01-01").join()).not.toContain("combustíveis");
});

it.each([
  ["8.8", [8.8, undefined]],
  ["2027=8,8 2028=9.1", [8.8, 9.1]],
  ["8,8 2028=9,1", [8.8, 9.1]],
  ["2028=9.1", [undefined, 9.1]],
  ["8.8 9.1", [undefined, undefined]],
  ["2027:8.8", [undefined, undefined]],
])("%o gives each year its own rate", (text, rates) => {
  vi.stubEnv("ORBIVA_CBS", text);
  expect(["2027-06-01", "2028-01-01"].map((day) => ratesOn(day)?.cbs)).toEqual(rates);
  expect(ratesOn("2026-12-31")?.cbs).toBe(0.9);
});

it("a certificate is told of before it expires and once afterwards, and its successor anew", () => {
  expect(told(simples, "2027-01-03", "2027-01-04", "2027-01-11", "2027-01-12")).toEqual([
    "O certificado digital vence em 10/01/2027",
    "O certificado digital venceu em 10/01/2027",
  ]);
  const unread = inboxOf(simples, simples.user.id!).filter(({ read, archived }) => !read && !archived);
  expect(unread.map(({ title }) => title)).toEqual(["O certificado digital venceu em 10/01/2027"]);
  simples.records(ConfigSchema).update("simples", {
    nome: "simples",
    dfe: { regimeTributario: "SIMPLES", certificado: { validade: "2028-01-10T12:00:00Z" } },
  });
  expect(told(simples, "2027-01-13", "2028-01-08")).toEqual(["O certificado digital vence em 10/01/2028"]);
});

it("who enters a new regime reads that notes of the month have left under the former one", () => {
  const settings = simples.records(ConfigSchema);
  const read = () => inboxOf(simples, simples.user.id!).map(({ title = "" }) => title);
  const become = (regimeTributario: string) => {
    const config = settings.get("simples");
    settings.update("simples", { ...config, dfe: { ...config.dfe, regimeTributario } });
  };
  become("NORMAL");
  expect(read().join()).not.toContain("regime");
  const dataCompetencia = new Date().toISOString();
  simples.records(NfseSchema).create({ situacao: "SITUACAO_AUTORIZADA", dataCompetencia });
  become("NORMAL");
  expect(read().join()).not.toContain("regime");
  become("SIMPLES");
  expect(read()).toContain("O regime tributário mudou, e 1 nota deste mês saiu no anterior");
});
