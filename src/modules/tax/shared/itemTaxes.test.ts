import { describe, expect, it } from "vitest";
import type { PerfilMonofasicoJson } from "#schema/nfe/item_pb.js";
import type { ImpostoIbsCbsJson } from "#schema/nfe/reform_pb.js";
import type { TributacaoJson } from "#schema/tributacao/tributacao_pb.js";
import { saleCfop } from "./cfops.ts";
import { itemTaxes, withFuelProfile, type ItemTaxes, type TaxCase } from "./itemTaxes.ts";

const normal: TributacaoJson = {
  icmsPorUf: { MG: { aliquota: 18, stAliquota: 18 } },
  icmsPorRegime: { NORMAL: { cst: "00" }, SIMPLES: { cst: "102" }, INDIVIDUAL: { cst: "102" } },
  pisCofinsPorRegime: {
    NORMAL: { cst: "01", pisAliquota: 1.65, cofinsAliquota: 7.6 },
    SIMPLES: { cst: "49" },
    INDIVIDUAL: { cst: "49" },
  },
  classificacaoTributaria: "000001",
};
const coded = (cst: string, more: TributacaoJson = {}): TributacaoJson => ({
  ...normal,
  icmsPorRegime: { NORMAL: { cst }, SIMPLES: { cst }, INDIVIDUAL: { cst } },
  ...more,
});

/** A company of regime NORMAL in Minas Gerais sells one thing to a reseller there. */
const sale = (price: number, more: Partial<TaxCase> = {}): TaxCase => ({
  date: "2026-06-15",
  issuer: { uf: "MG", regime: "NORMAL" },
  buyer: { uf: "MG", revenda: true, contribuinte: "1" },
  profile: normal,
  item: { quantidade: 1, valorUnitario: price },
  ...more,
});
const simples = { uf: "MG", regime: "SIMPLES" };
const consumer = (uf: string) => ({ uf, revenda: false, contribuinte: "9" });
const farmer = (uf: string) => ({ uf, contribuinte: "1", isPerson: true });

/** The amounts that are there, by name. */
function amounts({ impostos, total }: ItemTaxes): Record<string, number> {
  const { icms = {}, ipi, pis, cofins, ibsCbs } = impostos;
  const all = {
    icms: icms.valor,
    st: icms.stValor,
    difal: icms.interestadualValorDestino,
    mono: icms.monofasicoValor,
    ipi: ipi?.valor,
    pis: pis?.valor,
    cofins: cofins?.valor,
    ibsUf: ibsCbs?.ibsUf?.valor,
    ibsMun: ibsCbs?.ibsMunicipio?.valor,
    cbs: ibsCbs?.cbs?.valor,
  };
  const some = Object.entries(all).filter((entry): entry is [string, number] => Boolean(entry[1]));
  return { ...Object.fromEntries(some), total };
}

it("keeps goods under substitution when the company changes its regime", () => {
  const codeIn = (regime: string, codes: Record<string, string>) => {
    const icmsPorRegime = Object.fromEntries(Object.entries(codes).map(([name, cst]) => [name, { cst }]));
    const issuer = { uf: "MG", regime };
    return itemTaxes(sale(10, { issuer, profile: { ...normal, icmsPorUf: {}, icmsPorRegime } })).impostos.icms;
  };
  // ICMS that was withheld when they came in is not charged again, though the form had filled in the usual code.
  expect(codeIn("NORMAL", { NORMAL: "00", SIMPLES: "500" })).toMatchObject({ cst: "60", valor: 0 });
  expect(codeIn("NORMAL", { SIMPLES: "202" })).toMatchObject({ cst: "10", valor: 1.8 });
  expect(codeIn("SIMPLES", { NORMAL: "60", SIMPLES: "102" })).toMatchObject({ cst: "500" });
  expect(codeIn("NORMAL", { NORMAL: "40", SIMPLES: "500" })).toMatchObject({ cst: "40" });
  expect(codeIn("NORMAL", { NORMAL: "00", SIMPLES: "102" })).toMatchObject({ cst: "00", valor: 1.8 });
});

/** What somebody has typed into an item of 1,000.00 each. */
const reformed = (ibsCbs: ImpostoIbsCbsJson, quantidade = 1): TaxCase => ({
  ...sale(0, { issuer: { ...simples, destacaIbsCbs: true } }),
  item: {
    quantidade,
    valorUnitario: 1000,
    impostos: {
      manual: true,
      icms: { cst: "102" },
      ibsCbs: { cClassTrib: "000001", aliquotasManuais: true, ...ibsCbs },
    },
  },
});

const substitution = coded("10", { ipiAliquota: 10, icmsStMargemValorAdicional: 40 });

const cases: [string, TaxCase, Record<string, number>][] = [
  ["taxed", sale(1000), { icms: 180, pis: 13.53, cofins: 62.32, ibsUf: 0.74, cbs: 6.7, total: 1000 }],
  [
    "in 2027, without PIS and COFINS",
    sale(1000, { date: "2027-01-04" }),
    { icms: 180, ibsUf: 0.41, ibsMun: 0.41, total: 1000 },
  ],
  ["before the reform", sale(1000, { date: "2025-12-31" }), { icms: 180, pis: 13.53, cofins: 62.32, total: 1000 }],
  [
    "substitution",
    sale(500, { profile: substitution }),
    { icms: 90, st: 48.6, ipi: 50, pis: 6.77, cofins: 31.16, ibsUf: 0.37, cbs: 3.35, total: 598.6 },
  ],
  [
    "what the product says wins",
    sale(500, {
      profile: coded("10"),
      product: { ipiAliquota: 10, icmsStMargemValorAdicional: 40, icmsStAliquota: 18 },
    }),
    { icms: 90, st: 48.6, ipi: 50, pis: 6.77, cofins: 31.16, ibsUf: 0.37, cbs: 3.35, total: 598.6 },
  ],
  [
    "a consumer pays ICMS on IPI too",
    sale(500, { profile: coded("00", { ipiAliquota: 10 }), buyer: consumer("MG") }),
    { icms: 99, ipi: 50, pis: 6.62, cofins: 30.48, ibsUf: 0.36, cbs: 3.28, total: 550 },
  ],
  ["Simples", sale(1000, { issuer: simples }), { total: 1000 }],
  [
    "Simples that shows IBS and CBS",
    sale(1000, { issuer: { ...simples, destacaIbsCbs: true } }),
    { ibsUf: 1, cbs: 9, total: 1000 },
  ],
  // 500 × 1,4 × 18 % − 500 × 18 %
  [
    "Simples with substitution",
    sale(500, { issuer: simples, profile: coded("202", { icmsStMargemValorAdicional: 40 }) }),
    { st: 36, total: 536 },
  ],
  // From 12 % to 18 %, a margin of 40 % becomes 50.24 %: 500 × 1.5024 × 18 % − 500 × 12 %
  [
    "substitution in São Paulo",
    sale(500, {
      profile: coded("10", { icmsStMargemValorAdicional: 40 }),
      buyer: { uf: "SP", revenda: true, contribuinte: "1" },
    }),
    { icms: 60, st: 75.22, pis: 7.26, cofins: 33.44, ibsUf: 0.4, cbs: 3.59, total: 575.22 },
  ],
  [
    "Simples with substitution in São Paulo",
    sale(500, {
      issuer: simples,
      profile: coded("202", { icmsStMargemValorAdicional: 40 }),
      buyer: { uf: "SP", revenda: true, contribuinte: "1" },
    }),
    { st: 66, total: 566 },
  ],
  [
    "half the base",
    sale(1000, { profile: coded("00", { icmsPorUf: { MG: { aliquota: 18, reducaoBase: 50 } } }) }),
    { icms: 90, pis: 15.02, cofins: 69.16, ibsUf: 0.83, cbs: 7.43, total: 1000 },
  ],
  ["exempt", sale(1000, { profile: coded("40") }), { pis: 16.5, cofins: 76, ibsUf: 0.91, cbs: 8.17, total: 1000 }],
  [
    "to a reseller in Bahia",
    sale(1000, { buyer: { uf: "BA", revenda: true, contribuinte: "1" } }),
    { icms: 70, pis: 15.35, cofins: 70.68, ibsUf: 0.84, cbs: 7.6, total: 1000 },
  ],
  [
    "foreign goods to São Paulo",
    sale(1000, { buyer: { uf: "SP", revenda: true }, product: { icmsOrigem: "1" } }),
    { icms: 40, pis: 15.84, cofins: 72.96, ibsUf: 0.87, cbs: 7.84, total: 1000 },
  ],
  [
    "to a consumer in São Paulo",
    sale(1000, { buyer: consumer("SP") }),
    { icms: 120, difal: 60, pis: 14.52, cofins: 66.88, ibsUf: 0.74, cbs: 6.65, total: 1000 },
  ],
  // Nobody sells the goods on: his state gets the difference, not the substitution as well.
  [
    "substituted goods to a consumer in São Paulo",
    sale(1000, { profile: coded("10", { icmsStMargemValorAdicional: 40 }), buyer: consumer("SP") }),
    { icms: 120, difal: 60, pis: 14.52, cofins: 66.88, ibsUf: 0.74, cbs: 6.65, total: 1000 },
  ],
  [
    "substituted goods to a consumer in the same state",
    sale(500, { profile: substitution, buyer: consumer("MG") }),
    { icms: 99, ipi: 50, pis: 6.62, cofins: 30.48, ibsUf: 0.36, cbs: 3.28, total: 550 },
  ],
  [
    "substituted goods at the counter of a company of the Simples",
    sale(500, { issuer: simples, profile: coded("202", { icmsStMargemValorAdicional: 40 }), buyer: {} }),
    { total: 500 },
  ],
  [
    "without IPI at the counter",
    sale(500, { profile: substitution, buyer: {}, isWithoutIpi: true }),
    { icms: 90, pis: 6.77, cofins: 31.16, ibsUf: 0.37, cbs: 3.35, total: 500 },
  ],
  [
    "substituted goods to a farmer in the same state",
    sale(1000, { issuer: simples, profile: coded("202", { icmsStMargemValorAdicional: 40 }), buyer: farmer("MG") }),
    { total: 1000 },
  ],
  // (1,000 − 120) ÷ 82 % × 18 % − 120
  [
    "substituted goods to a farmer in São Paulo",
    sale(1000, { issuer: simples, profile: coded("202", { icmsStMargemValorAdicional: 40 }), buyer: farmer("SP") }),
    { st: 73.17, total: 1073.17 },
  ],
  [
    "goods with ICMS withheld before, to a consumer in São Paulo",
    sale(1000, { profile: coded("60", { icmsPorUf: {} }), buyer: consumer("SP") }),
    { icms: 120, difal: 60, pis: 14.52, cofins: 66.88, ibsUf: 0.74, cbs: 6.65, total: 1000 },
  ],
  [
    "what the company says for its own state wins",
    sale(500, {
      profile: coded("00", { icmsPorUf: { MG: { cst: "10" } }, icmsStMargemValorAdicional: 40 }),
      buyer: consumer("MG"),
    }),
    { icms: 90, st: 36, pis: 6.77, cofins: 31.16, ibsUf: 0.37, cbs: 3.35, total: 536 },
  ],
  [
    "at the counter",
    sale(1000, { buyer: {} }),
    { icms: 180, pis: 13.53, cofins: 62.32, ibsUf: 0.74, cbs: 6.7, total: 1000 },
  ],
  ["abroad", sale(1000, { buyer: { uf: "EX" } }), { total: 1000 }],
  [
    "basic food",
    sale(1000, { profile: coded("40", { classificacaoTributaria: "200003" }) }),
    { pis: 16.5, cofins: 76, total: 1000 },
  ],
  [
    "60 % less",
    sale(1000, {
      issuer: { ...simples, destacaIbsCbs: true },
      profile: coded("102", { classificacaoTributaria: "200034" }),
    }),
    { ibsUf: 0.4, cbs: 3.6, total: 1000 },
  ],
  [
    "fuel, charged by the litre before",
    sale(6, { issuer: simples, profile: coded("61"), fuelIcms: 1.47, item: { quantidade: 40, valorUnitario: 5.999 } }),
    { mono: 58.8, total: 239.96 },
  ],
  [
    "discounts and additions count",
    sale(0, {
      item: {
        quantidade: 3,
        valorUnitario: 100,
        descontoRateado: 30,
        valorFrete: 20,
        valorSeguro: 5,
        valorOutrasDespesas: 5,
      },
    }),
    { icms: 54, pis: 4.06, cofins: 18.7, ibsUf: 0.22, cbs: 2.01, total: 300 },
  ],
  [
    "taxes on freight come back with the goods, the freight does not",
    sale(0, {
      profile: coded("00", { ipiAliquota: 10 }),
      item: { quantidade: 2, valorUnitario: 100, adicionalTributado: 5 },
    }),
    { icms: 37.8, ipi: 21, pis: 2.84, cofins: 13.09, ibsUf: 0.16, cbs: 1.41, total: 221 },
  ],
  [
    "typed codes and rates stay",
    sale(0, {
      item: { quantidade: 1, valorUnitario: 1000, impostos: { manual: true, icms: { cst: "00", aliquota: 12 } } },
    }),
    { icms: 120, pis: 14.52, cofins: 66.88, ibsUf: 0.8, cbs: 7.19, total: 1000 },
  ],
  [
    "typed rates of IBS and CBS count",
    reformed({
      ibsUf: { aliquota: 2 },
      ibsMunicipio: { aliquota: 1.5 },
      cbs: { aliquota: 10, reducao: { percentual: 60 } },
    }),
    { ibsUf: 20, ibsMun: 15, cbs: 40, total: 1000 },
  ],
  ["also in reais for each unit", reformed({ cbs: { aliquotaProporcional: 0.25 } }, 40), { cbs: 10, total: 40000 }],
  [
    "without the mark they are those of the day",
    reformed({ aliquotasManuais: false, cbs: { aliquota: 5 } }),
    { ibsUf: 1, cbs: 9, total: 1000 },
  ],
];

describe("taxes of an item", () => {
  it.each([
    ["due with this sale", "620001", { valorIbs: 2, ibsUf: { valor: 2 }, cbs: { valor: 18 } }, "monofasiaPadrao"],
    ["paid before", "620006", { valorIbs: 0, ibsUf: { valor: 0 }, cbs: { valor: 0 } }, "monofasiaRet"],
  ])("fuels have IBS and CBS by the unit: %s", (_, classificacaoTributaria, owed, group) => {
    const fuel = (more: Partial<TaxCase>) =>
      itemTaxes(
        sale(0, {
          date: "2027-01-04",
          profile: coded("02", { classificacaoTributaria }),
          item: { quantidade: 40, valorUnitario: 6 },
          ...more,
        }),
      );
    const amounts = { valorIbs: 2, valorCbs: 18 };
    expect(fuel({ fuelReform: { ibs: 0.05, cbs: 0.45 } })).toMatchObject({
      faltas: [],
      impostos: { ibsCbs: { baseValor: 0, ...owed, monofasia: { [group]: amounts } } },
    });
    // Who sells on what was taxed before owes nothing that he could not know.
    expect(fuel({}).faltas).toHaveLength(group === "monofasiaPadrao" ? 1 : 0);
    expect(fuel({ date: "2026-06-15" }).faltas).toEqual([]);
  });

  it("what is deferred, given back or selective counts, and is part of the base", () => {
    const { impostos } = itemTaxes({
      ...reformed({
        ibsUf: { aliquota: 2, diferimento: { percentual: 50 } },
        cbs: { aliquota: 10, devolucaoTributos: { percentual: 20 } },
        creditoPresumidoCodigo: "01",
        credPresCbs: { percentual: 1 },
      }),
    });
    expect(impostos.ibsCbs).toMatchObject({
      ibsUf: { valor: 10, diferimento: { valor: 10 } },
      cbs: { valor: 80, devolucaoTributos: { valor: 20 } },
      credPresCbs: { valor: 10 },
    });
    const { is, ibsCbs } = itemTaxes(
      sale(0, {
        issuer: { ...simples, destacaIbsCbs: true },
        item: {
          quantidade: 2,
          valorUnitario: 5,
          impostos: { is: { cstIs: "000", aliquota: 10, aliquotaEspecifica: 0.5 } },
        },
      }),
    ).impostos;
    expect([is?.baseValor, is?.valor, ibsCbs?.baseValor]).toEqual([10, 2, 12]);
    const missing = (date: string, more = {}) =>
      itemTaxes(
        sale(0, {
          date,
          issuer: simples,
          item: { quantidade: 2, valorUnitario: 5, impostos: { is: { cstIs: "000", ...more } } },
        }),
      ).faltas.length;
    expect([missing("2026-12-31"), missing("2027-01-01"), missing("2027-01-01", { aliquotaEspecifica: 1 })]).toEqual([
      0, 1, 0,
    ]);
  });

  it("IPI is named for goods that come in or leave", () => {
    const profile = coded("00", { ipiAliquota: 10 });
    const code = (isEntry: boolean, cst?: string) =>
      itemTaxes(
        sale(0, {
          profile,
          isEntry,
          item: { quantidade: 1, valorUnitario: 10, impostos: cst ? { manual: true, ipi: { cst } } : undefined },
        }),
      ).impostos.ipi?.cst;
    expect([code(false), code(true), code(true, "53"), code(true, "99"), code(false, "03"), code(false, "49")]).toEqual(
      ["50", "00", "03", "49", "53", "99"],
    );
  });

  it("a fuel's profile and its code follow each other", () => {
    const perfil = (name: string) => `PERFIL_MONOFASICO_${name}` as const as PerfilMonofasicoJson;
    const before = { cst: "02", perfilMonofasico: perfil("PADRAO") };
    const after = (change: object) => Object.values(withFuelProfile({ ...before, ...change }, before));
    expect(after({ perfilMonofasico: perfil("SUBSTITUIDO") })).toEqual(["61", perfil("SUBSTITUIDO")]);
    expect(after({ cst: "15" })).toEqual(["15", perfil("SUBSTITUTO")]);
    expect(after({ cst: "00" })).toEqual(["00", perfil("UNSPECIFIED")]);
    expect(after({ perfilMonofasico: perfil("UNSPECIFIED") })).toEqual(["", perfil("UNSPECIFIED")]);
    // No longer a fuel that is charged once: the usual code and rate.
    const item = { quantidade: 1, valorUnitario: 100, impostos: { manual: true, icms: { cst: "" } } };
    expect(amounts(itemTaxes(sale(0, { profile: coded("02"), item })))).toMatchObject({ icms: 18 });
  });

  it.each(cases)("%s", (_, given, expected) => {
    expect(amounts(itemTaxes(given))).toEqual(expected);
  });

  it("takes the code that fits a reduced base, and the state's before the regime's", () => {
    const code = (profile: TributacaoJson) => itemTaxes(sale(10, { profile })).impostos.icms?.cst;
    expect(code({ ...normal, icmsPorUf: { MG: { aliquota: 18, reducaoBase: 33.33 } } })).toBe("20");
    expect(code({ ...normal, icmsPorUf: { MG: { cst: "60" } } })).toBe("60");
    expect(code({})).toBe("00");
    // Consumer notes take no code with a credit.
    const counter = { issuer: simples, buyer: {} };
    for (const cst of ["101", "201"])
      expect(itemTaxes(sale(10, { ...counter, profile: coded(cst) })).impostos.icms?.cst).toBe("102");
    // Reduced in other states only.
    expect(code(coded("20", { icmsPorUf: { SP: { reducaoBase: 33.33 } } }))).toBe("00");
  });

  it("gives the poverty fund of a consumer's state its share, where the profile names one", () => {
    const profile = { ...normal, icmsPorUf: { RJ: { fcpAliquota: 2 } } };
    const fund = (buyer: TaxCase["buyer"]) =>
      itemTaxes(sale(1000, { profile, buyer })).impostos.icms?.interestadualFcpValor;
    expect([fund(consumer("RJ")), fund({ uf: "RJ", revenda: true, contribuinte: "1" })]).toEqual([20, undefined]);
  });

  it("charges nothing any more for what a newly typed code no longer charges", () => {
    const { impostos, total } = itemTaxes(sale(100, { profile: coded("10", { icmsStMargemValorAdicional: 40 }) }));
    expect(total).toBe(107.2);
    const typed = { ...impostos, manual: true, icms: { ...impostos.icms, cst: "60" } };
    expect(itemTaxes(sale(100, { item: { quantidade: 1, valorUnitario: 100, impostos: typed } }))).toMatchObject({
      total: 100,
      impostos: { icms: { baseValor: 0, valor: 0 } },
    });
  });

  it("names the rate that it does not know", () => {
    expect(itemTaxes(sale(10, { date: "2027-01-04" })).faltas).toHaveLength(1);
    expect(itemTaxes(sale(10, { date: "2027-01-04", issuer: simples })).faltas).toEqual([]);
    const { faltas, impostos } = itemTaxes(
      sale(10, { date: "2027-01-04", issuer: { ...simples, destacaIbsCbs: true } }),
    );
    expect([faltas, impostos.ibsCbs]).toEqual([[], undefined]);
  });
});

it.each([
  ["in the state", "5405", { uf: "MG", revenda: true }, "60", "5405"],
  ["under substitution, to a reseller in the state", "5401", { uf: "MG", revenda: true }, "10", "5401"],
  ["under substitution, to a consumer there", "5403", {}, "00", "5102"],
  ["withheld before, to a reseller elsewhere", "5405", { uf: "SP", revenda: true }, "60", "6404"],
  ["withheld before, charged again for his state", "5405", { uf: "SP", revenda: true }, "10", "6403"],
  ["to a consumer elsewhere, fully taxed", "5405", consumer("SP"), "00", "6108"],
  ["to a consumer elsewhere, withheld before", "5405", consumer("SP"), "60", "6404"],
  ["ordinary goods to him", "5102", consumer("SP"), "00", "6108"],
  ["fuel for a vehicle from elsewhere", "5656", { home: "SP" }, "61", "5667"],
  ["abroad", "5405", { uf: "EX" }, "41", "7102"],
])("the operation's code: %s", (_, within, buyer, cst, code) => expect(saleCfop(within, "MG", buyer, cst)).toBe(code));

it("goods that go back in the new year bear the IBS and CBS of their sale", () => {
  const { impostos } = itemTaxes(sale(1000));
  const item = { quantidade: 1, valorUnitario: 1000, impostos: { ...impostos, manual: true } };
  item.impostos.ibsCbs = { ...impostos.ibsCbs, aliquotasManuais: true };
  const back = itemTaxes(sale(0, { date: "2027-01-04", soldOn: "2026-06-01", isEntry: true, item })).impostos;
  expect([back.pis, back.ibsCbs?.baseValor, back.ibsCbs?.cbs?.valor]).toEqual([
    undefined,
    impostos.ibsCbs?.baseValor,
    impostos.ibsCbs?.cbs?.valor,
  ]);
});
